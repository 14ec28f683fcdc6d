// The fixed headers at the start of a segment's data: page information and the region kinds (T.88 7.4).
// Read returns the code of the first field that can't be read; Write stores the whole header.
#pragma once

#include <array>
#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/segment.h"

namespace jbig2 {

struct JB2_Page_Info {
    static constexpr std::uint32_t length = 19;

    std::uint32_t width = 0;
    std::uint32_t height = 0; // 0xFFFFFFFF: not given, the page is striped
    std::uint32_t xResolution = 0;
    std::uint32_t yResolution = 0;
    std::uint8_t flags = 0;
    std::uint16_t striping = 0;
    bool fromStripes = false; // the height was found in the stripes

    [[nodiscard]] std::int32_t Read(JB2_Segment& segment);
    [[nodiscard]] std::int32_t Write(JB2_Segment& segment) const;
    [[nodiscard]] bool Default_Pixel() const { return flags & 4; }
};

struct JB2_Region_Info {
    static constexpr std::uint32_t length = 17;

    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t x = 0;
    std::uint32_t y = 0;
    std::uint8_t flags = 0; // bits 0-2: the external combination operator

    [[nodiscard]] std::int32_t Read(JB2_Segment& segment);
    [[nodiscard]] std::int32_t Write(JB2_Segment& segment) const; // -500 for a width or height of 0
};

// An adaptive template pixel, relative to the pixel being coded.
struct JB2_AT_Pixel {
    std::int8_t x = 0;
    std::int8_t y = 0;
    bool operator==(const JB2_AT_Pixel&) const = default;
};

using JB2_Generic_AT = std::array<JB2_AT_Pixel, 4>; // templates 1 to 3 use the first only
using JB2_Refinement_AT = std::array<JB2_AT_Pixel, 2>;

constexpr unsigned JB2_AT_Count(unsigned genericTemplate) {
    return genericTemplate == 0 ? 4 : 1;
}

constexpr JB2_Generic_AT JB2_Nominal_AT(unsigned genericTemplate) {
    switch (genericTemplate) {
    case 0:
        return {{{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}};
    case 1:
        return {{{3, -1}}};
    default:
        return {{{2, -1}}};
    }
}
constexpr JB2_Refinement_AT JB2_Nominal_Refinement_AT = {{{-1, -1}, {-1, -1}}};

struct JB2_Generic_Header {
    JB2_Region_Info region;
    bool mmr = false;
    std::uint8_t genericTemplate = 0;
    bool typicalPrediction = false;
    JB2_Generic_AT at = JB2_Nominal_AT(0);

    [[nodiscard]] std::uint32_t Length() const {
        return JB2_Region_Info::length + 1 + (mmr ? 0 : 2 * JB2_AT_Count(genericTemplate));
    }
    [[nodiscard]] std::int32_t Read(JB2_Segment& segment);
    [[nodiscard]] std::int32_t Write(JB2_Segment& segment) const;
};

enum class JB2_Corner : std::uint8_t { BottomLeft = 0, TopLeft = 1, BottomRight = 2, TopRight = 3 };

struct JB2_Text_Region_Header {
    JB2_Region_Info region;
    bool huffman = false;
    bool refine = false;
    std::uint8_t logStrips = 0; // strips are 1 << logStrips rows high
    JB2_Corner corner = JB2_Corner::TopLeft;
    bool transposed = false;
    JB2_Operator combination = JB2_Operator::Or;
    bool defaultPixel = false;
    std::int8_t dsOffset = 0; // -16 to 15
    std::uint8_t refinementTemplate = 0;
    std::uint16_t huffmanFlags = 0;
    JB2_Refinement_AT at = JB2_Nominal_Refinement_AT;
    std::uint32_t instances = 0;

    [[nodiscard]] std::uint32_t Length() const {
        return JB2_Region_Info::length + 2 + (huffman ? 2 : 0) + (refine && refinementTemplate == 0 ? 4 : 0) +
               4;
    }
    [[nodiscard]] std::int32_t Read(JB2_Segment& segment);
    [[nodiscard]] std::int32_t Write(JB2_Segment& segment) const;
};

} // namespace jbig2
