// Pages of TIFF files as rasters in memory, and back.
#pragma once

#include "imaging/tiff/image.h"
#include "mrc/analysis/bitmap.h"

#include <optional>

namespace TIFF {

// The samples as they are: rasters know nothing of colours. Nothing when some are missing.
[[nodiscard]] std::optional<COCRImage> ReadRaster(CImage& image);

// Sets samples, size and resolution, without compression for grays and colours. Hands the pixels over without
// a copy.
void SetRaster(CImage& image, COCRImage raster);

} // namespace TIFF
