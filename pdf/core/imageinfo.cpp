/*
 * Reads the depth and colour space of an image from its PDF objects, with the full names or the
 * short ones of inline images. ReadColorSpace finds the family by name, takes the component count
 * from kFamilies or from the object itself, and hands indexed spaces to ReadIndexed, which calls
 * it once more for the base. What can't be understood comes back as an empty CColorSpaceInfo,
 * whose 0 components are the sign of failure.
 */
#include "pdf/core/imageinfo.h"

#include "base/streams/stream.h"

#include <algorithm>
#include <vector>

namespace PDF {
namespace {

struct CFamily {
    std::string_view name;
    std::string_view shortName;
    int components; // 0: see the object
};
// In the order of TColorSpaceFamily.
constexpr CFamily kFamilies[] = {
    {"DeviceGray", "G", 1}, {"DeviceRGB", "RGB", 3}, {"DeviceCMYK", "CMYK", 4}, {"CalGray", "", 1},
    {"CalRGB", "", 3},      {"Lab", "", 3},          {"ICCBased", "", 0},       {"Indexed", "I", 1},
    {"Pattern", "", 0},     {"Separation", "", 1},   {"DeviceN", "", 0},
};

// A space is a bare name or an array that starts with one. Anything else yields an empty name and
// so no family.
std::optional<TColorSpaceFamily> GetFamily(const CObjectPtr& colorSpace) {
    return FindColorSpaceFamily((colorSpace.IsArray() ? colorSpace[0] : colorSpace).GetName());
}

std::string ReadPalette(const CObjectPtr& lookup, std::size_t size) {
    if (lookup.IsString()) return std::string(lookup.GetString().GetBytes().substr(0, size));
    std::string palette(size, '\0');
    const BSE::CByteStreamPtr data = lookup.GetDecodedStream();
    // The buffer has its full size before the read and is then cut to the bytes that came;
    // ReadIndexed pads it again.
    palette.resize(data.IsValid() ? data->ReadAll(reinterpret_cast<unsigned char*>(palette.data()), size)
                                  : 0);
    return palette;
}

CColorSpaceInfo ReadIndexed(const CObjectPtr& colorSpace) {
    // No indexed space can be the base of another one: a file could make a circle of them.
    if (GetFamily(colorSpace[1]) == TColorSpaceFamily::Indexed) return {};
    const CColorSpaceInfo baseInfo = ReadColorSpace(colorSpace[1]);
    if (baseInfo.components == 0) return {};
    CColorSpaceInfo info{TColorSpaceFamily::Indexed, 1};
    info.baseFamily = *baseInfo.family;
    info.baseComponents = baseInfo.components;
    // The entry is the highest index, not the count: 1 means 2 entries, which take 6 bytes over
    // DeviceRGB. 300 is clamped and gives 256 entries, -5 gives 1.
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
    const auto alternate = FindColorSpaceFamily(profile["Alternate"].GetName());
    // An alternate that is an array has no name to look up, so the count is 0 and ReadColorSpace
    // rejects the space.
    return alternate ? GetComponentCount(*alternate) : 0;
}

} // namespace

std::string_view GetName(TColorSpaceFamily family) {
    return kFamilies[static_cast<int>(family)].name;
}

int GetComponentCount(TColorSpaceFamily family) {
    return kFamilies[static_cast<int>(family)].components;
}

std::optional<TColorSpaceFamily> FindColorSpaceFamily(std::string_view name) {
    if (name == "CalCMYK") return TColorSpaceFamily::DeviceCMYK; // gone since PDF 1.2
    if (name == "NChannel") return TColorSpaceFamily::DeviceN;
    // Objects that are no names arrive as an empty string. Without the test for it they would
    // match the empty short name of CalGray.
    for (const CFamily& family : kFamilies)
        if (!name.empty() && (name == family.name || name == family.shortName))
            return static_cast<TColorSpaceFamily>(&family - kFamilies);
    return std::nullopt;
}

CColorSpaceInfo ReadColorSpace(const CObjectPtr& colorSpace) {
    const auto family = GetFamily(colorSpace);
    if (!family) return {};
    CColorSpaceInfo info{family, GetComponentCount(*family)};
    if (*family == TColorSpaceFamily::Indexed) return ReadIndexed(colorSpace);
    if (*family == TColorSpaceFamily::DeviceN) info.components = colorSpace[1].GetSize();
    if (*family == TColorSpaceFamily::ICCBased) info.components = CountProfileComponents(colorSpace[1]);
    // Pattern ends here too, as its count in the table is 0, and so does a DeviceN space without a
    // list of colorants.
    if (info.components == 0) return {};
    if (colorSpace.IsArray() && colorSpace[1].IsDictionary()) info.parameters = colorSpace[1];
    return info;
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
    // Only a missing entry means gray. One that is there but can't be read gives 0 components
    // instead.
    if (IsMask() || !colorSpace) return {TColorSpaceFamily::DeviceGray, 1};
    return ReadColorSpace(colorSpace);
}

} // namespace PDF
