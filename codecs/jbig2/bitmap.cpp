/*
 * Holds bitmaps with one bit a pixel, the highest bit leftmost, and combines them row by row.
 * JB2_Bitmap_Combine clips the rectangle, JB2_Line_Combine picks the operator, and CombineBytes
 * shifts the source into place and works on whole bytes, with masks for the two ends. Pixels
 * outside the given range keep their value, also where they share a byte with it.
 */
#include "codecs/jbig2/bitmap.h"

#include <algorithm>
#include <cstring>

#include "common/checked.h"

namespace jbig2 {

namespace {

template <class Combine>
void CombineBytes(std::uint8_t* to, const std::uint8_t* from, std::uint32_t width, std::int64_t x,
                  Combine combine) {
    // A negative x skips pixels of the source instead: x = -3 starts at its bit 3.
    const std::uint64_t toBit = x > 0 ? static_cast<std::uint64_t>(x) : 0;
    const std::uint64_t fromBit = x < 0 ? static_cast<std::uint64_t>(-x) : 0;
    to += toBit / 8;
    const unsigned lead = toBit % 8; // pixels of the first byte that stay
    // For x = 5 and width 10, lead is 5, count is 22 / 8 = 2 and tail is 16 - 5 - 10 = 1. The
    // masks below then become 0x07 and 0xFE.
    const std::uint64_t count = (std::uint64_t{lead} + width + 7) / 8;
    const unsigned tail = static_cast<unsigned>(8 * count - lead - width); // and of the last byte

    // The source pixels of destination byte i start at bit first + 8 * i of `from`; for i = 0 that may lie
    // before the source.
    const std::int64_t first = static_cast<std::int64_t>(fromBit) - lead;
    const std::int64_t lastByte = static_cast<std::int64_t>((fromBit + width - 1) / 8);
    // In the same example `first` is -5, so shift is 3 and start is -1. Byte 0 takes from[0] >> 5,
    // and byte 1 takes from[0] << 3 with from[1] >> 5.
    const unsigned shift = static_cast<unsigned>(first & 7);
    const std::int64_t start = first >> 3;
    const auto edge = [&](std::uint64_t i, unsigned mask) {
        const std::int64_t at = start + static_cast<std::int64_t>(i);
        unsigned pixels = 0;
        // Both tests keep the reads inside the source row: nothing lies before its first byte, and
        // the byte after the last wanted pixel may not exist.
        if (at >= 0) pixels = from[at] << shift;
        if (shift != 0 && at + 1 <= lastByte) pixels |= from[at + 1] >> (8 - shift);
        to[i] = static_cast<std::uint8_t>((to[i] & ~mask) | (combine(to[i], pixels) & mask));
    };

    const unsigned firstMask = 0xFFu >> lead, lastMask = 0xFFu << tail & 0xFF;
    // Within a single byte both ends must be masked at once, or pixels on one side would be lost.
    if (count == 1) return edge(0, firstMask & lastMask);
    edge(0, firstMask);
    // `start` is at least -1, so this never points before the source. The bytes between the ends
    // are covered completely and need neither masks nor bounds tests.
    const std::uint8_t* source = from + (start + 1); // holds the pixels of destination byte 1 on
    if (shift == 0) {
        for (std::uint64_t i = 1; i + 1 < count; ++i)
            to[i] = static_cast<std::uint8_t>(combine(to[i], source[i - 1]));
    } else {
        for (std::uint64_t i = 1; i + 1 < count; ++i) {
            const unsigned pixels = source[i - 1] << shift | source[i] >> (8 - shift);
            to[i] = static_cast<std::uint8_t>(combine(to[i], pixels));
        }
    }
    edge(count - 1, lastMask);
}

} // namespace

void JB2_Line_Combine(std::uint8_t* destination, const std::uint8_t* source, std::uint32_t width,
                      std::int64_t x, JB2_Operator op) {
    // CombineBytes needs at least one pixel: its width - 1 would wrap round at 0.
    if (width == 0) return;
    // Choosing the operator out here gives each one a loop of its own, without a decision for
    // every byte.
    switch (op) {
    case JB2_Operator::Or:
        return CombineBytes(destination, source, width, x, [](unsigned d, unsigned s) { return d | s; });
    case JB2_Operator::And:
        return CombineBytes(destination, source, width, x, [](unsigned d, unsigned s) { return d & s; });
    case JB2_Operator::Xor:
        return CombineBytes(destination, source, width, x, [](unsigned d, unsigned s) { return d ^ s; });
    case JB2_Operator::Xnor:
        return CombineBytes(destination, source, width, x, [](unsigned d, unsigned s) { return ~(d ^ s); });
    default:
        return CombineBytes(destination, source, width, x, [](unsigned, unsigned s) { return s; });
    }
}

void JB2_Line_Set_Bits(std::uint8_t* line, std::uint32_t first, std::uint32_t count) {
    if (count == 0) return;
    // In 64 bits, as the sum may pass the range of 32.
    const std::uint64_t end = std::uint64_t{first} + count;
    std::uint8_t* from = line + first / 8;
    std::uint8_t* last = line + (end - 1) / 8;
    // For first = 3 and count = 10 the masks are 0x1F and, after the cast, 0xF8: bits 3 to 7 and 8
    // to 12.
    const unsigned firstMask = 0xFFu >> (first & 7), lastMask = 0xFFu << (7 - ((end - 1) & 7));
    if (from == last) {
        *from |= static_cast<std::uint8_t>(firstMask & lastMask);
        return;
    }
    *from++ |= static_cast<std::uint8_t>(firstMask);
    // The length is 0 when the two end bytes are neighbours.
    std::memset(from, 0xFF, static_cast<std::size_t>(last - from));
    *last |= static_cast<std::uint8_t>(lastMask);
}

void JB2_Bitmap::Reset(std::uint32_t width, std::uint32_t height) {
    // A square of 46,000 pixels: beyond any scan, and small enough that a hostile header can't take all
    // memory.
    constexpr std::uint64_t largest = std::uint64_t{1} << 28;
    // Rounded up to full bytes, plus two spare ones: 10 pixels take 4 bytes.
    const std::uint64_t stride = (std::uint64_t{width} + 7) / 8 + 2;
    const auto size = common::BoundedProduct(largest, stride, std::uint64_t{height});
    if (!size) throw std::bad_alloc();
    // Old pixels are cleared too, so nothing survives a Reset.
    m_bytes.assign(*size, 0);
    m_width = width;
    m_height = height;
    m_stride = stride;
}

// `pixels` must not point into this bitmap, since Reset clears it before the first row is read.
// Going row by row allows for different strides.
void JB2_Bitmap::Copy(const JB2_Bitmap_View& pixels) {
    Reset(pixels.width, pixels.height);
    for (std::uint32_t y = 0; y < m_height; ++y) {
        JB2_Line_Combine(Row(y), pixels.rows + y * pixels.stride, m_width, 0, JB2_Operator::Replace);
    }
}

void JB2_Bitmap::Blacken() {
    // Only m_width bits are set, so the padding at the end of a row stays 0.
    for (std::uint32_t y = 0; y < m_height; ++y) JB2_Line_Set_Bits(Row(y), 0, m_width);
}

void JB2_Bitmap_Combine(JB2_Bitmap& destination, const JB2_Bitmap& source, std::int64_t x, std::int64_t y,
                        JB2_Operator op) {
    const std::int64_t left = std::max<std::int64_t>(x, 0);
    const std::int64_t right = std::min<std::int64_t>(x + source.Width(), destination.Width());
    const std::int64_t top = std::max<std::int64_t>(y, 0);
    const std::int64_t bottom = std::min<std::int64_t>(y + source.Height(), destination.Height());
    // A negative width would turn into a huge one in the cast below. Rows need no such test, as
    // the loop then doesn't run.
    if (left >= right) return;
    for (std::int64_t row = top; row < bottom; ++row) {
        // x goes in unclipped, for the line function needs it to skip source pixels. With x = -3
        // and a source 10 wide, the width is 7 and pixels 3 to 9 are used.
        JB2_Line_Combine(destination.Row(static_cast<std::uint32_t>(row)),
                         source.Row(static_cast<std::uint32_t>(row - y)),
                         static_cast<std::uint32_t>(right - left), x, op);
    }
}

} // namespace jbig2
