#include "optimizer/imagelayers.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "mrc/analysis/raster.h"
#include "mrc/scan.h"
#include "optimizer/earliersaves.h"
#include "optimizer/tiffdocument.h"
#include "pdf/core/imageinfo.h"
#include "pdf/core/indirect.h"
#include "pdf/core/values.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>
#include <utility>

namespace PDF {
namespace {

// Pixels of the largest page that is split. All are kept in memory, with three bytes each.
constexpr std::int64_t kLargestPage = std::int64_t{1} << 28;
// The share by which the two resolutions of a page may differ. Scanners round its size to whole points, so a
// lower one turns real scans away; with a higher one, stretched images get layers that are too coarse one
// way.
constexpr double kLargestDistortion = 0.005;

// The least quality of JPEG where it stands in for JPEG 2000. A lower one tints the paper; a higher one only
// costs bytes.
constexpr std::int32_t kLeastSubstituteQuality = 50;
// Bytes that an image takes in the file besides its data. Without them, many small pictures would seem
// cheaper than they are.
constexpr std::uint64_t kObjectSize = 200;

CObjectPtr FindColorSpace(const CImage& image) {
    return CImageInfo(image.GetObject()).Get("ColorSpace", "CS");
}

void CopyEntries(const CImage& from, const CObjectPtr& to, std::initializer_list<const char*> keys) {
    for (const char* key : keys)
        if (const CObjectPtr value = from.GetObject()[key]) to.AddEntry(key, value);
}

struct CCodedPDFLayer final : TIFF::CCodedLayer {
    explicit CCodedPDFLayer(CLayer coded) : layer(std::move(coded)) {}
    [[nodiscard]] std::uint64_t GetSize() const override { return layer.data.GetSize() + kObjectSize; }
    [[nodiscard]] BSE::CByteStreamPtr GetSampleStream() override { return layer.image.GetSampleStream(); }

    CLayer layer;
};

// Codes the layers of one image with the compressions that the options name.
class CPDFLayerCoder final : public TIFF::CLayerCoder {
public:
    CPDFLayerCoder(const CImage& whole, CColorSpaceCache& colorSpaces, const COptions& options,
                   const CImageCodings& codings)
        : m_whole(whole), m_colorSpaces(colorSpaces), m_options(options), m_codings(codings) {}

    // Whether the output may have data of this kind.
    [[nodiscard]] bool CanHold(std::int32_t compression) const {
        return (m_codings.allowed >> compression & 1) != 0;
    }

    [[nodiscard]] TIFF::CCodedLayerPtr Code(TIFF::COCRImage& pixels, Layer layer,
                                            std::int32_t quality) override {
        const std::int32_t compression = layer == Layer::Mask      ? m_options.mrcMaskCompression
                                         : layer == Layer::Picture ? m_options.mrcPictCompression
                                                                   : m_options.mrcLayerCompression;
        const CObjectPtr object = MakeObject(pixels, layer);
        CImage image(object, m_colorSpaces);
        const auto samples = BSE::MakeObject<BSE::CBufferStream>();
        samples->GetBuffer().swap(pixels.pixels); // a copy of a page takes long
        image.SetData(samples);
        std::optional<CCodedImage> data = EncodeSmallest(image, GetCodings(compression, quality),
                                                         std::numeric_limits<std::uint64_t>::max());
        samples->GetBuffer().swap(pixels.pixels);
        if (!data) {
            BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", GetMessage(layer));
            return nullptr;
        }
        EnterCoding(image, *data);
        return std::make_unique<CCodedPDFLayer>(CLayer{CImage(object, m_colorSpaces), std::move(*data)});
    }

private:
    [[nodiscard]] CObjectPtr MakeObject(const TIFF::COCRImage& pixels, Layer layer) const {
        const CIndirectPtr object(new CIndirectObject({}, nullptr, true));
        object->SetValueObject(Make<CDictionaryObject>());
        CImage image(object, m_colorSpaces);
        image.SetImageSubtype();
        image.SetWidth(static_cast<std::int32_t>(pixels.width));
        image.SetHeight(static_cast<std::int32_t>(pixels.height));
        image.SetBitsPerComponent(layer == Layer::Mask ? 1 : 8);
        if (layer == Layer::Mask)
            object.AddEntry("ImageMask", Make<CBooleanObject>(true));
        else
            object.AddEntry("ColorSpace", FindColorSpace(m_whole));
        CopyEntries(m_whole, object, {"Intent", "Interpolate", "OC"});
        return object;
    }
    // Another compression where the output can't hold that one.
    [[nodiscard]] CImageCodings GetCodings(std::int32_t compression, std::int32_t quality) const {
        CImageCodings codings = m_codings;
        codings.allowed = std::uint32_t{1} << compression;
        codings.quality = quality;
        if (CanHold(compression)) return codings;
        codings.allowed = std::uint32_t{1} << (compression == eComprJPEG2000 ? eComprJPEG
                                               : compression == eComprJBIG2  ? eComprGroup4
                                                                             : eComprFlate);
        codings.quality = std::max(quality, kLeastSubstituteQuality);
        return codings;
    }
    [[nodiscard]] static const char* GetMessage(Layer layer) {
        switch (layer) {
        case Layer::Foreground:
            return "MRC: failed to create XObject for foreground layer.";
        case Layer::Background:
            return "MRC: failed to create XObject for background layer.";
        case Layer::Picture:
            return "MRC: failed to create foreground cut picture.";
        default:
            return "MRC failed.";
        }
    }

    const CImage& m_whole;
    CColorSpaceCache& m_colorSpaces;
    const COptions& m_options;
    const CImageCodings& m_codings;
};

CLayer Take(TIFF::CCodedLayerPtr layer) {
    return std::move(static_cast<CCodedPDFLayer&>(*layer).layer);
}

CImageLayers ToLayers(TIFF::CCodedPage coded, const TIFF::COCRImage& page) {
    const auto getArea = [&](double left, double top, double right, double bottom) {
        return BSE::CRect{(left + kInset) / page.width, 1 - (bottom - kInset) / page.height,
                          (right - kInset) / page.width, 1 - (top + kInset) / page.height};
    };
    CImageLayers layers{.foreground = Take(std::move(coded.foreground))};
    if (coded.mask) layers.mask = Take(std::move(coded.mask));
    if (coded.background) layers.background = Take(std::move(coded.background));
    for (auto& [layer, place] : coded.pictures)
        layers.pictures.push_back(
            {Take(std::move(layer)), getArea(place.left, place.top, place.right, place.bottom)});
    return layers;
}

} // namespace

TIFF::ScanKind GetScanKind(CImage& image, double resolutionX, double resolutionY, const COptions& options) {
    const CColorSpace* const space = image.GetColorSpace();
    // Readers don't agree about images that don't name one.
    if (!space || !FindColorSpace(image) || image.IsImageMask() || image.GetBitsPerComponent() != 8)
        return TIFF::ScanKind::Other;
    const TPixelFormat format = space->GetPixelFormat();
    const bool isGrayOrRGB = format == TPixelFormat::Gray || format == TPixelFormat::RGB;
    // A small loss may look large in colours that a function turns into others.
    if (!isGrayOrRGB && format != TPixelFormat::CMYK) return TIFF::ScanKind::Other;
    const bool isEven =
        resolutionX > 0 && std::isfinite(resolutionX) &&
        std::abs(resolutionX - resolutionY) <= kLargestDistortion * std::min(resolutionX, resolutionY);
    const std::int32_t width = image.GetWidth(), height = image.GetHeight();
    const bool isSplittable = isGrayOrRGB && isEven && std::int64_t{width} * height <= kLargestPage &&
                              !image.GetMask() && !image.GetSMask() && !image.HasDecode() &&
                              !image.IsTiedToSamples();
    const TIFF::ScanKind kind =
        TIFF::GetScanKind(std::min(width, height), resolutionX, options.mrcRecognizePictures);
    return kind == TIFF::ScanKind::Page && !isSplittable ? TIFF::ScanKind::Picture : kind;
}

std::optional<CImageLayers> SplitIntoLayers(const CImage& image, CColorSpaceCache& colorSpaces,
                                            const COptions& options, const CImageCodings& codings,
                                            std::uint64_t size, bool isWeighed) {
    std::optional<TIFF::COCRImage> page = TIFF::ReadRaster(*CTiffDocument(image, nullptr).GetPage(1));
    if (!page) {
        BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", "MRC failed.");
        return std::nullopt;
    }
    CPDFLayerCoder coder(image, colorSpaces, options, codings);
    const TIFF::CScanOptions scanOptions{
        .resolution = codings.resolutionX,
        .layerResolution = options.mrcLayerResolutionDPI,
        .layerQuality = options.mrcLayerQuality,
        .pictureQuality = options.imageQuality,
        .findsPictures = options.mrcRecognizePictures,
        .canBeCoarse = options.mrcLayerCompression == eComprJPEG2000 && coder.CanHold(eComprJPEG2000) &&
                       IsLossy(static_cast<Compression>(options.mrcPictCompression)),
        .sizeSoFar = size,
        .isWeighed = isWeighed,
    };
    std::optional<TIFF::CCodedPage> coded = TIFF::CodeScan(*page, scanOptions, coder);
    if (!coded) return std::nullopt;
    CImageLayers layers = ToLayers(std::move(*coded), *page);
    // What is said about the whole image.
    CopyEntries(image, layers.foreground.image.GetObject(), {"StructParent", "ID", "Metadata", "AF"});
    return layers;
}

} // namespace PDF
