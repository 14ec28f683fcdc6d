// Arithmetic on numbers that came from a file: a result that doesn't fit says so instead of wrapping.
#pragma once

#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <type_traits>

namespace common {

template <std::integral T>
[[nodiscard]] constexpr std::optional<T> CheckedAdd(T a, std::type_identity_t<T> b) {
    T result{};
    if (__builtin_add_overflow(a, b, &result)) return std::nullopt;
    return result;
}

template <std::integral T>
[[nodiscard]] constexpr std::optional<T> CheckedMultiply(T a, std::type_identity_t<T> b) {
    T result{};
    if (__builtin_mul_overflow(a, b, &result)) return std::nullopt;
    return result;
}

// Product of all factors, or nothing when it exceeds `bound`. Meant for sizes in bytes.
template <std::same_as<std::uint64_t>... Factors>
[[nodiscard]] constexpr std::optional<std::uint64_t> BoundedProduct(std::uint64_t bound, Factors... factors) {
    std::uint64_t product = 1;
    bool fits = true;
    ((fits = fits && !__builtin_mul_overflow(product, factors, &product)), ...);
    if (!fits || product > bound) return std::nullopt;
    return product;
}

// The value as another integer type, or nothing when it doesn't fit there.
template <std::integral To, std::integral From>
[[nodiscard]] constexpr std::optional<To> CheckedCast(From value) {
    To result{};
    if (__builtin_add_overflow(value, From{0}, &result)) return std::nullopt;
    return result;
}

// Out-of-range casts of a double are undefined; files and hosts rely on 0x80000000 for them.
[[nodiscard]] constexpr std::int32_t ToInt32(double value) {
    if (value > -2147483649.0 && value < 2147483648.0) return static_cast<std::int32_t>(value);
    return std::numeric_limits<std::int32_t>::min();
}

} // namespace common
