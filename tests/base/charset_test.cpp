/*
 * Checks text conversion, charset detection and two single-byte encodings, partly against iconv
 * and partly against tables written out by hand. Byte strings become streams through MakeStream,
 * whose small buffer size puts block borders inside multi-byte sequences; ReadInSteps then drains
 * the reader under test and the whole result is compared. For damaged input a CErrorRecorder is
 * handed to the reader, and its codes are looked at after the reading. The tests share no state.
 */
#include "base/byteorderreader.h"
#include "base/charset.h"
#include "base/encoding.h"
#include "base/errorcodes.h"
#include "base/streams/filter.h"
#include "base/streams/memory.h"
#include "tests/errorrecorder.h"

#include <gtest/gtest.h>
#include <iconv.h>

#include <string>
#include <string_view>

using namespace BSE;
using namespace std::string_view_literals;
using Kind = CCharset::Kind;

namespace {

// Delivers at most `step` bytes at once, so that sequences are cut everywhere.
class CSlowStream : public CDelegateFilter {
public:
    CSlowStream(CByteStreamPtr inner, std::uint64_t step) : CDelegateFilter(inner), m_step(step) {}
    // The limit is only announced here: this class overrides no read, so the cutting depends on
    // the buffer size being respected when blocks are fetched.
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return m_step; }

private:
    std::uint64_t m_step;
};

CByteStreamPtr MakeStream(std::string_view bytes, std::uint64_t step = kBufferSize) {
    const std::span data(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    return MakeObject<CSlowStream>(MakeObject<CMemoryStream>(data), step);
}

// The step must not exceed the 64 bytes of the block, so callers with larger steps clamp them
// first. A read that gives 0 bytes ends the loop.
std::string ReadInSteps(IByteStream* stream, std::uint64_t step) {
    std::string text;
    unsigned char block[64];
    while (const std::uint64_t got = stream->Read(block, step)) text.append(block, block + got);
    return text;
}

// Takes the text by value because iconv wants a pointer to non-const input.
std::string Convert(std::string text, const char* from, const char* to) {
    const iconv_t converter = iconv_open(to, from);
    // The worst case is one byte of ASCII growing to four bytes of UTF-32, hence the factor 4.
    // What iconv leaves unused is cut off at the end.
    std::string result(text.size() * 4 + 8, '\0');
    char *in = text.data(), *out = result.data();
    std::size_t inLeft = text.size(), outLeft = result.size();
    // iconv returns the number of characters it could not convert reversibly, or -1 on an error,
    // so only 0 means an exact conversion.
    EXPECT_EQ(iconv(converter, &in, &inLeft, &out, &outLeft), 0u);
    iconv_close(converter);
    result.resize(result.size() - outLeft);
    return result;
}

} // namespace

TEST(Charset, EveryPairAgreesWithIconv) {
    const struct {
        CCharset charset;
        const char* name;
    } charsets[] = {
        {{Kind::Utf8}, "UTF-8"},
        {{Kind::Utf16, ByteOrder::Little}, "UTF-16LE"},
        {{Kind::Utf16, ByteOrder::Big}, "UTF-16BE"},
        {{Kind::Utf32, ByteOrder::Little}, "UTF-32LE"},
        {{Kind::Utf32, ByteOrder::Big}, "UTF-32BE"},
    };
    // One copy is 28 bytes of UTF-8 with sequences of one to four bytes, a surrogate pair in
    // UTF-16 and the noncharacter U+FFFF. Six doublings give 64 copies, 1792 bytes, so U+FEFF also
    // stands in the middle of the text and has to survive there.
    std::string text = "\uFEFFplain, \u00E9\u20AC\U0001F600, \uFFFF end";
    for (int i = 0; i < 6; ++i) text += text;
    for (const auto& from : charsets)
        for (const auto& to : charsets)
            for (const std::uint64_t step : {1, 3, 8192}) {
                // MakeStream gets only a view, so the converted bytes need a name that outlives
                // the reader.
                const std::string source = Convert(text, "UTF-8", from.name);
                const auto stream = MakeStream(source, step);
                // The target charset comes before the source charset.
                const auto reader = CreateTextReader(stream, to.charset, from.charset, {}, nullptr);
                // Steps of 1 and 3 cut the output inside a unit as well as the input.
                ASSERT_EQ(ReadInSteps(reader.Get(), std::min<std::uint64_t>(step, 64)),
                          Convert(text, "UTF-8", to.name))
                    << from.name << " " << to.name << " " << step;
            }
}

TEST(Charset, IsDetected) {
    const CCharset none, utf8{Kind::Utf8}, little16{Kind::Utf16, ByteOrder::Little},
        big16{Kind::Utf16, ByteOrder::Big};
    // The sv suffix keeps zero bytes that a plain literal would end at. The UTF-8 case is split in
    // two literals because the hex escape would otherwise swallow "abc". FF FE 00 00 must be taken
    // for UTF-32, although its first two bytes are also the UTF-16 mark. Without a mark, the
    // places of the zero bytes decide.
    const struct {
        std::string_view bytes;
        CCharset charset;
    } cases[] = {
        {"", none},
        {"abc", none},
        {"\xC3\xA9"
         "abc",
         utf8},
        {"abc\xC3\xA9", none}, // a cut sequence may stand there
        {"\xE9t\xE9 et ", none},
        {"\xEF\xBB\xBF", utf8},
        {"\xFE\xFF\0a"sv, big16},
        {"\xFF\xFE\0\0"sv, {Kind::Utf32, ByteOrder::Little}},
        {"\0A\0A\0A\0A\0A\0A\0A\0A"sv, big16},
        {"A\0A\0A\0A\0A\0A\0A\0A\0"sv, little16},
        {"\0\0\0A\0\0\0A\0\0\0A\0\0\0A"sv, {Kind::Utf32, ByteOrder::Big}},
        {"A\0\0\0A\0\0\0A\0\0\0A\0\0\0"sv, {Kind::Utf32, ByteOrder::Little}},
    };
    for (const auto& test : cases)
        EXPECT_EQ(DetectCharset(MakeStream(test.bytes).Get(), 1024), test.charset)
            << testing::PrintToString(test.bytes);
}

// A broken sequence must not swallow the byte after it: C3 followed by "(" gives one U+FFFD and
// keeps the "(". Each stray byte counts by itself, while a sequence cut off by the end is reported
// but leaves no replacement.
TEST(Charset, DamagedTextIsReplacedAndReported) {
    const struct {
        std::string_view bytes, text;
        int reports;
    } cases[] = {
        {"\xC3(", "\uFFFD(", 1},
        {"a\x80\xFFz", "a\uFFFD\uFFFDz", 2},
        {"ok\xE2\x82", "ok", 1}, // the end is missing
        {"\xE2(", "\uFFFD(", 1},
    };
    for (const auto& test : cases)
        for (const std::uint64_t step : {1, 8192}) {
            // A new recorder for each step, so that the counts do not add up.
            CErrorRecorder handler;
            // Both readers report to the same handler, so a complaint from the encoder would also
            // raise the count.
            const auto reader = MakeObject<CUtf8EncodeReader>(
                MakeObject<CUtf8DecodeReader>(MakeStream(test.bytes, step), &handler), &handler);
            EXPECT_EQ(ReadInSteps(reader.Get(), 64), test.text);
            EXPECT_EQ(handler.codes.size(), test.reports);
            EXPECT_EQ(handler.GetLastCode(), BSE_E_UTF8);
        }
}

TEST(Charset, ReadersStartAgain) {
    const auto reader = CreateTextReader(MakeStream("\xC3\xA9t\xC3\xA9", 3), {Kind::Utf16, ByteOrder::Big},
                                         {Kind::Utf8}, {}, nullptr);
    // Three bytes of UTF-16BE are 00 E9 00, which stops in the middle of the "t". After Rewind
    // that pending half must be gone, or the text would go on with 74 instead of 00 E9.
    unsigned char start[3];
    reader->Read(start, 3);
    ASSERT_TRUE(reader->Rewind());
    EXPECT_EQ(ReadInSteps(reader.Get(), 64), "\0\xE9\0t\0\xE9"sv);
}

TEST(Charset, WithoutOneThereIsNoReader) {
    const CCharset utf8{Kind::Utf8};
    // The source charset is empty and so is the one that would stand in for it.
    EXPECT_FALSE(CreateTextReader(MakeStream("abc"), utf8, {}, {}, nullptr));
    // UTF-16 without a byte order is no usable target.
    EXPECT_FALSE(CreateTextReader(MakeStream("abc"), {Kind::Utf16}, utf8, {}, nullptr));
    EXPECT_FALSE(CreateTextReader(nullptr, utf8, utf8, {}, nullptr));
    const auto source = MakeStream("abc");
    // With the fourth argument standing in for the empty source charset, both sides are UTF-8, and
    // the very same stream comes back without a reader around it.
    EXPECT_EQ(CreateTextReader(source, utf8, {}, utf8, nullptr), source);
}

TEST(ByteOrderReader, CountsUnits) {
    CErrorRecorder handler;
    // Nine bytes make the four units 6162, 6364, 6566 and 6768, with one byte left over. Blocks of
    // three bytes cut every second unit.
    const auto reader = CreateByteOrderDecodeReader16(ByteOrder::Big, MakeStream("abcdefghi", 3), &handler);
    EXPECT_EQ(reader->GetLength(), 4);
    char16_t units[8];
    ASSERT_TRUE(reader->SetPos(1));
    EXPECT_EQ(reader->Read(units, 1), 1u);
    EXPECT_EQ(units[0], 0x6364);
    ASSERT_TRUE(reader->Skip(1));
    EXPECT_EQ(reader->GetPos(), 3);
    // Only unit 3 is left, although 8 were asked for. The odd ninth byte does not count as a unit
    // but has to show up as a length error.
    EXPECT_EQ(reader->ReadAll(units, 8), 1u);
    EXPECT_EQ(units[0], 0x6768);
    EXPECT_EQ(handler.GetLastCode(), BSE_E_STREAM_LENGTH);
}

TEST(Encoding, WinAnsiAgreesWithIconv) {
    for (int code = 0x20; code < 0x100; ++code) {
        // Codes that Windows-1252 leaves free show a bullet; the last two are doubles.
        const bool isFree =
            code == 0x7F || code == 0x81 || code == 0x8D || code == 0x8F || code == 0x90 || code == 0x9D;
        const std::string byte(1, static_cast<char>(code));
        // The bytes 22 20 read as little endian give U+2022, the bullet.
        const std::string unit = isFree ? "\"\x20" : Convert(byte, "CP1252", "UTF-16LE");
        // 0xA0 and 0xAD are the doubles, of space and hyphen. Other codes are put together from
        // two bytes: 0x80 gives AC 20 and so 0x20AC. The cast keeps a low byte such as AC from
        // being sign-extended over the high one.
        const char16_t expected = code == 0xA0   ? u' '
                                  : code == 0xAD ? u'-'
                                                 : static_cast<unsigned char>(unit[0]) | unit[1] << 8;
        EXPECT_EQ(kWinAnsiEncoding.GetUnicode(code), expected) << code;
    }
    // The free codes show a bullet too, but the way back must lead to its proper code.
    EXPECT_EQ(kWinAnsiEncoding.GetCode(u'\u2022'), 0x95);
    // No code gives U+00A0 itself, so FindCode settles for the similar plain space.
    EXPECT_EQ(kWinAnsiEncoding.FindCode(u'\u00A0'), 0x20);
}

TEST(Encoding, PdfDocGoesBothWays) {
    int count = 0;
    // GetUnicode gives 0 for a code without a character. As each remaining code must come back
    // from GetCode, no character may stand in the table twice.
    for (int code = 0; code < 0x100; ++code)
        if (const char16_t character = kPdfDocEncoding.GetUnicode(code)) {
            EXPECT_EQ(kPdfDocEncoding.GetCode(character), code);
            ++count;
        }
    EXPECT_EQ(count, 256 - 24 - 3);
    EXPECT_EQ(kPdfDocEncoding.GetCode(u'\u20AC'), 0xA0);
    // GetCode answers -1 for a character that is missing, whereas FindCode below accepts a similar
    // one.
    EXPECT_EQ(kPdfDocEncoding.GetCode(u'\n'), -1);
    EXPECT_EQ(kPdfDocEncoding.FindCode(u'\u00AD'), '-');
}
