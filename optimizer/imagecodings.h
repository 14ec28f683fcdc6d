// Encodes an image in several ways at once, to find out which is the smallest.
#pragma once

#include "optimizer/options.h"
#include "pdf/images/image.h"

#include <cstdint>
#include <limits>
#include <optional>

namespace PDF {

struct CImageCodings {
    std::uint32_t allowed = 0; // bits of Compression; those that can't hold the image are passed over
    std::int32_t quality = 0;
    std::int32_t jpegOuterCompression = eComprUnknown;
    double resolutionX = 0; // on the page, for the codings that want to know
    double resolutionY = 0;
    // Colours of CMYK as JPEG data have half the resolution, as those of RGB have, and black has all of it.
    // In full they take two to three times as much.
    bool halvesCMYK = false;
    std::uint64_t lossyLimit = std::numeric_limits<std::uint64_t>::max(); // for results that lose something
};

// What the entries Filter and DecodeParms take in a file.
[[nodiscard]] std::uint64_t GetEntrySize(const CObjectPtr& filter, const CObjectPtr& parameters);

struct CCodedImage {
    Compression compression;
    BSE::CByteStreamPtr data;
    // Entries of the image's dictionary.
    CObjectPtr filter;
    CObjectPtr parameters;

    [[nodiscard]] std::uint64_t GetSize() const {
        return static_cast<std::uint64_t>(data->GetLength()) + GetEntrySize(filter, parameters);
    }
};

// Puts the new data in place of the old ones, and enters what they are coded with.
void EnterCoding(CImage& image, const CCodedImage& coded);

[[nodiscard]] inline bool IsLossy(Compression compression) {
    return compression == eComprJPEG || compression == eComprTIFFJPEG || compression == eComprJPEG2000;
}

// The smallest of all that take fewer bytes than their limits; of equal ones the first by number. The samples
// are read once. Nothing when one of them can't be read.
[[nodiscard]] std::optional<CCodedImage> EncodeSmallest(CImage& image, const CImageCodings& codings,
                                                        std::uint64_t limit);

} // namespace PDF
