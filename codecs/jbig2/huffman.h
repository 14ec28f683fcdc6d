// Huffman tables and the values coded with them (T.88 Annex B). Only the decoder needs them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "codecs/jbig2/bitreader.h"
#include "codecs/jbig2/host.h"
#include "codecs/jbig2/segment.h"

namespace jbig2 {

// Lines are added in a fixed order: the ordinary ones by ascending value, then the lower range, the upper
// range and the out-of-band line, always all three; a prefix length of 0 marks a line that the table doesn't
// have.
class JB2_Huffman_Table {
public:
    struct Line {
        std::uint8_t prefixLength;
        std::uint8_t rangeLength;
        std::int64_t rangeLow;
    };
    struct Value {
        enum Kind { Number, OutOfBand, Invalid } kind;
        std::int64_t number;
    };

    explicit JB2_Huffman_Table(JB2_Host& host) : m_host(host), m_lines(host.memory), m_order(host.memory) {}

    [[nodiscard]] std::int32_t Add_Line(std::uint8_t prefixLength, std::uint8_t rangeLength,
                                        std::int64_t rangeLow);
    // Checks the lines and assigns the prefix codes; call it once, after the last line.
    [[nodiscard]] std::int32_t Build();

    // Table B.1 to B.15 for index 0 to 14.
    [[nodiscard]] std::int32_t Set_Standard(unsigned index);
    // The table of a segment of type 53.
    [[nodiscard]] std::int32_t Read_Segment(JB2_Segment& segment);

    [[nodiscard]] Value Decode(JB2_Read_Bit_Buffer& bits) const;
    [[nodiscard]] bool Has_Codes() const { return !m_order.empty(); }

private:
    std::int32_t Check_Ranges() const;

    JB2_Host& m_host;
    JB2_Vector<Line> m_lines;
    // The codes of each length are consecutive, from first on, and belong to lines of m_order from index on.
    struct Codes {
        std::uint64_t first = 0;
        std::uint32_t count = 0;
        std::uint32_t index = 0;
    };
    std::array<Codes, 33> m_codes{};
    JB2_Vector<std::uint32_t> m_order;
};

// The symbol-ID codes at the start of a Huffman-coded text region (T.88 7.4.3.1.7).
[[nodiscard]] std::int32_t JB2_Huffman_Decode_Symbol_ID_Table(JB2_Host& host, JB2_Read_Bit_Buffer& bits,
                                                              std::uint32_t symbolCount,
                                                              JB2_Huffman_Table& table);

// The user tables that a segment refers to, handed out in order to the fields that ask for one.
class JB2_Table_Selection {
public:
    explicit JB2_Table_Selection(const JB2_Segment& segment) : m_segment(segment) {}

    // `standard` is the index of a standard table or one of these.
    static constexpr int user = 15;
    static constexpr int invalid = 16;
    [[nodiscard]] std::int32_t Take(int standard, JB2_Huffman_Table& table);

private:
    const JB2_Segment& m_segment;
    std::size_t m_next = 0;
};

} // namespace jbig2
