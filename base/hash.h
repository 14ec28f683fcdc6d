// Message digests: MD5 and SHA-1. Both are prescribed by file formats and serve to tell data apart; neither
// protects anything.
#pragma once

#include "base/streams/stream.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace BSE {

// Of large data, where a chance match does no harm: several times faster than a digest. A further piece goes
// on from the checksum of those before it.
[[nodiscard]] std::uint32_t ComputeChecksum(const void* data, std::size_t count, std::uint32_t before = 0);

// Take data with Update, fetch the digest with Final; Init starts anew, and a new object has been started
// already.
class CHashFunction {
public:
    virtual ~CHashFunction() = default;
    [[nodiscard]] virtual std::size_t GetDigestLength() const = 0;
    virtual void Init() = 0;
    virtual void Update(const void* data, std::size_t count) = 0;
    // Writes GetDigestLength bytes, none when `digest` is null.
    virtual void Final(unsigned char* digest) = 0;

    // The digest of one block; false without data.
    bool Digest(const void* data, std::size_t count, unsigned char* digest);
    // The digest of a whole stream, from its start; false when there is none.
    bool AddStream(IByteStream* stream, unsigned char* digest);
};

// What both algorithms share: 64-byte blocks, and padding that ends in the length of the message.
class CBlockHash : public CHashFunction {
public:
    void Update(const void* data, std::size_t count) final;

protected:
    virtual void AddBlocks(const unsigned char* data, std::size_t blocks) = 0;
    void Start() { m_length = 0; }
    // Adds the padding up to the length field, and the field itself as its 8 bytes are given.
    void Pad(std::uint64_t lengthField);
    [[nodiscard]] std::uint64_t GetLength() const { return m_length; }

private:
    std::uint64_t m_length = 0;
    std::array<unsigned char, 64> m_block;
};

class CHashMD5 final : public CBlockHash {
public:
    static constexpr std::size_t kLength = 16;

    CHashMD5() { Init(); }
    [[nodiscard]] std::size_t GetDigestLength() const override { return kLength; }
    void Init() override;
    void Final(unsigned char* digest) override;

private:
    void AddBlocks(const unsigned char* data, std::size_t blocks) override;

    std::array<std::uint32_t, 4> m_state;
};

class CHashSHA1 final : public CBlockHash {
public:
    static constexpr std::size_t kLength = 20;

    CHashSHA1() { Init(); }
    [[nodiscard]] std::size_t GetDigestLength() const override { return kLength; }
    void Init() override;
    void Final(unsigned char* digest) override;

private:
    void AddBlocks(const unsigned char* data, std::size_t blocks) override;

    std::array<std::uint32_t, 5> m_state;
};

} // namespace BSE
