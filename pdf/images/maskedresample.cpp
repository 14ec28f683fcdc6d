#include "pdf/images/maskedresample.h"

#include "pdf/images/resample.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace PDF {
namespace {

using CPlane = CMaskedResampleFilter::CPlane;

// The weight of a hidden pixel, and what each step of opacity adds to it. Hidden pixels thus decide only in a
// box that has no others.
constexpr std::uint32_t kHidden = 1;
constexpr std::uint32_t kWeightOfStep = 256;

// The first of the mask's pixels or rows that lie on this one of the image, and the one behind the last.
std::pair<int, int> FindInMask(int index, int imageSize, int maskSize) {
    return {ComputeBoxStart(maskSize, imageSize, index),
            static_cast<int>((std::int64_t{maskSize} * (index + 1) + imageSize - 1) / imageSize)};
}

std::size_t GetIndex(const CPlane& plane, int x, int y) {
    return static_cast<std::size_t>(std::int64_t{y} * plane.width + x);
}

// Of the pixels in a square, which may reach past the plane. Tells their highest opacity; when that is 0,
// nothing is stored.
unsigned char StoreMean(const CPlane& plane, int left, int top, int side, std::uint16_t* to) {
    const auto forEachPixel = [&](const auto& use) {
        for (int y = std::max(top, 0); y < std::min(top + side, plane.height); ++y)
            for (int x = std::max(left, 0); x < std::min(left + side, plane.width); ++x)
                use(GetIndex(plane, x, y));
    };
    std::uint32_t weight = 0;
    unsigned char highest = 0;
    forEachPixel([&](std::size_t pixel) {
        weight += plane.opacities[pixel];
        highest = std::max(highest, plane.opacities[pixel]);
    });
    for (std::size_t i = 0; weight > 0 && i < plane.components; ++i) {
        std::uint32_t sum = weight / 2;
        forEachPixel([&](std::size_t pixel) {
            sum += std::uint32_t{plane.opacities[pixel]} * plane.samples[pixel * plane.components + i];
        });
        to[i] = static_cast<std::uint16_t>(sum / weight);
    }
    return highest;
}

CPlane Halve(const CPlane& plane) {
    CPlane half{(plane.width + 1) / 2, (plane.height + 1) / 2, plane.components};
    half.opacities.resize(GetIndex(half, 0, half.height));
    half.samples.resize(half.opacities.size() * half.components);
    for (int y = 0; y < half.height; ++y) {
        for (int x = 0; x < half.width; ++x) {
            const std::size_t pixel = GetIndex(half, x, y);
            half.opacities[pixel] = StoreMean(plane, 2 * x, 2 * y, 2, &half.samples[pixel * half.components]);
        }
    }
    return half;
}

// Readers blend neighbouring pixels, and lossy codings whole blocks, so hidden pixels would still show at the
// edges. They take the colour of their visible neighbours, or without any that of the plane at half its size.
void FillHidden(CPlane& plane) {
    const auto hidden = std::ranges::count(plane.opacities, 0);
    if (hidden == 0 || hidden == std::ssize(plane.opacities)) return;
    CPlane half = Halve(plane);
    FillHidden(half);
    for (int y = 0; y < plane.height; ++y) {
        for (int x = 0; x < plane.width; ++x) {
            const std::size_t pixel = GetIndex(plane, x, y);
            std::uint16_t* const to = &plane.samples[pixel * plane.components];
            if (plane.opacities[pixel] > 0 || StoreMean(plane, x - 1, y - 1, 3, to) > 0) continue;
            std::copy_n(&half.samples[GetIndex(half, x / 2, y / 2) * half.components], half.components, to);
        }
    }
}

} // namespace

CMaskedResampleFilter::CMaskedResampleFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                             COpacity opacity, int width, int height)
    : CPixelFilter(std::move(source), format, format.GetNComponents()),
      m_opacity(std::move(opacity)), m_plane{width, height,
                                             static_cast<std::size_t>(format.GetNComponents())} {
    m_height = height;
    m_rowSize = BSE::ComputeRowSize(width, format.GetNComponents(), format.bitsPerComponent);
}

bool CMaskedResampleFilter::ReadRow(unsigned char* to) {
    if (!m_isLoaded && !Load()) return false;
    const std::size_t count = static_cast<std::size_t>(m_plane.width) * m_plane.components;
    const std::uint16_t* const from = &m_plane.samples[count * static_cast<std::size_t>(GetRow())];
    const auto bits = static_cast<std::uint32_t>(m_format.bitsPerComponent);
    std::fill_n(to, m_rowSize, 0);
    for (std::size_t i = 0; i < count; ++i) BSE::WriteSample(to, i, bits, from[i]);
    return true;
}

bool CMaskedResampleFilter::Load() {
    m_plane.samples.clear();
    m_plane.opacities.clear();
    m_nextMaskRow = 0;
    if (!m_opacity.samples->Rewind()) return false;
    for (int row = 0; row < m_plane.height; ++row)
        if (!LoadRow(row)) return false;
    // Readers may blur a coarser mask, and then show much of what it seems to hide.
    if (m_opacity.width >= m_plane.width && m_opacity.height >= m_plane.height) FillHidden(m_plane);
    m_isLoaded = true;
    return true;
}

bool CMaskedResampleFilter::LoadRow(int row) {
    const std::size_t components = m_plane.components;
    const auto width = static_cast<std::size_t>(m_format.width);
    const auto bits = static_cast<std::uint32_t>(m_format.bitsPerComponent);
    const int top = ComputeBoxStart(m_format.height, m_plane.height, row);
    const int bottom = ComputeBoxStart(m_format.height, m_plane.height, row + 1);
    // For each column of the source.
    std::vector<std::uint64_t> sums(width * components);
    std::vector<std::uint64_t> weights(width);
    for (int y = top; y < bottom; ++y) {
        const unsigned char* const samples = ReadPackedRow();
        if (!samples || !ReadWeights(y)) return false;
        for (std::size_t x = 0, i = 0; x < width; ++x) {
            const std::uint64_t weight = m_weights[x];
            weights[x] += weight;
            for (const std::size_t end = i + components; i < end; ++i)
                sums[i] += weight * (bits == 8 ? samples[i] : BSE::ReadSample(samples, i, bits));
        }
    }
    for (int box = 0; box < m_plane.width; ++box) {
        const int left = ComputeBoxStart(m_format.width, m_plane.width, box);
        const int right = ComputeBoxStart(m_format.width, m_plane.width, box + 1);
        const auto weight =
            std::accumulate(weights.begin() + left, weights.begin() + right, std::uint64_t{0});
        const auto pixels =
            static_cast<std::uint64_t>(right - left) * static_cast<std::uint64_t>(bottom - top);
        const std::uint64_t steps = (weight - pixels * kHidden) / kWeightOfStep;
        m_plane.opacities.push_back(static_cast<unsigned char>((steps + pixels - 1) / pixels));
        for (std::size_t i = 0; i < components; ++i) {
            std::uint64_t sum = weight / 2;
            for (int x = left; x < right; ++x) sum += sums[static_cast<std::size_t>(x) * components + i];
            m_plane.samples.push_back(static_cast<std::uint16_t>(sum / weight));
        }
    }
    return true;
}

// Each from the mean opacity of what lies on its pixel.
bool CMaskedResampleFilter::ReadWeights(int sourceRow) {
    const auto [top, bottom] = FindInMask(sourceRow, m_format.height, m_opacity.height);
    // A very wide row of the mask may lie on very many of the image.
    if (sourceRow > 0 &&
        FindInMask(sourceRow - 1, m_format.height, m_opacity.height) == std::pair(top, bottom))
        return true;
    m_maskRow.resize(static_cast<std::size_t>(m_opacity.width));
    m_maskSums.assign(m_maskRow.size(), 0);
    for (int y = top; y < bottom; ++y) {
        // The first one may lie on the row before as well.
        for (; m_nextMaskRow <= y; ++m_nextMaskRow) {
            if (m_opacity.samples->ReadAll(m_maskRow.data(), m_maskRow.size()) != m_maskRow.size())
                return false;
            if (m_opacity.isInverted)
                BSE::InvertSamples(m_maskRow.data(), m_maskRow.data(), m_maskRow.size());
        }
        std::ranges::transform(m_maskSums, m_maskRow, m_maskSums.begin(), std::plus());
    }
    for (auto x = static_cast<int>(m_maskColumns.size()); x < m_format.width; ++x)
        m_maskColumns.push_back(FindInMask(x, m_format.width, m_opacity.width));
    m_weights.resize(m_maskColumns.size());
    std::ranges::transform(m_maskColumns, m_weights.begin(), [&, rows = bottom - top](const auto& columns) {
        const auto [left, right] = columns;
        const auto sum =
            std::accumulate(m_maskSums.begin() + left, m_maskSums.begin() + right, std::int64_t{0});
        const std::int64_t count = std::int64_t{right - left} * rows;
        // Rounded up: what shows at all isn't hidden.
        const std::int64_t opacity = count == 1 ? sum : (sum + count - 1) / count;
        return kHidden + static_cast<std::uint32_t>(opacity) * kWeightOfStep;
    });
    return true;
}

} // namespace PDF
