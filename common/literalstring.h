// The bytes that strings in parentheses stand for (ISO 32000-1, 7.3.4.2).
#pragma once

#include "common/characters.h"

#include <string>
#include <string_view>

namespace common {

// What an escape means; -1 for one that only breaks a line. PostScript has the same ones. `input` stands
// behind the backslash and has PeekByte and ReadByte, as buffered streams do.
template <typename Input>
int ReadEscape(Input& input) {
    constexpr std::string_view letters = "nrtbf";
    constexpr std::string_view meanings = "\n\r\t\b\f";
    const auto isOctalDigit = [](int byte) { return byte >= '0' && byte <= '7'; };
    const int byte = input.ReadByte();
    if (byte == '\r' && input.PeekByte() == '\n') input.ReadByte();
    if (byte < 0 || IsEndOfLine(byte)) return -1;
    if (isOctalDigit(byte)) {
        int code = byte - '0';
        for (int i = 0; i < 2 && isOctalDigit(input.PeekByte()); ++i)
            code = code * 8 + input.ReadByte() - '0';
        return code & 0xFF;
    }
    const std::size_t letter = letters.find(static_cast<char>(byte));
    return letter == letters.npos ? byte : meanings[letter];
}

// `source` is all that stands between the parentheses. Line ends in it stay as they are: readers take them
// so, whatever the standard says.
inline std::string DecodeLiteralString(std::string_view source) {
    struct {
        std::string_view rest;

        int PeekByte() const { return rest.empty() ? -1 : static_cast<unsigned char>(rest.front()); }
        int ReadByte() {
            const int byte = PeekByte();
            if (byte >= 0) rest.remove_prefix(1);
            return byte;
        }
    } input{source};
    std::string bytes;
    bytes.reserve(source.size());
    while (!input.rest.empty()) {
        int byte = input.ReadByte();
        if (byte == '\\') byte = ReadEscape(input);
        if (byte >= 0) bytes += static_cast<char>(byte);
    }
    return bytes;
}

} // namespace common
