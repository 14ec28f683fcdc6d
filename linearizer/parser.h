// Reads PDF syntax from memory.
#pragma once

#include "linearizer/value.h"

#include <functional>
#include <optional>
#include <vector>

namespace PDL {

// Reads one value after the other. Damage costs as little as possible: what has no place where it stands is
// skipped, and an array or a dictionary that never ends holds what was read of it.
class PDParser {
public:
    // Gives the integer that an indirect object holds.
    using IntegerReader = std::function<std::optional<std::int64_t>(std::uint32_t number)>;

    PDParser(std::string_view bytes, std::size_t position, PDArena& arena, IntegerReader readInteger = {})
        : m_bytes(bytes), m_position(position), m_arena(arena), m_readInteger(std::move(readInteger)) {}

    [[nodiscard]] std::size_t GetPosition() const { return m_position; }
    void SkipWhiteSpace(); // and comments

    // None at the end of the object or the data, and where no value begins.
    [[nodiscard]] PDValue ParseValue();
    // Something was nested too deeply to be read, or took too long.
    [[nodiscard]] bool HasFailed() const { return m_hasFailed; }
    // Digits; nothing when there are none or too many.
    [[nodiscard]] std::optional<std::uint64_t> ParseNumber();
    // Moves behind the word when it comes next.
    bool SkipWord(std::string_view word);

    struct Header {
        std::uint32_t number;
        std::uint32_t generation;
    };
    // "N G obj"
    [[nodiscard]] std::optional<Header> ParseHeader();

private:
    [[nodiscard]] int Peek(std::size_t ahead = 0) const {
        return m_position + ahead < m_bytes.size() ? static_cast<unsigned char>(m_bytes[m_position + ahead])
                                                   : -1;
    }
    void SkipByte() { m_position += m_position < m_bytes.size() ? 1 : 0; }
    [[nodiscard]] bool IsObjectOver();
    [[nodiscard]] std::string_view ReadRegular();
    [[nodiscard]] std::string_view ReadWord();
    PDValue ParseArray();
    PDValue ParseDictionary();
    PDValue ParseLiteralString();
    PDValue ParseHexadecimalString();
    PDValue ParseNumberOrReference();
    [[nodiscard]] bool SkipReferenceEnd();
    [[nodiscard]] std::string_view ParseName();
    void RemoveRepeatedKeys(std::size_t first);
    void FindUnclosed(std::size_t start);
    void CountLookAhead(std::size_t bytes) { m_hasFailed |= !m_arena.lookAhead.Take(bytes); }

    std::string_view m_bytes;
    std::size_t m_position;
    PDArena& m_arena;
    IntegerReader m_readInteger;
    int m_depth = 0;
    bool m_hasFailed = false;
    // Of all arrays and dictionaries that aren't complete yet.
    std::vector<PDValue> m_elements;
    std::vector<PDEntry> m_entries;
    std::vector<std::size_t> m_unclosed; // parentheses that begin no string, since none ends it
};

} // namespace PDL
