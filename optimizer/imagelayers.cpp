#include "optimizer/imagelayers.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "mrc/analysis/internalengine.h"
#include "mrc/analysis/raster.h"
#include "mrc/comparison.h"
#include "mrc/compressor.h"
#include "optimizer/tiffdocument.h"
#include "pdf/core/indirect.h"
#include "pdf/core/streamobject.h"
#include "pdf/core/values.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <limits>
#include <utility>

namespace PDF {
namespace {

constexpr std::int32_t kLargestStamp = 64;   // pixels each way
constexpr double kLargestDistortion = 0.001; // between the two resolutions of a page

constexpr int kMostAttempts = 3; // to split a page without damage

constexpr std::uint64_t kNoLimit = std::numeric_limits<std::uint64_t>::max();
constexpr std::uint64_t kObjectSize = 200; // what an image costs besides its data

using CDocumentPtr = BSE::CObjectPtr<TIFF::CDocument>;

std::nullopt_t Fail(const char* message) {
    BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", message);
    return std::nullopt;
}

// A page whose sub-images are the layers; null when that fails. They come as plain samples, since the output
// has codings of its own for them.
CDocumentPtr Split(const CImage& image, const COptions& options, TIFF::CInternalEngine& engine) {
    TIFF::CDocumentCompressor::SParameters parameters{.segments = true};
    for (auto& coding : parameters.pages) coding.compression = TIFF::Compression::None;
    parameters.layers = {.scale = std::max(image.GetResolutionX() / options.mrcLayerResolutionDPI, 1.0),
                         .compression = TIFF::Compression::None};
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    const auto output = BSE::MakeObject<TIFF::CDocument>(memory, TIFF::CDocument::Mode::Write, nullptr);
    CTiffDocument input(image, nullptr);
    const bool isSplit =
        TIFF::CDocumentCompressor(output, parameters, &engine).Copy(input, 1, -1) && output->Finish();
    if (!isSplit) return nullptr;
    return BSE::MakeObject<TIFF::CDocument>(memory, TIFF::CDocument::Mode::Read, nullptr);
}

// Codes the layers of one image for the output.
class CLayerCoder {
public:
    CLayerCoder(const CImage& whole, CColorSpaceCache& colorSpaces, const CImageCodings& codings)
        : m_whole(whole), m_colorSpaces(colorSpaces), m_codings(codings) {}

    // With what is said about the whole image.
    std::optional<CLayer> CodeForeground(TIFF::CImage& layer, std::int32_t compression,
                                         std::int32_t quality) {
        const CObjectPtr object = MakeObject(layer);
        CopyEntries(object, {"Alternates", "StructParent", "ID", "OPI", "Metadata"});
        return Code(object, layer, compression, quality);
    }
    std::optional<CLayer> CodeColors(TIFF::CImage& layer, std::int32_t compression, std::int32_t quality) {
        return Code(MakeObject(layer), layer, compression, quality);
    }
    std::optional<CLayer> CodeMask(TIFF::CImage& layer, std::int32_t compression) {
        const CObjectPtr object = MakeObject(layer);
        object.DeleteEntry("ColorSpace");
        object.AddEntry("ImageMask", Make<CBooleanObject>(true));
        return Code(object, layer, compression, 0);
    }

private:
    [[nodiscard]] CObjectPtr MakeObject(const TIFF::CImage& layer) const {
        const CIndirectPtr object(new CIndirectObject({}, nullptr, true));
        object->SetValueObject(Make<CDictionaryObject>());
        CImage image(object, m_colorSpaces);
        image.SetImageSubtype();
        image.SetWidth(static_cast<std::int32_t>(layer.format.width));
        image.SetHeight(static_cast<std::int32_t>(layer.format.height));
        image.SetBitsPerComponent(static_cast<std::int32_t>(layer.format.bitsPerSample));
        CopyEntries(object, {"ColorSpace", "Intent", "Interpolate", "OC"});
        return object;
    }
    void CopyEntries(const CObjectPtr& to, std::initializer_list<const char*> keys) const {
        for (const char* key : keys)
            if (const CObjectPtr value = m_whole.GetObject()[key]) to.AddEntry(key, value);
    }
    // With the compression that the options name, or another one where the output can't hold it.
    std::optional<CLayer> Code(const CObjectPtr& object, TIFF::CImage& layer, std::int32_t compression,
                               std::int32_t quality) {
        const std::uint32_t wanted = std::uint32_t{1} << compression;
        const std::uint32_t substitute = compression == eComprJPEG2000 ? 1 << eComprJPEG : 1 << eComprFlate;
        CImage image(object, m_colorSpaces);
        image.SetData(layer.GetSampleStream());
        CImageCodings codings = m_codings;
        codings.allowed = (m_codings.allowed & wanted) != 0 ? wanted : substitute;
        codings.quality = quality;
        std::optional<CCodedImage> data = EncodeSmallest(image, codings, kNoLimit);
        if (!data) return std::nullopt;
        return CLayer{image, std::move(*data)};
    }

    const CImage& m_whole;
    CColorSpaceCache& m_colorSpaces;
    const CImageCodings& m_codings;
};

// Where a picture lies on its page.
BSE::CRect GetArea(const TIFF::CImageFormat& picture, const TIFF::CImageFormat& page) {
    const double left = std::round(picture.positionX * picture.resolutionX);
    const double top = std::round(picture.positionY * picture.resolutionY);
    return {left / page.width, 1 - (top + picture.height) / page.height, (left + picture.width) / page.width,
            1 - top / page.height};
}

std::optional<CImageLayers> CodeLayers(TIFF::CDocument& split, CLayerCoder& coder, const COptions& options) {
    const auto page = split.GetPage(1);
    if (!page) return Fail("MRC failed: No page.");
    CImageLayers layers;
    const bool isWhole = page->format.imageLayer[0] == 0;
    if (isWhole) {
        auto whole = coder.CodeForeground(*page, options.mrcPictCompression, options.imageQuality);
        if (!whole) return std::nullopt;
        layers.foreground = std::move(*whole);
        return layers;
    }
    layers.mask = coder.CodeMask(*page, options.mrcMaskCompression);
    const auto background = page->GetSubImage(0);
    const auto foreground = background ? background->GetNextImage() : nullptr;
    if (!layers.mask || !foreground) return Fail("MRC failed.");
    layers.background = coder.CodeColors(*background, options.mrcLayerCompression, options.mrcLayerQuality);
    if (!layers.background) return Fail("MRC: failed to create XObject for background layer.");
    auto coded = coder.CodeForeground(*foreground, options.mrcLayerCompression, options.mrcLayerQuality);
    if (!coded) return Fail("MRC: failed to create XObject for foreground layer.");
    layers.foreground = std::move(*coded);
    for (auto picture = foreground->GetNextImage(); picture; picture = picture->GetNextImage()) {
        auto layer = coder.CodeColors(*picture, options.mrcPictCompression, options.imageQuality);
        if (!layer) return Fail("MRC: failed to create foreground cut picture.");
        layers.pictures.push_back({std::move(*layer), GetArea(picture->format, page->format)});
    }
    return layers;
}

// As readers will see it.
std::optional<TIFF::COCRImage> Decode(const CLayer& layer, CColorSpaceCache& colorSpaces) {
    CImage image = layer.image;
    EnterCoding(image, layer.data);
    const CObjectPtr& object = image.GetObject();
    object.GetIndirect()->SetStreamObject(Make<CStreamObject>(layer.data.data));
    return TIFF::ReadRaster(*CTiffDocument(CImage(object, colorSpaces), nullptr).GetPage(1));
}

// Nothing when an image can't be read.
std::optional<std::vector<TIFF::CRegion>> FindDamage(const CImage& image, const TIFF::CInternalEngine& engine,
                                                     const CImageLayers& layers,
                                                     CColorSpaceCache& colorSpaces) {
    const auto page = TIFF::ReadRaster(*CTiffDocument(image, nullptr).GetPage(1));
    const auto foreground = Decode(layers.foreground, colorSpaces);
    const auto background = Decode(*layers.background, colorSpaces);
    if (!page || !foreground || !background) return std::nullopt;
    return TIFF::FindDamage(*page,
                            {*engine.GetMask(), *foreground, *background, engine.GetResult().pictures});
}

} // namespace

std::uint64_t CImageLayers::GetSize() const {
    std::uint64_t size = foreground.data.GetSize();
    for (const auto* layer : {&mask, &background})
        if (*layer) size += (*layer)->data.GetSize() + kObjectSize;
    for (const CPicture& picture : pictures) size += picture.layer.data.GetSize() + kObjectSize;
    return size;
}

bool IsSplittable(CImage& image, double resolutionX, double resolutionY) {
    const CColorSpace* const space = image.GetColorSpace();
    if (!space || image.IsImageMask() || image.GetBitsPerComponent() != 8) return false;
    const int components = space->GetNComponents();
    using enum TColorSpaceFamily;
    const TColorSpaceFamily family = space->GetFamily();
    const bool isGrayOrRGB = family == DeviceGray || family == CalGray || family == DeviceRGB ||
                             family == CalRGB || (family == ICCBased && (components == 1 || components == 3));
    const bool isEven =
        resolutionX > 0 && std::isfinite(resolutionX) &&
        std::abs(resolutionX - resolutionY) <= kLargestDistortion * std::min(resolutionX, resolutionY);
    return isGrayOrRGB && isEven && image.GetWidth() > kLargestStamp && image.GetHeight() > kLargestStamp &&
           !image.GetMask() && !image.GetSMask() && !image.HasDecode() && !image.IsTiedToSamples();
}

std::optional<CImageLayers> SplitIntoLayers(CImage image, CColorSpaceCache& colorSpaces,
                                            const COptions& options, const CImageCodings& codings) {
    image.SetResolutionX(codings.resolutionX);
    image.SetResolutionY(codings.resolutionY);
    if (!image.LoadSamples()) return Fail("MRC failed.");
    TIFF::CInternalEngine engine;
    if (options.mrcRecognizePictures) engine.SetParameters("RecognizePictures=true;");
    CLayerCoder coder(image, colorSpaces, codings);
    for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
        const CDocumentPtr split = Split(image, options, engine);
        if (!split) return Fail("MRC failed.");
        std::optional<CImageLayers> layers = CodeLayers(*split, coder, options);
        const bool isWhole = layers && !layers->mask;
        if (!layers || isWhole || !options.mrcRecognizePictures) return layers;
        const auto damage = FindDamage(image, engine, *layers, colorSpaces);
        if (!damage) return Fail("MRC failed.");
        if (damage->empty()) return layers;
        engine.AddPictures(*damage); // they look right as pictures
    }
    return std::nullopt;
}

} // namespace PDF
