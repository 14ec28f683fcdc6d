// Whether a coded page still has the letters of its scan.
#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"
#include "pdf/images/letters.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// What is ink on a scan. One object serves for all the ways in which a page is coded.
class CInk {
public:
    // The page is gray or RGB with 8 bits a sample, and isn't needed afterwards.
    CInk(const COCRImage& page, double resolution);

    [[nodiscard]] std::uint8_t GetLightest() const { return m_lightest; }
    // Of a pixel of the page, or of the same page with another width, in millimetres.
    [[nodiscard]] double GetPixelSize(std::uint32_t width) const { return m_width / width; }

private:
    double m_width; // millimetres
    std::uint8_t m_lightest;
};

// Finds the letters that have become others in what readers will see of a page.
class CChangedLetters {
public:
    // The page is that of the ink, or that doubled. It has to outlive this object.
    CChangedLetters(const CInk& ink, const COCRImage& page);

    // What is seen of the next row, from the first one on.
    void AddRow(const unsigned char* seen);
    // After the last row, once: the places of the page to mend.
    [[nodiscard]] std::vector<CRegion> Find();

private:
    const COCRImage& m_page;
    const std::uint8_t m_lightestInk;
    const int m_margin; // pixels
    PDF::CLetterComparison m_comparison;
    std::size_t m_y = 0;
    std::vector<std::uint8_t> m_before, m_after; // a row of both
};

} // namespace TIFF
