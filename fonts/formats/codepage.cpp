#include "fonts/formats/codepage.h"

#include <iterator>
#include <string_view>

namespace PDF {
namespace {

// By the letters of the table: a, b, c ...
constexpr int kCodePages[] = {1252, 1250, 1251, 1253, 1254, 1255, 1256, 1257, 874, kSymbolCodePage,
                              932,  936,  949,  950};
constexpr int kFirstEastAsian = 10;

constexpr std::string_view kBlocks[256] = {
#include "fonts/formats/codepagetable.inc"
};

} // namespace

std::optional<int> FindCodePage(char16_t character, std::optional<int> running, bool withEastAsian) {
    if (running && (character == u' ' || (character < 0x80 && *running > 0))) return running;
    const std::string_view block = kBlocks[character >> 8];
    const char letter = block.empty() ? '-' : block[character & 0xFF];
    if (letter == '-' || (letter - 'a' >= kFirstEastAsian && !withEastAsian)) return std::nullopt;
    return kCodePages[letter - 'a'];
}

} // namespace PDF
