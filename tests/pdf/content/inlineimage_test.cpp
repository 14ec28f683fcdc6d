/*
 * Tests where the parser finds the end of an inline image, and which data and filters it hands on.
 * Each case builds a piece of content around an image, and CResult parses it at once. The
 * recorder's log shows what came out, its images hold the dictionaries and data, and the document
 * collects the error codes. The "5 w" behind most images tells whether parsing went on at the
 * right place: swallowed or misread, it would be missing from the log.
 */
#include "pdf/core/filterfactory.h"
#include "tests/pdf/content/recorder.h"

#include <gtest/gtest.h>

namespace {

// Reads from the stream's current position; a null stream gives an empty string.
std::string ReadAll(const BSE::CByteStreamPtr& stream) {
    std::vector<unsigned char> bytes;
    if (stream.IsValid()) stream->ReadToEnd(bytes);
    return {bytes.begin(), bytes.end()};
}

// Encodes with the parameters under DP, and gets the image's dictionary too, as some filters need
// the size and colours of the image. No filter returns the samples unchanged.
std::string Encode(std::string_view plain, std::string_view filter, const PDF::CObjectPtr& image) {
    if (filter.empty()) return std::string(plain);
    auto target = BSE::MakeObject<BSE::CMemoryStream>();
    PDF::CObjectPtr parameters = image["DP"];
    const BSE::CByteStreamPtr encoder = PDF::CreateEncodeFilter(target, filter, image, parameters);
    encoder->WriteAll(reinterpret_cast<const unsigned char*>(plain.data()), plain.size());
    EXPECT_TRUE(encoder->Finish());
    // The encoder leaves the target at its end, where ReadAll would find nothing.
    target->Rewind();
    return ReadAll(target);
}

class CResult {
public:
    explicit CResult(std::string_view content) : recorder(document, content) {
        // Three is known only through these resources. Its samples take three bytes each, so the
        // end is found only if the name is looked up.
        PDF::CParserContext context(document, ParseResources("<< /ColorSpace << /Three [/Lab << >>] >> >>"));
        EXPECT_TRUE(recorder.Parse(context));
    }
    // Must stay in front of recorder: members are initialized in this order, and the recorder is
    // constructed with the document.
    CTestDocument document;
    CRecorder recorder;
};

// 32 x 32 samples that contain what looks like the end of the image.
std::string MakeSamples(std::size_t size) {
    std::string samples;
    // A run of seven 0xFF bytes comes first, then twice the false end, and so on. A search for a
    // lone EI would already stop at the ninth byte.
    for (std::size_t i = 0; samples.size() < size; ++i)
        samples += i % 3 ? " EI Q q " : std::string(7, '\xFF');
    samples.resize(size);
    return samples;
}

TEST(InlineImage, EndsWhereItsDataEnd) {
    struct Case {
        std::string_view filter;
        std::string_view dictionary;
        std::size_t size;
    };
    // The size is that of the decoded samples: 32 * 32 = 1024 bytes for 8 bit gray, three times
    // that for three components, 128 for one bit. With 2 bits a row takes 8 bytes, which makes
    // 256.
    const Case cases[] = {
        {"", "/BPC 8 /CS /G", 1024},
        {"", "/IM true", 128},
        {"", "/BPC 8 /CS /Three", 3072},
        {"", "/BPC 2 /CS [/I /RGB 3 <000000111111222222333333>]", 256},
        {"AHx", "/BPC 8 /CS /G", 1024},
        {"A85", "/BPC 8 /CS /G", 1024},
        {"RL", "/BPC 8 /CS /G", 1024},
        {"LZW", "/BPC 8 /CS /G", 1024},
        {"Fl", "/BPC 8 /CS /G", 1024},
        {"FlateDecode", "/BPC 8 /CS /RGB", 3072},
        {"CCF", "/IM true /DP << /K -1 /Columns 32 /Rows 32 >>", 128},
        {"CCF", "/IM true /DP << /K 0 /Columns 32 >>", 128},
        {"DCT", "/BPC 8 /CS /G", 1024},
        {"DCT", "/BPC 8 /CS /RGB", 3072},
    };
    for (const Case& test : cases) {
        const std::string entries = "/W 32 /H 32 " + std::string(test.dictionary);
        SCOPED_TRACE(entries + " " + std::string(test.filter));
        const std::string plain = MakeSamples(test.size);
        const std::string data = Encode(plain, test.filter, ParseResources("<<" + entries + ">>"));
        // The empty separator puts EI right behind the data, so the end must come from the data's
        // length or from the filter.
        for (const std::string_view separator : {"\n", "\r\n", " ", ""}) {
            const std::string filter =
                test.filter.empty() ? std::string() : " /F /" + std::string(test.filter);
            CResult result("BI " + entries + filter + " ID " + data + std::string(separator) + "EI 5 w");
            EXPECT_EQ(result.recorder.log, "image\nwidth 5\n");
            EXPECT_TRUE(result.document.codes.empty());
            ASSERT_EQ(result.recorder.images.size(), 1u);
            const PDF::CObjectPtr& image = result.recorder.images[0];
            // These two are handed on encoded and keep their filter; data of the other filters are
            // decoded, and F is gone.
            const bool staysCoded = test.filter == "CCF" || test.filter == "DCT";
            EXPECT_EQ(image["F"].IsName(), staysCoded);
            const std::string stored = ReadAll(image.GetStream());
            // Behind coded data a line end more does no harm.
            if (staysCoded)
                EXPECT_TRUE(stored == data) << stored.size() << " " << data.size();
            else
                EXPECT_EQ(stored, plain);
        }
    }
}

// Readers would take the text behind data without an end for more of them.
TEST(InlineImage, KeepsTheFilterThatAloneTellsTheEnd) {
    struct Case {
        std::string_view filter;
        std::string_view dictionary;
        std::string_view parameters;
        std::size_t lost; // bytes at the end of the data
        bool staysOutside;
    };
    // With its end intact, the inner filter suffices and the hexadecimal one around it is removed.
    // If the end is cut off, or the parameters say that there is none, only the outer filter tells
    // where the data stop, so both stay.
    const Case cases[] = {
        {"DCT", "/BPC 8 /CS /G", "", 0, false},
        {"DCT", "/BPC 8 /CS /G", "", 2, true}, // the end marker alone
        {"DCT", "/BPC 8 /CS /G", "", 100, true},
        {"CCF", "/IM true", "/K -1 /Columns 32", 0, false},
        {"CCF", "/IM true", "/K -1 /Columns 32", 3, true},
        {"CCF", "/IM true", "/K -1 /Columns 32 /Rows 32 /EndOfBlock false", 0, true},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(std::string(test.filter) + " " + std::string(test.parameters) + " " +
                     std::to_string(test.lost));
        const std::string parameters = "<<" + std::string(test.parameters) + ">>";
        const std::string entries = "/W 32 /H 32 " + std::string(test.dictionary);
        const PDF::CObjectPtr image = ParseResources("<<" + entries + " /DP " + parameters + ">>");
        std::string data = Encode(MakeSamples(test.filter == "DCT" ? 1024 : 128), test.filter, image);
        // Cuts the image's data before they are encoded again, so the hexadecimal data around them
        // are whole.
        data.resize(data.size() - test.lost);
        const std::string outside = Encode(data, "AHx", image);
        const CResult result("BI " + entries + " /F [/AHx /" + std::string(test.filter) + "] /DP [null " +
                             parameters + "] ID " + outside + "\nEI 5 w");
        EXPECT_EQ(result.recorder.log, "image\nwidth 5\n");
        ASSERT_EQ(result.recorder.images.size(), 1u);
        const PDF::CObjectPtr& found = result.recorder.images[0];
        // F is an array of both filters or a single name, whose size counts as 0.
        EXPECT_EQ(found["F"].GetSize(), test.staysOutside ? 2 : 0);
        EXPECT_TRUE(ReadAll(found.GetStream()) == (test.staysOutside ? outside : data));
    }
}

TEST(InlineImage, IsReadWhateverIsWrongWithIt) {
    struct Case {
        std::string_view content;
        std::string_view log;
        std::string_view data;
        std::vector<std::uint32_t> codes;
    };
    using namespace std::string_view_literals;
    // An image of 2 by 2 gray samples needs four bytes. "616263>" holds three, so a zero is added
    // and an error reported. "abcd" for a single sample is cut to "a" without an error.
    const Case cases[] = {
        // Long keys, and a length that is dropped.
        {"BI /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray /Length 2 ID ab\nEI 5 w",
         "image\nwidth 5\n",
         "ab",
         {}},
        // Too few bytes are filled up, too many skipped.
        {"BI /W 2 /H 2 /BPC 8 /CS /G /F /AHx ID 616263> EI 5 w",
         "image\nwidth 5\n",
         "abc\0"sv,
         {PDF_E_IMAGEDATA}},
        {"BI /W 2 /H 2 /BPC 8 /CS /G ID a EI 5 w", "image\nwidth 5\n", "a\0\0\0"sv, {PDF_E_IMAGEDATA}},
        {"BI /W 1 /H 1 /BPC 8 /CS /G ID abcd\nEI 5 w", "image\nwidth 5\n", "a", {}},
        // What can't be understood stays as it is.
        {"BI /W 2 /H 2 /BPC 8 /CS /Missing /F /AHx ID 6162> EI 5 w", "image\nwidth 5\n", "6162>", {}},
        {"BI /W 2 /H 2 /BPC 8 /CS /G /F /Unknown ID xyz\nEI 5 w", "image\nwidth 5\n", "xyz", {}},
        {"BI /W 9999999 /H 9999999 /BPC 8 /CS /RGB /F /Fl ID xyz\nEI 5 w", "image\nwidth 5\n", "xyz", {}},
        {"BI /W 2 /H 2 Q 5 w", "width 5\n", "", {PDF_E_OPERANDS}},
        {"BI /W 9 /H 2 /BPC 8 /F /Unknown ID ab 5 w", "", "", {PDF_E_OPERANDS}},
        // Whole without EI; in front of what isn't white space.
        {"BI /W 2 /H 2 /BPC 8 /CS /G /F /AHx ID 61626364> 5 w", "image\nwidth 5\n", "abcd", {}},
        {"BI /W 2 /H 2 /BPC 8 /CS /G ID abcd EI/P BMC 5 w", "image\nmark P 0\nwidth 5\n", "abcd", {}},
        // One byte follows ID, also where a line ends with two.
        {"BI /W 2 /H 2 /BPC 8 /CS /G ID\r\nbcd\rEI 5 w", "image\nwidth 5\n", "\nbcd", {}},
        // No sample can be had from these: a black image would be a lie.
        {"BI /W 2 /H 2 /BPC 8 /CS /G /F /Fl ID garbage EI 5 w", "image\nwidth 5\n", "garbage", {}},
        {"/OC /Off BDC BI /W 1 /H 1 /BPC 8 ID a EI EMC 5 w", "mark OC 1\nimage\nwidth 5\n", "a", {}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.content);
        CResult result(test.content);
        EXPECT_EQ(result.recorder.log, test.log);
        EXPECT_EQ(result.document.codes, test.codes);
        // Cases without data are those that yield no image, so there is nothing more to compare.
        if (test.data.empty()) continue;
        ASSERT_EQ(result.recorder.images.size(), 1u);
        EXPECT_EQ(ReadAll(result.recorder.images[0].GetStream()), test.data);
    }
}

// Each of them searches for its end, and there is none.
TEST(InlineImage, IsReadInTimeAmongThousandsWithoutEnd) {
    constexpr std::size_t count = 100'000;
    std::string content;
    // 25 bytes for each image, 2.5 million in all. If each one searched up to the end of the
    // content, the time would grow with the square of their number.
    for (std::size_t i = 0; i < count; ++i) content += "BI /W 1 /H 1 /BPC 8 ID a ";
    EXPECT_EQ(CResult(content).recorder.images.size(), count);
}

// Each byte of them makes eight rows.
TEST(InlineImage, IsReadInTimeWhateverItsDataHold) {
    // In this coding a 1 bit repeats the line above, here an empty one, so a row takes one bit.
    // Decoding everything would make 80 million rows of 7500 bytes, though the image has a single
    // row.
    const std::string data(10'000'000, '\xFF');
    CResult result("BI /W 1 /H 1 /IM true /F /CCF /DP << /K -1 /Columns 60000 >> ID " + data + " EI 5 w");
    EXPECT_EQ(result.recorder.log, "image\nwidth 5\n");
}

} // namespace
