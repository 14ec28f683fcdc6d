// A scan in one piece.
#pragma once

#include "mrc/scan.h"

#include <span>

namespace TIFF {

// The way for any image: as the user wants pictures.
[[nodiscard]] std::optional<CCodedPage> CodeAsPicture(COCRImage& page, const CScanOptions& options,
                                                      CLayerCoder& coder);

// JPEG 2000 leaves no dirt around letters, so that a page needs but a share of the quality of pictures. These
// are the shares to try, from the least that may do for the content; none for a page that can only be coded
// as a picture.
[[nodiscard]] std::span<const double> GetShares(const CScan& scan, Content content);

// With that share of the quality. Pictures cover the places where it loses strokes. Nothing when there are
// too many.
[[nodiscard]] std::optional<CCodedPage> CodeInOnePiece(const CScan& scan, double share);

// How many bytes a page in one piece takes at least, from a part of it when it is large.
[[nodiscard]] double EstimateOnePiece(const CScan& scan, Content content);

} // namespace TIFF
