#pragma once

#include <cstddef>

namespace platform {

// For many megabytes that are about to be filled: where the system has large pages, it needs few of them. The
// memory is mapped much faster then. Does nothing where there are none.
void PreferLargePages(void* memory, std::size_t size);

// For a mapped file: what has been looked at leaves the memory, and is read again when it is needed.
void ForgetPages(const void* file, std::size_t size);

} // namespace platform
