// The context templates of generic and refinement coding (T.88 6.2.5.3 and 6.3.5.3), for both directions.
//
// A row function walks over one row, forms the context of each pixel and calls `code(context, x)`, which
// codes or decodes the pixel and returns it. The pixels are stored in `row`, so an encoder passes the row
// being coded: it is written with what it holds. Rows need one readable byte past their pixels, as JB2_Bitmap
// has it.
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"

namespace jbig2 {

// Where the pixels of each row sit in a context: `ahead` is the distance of the rightmost pixel, at bit
// `shift`.
template <unsigned Template>
struct JB2_Generic_Template;
template <>
struct JB2_Generic_Template<0> {
    static constexpr unsigned aboveAhead = 3, aboveShift = 4, topAhead = 2, topShift = 11, bits = 16;
    static constexpr std::uint32_t typicalContext = 0x9B25;
};
template <>
struct JB2_Generic_Template<1> {
    static constexpr unsigned aboveAhead = 3, aboveShift = 3, topAhead = 2, topShift = 9, bits = 13;
    static constexpr std::uint32_t typicalContext = 0x0795;
};
template <>
struct JB2_Generic_Template<2> {
    static constexpr unsigned aboveAhead = 2, aboveShift = 2, topAhead = 1, topShift = 7, bits = 10;
    static constexpr std::uint32_t typicalContext = 0x00E5;
};
template <>
struct JB2_Generic_Template<3> { // has no pixels in the topmost row
    static constexpr unsigned aboveAhead = 2, aboveShift = 4, topAhead = 0, topShift = 10, bits = 10;
    static constexpr std::uint32_t typicalContext = 0x0195;
};

// With the adaptive pixels at their nominal places. `above` and `top` are the rows y - 1 and y - 2.
template <unsigned Template, class Code>
inline void JB2_Generic_Row(std::uint32_t width, std::uint8_t* row, const std::uint8_t* above,
                            const std::uint8_t* top, Code&& code) {
    using T = JB2_Generic_Template<Template>;
    constexpr bool hasTop = T::topShift < T::bits;
    constexpr std::uint32_t keep =
        ((1u << T::bits) - 1) & ~(1u | 1u << T::aboveShift | (hasTop ? 1u << T::topShift : 0u));

    std::uint32_t context = std::uint32_t{above[0]} >> (7 - T::aboveAhead) << T::aboveShift;
    if (hasTop) context |= std::uint32_t{top[0]} >> (7 - T::topAhead) << T::topShift;
    for (std::uint32_t left = width; left > 0; ++row, ++above, ++top) {
        const std::uint32_t x = width - left;
        const std::uint32_t aboveBits = std::uint32_t{above[0]} << 8 | above[1];
        const std::uint32_t topBits = hasTop ? std::uint32_t{top[0]} << 8 | top[1] : 0;
        if constexpr (requires { code.Skip_White(row, above, top, left / 8); }) {
            // In white surroundings all contexts are 0, and whole stretches can be had at once.
            if (context == 0 && aboveBits == 0 && topBits == 0 && left >= 8) {
                if (const std::uint32_t bytes = code.Skip_White(row, above, hasTop ? top : above, left / 8)) {
                    row += bytes - 1, above += bytes - 1, top += bytes - 1;
                    left -= 8 * bytes;
                    continue;
                }
            }
        }
        std::uint32_t pixels = 0;
        const auto step = [&](unsigned k) {
            const std::uint32_t pixel = code(context, x + k);
            pixels = pixels << 1 | pixel;
            context =
                (context << 1 & keep) | pixel | (aboveBits >> (14 - T::aboveAhead - k) & 1) << T::aboveShift;
            if (hasTop) context |= (topBits >> (14 - T::topAhead - k) & 1) << T::topShift;
        };
        if (left >= 8) {
            step(0), step(1), step(2), step(3), step(4), step(5), step(6), step(7);
            *row = static_cast<std::uint8_t>(pixels);
            left -= 8;
        } else {
            for (unsigned k = 0; k < left; ++k) step(k);
            *row = static_cast<std::uint8_t>(pixels << (8 - left));
            left = 0;
        }
    }
}

// A reference bitmap moved by its offsets, so that its pixel (x - dx, y - dy) meets pixel (x, y) of the
// bitmap being coded. Whatever lies outside the reference is white.
class JB2_Refinement_Reference {
public:
    JB2_Refinement_Reference(JB2_Memory& memory, const JB2_Bitmap& reference, std::int64_t dx,
                             std::int64_t dy, std::uint32_t width, std::uint32_t height);

    // Row y - 1 + n of the moved reference for n = 0 to 2; its first byte holds the columns -8 to -1.
    [[nodiscard]] const std::uint8_t* Row(std::uint32_t y, unsigned n) const { return m_moved.Row(y + n); }

private:
    JB2_Bitmap m_moved;
};

// With the adaptive pixels at their nominal places. `above` is row y - 1 of the bitmap being coded.
template <unsigned Template, class Code>
inline void JB2_Refinement_Row(std::uint32_t width, std::uint8_t* row, const std::uint8_t* above,
                               const JB2_Refinement_Reference& reference, std::uint32_t y, Code&& code) {
    const std::uint8_t* r0 = reference.Row(y, 0);
    const std::uint8_t* r1 = reference.Row(y, 1);
    const std::uint8_t* r2 = reference.Row(y, 2);
    // Each window holds the pixels up to column x + 1 in its low bits.
    std::uint32_t a = above[0] >> 7;
    std::uint32_t w0 = (r0[0] << 1 | r0[1] >> 7), w1 = (r1[0] << 1 | r1[1] >> 7),
                  w2 = (r2[0] << 1 | r2[1] >> 7);
    std::uint32_t last = 0;
    for (std::uint32_t x = 0; x < width; ++x) {
        const std::uint32_t next = x + 1, shift = 7 - (next & 7);
        a = a << 1 | (above[next >> 3] >> shift & 1);
        w0 = w0 << 1 | (r0[(next >> 3) + 1] >> shift & 1);
        w1 = w1 << 1 | (r1[(next >> 3) + 1] >> shift & 1);
        w2 = w2 << 1 | (r2[(next >> 3) + 1] >> shift & 1);
        std::uint32_t context = last | (a & 7) << 1;
        if constexpr (Template == 0) {
            context |= (w2 & 7) << 4 | (w1 & 7) << 7 | (w0 & 7) << 10;
        } else {
            context |= (w2 & 3) << 4 | (w1 & 7) << 6 | (w0 & 2) << 8;
        }
        last = code(context, x);
        const unsigned bit = 7 - (x & 7);
        row[x >> 3] = static_cast<std::uint8_t>((row[x >> 3] & ~(1u << bit)) | last << bit);
    }
}

} // namespace jbig2
