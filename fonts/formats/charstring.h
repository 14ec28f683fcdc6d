// What both languages of glyph programs write alike (Adobe Technical Note 5177; Type 1 Font
// Format, chapter 6).
#pragma once

#include "common/depthguard.h"
#include "fonts/formats/bytereader.h"
#include "fonts/formats/glyphpen.h"

#include <vector>

namespace PS {

// Each language has some that the other lacks; none means different things in the two.
enum CharStringOperator : int {
    kHStem = 1,
    kVStem = 3,
    kVMoveTo = 4,
    kRLineTo = 5,
    kHLineTo = 6,
    kVLineTo = 7,
    kRRCurveTo = 8,
    kClosePath = 9,
    kCallSubr = 10,
    kReturn = 11,
    kEscape = 12,
    kHsbw = 13,
    kEndChar = 14,
    kObsolete = 15,
    kHStemHM = 18,
    kHintMask = 19,
    kCntrMask = 20,
    kRMoveTo = 21,
    kHMoveTo = 22,
    kVStemHM = 23,
    kRCurveLine = 24,
    kRLineCurve = 25,
    kVVCurveTo = 26,
    kHHCurveTo = 27,
    kShortInt = 28,
    kCallGSubr = 29,
    kVHCurveTo = 30,
    kHVCurveTo = 31,
};

// The number that begins with `byte`, which is 28 or from 32 to 254, or 255 for a fixed-point number.
[[nodiscard]] inline double ReadNumber(int byte, CByteReader& in) {
    if (byte == 28) return static_cast<std::int16_t>(in.ReadUInt16());
    if (byte <= 246) return byte - 139;
    if (byte <= 250) return (byte - 247) * 256 + in.ReadByte() + 108;
    if (byte <= 254) return (251 - byte) * 256 - in.ReadByte() - 108;
    return static_cast<std::int32_t>(in.ReadUInt32()) / 65536.0;
}

// Hands over each number and operator with its first byte, up to the end, the return, or the first that isn't
// taken. False when the program is broken or nested too deeply.
template <typename IsRunning, typename Take>
[[nodiscard]] bool ReadProgram(CByteReader in, int& depth, IsRunning isRunning, Take take) {
    const common::DepthGuard level(depth, kDeepestCall);
    while (level.Ok() && isRunning() && in.GetRest() > 0) {
        const int byte = in.ReadByte();
        if (byte == kReturn) return true;
        if (!take(byte, in) || !in.IsOk()) return false;
    }
    return level.Ok();
}

// The one or two bytes of a number from -1131 to 1131; false for any other.
[[nodiscard]] inline bool AppendShortNumber(std::vector<std::uint8_t>& to, std::int32_t value) {
    if (value >= -107 && value <= 107) {
        to.push_back(static_cast<std::uint8_t>(value + 139));
        return true;
    }
    if (value < -1131 || value > 1131) return false;
    const int rest = (value < 0 ? -value : value) - 108;
    to.push_back(static_cast<std::uint8_t>((value < 0 ? 251 : 247) + rest / 256));
    to.push_back(static_cast<std::uint8_t>(rest));
    return true;
}

} // namespace PS
