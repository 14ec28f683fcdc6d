/*
 * Makes and converts rasters in memory and measures their range of colour. The conversions write
 * into a fresh raster or a copy, and carry the resolution over, swapped or doubled where the shape
 * demands it. A fresh raster is all zero, which the code for 1-bit pixels relies on, as it sets
 * bits but doesn't clear them. ComputeMiddleBrightness builds on the extremes that FindRange
 * collects.
 */
#include "mrc/analysis/bitmap.h"

#include "base/filters/rows.h"
#include "pdf/color/colorimetry.h"
#include "platform/memory.h"

#include <algorithm>

namespace TIFF {
namespace {

void CopyPixel(const COCRImage& from, std::size_t fromX, std::size_t fromY, COCRImage& to, std::size_t toX,
               std::size_t toY) {
    const unsigned char* source = from.GetRow(fromY);
    unsigned char* target = to.GetRow(toY);
    if (from.bitsPerPixel == 1) {
        // The high bit comes first: column 10 lies in byte 1, and a shift by 5 brings its bit to
        // the lowest place.
        const int bit = source[fromX / 8] >> (7 - fromX % 8) & 1;
        // The bit is or-ed in, so the target pixel must still be 0.
        target[toX / 8] = static_cast<unsigned char>(target[toX / 8] | bit << (7 - toX % 8));
    } else {
        const std::size_t size = from.bitsPerPixel / 8;
        std::copy_n(source + fromX * size, size, target + toX * size);
    }
}

// Mitchell and Netravali's curve along four neighbours, a quarter of the way from `near` to `next`. One that
// goes through them gives thin strokes rims, which a mask shows as notches.
void Interpolate(const unsigned char* before, const unsigned char* near, const unsigned char* next,
                 const unsigned char* last, std::size_t count, unsigned char* __restrict to) {
    for (std::size_t i = 0; i < count; ++i) {
        // The weights add up to 128, so flat areas keep their value; 64 rounds and the shift
        // divides. The negative weights can overshoot at edges, hence the clamp. Values of 0, 0,
        // 255 and 255 make 7969, which gives 62.
        const int sum = 100 * near[i] + 33 * next[i] - 3 * before[i] - 2 * last[i] + 64;
        to[i] = static_cast<unsigned char>(std::clamp(sum >> 7, 0, 255));
    }
}

} // namespace

std::vector<unsigned char> MakeSamples(std::size_t count) {
    std::vector<unsigned char> samples;
    platform::ReserveToFill(samples, count);
    samples.resize(count);
    return samples;
}

// GetRowSize can be used here because width and bitsPerPixel are declared, and so initialised,
// before pixels.
COCRImage::COCRImage(std::uint32_t columns, std::uint32_t rows, std::uint32_t bits)
    : width(columns), height(rows), bitsPerPixel(bits), pixels(MakeSamples(GetRowSize() * rows)) {}

COCRImage MakeUpright(const COCRImage& image, std::uint32_t orientation) {
    // Orientation 1 is upright already; it and values out of range give a plain copy.
    if (orientation < 2 || orientation > 8) return image;
    const bool swapsAxes = orientation >= 5;
    const bool mirrorsColumns = orientation == 2 || orientation == 3 || orientation == 6 || orientation == 7;
    const bool mirrorsRows = orientation == 3 || orientation == 4 || orientation == 7 || orientation == 8;

    COCRImage upright(swapsAxes ? image.height : image.width, swapsAxes ? image.width : image.height,
                      image.bitsPerPixel);
    upright.resolutionX = swapsAxes ? image.resolutionY : image.resolutionX;
    upright.resolutionY = swapsAxes ? image.resolutionX : image.resolutionY;
    for (std::size_t y = 0; y < upright.height; ++y)
        for (std::size_t x = 0; x < upright.width; ++x) {
            // Goes from each target pixel back to where it is stored. With orientation 6 and a
            // stored raster of 3 by 2, target (0, 0) has column 1 and row 0; swapped, that is x 0
            // and y 1, the stored bottom left corner.
            const std::size_t column = mirrorsColumns ? upright.width - 1 - x : x;
            const std::size_t row = mirrorsRows ? upright.height - 1 - y : y;
            CopyPixel(image, swapsAxes ? row : column, swapsAxes ? column : row, upright, x, y);
        }
    return upright;
}

COCRImage Invert(COCRImage image) {
    BSE::InvertSamples(image.pixels.data(), image.pixels.data(), image.pixels.size());
    return image;
}

COCRImage Binarize(const COCRImage& image, int threshold) {
    COCRImage bitonal(image.width, image.height, 1);
    bitonal.resolutionX = image.resolutionX;
    bitonal.resolutionY = image.resolutionY;
    for (std::size_t y = 0; y < image.height; ++y) {
        const unsigned char* from = image.GetRow(y);
        unsigned char* to = bitonal.GetRow(y);
        for (std::size_t x = 0; x < image.width; ++x) {
            // Needs 8 or 24 bits a pixel; with 1 bit the step would be 0.
            const unsigned char* pixel = from + x * (image.bitsPerPixel / 8);
            const int gray =
                image.bitsPerPixel == 24 ? PDF::ComputeGray(pixel[0], pixel[1], pixel[2]) : pixel[0];
            // A pixel equal to the threshold stays 0: with 128, a gray of 128 leaves the bit clear
            // and 129 sets it.
            if (gray > threshold) to[x / 8] = static_cast<unsigned char>(to[x / 8] | 0x80 >> x % 8);
        }
    }
    return bitonal;
}

COCRImage Double(const COCRImage& image) {
    const std::size_t samples = image.bitsPerPixel / 8, size = image.GetRowSize(), margin = 2 * samples;
    COCRImage large(image.width * 2, image.height * 2, image.bitsPerPixel);
    large.resolutionX = image.resolutionX * 2;
    large.resolutionY = image.resolutionY * 2;
    const std::int64_t last = std::int64_t{image.height} - 1;
    const auto getRow = [&](std::int64_t y) {
        return image.GetRow(static_cast<std::size_t>(std::clamp<std::int64_t>(y, 0, last)));
    };
    // The horizontal pass reaches two pixels beyond either end of the row, hence the margins.
    std::vector<unsigned char> row(size + 2 * margin), left(size), right(size);
    unsigned char* const middle = &row[margin];
    for (std::uint32_t i = 0; i < large.height; ++i) {
        // Each source row gives two, a quarter above and a quarter below its middle, and `step`
        // points to the neighbour on that side. Row 5 has y 2 and step 1 and uses rows 1 to 4. Row
        // 0 asks for 1, 0, -1 and -2, which getRow clamps to 1, 0, 0 and 0; this is why y is
        // signed.
        const std::int64_t y = i / 2, step = i % 2 == 0 ? -1 : 1;
        Interpolate(getRow(y - step), getRow(y), getRow(y + step), getRow(y + 2 * step), size, middle);
        for (std::size_t x = 0; x < margin; ++x) { // the first and the last pixel stand there three times
            row[x] = middle[x % samples];
            middle[size + x] = middle[size - samples + x % samples];
        }
        // Neighbouring pixels are the same row shifted by whole pixels, so channels don't mix.
        // Left halves lean towards the pixel before, right halves towards the one after.
        Interpolate(middle + samples, middle, middle - samples, middle - margin, size, left.data());
        Interpolate(middle - samples, middle, middle + samples, middle + margin, size, right.data());
        unsigned char* to = large.GetRow(i);
        for (std::size_t x = 0; x < size; x += samples, to += 2 * samples) {
            std::copy_n(&left[x], samples, to);
            std::copy_n(&right[x], samples, to + samples);
        }
    }
    return large;
}

// Whole rows are compared at once, whatever their channels.
CColorRange FindRange(const COCRImage& image) {
    const std::size_t size = image.GetRowSize();
    std::vector<unsigned char> lowest(size, 255), highest(size, 0);
    for (std::size_t y = 0; y < image.height; ++y) {
        const unsigned char* const row = image.GetRow(y);
        for (std::size_t x = 0; x < size; ++x) lowest[x] = std::min(lowest[x], row[x]);
        for (std::size_t x = 0; x < size; ++x) highest[x] = std::max(highest[x], row[x]);
    }
    CColorRange range;
    const std::size_t samples = image.bitsPerPixel / 8;
    // Byte x belongs to channel x % samples, as rows of whole bytes have no padding. With 8 bits a
    // pixel the second and third channel keep their initial 255 and 0.
    for (std::size_t x = 0; x < size; ++x) {
        range.darkest[x % samples] = std::min(range.darkest[x % samples], lowest[x]);
        range.brightest[x % samples] = std::max(range.brightest[x % samples], highest[x]);
    }
    return range;
}

std::uint8_t ComputeMiddleBrightness(const COCRImage& image) {
    const CColorRange range = FindRange(image);
    // Extremes are taken by channel and may come from different pixels, so this colour need not
    // occur in the image. 30 and 201 give 115, rounded down.
    const auto getMiddle = [&](std::size_t i) { return (range.darkest[i] + range.brightest[i]) / 2; };
    return static_cast<std::uint8_t>(
        image.bitsPerPixel == 24 ? PDF::ComputeGray(getMiddle(0), getMiddle(1), getMiddle(2)) : getMiddle(0));
}

} // namespace TIFF
