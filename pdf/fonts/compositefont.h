#pragma once

#include "pdf/fonts/font.h"

namespace PDF {

// The font below a composite one (ISO 32000-1, 9.7.4): glyphs and their widths, by CID.
class CCIDFont final : public CFont {
public:
    CCIDFont(CSharedParts& shared, const CObjectPtr& dictionary, CFontDescriptor* descriptor, FontType type)
        : CFont(shared, dictionary, descriptor), m_type(type) {}

    [[nodiscard]] FontType GetType() const override { return m_type; }
    [[nodiscard]] bool IsComposite() const override { return true; }
    [[nodiscard]] bool IsCIDFont() const override { return true; }
    [[nodiscard]] double GetWidth(std::uint32_t cid) const override;
    [[nodiscard]] double GetVerticalWidth(std::uint32_t cid) const override;
    [[nodiscard]] BSE::CPoint GetVerticalOrigin(std::uint32_t cid, double width) const override;
    [[nodiscard]] std::span<double> GetWidths() override;
    // 0 when only the encoding of the composite font can tell.
    [[nodiscard]] std::uint32_t GetCodeCount() const override;
    void SetCodeCount(std::uint32_t count) override;
    [[nodiscard]] std::vector<std::uint16_t> MakeGlyphMap(const CFontProgram& program,
                                                          std::uint32_t codes) const override;

private:
    // What an array says of the widths of CIDs. A file with many fonts can say of each that all CIDs have a
    // width, so only runs are kept.
    struct CRuns {
        // From one CID to the next run; the first begins with CID 0. Nothing where the array lists none.
        std::vector<std::pair<std::uint32_t, std::optional<double>>> runs;
        std::optional<double> mean; // of the CIDs that are listed

        CRuns(const CObjectPtr& array, int numbers, int place);
    };

    class CMetrics {
    public:
        // `absent` is for CIDs that the array doesn't list.
        CMetrics(std::shared_ptr<const CRuns> runs, double absent)
            : m_runs(std::move(runs)), m_absent(absent) {}

        [[nodiscard]] double Get(std::uint32_t cid) const;
        // One for each CID below `count`, to be changed.
        [[nodiscard]] std::span<double> GetValues(std::uint32_t count);
        [[nodiscard]] double GetMean() const { return m_runs->mean.value_or(m_absent); }

    private:
        std::shared_ptr<const CRuns> m_runs;
        double m_absent;
        std::vector<double> m_values; // take the place of the runs once somebody wants to change them
    };

    [[nodiscard]] double FindSpaceWidth() const override;
    // `numbers` is how many the array has for each CID; the one at `place` is wanted.
    [[nodiscard]] CMetrics ReadMetrics(std::string_view key, int numbers, int place, double absent) const;
    [[nodiscard]] CMetrics& LoadWidths() const;
    [[nodiscard]] const std::array<CMetrics, 3>& LoadVerticalMetrics() const;
    [[nodiscard]] bool UsesGlyphNumbers() const;
    // Null without a stream: CIDs are glyphs then.
    [[nodiscard]] const std::vector<std::uint16_t>* GetCIDToGIDMap() const;

    FontType m_type;
    mutable std::optional<std::uint32_t> m_codeCount;
    mutable std::optional<CMetrics> m_widths;
    mutable std::optional<std::array<CMetrics, 3>> m_verticalMetrics;   // in the order of W2
    mutable std::shared_ptr<const std::vector<std::uint16_t>> m_glyphs; // CIDToGIDMap; empty without a stream
};

// ISO 32000-1, 9.7.6.
class CType0Font final : public CFont {
public:
    // The CID font is another one of the document's and may be null.
    CType0Font(CSharedParts& shared, const CObjectPtr& dictionary, CFont* descendant)
        : CFont(shared, dictionary, nullptr), m_descendant(static_cast<CCIDFont*>(descendant)) {}

    [[nodiscard]] FontType GetType() const override {
        return m_descendant ? m_descendant->GetType() : FontType::Unknown;
    }
    [[nodiscard]] bool IsComposite() const override { return true; }
    [[nodiscard]] CFont* GetDescendant() const override { return m_descendant; }
    [[nodiscard]] CFontDescriptor* GetDescriptor() const override {
        return m_descendant ? m_descendant->GetDescriptor() : nullptr;
    }
    [[nodiscard]] std::string GetName() const override;
    [[nodiscard]] std::u16string GetNameW() const override;
    [[nodiscard]] const CEncoding* GetEncoding() const override;
    [[nodiscard]] double GetWidth(std::uint32_t cid) const override {
        return m_descendant ? m_descendant->GetWidth(cid) : 0;
    }
    [[nodiscard]] double GetVerticalWidth(std::uint32_t cid) const override {
        return m_descendant ? m_descendant->GetVerticalWidth(cid) : 0;
    }
    [[nodiscard]] BSE::CPoint GetVerticalOrigin(std::uint32_t cid, double width) const override {
        return m_descendant ? m_descendant->GetVerticalOrigin(cid, width) : BSE::CPoint();
    }
    [[nodiscard]] std::span<double> GetWidths() override;
    [[nodiscard]] std::uint32_t GetCodeCount() const override;
    void SetCodeCount(std::uint32_t count) override;

private:
    [[nodiscard]] double FindSpaceWidth() const override;
    [[nodiscard]] std::vector<std::uint16_t> MakeGlyphMap(const CFontProgram& program,
                                                          std::uint32_t codes) const override {
        return m_descendant->MakeGlyphMap(program, codes);
    }
    // Of the character collection that the dictionaries name.
    [[nodiscard]] std::optional<std::string> FindOrdering() const;
    // By the encoding of its text.
    [[nodiscard]] std::optional<std::u16string> DecodeNameAsText(std::string_view name) const;

    CCIDFont* m_descendant;
    mutable std::unique_ptr<CEncoding> m_encoding;
    mutable std::optional<std::uint32_t> m_codeCount;
};

} // namespace PDF
