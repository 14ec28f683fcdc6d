// The bases of the image filters, which code whole rows of pixels.
#pragma once

#include "base/streams/filter.h"

#include <algorithm>
#include <cstdint>
#include <vector>

namespace BSE {

// Bytes of a packed row, or 0 when the numbers, which may come from a file, make no image.
[[nodiscard]] std::uint64_t ComputeRowSize(std::int64_t width, std::int64_t components, std::int64_t bits);

// As many whole rows as suit a transfer. A height of 0 isn't known.
[[nodiscard]] std::uint64_t ComputeRowBufferSize(std::uint64_t rowSize, std::int64_t height);

// How much memory an image may take whose coded data have this length, -1 when that isn't known. Headers
// claim any size; hardly an image codes a kilobyte in less than a byte.
[[nodiscard]] std::uint64_t ComputeMemoryLimit(std::int64_t codedLength);

// The `index`th sample of a packed row; samples have up to 32 bits.
[[nodiscard]] std::uint32_t ReadSample(const unsigned char* row, std::uint64_t index, std::uint32_t bits);

// The other way, into a cleared row.
inline void WriteSample(unsigned char* row, std::uint64_t index, std::uint32_t bits, std::uint32_t sample) {
    if (bits == 8) {
        row[index] = static_cast<unsigned char>(sample);
        return;
    }
    std::uint64_t position = index * bits;
    for (std::uint32_t left = bits; left > 0;) {
        const auto room = static_cast<std::uint32_t>(8 - position % 8);
        const std::uint32_t taken = std::min(room, left);
        left -= taken;
        const std::uint32_t part = sample >> left & ((1u << taken) - 1);
        row[position / 8] |= static_cast<unsigned char>(part << (room - taken));
        position += taken;
    }
}

// Turns black into white, and light into ink. `to` may be `from`.
inline void InvertSamples(const unsigned char* from, unsigned char* to, std::uint64_t size) {
    std::transform(from, from + size, to,
                   [](unsigned char byte) { return static_cast<unsigned char>(~byte); });
}

// Read hands out whole rows as long as one fits; a smaller request gets a part of a row. A subclass sets the
// row size, without which nothing can be read, and supplies DecodeRow.
class CRowDecodeFilter : public CBufferedDecodeFilter {
public:
    using CBufferedDecodeFilter::CBufferedDecodeFilter;

    [[nodiscard]] bool IsValid() const override { return m_rowSize > 0 && CBufferedDecodeFilter::IsValid(); }
    [[nodiscard]] std::uint64_t GetBufferSize() const override;
    bool Rewind() override;
    std::uint64_t Read(unsigned char* to, std::uint64_t count) final;

    [[nodiscard]] std::uint64_t GetRowSize() const { return m_rowSize; }
    [[nodiscard]] std::int64_t GetHeight() const { return m_height; } // 0 when not known

protected:
    // Fills one row; false when there is none. At the end of the data, but not after a failure, it also sets
    // the end-of-data flag.
    virtual bool DecodeRow(unsigned char* to) = 0;

    std::uint64_t m_rowSize = 0;
    std::int64_t m_height = 0; // 0 when not known

private:
    std::vector<unsigned char> m_row; // one that is handed out in parts
    std::uint64_t m_next = 0;         // its first byte that wasn't handed out yet
};

// Rows of a known number. Where one can't be read, the stream fails and ends.
class CSampleStream : public CRowDecodeFilter {
public:
    CSampleStream(CByteStreamPtr source, std::uint64_t rowSize, std::uint32_t height);

    [[nodiscard]] std::int64_t GetLength() override;
    bool Rewind() override;

protected:
    virtual bool ReadRow(unsigned char* to) = 0;
    [[nodiscard]] std::uint32_t GetRow() const { return m_row; } // the next one

private:
    bool DecodeRow(unsigned char* to) final;

    std::uint32_t m_row = 0;
};

// Takes bytes in any portions and codes them row by row. Finish fails when the last row is incomplete.
class CRowEncodeFilter : public CBufferedEncodeFilter {
public:
    using CBufferedEncodeFilter::CBufferedEncodeFilter;

    [[nodiscard]] bool IsValid() const override { return m_rowSize > 0 && m_inner.IsValid(); }
    [[nodiscard]] std::uint64_t GetBufferSize() const override;

protected:
    virtual bool EncodeRow(const unsigned char* row) = 0;
    // Writes what ends the coded data.
    virtual bool EndImage() = 0;

    std::uint64_t m_rowSize = 0;
    std::int64_t m_height = 0; // 0 when not known

private:
    std::uint64_t Encode(const unsigned char* from, std::uint64_t count) final;
    bool OnFinish() final;

    std::vector<unsigned char> m_row; // the beginning of a row whose end hasn't come yet
};

} // namespace BSE
