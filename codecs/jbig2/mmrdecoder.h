// Decodes bitmaps coded with the two-dimensional method of ITU-T T.6 (MMR).
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/bitreader.h"

namespace jbig2 {

class JB2_MMR_Decoder {
public:
    // `data` must outlive the decoder.
    JB2_MMR_Decoder(JB2_Memory& memory, std::uint32_t width, const std::uint8_t* data, std::size_t size);

    // Decodes the next row into `line`, which gets (width + 7) / 8 bytes. -500 for malformed code.
    [[nodiscard]] std::int32_t Decode_Line(std::uint8_t* line);
    // Goes on with the next of several bitmaps, past the EOFB that ends this one.
    void Next_Bitmap();

private:
    std::int32_t Decode_Changes();
    void Add_Change(std::uint32_t column);
    // The length of a run; -1 for a code word that doesn't exist.
    std::int64_t Decode_Run(bool black);

    std::uint32_t m_width;
    JB2_Read_Bit_Buffer m_bits;
    // The columns where a row changes colour, the first change to black; then the width, four times.
    JB2_Vector<std::uint32_t> m_reference;
    JB2_Vector<std::uint32_t> m_changes;
};

} // namespace jbig2
