/*
 * Turns the strips or tiles of a TIFF image into rows of samples. The striped and tiled streams
 * walk through the blocks of one plane by index and let a block reader open each: it picks the
 * decoder by compression, then hands out rows in big-endian order with prediction undone, or
 * already converted from YCbCr to RGB. For separate planes, one such stream per plane is read in
 * step and the samples are interleaved. Two further streams take packed rows from another stream
 * and bring the samples to 8 or 16 bits. Rows come strictly in order; a rewind resets the block
 * position too.
 */
#include "imaging/tiff/samplestreams.h"

#include "base/filters/dct.h"
#include "base/filters/fax.h"
#include "base/filters/flate.h"
#include "base/filters/jbig2.h"
#include "base/filters/jpx.h"
#include "base/filters/lzw.h"
#include "base/filters/runlength.h"
#include "common/byteorder.h"
#include "imaging/tiff/document.h"

#include <algorithm>
#include <cstring>

namespace TIFF {
namespace {

// Maps each byte to its mirror image, built at compile time: bit 0 goes to bit 7, so 0x01 becomes
// 0x80 and 0x03 becomes 0xC0.
constexpr auto kReversedBytes = [] {
    std::array<unsigned char, 256> table{};
    for (unsigned byte = 0; byte < 256; ++byte)
        for (unsigned bit = 0; bit < 8; ++bit)
            if (byte >> bit & 1) table[byte] = static_cast<unsigned char>(table[byte] | 0x80 >> bit);
    return table;
}();

// Limits before the cast, since converting a double outside the range of the type is undefined.
// Fractions are cut off, not rounded.
unsigned char Clamp(double value) {
    return static_cast<unsigned char>(std::clamp(value, 0.0, 255.0));
}

// Replaces each sample by its difference from the same channel of the pixel before. It runs from
// right to left, so that the left neighbour still has its original value: 10, 12, 15 becomes 10,
// 2, 3. The first pixel stays, and differences wrap around within T.
template <typename T>
void Predict(std::span<unsigned char> row, std::size_t samplesPerPixel) {
    const std::size_t distance = samplesPerPixel * sizeof(T);
    for (std::size_t i = row.size() / sizeof(T) * sizeof(T); i >= distance + sizeof(T);) {
        i -= sizeof(T);
        const T left = common::LoadBigEndian<T>(&row[i - distance]);
        common::StoreBigEndian(&row[i], static_cast<T>(common::LoadBigEndian<T>(&row[i]) - left));
    }
}

// Undoes Predict, from left to right because each sum needs the neighbour already restored: 10, 2,
// 3 becomes 10, 12, 15 again. The cast to T drops the carry, which cancels the wrap of the
// subtraction.
template <typename T>
void Unpredict(std::span<unsigned char> row, std::size_t samplesPerPixel) {
    const std::size_t distance = samplesPerPixel * sizeof(T);
    for (std::size_t i = distance; i + sizeof(T) <= row.size(); i += sizeof(T)) {
        const T left = common::LoadBigEndian<T>(&row[i - distance]);
        common::StoreBigEndian(&row[i], static_cast<T>(common::LoadBigEndian<T>(&row[i]) + left));
    }
}

// Old writers packed the codes from the low bit on. Every strip begins with a clear code of nine bits, which
// is a byte 0 and then the lowest bit of the next one.
BSE::CLZWParameters FindLZWParameters(BSE::IByteStream& stored) {
    BSE::CLZWParameters parameters;
    unsigned char start[2] = {};
    stored.ReadAll(start, sizeof start);
    // The decoder made afterwards has to see the data from the first byte on.
    stored.Rewind();
    parameters.IsLowBitFirst = start[0] == 0 && (start[1] & 1) != 0;
    if (parameters.IsLowBitFirst) parameters.EarlyChange = 0;
    return parameters;
}

std::uint64_t RowSizeOf(const CImageFormat& format, std::uint32_t bits) {
    return BSE::ComputeRowSize(format.width, format.samplesPerPixel, bits);
}

} // namespace

// Expects samples in big-endian order. Rows of depths other than 8, 16 and 32 bits are left as
// they are.
void PredictRow(std::span<unsigned char> row, std::uint32_t samplesPerPixel, std::uint32_t bits) {
    if (bits == 8) Predict<std::uint8_t>(row, samplesPerPixel);
    if (bits == 16) Predict<std::uint16_t>(row, samplesPerPixel);
    if (bits == 32) Predict<std::uint32_t>(row, samplesPerPixel);
}

void UnpredictRow(std::span<unsigned char> row, std::uint32_t samplesPerPixel, std::uint32_t bits) {
    if (bits == 8) Unpredict<std::uint8_t>(row, samplesPerPixel);
    if (bits == 16) Unpredict<std::uint16_t>(row, samplesPerPixel);
    if (bits == 32) Unpredict<std::uint32_t>(row, samplesPerPixel);
}

// Turns little-endian samples into big-endian ones, or back. Samples of one byte and depths that
// don't fill whole bytes are left alone, as is an incomplete sample at the end of the row.
void SwapSampleBytes(std::span<unsigned char> row, std::uint32_t bits) {
    const std::size_t size = bits / 8;
    if (bits % 8 != 0 || size < 2) return;
    for (std::size_t i = 0; i + size <= row.size(); i += size)
        std::reverse(row.begin() + static_cast<std::ptrdiff_t>(i),
                     row.begin() + static_cast<std::ptrdiff_t>(i + size));
}

BSE::CCCITTFaxParameters MakeFaxParameters(const CImageFormat& format, std::uint32_t columns,
                                           std::uint32_t rows) {
    const bool isGroup3 = format.compression == Compression::Group3;
    BSE::CCCITTFaxParameters parameters;
    // The parameters are signed, so larger sizes are cut to the largest positive value instead of
    // turning negative.
    parameters.Columns = static_cast<std::int32_t>(std::min<std::uint32_t>(columns, INT32_MAX));
    parameters.Rows = static_cast<std::int32_t>(std::min<std::uint32_t>(rows, INT32_MAX));
    if (format.compression == Compression::Group4) parameters.K = -1;
    // Bit 0 of the T4 options marks two-dimensional coding, which a positive K selects. Without
    // it, K keeps its default.
    if (isGroup3 && format.t4Options & 1) parameters.K = format.resolutionY > 150 ? 4 : 2;
    parameters.BlackIs1 = true;
    parameters.EndOfLine = isGroup3;
    parameters.EndOfBlock = format.compression != Compression::Huffman;
    // Bit 2 of the T4 options tells that fill bits make the end-of-line codes finish on a byte
    // boundary. Huffman rows start on a byte boundary in any case.
    parameters.IsRowAligned =
        isGroup3 ? (format.t4Options & 4) != 0 : format.compression == Compression::Huffman;
    return parameters;
}

// Derives the factors for RGB from the share each colour has in the luma. Red and blue follow
// directly from Cr and Cb; green is what remains of the luma, hence the division by its share,
// which must be positive. The default shares give 1.402 for red, -0.344 and -0.714 for green, and
// 1.772 for blue.
CYCbCrConverter::CYCbCrConverter(const CDictionary& tags) {
    std::vector<double> luma = tags.GetRationals(kYCbCrCoefficients, 3);
    if (luma.size() != 3 || luma[1] <= 0) luma = {0.299, 0.587, 0.114};
    const double redFromCr = 2 - 2 * luma[0], blueFromCb = 2 - 2 * luma[2];
    m_weights = {redFromCr, -blueFromCb * luma[2] / luma[1], -redFromCr * luma[0] / luma[1], blueFromCb};
    std::vector<double> range = tags.GetRationals(kReferenceBlackWhite, 6);
    // An empty or reversed range would make the divisor below zero or negative, so one bad pair
    // replaces all three.
    if (range.size() != 6 || range[0] >= range[1] || range[2] >= range[3] || range[4] >= range[5])
        range = {0, 255, 128, 255, 128, 255};
    for (std::size_t i = 0; i < 3; ++i) {
        m_black[i] = range[2 * i];
        // Stretches luma to 255 steps and chroma to 127 on its positive side. The default ranges
        // give a scale of 1; a luma range of 16 to 235 gives 255 / 219, about 1.16.
        m_scale[i] = (i == 0 ? 255 : 127) / (range[2 * i + 1] - range[2 * i]);
    }
}

// Returns what has to be added to the gray value for red, green and blue. It is separate from
// WriteRGB so that pixels sharing one Cb and Cr need it only once.
std::array<double, 3> CYCbCrConverter::GetChroma(unsigned char cb, unsigned char cr) const {
    const double blue = (cb - m_black[1]) * m_scale[1], red = (cr - m_black[2]) * m_scale[2];
    return {m_weights[0] * red, m_weights[1] * blue + m_weights[2] * red, m_weights[3] * blue};
}

// Writes three bytes. With the default tags, luma 100, Cb 128 and Cr 228 give 240, 28, 100: red
// gains 140.2, green loses 71.4 and blue stays.
void CYCbCrConverter::WriteRGB(unsigned char* to, unsigned char luma,
                               const std::array<double, 3>& chroma) const {
    const double gray = (luma - m_black[0]) * m_scale[0];
    for (const double color : chroma) *to++ = Clamp(gray + color);
}

// Horizontal factor first, then vertical. Values from the file are passed on unchecked;
// PrepareYCbCr tests them.
std::array<std::uint32_t, 2> GetYCbCrSubsampling(const CDictionary& tags) {
    const std::vector<std::uint32_t> factors = tags.GetNumbers(kYCbCrSubSampling, 2);
    if (factors.size() != 2) return {2, 2};
    return {factors[0], factors[1]};
}

// Must succeed before ReadRow is called. The old stream goes first, so that a failure doesn't
// leave the previous block readable. The sample count and row size are set before the helpers run,
// because these use them.
bool CBlockReader::Open(std::size_t index, std::uint32_t columns, std::uint32_t rows) {
    m_stream.Reset();
    if (index >= m_image.GetStorage().blocks.size()) return false;
    const auto [offset, length] = m_image.GetStorage().blocks[index];
    const CImageFormat& format = m_image.format;
    m_samples = m_image.GetPlaneCount() > 1 ? 1 : format.samplesPerPixel;
    m_rowSize = BSE::ComputeRowSize(columns, m_samples, format.bitsPerSample);
    // ReadTiles advances by this size and would never end with 0.
    if (m_rowSize == 0) return false;
    if (IsSubsampled() && !PrepareYCbCr(columns)) return false;
    m_stream = CreateDecodeFilter(m_image.GetDocument().GetInput().OpenWindow(offset, length), columns, rows);
    return m_stream.IsValid();
}

// Also true for factors of 1 by 1, as such data still consist of YCbCr units that ReadUnits has to
// convert. JPEG and JPEG 2000 are excluded because their decoders deliver whole pixels.
bool CBlockReader::IsSubsampled() const {
    return m_image.format.photometric == Photometric::YCbCr && m_image.GetPlaneCount() == 1 &&
           m_image.format.compression != Compression::JPEG &&
           m_image.format.compression != Compression::JPEG2000;
}

BSE::CByteStreamPtr CBlockReader::CreateDecodeFilter(BSE::CByteStreamPtr stored, std::uint32_t columns,
                                                     std::uint32_t rows) const {
    const CImageFormat& format = m_image.format;
    BSE::IErrorContext* const context = m_image.GetDocument().GetErrorContext();
    // Both JPEG kinds return before the fill order is looked at, so their bytes are never
    // mirrored.
    if (format.compression == Compression::JPEG) return OpenJPEG(std::move(stored), columns);
    if (format.compression == Compression::JPEG2000) {
        BSE::CJPXParameters parameters;
        BSE::CByteStreamPtr decoder =
            BSE::MakeObject<BSE::CJPXDecodeFilter>(std::move(stored), &parameters, context);
        // The stream has its own idea of its size. Rows are cut from the decoded bytes by
        // m_rowSize alone, so another width, depth or component count would shift every following
        // row.
        const bool fits = parameters.Width == columns && parameters.Components == m_samples &&
                          parameters.BitsPerComponent == format.bitsPerSample;
        return fits ? decoder : nullptr;
    }
    if (format.fillOrder == 2) stored = BSE::MakeObject<CSwapBitsFilter>(std::move(stored));
    switch (format.compression) {
    case Compression::None:
        return BSE::MakeObject<BSE::CBufferedInputStream>(std::move(stored));
    case Compression::Huffman:
    case Compression::Group3:
    case Compression::Group4: {
        BSE::CCCITTFaxParameters parameters = MakeFaxParameters(format, columns, rows);
        parameters.EndOfBlock = false; // the end is known, and not every writer marks it
        return BSE::MakeObject<BSE::CCCITTFaxDecodeFilter>(std::move(stored), &parameters, context);
    }
    case Compression::LZW: {
        // Looks at the bytes after a possible bit swap, as the decoder will, and before the stream
        // is moved into it.
        BSE::CLZWParameters parameters = FindLZWParameters(*stored.Get());
        return BSE::MakeObject<BSE::CLZWDecodeFilter>(std::move(stored), &parameters, context);
    }
    case Compression::Deflate:
    case Compression::OldDeflate:
        return BSE::MakeObject<BSE::CFlateDecodeFilter>(std::move(stored), context);
    case Compression::PackBits:
        return BSE::MakeObject<BSE::CRunLengthDecodeFilter>(std::move(stored), nullptr,
                                                            BSE::CRunLengthDecodeFilter::Format::PackBits);
    case Compression::JBIG2: {
        BSE::CJBIG2Parameters parameters;
        BSE::CByteStreamPtr decoder =
            BSE::MakeObject<BSE::CJBIG2DecodeFilter>(std::move(stored), &parameters, context);
        return parameters.Width == columns ? decoder : nullptr;
    }
    default:
        // An unknown compression makes Open fail.
        return nullptr;
    }
}

BSE::CByteStreamPtr CBlockReader::OpenJPEG(BSE::CByteStreamPtr stored, std::uint32_t columns) const {
    BSE::CDCTParameters parameters;
    // Asks the decoder for the conversion to RGB, which is why ReadRow has no YCbCr step for JPEG.
    parameters.ColorTransform = m_image.format.photometric == Photometric::YCbCr;
    BSE::CByteStreamPtr tables;
    // Strips and tiles may leave out their quantization and Huffman tables and share those of this
    // tag. Without the tag, the decoder gets a null stream.
    if (const CDictionary::Entry* entry = m_image.GetDictionary().Find(kJPEGTables))
        tables = m_image.GetDocument().GetInput().OpenWindow(entry->position, entry->GetSize());
    BSE::CByteStreamPtr decoder = BSE::MakeObject<BSE::CDCTDecodeFilter>(
        std::move(stored), &parameters, m_image.GetDocument().GetErrorContext(), std::move(tables));
    return parameters.Width == columns && parameters.Components == m_samples ? decoder : nullptr;
}

// Sizes the buffers for one row of units. Five columns with factors 2 by 2 need three units of 4
// luma bytes and 2 chroma bytes, 18 bytes in all, and give two rows of RGB.
bool CBlockReader::PrepareYCbCr(std::uint32_t columns) {
    const auto [horizontal, vertical] = GetYCbCrSubsampling(m_image.GetDictionary());
    // This also keeps out 0, by which the lines below would divide.
    const auto isValid = [](std::uint32_t factor) { return factor == 1 || factor == 2 || factor == 4; };
    if (!isValid(horizontal) || !isValid(vertical) || m_samples != 3) return false;
    m_horizontal = horizontal;
    m_vertical = vertical;
    m_converter.emplace(m_image.GetDictionary());
    const std::size_t unitsPerRow = (std::size_t{columns} + horizontal - 1) / horizontal;
    m_units.resize(unitsPerRow * (std::size_t{horizontal} * vertical + 2));
    m_rows.resize(m_rowSize * vertical);
    // Marks the buffer as used up, so that the first ReadRow fetches units.
    m_nextRow = m_rows.size();
    return true;
}

// Each unit has the luma of its pixels row by row, then Cb and Cr. Units at the right edge may reach beyond
// it.
bool CBlockReader::ReadUnits() {
    // Units are stored whole: a block of three rows with a vertical factor of 2 must hold two full
    // rows of units, though its fourth row is never handed out.
    if (m_stream->ReadAll(m_units.data(), m_units.size()) != m_units.size()) return false;
    const std::size_t lumaCount = std::size_t{m_horizontal} * m_vertical;
    std::size_t column = 0;
    for (std::size_t unit = 0; unit < m_units.size(); unit += lumaCount + 2, column += m_horizontal) {
        const auto chroma = m_converter->GetChroma(m_units[unit + lumaCount], m_units[unit + lumaCount + 1]);
        for (std::size_t i = 0; i < lumaCount; ++i) {
            const std::size_t offset = 3 * (column + i % m_horizontal);
            // With five columns and a horizontal factor of 2, the third unit covers columns 4 and
            // 5. Column 5 would start at byte 15, the row size, and is dropped.
            if (offset >= m_rowSize) continue;
            // The quotient is the row within the unit and the remainder the column: with 2 by 2,
            // luma 3 lands in the second row, one pixel to the right.
            m_converter->WriteRGB(&m_rows[i / m_horizontal * m_rowSize + offset], m_units[unit + i], chroma);
        }
    }
    m_nextRow = 0;
    return true;
}

// Rows from units are RGB bytes already and leave early, past the byte swap and the predictor.
bool CBlockReader::ReadRow(unsigned char* to) {
    if (IsSubsampled()) {
        if (m_nextRow == m_rows.size() && !ReadUnits()) return false;
        std::memcpy(to, &m_rows[m_nextRow], m_rowSize);
        m_nextRow += m_rowSize;
        return true;
    }
    if (m_stream->ReadAll(to, m_rowSize) != m_rowSize) return false;
    const std::span row(to, m_rowSize);
    const CImageFormat& format = m_image.format;
    // Has to come before the predictor, which calculates with big-endian numbers. JPEG 2000
    // samples come from the decoder and not in the byte order of the file.
    if (!m_image.GetDocument().GetInput().IsBigEndian() && format.compression != Compression::JPEG2000)
        SwapSampleBytes(row, format.bitsPerSample);
    // In a separate plane m_samples is 1, so the neighbour is the sample just before.
    if (format.predictor == 2) UnpredictRow(row, m_samples, format.bitsPerSample);
    return true;
}

// Blocks are listed plane after plane: of 12 blocks in 3 planes, plane 2 starts at block 8. The
// base takes its sizes from the parameter before that is moved into m_image, and the later
// initializers rely on m_image being set.
CStripedStream::CStripedStream(BSE::CObjectPtr<CImage> image, std::uint32_t plane, BSE::CByteStreamPtr file)
    : CSampleStream(std::move(file),
                    BSE::ComputeRowSize(image->format.width,
                                        image->GetPlaneCount() > 1 ? 1 : image->format.samplesPerPixel,
                                        image->format.bitsPerSample),
                    image->format.height),
      m_image(std::move(image)), m_strip(*m_image),
      m_first(plane * (m_image->GetStorage().blocks.size() / m_image->GetPlaneCount())), m_next(m_first) {}

bool CStripedStream::Rewind() {
    m_next = m_first;
    // Makes the next ReadRow open the first strip instead of going on with the current one.
    m_rowsLeft = 0;
    return CSampleStream::Rewind();
}

bool CStripedStream::ReadRow(unsigned char* to) {
    if (m_rowsLeft == 0) {
        const CImageFormat& format = m_image->format;
        // The last strip may be shorter: with 100 rows in strips of 32, the fourth is opened with
        // only 4.
        m_rowsLeft = std::min(m_image->GetStorage().blockHeight, format.height - GetRow());
        if (!m_strip.Open(m_next++, format.width, m_rowsLeft)) return false;
    }
    --m_rowsLeft;
    return m_strip.ReadRow(to);
}

CTiledStream::CTiledStream(BSE::CObjectPtr<CImage> image, std::uint32_t plane, BSE::CByteStreamPtr file)
    : CSampleStream(std::move(file),
                    BSE::ComputeRowSize(image->format.width,
                                        image->GetPlaneCount() > 1 ? 1 : image->format.samplesPerPixel,
                                        image->format.bitsPerSample),
                    image->format.height),
      m_image(std::move(image)),
      m_first(plane * (m_image->GetStorage().blocks.size() / m_image->GetPlaneCount())), m_next(m_first) {}

bool CTiledStream::Rewind() {
    m_next = m_first;
    // Declares the buffered tiles used up, since they may belong to a lower part of the image.
    m_taken = m_tiles.size();
    return CSampleStream::Rewind();
}

bool CTiledStream::ReadRow(unsigned char* to) {
    if (m_taken == m_tiles.size() && !ReadTiles()) return false;
    std::memcpy(to, &m_tiles[m_taken], m_rowSize);
    m_taken += m_rowSize;
    return true;
}

// Decodes a whole row of tiles side by side into m_tiles, because an image row crosses all of
// them. ReadRow then only copies.
bool CTiledStream::ReadTiles() {
    const std::uint32_t rows = std::min(m_image->GetStorage().blockHeight, m_image->format.height - GetRow());
    m_tiles.resize(m_rowSize * rows);
    CBlockReader tile(*m_image);
    std::vector<unsigned char> row;
    for (std::uint64_t column = 0; column < m_rowSize; column += tile.GetRowSize()) {
        // Tiles are stored in full size even at the edges, so they are opened with their full
        // dimensions and the excess is left out when copying.
        if (!tile.Open(m_next++, m_image->GetStorage().blockWidth, m_image->GetStorage().blockHeight))
            return false;
        row.resize(tile.GetRowSize());
        // Counted in bytes: for a row of 300 and tiles of 192, the second tile gives just 108.
        const std::uint64_t size = std::min<std::uint64_t>(row.size(), m_rowSize - column);
        for (std::uint32_t i = 0; i < rows; ++i) {
            if (!tile.ReadRow(row.data())) return false;
            std::memcpy(&m_tiles[i * m_rowSize + column], row.data(), size);
        }
    }
    m_taken = 0;
    return true;
}

CPlanarStream::CPlanarStream(const BSE::CObjectPtr<CImage>& image, const BSE::CByteStreamPtr& file)
    : CSampleStream(file, image->GetRowSize(), image->format.height), m_width(image->format.width),
      m_bits(image->format.bitsPerSample) {
    // The same size as the rows of the plane streams, so each read below takes exactly one row of
    // a plane.
    const std::uint64_t size = BSE::ComputeRowSize(m_width, 1, m_bits);
    for (std::uint32_t plane = 0; plane < image->GetPlaneCount(); ++plane) {
        if (image->GetStorage().IsTiled())
            m_planes.emplace_back(new CTiledStream(image, plane, file));
        else
            m_planes.emplace_back(new CStripedStream(image, plane, file));
        m_rows.emplace_back(size);
    }
    if (image->format.photometric == Photometric::YCbCr) m_converter.emplace(image->GetDictionary());
}

// All planes have to start over together with the base, or the channels would come from different
// rows.
bool CPlanarStream::Rewind() {
    return std::all_of(m_planes.begin(), m_planes.end(), [](auto& plane) { return plane->Rewind(); }) &&
           CSampleStream::Rewind();
}

bool CPlanarStream::ReadRow(unsigned char* to) {
    for (std::size_t i = 0; i < m_planes.size(); ++i)
        if (m_planes[i]->ReadAll(m_rows[i].data(), m_rows[i].size()) != m_rows[i].size()) return false;
    // Takes Cb and Cr at the index of the pixel itself, so the chroma planes are read as having
    // full width.
    if (m_converter) {
        for (std::size_t x = 0; x < m_width; ++x, to += 3)
            m_converter->WriteRGB(to, m_rows[0][x], m_converter->GetChroma(m_rows[1][x], m_rows[2][x]));
        return true;
    }
    if (m_bits % 8 == 0) {
        const std::size_t size = m_bits / 8;
        // Puts the samples of a pixel next to each other and keeps their bytes in order.
        for (std::size_t x = 0; x < m_width; ++x)
            for (const auto& row : m_rows) to = std::copy_n(&row[x * size], size, to);
        return true;
    }
    std::uint64_t bits = 0; // the lowest `count` ones wait for the rest of their byte
    std::uint32_t count = 0;
    for (std::size_t x = 0; x < m_width; ++x) {
        for (const auto& row : m_rows) {
            // Appends each sample at the low end and writes whole bytes from the top. Three
            // samples of 4 bits, A, B and C, give the byte AB and leave C waiting.
            bits = bits << m_bits | BSE::ReadSample(row.data(), x, m_bits);
            for (count += m_bits; count >= 8; count -= 8)
                *to++ = static_cast<unsigned char>(bits >> (count - 8));
        }
    }
    // Fills the last byte with zeros from below, so a waiting C becomes C0. When nothing waits,
    // the row is already complete and `to` points behind it.
    if (count > 0) *to = static_cast<unsigned char>(bits << (8 - count));
    return true;
}

// Gives each sample a byte of its own. Depths above 8 bits get a row size of 0.
CUnpackStream::CUnpackStream(BSE::CByteStreamPtr samples, const CImageFormat& format)
    : CSampleStream(std::move(samples), format.bitsPerSample <= 8 ? RowSizeOf(format, 8) : 0, format.height),
      m_packed(RowSizeOf(format, format.bitsPerSample)), m_bits(format.bitsPerSample),
      m_isIndex(format.photometric == Photometric::Palette) {}

bool CUnpackStream::ReadRow(unsigned char* to) {
    if (m_input->ReadAll(m_packed.data(), m_packed.size()) != m_packed.size()) return false;
    // Spreads samples over 0 to 255, multiplying first to keep precision: 7 of 15 becomes 119.
    // Palette indexes must keep their value to find their colour, so they are scaled by 1.
    const std::uint32_t scale = m_isIndex ? 1 : 255, largest = m_isIndex ? 1 : (1u << m_bits) - 1;
    for (std::uint64_t i = 0; i < m_rowSize; ++i)
        to[i] = static_cast<unsigned char>(BSE::ReadSample(m_packed.data(), i, m_bits) * scale / largest);
    return true;
}

// Depths up to 32 bits and 64 are accepted; others get a row size of 0.
CIntegerSampleStream::CIntegerSampleStream(BSE::CByteStreamPtr samples, const CImageFormat& format)
    : CSampleStream(std::move(samples),
                    format.bitsPerSample <= 32 || format.bitsPerSample == 64 ? RowSizeOf(format, 16) : 0,
                    format.height),
      m_packed(RowSizeOf(format, format.bitsPerSample)), m_bits(format.bitsPerSample) {}

// Writes two bytes per sample, the high one first, whatever the depth of the input.
bool CIntegerSampleStream::ReadRow(unsigned char* to) {
    if (m_input->ReadAll(m_packed.data(), m_packed.size()) != m_packed.size()) return false;
    for (std::uint64_t i = 0; i < m_rowSize / 2; ++i) common::StoreBigEndian(to + 2 * i, GetSample(i));
    return true;
}

std::uint16_t CIntegerSampleStream::GetSample(std::uint64_t index) const {
    if (m_bits == 64) { // a floating-point number; scanners that write these go up to 511
        const auto bits = common::LoadBigEndian<std::uint64_t>(&m_packed[index * 8]);
        double value = 0;
        std::memcpy(&value, &bits, sizeof value);
        // Full scale is 511, so 255.5 becomes 32767 and larger values are capped. The comparison
        // sends negative numbers and NaN to 0, as neither may reach the cast.
        return value > 0 ? static_cast<std::uint16_t>(std::min(value * 65535 / 511, 65535.0)) : 0;
    }
    const std::uint64_t value = BSE::ReadSample(m_packed.data(), index, m_bits);
    // Keeps the upper 16 bits: 0x123456 of 24 bits becomes 0x1234.
    if (m_bits >= 16) return static_cast<std::uint16_t>(value >> (m_bits - 16));
    // Dividing by the largest value, not shifting, lets full scale reach 65535: 7 of 15 becomes
    // 30583.
    return static_cast<std::uint16_t>(value * 65535 / ((1u << m_bits) - 1));
}

// Mirrors the bits in place, only in the bytes really read. A short read is passed on as such, and
// without an input the count is 0.
std::uint64_t CSwapBitsFilter::Read(unsigned char* to, std::uint64_t count) {
    const std::uint64_t got = m_input ? m_input->Read(to, count) : 0;
    std::transform(to, to + got, to, [](unsigned char byte) { return kReversedBytes[byte]; });
    m_position += static_cast<std::int64_t>(got);
    return got;
}

} // namespace TIFF
