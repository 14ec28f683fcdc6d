#pragma once

#include <span>

namespace BSE {

// In dots per inch; 0 when there is none.
struct CImageResolution {
    double x = 0;
    double y = 0;
};

// The resolution that the main image of an Exif block has. `tiff` is the block behind its "Exif" heading: the
// structure of a TIFF file, whose counts and offsets may be anything.
[[nodiscard]] CImageResolution ReadExifResolution(std::span<const unsigned char> tiff);

} // namespace BSE
