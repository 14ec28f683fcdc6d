#include "pdf/core/imageinfo.h"

#include "base/streams/stream.h"

#include <algorithm>
#include <vector>

namespace PDF {
namespace {

struct Family {
    std::string_view name;
    std::string_view fullName;
    int components;
};

constexpr Family kFamilies[] = {
    {"DeviceGray", "DeviceGray", 1},
    {"G", "DeviceGray", 1},
    {"CalGray", "CalGray", 1},
    {"DeviceRGB", "DeviceRGB", 3},
    {"RGB", "DeviceRGB", 3},
    {"CalRGB", "CalRGB", 3},
    {"Lab", "Lab", 3},
    {"DeviceCMYK", "DeviceCMYK", 4},
    {"CMYK", "DeviceCMYK", 4},
    {"CalCMYK", "DeviceCMYK", 4},
    {"Separation", "Separation", 1},
};

CColorSpaceInfo MakeInfo(std::string_view family, int components) {
    CColorSpaceInfo info;
    info.family = family;
    info.components = components;
    return info;
}

std::string ReadPalette(const CObjectPtr& lookup, std::size_t size) {
    if (lookup.IsString()) return std::string(lookup.GetString().GetBytes().substr(0, size));
    std::string palette(size, '\0');
    const BSE::CByteStreamPtr data = lookup.GetDecodedStream();
    palette.resize(data.IsValid() ? data->ReadAll(reinterpret_cast<unsigned char*>(palette.data()), size)
                                  : 0);
    return palette;
}

CColorSpaceInfo ReadIndexed(const CObjectPtr& colorSpace) {
    // No indexed space can be the base of another one: a file could make a circle of them.
    const CObjectPtr base = colorSpace[1];
    const std::string_view baseName = base.IsArray() ? base[0].GetName() : base.GetName();
    if (baseName == "Indexed" || baseName == "I") return {};
    const CColorSpaceInfo baseInfo = ReadColorSpace(base);
    if (baseInfo.components == 0) return {};
    CColorSpaceInfo info = MakeInfo("Indexed", 1);
    info.baseFamily = baseInfo.family;
    info.baseComponents = baseInfo.components;
    info.paletteSize = std::clamp(colorSpace[2].GetInteger(), 0, 255) + 1;
    const auto size = static_cast<std::size_t>(info.paletteSize * info.baseComponents);
    info.palette = ReadPalette(colorSpace[3], size);
    info.palette.resize(size); // a table cut short is black from there on
    return info;
}

// Profiles without N are told by their alternate space, when that is a device space.
int CountProfileComponents(const CObjectPtr& profile) {
    const std::int32_t count = profile["N"].GetInteger();
    if (count == 1 || count == 3 || count == 4) return count;
    const std::string_view name = profile["Alternate"].GetName();
    const auto* family = std::ranges::find(kFamilies, name, &Family::name);
    return family != std::end(kFamilies) ? family->components : 0;
}

} // namespace

CColorSpaceInfo ReadColorSpace(const CObjectPtr& colorSpace) {
    const std::string_view name = colorSpace.IsArray() ? colorSpace[0].GetName() : colorSpace.GetName();
    if (const auto* family = std::ranges::find(kFamilies, name, &Family::name);
        family != std::end(kFamilies)) {
        CColorSpaceInfo info = MakeInfo(family->fullName, family->components);
        if (colorSpace.IsArray() && colorSpace[1].IsDictionary()) info.parameters = colorSpace[1];
        return info;
    }
    if (!colorSpace.IsArray()) return {};
    if (name == "Indexed" || name == "I") return ReadIndexed(colorSpace);
    if (name == "DeviceN" || name == "NChannel") return MakeInfo("DeviceN", colorSpace[1].GetSize());
    if (name == "ICCBased") {
        const int components = CountProfileComponents(colorSpace[1]);
        return components > 0 ? MakeInfo(name, components) : CColorSpaceInfo();
    }
    return {};
}

CObjectPtr CImageInfo::Get(std::string_view key, std::string_view shortKey) const {
    const CObjectPtr entry = m_image[key];
    return entry ? entry : m_image[shortKey];
}

std::int32_t CImageInfo::GetBitsPerComponent() const {
    return IsMask() ? 1 : Get("BitsPerComponent", "BPC").GetInteger();
}

CColorSpaceInfo CImageInfo::GetColorSpace() const {
    const CObjectPtr colorSpace = Get("ColorSpace", "CS");
    return IsMask() || !colorSpace ? MakeInfo("DeviceGray", 1) : ReadColorSpace(colorSpace);
}

} // namespace PDF
