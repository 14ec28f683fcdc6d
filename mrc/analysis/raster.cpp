#include "mrc/analysis/raster.h"

#include "base/streams/memory.h"
#include "platform/memory.h"

#include <algorithm>
#include <utility>

namespace TIFF {
namespace {

constexpr std::size_t kBlockSize = std::size_t{1} << 18;    // stays in the cache while it is cleared and read
constexpr std::size_t kLargestClaim = std::size_t{1} << 28; // to be believed without samples

// Takes memory as the samples come: headers claim any size.
bool ReadSamples(BSE::IByteStream& from, std::vector<unsigned char>& to, std::size_t size) {
    platform::ReserveToFill(to, std::min(size, kLargestClaim));
    while (to.size() < size) {
        const std::size_t start = to.size(), count = std::min(size - start, kBlockSize);
        to.resize(start + count);
        if (from.ReadAll(&to[start], count) < count) return false;
    }
    return true;
}

} // namespace

std::optional<COCRImage> ReadRaster(CImage& image) {
    const CImageFormat& format = image.format;
    const BSE::CByteStreamPtr samples = image.GetSampleStream();
    if (!samples.IsValid() || !samples->Rewind()) return std::nullopt;
    COCRImage raster;
    raster.width = format.width;
    raster.height = format.height;
    raster.bitsPerPixel = format.bitsPerSample * format.samplesPerPixel;
    raster.resolutionX = format.resolutionX;
    raster.resolutionY = format.resolutionY;
    if (!ReadSamples(*samples, raster.pixels, raster.GetRowSize() * raster.height)) return std::nullopt;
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
