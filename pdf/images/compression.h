#pragma once

#include <cstdint>

namespace PDF {

// Compressions of images: values of single choices, and numbers of the bits in masks of allowed ones.
enum Compression : std::int32_t {
    eComprRaw = 0,
    eComprJPEG = 1,
    eComprFlate = 2,
    eComprLZW = 3,
    eComprGroup3 = 4,
    eComprGroup3_2D = 5,
    eComprGroup4 = 6,
    eComprJBIG2 = 7,
    eComprJPEG2000 = 8,
    eComprTIFFJPEG = 9,
    eComprUnknown = 10,
    eComprDefault = 11, // of image files only: what suits the format
};

} // namespace PDF
