// What a glyph program of a PostScript font does, whichever of the two charstring languages it is written in.
#pragma once

#include "base/geometry.h"

#include <array>
#include <cstdint>
#include <span>

namespace PS {

// Interpreters call it, converters and outlines take from it what they need. Points and stems are absolute,
// in units of the glyph. The width comes first. A glyph may be composed of two others instead of drawing
// itself.
class CGlyphSink {
public:
    virtual ~CGlyphSink() = default;

    virtual void SetWidth(double /*width*/) {}
    virtual void HStem(double /*y*/, double /*height*/) {}
    virtual void VStem(double /*x*/, double /*width*/) {}
    // The stems so far hold no longer; others follow.
    virtual void EndStems() {}
    // One bit for each stem declared so far, the first in the highest bit: those in force from here on.
    virtual void HintMask(std::span<const std::uint8_t> /*mask*/) {}
    virtual void MoveTo(BSE::CPoint /*to*/) {}
    virtual void LineTo(BSE::CPoint /*to*/) {}
    virtual void CurveTo(BSE::CPoint /*control1*/, BSE::CPoint /*control2*/, BSE::CPoint /*to*/) {}
    // Two curves that may be drawn as a line while they differ from it by less than `depth` hundredths of a
    // pixel.
    virtual void Flex(const std::array<BSE::CPoint, 6>& points, double /*depth*/) {
        CurveTo(points[0], points[1], points[2]);
        CurveTo(points[3], points[4], points[5]);
    }
    virtual void ClosePath() {}
    // The glyphs that StandardEncoding gives to the two codes, the second one moved by `offset`.
    virtual void Compose(int /*base*/, int /*accent*/, BSE::CPoint /*offset*/) {}
};

} // namespace PS
