#pragma once

#include <cstdint>

namespace platform {

struct Calendar {
    int year, month, day; // month and day count from 1
    int hour, minute, second, millisecond;
    int weekday;       // 0 is Sunday
    int offsetMinutes; // local time minus UTC
};

// Milliseconds since 1970-01-01 00:00 UTC.
[[nodiscard]] std::int64_t NowMs();

[[nodiscard]] Calendar Utc(std::int64_t unixMs);
// In the time zone of this machine, with the offset that held at that moment.
[[nodiscard]] Calendar Local(std::int64_t unixMs);

} // namespace platform
