/*
 * Tests editing of BSE::CBasicString with narrow and wide characters: null texts, positions past
 * the end, and comparison with views and standard strings.
 */
#include "base/text.h"

#include <gtest/gtest.h>

using Narrow = BSE::CBasicString<char>;
using Wide = BSE::CBasicString<char16_t>;

TEST(BasicString, NullTextsAreEmptyAndAppendNothing) {
    Narrow text("abc");
    text += static_cast<const char*>(nullptr);
    EXPECT_EQ(text, "abc");
    text = static_cast<const char*>(nullptr);
    EXPECT_EQ(text.GetLength(), 0u);
    EXPECT_STREQ(text.GetText(), "");
}

TEST(BasicString, EditingClipsAtTheEnd) {
    Wide text(u"abcdefgh", 6);
    text.Mid(2, 10);
    EXPECT_EQ(text, u"cdef");
    text.Mid(1);
    EXPECT_EQ(text, u"def");
    text.Prepend(u"abc");
    text.Delete(4, 10);
    EXPECT_EQ(text, u"abcd");
    // Position 9 lies past the four characters left: Delete changes nothing, and Insert appends,
    // giving "abcdz", before the later calls build the rest.
    text.Delete(9, 1);
    text.Insert(9, u"z");
    text.Insert(1, u"--");
    text.Prepend(u'<');
    text.Append(u">!", 1);
    EXPECT_EQ(text, u"<a--bcdz>");
}

TEST(BasicString, MeetsViewsAndStandardStrings) {
    const Narrow text = std::string("abc");
    const std::string_view view = text;
    EXPECT_EQ(view, text);
    EXPECT_EQ(text, std::string("abc"));
    EXPECT_EQ(text, Narrow(view));
    EXPECT_NE(text, "abd");
}
