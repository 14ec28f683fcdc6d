/*
 * Encrypts and decrypts single 16-byte blocks with AES, using look-up tables built at compile
 * time. A key is first expanded into a schedule for one direction, and the round count returned
 * then goes with that schedule to the block function of the same direction. Both directions run
 * through one round routine and differ only in their tables and in the way the rows shift. The
 * state is four words, one for each column, with the first row in the highest byte.
 */
#include "base/aes.h"

#include "common/byteorder.h"

#include <bit>
#include <utility>

namespace BSE {
namespace {

using Bytes = std::array<std::uint8_t, 256>;
// One for each byte of a column: substitution and column mix in one look-up.
using Mixed = std::array<std::array<std::uint32_t, 256>, 4>;

// Doubles an element of the cipher's field of 256: a bit shifted out at the top is folded back in
// as 0x1B, so 0x80 gives 0x1B.
constexpr std::uint8_t Double(std::uint8_t value) {
    return static_cast<std::uint8_t>(value << 1 ^ (value & 0x80 ? 0x1B : 0));
}

// Adds up the doublings that the bits of `factor` select; addition is XOR here. 0x80 times 3 is
// 0x80 ^ 0x1B = 0x9B.
constexpr std::uint8_t Multiply(std::uint8_t value, int factor) {
    std::uint8_t product = 0;
    for (; factor != 0; factor >>= 1, value = Double(value))
        if (factor & 1) product ^= value;
    return product;
}

struct Tables {
    Bytes box{};
    Bytes inverseBox{};
    Mixed encrypt{};
    Mixed decrypt{};
};

// 3 generates all elements but 0, and 0xF6 is its inverse: p and q run through all pairs of inverses.
constexpr Tables MakeTables() {
    Tables tables;
    std::uint8_t p = 1;
    std::uint8_t q = 1;
    // The first turn has p = 3 and q = 0xF6 and sets box[3] to 0x7B. p is back at 1 after 255
    // turns, with all entries but box[0] filled.
    do {
        p = Multiply(p, 3);
        q = Multiply(q, 0xF6);
        tables.box[p] = static_cast<std::uint8_t>(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^
                                                  std::rotl(q, 4) ^ 0x63);
    } while (p != 1);
    // 0 has no inverse and counts as its own, which leaves just the constant.
    tables.box[0] = 0x63;
    for (int i = 0; i < 256; ++i) tables.inverseBox[tables.box[i]] = static_cast<std::uint8_t>(i);

    const auto column = [](std::uint8_t value, int a, int b, int c, int d) {
        return std::uint32_t{Multiply(value, a)} << 24 | std::uint32_t{Multiply(value, b)} << 16 |
               std::uint32_t{Multiply(value, c)} << 8 | std::uint32_t{Multiply(value, d)};
    };
    for (int i = 0; i < 256; ++i) {
        const std::uint32_t forward = column(tables.box[i], 2, 1, 1, 3);
        const std::uint32_t backward = column(tables.inverseBox[i], 14, 9, 13, 11);
        // The tables of the lower rows are the first one rotated, so that each product lands in
        // its row. encrypt[0][0] is 0xC66363A5, from box[0] = 0x63, and encrypt[1][0] is
        // 0xA5C66363.
        for (int row = 0; row < 4; ++row) {
            tables.encrypt[row][i] = std::rotr(forward, 8 * row);
            tables.decrypt[row][i] = std::rotr(backward, 8 * row);
        }
    }
    return tables;
}

constexpr Tables kTables = MakeTables();

constexpr int GetByte(std::uint32_t word, int row) {
    return static_cast<int>(word >> (24 - 8 * row) & 0xFF);
}

// Takes one row from each word, so passing different columns also shifts the rows. Passing the
// same word four times substitutes its bytes in place, as the key schedules need.
constexpr std::uint32_t SubstituteWord(const Bytes& box, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                                       std::uint32_t d) {
    return std::uint32_t{box[GetByte(a, 0)]} << 24 | std::uint32_t{box[GetByte(b, 1)]} << 16 |
           std::uint32_t{box[GetByte(c, 2)]} << 8 | std::uint32_t{box[GetByte(d, 3)]};
}

constexpr std::uint32_t MixWord(const Mixed& mixed, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                                std::uint32_t d) {
    return mixed[0][GetByte(a, 0)] ^ mixed[1][GetByte(b, 1)] ^ mixed[2][GetByte(c, 2)] ^
           mixed[3][GetByte(d, 3)];
}

// The rows of the state shift one way to encrypt and the other way to decrypt: `Shift` is the column from
// which the second row comes.
template <int Shift>
void TransformBlock(const Mixed& mixed, const Bytes& box, const AESRoundKeys& roundKeys, int rounds,
                    const unsigned char* from, unsigned char* to) {
    using State = std::array<std::uint32_t, 4>;
    const std::uint32_t* key = roundKeys.data();
    const auto load = [&](int i) { return common::LoadBigEndian<std::uint32_t>(from + 4 * i) ^ key[i]; };
    State state = {load(0), load(1), load(2), load(3)};
    // The column numbers wrap around at 4. Column 0 draws on columns 0, 1, 2, 3 when `Shift` is 1
    // and on 0, 3, 2, 1 when it is 3.
    const auto shift = [&](auto transform, const auto& table, int i) {
        return transform(table, state[i], state[(i + Shift) & 3], state[(i + 2) & 3],
                         state[(i + 3 * Shift) & 3]) ^
               key[i];
    };
    // Written out column by column: compilers keep the state in registers only without loops over it.
    for (int round = 1; round < rounds; ++round) {
        key += 4;
        state = {shift(MixWord, mixed, 0), shift(MixWord, mixed, 1), shift(MixWord, mixed, 2),
                 shift(MixWord, mixed, 3)};
    }
    // The last round has no column mix, hence the plain box.
    key += 4;
    state = {shift(SubstituteWord, box, 0), shift(SubstituteWord, box, 1), shift(SubstituteWord, box, 2),
             shift(SubstituteWord, box, 3)};
    for (int i = 0; i < 4; ++i) common::StoreBigEndian(to + 4 * i, state[i]);
}

} // namespace

// Fills 44, 52 or 60 words for 10, 12 or 14 rounds and leaves the rest of the array alone. A
// refused length changes nothing.
int AESSetEncryptKey(AESRoundKeys& roundKeys, const unsigned char* key, int bits) {
    if (bits != 128 && bits != 192 && bits != 256) return 0;
    const int keyWords = bits / 32;
    const int rounds = keyWords + 6;
    for (int i = 0; i < keyWords; ++i) roundKeys[i] = common::LoadBigEndian<std::uint32_t>(key + 4 * i);
    std::uint8_t constant = 1;
    for (int i = keyWords; i < 4 * (rounds + 1); ++i) {
        std::uint32_t word = roundKeys[i - 1];
        if (i % keyWords == 0) {
            word = std::rotl(word, 8);
            word = SubstituteWord(kTables.box, word, word, word, word) ^ std::uint32_t{constant} << 24;
            // Runs 1, 2, 4 up to 0x80, then 0x1B and 0x36, the last one a 128-bit key needs.
            constant = Double(constant);
        } else if (keyWords == 8 && i % keyWords == 4) {
            word = SubstituteWord(kTables.box, word, word, word, word);
        }
        roundKeys[i] = roundKeys[i - keyWords] ^ word;
    }
    return rounds;
}

// The equivalent inverse cipher (FIPS 197, 5.3.5).
int AESSetDecryptKey(AESRoundKeys& roundKeys, const unsigned char* key, int bits) {
    // A refused length gives 0 rounds, and then neither loop below runs.
    const int rounds = AESSetEncryptKey(roundKeys, key, bits);
    for (int i = 0, j = rounds; i < j; ++i, --j)
        for (int column = 0; column < 4; ++column)
            std::swap(roundKeys[4 * i + column], roundKeys[4 * j + column]);
    // The first and last round keys stay unmixed, since they are applied outside the rounds that
    // mix columns.
    for (int i = 4; i < 4 * rounds; ++i) {
        // The table undoes a substitution too: applying one first leaves the column mix alone.
        const std::uint32_t word = roundKeys[i];
        const std::uint32_t boxed = SubstituteWord(kTables.box, word, word, word, word);
        roundKeys[i] = MixWord(kTables.decrypt, boxed, boxed, boxed, boxed);
    }
    return rounds;
}

void AESEncryptBlock(const AESRoundKeys& roundKeys, int rounds, const unsigned char* from,
                     unsigned char* to) {
    TransformBlock<1>(kTables.encrypt, kTables.box, roundKeys, rounds, from, to);
}

void AESDecryptBlock(const AESRoundKeys& roundKeys, int rounds, const unsigned char* from,
                     unsigned char* to) {
    TransformBlock<3>(kTables.decrypt, kTables.inverseBox, roundKeys, rounds, from, to);
}

} // namespace BSE
