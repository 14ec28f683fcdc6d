#pragma once

#include "pdf/images/pixelfilters.h"

namespace PDF {

// In pixels, rows counted from the top.
struct CPixelBox {
    int left = 0, top = 0, right = 0, bottom = 0; // right and bottom are outside
};

// Keeps the pixels of a box, which lies within the image. Samples have whole bytes.
class CCropFilter final : public CPixelFilter {
public:
    CCropFilter(BSE::CByteStreamPtr source, const CImageFormat& format, const CPixelBox& box);

private:
    bool ReadRow(unsigned char* to) override;

    const CPixelBox m_box;
};

} // namespace PDF
