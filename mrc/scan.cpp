// There are four ways to code a page: in layers, in one piece as coarse as its strokes allow, as the user
// wants pictures, or not at all. Each harms the page in its way. Pictures repair the places that suffer most;
// what remains makes the way's bytes dearer, and the cheapest one is taken.
#include "mrc/scan.h"

#include "mrc/layeredscan.h"
#include "mrc/wholescan.h"

#include <utility>

namespace TIFF {
namespace {

// How much a byte costs, by the harm that comes with it. A way with a lower price wins more often: files get
// smaller, and pages worse.
constexpr double kPriceAsItCame = 3 / 4.0;   // loses nothing, and won't with the next save
constexpr double kPriceInOnePiece = 1;       // as the user wants pictures, or hardly worse to the eye
constexpr double kPriceInLayers = 4 / 3.0;   // letters without shades
constexpr double kPriceOfSmallLetters = 1.9; // the same, where a mask has too few pixels for their shapes
constexpr double kPriceOfTints = 3.3;        // layers that mix the colours of fields
constexpr double kPriceWithoutGrain = 4;     // photographs that have lost their texture

// Pixels an inch from which a mask suits even the smallest print.
constexpr double kSharpResolution = 250;

// Pixels for each byte of layers with which they are taken at once: a page in one piece hardly ever comes
// near that. A lower number passes over pages that would be better whole; a higher one costs time.
constexpr std::uint64_t kPixelsOfSmallLayers = 80;

// The cheapest way so far.
class CChoice {
public:
    explicit CChoice(std::uint64_t sizeSoFar) : m_price(static_cast<double>(sizeSoFar) * kPriceAsItCame) {}

    // What pictures show is as good as the user wants it.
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
    std::optional<CCodedPage> m_page; // none: as it came
};

double GetPriceOfLayers(const CLayeredScan& layers, double resolution) {
    return layers.hasTints                 ? kPriceOfTints
           : resolution < kSharpResolution ? kPriceOfSmallLetters
                                           : kPriceInLayers;
}

// In the first quality that keeps the strokes. More would only cost bytes, but for photographs.
void TryInOnePiece(const CScan& scan, Content content, CChoice& choice) {
    for (const double share : GetShares(scan, content)) {
        std::optional<CCodedPage> piece = CodeInOnePiece(scan, share);
        if (!piece) continue;
        if (content != Content::Photographs) return choice.Offer(std::move(piece), kPriceInOnePiece);
        choice.Offer(std::move(piece), kPriceWithoutGrain);
        break;
    }
    choice.Offer(CodeAsPicture(scan.page, scan.options, scan.coder), kPriceInOnePiece);
}

} // namespace

std::optional<CCodedPage> CodeScan(COCRImage& page, const CScanOptions& options, CLayerCoder& coder) {
    CChoice choice(options.sizeSoFar);
    if (!CanHaveLayers(page, options)) {
        choice.Offer(CodeAsPicture(page, options, coder), kPriceInOnePiece);
        return choice.Take();
    }
    const CScan scan{page, options, coder};
    std::optional<CLayeredScan> layers = CodeInLayers(scan);
    if (!layers) return std::nullopt;
    if (layers->page) {
        const bool areSmall =
            layers->page->GetSize() * kPixelsOfSmallLayers < std::uint64_t{page.width} * page.height;
        choice.Offer(std::move(layers->page), GetPriceOfLayers(*layers, options.resolution));
        if (areSmall || choice.IsCheaperThan(EstimateOnePiece(scan, layers->content))) return choice.Take();
    }
    TryInOnePiece(scan, layers->content, choice);
    return choice.Take();
}

} // namespace TIFF
