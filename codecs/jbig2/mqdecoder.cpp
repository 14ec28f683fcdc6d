/*
 * Turns adaptive MQ decisions into signed integers and symbol numbers, each decision's context
 * being picked by the bits already read.
 */
#include "codecs/jbig2/mqdecoder.h"

namespace jbig2 {

std::optional<std::int64_t> JB2_MQ_Decoder::Decode_Integer(JB2_MQ_Contexts& contexts, JB2_Integer procedure) {
    std::uint8_t* set = contexts.Integer(procedure);
    std::uint32_t previous = 1;
    const auto decodeBit = [&] {
        const unsigned bit = Decode(set[previous]);
        // From 256 on, the index keeps a leading 1 and the last eight bits, so it stays within 1
        // to 511.
        previous = previous < 256 ? previous << 1 | bit : ((previous << 1 | bit) & 511) | 256;
        return bit;
    };

    // T.88 Table A.1: the prefix tells how many bits follow and which value they start from.
    static constexpr struct {
        unsigned bits;
        std::int64_t offset;
    } ranges[6] = {{2, 0}, {4, 4}, {6, 20}, {8, 84}, {12, 340}, {32, 4436}};
    const bool negative = decodeBit();
    unsigned range = 0;
    while (range < 5 && decodeBit()) ++range;
    std::int64_t value = 0;
    for (unsigned i = 0; i < ranges[range].bits; ++i) value = value << 1 | decodeBit();
    value += ranges[range].offset;
    if (!negative) return value;
    // Minus zero is the code for out-of-band.
    if (value == 0) return std::nullopt;
    return -value;
}

std::uint32_t JB2_MQ_Decoder::Decode_IAID(JB2_MQ_Contexts& contexts) {
    std::uint32_t previous = 1;
    for (unsigned i = 0; i < contexts.Code_Length(); ++i) {
        previous = previous << 1 | Decode(contexts.Symbol_IDs()[previous]);
    }
    // Takes off the leading 1: bits 101 give 13, less 8 is 5.
    return previous - (std::uint32_t{1} << contexts.Code_Length());
}

} // namespace jbig2
