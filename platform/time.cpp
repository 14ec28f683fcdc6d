#include "platform/time.h"

#include <chrono>
#include <ctime>
#include <mutex>

namespace platform {

namespace {

Calendar Split(std::int64_t unixMs, std::tm* (*convert)(const std::time_t*, std::tm*)) {
    std::int64_t seconds = unixMs / 1000;
    int milliseconds = static_cast<int>(unixMs % 1000);
    if (milliseconds < 0) {
        milliseconds += 1000;
        --seconds;
    }
    std::tm parts{};
    convert(&seconds, &parts);
    return {parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday,
            parts.tm_hour,        parts.tm_min,     parts.tm_sec,
            milliseconds,         parts.tm_wday,    static_cast<int>(parts.tm_gmtoff / 60)};
}

} // namespace

std::int64_t NowMs() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

Calendar Utc(std::int64_t unixMs) {
    return Split(unixMs, &gmtime_r);
}

Calendar Local(std::int64_t unixMs) {
    // Unlike localtime, localtime_r needn't look at the time zone by itself. The C library guards the zone
    // too, but with a lock that ThreadSanitizer can't see.
    static std::mutex zoneLock;
    const std::lock_guard lock(zoneLock);
    tzset();
    return Split(unixMs, &localtime_r);
}

} // namespace platform
