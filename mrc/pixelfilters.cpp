#include "mrc/pixelfilters.h"

#include "base/streams/memory.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

namespace TIFF {
namespace {

constexpr std::uint32_t kSixteenths = 16;
constexpr double kLargestScale = 32768; // so many 16-bit samples have a sum of 32 bits

std::uint32_t Reduce(std::uint32_t size, std::uint32_t sixteenths) {
    return static_cast<std::uint32_t>((std::uint64_t{size} * kSixteenths * 2 + sixteenths) /
                                      (std::uint64_t{sixteenths} * 2));
}

} // namespace

CResampleFilter::SGeometry::SGeometry(const CImageFormat& source, double scale)
    : sourceWidth(source.width), sourceHeight(source.height), bitsPerSample(source.bitsPerSample),
      samplesPerPixel(source.samplesPerPixel) {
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
      m_sums(std::size_t{geometry.sourceWidth} * geometry.samplesPerPixel),
      m_totals(m_sums.size() + geometry.samplesPerPixel) {}

// Rows of bytes are added up in 16 bits first, as many as these can hold.
bool CResampleFilter::AddRows(std::uint32_t rows) {
    constexpr std::uint32_t mostRows = 0xFFFF / 0xFF;
    const bool isBytes = m_geometry.bitsPerSample == 8;
    std::ranges::fill(m_sums, 0);
    for (std::uint32_t i = 0; i < rows; ++i) {
        if (m_input->ReadAll(m_row.data(), m_row.size()) != m_row.size()) return false;
        if (!isBytes) {
            for (std::size_t x = 0; x < m_sums.size(); ++x)
                m_sums[x] += BSE::ReadSample(m_row.data(), x, m_geometry.bitsPerSample);
            continue;
        }
        if (i % mostRows == 0)
            m_shortSums.assign(m_row.begin(), m_row.end());
        else
            for (std::size_t x = 0; x < m_row.size(); ++x)
                m_shortSums[x] = static_cast<std::uint16_t>(m_shortSums[x] + m_row[x]);
        if ((i + 1) % mostRows == 0 || i + 1 == rows)
            for (std::size_t x = 0; x < m_sums.size(); ++x) m_sums[x] += m_shortSums[x];
    }
    return true;
}

bool CResampleFilter::ReadRow(unsigned char* to) {
    const SGeometry& geometry = m_geometry;
    const std::uint32_t rows = geometry.GetRow(GetRow() + 1) - geometry.GetRow(GetRow());
    if (!AddRows(rows)) return false;
    std::memset(to, 0, m_rowSize);
    if (geometry.samplesPerPixel == 3)
        WriteMeans(to, rows, std::integral_constant<std::size_t, 3>{});
    else
        WriteMeans(to, rows, std::size_t{geometry.samplesPerPixel});
    return true;
}

void CResampleFilter::WriteMeans(unsigned char* to, std::uint32_t rows, const auto samples) {
    const SGeometry& geometry = m_geometry;
    for (std::size_t channel = 0; channel < samples; ++channel) {
        std::int64_t total = 0;
        for (std::size_t i = channel; i < m_sums.size(); i += samples)
            m_totals[i + samples] = total += m_sums[i];
    }
    for (std::uint32_t x = 0, first = 0; x < geometry.width; ++x) {
        const std::uint32_t end = geometry.GetColumn(x + 1);
        const double share = 1 / (static_cast<double>(end - first) * rows);
        for (std::size_t i = 0; i < samples; ++i) {
            const std::int64_t sum = m_totals[end * samples + i] - m_totals[first * samples + i];
            // Half a step away from the next mean, which rounding thus can't reach.
            const double mean = (static_cast<double>(sum) + 0.5) * share;
            BSE::WriteSample(to, x * samples + i, geometry.bitsPerSample, static_cast<std::uint32_t>(mean));
        }
        first = end;
    }
}

CConvertToGrayFilter::CConvertToGrayFilter(BSE::CByteStreamPtr samples, std::uint32_t width,
                                           std::uint32_t height)
    : CSampleStream(std::move(samples), width, height), m_row(std::size_t{width} * 3) {}

bool CConvertToGrayFilter::ReadRow(unsigned char* to) {
    if (m_input->ReadAll(m_row.data(), m_row.size()) != m_row.size()) return false;
    for (std::size_t x = 0; x < m_rowSize; ++x) {
        const unsigned char* pixel = &m_row[x * 3];
        to[x] = static_cast<unsigned char>((76 * pixel[0] + 150 * pixel[1] + 29 * pixel[2]) / 255);
    }
    return true;
}

} // namespace TIFF
