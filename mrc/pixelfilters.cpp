/*
 * Shrinks images by averaging and turns RGB into gray, one row at a time, as streams that pull
 * their samples from another stream. The geometry is worked out first, since the resampling filter
 * takes its row sizes and buffers from it. Each target row then uses up the source rows it spans,
 * so the input is read strictly forwards.
 */
#include "mrc/pixelfilters.h"

#include "base/streams/memory.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace TIFF {
namespace {

constexpr std::uint32_t kSixteenths = 16;
constexpr double kLargestScale = 32768; // so many 16-bit samples have a sum of 32 bits

// Divides by the scale and rounds to the nearest whole pixel, halves upwards: 101 pixels at 40
// sixteenths (2.5) give 3272 / 80, so 40.
std::uint32_t Reduce(std::uint32_t size, std::uint32_t sixteenths) {
    return static_cast<std::uint32_t>((std::uint64_t{size} * kSixteenths * 2 + sixteenths) /
                                      (std::uint64_t{sixteenths} * 2));
}

} // namespace

CResampleFilter::SGeometry::SGeometry(const CImageFormat& source, double scale)
    : sourceWidth(source.width), sourceHeight(source.height), bitsPerSample(source.bitsPerSample),
      samplesPerPixel(source.samplesPerPixel) {
    // Nothing is enlarged. The scale is rounded to sixteenths before the sizes are derived, so
    // that both agree: 2.53 becomes 40 sixteenths.
    if (scale > 1)
        sixteenths = static_cast<std::uint32_t>(std::lround(std::min(scale, kLargestScale) * kSixteenths));
    width = Reduce(sourceWidth, sixteenths);
    height = Reduce(sourceHeight, sixteenths);
}

CResampleFilter::CResampleFilter(BSE::CByteStreamPtr samples, const SGeometry& geometry)
    : CSampleStream(std::move(samples),
                    BSE::ComputeRowSize(geometry.width, geometry.samplesPerPixel, geometry.bitsPerSample),
                    geometry.height),
      m_geometry(geometry),
      m_row(BSE::ComputeRowSize(geometry.sourceWidth, geometry.samplesPerPixel, geometry.bitsPerSample)),
      m_sums(std::size_t{geometry.sourceWidth} * geometry.samplesPerPixel) {}

bool CResampleFilter::ReadRow(unsigned char* to) {
    const SGeometry& geometry = m_geometry;
    const std::uint32_t bits = geometry.bitsPerSample;
    // Differs from row to row when the scale is not whole.
    const std::uint32_t rows = geometry.GetRow(GetRow() + 1) - geometry.GetRow(GetRow());
    std::ranges::fill(m_sums, 0);
    for (std::uint32_t i = 0; i < rows; ++i) {
        // A short read fails before anything is written to the target.
        if (m_input->ReadAll(m_row.data(), m_row.size()) != m_row.size()) return false;
        if (bits == 8)
            for (std::size_t x = 0; x < m_sums.size(); ++x) m_sums[x] += m_row[x];
        else
            for (std::size_t x = 0; x < m_sums.size(); ++x)
                m_sums[x] += BSE::ReadSample(m_row.data(), x, bits);
    }

    std::memset(to, 0, m_rowSize);
    const std::uint32_t samples = geometry.samplesPerPixel;
    for (std::uint32_t x = 0, first = 0; x < geometry.width; ++x) {
        const std::uint32_t end = geometry.GetColumn(x + 1);
        // Must not be 0, as the sum is divided by it.
        const std::uint64_t count = std::uint64_t{end - first} * rows;
        for (std::uint32_t sample = 0; sample < samples; ++sample) {
            std::uint64_t sum = 0;
            for (std::uint32_t i = first; i < end; ++i) sum += m_sums[std::size_t{i} * samples + sample];
            // Rounds down: with one bit, three ones among four pixels give 0.
            const std::uint64_t mean = sum / count;
            BSE::WriteSample(to, std::uint64_t{x} * samples + sample, bits, static_cast<std::uint32_t>(mean));
        }
        first = end;
    }
    return true;
}

CConvertToGrayFilter::CConvertToGrayFilter(BSE::CByteStreamPtr samples, std::uint32_t width,
                                           std::uint32_t height)
    : CSampleStream(std::move(samples), width, height), m_row(std::size_t{width} * 3) {}

bool CConvertToGrayFilter::ReadRow(unsigned char* to) {
    if (m_input->ReadAll(m_row.data(), m_row.size()) != m_row.size()) return false;
    for (std::size_t x = 0; x < m_rowSize; ++x) {
        const unsigned char* pixel = &m_row[x * 3];
        // The weights add up to 255, so white stays 255 and no sum leaves the byte; pure red
        // becomes 76.
        to[x] = static_cast<unsigned char>((76 * pixel[0] + 150 * pixel[1] + 29 * pixel[2]) / 255);
    }
    return true;
}

} // namespace TIFF
