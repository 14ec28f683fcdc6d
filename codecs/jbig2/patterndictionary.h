// Pattern dictionaries (T.88 6.7): the small bitmaps that halftone regions are made of.
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/segment.h"
#include "codecs/jbig2/worklimit.h"

namespace jbig2 {

// The object behind a segment of type 16, owned by it.
class JB2_Pattern_Dict {
public:
    explicit JB2_Pattern_Dict(JB2_Segment& segment) : m_segment(segment), m_patterns(segment.Host().memory) {}

    // Decodes the patterns on first use; the rest is valid after that.
    [[nodiscard]] std::int32_t Decode(JB2_Work_Limit& work);

    [[nodiscard]] std::uint32_t Width() const { return m_width; }
    [[nodiscard]] std::uint32_t Height() const { return m_height; }
    [[nodiscard]] std::uint32_t Gray_Max() const { return m_grayMax; }
    [[nodiscard]] const std::uint8_t* Row(std::uint32_t pattern, std::uint32_t row) const {
        return m_patterns.Row(pattern * m_height + row);
    }

private:
    std::int32_t Decode_Collective_Bitmap(std::uint8_t flags, const JB2_Vector<std::uint8_t>& data,
                                          JB2_Bitmap& bitmap);

    JB2_Segment& m_segment;
    std::uint32_t m_width = 0;
    std::uint32_t m_height = 0;
    std::uint32_t m_grayMax = 0;
    JB2_Bitmap m_patterns; // one below the other
    bool m_decoded = false;
};

} // namespace jbig2
