/*
 * Decodes rows as lists of the columns where the colour changes, each relative to the list of the
 * row above. Decode_Line has Decode_Changes read the codes, paints the black runs and then makes
 * the new list the reference for the next call, so rows have to be decoded in order. Next_Bitmap
 * sets the reference back to a white row.
 */
#include "codecs/jbig2/mmrdecoder.h"

#include <algorithm>
#include <cstring>

#include "common/faxcodes.h"

namespace jbig2 {

JB2_MMR_Decoder::JB2_MMR_Decoder(JB2_Memory& memory, std::uint32_t width, const std::uint8_t* data,
                                 std::size_t size)
    : m_width(width), m_bits(data, size), m_reference(4, width, memory), m_changes(memory) {}

std::int32_t JB2_MMR_Decoder::Decode_Line(std::uint8_t* line) {
    m_changes.clear();
    if (const std::int32_t result = Decode_Changes(); result != JB2_SUCCESS) return result;
    // The line is touched only after the whole row has decoded, so malformed code leaves it as it
    // was.
    std::memset(line, 0, (std::size_t{m_width} + 7) / 8);
    // The closing widths end the loop below and let Decode_Changes look past the last change
    // without a bounds check.
    m_changes.insert(m_changes.end(), 4, m_width);
    // Even entries start black runs and odd ones end them: with width 8, the changes 2 and 5 set
    // three pixels from column 2, and a lone 6 sets two up to the edge.
    for (std::size_t i = 0; m_changes[i] < m_width; i += 2) {
        JB2_Line_Set_Bits(line, m_changes[i], m_changes[i + 1] - m_changes[i]);
    }
    m_changes.swap(m_reference);
    return JB2_SUCCESS;
}

std::int32_t JB2_MMR_Decoder::Decode_Changes() {
    std::int64_t a0 = -1; // before the first pixel, so that a change there counts as right of it
    std::size_t b1 = 0;   // in m_reference: the first change right of a0 to the colour that a0 hasn't
    bool black = false;
    while (a0 < m_width) {
        const common::FaxModeEntry entry = common::kFaxModes[m_bits.Peek(common::kFaxModeBits)];
        m_bits.Skip(entry.length);
        switch (entry.mode) {
        case common::FaxMode::Pass:
            a0 = m_reference[b1 + 1];
            break;
        case common::FaxMode::Vertical: {
            const std::int64_t a1 = std::int64_t{m_reference[b1]} + entry.offset;
            // Columns may not run backwards or past the width, which keeps the list ascending and
            // the run lengths from wrapping.
            if (a1 < std::max<std::int64_t>(a0, 0) || a1 > m_width || (a1 == a0 && a0 > 0))
                return JB2_ERROR_INTERNAL;
            Add_Change(static_cast<std::uint32_t>(a1));
            a0 = a1;
            black = !black;
            // The colour has flipped, so b1 needs the other parity. It steps back because a1 may
            // lie left of the old b1, with the previous change still ahead.
            b1 = b1 > 0 ? b1 - 1 : 1;
            break;
        }
        case common::FaxMode::Horizontal:
            a0 = std::max<std::int64_t>(a0, 0);
            for (const bool colour : {black, !black}) {
                const std::int64_t run = Decode_Run(colour);
                if (run < 0 || a0 + run > m_width) return JB2_ERROR_INTERNAL;
                a0 += run;
                Add_Change(static_cast<std::uint32_t>(a0));
            }
            break;
        case common::FaxMode::None:
            // An extension ends the row; anything else is damage.
            if (m_bits.Peek(common::kFaxModeBits) != 1) return JB2_ERROR_INTERNAL;
            m_bits.Skip(common::kFaxModeBits);
            return JB2_SUCCESS;
        }
        while (m_reference[b1] <= a0 && m_reference[b1] < m_width) b1 += 2;
    }
    return JB2_SUCCESS;
}

void JB2_MMR_Decoder::Add_Change(std::uint32_t column) {
    // A run of no pixels changes nothing: its neighbours are one run.
    if (!m_changes.empty() && m_changes.back() == column) {
        m_changes.pop_back();
    } else {
        m_changes.push_back(column);
    }
}

std::int64_t JB2_MMR_Decoder::Decode_Run(bool black) {
    const auto& table = black ? common::kBlackRuns : common::kWhiteRuns;
    std::int64_t run = 0;
    while (true) {
        const common::FaxRun entry = table[m_bits.Peek(common::kFaxRunBits)];
        if (entry.run < 0 || run > m_width) return -1;
        m_bits.Skip(entry.length);
        run += entry.run;
        // Entries of 64 or more are followed by another: 130 is read as 128, then 2.
        if (entry.run < 64) return run;
    }
}

void JB2_MMR_Decoder::Next_Bitmap() {
    m_reference.assign(4, m_width);
    m_bits.Skip(24);
    m_bits.Align();
}

} // namespace jbig2
