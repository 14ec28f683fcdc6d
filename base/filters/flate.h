// The zlib format (RFC 1950, RFC 1951): the PDF filter FlateDecode and Deflate strips of TIFF files.
#pragma once

#include "base/error.h"
#include "base/streams/filter.h"

#include <memory>

struct z_stream_s;

namespace BSE {

// Built from a result of zlib.
class CFlateError final : public CError {
public:
    explicit CFlateError(int result);
    [[nodiscard]] CErrorPtr Clone() const override { return std::make_unique<CFlateError>(*this); }
};

enum class FlateFormat { Zlib, Raw }; // raw data have neither header nor checksum

// Hands out whatever can be decoded. Data that merely stop end without a report; behind damage it looks for
// the next point where decoding can start afresh.
class CFlateDecodeFilter final : public CDecodeFilter {
public:
    CFlateDecodeFilter(CByteStreamPtr source, IErrorContext* context, FlateFormat format = FlateFormat::Zlib);
    ~CFlateDecodeFilter() override;

    // False after damage that ended the data, until Rewind.
    [[nodiscard]] bool IsValid() const override { return m_result >= 0 && m_inner.IsValid(); }
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    bool SkipToEnd() override { return DecodeToEnd(); }

private:
    bool FillInput();
    bool FindWrongChecksum(); // and reports it
    bool Recover();
    void Fail(int result);

    std::unique_ptr<z_stream_s> m_zlib;
    std::unique_ptr<unsigned char[]> m_buffer;
    std::uint64_t m_capacity = 0;
    int m_windowBits;
    int m_result = 0;
};

class CFlateEncodeFilter final : public CEncodeFilter {
public:
    static constexpr std::uint64_t kUnknownSize = UINT64_MAX;

    // Whoever knows how much data will come says so: a little takes less memory and much less time then.
    CFlateEncodeFilter(CByteStreamPtr target, IErrorContext* context, FlateFormat format = FlateFormat::Zlib,
                       std::uint64_t size = kUnknownSize);
    ~CFlateEncodeFilter() override;

    [[nodiscard]] bool IsValid() const override { return m_result >= 0 && m_inner.IsValid(); }

protected:
    std::uint64_t Encode(const unsigned char* from, std::uint64_t count) override;
    bool OnFinish() override;

private:
    bool Deflate(int flush);
    bool WriteBuffer();

    std::unique_ptr<z_stream_s> m_zlib;
    std::unique_ptr<unsigned char[]> m_buffer;
    std::uint64_t m_capacity = 0;
    int m_result = 0;
};

// Films and archives don't get smaller, and trying them would only take time. Large data are judged by their
// beginning: the stream need not hold more of them.
constexpr std::int64_t kJudgedBeginning = 1 << 20;
[[nodiscard]] bool MayShrink(IByteStream& data, std::int64_t size);

} // namespace BSE
