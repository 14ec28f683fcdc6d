#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace BSE {

enum class DateStyle {
    Digits = 0,  // 20240305140509+0100
    Iso = 1,     // 2024-03-05T14:05:09.5+01:00 (ISO 8601); a time always has an offset
    Xmp = 2,     // the same, and a time has at least hours and minutes
    Pdf = 3,     // D:20240305140509+01'00'
    Trace = 4,   // 2024-03-05 14:05:09.042+01:00
    Rfc1123 = 5, // Tue, 05 Mar 2024 14:05:09 +0100; for writing only
    Lenient = 6, // for reading only: digits with any separators
};

// A date that knows how much of itself is known: one read to the day is written to the day again. Nothing
// checks the ranges; the fields hold what a text or a caller put there.
class CDate {
public:
    enum Precision : std::uint16_t {
        Year = 0x001,
        Month = 0x002,
        Day = 0x004,
        Hour = 0x008,
        Minute = 0x010,
        Second = 0x020,
        Millisecond = 0x040,
        OffsetHours = 0x080,
        OffsetMinutes = 0x100,
        DayOfWeek = 0x200,
    };

    std::uint16_t year = 0;
    std::uint16_t month = 0;
    std::uint16_t day = 0;
    std::uint16_t hour = 0;
    std::uint16_t minute = 0;
    std::uint16_t second = 0;
    std::uint16_t millisecond = 0;
    std::int16_t offset = 0;     // minutes, local time minus UTC
    std::uint16_t dayOfWeek = 0; // 1 is Sunday; 0 when not computed
    std::uint16_t precision = 0;

    void Clear() { *this = CDate(); }
    [[nodiscard]] bool IsSet() const { return year || month || day || hour || minute || second || offset; }
    // A day that the calendar has, and a time that clocks show.
    [[nodiscard]] bool IsReal() const;

    // From milliseconds since 1970, or now. `precision` chooses the fields that are filled.
    void FromFileTime(std::optional<std::int64_t> unixMs, std::uint16_t precision); // in UTC
    void SetLocalTime(std::optional<std::int64_t> unixMs, std::uint16_t precision);
    void UpdateDayOfWeek();

    // False when the text is no date. `strict` tells whether it followed the style to the letter. A date
    // without an offset gets this machine's present one, which doesn't count as known.
    bool Parse(std::string_view text, DateStyle style, bool* strict = nullptr);
    bool Parse(std::u16string_view text, DateStyle style, bool* strict = nullptr);
    [[nodiscard]] std::string Format(DateStyle style) const;

    bool operator==(const CDate&) const = default;
};

// English abbreviations, as dates in protocols want them; "Unk" outside 1 to 12 and 1 (Sunday) to 7.
[[nodiscard]] std::string_view GetMonthName(int month);
[[nodiscard]] std::string_view GetDayName(int day);

} // namespace BSE
