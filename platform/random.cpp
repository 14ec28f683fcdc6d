/*
 * Fills memory from the system's random source, and writes 16 such bytes as the text of a UUID.
 */
#include "platform/random.h"

#include "platform/descriptor.h"

#include <sys/random.h>

#include <array>
#include <system_error>

namespace platform {

void RandomBytes(void* to, std::size_t count) {
    auto* next = static_cast<unsigned char*>(to);
    while (count > 0) {
        // getrandom may give fewer bytes than asked for, so the loop goes on behind those it got.
        const ssize_t got = Uninterrupted([&] { return getrandom(next, count, 0); });
        if (got <= 0) throw std::system_error(errno, std::generic_category(), "No random bytes");
        next += got;
        count -= static_cast<std::size_t>(got);
    }
}

std::string NewUuid() {
    std::array<unsigned char, 16> bytes;
    RandomBytes(bytes.data(), bytes.size());
    // For example, 0xB7 becomes 0x47, and 0xE5 in the byte below becomes 0xA5.
    bytes[6] = (bytes[6] & 0x0F) | 0x40; // RFC 9562, 5.4: version and variant
    bytes[8] = (bytes[8] & 0x3F) | 0x80;
    std::string text;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
        text += "0123456789abcdef"[bytes[i] >> 4];
        text += "0123456789abcdef"[bytes[i] & 15];
    }
    return text;
}

} // namespace platform
