// Black and white from gray, with the seven ways to show the tones between.
#pragma once

#include "pdf/images/pixelfilters.h"

#include <array>

namespace PDF {

enum class TDitheringMode : std::int32_t {
    None,           // white from 128 on
    FloydSteinberg, // spreads each pixel's error over its neighbours
    Halftone,       // blocks of 4 x 4 pixels, each with the tone that it has on average
    Pattern,        // an even pattern for each tone
    G3Optimized,    // dots grow with the tone, few and long runs for the fax codes; near black and
    G4Optimized,    // near white there are none at all
    Atkinson        // spreads three quarters of the error: more contrast, cleaner ends
};

// One bit a pixel, 1 for white. The source is gray with 8 bits a pixel.
class CConvertToBitonalFilter final : public CPixelFilter {
public:
    CConvertToBitonalFilter(BSE::CByteStreamPtr source, const CImageFormat& format, TDitheringMode mode);

    bool Rewind() override;

private:
    bool ReadRow(unsigned char* to) override;
    // The row to be compared with the thresholds; null when the source ends too early.
    const unsigned char* PrepareRow();
    const unsigned char* AverageBlocks();
    const unsigned char* DiffuseFloydSteinberg();
    const unsigned char* DiffuseAtkinson();

    // Has read the source up to this row, as far as the image goes.
    bool LoadRows(int last);
    [[nodiscard]] unsigned char* GetSourceRow(int row);

    TDitheringMode m_mode;
    std::array<std::vector<unsigned char>, 3> m_rows; // those being worked on, in turn
    int m_loaded = 0;
};

} // namespace PDF
