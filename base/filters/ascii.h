// The two PDF filters that put binary data into printable characters (ISO 32000-1, 7.4.2 and 7.4.3).
#pragma once

#include "base/streams/filter.h"

namespace BSE {

// Goes on after every error but a missing end marker.
class CASCII85DecodeFilter final : public CBufferedDecodeFilter {
public:
    using CBufferedDecodeFilter::CBufferedDecodeFilter;

    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    bool SkipToEnd() override;

private:
    void ReadGroup();
    void SkipMark();
    void TakeDigit(int digit);
    void TakeLastGroup();
    void Complete(std::uint64_t value, int bytes);

    std::uint64_t m_value = 0;
    int m_digits = 0;
    int m_pending = 0; // decoded bytes to hand out, from the top of m_value's low 32 bits
};

class CASCII85EncodeFilter final : public CBufferedEncodeFilter {
public:
    explicit CASCII85EncodeFilter(CByteStreamPtr target)
        : CBufferedEncodeFilter(std::move(target), nullptr) {}
    ~CASCII85EncodeFilter() override { Close(); }

protected:
    std::uint64_t Encode(const unsigned char* from, std::uint64_t count) override;
    bool OnFinish() override;

private:
    bool WriteDigits(int count);

    std::uint32_t m_value = 0;
    int m_bytes = 0;
};

// Stops at an invalid character.
class CASCIIHexDecodeFilter final : public CBufferedDecodeFilter {
public:
    using CBufferedDecodeFilter::CBufferedDecodeFilter;

    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
    bool SkipToEnd() override;

private:
    int ReadPair();
};

class CASCIIHexEncodeFilter final : public CBufferedEncodeFilter {
public:
    explicit CASCIIHexEncodeFilter(CByteStreamPtr target)
        : CBufferedEncodeFilter(std::move(target), nullptr) {}
    ~CASCIIHexEncodeFilter() override { Close(); }

protected:
    std::uint64_t Encode(const unsigned char* from, std::uint64_t count) override;
    bool OnFinish() override { return m_output->WriteByte('>'); }

private:
    int m_bytesInLine = 0;
};

} // namespace BSE
