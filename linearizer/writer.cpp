/*
 * Formats numbers in small stack buffers and passes them on as tokens, which Token spaces and
 * wraps.
 */
#include "linearizer/writer.h"

#include <charconv>

namespace PDL {

void PDWriter::Integer(std::int64_t number) {
    char digits[24];
    Token({digits, std::to_chars(digits, digits + sizeof digits, number).ptr});
}

void PDWriter::Reference(std::uint32_t number) {
    char text[24];
    char* end = std::to_chars(text, text + sizeof text, number).ptr;
    // One token, so no line break can split it.
    for (const char character : std::string_view(" 0 R")) *end++ = character;
    Token({text, end});
}

} // namespace PDL
