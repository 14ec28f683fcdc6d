/*
 * Codes each row against the one above it, the first against a white row. Coder::Line finds the
 * colour changes of both rows with FindPixel and picks pass, vertical or horizontal mode; Put
 * gathers the codes into bytes. Finish has to come last, as it writes out the bits still pending.
 */
#include "codecs/jbig2/mmrencoder.h"

#include <array>

#include "codecs/jbig2/linescan.h"
#include "common/faxcodes.h"

namespace jbig2 {

namespace {

class Coder {
public:
    explicit Coder(JB2_Memory& memory) : m_bytes(memory) {}

    void Line(const std::uint8_t* line, const std::uint8_t* above, std::uint32_t width);
    const JB2_Vector<std::uint8_t>& Finish();

private:
    void Put(common::FaxCode code);
    void Put_Run(std::uint32_t length, bool black);

    JB2_Vector<std::uint8_t> m_bytes;
    std::uint32_t m_pending = 0; // bits that don't fill a byte yet
    unsigned m_pendingCount = 0;
};

// a0 to b2 are the changing elements of T.6, 2.2.1.
void Coder::Line(const std::uint8_t* line, const std::uint8_t* above, std::uint32_t width) {
    bool black = false;
    // At the start of a row a black pixel in column 0 counts as a change, so the search begins at
    // 0 itself.
    std::uint32_t b1 = FindPixel(above, width, 0, true);
    for (std::uint32_t a0 = 0; a0 < width;) {
        const std::uint32_t a1 = FindPixel(line, width, a0, !black);
        const std::uint32_t b2 = FindPixel(above, width, b1, black);
        const std::int64_t distance = std::int64_t{a1} - b1;
        if (b2 < a1) {
            Put(common::kFaxPass);
            a0 = b2;
        } else if (distance >= -3 && distance <= 3) {
            // The table starts at distance -3: a1 = 10 under b1 = 12 gives -2 and so entry 1.
            Put(common::kFaxVertical[static_cast<std::size_t>(distance + 3)]);
            a0 = a1;
            black = !black;
        } else {
            const std::uint32_t a2 = FindPixel(line, width, a1, black);
            Put(common::kFaxHorizontal);
            Put_Run(a1 - a0, black);
            Put_Run(a2 - a1, !black);
            a0 = a2;
        }
        // The inner search skips pixels of the other colour at a0, whose run began no later than
        // a0 and so holds no change to its right.
        b1 = FindPixel(above, width, FindPixel(above, width, a0, black), !black);
    }
}

const JB2_Vector<std::uint8_t>& Coder::Finish() {
    // Fills the last byte with zero bits: a pending 101 becomes 10100000.
    if (m_pendingCount > 0) m_bytes.push_back(static_cast<std::uint8_t>(m_pending << (8 - m_pendingCount)));
    return m_bytes;
}

void Coder::Put(common::FaxCode code) {
    m_pending = m_pending << code.length | code.bits;
    for (m_pendingCount += code.length; m_pendingCount >= 8;) {
        m_pendingCount -= 8;
        // Bits already written stay in the upper part of m_pending; the cast drops them.
        m_bytes.push_back(static_cast<std::uint8_t>(m_pending >> m_pendingCount));
    }
}

void Coder::Put_Run(std::uint32_t length, bool black) {
    constexpr std::uint32_t longest = 2560;
    const std::array<common::FaxCode, 104>& codes = black ? common::kBlackRunCodes : common::kWhiteRunCodes;
    // A run of 5200 takes the 2560 code twice, leaving 80, which is coded as entry 64 (for 64) and
    // entry 16.
    for (; length >= longest + 64; length -= longest) Put(codes.back());
    if (length >= 64) Put(codes[63 + length / 64]);
    Put(codes[length % 64]);
}

} // namespace

std::int32_t JB2_Encode_MMR(JB2_Segment& segment, std::uint32_t offset, const JB2_Bitmap& bitmap) {
    JB2_Memory& memory = segment.Host().memory;
    const JB2_Bitmap white(memory, bitmap.Width(), 1);
    Coder coder(memory);
    for (std::uint32_t y = 0; y < bitmap.Height(); ++y)
        coder.Line(bitmap.Row(y), y > 0 ? bitmap.Row(y - 1) : white.Row(0), bitmap.Width());
    const JB2_Vector<std::uint8_t>& bytes = coder.Finish();
    return segment.Put_Data(offset, static_cast<std::uint32_t>(bytes.size()), bytes.data());
}

} // namespace jbig2
