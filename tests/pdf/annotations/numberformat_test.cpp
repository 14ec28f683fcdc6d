/*
 * Checks how FormatNumber reads a field's value and the arguments of a script call, and which text
 * and colour it gives. A value or call that it can't handle has to give no result rather than a
 * wrong number.
 */
#include "pdf/annotations/numberformat.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

TEST(NumberFormats, AreThoseOfTheirCall) {
    const struct {
        std::u16string_view value;
        std::u16string_view arguments;
        std::u16string_view text; // empty: none
        // Negative numbers get a colour of three components with the third argument 1 or 3. With 1
        // a positive number gets one too, of a single component, and with 0 there is none.
        int components = 0;       // of its colour
    } cases[] = {
        {u"1234.5", u"2, 0, 0, 0, \"\", true", u"1,234.50"},
        {u"1234.5", u"2,1,0,0,\"$\",true", u"$1234.50"},
        {u"1234,5", u"2, 2, 0, 0, \" \\u20AC\", false", u"1.234,50 \u20AC"},
        {u"1234.5", u"2, 3, 0, 0, \"\", true", u"1234,50"}, // computed by a script
        {u"-5", u"2, 0, 3, 0, \"\\044\", true", u"($5.00)", 3},
        {u"-5", u"2, 0, 1, 0, \"\", true", u"5.00", 3},
        {u"5", u"2, 0, 1, 0, \"\", true", u"5.00", 1},
        {u"-1234567", u"0, 0, 0, 0, \"\", true", u"-1,234,567"},
        {u"-0.001", u"2, 0, 0, 0, \"\", true", u"0.00"},
        {u"0.05", u"2, 0, 0, 0, \"\", true", u"0.05"},
        {u"30000000", u"2, 0, 0, 0, \"\", true", u"30,000,000.00"}, // more than 32 bits
        {u"99999999999999999999", u"2, 0, 0, 0, \"\", true", u""},
        {u"1", u"99, 0, 0, 0, \"\", true", u""},
        {u"1", u"2, 4, 0, 0, \"\", true", u""},
        {u"1", u"2, 0, 0, 0, \"\\x\", true", u""},
        {u"1", u"2, 0, 0, 0, \"", u""},
        {u"", u"2, 0, 0, 0, \"\", true", u""},
        {u"7/4/2021", u"0, 0, 0, 0, \"\", true", u""},
        {u"five", u"0, 0, 0, 0, \"\", true", u""},
    };
    for (const auto& c : cases) {
        // The closing bracket is added here, so the case that ends in an open quote has it inside
        // an unfinished string.
        const auto number = FormatNumber(c.value, u"AFNumber_Format(" + std::u16string(c.arguments) + u");");
        // No result and an empty text count as the same here.
        EXPECT_EQ(number ? number->text : u"", c.text) << c.text.size();
        EXPECT_EQ(number && number->color ? number->color->GetCount() : 0, c.components);
    }
    EXPECT_FALSE(FormatNumber(u"1", u"AFDate_FormatEx(\"dd.mm.yyyy\");"));
}

} // namespace
