/*
 * Tests how CDate reads and writes its date styles and which parts of a date it regards as known.
 * The precision field is a bit mask of those parts, and both parsing and formatting are checked
 * against it. The fixture fixes the local time zone, because a date without an offset takes the
 * local one.
 */
#include "base/date.h"

#include "base/unicode.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace BSE;

namespace {

// Two hours east of Greenwich all year round.
class DateTest : public testing::Test {
protected:
    // POSIX counts offsets west of Greenwich as positive, so -2 lies to the east. No summer time
    // is named, so none applies.
    void SetUp() override { setenv("TZ", "EET-2", 1); }
    void TearDown() override { unsetenv("TZ"); }
};

} // namespace

TEST_F(DateTest, ReadsEachStyle) {
    // In the masks, 0x007 is the date, 0x038 the time to the second, 0x040 the fraction and 0x180
    // the offset: 0x1BF is everything but the fraction. Text that does not quite fit the requested
    // style is still read but reported as not strict, such as a PDF date read as XMP. Fractions
    // are cut, not rounded: .04269 becomes .042.
    const struct {
        const char* text;
        DateStyle style;
        bool strict;
        int precision;
        const char* written; // in trace style with the known parts
    } cases[] = {
        {"D:20240305", DateStyle::Pdf, true, 0x007, "2024-03-05"},
        {"D:20240305140509+01'00'", DateStyle::Pdf, true, 0x1BF, "2024-03-05 14:05:09+01:00"},
        {"D:20240305140509+01'00'", DateStyle::Xmp, false, 0x1BF, "2024-03-05 14:05:09+01:00"},
        {"D:20240305140509-01'30", DateStyle::Pdf, false, 0x1BF, "2024-03-05 14:05:09-01:30"},
        {"  20240305140509Z ", DateStyle::Pdf, true, 0x1BF, "2024-03-05 14:05:09Z"},
        {"2024", DateStyle::Pdf, true, 0x001, "2024"},
        {"2024-03-05T14:05", DateStyle::Xmp, false, 0x01F, "2024-03-05 14:05"},
        {"2024-03-05T14:05+01:00", DateStyle::Xmp, true, 0x19F, "2024-03-05 14:05+01:00"},
        {"2024-03-05T14:05:09.5Z", DateStyle::Xmp, true, 0x1FF, "2024-03-05 14:05:09.500Z"},
        {"2024-03-05T14:05:09.04269Z", DateStyle::Iso, true, 0x1FF, "2024-03-05 14:05:09.042Z"},
        {"2024-03-05T14:05:09.25Zx", DateStyle::Iso, false, 0x1FF, "2024-03-05 14:05:09.250Z"},
        {"2024:03.05 14:05:09", DateStyle::Lenient, true, 0x03F, "2024-03-05 14:05:09"},
    };
    for (const auto& c : cases) {
        for (bool wide : {false, true}) {
            CDate date;
            // Starts with the wrong value, so Parse has to set it in each case.
            bool strict = !c.strict;
            EXPECT_TRUE(wide ? date.Parse(ToUtf16(c.text), c.style, &strict)
                             : date.Parse(c.text, c.style, &strict));
            EXPECT_EQ(strict, c.strict) << c.text;
            EXPECT_EQ(date.precision, c.precision) << c.text;
            EXPECT_EQ(date.Format(DateStyle::Trace), c.written);
            // Without an offset in the text, the local 120 minutes are filled in.
            EXPECT_TRUE(c.precision & CDate::OffsetHours || date.offset == 120) << c.text;
        }
    }
    CDate date;
    // These fail even without strictness: a part is missing digits, is followed by a foreign
    // character, or has an empty fraction.
    for (const char* text :
         {"", "D:2024030", "D:2024x", "2024-0x", "D:20240305140509+1", "2024-03-05T14:05:09.Z"})
        EXPECT_FALSE(date.Parse(text, DateStyle::Xmp)) << text;
    EXPECT_FALSE(date.Parse("Tue, 05 Mar 2024 14:05:09 GMT", DateStyle::Rfc1123));
}

TEST_F(DateTest, WritesEachStyle) {
    CDate date;
    // The value is in milliseconds since 1970 in UTC, 13:05:09.5, and comes out as 15:05:09.5
    // local time. Digits and Iso drop trailing zeros of the fraction, Trace writes three digits,
    // Pdf and Rfc1123 write none.
    date.SetLocalTime(1709643909500, 0x1FF);
    const auto written = [&](DateStyle style) { return date.Format(style); };
    EXPECT_EQ(written(DateStyle::Digits), "20240305150509.5+0200");
    EXPECT_EQ(written(DateStyle::Iso), "2024-03-05T15:05:09.5+02:00");
    EXPECT_EQ(written(DateStyle::Pdf), "D:20240305150509+02'00'");
    EXPECT_EQ(written(DateStyle::Trace), "2024-03-05 15:05:09.500+02:00");
    EXPECT_EQ(written(DateStyle::Rfc1123), "Tue, 05 Mar 2024 15:05:09 +0200");

    // Unlike SetLocalTime, this leaves the date in UTC, which shows as Z or GMT.
    date.FromFileTime(1709643909007, 0x1FF);
    EXPECT_EQ(written(DateStyle::Iso), "2024-03-05T13:05:09.007Z");
    EXPECT_EQ(written(DateStyle::Rfc1123), "Tue, 05 Mar 2024 13:05:09 GMT");

    // A time is never written without what XMP demands of it.
    date.precision = CDate::Hour;
    // The offset is in minutes, and setting it does not move the hour.
    date.offset = -90;
    // Hour alone brings in year, month and day; XMP adds minutes and offset, while PDF stops at
    // the hour.
    EXPECT_EQ(written(DateStyle::Xmp), "2024-03-05T13:05-01:30");
    EXPECT_EQ(written(DateStyle::Pdf), "D:2024030513");
    date.precision = CDate::Month | CDate::OffsetHours;
    // Without a time the offset is left out, although its bit is set.
    EXPECT_EQ(written(DateStyle::Xmp), "2024-03");
}

TEST_F(DateTest, UnknownNames) {
    EXPECT_EQ(GetMonthName(12), "Dec");
    EXPECT_EQ(GetMonthName(13), "Unk");
    EXPECT_EQ(GetDayName(0), "Unk");
    CDate date;
    // A new date has only zeros, and month 0 has no name either.
    EXPECT_EQ(date.Format(DateStyle::Rfc1123), "Unk, 00 Unk 0000 00:00:00 GMT");
}
