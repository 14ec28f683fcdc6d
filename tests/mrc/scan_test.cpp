/*
 * Checks which form CodeScan picks for a scanned page: left as it came, split into layers, coded
 * in one piece, or coded as a picture. A painted page goes in together with a fake coder, which
 * compresses nothing but reports sizes and damages samples as each case tells it, so that numbers
 * alone steer the choice. The tests then read the choice from the coded result and from the
 * qualities that the coder has noted.
 */
#include "mrc/scan.h"

#include "base/streams/memory.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

using namespace TIFF;

namespace {

constexpr std::uint32_t kSide = 960;
constexpr int kPaper = 235;

// Lines of black print, and one pale line through two words, on paper with some grain.
COCRImage MakePage(int paper = kPaper) {
    COCRImage page(kSide, kSide, 8);
    // The engine starts from its default seed, so each call gives the same grain. The first test
    // relies on this when it compares its page with a fresh one.
    std::minstd_rand random;
    for (std::uint32_t i = 0; i < kSide * kSide; ++i) {
        const std::uint32_t x = i % kSide, y = i / kSide;
        const bool isPrint = y % 48 < 24 && x % 16 < 5 && x % 80 < 64;
        // These are rows 492 to 494, in the middle of a line of print, since 492 % 48 is 12. Print
        // is chosen first below, so the strokes stay dark where the pale line crosses them.
        const bool isPale = y / 3 == 164 && x > 400 && x < 560;
        page.pixels[i] = static_cast<unsigned char>((isPrint  ? 20
                                                     : isPale ? 216
                                                              : paper) +
                                                    static_cast<int>(random() % 7) - 3);
    }
    return page;
}

// Sizes of coded layers, in bytes.
struct CSizes {
    std::uint64_t colors, page, picture; // pictures that are cut out take as much each
};

class CFakeLayer final : public CCodedLayer {
public:
    CFakeLayer(std::uint64_t size, std::vector<unsigned char> pixels) : m_size(size) {
        m_samples->GetBuffer() = std::move(pixels);
    }
    [[nodiscard]] std::uint64_t GetSize() const override { return m_size; }
    [[nodiscard]] BSE::CByteStreamPtr GetSampleStream() override { return m_samples; }

private:
    std::uint64_t m_size;
    BSE::CObjectPtr<BSE::CBufferStream> m_samples = BSE::MakeObject<BSE::CBufferStream>();
};

class CFakeCoder final : public CLayerCoder {
public:
    // The qualities from which a page in one piece keeps its print, and its pale line.
    CFakeCoder(const CSizes& sizes, std::int32_t leastQuality, std::int32_t fineQuality)
        : m_sizes(sizes), m_leastQuality(leastQuality), m_fineQuality(fineQuality) {}

    // Works on a copy and leaves the caller's pixels alone. Foreground and picture come back
    // unharmed, the background as blank paper. A page depends on the two thresholds: below the
    // least quality all of it is paper, below the fine one only samples over 100 are, so that
    // print at about 20 survives and the line at about 216 doesn't.
    [[nodiscard]] CCodedLayerPtr Code(COCRImage& pixels, Layer layer, std::int32_t quality) override {
        std::vector<unsigned char> seen = pixels.pixels;
        if (layer == Layer::Page) m_qualities.push_back(quality);
        if (layer == Layer::Background || (layer == Layer::Page && quality < m_leastQuality))
            std::ranges::fill(seen, kPaper);
        if (layer == Layer::Page && quality < m_fineQuality)
            for (unsigned char& sample : seen) sample = sample > 100 ? kPaper : sample;
        // A page costs by its height, so that pieces of it take their share: with 36'000 for 960
        // rows, 240 rows take 9'000.
        const std::uint64_t size = layer == Layer::Page      ? m_sizes.page * pixels.height / kSide
                                   : layer == Layer::Picture ? m_sizes.picture
                                                             : m_sizes.colors;
        return std::make_unique<CFakeLayer>(size, std::move(seen));
    }
    [[nodiscard]] const std::vector<std::int32_t>& GetQualities() const { return m_qualities; }

private:
    CSizes m_sizes;
    std::int32_t m_leastQuality, m_fineQuality;
    std::vector<std::int32_t> m_qualities; // in which the page was tried in one piece
};

constexpr CScanOptions kOptions{
    .resolution = 300, .layerResolution = 70, .layerQuality = 10, .pictureQuality = 75, .sizeSoFar = 200'000};

} // namespace

// The pale line is lost in layers, and becomes a picture.
TEST(Scan, IsCodedInTheWayThatCostsLeast) {
    enum class Way { AsItCame, Layers, Page, Picture };
    // A threshold of 0 lets the coder keep everything, and 101 is meant to be out of reach. In the
    // first case two colour layers and a picture take 10'000 + 10'000 + 5'000, or 25'000 before
    // the mask, against 50'000 in one piece. With only 55'000 so far, the same sizes don't pay.
    const struct {
        const char* name;
        CSizes sizes;
        std::uint64_t sizeSoFar;
        Way way;
        std::size_t pictures = 0;
        std::int32_t leastQuality = 0, fineQuality = 0;
    } cases[] = {
        {"layers are much smaller", {10'000, 50'000, 5'000}, 200'000, Way::Layers, 1},
        {"in one piece it takes hardly more", {10'000, 36'000, 5'000}, 200'000, Way::Page},
        {"a larger picture allows no larger page", {10'000, 65'000, 20'000}, 200'000, Way::Layers, 1},
        {"in one piece a picture repairs the line", {10'000, 30'000, 2'000}, 200'000, Way::Page, 1, 0, 101},
        {"it saves too little", {10'000, 50'000, 5'000}, 55'000, Way::AsItCame},
        {"only its full quality keeps the strokes", {20'000, 36'000, 30'000}, 200'000, Way::Page, 0, 75},
        {"no quality keeps them", {20'000, 36'000, 30'000}, 200'000, Way::Picture, 0, 101},
    };
    for (const auto& [name, sizes, sizeSoFar, way, pictures, leastQuality, fineQuality] : cases) {
        SCOPED_TRACE(name);
        COCRImage page = MakePage();
        CFakeCoder coder(sizes, leastQuality, fineQuality);
        CScanOptions options = kOptions;
        options.sizeSoFar = sizeSoFar;
        const std::optional<CCodedPage> coded = CodeScan(page, options, coder);
        EXPECT_EQ(coded.has_value(), way != Way::AsItCame);
        if (!coded) continue;
        EXPECT_EQ(coded->mask != nullptr, way == Way::Layers);
        EXPECT_EQ(coded->pictures.size(), pictures);
        EXPECT_EQ(coded->foreground->GetSize(), way == Way::Layers ? sizes.colors
                                                : way == Way::Page ? sizes.page
                                                                   : sizes.picture);
        EXPECT_TRUE(way != Way::Page || coder.GetQualities().back() >= leastQuality);
        // CodeScan gets the page by a reference that it may write through, and must hand it back
        // unchanged.
        EXPECT_EQ(page.pixels, MakePage().pixels);
    }
}

// Print has little contrast there, and blurs sooner. The background comes out as white paper, so that the
// darker page is damaged all over.
TEST(Scan, PrintOnStrongTintsNeedsMoreQuality) {
    for (const auto& [paper, quality] : {std::pair(kPaper, 25), {150, 37}}) {
        COCRImage page = MakePage(paper);
        // One piece takes 15'000 against 20'000 for each colour layer, so it is worth trying on
        // both papers, and thresholds of 0 keep the coder from damaging it.
        CFakeCoder coder({20'000, 15'000, 30'000}, 0, 0);
        ASSERT_TRUE(CodeScan(page, kOptions, coder));
        ASSERT_FALSE(coder.GetQualities().empty());
        EXPECT_EQ(coder.GetQualities().front(), quality) << paper;
    }
}
