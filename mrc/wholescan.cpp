#include "mrc/wholescan.h"

#include "mrc/comparison.h"
#include "mrc/pictures.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace TIFF {
namespace {

using enum CLayerCoder::Layer;

// Of print, of mixed pages, and of photographs; with all of it, at last, any page is as good as
// the user wants it. Lower shares smear the texture of photographs and lose strokes; higher ones pay for
// grain.
constexpr double kShares[] = {1 / 3.0, 1 / 2.0, 2 / 3.0, 1};

// The share of a page that pictures may cover to bring its strokes back. They take several times the bytes of
// what they hide: with a higher share they cost more than a better quality for the whole page, with a lower
// one a few faint words make all of it larger.
constexpr double kMostCovered = 0.1;

// Pixels of the largest page that becomes one image in JPEG 2000. Readers must decode all of it at once,
// which takes them seconds and gigabytes for larger ones; a lower limit leaves more pages to JPEG, which
// takes more bytes.
constexpr std::uint64_t kLargestInOnePiece = 20'000'000;

// Square inches from which an image counts as a page. Smaller ones are pictures in a document, and get all of
// the quality that the user wants. A lower limit coarsens these; a higher one makes receipts larger.
constexpr double kLeastPage = 10;

// Pixels from which the size of a page in one piece is estimated from strips. On smaller pages these say too
// little; a higher limit codes more pages twice.
constexpr std::int64_t kLargeImage = std::int64_t{1} << 19;
// Rows of the strips, and from one to the next. Thinner strips are mostly seams; fewer miss what is on the
// page, and more take longer.
constexpr std::uint32_t kStripHeight = 64, kStripDistance = 4 * kStripHeight;

// Who asks for more than the usual quality gets more of it, up to all.
std::int32_t GetQuality(const CScanOptions& options, double share) {
    constexpr double usual = 75, all = 100;
    const double more = std::max(options.pictureQuality - usual, 0.0) / (all - usual);
    return static_cast<std::int32_t>(options.pictureQuality * (share + (1 - share) * more));
}

// A quarter of the rows.
COCRImage TakeStrips(const COCRImage& page) {
    COCRImage strips(page.width, (page.height + kStripDistance / 2) / kStripDistance * kStripHeight,
                     page.bitsPerPixel);
    for (std::uint32_t y = 0; y < strips.height; ++y) {
        const std::uint32_t from =
            y / kStripHeight * kStripDistance + (kStripDistance - kStripHeight) / 2 + y % kStripHeight;
        std::copy_n(page.GetRow(std::min(from, page.height - 1)), page.GetRowSize(), strips.GetRow(y));
    }
    return strips;
}

} // namespace

std::optional<CCodedPage> CodeAsPicture(COCRImage& page, const CScanOptions& options, CLayerCoder& coder) {
    CCodedPage coded;
    coded.foreground = coder.Code(page, Picture, options.pictureQuality);
    return coded.foreground ? std::optional(std::move(coded)) : std::nullopt;
}

std::span<const double> GetShares(const CScan& scan, Content content) {
    const auto& [page, options, coder, strokes, ink] = scan;
    const double area = page.width / options.resolution * page.height / options.resolution;
    const bool isPossible = options.canBeCoarse && area >= kLeastPage &&
                            std::uint64_t{page.width} * page.height <= kLargestInOnePiece;
    return isPossible ? std::span(kShares).subspan(static_cast<std::size_t>(content))
                      : std::span<const double>();
}

std::optional<CCodedPage> CodeInOnePiece(const CScan& scan, double share) {
    const auto& [page, options, coder, strokes, ink] = scan;
    CCodedPage coded;
    coded.foreground = coder.Code(page, Page, GetQuality(options, share));
    if (!coded.foreground) return std::nullopt;
    const auto lost = FindLostWriting(strokes, ink, page, *coded.foreground);
    if (!lost || GetShare(*lost, page) > kMostCovered) return std::nullopt;
    return AddPictures(std::move(coded), page, *lost, 1, options.pictureQuality, coder);
}

double EstimateOnePiece(const CScan& scan, Content content) {
    const auto& [page, options, coder, strokes, ink] = scan;
    const bool isLarge =
        std::int64_t{page.width} * page.height >= kLargeImage && page.height >= kStripDistance;
    COCRImage strips = isLarge ? TakeStrips(page) : COCRImage();
    COCRImage& sample = isLarge ? strips : page;
    const double rows = isLarge ? strips.height * 10 / 9.0 : page.height; // seams are more to code
    const std::span<const double> shares = GetShares(scan, content);
    const CCodedLayerPtr layer = shares.empty() ? coder.Code(sample, Picture, options.pictureQuality)
                                                : coder.Code(sample, Page, GetQuality(options, shares[0]));
    return layer ? static_cast<double>(layer->GetSize()) * page.height / rows
                 : std::numeric_limits<double>::infinity();
}

} // namespace TIFF
