// The coding of GIF images: LZW codes of growing width, packed from the low bit on into blocks of up to 255
// bytes (GIF89a, appendix F).
#pragma once

#include "base/streams/buffered.h"

#include <array>
#include <cstdint>
#include <vector>

namespace GIF {

// The blocks up to the empty one that ends them, as one run of bytes.
class CBlockReader {
public:
    explicit CBlockReader(BSE::CBufferedInputStream& input) : m_input(input) {}

    // -1 at the end of the blocks or of the file.
    int ReadByte() { return m_left > 0 || NextBlock() ? ReadFromBlock() : -1; }
    // Moves behind the last block. False when the file ends before.
    bool Skip();

private:
    int ReadFromBlock() {
        --m_left;
        return m_input.ReadByte();
    }
    bool NextBlock();

    BSE::CBufferedInputStream& m_input;
    int m_left = 0;
    bool m_isAtEnd = false;
};

// Fills `pixels`. False when the data have less, or are no such codes.
bool DecodeLZW(CBlockReader& input, std::uint32_t pixelBits, std::vector<std::uint8_t>& pixels);

class CLZWEncoder {
public:
    // Pixels have 2 to 8 bits.
    CLZWEncoder(BSE::CBufferedOutputStream& output, std::uint32_t pixelBits);

    bool Write(std::uint8_t pixel);
    bool Finish();

private:
    static constexpr std::size_t kSlots = 8192; // for up to 4094 strings
    struct Slot {
        std::uint32_t string; // pixel and prefix
        std::uint16_t code;   // 0: empty
    };

    void Clear();
    bool WriteCode(std::uint32_t code);
    bool WriteBlock();
    [[nodiscard]] Slot& Find(std::uint32_t string);

    BSE::CBufferedOutputStream& m_output;
    std::uint32_t m_clearCode;
    std::uint32_t m_codeBits = 0;
    std::uint32_t m_nextCode = 0;
    std::int32_t m_prefix = -1; // the code of the pixels that wait
    std::vector<Slot> m_slots;
    std::uint32_t m_bits = 0, m_bitCount = 0; // that don't fill a byte yet
    std::array<std::uint8_t, 255> m_block;
    std::size_t m_blockSize = 0;
};

} // namespace GIF
