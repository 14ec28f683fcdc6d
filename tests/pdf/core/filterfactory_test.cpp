/*
 * Runs data through the encoders and decoders of the filter factory and checks that they come
 * back, exactly or within a tolerance for JPEG. Encode and Decode do this in memory, with
 * parameters and image dictionaries parsed from text. Tests that need references between objects,
 * or a limit on the cost of decoding, open a whole file spelled in memory. The last test reads
 * colour space descriptions, on which the image filters depend.
 */
#include "pdf/core/filterfactory.h"

#include "base/errorcodes.h"
#include "pdf/core/imageinfo.h"
#include "pdf/core/parser.h"
#include "pdf/core/streamobject.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

using namespace PDF;

namespace {

// The scanner must hold the first token before ParseObject is called.
CObjectPtr Parse(std::string_view text) {
    CParser parser(nullptr, BSE::MakeObject<BSE::CBufferedInputStream>(MakeMemory(text)));
    parser.GetScanner().GetToken();
    return parser.ParseObject();
}

std::string Decode(std::string_view data, std::string_view filter, const CObjectPtr& holder,
                   const CObjectPtr& parameters) {
    // When the factory makes no decoder, ReadText turns the missing stream into "(none)", the same
    // word that Encode uses.
    return ReadText(CreateDecodeFilter(MakeMemory(data), filter, holder, parameters));
}

// "(none)" when there is no such encoder.
std::string Encode(std::string_view data, std::string_view filter, const CObjectPtr& holder,
                   CObjectPtr& parameters) {
    const auto target = BSE::MakeObject<BSE::CMemoryStream>();
    // The parameters go both ways: they say what is wanted, and afterwards they hold what a
    // decoder has to be told, which may be nothing.
    const BSE::CByteStreamPtr encoder = CreateEncodeFilter(target, filter, holder, parameters);
    if (!encoder) return "(none)";
    EXPECT_TRUE(encoder->WriteAll(reinterpret_cast<const unsigned char*>(data.data()), data.size()));
    // Encoders may hold data back until the end, so the target is complete only after Finish.
    EXPECT_TRUE(encoder->Finish()) << filter;
    return ReadText(target);
}

int GetLargestDifference(std::string_view a, std::string_view b) {
    // Bytes differ by 255 at most, so 256 fails any tolerance used here.
    if (a.size() != b.size()) return 256;
    int largest = 0;
    for (std::size_t i = 0; i < a.size(); ++i)
        largest =
            std::max(largest, std::abs(static_cast<unsigned char>(a[i]) - static_cast<unsigned char>(b[i])));
    // The bytes were compared as unsigned because char may be signed: 0x80 and 0x7F would then be
    // 255 apart instead of 1.
    return largest;
}

} // namespace

TEST(FilterFactory, EncodersAndDecodersFitEachOther) {
    const std::string plain = "plain data, plain data, plain data";
    for (const char* name : {"ASCIIHexDecode", "AHx", "ASCII85Decode", "A85", "RunLengthDecode", "RL",
                             "LZWDecode", "LZW", "FlateDecode", "Fl"}) {
        // The encoders here don't apply the predictor that is asked for, so they must clear the
        // parameters. A decoder that still got them would take plain data for predicted rows.
        CObjectPtr parameters = Parse("<</Predictor 12>>");
        const std::string data = Encode(plain, name, {}, parameters);
        EXPECT_NE(data, plain);
        EXPECT_FALSE(parameters) << name << " writes no predictor";
        EXPECT_EQ(Decode(data, name, {}, {}), plain) << name;
    }
    // Names must match whole and in case. Crypt is a known filter, but it has no encoder.
    for (const char* name : {"", "Flat", "FlateDecodes", "fl", "Crypt"}) {
        CObjectPtr parameters;
        EXPECT_EQ(Encode(plain, name, {}, parameters), "(none)") << name;
    }
    EXPECT_EQ(Decode(plain, "", {}, {}), "(none)");
}

TEST(FilterFactory, UndoesPredictors) {
    CObjectPtr none;
    // Two rows of 7 bytes: a tag and two pixels of three colours. Tag 2 means that the byte above
    // is added. The first row has nothing above and stays 1 to 6, the second adds 1 to each and
    // becomes 2 to 7.
    const std::string rows("\2\1\2\3\4\5\6\2\1\1\1\1\1\1", 14);
    for (const char* name : {"FlateDecode", "LZWDecode"}) {
        const std::string data = Encode(rows, name, {}, none);
        EXPECT_EQ(Decode(data, name, {}, Parse("<</Predictor 12/Colors 3/Columns 2>>")),
                  "\1\2\3\4\5\6\2\3\4\5\6\7")
            << name;
        // Predictor 1 means none, so the tags remain as data.
        EXPECT_EQ(Decode(data, name, {}, Parse("<</Predictor 1/Colors 3>>")), rows);
    }
}

TEST(FilterFactory, KnowsOneCryptFilter) {
    // Identity is the default and passes the data through. Any other crypt filter can't be applied
    // here and gives no stream.
    EXPECT_EQ(Decode("plain", "Crypt", {}, {}), "plain");
    EXPECT_EQ(Decode("plain", "Crypt", {}, Parse("<</Name/Identity>>")), "plain");
    EXPECT_EQ(Decode("plain", "Crypt", {}, Parse("<</Name/StdCF>>")), "(none)");
}

TEST(FilterFactory, TellsAbbreviations) {
    for (const char* name : {"AHx", "A85", "RL", "LZW", "Fl", "CCF", "DCT"})
        EXPECT_TRUE(IsAbbreviatedFilterName(name)) << name;
    for (const char* name : {"", "FlateDecode", "JBIG2Decode", "Crypt", "A"})
        EXPECT_FALSE(IsAbbreviatedFilterName(name)) << name;
}

TEST(FilterFactory, SetsImageFiltersUpFromTheImage) {
    struct Case {
        const char* filter;
        const char* image;
        const char* parameters;
        std::size_t rowSize;
        int tolerance;
    };
    // The images are 24 pixels wide, so a row takes 3 bytes at one bit a pixel, and 24, 72 or 96
    // with one, three or four components of a byte. Only the JPEG cases may lose something.
    const Case cases[] = {
        {"CCITTFaxDecode", "", "<</K -1/Columns 24>>", 3, 0},
        {"CCF", "", "<</K 0/Columns 24/EndOfBlock false>>", 3, 0},
        {"JBIG2Decode", "/BitsPerComponent 1", "null", 3, 0},
        {"DCTDecode", "/BitsPerComponent 8/ColorSpace/DeviceGray", "null", 24, 12},
        {"DCTDecode", "/BitsPerComponent 8/ColorSpace[/CalRGB<<>>]", "<</Quality 100>>", 72, 12},
        {"DCT", "/BPC 8/CS/CMYK", "<</Quality 100>>", 96, 12},
        {"JPXDecode", "/BitsPerComponent 8/ColorSpace/DeviceGray", "null", 24, 0},
        {"JPXDecode", "/BitsPerComponent 8/ColorSpace/DeviceRGB", "null", 72, 0},
        {"JPXDecode", "/BitsPerComponent 8/ColorSpace/DeviceCMYK", "null", 96, 0},
    };
    for (const Case& c : cases) {
        const CObjectPtr image = Parse("<</Width 24/Height 16" + std::string(c.image) + ">>");
        // Soft slopes, which JPEG keeps.
        std::string plain(16 * c.rowSize, '\0');
        // One-bit rows get an arbitrary pattern. The others rise by 4 a row and 20 a component,
        // which ends at 60 + 4 * 15 + 20 * 3 = 180 and so never wraps around in a byte.
        for (std::size_t i = 0; i < plain.size(); ++i)
            plain[i] = static_cast<char>(
                c.rowSize == 3 ? 37 * i : 60 + 4 * (i / c.rowSize) + 20 * (i % (c.rowSize / 24)));
        CObjectPtr parameters = Parse(c.parameters);
        // Encode may change the parameters, and Decode gets them as they are afterwards.
        const std::string data = Encode(plain, c.filter, image, parameters);
        EXPECT_LE(GetLargestDifference(Decode(data, c.filter, image, parameters), plain), c.tolerance)
            << c.filter << c.image;
    }
    // JPEG is refused for 16 bits a component and for a space that has no components.
    for (const char* entries :
         {"/BitsPerComponent 16/ColorSpace/DeviceGray", "/BitsPerComponent 8/ColorSpace/Pattern"}) {
        CObjectPtr parameters;
        EXPECT_EQ(
            Encode("", "DCTDecode", Parse("<</Width 1/Height 1" + std::string(entries) + ">>"), parameters),
            "(none)");
    }
}

// Half of the colour's detail may go only where brightness has been set apart from it.
TEST(FilterFactory, JpegKeepsTheDetailOfLabAndInks) {
    CFile file;
    // Objects 3 to 6 are images that differ in their colour space. Object 4 takes its space from
    // the profile in object 2, where "Lab " stands at offset 16, the place for the colour space in
    // an ICC header.
    const std::string image = "<</Width 16/Height 16/BitsPerComponent 8/ColorSpace";
    ASSERT_TRUE(file.Open(MakeMemory(
        SpellFile({"<</Type/Catalog>>", SpellStream("/N 3", std::string(16, ' ') + "Lab "),
                   image + "[/Lab<<>>]>>", image + "[/ICCBased 2 0 R]>>",
                   image + "[/DeviceN[/Orange/Blue/Black]/DeviceCMYK null]>>", image + "/DeviceRGB>>"}))));
    std::string stripes; // of the last component
    // The third component changes from pixel to pixel between 0x20 and 0x60. If two neighbours
    // were averaged, both would become 0x40 and be off by 32, well over the 10 allowed below.
    for (int i = 0; i < 16 * 16; ++i) stripes += {'\x60', '\x60', i % 2 == 0 ? '\x20' : '\x60'};
    for (const std::uint32_t number : {3u, 4u, 5u, 6u}) {
        CObjectPtr parameters;
        const std::string data = Encode(stripes, "DCTDecode", file.GetObject(number), parameters);
        // Decoded without parameters, so the data themselves must tell whether the colours were
        // transformed.
        const int change =
            GetLargestDifference(Decode(data, "DCTDecode", file.GetObject(number), {}), stripes);
        // Only for DeviceRGB, object 6, is brightness set apart, so there the stripes of blue are
        // expected to blur.
        EXPECT_EQ(change < 10, number != 6) << number << ": " << change;
    }
}

TEST(FilterFactory, JpegSetsBrightnessApartInCMYKWhereAsked) {
    const std::string asked = "<</ColorTransform 1>>";
    struct Case {
        std::string colorSpace, parameters;
        int stripedInk;
        bool isKept;
    };
    // Which inks lose detail depends on the space as well as on the parameter. With DeviceN the
    // four components needn't be CMYK, so the request has no effect.
    for (const auto& [colorSpace, parameters, stripedInk, isKept] : std::vector<Case>{
             {"/DeviceCMYK", asked, 2, false},
             {"/DeviceCMYK", asked, 3, true}, // black print stays sharp
             {"/DeviceCMYK", "null", 2, true},
             {"[/DeviceN[/Orange/Blue/Green/Black]/DeviceCMYK null]", asked, 2, true},
         }) {
        const CObjectPtr image =
            Parse("<</Width 16/Height 16/BitsPerComponent 8/ColorSpace" + colorSpace + ">>");
        std::string stripes(16 * 16 * 4, '\x60');
        // Eight bytes are two pixels of four inks, so the chosen ink changes in every other pixel.
        for (std::size_t i = 0; i < stripes.size(); i += 8) stripes[i + stripedInk] = '\x20';
        CObjectPtr wanted = Parse(parameters);
        const std::string data = Encode(stripes, "DCTDecode", image, wanted);
        const int change = GetLargestDifference(Decode(data, "DCTDecode", image, {}), stripes);
        EXPECT_EQ(change < 10, isKept) << colorSpace << parameters << stripedInk << ": " << change;
    }
}

// A fax image without an end mark is as high as its dictionary says.
TEST(FilterFactory, TakesRowsFromTheImage) {
    // Eight columns make one byte a row, so the length in bytes equals the number of rows. Rows in
    // the parameters go before the height of the image. While an end mark is expected, which is
    // the default, the length is unknown and given as -1.
    const CObjectPtr image = Parse("<</Width 8/Height 1000>>");
    const auto getLength = [&](const char* parameters) {
        return CreateDecodeFilter(MakeMemory("x"), "CCF", image, Parse(parameters))->GetLength();
    };
    EXPECT_EQ(getLength("<</Columns 8/EndOfBlock false>>"), 1000);
    EXPECT_EQ(getLength("<</Columns 8/EndOfBlock false/Rows 7>>"), 7);
    EXPECT_EQ(getLength("<</Columns 8>>"), -1);
}

TEST(FilterFactory, CompletesDictionariesOfJpxImages) {
    struct Case {
        const char* colorSpace;
        const char* found;
    };
    const Case cases[] = {
        {"/DeviceRGB", "/DeviceRGB"},
        {"/DeviceGray", "/DeviceGray"},
        {"[/Indexed/DeviceRGB 3<000000 FF0000 00FF00 0000FF>]", "Indexed DeviceRGB 3 12"},
    };
    for (const Case& c : cases) {
        const CObjectPtr image =
            Parse("<</Width 4/Height 1/BitsPerComponent 8/ColorSpace" + std::string(c.colorSpace) + ">>");
        // An indexed image has one component, the index, so its plain data are 4 bytes and not 12.
        const int components = ReadColorSpace(image["ColorSpace"]).components;
        CObjectPtr parameters;
        const std::string plain(static_cast<std::size_t>(4 * components), '\1');
        const std::string data = Encode(plain, "JPXDecode", image, parameters);
        EXPECT_EQ(Decode(data, "JPXDecode", image, {}), plain) << "with a complete one";
        // Decoding writes the missing entries into this dictionary, as the checks after it show.
        const CObjectPtr bare = Parse("<</Width 4/Height 1>>");
        EXPECT_EQ(Decode(data, "JPXDecode", bare, {}), plain) << c.colorSpace;
        EXPECT_EQ(bare["BitsPerComponent"].GetInteger(), 8);
        const CObjectPtr found = bare["ColorSpace"];
        std::string text = FormatName(found.GetName());
        // A palette is told as family, base, highest index and length in bytes: four colours of
        // three bytes make 12.
        if (found.IsArray())
            text = std::string(found[0].GetName()) + ' ' + std::string(found[1].GetName()) + ' ' +
                   std::to_string(found[2].GetInteger()) + ' ' +
                   std::to_string(found[3].GetString().GetLength());
        EXPECT_EQ(text, c.found);
    }
    const CObjectPtr bare = Parse("<<>>");
    EXPECT_EQ(Decode("no image", "JPXDecode", bare, {}), "(none)");
    EXPECT_EQ(bare.GetSize(), 0) << "damaged data tell nothing";
}

TEST(FilterFactory, RefusesImagesAsJbig2Globals) {
    CErrorRecorder errors;
    CFile file(&errors);
    // The globals in object 3 are themselves filtered as an image, with the image filter second in
    // the list, so looking at the first filter wouldn't be enough.
    ASSERT_TRUE(file.Open(
        MakeMemory(SpellFile({"<</Type/Catalog>>",
                              "<</Width 8/Height 1/Filter/JBIG2Decode/DecodeParms<</JBIG2Globals 3 0 "
                              "R>>/Length 1>>\nstream\nx\nendstream",
                              "<</Filter[/ASCIIHexDecode/DCTDecode]/Length 1>>\nstream\nx\nendstream"}))));
    const CObjectPtr image = file.GetObject(2);
    static_cast<void>(image.GetDecodedStream());
    // The refusal is reported once. Whether a stream comes back doesn't matter here.
    EXPECT_EQ(std::ranges::count(errors.codes, std::uint32_t{PDF_E_VALPROHIB}), 1);
}

namespace {

std::string SpellNumber(std::uint32_t number) {
    std::string bytes;
    // The highest byte comes first: 8 becomes 0 0 0 8.
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
    return bytes;
}

// A header of 11 bytes and the data. The type also serves as the number of the segment, which
// keeps the numbers apart as long as no type is used twice in an image and its globals.
std::string SpellSegment(char type, char page, std::string_view data) {
    return SpellNumber(static_cast<std::uint32_t>(type)) + type + '\0' + page +
           SpellNumber(static_cast<std::uint32_t>(data.size())) + std::string(data);
}

// A page of 8 by 8 pixels under a region of `size` by `size`.
std::string SpellJbig2Page(std::uint32_t size) {
    using namespace std::string_literals;
    const std::string page = SpellNumber(8) + SpellNumber(8) + std::string(11, '\0');
    const std::string region = SpellNumber(size) + SpellNumber(size) + std::string(10, '\0') +
                               "\3\xFF\xFD\xFF\2\xFE\xFE\xFE\x12\x34\x56\xFF\xAC"s;
    return SpellSegment(48, 1, page) + SpellSegment(38, 1, region);
}

} // namespace

// Thousands of images may share globals, or ask for symbols that nobody sees.
TEST(FilterFactory, BoundsWhatJbig2ImagesCostBesideTheirPixels) {
    const std::string note = SpellSegment(62, 0, std::string(12800, '\0'));
    // Run-length data: a length byte of 10 announces 11 bytes as they are, here the segment
    // header.
    std::string packed = std::string(1, 10) + note.substr(0, 11);
    // 0x81 is 129, which repeats the next byte 257 - 129 = 128 times. A hundred of these give the
    // 12,800 zeros, so 212 bytes unpack to the same segment as the plain note.
    for (int i = 0; i < 100; ++i) packed += std::string("\x81\0", 2);
    const std::string image = "/Width 8/Height 8/BitsPerComponent 1/ColorSpace/DeviceGray/Filter/JBIG2Decode";
    const auto spell = [&](int globals, std::uint32_t size) {
        return SpellStream(image + "/DecodeParms<</JBIG2Globals " + std::to_string(globals) + " 0 R>>",
                           SpellJbig2Page(size));
    };
    CFile file;
    // Object 2 is the note as it is and object 3 the packed one. Images 4 and 5 differ only in
    // which of them they use, and image 6 has a small page under a huge region.
    ASSERT_TRUE(file.Open(MakeMemory(
        SpellFile({"<</Type/Catalog>>", SpellStream("", note), SpellStream("/Filter/RunLengthDecode", packed),
                   spell(2, 8), spell(3, 8), spell(2, 2000000)}))));
    EXPECT_TRUE(file.GetObject(4).GetDecodedStream().IsValid());
    EXPECT_FALSE(file.GetObject(5).GetDecodedStream().IsValid()) << "globals that are all padding";
    // Refusing image 5 must not harm an image that is in order.
    EXPECT_TRUE(file.GetObject(4).GetDecodedStream().IsValid());

    int decoded = 0;
    // Whoever changes images decodes copies that belong to no file.
    const auto decodeCopy = [&] {
        // The copy has no file of its own but shares the dictionary and the stream object, so the
        // cost has to be counted in something that the copies have in common.
        const CIndirectPtr copy(new CIndirectObject({}, nullptr, true));
        copy->SetValueObject(file.GetObject(6).GetDirect());
        copy->SetStreamObject(file.GetObject(6).GetIndirect()->GetStreamObject());
        return copy->GetDecodedStream().IsValid();
    };
    while (decoded < 100 && decodeCopy()) ++decoded;
    // Some decoding is allowed, but it ends well before the 100 at which the loop stops by itself.
    // The original is then refused as well.
    EXPECT_GT(decoded, 5);
    EXPECT_LT(decoded, 50);
    EXPECT_FALSE(file.GetObject(6).GetDecodedStream().IsValid());
}

// Data in several scans are decoded whole before their first row.
TEST(FilterFactory, BoundsHowFarJpegDataExceedTheirImages) {
    const std::string entries = "/Width 8/Height 8/BitsPerComponent 8/ColorSpace/DeviceGray";
    CObjectPtr none;
    std::string data = Encode(std::string(64, 'x'), "DCTDecode", Parse("<<" + entries + ">>"), none);
    const std::string image = SpellStream(entries + "/Filter/DCTDecode", data);
    // The marker takes two bytes, the length of the segment two and the precision one. The height
    // follows and then the width, both with the high byte first.
    const std::size_t size = data.find("\xFF\xC0") + 5;
    data[size] = data[size + 2] = 0x50; // 20488 x 20488
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(
        SpellFile({"<</Type/Catalog>>", image, SpellStream(entries + "/Filter/DCTDecode", data)}))));
    for (const int number : {2, 3}) EXPECT_TRUE(file.GetObject(number).GetDecodedStream().IsValid());
    // The first decoding of object 3 was still allowed. Its cost is remembered, so the second is
    // refused.
    EXPECT_FALSE(file.GetObject(3).GetDecodedStream().IsValid());
    EXPECT_TRUE(HasTooCostlyStreams(file));
}

TEST(ColorSpaces, TellTheirComponents) {
    struct Case {
        const char* text;
        const char* family;
        int components;
    };
    // An ICCBased space with an impossible N falls back on its alternate. A palette on top of a
    // palette, a pattern or something that is no space gives no family and 0 components.
    const Case cases[] = {
        {"/G", "DeviceGray", 1},
        {"[/DeviceRGB]", "DeviceRGB", 3},
        {"/CalCMYK", "DeviceCMYK", 4},
        {"[/Lab<<>>]", "Lab", 3},
        {"[/ICCBased<</N 4>>]", "ICCBased", 4},
        {"[/ICCBased<</N 2000000000/Alternate/DeviceRGB>>]", "ICCBased", 3},
        {"[/ICCBased null]", "", 0},
        {"[/Separation/Gold/DeviceCMYK<<>>]", "Separation", 1},
        {"[/DeviceN[/A/B/C/D/E]/DeviceCMYK<<>>]", "DeviceN", 5},
        {"[/I/RGB 1<000102030405>]", "Indexed", 1},
        {"[/Indexed[/Indexed/DeviceRGB 0<>]0<>]", "", 0},
        {"/Pattern", "", 0},
        {"7", "", 0},
        {"null", "", 0},
    };
    for (const Case& c : cases) {
        const CColorSpaceInfo info = ReadColorSpace(Parse(c.text));
        EXPECT_EQ(info.family ? GetName(*info.family) : "", c.family) << c.text;
        EXPECT_EQ(info.components, c.components) << c.text;
    }
    // The palette is cut to 256 colours and filled up to 256 * 4 = 1024 bytes, though the string
    // has one, so that any index of a byte finds its colour.
    const CColorSpaceInfo cut = ReadColorSpace(Parse("[/Indexed/DeviceCMYK 2000000000<01>]"));
    EXPECT_EQ(cut.paletteSize, 256);
    EXPECT_EQ(cut.palette.size(), 1024u);
}
