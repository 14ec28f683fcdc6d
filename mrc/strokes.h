// Whether a coded page still says what its scan says.
#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace TIFF {

// The strokes of a scan: lines of a millimetre or more that stand out from what lies on both their sides by
// more than the paper's grain. They may be darker than their ground, lighter, or of another colour. One
// object serves for all the ways in which a page is coded.
class CStrokes {
public:
    // The page is gray or RGB with 8 bits a sample, and isn't needed afterwards.
    CStrokes(const COCRImage& page, double resolution);

    // Hands out the rows of a page, each once, from top to bottom. Each is valid until the next call.
    using CRowReader = std::function<const unsigned char*(std::uint32_t y)>;

    // How a coding harms strokes: a mask cuts them off, whereas they fade in an image that is coded coarsely.
    enum class Harm { Cutting, Fading };

    // The places where strokes are missing from what readers will see, in its pixels. It has the scan's kind
    // of samples, and its size or twice that each way.
    [[nodiscard]] std::vector<CRegion> FindLost(std::uint32_t width, Harm harm, const CRowReader& seen) const;

private:
    [[nodiscard]] COCRImage MakePlanes(const CRowReader& read, std::uint32_t scale) const;

    std::uint32_t m_width, m_height, m_channels; // of the page
    std::uint32_t m_reduction;                   // its pixels each way that become one of a plane
    double m_resolution;                         // of planes
    COCRImage m_planes;
};

} // namespace TIFF
