/*
 * Runs the operations that change an image in place and compares size, depth, colour space and
 * samples with tables. Each test wraps an operation in a function and passes it to Check, which
 * builds a new image for each case, applies the operation and reads the samples back. An empty
 * expectation means that the operation must return false and leave the format as it was. The last
 * test feeds images that lack data and expects the loss to be reported even after an operation
 * that succeeded.
 */
#include "pdf/images/bitonal.h"
#include "pdf/images/image.h"
#include "tests/pdf/color/spaces.h"
#include "tests/pdf/images/pictures.h"

#include <functional>
#include <gtest/gtest.h>
#include <sstream>

using namespace PDF;

namespace {

using COperation = std::function<bool(CImage&)>;

// Without dithering each pixel is decided by its own value, so the expected bits can be worked out
// by hand.
const COperation kToBitonal = [](CImage& image) { return image.ConvertToBitonal(TDitheringMode::None); };
const COperation kToGray = [](CImage& image) { return image.ConvertToGray(); };
const COperation kToRGB = [](CImage& image) { return image.ConvertToRGB(); };
const COperation kToBase = [](CImage& image) { return image.ConvertToBaseColorSpace(); };
const COperation kToHalf = [](CImage& image) { return image.Resample(0.5, 0.5, TDitheringMode::None, {}); };
// The count is required by the call but not looked at here; only the image that comes out is
// compared.
const COperation kReduce = [](CImage& image) {
    TColorCount count{};
    return image.ReduceColors(count);
};

// Right is exclusive, and top and bottom count upwards from the lower edge. In a picture of 4 by 3
// pixels, left 1, top 2, bottom 0 and right 3 keep columns 1 and 2 of the two lowest rows.
COperation CropTo(int left, int top, int bottom, int right) {
    return [=](CImage& image) { return image.Crop(left, top, bottom, right); };
}

// Size is width, height and depth; further entries may follow the colour space.
CImage MakeImage(std::string_view size, std::string_view colorSpace, const CBytes& samples,
                 CColorSpaceCache& cache) {
    // The numbers stay text, since they are only copied into the dictionary. They have to be
    // separated by spaces.
    std::istringstream numbers{std::string(size)};
    std::string width, height, bits;
    numbers >> width >> height >> bits;
    const std::string dictionary = "<</Width " + width + "/Height " + height + "/BitsPerComponent " + bits +
                                   "/ColorSpace" + std::string(colorSpace) + ">>";
    return {MakeStream(dictionary, samples), cache};
}

// An image whose colour space can't be made gives an empty name and thus a text that ends in a
// space. Refused cases compare such texts with each other, so that does no harm.
std::string Describe(CImage& image) {
    const CImageFormat format = image.GetFormat();
    return std::to_string(format.width) + " " + std::to_string(format.height) + " " +
           std::to_string(format.bitsPerComponent) + " " +
           std::string(format.colorSpace ? format.colorSpace->GetFamilyName() : "");
}

struct CCase {
    std::string_view size, colorSpace;
    CBytes samples;
    std::string_view expected; // empty: refused, and nothing changed
    // Compared only if the operation is expected to succeed.
    CBytes result;
};

void Check(const COperation& operation, std::initializer_list<CCase> cases) {
    // The expected bytes hold for this engine, so it is chosen before the first image is made.
    SelectEngine("none");
    for (const CCase& item : cases) {
        SCOPED_TRACE(std::string(item.size) + std::string(item.colorSpace));
        // Declared before the image and so destroyed after it.
        CColorSpaceCache cache;
        CImage image = MakeImage(item.size, item.colorSpace, item.samples, cache);
        const bool isPossible = !item.expected.empty();
        // A refused operation is measured against the image itself, so this description has to be
        // taken before the operation runs.
        const std::string expected = isPossible ? std::string(item.expected) : Describe(image);
        EXPECT_EQ(operation(image), isPossible);
        EXPECT_EQ(Describe(image), expected);
        if (!isPossible) continue;
        CBytes samples;
        image.GetSampleStream()->ReadToEnd(samples);
        EXPECT_EQ(samples, item.result);
    }
}

} // namespace

TEST(ImageOperations, ConvertColors) {
    // Entry 0 is red and entry 1 is blue.
    const std::string_view palette = "[/Indexed/DeviceRGB 1<FF00000000FF>]";
    // A sample of 4 bits is spread over the whole range: 1 becomes 17 and 15 becomes 255. Decode
    // is applied on the way, so 255 with an upper end of 0.2 gives 51. Of 16 bits the high byte is
    // kept, 7 of {7, 99}, but 16-bit RGB is refused, and so is a colour key mask.
    Check(kToGray, {{"2 1 4", "/DeviceGray", {0x1F}, "2 1 8 DeviceGray", {17, 255}},
                    {"2 1 8", "/DeviceGray/Decode[0 0.2]", {0, 255}, "2 1 8 DeviceGray", {0, 51}},
                    {"1 1 16", "/DeviceGray", {7, 99}, "1 1 8 DeviceGray", {7}},
                    {"1 1 16", "/DeviceRGB", {7, 99, 7, 99, 7, 99}, "", {}},
                    {"2 1 8", "/DeviceRGB/Mask[0 0 0 0 0 0]", {0, 0, 0, 1, 1, 1}, "", {}},
                    {"2 1 8", "/Unknown", {0, 0}, "", {}}});
    // The two leading bits of 0x40 are 0 and 1, which gives red and then blue, or the reverse if
    // Decode is inverted. A stencil mask becomes black where its bit is 0 and white where it is 1.
    Check(kToRGB,
          {{"2 1 1", palette, {0x40}, "2 1 8 DeviceRGB", {255, 0, 0, 0, 0, 255}},
           {"2 1 1",
            "[/Indexed/DeviceRGB 1<FF00000000FF>]/Decode[1 0]",
            {0x40},
            "2 1 8 DeviceRGB",
            {0, 0, 255, 255, 0, 0}},
           {"2 1 1", "/DeviceGray/ImageMask true", {0x40}, "2 1 8 DeviceRGB", {0, 0, 0, 255, 255, 255}},
           {"1 1 8", "/DeviceRGB/Decode[1 0 0 1 0 1]", {1, 2, 3}, "1 1 8 DeviceRGB", {254, 2, 3}}});
}

TEST(ImageOperations, ConvertPalette) {
    const COperation toRGB = [](CImage& image) {
        static_cast<void>(image.GetSampleStream()); // which may be another one from then on
        // The second step runs only if the first has succeeded, so a refusal by the first leaves
        // nothing half done.
        return image.ConvertPalette(TColorSpaceFamily::DeviceRGB) && image.ConvertToBaseColorSpace();
    };
    // A tint of 0 is white and a tint of 1 is red.
    const std::string ink =
        "[/Separation/X/DeviceRGB<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>]";
    const std::string inverted = ink + "/Decode[1 0]";
    // With one bit a pixel the ink has just two tints, 0 and 1, which fit a palette: 0x40 gives
    // white, then red. The same ink at 8 bits is refused, and so are a palette with a colour key
    // mask and a stencil mask.
    Check(toRGB, {{"2 1 1", ink, {0x40}, "2 1 8 DeviceRGB", {255, 255, 255, 255, 0, 0}},
                  {"2 1 1", inverted, {0x40}, "2 1 8 DeviceRGB", {255, 0, 0, 255, 255, 255}},
                  {"2 1 8", ink, {0, 255}, "", {}},
                  {"1 1 8", "[/Indexed/DeviceRGB 1<FF00000000FF>]/Mask[0 0]", {1}, "", {}},
                  {"1 1 1", "/DeviceGray/ImageMask true", {0}, "", {}}});
}

TEST(ImageOperations, ConvertToBaseColorSpace) {
    const std::string_view gray = "[/Indexed/DeviceRGB 2<000000111111222222>]";
    const std::string_view inks = "[/Indexed/DeviceCMYK 1<00000000 09090909>]";
    // A palette of black and white keeps one bit a pixel, and its bits are inverted if white comes
    // first: 0x0F becomes 0xF0. Other grays grow to 8 bits. An index past the end takes the last
    // entry: the 15 in 0x1F gives 0x22, the third of three.
    Check(kToBase,
          {{"8 1 1", "[/Indexed/DeviceRGB 1<000000FFFFFF>]", {0x0F}, "8 1 1 DeviceGray", {0x0F}},
           {"8 1 1", "[/Indexed/DeviceRGB 1<FFFFFF000000>]", {0x0F}, "8 1 1 DeviceGray", {0xF0}},
           {"2 1 4", gray, {0x1F}, "2 1 8 DeviceGray", {0x11, 0x22}}, // no entry 15
           {"2 1 1", "[/Indexed/DeviceRGB 0<FF0000>]", {0x40}, "2 1 8 DeviceRGB", {255, 0, 0, 255, 0, 0}},
           {"1 1 8", inks, {1}, "1 1 8 DeviceCMYK", {9, 9, 9, 9}},
           {"1 1 8", "[/Indexed/Unknown 1<0011>]", {1}, "", {}}});
}

TEST(ImageOperations, ConvertBlackAndWhitePalette) {
    // This ink would look black and white through its alternate space, but it is still an ink and
    // has to be refused.
    const std::string_view spotColor =
        "[/Indexed[/Separation/Foil/DeviceGray<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>]1<00FF>]";
    const std::string_view whiteFirst = "[/Indexed/DeviceRGB 1<FFFFFF000000>]";
    const std::string_view decoded = "[/Indexed/DeviceRGB 1<FFFFFF000000>]/Decode[1 0]";
    // What counts is the entries that the depth can reach. One bit reaches only the black and
    // white at the start of the palette of four; two bits also reach red and green, so that case
    // is refused. An inverted Decode works with one bit, but with two it would turn index 1 into
    // 2/3, which is no entry. A white that is slightly off, FEFEF0, is refused too.
    Check([](CImage& image) { return image.ConvertBlackAndWhitePalette(); },
          {{"8 1 1", whiteFirst, {0x0F}, "8 1 1 DeviceGray", {0xF0}},
           {"4 1 2", whiteFirst, {0x11}, "4 1 8 DeviceGray", {255, 0, 255, 0}},
           {"2 1 1", decoded, {0x40}, "2 1 8 DeviceGray", {0, 255}},
           {"4 1 2", decoded, {0x11}, "", {}},
           {"8 1 1", "[/Indexed/DeviceRGB 3<000000FFFFFF0000FF00FF00>]", {0x0F}, "8 1 1 DeviceGray", {0x0F}},
           {"4 1 2", "[/Indexed/DeviceRGB 3<000000FFFFFF0000FF00FF00>]", {0x1B}, "", {}},
           {"8 1 1", "[/Indexed/DeviceRGB 1<000000FEFEF0>]", {0x0F}, "", {}},
           {"8 1 1", "[/Indexed[/CalGray<</WhitePoint[1 1 1]>>]1<00FF>]", {0x0F}, "", {}},
           {"8 1 1", spotColor, {0x0F}, "", {}},
           {"8 1 1", "/DeviceGray", {0x0F}, "", {}}});
}

TEST(ImageOperations, ConvertToBitonal) {
    // The threshold lies between 127 and 128, so 127, 128 and 255 give the bits 011, or 0x60.
    // Decode comes before the threshold: inverted, 0 and 255 give 10, or 0x80. A palette whose
    // only entry is black succeeds but stays as it is.
    Check(kToBitonal, {{"3 1 8", "/DeviceGray", {127, 128, 255}, "3 1 1 DeviceGray", {0x60}},
                       {"2 1 1", "/DeviceRGB", {0x1C}, "2 1 1 DeviceGray", {0x40}},
                       {"8 1 1", "[/Indexed/DeviceRGB 1<000000FFFFFF>]", {0xA5}, "8 1 1 DeviceGray", {0xA5}},
                       {"8 1 1", "[/Indexed/DeviceRGB 0<000000>]", {0xA5}, "8 1 1 Indexed", {0xA5}},
                       {"2 1 8", "/DeviceGray/Decode[1 0]", {0, 255}, "2 1 1 DeviceGray", {0x80}},
                       {"2 1 8", "/DeviceGray/Mask[0 0]", {0, 255}, "", {}}});
}

TEST(ImageOperations, Resample) {
    const CBytes threeBits = {0xFF, 0xE0, 0xFF, 0xF0, 0xFF, 0xF0, 0xFF, 0xF0}; // one of them black
    // The black bit is the blue of the last pixel in the first row. Its box has three of four bits
    // set, and 255 * 3 / 4 is 191 when rounded down.
    const CBytes means = {255, 255, 255, 255, 255, 191, 255, 255, 255, 255, 255, 255};
    // Grays of 2 and 4 bits are averaged at 8 bits and rounded down: 0 and 85 give 42. One-bit
    // gray stays at one bit, where the majority of a box wins, so three white pixels of four give
    // white. One-bit RGB grows to 8 bits instead. Palette indices of 8 bits can't be averaged here
    // and are refused.
    Check(kToHalf,
          {{"4 2 8", "/DeviceGray", {0, 1, 2, 3, 4, 5, 6, 7}, "", {}},
           {"4 4 2", "/DeviceGray", {0x1B, 0x1B, 0xFF, 0xFF}, "2 2 8 DeviceGray", {42, 212, 255, 255}},
           {"4 4 4", "/DeviceGray", CBytes(8, 0x12), "2 2 8 DeviceGray", CBytes(4, 25)},
           {"4 4 8", "/DeviceRGB", CBytes(48, 7), "2 2 8 DeviceRGB", CBytes(12, 7)},
           {"4 4 1", "/DeviceGray", {0x10, 0x30, 0xC0, 0x80}, "2 2 1 DeviceGray", {0x40, 0x80}},
           // Lines of half a box's width stay, be they black or white.
           {"6 4 1", "/DeviceGray", {0xDC, 0xDC, 0xDC, 0xDC}, "3 2 1 DeviceGray", {0xA0, 0xA0}},
           {"6 4 1", "/DeviceGray", {0x20, 0x20, 0x20, 0x20}, "3 2 1 DeviceGray", {0x40, 0x40}},
           {"4 4 1", "/DeviceRGB", threeBits, "2 2 8 DeviceRGB", means},
           {"4 4 8", "[/Indexed/DeviceRGB 1<000000FFFFFF>]", CBytes(16), "", {}},
           {"4 4 8", "/DeviceGray/SMaskInData 1", CBytes(16), "", {}}});
}

TEST(ImageOperations, ReduceColors) {
    const std::string_view palette = "[/Indexed/DeviceRGB 1<000000090807>]/Decode[0 255]";
    // Only the last ink differs between these pixels, yet the image has to stay CMYK.
    const CBytes blackInk = {0, 0, 0, 0, 0, 0, 0, 255, 0, 0, 0, 155};
    const CBytes equalInks = {0, 0, 0, 0, 0, 0, 0, 255, 9, 9, 9, 9};
    // A single colour shrinks the image to one pixel. The bits after the third pixel of a row are
    // no part of the picture and must not count as a second colour. RGB turns gray only if the
    // components agree in every pixel: 3, 3, 4 at the end is enough to refuse. Missing data are
    // refused even where all bytes present are equal.
    Check(kReduce, {{"2 1 8", "/DeviceRGB", {9, 8, 7, 9, 8, 7}, "1 1 8 DeviceRGB", {9, 8, 7}},
                    {"2 1 8", palette, {1, 1}, "1 1 8 DeviceRGB", {9, 8, 7}},
                    {"3 2 1", "/DeviceGray", {0xE0, 0xFF}, "1 1 1 DeviceGray", {0xFF}}, // fill bits differ
                    {"2 1 8", "/DeviceRGB", {255, 255, 255, 0, 0, 0}, "2 1 1 DeviceGray", {0x80}},
                    {"2 1 8", "/DeviceGray", {255, 1}, "", {}},
                    {"3 1 8", "/DeviceRGB", {1, 1, 1, 2, 2, 2, 3, 3, 3}, "3 1 8 DeviceGray", {1, 2, 3}},
                    {"3 1 8", "/DeviceRGB", {1, 1, 1, 2, 2, 2, 3, 3, 4}, "", {}},
                    {"3 1 8", "/DeviceCMYK", blackInk, "", {}},
                    {"3 1 8", "/DeviceCMYK", equalInks, "", {}},
                    {"2 2 8", "/DeviceGray/Decode[0 0.5]", CBytes(4), "", {}},
                    {"2 2 8", "/DeviceGray", CBytes(3), "", {}}}); // cut short
}

TEST(ImageOperations, Crop) {
    // Each sample is its own position, so the results show which pixels were kept.
    const CBytes samples = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    Check(CropTo(1, 2, 0, 3), {{"4 3 8", "/DeviceGray", samples, "2 2 8 DeviceGray", {5, 6, 9, 10}},
                               {"2 3 8", "/DeviceRGB", samples, "", {}}, // reaches outside
                               {"4 3 8", "/DeviceGray/SMask<</Width 4>>", samples, "", {}}});
    // An empty area still leaves one pixel, and it is the lower left one of the picture, not one
    // at column 2.
    Check(CropTo(2, 1, 1, 2), {{"4 3 8", "/DeviceGray", samples, "1 1 8 DeviceGray", {8}}}); // empty
    Check(CropTo(0, 3, 0, 4), {{"4 3 8", "/DeviceGray", samples, "", {}}});                  // all of it
}

TEST(ImageOperations, AnImageCutShortStaysOneWhateverIsDoneToIt) {
    // The crop keeps the three lowest rows and so includes the one that is cut short; the upper
    // rows alone would be complete.
    for (const COperation& operation : {kToBitonal, kToHalf, CropTo(0, 3, 0, 3)}) {
        CColorSpaceCache cache;
        // Thirteen bytes of sixteen: three rows are whole and the last has one pixel.
        CImage image = MakeImage("4 4 8", "/DeviceGray", MakeNoise(13), cache);
        EXPECT_TRUE(operation(image));
        const BSE::CByteStreamPtr samples = image.GetSampleStream();
        CBytes rows;
        samples->ReadToEnd(rows);
        // Asked only after reading to the end, since the operation itself returned true.
        EXPECT_TRUE(samples->HasFailed());
    }
}
