// Photographs on a page, which are cut out and become images of their own.
#pragma once

#include "base/streams/stream.h"
#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <cstdint>
#include <vector>

namespace TIFF {

// What the XML of the page's analysis says, within the page. Nothing for XML that can't be read.
[[nodiscard]] std::vector<CRegion> ReadPictureRegions(const BSE::CByteStreamPtr& xml, const COCRImage& page);

// How much of the page they cover, from 0 to 1. They don't overlap.
[[nodiscard]] double GetShare(const std::vector<CRegion>& pictures, const COCRImage& page);
// Such a page is best left in one piece.
[[nodiscard]] bool IsMostlyPicture(const std::vector<CRegion>& pictures, const COCRImage& page);

[[nodiscard]] COCRImage CutOut(const COCRImage& page, const CRegion& picture);
void PutBack(COCRImage& page, const COCRImage& cut, const CRegion& picture);

// Paints over the place of a picture, so that nothing of it remains in the layers and no edge shows where it
// lies on them: the colours around it reach in as far as its first whole block, and the rest is their mean.
void FillBehindPicture(COCRImage& page, const CRegion& picture, std::uint32_t blockSize);

} // namespace TIFF
