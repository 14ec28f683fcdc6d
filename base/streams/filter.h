// The bases of all filters: how a filter holds the stream below it, keeps its position, and ends its data.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/buffered.h"
#include "base/streams/stream.h"

namespace BSE {

// A stream on another stream, the inner one. The error context is where subclasses report; it may be null and
// must outlive the filter.
class CFilter : public IByteStream {
public:
    CFilter(CByteStreamPtr inner, IErrorContext* context);
    // For a caller that knows the length of the inner stream.
    CFilter(CByteStreamPtr inner, IErrorContext* context, std::int64_t innerLength);

    [[nodiscard]] bool IsValid() const override { return m_inner.IsValid(); }
    [[nodiscard]] std::int64_t GetLength() override { return m_knownLength; }
    [[nodiscard]] bool IsSeekable() const override { return m_inner.IsValid() && m_inner->IsSeekable(); }
    bool Rewind() override;
    bool Skip(std::uint64_t count) override;
    [[nodiscard]] std::int64_t GetPos() override { return m_position; }
    bool SetPos(std::int64_t position) override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override;

    bool Finish() override;
    [[nodiscard]] bool HasFailed() const override;
    void SetFailed() override;

protected:
    CByteStreamPtr m_inner;
    std::int64_t m_position = 0;
    std::int64_t m_knownLength = 0;
    IErrorContext* m_context;
};

// Reads coded data from its source, hands out decoded data. Going back means decoding from the start again.
class CDecodeFilter : public CFilter {
public:
    using CFilter::CFilter;

    [[nodiscard]] std::int64_t GetLength() override { return -1; }
    [[nodiscard]] bool IsSeekable() const override { return true; }
    bool Rewind() override;
    bool Skip(std::uint64_t count) override;
    bool SetPos(std::int64_t position) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;

    // Of the decoded data: the source is as good as before.
    void SetFailed() override { IByteStream::SetFailed(); }

    // Moves the source behind the coded data; inline images depend on where that is.
    virtual bool SkipToEnd() { return true; }

protected:
    // SkipToEnd by decoding what is left.
    bool DecodeToEnd();

    bool m_atEnd = false;
};

// Takes data, writes the coded form to its target. A concrete encoder supplies Encode and OnFinish, and calls
// Close in its destructor, so that releasing it completes the data.
class CEncodeFilter : public CFilter {
public:
    using CFilter::CFilter;

    [[nodiscard]] std::int64_t GetLength() override { return m_position; }
    [[nodiscard]] bool IsSeekable() const override { return false; }
    // What was encoded can't be taken back: only the present position can be reached.
    bool Rewind() override { return SetPos(0); }
    bool Skip(std::uint64_t count) override { return count == 0 || count == kToEnd; }
    bool SetPos(std::int64_t position) override { return position == m_position; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) final;

    bool Finish() final;

protected:
    // Takes up to `count` bytes; a short count is a failure.
    virtual std::uint64_t Encode(const unsigned char* from, std::uint64_t count) = 0;
    // Writes what ends the coded data. Called once.
    virtual bool OnFinish() = 0;
    // For destructors, which can tell nobody about a failure.
    void Close() noexcept;

private:
    void End();

    bool m_finished = false;
};

// A decoder that reads its coded data byte by byte, through a buffer of its own.
class CBufferedDecodeFilter : public CDecodeFilter {
public:
    CBufferedDecodeFilter(CByteStreamPtr source, IErrorContext* context);

    [[nodiscard]] bool IsValid() const override { return m_input.IsValid(); }
    bool Rewind() override;
    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    bool SkipToEnd() override;

protected:
    CObjectPtr<CBufferedInputStream> m_input;
};

// An encoder that writes its coded data byte by byte, through a buffer of its own over the target.
class CBufferedEncodeFilter : public CEncodeFilter {
public:
    CBufferedEncodeFilter(CByteStreamPtr target, IErrorContext* context);

protected:
    // The same object as the inner stream, under its own type.
    CBufferedOutputStream* m_output;
};

// Shares an inner stream with others: keeps its own position and takes the inner stream there for each
// transfer.
class CDelegateFilter : public CFilter {
public:
    explicit CDelegateFilter(CByteStreamPtr inner, std::u16string name = {});

    [[nodiscard]] std::int64_t GetLength() override;
    bool Skip(std::uint64_t count) override;
    bool SetPos(std::int64_t position) override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override;
    [[nodiscard]] bool IsFile() const override;
    [[nodiscard]] std::u16string GetName() const override;
    [[nodiscard]] CByteStreamPtr Duplicate() override;

private:
    bool MoveInner();

    std::u16string m_name;
};

} // namespace BSE
