// What filters must know of an image and its colour space, read from the bare PDF objects.
#pragma once

#include "pdf/core/object.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace PDF {

enum class TColorSpaceFamily {
    DeviceGray,
    DeviceRGB,
    DeviceCMYK,
    CalGray,
    CalRGB,
    Lab,
    ICCBased,
    Indexed,
    Pattern,
    Separation,
    DeviceN,
};
[[nodiscard]] std::string_view GetName(TColorSpaceFamily family);
// 0 where only the colour space itself knows.
[[nodiscard]] int GetComponentCount(TColorSpaceFamily family);
// Also by the short names of inline images.
[[nodiscard]] std::optional<TColorSpaceFamily> FindColorSpaceFamily(std::string_view name);

struct CColorSpaceInfo {
    std::optional<TColorSpaceFamily> family; // none when the object is no colour space
    int components = 0;
    CObjectPtr parameters = {}; // the dictionary of a calibrated space
    // Of an indexed space: the palette with its entries' components one after the other.
    TColorSpaceFamily baseFamily{};
    int baseComponents = 0;
    int paletteSize = 0;
    std::string palette = {};
};

[[nodiscard]] CColorSpaceInfo ReadColorSpace(const CObjectPtr& colorSpace);

// An image's dictionary, or an inline image's with its short keys.
class CImageInfo {
public:
    explicit CImageInfo(const CObjectPtr& image) : m_image(image) {}

    [[nodiscard]] std::int32_t GetWidth() const { return Get("Width", "W").GetInteger(); }
    [[nodiscard]] std::int32_t GetHeight() const { return Get("Height", "H").GetInteger(); }
    [[nodiscard]] std::int32_t GetBitsPerComponent() const;
    // Gray for masks and when there is none.
    [[nodiscard]] CColorSpaceInfo GetColorSpace() const;

    [[nodiscard]] CObjectPtr Get(std::string_view key, std::string_view shortKey) const;
    [[nodiscard]] bool IsMask() const { return Get("ImageMask", "IM").GetBoolean(); }

private:
    CObjectPtr m_image;
};

} // namespace PDF
