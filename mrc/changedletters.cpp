#include "mrc/changedletters.h"

#include "mrc/analysis/blockmap.h"
#include "mrc/analysis/luma.h"
#include "mrc/analysis/pictureregions.h"

#include <algorithm>
#include <array>
#include <cstddef>

namespace TIFF {
namespace {

constexpr double kInch = 25.4; // millimetres

// Levels by which a pixel may change without becoming ink or paper. With fewer, letters count that lost a
// serif or gained a hairline and read as before, and pictures that cover them cost bytes; from 120 on, the
// openings of bold figures of 5 to 7 points may close.
constexpr int kTolerance = 115;
// Levels on both sides of the limit between ink and paper within which a pixel may become either. With fewer,
// the hairlines of pale letters seem to break or to close, and cost bytes; with more, the openings of the
// smallest figures may close.
constexpr int kUndecided = 8;

// Millimetres around the white part of a letter that belong to it. With fewer, pictures cut letters in two;
// more cost bytes.
constexpr double kMargin = 0.4;
// Pixels each way of the cells of which the places to mend are made. Larger ones cost bytes, smaller ones
// make many small pictures. With a multiple of 32, the JPEG blocks of a picture fall on those of the scan,
// even if that was doubled.
constexpr int kCellSize = 32;

// Between ink and paper, where the two differ most (Otsu's method). That may be so over many levels, of which
// the middle one is taken.
std::uint8_t FindLightestInk(const COCRImage& page) {
    // The share of the largest difference that is as good as all of it.
    constexpr double tie = 0.999;
    constexpr std::size_t rowDistance = 7; // to save time, and no divisor of the height of JPEG's blocks
    std::array<std::uint64_t, 256> counts{};
    std::vector<std::uint8_t> row(page.width);
    for (std::size_t y = 0; y < page.height; y += rowDistance) {
        ReadLuma(page, 0, y, row.size(), row.data());
        for (const std::uint8_t gray : row) ++counts[gray];
    }
    double count = 0, sum = 0;
    for (std::size_t gray = 0; gray < counts.size(); ++gray) {
        count += static_cast<double>(counts[gray]);
        sum += static_cast<double>(counts[gray] * gray);
    }
    std::array<double, 256> differences{};
    double inkCount = 0, inkSum = 0;
    for (std::size_t gray = 0; gray < counts.size(); ++gray) {
        inkCount += static_cast<double>(counts[gray]);
        inkSum += static_cast<double>(counts[gray] * gray);
        const double paperCount = count - inkCount, distance = sum * inkCount / count - inkSum;
        if (inkCount > 0 && paperCount > 0) differences[gray] = distance * distance / (inkCount * paperCount);
    }
    const double least = std::ranges::max(differences) * tie;
    const auto isLarge = [&](double difference) { return difference >= least; };
    const auto first = std::ranges::find_if(differences, isLarge);
    const auto last = std::find_if(differences.rbegin(), differences.rend(), isLarge).base() - 1;
    return static_cast<std::uint8_t>((first - differences.begin() + (last - differences.begin())) / 2);
}

// Turns brightness into 1 for ink and 0 for paper. A pixel that was undecided or has hardly changed counts as
// what it is now.
void TellInk(std::uint8_t* __restrict before, std::uint8_t* __restrict after, std::size_t count,
             int lightest) {
    for (std::size_t x = 0; x < count; ++x) {
        const int old = before[x], change = old - after[x], distance = old - lightest;
        const bool isOpen = (change <= kTolerance && change >= -kTolerance) ||
                            (distance <= kUndecided && distance > -kUndecided);
        const std::uint8_t was = old <= lightest, is = after[x] <= lightest;
        before[x] = isOpen ? is : was;
        after[x] = is;
    }
}

} // namespace

CInk::CInk(const COCRImage& page, double resolution)
    : m_width(page.width * kInch / resolution), m_lightest(FindLightestInk(page)) {}

CChangedLetters::CChangedLetters(const CInk& ink, const COCRImage& page)
    : m_page(page), m_lightestInk(ink.GetLightest()),
      m_margin(static_cast<int>(kMargin / ink.GetPixelSize(page.width))),
      m_comparison(static_cast<int>(page.width), ink.GetPixelSize(page.width), ink.GetPixelSize(page.width),
                   1),
      m_before(page.width), m_after(page.width) {}

void CChangedLetters::AddRow(const unsigned char* seen) {
    ReadLuma(m_page, 0, m_y++, m_before.size(), m_before.data());
    if (m_page.bitsPerPixel == 24)
        ComputeLuma(seen, m_after.size(), m_after.data());
    else
        std::copy_n(seen, m_after.size(), m_after.data());
    TellInk(m_before.data(), m_after.data(), m_before.size(), m_lightestInk);
    m_comparison.AddRow(m_before.data(), m_after.data());
}

std::vector<CRegion> CChangedLetters::Find() {
    m_comparison.Finish();
    const auto width = static_cast<int>(m_page.width), height = static_cast<int>(m_page.height);
    CByteImage cells((width + kCellSize - 1) / kCellSize, (height + kCellSize - 1) / kCellSize);
    // Lost marks don't count: on gray pages they are mostly grain.
    for (const auto& [left, top, right, bottom] : m_comparison.GetChanges())
        for (int y = std::max(top - m_margin, 0) / kCellSize;
             y * kCellSize < std::min(bottom + m_margin, height); ++y)
            for (int x = std::max(left - m_margin, 0) / kCellSize;
                 x * kCellSize < std::min(right + m_margin, width); ++x)
                cells.At(x, y) = 1;
    std::vector<CRegion> places = ExtractRegions(std::move(cells));
    for (CRegion& place : places) place = Enlarge(place, kCellSize, m_page.width, m_page.height);
    return places;
}

} // namespace TIFF
