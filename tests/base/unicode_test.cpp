/*
 * Pins down that Utf16ToUtf8, Utf8ToUtf16 and Utf8ToUtf32 return nullopt for malformed input,
 * while ToUtf8 and ToUtf16 put U+FFFD in its place.
 */
#include "base/unicode.h"

#include <gtest/gtest.h>

using namespace BSE;

TEST(Unicode, StrictConversionRefusesWhatLenientConversionReplaces) {
    EXPECT_EQ(Utf16ToUtf8(u"aé€😀"), "aé€😀");
    EXPECT_EQ(Utf8ToUtf16("aé€😀"), u"aé€😀");
    EXPECT_EQ(Utf8ToUtf32("aé€😀"), U"aé€😀");

    EXPECT_EQ(Utf16ToUtf8(u"a\xDC00"), std::nullopt);
    EXPECT_EQ(Utf16ToUtf8(u"a\xD800"), std::nullopt);
    EXPECT_EQ(Utf8ToUtf16("a\xE9z"), std::nullopt);
    EXPECT_EQ(Utf8ToUtf32("a\xE2\x82"), std::nullopt);
    EXPECT_EQ(ToUtf8(u"a\xD800z"), "a\uFFFDz");
    EXPECT_EQ(ToUtf16("a\xE9z"), u"a\uFFFDz");

    // 0x110000 is no code point and is dropped, 0x10000 needs a pair, and the zero ends the text.
    const char32_t points[] = {0xFFFF, 0x10000, 0x110000, U'z', 0};
    EXPECT_EQ(Utf32ToUtf16(points), u"\xFFFF\xD800\xDC00z");
}
