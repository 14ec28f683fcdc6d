#pragma once

#include <bitset>

namespace PDF {

// Sets the bits (OpenType, OS/2, ulUnicodeRange) of the blocks in which the first or the last character lies.
void AddUnicodeRangeBits(char16_t first, char16_t last, std::bitset<128>& bits);

} // namespace PDF
