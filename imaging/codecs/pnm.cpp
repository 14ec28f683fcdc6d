// The portable anymap formats: bitmaps (P1, P4), graymaps (P2, P5) and pixmaps (P3, P6), as text or binary.
#include "base/filters/rows.h"
#include "base/product.h"
#include "base/streams/window.h"
#include "common/characters.h"
#include "imaging/codecs/formats.h"

#include <algorithm>
#include <bit>
#include <optional>

namespace PDF {
namespace {

constexpr std::uint32_t kLargestSample = 65535;

// Moves to the next byte that is neither space nor comment, and gives it.
int SkipSpace(BSE::CBufferedInputStream& input) {
    while (input.PeekByte() >= 0 && input.PeekByte() <= ' ') input.ReadByte();
    // Several comments may follow each other. Each ends at the first control character other than
    // a tab, or at the end of the input, where PeekByte gives a negative value.
    while (input.PeekByte() == '#') {
        while (input.PeekByte() >= ' ' || input.PeekByte() == '\t') input.ReadByte();
        while (input.PeekByte() >= 0 && input.PeekByte() <= ' ') input.ReadByte();
    }
    return input.PeekByte();
}

std::optional<std::uint32_t> ReadNumber(BSE::CBufferedInputStream& input) {
    if (!common::IsDigit(SkipSpace(input))) return std::nullopt;
    std::uint64_t number = 0;
    // The limit is tested before each digit, so 64 bits suffice: the largest value that still
    // takes one is 2147483647, which gives at most 21474836479.
    while (common::IsDigit(input.PeekByte()) && number <= INT32_MAX)
        number = number * 10 + static_cast<std::uint32_t>(input.ReadByte() - '0');
    if (number > INT32_MAX) return std::nullopt;
    return static_cast<std::uint32_t>(number);
}

// Turns a text or binary raster into packed rows where the highest value is white, scaled from the
// file's own range to the full one of m_bits.
class CRaster final : public BSE::CRowDecodeFilter {
public:
    CRaster(BSE::CByteStreamPtr source, const CCodecImage& image, std::uint32_t largest, bool isBitmap,
            bool isText)
        : CRowDecodeFilter(std::move(source), nullptr),
          m_samples(std::uint64_t{image.width} * image.components), m_bits(image.bitsPerComponent),
          m_largest(largest), m_isBitmap(isBitmap), m_isText(isText) {
        m_rowSize = BSE::ComputeRowSize(image.width, image.components, m_bits);
        m_height = image.height;
    }

private:
    bool DecodeRow(unsigned char* to) override;
    std::optional<std::uint32_t> ReadSample();

    std::uint64_t m_samples; // in a row
    std::uint32_t m_bits, m_largest;
    bool m_isBitmap; // where 1 is black; elsewhere it is white
    bool m_isText;
};

bool CRaster::DecodeRow(unsigned char* to) {
    const std::uint32_t white = (1u << m_bits) - 1;
    // These bytes are finished rows already. Graymaps of less than 8 bits aren't: with 15 as the
    // largest sample the file spends a byte on each, while the row packs two into one.
    if (!m_isText && (m_isBitmap || (m_largest == white && m_bits >= 8))) {
        m_atEnd = m_input->ReadAll(to, m_rowSize) < m_rowSize;
        if (m_isBitmap) BSE::InvertSamples(to, to, m_rowSize);
        return !m_atEnd;
    }
    // The last sample may end within a byte, and the loop doesn't reach the bits behind it.
    std::fill_n(to, m_rowSize, 0);
    for (std::uint64_t i = 0; i < m_samples; ++i) {
        const auto sample = ReadSample();
        // This also stops at the digits 2 to 9 in a text bitmap, for which the subtraction below
        // would wrap around.
        m_atEnd = !sample || *sample > m_largest;
        if (m_atEnd) return false;
        // Half of m_largest is added to round to the nearest: 50 of 100 gives (50 * 255 + 50) /
        // 100 = 128. Even 65535 * 65535 + 32767 fits 32 bits.
        BSE::WriteSample(to, i, m_bits,
                         m_isBitmap ? 1 - *sample : (*sample * white + m_largest / 2) / m_largest);
    }
    return true;
}

std::optional<std::uint32_t> CRaster::ReadSample() {
    if (m_isText && !m_isBitmap) return ReadNumber(*m_input);
    // The digits of a bitmap needn't have spaces between them.
    if (m_isText)
        return common::IsDigit(SkipSpace(*m_input)) ? std::optional(m_input->ReadByte() - '0') : std::nullopt;
    // The high byte comes first. Either one may be negative at the end of the input, which has to
    // be seen before they are joined.
    const int high = m_largest > 255 ? m_input->ReadByte() : 0, low = m_input->ReadByte();
    return high >= 0 && low >= 0 ? std::optional(high * 256 + low) : std::nullopt;
}

class CCodecPBM final : public CCodec {
public:
    using CCodec::CCodec;

    [[nodiscard]] std::string_view GetName() const override { return "PBM"; }

private:
    bool OnOpenRead() override;
    BSE::CByteStreamPtr OnReadImage(std::uint32_t) override;
    bool OnStartImage() override;
    bool OnWriteRow(const unsigned char* row) override;

    std::vector<unsigned char> m_row;
};

bool CCodecPBM::OnOpenRead() {
    // The digit behind the P stays unread, for OnReadImage to take.
    return SkipSpace(*m_input) == 'P' && m_input->ReadByte() && m_input->PeekByte() >= '1' &&
           m_input->PeekByte() <= '6';
}

BSE::CByteStreamPtr CCodecPBM::OnReadImage(std::uint32_t) {
    if (!m_input->Rewind() || !OnOpenRead()) return nullptr;
    const int kind = m_input->ReadByte() - '0';
    // Kinds 4 to 6 are the binary twins of 1 to 3, so the remainder by 3 tells them apart: 2 and 5
    // both leave 2 and are graymaps.
    const bool isText = kind <= 3, isBitmap = kind % 3 == 1, isPixmap = kind % 3 == 0;
    const auto width = ReadNumber(*m_input), height = ReadNumber(*m_input);
    const auto largest = isBitmap ? 1 : ReadNumber(*m_input);
    if (!width || !height || *height == 0 || !largest || *largest == 0 || *largest > kLargestSample)
        return nullptr;
    m_input->ReadByte(); // the one space before a binary raster
    image.width = *width;
    image.height = *height;
    // Rounds up to 1, 2, 4, 8 or 16 bits: a largest sample of 100 needs 7 bits and gets 8, one of
    // 1000 needs 10 and gets 16.
    image.bitsPerComponent = std::bit_ceil(static_cast<std::uint32_t>(std::bit_width(*largest)));
    image.components = isPixmap ? 3 : 1;
    image.colorModel = isPixmap ? eCodecRGB : eCodecGray;
    // A short file that claims a huge width is refused here, before rows of that size are decoded.
    if (GetRowSize() > BSE::ComputeMemoryLimit(m_input->GetLength())) return nullptr;
    const auto raster =
        BSE::MakeObject<BSE::CEmbeddedStream>(m_input, static_cast<std::uint64_t>(m_input->GetPos()), 0);
    return BSE::MakeObject<CRaster>(raster, image, *largest, isBitmap, isText);
}

bool CCodecPBM::OnStartImage() {
    const bool isBitmap = image.bitsPerComponent == 1 && image.colorModel == eCodecGray;
    const bool isPixmap = image.colorModel == eCodecRGB;
    if (!isBitmap && (image.bitsPerComponent != 8 || (!isPixmap && image.colorModel != eCodecGray)))
        return false;
    // OnWriteRow takes a filled m_row as the sign of a bitmap, so it must be empty for the other
    // kinds.
    m_row.resize(isBitmap ? GetRowSize() : 0);
    return m_output->Printf("P%d\n# %s\n%d %d\n",
                            isBitmap   ? 4
                            : isPixmap ? 6
                                       : 5,
                            KALVEX_WEB_ADDRESS, image.width, image.height) &&
           (isBitmap || m_output->WriteString("255\n"));
}

bool CCodecPBM::OnWriteRow(const unsigned char* row) {
    if (m_row.empty()) return m_output->WriteAll(row, GetRowSize());
    BSE::InvertSamples(row, m_row.data(), m_row.size());
    return m_output->WriteAll(m_row.data(), m_row.size());
}

} // namespace

CCodecPtr CreatePNMCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecPBM>(context);
}

} // namespace PDF
