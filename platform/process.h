#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace platform {

// Nothing when the variable is missing, and always in a program that runs with raised rights.
[[nodiscard]] std::optional<std::string> Environment(const char* name);

[[nodiscard]] std::uint32_t ProcessId();
[[nodiscard]] std::uint32_t ThreadId();

} // namespace platform
