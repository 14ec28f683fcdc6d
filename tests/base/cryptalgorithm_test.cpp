/*
 * Tests the ciphers at three levels: single AES blocks against libcrypto and RC4 against a known
 * result, then whole strings, then stream filters that encrypt while writing and decrypt while
 * reading. MakeKeyed supplies algorithms with a fixed key, so what one instance encrypts a second
 * one can decrypt. Plain data comes from one random generator with a fixed seed.
 */
#include "base/cryptalgorithm.h"

#include "base/streams/memory.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <algorithm>
#include <random>

using namespace BSE;

namespace {

using Bytes = std::vector<unsigned char>;

Bytes MakeBytes(std::size_t count) {
    // The generator lives on between calls, so the bytes depend on how many were drawn before: a
    // test run alone sees other data than in a full run.
    static std::mt19937 random(1);
    Bytes bytes(count);
    std::ranges::generate(bytes, [] { return static_cast<unsigned char>(random()); });
    return bytes;
}

std::string MakeText(std::size_t count) {
    const Bytes bytes = MakeBytes(count);
    return std::string(bytes.begin(), bytes.end());
}

// The data must be whole blocks of 16 bytes: padding is off, the result is as long as the input,
// and no final call follows. ECB needs no initialization vector, hence the null.
Bytes EncryptElsewhere(const EVP_CIPHER* cipher, const Bytes& key, const Bytes& data) {
    Bytes result(data.size());
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(context, cipher, nullptr, key.data(), nullptr);
    EVP_CIPHER_CTX_set_padding(context, 0);
    int count = 0;
    EVP_EncryptUpdate(context, result.data(), &count, data.data(), static_cast<int>(data.size()));
    EVP_CIPHER_CTX_free(context);
    return result;
}

constexpr std::uint32_t kObject = 0x123456;

// Rewinds first, so the text is complete even if the stream has already been used.
std::string ReadText(const CByteStreamPtr& stream) {
    Bytes bytes;
    stream->Rewind();
    stream->ReadToEnd(bytes);
    return std::string(bytes.begin(), bytes.end());
}

// Key, object number and the last argument are the same for both directions; if one differed,
// decryption would not give the plain text back. AESV3 takes a key of 32 bytes, the other methods
// 16.
std::unique_ptr<CCryptAlgorithm> MakeKeyed(std::string_view name, bool encrypts) {
    auto algorithm = CCryptAlgorithm::CreateByName(name);
    const Bytes key(name == "AESV3" ? 32 : 16, 0x5A);
    if (encrypts)
        algorithm->InitEncrypt(key, kObject, 7);
    else
        algorithm->InitDecrypt(key, kObject, 7);
    return algorithm;
}

} // namespace

TEST(Aes, AgreesWithLibcrypto) {
    const std::pair<int, const EVP_CIPHER*> cases[] = {
        {128, EVP_aes_128_ecb()}, {192, EVP_aes_192_ecb()}, {256, EVP_aes_256_ecb()}};
    for (const auto& [bits, cipher] : cases) {
        for (int i = 0; i < 100; ++i) {
            const Bytes key = MakeBytes(static_cast<std::size_t>(bits / 8));
            const Bytes plain = MakeBytes(kAESBlockSize);
            Bytes block = plain;
            AESRoundKeys roundKeys;
            int rounds = AESSetEncryptKey(roundKeys, key.data(), bits);
            // Source and target are the same block, so this also covers working in place.
            AESEncryptBlock(roundKeys, rounds, block.data(), block.data());
            ASSERT_EQ(block, EncryptElsewhere(cipher, key, plain)) << bits;
            // Decryption has its own key schedule, which replaces the one for encryption in the
            // same array.
            rounds = AESSetDecryptKey(roundKeys, key.data(), bits);
            AESDecryptBlock(roundKeys, rounds, block.data(), block.data());
            ASSERT_EQ(block, plain) << bits;
        }
    }
    AESRoundKeys roundKeys;
    // A key length that AES does not know gives 0 rounds.
    EXPECT_EQ(AESSetEncryptKey(roundKeys, MakeBytes(8).data(), 64), 0);
}

TEST(Rc4, GivesThePublishedStream) {
    CRC4CryptAlgorithm cipher;
    const std::string key = "Wiki";
    std::string data = "pedia";
    auto* bytes = reinterpret_cast<unsigned char*>(data.data());
    cipher.SetEncryptKey({reinterpret_cast<const unsigned char*>(key.data()), key.size()});
    cipher.Encrypt(bytes, bytes, data.size());
    // The expected bytes contain no zero, so comparing with a plain literal covers all five.
    EXPECT_EQ(data, "\x10\x21\xBF\x04\x20");
}

TEST(CryptAlgorithm, StoresStringsOfAnyLength) {
    for (const char* name : {"V2", "AESV2", "AESV3"}) {
        // The lengths lie around the AES block size of 16: empty, just below, exact, just above
        // and several blocks.
        for (const std::size_t length : {0, 1, 15, 16, 17, 48}) {
            const std::string plain = MakeText(length);
            const auto encryptor = MakeKeyed(name, true);
            const std::string stored = EncryptBytes(*encryptor, plain);
            EXPECT_EQ(stored.size(), encryptor->GetEncryptedLength(static_cast<std::int64_t>(length)));
            EXPECT_EQ(DecryptBytes(*MakeKeyed(name, false), stored), plain) << name << ' ' << length;
        }
        // Five bytes are no whole AES block. No particular text is demanded, only that the result
        // is not longer than the input.
        EXPECT_LE(DecryptBytes(*MakeKeyed(name, false), "short").size(), 5u);
    }
}

// Encoders write whatever they have at the moment: no byte may get lost between two blocks.
TEST(CryptFilters, TakeAndGivePiecesOfAnySize) {
    for (const char* name : {"V2", "AESV2", "AESV3"}) {
        // 65520 is 65536 less one AES block; the other large values lie on, next to or well beyond
        // powers of two.
        for (const std::size_t length : {0, 5, 16, 48, 8191, 65520, 65536, 65537, 200000}) {
            const std::string plain = MakeText(length);
            const auto stored = MakeObject<CMemoryStream>();
            {
                // The inner braces destroy the filter before the length is checked, as nothing
                // else tells it that the data is complete and the last block can be written.
                const auto filter = MakeObject<CEncryptFilter>(stored, MakeKeyed(name, true));
                // Piece sizes run 1, 3, 9, 27 and so on. 10007 is prime, so the remainder does not
                // become 0 and the loop moves on. The last piece is cut to what is left: length 5
                // is written as 1, 3 and 1. Length 0 means no write at all, yet the stored length
                // must be right.
                for (std::size_t at = 0, step = 1; at < length; at += step, step = step * 3 % 10007)
                    filter->Write(reinterpret_cast<const unsigned char*>(plain.data()) + at,
                                  step = std::min(step, length - at));
            }
            EXPECT_EQ(stored->GetLength(),
                      MakeKeyed(name, true)->GetEncryptedLength(static_cast<std::int64_t>(length)));
            const auto reader = MakeObject<CDecryptFilter>(stored, MakeKeyed(name, false));
            EXPECT_EQ(ReadText(reader), plain) << name << ' ' << length;
            std::string again;
            // The second pass uses the same reader, so Rewind must also set the cipher back to its
            // start.
            reader->Rewind();
            unsigned char piece[1000];
            // The sizes run from 1 to 999 and so fit the piece; they depend on what has been read
            // so far, for example 1, 2, 4, 8 when each read is filled.
            while (const std::uint64_t got = reader->Read(piece, again.size() % 999 + 1))
                again.append(reinterpret_cast<const char*>(piece), got);
            EXPECT_EQ(again, plain) << name << ' ' << length;
        }
    }
}

TEST(CryptFilters, EndWithDataCutShort) {
    std::string stored = EncryptBytes(*MakeKeyed("AESV2", true), std::string(100, 'x'));
    const auto read = [&](std::size_t length) {
        return ReadText(
            MakeObject<CDecryptFilter>(MakeObject<CMemoryStream>(std::span(
                                           reinterpret_cast<const unsigned char*>(stored.data()), length)),
                                       MakeKeyed("AESV2", false)));
    };
    EXPECT_EQ(read(8), "");
    EXPECT_EQ(read(16), "");
    // Of 40 bytes the first 16 are the initialization vector, the next 16 a complete block, and
    // the last 8 are dropped as an incomplete one. This is why 16 bytes alone give no text.
    EXPECT_EQ(read(40), std::string(16, 'x'));
}
