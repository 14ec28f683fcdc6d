// Other views of existing streams: a part of one, several in a row, one that can be read only once.
#pragma once

#include "base/streams/filter.h"
#include "base/streams/memory.h"

#include <string_view>
#include <vector>

namespace BSE {

// A range of a stream as a stream of its own. The base is moved for every transfer, so windows may share it.
class CEmbeddedStream final : public CFilter {
public:
    // A length of 0 reaches to the end of the base.
    CEmbeddedStream(CByteStreamPtr base, std::uint64_t offset, std::uint64_t length);
    // For the many windows of one file: with the length of the base known, the system isn't asked each time.
    CEmbeddedStream(CByteStreamPtr base, std::uint64_t offset, std::uint64_t length, std::int64_t baseLength);

    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    // Goes to the base even behind the window, which then grows.
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;

private:
    bool MoveBase();

    std::int64_t m_offset = 0;
};

// Streams read one after the other as one, with a separator between each two.
class CCompoundStream final : public IByteStream {
public:
    explicit CCompoundStream(std::string_view separator = {});

    // Before part `index`, or behind the last one. False when the part isn't valid or there is no such index.
    bool Add(CByteStreamPtr part, int index = -1);

    [[nodiscard]] bool IsValid() const override { return !m_parts.empty() && m_parts[m_current].IsValid(); }
    [[nodiscard]] bool HasFailed() const override;
    [[nodiscard]] std::int64_t GetLength() override { return m_length; }
    [[nodiscard]] bool IsSeekable() const override { return true; }
    bool Rewind() override;
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override { return m_position; }
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;
    // Where parts have ended that were read since the last Rewind.
    [[nodiscard]] const std::vector<std::int64_t>& GetEnds() const { return m_ends; }

private:
    bool Enter(std::size_t part);

    std::vector<CByteStreamPtr> m_parts; // separators included
    std::vector<std::int64_t> m_ends;    // separators left out
    CByteStreamPtr m_separator;
    std::size_t m_current = 0;
    std::int64_t m_start = 0; // where the current part begins
    std::int64_t m_position = 0;
    std::int64_t m_length = 0;
};

// Lets a source that is read only forward, once, be read again and positioned freely. Keeps all that was
// read.
class CCachedInputStream final : public IByteStream {
public:
    explicit CCachedInputStream(CByteStreamPtr source);

    [[nodiscard]] bool IsValid() const override { return m_source.IsValid(); }
    [[nodiscard]] bool HasFailed() const override { return m_source && m_source->HasFailed(); }
    [[nodiscard]] std::int64_t GetLength() override { return m_length; }
    [[nodiscard]] bool IsSeekable() const override { return true; }
    bool Rewind() override;
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override { return m_cache->GetPos(); }
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;

private:
    bool Load(std::int64_t end);

    CByteStreamPtr m_source;
    CObjectPtr<CMemoryStream> m_cache;
    std::int64_t m_length = 0;
};

} // namespace BSE
