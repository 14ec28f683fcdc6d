// Fewer pixels for an image of which a mask hides a part.
#pragma once

#include "pdf/images/pixelfilters.h"

#include <utility>

namespace PDF {

// How much of an image can be seen: a byte a pixel, in any size. The mask covers the whole image.
struct COpacity {
    BSE::CByteStreamPtr samples;
    int width = 0;
    int height = 0;
    bool isInverted = false; // 0 is opaque, as in stencils
};

// The boxes of CResampleFilter, for a size that it has worked out; but each pixel counts as much as can be
// seen of it. Writers leave anything under clear pixels, mostly black or white. Holds the scaled image whole.
class CMaskedResampleFilter final : public CPixelFilter {
public:
    CMaskedResampleFilter(BSE::CByteStreamPtr source, const CImageFormat& format, COpacity opacity, int width,
                          int height);

    // Pixels, row after row.
    struct CPlane {
        int width = 0;
        int height = 0;
        std::size_t components = 0;
        std::vector<std::uint16_t> samples = {};
        std::vector<unsigned char> opacities = {}; // 0 only where nothing shows
    };

private:
    bool ReadRow(unsigned char* to) override;
    bool Load();
    bool LoadRow(int row);
    bool ReadWeights(int sourceRow);

    const COpacity m_opacity;
    CPlane m_plane;
    bool m_isLoaded = false;
    int m_nextMaskRow = 0;
    std::vector<unsigned char> m_maskRow;           // the last one that was read
    std::vector<std::int64_t> m_maskSums;           // of the mask's rows that lie on a source row
    std::vector<std::pair<int, int>> m_maskColumns; // those that lie on each pixel of a source row
    std::vector<std::uint32_t> m_weights;           // for each pixel of a source row
};

} // namespace PDF
