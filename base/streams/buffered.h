// Buffers between a stream and code that takes a few bytes at a time. The scanner, the generator and most
// filters stand on the inline operations here.
#pragma once

#include "base/formatargument.h"
#include "base/streams/stream.h"

#include <array>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace BSE {

enum class ByteOrder { Little, Big };

// Reads a source in blocks. A seekable source is positioned before each block, so others may use it in
// between.
class CBufferedInputStream : public IByteStream {
public:
    explicit CBufferedInputStream(CByteStreamPtr source, ByteOrder order = ByteOrder::Little,
                                  std::uint64_t preferredSize = kBufferSize);

    // The next byte, or -1 at the end of the data.
    int PeekByte() { return m_next != m_end || FillBuffer() ? *m_next : -1; }
    int ReadByte() { return m_next != m_end || FillBuffer() ? *m_next++ : -1; }
    // Numbers in the stream's byte order; -1 when a byte is missing.
    std::int32_t ReadInt16();
    std::int32_t ReadInt32();
    void SetByteOrder(ByteOrder order) { m_order = order; }
    // One line without its end (CR, LF or both); false at the end of the data.
    bool ReadLine(std::string& line, std::size_t longest = 0xFFFFFFFF);

    // What is buffered ahead, for searches that need no call per byte; Consume takes some of it. Empty at the
    // end.
    [[nodiscard]] std::basic_string_view<unsigned char> PeekBuffer() {
        if (m_next == m_end && !FillBuffer()) return {};
        return {m_next, static_cast<std::size_t>(m_end - m_next)};
    }
    void Consume(std::size_t count) { m_next += count; }

    [[nodiscard]] bool IsValid() const override;
    [[nodiscard]] std::int64_t GetLength() override;
    [[nodiscard]] bool IsSeekable() const override;
    bool Rewind() override;
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override { return m_start + (m_next - m_begin); }
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;
    [[nodiscard]] bool IsFile() const override;
    [[nodiscard]] std::u16string GetName() const override;
    [[nodiscard]] bool HasFailed() const override;

protected:
    CBufferedInputStream() = default;
    // Replaces the used-up buffer by the bytes that follow it; false, with the old buffer in place, at the
    // end of the data.
    virtual bool FillBuffer();
    // Makes these bytes the buffer, the first of them being the source's byte at `start`.
    void SetBuffer(std::span<const unsigned char> bytes, std::int64_t start);
    [[nodiscard]] std::int64_t GetBufferEnd() const { return m_start + (m_end - m_begin); }

    ByteOrder m_order = ByteOrder::Little;
    CByteStreamPtr m_source;
    std::int64_t m_knownLength = -1;

private:
    std::uint64_t ReadDirectly(unsigned char* to, std::uint64_t count);
    bool SkipForward(std::int64_t position);

    const unsigned char* m_begin = nullptr; // the valid bytes, and the next one to hand out
    const unsigned char* m_end = nullptr;
    const unsigned char* m_next = nullptr;
    std::int64_t m_start = 0; // position of m_begin in the source

    std::unique_ptr<unsigned char[]> m_buffer;
    std::uint64_t m_capacity = 0;
    std::uint64_t m_firstSize = 1; // how much is read after a jump; reading on without jumps takes more
};

// Collects what is written and passes it on in blocks: when the buffer is full, on Flush or Finish, and when
// released. A block that can't be written sets the failure for good.
class CBufferedOutputStream final : public IByteStream {
public:
    explicit CBufferedOutputStream(CByteStreamPtr target, ByteOrder order = ByteOrder::Little);
    ~CBufferedOutputStream() override;

    bool WriteByte(unsigned char byte) {
        if (m_next == m_limit && !Flush()) return false;
        *m_next++ = byte;
        return true;
    }
    // Numbers in the stream's byte order.
    bool WriteUInt16(std::uint16_t value);
    bool WriteInt32(std::uint32_t value);
    bool WriteUInt64(std::uint64_t value);
    void SetByteOrder(ByteOrder order) { m_order = order; }
    bool WriteString(std::string_view text);
    bool VPrintf(std::string_view format, FormatArguments arguments);
    template <typename... Arguments>
    bool Printf(std::string_view format, const Arguments&... arguments) {
        const std::array<CFormatArgument, sizeof...(Arguments)> list{CFormatArgument(arguments)...};
        return VPrintf(format, list);
    }

    bool Flush();

    [[nodiscard]] bool IsValid() const override;
    [[nodiscard]] std::int64_t GetLength() override;
    [[nodiscard]] bool IsSeekable() const override;
    bool Rewind() override { return SetPos(0); }
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override;
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;
    [[nodiscard]] bool IsFile() const override;
    [[nodiscard]] std::u16string GetName() const override;

    bool Finish() override;
    [[nodiscard]] bool HasFailed() const override;
    void SetFailed() override;

private:
    template <typename T>
    bool WriteNumber(T value);
    // Where the buffer begins in the target.
    [[nodiscard]] std::int64_t GetStart() const;
    [[nodiscard]] std::uint64_t GetFilled() const;
    bool PassOn(const unsigned char* from, std::uint64_t count);

    CByteStreamPtr m_target;
    std::unique_ptr<unsigned char[]> m_buffer;
    unsigned char* m_next = nullptr;
    unsigned char* m_limit = nullptr;
    unsigned char* m_highWater = nullptr; // SetPos may have moved m_next back
    std::int64_t m_start = -1;            // -1 until the first flush: the target may still move
    ByteOrder m_order;
};

} // namespace BSE
