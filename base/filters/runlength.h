// The PDF filter RunLengthDecode (ISO 32000-1, 7.4.5), and PackBits, its relative in TIFF files.
#pragma once

#include "base/streams/filter.h"

#include <array>

namespace BSE {

class CRunLengthDecodeFilter final : public CBufferedDecodeFilter {
public:
    // A header of 128 ends the data in PDF files. In PackBits it stands for nothing (TIFF 6.0, section 9).
    enum class Format { PDF, PackBits };

    CRunLengthDecodeFilter(CByteStreamPtr source, IErrorContext* context, Format format = Format::PDF)
        : CBufferedDecodeFilter(std::move(source), context), m_format(format) {}

    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;

private:
    bool StartRun();

    Format m_format;
    std::uint64_t m_left = 0; // of the current run
    bool m_isRepeat = false;
    unsigned char m_byte = 0;
};

class CRunLengthEncodeFilter final : public CBufferedEncodeFilter {
public:
    explicit CRunLengthEncodeFilter(CByteStreamPtr target)
        : CBufferedEncodeFilter(std::move(target), nullptr) {}
    ~CRunLengthEncodeFilter() override { Close(); }

protected:
    std::uint64_t Encode(const unsigned char* from, std::uint64_t count) override;
    bool OnFinish() override;

private:
    bool Take(unsigned char byte);
    bool WriteLiteral(std::size_t count);
    bool WriteRepeat(std::size_t count);

    std::array<unsigned char, 128> m_pending;
    std::size_t m_count = 0;
    bool m_isRepeat = false; // all pending bytes, two at least, are equal
};

} // namespace BSE
