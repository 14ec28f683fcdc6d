#include "mrc/analysis/raster.h"

#include "base/streams/memory.h"

#include <utility>

namespace TIFF {

std::optional<COCRImage> ReadRaster(CImage& image) {
    const CImageFormat& format = image.format;
    const BSE::CByteStreamPtr samples = image.GetSampleStream();
    if (!samples.IsValid() || !samples->Rewind()) return std::nullopt;
    COCRImage raster(format.width, format.height, format.bitsPerSample * format.samplesPerPixel);
    raster.resolutionX = format.resolutionX;
    raster.resolutionY = format.resolutionY;
    if (samples->ReadAll(raster.pixels.data(), raster.pixels.size()) < raster.pixels.size())
        return std::nullopt;
    return raster;
}

void SetRaster(CImage& image, COCRImage raster) {
    image.format.width = raster.width;
    image.format.height = raster.height;
    image.format.samplesPerPixel = raster.bitsPerPixel == 24 ? 3 : 1;
    image.format.bitsPerSample = raster.bitsPerPixel == 1 ? 1 : 8;
    image.format.compression = raster.bitsPerPixel == 1 ? Compression::Group4 : Compression::None;
    image.format.resolutionX = raster.resolutionX;
    image.format.resolutionY = raster.resolutionY;
    const auto samples = BSE::MakeObject<BSE::CBufferStream>();
    samples->GetBuffer() = std::move(raster.pixels);
    image.SetSamples(samples);
}

} // namespace TIFF
