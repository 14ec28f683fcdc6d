// Colour spaces (ISO 32000-1, 8.6) as readers of content need them: what kind, how many components.
#pragma once

#include "pdf/color/colorvalue.h"
#include "pdf/core/imageinfo.h"

#include <map>
#include <memory>
#include <string_view>
#include <unordered_map>

namespace PDF {

// Belongs to the cache that made it; two pointers are equal when they mean the same space of one document.
class CColorSpace {
public:
    CColorSpace(TColorSpaceFamily family, int components, CObjectPtr object, const CColorSpace* base);

    [[nodiscard]] TColorSpaceFamily GetFamily() const { return m_family; }
    [[nodiscard]] std::string_view GetFamilyName() const { return GetName(m_family); }
    [[nodiscard]] bool IsDevice() const { return m_family <= TColorSpaceFamily::DeviceCMYK; }
    // 0 for Pattern: the colour of an uncoloured pattern has the components of its base.
    [[nodiscard]] int GetNComponents() const { return m_components; }
    // What the space was made from; empty for device spaces and the plain Pattern space.
    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    // The space below a Pattern or Indexed one, or null.
    [[nodiscard]] const CColorSpace* GetBaseColorSpace() const { return m_base; }
    // The colour that cs and CS select (ISO 32000-1, 8.6.5 and 8.6.6).
    [[nodiscard]] CColorValue GetInitialColor() const;

private:
    TColorSpaceFamily m_family;
    int m_components;
    CObjectPtr m_object;
    const CColorSpace* m_base;
};

// The colour spaces of one document, each made once. Clear it before the document's file closes.
class CColorSpaceCache {
public:
    // From a name or an array; null when it is no colour space.
    [[nodiscard]] const CColorSpace* Get(const CObjectPtr& object);
    // DeviceGray, DeviceRGB, DeviceCMYK (or G, RGB, CMYK) and Pattern; null for other names.
    [[nodiscard]] const CColorSpace* GetDevice(std::string_view name);
    [[nodiscard]] const CColorSpace* GetDevice(TColorSpaceFamily family);
    void Clear() { m_spaces.clear(); }

private:
    [[nodiscard]] std::unique_ptr<CColorSpace> Create(const CObjectPtr& object);

    // By the object, which the space keeps alive. Null: known to be none.
    struct Entry {
        CObjectPtr object;
        std::unique_ptr<CColorSpace> space;
    };
    std::unordered_map<const CObject*, Entry> m_spaces;
    std::map<TColorSpaceFamily, CColorSpace> m_device;
    int m_depth = 0;
};

} // namespace PDF
