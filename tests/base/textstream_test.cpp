/*
 * Decodes bytes through CTextInputStream and encodes text through CTextOutputStream, both over a
 * CMemoryStream, and compares the results exactly. ReadAll drains the reader unit by unit, while
 * Written appends to the memory, then rewinds it and reads the bytes back.
 */
#include "base/streams/memory.h"
#include "base/streams/textstream.h"

#include <gtest/gtest.h>

namespace {

using namespace BSE;
using namespace std::string_view_literals;

CObjectPtr<CMemoryStream> FromBytes(std::string_view bytes) {
    return MakeObject<CMemoryStream>(
        std::span(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
}

std::u16string ReadAll(std::string_view bytes, TextEncoding encoding) {
    const auto in = MakeObject<CTextInputStream>(FromBytes(bytes), encoding);
    std::u16string text;
    // The unit stays an int until it is known not to be negative, so the end can't be mistaken for
    // the character 0xFFFF.
    for (int unit; (unit = in->GetChar()) >= 0;) text += static_cast<char16_t>(unit);
    return text;
}

TEST(TextInput, RecognisesEncodings) {
    const struct {
        const char* name;
        std::string_view bytes;
        TextEncoding asked;
        std::u16string_view text;
    } cases[] = {
        {"mark against the encoding asked for",
         "\xFF\xFE"
         "a\0"sv,
         TextEncoding::Ansi, u"a"},
        {"big-endian mark", "\xFE\xFF\0a"sv, TextEncoding::Detect, u"a"},
        {"UTF-8 mark", "\xEF\xBB\xBF\xC3\xA9", TextEncoding::Utf16, u"é"},
        {"UTF-16 without a mark", "a\0b\0c\0d\0e\0f\0g\0h\0"sv, TextEncoding::Detect, u"abcdefgh"},
        {"the same, big-endian", "\0a\0b\0c\0d\0e\0f\0g\0h"sv, TextEncoding::Detect, u"abcdefgh"},
        {"UTF-8", "na\xC3\xAFve \xF0\x9F\x98\x80", TextEncoding::Detect, u"naïve \xD83D\xDE00"},
        {"Windows-1252", "na\xEFve \x80", TextEncoding::Ansi, u"naïve €"},
        {"sequence cut short", "\xE2\x82", TextEncoding::Utf8, u"â‚"},
        {"zero bytes", "a\0b"sv, TextEncoding::Utf8, u"ab"},
    };
    // A mark outranks the encoding asked for. A UTF-8 sequence cut short falls back to single
    // bytes as Windows-1252, so E2 82 gives two characters. Zero bytes are dropped from UTF-8
    // text.
    for (const auto& test : cases) EXPECT_EQ(ReadAll(test.bytes, test.asked), test.text) << test.name;
}

// Valid by its bits, but no character: each sequence once brought the next one a call deeper.
TEST(TextInput, EndlessNonsenseIsStillText) {
    std::string bytes;
    // Each sequence would be 0x110000, one past the last code point, so its four bytes must come
    // out as four units.
    for (int i = 0; i < 500'000; ++i) bytes += "\xF4\x90\x80\x80";
    EXPECT_EQ(ReadAll(bytes, TextEncoding::Utf8).size(), bytes.size());
}

TEST(TextInput, TellsHowLinesEnd) {
    // The limit of 4 units cuts "abcdef" after "abcd", which reports no line end; the final CR
    // closes "ef" without adding an empty line.
    const auto in = MakeObject<CTextInputStream>(FromBytes("a\rb\r\n\nabcdef\r"), TextEncoding::Utf8,
                                                 ByteOrder::Little, 4);
    const std::pair<std::u16string, LineEnd> expected[] = {
        {u"a", LineEnd::Cr},      {u"b", LineEnd::CrLf}, {u"", LineEnd::Lf},
        {u"abcd", LineEnd::None}, {u"ef", LineEnd::Cr},
    };
    for (int round = 0; round < 2; ++round, in->Rewind()) {
        std::u16string line;
        for (const auto& [text, end] : expected) {
            EXPECT_TRUE(in->ReadLine(line));
            EXPECT_EQ(line, text);
            EXPECT_EQ(in->GetLineEnd(), end);
        }
        EXPECT_FALSE(in->ReadLine(line));
    }
}

std::string Written(TextEncoding encoding, LineEnd lineEnd, std::string_view before = {}) {
    const auto memory = FromBytes(before);
    // Moves to the end so that output follows what was there; a mark is expected only when the
    // memory starts out empty.
    memory->Skip(kToEnd);
    {
        const auto out = MakeObject<CTextOutputStream>(memory, encoding, true, lineEnd);
        EXPECT_TRUE(out->Printf("%s%S\n", "é", u"\xD83D\xDE00"));
        // The halves of a pair arrive in separate calls yet must come out as one character, F0 9F
        // 98 80 in UTF-8.
        EXPECT_TRUE(out->PutChar(u'\xD83D') && out->PutChar(u'\xDE00'));
    }
    std::vector<unsigned char> bytes;
    memory->Rewind();
    memory->ReadToEnd(bytes);
    return {bytes.begin(), bytes.end()};
}

TEST(TextOutput, WritesMarksLineEndsAndPairs) {
    EXPECT_EQ(Written(TextEncoding::Utf8, LineEnd::CrLf), "\uFEFFé😀\r\n😀");
    EXPECT_EQ(Written(TextEncoding::Utf8, LineEnd::Cr, "log:"), "log:é😀\r😀");
    EXPECT_EQ(Written(TextEncoding::Ansi, LineEnd::Lf), "é😀\n😀");
    EXPECT_EQ(Written(TextEncoding::Utf16, LineEnd::CrLf),
              "\xFF\xFE\xE9\0\x3D\xD8\0\xDE\r\0\n\0\x3D\xD8\0\xDE"sv);
}

} // namespace
