// Streams that keep their data in memory.
#pragma once

#include "base/streams/buffered.h"
#include "base/streams/stream.h"

#include <memory>
#include <span>
#include <vector>

namespace BSE {

// Grows without moving what it holds: the bytes lie in equal-sized chunks. Duplicates share content and
// length and have a position of their own. SetPos behind the end fills the gap with zeros, up to 1 GiB.
class CMemoryStream final : public IByteStream {
public:
    explicit CMemoryStream(std::uint64_t initialSize = 0, std::uint64_t chunkSize = 0); // 0 stands for 8192
    explicit CMemoryStream(std::span<const unsigned char> bytes);                       // a copy of them

    [[nodiscard]] bool IsValid() const override { return true; }
    [[nodiscard]] std::int64_t GetLength() override;
    [[nodiscard]] bool IsSeekable() const override { return true; }
    bool Rewind() override;
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override { return static_cast<std::int64_t>(m_position); }
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;
    [[nodiscard]] CByteStreamPtr Duplicate() override;

    // The bytes from `position` to the end of their chunk or of the data; for readers that need no copy.
    [[nodiscard]] std::span<const unsigned char> GetChunk(std::uint64_t position) const;

private:
    struct Chunks;
    explicit CMemoryStream(std::shared_ptr<Chunks> chunks);

    std::shared_ptr<Chunks> m_chunks;
    std::uint64_t m_position = 0;
};

// One contiguous buffer that callers reach directly.
class CBufferStream final : public IByteStream {
public:
    explicit CBufferStream(std::uint64_t capacity = 0) { m_buffer.reserve(capacity); }

    // To read or fill in place; its size is the stream's length.
    [[nodiscard]] std::vector<unsigned char>& GetBuffer() { return m_buffer; }

    [[nodiscard]] bool IsValid() const override { return true; }
    [[nodiscard]] std::int64_t GetLength() override { return static_cast<std::int64_t>(m_buffer.size()); }
    [[nodiscard]] bool IsSeekable() const override { return true; }
    bool Rewind() override;
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override { return static_cast<std::int64_t>(m_position); }
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;

private:
    std::vector<unsigned char> m_buffer;
    std::uint64_t m_position = 0;
};

// Reads a memory stream in place: its buffer is each chunk in turn.
class CMemoryInputStream final : public CBufferedInputStream {
public:
    explicit CMemoryInputStream(CObjectPtr<CMemoryStream> memory, ByteOrder order = ByteOrder::Little);

protected:
    bool FillBuffer() override;

private:
    CObjectPtr<CMemoryStream> m_memory;
};

} // namespace BSE
