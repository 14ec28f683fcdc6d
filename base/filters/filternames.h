// The one table of stream filters (ISO 32000-1, 7.4). A new filter begins here.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/stream.h"

#include <cstdint>
#include <functional>
#include <string_view>

namespace BSE {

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

enum class FilterKind { None, AsciiHex, Ascii85, RunLength, Lzw, Flate, Fax, Dct, Jbig2, Jpx, Crypt };

struct CFilterName {
    std::string_view name;
    std::string_view abbreviation; // in inline images
    FilterKind kind = FilterKind::None;
    Compression compression = eComprUnknown; // of fax data, which have three, that of Group 4
    bool isForImages = false;                // its data are rows of samples
};

// By either name; that of no filter for a name that isn't one.
[[nodiscard]] const CFilterName& FindFilter(std::string_view name);
[[nodiscard]] std::string_view GetFilterName(Compression compression);

// A number of the filter's parameters, or the default.
using FilterParameter = std::function<std::int32_t(std::string_view key, std::int32_t otherwise)>;
// The decoders that need no more than such numbers, with what undoes their predictor. Null for other kinds.
[[nodiscard]] CByteStreamPtr CreatePlainDecodeFilter(CByteStreamPtr source, FilterKind kind,
                                                     const FilterParameter& getParameter,
                                                     IErrorContext* context);

} // namespace BSE
