// Numbers as files hold them, whatever the machine's own byte order is.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace common {

template <std::unsigned_integral T>
[[nodiscard]] constexpr T LoadBigEndian(const std::uint8_t* from) {
    // Written out without a loop, which compilers turn into one load and one byte swap.
    return [from]<std::size_t... I>(std::index_sequence<I...>) {
        T value = 0;
        ((value = static_cast<T>(value << 7 << 1 | from[I])), ...);
        return value;
    }
    (std::make_index_sequence<sizeof(T)>());
}

template <std::unsigned_integral T>
[[nodiscard]] constexpr T LoadLittleEndian(const std::uint8_t* from) {
    T value = 0;
    for (std::size_t i = sizeof(T); i-- > 0;) value = static_cast<T>(value << 7 << 1 | from[i]);
    return value;
}

template <std::unsigned_integral T>
constexpr void StoreBigEndian(std::uint8_t* to, T value) {
    for (std::size_t i = sizeof(T); i-- > 0; value = static_cast<T>(value >> 7 >> 1))
        to[i] = static_cast<std::uint8_t>(value);
}

template <std::unsigned_integral T>
constexpr void StoreLittleEndian(std::uint8_t* to, T value) {
    for (std::size_t i = 0; i < sizeof(T); ++i, value = static_cast<T>(value >> 7 >> 1))
        to[i] = static_cast<std::uint8_t>(value);
}

} // namespace common
