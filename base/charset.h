// Text in any encoding, read as text in another: streams that convert while they are read.
//
//     bytes -> 16 or 32-bit units -> code points -> units -> bytes
//
// CreateTextReader stacks what it takes. Damaged text never stops a reader: what can't be read becomes
// U+FFFD and is reported. A byte-order mark is a character like any other and stays.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/buffered.h"
#include "base/streams/stream.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace BSE {

struct CCharset {
    enum class Kind : std::uint8_t { Undetermined, Utf8 = 2, Utf16, Utf32, Current, Console };

    Kind kind = Kind::Undetermined;
    std::optional<ByteOrder> order = {}; // UTF-16 and UTF-32 need one

    bool operator==(const CCharset&) const = default;
};

using IUnitStream = IStreamBase<char16_t>; // UTF-16
using ICodePointStream = IStreamBase<std::uint32_t>;

// A byte stream in the charset `target`, or null. A source charset that isn't known is detected; when that
// fails, `fallback` holds. A source that is in the target charset already comes back itself.
[[nodiscard]] CByteStreamPtr CreateTextReader(CByteStreamPtr source, CCharset target, CCharset sourceCharset,
                                              CCharset fallback, IErrorContext* context);
[[nodiscard]] CObjectPtr<ICodePointStream> CreateDecodeReader(CByteStreamPtr source, CCharset charset,
                                                              CCharset fallback, IErrorContext* context);
[[nodiscard]] CByteStreamPtr CreateEncodeReader(CObjectPtr<ICodePointStream> source, CCharset charset,
                                                IErrorContext* context);

// Judges by the mark, by the places of zero bytes and by valid UTF-8 beyond ASCII. Leaves the stream behind
// the sample.
[[nodiscard]] CCharset DetectCharset(IByteStream* stream, std::uint64_t sampleSize);
// Valid UTF-8 with a character beyond ASCII before the last three bytes, where a sequence may be cut.
[[nodiscard]] bool IsUtf8Text(std::span<const unsigned char> bytes);
// For messages.
[[nodiscard]] const char* GetCharsetName(CCharset charset);

// A read-only stream made from another one. The error context must outlive it and may be null.
template <typename To, typename From>
class CBasicFilter : public IStreamBase<To> {
public:
    CBasicFilter(CObjectPtr<IStreamBase<From>> source, IErrorContext* context)
        : m_source(std::move(source)), m_context(context) {}

    [[nodiscard]] bool IsValid() const override { return m_source.IsValid(); }
    std::uint64_t Write(const To*, std::uint64_t) override { return 0; }

protected:
    CObjectPtr<IStreamBase<From>> m_source;
    IErrorContext* m_context;
};

// Converts block by block; can only be read onwards or from the start again.
template <typename To, typename From>
class CCharsetReader : public CBasicFilter<To, From> {
public:
    using CBasicFilter<To, From>::CBasicFilter;

    [[nodiscard]] std::int64_t GetLength() override { return -1; }
    [[nodiscard]] bool IsSeekable() const override { return false; }
    bool Rewind() override;
    bool Skip(std::uint64_t) override { return false; }
    [[nodiscard]] std::int64_t GetPos() override { return -1; }
    bool SetPos(std::int64_t) override { return false; }
    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    std::uint64_t Read(To* to, std::uint64_t count) final;

protected:
    // Converts all of `units` that can be, up to a sequence that may go on behind them; returns how much.
    virtual std::size_t Convert(std::span<const From> units, std::vector<To>& converted) = 0;
    // The source ended within a sequence.
    virtual void OnCutSequence() {}

private:
    bool ReadBlock();

    std::vector<From> m_pending;
    std::vector<To> m_converted;
    std::size_t m_next = 0; // in m_converted
};

class CUtf8DecodeReader final : public CCharsetReader<std::uint32_t, unsigned char> {
public:
    // `error` is the code that damaged text is reported with.
    CUtf8DecodeReader(CByteStreamPtr source, IErrorContext* context, std::uint32_t error);
    CUtf8DecodeReader(CByteStreamPtr source, IErrorContext* context);

private:
    std::size_t Convert(std::span<const unsigned char> units, std::vector<std::uint32_t>& converted) override;
    void OnCutSequence() override;

    std::uint32_t m_error;
};

class CUtf16DecodeReader final : public CCharsetReader<std::uint32_t, char16_t> {
public:
    using CCharsetReader::CCharsetReader;

private:
    std::size_t Convert(std::span<const char16_t> units, std::vector<std::uint32_t>& converted) override;
    void OnCutSequence() override;
};

class CUtf8EncodeReader final : public CCharsetReader<unsigned char, std::uint32_t> {
public:
    using CCharsetReader::CCharsetReader;

private:
    std::size_t Convert(std::span<const std::uint32_t> units, std::vector<unsigned char>& converted) override;
};

class CUtf16EncodeReader final : public CCharsetReader<char16_t, std::uint32_t> {
public:
    using CCharsetReader::CCharsetReader;

private:
    std::size_t Convert(std::span<const std::uint32_t> units, std::vector<char16_t>& converted) override;
};

} // namespace BSE

namespace PDF {

// A byte without a character reads as U+0000.
class CPdfDocDecodeReader final : public BSE::CCharsetReader<std::uint32_t, unsigned char> {
public:
    using CCharsetReader::CCharsetReader;

private:
    std::size_t Convert(std::span<const unsigned char> units, std::vector<std::uint32_t>& converted) override;
};

} // namespace PDF
