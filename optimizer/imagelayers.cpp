#include "optimizer/imagelayers.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "mrc/analysis/internalengine.h"
#include "mrc/analysis/photographs.h"
#include "mrc/analysis/raster.h"
#include "mrc/analysis/textmask.h"
#include "mrc/comparison.h"
#include "mrc/layers.h"
#include "mrc/pictures.h"
#include "mrc/strokes.h"
#include "optimizer/tiffdocument.h"
#include "pdf/core/imageinfo.h"
#include "pdf/core/indirect.h"
#include "pdf/core/streamobject.h"
#include "pdf/core/values.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <initializer_list>
#include <iterator>
#include <limits>
#include <utility>

namespace PDF {
namespace {

// Pixels each way of an image that is never split. Three images in place of so small a one cost more than
// they save; a higher limit leaves small scans as they are.
constexpr std::int32_t kLargestStamp = 64;
// Pixels each way that an image needs for photographs to be found in it. With a lower limit they go unnoticed
// and are ruined in layers; with a higher one, narrow scans of text stay whole.
constexpr std::uint32_t kLeastSearched = 128;
// Pixels an inch from which a page is split. Below that, letters are told apart by their shades of gray,
// which a mask lacks; a higher limit leaves pages whole that layers would make much smaller.
constexpr double kLeastResolution = 90;
// Pixels of the largest page that is split. All are kept in memory, with three bytes each.
constexpr std::uint64_t kLargestPage = std::uint64_t{1} << 28;
// Pixels an inch from which a mask keeps the shape of letters. Coarser pages are doubled first. A lower limit
// makes letters ragged; a higher one spends bytes and time on masks of four times the pixels.
constexpr double kFineResolution = 200;
// Pixels an inch from which a mask suits even the smallest print. Below that, layers must save more to be
// chosen. A higher limit leaves more pages whole and large; a lower one costs small letters.
constexpr double kSharpResolution = 250;

// Pixels from which the size of a page in one piece is estimated from strips. On smaller pages these say too
// little; a higher limit codes more pages twice.
constexpr std::int64_t kLargeImage = std::int64_t{1} << 19;

// The share by which the two resolutions of a page may differ. Scanners round its size to whole points, so a
// lower one turns real scans away; with a higher one, stretched images get layers that are too coarse one
// way.
constexpr double kLargestDistortion = 0.005;

// The least quality of JPEG where it stands in for JPEG 2000. A lower one tints the paper; a higher one only
// costs bytes.
constexpr std::int32_t kLeastSubstituteQuality = 50;

// The quality of layers whose background came out blotchy, as tinted fields do. A lower one leaves blotches;
// a higher one pays for grain.
constexpr std::int32_t kTintQuality = 80;
// The quality of a foreground whose inks came out in wrong hues. A lower one mixes the colours of thin
// strokes; a higher one only costs bytes.
constexpr std::int32_t kInkQuality = 30;
constexpr std::uint64_t kNoLimit = std::numeric_limits<std::uint64_t>::max();
// Bytes that an image takes in the file besides its data. Without them, many small pictures would seem
// cheaper than they are.
constexpr std::uint64_t kObjectSize = 200;

std::nullopt_t Fail(const char* message) {
    BSE::Trace(BSE::TraceSeverity::Error, "Kalvexor", message);
    return std::nullopt;
}

CObjectPtr FindColorSpace(const CImage& image) {
    return CImageInfo(image.GetObject()).Get("ColorSpace", "CS");
}

// Codes the layers of one image for the output. They come as plain samples, which it borrows: a copy of a
// page takes long.
class CLayerCoder {
public:
    CLayerCoder(const CImage& whole, CColorSpaceCache& colorSpaces, const CImageCodings& codings)
        : m_whole(whole), m_colorSpaces(colorSpaces), m_codings(codings) {}

    // Whether the output may have data of this kind.
    [[nodiscard]] bool CanHold(std::int32_t compression) const {
        return (m_codings.allowed >> compression & 1) != 0;
    }

    [[nodiscard]] double GetArea(const TIFF::COCRImage& page) const {
        return page.width / m_codings.resolutionX * page.height / m_codings.resolutionX;
    }

    // With what is said about the whole image.
    std::optional<CLayer> CodeForeground(TIFF::COCRImage& layer, std::int32_t compression,
                                         std::int32_t quality) {
        const CObjectPtr object = MakeObject(layer);
        CopyEntries(object, {"StructParent", "ID", "Metadata", "AF"});
        return Code(object, layer, compression, quality);
    }
    std::optional<CLayer> CodeColors(TIFF::COCRImage& layer, std::int32_t compression, std::int32_t quality) {
        return Code(MakeObject(layer), layer, compression, quality);
    }
    std::optional<CLayer> CodeMask(TIFF::COCRImage& layer, std::int32_t compression) {
        const CObjectPtr object = MakeObject(layer);
        object.DeleteEntry("ColorSpace");
        object.AddEntry("ImageMask", Make<CBooleanObject>(true));
        return Code(object, layer, compression, 0);
    }

private:
    [[nodiscard]] CObjectPtr MakeObject(const TIFF::COCRImage& layer) const {
        const CIndirectPtr object(new CIndirectObject({}, nullptr, true));
        object->SetValueObject(Make<CDictionaryObject>());
        CImage image(object, m_colorSpaces);
        image.SetImageSubtype();
        image.SetWidth(static_cast<std::int32_t>(layer.width));
        image.SetHeight(static_cast<std::int32_t>(layer.height));
        image.SetBitsPerComponent(layer.bitsPerPixel == 1 ? 1 : 8);
        object.AddEntry("ColorSpace", FindColorSpace(m_whole));
        CopyEntries(object, {"Intent", "Interpolate", "OC"});
        return object;
    }
    void CopyEntries(const CObjectPtr& to, std::initializer_list<const char*> keys) const {
        for (const char* key : keys)
            if (const CObjectPtr value = m_whole.GetObject()[key]) to.AddEntry(key, value);
    }
    // With the compression that the options name, or another one where the output can't hold it.
    std::optional<CLayer> Code(const CObjectPtr& object, TIFF::COCRImage& layer, std::int32_t compression,
                               std::int32_t quality) {
        const std::uint32_t substitute = compression == eComprJPEG2000 ? 1 << eComprJPEG : 1 << eComprFlate;
        const auto samples = BSE::MakeObject<BSE::CBufferStream>();
        samples->GetBuffer().swap(layer.pixels);
        CImage image(object, m_colorSpaces);
        image.SetData(samples);
        CImageCodings codings = m_codings;
        const bool isPossible = CanHold(compression);
        codings.allowed = isPossible ? std::uint32_t{1} << compression : substitute;
        codings.quality = isPossible ? quality : std::max(quality, kLeastSubstituteQuality);
        std::optional<CCodedImage> data = EncodeSmallest(image, codings, kNoLimit);
        samples->GetBuffer().swap(layer.pixels);
        if (!data) return std::nullopt;
        EnterCoding(image, *data);
        object.GetIndirect()->SetStreamObject(Make<CStreamObject>(data->data));
        return CLayer{CImage(object, m_colorSpaces), std::move(*data)};
    }

    const CImage& m_whole;
    CColorSpaceCache& m_colorSpaces;
    const CImageCodings& m_codings;
};

// Where a picture lies on its page.
BSE::CRect GetArea(const TIFF::CRegion& picture, double width, double height) {
    return {picture.left / width, 1 - picture.bottom / height, picture.right / width,
            1 - picture.top / height};
}

std::optional<CImageLayers> CodeWhole(TIFF::COCRImage& page, CLayerCoder& coder, std::int32_t compression,
                                      std::int32_t quality) {
    auto whole = coder.CodeForeground(page, compression, quality);
    if (!whole) return std::nullopt;
    return CImageLayers{std::move(*whole), {}, {}, {}};
}

std::optional<CImageLayers> CodePicture(TIFF::COCRImage& page, CLayerCoder& coder, const COptions& options) {
    return CodeWhole(page, coder, options.mrcPictCompression, options.imageQuality);
}

// The places are those on a page with `scale` times as many pixels each way.
std::optional<CImageLayers> AddPictures(CImageLayers layers, const TIFF::COCRImage& page,
                                        const std::vector<TIFF::CRegion>& places, std::int32_t scale,
                                        CLayerCoder& coder, const COptions& options) {
    for (const auto& [left, top, right, bottom] : places) {
        const TIFF::CRegion place{left / scale, top / scale, (right + scale - 1) / scale,
                                  (bottom + scale - 1) / scale};
        TIFF::COCRImage pixels = TIFF::CutOut(page, place);
        auto layer = coder.CodeColors(pixels, options.mrcPictCompression, options.imageQuality);
        if (!layer) return Fail("MRC: failed to create foreground cut picture.");
        layers.pictures.push_back({std::move(*layer), GetArea(place, page.width, page.height)});
    }
    return layers;
}

// Pixels of the largest page that becomes one image in JPEG 2000. Readers must decode all of it at once,
// which takes them seconds and gigabytes for larger ones; a lower limit leaves more pages to JPEG, which
// takes more bytes.
constexpr std::uint64_t kLargestInOnePiece = 20'000'000;

// Square inches from which an image counts as a page. Smaller ones are pictures in a document, and get all of
// the quality that the options name. A lower limit coarsens these; a higher one makes receipts larger.
constexpr double kLeastPage = 10;

// A page in one piece, for which JPEG 2000 needs less of the quality than JPEG: it leaves no dirt around
// letters.
class CPieceCoder {
public:
    // By the quality that they need. Mixed is text among photographs, or on strong tints: there it has little
    // contrast, and blurs sooner than on paper.
    enum class Content { Drawings, Mixed, Photographs };

    CPieceCoder(TIFF::COCRImage& page, const TIFF::CStrokes& strokes, CLayerCoder& coder,
                const COptions& options)
        : m_page(page), m_strokes(strokes), m_coder(coder), m_options(options),
          m_isPossible(options.mrcLayerCompression == eComprJPEG2000 && coder.CanHold(eComprJPEG2000) &&
                       IsLossy(static_cast<Compression>(options.mrcPictCompression)) &&
                       std::uint64_t{page.width} * page.height <= kLargestInOnePiece &&
                       coder.GetArea(page) >= kLeastPage) {}

    // Otherwise the page is coded like pictures.
    [[nodiscard]] bool HasJPEG2000() const { return m_isPossible; }

    // With every stroke: where the quality for its content loses too many, the next better one has to serve,
    // and at last all that the options give.
    [[nodiscard]] std::optional<CImageLayers> Code(Content content) const {
        if (!m_isPossible) return CodePicture(m_page, m_coder, m_options);
        for (const Content tried : {Content::Drawings, Content::Mixed, Content::Photographs}) {
            if (tried < content) continue;
            if (std::optional<CImageLayers> whole = CodeWithStrokes(tried)) return whole;
        }
        return CodeWithFullQuality();
    }

    // Pictures cover the places where it loses strokes. Nothing when there are too many.
    [[nodiscard]] std::optional<CImageLayers> CodeWithStrokes(Content content) const {
        std::optional<CImageLayers> whole = CodeUnseen(m_page, content);
        const BSE::CByteStreamPtr seen = whole ? whole->foreground.image.GetSampleStream() : nullptr;
        if (!seen || !seen->Rewind()) return std::nullopt;
        std::vector<unsigned char> row(m_page.GetRowSize());
        bool isRead = true;
        const auto readRow = [&](std::uint32_t) {
            isRead = isRead && seen->ReadAll(row.data(), row.size()) == row.size();
            return row.data();
        };
        const auto lost = m_strokes.FindLost(m_page.width, TIFF::CStrokes::Harm::Fading, readRow);
        if (!isRead) return std::nullopt;
        if (TIFF::GetShare(lost, m_page) > (m_options.mrcRecognizePictures ? kMostCovered : 0))
            return std::nullopt;
        return AddPictures(std::move(*whole), m_page, lost, 1, m_coder, m_options);
    }

    // How many bytes that takes if no stroke is lost, from a part of the page when it is large.
    [[nodiscard]] std::uint64_t Estimate(Content content) const {
        const bool isLarge =
            std::int64_t{m_page.width} * m_page.height >= kLargeImage && m_page.height >= kStripDistance;
        TIFF::COCRImage sample = isLarge ? TakeStrips(m_page) : m_page;
        const std::uint64_t rows = isLarge ? sample.height * 10 / 9 : m_page.height; // seams are more to code
        const std::optional<CImageLayers> layers = CodeUnseen(sample, content);
        return layers && rows > 0 ? layers->GetSize() * m_page.height / rows : kNoLimit;
    }

private:
    // Rows of the strips from which a size is estimated, and from one to the next. Thinner strips are mostly
    // seams; fewer miss what is on the page, and more take longer.
    static constexpr std::uint32_t kStripHeight = 64, kStripDistance = 4 * kStripHeight;

    // The share of a page that pictures may cover to bring its strokes back. They take several times the
    // bytes of what they hide: with a higher share they cost more than a better quality for the whole page,
    // with a lower one a few faint words make all of it larger.
    static constexpr double kMostCovered = 0.2;

    // As any image that isn't split: the smaller of both codings. It keeps its pixels, for only the options
    // say whether images are scaled down.
    [[nodiscard]] std::optional<CImageLayers> CodeWithFullQuality() const {
        std::optional<CImageLayers> picture = CodePicture(m_page, m_coder, m_options);
        std::optional<CImageLayers> other =
            CodeWhole(m_page, m_coder, eComprJPEG2000, m_options.imageQuality);
        return picture && (!other || picture->GetSize() <= other->GetSize()) ? std::move(picture)
                                                                             : std::move(other);
    }

    [[nodiscard]] std::optional<CImageLayers> CodeUnseen(TIFF::COCRImage& pixels, Content content) const {
        if (!m_isPossible) return CodePicture(pixels, m_coder, m_options);
        return CodeWhole(pixels, m_coder, eComprJPEG2000, GetQuality(content));
    }

    // A quarter of the rows.
    [[nodiscard]] static TIFF::COCRImage TakeStrips(const TIFF::COCRImage& page) {
        constexpr std::uint32_t height = kStripHeight, distance = kStripDistance;
        TIFF::COCRImage strips(page.width, (page.height + distance / 2) / distance * height,
                               page.bitsPerPixel);
        for (std::uint32_t y = 0; y < strips.height; ++y) {
            const std::uint32_t from = y / height * distance + (distance - height) / 2 + y % height;
            std::copy_n(page.GetRow(std::min(from, page.height - 1)), page.GetRowSize(), strips.GetRow(y));
        }
        return strips;
    }

    // A share of the quality in the options. Lower shares smear the texture of photographs and lose strokes;
    // higher ones pay for grain. Who asks for more than the usual quality gets more of it, up to all.
    [[nodiscard]] std::int32_t GetQuality(Content content) const {
        constexpr double usual = 75, all = 100;
        const double share = content == Content::Photographs ? 2 / 3.0
                             : content == Content::Mixed     ? 1 / 2.0
                                                             : 1 / 3.0;
        const double more = std::max(m_options.imageQuality - usual, 0.0) / (all - usual);
        return static_cast<std::int32_t>(m_options.imageQuality * (share + (1 - share) * more));
    }

    TIFF::COCRImage& m_page;
    const TIFF::CStrokes& m_strokes;
    CLayerCoder& m_coder;
    const COptions& m_options;
    bool m_isPossible;
};

// Images that stay as they are lose nothing, unlike those that become coarser than the options say: these
// have to save a quarter. For less, pages would get worse with each save; asking more leaves many as large as
// they were.
bool IsWorthwhile(std::uint64_t size, std::uint64_t limit) {
    return size < limit / 4 * 3;
}

// As the options want it, unless JPEG would spend most of its bytes on grain. Readers hardly show single
// pixels of so many. It is grain where JPEG 2000 takes less than a quarter: a larger share smooths texture
// away, a smaller one keeps noise.
std::optional<CImageLayers> CodePhotograph(TIFF::COCRImage& page, const CPieceCoder& pieceCoder,
                                           CLayerCoder& coder, const COptions& options) {
    std::optional<CImageLayers> picture = CodePicture(page, coder, options);
    if (!picture || !pieceCoder.HasJPEG2000()) return picture;
    std::optional<CImageLayers> photograph = pieceCoder.CodeWithStrokes(CPieceCoder::Content::Photographs);
    return photograph && photograph->GetSize() * 4 < picture->GetSize() ? std::move(photograph)
                                                                        : std::move(picture);
}

// What readers will see of a layer. Nothing when it can't be read.
std::optional<TIFF::COCRImage> ReadColors(const CLayer& layer) {
    return TIFF::ReadRaster(*CTiffDocument(layer.image, nullptr).GetPage(1));
}

// Samples, side by side or one below the other, that have all become lighter or all darker.
struct CRun {
    int length = 0; // below 0 for darker ones

    // Whether so many make a blotch.
    bool Add(int change) {
        // Levels by which a sample may change unnoticed, and samples in a row that make a blotch. Higher ones
        // leave blotches; lower ones take lost grain for them, and cost bytes.
        constexpr int tolerance = 5, leastLength = 8;
        const int sign = change > tolerance ? 1 : change < -tolerance ? -1 : 0;
        length = length * sign > 0 ? length + sign : sign;
        return std::abs(length) >= leastLength;
    }
};

// Whether coding has left hardly any blotches on a layer.
bool IsEven(const TIFF::COCRImage& colors, const TIFF::COCRImage& seen) {
    // One sample in so many may lie in a blotch. A higher number codes plain paper twice and finer than it
    // needs; a lower one leaves tables blotchy.
    constexpr std::size_t share = 200;
    const std::size_t size = colors.GetRowSize(), samples = colors.bitsPerPixel / 8;
    if (seen.pixels.size() != colors.pixels.size()) return false;
    std::size_t blotches = 0;
    std::vector<CRun> columns(size);
    for (std::size_t y = 0; y < colors.height; ++y) {
        std::array<CRun, 3> row;
        for (std::size_t x = 0; x < size; ++x) {
            const int change = seen.GetRow(y)[x] - colors.GetRow(y)[x];
            blotches += row[x % samples].Add(change) ? 1 : 0;
            blotches += columns[x].Add(change) ? 1 : 0;
        }
    }
    return blotches * share <= colors.pixels.size();
}

// Whether coding has changed hardly any hue. The brightness of ink matters less.
bool HasTrueHues(const TIFF::COCRImage& colors, const TIFF::COCRImage& seen) {
    // Levels by which the channels of a pixel may drift apart. A higher one lets blue ink turn gray; a lower
    // one spends bytes on hues that nobody tells apart.
    constexpr int tolerance = 24;
    // One pixel in so many may drift further. A lower number overlooks a signature in another ink; a higher
    // one codes most foregrounds twice.
    constexpr std::size_t share = 100;
    if (colors.bitsPerPixel != 24 || seen.pixels.size() != colors.pixels.size()) return true;
    std::size_t wrong = 0;
    for (std::size_t i = 0; i < colors.pixels.size(); i += 3) {
        const auto getChange = [&](std::size_t channel) {
            return seen.pixels[i + channel] - colors.pixels[i + channel];
        };
        const auto [least, most] = std::minmax({getChange(0), getChange(1), getChange(2)});
        wrong += most - least > tolerance;
    }
    return wrong * 3 * share <= colors.pixels.size();
}

// Codes a layer, and once more with a better quality where the first one spoils it. The colours become those
// that readers will see.
std::optional<CLayer> CodeForReaders(TIFF::COCRImage& colors, std::int32_t& quality, std::int32_t better,
                                     const auto& isGoodEnough, const auto& code) {
    while (true) {
        std::optional<CLayer> layer = code(colors);
        std::optional<TIFF::COCRImage> seen = layer ? ReadColors(*layer) : std::nullopt;
        if (!seen) return std::nullopt;
        if (quality >= better || isGoodEnough(colors, *seen)) {
            colors = std::move(*seen);
            return layer;
        }
        quality = better;
    }
}

// Foreground and background alone. The page gets the colours that readers will see.
std::optional<CImageLayers> CodeColors(TIFF::CPageLayers& page, CLayerCoder& coder, const COptions& options) {
    std::int32_t quality = options.mrcLayerQuality;
    // What is good enough for paper makes blotches of tables and other tinted fields.
    auto background =
        CodeForReaders(page.background, quality, kTintQuality, IsEven, [&](TIFF::COCRImage& colors) {
            return coder.CodeColors(colors, options.mrcLayerCompression, quality);
        });
    if (!background) return Fail("MRC: failed to create XObject for background layer.");
    // Beside each other, a blue rule and a pencil's gray would both become something in between.
    auto foreground =
        CodeForReaders(page.foreground, quality, kInkQuality, HasTrueHues, [&](TIFF::COCRImage& inks) {
            return coder.CodeForeground(inks, options.mrcLayerCompression, quality);
        });
    if (!foreground) return Fail("MRC: failed to create XObject for foreground layer.");
    return CImageLayers{std::move(*foreground), {}, std::move(background), {}};
}

// Blurred by enlarging, letters would look like pictures themselves. The small ones on maps can't be read in
// layers, whose colours are too coarse for them.
std::vector<TIFF::CRegion> FindPicturesOfDoubled(const TIFF::COCRImage& page) {
    TIFF::CInternalEngine engine;
    engine.SetParameters("RecognizePictures=true;RecognizeDrawings=true;DisableMaskEmbedding=true;");
    if (!engine.SetPage(page) || !engine.Recognize()) return {};
    std::vector<TIFF::CRegion> pictures = engine.GetResult().pictures;
    for (auto& [left, top, right, bottom] : pictures)
        for (std::int32_t* const side : {&left, &top, &right, &bottom}) *side *= 2;
    return pictures;
}

// What pictures hide needn't be coded.
void ClearBehind(TIFF::COCRImage& mask, std::vector<TIFF::CRegion> pictures) {
    // Pixels for which the mask goes on behind their edges, which each reader rounds in its own way. With
    // fewer, a white seam runs through the letters there; more only cost bytes.
    constexpr std::int32_t rim = 4;
    for (TIFF::CRegion& place : pictures)
        place = {place.left + rim, place.top + rim, place.right - rim, place.bottom - rim};
    TIFF::FillRegions(mask, pictures);
}

// The mask may have more pixels than the page, each side `scale` times as many. So have the places of
// pictures.
std::optional<CImageLayers> AddMaskAndPictures(CImageLayers layers, TIFF::COCRImage& mask,
                                               const TIFF::COCRImage& page,
                                               const std::vector<TIFF::CRegion>& pictures, CLayerCoder& coder,
                                               const COptions& options) {
    const auto scale = static_cast<std::int32_t>(mask.width / page.width);
    ClearBehind(mask, pictures);
    layers.mask = coder.CodeMask(mask, options.mrcMaskCompression);
    if (!layers.mask) return Fail("MRC failed.");
    return AddPictures(std::move(layers), page, pictures, scale, coder, options);
}

// How many times the bytes of its layers a page may take in one piece, where it looks better: the more, the
// more the layers harm it. Wider margins make files larger, narrower ones give up looks for a few bytes.
constexpr double kMarginForLooks = 4 / 3.0, kMarginForSmallLetters = 2, kMarginForColors = 8 / 3.0;

// The layers, or the page in one piece where that stays within the margin. Nothing when the page had better
// stay as it is, where it takes as many bytes as the limit says.
std::optional<CImageLayers> ChooseSmaller(CImageLayers layers, CPieceCoder::Content content, double margin,
                                          std::uint64_t limit, const TIFF::COCRImage& page,
                                          const CPieceCoder& pieceCoder) {
    // Layers with so many pixels for each byte are taken without trying the page in one piece, which hardly
    // ever comes near that. A lower number passes over pages that would be better whole; a higher one costs
    // time.
    constexpr std::uint64_t pixels = 80;
    const std::uint64_t size = layers.GetSize();
    if (size * pixels < std::uint64_t{page.width} * page.height) return layers;
    const auto most = static_cast<std::uint64_t>(static_cast<double>(size) *
                                                 (pieceCoder.HasJPEG2000() ? margin : kMarginForLooks));
    std::uint64_t whole = pieceCoder.Estimate(content);
    if (IsWorthwhile(whole, limit) && whole < most) {
        // For the sake of its strokes it may take much more than it seemed to.
        std::optional<CImageLayers> piece = pieceCoder.Code(content);
        whole = piece ? piece->GetSize() : kNoLimit;
        if (IsWorthwhile(whole, limit) && whole < most) return piece;
    }
    if (!IsWorthwhile(whole, limit) && limit < most) return std::nullopt;
    return layers;
}

} // namespace

std::uint64_t CImageLayers::GetSize() const {
    std::uint64_t size = foreground.data.GetSize() + GetPicturesSize();
    for (const auto* layer : {&mask, &background})
        if (*layer) size += (*layer)->data.GetSize() + kObjectSize;
    return size;
}

std::uint64_t CImageLayers::GetPicturesSize() const {
    std::uint64_t size = 0;
    for (const CPicture& picture : pictures) size += picture.layer.data.GetSize() + kObjectSize;
    return size;
}

bool IsSplittable(CImage& image, double resolutionX, double resolutionY) {
    const CColorSpace* const space = image.GetColorSpace();
    // Readers don't agree about images that don't name one.
    if (!space || !FindColorSpace(image) || image.IsImageMask() || image.GetBitsPerComponent() != 8)
        return false;
    const TPixelFormat format = space->GetPixelFormat();
    const bool isGrayOrRGB = format == TPixelFormat::Gray || format == TPixelFormat::RGB;
    const bool isEven =
        resolutionX > 0 && std::isfinite(resolutionX) &&
        std::abs(resolutionX - resolutionY) <= kLargestDistortion * std::min(resolutionX, resolutionY);
    const std::int32_t width = image.GetWidth(), height = image.GetHeight();
    const bool isPage =
        width > kLargestStamp && height > kLargestStamp &&
        static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height) <= kLargestPage;
    return isGrayOrRGB && isEven && isPage && !image.GetMask() && !image.GetSMask() && !image.HasDecode() &&
           !image.IsTiedToSamples();
}

std::optional<CImageLayers> SplitIntoLayers(const CImage& image, CColorSpaceCache& colorSpaces,
                                            const COptions& options, const CImageCodings& codings,
                                            std::uint64_t limit) {
    CTiffDocument document(image, nullptr);
    const auto source = document.GetPage(1);
    std::optional<TIFF::COCRImage> page = TIFF::ReadRaster(*source);
    if (!page) return Fail("MRC failed.");
    CLayerCoder coder(image, colorSpaces, codings);
    const bool isGrayOrRGB = page->bitsPerPixel == 8 || page->bitsPerPixel == 24;
    // Scanners deliver pages in strips, too.
    const bool isStrip = options.mrcRecognizePictures && std::min(page->width, page->height) < kLeastSearched;
    const bool isCoarse = codings.resolutionX < kLeastResolution;
    if (!isGrayOrRGB || isStrip || isCoarse) return CodePicture(*page, coder, options);

    const bool isFine = codings.resolutionX >= kFineResolution ||
                        std::uint64_t{page->width} * page->height > kLargestPage / 4;
    TIFF::COCRImage doubled = isFine ? TIFF::COCRImage() : TIFF::Double(*page);
    TIFF::COCRImage& fine = isFine ? *page : doubled;
    TIFF::CImageFormat format = source->format;
    format.width = fine.width;
    format.height = fine.height;
    const double resolution = codings.resolutionX * fine.width / page->width;
    const TIFF::CResampleFilter::SGeometry geometry(
        format, std::max(resolution / options.mrcLayerResolutionDPI, 1.0));
    if (!geometry.IsValid()) return CodePicture(*page, coder, options);

    TIFF::CInternalEngine engine;
    if (options.mrcRecognizePictures && isFine) engine.SetParameters("RecognizePictures=true;");
    if (!engine.SetPage(fine) || !engine.Recognize()) return Fail("Picture recognization failed.");
    if (options.mrcRecognizePictures && !isFine) engine.AddPictures(FindPicturesOfDoubled(*page));
    const TIFF::CStrokes strokes(*page, codings.resolutionX);
    const CPieceCoder pieceCoder(*page, strokes, coder, options);
    using enum CPieceCoder::Content;
    const std::vector<TIFF::CRegion> recognized = engine.GetResult().pictures;
    if (TIFF::IsMostlyPicture(recognized, fine)) {
        // Enlarged drawings have edges as soft as photographs, and need as much quality.
        if (!TIFF::AreContinuousTones(fine, recognized)) return pieceCoder.Code(Drawings);
        return isFine ? CodePhotograph(*page, pieceCoder, coder, options)
                      : CodePicture(*page, coder, options);
    }
    TIFF::CPageLayers split = TIFF::SplitPage(fine, {engine.TakeMask(), recognized}, geometry);
    std::optional<CImageLayers> layers = CodeColors(split, coder, options);
    if (!layers) return std::nullopt;

    // Damaged places look right as pictures, which hide what the layers have there.
    const std::vector<TIFF::CRegion> damage =
        options.mrcRecognizePictures ? TIFF::FindDamage(fine, split) : std::vector<TIFF::CRegion>();
    engine.AddPictures(damage);
    const std::vector<TIFF::CRegion> illustrations = engine.GetResult().pictures;
    if (TIFF::IsMostlyPicture(illustrations, fine)) return pieceCoder.Code(Drawings);
    const std::vector<TIFF::CRegion> lost = TIFF::FindLostStrokes(strokes, fine, split);
    if (!lost.empty() && !options.mrcRecognizePictures) return pieceCoder.Code(Drawings);
    engine.AddPictures(lost);
    layers = AddMaskAndPictures(std::move(*layers), split.mask, *page, engine.GetResult().pictures, coder,
                                options);
    if (!layers) return std::nullopt;
    const bool hasTints = !damage.empty();
    const double margin = hasTints                                 ? kMarginForColors
                          : codings.resolutionX < kSharpResolution ? kMarginForSmallLetters
                                                                   : kMarginForLooks;
    const bool hasPhotographs =
        layers->GetPicturesSize() * 2 > layers->GetSize() && TIFF::AreContinuousTones(fine, illustrations);
    return ChooseSmaller(std::move(*layers), hasTints || hasPhotographs ? Mixed : Drawings, margin, limit,
                         *page, pieceCoder);
}

} // namespace PDF
