#include "mrc/cutobjects.h"

#include "mrc/pictures.h"

#include <algorithm>
#include <array>
#include <optional>

namespace TIFF {
namespace {

// Levels by which the background may change along the edge of a picture that cuts nothing. With a higher
// number, pale stamps stay cut; with a lower one, pictures grow over shaded paper.
constexpr int kTolerance = 60;
// Pixels of the background by which a picture may grow on each side. With fewer, larger stamps stay cut; more
// cost bytes where tables are tinted.
constexpr std::int32_t kMostGrowth = 40;

std::int32_t RoundDown(std::int64_t position, std::int64_t fromSize, std::int64_t toSize) {
    return static_cast<std::int32_t>(position * toSize / fromSize);
}
std::int32_t RoundUp(std::int64_t position, std::int64_t fromSize, std::int64_t toSize) {
    return static_cast<std::int32_t>((position * toSize + fromSize - 1) / fromSize);
}

// The pixels of one image that a place on another one of the same page touches.
CRegion FindTouched(const CRegion& place, const COCRImage& from, const COCRImage& to) {
    return {RoundDown(place.left, from.width, to.width), RoundDown(place.top, from.height, to.height),
            RoundUp(place.right, from.width, to.width), RoundUp(place.bottom, from.height, to.height)};
}
// Those that it covers.
CRegion FindCovered(const CRegion& place, const COCRImage& from, const COCRImage& to) {
    return {RoundUp(place.left, from.width, to.width), RoundUp(place.top, from.height, to.height),
            RoundDown(place.right, from.width, to.width), RoundDown(place.bottom, from.height, to.height)};
}

bool IsEven(const COCRImage& image, const CRegion& place) {
    const std::size_t samples = image.bitsPerPixel / 8;
    std::array<int, 3> darkest{255, 255, 255}, lightest{};
    for (std::int32_t y = place.top; y < place.bottom; ++y) {
        const unsigned char* const row = image.GetRow(static_cast<std::size_t>(y));
        for (std::int32_t x = place.left; x < place.right; ++x)
            for (std::size_t i = 0; i < samples; ++i) {
                const int sample = row[static_cast<std::size_t>(x) * samples + i];
                darkest[i] = std::min(darkest[i], sample);
                lightest[i] = std::max(lightest[i], sample);
            }
    }
    for (std::size_t i = 0; i < samples; ++i)
        if (lightest[i] - darkest[i] > kTolerance) return false;
    return true;
}

// Grows a place until nothing is cut. Nothing if that was so from the start, or takes too much.
std::optional<CRegion> FindWhole(const CRegion& cut, const COCRImage& image) {
    const auto width = static_cast<std::int32_t>(image.width),
               height = static_cast<std::int32_t>(image.height);
    CRegion place = cut;
    for (std::int32_t growth = 0; growth <= kMostGrowth; ++growth) {
        const auto& [left, top, right, bottom] = place;
        const CRegion next = {left - (left > 0 && !IsEven(image, {left, top, left + 1, bottom})),
                              top - (top > 0 && !IsEven(image, {left, top, right, top + 1})),
                              right + (right < width && !IsEven(image, {right - 1, top, right, bottom})),
                              bottom +
                                  (bottom < height && !IsEven(image, {left, bottom - 1, right, bottom}))};
        if (next == place) return growth > 0 ? std::optional(place) : std::nullopt;
        place = next;
    }
    return std::nullopt;
}

} // namespace

std::vector<CRegion> FindCutObjects(const std::vector<CRegion>& pictures, const COCRImage& background,
                                    const COCRImage& page) {
    std::vector<CRegion> objects;
    for (const CRegion& picture : pictures)
        if (const auto whole = FindWhole(FindTouched(picture, page, background), background))
            objects.push_back(FindTouched(*whole, background, page));
    return objects;
}

void RemoveObjects(const std::vector<CRegion>& objects, COCRImage& background, const COCRImage& page) {
    for (const CRegion& object : objects)
        FillBehindPicture(background, FindCovered(object, page, background), 1);
}

} // namespace TIFF
