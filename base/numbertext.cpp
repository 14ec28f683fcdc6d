/*
 * Converts integers and floating-point numbers to text in a buffer of the caller. Integers are
 * written from the last digit backwards. A floating-point number is first reduced to six rounded
 * digits and a decimal exponent, then laid out with point and zeros, and finally copied as far as
 * it fits. There are two ways to the six digits: a quick one with a table of powers, and a slower
 * one that defines the result and takes over in doubtful cases.
 */
#include "base/numbertext.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace BSE {

namespace {

// Powers of ten this small are exact as doubles, so scaling by one rounds only once.
constexpr double kPowers[] = {1e0, 1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                              1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
constexpr int kHighestPower = std::size(kPowers) - 1;

// Digits, right-aligned before the NUL at the buffer's end, with `sign` in front unless it is NUL.
template <unsigned Base>
std::string_view WriteNumber(std::uint64_t value, char sign, char* buffer, std::size_t size, bool zeroFill) {
    if (size == 0) return {};
    char* const end = buffer + size - 1;
    *end = '\0';
    char* next = end;
    // Runs at least once, so 0 gives "0". A full buffer ends it early: 12345 in 4 bytes becomes
    // "345".
    while (next > buffer) {
        *--next = "0123456789ABCDEF"[value % Base];
        value /= Base;
        if (value == 0) break;
    }
    if (zeroFill) {
        std::fill(buffer, next, '0');
        next = buffer;
        // The sign takes the first place even from a digit: -5 in 5 bytes gives "-005", -1234
        // gives "-234". With a size of 1 there is only the NUL, which must stay.
        if (sign && next < end) *next = sign;
    } else if (sign && next > buffer) {
        *--next = sign;
    }
    return {next, static_cast<std::size_t>(end - next)};
}

// The six digits with point and zeros where the exponent wants them; at most some 330 characters.
char* WriteDigits(SixDigits number, char* to) {
    char digits[6];
    for (int i = 6; i-- > 0; number.digits /= 10) digits[i] = static_cast<char>('0' + number.digits % 10);

    // No digit is left for behind the point: 123456 with exponent 7 becomes "12345600".
    if (number.exponent >= 5) {
        to = std::copy_n(digits, 6, to);
        if (number.exponent == 5) *to++ = '.';
        return std::fill_n(to, number.exponent - 5, '0');
    }
    // Digits in front of the point. For 123456, exponent 2 gives "123.456"; exponent -3 gives 0
    // here, two zeros after the point and "0.00123456".
    const int whole = std::max(number.exponent + 1, 0);
    if (whole == 0) *to++ = '0';
    to = std::copy_n(digits, whole, to);
    *to++ = '.';
    to = std::fill_n(to, std::max(-1 - number.exponent, 0), '0');
    return std::copy_n(digits + whole, 6 - whole, to);
}

} // namespace

std::string_view DoubleToText(double value, char* buffer, std::size_t size) {
    if (!buffer || size == 0) return {};
    // The longest text belongs to the smallest doubles: sign, "0.", 323 zeros and six digits make
    // 332.
    char text[360];
    char* end = text;
    if (value == 0 || !std::isfinite(value)) {
        *end++ = '0';
    } else {
        const SixDigits number = FastSixDigits(std::fabs(value));
        if (value < 0) *end++ = '-';
        end = WriteDigits(number, end);
        // From exponent 5 on, zeros at the end belong to the number. Below that there is a point,
        // where the loop stops at the latest: "2.00000" becomes "2". Text that will be cut keeps
        // its zeros.
        if (number.exponent < 5 && end < text + size) {
            while (end[-1] == '0') --end;
            if (end[-1] == '.') --end;
        }
    }
    const std::size_t length = std::min<std::size_t>(end - text, size - 1);
    std::memcpy(buffer, text, length);
    buffer[length] = '\0';
    return {buffer, length};
}

SixDigits PlainSixDigits(double value) {
    // Below this a power of ten is no longer exact enough to divide by.
    if (value < 1e-290) {
        // One step is enough: even the smallest double is far above the limit after scaling.
        const SixDigits scaled = PlainSixDigits(value * 1e200);
        return {scaled.digits, scaled.exponent - 200};
    }
    double exponent = std::floor(std::log10(value));
    // Adds half a unit of the sixth digit, as the digits below are cut off. 9.999996 becomes
    // 10.000001, which the next lines turn into 1.00000 with an exponent one higher.
    double mantissa = value / std::pow(10.0, exponent) + 0.000005;
    if (mantissa >= 10) {
        exponent += 1;
        mantissa /= 10;
    }
    std::uint32_t digits = 0;
    for (int i = 0; i < 6; ++i) {
        const double digit = std::floor(mantissa);
        digits = digits * 10 + static_cast<std::uint32_t>(digit);
        mantissa = (mantissa - digit) * 10;
    }
    return {digits, static_cast<int>(exponent)};
}

SixDigits FastSixDigits(double value) {
    // These limits keep the table indexes in range: 1e-9 needs 5 + 9 = 14, and below 1e15 the
    // exponent ends at 14.
    if (!(value >= 1e-9 && value < 1e15)) return PlainSixDigits(value);
    int exponent = 0;
    double scaled; // 100000 to 1000000
    if (value >= 1) {
        while (exponent < kHighestPower - 1 && value >= kPowers[exponent + 1]) ++exponent;
        // Multiplies or divides so that the index isn't negative: 1234.5 * 100 and 15000000 / 100
        // both have six digits in front of the point.
        scaled = exponent <= 5 ? value * kPowers[5 - exponent] : value / kPowers[exponent - 5];
    } else {
        do --exponent;
        while (value * kPowers[-exponent] < 1);
        // For 0.0123 the loop stops at -2, and 0.0123 * 1e7 is 123000.
        scaled = value * kPowers[5 - exponent];
    }
    scaled += 0.5;
    // Both ways round a little differently on their way to the last digit. That only matters next to the
    // border between two digits, where the definition decides.
    const auto digits = static_cast<std::uint32_t>(scaled);
    const double rest = scaled - digits;
    // 1.000005 scales to about 100000.5 and lands next to 100001 after adding 0.5, so the slow way
    // decides.
    if (rest < 1e-7 || rest > 1 - 1e-7) return PlainSixDigits(value);
    // 999999.7 was rounded up to seven digits: it becomes 100000 with exponent 6.
    if (digits >= 1000000) return {100000, exponent + 1};
    return {digits, exponent};
}

std::string_view IntToDec(std::int64_t value, char* buffer, std::size_t size, bool zeroFill) {
    const bool negative = value < 0;
    // Negated without a sign, because the smallest std::int64_t has no positive counterpart.
    const auto magnitude =
        negative ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value);
    return WriteNumber<10>(magnitude, negative ? '-' : '\0', buffer, size, zeroFill);
}

std::string_view UIntToDec(std::uint64_t value, char* buffer, std::size_t size, bool zeroFill) {
    return WriteNumber<10>(value, '\0', buffer, size, zeroFill);
}

std::string_view UIntToHex(std::uint64_t value, char* buffer, std::size_t size, bool zeroFill) {
    return WriteNumber<16>(value, '\0', buffer, size, zeroFill);
}

} // namespace BSE
