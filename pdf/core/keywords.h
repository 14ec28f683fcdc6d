// Tells the keywords of files and content streams apart, byte by byte.
#pragma once

#include "pdf/core/scanner.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace PDF {

// A trie over all keywords. Each state knows the range from its lowest to its highest continuation, with the
// space that ends a complete keyword as one of them. Bytes outside that range don't count: writers glue
// things to keywords, and "endobj1" or "nulls" are read as the keywords that they begin with, "na" is not.
class CKeywordMatcher {
public:
    // False when no keyword can come of it any more.
    bool Add(unsigned char byte) {
        const State& state = kTable.states[m_state];
        if (byte >= state.low && byte <= state.high) m_state = kTable.next[m_state][byte - ' '];
        return m_state > kStart;
    }
    // The keyword, Invalid for the beginning of one, Unlisted for anything else.
    [[nodiscard]] TTokenType GetType() const { return kTable.states[m_state].type; }

private:
    struct State {
        std::uint8_t low = 0xFF;
        std::uint8_t high = 0;
        TTokenType type = TTokenType::Invalid;
    };
    static constexpr std::size_t kStateCount = 160;
    static constexpr std::uint8_t kDead = 0;
    static constexpr std::uint8_t kStart = 1;
    struct Table {
        std::array<State, kStateCount> states;
        std::array<std::array<std::uint8_t, 96>, kStateCount> next{};
        std::size_t count = 2;
    };

    static constexpr void AddKeyword(Table& table, std::string_view word, TTokenType type) {
        std::uint8_t at = kStart;
        for (const char character : word) {
            Widen(table.states[at], static_cast<std::uint8_t>(character));
            std::uint8_t& next = table.next[at][character - ' '];
            if (next == 0) next = static_cast<std::uint8_t>(table.count++);
            at = next;
        }
        Widen(table.states[at], ' ');
        table.states[at].type = type;
    }
    static constexpr void Widen(State& state, std::uint8_t byte) {
        state.low = std::min(state.low, byte);
        state.high = std::max(state.high, byte);
    }
    static constexpr Table Build() {
        Table table;
        table.states[kDead].type = table.states[kStart].type = TTokenType::Unlisted;
        constexpr std::string_view words[] = {"null", "false", "true"};
        for (int i = 0; i < 3; ++i) AddKeyword(table, words[i], static_cast<TTokenType>(1 + i));
        constexpr std::string_view structure[] = {"stream", "endstream", "R",       "obj",
                                                  "endobj", "xref",      "trailer", "startxref"};
        for (int i = 0; i < 8; ++i)
            AddKeyword(table, structure[i],
                       static_cast<TTokenType>(static_cast<int>(TTokenType::Stream) + i));
        constexpr std::string_view operators[] = {
            "'",  "\"", "B",  "B*", "BDC", "BI", "BMC", "BT", "BX", "CS", "Do",  "DP", "EI", "EMC", "ET",
            "EX", "F",  "G",  "I",  "ID",  "J",  "K",   "M",  "MP", "Q",  "RG",  "S",  "SC", "SCN", "T*",
            "TD", "TJ", "TL", "Tc", "Td",  "Tf", "Tj",  "Tm", "Tr", "Ts", "Tw",  "Tz", "W*", "W",   "b",
            "b*", "c",  "cm", "cs", "d",   "d0", "d1",  "f",  "f*", "g",  "gs",  "h",  "i",  "j",   "k",
            "l",  "m",  "n",  "q",  "re",  "rg", "ri",  "rl", "s",  "sc", "scn", "sh", "v",  "w",   "y"};
        static_assert(std::size(operators) ==
                      static_cast<int>(TTokenType::Opy) - static_cast<int>(TTokenType::OpQuote) + 1);
        for (std::size_t i = 0; i < std::size(operators); ++i)
            AddKeyword(table, operators[i],
                       static_cast<TTokenType>(static_cast<std::size_t>(TTokenType::OpQuote) + i));
        return table;
    }
    static const Table kTable;

    std::uint8_t m_state = kStart;
};

inline constexpr CKeywordMatcher::Table CKeywordMatcher::kTable = CKeywordMatcher::Build();

} // namespace PDF
