// Packed bitonal lines and bitmaps: leftmost pixel in the most significant bit, 1 = black.
#pragma once

#include <cstddef>
#include <cstdint>

#include "codecs/jbig2/host.h"

namespace jbig2 {

// The combination operators of T.88.
enum class JB2_Operator : std::uint8_t { Or = 0, And = 1, Xor = 2, Xnor = 3, Replace = 4 };

// Combines `width` pixels of `source` into `destination`: source pixel 0 meets destination pixel x. With x
// negative the source starts at its pixel -x, which meets destination pixel 0, and still `width` pixels are
// combined. Reads and changes only the bytes that hold those pixels.
void JB2_Line_Combine(std::uint8_t* destination, const std::uint8_t* source, std::uint32_t width,
                      std::int64_t x, JB2_Operator op);

// Sets `count` pixels to black from `first` on.
void JB2_Line_Set_Bits(std::uint8_t* line, std::uint32_t first, std::uint32_t count);

inline unsigned JB2_Line_Pixel(const std::uint8_t* line, std::uint32_t x) {
    return line[x >> 3] >> (7 - (x & 7)) & 1;
}

// Pixels that somebody else owns.
struct JB2_Bitmap_View {
    std::uint32_t width;
    std::uint32_t height;
    const std::uint8_t* rows;
    std::size_t stride;
};

// A bitmap of rows with a fixed stride. Pixels past the width are 0, and each row ends in at least two spare
// zero bytes, so that readers may look one byte ahead.
class JB2_Bitmap {
public:
    explicit JB2_Bitmap(JB2_Memory& memory) : m_bytes(memory) {}
    JB2_Bitmap(JB2_Memory& memory, std::uint32_t width, std::uint32_t height) : m_bytes(memory) {
        Reset(width, height);
    }

    // All white. Throws std::bad_alloc also for sizes that no sensible picture has.
    void Reset(std::uint32_t width, std::uint32_t height);
    void Copy(const JB2_Bitmap_View& pixels);
    void Blacken();
    operator JB2_Bitmap_View() const { return {m_width, m_height, m_bytes.data(), m_stride}; }

    [[nodiscard]] std::uint32_t Width() const { return m_width; }
    [[nodiscard]] std::uint32_t Height() const { return m_height; }
    [[nodiscard]] std::size_t Stride() const { return m_stride; }
    [[nodiscard]] std::size_t RowBytes() const { return (std::size_t{m_width} + 7) / 8; }
    [[nodiscard]] JB2_Memory& Memory() const { return m_bytes.get_allocator().Memory(); }
    [[nodiscard]] std::uint8_t* Row(std::uint32_t y) { return m_bytes.data() + y * m_stride; }
    [[nodiscard]] const std::uint8_t* Row(std::uint32_t y) const { return m_bytes.data() + y * m_stride; }

private:
    std::uint32_t m_width = 0;
    std::uint32_t m_height = 0;
    std::size_t m_stride = 0;
    JB2_Vector<std::uint8_t> m_bytes;
};

// Combines the part of `source` that lies inside `destination` when its top left pixel is put at (x, y).
void JB2_Bitmap_Combine(JB2_Bitmap& destination, const JB2_Bitmap& source, std::int64_t x, std::int64_t y,
                        JB2_Operator op);

} // namespace jbig2
