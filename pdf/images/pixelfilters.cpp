/*
 * Unpacks rows of samples of 1 to 16 bits into bytes, and converts their colours where that is
 * wanted. The constructors settle the row size, where 0 stands for a format that can't be read.
 * ReadRow of a subclass then calls ReadSamples, which takes one row from the source each time, so
 * the source is read strictly forwards.
 */
#include "pdf/images/pixelfilters.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace PDF {
namespace {

// Longer rows are no picture, and a few bytes of a file could claim them.
constexpr std::uint64_t kLongestRow = 64 << 20;

std::uint64_t ComputeRowSize(const CImageFormat& format, int components, int bits) {
    const std::uint64_t size = BSE::ComputeRowSize(format.width, components, bits);
    return size <= kLongestRow && format.height > 0 ? size : 0;
}

bool IsDepth(int bits) {
    return bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16;
}

// The pixels of each byte of one bit a pixel. A scanned page is unpacked in a tenth of the time with it.
constexpr auto kBitsOfByte = [] {
    std::array<std::array<unsigned char, 8>, 256> bits{};
    for (std::size_t byte = 0; byte < bits.size(); ++byte)
        for (std::size_t i = 0; i < 8; ++i) bits[byte][i] = byte >> (7 - i) & 1;
    return bits;
}();

template <int Bits>
void Unpack(const unsigned char* from, unsigned char* to, std::size_t count, int scale) {
    constexpr int perByte = 8 / Bits;
    constexpr int mask = (1 << Bits) - 1;
    for (; count >= perByte; count -= perByte, to += perByte, ++from) {
        if constexpr (Bits == 1) {
            // Eight bytes of 0 or 1 are multiplied at once. No byte carries into the next while
            // the scale is at most 255, so the byte order doesn't matter: 0xA0 at scale 255 gives
            // 255, 0, 255 and five zeros.
            const auto eight =
                std::bit_cast<std::uint64_t>(kBitsOfByte[*from]) * static_cast<unsigned>(scale);
            std::memcpy(to, &eight, sizeof(eight));
        } else {
            // With 2 bits and scale 85, 0xB4 holds 2, 3, 1, 0 and gives 170, 255, 85, 0.
            for (int i = 0; i < perByte; ++i)
                to[i] = static_cast<unsigned char>((*from >> (8 - Bits * (i + 1)) & mask) * scale);
        }
    }
    // The last byte of a row may be filled in part; its low bits are skipped. Without a rest it
    // isn't touched.
    for (int i = 0; i < static_cast<int>(count); ++i)
        to[i] = static_cast<unsigned char>((*from >> (8 - Bits * (i + 1)) & mask) * scale);
}

} // namespace

void UnpackSamples(const unsigned char* from, unsigned char* to, std::size_t count, int bits, int scale) {
    if (bits == 1) Unpack<1>(from, to, count, scale);
    if (bits == 2) Unpack<2>(from, to, count, scale);
    if (bits == 4) Unpack<4>(from, to, count, scale);
}

std::uint64_t CImageFormat::GetRowSize() const {
    return IsDepth(bitsPerComponent) ? ComputeRowSize(*this, GetNComponents(), bitsPerComponent) : 0;
}

// The packed row and the unpacked one must both keep to the limit: 10 MB of single bits would
// become 80 MB. The format holds a bare pointer to the colour space, which has to outlive the
// filter.
CPixelFilter::CPixelFilter(BSE::CByteStreamPtr source, const CImageFormat& format, int components, int bits)
    : CSampleStream(std::move(source), format.GetRowSize() > 0 ? ComputeRowSize(format, components, bits) : 0,
                    static_cast<std::uint32_t>(std::max(format.height, 0))),
      m_format(format) {}

// The row stays valid until the next call, which reuses the buffer.
const unsigned char* CPixelFilter::ReadPackedRow() {
    m_packed.resize(m_format.GetRowSize());
    return m_input->ReadAll(m_packed.data(), m_packed.size()) == m_packed.size() ? m_packed.data() : nullptr;
}

bool CPixelFilter::ReadSamples(unsigned char* to) {
    const auto count =
        static_cast<std::size_t>(m_format.width) * static_cast<std::size_t>(m_format.GetNComponents());
    const int bits = m_format.bitsPerComponent;
    if (bits == 8) return m_input->ReadAll(to, count) == count;
    const unsigned char* row = ReadPackedRow();
    if (!row) return false;
    if (bits == 16) {
        // The high byte comes first, and the low one is dropped: 0x80FF becomes 0x80.
        for (std::size_t i = 0; i < count; ++i) to[i] = row[2 * i];
    } else {
        const bool isIndex = m_format.colorSpace->GetFamily() == TColorSpaceFamily::Indexed;
        // The factors 255, 85 and 17 are exact, so the highest sample becomes 255. A scaled index
        // would name another entry.
        UnpackSamples(row, to, count, bits, isIndex ? 1 : 255 / ((1 << bits) - 1));
    }
    return true;
}

CConvertTo8BPCFilter::CConvertTo8BPCFilter(BSE::CByteStreamPtr source, const CImageFormat& format)
    : CPixelFilter(std::move(source), format, format.GetNComponents()) {}

CConvertColorFilter::CConvertColorFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                         TPixelFormat target)
    : CPixelFilter(std::move(source), format, static_cast<int>(GetPixelSize(target))), m_target(target) {
    if (format.bitsPerComponent > 8) m_rowSize = 0;
}

bool CConvertColorFilter::ReadRow(unsigned char* to) {
    const auto width = static_cast<std::size_t>(m_format.width);
    m_samples.resize(width * static_cast<std::size_t>(m_format.GetNComponents()));
    return ReadSamples(m_samples.data()) &&
           m_format.colorSpace->ConvertRow(m_samples.data(), to, width, m_target);
}

} // namespace PDF
