// What stands between a page and the images that are written of it: rows of chunky samples, pulled through
// while the image is coded.
#pragma once

#include "base/filters/rows.h"
#include "imaging/tiff/image.h"
#include "mrc/segmentation.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// One layer at the page's size, read from the page in place. Page, segmentation and layer must outlive the
// filter.
class CSegmentationFilter final : public BSE::CSampleStream {
public:
    CSegmentationFilter(const COCRImage& page, const CSegmentationInfo& info,
                        const CSegmentationInfo::CLayer& layer);

protected:
    bool ReadRow(unsigned char* to) override;

private:
    void PrepareFill();

    const COCRImage& m_page;
    const CSegmentationInfo& m_info;
    const CSegmentationInfo::CLayer& m_layer;
    std::vector<unsigned char> m_fill; // a row of the colours of the present blocks
};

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
    };
    CResampleFilter(BSE::CByteStreamPtr samples, const SGeometry& geometry);

protected:
    bool ReadRow(unsigned char* to) override;

private:
    // Where the source pixels of the new one begin.
    [[nodiscard]] std::uint32_t GetStart(std::uint32_t position, std::uint32_t size,
                                         std::uint32_t sourceSize) const;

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
