/*
 * Saves small PDF files made in memory through the optimizer and checks whether a scanned image
 * comes out split into layers or in one piece. The helpers make samples with known ink, paper and
 * pictures, MakeImage wraps them in an image object, and CSaved gets the page entries, further
 * objects numbered from 4 and a function that sets options. After the save, X is the foreground
 * layer or the whole image, and a stream as its Mask shows that it was split. Two tests call
 * SplitIntoLayers or GetScanKind directly instead of judging the saved page.
 */
#include "optimizer/imagelayers.h"
#include "pdf/color/printerprofile.h"
#include "pdf/images/image.h"
#include "tests/optimizer/savedpages.h"
#include "tests/pdf/images/pictures.h"

#include <cmath>
#include <cstdlib>

using namespace PDF;

namespace {

// Pixels each way of the images that MakeImage spells. On the 96 points of kPage they come to 400
// * 72 / 96 = 300 an inch; tests that need a coarser scan draw the same pixels on a larger area.
constexpr int kSide = 400;

// Lines of ink on paper, with the grain that scanners leave, and a rough picture below on the right.
std::string MakeScan(int components) {
    // Three random bytes for each pixel. They are looked up by the number of samples written so
    // far, so `components` can't be more than 3.
    const std::vector<unsigned char> noise = MakeNoise(std::uint64_t{kSide} * kSide * 3);
    std::string samples;
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x)
            for (int i = 0; i < components; ++i) {
                const bool isInPhotograph = x >= 200 && x < 360 && y >= 200 && y < 360;
                const bool isInk = y % 40 < 12 && x % 12 < 4 && (y < 180 || x < 180);
                const int grain = noise[samples.size()];
                // With grain from 0 to 255, ink is 20 to 27, paper 236 to 243 and the photograph
                // at most 79 + 85 = 164. Paper can thus be told by its value alone, which
                // PaperKeepsItsColourInArchives relies on.
                samples += static_cast<char>(isInPhotograph ? (x - 200) / 2 + grain / 3
                                             : isInk        ? 20 + grain / 32
                                                            : 236 + grain / 32);
            }
    return samples;
}

// The same ink, and on `side` pixels each way red and blue ink so close that coarse layers would mix them.
std::string MakeDrawing(int side) {
    std::string samples = MakeScan(3);
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            // Writes over the scan in place, from its upper left corner. This needs the three
            // samples a pixel of MakeScan(3) and a `side` of at most kSide.
            char* const pixel = &samples[(static_cast<std::size_t>(y) * kSide + x) * 3];
            // A chequerboard with squares of 4 pixels.
            const bool isRed = (x / 4 + y / 4) % 2 == 0;
            pixel[0] = static_cast<char>(isRed ? 200 : 20);
            pixel[1] = 20;
            pixel[2] = static_cast<char>(isRed ? 20 : 200);
        }
    return samples;
}

// `entries` follows a number without a space, so it has to begin with a slash. The samples must
// fit the colour space that it names: one, three or four bytes for each of the 400 * 400 pixels.
std::string MakeImage(const std::string& entries, const std::string& samples) {
    const std::string side = std::to_string(kSide);
    return SpellStream("/Subtype/Image/Width " + side + "/Height " + side + "/BitsPerComponent 8" + entries,
                       samples);
}

// The entries of a page without the brackets around them. Contents and X refer to objects 4 and 5,
// so tests pass the content stream first and the image second; what they add after these is
// numbered from 6. Half and Blend have no effect until a content stream selects them with gs.
const std::string kPage = "/MediaBox[0 0 96 96]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>"
                          "/ExtGState<</Half<</ca .5>>/Blend<</BM[/Multiply]>>>>>>";
const std::string kContent = "96 0 0 96 0 0 cm /X Do";

int Count(const std::string& text, std::string_view part) {
    int count = 0;
    // Goes on one character after the last find, so matches that overlap would count too.
    for (std::size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1)) ++count;
    return count;
}

// Only its colours tell this one from paper. Without its grain it would take next to nothing in Flate.
std::string MakeColoredCloth() {
    const std::vector<unsigned char> noise = MakeNoise(std::uint64_t{kSide} * kSide * 3);
    std::string samples;
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x) {
            const bool isInk = y % 40 < 12 && x % 12 < 4;
            // The two light colours are about equally bright: with the usual weights for red,
            // green and blue they give some 208 and 206. A check of brightness alone would
            // therefore take the lower part for paper.
            samples += y < 160               ? isInk ? "\x14\x14\x14" : "\xF0\xF0\xF0"
                       : (x / 2 + y / 2) % 2 ? "\xF0\xDC\x3C"
                                             : "\x78\xF0\xFF";
        }
    // Changes just the two lowest bits, so a sample moves by 3 at most and the colours stay far
    // apart.
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] ^= static_cast<char>(noise[i] & 3);
    return samples;
}

// Pages as small as these take hardly more in one piece, unless that is coded without loss.
void SplitScans(COptions& options) {
    options.SetProfile(4);
    options.mrcPictCompression = eComprFlate;
}

} // namespace

TEST(ImageLayers, OtherProgramsReadTheLetters) {
    // The two macros are string literals that the compiler joins to the command. The script gets
    // the path of the optimizer program, and a result of 0 means that it ran and ended without an
    // error.
    EXPECT_EQ(
        std::system("/usr/bin/python3 " KALVEX_TEST_DIR "/judgelayers.py " KALVEX_BUILD_DIR "/optimize"), 0);
}

TEST(ImageLayers, ScansAreDrawnInLayersWhereTheseAreSmallest) {
    // Both profiles have three components, so /N can't tell RGB from Lab. Only the profile itself
    // does, which is what the last cases but one check.
    const auto spellProfile = [](cmsHPROFILE profile) {
        const std::vector<unsigned char> data = SaveProfile(ClcmsProfilePtr(profile));
        return SpellStream("/N 3", std::string(data.begin(), data.end()));
    };
    const std::string rgb = spellProfile(cmsCreate_sRGBProfile());
    const std::string lab = spellProfile(cmsCreateLab4Profile(nullptr));
    const struct {
        const char* name;
        std::string image;
        std::string content;
        // How often the saved page draws an image. A split scan takes one Do for the background,
        // one for the foreground and one for each picture: three for MakeScan, four where
        // MakeDrawing adds a second picture. In the clipped case rows 0 to 199 are visible, and
        // the photograph starts at row 200, which leaves two.
        int drawn;
        bool isCoded = true; // like any other picture where it can't be split
    } cases[] = {
        {"a colour scan", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)), kContent, 3},
        {"a gray one", MakeImage("/ColorSpace/DeviceGray", MakeScan(1)), kContent, 3},
        {"with short keys", MakeImage("/CS/DeviceRGB", MakeScan(3)), kContent, 3},
        {"the half of it that can be seen", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)),
         "0 48 96 48 re W n " + kContent, 2},
        {"with a small drawing", MakeImage("/ColorSpace/DeviceRGB", MakeDrawing(70)), kContent, 4},
        {"hardly anything but a drawing", MakeImage("/ColorSpace/DeviceRGB", MakeDrawing(360)), kContent, 1},
        {"with a colour key", MakeImage("/ColorSpace/DeviceGray/Mask[0 9]", MakeScan(1)), kContent, 1},
        {"with a soft mask", MakeImage("/ColorSpace/DeviceRGB/SMask 8 0 R", MakeScan(3)), kContent, 1},
        {"on a page with a mistake", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)),
         "9 (x) 0 0 9 9 re f " + kContent, 1},
        {"a map with coordinates", MakeImage("/ColorSpace/DeviceGray/Measure<<>>", MakeScan(1)), kContent, 1},
        {"half transparent", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)), "/Half gs " + kContent, 1},
        {"on a size in whole points", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)),
         "95.6 0 0 96 0 0 cm /X Do", 3},
        {"stretched a little", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)), "95.4 0 0 96 0 0 cm /X Do",
         1},
        {"blended with the page", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)), "/Blend gs " + kContent,
         1},
        {"drawn once more as a shadow", MakeImage("/ColorSpace/DeviceRGB", MakeScan(3)),
         "q " + kContent + " Q /Half gs " + kContent, 2},
        {"with a profile for RGB", MakeImage("/ColorSpace[/ICCBased 6 0 R]", MakeScan(3)), kContent, 3},
        {"with one for Lab", MakeImage("/ColorSpace[/ICCBased 7 0 R]", MakeScan(3)), kContent, 1, false},
        {"with ink colours", MakeImage("/ColorSpace/DeviceCMYK", std::string(kSide * kSide * 4, 'A')),
         kContent, 1},
    };
    // Becomes object 8, to which the soft mask case refers. The profiles before it are 6 and 7, so
    // the order of the list below matters.
    const std::string softMask = MakeImage("/ColorSpace/DeviceGray", std::string(kSide * kSide, '\xFF'));
    for (const auto& [name, image, content, drawn, isCoded] : cases) {
        SCOPED_TRACE(name);
        CSaved saved({kPage}, {SpellStream("", content), image, rgb, lab, softMask}, [](COptions& options) {
            // Has to come first, since it sets mrcPictCompression as well and would undo the next
            // line.
            SplitScans(options);
            options.mrcPictCompression = eComprLZW; // what is only copied gets Flate, and takes less
            options.forceRecompression = true;
        });
        EXPECT_EQ(Count(saved.GetContent(1), " Do"), drawn) << saved.GetContent(1);
        const CObjectPtr foreground = saved.GetPage(1)["Resources"]["XObject"]["X"];
        // More drawings than in the source mean layers. The comparison with the source is needed
        // because the shadow case draws X twice from the start and has to keep both without a
        // split. IsStream tells a stencil from the array of a colour key, which is also a Mask.
        EXPECT_EQ(foreground["Mask"].IsStream(), drawn > Count(content, " Do"));
        EXPECT_TRUE(foreground["ColorSpace"]);
        // Layers get LZW here and images coded anew don't get Flate, so Flate marks what was
        // merely copied. That is expected for the Lab image alone.
        EXPECT_NE(foreground["Filter"].IsName("FlateDecode"), isCoded);
    }
}

TEST(ImageLayers, LettersOfFewPixelsKeepTheirShades) {
    const std::vector<unsigned char> noise = MakeNoise(std::uint64_t{kSide} * kSide * 3);
    std::string samples;
    // `i` counts samples, so i / 3 is the pixel, i / 3 / kSide its row and i / 3 % kSide its
    // column. The pattern is that of MakeScan without the photograph.
    for (int i = 0; i < kSide * kSide * 3; ++i)
        samples +=
            static_cast<char>((i / 3 / kSide % 40 < 12 && i / 3 % kSide % 12 < 4 ? 20 : 236) + noise[i] / 32);
    const std::string page = "/MediaBox[0 0 400 400]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>";
    // The first element spells out std::pair because the type of the list is taken from it; the
    // braces of the second have none. The two sizes enclose the resolution at which this scan
    // stops being split.
    for (const auto& [side, isSplit] : {std::pair("310", true), {"330", false}}) { // 93 and 87 pixels an inch
        const std::string content = std::string(side) + " 0 0 " + side + " 0 0 cm /X Do";
        CSaved saved({page}, {SpellStream("", content), MakeImage("/ColorSpace/DeviceRGB", samples)},
                     SplitScans);
        const CObjectPtr image = saved.GetPage(1)["Resources"]["XObject"]["X"];
        EXPECT_EQ(image["Mask"].IsStream(), isSplit) << side;
        EXPECT_TRUE(image["Filter"]) << side; // like any other image
    }
}

TEST(ImageLayers, DrawingsOfFewPixelsStayWholeWhereLayersSaveLittle) {
    const std::string page = "/MediaBox[0 0 400 400]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>";
    // 400 pixels on 240 points are 120 an inch, which is above the resolutions of the test before.
    // What keeps this image whole is thus not a lack of pixels. SplitScans isn't used, as its
    // lossless pictures would make one piece look too costly.
    CSaved saved(
        {page},
        {SpellStream("", "240 0 0 240 0 0 cm /X Do"), MakeImage("/ColorSpace/DeviceRGB", MakeColoredCloth())},
        [](COptions& options) { options.SetProfile(4); });
    EXPECT_FALSE(saved.GetPage(1)["Resources"]["XObject"]["X"]["Mask"]);
}

// A gentle one.
std::string MakePhotograph(int side, int grain) {
    const std::vector<unsigned char> noise = MakeNoise(std::uint64_t(side) * side * 3);
    std::string samples;
    // Brightness rises by one every 7 pixels to the right and every 14 down. For 700 pixels that
    // is at most 99 + 49, and with a grain of 64 at most 212, so a sample can't overflow.
    for (int i = 0; i < side * side * 3; ++i)
        samples += static_cast<char>(i / 3 % side / 7 + i / 3 / side / 14 + noise[i] * grain / 255);
    return SpellStream("/Subtype/Image/ColorSpace/DeviceRGB/BitsPerComponent 8/Width " +
                           std::to_string(side) + "/Height " + std::to_string(side),
                       samples);
}

// Only what takes next to nothing without its grain is worth another loss, and what was better in one piece
// isn't split later.
TEST(ImageLayers, ImagesThatAreSavedAgainKeepTheirKind) {
    const std::string page =
        "<</Type/Page/MediaBox[0 0 250 250]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>>>";
    const struct {
        std::string image;
        const char* filter;
    } cases[] = {{MakePhotograph(700, 28), "JPXDecode"},
                 {MakePhotograph(700, 64), "DCTDecode"},
                 {MakeImage("/ColorSpace/DeviceRGB", MakeColoredCloth()), "JPXDecode"}};
    for (const auto& [image, filter] : cases) {
        // Objects are numbered by their place in the list: catalog 1, page tree 2, page 3,
        // contents 4 and image 5. Unlike kPage, the page here is a complete dictionary.
        BSE::CByteStreamPtr file =
            MakeMemory(SpellFile({"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>", page,
                                  SpellStream("", "250 0 0 250 0 0 cm /X Do"), image}));
        std::int64_t size = 0;
        for (int save = 0; save < 3; ++save) {
            // A new optimizer for each round, so that what it knows about the image can come only
            // from the file that the last round wrote.
            COptimizer optimizer(nullptr);
            optimizer.GetOptions().SetProfile(4);
            ASSERT_TRUE(optimizer.Open(file));
            const auto output = BSE::MakeObject<BSE::CMemoryStream>();
            ASSERT_TRUE(optimizer.SaveAs(output));
            CDocument document;
            ASSERT_TRUE(document.Open(output));
            const CObjectPtr kind = document.GetPage(1).GetObject()["Resources"]["XObject"]["X"]["Filter"];
            // Filter is either a name or an array. In an array the first filter is an outer one
            // around the coded image, and the kind of image is in the second.
            EXPECT_TRUE(kind.IsName(filter) || kind[1].IsName(filter)) << save;
            if (save > 0) {
                // The kind alone would not show a slow loss: an image coded again with each save
                // tends to change in size. The first round has nothing to compare with.
                EXPECT_NEAR(output->GetLength(), size, 100);
            }
            size = output->GetLength();
            // The next round opens what this one wrote.
            file = output;
        }
    }
}

// One colour behind a stencil, which is the next object after `number`.
std::vector<std::string> MakeLetters(int number, int side, int stencilSide) {
    const auto getSize = [](int pixels) {
        return "/Width " + std::to_string(pixels) + "/Height " + std::to_string(pixels);
    };
    return {SpellStream("/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray/Mask " +
                            std::to_string(number + 1) + " 0 R" + getSize(side),
                        std::string(static_cast<std::size_t>(side) * side, 'A')),
            SpellStream("/Subtype/Image/ImageMask true" + getSize(stencilSide),
                        std::string((static_cast<std::size_t>(stencilSide) + 7) / 8 * stencilSide, 'A'))};
}

// What a save makes of places where a page in layers, or in one piece, loses something: it ends a sixteenth
// of a pixel within those that it hides. Anywhere else an image on another is a scan like any other.
TEST(ImageLayers, PicturesOfAnEarlierSaveAreNotSplit) {
    // The 500 pixels of Page on 120.0375 points are 0.240075 points wide. The left edge of X at 0
    // is 12.0188 points from their start, or 50.06 pixels, and its right edge at 96 is 449.94
    // pixels from it. X thus covers pixels 50 to 449 but for a sixteenth at each end. With 120 and
    // -12, as in a later case, the edges fall exactly on 50 and 450, and X counts as an ordinary
    // scan.
    const std::string layers = "/Below Do /Letters Do",
                      cutOut = "120.0375 0 0 120.0375 -12.0188 -12.0188 cm ";
    const struct {
        const char* name;
        std::string before;
        bool isSplit;
        const char* contentAfter = "";
        int visible = 96; // of the page, from the left
    } cases[] = {
        {"on layers", cutOut + layers, false},
        {"without a hair", cutOut + layers, false, "", 95},
        {"the half of it", cutOut + layers, false, "", 48},
        {"anywhere on layers", "110 0 0 110 -7 -7 cm " + layers, true},
        {"on layers of its own size", "96 0 0 96 0 0 cm " + layers, true},
        {"above layers of another place", "960 0 0 9 0 0 cm " + layers, true},
        {"on a photograph", "110 0 0 110 -7 -7 cm /Below Do", true},
        {"on a photograph with a smaller one that has a mask",
         "110 0 0 110 -7 -7 cm /Below Do .5 0 0 .5 0 0 cm /Letters Do", true},
        {"on a page in one piece", cutOut + "/Page Do", false},
        {"on a photograph of its resolution", "120 0 0 120 -12 -12 cm /Page Do", true},
        {"with a small copy on itself", "", true, " q .2 0 0 .2 0 0 cm /X Do Q"},
    };
    const std::string gray = "/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray";
    // Saves an image with a single compression allowed and returns its coded bytes as they are in
    // the file. No outer compression may be put around JPEG, since the callers name just one
    // filter when they use the bytes in another file.
    const auto saveAs = [&](Compression compression, const std::string& image) {
        CSaved saved({kPage}, {SpellStream("", kContent), image}, [&](COptions& options) {
            options.continuousCompressions = 1 << compression;
            options.jpegOuterCompression = eComprUnknown;
        });
        return ReadText(saved.GetPage(1)["Resources"]["XObject"]["X"].GetStream());
    };
    const std::string jpeg = saveAs(eComprJPEG, MakeImage("/ColorSpace/DeviceGray", MakeScan(1)));
    const std::string page =
        SpellStream(gray + "/Width 500/Height 500/Filter/JPXDecode",
                    saveAs(eComprJPEG2000, SpellStream(gray + "/Width 500/Height 500",
                                                       std::string(std::size_t{500} * 500, 'A'))));
    // A single pixel of colour under a stencil of 1000 pixels each way, twice as fine as Page. The
    // two become objects 6 and 7, which is why Below is 8 and Page 9.
    const std::vector<std::string> letters = MakeLetters(6, 1, 1000);
    for (const auto& [name, before, isSplit, contentAfter, visible] : cases) {
        SCOPED_TRACE(name);
        CSaved second(
            {"/MediaBox[0 0 " + std::to_string(visible) +
             " 96]/Contents 4 0 R/Resources<</XObject<</X 5 0 R/Letters 6 0 R/Below 8 0 R/Page 9 0 R>>>>"},
            {SpellStream("", "q " + before + " Q " + kContent + contentAfter),
             MakeImage("/ColorSpace/DeviceGray/Filter/DCTDecode", jpeg), letters[0], letters[1],
             SpellStream(gray + "/Width 1/Height 1", "A"), page},
            [](COptions& options) {
                options.SetProfile(4);
                options.jpegOuterCompression = eComprUnknown;
            });
        const CObjectPtr image = second.GetPage(1)["Resources"]["XObject"]["X"];
        EXPECT_EQ(image["Mask"].IsStream(), isSplit);
        if (!isSplit) {
            // Without a split the image can still be cropped. Half a page leaves 200 of 400
            // columns, while the 95 points of the other narrow case cut off too little, and all
            // 400 stay.
            EXPECT_EQ(image["Width"].GetInteger(), visible < 90 ? kSide / 2 : kSide);
        }
    }
}

// They are the images in JPEG 2000, coarse ones or a whole page, and would lose a little with each save. Only
// a large crop is worth that. Where letters lie on coarse ones, only other colours are, whatever the options
// allow; a cut-out on a photograph has a stencil of its own size.
TEST(ImageLayers, LayersOfAnEarlierSaveStay) {
    const struct {
        std::string samples;
        int side;    // on the page
        int visible; // of that, from the left
        bool isKept;
        int quality = 50;
        int stencilSide = 0; // of letters on it
        std::int32_t conversion = eConvNone;
        // Decides which images count as coarse enough to be layers. 400 pixels on 400 points are
        // 72 an inch, close to the 70 here. On 250 points they are 115.2, so under letters such an
        // image is coded again with 70 and is kept with 115, as the last two cases show.
        double layerResolution = 70;
    } cases[] = {{MakeScan(3), 400, 400, true},
                 {MakeScan(3), 400, 397, true},
                 {MakeScan(3), 250, 250, true},
                 {MakeScan(3), 250, 248, true},
                 {MakeColoredCloth(), 250, 160, false},
                 {MakeScan(3), 400, 400, false, 100},
                 {MakeScan(3), 400, 400, true, 100, 2 * kSide},
                 {MakeScan(3), 400, 400, false, 100, 2 * kSide, eConvGray},
                 {MakeScan(3), 400, 400, false, 100, kSide},
                 {MakeScan(3), 250, 250, false, 100, 2 * kSide},
                 {MakeScan(3), 250, 250, true, 100, 2 * kSide, eConvNone, 115}};
    // The image starts at the left edge and keeps its size, so a page narrower than `side` crops
    // it on the right.
    const auto getPage = [](int width, int height) {
        return "/MediaBox[0 0 " + std::to_string(width) + " " + std::to_string(height) +
               "]/Contents 4 0 R/Resources<</XObject<</X 5 0 R/Letters 6 0 R>>>>";
    };
    for (const auto& [samples, side, visible, isKept, quality, stencilSide, conversion, layerResolution] :
         cases) {
        SCOPED_TRACE(std::to_string(visible) + " of " + std::to_string(side) + ", " +
                     std::to_string(stencilSide));
        // With a `stencilSide` of 0 this gives an empty stencil. It is then listed in the
        // resources but not drawn.
        const std::vector<std::string> letters = MakeLetters(6, kSide, stencilSide);
        const std::string place = std::to_string(side) + " 0 0 " + std::to_string(side) + " 0 0 cm /X Do";
        // The first save only serves to get the samples coded as JPEG 2000 at the wanted quality.
        // The second one is what is tested.
        CSaved first({getPage(side, side)},
                     {SpellStream("", place), MakeImage("/ColorSpace/DeviceRGB", samples)},
                     [quality = quality](COptions& options) {
                         options.continuousCompressions = 1 << eComprJPEG2000;
                         options.imageQuality = quality;
                     });
        const std::string data = ReadText(first.GetPage(1)["Resources"]["XObject"]["X"].GetStream());
        CSaved second({getPage(visible, side)},
                      {SpellStream("", place + (stencilSide > 0 ? " /Letters Do" : "")),
                       MakeImage("/ColorSpace/DeviceRGB/Filter/JPXDecode", data), letters[0], letters[1]},
                      [stencilSide = stencilSide, conversion = conversion,
                       layerResolution = layerResolution](COptions& options) {
                          options.SetProfile(4);
                          options.colorConversion = conversion;
                          options.mrcLayerResolutionDPI = layerResolution;
                          // Adds to what the profile allows, so that the optimizer is free to
                          // choose JPEG for the image under the letters and still has to leave it
                          // alone.
                          if (stencilSide > 0 && conversion == eConvNone)
                              options.continuousCompressions |= kKeepCompression | 1 << eComprJPEG;
                      });
        // Compares the coded bytes, not the pixels: even a new coding with the same look would be
        // a further loss.
        EXPECT_EQ(ReadText(second.GetPage(1)["Resources"]["XObject"]["X"].GetStream()) == data, isKept);
    }
}

// Slanted strokes and the gaps between them, which are little more than a pixel wide.
TEST(ImageLayers, SmallLettersKeepTheirShape) {
    constexpr int fine = 4, side = 2 * kSide; // samples of a pixel each way, and pixels of the mask
    const std::vector<unsigned char> noise = MakeNoise(std::uint64_t{kSide} * kSide);
    // Takes coordinates in pixels of the scan, with fractions, so that the scan and the finer mask
    // can both be checked against the same shape. Strokes are 1.5 pixels wide and repeat after
    // 3.2; they move left by a pixel every three rows.
    const auto isInk = [](double x, double y) {
        return std::fmod(y, 12) < 8 && std::fmod(x + y / 3, 3.2) < 1.5;
    };
    std::string samples;
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x) {
            int ink = 0;
            // Counts how many of 16 points in the pixel are ink. Half of them give 240 - 215 * 8 /
            // 16 = 133, a gray that tells where in the pixel the edge runs. The mask needs these
            // grays, as it has two pixels for each one of the scan.
            for (int i = 0; i < fine * fine; ++i)
                ink += isInk(x + (i % fine + 0.5) / fine, y + (i / fine + 0.5) / fine);
            samples += static_cast<char>(240 - 215 * ink / (fine * fine) + noise[samples.size()] / 32);
        }
    const std::string page = "/MediaBox[0 0 240 240]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>";
    CSaved saved({page},
                 {SpellStream("", "240 0 0 240 0 0 cm /X Do"), MakeImage("/ColorSpace/DeviceGray", samples)},
                 SplitScans);
    const CObjectPtr object = saved.GetPage(1)["Resources"]["XObject"]["X"]["Mask"];
    ASSERT_TRUE(object.IsStream());
    CImage mask(object, saved.GetDocument().GetColorSpaces());
    // The reading of bits below relies on this width: 800 pixels are exactly 100 bytes a row,
    // without padding.
    ASSERT_EQ(mask.GetWidth(), side);
    const std::string bits = ReadText(mask.GetSampleStream());
    int wrong = 0;
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            const bool isLight =
                (bits.at(static_cast<std::size_t>(y) * side / 8 + x / 8) >> (7 - x % 8) & 1) != 0;
            // A 1 in the mask is light, so it is wrong where the two are equal. The centre of mask
            // pixel x is at (x + 0.5) / 2 in the scan. One pixel in ten may be wrong.
            wrong += isLight == isInk((x + 0.5) / 2, (y + 0.5) / 2);
        }
    EXPECT_LT(wrong, side * side / 10);
}

// Short strokes, some of them of a pencil, the others blue.
TEST(ImageLayers, ThinStrokesKeepTheirHue) {
    const std::vector<unsigned char> noise = MakeNoise(std::uint64_t{kSide} * kSide * 3);
    // Cells of 20 by 20 pixels are blue or gray by chance. The index runs from 0 to 399, one noise
    // byte for each cell, so the two strokes in a cell share their colour.
    const auto isBlue = [&](int x, int y) { return noise[y / 20 * 20 + x / 20] % 2 == 0; };
    std::string samples;
    for (int y = 0; y < kSide; ++y)
        for (int x = 0; x < kSide; ++x)
            for (const int blue : {100, 150, 215}) {
                const bool isInk = y % 20 < 14 && x % 10 < 3;
                samples += static_cast<char>((!isInk         ? 240
                                              : isBlue(x, y) ? blue
                                                             : 140) +
                                             noise[samples.size()] / 32);
            }
    CSaved saved({kPage}, {SpellStream("", kContent), MakeImage("/ColorSpace/DeviceRGB", samples)},
                 SplitScans);
    const CObjectPtr object = saved.GetPage(1)["Resources"]["XObject"]["X"];
    ASSERT_TRUE(object["Mask"]);
    CImage inks(object, saved.GetDocument().GetColorSpaces());
    const std::string colors = ReadText(inks.GetSampleStream());
    const int width = inks.GetWidth();
    int wrong = 0;
    for (int i = 0; i < width * width; ++i) {
        // The centre of a pixel of the coarser layer, in pixels of the scan. With a width of 100,
        // column 0 is at 1 * 400 / 100 / 2 = 2 and column 1 at 6.
        const int x = (i % width * 2 + 1) * kSide / width / 2, y = (i / width * 2 + 1) * kSide / width / 2;
        const int hue =
            static_cast<unsigned char>(colors[i * 3 + 2]) - static_cast<unsigned char>(colors[i * 3]);
        // Blue ink has 215 - 100 = 115 more blue than red and the pencil none, so 57 is halfway.
        // Pixels near the sides of a cell and between the rows of strokes aren't judged, because a
        // coarse layer may mix neighbouring cells there. Less than one in fifty of the layer's
        // pixels may be wrong.
        wrong += x % 20 > 4 && x % 20 < 16 && y % 20 < 14 && isBlue(x, y) != (hue > 57);
    }
    EXPECT_LT(wrong * 50, width * width);
}

// What readers show of gray layers, with `side` pixels each way.
std::vector<int> Draw(CImageLayers& layers, int side) {
    std::vector<int> page(static_cast<std::size_t>(side) * side);
    const auto draw = [&](CImage& image, const BSE::CRect& area, CImage* mask) {
        const std::string samples = ReadText(image.GetSampleStream());
        const std::string bits = mask ? ReadText(mask->GetSampleStream()) : "";
        for (int i = 0; i < side * side; ++i) {
            const double x = ((i % side + 0.5) / side - area.x1) / (area.x2 - area.x1);
            // Areas are measured from the bottom of the page and rows from the top, so this is the
            // distance from the upper edge of the area divided by its height. For the whole page
            // it is simply (row + 0.5) / side.
            const double y = (area.y2 - 1 + (i / side + 0.5) / side) / (area.y2 - area.y1);
            if (x < 0 || x >= 1 || y < 0 || y >= 1) continue;
            if (mask) {
                const int column = int(x * mask->GetWidth()), row = int(y * mask->GetHeight());
                // A 1 in the mask leaves what was painted before. The shift binds more tightly
                // than the &, so it picks the bit of this column, highest first.
                if (bits.at(row * ((mask->GetWidth() + 7) / 8) + column / 8) & 0x80 >> column % 8) continue;
            }
            page[i] = static_cast<unsigned char>(
                samples.at(int(y * image.GetHeight()) * image.GetWidth() + int(x * image.GetWidth())));
        }
    };
    if (layers.background) draw(layers.background->image, {0, 0, 1, 1}, nullptr);
    draw(layers.foreground.image, {0, 0, 1, 1}, layers.mask ? &layers.mask->image : nullptr);
    for (auto& [layer, area] : layers.pictures) draw(layer.image, area, nullptr);
    return page;
}

// Lines of black print, and pale lines of two pixels that run through the first ones or between them.
TEST(ImageLayers, PaleStrokesStayOnEveryRoute) {
    constexpr int side = 640, paper = 230, lineDistance = 40;
    const struct {
        const char* name;
        double resolution;
        // `depth` is how much darker than paper the strokes are. Row 16 lies in the print, which
        // fills rows 8 to 23 of each 40, and row 32 between two lines of it. `lines` is how many
        // of the 16 lines have pale strokes, counted from the top.
        int depth, row, lines; // of the pale strokes
        bool hasPictures, isSplit;
        int quality = 75;
        std::uint64_t mostBytes = side * side;
    } cases[] = {
        {"through black print", 300, 50, 16, 2, true, true},
        {"faint on grainy paper", 300, 22, 32, 2, true, true},
        {"where photographs aren't looked for", 300, 50, 16, 2, false, true},
        {"a few on a coarse page", 150, 17, 32, 2, true, true, 54},
        {"all over one that stays whole", 150, 17, 32, 16, true, false, 63},
        {"where a little more quality will do", 150, 17, 32, 16, true, false, 75, 45'000},
        {"where only the full quality keeps them", 150, 17, 32, 16, true, false, 40},
    };
    const std::vector<unsigned char> noise = MakeNoise(std::uint64_t{side} * side);
    for (const auto& [name, resolution, depth, row, lines, hasPictures, isSplit, quality, mostBytes] :
         cases) {
        SCOPED_TRACE(name);
        const auto isPrint = [](int x, int y) {
            return y % lineDistance >= 8 && y % lineDistance < 24 && x % 12 < 4 && x % 60 < 48;
        };
        const auto isPale = [&, lines = lines, row = row](int x, int y) {
            // Two rows, 16 and 17 for a `row` of 16, which move up by one or two from one stretch
            // of 40 pixels to the next. Each stretch ends with a gap of 8, and print goes over the
            // strokes.
            return y < lines * lineDistance && (y + x / 40 % 3) % lineDistance / 2 == row / 2 &&
                   x % 40 < 32 && !isPrint(x, y);
        };
        std::string samples;
        for (int i = 0; i < side * side; ++i) {
            const int x = i % side, y = i / side;
            samples += static_cast<char>((isPrint(x, y)  ? 20
                                          : isPale(x, y) ? paper - depth
                                                         : paper) +
                                         noise[i] / 20 - 6);
        }
        // The 640 repeats `side` and has to change with it.
        const std::string entries =
            "/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray/Width 640/Height 640";
        // Saved only to get the image as an object of an open document, without any options set.
        // The layers are made by the direct call below.
        CSaved saved({kPage}, {SpellStream("", kContent), SpellStream(entries, samples)}, [](COptions&) {});
        CColorSpaceCache& spaces = saved.GetDocument().GetColorSpaces();
        COptions options;
        options.SetProfile(4);
        options.imageQuality = quality;
        options.mrcRecognizePictures = hasPictures;
        const CImageCodings codings{.allowed = ~0u, .resolutionX = resolution, .resolutionY = resolution};
        std::optional<CImageLayers> layers =
            SplitIntoLayers({saved.GetPage(1)["Resources"]["XObject"]["X"], spaces}, spaces, options, codings,
                            samples.size(), false);
        // There is a result even where the scan stays whole: it is then a foreground without a
        // mask, which Draw paints over the full page.
        ASSERT_TRUE(layers);
        EXPECT_EQ(layers->mask.has_value(), isSplit);
        EXPECT_LT(layers->foreground.data.GetSize(), mostBytes);

        const std::vector<int> page = Draw(*layers, side);
        int pale = 0, lost = 0;
        for (int i = 0; i < side * side; ++i) {
            if (!isPale(i % side, i / side)) continue;
            ++pale;
            // Lost means that less than about a third of the depth is left. At a depth of 17 a
            // stroke is near 213 and counts as lost above 225, while grain moves it by 6 at most.
            // Fewer than one pixel in 16 may be lost.
            lost += page[i] > paper - depth / 3;
        }
        EXPECT_LT(lost * 16, pale);

        // They widen images to whole pixels, which mustn't stretch one, however coordinates were rounded.
        const auto isStretched = [](CImage& image, const BSE::CRect& area) {
            constexpr double error = 1e-5;
            // Counts the page pixels that an area touches. A picture of 160 pixels from 160.06 to
            // 319.94 touches 160 and passes. From exactly 160 to 320, the allowance for rounding
            // makes it touch 162, so it would be stretched. Edges therefore have to end a little
            // within the pixels.
            return std::ceil(area.x2 * side + error) - std::floor(area.x1 * side - error) >
                       image.GetWidth() ||
                   std::ceil(area.y2 * side + error) - std::floor(area.y1 * side - error) > image.GetHeight();
        };
        for (auto& [layer, area] : layers->pictures) EXPECT_FALSE(isStretched(layer.image, area));

        // Readers round the edges of pictures, which mustn't open seams in the print.
        for (auto& [layer, area] : layers->pictures)
            area = {area.x1 + 1.0 / side, area.y1 + 1.0 / side, area.x2 - 1.0 / side, area.y2 - 1.0 / side};
        const std::vector<int> rounded = Draw(*layers, side);
        int seams = 0;
        for (int i = 0; i < side * side; ++i) {
            const int x = i % side, y = i / side;
            // Only pixels whose diagonal neighbours are print too, since the edges of strokes may
            // be blurred by the coding. Print is near 20 and paper near 230, so anything above 115
            // is a hole.
            const bool isCore = isPrint(x - 1, y - 1) && isPrint(x + 1, y + 1) && isPrint(x, y);
            seams += isCore && rounded[i] > paper / 2;
        }
        EXPECT_EQ(seams, 0);
    }
}

// Layers are never CMYK.
TEST(ImageLayers, ScansForCMYKStayWhole) {
    for (const bool isForced : {false, true}) {
        CSaved saved({kPage}, {SpellStream("", kContent), MakeImage("/ColorSpace/DeviceRGB", MakeScan(3))},
                     [&](COptions& options) {
                         SplitScans(options);
                         options.colorConversion = eConvCMYK;
                         options.forceRecompression = isForced;
                     });
        const CObjectPtr image = saved.GetPage(1)["Resources"]["XObject"]["X"];
        // The image has to be converted in one piece, whether or not the options force a new
        // coding.
        EXPECT_FALSE(image["Mask"]);
        EXPECT_TRUE(image["ColorSpace"].IsName("DeviceCMYK"));
    }
}

// PDF/A-1 has JPEG in place of JPEG 2000.
TEST(ImageLayers, PaperKeepsItsColourInArchives) {
    const std::string metadata = SpellStream(
        "/Type/Metadata/Subtype/XML",
        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description "
        "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='1' pdfaid:conformance='B'/></rdf:RDF>");
    const int paper[] = {246, 243, 232};
    std::string scan = MakeScan(3);
    for (std::size_t i = 0; i < scan.size(); ++i)
        if (static_cast<unsigned char>(scan[i]) >= 236)
            scan[i] = static_cast<char>(scan[i] - 240 + paper[i % 3]);
    // The metadata is the third object and so number 6, to which the last argument refers.
    CSaved saved({kPage}, {SpellStream("", kContent), MakeImage("/ColorSpace/DeviceRGB", scan), metadata},
                 SplitScans, "/Metadata 6 0 R");
    int backgrounds = 0;
    for (const auto& [name, object] : Entries(saved.GetPage(1)["Resources"]["XObject"])) {
        if (object["Mask"] || object["Width"].GetInteger() > 100) continue; // foreground and photograph
        ++backgrounds;
        const std::string samples =
            ReadText(CImage(object, saved.GetDocument().GetColorSpaces()).GetSampleStream());
        // The first pixel of the scan is ink, as a stroke starts in that corner. The background
        // must have the colour of the paper there all the same.
        for (std::size_t i = 0; i < 3; ++i)
            EXPECT_NEAR(static_cast<unsigned char>(samples.at(i)), paper[i], 4);
    }
    EXPECT_EQ(backgrounds, 1);
}

// What is known about the images of one save must not reach the next.
TEST(ImageLayers, ASecondSaveIsLikeTheFirst) {
    const std::vector<std::string> objects{"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>",
                                           "<</Type/Page" + kPage + ">>", SpellStream("", kContent),
                                           MakeImage("/ColorSpace/DeviceRGB", MakeScan(3))};
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile(objects))));
    std::string contents[3];
    for (int i = 0; i < 3; ++i) {
        // The save in the middle uses another profile, under which the page is left as it was.
        // Layers remembered from the first save would show in it, and what it leaves behind would
        // show in the third.
        optimizer.GetOptions().SetProfile(i == 1 ? 0 : 4);
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        ASSERT_TRUE(optimizer.SaveAs(output));
        CDocument document;
        ASSERT_TRUE(document.Open(output));
        contents[i] = ReadText(document.GetPage(1).GetContentStream());
    }
    EXPECT_EQ(contents[0], contents[2]);
    EXPECT_EQ(contents[1], kContent);
}

// A few bytes can claim more pixels than there is memory.
TEST(ImageLayers, GiantsStayInOnePiece) {
    // That is 256 and 289 million pixels. The largest image still taken for a page lies between
    // the two; beyond it the scan counts as a picture and isn't split.
    for (const std::string side : {"16000", "17000"}) {
        const std::string image = SpellStream(
            "/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray/Width " + side + "/Height " + side, "");
        CSaved saved({kPage}, {SpellStream("", kContent), image}, [](COptions&) {});
        CImage read(saved.GetPage(1)["Resources"]["XObject"]["X"], saved.GetDocument().GetColorSpaces());
        COptions options;
        options.SetProfile(4);
        EXPECT_EQ(GetScanKind(read, 300, 300, options),
                  side == "16000" ? TIFF::ScanKind::Page : TIFF::ScanKind::Picture);
    }
}
