/*
 * Checks MD5 and SHA-1 against known digests, then against themselves when the data arrive in
 * other ways. DigestText hashes a whole message in one call, and HexText turns the result into
 * text that can be compared. The other tests take that one-call result as the right answer for
 * messages in pieces and for streams.
 */
#include "base/hash.h"
#include "base/streams/memory.h"
#include "common/hexdigit.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

using namespace BSE;

namespace {

std::string HexText(const unsigned char* digest, std::size_t count) {
    std::string text;
    for (std::size_t i = 0; i < count; ++i)
        text += {common::kHexDigits[digest[i] >> 4], common::kHexDigits[digest[i] & 15]};
    return text;
}

template <typename Hash>
std::string DigestText(std::string_view message) {
    unsigned char digest[Hash::kLength];
    EXPECT_TRUE(Hash().Digest(message.data(), message.size(), digest));
    return HexText(digest, sizeof digest);
}

} // namespace

// The suites of RFC 1321 and FIPS 180, and messages around the place where the padding needs another block.
TEST(Hash, MatchesPublishedDigests) {
    // Padding adds one byte and an eight-byte length, and blocks have 64 bytes: 55 + 9 = 64 just
    // fits, while the 56 letters of the third case need a second block.
    const struct {
        std::string message, md5, sha1;
    } cases[] = {
        {"", "D41D8CD98F00B204E9800998ECF8427E", "DA39A3EE5E6B4B0D3255BFEF95601890AFD80709"},
        {"abc", "900150983CD24FB0D6963F7D28E17F72", "A9993E364706816ABA3E25717850C26C9CD0D89D"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq", "8215EF0796A20BCAAAE116D3876C664A",
         "84983E441C3BD26EBAAE4AA1F95129E5E54670F1"},
        {std::string(55, 'a'), "EF1772B6DFF9A122358552954AD0DF65",
         "C1C8BBDC22796E28C0E15163D20899B65621D65A"},
        {std::string(64, 'a'), "014842D480B571495A4A0363793F7367",
         "0098BA824B5C16427BD7A1122A5A442A25EC644D"},
        {std::string(1000000, 'a'), "7707D6AE4E027C70EEA2A935C2296F21",
         "34AA973CD4C4DAA4F61EEB2BDBAD27316534016F"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(DigestText<CHashMD5>(test.message), test.md5);
        EXPECT_EQ(DigestText<CHashSHA1>(test.message), test.sha1);
    }
}

TEST(Hash, DoesNotDependOnHowTheMessageIsCut) {
    std::string message;
    for (int i = 0; i < 500; ++i) message += static_cast<char>(i * 37);
    const std::string whole = DigestText<CHashMD5>(message);
    CHashMD5 hash;
    // The pieces are smaller than, equal to and larger than a block of 64 bytes, and the last may
    // be shorter: step 199 gives 199, 199 and 102 bytes.
    for (std::size_t step = 1; step < 200; ++step) {
        // The object went through Final in the round before, so without a new start the old state
        // would get into this digest.
        hash.Init();
        for (std::size_t at = 0; at < message.size(); at += step)
            hash.Update(message.data() + at, std::min(step, message.size() - at));
        unsigned char digest[CHashMD5::kLength];
        hash.Final(digest);
        ASSERT_EQ(HexText(digest, sizeof digest), whole) << step;
    }
}

TEST(Hash, ReadsStreamsFromTheirStart) {
    const std::string message(20000, 'x');
    const auto stream = MakeObject<CMemoryStream>();
    // Nothing rewinds the stream after this, so AddStream has to go back to the first byte by
    // itself.
    stream->WriteAll(reinterpret_cast<const unsigned char*>(message.data()), message.size());
    unsigned char digest[CHashSHA1::kLength];
    ASSERT_TRUE(CHashSHA1().AddStream(stream.Get(), digest));
    EXPECT_EQ(HexText(digest, sizeof digest), DigestText<CHashSHA1>(message));
    EXPECT_FALSE(CHashSHA1().AddStream(nullptr, digest));
}
