/*
 * Runs whole documents through the compressor and checks the pages that come out. Compress writes
 * a made-up page to a document in memory, reads it back, copies it through CDocumentCompressor
 * into a second one and opens that for reading. The tests then count the layers, look at their
 * formats, or have PutTogether rebuild the page from them, so that it can be compared with the
 * raster that went in.
 */
#include "base/streams/memory.h"
#include "mrc/analysis/raster.h"
#include "mrc/analysis/resultxml.h"
#include "mrc/compressor.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>

namespace {

using namespace TIFF;
using CImagePtr = BSE::CObjectPtr<CImage>;
using SParameters = CDocumentCompressor::SParameters;

// Shaded paper with strokes of dark ink, and a wild pattern where a photograph may be.
COCRImage MakePage(std::uint32_t width, std::uint32_t height, std::uint32_t bits, CRegion photograph = {}) {
    COCRImage page(width, height, bits);
    page.resolutionX = page.resolutionY = 300;
    const std::size_t samples = bits / 8;
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x)
            for (std::size_t i = 0; i < samples; ++i) {
                // Regions have signed edges that may be negative, so the unsigned positions are
                // cast before they are compared.
                const auto column = static_cast<std::int32_t>(x), row = static_cast<std::int32_t>(y);
                const bool isInPhotograph = column >= photograph.left && column < photograph.right &&
                                            row >= photograph.top && row < photograph.bottom;
                const bool isInk = y % 40 < 20 && x % 12 < 3;
                // No value leaves the range of a byte: the photograph reaches at most 199 + 40 =
                // 239, and the third sample of the paper falls to 250 - 30 - 39 = 181 at the right
                // edge.
                const std::size_t value = isInPhotograph ? x * y % 200 + 20 * i
                                          : isInk        ? 20 + 20 * i
                                                         : 250 - 15 * i - 40 * x / width;
                page.GetRow(y)[x * samples + i] = static_cast<unsigned char>(value);
            }
    return page;
}

// One page to compress. The regions of its pictures are in pixels, and change is called last
// before the page is written, so it can override what Compress has set.
struct CInput {
    COCRImage raster;
    std::vector<CRegion> pictures = {};
    std::function<void(CImage&)> change = [](CImage&) {};
};

// The writer has to finish before a reader opens the same stream. A failure is recorded but
// doesn't stop the test.
BSE::CObjectPtr<CDocument> Reopen(CDocument& written, const BSE::CByteStreamPtr& file) {
    EXPECT_TRUE(written.Finish());
    return BSE::MakeObject<CDocument>(file, CDocument::Mode::Read, nullptr);
}

// The file keeps the document's data alive.
BSE::CObjectPtr<CDocument> Compress(CInput input, const SParameters& parameters) {
    const auto source = BSE::MakeObject<BSE::CMemoryStream>(), target = BSE::MakeObject<BSE::CMemoryStream>();
    CDocument document(source, CDocument::Mode::Write, nullptr);
    const auto page = document.CreatePage();
    page->format.photometric = input.raster.bitsPerPixel == 24 ? Photometric::RGB : Photometric::BlackIsZero;
    COCRPage analysis;
    analysis.description.width = input.raster.width;
    analysis.description.height = input.raster.height;
    // Copy is given no regions as arguments; they reach it in the XML tag of the source page.
    analysis.result.pictures = input.pictures;
    XML::CDocument xml;
    const std::string text = XML::Serialize(WriteXml(xml, analysis));
    const auto* bytes = reinterpret_cast<const unsigned char*>(text.data());
    page->SetTag(kOCRXml, Type::Ascii, BSE::MakeObject<BSE::CMemoryStream>(std::span(bytes, text.size())));
    SetRaster(*page, std::move(input.raster));
    input.change(*page);
    EXPECT_TRUE(page->Write());
    const auto output = BSE::MakeObject<CDocument>(target, CDocument::Mode::Write, nullptr);
    EXPECT_TRUE(CDocumentCompressor(output, parameters).Copy(*Reopen(document, source), 1, -1));
    return Reopen(*output, target);
}

// The layers as they lie on each other.
COCRImage PutTogether(CPage& page) {
    // The page needs at least two sub-images: the background first, the foreground second,
    // pictures after them.
    const COCRImage mask = *ReadRaster(page);
    std::vector<CImagePtr> layers;
    for (CImagePtr layer = page.GetSubImage(0); layer; layer = layer->GetNextImage()) layers.push_back(layer);
    const COCRImage background = *ReadRaster(*layers[0]), foreground = *ReadRaster(*layers[1]);
    COCRImage whole(mask.width, mask.height, background.bitsPerPixel);
    const std::size_t samples = whole.bitsPerPixel / 8;
    for (std::uint32_t y = 0; y < mask.height; ++y)
        for (std::uint32_t x = 0; x < mask.width; ++x) {
            // The leftmost pixel is the highest bit of its byte, and a set bit chooses the
            // background.
            const bool isBackground = mask.GetRow(y)[x / 8] >> (7 - x % 8) & 1;
            const COCRImage& layer = isBackground ? background : foreground;
            // Each layer is stretched over the mask by integer division, which rounds down and so
            // stays inside the layer: with 139 columns under 601, column 600 takes 600 * 139 / 601
            // = 138, the last one.
            std::copy_n(&layer.GetRow(y * layer.height / mask.height)[x * layer.width / mask.width * samples],
                        samples, &whole.GetRow(y)[x * samples]);
        }
    for (std::size_t i = 2; i < layers.size(); ++i) {
        const COCRImage picture = *ReadRaster(*layers[i]);
        const CImageFormat& format = layers[i]->format;
        // Position times resolution gives pixels: 0.5 at 300 dpi is row 150. Pictures are copied
        // unscaled, and last because they cover both other layers.
        const auto left = std::lround(format.positionX * format.resolutionX),
                   top = std::lround(format.positionY * format.resolutionY);
        for (std::uint32_t y = 0; y < picture.height; ++y)
            std::copy_n(
                picture.GetRow(y), picture.GetRowSize(),
                &whole.GetRow(static_cast<std::size_t>(top) + y)[static_cast<std::size_t>(left) * samples]);
    }
    return whole;
}

std::vector<std::array<std::uint32_t, 2>> GetLayers(CPage& page) {
    // The page itself comes first, so a page without layers gives a list of one, and a layered
    // page with one picture gives four: mask, background, foreground and picture.
    std::vector<std::array<std::uint32_t, 2>> layers{page.format.imageLayer};
    for (CImagePtr layer = page.GetSubImage(0); layer; layer = layer->GetNextImage())
        layers.push_back(layer->format.imageLayer);
    return layers;
}

TEST(Compressor, LayersTogetherResembleThePage) {
    const CRegion photograph{215, 150, 387, 300};
    for (const std::uint32_t bits : {8u, 24u})
        for (const double scale : {1.0, 4.3}) {
            SCOPED_TRACE(std::to_string(bits) + " bits, scale " + std::to_string(scale));
            SParameters parameters{.segments = true};
            parameters.layers.scale = scale;
            const COCRImage page = MakePage(601, 403, bits, photograph);
            const auto output = Compress({page, {photograph}}, parameters);
            const auto layered = output->GetPage(1);
            ASSERT_EQ(GetLayers(*layered).size(), 4u);
            const auto background = layered->GetSubImage(0);
            // The scale is expected in sixteenths: 4.3 becomes 69 / 16 = 4.3125 and the width 601
            // / 4.3125 = 139, where 4.3 itself would give 140.
            EXPECT_EQ(background->format.width, std::lround(601 / (std::round(scale * 16) / 16)));
            EXPECT_NEAR(background->format.resolutionX, 300 / scale, 5);
            const COCRImage whole = PutTogether(*layered);
            int worst = 0;
            for (std::size_t i = 0; i < page.pixels.size(); ++i)
                worst = std::max(worst, std::abs(page.pixels[i] - whole.pixels[i]));
            EXPECT_LE(worst, 8);
        }
}

// Lines of strokes with soft edges, black and light ones by turns, a few pixels from each other.
TEST(Compressor, StrokesKeepTheirColourBesideOthers) {
    const auto getInk = [](std::uint32_t y) { return y / 24 % 2 == 0 ? 20 : 170; };
    for (const std::uint32_t thickness : {5, 2}) {
        SCOPED_TRACE(thickness);
        const auto isStroke = [&](std::uint32_t x, std::uint32_t y) {
            return x % 11 >= 5 && x % 11 < 5 + thickness && y % 24 / 12 == 1;
        };
        COCRImage page(605, 408, 8);
        for (std::uint32_t y = 0; y < page.height; ++y)
            for (std::uint32_t x = 0; x < page.width; ++x) {
                const bool isEdge = x % 11 == 5 || x % 11 == 9 || y % 24 == 12 || y % 24 == 23;
                page.GetRow(y)[x] = static_cast<unsigned char>(!isStroke(x, y) ? 250
                                                               : isEdge        ? (getInk(y) + 250) / 2
                                                                               : getInk(y));
            }
        SParameters parameters{.segments = true};
        parameters.layers.scale = 4.3;
        // The threshold lies between the paper at 250 and the palest edge at (170 + 250) / 2 =
        // 210, so even the soft edges of light strokes are darker than it.
        parameters.maskThreshold = 230;
        const auto output = Compress({page}, parameters);
        const COCRImage whole = PutTogether(*output->GetPage(1));
        // Edges are compared with the full ink too: a black one left at 135 would count as wrong,
        // a light one at 210 is exactly 40 off and wouldn't. The limit is 493 pixels, while
        // strokes 5 wide have 56,100.
        int wrong = 0;
        for (std::uint32_t y = 0; y < page.height; ++y)
            for (std::uint32_t x = 0; x < page.width; ++x)
                wrong += isStroke(x, y) && std::abs(whole.GetRow(y)[x] - getInk(y)) > 40;
        EXPECT_LT(wrong, 605 * 408 / 500);
    }
}

TEST(Compressor, PagesWithoutLayersStayWhole) {
    // In the second case 5 rows shrink to 5 / 4.3125, about one pixel. In the last the photograph
    // takes 87 of 100 rows.
    const struct {
        const char* name;
        CInput input;
    } cases[] = {
        {"a small page", {MakePage(64, 64, 24)}},
        {"layers of one pixel", {MakePage(70, 5, 24)}},
        {"white is 0",
         {MakePage(100, 100, 8),
          {},
          [](CImage& page) { page.format.photometric = Photometric::WhiteIsZero; }}},
        {"almost all of it is a photograph", {MakePage(100, 100, 24), {{0, 0, 100, 87}}}},
    };
    for (const auto& [name, input] : cases) {
        SCOPED_TRACE(name);
        SParameters parameters{.segments = true};
        parameters.layers.scale = 4.3;
        const auto output = Compress(input, parameters);
        const auto page = output->GetPage(1);
        EXPECT_EQ(GetLayers(*page).size(), 1u);
        // Compress works on its own copy of the input, so the raster is still here to be compared.
        EXPECT_EQ(ReadRaster(*page)->pixels, input.raster.pixels);
    }
}

TEST(Compressor, PicturesAreCutAtTheEdgesOfThePage) {
    const SParameters parameters{.segments = true};
    // Only the first region leaves a picture: cut to the page, it spans 0 to 100 across and 150 to
    // 200 down. The second lies beyond the right edge and the third has no width.
    const auto output =
        Compress({MakePage(200, 200, 24), {{-50, 150, 100, 2'000'000'000}, {300, 0, 400, 90}, {9, 9, 9, 20}}},
                 parameters);
    const auto page = output->GetPage(1);
    ASSERT_EQ(GetLayers(*page).size(), 4u);
    const auto picture = page->GetSubImage(0)->GetNextImage()->GetNextImage();
    EXPECT_EQ(picture->format.width, 100u);
    EXPECT_EQ(picture->format.height, 50u);
    EXPECT_NEAR(picture->format.positionY, 0.5, 1e-6);
}

TEST(Compressor, PlainPagesAreCodedAnew) {
    SParameters parameters{.convertsToGray = true};
    // The size follows the entry for the colours of the source, 100 / 2.5 = 40 by 60 / 2.5 = 24,
    // but the compression follows the entry for the gray result.
    parameters[ColorModel::RGB] = {2.5, Compression::Deflate};
    parameters[ColorModel::Gray].compression = Compression::LZW;
    COCRImage raster(100, 60, 24);
    for (std::size_t i = 0; i < raster.pixels.size(); i += 3) raster.pixels[i] = 255; // red
    const auto output = Compress({raster}, parameters);
    const auto page = output->GetPage(1);
    EXPECT_EQ(page->format.compression, Compression::LZW);
    EXPECT_EQ(page->format.width, 40u);
    // Red has the usual weight of 0.299 in gray, and 0.299 * 255 is about 76.
    EXPECT_EQ(ReadRaster(*page)->pixels, std::vector<unsigned char>(40 * 24, 76));
}

} // namespace
