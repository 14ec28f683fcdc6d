// There are four ways to code a page: in layers, in one piece as coarse as its strokes allow, as the user
// wants pictures, or not at all. Pictures repair the places that a way harms most. What harm is left makes
// its bytes dearer, and the cheapest way is taken. Small and coarse images never come so far.
#include "mrc/scan.h"

#include "mrc/layeredscan.h"
#include "mrc/wholescan.h"

#include <utility>

namespace TIFF {
namespace {

// What a byte costs in each way, by the harm that comes with it: here alone is said what a loss must save.
// Where a price falls, its way is taken more often, and what it does to a page is seen more often, too; where
// it rises, files get larger.
constexpr double kPriceAsWeighed = 0.4;     // as it came, where layers were the worse choice before
constexpr double kPriceAsItCame = 0.8;      // nothing more is lost, now or with the next save
constexpr double kPriceInOnePiece = 1;      // as good as pictures shall be, or hardly worse to the eye
constexpr double kPriceInLayers = 4 / 3.0;  // letters have no shades
constexpr double kPriceOfSmallLetters = 2;  // nor fine details, on a page with few pixels for them
constexpr double kPriceOfRaggedLetters = 3; // nor clean edges, where such a page isn't doubled
constexpr double kPriceBesideDamage = 3.3;  // what ruined some places has mixed colours in others, too
constexpr double kPriceWithoutGrain = 4;    // photographs that fill a page have lost their texture

// What layers cost on top where they blur the edges of dark fields, if all of a page were such edges. With a
// lower price, text on narrow dark stripes gets hard to read; with a higher one, tinted tables stay large.
constexpr double kPriceOfEdges = 40;

// Pixels of the shorter side up to which an image is a stamp. Three images in place of so small a one cost
// more than they save; a higher limit leaves small scans as they are.
constexpr std::int32_t kLargestStamp = 64;
// Pixels of the shorter side from which photographs are found on a page. With a lower limit they go unnoticed
// and are ruined in layers; with a higher one, narrow scans of text stay whole.
constexpr std::int32_t kLeastSearched = 128;
// Pixels an inch from which a page is split. Below that, letters are told apart by their shades of gray,
// which a mask lacks; a higher limit leaves pages whole that layers would make much smaller.
constexpr double kLeastResolution = 90;

// Pixels an inch from which a mask suits even the smallest print. A higher limit leaves more pages whole and
// large; a lower one costs small letters.
constexpr double kSharpResolution = 250;

// Pixels for each byte of layers with which they are taken at once: a page in one piece hardly ever comes
// near that. A lower number passes over pages that would be better whole; a higher one costs time.
constexpr std::uint64_t kPixelsOfSmallLayers = 80;

// The cheapest way so far, which at first is to leave the page as it came.
class CChoice {
public:
    explicit CChoice(const CScanOptions& options)
        : m_price(static_cast<double>(options.sizeSoFar) *
                  (options.isWeighed ? kPriceAsWeighed : kPriceAsItCame)) {}

    // Pictures harm nothing: their bytes cost no more in one way than in another.
    void Offer(std::optional<CCodedPage> page, double priceOfByte) {
        if (!page) return;
        const std::uint64_t pictures = page->GetPicturesSize();
        const double price =
            static_cast<double>(page->GetSize() - pictures) * priceOfByte + static_cast<double>(pictures);
        if (price >= m_price) return;
        m_price = price;
        m_page = std::move(page);
    }
    [[nodiscard]] bool IsCheaperThan(double price) const { return m_price <= price; }
    [[nodiscard]] std::optional<CCodedPage> Take() { return std::move(m_page); }

private:
    double m_price;
    std::optional<CCodedPage> m_page;
};

double GetPriceOfLayers(const CLayeredScan& layers, double resolution) {
    const double price = layers.hasDamage                 ? kPriceBesideDamage
                         : resolution >= kSharpResolution ? kPriceInLayers
                         : layers.isDoubled               ? kPriceOfSmallLetters
                                                          : kPriceOfRaggedLetters;
    return price + layers.shareOfEdges * kPriceOfEdges;
}

// The coarsest quality that keeps the strokes, by pictures if need be, is hardly ever dearer than the next.
std::optional<CCodedPage> CodeCoarsely(const CScan& scan, Content content) {
    for (const double share : GetShares(scan, content))
        if (std::optional<CCodedPage> piece = CodeInOnePiece(scan, share)) return piece;
    return std::nullopt;
}

void TryInOnePiece(const CScan& scan, Content content, CChoice& choice) {
    std::optional<CCodedPage> piece = CodeCoarsely(scan, content);
    const bool isPhotograph = content == Content::Photographs;
    const bool isGood = piece && !isPhotograph;
    choice.Offer(std::move(piece), isPhotograph ? kPriceWithoutGrain : kPriceInOnePiece);
    if (!isGood) choice.Offer(CodeAsPicture(scan.page, scan.options, scan.coder), kPriceInOnePiece);
}

} // namespace

ScanKind GetScanKind(std::int32_t shorterSide, double resolution, bool findsPictures) {
    if (shorterSide <= kLargestStamp) return ScanKind::Other;
    // Scanners deliver pages in strips, too.
    const bool isStrip = findsPictures && shorterSide < kLeastSearched;
    return isStrip || resolution < kLeastResolution ? ScanKind::Picture : ScanKind::Page;
}

std::optional<CCodedPage> CodeScan(COCRImage& page, const CScanOptions& options, CLayerCoder& coder) {
    CChoice choice(options);
    const CScan scan{page, options, coder};
    std::optional<CLayeredScan> layers = CodeInLayers(scan);
    if (!layers) return std::nullopt;
    if (layers->page) {
        const bool isSmall =
            layers->page->GetSize() * kPixelsOfSmallLayers < std::uint64_t{page.width} * page.height;
        choice.Offer(std::move(layers->page), GetPriceOfLayers(*layers, options.resolution));
        if (isSmall || choice.IsCheaperThan(EstimateOnePiece(scan, layers->content) * kPriceInOnePiece))
            return choice.Take();
    }
    TryInOnePiece(scan, layers->content, choice);
    return choice.Take();
}

} // namespace TIFF
