#pragma once

#include <cstddef>
#include <string>

namespace platform {

// Fit for keys and salts. Throws std::system_error when the system has none to give: weaker bytes in their
// place would go unnoticed.
void RandomBytes(void* to, std::size_t count);

// Version 4, 36 characters, lower case.
[[nodiscard]] std::string NewUuid();

} // namespace platform
