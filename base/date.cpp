/*
 * Reads, completes, checks and writes dates in the styles of PDF, ISO, XMP and trace output, and
 * writes those of RFC 1123. Parsing walks once through the text, from year to offset, and sets a
 * precision bit for each part found; formatting prints the parts whose bits are set, after
 * CompletePrecision has closed the gaps. Parsing tolerates much that a style doesn't allow and
 * notes it only in a separate strictness flag. It checks digits, not ranges: whether the date can
 * exist is for IsReal to say.
 */
#include "base/date.h"

#include "base/trace.h"
#include "platform/time.h"

#include <chrono>
#include <cstdlib>

namespace BSE {

namespace {

// Consumes m_text from the front. The At... methods decide whether another part follows and take
// its separator; Read then demands the digits. So a separator with no digits behind it makes the
// whole parse fail, while a missing part just ends the date.
template <typename Char>
class DateParser {
public:
    DateParser(std::basic_string_view<Char> text, DateStyle style, CDate& date)
        : m_text(text), m_style(style), m_date(date) {}

    bool Run() {
        // Writes straight into the caller's date: after a failure it keeps the parts read so far.
        // Month and day start at 1, so that a bare year still names a real day, but their
        // precision bits stay unset.
        m_date.Clear();
        m_date.month = m_date.day = 1;
        SkipBlanks();
        if (m_text.size() > 1 && m_text[0] == 'D' && m_text[1] == ':') {
            m_text.remove_prefix(2);
            DeviateIn(DateStyle::Iso, DateStyle::Xmp);
        }
        if (!Read(4, m_date.year, CDate::Year)) return false;
        if (AtDatePart()) {
            if (!Read(2, m_date.month, CDate::Month)) return false;
            if (AtDatePart()) {
                if (!Read(2, m_date.day, CDate::Day)) return false;
                if (AtTime() && !Time()) return false;
            }
        }
        // Comes after whichever part was last, even a bare year, since an offset may follow each
        // of them.
        if (!Offset()) return false;
        SkipBlanks();
        // Text left over breaks strictness, not the parse.
        if (!m_text.empty()) m_strict = false;
        return true;
    }

    [[nodiscard]] bool IsStrict() const { return m_strict; }

private:
    // Gives a zero character at the end of the text. That is neither digit nor blank, so the tests
    // built on it need no check for the end.
    [[nodiscard]] Char Peek() const { return m_text.empty() ? Char{} : m_text[0]; }
    [[nodiscard]] bool AtDigit() const { return Peek() >= '0' && Peek() <= '9'; }
    [[nodiscard]] bool AtBlank() const { return Peek() == ' ' || (Peek() >= 9 && Peek() <= 13); }
    void SkipBlanks() {
        while (AtBlank()) m_text.remove_prefix(1);
    }
    bool Take(char c) {
        if (Peek() != Char(c) || m_text.empty()) return false;
        m_text.remove_prefix(1);
        return true;
    }

    template <typename... Styles>
    void DeviateIn(Styles... styles) {
        // True if the style is one of those listed; the text is still read, but no longer counts
        // as strict.
        if (((m_style == styles) || ...)) m_strict = false;
    }

    template <typename Field>
    bool Read(int digits, Field& field, std::uint16_t precision) {
        // Takes exactly `digits` digits and sets the precision bit only when all were there.
        // Ranges aren't checked: 13 is accepted as a month.
        int value = 0;
        for (; digits > 0; --digits) {
            if (!AtDigit()) return false;
            value = value * 10 + (Peek() - '0');
            m_text.remove_prefix(1);
        }
        field = static_cast<Field>(value);
        m_date.precision |= precision;
        return true;
    }

    // Before the month and the day: takes the separator.
    bool AtDatePart() {
        if (AtDigit()) {
            DeviateIn(DateStyle::Xmp);
            return true;
        }
        // In PDF style a hyphen after the year isn't a separator, because it begins an offset:
        // "2024-05" is the year 2024 at five hours behind, while in ISO style it is May 2024.
        return (m_style != DateStyle::Pdf && Take('-')) ||
               (m_style == DateStyle::Lenient && (Take(':') || Take('.')));
    }

    bool AtTime() {
        if (AtDigit()) {
            DeviateIn(DateStyle::Iso, DateStyle::Xmp);
            return true;
        }
        if (Take('T')) {
            // The letter is taken in PDF style too, but isn't part of that style.
            DeviateIn(DateStyle::Pdf);
            return true;
        }
        return m_style == DateStyle::Lenient && Take(' ');
    }

    // Before the minutes and the seconds: takes the separator.
    bool AtTimePart() {
        if (Take(':')) {
            DeviateIn(DateStyle::Pdf);
            return true;
        }
        if (!AtDigit()) return false;
        DeviateIn(DateStyle::Xmp);
        return true;
    }

    bool Time() {
        if (!Read(2, m_date.hour, CDate::Hour)) return false;
        // The hour may stand alone, except in strict XMP, where minutes belong to it.
        if (!AtTimePart()) {
            DeviateIn(DateStyle::Xmp);
            return true;
        }
        if (!Read(2, m_date.minute, CDate::Minute)) return false;
        if (!AtTimePart()) return true;
        if (!Read(2, m_date.second, CDate::Second)) return false;
        if (!Take('.')) return true;
        DeviateIn(DateStyle::Pdf);
        if (!Read(1, m_date.millisecond, CDate::Millisecond)) return false;
        // Keeps three digits of the fraction and skips the rest without rounding: ".1239" gives
        // 123. The loop after it fills up short ones: ".5" gives 5, then 50, then 500.
        int digits = 1;
        for (; AtDigit(); m_text.remove_prefix(1))
            if (digits++ < 3)
                m_date.millisecond = static_cast<std::uint16_t>(m_date.millisecond * 10 + Peek() - '0');
        for (; digits < 3; ++digits) m_date.millisecond *= 10;
        return true;
    }

    bool Offset() {
        const bool hasTime = m_date.precision & CDate::Hour;
        if (m_text.empty() || AtBlank()) {
            // Without an offset in the text, the one that local time has now is assumed. Its
            // precision bits stay unset, so PDF output leaves it out, while ISO and XMP output
            // with a time shows it.
            m_date.offset = static_cast<std::int16_t>(platform::Local(platform::NowMs()).offsetMinutes);
            if (hasTime) DeviateIn(DateStyle::Xmp);
            return true;
        }
        if (!hasTime) DeviateIn(DateStyle::Xmp);
        if (Take('Z')) {
            m_date.precision |= CDate::OffsetHours | CDate::OffsetMinutes;
            return true;
        }
        const bool negative = Take('-');
        if (!negative && !Take('+')) {
            m_strict = false;
            // An unknown character in place of the sign is skipped, and a digit is taken as the
            // start of the hours; both count as plus. So "202405061020300100" ends in an offset of
            // +01:00.
            if (!AtDigit()) m_text.remove_prefix(1);
        }
        int hours = 0, minutes = 0;
        if (!Read(2, hours, CDate::OffsetHours)) return false;
        Apostrophe();
        // Minutes are optional. PDF writes them as 02'00', ISO and XMP as 02:00; each form is read
        // in every style parsed here and only costs strictness in the wrong one.
        if (AtDigit() || Peek() == ':' || Peek() == '\'') {
            Take(':') ? DeviateIn(DateStyle::Pdf) : DeviateIn(DateStyle::Iso, DateStyle::Xmp);
            if (!Read(2, minutes, CDate::OffsetMinutes)) return false;
            Apostrophe();
        }
        // The sign applies to the sum, not to the hours alone: "-05'30'" gives -(5 * 60 + 30) =
        // -330 minutes.
        const int offset = hours * 60 + minutes;
        m_date.offset = static_cast<std::int16_t>(negative ? -offset : offset);
        return true;
    }

    // Called after the hours and after the minutes: PDF style wants an apostrophe in both places,
    // ISO and XMP in neither.
    void Apostrophe() { Take('\'') ? DeviateIn(DateStyle::Iso, DateStyle::Xmp) : DeviateIn(DateStyle::Pdf); }

    std::basic_string_view<Char> m_text;
    DateStyle m_style;
    CDate& m_date;
    bool m_strict = true;
};

template <typename Char>
bool ParseDate(std::basic_string_view<Char> text, DateStyle style, CDate& date, bool* strict) {
    if (style == DateStyle::Rfc1123) {
        Trace(TraceSeverity::Detail, "BSE Date", "RFC 1123 Date format parsing is not implemented yet.");
        return false;
    }
    DateParser<Char> parser(text, style, date);
    const bool parsed = parser.Run();
    // `strict` may be null. A failed parse isn't strict, even if nothing odd was noted before it
    // failed.
    if (strict) *strict = parsed && parser.IsStrict();
    return parsed;
}

void Fill(CDate& date, const platform::Calendar& from, std::uint16_t precision) {
    // A part outside `precision` gets its neutral value instead of the clock's, 1 for month and
    // day. The offset is stored in any case.
    const auto choose = [&](int value, CDate::Precision part, int otherwise) {
        return static_cast<std::uint16_t>(precision & part ? value : otherwise);
    };
    date.year = choose(from.year, CDate::Year, 0);
    date.month = choose(from.month, CDate::Month, 1);
    date.day = choose(from.day, CDate::Day, 1);
    date.hour = choose(from.hour, CDate::Hour, 0);
    date.minute = choose(from.minute, CDate::Minute, 0);
    date.second = choose(from.second, CDate::Second, 0);
    date.millisecond = choose(from.millisecond, CDate::Millisecond, 0);
    // Counts from 1, so that 0 can mean an unknown day.
    date.dayOfWeek = choose(from.weekday + 1, CDate::DayOfWeek, 0);
    date.offset = static_cast<std::int16_t>(from.offsetMinutes);
    date.precision = precision;
}

// The last `count` digits, zeros in front.
std::string Digits(int value, int count) {
    // Filled from the right: 7 in two places gives "07", 12345 in four gives "2345". The value
    // must not be negative, so callers pass offsets without their sign.
    std::string text(static_cast<std::size_t>(count), '0');
    for (; count > 0; value /= 10)
        text[static_cast<std::size_t>(--count)] = static_cast<char>('0' + value % 10);
    return text;
}

// Finer fields can't stand without the coarser ones.
std::uint16_t CompletePrecision(const CDate& date, DateStyle style) {
    std::uint16_t precision = date.precision | CDate::Year;
    // Relies on each bit being directly above that of the next coarser part, and on going from
    // fine to coarse: a lone Second brings in Minute, which brings in Hour, then Day, then Month.
    for (auto part : {CDate::Millisecond, CDate::Second, CDate::Minute, CDate::Hour, CDate::Day})
        if (precision & part) precision |= part >> 1;
    if (precision & CDate::OffsetMinutes) precision |= CDate::OffsetHours;
    if (style == DateStyle::Iso || style == DateStyle::Xmp) {
        constexpr std::uint16_t offset = CDate::OffsetHours | CDate::OffsetMinutes;
        // In ISO and XMP, time and offset go together: an hour brings in the full offset, and
        // without an hour the offset is dropped.
        precision = precision & CDate::Hour ? precision | offset : precision & ~offset;
        if (style == DateStyle::Xmp && precision & CDate::Hour) precision |= CDate::Minute;
    }
    return precision;
}

std::chrono::year_month_day ToCalendar(const CDate& date) {
    // Doesn't check anything; callers ask ok(), which turns down a 30 February.
    return {std::chrono::year(date.year), std::chrono::month(date.month), std::chrono::day(date.day)};
}

std::string FormatRfc1123(CDate date) {
    // Works on a copy of the date, so the weekday can be worked out anew without changing the
    // caller's.
    date.UpdateDayOfWeek();
    std::string text(GetDayName(date.dayOfWeek));
    text += ", " + Digits(date.day, 2) + ' ';
    text += GetMonthName(date.month);
    text += ' ' + Digits(date.year, 4) + ' ' + Digits(date.hour, 2) + ':' + Digits(date.minute, 2) + ':' +
            Digits(date.second, 2) + ' ';
    if (date.offset == 0) return text + "GMT";
    // Split without the sign, which is put in front: -90 becomes "-0130".
    const int offset = std::abs(date.offset);
    return text + (date.offset > 0 ? '+' : '-') + Digits(offset / 60, 2) + Digits(offset % 60, 2);
}

} // namespace

void CDate::FromFileTime(std::optional<std::int64_t> unixMs, std::uint16_t precision) {
    // Without a time, the present one is taken. The fields are in UTC here and in local time in
    // SetLocalTime.
    Fill(*this, platform::Utc(unixMs.value_or(platform::NowMs())), precision);
}

void CDate::SetLocalTime(std::optional<std::int64_t> unixMs, std::uint16_t precision) {
    Fill(*this, platform::Local(unixMs.value_or(platform::NowMs())), precision);
}

void CDate::UpdateDayOfWeek() {
    const std::chrono::year_month_day date = ToCalendar(*this);
    // 1 is Sunday, as GetDayName expects. An impossible date gives 0, which that function names
    // "Unk".
    dayOfWeek = date.ok() ? static_cast<std::uint16_t>(std::chrono::weekday(date).c_encoding() + 1) : 0;
}

bool CDate::IsReal() const {
    // Second 60 is allowed for leap seconds.
    return ToCalendar(*this).ok() && hour < 24 && minute < 60 && second <= 60 && std::abs(offset) < 24 * 60;
}

bool CDate::Parse(std::string_view text, DateStyle style, bool* strict) {
    return ParseDate(text, style, *this, strict);
}

bool CDate::Parse(std::u16string_view text, DateStyle style, bool* strict) {
    return ParseDate(text, style, *this, strict);
}

std::string CDate::Format(DateStyle style) const {
    if (style == DateStyle::Rfc1123) return FormatRfc1123(*this);
    const std::uint16_t known = CompletePrecision(*this, style);
    const bool iso = style == DateStyle::Iso || style == DateStyle::Xmp;
    // The other styles that get this far, PDF and Lenient, run their digits together.
    const bool separated = iso || style == DateStyle::Trace;

    std::string text = style == DateStyle::Pdf ? "D:" : "";
    const auto append = [&](Precision part, const char* separator, int value) {
        if (known & part) text += (separated ? separator : "") + Digits(value, 2);
    };
    text += Digits(year, 4);
    append(Month, "-", month);
    append(Day, "-", day);
    append(Hour, iso ? "T" : " ", hour);
    append(Minute, ":", minute);
    append(Second, ":", second);
    // PDF has no fractions. Trace output shows all three digits, even zeros; the others leave out
    // a zero fraction and trim the end, so 500 becomes ".5".
    if (known & Millisecond && style != DateStyle::Pdf && (millisecond || style == DateStyle::Trace)) {
        text += '.' + Digits(millisecond, 3);
        while (style != DateStyle::Trace && text.back() == '0') text.pop_back();
    }
    if (known & OffsetHours) {
        if (offset == 0) return text + 'Z';
        const char* apostrophe = style == DateStyle::Pdf ? "'" : "";
        // In PDF style, 120 minutes become "+02'00'", and "+02'" if the minutes of the offset
        // aren't known.
        text += (offset > 0 ? '+' : '-') + Digits(std::abs(offset) / 60, 2) + apostrophe;
        append(OffsetMinutes, ":", std::abs(offset) % 60);
        if (known & OffsetMinutes) text += apostrophe;
    }
    return text;
}

std::string_view GetMonthName(int month) {
    static constexpr std::string_view names[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                 "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    return month >= 1 && month <= 12 ? names[month - 1] : "Unk";
}

std::string_view GetDayName(int day) {
    static constexpr std::string_view names[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    return day >= 1 && day <= 7 ? names[day - 1] : "Unk";
}

} // namespace BSE
