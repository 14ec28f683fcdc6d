// For keys and passwords: clears them before their memory goes back to others.
#pragma once

#include <cstddef>
#include <cstring>
#include <string>

namespace common {

// A plain memset of memory that nobody reads again is left out by the compiler.
inline void Wipe(void* data, std::size_t size) {
    if (size == 0) return;
    std::memset(data, 0, size);
    asm volatile("" : : "r"(data) : "memory");
}

// All that the string ever held, short strings that were moved away included.
inline void Wipe(std::string& text) {
    text.resize(text.capacity());
    Wipe(text.data(), text.size());
    text.clear();
}

} // namespace common
