// The ciphers of encrypted PDF files, and the stream filters that apply them.
#pragma once

#include "base/aes.h"
#include "base/streams/filter.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

namespace BSE {

// A cipher and its key. Give it a key first, a block cipher also an initialisation vector; then data follow
// in pieces of whole blocks, in place if wanted, and the last piece ends in padding. Keys are wiped with it.
class CCryptAlgorithm {
public:
    using Key = std::span<const unsigned char>;

    virtual ~CCryptAlgorithm() = default;
    // By the name that a crypt filter gives, RC4 for none; null for an unknown one.
    [[nodiscard]] static std::unique_ptr<CCryptAlgorithm> CreateByName(std::string_view name);

    [[nodiscard]] virtual std::string_view GetName() const = 0;
    // The same cipher, without the key.
    [[nodiscard]] virtual std::unique_ptr<CCryptAlgorithm> Clone() const = 0;
    // 0 for a stream cipher.
    [[nodiscard]] virtual std::size_t GetBlockSize() const = 0;
    // The size of the stored form, with initialisation vector and padding.
    [[nodiscard]] virtual std::int64_t GetEncryptedLength(std::int64_t length) const = 0;

    virtual void SetEncryptKey(Key key) = 0;
    virtual void SetDecryptKey(Key key) = 0;
    // Take the key of an object's strings and stream (ISO 32000-1, 7.6.2).
    void InitEncrypt(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation);
    void InitDecrypt(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation);
    // Back to the state right after the key was set.
    virtual void Reset() = 0;

    virtual void SetIV(const unsigned char* /*vector*/) {}
    virtual void Encrypt(const unsigned char* from, unsigned char* to, std::size_t count) = 0;
    virtual void Decrypt(const unsigned char* from, unsigned char* to, std::size_t count) = 0;

protected:
    CCryptAlgorithm() = default;
    CCryptAlgorithm(const CCryptAlgorithm&) = delete;
    CCryptAlgorithm& operator=(const CCryptAlgorithm&) = delete;

    // Writes the object's key and returns its length.
    using ObjectKey = std::array<unsigned char, 32>;
    virtual std::size_t DeriveKey(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation,
                                  ObjectKey& key) const = 0;
};

class CRC4CryptAlgorithm final : public CCryptAlgorithm {
public:
    ~CRC4CryptAlgorithm() override;
    [[nodiscard]] std::string_view GetName() const override { return "V2"; }
    [[nodiscard]] std::unique_ptr<CCryptAlgorithm> Clone() const override;
    [[nodiscard]] std::size_t GetBlockSize() const override { return 0; }
    [[nodiscard]] std::int64_t GetEncryptedLength(std::int64_t length) const override { return length; }
    void SetEncryptKey(Key key) override;
    void SetDecryptKey(Key key) override { SetEncryptKey(key); }
    void Reset() override;
    void Encrypt(const unsigned char* from, unsigned char* to, std::size_t count) override;
    void Decrypt(const unsigned char* from, unsigned char* to, std::size_t count) override {
        Encrypt(from, to, count);
    }

protected:
    std::size_t DeriveKey(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation,
                          ObjectKey& key) const override;

private:
    struct State {
        std::array<unsigned char, 256> permutation;
        unsigned char i = 0;
        unsigned char j = 0;
    };
    State m_start;
    State m_state;
};

// AES in CBC mode, with 128-bit keys that differ from object to object.
class CAESCryptAlgorithm : public CCryptAlgorithm {
public:
    ~CAESCryptAlgorithm() override;
    [[nodiscard]] std::string_view GetName() const override { return "AESV2"; }
    [[nodiscard]] std::unique_ptr<CCryptAlgorithm> Clone() const override;
    [[nodiscard]] std::size_t GetBlockSize() const override { return kAESBlockSize; }
    [[nodiscard]] std::int64_t GetEncryptedLength(std::int64_t length) const override;
    void SetEncryptKey(Key key) override;
    void SetDecryptKey(Key key) override;
    void Reset() override { m_vector = {}; }
    void SetIV(const unsigned char* vector) override;
    void Encrypt(const unsigned char* from, unsigned char* to, std::size_t count) override;
    void Decrypt(const unsigned char* from, unsigned char* to, std::size_t count) override;

protected:
    std::size_t DeriveKey(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation,
                          ObjectKey& key) const override;

private:
    AESRoundKeys m_roundKeys{};
    int m_rounds = 0;
    std::array<unsigned char, kAESBlockSize> m_vector{}; // then the cipher block before the next one
};

// AES in CBC mode under the file's own 256-bit key.
class CAESV3CryptAlgorithm final : public CAESCryptAlgorithm {
public:
    [[nodiscard]] std::string_view GetName() const override { return "AESV3"; }
    [[nodiscard]] std::unique_ptr<CCryptAlgorithm> Clone() const override;

protected:
    std::size_t DeriveKey(Key fileKey, std::uint32_t objectNumber, std::uint32_t generation,
                          ObjectKey& key) const override;
};

// Whole strings, with the algorithm keyed for their object.
[[nodiscard]] std::string EncryptBytes(CCryptAlgorithm& algorithm, std::string_view plain);
[[nodiscard]] std::string DecryptBytes(CCryptAlgorithm& algorithm, std::string_view stored);

// Reads a stream's stored bytes, hands out the plain ones. Takes an algorithm that has its key.
class CDecryptFilter final : public CDecodeFilter {
public:
    CDecryptFilter(CByteStreamPtr source, std::unique_ptr<CCryptAlgorithm> algorithm);

    // Known for stream ciphers only: padding shows at the end.
    [[nodiscard]] std::int64_t GetLength() override;
    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;

    // The stored bytes.
    [[nodiscard]] const CByteStreamPtr& GetSource() const { return m_inner; }

private:
    bool FillBuffer();

    std::unique_ptr<CCryptAlgorithm> m_algorithm;
    std::size_t m_capacity = 0;
    std::unique_ptr<unsigned char[]> m_buffer;
    std::size_t m_next = 0; // plain bytes to hand out
    std::size_t m_end = 0;
    bool m_hasStarted = false;
};

// Takes plain bytes in pieces of any size, writes the stored form. Takes an algorithm that has its key.
class CEncryptFilter final : public CEncodeFilter {
public:
    CEncryptFilter(CByteStreamPtr target, std::unique_ptr<CCryptAlgorithm> algorithm);
    ~CEncryptFilter() override { Close(); }

protected:
    std::uint64_t Encode(const unsigned char* from, std::uint64_t count) override;
    bool OnFinish() override;

private:
    bool Start();
    bool EncryptBuffer(std::size_t count);

    std::unique_ptr<CCryptAlgorithm> m_algorithm;
    std::array<unsigned char, kBufferSize> m_buffer;
    std::size_t m_filled = 0;
    bool m_hasStarted = false;
};

} // namespace BSE
