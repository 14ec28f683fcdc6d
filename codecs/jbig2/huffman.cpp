/*
 * Builds prefix-code tables and decodes integers with them. The lines of a table come from the
 * standard tables below, from a table segment or from the code lengths of symbol IDs, and Build
 * then checks them and derives m_codes and m_order, which Decode searches by code length. Lines
 * are recognised by position: the last three are the lower range, the upper range and the
 * out-of-band line, so even an absent one must be there. JB2_Table_Selection picks between
 * standard tables and those of referred segments.
 */
#include "codecs/jbig2/huffman.h"

#include <span>

namespace jbig2 {

namespace {

using Line = JB2_Huffman_Table::Line;

// T.88 Tables B.1 to B.15, with the lines that a table lacks as absent ones.
constexpr Line kB1[] = {{1, 4, 0}, {2, 8, 16}, {3, 16, 272}, {0, 32, -1}, {3, 32, 65808}, {0, 0, 0}};
// An absent range line still has a range length of 32, because Check_Ranges asks for it whatever
// the prefix length is. The last line has a 6-bit prefix, so this table does have an out-of-band
// code.
constexpr Line kB2[] = {{1, 0, 0},  {2, 0, 1},   {3, 0, 2},   {4, 3, 3},
                        {5, 6, 11}, {0, 32, -1}, {6, 32, 75}, {6, 0, 0}};
// The lower range line holds its highest value, -257, and counts down from there; it therefore
// ends right below the first line's -256.
constexpr Line kB3[] = {{8, 8, -256}, {1, 0, 0},     {2, 0, 1},   {3, 0, 2}, {4, 3, 3},
                        {5, 6, 11},   {8, 32, -257}, {7, 32, 75}, {6, 0, 0}};
constexpr Line kB4[] = {{1, 0, 1},  {2, 0, 2},  {3, 0, 3},   {4, 3, 4},
                        {5, 6, 12}, {0, 32, 0}, {5, 32, 76}, {0, 0, 0}};
constexpr Line kB5[] = {{7, 8, -255}, {1, 0, 1},     {2, 0, 2},   {3, 0, 3}, {4, 3, 4},
                        {5, 6, 12},   {7, 32, -256}, {6, 32, 76}, {0, 0, 0}};
constexpr Line kB6[] = {{5, 10, -2048}, {4, 9, -1024}, {4, 8, -512},   {4, 7, -256},  {5, 6, -128},
                        {5, 5, -64},    {4, 5, -32},   {2, 7, 0},      {3, 7, 128},   {3, 8, 256},
                        {4, 9, 512},    {4, 10, 1024}, {6, 32, -2049}, {6, 32, 2048}, {0, 0, 0}};
constexpr Line kB7[] = {{4, 9, -1024}, {3, 8, -512},   {4, 7, -256},  {5, 6, -128}, {5, 5, -64}, {4, 5, -32},
                        {4, 5, 0},     {5, 5, 32},     {5, 6, 64},    {4, 7, 128},  {3, 8, 256}, {3, 9, 512},
                        {3, 10, 1024}, {5, 32, -1025}, {5, 32, 2048}, {0, 0, 0}};
constexpr Line kB8[] = {{8, 3, -15},  {9, 1, -7},    {8, 1, -5},  {9, 0, -3},  {7, 0, -2},  {4, 0, -1},
                        {2, 1, 0},    {5, 0, 2},     {6, 0, 3},   {3, 4, 4},   {6, 1, 20},  {4, 4, 22},
                        {4, 5, 38},   {5, 6, 70},    {5, 7, 134}, {6, 7, 262}, {7, 8, 390}, {6, 10, 646},
                        {9, 32, -16}, {9, 32, 1670}, {2, 0, 0}};
constexpr Line kB9[] = {{8, 4, -31},   {9, 2, -15},  {8, 2, -11},   {9, 1, -7},  {7, 1, -5},  {4, 1, -3},
                        {3, 1, -1},    {3, 1, 1},    {5, 1, 3},     {6, 1, 5},   {3, 5, 7},   {6, 2, 39},
                        {4, 5, 43},    {4, 6, 75},   {5, 7, 139},   {5, 8, 267}, {6, 8, 523}, {7, 9, 779},
                        {6, 11, 1291}, {9, 32, -32}, {9, 32, 3339}, {2, 0, 0}};
constexpr Line kB10[] = {{7, 4, -21},  {8, 0, -5},    {7, 0, -4},  {5, 0, -3},  {2, 2, -2},    {5, 0, 2},
                         {6, 0, 3},    {7, 0, 4},     {8, 0, 5},   {2, 6, 6},   {5, 5, 70},    {6, 5, 102},
                         {6, 6, 134},  {6, 7, 198},   {6, 8, 326}, {6, 9, 582}, {6, 10, 1094}, {7, 11, 2118},
                         {8, 32, -22}, {8, 32, 4166}, {2, 0, 0}};
constexpr Line kB11[] = {{1, 0, 1},  {2, 1, 2},  {4, 0, 4},  {4, 1, 5},    {5, 1, 7},
                         {5, 2, 9},  {6, 2, 13}, {7, 2, 17}, {7, 3, 21},   {7, 4, 29},
                         {7, 5, 45}, {7, 6, 77}, {0, 32, 0}, {7, 32, 141}, {0, 0, 0}};
constexpr Line kB12[] = {{1, 0, 1},  {2, 0, 2},  {3, 1, 3},  {5, 0, 5},   {5, 1, 6},
                         {6, 1, 8},  {7, 0, 10}, {7, 1, 11}, {7, 2, 13},  {7, 3, 17},
                         {7, 4, 25}, {8, 5, 41}, {0, 32, 0}, {8, 32, 73}, {0, 0, 0}};
constexpr Line kB13[] = {{1, 0, 1},  {3, 0, 2},  {4, 0, 3},  {5, 0, 4},    {4, 1, 5},
                         {3, 3, 7},  {6, 1, 15}, {6, 2, 17}, {6, 3, 21},   {6, 4, 29},
                         {6, 5, 45}, {7, 6, 77}, {0, 32, 0}, {7, 32, 141}, {0, 0, 0}};
// Has no range lines, so just -2 to 2 can be coded: 0 gets the code 0, and -2, -1, 1 and 2 get
// 100, 101, 110 and 111.
constexpr Line kB14[] = {{3, 0, -2}, {3, 0, -1},  {1, 0, 0},  {3, 0, 1},
                         {3, 0, 2},  {0, 32, -3}, {0, 32, 3}, {0, 0, 0}};
constexpr Line kB15[] = {{7, 4, -24}, {6, 2, -8},   {5, 1, -4},  {4, 0, -2}, {3, 0, -1},
                         {1, 0, 0},   {3, 0, 1},    {4, 0, 2},   {5, 1, 3},  {6, 2, 5},
                         {7, 4, 9},   {7, 32, -25}, {7, 32, 25}, {0, 0, 0}};

constexpr std::span<const Line> kStandard[15] = {kB1, kB2,  kB3,  kB4,  kB5,  kB6,  kB7, kB8,
                                                 kB9, kB10, kB11, kB12, kB13, kB14, kB15};

} // namespace

std::int32_t JB2_Huffman_Table::Add_Line(std::uint8_t prefixLength, std::uint8_t rangeLength,
                                         std::int64_t rangeLow) {
    // m_codes has entries up to length 32 and Decode looks 32 bits ahead, so a longer prefix has
    // no place. The range length isn't checked here; Read_Segment does that before it calls.
    if (prefixLength > 32) {
        return m_host.message.Fail(
            JB2_ERROR_UNSUPPORTED,
            "Unable to create huffman table entries with prefixes longer than 32 bits!");
    }
    m_lines.push_back({prefixLength, rangeLength, rangeLow});
    return JB2_SUCCESS;
}

// Assigns canonical codes: shorter ones first, and within a length in the order of the lines. For
// Table B.1 the prefix lengths 1, 2, 3, 0, 3, 0 give the first codes 0, 10 and 110, with 111 for
// the second line of length 3, and m_order becomes 0, 1, 2, 4. The counts are added to what
// m_codes holds, so a second call on the same object would count lines twice.
std::int32_t JB2_Huffman_Table::Build() {
    if (const std::int32_t result = Check_Ranges(); result != JB2_SUCCESS) return result;

    for (const Line& line : m_lines) ++m_codes[line.prefixLength].count;
    // Length 0 marks absent lines, which must take neither codes nor places in m_order.
    m_codes[0].count = 0;
    for (unsigned length = 1; length < m_codes.size(); ++length) {
        Codes& codes = m_codes[length];
        const Codes& shorter = m_codes[length - 1];
        codes.first = (shorter.first + shorter.count) * 2;
        codes.index = shorter.index + shorter.count;
        // A length has room for 2^length codes, including those whose start is a shorter code.
        // Three lines of length 1 fail, as 0 + 3 > 2. Unused codes are accepted here, and Decode
        // reports them as invalid. The check also keeps `first` small enough for the next
        // doubling.
        if (codes.first + codes.count > std::uint64_t{1} << length) {
            return m_host.message.Fail(JB2_ERROR_HUFFMAN_TABLE, "Unable to build huffman tree!");
        }
    }
    // One entry for each line with a prefix, so Has_Codes is false when all lines are absent.
    m_order.resize(m_codes[32].index + m_codes[32].count);
    std::array<std::uint32_t, 33> next{};
    for (std::uint32_t i = 0; i < m_lines.size(); ++i) {
        const unsigned length = m_lines[i].prefixLength;
        if (length != 0) m_order[m_codes[length].index + next[length]++] = i;
    }
    return JB2_SUCCESS;
}

// Makes sure that the ranges join up. Ordinary lines must do so even when their prefix length is
// 0, while the range lines are compared with their neighbours only if they are present.
std::int32_t JB2_Huffman_Table::Check_Ranges() const {
    const auto fail = [&](const char* text) {
        return m_host.message.Fail(JB2_ERROR_HUFFMAN_TABLE, "%s", text);
    };
    if (m_lines.size() < 3) return fail("Invalid huffman table -- not enough entries!");
    const std::size_t ordinary = m_lines.size() - 3;
    const Line& lower = m_lines[ordinary];
    const Line& upper = m_lines[ordinary + 1];
    const auto end = [](const Line& line) { return line.rangeLow + (std::int64_t{1} << line.rangeLength); };

    if (lower.rangeLength != 32)
        return fail("Invalid huffman table -- lower range entry must have 32 bit range!");
    // The lower range counts down from rangeLow, so its neighbour starts one higher.
    if (lower.prefixLength != 0 && ordinary > 0 && lower.rangeLow + 1 != m_lines[0].rangeLow) {
        return fail("Invalid huffman table -- lower range entry must cover range before first entry!");
    }
    if (lower.prefixLength != 0 && ordinary == 0 && upper.prefixLength != 0 &&
        lower.rangeLow + 1 != upper.rangeLow) {
        return fail("Invalid huffman table -- lower range entry must cover range before higher range!");
    }
    if (upper.rangeLength != 32)
        return fail("Invalid huffman table -- upper range entry must have 32 bit range!");
    // Only a gap is an error. In a table segment the last ordinary line may run past the highest
    // value, at which the upper range starts, so the two may overlap.
    if (upper.prefixLength != 0 && ordinary > 0 && upper.rangeLow > end(m_lines[ordinary - 1])) {
        return fail("Invalid huffman table -- upper range entry must cover range after last entry!");
    }
    for (std::size_t i = 1; i < ordinary; ++i) {
        if (m_lines[i].rangeLow != end(m_lines[i - 1])) {
            return fail("Invalid huffman table -- incorrect range for entry!");
        }
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_Huffman_Table::Set_Standard(unsigned index) {
    // A negative selection, cast to unsigned by Take, is also too large and ends here.
    if (index >= std::size(kStandard)) {
        return m_host.message.Fail(JB2_ERROR_HUFFMAN_TABLE, "Invalid standard huffman table data!");
    }
    m_lines.assign(kStandard[index].begin(), kStandard[index].end());
    return Build();
}

std::int32_t JB2_Huffman_Table::Read_Segment(JB2_Segment& segment) {
    JB2_Message& message = m_host.message;
    JB2_Vector<std::uint8_t> data(m_host.memory);
    if (segment.Type() != JB2_SEGMENT_TABLES) return JB2_ERROR_INTERNAL;
    if (segment.Data_Length() == 0) {
        return message.Fail(JB2_ERROR_INVALID_DATA, "Error getting segment data length!");
    }
    if (const std::int32_t result = segment.Get_Rest(0, data); result != JB2_SUCCESS) {
        return message.Fail(result, "Unable to read user defined huffman table segment data!");
    }

    // T.88 B.2.
    JB2_Read_Bit_Buffer bits(data.data(), data.size());
    const std::uint32_t flags = bits.Read(8);
    const bool outOfBand = flags & 1;
    // Both widths are 1 to 8 bits, so what is read with them fits a std::uint8_t. For flags 0x42
    // there is no out-of-band line, a prefix length takes 2 bits and a range length 5.
    const unsigned prefixBits = (flags >> 1 & 7) + 1, rangeBits = (flags >> 4 & 7) + 1;
    // The values are signed 32-bit ones, kept in 64 bits so that adding a range of up to 2^32
    // below can't overflow.
    const std::int64_t low = static_cast<std::int32_t>(bits.Read(32));
    const std::int64_t high = static_cast<std::int32_t>(bits.Read(32));
    if (bits.Overrun()) {
        return message.Fail(JB2_ERROR_READ,
                            "Failure decoding lowest and highest values for user defined huffman table!");
    }
    const auto badLine = [&](std::int32_t code) {
        return message.Fail(code, "Failure decoding line for user defined huffman table!");
    };
    // Each line starts where the one before ended, so only the range lengths are stored. From 0 to
    // 10 with range lengths 3 and 2, the lines cover 0 to 7 and 8 to 11; `current` is then 12 and
    // the loop ends.
    std::int64_t current = low;
    do {
        const std::uint32_t prefixLength = bits.Read(prefixBits), rangeLength = bits.Read(rangeBits);
        if (bits.Overrun()) return badLine(JB2_ERROR_READ);
        // Checked before the shift below, which would be undefined for 64 and more.
        if (rangeLength > 32) return badLine(JB2_ERROR_HUFFMAN_TABLE);
        const std::int32_t result = Add_Line(static_cast<std::uint8_t>(prefixLength),
                                             static_cast<std::uint8_t>(rangeLength), current);
        if (result != JB2_SUCCESS) return badLine(result);
        current += std::int64_t{1} << rangeLength;
    } while (current < high);
    const std::uint32_t lower = bits.Read(prefixBits), upper = bits.Read(prefixBits);
    // Without the flag nothing is read, but the line is still added with prefix length 0 to keep
    // the positions that Decode relies on.
    const std::uint32_t last = outOfBand ? bits.Read(prefixBits) : 0;
    if (bits.Overrun()) return badLine(JB2_ERROR_READ);
    std::int32_t result = Add_Line(static_cast<std::uint8_t>(lower), 32, low - 1);
    if (result == JB2_SUCCESS) result = Add_Line(static_cast<std::uint8_t>(upper), 32, high);
    if (result == JB2_SUCCESS) result = Add_Line(static_cast<std::uint8_t>(last), 0, 0);
    return result == JB2_SUCCESS ? Build() : badLine(result);
}

// Lengthens the code bit by bit until it falls among the codes of its length. With Table B.1 and
// the bits 110, 1 and 11 lie past the codes of lengths 1 and 2, but 110 is the first of length 3
// and selects the line from 272, whose 16 offset bits follow.
JB2_Huffman_Table::Value JB2_Huffman_Table::Decode(JB2_Read_Bit_Buffer& bits) const {
    std::uint64_t code = 0;
    const std::uint32_t ahead = bits.Peek(32);
    for (unsigned length = 1; length < m_codes.size(); ++length) {
        code = code << 1 | (ahead >> (32 - length) & 1);
        const Codes& codes = m_codes[length];
        if (code < codes.first || code - codes.first >= codes.count) continue;
        const std::uint32_t at = m_order[codes.index + static_cast<std::uint32_t>(code - codes.first)];
        const Line& line = m_lines[at];
        // Peek didn't move the position, so just the bits of the matched code are consumed. The
        // overrun test then rejects a code that reaches past the end of the data.
        bits.Skip(length);
        if (bits.Overrun()) return {Value::Invalid, 0};
        if (at == m_lines.size() - 1) return {Value::OutOfBand, 0};
        const std::int64_t offset = bits.Read(line.rangeLength);
        // The offset is subtracted here: in Table B.3, an offset of 2 on the lower range line
        // gives -257 - 2 = -259.
        const bool lower = at == m_lines.size() - 3;
        return {Value::Number, lower ? line.rangeLow - offset : line.rangeLow + offset};
    }
    // No code matched, as in a table with unused codes or none; no bits were consumed.
    return {Value::Invalid, 0};
}

// Reads the code lengths of the symbols, which are themselves Huffman-coded with a small table of
// 35 run codes, and fills `table`, which must be empty, with one line per symbol. With four
// symbols, run code 2 and then 32 with extra bits 00 give all four the length 2, and so the codes
// 00 to 11.
std::int32_t JB2_Huffman_Decode_Symbol_ID_Table(JB2_Host& host, JB2_Read_Bit_Buffer& bits,
                                                std::uint32_t symbolCount, JB2_Huffman_Table& table) {
    // Adds the absent range and out-of-band lines and builds the table of the codes for 0 to `count` - 1.
    const auto close = [](JB2_Huffman_Table& codes, std::uint32_t count) {
        std::int32_t result = codes.Add_Line(0, 32, -1);
        if (result == JB2_SUCCESS) result = codes.Add_Line(0, 32, count);
        if (result == JB2_SUCCESS) result = codes.Add_Line(0, 0, 0);
        return result == JB2_SUCCESS ? codes.Build() : result;
    };
    const auto fail = [&](std::int32_t code) {
        return host.message.Fail(code, "Unable to initialise symbol id huffman table decoder!");
    };

    JB2_Huffman_Table runCodes(host);
    // Four bits each, so no run code is longer than 15 bits.
    for (unsigned i = 0; i < 35; ++i) {
        if (const std::int32_t result = runCodes.Add_Line(static_cast<std::uint8_t>(bits.Read(4)), 0, i);
            result != JB2_SUCCESS)
            return fail(result);
    }
    if (const std::int32_t result = close(runCodes, 35); result != JB2_SUCCESS) return fail(result);

    std::uint8_t previous = 0;
    for (std::uint32_t symbol = 0; symbol < symbolCount;) {
        const JB2_Huffman_Table::Value code = runCodes.Decode(bits);
        if (code.kind != JB2_Huffman_Table::Value::Number) return fail(JB2_ERROR_INVALID_DATA);
        std::uint32_t repeat = 1;
        std::uint8_t length = 0;
        if (code.number < 32) {
            length = static_cast<std::uint8_t>(code.number);
        } else if (code.number == 32) {
            // Run code 32 repeats the length before it, which the first symbol doesn't have.
            if (symbol == 0) return fail(JB2_ERROR_INTERNAL);
            length = previous;
            repeat = 3 + bits.Read(2);
        } else {
            // 33 and 34 are runs of absent symbols, 3 to 10 and 11 to 138 long; `length` stays 0
            // for them. No higher number can occur, as the table ends at 34.
            repeat = code.number == 33 ? 3 + bits.Read(3) : 11 + bits.Read(7);
        }
        if (bits.Overrun()) return fail(JB2_ERROR_INVALID_DATA);
        // A run that goes beyond the last symbol is cut off without an error.
        for (; repeat > 0 && symbol < symbolCount; --repeat, ++symbol) {
            if (const std::int32_t result = table.Add_Line(length, 0, symbol); result != JB2_SUCCESS)
                return fail(result);
        }
        // A run of absent symbols counts too: run code 32 after it repeats length 0.
        previous = length;
    }
    // The padding up to the byte boundary belongs to this table, so the caller goes on reading
    // behind it.
    bits.Align();
    const std::int32_t result = close(table, symbolCount);
    return result == JB2_SUCCESS ? result : fail(result);
}

// Fills `table`, which must be fresh because both routes end in Build. A standard index leaves
// m_next alone, so only requests for a user table use up referred segments.
std::int32_t JB2_Table_Selection::Take(int standard, JB2_Huffman_Table& table) {
    if (standard < user) return table.Set_Standard(static_cast<unsigned>(standard));
    if (standard == user) {
        const auto& referred = m_segment.Referred_Segments();
        // m_next moves past a segment before it is read, so the next request goes on behind it. If
        // a segment refers to a symbol dictionary and two tables, the first request skips the
        // dictionary and takes the first table, the second request takes the other.
        while (m_next < referred.size()) {
            JB2_Segment* segment = referred[m_next++].segment;
            if (segment != nullptr && segment->Type() == JB2_SEGMENT_TABLES)
                return table.Read_Segment(*segment);
        }
    }
    // Reached for `invalid` and when no table segment is left; no message has been sent in either
    // case.
    return JB2_ERROR_HUFFMAN_TABLE;
}

} // namespace jbig2
