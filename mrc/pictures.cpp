#include "mrc/pictures.h"

#include "mrc/analysis/resultxml.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>

namespace TIFF {
namespace {

// The share of a page that pictures may cover before it is left in one piece. With a higher one, layers are
// paid for that hardly show; with a lower one, text beside large pictures loses its sharp mask.
constexpr double kMostOfPage = 0.85;
// Pixels around a picture whose colours go on behind it. Fewer carry grain there; more reach into the text
// beside it.
constexpr std::int32_t kBorder = 4;
// Pixels across the thickest stroke that is kept from going on behind a picture. With fewer, cut letters
// leave dark streaks in the layers; more lighten tinted fields, too.
constexpr std::size_t kThickStroke = 8;
using CColor = std::array<unsigned char, 3>; // gray pages use the first

// How far the colours around a picture reach in from each side.
struct CMargins {
    std::int32_t low, high;

    // Up to the next border between blocks; both sides share what is too narrow.
    CMargins(std::int32_t from, std::int32_t to, std::int32_t blockSize)
        : low(blockSize - from % blockSize), high(std::max(1, to % blockSize)) {
        const std::int32_t size = to - from;
        if (size > low + high) return;
        low = size / 2;
        high = size - low;
    }
};

// What goes on behind a picture is paper, not the letters that its edge cuts: each pixel becomes as light as
// any that is no farther from it than letters are thick.
void RemoveStrokes(std::vector<unsigned char>& pixels, std::size_t samples) {
    const std::vector<unsigned char> old = pixels;
    for (std::size_t step = samples; step <= std::min(kThickStroke * samples, old.size()); step += samples)
        for (std::size_t i = step; i < old.size(); ++i) {
            pixels[i] = std::max(pixels[i], old[i - step]);
            pixels[i - step] = std::max(pixels[i - step], old[i]);
        }
}

class CFiller {
public:
    CFiller(COCRImage& page, const CRegion& picture, std::int32_t blockSize)
        : m_page(page), m_samples(page.bitsPerPixel / 8), m_picture(picture),
          m_columns(picture.left, picture.right, blockSize), m_rows(picture.top, picture.bottom, blockSize) {}

    void Fill() {
        const auto& [left, top, right, bottom] = m_picture;
        const std::int32_t before = std::max(left - kBorder, 0), above = std::max(top - kBorder, 0);
        const std::int32_t behind = std::min(right + kBorder, static_cast<std::int32_t>(m_page.width));
        const std::int32_t below = std::min(bottom + kBorder, static_cast<std::int32_t>(m_page.height));
        FillAll(GetMean({{left, above, right, top},
                         {left, bottom, right, below},
                         {before, top, left, bottom},
                         {right, top, behind, bottom}}));
        FillRows(above, top, top, 1, m_rows.low);
        FillRows(bottom, below, bottom - 1, -1, m_rows.high);
        FillColumns(before, left, left, 1, m_columns.low);
        FillColumns(right, behind, right - 1, -1, m_columns.high);
    }

private:
    [[nodiscard]] unsigned char* GetPixel(std::int32_t x, std::int32_t y) const {
        return m_page.GetRow(static_cast<std::size_t>(y)) + static_cast<std::size_t>(x) * m_samples;
    }
    // White where there is nothing.
    [[nodiscard]] CColor GetMean(std::initializer_list<CRegion> regions) const {
        std::array<std::uint64_t, 3> sums{};
        std::uint64_t count = 0;
        for (const CRegion& region : regions)
            for (std::int32_t y = region.top; y < region.bottom; ++y)
                for (std::int32_t x = region.left; x < region.right; ++x, ++count)
                    for (std::size_t i = 0; i < m_samples; ++i) sums[i] += GetPixel(x, y)[i];
        CColor mean{255, 255, 255};
        for (std::size_t i = 0; i < m_samples && count > 0; ++i)
            mean[i] = static_cast<unsigned char>(sums[i] / count);
        return mean;
    }

    // At least one.
    void FillPixels(unsigned char* to, const CColor& color, std::int32_t count) const {
        const std::size_t size = static_cast<std::size_t>(count) * m_samples;
        std::copy_n(color.begin(), m_samples, to);
        for (std::size_t done = m_samples; done < size; done *= 2)
            std::memcpy(to + done, to, std::min(done, size - done));
    }

    void FillAll(const CColor& color) {
        for (std::int32_t y = m_picture.top; y < m_picture.bottom; ++y)
            FillPixels(GetPixel(m_picture.left, y), color, m_picture.GetWidth());
    }

    // Each column goes on as it was in the rows `from` up to `to`, beginning at row `first`.
    void FillRows(std::int32_t from, std::int32_t to, std::int32_t first, std::int32_t step,
                  std::int32_t margin) {
        if (from == to) return;
        std::vector<unsigned char> means(static_cast<std::size_t>(m_picture.GetWidth()) * m_samples);
        for (std::size_t i = 0; i < means.size(); ++i) {
            int sum = 0;
            for (std::int32_t y = from; y < to; ++y) sum += GetPixel(m_picture.left, y)[i];
            means[i] = static_cast<unsigned char>(sum / (to - from));
        }
        RemoveStrokes(means, m_samples);
        for (std::int32_t i = 0; i < margin; ++i) {
            // Corners are split along their diagonal.
            const std::int32_t left = std::min(i, m_columns.low);
            const std::int32_t right = m_picture.GetWidth() - std::min(i, m_columns.high);
            std::copy(means.data() + left * m_samples, means.data() + right * m_samples,
                      GetPixel(m_picture.left + left, first + i * step));
        }
    }

    // The same for rows, beginning at column `first`.
    void FillColumns(std::int32_t from, std::int32_t to, std::int32_t first, std::int32_t step,
                     std::int32_t margin) {
        if (from == to || margin == 0) return;
        std::vector<unsigned char> means;
        for (std::int32_t y = m_picture.top; y < m_picture.bottom; ++y) {
            const CColor mean = GetMean({{from, y, to, y + 1}});
            means.insert(means.end(), mean.begin(), mean.begin() + m_samples);
        }
        RemoveStrokes(means, m_samples);
        for (std::int32_t y = m_picture.top; y < m_picture.bottom; ++y) {
            const std::int32_t above = y - m_picture.top, below = m_picture.bottom - 1 - y;
            std::int32_t depth = margin;
            if (above < m_rows.low) depth = std::min(depth, above + 1);
            if (below < m_rows.high) depth = std::min(depth, below + 1);
            CColor color{};
            std::copy_n(&means[static_cast<std::size_t>(above) * m_samples], m_samples, color.begin());
            FillPixels(GetPixel(std::min(first, first + (depth - 1) * step), y), color, depth);
        }
    }

    COCRImage& m_page;
    std::size_t m_samples;
    const CRegion& m_picture;
    CMargins m_columns, m_rows;
};

// A picture's row on its page.
template <typename Image>
auto* GetRow(Image& page, const CRegion& picture, std::size_t y) {
    return page.GetRow(static_cast<std::size_t>(picture.top) + y) +
           static_cast<std::size_t>(picture.left) * page.bitsPerPixel / 8;
}

} // namespace

std::vector<CRegion> ReadPictureRegions(const BSE::CByteStreamPtr& xml, const COCRImage& page) {
    COCRPage result;
    if (!xml || !xml->Rewind()) return {};
    LoadXml(*xml, result); // what came before a fault is as good as ever
    std::vector<CRegion> pictures = std::move(result.result.pictures);
    for (CRegion& picture : pictures) {
        picture.left = std::max(picture.left, 0);
        picture.top = std::max(picture.top, 0);
        picture.right = std::min(picture.right, static_cast<std::int32_t>(page.width));
        picture.bottom = std::min(picture.bottom, static_cast<std::int32_t>(page.height));
    }
    std::erase_if(pictures, [](const CRegion& picture) {
        return picture.left >= picture.right || picture.top >= picture.bottom;
    });
    return pictures;
}

double GetShare(const std::vector<CRegion>& pictures, const COCRImage& page) {
    double area = 0;
    for (const CRegion& picture : pictures) area += double{1} * picture.GetWidth() * picture.GetHeight();
    return area / page.width / page.height;
}

bool IsMostlyPicture(const std::vector<CRegion>& pictures, const COCRImage& page) {
    return GetShare(pictures, page) > kMostOfPage;
}

COCRImage CutOut(const COCRImage& page, const CRegion& picture) {
    COCRImage cut(static_cast<std::uint32_t>(picture.GetWidth()),
                  static_cast<std::uint32_t>(picture.GetHeight()), page.bitsPerPixel);
    cut.resolutionX = page.resolutionX;
    cut.resolutionY = page.resolutionY;
    for (std::size_t y = 0; y < cut.height; ++y)
        std::memcpy(cut.GetRow(y), GetRow(page, picture, y), cut.GetRowSize());
    return cut;
}

void PutBack(COCRImage& page, const COCRImage& cut, const CRegion& picture) {
    for (std::size_t y = 0; y < cut.height; ++y)
        std::memcpy(GetRow(page, picture, y), cut.GetRow(y), cut.GetRowSize());
}

void FillBehindPicture(COCRImage& page, const CRegion& picture, std::uint32_t blockSize) {
    CFiller(page, picture, static_cast<std::int32_t>(blockSize)).Fill();
}

} // namespace TIFF
