/*
 * Reads environment variables by secure_getenv, which ignores them under raised rights, and asks
 * the system for process and thread numbers.
 */
#include "platform/process.h"

#include <unistd.h>

#include <cstdlib>

namespace platform {

std::optional<std::string> Environment(const char* name) {
    const char* value = secure_getenv(name);
    if (!value) return std::nullopt;
    return value;
}

std::uint32_t ProcessId() {
    return static_cast<std::uint32_t>(getpid());
}

std::uint32_t ThreadId() {
    return static_cast<std::uint32_t>(gettid());
}

} // namespace platform
