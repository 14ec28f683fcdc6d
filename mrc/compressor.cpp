/*
 * Writes each page either as a stack of layers or as one plain image, which is coded anew or
 * copied. ProcessPage chooses from the page's format first and from the share of its pictures once
 * the samples are read. For layers, the raster is split, and each part waits as raw samples in a
 * CTiffLayer until MoveTo hands it to an image with its compression. Pictures, foreground and
 * background are written in that order, each linked to the one before. The mask comes last, since
 * it becomes the page itself and takes the end of that chain as its sub-image.
 */
#include "mrc/compressor.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "mrc/analysis/raster.h"
#include "mrc/analysis/resultxml.h"
#include "mrc/pictures.h"
#include "mrc/pixelfilters.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace TIFF {
namespace {

constexpr std::uint32_t kLargestPlain = 64; // pixels of the longer side of a page that isn't worth splitting
constexpr double kLowestResolution = 10;    // lower ones are mistakes
constexpr double kUsualResolution = 72;

using SCoding = CDocumentCompressor::SCoding;
using SGeometry = CResampleFilter::SGeometry;

// Returns false so that callers can report and fail in one expression, as in "isWritten ||
// Fail(...)".
bool Fail(const char* message) {
    BSE::Trace(BSE::TraceSeverity::Error, "TIFF Compress", message);
    return false;
}

// JPEG 2000 and JBIG2 can also be lossless, but the compression alone doesn't tell, so they count
// as lossy.
bool HasLostData(Compression compression) {
    return compression == Compression::JPEG || compression == Compression::OldJPEG ||
           compression == Compression::JPEG2000 || compression == Compression::JBIG2;
}

// A value-initialised compression means that none was given, and the usual one steps in. The
// quality is passed on in either case.
void SetCoding(CImage& image, const SCoding& coding, Compression usual) {
    image.format.compression = coding.compression == Compression{} ? usual : coding.compression;
    image.format.quality = coding.quality;
}

// The mask that the analysis has left, when it fits.
std::optional<COCRImage> ReadMask(CImage& page) {
    // A page without a sub-image, or whose first one isn't a transparency mask, is normal and
    // gives nothing silently. Only a mask that has another size than the page, isn't bitonal or
    // can't be read is traced.
    const auto mask = page.GetSubImage(0);
    if (!mask || mask->format.newSubfileType != kTransparencyMask) return std::nullopt;
    const CImageFormat& format = mask->format;
    std::optional<COCRImage> raster;
    if (format.width == page.format.width && format.height == page.format.height &&
        format.samplesPerPixel == 1 && format.bitsPerSample == 1)
        raster = ReadRaster(*mask);
    if (!raster)
        BSE::Trace(BSE::TraceSeverity::Information, "TIFF Compress", "Mask from input file not valid.");
    return raster;
}

// The layers of one page. Each is chained to the one that was written before it.
class CLayerChain {
public:
    CLayerChain(CDocument& output, CImage& page, std::int32_t pageNumber)
        : m_output(output), m_page(page), m_pageNumber(pageNumber) {}

    // The number and order become the ImageLayer pair. Samples per pixel follow the page, so a
    // YCbCr page, which has three, gets layers marked as RGB.
    [[nodiscard]] BSE::CObjectPtr<CImage> CreateLayer(std::uint32_t number, std::uint32_t order) const {
        auto layer = BSE::MakeObject<CImage>(m_output);
        layer->format.newSubfileType = kLayer;
        layer->format.imageLayer = {number, order};
        layer->format.pageNumber = m_pageNumber;
        layer->format.samplesPerPixel = m_page.format.samplesPerPixel;
        layer->format.bitsPerSample = 8;
        layer->format.photometric =
            m_page.format.samplesPerPixel == 3 ? Photometric::RGB : Photometric::BlackIsZero;
        return layer;
    }
    // The profile and the link must be set before Write. The link points to an image that has been
    // written already, so the chain grows from its end towards its start.
    bool Add(const BSE::CObjectPtr<CImage>& layer) {
        const BSE::CByteStreamPtr profile = m_page.GetICCProfile();
        if (profile && !layer->SetICCProfile(profile)) return false;
        if (m_last) layer->SetNextImage(*m_last);
        m_last = layer;
        return layer->Write();
    }
    // The layer added last is the first that readers meet. At least one Add must have come before,
    // or there is nothing to dereference.
    [[nodiscard]] const CImage& GetFirst() const { return *m_last; }

private:
    CDocument& m_output;
    CImage& m_page;
    std::int32_t m_pageNumber;
    BSE::CObjectPtr<CImage> m_last;
};

// A layer that waits for its place in the chain.
class CTiffLayer final : public CCodedLayer {
public:
    CTiffLayer(COCRImage raster, const SCoding& coding) : m_raster(std::move(raster)), m_coding(coding) {}

    [[nodiscard]] std::uint64_t GetSize() const override { return m_raster.pixels.size(); }
    // Copies the pixels, so it can be called repeatedly, but only before MoveTo, which empties the
    // raster.
    [[nodiscard]] BSE::CByteStreamPtr GetSampleStream() override {
        const auto samples = BSE::MakeObject<BSE::CBufferStream>();
        samples->GetBuffer() = m_raster.pixels;
        return samples;
    }
    void MoveTo(CImage& image, Compression usual) {
        SetRaster(image, std::move(m_raster));
        SetCoding(image, m_coding, usual);
    }

private:
    COCRImage m_raster;
    SCoding m_coding;
};

// As the parameters say, whatever quality is asked for. The file does it while it is written.
class CTiffLayerCoder final : public CLayerCoder {
public:
    explicit CTiffLayerCoder(const CDocumentCompressor::SParameters& parameters) : m_parameters(parameters) {}

    // The raster is copied, so the caller's pixels stay as they are. Pictures take the coding of
    // RGB pages even when the page is gray.
    [[nodiscard]] CCodedLayerPtr Code(COCRImage& pixels, Layer layer, std::int32_t) override {
        return std::make_unique<CTiffLayer>(pixels, layer == Layer::Mask ? m_parameters[ColorModel::Bitonal]
                                                    : layer == Layer::Picture ? m_parameters[ColorModel::RGB]
                                                                              : m_parameters.layers);
    }

private:
    const CDocumentCompressor::SParameters& m_parameters;
};

// The cast is unchecked: it holds only for layers that CTiffLayerCoder has made, as all those in
// WriteLayers are.
void MoveTo(CImage& image, CCodedLayer& layer, Compression usual) {
    static_cast<CTiffLayer&>(layer).MoveTo(image, usual);
}

} // namespace

CDocumentCompressor::CDocumentCompressor(BSE::CObjectPtr<CDocument> output, const SParameters& parameters)
    : CDocumentCopier(std::move(output)), m_parameters(parameters) {
    SetConvertOldJPEG(parameters.usesNewJPEG);
}

bool CDocumentCompressor::ProcessPage(CPage& to, CPage& from) {
    if (!IsSegmentable(from)) return WritePlainPage(to, from);
    BSE::Trace(BSE::TraceSeverity::Information, "TIFF Compress", "Segmenting page %d.", m_pageCount);
    std::optional<COCRImage> page = ReadRaster(from);
    if (!page) return Fail("Couldn't read from samples.");
    // Each direction is mended by itself: 0 x 300 becomes 72 x 300, while 10 stays. WriteLayers
    // divides by these values to place pictures, so zero mustn't get through.
    for (double* resolution : {&page->resolutionX, &page->resolutionY})
        if (*resolution < kLowestResolution) *resolution = kUsualResolution;
    CPageParts parts{ReadMask(from), ReadPictureRegions(from.GetTag(kOCRXml), *page)};
    if (IsMostlyPicture(parts.pictures, *page)) return WritePlainPage(to, from);
    return WriteLayers(to, from, std::move(*page), std::move(parts));
}

bool CDocumentCompressor::IsSegmentable(const CImage& page) const {
    const CImageFormat& format = page.format;
    const bool hasColors = format.photometric == Photometric::RGB ||
                           format.photometric == Photometric::YCbCr ||
                           format.photometric == Photometric::BlackIsZero;
    // The comparison is strict: a longer side of 64 pixels stays plain, 65 may be split.
    // WriteLayers builds the same geometry again and relies on its having been found valid here.
    return m_parameters.segments && hasColors && format.bitsPerSample == 8 && format.extraSamples.empty() &&
           std::max(format.width, format.height) > kLargestPlain &&
           SGeometry(format, m_parameters.layers.scale).IsValid();
}

bool CDocumentCompressor::WriteLayers(CPage& to, CPage& from, COCRImage page, CPageParts parts) {
    const SGeometry geometry(from.format, m_parameters.layers.scale);
    CPageLayers split = SplitPage(page, std::move(parts), geometry, m_parameters.maskThreshold);
    // This has to happen before the mask is coded, because the coder takes a copy of the raster.
    split.mask.resolutionX = page.resolutionX;
    split.mask.resolutionY = page.resolutionY;
    CTiffLayerCoder coder(m_parameters);
    const CCodedLayerPtr mask = coder.Code(split.mask, CLayerCoder::Layer::Mask, 0);
    CColorQuality unchecked; // these layers keep all of their samples
    std::optional<CCodedPage> coded = CodeColors(split, unchecked, coder);
    if (coded) coded = AddPictures(std::move(*coded), page, split.pictures, 1, 0, coder);
    if (!coded) return Fail("Couldn't code the layers.");

    CLayerChain layers(*m_output, from, to.format.pageNumber);
    for (const auto& [picture, place] : coded->pictures) {
        const auto layer = layers.CreateLayer(3, 2);
        // Turns pixels into units of the resolution: a left edge at pixel 600 with 300 pixels per
        // unit gives 2.
        layer->format.positionX = place.left / page.resolutionX;
        layer->format.positionY = place.top / page.resolutionY;
        MoveTo(*layer, *picture, Compression::LZW);
        if (!layers.Add(layer)) return Fail("Couldn't write image layer");
    }
    const auto addLayer = [&](std::uint32_t number, CCodedLayer& colors) {
        const auto layer = layers.CreateLayer(number, 1);
        layer->format.orientation = from.format.orientation;
        MoveTo(*layer, colors, Compression::LZW);
        // Keeps the layer as large on paper as the page: 2400 pixels at 300 reduced to 800 give
        // 100, both 8 units wide. Taking the real widths instead of the scale allows for rounding.
        layer->format.resolutionX = page.resolutionX * geometry.width / page.width;
        layer->format.resolutionY = page.resolutionY * geometry.height / page.height;
        return layers.Add(layer);
    };
    // The background must be added last, so that GetFirst returns it and the chain runs from it to
    // the foreground and then the pictures.
    if (!addLayer(3, *coded->foreground)) return Fail("Couldn't write the first foreground layer.");
    if (!addLayer(1, *coded->background)) return Fail("Couldn't write the background layer.");

    to.format.newSubfileType = kMaskOfLayers;
    to.format.imageLayer = {2, 1};
    to.format.photometric = Photometric::Mask;
    to.format.orientation = from.format.orientation;
    MoveTo(to, *mask, Compression::Group4);
    // Text and metadata belong to the page as a whole and go with the mask; the colour profile
    // went with the layers.
    const BSE::CByteStreamPtr xml = from.GetTag(kOCRXml), xmp = from.GetXMP();
    const bool isWritten = (!xml || to.SetTag(kOCRXml, Type::Ascii, xml)) && (!xmp || to.SetXMP(xmp)) &&
                           to.AddSubImage(layers.GetFirst()) && to.Write();
    return isWritten || Fail("Couldn't write the mask layer.");
}

bool CDocumentCompressor::WritePlainPage(CPage& to, CPage& from) {
    const CImageFormat& format = from.format;
    SCoding coding = m_parameters[from.GetColorModel()];
    // Needs a compression for gray pages, since that coding replaces the page's own further down.
    const bool isConverted =
        m_parameters.convertsToGray && format.bitsPerSample == 8 && format.extraSamples.empty() &&
        m_parameters[ColorModel::Gray].compression != Compression{} &&
        (format.photometric == Photometric::RGB || format.photometric == Photometric::YCbCr);
    const SGeometry geometry(format, coding.scale);
    // Indexes have no mean.
    const bool isReduced =
        geometry.IsReduced() && geometry.IsValid() && format.photometric != Photometric::Palette;
    // Without a compression for this colour model nothing is done, even if a scale is given.
    // Otherwise a mere change of compression is enough only for data that are still intact: an LZW
    // page becomes JPEG, but a JPEG page isn't turned into LZW unless it is reduced, converted or
    // always recompressed.
    const bool isNew = coding.compression != Compression{} &&
                       (m_parameters.recompressesAlways || isReduced || isConverted ||
                        (format.compression != coding.compression && !HasLostData(format.compression)));
    const bool isJPEG = coding.compression == Compression::JPEG || coding.compression == Compression::OldJPEG;
    if (!isNew || (isJPEG && format.bitsPerSample != 8)) return CDocumentCopier::ProcessPage(to, from);

    if (!to.CopyFrom(from, CImage::Data::Samples)) return false;
    BSE::CByteStreamPtr samples = from.GetSampleStream();
    if (isReduced) {
        // Reducing comes before the conversion to gray, whose filter is given the new width and
        // height from the format set here.
        samples = BSE::MakeObject<CResampleFilter>(samples, geometry);
        to.format.width = geometry.width;
        to.format.height = geometry.height;
        to.format.resolutionX /= coding.scale;
        to.format.resolutionY /= coding.scale;
    }
    if (isConverted) {
        samples = BSE::MakeObject<CConvertToGrayFilter>(samples, to.format.width, to.format.height);
        to.format.samplesPerPixel = 1;
        to.format.photometric = Photometric::BlackIsZero;
        // Replaced only now, because the size and resolution above come from the scale of the
        // page's original colour model; the scale for gray pages isn't used.
        coding = m_parameters[ColorModel::Gray];
    }
    to.SetSamples(samples);
    SetCoding(to, coding, coding.compression);
    // A profile for three colour channels wouldn't fit the single gray one, so converted pages go
    // without.
    const BSE::CByteStreamPtr xml = from.GetTag(kOCRXml), xmp = from.GetXMP(),
                              profile = isConverted ? nullptr : from.GetICCProfile();
    return (!xml || to.SetTag(kOCRXml, Type::Ascii, xml)) && (!xmp || to.SetXMP(xmp)) &&
           (!profile || to.SetICCProfile(profile)) && to.Write();
}

} // namespace TIFF
