// Colour spaces whose colours are colours of other spaces: entries of a palette, or tints of inks.
#pragma once

#include "pdf/color/colorspace.h"

namespace PDF {

// Black ink prints as its tints say, but many files show it as pale as it comes from a press.
[[nodiscard]] bool IsPaleBlackInk(const CColorSpace& space);

// Expands its pixels into samples of the space below, which converts them. With one component there are no
// more than 256 of them, and each is converted once.
class CDerivedColorSpace : public CColorSpace {
public:
    bool ExpandSamples(const unsigned char* from, unsigned char* to, std::size_t count) const final;
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const override;

protected:
    CDerivedColorSpace(TColorSpaceFamily family, int components, CObjectPtr object)
        : CColorSpace(family, components, std::move(object)) {}

    // Null when colours can't be expanded. These two are only called when they can.
    [[nodiscard]] virtual const CColorSpace* GetTarget() const = 0;
    virtual void Expand(const unsigned char* from, unsigned char* to, std::size_t count) const = 0;
    [[nodiscard]] virtual CColorValue Expand(const CColorValue& color) const = 0;

private:
    struct CTable {
        bool isKnown = false;
        std::vector<unsigned char> pixels; // 256; none when they can't be converted
    };
    [[nodiscard]] const CTable& GetTable(TPixelFormat format) const;
    [[nodiscard]] bool ConvertExpanded(const unsigned char* from, unsigned char* to, std::size_t count,
                                       TPixelFormat format) const;

    mutable std::array<CTable, 5> m_tables; // by pixel format
};

class CIndexedColorSpace final : public CDerivedColorSpace {
public:
    CIndexedColorSpace(CObjectPtr array, CColorSpaceCache& cache);
    [[nodiscard]] const CColorSpace* GetBaseColorSpace() const override { return m_base; }
    [[nodiscard]] int GetHival() const override { return m_hival; }
    [[nodiscard]] std::span<const unsigned char> GetLookupTable() const override { return m_table; }
    [[nodiscard]] std::string GetComponentName(int index) const override;
    [[nodiscard]] std::span<const CInterval> GetDefaultDecode() const override;
    [[nodiscard]] bool IsGray() const override;
    [[nodiscard]] bool HasColor() const override;

protected:
    [[nodiscard]] const CColorSpace* GetTarget() const override { return m_base; }
    void Expand(const unsigned char* from, unsigned char* to, std::size_t count) const override;
    [[nodiscard]] CColorValue Expand(const CColorValue& color) const override;

private:
    void ReadTable(const CObjectPtr& lookup);
    [[nodiscard]] const unsigned char* GetEntry(int index) const;
    [[nodiscard]] bool HasColoredEntry() const;

    const CColorSpace* m_base;
    int m_hival;
    std::vector<unsigned char> m_table;
};

// Converts like the space below, if there is one.
class CPatternColorSpace final : public CColorSpace {
public:
    CPatternColorSpace(CObjectPtr array, const CColorSpace* base)
        : CColorSpace(TColorSpaceFamily::Pattern, 0, std::move(array)), m_base(base) {}
    [[nodiscard]] const CColorSpace* GetBaseColorSpace() const override { return m_base; }
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override {
        return m_base && m_base->ConvertRow(from, to, count, format);
    }
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const override {
        return m_base ? m_base->ConvertColor(color, format) : CColorValue();
    }

private:
    const CColorSpace* m_base;
};

// Separation and DeviceN: a function mixes the inks in the alternate space. A function that doesn't suit the
// two spaces counts as missing, and nothing is converted then.
class CTintColorSpace : public CDerivedColorSpace {
public:
    [[nodiscard]] const CColorSpace* GetAlternateColorSpace() const override { return m_alternate; }
    [[nodiscard]] std::string GetComponentName(int index) const override;
    [[nodiscard]] bool IsGray() const override { return m_tint && m_alternate->IsGray(); }
    [[nodiscard]] bool HasColor() const override { return m_tint && m_alternate->HasColor(); }
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const final;
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const final;

protected:
    CTintColorSpace(TColorSpaceFamily family, std::vector<std::string> inks, CObjectPtr array,
                    CColorSpaceCache& cache);
    void SetTint(const CColorSpace* alternate, std::shared_ptr<CFunction> tint);

    [[nodiscard]] const CColorSpace* GetTarget() const override { return m_tint ? m_alternate : nullptr; }
    void Expand(const unsigned char* from, unsigned char* to, std::size_t count) const override;
    [[nodiscard]] CColorValue Expand(const CColorValue& color) const override;

private:
    [[nodiscard]] bool IsPrintedAsBlack(TPixelFormat format) const {
        return format == TPixelFormat::CMYK && m_black && m_tint;
    }

    const std::vector<std::string> m_inks;
    const CColorSpace* const m_black; // the ink of DeviceCMYK, where this is the same
    const CColorSpace* m_alternate = nullptr;
    std::shared_ptr<CFunction> m_tint;
    mutable std::vector<unsigned char> m_known; // see Expand
};

class CSeparationColorSpace final : public CTintColorSpace {
public:
    CSeparationColorSpace(CObjectPtr array, CColorSpaceCache& cache);
};

class CDeviceNColorSpace final : public CTintColorSpace {
public:
    CDeviceNColorSpace(CObjectPtr array, CColorSpaceCache& cache);
};

// One ink of DeviceCMYK: 0 for cyan to 3 for black.
class CCMYKColorant final : public CDerivedColorSpace {
public:
    CCMYKColorant(int ink, CColorSpaceCache& cache)
        : CDerivedColorSpace(TColorSpaceFamily::DeviceN, 1, {}), m_ink(ink),
          m_cmyk(cache.GetDevice(TColorSpaceFamily::DeviceCMYK)) {}
    [[nodiscard]] const CColorSpace* GetAlternateColorSpace() const override { return m_cmyk; }
    [[nodiscard]] std::string GetComponentName(int) const override { return m_cmyk->GetComponentName(m_ink); }
    [[nodiscard]] bool HasColor() const override { return true; }

protected:
    [[nodiscard]] const CColorSpace* GetTarget() const override { return m_cmyk; }
    void Expand(const unsigned char* from, unsigned char* to, std::size_t count) const override;
    [[nodiscard]] CColorValue Expand(const CColorValue& color) const override;

private:
    const int m_ink;
    const CColorSpace* m_cmyk;
};

// DeviceN that describes each of its inks by a space of its own. They are laid over each other in CMYK.
class CNChannelColorSpace final : public CColorSpace {
public:
    CNChannelColorSpace(CObjectPtr array, CColorSpaceCache& cache);
    // Each ink has a space, or is None. Otherwise the whole is to be read as DeviceN.
    [[nodiscard]] bool IsComplete() const { return m_isComplete; }

    [[nodiscard]] const CColorSpace* GetAlternateColorSpace() const override { return m_alternate; }
    [[nodiscard]] std::string GetComponentName(int index) const override;
    [[nodiscard]] bool IsGray() const override { return m_alternate && m_alternate->IsGray(); }
    [[nodiscard]] bool HasColor() const override { return m_alternate && m_alternate->HasColor(); }
    bool ExpandSamples(const unsigned char* from, unsigned char* to, std::size_t count) const override;
    [[nodiscard]] bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                  TPixelFormat format) const override;
    [[nodiscard]] CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const override;

private:
    using CInkTable =
        std::array<std::array<double, 4>, 256>; // the paper that each tint leaves to C, M, Y and K
    [[nodiscard]] bool FillTables() const;
    bool ConvertToCMYK(const unsigned char* from, unsigned char* to, std::size_t count) const;
    bool Overlay(const unsigned char* from, unsigned char* to, std::size_t count, TPixelFormat format) const;

    std::vector<std::string> m_names;
    std::vector<const CColorSpace*> m_inks; // null for None
    bool m_isComplete = true;
    const CColorSpace* m_alternate;
    const CColorSpace* m_cmyk;
    mutable std::vector<CInkTable> m_tables;
};

} // namespace PDF
