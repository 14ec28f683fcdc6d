/*
 * Checks that decoding takes one code point from the front of a text and states its length and
 * validity, and that encoding and decoding undo each other.
 */
#include "common/utf.h"

#include <gtest/gtest.h>

using common::DecodeUtf16;
using common::DecodeUtf8;

TEST(Utf, DamagedUtf8IsTakenUpToTheFault) {
    const struct {
        std::string_view text;
        char32_t codePoint;
        bool valid;
        // Code units taken: 2 for E2 82 z, because z can't continue the sequence and is left for
        // the next step.
        std::size_t length;
    } cases[] = {
        {"a", U'a', true, 1},
        {"\xC3\xA9x", 0xE9, true, 2},
        {"\xE2\x82\xAC", 0x20AC, true, 3},
        {"\xF0\x9F\x98\x80", 0x1F600, true, 4},
        {"\x80", 0xFFFD, false, 1},
        {"\xFF", 0xFFFD, false, 1},
        {"\xC3", 0xFFFD, false, 1},
        {"\xE2\x82z", 0xFFFD, false, 2},
        {"\xF0\x9F\x98", 0xFFFD, false, 3},
        {"\xC0\x80", 0, true, 2},          // overlong
        {"\xED\xA0\x80", 0xD800, true, 3}, // a surrogate
    };
    for (const auto& c : cases) {
        const common::Decoded step = DecodeUtf8(c.text);
        EXPECT_EQ(step.codePoint, c.codePoint) << c.text;
        EXPECT_EQ(step.valid, c.valid) << c.text;
        EXPECT_EQ(step.length, c.length) << c.text;
    }
}

TEST(Utf, EveryCodePointSurvivesBothEncodings) {
    for (char32_t c = 0; c <= 0x10FFFF; ++c) {
        std::string narrow;
        common::AppendUtf8(narrow, c);
        // ASSERT ends the test at the first mismatch, instead of reporting up to a million of
        // them.
        ASSERT_EQ(DecodeUtf8(narrow).codePoint, c);
        ASSERT_EQ(DecodeUtf8(narrow).length, narrow.size());
        // UTF-8 carries surrogates as three bytes here, but in UTF-16 one alone is invalid, as the
        // next test shows.
        if (c >= 0xD800 && c <= 0xDFFF) continue;
        std::u16string wide;
        common::AppendUtf16(wide, c);
        ASSERT_EQ(DecodeUtf16(wide).codePoint, c);
        ASSERT_EQ(DecodeUtf16(wide).length, wide.size());
    }
}

TEST(Utf, LoneSurrogatesAreInvalid) {
    for (std::u16string_view text : {u"\xDC00", u"\xD800", u"\xD800x"}) {
        EXPECT_FALSE(DecodeUtf16(text).valid);
        EXPECT_EQ(DecodeUtf16(text).length, 1u);
    }
}
