/*
 * Decodes a pattern dictionary on first use, from MMR or arithmetic coding. Decode checks the
 * seven header bytes, has Decode_Collective_Bitmap read all patterns side by side as one wide
 * bitmap, then restacks them one below the other in m_patterns, where Row finds them. The width
 * has to be stored first, since the arithmetic branch needs it.
 */
#include "codecs/jbig2/patterndictionary.h"

#include "codecs/jbig2/contextdecoder.h"
#include "codecs/jbig2/mmrdecoder.h"

namespace jbig2 {

std::int32_t JB2_Pattern_Dict::Decode(JB2_Work_Limit& work) {
    if (m_decoded) return JB2_SUCCESS;
    JB2_Host& host = m_segment.Host();
    constexpr std::uint32_t headerLength = 7;
    std::uint8_t flags = 0, width = 0, height = 0;
    std::int32_t result = m_segment.Get(0, flags);
    if (result == JB2_SUCCESS) result = m_segment.Get(1, width);
    if (result == JB2_SUCCESS) result = m_segment.Get(2, height);
    if (result == JB2_SUCCESS) result = m_segment.Get(3, m_grayMax);
    if (result != JB2_SUCCESS)
        return host.message.Fail(result, "Unable to set pattern dictionary dimensions!");
    m_width = width;
    m_height = height;
    if (width == 0) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA,
                                 "Invalid pattern width of 0 for pattern dictionary!");
    }
    if (height == 0) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA,
                                 "Invalid pattern height of 0 for pattern dictionary!");
    }
    // Exactly seven bytes would be a header with no coded data.
    if (m_segment.Data_Length() <= headerLength) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA, "Invalid segment data length!");
    }
    // The first adaptive pixel lies a pattern to the left, as a signed byte.
    if (width > 128) {
        return host.message.Fail(JB2_ERROR_INTERNAL, "Invalid pattern width of %ld in pattern dictionary!",
                                 long{width});
    }
    JB2_Vector<std::uint8_t> data(host.memory);
    if (result = m_segment.Get_Rest(headerLength, data); result != JB2_SUCCESS) {
        return host.message.Fail(result, "Unable to read pattern dictionary segment data!");
    }
    work.Earn(data.size());

    // In 64 bits, since m_grayMax may be UINT32_MAX. Both products are checked: the collective
    // bitmap is count * width wide, the stack count * height high.
    const std::uint64_t count = std::uint64_t{m_grayMax} + 1;
    if (count * width > UINT32_MAX || count * height > UINT32_MAX || !work.Spend(count * width, height)) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA, "Unable to set pattern dictionary dimensions!");
    }
    JB2_Bitmap collective(host.memory, static_cast<std::uint32_t>(count * width), height);
    if (result = Decode_Collective_Bitmap(flags, data, collective); result != JB2_SUCCESS) {
        return host.message.Fail(result, "Unable to decode pattern dictionary!");
    }
    m_patterns.Reset(width, static_cast<std::uint32_t>(count * height));
    for (std::uint32_t pattern = 0; pattern < count; ++pattern) {
        for (std::uint32_t row = 0; row < height; ++row) {
            // For 4 by 4 patterns and m_grayMax 16, the collective bitmap is 68 by 4; pattern 2
            // starts at its column 8 and goes to rows 8 to 11.
            JB2_Line_Combine(m_patterns.Row(pattern * height + row), collective.Row(row), width,
                             -std::int64_t{pattern} * width, JB2_Operator::Replace);
        }
    }
    // Set last, so that after a failure the next call decodes again.
    m_decoded = true;
    return JB2_SUCCESS;
}

std::int32_t JB2_Pattern_Dict::Decode_Collective_Bitmap(std::uint8_t flags,
                                                        const JB2_Vector<std::uint8_t>& data,
                                                        JB2_Bitmap& bitmap) {
    JB2_Memory& memory = m_segment.Host().memory;
    if (flags & 1) {
        JB2_MMR_Decoder decoder(memory, bitmap.Width(), data.data(), data.size());
        for (std::uint32_t y = 0; y < bitmap.Height(); ++y) {
            if (const std::int32_t result = decoder.Decode_Line(bitmap.Row(y)); result != JB2_SUCCESS)
                return result;
        }
        return JB2_SUCCESS;
    }
    JB2_Generic_Coding coding{.genericTemplate = flags >> 1 & 3u};
    coding.at = JB2_Nominal_AT(coding.genericTemplate);
    // For patterns 8 wide this is -8, the same column of the pattern before; 128 gives -128, the
    // lowest that a signed byte holds.
    coding.at[0] = {static_cast<std::int8_t>(-static_cast<int>(m_width)), 0}; // T.88 6.7.5
    JB2_MQ_Contexts contexts(memory);
    JB2_MQ_Decoder mq(data.data(), data.size());
    // There is no result to check: past the end of the data the decoder goes on with 1-bits, so
    // short data still fill the bitmap.
    JB2_Decode_Generic(mq, contexts, coding, bitmap);
    return JB2_SUCCESS;
}

} // namespace jbig2
