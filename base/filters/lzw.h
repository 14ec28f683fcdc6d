// The PDF filter LZWDecode (ISO 32000-1, 7.4.4) and TIFF's compression 5.
#pragma once

#include "base/streams/filter.h"

#include <array>
#include <cstdint>

namespace BSE {

struct CLZWParameters {
    std::int32_t EarlyChange = 1; // codes grow one code before they must
    bool IsLowBitFirst = false;   // as old TIFF writers packed codes; only the decoder knows it
};

// What both directions know about the codes.
class CLZWCodes {
public:
    static constexpr int kLargestWidth = 12;
    static constexpr int kLimit = 1 << kLargestWidth;
    static constexpr int kClear = 256;
    static constexpr int kEnd = 257;

    explicit CLZWCodes(const CLZWParameters& parameters) : m_early(parameters.EarlyChange != 0) {}

    void Clear() {
        m_width = 9;
        m_next = kEnd + 1;
    }
    // Call before the code after the present one is read or written.
    void Widen() {
        if (m_next > (1 << m_width) - 1 - m_early && m_width < kLargestWidth) ++m_width;
    }

    int m_early;
    int m_width = 9;       // of the present code, in bits
    int m_next = kEnd + 1; // the code that the next string gets
};

// Recognises codes packed with the low bit first where that is certain; who knows that all data begin with a
// clear code can tell more.
class CLZWDecodeFilter final : public CBufferedDecodeFilter {
public:
    // `parameters` may be null, and receives what is really used.
    CLZWDecodeFilter(CByteStreamPtr source, CLZWParameters* parameters, IErrorContext* context);

    [[nodiscard]] std::uint64_t GetBufferSize() const override { return kBufferSize; }
    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;

private:
    struct String {
        std::uint16_t prefix;
        std::uint16_t length;
        unsigned char first;
        unsigned char last;
    };

    static CLZWParameters Detect(CBufferedInputStream* input, const CLZWParameters* parameters);
    void Reset();
    int ReadCode();
    int ReadString();
    void AddString(int code);
    void Fail(std::uint32_t error);
    void Expand(int code, unsigned char* to) const;

    CLZWParameters m_parameters;
    CLZWCodes m_codes;
    std::array<String, CLZWCodes::kLimit> m_table;
    std::array<unsigned char, CLZWCodes::kLimit> m_string; // for strings that don't fit where they are wanted
    std::size_t m_stringEnd = 0;
    std::size_t m_stringNext = 0;
    int m_previous = -1;
    std::uint32_t m_bits = 0;
    int m_bitCount = 0;
};

class CLZWEncodeFilter final : public CBufferedEncodeFilter {
public:
    explicit CLZWEncodeFilter(CByteStreamPtr target, const CLZWParameters& parameters = {});
    ~CLZWEncodeFilter() override { Close(); }

protected:
    std::uint64_t Encode(const unsigned char* from, std::uint64_t count) override;
    bool OnFinish() override;

private:
    struct Slot {
        std::int32_t key = -1;
        std::int32_t code = 0;
    };

    bool WriteCode(int code);
    bool Clear();

    CLZWCodes m_codes;
    std::array<Slot, 2 * CLZWCodes::kLimit> m_table;
    int m_matched = -1; // the code of the string read so far
    std::uint32_t m_bits = 0;
    int m_bitCount = 0;
};

} // namespace BSE
