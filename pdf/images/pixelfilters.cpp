#include "pdf/images/pixelfilters.h"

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

} // namespace

std::uint64_t CImageFormat::GetRowSize() const {
    return IsDepth(bitsPerComponent) ? ComputeRowSize(*this, GetNComponents(), bitsPerComponent) : 0;
}

CPixelFilter::CPixelFilter(BSE::CByteStreamPtr source, const CImageFormat& format, int components)
    : CRowDecodeFilter(std::move(source), nullptr), m_format(format) {
    if (format.GetRowSize() == 0) return;
    m_rowSize = ComputeRowSize(format, components, 8);
    m_height = format.height;
}

bool CPixelFilter::Rewind() {
    m_row = 0;
    return CRowDecodeFilter::Rewind();
}

bool CPixelFilter::DecodeRow(unsigned char* to) {
    if (m_row < m_format.height && ConvertRow(to)) {
        ++m_row;
        return true;
    }
    if (m_row < m_format.height) SetFailed();
    m_atEnd = true;
    return false;
}

bool CPixelFilter::ReadSamples(unsigned char* to) {
    m_packed.resize(m_format.GetRowSize());
    if (m_input->ReadAll(m_packed.data(), m_packed.size()) != m_packed.size()) return false;
    const auto bits = static_cast<std::uint32_t>(m_format.bitsPerComponent);
    const std::uint64_t count =
        static_cast<std::uint64_t>(m_format.width) * static_cast<std::uint64_t>(m_format.GetNComponents());
    const bool isIndex = m_format.colorSpace->GetFamily() == TColorSpaceFamily::Indexed;
    const std::uint32_t scale = isIndex || bits >= 8 ? 1 : 255 / ((1u << bits) - 1);
    for (std::uint64_t i = 0; i < count; ++i)
        to[i] = bits == 16 ? m_packed[2 * i]
                           : static_cast<unsigned char>(BSE::ReadSample(m_packed.data(), i, bits) * scale);
    return true;
}

CConvertTo8BPCFilter::CConvertTo8BPCFilter(BSE::CByteStreamPtr source, const CImageFormat& format)
    : CPixelFilter(std::move(source), format, format.GetNComponents()) {}

CConvertColorFilter::CConvertColorFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                         TPixelFormat target)
    : CPixelFilter(std::move(source), format, static_cast<int>(GetPixelSize(target))), m_target(target) {
    if (format.bitsPerComponent > 8) m_rowSize = 0;
}

bool CConvertColorFilter::ConvertRow(unsigned char* to) {
    const auto width = static_cast<std::size_t>(m_format.width);
    m_samples.resize(width * static_cast<std::size_t>(m_format.GetNComponents()));
    return ReadSamples(m_samples.data()) &&
           m_format.colorSpace->ConvertRow(m_samples.data(), to, width, m_target);
}

} // namespace PDF
