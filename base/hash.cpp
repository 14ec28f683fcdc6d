/*
 * Computes CRC-32 checksums through zlib, and MD5 and SHA-1 digests with code of its own. A digest
 * needs Init, any number of Updates and then Final; Digest and AddStream run that sequence for a
 * buffer or a stream. CBlockHash cuts the data into whole blocks and pads the end, while the two
 * algorithms supply the start state, the block function and the byte order. Between calls only the
 * state, the length and the bytes of an unfinished block are kept.
 */
#include "base/hash.h"

#include "common/byteorder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>
#include <vector>
#include <zlib.h>

namespace BSE {

// Passing the result for one piece as before for the next gives the checksum of both pieces
// joined.
std::uint32_t ComputeChecksum(const void* data, std::size_t count, std::uint32_t before) {
    return static_cast<std::uint32_t>(crc32_z(before, static_cast<const Bytef*>(data), count));
}

// Refuses a null pointer even when count is 0, and then leaves digest untouched.
bool CHashFunction::Digest(const void* data, std::size_t count, unsigned char* digest) {
    if (!data) return false;
    Init();
    Update(data, count);
    Final(digest);
    return true;
}

// Starts a new digest despite its name, so whatever Update took in before is lost. The stream is
// read from its beginning and is left at its end.
bool CHashFunction::AddStream(IByteStream* stream, unsigned char* digest) {
    if (!stream || !stream->IsValid()) return false;
    stream->Rewind();
    Init();
    // At least one byte, because a read into an empty block would give 0 and look like the end of
    // the stream.
    std::vector<unsigned char> block(std::max<std::uint64_t>(stream->GetBufferSize(), 1));
    while (const std::uint64_t count = stream->Read(block.data(), block.size())) Update(block.data(), count);
    Final(digest);
    return true;
}

// With blocks of 64 bytes and 50 waiting, 20 new bytes split into 14 that complete the block and 6
// that wait for the next call.
void CBlockHash::Update(const void* data, std::size_t count) {
    if (count == 0) return;
    const auto* from = static_cast<const unsigned char*>(data);
    // Taken before m_length grows: this is how many bytes of an unfinished block already lie in
    // m_block.
    const std::size_t waiting = m_length % m_block.size();
    m_length += count;
    if (waiting != 0) {
        const std::size_t taken = std::min(count, m_block.size() - waiting);
        std::memcpy(m_block.data() + waiting, from, taken);
        // The block still isn't full, so its bytes stay for a later call.
        if (waiting + taken < m_block.size()) return;
        AddBlocks(m_block.data(), 1);
        from += taken;
        count -= taken;
    }
    // Whole blocks are hashed straight from the caller's data without a copy. Their number may be
    // 0, which AddBlocks has to accept.
    AddBlocks(from, count / m_block.size());
    std::memcpy(m_block.data(), from + count / m_block.size() * m_block.size(), count % m_block.size());
}

// Fills up to 8 bytes short of a 64-byte block, then adds the length field, so that the last block
// is complete and gets hashed. lengthField must already hold its bytes in the order the algorithm
// wants, as they are taken from memory unchanged.
void CBlockHash::Pad(std::uint64_t lengthField) {
    static constexpr unsigned char padding[64] = {0x80};
    const std::size_t waiting = m_length % 64;
    // At least the byte 0x80 is needed. With 3 bytes waiting, 53 follow and one block is enough;
    // with 60 waiting there is no room for the length, so 60 more run into a second block. The
    // most ever needed is 64, at 56 waiting, which is the size of the array.
    Update(padding, waiting < 56 ? 56 - waiting : 120 - waiting);
    Update(&lengthField, sizeof lengthField);
}

// RFC 1321

void CHashMD5::Init() {
    Start();
    m_state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
}

void CHashMD5::Final(unsigned char* digest) {
    unsigned char length[8];
    // The length in bits has to be fetched before Pad, whose own bytes go through Update and are
    // counted too.
    common::StoreLittleEndian<std::uint64_t>(length, GetLength() * 8);
    Pad(std::bit_cast<std::uint64_t>(length));
    // Without a digest the hash is still padded and closed, but no result is written.
    if (!digest) return;
    for (std::size_t i = 0; i < m_state.size(); ++i) common::StoreLittleEndian(digest + 4 * i, m_state[i]);
}

void CHashMD5::AddBlocks(const unsigned char* data, std::size_t blocks) {
    // floor(2^32 * |sin(i + 1)|)
    static constexpr std::uint32_t sines[64] = {
        0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
        0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
        0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
        0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
        0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
        0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
        0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
        0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391};
    static constexpr int shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

    for (; blocks > 0; --blocks, data += 64) {
        std::uint32_t words[16];
        for (int i = 0; i < 16; ++i) words[i] = common::LoadLittleEndian<std::uint32_t>(data + 4 * i);
        std::uint32_t a = m_state[0], b = m_state[1], c = m_state[2], d = m_state[3];
        // Four steps bring every variable back to its name, so none of them has to be moved.
        const auto steps = [&](int first, int factor, int offset, auto mix) {
            const auto step = [&](std::uint32_t& w, std::uint32_t x, std::uint32_t y, std::uint32_t z,
                                  int i) {
                // Each round reads the 16 words in its own order: in the second, steps 16, 17 and
                // 18 take words 1, 6 and 11.
                const std::uint32_t word = words[(factor * i + offset) % 16];
                // Sums wrap modulo 2^32, as the algorithm requires, which is why all operands are
                // unsigned 32-bit values.
                w = x + std::rotl(w + mix(x, y, z) + sines[i] + word, shifts[first / 16][i % 4]);
            };
            for (int i = first; i < first + 16; i += 4) {
                step(a, b, c, d, i);
                step(d, a, b, c, i + 1);
                step(c, d, a, b, i + 2);
                step(b, c, d, a, i + 3);
            }
        };
        // Picks bits of y where x is 1 and bits of z where it is 0, without needing the complement
        // of x.
        steps(0, 1, 0, [](auto x, auto y, auto z) { return z ^ (x & (y ^ z)); });
        steps(16, 5, 1, [](auto x, auto y, auto z) { return y ^ (z & (x ^ y)); });
        steps(32, 3, 5, [](auto x, auto y, auto z) { return x ^ y ^ z; });
        steps(48, 7, 0, [](auto x, auto y, auto z) { return y ^ (x | ~z); });
        // Adding to the state from before the block links each block to all earlier ones, so
        // blocks must come in order.
        m_state[0] += a;
        m_state[1] += b;
        m_state[2] += c;
        m_state[3] += d;
    }
}

// FIPS 180-4, 6.1

void CHashSHA1::Init() {
    Start();
    m_state = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
}

void CHashSHA1::Final(unsigned char* digest) {
    unsigned char length[8];
    // Differs from MD5 in byte order alone: length, words and digest are big-endian here.
    common::StoreBigEndian<std::uint64_t>(length, GetLength() * 8);
    Pad(std::bit_cast<std::uint64_t>(length));
    if (!digest) return;
    for (std::size_t i = 0; i < m_state.size(); ++i) common::StoreBigEndian(digest + 4 * i, m_state[i]);
}

void CHashSHA1::AddBlocks(const unsigned char* data, std::size_t blocks) {
    for (; blocks > 0; --blocks, data += 64) {
        std::uint32_t words[16];
        for (int i = 0; i < 16; ++i) words[i] = common::LoadBigEndian<std::uint32_t>(data + 4 * i);
        // Keeps the 80 schedule words in a ring of 16. Modulo 16, i + 13, i + 8 and i + 2 are the
        // words 3, 8 and 14 steps back, and the slot itself still holds the one from 16 back. It
        // overwrites that slot, so it must run exactly once for each i, in rising order.
        const auto schedule = [&](int i) {
            std::uint32_t& word = words[i % 16];
            if (i >= 16)
                word = std::rotl(word ^ words[(i + 2) % 16] ^ words[(i + 8) % 16] ^ words[(i + 13) % 16], 1);
            return word;
        };
        std::uint32_t a = m_state[0], b = m_state[1], c = m_state[2], d = m_state[3], e = m_state[4];
        // Five steps bring every variable back to its name, so none of them has to be moved.
        const auto steps = [&](int first, std::uint32_t constant, auto mix) {
            const auto step = [&](std::uint32_t v, std::uint32_t& w, std::uint32_t x, std::uint32_t y,
                                  std::uint32_t& z, int i) {
                // mix needs w before the rotation in the next line, so the two can't change
                // places.
                z += std::rotl(v, 5) + mix(w, x, y) + constant + schedule(i);
                w = std::rotl(w, 30);
            };
            for (int i = first; i < first + 20; i += 5) {
                step(a, b, c, d, e, i);
                step(e, a, b, c, d, i + 1);
                step(d, e, a, b, c, i + 2);
                step(c, d, e, a, b, i + 3);
                step(b, c, d, e, a, i + 4);
            }
        };
        const auto parity = [](std::uint32_t x, std::uint32_t y, std::uint32_t z) { return x ^ y ^ z; };
        steps(0, 0x5A827999, [](auto x, auto y, auto z) { return z ^ (x & (y ^ z)); });
        steps(20, 0x6ED9EBA1, parity);
        // The majority of the three bits: 1 where at least two of x, y and z are 1.
        steps(40, 0x8F1BBCDC, [](auto x, auto y, auto z) { return (x & y) | (z & (x | y)); });
        steps(60, 0xCA62C1D6, parity);
        m_state[0] += a;
        m_state[1] += b;
        m_state[2] += c;
        m_state[3] += d;
        m_state[4] += e;
    }
}

} // namespace BSE
