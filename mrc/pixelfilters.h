// What stands between a page and the images that are written of it: rows of chunky samples, pulled through
// while the image is coded.
#pragma once

#include "base/filters/rows.h"
#include "imaging/tiff/image.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// Makes an image smaller: each new pixel is the mean of those that it covers. These are whole pixels, so
// their number differs by one from place to place.
class CResampleFilter final : public BSE::CSampleStream {
public:
    // The size that an image will have. Factors are rounded to sixteenths.
    struct SGeometry {
        std::uint32_t sourceWidth = 0, sourceHeight = 0;
        std::uint32_t bitsPerSample = 0, samplesPerPixel = 0;
        std::uint32_t width = 0, height = 0;
        std::uint32_t sixteenths = 16; // of a source pixel in a new one, at least 16

        SGeometry(const CImageFormat& source, double scale);
        // Whether anything changes, and enough is left to be an image.
        [[nodiscard]] bool IsReduced() const { return width != sourceWidth || height != sourceHeight; }
        [[nodiscard]] bool IsValid() const { return width >= 2 && height >= 2; }
        // Where the source pixels of a new one begin.
        [[nodiscard]] std::uint32_t GetColumn(std::uint32_t x) const {
            return x == width ? sourceWidth : GetStart(x);
        }
        [[nodiscard]] std::uint32_t GetRow(std::uint32_t y) const {
            return y == height ? sourceHeight : GetStart(y);
        }

    private:
        [[nodiscard]] std::uint32_t GetStart(std::uint32_t position) const {
            return static_cast<std::uint32_t>(std::uint64_t{position} * sixteenths / 16);
        }
    };
    CResampleFilter(BSE::CByteStreamPtr samples, const SGeometry& geometry);

protected:
    bool ReadRow(unsigned char* to) override;

private:
    SGeometry m_geometry;
    std::vector<unsigned char> m_row;
    std::vector<std::uint32_t> m_sums; // of each sample of a row over the rows of the new one
};

// RGB to one byte a pixel.
class CConvertToGrayFilter final : public BSE::CSampleStream {
public:
    CConvertToGrayFilter(BSE::CByteStreamPtr samples, std::uint32_t width, std::uint32_t height);

protected:
    bool ReadRow(unsigned char* to) override;

private:
    std::vector<unsigned char> m_row;
};

} // namespace TIFF
