/*
 * Runs the same printf-like formats through four dialects and compares the text of each. The
 * dialects part ways at single points, such as which letters they know, how they show a null
 * string and whether they resolve backslashes.
 */
#include "base/format.h"

#include <gtest/gtest.h>

#include "base/unicode.h"

#include <vector>

using namespace BSE;

// One table for all dialects: a format, its arguments, and the text in each of them.
TEST(Format, Dialects) {
    // Typed as a string pointer, so that it is passed as a null string argument.
    const char* const null = nullptr;
    struct Case {
        const char* format;
        std::vector<CFormatArgument> arguments;
        const char* trace;
        const char* wide;
        const char* stream;
        const char* text;
    };
    // For rows on which all four dialects agree.
    const auto same = [](const char* format, std::vector<CFormatArgument> arguments, const char* text) {
        return Case{format, std::move(arguments), text, text, text, text};
    };
    // Widths differ from those of printf: "%2d" keeps only the last two digits of 123, while -123
    // under "%03d" stays whole. Hex digits are always capitals, and precision has no effect. A
    // placeholder without an argument stays in the text. A lone surrogate empties the whole
    // argument in the trace dialect and becomes U+FFFD in the others.
    const Case cases[] = {
        same("", {}, ""),
        same("100 %% sure", {}, "100 % sure"),
        same("0x%08X", {255}, "0x000000FF"),
        same("%x %X", {255, -1}, "FF FFFFFFFF"),
        same("%05d|%05d|%2d|%d", {7, -42, 123, -2147483647 - 1}, "00007|-0042|23|-2147483648"),
        same("%03d %2i", {-123, -5}, "-123 -5"),
        same("%010d", {std::int64_t{15}}, "0000000015"),
        same("%d %lx", {std::int64_t{-12345678901234}, std::uint64_t{0xFEDCBA9876543210}},
             "-12345678901234 FEDCBA9876543210"),
        same("%5.2f %lf %G", {3.14159, 612.0, 2}, "3.14159 612 2"),
        same("%s-%c%C", {"\xC3\xA9", 'a', 66}, "\xC3\xA9-aB"),
        same("%s", {u"a\u20AC"}, "a\xE2\x82\xAC"),
        same("%999999999999d", {1}, "1"),
        same("%d and %d", {1}, "1 and %d"),
        same("end %", {1}, "end %"),
        same("end %05", {1}, "end %"),
        {"%u%s", {7, "x"}, "7x", "7x", "%ux", "7x"},
        {"%S", {u"AB"}, "AB", "AB", "%S", "AB"},
        {"%p%d", {255, 1}, "%p1", "%p1", "%p1", "FF1"},
        {"[%s]", {null}, "[]", "[]", "[(null)]", "[]"},
        {"a\\tb\\\\\\q\\101z\\", {}, "a\tb\\qAz", "a\tb\\qAz", "a\tb\\qAz", "a\\tb\\\\\\q\\101z\\"},
        {"<%s>", {u"x\xD800"}, "<>", "<x\xEF\xBF\xBD>", "<x\xEF\xBF\xBD>", "<x\xEF\xBF\xBD>"},
    };
    for (const Case& c : cases) {
        const auto format = [&](const FormatDialect& dialect) {
            std::string text;
            AppendFormat(text, dialect, c.format, c.arguments);
            return text;
        };
        EXPECT_EQ(format(kTraceFormat), c.trace) << c.format;
        EXPECT_EQ(format(kStreamFormat), c.stream) << c.format;
        EXPECT_EQ(format(kTextFormat), c.text) << c.format;
        std::u16string wide;
        // The wide dialect takes UTF-16, so format and result are converted to share the table.
        AppendFormat(wide, kWideFormat, ToUtf16(c.format), c.arguments);
        EXPECT_EQ(ToUtf8(wide), c.wide) << c.format;
    }
    EXPECT_EQ(FormatW(u"%s%c%S", u"é", u'/', "x"), u"é/x");
}
