/*
 * Checks the conversions between Unicode and the bytes of text strings and names. Text goes
 * through CTextString in both directions, and damaged or foreign bytes are read as well. Names go
 * from their spelling in a file through ParseName to FormatName and GetNameText.
 */
#include "pdf/core/text.h"

#include <gtest/gtest.h>

#include <array>

using namespace std::string_literals;
using PDF::CString;
using PDF::CTextString;

namespace {

// Takes a std::string so that zero bytes inside UTF-16 survive; the literals need their s suffix
// for the same reason.
std::u16string Decode(std::string bytes) {
    return CTextString(CString(std::move(bytes))).GetUnicode();
}

} // namespace

TEST(TextString, TakesThePlainEncodingWhereItCanHoldEveryCharacter) {
    struct Case {
        std::u16string text;
        std::string bytes;
    };
    // One byte for each character if all have a place, otherwise UTF-16 behind the mark FE FF. A
    // tab leads to UTF-16 too.
    const Case cases[] = {
        {u"", ""},
        {u"Gr\u00FCn", "Gr\xFCn"},
        {u"\u20AC", "\xA0"},
        {u"\u02D8", "\x18"},
        {u"a\tb", "\xFE\xFF\0a\0\t\0b"s},
        {u"\u4E2D", "\xFE\xFF\x4E\x2D"},
        {u"\u00FE\u00FFx", "\xFE\xFF\0\xFE\0\xFF\0x"s}, // looks like a mark
    };
    for (const Case& c : cases) {
        const CTextString string(c.text);
        EXPECT_EQ(string.GetBytes(), c.bytes);
        EXPECT_EQ(string.GetUnicode(), c.text);
    }
}

TEST(TextString, ReadsWhatOtherWritersLeave) {
    EXPECT_EQ(Decode("a\r\n\x18\x1F"), u"a\r\n\u02D8\u02DC");
    // The literal is split because B would otherwise count as a digit of \xAD.
    EXPECT_EQ(Decode("A\x7F\x9F\xAD"
                     "B"),
              u"A\uFFFD\uFFFD\uFFFDB"); // undefined codes don't cut the text
    EXPECT_EQ(Decode("\xFF\xFE\xE9\0"s), u"\u00E9");
    EXPECT_EQ(Decode("\xFE\xFF\0A\x4E"s), u"A"); // half a unit at the end
    EXPECT_EQ(Decode("\xEF\xBB\xBFGr\xC3\xBC\xC3\x9F"), u"Gr\u00FC\u00DF");
}

TEST(TextString, ShowsNarrowTextWithQuestionMarks) {
    // The euro sign has the byte A0, the Chinese character has none and becomes a question mark,
    // and the no-break space turns into a space.
    EXPECT_EQ(CTextString(CString("\xFE\xFF\x20\xAC\x4E\x2D\0\xA0\0\n"s)).GetAnsi(), "\xA0? \n");
    EXPECT_EQ(CTextString("\xE9").GetAnsi(), "\xE9");
}

TEST(TextString, EqualsTheSameTextInAnotherEncoding) {
    const CTextString plain("\xE9");
    EXPECT_TRUE(plain.IsSameText(CString("\xFE\xFF\0\xE9"s)));
    EXPECT_TRUE(CTextString(CString("\xFE\xFF\0\xE9"s)).IsSameText(CString("\xFF\xFE\xE9\0"s)));
    EXPECT_FALSE(plain.IsSameText(CString("\xFE\xFF\0\xE8"s)));
    EXPECT_FALSE(plain.IsSameText(CString()));
}

TEST(Names, AreShownAsFilesSpellThem) {
    EXPECT_EQ(PDF::FormatName("A B#"), "/A#20B#23");
    EXPECT_EQ(PDF::FormatName("\xC4\x7F"), "/#C4#7F");
    EXPECT_EQ(PDF::ConvertToUnicode("\xC3\xA9"), u"\u00E9");
    // These bytes are no valid UTF-8, so each is read as a character of its own.
    EXPECT_EQ(PDF::ConvertToUnicode("\xE9\x80"), u"\u00E9\u20AC");
}

// What readers take for one name is written in one way, what any reader takes for two, in two.
TEST(Names, KeepTheirNumberSigns) {
    // The columns are the spelling in the file, the spelling when written again, and the text to
    // show. A#zq and A#23zq show the same text but must stay two names.
    for (const auto& [written, again, text] : std::initializer_list<std::array<std::string_view, 3>>{
             {"A#42", "/AB", "AB"},
             {"A#", "/A#23", "A#"},
             {"A#1", "/A#231", "A#1"},
             {"A#zq", "/A#zq", "A#zq"},
             {"A#23zq", "/A#23zq", "A#zq"},
             {"A##42C", "/A##42C", "A##42C"},
             {"A#2#41", "/A#2#41", "A#2#41"},
             {"A#f\xFC", "/A#f\xFC", "A#f\xFC"},
             {"A#z\x80\xFF", "/A#z#80#FF", "A#z\x80\xFF"},
             {"A#00B", "/A#00B", "A#00B"},
         }) {
        const std::string name = PDF::ParseName(written);
        EXPECT_EQ(PDF::FormatName(name), again);
        EXPECT_EQ(PDF::GetNameText(name), text);
    }
}
