/*
 * Converts pixels between RGB and YCbCr, three bytes each, by way of fractions from 0 to 1 in
 * which the two colour differences are centred on 0.5. ToByte clamps and scales each result. A
 * pixel is read whole before its result is written, so from and to may be the same buffer.
 */
#include "base/filters/ycbcr.h"

#include <algorithm>

namespace BSE {
namespace {

// 0.5 gives 127, because 127.5 loses its fraction in the cast.
unsigned char ToByte(double value) {
    return static_cast<unsigned char>(std::clamp(value, 0.0, 1.0) * 255);
}

} // namespace

std::string_view CColorSpaceYCC::GetComponentName(int index) const {
    constexpr std::string_view names[] = {"Y", "Cb", "Cr"};
    return index >= 0 && index < 3 ? names[index] : std::string_view();
}

// The order of the terms decides how results round, so it stays as it is.
bool CColorSpaceYCC::ToRGB(const unsigned char* from, unsigned char* to, std::int64_t count) const {
    for (; count > 0; --count, from += 3, to += 3) {
        const double y = from[0] / 255.0;
        const double cb = from[1] / 255.0 - 0.5;
        const double cr = from[2] / 255.0 - 0.5;
        to[0] = ToByte(1.402 * cr + y);
        to[1] = ToByte(y - 0.3441362862010222 * cb - 0.7141362862010222 * cr);
        to[2] = ToByte(1.772 * cb + y);
    }
    return true;
}

bool CColorSpaceYCC::FromRGB(const unsigned char* from, unsigned char* to, std::int64_t count) const {
    for (; count > 0; --count, from += 3, to += 3) {
        const double r = from[0] / 255.0;
        const double g = from[1] / 255.0;
        const double b = from[2] / 255.0;
        const double y = 0.587 * g + 0.299 * r + 0.114 * b;
        to[0] = ToByte(y);
        // The factors are 1 / 1.772 and 1 / 1.402, the inverse of those in ToRGB. They bring the
        // differences into the range -0.5 to 0.5.
        to[1] = ToByte((b - y) * 0.5643340857787811 + 0.5);
        to[2] = ToByte((r - y) * 0.7132667617689015 + 0.5);
    }
    return true;
}

} // namespace BSE
