/*
 * Builds small PDF files in memory, runs them through COptimizer and checks what becomes of their
 * images. Text helpers spell image objects, MakePage puts them on a page of one inch, Optimize
 * saves the file under the options of a test, and CSaved opens the result and reads the image
 * back. A check then compares size, depth, colour space, coding or samples with what was drawn.
 * The tests share no state; objects refer to each other by numbers such as "6 0 R", which follow
 * from their order in the list given to MakePage.
 */
#include "base/errorcodes.h"
#include "base/errorhandlers.h"
#include "optimizer/optimizer.h"
#include "pdf/core/filterfactory.h"
#include "pdf/images/image.h"
#include "tests/pdf/core/memoryfile.h"
#include "tests/pdf/images/pictures.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace PDF;

namespace {

using SetOptions = std::function<void(COptions&)>;

// The options hold sets of codings as bits, and an enumerator is the position of its bit. The
// result can therefore be joined with other masks by |, as is done with kKeepCompression.
constexpr std::uint32_t BitOf(Compression compression) {
    return std::uint32_t{1} << compression;
}

// The entries are pasted straight after the number of bits, so they must begin with a slash.
// Nothing compares the data with the size that is claimed, which lets tests pass data that are too
// short.
std::string Image(int width, int height, int bits, const std::string& entries, const std::string& data) {
    return SpellStream("/Subtype/Image/Width " + std::to_string(width) + "/Height " + std::to_string(height) +
                           "/BitsPerComponent " + std::to_string(bits) + entries,
                       data);
}

std::string Noise(std::uint64_t size) {
    const std::vector<unsigned char> noise = MakeNoise(size);
    return {noise.begin(), noise.end()};
}

// Writes the high half of a byte first, so '\x1F' becomes "1F". The mask of 15 also removes the
// sign bits that a negative char brings along. The final '>' ends the data for ASCIIHexDecode, and
// equally closes a hex string whose '<' the caller has written.
std::string SpellHex(const std::string& data) {
    std::string digits;
    for (const char byte : data)
        for (const int shift : {4, 0}) digits += "0123456789ABCDEF"[byte >> shift & 15];
    return digits + '>';
}

// The decode parameters are not handed back, and the callers write none into their dictionaries.
// For two filters the function is called twice, the innermost coding first.
std::string Encode(const std::string& data, std::string_view filter) {
    const auto encoded = BSE::MakeObject<BSE::CMemoryStream>();
    CObjectPtr parameters;
    const auto encoder = CreateEncodeFilter(encoded, filter, {}, parameters, data.size());
    // Finish has to run before the stream is read, because an encoder may hold back its last bytes
    // until then. It is only reached if the copying succeeded.
    EXPECT_TRUE(encoder->CopyFrom(MakeMemory(data).Get(), data.size()) && encoder->Finish());
    return ReadText(encoded);
}

// Soft waves, which every lossy coding gets nearly right.
std::string Waves(int width, int height, int components) {
    // The values stay between 28 and 228, so nothing is cut off at black or white. The components
    // follow the same wave 40 steps apart: the first pixel of an RGB image is 128, 225, 174.
    std::string samples;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int i = 0; i < components; ++i)
                samples += static_cast<char>(128 + std::lround(100 * std::sin((x + 2 * y + 40 * i) / 30.0)));
    return samples;
}

using IsMarked = std::function<bool(int x, int y)>;

// One bit a pixel, 0 where it is marked.
std::string DrawBits(int width, int height, const IsMarked& isMarked) {
    // Each row starts a new byte, as PDF requires of image rows. If the width is no multiple of 8,
    // the bits left over at the end of a row stay 1.
    std::string samples;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            if (x % 8 == 0) samples += '\xFF';
            // The leftmost pixel is the highest bit. For x = 10 the second byte of the row is the
            // current one and 0x80 >> 2 = 0x20 is cleared in it, which turns 0xFF into 0xDF.
            if (isMarked(x, y)) samples.back() ^= static_cast<char>(0x80 >> x % 8);
        }
    }
    return samples;
}

std::string DrawPixels(int width, int height, const IsMarked& isMarked, const std::string& marked,
                       const std::string& other) {
    // A pixel may have any number of bytes, but both strings need the same length or the rows
    // would shift. Pixels that contain a zero byte must come with a length or as a list of
    // characters, because a plain literal would end at the zero.
    std::string samples;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) samples += isMarked(x, y) ? marked : other;
    return samples;
}

// A page of an inch on each side that draws /X, which is object 5; the other objects follow.
CMemory MakePage(const std::vector<std::string>& images, const std::string& content,
                 const std::string& catalog) {
    // The position in this list is the number of the object: the catalog is 1, the page 3, its
    // content 4. /Y is object 6 whatever that is, another image, a form or a mask. As the page
    // measures 72 points, an image that fills it has as many dots per inch as it has pixels: 600
    // pixels are 600 dpi.
    std::vector<std::string> objects{
        "<</Pages 2 0 R" + catalog + ">>", "<</Kids[3 0 R]>>",
        "<</Type/Page/MediaBox[0 0 72 72]/Contents 4 0 R/Resources<</XObject<</X 5 0 R/Y 6 0 R>>>>>>",
        SpellStream("", content)};
    objects.insert(objects.end(), images.begin(), images.end());
    return MakeMemory(SpellFile(objects));
}

// Uses EXPECT and not ASSERT, since ASSERT returns without a value and can't be used in a function
// that returns one. After a failure the caller therefore goes on with whatever was written.
CMemory Optimize(const CMemory& input, const SetOptions& setOptions, const CProtection& protection = {}) {
    COptimizer optimizer(nullptr);
    setOptions(optimizer.GetOptions());
    EXPECT_TRUE(optimizer.Open(input));
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    EXPECT_TRUE(optimizer.SaveAs(output, protection));
    return output;
}

// Holds the saved file open, because the objects and images that its methods return are read from
// this document. Keep it alive as long as they are in use.
class CSaved {
public:
    explicit CSaved(const CMemory& file) { EXPECT_TRUE(m_document.Open(file)); }
    // Builds the page, optimizes it and passes the result to the other constructor. Unless a test
    // says otherwise, the content draws /X over the whole page.
    CSaved(const std::vector<std::string>& images, const SetOptions& setOptions,
           const std::string& content = "72 0 0 72 0 0 cm /X Do", const std::string& catalog = "")
        : CSaved(Optimize(MakePage(images, content, catalog), setOptions)) {}

    [[nodiscard]] CDocument& GetDocument() { return m_document; }
    // Looks the name up in the resources of the first page as they were saved. A name can be
    // absent there, and then the result tests as false, on which some checks rely.
    [[nodiscard]] CObjectPtr Get(std::string_view name) {
        return m_document.GetPage(1).GetResources()["XObject"][name];
    }
    [[nodiscard]] std::string GetContent() { return ReadText(m_document.GetPage(1).GetContentStream()); }
    // As "width height bits colours filter".
    [[nodiscard]] std::string Describe(const CObjectPtr& object) {
        // Width, height and depth are taken from CImage and not from the dictionary, so the
        // description tells what a reader of the image gets.
        CImage image(object, m_document.GetColorSpaces());
        const CObjectPtr filter = object["Filter"];
        return std::to_string(image.GetWidth()) + " " + std::to_string(image.GetHeight()) + " " +
               std::to_string(image.GetBitsPerComponent()) + " " +
               std::string(image.GetColorSpace()->GetFamilyName()) + " " +
               std::string(filter.IsArray() ? filter[1].GetName() : filter.GetName());
    }
    // Gives decoded samples. Tests that want the bytes as they are stored read the stream of the
    // object instead.
    [[nodiscard]] std::string GetSamples(const CObjectPtr& object) {
        return ReadText(CImage(object, m_document.GetColorSpaces()).GetSampleStream());
    }

private:
    CDocument m_document;
};

// Allows a single coding for all three kinds of image and asks for new data even where they save
// nothing. Tests call the returned function inside their own lambda and then change single options
// after it.
SetOptions Force(Compression compression) {
    return [compression](COptions& options) {
        options.bitonalCompressions = options.indexedCompressions = options.continuousCompressions =
            BitOf(compression);
        options.forceRecompression = true;
        options.imageQuality = 90;
    };
}

// Unlike Force, it doesn't insist on new data; it only lets the optimizer use simpler colours and
// masks where these show the same.
SetOptions Reduce(Compression compression = eComprFlate) {
    return [compression](COptions& options) {
        options.bitonalCompressions = options.indexedCompressions = options.continuousCompressions =
            BitOf(compression);
        options.reduceColorComplexity = true;
    };
}

// With samples that are stored as they are, scaling always saves much.
void ScaleUncoded(COptions& options) {
    // The profile has to come first, since it sets many options at once and would overwrite the
    // ones below.
    options.SetProfile(1);
    options.forceRecompression = true;
    options.bitonalCompressions = options.continuousCompressions = BitOf(eComprRaw);
}

} // namespace

TEST(ImagePass, EveryCodingShowsTheSameImage) {
    struct Case {
        Compression compression;
        int bits;
        std::string colors;
        std::string expected;
    };
    // The 1536 hex digits are 768 bytes, which is 256 entries of three components, all of the same
    // colour 0xAAAAAA.
    const std::string palette = "[/Indexed/DeviceRGB 255<" + std::string(1536, 'A') + ">]";
    for (const auto& [compression, bits, colors, expected] : std::vector<Case>{
             {eComprRaw, 1, "/DeviceGray", "64 64 1 DeviceGray "},
             {eComprFlate, 1, "/DeviceGray/Decode[1 0]", "64 64 1 DeviceGray FlateDecode"},
             {eComprLZW, 8, palette, "64 64 8 Indexed LZWDecode"},
             {eComprGroup3, 1, "/DeviceGray", "64 64 1 DeviceGray CCITTFaxDecode"},
             {eComprGroup3_2D, 1, "/DeviceGray", "64 64 1 DeviceGray CCITTFaxDecode"},
             {eComprGroup4, 1, "[/Indexed/DeviceRGB 1<FF000000FF00>]", "64 64 1 Indexed CCITTFaxDecode"},
             {eComprJBIG2, 1, "/DeviceGray", "64 64 1 DeviceGray JBIG2Decode"},
             {eComprJPEG, 8, "/DeviceGray", "64 64 8 DeviceGray DCTDecode"},
             {eComprJPEG, 8, "/DeviceRGB/Decode[0 1 1 0 0 1]", "64 64 8 DeviceRGB DCTDecode"},
             {eComprJPEG, 8, "/DeviceCMYK", "64 64 8 DeviceCMYK DCTDecode"},
             {eComprJPEG2000, 8, "/DeviceRGB", "64 64 8 DeviceRGB JPXDecode"},
             {eComprJPEG2000, 8, "/DeviceCMYK", "64 64 8 DeviceCMYK JPXDecode"},
             // What can't hold the image gives way to a coding that can.
             {eComprJPEG, 4, "/DeviceGray", "64 64 4 DeviceGray FlateDecode"},
             {eComprJPEG2000, 8, "/DeviceRGB/Decode[0 1 1 0 0 1]", "64 64 8 DeviceRGB FlateDecode"},
             {eComprJPEG, 8, "/DeviceGray/Mask[0 9]", "64 64 8 DeviceGray FlateDecode"},
             // A colour key counts in the samples that are stored.
             {eComprFlate, 8, "/DeviceGray/Mask[0 9]/Decode[1 0]", "64 64 8 DeviceGray FlateDecode"},
         }) {
        const int components = colors.starts_with("/DeviceRGB")    ? 3
                               : colors.starts_with("/DeviceCMYK") ? 4
                                                                   : 1;
        // Eight bits get waves, which the lossy codings can come close to. Fewer bits get noise: a
        // row of 64 pixels takes 8 bytes for each bit of depth, so 4 bits need 64 * 8 * 4 = 2048
        // bytes.
        const std::string samples =
            bits == 8 ? Waves(64, 64, components) : Noise(static_cast<std::uint64_t>(64 * 8 * bits));
        const std::string image = Image(64, 64, bits, "/ColorSpace" + colors, samples);
        CSaved saved({image}, Force(compression));
        // Saved with the default options, the image serves as the reference. Both sides then pass
        // through the same reader, so a Decode array or a palette is treated alike in both.
        CSaved copied({image}, [](COptions&) {});
        EXPECT_EQ(saved.Describe(saved.Get("X")), expected);
        const std::string before = copied.GetSamples(copied.Get("X"));
        const std::string after = saved.GetSamples(saved.Get("X"));
        // Has to stop the test on failure, because the loop below indexes the new samples by the
        // size of the old ones.
        ASSERT_EQ(after.size(), before.size()) << expected;
        int worst = 0;
        // The samples are compared as unsigned bytes. As plain chars, which may be signed, 0xFF
        // and 0x00 would seem to differ by 1 and not by 255.
        for (std::size_t i = 0; i < before.size(); ++i)
            worst = std::max(worst, std::abs(static_cast<unsigned char>(before[i]) -
                                             static_cast<unsigned char>(after[i])));
        const bool isLossy = expected.ends_with("DCTDecode") || expected.ends_with("JPXDecode");
        // JPEG and JPEG 2000 may be off by 12 of 255 in the worst sample. The other codings must
        // give back each byte.
        EXPECT_LE(worst, isLossy ? 12 : 0) << expected;
        // Tells from the end of the entries how long a Decode array has to be left. Six numbers
        // stay with RGB, and two stay behind a colour key, whose "]" precedes "/Decode". In
        // "/DeviceGray/Decode[1 0]" there is no such bracket, so that array is expected to be
        // gone.
        const int decodeSize = colors.ends_with("[0 1 1 0 0 1]")   ? 6
                               : colors.ends_with("]/Decode[1 0]") ? 2
                                                                   : 0;
        EXPECT_EQ(saved.Get("X")["Decode"].GetSize(), decodeSize) << expected;
    }
}

TEST(ImagePass, JpegDataTakeNoMoreInCMYKThanInRGB) {
    std::string samples = Noise(64 * 64 * 3);
    // Red at its maximum leaves the CMYK image with a black channel that is empty, while green and
    // blue stay noise. The fourth channel should then cost hardly any bytes.
    for (std::size_t i = 0; i < samples.size(); i += 3) samples[i] = '\xFF'; // nothing for black ink
    const std::string image = Image(64, 64, 8, "/ColorSpace/DeviceRGB", samples);
    const auto getSize = [&](std::int32_t conversion) {
        CSaved saved({image}, [&](COptions& options) {
            Force(eComprJPEG)(options);
            options.colorConversion = conversion;
        });
        return saved.Get("X").GetStream()->GetLength();
    };
    // One tenth more than the RGB size is still accepted, which leaves room for the cost of coding
    // a fourth component.
    EXPECT_LT(getSize(eConvCMYK), getSize(eConvNone) * 11 / 10);
}

TEST(ImagePass, CompressesLargeJpegDataAgainIfTheyRepeatThemselves) {
    constexpr std::size_t size = 600;
    const std::string noise = Noise(size * size);
    std::string tiles = noise;
    // Repeats the first 64 bytes of the noise as a tile of 8 by 8 pixels, the size of a JPEG
    // block. Pixel 1205 is column 5 of row 2 and takes noise[2 * 8 + 5], which is byte 21. With
    // 600 pixels a row holds 75 whole tiles, so the blocks come out alike.
    for (std::size_t i = 0; i < tiles.size(); ++i) tiles[i] = noise[i / size % 8 * 8 + i % size % 8];
    // Six white squares of 600 rows stand before one of noise, which makes the image 4200 rows
    // high. What repeats itself is at the start and the part that doesn't compress is at the end.
    const std::string plainAtFirst = std::string(6 * noise.size(), '\xFF') + noise;
    for (const std::string& samples : {noise, tiles, plainAtFirst}) {
        const std::size_t height = samples.size() / size;
        CSaved saved({Image(size, height, 8, "/ColorSpace/DeviceGray", samples)}, Force(eComprJPEG));
        const CObjectPtr filter = saved.Get("X")["Filter"];
        // An array means that a second filter was put around the JPEG data. Only the image of pure
        // noise should do without it, as nothing in its data repeats.
        EXPECT_EQ(filter.IsArray(), samples != noise);
        EXPECT_EQ(saved.GetSamples(saved.Get("X")).size(), samples.size());
    }
}

// Otherwise each save would cost a photograph some of its quality.
TEST(ImagePass, CodesPhotographsAgainOnlyForARealGain) {
    // The upper 256 rows are smooth and the lower 256 are noise, which gives one image of 256 by
    // 512 pixels.
    const std::string samples = Waves(256, 256, 1) + Noise(256 * 256);
    const auto save = [](const CMemory& input, std::int32_t quality, bool isForced) {
        return Optimize(input, [&](COptions& options) {
            options.continuousCompressions = BitOf(eComprJPEG) | kKeepCompression;
            options.forceRecompression = isForced;
            options.imageQuality = quality;
            // Without a wrapping around JPEG the stored stream is the JPEG data themselves. They
            // can then be compared byte by byte, and pasted below into images that name DCTDecode
            // as their filter.
            options.jpegOuterCompression = eComprUnknown;
            options.clipImages = true;
        });
    };
    const auto getData = [](const CMemory& file) {
        CSaved saved(file);
        return ReadText(saved.Get("X").GetStream());
    };
    const CMemory photograph =
        save(MakePage({Image(256, 512, 8, "/ColorSpace/DeviceGray", samples)}, "72 0 0 72 0 0 cm /X Do", ""),
             80, true);
    const std::string data = getData(photograph);
    // From quality 80 to 78 little is gained, so the data must come back byte for byte. The next
    // two checks show the other side: the same quality does change them if that is forced, and
    // quality 60 saves over 5 percent without force.
    EXPECT_EQ(getData(save(photograph, 78, false)), data);
    EXPECT_NE(getData(save(photograph, 78, true)), data);
    EXPECT_LT(getData(save(photograph, 60, false)).size(), data.size() / 100 * 95);

    const std::string coded = Image(256, 512, 8, "/ColorSpace/DeviceGray/Filter/DCTDecode", data);
    // The image is 74 points high and starts 2 points below the page, so about 14 of its 512 rows
    // can't be seen. Cutting them off is no reason to code the rest again.
    const CMemory trimmed = MakePage({coded}, "72 0 0 74 0 -2 cm /X Do", "");
    EXPECT_EQ(getData(save(trimmed, 80, false)), data);
    // The hex digits around the JPEG data double their size. They have to go, but the JPEG data
    // inside must come out unchanged.
    const CMemory printable = MakePage(
        {Image(256, 512, 8, "/ColorSpace/DeviceGray/Filter[/ASCIIHexDecode/DCTDecode]", SpellHex(data))},
        "72 0 0 72 0 0 cm /X Do", "");
    EXPECT_EQ(getData(save(printable, 78, false)), data);
    // Drawn 144 points wide on a page of 72, half of the image lies outside. That is enough to
    // crop it and code it anew, with less than 60 percent of the data left.
    const CMemory halved = MakePage({coded}, "144 0 0 72 0 0 cm /X Do", "");
    EXPECT_LT(getData(save(halved, 80, false)).size(), data.size() / 100 * 60);
}

// Drawings that came plain, or printable, take less in Flate than in JPEG, which would blur them.
TEST(ImagePass, WeighsImagesAgainstWhatWouldBeStored) {
    const IsMarked isLine = [](int x, int y) { return x % 24 == 0 || y % 24 == 5; };
    const std::string drawing = DrawPixels(96, 96, isLine, "\xFF\x10\x10", "\xF0\xFF\xF0");
    std::string photograph = Waves(96, 96, 3);
    const std::string grain = Noise(photograph.size());
    // Only the lowest three bits are disturbed, so no sample moves by more than 7. That is
    // invisible as grain, but it spoils the repetitions that Flate needs, and JPEG becomes the
    // better choice.
    for (std::size_t i = 0; i < grain.size(); ++i) photograph[i] ^= static_cast<char>(grain[i] & 7);
    for (const std::int32_t profile : {1, 2, 3, 4}) {
        for (const std::string& samples : {drawing, photograph}) {
            // The same samples come plain, in hex digits and in two nested filters. The decision
            // has to be the same for the three of them, whatever the size of the input. In the
            // last one Flate is the outer coding, as filters are listed in the order of decoding.
            for (const std::string& image :
                 {Image(96, 96, 8, "/ColorSpace/DeviceRGB", samples),
                  Image(96, 96, 8, "/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode", SpellHex(samples)),
                  Image(96, 96, 8, "/ColorSpace/DeviceRGB/Filter[/FlateDecode/LZWDecode]",
                        Encode(Encode(samples, "LZWDecode"), "FlateDecode"))}) {
                CSaved saved({image}, [&](COptions& options) {
                    options.SetProfile(profile);
                    options.colorConversion = eConvNone;
                });
                const CObjectPtr copy = saved.Get("X");
                // Covers both outcomes in one line: the drawing must keep its exact samples, and
                // the photograph must not, which shows that a lossy coding was chosen for it.
                EXPECT_EQ(saved.GetSamples(copy) == samples, samples == drawing) << profile;
                // Plain, either image has 96 * 96 * 3 = 27648 bytes.
                EXPECT_LT(copy.GetStream()->GetLength(), samples == drawing ? 300 : 7000) << profile;
            }
        }
    }
    // Scaled, it would take more. One bit a pixel is enough, though.
    const IsMarked isRing = [](int x, int y) { return x % 24 == 0 || (x * x + y * y) % 400 < 20; };
    const std::string rings = DrawPixels(96, 96, isRing, "\xFF\x10\x10", "\xF0\xFF\xF0");
    // On 36 points, which is half an inch, the 96 pixels amount to 192 dpi.
    CSaved fine(
        {Image(96, 96, 8, "/ColorSpace/DeviceRGB", rings)}, [](COptions& options) { options.SetProfile(3); },
        "36 0 0 36 0 0 cm /X Do");
    // Compares only the size and the depth; colour space and coding are left open.
    EXPECT_EQ(fine.Describe(fine.Get("X")).substr(0, 7), "96 96 1");
    // Plain data are allowed here, not asked for.
    CSaved saved({Image(96, 96, 8, "/ColorSpace/DeviceRGB", drawing)}, [](COptions& options) {
        options.continuousCompressions = BitOf(eComprRaw);
        options.forceCompressionTypes = true;
    });
    EXPECT_LT(saved.Get("X").GetStream()->GetLength(), 300);
}

// Also where that takes more than the image did.
TEST(ImagePass, ConvertsColorsWhateverThatCosts) {
    const IsMarked isLine = [](int x, int y) { return x % 24 == 0 || y % 24 == 5 || x == y; };
    const std::string rgb = DrawPixels(96, 96, isLine, "\xFF\x10\x10", "\xF0\xFF\xF0");
    const std::string cmyk = DrawPixels(96, 96, isLine, {"\x00\xFF\xFF\x00", 4}, {"\x10\x00\x10\x00", 4});
    // Index 0 is the line and index 1 the ground, as in the bits below. Together with the palette
    // they show the same two colours as the RGB samples.
    const std::string bytes = DrawPixels(96, 96, isLine, {'\0'}, "\1");
    const std::string bits = DrawBits(96, 96, isLine);
    // A tint of 0 gives no ink, and a tint of 1 gives full magenta and yellow. With one bit there
    // are just these two tints, so the converted image can hold them as a palette of two colours.
    const std::string ink =
        "[/Separation/Red/DeviceCMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 1 1 0]/N 1>>]";
    struct Case {
        std::int32_t conversion;
        int depth;
        std::string colors;
        std::string samples;
        std::string expected;
        std::string_view base = {}; // of a palette
    };
    const std::string palette = "[/Indexed/DeviceRGB 1<FF1010F0FFF0>]";
    const std::string grays = DrawPixels(96, 96, isLine, "\x33\x33\x33", "\xF0\xF0\xF0");
    for (const auto& [conversion, depth, colors, samples, expected, base] : std::vector<Case>{
             {eConvCMYK, 8, "/DeviceRGB", rgb, "96 96 8 DeviceCMYK FlateDecode"},
             {eConvGray, 8, "/DeviceRGB", rgb, "96 96 8 DeviceGray FlateDecode"},
             {eConvRGB, 8, "/DeviceCMYK", cmyk, "96 96 8 DeviceRGB FlateDecode"},
             {eConvRGB, 8, "[/Lab<</WhitePoint[.96 1 .82]>>]", rgb, "96 96 8 DeviceRGB FlateDecode"},
             {eConvCMYK, 8, palette, bytes, "96 96 8 Indexed FlateDecode", "DeviceCMYK"},
             {eConvGray, 1, palette, bits, "96 96 1 Indexed FlateDecode", "DeviceGray"},
             {eConvRGB, 1, ink, bits, "96 96 1 Indexed FlateDecode", "DeviceRGB"},
             // Gray fits everywhere, and so looks like the gray of the page.
             {eConvCMYK, 8, "/DeviceRGB", grays, "96 96 8 DeviceGray FlateDecode"},
             {eConvCMYK, 8, "/DeviceRGB", std::string(96 * 96 * 3, '3'), "96 96 8 DeviceGray FlateDecode"},
             {eConvCMYK, 1, "[/Indexed/DeviceRGB 1<000000FFFFFF>]", bits, "96 96 1 Indexed FlateDecode",
              "DeviceGray"},
             // Black ink only looks like one.
             {eConvCMYK, 8,
              "[/Separation/Black/DeviceRGB<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[.2 .2 .2]/N 1>>]",
              DrawPixels(96, 96, isLine, "\xFF", {'\0'}), "96 96 8 DeviceCMYK FlateDecode"},
             // Equal numbers of Lab are no gray.
             {eConvCMYK, 8, "[/Indexed[/ICCBased 6 0 R]1<333333F0F0F0>]", bytes,
              "96 96 8 Indexed FlateDecode", "DeviceCMYK"},
             // The samples of these mean something else, too.
             {eConvCMYK, 8, "/DeviceRGB/Decode[0 1 0 1 0 .9]", rgb, "96 96 8 DeviceRGB FlateDecode"},
             {eConvCMYK, 8, palette + "/Mask[1 1]", bytes, "96 96 8 Indexed FlateDecode", "DeviceRGB"},
         }) {
        const std::string image =
            Image(96, 96, depth, "/Filter/FlateDecode/ColorSpace" + colors, Encode(samples, "FlateDecode"));
        // Becomes object 6, to which only the case with /ICCBased 6 0 R refers. Its alternate
        // space says that the three components are Lab, where equal numbers don't make a gray.
        const std::string lab = SpellStream("/N 3/Alternate[/Lab<</WhitePoint[.96 1 .82]>>]", "a profile");
        for (const std::int32_t profile : {2, 4}) { // the latter has no compressions for such images
            // The init capture makes an ordinary variable of a structured binding, which lambdas
            // could not capture by name before C++20.
            CSaved saved({image, lab}, [&, conversion = conversion](COptions& options) {
                options.SetProfile(profile);
                // Without codings for one bit, the bitonal cases are expected in Flate too.
                options.bitonalCompressions = 0;
                options.colorConversion = conversion;
                // Switched off so that a gray result can only come from the conversion of colours,
                // not from the search for simpler ones.
                options.reduceColorComplexity = false;
                options.imageStratConserv = true;
            });
            const CObjectPtr copy = saved.Get("X");
            EXPECT_EQ(saved.Describe(copy), expected) << colors;
            // For a plain name such as /DeviceRGB there is no second element, and the empty name
            // matches the empty base of the case.
            EXPECT_EQ(copy["ColorSpace"][1].GetName(), base) << colors;
        }
    }
    // A row of 100 RGB pixels has 300 bytes, which gives the height. The conversion to CMYK is not
    // set here; it comes with the profile.
    const auto print = [](const std::string& rgbSamples) {
        CSaved saved({Image(100, static_cast<int>(rgbSamples.size() / 300), 8,
                            "/Filter/FlateDecode/ColorSpace/DeviceRGB", Encode(rgbSamples, "FlateDecode"))},
                     [](COptions& options) { options.SetProfile(2); });
        return saved.Describe(saved.Get("X"));
    };
    // Flate finds a repetition within 32 KB. With a fourth colour it is too far away.
    const std::string noise = Noise(100 * 100 * 3);
    // One copy of the noise is 30000 bytes in RGB, just within reach of Flate. In CMYK the same
    // pixels take 40000 bytes, so the previous copy is out of reach and JPEG wins.
    EXPECT_EQ(print(noise + noise + noise), "100 300 8 DeviceCMYK DCTDecode");
    // JPEG would save some percent, and blur the lines.
    const IsMarked isHatched = [&](int x, int y) { return isLine(x, y) || (x + y) % 7 == 0; };
    // Forty rows of noise favour JPEG, and the 200 rows of hatching below favour Flate. The result
    // has to be Flate, although the noise makes up part of the image.
    EXPECT_EQ(print(noise.substr(0, 100 * 40 * 3) +
                    DrawPixels(100, 200, isHatched, "\xFF\x10\x10", "\xF0\xFF\xF0")),
              "100 240 8 DeviceCMYK FlateDecode");
}

// The page writes the same numbers without a profile as well. They need no new data.
TEST(ImagePass, PicturesInInksLoseOnlyTheirProfile) {
    for (const std::string colors : {"[/ICCBased 6 0 R]", "[/Indexed[/ICCBased 6 0 R]1<000000FF00FF1000>]"}) {
        const bool isIndexed = colors.starts_with("[/Indexed");
        // One byte for each of the 64 * 64 pixels is enough with a palette; without one there are
        // four inks, hence 16384 bytes.
        const std::string data = Encode(isIndexed ? Noise(4096) : Noise(16384), "FlateDecode");
        const std::string image = Image(64, 64, 8, "/Filter/FlateDecode/ColorSpace" + colors, data);
        for (const std::int32_t conversion : {eConvCMYK, eConvNone}) {
            CSaved saved({image, SpellStream("/N 4", "a profile")}, [&](COptions& options) {
                options.optimizeResources = true;
                options.colorConversion = conversion;
            });
            const CObjectPtr space = saved.Get("X")["ColorSpace"];
            const CObjectPtr inks = isIndexed ? space[1] : space;
            // Without a conversion the profile must stay, as dropping it changes what the numbers
            // mean.
            EXPECT_EQ(inks.IsName("DeviceCMYK"), conversion == eConvCMYK) << colors;
            // Compares the stored bytes, not the samples, and so proves that nothing was decoded
            // and coded again.
            EXPECT_EQ(ReadText(saved.Get("X").GetStream()), data) << colors;
            if (isIndexed && conversion == eConvCMYK) {
                // The palette keeps its numbers as well. The length of 8 is given because the
                // bytes start with a zero, at which a plain literal would end.
                EXPECT_EQ(space[3].GetString().GetBytes(), std::string_view("\0\0\0\xFF\0\xFF\x10\0", 8));
            }
        }
    }
}

// Readers make different things of content with a mistake, so that it is copied.
TEST(ImagePass, ImagesKeepTheirColorsWithTheContentAroundThem) {
    const std::string image = Image(8, 8, 8, "/ColorSpace/DeviceRGB", Noise(192));
    // The operator re takes four numbers and gets one, which makes the content around it faulty
    // without touching the image.
    const std::string mistake = "5 re f ", draw = "72 0 0 72 0 0 cm /X Do";
    const struct {
        std::string page;
        std::string form;
        std::string_view expected;
    } cases[] = {
        {draw, "", "DeviceGray"},
        {mistake + draw, "", "DeviceRGB"},
        {mistake + draw, draw, "DeviceRGB"}, // nobody draws the form
        {mistake + "/Y Do", draw, "DeviceGray"},
        {"/Y Do", mistake + draw, "DeviceRGB"},
        {"/Y Do " + draw, mistake + draw, "DeviceGray"},
        {mistake + "/Y Do " + draw, draw, "DeviceGray"},
    };
    // The expected colours follow one rule: the image turns gray as soon as one content without a
    // mistake draws it, provided that content is itself shown. In the third case the form is fine
    // but not drawn, so RGB stays. In the last one the page has the mistake, and the form it draws
    // is enough.
    for (const auto& [page, form, expected] : cases) {
        // The form has its own resources, in which /X is the same object 5 as on the page.
        const std::string entries = "/Subtype/Form/BBox[0 0 72 72]/Resources<</XObject<</X 5 0 R>>>>";
        CSaved saved(
            {image, SpellStream(entries, form)},
            [](COptions& options) {
                options.SetProfile(1);
                options.colorConversion = eConvGray;
            },
            page);
        // If the page doesn't draw the image itself, its own /X may be gone, and the one in the
        // resources of the form is looked at.
        const CObjectPtr direct = saved.Get("X"), nested = saved.Get("Y")["Resources"]["XObject"]["X"];
        EXPECT_EQ((direct ? direct : nested)["ColorSpace"].GetName(), expected) << page << ", " << form;
    }
}

TEST(ImagePass, KeepsWhatItCantImproveOrDecode) {
    const auto allowAll = [](COptions& options) {
        options.SetProfile(3);
        options.colorConversion = eConvNone;
    };
    const std::string noise = Noise(300);
    for (const std::string& image : {
             Image(10, 10, 8, "/ColorSpace/DeviceRGB", "0123"), // cut short
             Image(10, 10, 8, "/ColorSpace/DeviceRGB/Filter/DCTDecode", noise),
             // No row begins so; the decoder makes a white one of it.
             Image(160, 1, 1, "/ColorSpace/DeviceGray/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 160>>",
                   "\x01\xFF\xFF\xFF"),
             Image(99999, 99999, 8, "/ColorSpace/DeviceRGB/Filter/FlateDecode", noise),
             Image(10, 10, 8, "/ColorSpace/Unknown", noise),
             Image(10, 10, 8, "/ColorSpace/DeviceRGB/SMaskInData 1", noise),
         }) {
        CSaved saved({image}, allowAll);
        // Cuts the data out of the spelled object, starting behind "stream" and its line feed,
        // which are 7 characters. The closing "endstream" is still attached, so the next line adds
        // it to the saved data before comparing.
        const std::string data = image.substr(image.find("stream\n") + 7);
        EXPECT_EQ(ReadText(saved.Get("X").GetStream()) + "\nendstream", data);
    }
}

// The first one claims more samples than a small file may hold.
TEST(ImagePass, PassesOverImagesThatCostTooMuch) {
    const std::string gray = "/ColorSpace/DeviceGray";
    // Goes without Optimize, because it needs a handler of its own that records the warning for
    // GetLastCode below.
    BSE::CAPIErrorHandler errors;
    errors.SetReportLevel(BSE::ReportLevel::RecordOnly);
    COptimizer optimizer(&errors);
    optimizer.GetOptions().SetProfile(1);
    EXPECT_TRUE(optimizer.Open(MakePage(
        {Image(20000, 20000, 8, gray, std::string(100, 'x')), Image(64, 64, 8, gray, std::string(4096, 'x'))},
        "72 0 0 72 0 0 cm /X Do /Y Do", "")));
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    EXPECT_TRUE(optimizer.SaveAs(output));
    EXPECT_EQ(errors.GetLastCode(), PDF_OPT_W_TOOCOSTLY);
    CSaved saved(output);
    EXPECT_EQ(saved.Get("X")["Width"].GetInteger(), 20000);
    // The second image has a single colour and shrinks to one pixel. This shows that the pass went
    // on after it had left the first one alone.
    EXPECT_EQ(saved.Get("Y")["Width"].GetInteger(), 1);
}

TEST(ImagePass, UsesNoMoreColorsAndBitsThanThereAre) {
    std::string blackAndWhite(300, '\xFF');
    // A row has 30 bytes, so the 60 black ones are the second and the third row.
    blackAndWhite.replace(30, 60, 60, '\0');
    std::string grays;
    // Three equal components for each pixel, counting from 0 to 99. With a hundred grays, one bit
    // is not enough, but RGB is more than needed.
    for (int i = 0; i < 300; ++i) grays += static_cast<char>(i / 3);
    struct Case {
        std::string colors;
        std::string samples;
        std::string expected;
    };
    for (const auto& [colors, samples, expected] : std::vector<Case>{
             {"/DeviceRGB", std::string(300, 'x'), "1 1 8 DeviceRGB "},
             {"/DeviceCMYK", std::string(400, 'x'), "1 1 8 DeviceRGB "},
             {"/DeviceRGB", blackAndWhite, "10 10 1 DeviceGray CCITTFaxDecode"},
             {"/DeviceRGB", grays, "10 10 8 DeviceGray FlateDecode"},
         }) {
        CSaved saved({Image(10, 10, 8, "/ColorSpace" + colors, samples)}, [](COptions& options) {
            options.reduceColorComplexity = true;
            options.colorConversion = eConvRGB;
            options.bitonalCompressions = BitOf(eComprGroup4);
            options.continuousCompressions = BitOf(eComprFlate);
            options.forceRecompression = true; // Flate alone would do for such small ones
        });
        EXPECT_EQ(saved.Describe(saved.Get("X")), expected);
    }
}

TEST(ImagePass, SoftMasksBecomeStencilsWhereThatLooksTheSame) {
    // The upper half of the mask gets the second value and the lower half the first. So mask(0,
    // '\xFF') is opaque at the top and transparent below.
    const auto mask = [](char first, char second, const std::string& entries = "") {
        std::string samples(64, first);
        samples.replace(0, 32, 32, second);
        return Image(8, 8, 8, "/ColorSpace/DeviceGray" + entries, samples);
    };
    const auto image = [](const std::string& entries) {
        return Image(8, 8, 8, "/ColorSpace/DeviceGray" + entries, Noise(64));
    };
    const std::string draw = "72 0 0 72 0 0 cm /X Do /Y Do";
    // A soft mask can become a stencil if it holds only full and no opacity, at any depth and also
    // with Decode inverted. Half opacity needs the soft mask, and a mask that is opaque throughout
    // can be dropped. One that hides the whole image stays, and so does a stencil in the place of
    // a soft mask.
    for (const auto& [softMask, expected] : std::vector<std::pair<std::string, std::string>>{
             {mask(0, '\xFF'), "stencil"},
             {Image(8, 64, 1, "/ColorSpace/DeviceGray", std::string(32, '\xFF') + std::string(32, 0)),
              "stencil"},
             {Image(8, 64, 1, "/ColorSpace/DeviceGray/Decode[1 0]",
                    std::string(32, 0) + std::string(32, '\xFF')),
              "stencil"},
             {mask(0, '\x80'), "soft mask"},
             {mask('\xFF', '\xFF'), "none"},
             {mask(0, 0), "soft mask"},
             {Image(8, 64, 1, "/ImageMask true", std::string(32, 0) + std::string(32, '\xFF')), "soft mask"},
         }) {
        CSaved saved({image("/SMask 7 0 R/Mask[0 0]"), image("/Intent/Perceptual/SMask 7 0 R"), softMask},
                     Reduce(), draw);
        const CObjectPtr x = saved.Get("X");
        EXPECT_EQ(x["SMask"] ? "soft mask" : x["Mask"] ? "stencil" : "none", expected);
        // Both images refer to the same soft mask and must end up with equal masks. The colour key
        // of /X has to vanish as well, since a soft mask overrides it.
        EXPECT_EQ(x["Mask"], saved.Get("Y")["Mask"]);
        if (expected != "stencil") continue;
        EXPECT_TRUE(x["Mask"]["ImageMask"].GetBoolean());
        const std::string stencil = saved.GetSamples(x["Mask"]);
        // In a stencil 0 paints, so the opaque upper half has to be zeros. The halves are measured
        // on the stencil itself, because the masks differ in size.
        EXPECT_EQ(stencil, std::string(stencil.size() / 2, 0) + std::string(stencil.size() / 2, '\xFF'));
    }
    // Readers pass over the other one, whether anything else is asked for or not.
    CSaved both(
        {image("/SMask 7 0 R/Mask 8 0 R"), image(""), mask(0, '\x80'), mask(0, 0)}, [](COptions&) {}, draw);
    EXPECT_TRUE(both.Get("X")["SMask"]);
    EXPECT_FALSE(both.Get("X")["Mask"]);

    // With Matte the colours of the image are already blended with that of the matte, and a reader
    // needs the array to undo this. A stencil has no place for it, so even full and no opacity
    // must remain a soft mask.
    const std::vector<std::string> matted{image("/SMask 7 0 R"), image("/SMask 7 0 R"),
                                          mask(0, '\xFF', "/Matte[0]")};
    EXPECT_EQ(CSaved(matted, Reduce(), draw).Get("X")["SMask"]["Matte"].GetSize(), 1);
    // Some readers would show it.
    EXPECT_FALSE(CSaved(matted, Force(eComprJPEG2000), draw).Get("X")["Filter"].IsName("JPXDecode"));
}

TEST(ImagePass, CropsToWhatThePagesShow) {
    const std::string image = Image(64, 64, 8, "/ColorSpace/DeviceGray", Noise(4096));
    const auto crop = [](COptions& options) {
        options.clipImages = true;
        options.continuousCompressions = BitOf(eComprFlate);
    };
    // The clip shows a quarter of the width and half of the height. Of 64 by 64 pixels that leaves
    // 64 * 18 / 72 = 16 columns and 64 * 36 / 72 = 32 rows.
    const std::string place = "0 0 18 36 re W n 72 0 0 72 0 0 cm /X Do";
    CSaved saved({image}, crop, place);
    EXPECT_EQ(saved.Describe(saved.Get("X")), "16 32 8 DeviceGray FlateDecode");
    // The matrix shrinks the unit square to the part that was kept. Without it the cropped image
    // would be stretched over the place of the whole one.
    EXPECT_NE(saved.GetContent().find(".25 0 0 .5 0 0 cm"), std::string::npos) << saved.GetContent();

    const std::string form = SpellStream("/Subtype/Form/BBox[0 0 72 72]", "72 0 0 72 0 0 cm /X Do");
    // The page shows a part and the form shows the whole image. Both share the object, so nothing
    // may be cut off.
    CSaved copied({image, form}, crop, "q " + place + " Q /Y Do");
    EXPECT_EQ(copied.Describe(copied.Get("X")), "64 64 8 DeviceGray ");

    // These entries describe or replace the image as a whole, and would no longer fit a part of
    // it.
    for (const std::string whole : {"/Measure<<>>", "/PtData<<>>", "/Alternates[<<>>]", "/OPI<<>>"}) {
        CSaved described({Image(64, 64, 8, "/ColorSpace/DeviceGray" + whole, Noise(4096))}, crop, place);
        EXPECT_EQ(described.Get("X")["Width"].GetInteger(), 64) << whole;
    }
    // Once the alternates are stripped, nothing stands in the way of cropping any more.
    const auto cropAndStrip = [&](COptions& options) {
        crop(options);
        options.strip = eStripAlternates;
    };
    CSaved alone({Image(64, 64, 8, "/ColorSpace/DeviceGray/Alternates[<<>>]", Noise(4096))}, cropAndStrip,
                 place);
    EXPECT_EQ(alone.Get("X")["Width"].GetInteger(), 16);

    // Some readers ask the data for their size, so it can't be said that nothing is to be seen.
    CSaved sizeless({SpellStream("/Subtype/Image/Filter/JPXDecode", "")}, crop);
    EXPECT_NE(sizeless.GetContent().find("/X Do"), std::string::npos);
}

TEST(ImagePass, ScalesDownWhatIsAboveTheThreshold) {
    struct Case {
        double threshold;
        double resolution;
        std::string expected;
    };
    // On the page of one inch the image has 64 dpi across but only 32 down. A threshold of 65
    // isn't reached, and 64 is. A direction that is already as coarse as the target is left alone:
    // for 32 dpi the width is halved and the height stays, and for 16 dpi both shrink to 16.
    for (const auto& [threshold, resolution, expected] : std::vector<Case>{
             {-1, 10, "64 32 8 DeviceGray"},
             {65, 10, "64 32 8 DeviceGray"},
             {64, 32, "32 32 8 DeviceGray"},
             {64, 16, "16 16 8 DeviceGray"},
         }) {
        CSaved saved({Image(64, 32, 8, "/ColorSpace/DeviceGray", Noise(2048))},
                     [threshold = threshold, resolution = resolution](COptions& options) {
                         options.monochromeThresholdDPI = threshold;
                         options.monochromeResolutionDPI = resolution;
                         options.continuousCompressions = BitOf(eComprFlate);
                     });
        EXPECT_TRUE(saved.Describe(saved.Get("X")).starts_with(expected)) << threshold;
    }
}

// From 600 to 200 dpi, where a millimetre is 24 pixels and a box has 3 on a side.
TEST(ImagePass, ScalesBlackAndWhiteOnlyWhereLettersStrokesAndTonesStay) {
    // A filled rectangle that includes its left and top edge but not the right and bottom ones.
    const auto bar = [](int left, int top, int width, int height) -> IsMarked {
        return [=](int x, int y) { return x >= left && x < left + width && y >= top && y < top + height; };
    };
    // Marks three of the nine pixels in a box, one in each row and column. A box has no way to
    // show a third of black, except by dithering.
    const IsMarked gray = [](int x, int y) { return (x + 2 * y) % 3 == 0; };
    // A frame of 24 by 36 pixels with strokes 6 wide. The opening is a gap in the right stroke:
    // one white row of a box's three disappears, two of them stay white.
    const auto letter = [&](IsMarked opening) -> IsMarked {
        // Captures by value, because the returned function is called after letter has returned and
        // its parameter is gone.
        return [=](int x, int y) {
            return bar(90, 90, 24, 36)(x, y) && !bar(96, 96, 12, 24)(x, y) && !opening(x, y);
        };
    };
    struct Case {
        std::string name;
        IsMarked isMarked;
        bool isScaled;
        std::int32_t dithering = eDitherNone;
    };
    // Where a shape lies on the grid of boxes decides. A bar over rows 92 and 93 gives one row
    // each to the boxes 90 to 92 and 93 to 95 and would vanish from both. On rows 90 and 91 it
    // fills two thirds of one box and survives.
    for (const Case& item : std::vector<Case>{
             {"a minus sign between two boxes", bar(90, 92, 24, 2), false},
             {"the same within a box", bar(90, 90, 24, 2), true},
             {"upright at the last column", bar(599, 576, 1, 24), false},
             {"slanting", [](int x, int y) { return x + y == 99 && x > 40 && x < 60; }, false},
             {"between two stems",
              [&](int x, int y) { return bar(90, 91, 24, 1)(x, y) || (x / 6 == 14 || x / 6 == 19); }, false},
             {"across a stem", [&](int x, int y) { return bar(81, 91, 24, 1)(x, y) || x / 6 == 15; }, false},
             {"through bold letters", [&](int x, int y) { return x < 96 && (y == 91 || x % 36 < 24); },
              false},
             {"white, across a white stem in a black bar",
              [&](int x, int y) { return x < 210 && !bar(81, 91, 24, 1)(x, y) && x / 6 != 15; }, false},
             {"gaps between bold letters",
              [&](int x, int y) { return bar(90, 90, 90, 18)(x, y) && x % 18 != 10; }, true},
             {"pinholes", [](int x, int y) { return x < 210 && (x % 41 >= 4 || y % 37 != 0); }, true},
             {"a letter whose opening closes", letter(bar(108, 109, 6, 1)), false},
             {"one that stays open", letter(bar(108, 108, 6, 2)), true},
             {"dotted", [](int x, int y) { return y == 91 && x % 3 == 0; }, false},
             {"dashed", [](int x, int y) { return y == 91 && x % 24 < 12; }, false},
             {"white in a black bar", [](int x, int y) { return x < 90 && y != 91; }, false},
             {"a dot where four boxes meet", bar(91, 91, 4, 4), false},
             {"white on black", [&](int x, int y) { return x < 210 && !bar(91, 91, 4, 4)(x, y); }, false},
             {"dust", [](int x, int y) { return x % 41 < 4 && y % 37 == 0; }, true},
             {"a disc", [](int x, int y) { return std::hypot(x - 300, y - 300) < 200; }, true},
             {"dots that shrink", [](int x, int y) { return x % 6 < 4 && y % 6 < 4; }, false},
             {"a light shade", [](int x, int y) { return x % 6 == 0 && y % 6 == 0; }, false},
             {"gray", gray, false},
             {"gray, dithered again", gray, true, eDitherFloydSteinberg},
             {"a hairline that dithering loses", [](int x, int y) { return x + y == 99; }, false,
              eDitherFloydSteinberg},
         }) {
        const std::string bits = DrawBits(600, 600, item.isMarked);
        const std::string bytes = DrawPixels(600, 600, item.isMarked, {'\0'}, "\xFF");
        // The same pixels come with black and white exchanged by Decode, with a palette, as a
        // stencil and with 8 bits. The decision must not depend on how they are stored.
        for (const std::string& image :
             {Image(600, 600, 1, "/ColorSpace/DeviceGray/Decode[1 0]", bits),
              Image(600, 600, 1, "/ColorSpace[/Indexed/DeviceRGB 1<000000FFFFFF>]", bits),
              Image(600, 600, 1, "/ImageMask true", bits),
              Image(600, 600, 8, "/ColorSpace/DeviceGray", bytes)}) {
            CSaved saved({image}, [&](COptions& options) {
                ScaleUncoded(options);
                options.ditheringMode = item.dithering;
            });
            // An image that would lose something keeps all its 600 columns; there is nothing
            // between that and the target of 200.
            EXPECT_EQ(saved.Get("X")["Width"].GetInteger(), item.isScaled ? 200 : 600) << item.name;
        }
    }
}

TEST(ImagePass, MeasuresStrokesByTheResolutionOfTheirDirection) {
    // The image has 1200 dpi across and 300 down, and the stroke runs downwards. Its 13 rows are
    // therefore 1.1 millimetres and have to be kept, while 4 rows are a third of a millimetre and
    // count as dust. Measured by 1200 dpi, the longer one would be short as well.
    for (const auto& [length, width] : {std::pair{13, 1200}, {4, 200}}) {
        const std::string bits =
            DrawBits(1200, 300, [length = length](int x, int y) { return x == 92 && y < length; });
        CSaved saved({Image(1200, 300, 1, "/ImageMask true", bits)}, ScaleUncoded);
        EXPECT_EQ(saved.Get("X")["Width"].GetInteger(), width);
    }
}

// These would take hours if each row were compared with all before it, or with the whole width of a mask.
TEST(ImagePass, ScalesImagesOfExtremeShapes) {
    constexpr int kLong = 2000000;
    const std::string gray = "/ColorSpace/DeviceGray";
    // The byte 0xEF leaves one black column that runs through two million rows. Drawn one point
    // wide, the 8 columns have 576 dpi, but scaling would lose the line, so the height must stay.
    CSaved line({Image(8, kLong, 1, gray, std::string(kLong, '\xEF'))}, ScaleUncoded, "1 0 0 2 0 0 cm /X Do");
    EXPECT_EQ(line.Get("X")["Height"].GetInteger(), kLong);
    const std::string noise = Noise(2 * kLong);
    // Image and mask are extreme in opposite directions: 2 columns by two million rows, and the
    // reverse.
    CSaved masked({Image(2, kLong, 8, gray + "/SMask 6 0 R", noise), Image(kLong, 2, 8, gray, noise)},
                  ScaleUncoded);
    EXPECT_EQ(masked.Get("X")["Height"].GetInteger(), 150);
}

TEST(ImagePass, KeepsTheResolutionOfBarCodes) {
    const std::string noise = Noise(100);
    // A bar or gap is 4 pixels wide, and its colour depends on x alone. The 400 columns use up the
    // 100 bytes of noise exactly.
    const IsMarked isBar = [&](int x, int) { return noise[static_cast<std::size_t>(x / 4)] % 2 == 0; };
    const std::string blue = DrawPixels(400, 300, isBar, "\x10\x20\x80", "\xFF\xFF\xF0");
    const std::string bits = DrawBits(400, 300, isBar);
    const auto smallest = [](COptions& options) { options.SetProfile(3); };
    CSaved black({Image(400, 300, 1, "/ColorSpace/DeviceGray", bits)}, smallest);
    EXPECT_EQ(black.GetSamples(black.Get("X")), bits);
    EXPECT_TRUE(black.Get("X")["Filter"]);

    CSaved colored({Image(400, 300, 8, "/ColorSpace/DeviceRGB", blue)}, smallest);
    CImage image(colored.Get("X"), colored.GetDocument().GetColorSpaces());
    // The two colours may have been stored as a palette. Going back to its base space gives RGB
    // samples that can be compared with the input.
    ASSERT_TRUE(image.ConvertToBaseColorSpace());
    // Compared inside EXPECT_TRUE, so that a failure doesn't print 360000 bytes twice.
    EXPECT_TRUE(ReadText(image.GetSampleStream()) == blue);
}

TEST(ImagePass, ScalingLeavesOutWhatAMaskHides) {
    // Its edges run through boxes.
    const auto shape = [](int size, bool isInside) -> IsMarked {
        // The coordinates are first brought to a grid of 600, so that masks of any size have the
        // same shape. Scaling to 150 dpi makes boxes of 4 pixels, and neither 202 nor 302 is a
        // multiple of 4.
        return [=](int x, int y) { return (x * 600 / size < 202 && y * 600 / size >= 302) == isInside; };
    };
    const auto soft = [&](int size, char opacity) {
        return Image(size, size, 8, "/ColorSpace/DeviceGray",
                     DrawPixels(size, size, shape(size, true), {opacity}, {'\0'}));
    };
    // In a stencil 0 lets the image show and Decode[1 0] reverses that. An outside of zeros with
    // the inverted Decode thus shows the same part as an inside of zeros without it.
    const auto stencil = [&](const std::string& entries, bool isInside) {
        return Image(600, 600, 1, "/ImageMask true" + entries, DrawBits(600, 600, shape(600, isInside)));
    };
    const std::string yellow = "\xF0\xC8\x10";
    // What the mask hides is black. Any of it that gets into a box at the edge would darken the
    // yellow.
    const std::string samples = DrawPixels(600, 600, shape(600, true), yellow, std::string(3, 0));
    const auto scale = [&](const std::string& key, const std::string& mask) {
        CSaved saved({Image(600, 600, 8, "/ColorSpace/DeviceRGB" + key + " 6 0 R", samples), mask},
                     [](COptions& options) {
                         ScaleUncoded(options);
                         options.bitonalCompressions = 0;
                     });
        return saved.GetSamples(saved.Get("X"));
    };
    // Readers and lossy codings mix neighbours, so the hidden ones have to be yellow too.
    const std::string allYellow = DrawPixels(150, 150, shape(150, true), yellow, yellow);
    for (const auto& [key, mask] : std::vector<std::pair<std::string, std::string>>{
             {"/SMask", soft(600, '\xC0')},
             {"/SMask", soft(600, '\xFF')}, // becomes a stencil
             {"/SMask", soft(300, '\xC0')},
             {"/SMask", soft(1200, '\xC0')},
             {"/Mask", stencil("", true)},
             {"/Mask", stencil("/Decode[1 0]", false)},
         })
        EXPECT_TRUE(scale(key, mask) == allYellow) << mask.substr(0, 90);
    // Readers blur so coarse a mask that they show what lies beside its edges.
    EXPECT_TRUE(scale("/SMask", soft(6, '\xC0')).starts_with(std::string(3, 0)));
}

TEST(ImagePass, UsesOnlyCodingsThatTheClaimsAllow) {
    const struct {
        std::string claim;
        Compression compression;
        std::string_view filter;
        std::uint32_t strip = 0;
    } cases[] = {
        {"a:part='1' a:conformance='B'", eComprJPEG2000, "FlateDecode"},
        {"x:GTS_PDFXVersion='PDF/X-1:2001'", eComprJPEG2000, "FlateDecode"},
        {"x:GTS_PDFXVersion='PDF/X-1:2001'", eComprJPEG2000, "JPXDecode", eStripOutputIntents},
        {"x:GTS_PDFXVersion='PDF/X-3:2003'", eComprJBIG2, "FlateDecode"},
        {"x:GTS_PDFXVersion='PDF/X-4'", eComprJPEG2000, "JPXDecode"},
        {"x:GTS_PDFXVersion='PDF/X-4'", eComprLZW, "FlateDecode"},
    };
    // The claim stands in the metadata, to which the catalog refers as object 6. Once the output
    // intents are stripped, the claim of PDF/X-1 no longer rules out JPEG 2000.
    for (const auto& test : cases) {
        const std::string metadata = SpellPacket("xmlns:a='http://www.aiim.org/pdfa/ns/id/' "
                                                 "xmlns:x='http://www.npes.org/pdfx/ns/id/' " +
                                                 test.claim);
        // JPEG 2000 gets a smooth RGB image; the other codings get one bit a pixel, which is 64 *
        // 64 / 8 = 512 bytes.
        const std::string image = test.compression == eComprJPEG2000
                                      ? Image(64, 64, 8, "/ColorSpace/DeviceRGB", Waves(64, 64, 3))
                                      : Image(64, 64, 1, "/ColorSpace/DeviceGray", Noise(512));
        const auto setOptions = [&](COptions& options) {
            Force(test.compression)(options);
            options.strip = test.strip;
        };
        CSaved saved({image, metadata}, setOptions, "72 0 0 72 0 0 cm /X Do", "/Metadata 6 0 R");
        EXPECT_EQ(saved.Get("X")["Filter"].GetName(), test.filter) << test.claim;
    }
}

// Named in the dictionary, they would need an output intent in PDF/A.
TEST(ImagePass, Jpeg2000DataTellTheirColorsWhereTheClaimNeedsThat) {
    CSaved coded({Image(64, 64, 8, "/ColorSpace/DeviceRGB", Waves(64, 64, 3))}, Force(eComprJPEG2000));
    // These data are the input of all the cases below. The dictionary around them names no colour
    // space, so only the data tell which colours they hold.
    const std::string data = ReadText(coded.Get("X").GetStream());
    const std::string claim = SpellClaim("2");
    // The intent is the four characters by which an ICC profile names its colour space, hence the
    // blank in "RGB ".
    const struct {
        std::string metadata;
        std::string_view intent; // whose colours it describes
        bool isCodedAnew;
        std::int32_t conversion = eConvNone;
        std::string entries = {};
    } cases[] = {
        {SpellPacket(""), "", true},
        {claim, "", false},
        {claim, "CMYK", false},
        {claim, "RGB ", true},
        {claim, "CMYK", true, eConvGray},
        {claim, "CMYK", false, eConvGray, "/Mask[0 9 0 9 0 9]"}, // which counts in the colours as they are
    };
    for (const auto& test : cases) {
        const std::string image =
            SpellStream("/Subtype/Image/Width 64/Height 64/Filter/JPXDecode" + test.entries, data);
        const auto setOptions = [&](COptions& options) {
            Force(eComprFlate)(options);
            options.optimizeResources = true;
            options.colorConversion = test.conversion;
        };
        CSaved saved({image, test.metadata, SpellStream("", SpellProfileHead(test.intent))}, setOptions,
                     "72 0 0 72 0 0 cm /X Do",
                     "/Metadata 6 0 R/OutputIntents[<</S/GTS_PDFA1/DestOutputProfile 7 0 R>>]");
        // Flate data can't tell their colours, so a ColorSpace in the dictionary shows that the
        // image was coded anew. Under the claim this needs an intent of RGB, or gray, which goes
        // with CMYK too. A colour key prevents the change to gray and with it the new coding.
        EXPECT_EQ(saved.Get("X")["ColorSpace"] != nullptr, test.isCodedAnew) << test.intent << test.entries;
    }
}

TEST(ImagePass, PalettesDontTurnIntoPhotographs) {
    for (const std::string base : {"/DeviceRGB", "/DeviceCMYK"}) {
        // The sixteen bytes make four entries of CMYK; as RGB the four entries take the first
        // twelve.
        const std::string palette = "[/Indexed" + base + " 3<00112233445566778899AABBCCDDEEFF>]";
        std::string samples;
        // Runs of seven equal indexes, counting from 0 to 3 again and again. Such data suit Flate
        // well.
        for (int i = 0; i < 4096; ++i) samples += static_cast<char>(i / 7 % 4);
        CSaved saved({Image(64, 64, 8, "/ColorSpace" + palette, samples)}, [](COptions& options) {
            options.SetProfile(1);
            options.colorConversion = eConvRGB;
        });
        EXPECT_TRUE(saved.Describe(saved.Get("X")).ends_with("FlateDecode")) << base;
    }
}

TEST(ImagePass, IndexesInJpegBecomeTheirColors) {
    // The decoded gray values serve as indexes into a palette below. Quality 100 keeps them close
    // to the waves, and without a second filter the stream can be pasted as plain DCTDecode data.
    CSaved gray({Image(128, 128, 8, "/ColorSpace/DeviceGray", Waves(128, 128, 1))}, [](COptions& options) {
        Force(eComprJPEG)(options);
        options.imageQuality = 100;
        options.jpegOuterCompression = eComprUnknown;
    });
    const std::string jpeg = ReadText(gray.Get("X").GetStream());
    std::string colors;
    // The colours change little from one entry to the next, so an index that is slightly off still
    // gives nearly the right colour.
    for (int i = 0; i < 256; ++i)
        for (const int component : {i, 128, 255 - i / 2}) colors += static_cast<char>(component);
    const std::string image =
        Image(128, 128, 8, "/Filter/DCTDecode/ColorSpace[/Indexed/DeviceRGB 255 6 0 R]", jpeg);
    const std::vector<std::string> objects = {image, SpellStream("", colors)};

    CSaved copied(objects, [](COptions&) {});
    CSaved saved(objects, [](COptions& options) {
        // Flate is allowed for the indexes, yet the image is expected in JPEG, with three
        // components in place of the palette.
        options.indexedCompressions = kKeepCompression | BitOf(eComprFlate);
        options.imageQuality = 75;
    });
    ASSERT_EQ(saved.Describe(saved.Get("X")), "128 128 8 DeviceRGB DCTDecode");
    EXPECT_LT(ReadText(saved.Get("X").GetStream()).size(), jpeg.size() * 3 / 4);
    const std::string indexes = copied.GetSamples(copied.Get("X"));
    const std::string after = saved.GetSamples(saved.Get("X"));
    ASSERT_EQ(after.size(), 3 * indexes.size());
    int worst = 0;
    for (std::size_t i = 0; i < after.size(); ++i) {
        // Each index has become three samples. Sample 7 belongs to pixel 2 and is compared with
        // component 1 of that pixel's palette entry.
        const auto index = static_cast<unsigned char>(indexes[i / 3]);
        worst = std::max(worst, std::abs(static_cast<unsigned char>(colors[3u * index + i % 3]) -
                                         static_cast<unsigned char>(after[i])));
    }
    EXPECT_LE(worst, 12);
}

// Their palette only makes them hard to code.
TEST(ImagePass, PhotographsLoseTheirPaletteWithTheirColors) {
    std::string samples = Waves(128, 128, 1);
    const std::string noise = Noise(samples.size());
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] ^= noise[i] & 7;
    CSaved gray({Image(128, 128, 8, "/ColorSpace/DeviceGray", samples)}, [](COptions& options) {
        Force(eComprJPEG2000)(options);
        options.imageQuality = 100;
    });
    std::string ramp;
    // An even ramp in CMYK, from 255, 200, 0, 0 at index 0 to 0, 0, 31, 0 at index 255.
    // Neighbouring indexes stay neighbouring colours, as in a photograph.
    for (int i = 0; i < 256; ++i)
        for (const int ink : {255 - i, 200 - i * 200 / 255, i / 8, 0}) ramp += static_cast<char>(ink);
    const std::string image =
        Image(128, 128, 8, "/Filter/JPXDecode/ColorSpace[/Indexed/DeviceCMYK 255<" + SpellHex(ramp) + "]",
              ReadText(gray.Get("X").GetStream()));
    CSaved saved({image}, [](COptions& options) { options.SetProfile(1); });
    EXPECT_EQ(saved.Describe(saved.Get("X")), "128 128 8 DeviceRGB JPXDecode");
}

TEST(ImagePass, WhatImagesShareIsConvertedOnce) {
    const std::string palette = "[/Indexed/DeviceRGB 3<FF000000FF000000FFFFFF00>]";
    // Twelve bytes for four RGB entries. None of them is zero, so the literal isn't cut short.
    const std::string colors = SpellStream("", "\xFF\x10\x10\x10\xFF\x10\x10\x10\xFF\xFF\xFF\x10");
    const std::string matted = Image(8, 8, 8, "/ColorSpace/DeviceGray/Matte[1 0 0]", Noise(64));
    const struct {
        std::string entries;
        std::string shared;
        std::string_view key;
        bool isShared;
    } cases[] = {
        {"/ColorSpace 7 0 R", palette, "ColorSpace", true},
        {"/ColorSpace[/Indexed/DeviceRGB 3 7 0 R]", colors, "ColorSpace", true},
        {"/ColorSpace" + palette, "null", "ColorSpace", false},
        {"/ColorSpace/DeviceRGB/SMask 7 0 R", matted, "SMask", true},
    };
    // In three cases both images refer to object 7, and the converted object has to be shared
    // again. In the third one each has its palette in its own dictionary and object 7 is null, so
    // there is nothing to share.
    for (const auto& [entries, shared, key, isShared] : cases) {
        std::string indexes = Noise(192);
        // Keeps the indexes within the four entries of the palettes.
        for (char& index : indexes) index &= 3;
        const std::string image = Image(8, 8, 8, entries, indexes);
        // The same samples in reverse order make the second image differ from the first, while
        // what they share stays the same.
        const std::string other = Image(8, 8, 8, entries, {indexes.rbegin(), indexes.rend()});
        CSaved saved(
            {image, other, shared},
            [](COptions& options) {
                options.SetProfile(1);
                options.colorConversion = eConvGray;
            },
            "72 0 0 72 0 0 cm /X Do /Y Do");
        const CObjectPtr first = saved.Get("X")[key], second = saved.Get("Y")[key];
        // Objects that are written in place have the number 0. Without the first condition two of
        // them would pass for one shared object.
        EXPECT_EQ(first.GetObjNumber() != 0 && first.GetObjNumber() == second.GetObjNumber(), isShared)
            << entries;
        // Gray shows in the base of the palette, or in a matte that went from three numbers to
        // one.
        EXPECT_TRUE(first[1].IsName("DeviceGray") || first["Matte"].GetSize() == 1) << entries;
    }
}

TEST(ImagePass, ReadsEncryptedImages) {
    CProtection protection;
    // Only the owner gets a password, so the file can be opened again below without one.
    protection.ownerPassword = CTextString(u"owner");
    const std::string image = Image(64, 64, 8, "/ColorSpace/DeviceGray", Waves(64, 64, 1));
    const CMemory input = MakePage({image}, "72 0 0 72 0 0 cm /X Do", "");
    const CMemory encrypted = Optimize(
        input, [](COptions&) {}, protection);
    // The second pass changes the coding, for which it has to decrypt and decode the samples, not
    // just copy them.
    CSaved saved(
        Optimize(encrypted, [](COptions& options) { options.continuousCompressions = BitOf(eComprFlate); }));
    EXPECT_EQ(saved.Describe(saved.Get("X")), "64 64 8 DeviceGray FlateDecode");
}

TEST(ImagePass, RemovesImages) {
    CSaved saved({Image(8, 8, 8, "/ColorSpace/DeviceGray", Noise(64))},
                 [](COptions& options) { options.removeImages = true; });
    // An empty form takes the place of the image under the same name, so that the /X Do in the
    // content still finds an object and draws nothing.
    EXPECT_TRUE(saved.Get("X")["Subtype"].IsName("Form"));
    EXPECT_EQ(ReadText(saved.Get("X").GetStream()), "");
}
