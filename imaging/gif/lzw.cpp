/*
 * Unpacks and packs the LZW data of GIF images. CBlockReader presents the data blocks as one run
 * of bytes, from which CCodeReader cuts codes of growing width for DecodeLZW. CLZWEncoder goes the
 * other way: its constructor writes the head of the data, Write takes one pixel after another, and
 * Finish must be called at the end for the last string and the end marks. Both sides have to widen
 * their codes at the same point, or all that follows would be misread.
 */
#include "imaging/gif/lzw.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace GIF {
namespace {

constexpr std::uint32_t kMostCodes = 4096, kMostCodeBits = 12;

// Codes from the low bit on; -1 at the end of the data.
class CCodeReader {
public:
    explicit CCodeReader(CBlockReader& input) : m_input(input) {}

    std::int32_t Read(std::uint32_t size) {
        // Fewer than 12 bits are left when a byte is added, so 32 bits are plenty. With 3 bits per
        // code, the byte 140 gives first 4, then 1.
        for (; m_count < size; m_count += 8) {
            const int byte = m_input.ReadByte();
            if (byte < 0) return -1;
            m_bits |= static_cast<std::uint32_t>(byte) << m_count;
        }
        const std::uint32_t code = m_bits & ((1u << size) - 1);
        m_bits >>= size;
        m_count -= size;
        return static_cast<std::int32_t>(code);
    }

private:
    CBlockReader& m_input;
    std::uint32_t m_bits = 0, m_count = 0;
};

} // namespace

bool CBlockReader::NextBlock() {
    if (m_isAtEnd) return false;
    // A failed read counts as the empty block that ends the data.
    m_left = std::max(m_input.ReadByte(), 0);
    m_isAtEnd = m_left == 0;
    return !m_isAtEnd;
}

bool CBlockReader::Skip() {
    // Goes on through the closing empty block, so the input then stands behind the image's data.
    while (m_left > 0 || NextBlock()) {
        if (!m_input.Skip(static_cast<std::uint64_t>(m_left))) return false;
        m_left = 0;
    }
    return true;
}

bool DecodeLZW(CBlockReader& input, std::uint32_t pixelBits, std::vector<std::uint8_t>& pixels) {
    if (pixelBits < 1 || pixelBits > 8) return false;
    const std::uint32_t clear = 1u << pixelBits, end = clear + 1;
    // Each string lies in the pixels already: where the code that made it was decoded.
    struct String {
        std::uint32_t start, length;
    };
    std::array<String, kMostCodes> strings{};
    std::uint32_t size = pixelBits + 1, next = clear + 2;
    bool hasPrevious = false;
    std::uint32_t start = 0, previousStart = 0, previousLength = 0;
    CCodeReader codes(input);
    // The caller's size of pixels sets the end. An end code or the end of the data before that is
    // a failure, and codes left over stay unread.
    while (start < pixels.size()) {
        const std::int32_t read = codes.Read(size);
        const auto code = static_cast<std::uint32_t>(read);
        if (read < 0 || code == end) return false;
        if (code == clear) {
            size = pixelBits + 1;
            next = clear + 2;
            hasPrevious = false;
            continue;
        }
        // The string that this code completes: the previous one and the first pixel of this one.
        if (hasPrevious && next < kMostCodes) {
            strings[next++] = {previousStart, previousLength + 1};
            // With 2-bit pixels the first string gets code 6 and codes have 3 bits; when 7 is
            // given away too, next is 8 and the following code has 4 bits.
            if (next == 1u << size && size < kMostCodeBits) ++size;
        }
        std::uint32_t length = 1;
        if (code < clear) {
            pixels[start] = static_cast<std::uint8_t>(code);
        } else {
            // Codes that aren't defined yet are refused, so each string used below starts in
            // pixels already written.
            if (code >= next) return false;
            length = std::min(strings[code].length, static_cast<std::uint32_t>(pixels.size()) - start);
            // One by one: the string may reach into the pixels that it makes.
            for (std::uint32_t i = 0; i < length; ++i) pixels[start + i] = pixels[strings[code].start + i];
        }
        hasPrevious = true;
        previousStart = start;
        previousLength = length;
        start += length;
    }
    return true;
}

CLZWEncoder::CLZWEncoder(BSE::CBufferedOutputStream& output, std::uint32_t pixelBits)
    : m_output(output), m_clearCode(1u << pixelBits), m_slots(kSlots) {
    m_output.WriteByte(static_cast<unsigned char>(pixelBits));
    // Sets the width with which the clear code behind it is written.
    Clear();
    WriteCode(m_clearCode);
}

void CLZWEncoder::Clear() {
    std::fill(m_slots.begin(), m_slots.end(), Slot{});
    m_nextCode = m_clearCode + 2;
    m_codeBits = static_cast<std::uint32_t>(std::bit_width(m_clearCode));
}

bool CLZWEncoder::Write(std::uint8_t pixel) {
    if (m_prefix < 0) {
        m_prefix = pixel;
        return true;
    }
    // The prefix is below 4096, so pixel and prefix share one number without clashing: pixel 3
    // after code 10 gives 3 * 4096 + 10 = 12298.
    const std::uint32_t string = pixel * kMostCodes + static_cast<std::uint32_t>(m_prefix);
    Slot& slot = Find(string);
    // Code 0 marks a free slot; strings get theirs from m_clearCode + 2 on.
    if (slot.code != 0) {
        m_prefix = slot.code;
        return true;
    }
    bool isWritten = WriteCode(static_cast<std::uint32_t>(m_prefix));
    if (m_nextCode < kMostCodes - 1) {
        slot = {string, static_cast<std::uint16_t>(m_nextCode++)};
    } else {
        // The clear code still goes out in the old width, so it has to be written before Clear
        // resets that. The current pixel then begins the first string of the new table.
        isWritten = isWritten && WriteCode(m_clearCode);
        Clear();
    }
    m_prefix = pixel;
    return isWritten;
}

// Where the string is, or belongs.
CLZWEncoder::Slot& CLZWEncoder::Find(std::uint32_t string) {
    // Takes the next slot on a clash. The search ends at the string or at a free slot, so the
    // table must never fill up.
    std::size_t i = (string >> 8 ^ string * 16) % kSlots;
    while (m_slots[i].code != 0 && m_slots[i].string != string) i = (i + 1) % kSlots;
    return m_slots[i];
}

// The decoder knows each string one code later: the width grows behind the code that tells it.
bool CLZWEncoder::WriteCode(std::uint32_t code) {
    m_bits |= code << m_bitCount;
    for (m_bitCount += m_codeBits; m_bitCount >= 8; m_bitCount -= 8, m_bits >>= 8) {
        m_block[m_blockSize++] = static_cast<std::uint8_t>(m_bits);
        if (m_blockSize == m_block.size() && !WriteBlock()) return false;
    }
    // Tested after the code is out: with a clear code of 4, the code written while m_nextCode is 8
    // still has 3 bits, the next one 4, just as DecodeLZW expects.
    if (m_nextCode == 1u << m_codeBits) ++m_codeBits;
    return true;
}

bool CLZWEncoder::WriteBlock() {
    const std::size_t size = std::exchange(m_blockSize, 0);
    // An empty block is left out, since a size of 0 would end the data.
    return size == 0 ||
           (m_output.WriteByte(static_cast<unsigned char>(size)) && m_output.WriteAll(m_block.data(), size));
}

bool CLZWEncoder::Finish() {
    if (m_prefix >= 0 && !WriteCode(static_cast<std::uint32_t>(m_prefix))) return false;
    if (!WriteCode(m_clearCode + 1)) return false;
    // There is room for this byte, as WriteCode empties the block whenever it is full.
    if (m_bitCount > 0) m_block[m_blockSize++] = static_cast<std::uint8_t>(m_bits);
    return WriteBlock() && m_output.WriteByte(0);
}

} // namespace GIF
