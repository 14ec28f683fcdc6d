// The run lengths of fax images and their code words (ITU-T T.4, tables 2 and 3; T.6 and T.88 use the same).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace common {

// A code word as a number, with its first bit highest. The length has to go with it, since leading
// zeros vanish from the number: "0001", "001" and "1" all give bits 1 and differ in length alone.
struct FaxCode {
    std::uint16_t bits = 0;
    std::uint8_t length = 0;

    // From the word as the standard prints it, so that the tables can be read against it.
    consteval FaxCode(const char* word) {
        // Shifts in one digit at a time: "0111" gives 0, 1, 3, 7 and length 4. A word of more than
        // 16 digits would lose its first ones.
        for (; *word != 0; ++word, ++length) bits = static_cast<std::uint16_t>(bits * 2 + (*word - '0'));
    }
};

// Runs 0 to 63, then the make-up runs 64, 128, ... 2560.
// clang-format off
inline constexpr std::array<FaxCode, 104> kWhiteRunCodes{
    "00110101", "000111", "0111", "1000", "1011", "1100",
    "1110", "1111", "10011", "10100", "00111", "01000",
    "001000", "000011", "110100", "110101", "101010", "101011",
    "0100111", "0001100", "0001000", "0010111", "0000011", "0000100",
    "0101000", "0101011", "0010011", "0100100", "0011000", "00000010",
    "00000011", "00011010", "00011011", "00010010", "00010011", "00010100",
    "00010101", "00010110", "00010111", "00101000", "00101001", "00101010",
    "00101011", "00101100", "00101101", "00000100", "00000101", "00001010",
    "00001011", "01010010", "01010011", "01010100", "01010101", "00100100",
    "00100101", "01011000", "01011001", "01011010", "01011011", "01001010",
    "01001011", "00110010", "00110011", "00110100",
    "11011", "10010", "010111", "0110111", "00110110", "00110111",
    "01100100", "01100101", "01101000", "01100111", "011001100", "011001101",
    "011010010", "011010011", "011010100", "011010101", "011010110", "011010111",
    "011011000", "011011001", "011011010", "011011011", "010011000", "010011001",
    "010011010", "011000", "010011011", "00000001000", "00000001100", "00000001101",
    "000000010010", "000000010011", "000000010100", "000000010101", "000000010110", "000000010111",
    "000000011100", "000000011101", "000000011110", "000000011111",
};

// Same order as the white table, because the position alone decides the run. From 1792 on, the
// last 13 words equal the white ones.
inline constexpr std::array<FaxCode, 104> kBlackRunCodes{
    "0000110111", "010", "11", "10", "011", "0011",
    "0010", "00011", "000101", "000100", "0000100", "0000101",
    "0000111", "00000100", "00000111", "000011000", "0000010111", "0000011000",
    "0000001000", "00001100111", "00001101000", "00001101100", "00000110111", "00000101000",
    "00000010111", "00000011000", "000011001010", "000011001011", "000011001100", "000011001101",
    "000001101000", "000001101001", "000001101010", "000001101011", "000011010010", "000011010011",
    "000011010100", "000011010101", "000011010110", "000011010111", "000001101100", "000001101101",
    "000011011010", "000011011011", "000001010100", "000001010101", "000001010110", "000001010111",
    "000001100100", "000001100101", "000001010010", "000001010011", "000000100100", "000000110111",
    "000000111000", "000000100111", "000000101000", "000001011000", "000001011001", "000000101011",
    "000000101100", "000001011010", "000001100110", "000001100111",
    "0000001111", "000011001000", "000011001001", "000001011011", "000000110011", "000000110100",
    "000000110101", "0000001101100", "0000001101101", "0000001001010", "0000001001011", "0000001001100",
    "0000001001101", "0000001110010", "0000001110011", "0000001110100", "0000001110101", "0000001110110",
    "0000001110111", "0000001010010", "0000001010011", "0000001010100", "0000001010101", "0000001011010",
    "0000001011011", "0000001100100", "0000001100101", "00000001000", "00000001100", "00000001101",
    "000000010010", "000000010011", "000000010100", "000000010101", "000000010110", "000000010111",
    "000000011100", "000000011101", "000000011110", "000000011111",
};
// clang-format on

struct FaxRun {
    // From 64 on it is a make-up run: the same colour goes on with the next code word, until one
    // below 64 ends it.
    std::int16_t run = -1; // -1: no code word starts like this
    // Bits to consume, which may be fewer than were looked at. It is 0 where run is -1, so a
    // reader that doesn't check the run first would never advance.
    std::uint8_t length = 0;
};

// Gives both run tables 8192 entries. A longer code word would make the unsigned subtraction for
// the spare bits wrap.
inline constexpr unsigned kFaxRunBits = 13; // the longest code word

// Turns the code words into a table for lookup in one step: a word fills all entries whose index
// begins with it, whatever bits follow. No word is the beginning of another in the same table, so
// no entry is written twice.
[[nodiscard]] constexpr std::array<FaxRun, 1 << kFaxRunBits>
MakeFaxRunTable(const std::array<FaxCode, 104>& codes) {
    std::array<FaxRun, 1 << kFaxRunBits> table{};
    for (unsigned i = 0; i < codes.size(); ++i) {
        // Position 63 is run 63, 64 is run 64, 65 is run 128 and the last, 103, is run 2560.
        const int run = i < 64 ? static_cast<int>(i) : static_cast<int>(i - 63) * 64;
        const unsigned spare = kFaxRunBits - codes[i].length;
        // White run 2 is "0111", which leaves 9 spare bits: it fills the 512 entries from 3584 to
        // 4095.
        for (unsigned rest = 0; rest < 1u << spare; ++rest) {
            table[unsigned{codes[i].bits} << spare | rest] = {static_cast<std::int16_t>(run),
                                                              codes[i].length};
        }
    }
    return table;
}

// The run that begins with the next 13 bits.
inline constexpr auto kWhiteRuns = MakeFaxRunTable(kWhiteRunCodes);
// Colours can't share a table: "11" is a whole black run of 2, but merely the start of white words
// such as "11011" for 64.
inline constexpr auto kBlackRuns = MakeFaxRunTable(kBlackRunCodes);

// The codes of two-dimensional rows (ITU-T T.4, table 4).
inline constexpr FaxCode kFaxPass = "0001";
inline constexpr FaxCode kFaxHorizontal = "001";
// For a1 three pixels left of b1 to three pixels right of it.
inline constexpr std::array<FaxCode, 7> kFaxVertical{"0000010", "000010", "010",    "1",
                                                     "011",     "000011", "0000011"};

// None stays where no code word fits, which is at the indexes 0 and 1 of the table below.
enum class FaxMode : std::uint8_t { None, Pass, Horizontal, Vertical };

struct FaxModeEntry {
    FaxMode mode = FaxMode::None;
    // Negative is to the left. It is 0 for the other modes too, so the mode has to be looked at
    // first.
    std::int8_t offset = 0; // of a1 from b1
    std::uint8_t length = 0;
};

inline constexpr int kFaxModeBits = 7;

// The mode that begins with the next 7 bits.
inline constexpr std::array<FaxModeEntry, 1 << kFaxModeBits> kFaxModes = [] {
    std::array<FaxModeEntry, 1 << kFaxModeBits> table{};
    const auto add = [&](FaxCode code, FaxMode mode, int offset) {
        // Pass has 4 bits, so 3 are spare and it fills the entries 8 to 15.
        const int spare = kFaxModeBits - code.length;
        for (unsigned rest = 0; rest < 1u << spare; ++rest)
            table[unsigned{code.bits} << spare | rest] = {mode, static_cast<std::int8_t>(offset),
                                                          code.length};
    };
    add(kFaxPass, FaxMode::Pass, 0);
    add(kFaxHorizontal, FaxMode::Horizontal, 0);
    // The offset is moved by 3 to index the array from 0. Offset 0 takes the word "1", and with it
    // the upper half of the table, 64 to 127.
    for (int offset = -3; offset <= 3; ++offset)
        add(kFaxVertical[static_cast<std::size_t>(offset + 3)], FaxMode::Vertical, offset);
    return table;
}();

} // namespace common
