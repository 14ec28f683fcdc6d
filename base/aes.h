// The block cipher of FIPS 197. Callers chain the blocks themselves.
#pragma once

#include <array>
#include <cstdint>

namespace BSE {

inline constexpr int kAESBlockSize = 16;

// One schedule serves one direction. Whoever owns it wipes it.
using AESRoundKeys = std::array<std::uint32_t, 60>;

// Both return the number of rounds; 0 when the length isn't 128, 192 or 256 bits.
int AESSetEncryptKey(AESRoundKeys& roundKeys, const unsigned char* key, int bits);
int AESSetDecryptKey(AESRoundKeys& roundKeys, const unsigned char* key, int bits);

// `from` and `to` may be the same block.
void AESEncryptBlock(const AESRoundKeys& roundKeys, int rounds, const unsigned char* from, unsigned char* to);
void AESDecryptBlock(const AESRoundKeys& roundKeys, int rounds, const unsigned char* from, unsigned char* to);

} // namespace BSE
