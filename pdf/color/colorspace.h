// Colour spaces (ISO 32000-1, 8.6): what content and images need to know of them, and the way from their
// colours to RGB, CMYK and gray.
#pragma once

#include "base/errorcontext.h"
#include "pdf/color/cms.h"
#include "pdf/color/colorvalue.h"
#include "pdf/content/functions/function.h"
#include "pdf/core/imageinfo.h"

#include <array>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace PDF {

// Belongs to the cache that made it; two pointers are equal when they mean the same space of one document.
//
// Samples are bytes, one a component, pixels one after the other; each byte covers the component's interval
// of the default decode array. Converting fills caches of the space: one thread at a time.
class CColorSpace {
public:
    virtual ~CColorSpace() = default;
    CColorSpace(const CColorSpace&) = delete;
    CColorSpace& operator=(const CColorSpace&) = delete;

    [[nodiscard]] TColorSpaceFamily GetFamily() const { return m_family; }
    [[nodiscard]] std::string_view GetFamilyName() const { return GetName(m_family); }
    [[nodiscard]] bool IsDevice() const { return m_family <= TColorSpaceFamily::DeviceCMYK; }
    // From 1 to 32; 0 for Pattern: the colour of an uncoloured pattern has the components of its base.
    [[nodiscard]] int GetNComponents() const { return m_components; }
    // What the space was made from; empty for device spaces and the plain Pattern space.
    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    // Red, Cyan, or the name of a spot colour; empty when there is none.
    [[nodiscard]] virtual std::string GetComponentName(int index) const;
    // The colour that cs and CS select (ISO 32000-1, 8.6.5 and 8.6.6).
    [[nodiscard]] CColorValue GetInitialColor() const;
    // One interval a component.
    [[nodiscard]] virtual std::span<const CInterval> GetDefaultDecode() const;

    // What the samples of a pixel are; None for inks, palettes and the like.
    [[nodiscard]] virtual TPixelFormat GetPixelFormat() const { return TPixelFormat::None; }
    // All colours are gray; some colour may not be. A palette of two entries can be both.
    [[nodiscard]] virtual bool IsGray() const { return false; }
    [[nodiscard]] virtual bool HasColor() const { return false; }

    // The space below a Pattern or Indexed one, or null.
    [[nodiscard]] virtual const CColorSpace* GetBaseColorSpace() const { return nullptr; }
    // What stands in for an ICC profile, or takes the mixed inks of Separation and DeviceN; or null.
    [[nodiscard]] virtual const CColorSpace* GetAlternateColorSpace() const { return nullptr; }
    // Of an Indexed space: the highest index, up to 255, and always 256 entries with the samples of the base.
    [[nodiscard]] virtual int GetHival() const { return 0; }
    [[nodiscard]] virtual std::span<const unsigned char> GetLookupTable() const { return {}; }

    // The colour of a pixel; no colour for Pattern.
    [[nodiscard]] CColorValue SamplesToColor(const unsigned char* pixel) const;

    // Pixels in the samples of the base or alternate space; unchanged where there is none.
    virtual bool ExpandSamples(const unsigned char* from, unsigned char* to, std::size_t count) const;
    // To Gray, RGB, BGRA or CMYK. False, and nothing useful in `to`, when the space can't be converted. `to`
    // may be `from` only where a pixel doesn't grow.
    [[nodiscard]] virtual bool ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                          TPixelFormat format) const = 0;
    // The same for one colour: 1, 3 or 4 components from 0 to 1, or no colour when it can't be converted.
    [[nodiscard]] virtual CColorValue ConvertColor(const CColorValue& color, TPixelFormat format) const = 0;

protected:
    CColorSpace(TColorSpaceFamily family, int components, CObjectPtr object);
    void SetNComponents(int components) { m_components = components; }

private:
    const TColorSpaceFamily m_family;
    int m_components;
    const CObjectPtr m_object;
};

// The colour spaces of one document, each made once, and the colour management that they share. Clear it
// before the document's file closes.
class CColorSpaceCache {
public:
    // Spaces that are written wrongly, but understood, are reported to `errors`.
    explicit CColorSpaceCache(BSE::IErrorContext* errors = nullptr);
    ~CColorSpaceCache();

    // From a name, an array or the stream of an ICC profile; null when it is no colour space.
    [[nodiscard]] const CColorSpace* Get(const CObjectPtr& object);
    // DeviceGray, DeviceRGB, DeviceCMYK (or G, RGB, CMYK) and Pattern; null for other names.
    [[nodiscard]] const CColorSpace* GetDevice(std::string_view name);
    [[nodiscard]] const CColorSpace* GetDevice(TColorSpaceFamily family);
    // One ink of DeviceCMYK as a space of its own; null when the name is another one.
    [[nodiscard]] const CColorSpace* GetProcessColorant(std::string_view name);
    void Clear();

    // That mix the inks of its spaces.
    [[nodiscard]] CSharedFunctions& GetFunctions() { return m_functions; }
    // Made on first use.
    [[nodiscard]] CCMS& GetCMS();

    // Each transform takes some milliseconds to make, each function some memory, and a file can ask for
    // thousands with a few bytes each.
    void LimitCost(std::uint64_t fileLength);
    [[nodiscard]] bool TakeTransform() { return m_transforms.Take(1); }
    // Some spaces can't be converted for what that would cost.
    [[nodiscard]] bool IsTooCostly() const {
        return m_transforms.IsOverdrawn() || m_functions.functions.IsOverdrawn();
    }

private:
    using CColorSpacePtr = std::unique_ptr<CColorSpace>;

    [[nodiscard]] const CColorSpace* Find(const CObjectPtr& object, const CObjectPtr& array);
    [[nodiscard]] const CColorSpace* Make(const CObjectPtr& array);
    [[nodiscard]] CColorSpacePtr Create(TColorSpaceFamily family, const CObjectPtr& array);

    // By the object, which is kept alive. Null: known to be none, or just being made.
    struct Entry {
        CObjectPtr object;
        const CColorSpace* space = nullptr;
    };

    BSE::IErrorContext* m_errors;
    std::shared_ptr<CCMS> m_cms; // before the spaces, whose profiles it made
    CSharedFunctions m_functions;
    common::Budget m_transforms{UINT64_MAX};
    std::vector<CColorSpacePtr> m_owned;
    std::unordered_map<const CObject*, Entry> m_spaces;
    std::unordered_map<std::string, const CColorSpace*> m_equals; // by what their arrays say
    std::map<TColorSpaceFamily, CColorSpacePtr> m_device;
    std::array<CColorSpacePtr, 4> m_colorants;
    int m_depth = 0;
};

} // namespace PDF
