// Windows bitmaps, with the file header (BMP) and without it (DIB). Numbers have the low byte first.
#include "base/filters/rows.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "common/byteorder.h"
#include "imaging/codecs/flattener.h"
#include "imaging/codecs/formats.h"
#include "imaging/codecs/radiograph.h"
#include "pdf/color/cms.h"
#include "pdf/core/library.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>

namespace PDF {
namespace {

// The data offset is the last 4 bytes of this header; OnReadImage skips the first 10 to reach it.
constexpr std::uint32_t kFileHeaderSize = 14;
// The size field at the start of a header tells which layout follows. ReadInfo compares against
// these sizes to find out whether masks are inside the header.
constexpr std::uint32_t kCoreHeaderSize = 12, kInfoHeaderSize = 40, kMaskedHeaderSize = 52,
                        kAlphaHeaderSize = 56, kOS2HeaderSize = 64, kColorHeaderSize = 108;
// Bounds the header buffer in ReadInfo, so ReadHeader has to refuse larger sizes before calling
// it.
constexpr std::uint32_t kLargestHeader = 1024;
constexpr double kInchesPerMetre = 39.37007874015748;

// Values of the compression field.
constexpr std::uint32_t kNone = 0, kRLE8 = 1, kRLE4 = 2, kBitFields = 3, kAlphaBitFields = 6;

// Rows in the file are padded to a multiple of 4 bytes: 3 pixels of 24 bits are 72 bits, (72 + 31)
// / 32 is 3, so the row takes 12 bytes. The 64 bit width keeps the product from overflowing.
std::uint64_t GetFileRowSize(std::uint64_t width, std::uint32_t bits) {
    return (width * bits + 31) / 32 * 4;
}

// One colour of pixels that are bit fields.
struct CChannel {
    // The shift is the position of the lowest bit of the mask, 5 for 0x03E0. An empty mask gets 0,
    // because countr_zero would give 32 and shifting a 32 bit value by that much is undefined.
    explicit CChannel(std::uint32_t mask = 0) : mask(mask), shift(mask ? std::countr_zero(mask) : 0) {}

    [[nodiscard]] unsigned char Get(std::uint32_t pixel) const {
        // An empty mask makes this 0, which is tested before it is used as divisor; such a channel
        // reads as 0.
        const std::uint64_t largest = mask >> shift;
        return largest ? static_cast<unsigned char>((pixel & mask) >> shift) * 255 / largest : 0;
    }

    std::uint32_t mask;
    int shift;
};

// Reads one bitmap from the current position of the input and describes it in the image. The steps
// depend on each other: the header gives depth and masks, SetColors turns them into a colour
// model, the palette follows in the stream, and the pixels need all of it. An object serves one
// Read, which moves the pixels out.
class CReader {
public:
    CReader(BSE::CBufferedInputStream& input, CCodecImage& image) : m_input(input), m_image(image) {}

    // The rows, from the top; null for data that are damaged or incomplete.
    [[nodiscard]] BSE::CByteStreamPtr Read(std::uint32_t dataOffset);

private:
    bool ReadHeader();
    bool ReadInfo(std::uint32_t size);
    bool SetColors();
    bool ReadPalette(std::size_t entrySize);
    bool ReadPixels();
    void ConvertRow(const unsigned char* from, unsigned char* to) const;
    bool ReadRuns();
    bool ReadRun(std::uint32_t count, std::uint32_t& x, std::uint32_t y);
    bool ReadLiteral(std::uint32_t count, std::uint32_t& x, std::uint32_t y);
    // The row that stands at this place in the file.
    [[nodiscard]] unsigned char* GetRow(std::uint32_t y) {
        // Needs y below the height, or the index wraps. In a file that runs from the bottom, with
        // a height of 3, row 0 of the file becomes row 2 of the result.
        return &m_pixels[(m_isTopDown ? y : m_image.height - 1 - y) * m_rowSize];
    }

    BSE::CBufferedInputStream& m_input;
    CCodecImage& m_image;
    std::uint32_t m_bits = 0; // of a pixel
    std::uint32_t m_compression = kNone;
    std::uint32_t m_colorsUsed = 0;
    std::array<CChannel, 4> m_channels; // red, green, blue, alpha
    bool m_isTopDown = false;
    std::uint64_t m_rowSize = 0;
    std::vector<unsigned char> m_pixels;
};

// Checks sizes before it allocates, then lets ReadRuns or ReadPixels fill m_pixels. An offset of
// 0, as for a DIB, or one inside the headers already read leaves the position alone, so the pixels
// are taken from right behind the palette.
BSE::CByteStreamPtr CReader::Read(std::uint32_t dataOffset) {
    if (!ReadHeader()) return nullptr;
    // Some writers leave a gap behind the palette, others give no offset at all.
    if (dataOffset > m_input.GetPos() && !m_input.SetPos(dataOffset)) return nullptr;
    // The size of a row in the result, which differs from the padded one in the file and may have
    // another number of bytes a pixel: 16 bit pixels become 3 bytes.
    m_rowSize = BSE::ComputeRowSize(m_image.width, m_image.components, m_image.bitsPerComponent);
    const std::uint64_t limit = BSE::ComputeMemoryLimit(m_input.GetLength());
    // Dividing the limit avoids an overflow in the product, and the height is tested for 0 before
    // it divides. The limit is derived from the length of the input, so a small file can't ask for
    // any amount of memory by its header alone.
    if (m_rowSize == 0 || m_image.height == 0 || m_rowSize > limit / m_image.height) return nullptr;
    // Filled with zeros, which ReadRuns relies on for pixels that are skipped.
    m_pixels.resize(m_rowSize * m_image.height);
    const bool isCoded = m_compression == kRLE8 || m_compression == kRLE4;
    if (!(isCoded ? ReadRuns() : ReadPixels())) return nullptr;
    const auto rows = BSE::MakeObject<BSE::CBufferStream>();
    rows->GetBuffer() = std::move(m_pixels);
    return rows;
}

// The size field decides between the short header, with unsigned 16 bit sides and palette entries
// of 3 bytes, and the longer ones with entries of 4 bytes. The calls joined by && read the stream
// one after the other, so their order has to stay.
bool CReader::ReadHeader() {
    const auto size = static_cast<std::uint32_t>(m_input.ReadInt32());
    if (size == kCoreHeaderSize) {
        m_image.width = static_cast<std::uint16_t>(m_input.ReadInt16());
        m_image.height = static_cast<std::uint16_t>(m_input.ReadInt16());
        m_input.ReadInt16();
        m_bits = static_cast<std::uint16_t>(m_input.ReadInt16());
        return SetColors() && ReadPalette(3);
    }
    return size >= kInfoHeaderSize && size <= kLargestHeader && ReadInfo(size) && SetColors() &&
           ReadPalette(4);
}

// Reads the rest of the header into a buffer whose indices equal the offsets in the header; the
// first 4 bytes, the size already read, stay zero. Width, height, depth, compression, resolution
// and masks are then picked by offset.
bool CReader::ReadInfo(std::uint32_t size) {
    std::array<std::uint8_t, kLargestHeader> header{};
    if (m_input.ReadAll(&header[4], size - 4) < size - 4) return false;
    const auto get = [&header](std::size_t offset) {
        return common::LoadLittleEndian<std::uint32_t>(&header[offset]);
    };
    const auto height = static_cast<std::int32_t>(get(8));
    m_image.width = get(4);
    m_isTopDown = height < 0;
    // Negating as unsigned also works for the lowest 32 bit value, whose signed negation would
    // overflow.
    m_image.height = m_isTopDown ? 0u - get(8) : get(8);
    m_bits = common::LoadLittleEndian<std::uint16_t>(&header[14]);
    m_compression = get(16);
    // Pixels per metre become pixels per inch: 2835 / 39.37 is about 72.
    m_image.resolutionX = static_cast<std::int32_t>(get(24)) / kInchesPerMetre;
    m_image.resolutionY = static_cast<std::int32_t>(get(28)) / kInchesPerMetre;
    m_colorsUsed = get(32);
    const bool isMasked = m_compression == kBitFields || m_compression == kAlphaBitFields;
    std::uint32_t masks = 0;
    // With the 40 byte header the masks follow it in the stream. They are appended at offset 40,
    // where the longer headers have them too, so one loop can read both. The stream then stands at
    // the palette.
    if (size == kInfoHeaderSize && isMasked) {
        masks = m_compression == kBitFields ? 3 : 4;
        if (m_input.ReadAll(&header[size], masks * 4) < masks * 4) return false;
    } else if (size >= kMaskedHeaderSize && size != kOS2HeaderSize) {
        // A header of 52 bytes ends after three masks, one of 56 or more has the fourth for alpha.
        // The 64 byte header is left out above, since it has other fields at this place.
        masks = size < kAlphaHeaderSize ? 3 : 4;
    }
    // The layout without masks: 5 bits a colour in 16, 8 bits a colour in 32, and no alpha.
    if (m_bits == 16) m_channels = {CChannel(0x7C00), CChannel(0x03E0), CChannel(0x001F), CChannel()};
    if (m_bits == 32) m_channels = {CChannel(0xFF0000), CChannel(0xFF00), CChannel(0xFF), CChannel()};
    // Without bit fields the loop starts at 3: the colours keep their default layout and just the
    // alpha mask, at offset 40 + 3 * 4 = 52, is taken from a header long enough to have it.
    for (std::uint32_t i = isMasked ? 0 : 3; i < masks; ++i)
        m_channels[i] = CChannel(get(kInfoHeaderSize + i * 4));
    // Once the masks are in m_channels such pixels are read like uncompressed ones, and SetColors
    // accepts nothing else apart from matching run lengths.
    if (isMasked) m_compression = kNone;
    // Bit fields need masks from somewhere and pixels of 16 or 32 bits. A masked header of 64
    // bytes fails here because masks is still 0.
    return !isMasked || (masks > 0 && (m_bits == 16 || m_bits == 32));
}

// Translates depth and masks into the colour model of the result. Has to run after ReadInfo, which
// rewrites the compression, and before ReadPalette and the row size. Run lengths are accepted just
// with their own depth, 8 or 4 bits.
bool CReader::SetColors() {
    const bool isCoded = (m_compression == kRLE8 && m_bits == 8) || (m_compression == kRLE4 && m_bits == 4);
    if (m_compression != kNone && !isCoded) return false;
    const bool hasAlpha = m_bits == 32 && m_channels[3].mask != 0;
    // Colours with alpha are declared as already multiplied by it, which is also how
    // PremultiplyRow writes them.
    m_image.isAlphaAssociated = hasAlpha;
    switch (m_bits) {
    case 1:
    case 2:
    case 4:
    case 8:
        m_image.colorModel = eCodecPalette;
        m_image.components = 1;
        m_image.bitsPerComponent = m_bits;
        return true;
    case 16:
    case 24:
    case 32:
        m_image.colorModel = hasAlpha ? eCodecRGBAlpha : eCodecRGB;
        m_image.components = hasAlpha ? 4 : 3;
        m_image.bitsPerComponent = 8;
        return true;
    default:
        return false;
    }
}

bool CReader::ReadPalette(std::size_t entrySize) {
    // The number of values a pixel can have as index, such as 256 for 8 bits, and 0 for pixels
    // that hold their colour themselves.
    const std::uint32_t possible = m_bits <= 8 ? 1u << m_bits : 0;
    const std::uint32_t count = m_colorsUsed ? m_colorsUsed : possible;
    // Sized for all possible indices even if the file has fewer colours, so a pixel that names a
    // missing one still finds an entry.
    m_image.palette.resize(std::size_t{possible} * 3);
    for (std::uint32_t i = 0; i < std::min(count, possible); ++i) {
        std::array<std::uint8_t, 4> color{};
        if (m_input.ReadAll(color.data(), entrySize) < entrySize) return false;
        // Blue, green, red in the file become red, green, blue; a fourth byte is dropped.
        std::reverse_copy(color.begin(), color.begin() + 3, &m_image.palette[std::size_t{i} * 3]);
    }
    // Surplus entries are skipped, so that the pixels are found without an offset. A 24 bit image
    // that claims 256 colours has 1024 bytes to pass over.
    return count <= possible || m_input.Skip(std::uint64_t{count - possible} * entrySize);
}

bool CReader::ReadPixels() {
    std::vector<unsigned char> row(GetFileRowSize(m_image.width, m_bits));
    for (std::uint32_t y = 0; y < m_image.height; ++y) {
        // The padding of the last row may be missing.
        const std::uint64_t needed = (std::uint64_t{m_image.width} * m_bits + 7) / 8;
        // For 3 pixels of 24 bits 9 of the 12 bytes are enough.
        if (m_input.ReadAll(row.data(), row.size()) < needed) return false;
        ConvertRow(row.data(), GetRow(y));
    }
    return true;
}

void CReader::ConvertRow(const unsigned char* from, unsigned char* to) const {
    if (m_bits <= 8) {
        // Indices keep their packing. Copying the unpadded m_rowSize leaves the padding of the
        // file row behind.
        std::copy_n(from, m_rowSize, to);
        return;
    }
    for (std::uint32_t x = 0; x < m_image.width; ++x, from += m_bits / 8) {
        if (m_bits == 24) {
            // reverse_copy returns the end of what it wrote, which moves the output on by 3 bytes.
            to = std::reverse_copy(from, from + 3, to);
            continue;
        }
        const std::uint32_t pixel = m_bits == 16 ? common::LoadLittleEndian<std::uint16_t>(from)
                                                 : common::LoadLittleEndian<std::uint32_t>(from);
        // Alpha is the last channel, so it is left out when there are just 3 components.
        for (std::uint32_t i = 0; i < m_image.components; ++i) *to++ = m_channels[i].Get(pixel);
    }
}

// Pixels that no run reaches have colour 0. What goes beyond the end of a line is padding: some writers code
// that too.
bool CReader::ReadRuns() {
    std::uint32_t x = 0, y = 0;
    while (true) {
        // A count above 0 starts a run; 0 is an escape whose code follows. Negative values mean
        // the end of the data. In an image 10 rows high that is accepted once row 9 is full: 9 + 1
        // reaches 10.
        const int count = m_input.ReadByte(), code = count == 0 ? m_input.ReadByte() : 0;
        // Some writers leave out what ends the last line, or the whole bitmap.
        if (count < 0 || code < 0) return y + (x == m_image.width) >= m_image.height;
        if (count > 0) {
            if (!ReadRun(static_cast<std::uint32_t>(count), x, y)) return false;
        } else if (code == 0) {
            x = 0;
            // Stops at the height, one past the last row, where ReadRun and ReadLiteral fail but
            // an end code is still welcome.
            y = std::min(y + 1, m_image.height);
        } else if (code == 1) {
            return true;
        } else if (code == 2) {
            const int right = m_input.ReadByte(), up = m_input.ReadByte();
            if (right < 0 || up < 0) return false;
            // Keeping x at or below the width is what lets ReadRun and ReadLiteral subtract it
            // without wrapping.
            x = std::min(x + static_cast<std::uint32_t>(right), m_image.width);
            y = std::min(y + static_cast<std::uint32_t>(up), m_image.height);
        } else if (!ReadLiteral(static_cast<std::uint32_t>(code), x, y)) {
            return false;
        }
    }
}

// Moves x on for the caller but leaves y alone, as a run doesn't continue in the next row. What
// exceeds the width is dropped.
bool CReader::ReadRun(std::uint32_t count, std::uint32_t& x, std::uint32_t y) {
    const int value = m_input.ReadByte();
    if (value < 0 || y >= m_image.height) return false;
    count = std::min(count, m_image.width - x);
    for (std::uint32_t i = 0; i < count; ++i) {
        // With 4 bits the byte holds two colours that alternate, the high half first: 0x1F with a
        // count of 3 gives 1, 15, 1.
        const int pixel = m_bits == 8 ? value : i % 2 == 0 ? value >> 4 : value & 15;
        BSE::WriteSample(GetRow(y), x++, m_bits, static_cast<std::uint32_t>(pixel));
    }
    return true;
}

// Takes an even number of bytes.
bool CReader::ReadLiteral(std::uint32_t count, std::uint32_t& x, std::uint32_t y) {
    std::array<unsigned char, 256> pixels;
    // Rounded up to whole 16 bit units: 5 pixels of 4 bits take 4 bytes, 5 of 8 bits take 6. The
    // largest case, 255 pixels of 8 bits, takes 256 bytes and just fits the buffer.
    const std::uint64_t size = (std::uint64_t{count} * m_bits + 15) / 16 * 2;
    if (y >= m_image.height || m_input.ReadAll(pixels.data(), size) < size) return false;
    // Cut after reading, so that the stream stands at the next code even if pixels are dropped.
    count = std::min(count, m_image.width - x);
    for (std::uint32_t i = 0; i < count; ++i)
        BSE::WriteSample(GetRow(y), x++, m_bits, BSE::ReadSample(pixels.data(), i, m_bits));
    return true;
}

// Serves both formats; the flag decides about the signature and the file header. Reading is left
// to a CReader. Writing puts out headers and palette at once but collects the rows in m_pixels
// until OnEndImage, because the file wants the bottom row first and they arrive from the top.
class CCodecBMP final : public CCodec {
public:
    CCodecBMP(BSE::IErrorContext* context, bool hasFileHeader)
        : CCodec(context), m_hasFileHeader(hasFileHeader) {}

    [[nodiscard]] std::string_view GetName() const override { return m_hasFileHeader ? "BMP" : "DIB"; }

private:
    bool OnOpenRead() override;
    BSE::CByteStreamPtr OnReadImage(std::uint32_t) override;
    bool OnTestXRay() override { return IsLikeRadiograph(*this); }

    bool OnStartImage() override;
    bool ChooseDepth();
    bool WriteHeaders();
    bool WritePalette();
    bool OnWriteRow(const unsigned char* row) override;
    void ConvertRow(const unsigned char* from, unsigned char* to);
    void PremultiplyRow(const unsigned char* from, unsigned char* to) const;
    bool OnEndImage() override;

    bool m_hasFileHeader;
    // Of the image that is written:
    std::uint32_t m_bits = 0; // of a pixel
    std::uint64_t m_rowSize = 0;
    std::vector<unsigned char> m_pixels; // rows from the bottom, as in the file
    std::uint32_t m_nextRow = 0;
    std::optional<CFlattener> m_flattener;
    std::shared_ptr<CCMS> m_cms;
};

// Without a file header there is no signature to test, so a DIB is accepted here and bad data show
// up when the image is read.
bool CCodecBMP::OnOpenRead() {
    return !m_hasFileHeader || (m_input->ReadByte() == 'B' && m_input->ReadByte() == 'M');
}

BSE::CByteStreamPtr CCodecBMP::OnReadImage(std::uint32_t) {
    std::uint32_t dataOffset = 0;
    // OnOpenRead may have moved the position, and an image can be read again.
    if (!m_input->Rewind()) return nullptr;
    if (m_hasFileHeader) {
        if (!m_input->Skip(kFileHeaderSize - 4)) return nullptr;
        dataOffset = static_cast<std::uint32_t>(m_input->ReadInt32());
    }
    return CReader(*m_input, image).Read(dataOffset);
}

bool CCodecBMP::OnStartImage() {
    if (!ChooseDepth()) return false;
    m_rowSize = GetFileRowSize(image.width, m_bits);
    // The size of the pixels has to fit a 32 bit field, and the division keeps the test itself
    // from overflowing.
    if (m_rowSize > (UINT32_MAX - kLargestHeader) / image.height) return false;
    // The zeros become the padding at the end of the rows, which ConvertRow doesn't touch.
    m_pixels.assign(m_rowSize * image.height, 0);
    // One past the last row, since OnWriteRow decrements before use: with a height of 3 the rows
    // go to 2, 1, 0.
    m_nextRow = image.height;
    m_flattener.emplace(image);
    return WriteHeaders() && WritePalette();
}

// False for colours that a bitmap can't hold.
bool CCodecBMP::ChooseDepth() {
    switch (image.colorModel) {
    case eCodecGray:
    case eCodecPalette:
        m_bits = image.bitsPerComponent;
        // Indexed pixels are written with 1, 4 or 8 bits: 2 and 3 go up to 4, and everything above
        // 4 becomes 8.
        if (m_bits > 1 && m_bits < 4) m_bits = 4;
        if (m_bits > 4) m_bits = 8;
        return true;
    case eCodecRGB:
        m_bits = 24;
        return true;
    case eCodecCMYK:
        BSE::Trace(BSE::TraceSeverity::Information, "BMP Module",
                   "Convert CMYK to RGB, choose another color space or set the transform option.");
        if (!m_cms) m_cms = CLibrary::GetLibrary().GetCMS(nullptr, false);
        m_bits = 32;
        // ConvertRow uses the transform without a test, so writing must not start without it.
        return m_cms && m_cms->GetCMYKToRGBTransform();
    case eCodecGrayAlpha:
    case eCodecRGBAlpha:
        m_bits = 32;
        return true;
    default:
        return false;
    }
}

bool CCodecBMP::WriteHeaders() {
    // Counts by the depth of the image, not of the file: a gray image of 2 bits is stored in 4
    // bits but needs 4 entries. WritePalette has to write the same number, or dataOffset is wrong.
    const std::uint32_t colors = m_bits <= 8 ? 1u << std::min(image.bitsPerComponent, 8u) : 0;
    // Pixels of 32 bits take the long header because it has room for the alpha mask.
    const std::uint32_t headerSize = m_bits == 32 ? kColorHeaderSize : kInfoHeaderSize;
    const auto dataSize = static_cast<std::uint32_t>(m_pixels.size());
    const std::uint32_t dataOffset = kFileHeaderSize + headerSize + colors * 4;
    BSE::CBufferedOutputStream& output = *m_output;
    if (m_hasFileHeader) {
        output.WriteString("BM");
        for (const std::uint32_t value : {dataOffset + dataSize, 0u, dataOffset}) output.WriteInt32(value);
    }
    const auto perMetre = [](double resolution) {
        // Rounds to the nearest: 72 an inch gives 2835. The clamp keeps the conversion to an
        // integer defined, and negative resolutions become 0.
        return static_cast<std::uint32_t>(std::clamp(resolution * kInchesPerMetre + 0.5, 0.0, 2e9));
    };
    for (const std::uint32_t value : {headerSize, image.width, image.height}) output.WriteInt32(value);
    output.WriteUInt16(1);
    output.WriteUInt16(static_cast<std::uint16_t>(m_bits));
    for (const std::uint32_t value : {m_bits == 32 ? kBitFields : kNone, dataSize,
                                      perMetre(image.resolutionX), perMetre(image.resolutionY), colors, 0u})
        output.WriteInt32(value);
    if (headerSize == kColorHeaderSize) {
        constexpr std::uint32_t kSRGB = 0x73524742;
        // The masks match the order blue, green, red, alpha that PremultiplyRow writes. With the
        // 48 zero bytes below the header comes to 40 + 16 + 4 + 48 = 108 bytes.
        for (const std::uint32_t value : {0xFF0000u, 0xFF00u, 0xFFu, 0xFF000000u, kSRGB})
            output.WriteInt32(value);
        for (int i = 0; i < 12; ++i) output.WriteInt32(0); // end points and gamma
    }
    return !output.HasFailed();
}

bool CCodecBMP::WritePalette() {
    if (m_bits > 8) return true;
    const std::uint32_t bits = std::min(image.bitsPerComponent, 8u);
    for (std::uint32_t i = 0; i < 1u << bits; ++i) {
        // Spreads the grays over the whole range: 2 bits give 0, 85, 170 and 255.
        const unsigned char gray = ToByte(i, bits);
        auto color = image.colorModel == eCodecPalette ? image.GetPaletteColor(i)
                                                       : std::array<unsigned char, 3>{gray, gray, gray};
        std::reverse(color.begin(), color.end());
        if (!m_output->WriteAll(color.data(), color.size()) || !m_output->WriteByte(0)) return false;
    }
    return true;
}

// Takes rows from the top and stores them from the end of m_pixels. More calls than the image has
// rows would wrap m_nextRow.
bool CCodecBMP::OnWriteRow(const unsigned char* row) {
    ConvertRow(row, &m_pixels[--m_nextRow * m_rowSize]);
    return true;
}

void CCodecBMP::ConvertRow(const unsigned char* from, unsigned char* to) {
    switch (image.colorModel) {
    case eCodecGray:
    case eCodecPalette: {
        const std::uint32_t bits = image.bitsPerComponent;
        if (bits == m_bits) {
            std::copy_n(from, GetRowSize(), to);
            return;
        }
        for (std::uint32_t x = 0; x < image.width; ++x) {
            const std::uint32_t sample = BSE::ReadSample(from, x, bits);
            // Samples up to 8 bits keep their value, as the palette was built for the depth of the
            // image: 3 of a 2 bit gray stays 3 and entry 3 is white. Deeper ones are cut to 8
            // bits, 0x1234 to 0x12.
            BSE::WriteSample(to, x, m_bits, bits > 8 ? ToByte(sample, bits) : sample);
        }
        return;
    }
    case eCodecRGB:
        from = m_flattener->Convert(from);
        for (std::uint32_t x = 0; x < image.width; ++x, from += 3) to = std::reverse_copy(from, from + 3, to);
        return;
    case eCodecCMYK:
        m_cms->GetCMYKToRGBTransform()->Transform(m_flattener->Convert(from), to, image.width);
        return;
    // Gray or RGB with alpha, the models that are left after ChooseDepth.
    default:
        PremultiplyRow(from, to);
    }
}

void CCodecBMP::PremultiplyRow(const unsigned char* from, unsigned char* to) const {
    const std::uint32_t bits = image.bitsPerComponent, colors = image.components - 1;
    for (std::uint64_t x = 0; x < image.width; ++x, to += 4) {
        const auto get = [&](std::uint64_t i) {
            return ToByte(BSE::ReadSample(from, x * image.components + i, bits), bits);
        };
        // Colours that already contain alpha are multiplied by 255 / 255 and stay as they are;
        // otherwise 200 with an alpha of 128 becomes 200 * 128 / 255 = 100.
        const unsigned alpha = get(colors), factor = image.isAlphaAssociated ? 255 : alpha;
        for (std::uint32_t i = 0; i < 3; ++i)
            to[i] = static_cast<unsigned char>(get(colors == 3 ? 2 - i : 0) * factor / 255);
        to[3] = static_cast<unsigned char>(alpha);
    }
}

bool CCodecBMP::OnEndImage() {
    // Moved into a local so that the memory is given back on return, whether or not writing
    // succeeds.
    const std::vector<unsigned char> pixels = std::move(m_pixels);
    return m_output->WriteAll(pixels.data(), pixels.size());
}

} // namespace

CCodecPtr CreateBMPCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecBMP>(context, true);
}

CCodecPtr CreateDIBCodec(BSE::IErrorContext* context) {
    return std::make_unique<CCodecBMP>(context, false);
}

} // namespace PDF
