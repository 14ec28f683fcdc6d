// The samples of TIFF images as rows: from strips, tiles and planes, and converted for those who read them.
#pragma once

#include "base/filters/fax.h"
#include "base/filters/rows.h"
#include "imaging/tiff/image.h"

#include <cstdint>
#include <vector>

namespace TIFF {

using BSE::CSampleStream;

// TIFF 6.0, section 21.
class CYCbCrConverter {
public:
    explicit CYCbCrConverter(const CDictionary& tags);

    // What the pixels that share the two samples add to their luma.
    [[nodiscard]] std::array<double, 3> GetChroma(unsigned char cb, unsigned char cr) const;
    void WriteRGB(unsigned char* to, unsigned char luma, const std::array<double, 3>& chroma) const;

private:
    std::array<double, 4> m_weights{};          // red from Cr, green from Cb and Cr, blue from Cb
    std::array<double, 3> m_black{}, m_scale{}; // of luma, Cb and Cr
};

// Pixels that share their chroma, side by side and one above the other.
[[nodiscard]] std::array<std::uint32_t, 2> GetYCbCrSubsampling(const CDictionary& tags);

// Decodes one strip or tile, whose rows then are as CImage promises them.
class CBlockReader {
public:
    explicit CBlockReader(const CImage& image) : m_image(image) {}

    bool Open(std::size_t index, std::uint32_t columns, std::uint32_t rows);
    bool ReadRow(unsigned char* to);
    [[nodiscard]] std::uint64_t GetRowSize() const { return m_rowSize; }

private:
    [[nodiscard]] BSE::CByteStreamPtr CreateDecodeFilter(BSE::CByteStreamPtr stored, std::uint32_t columns,
                                                         std::uint32_t rows) const;
    [[nodiscard]] BSE::CByteStreamPtr OpenJPEG(BSE::CByteStreamPtr stored, std::uint32_t columns) const;
    [[nodiscard]] bool IsSubsampled() const;
    bool PrepareYCbCr(std::uint32_t columns);
    bool ReadUnits();

    const CImage& m_image;
    BSE::CByteStreamPtr m_stream;
    std::uint32_t m_samples = 0; // of a pixel, in this block
    std::uint64_t m_rowSize = 0;

    // YCbCr without JPEG: some rows share their chroma samples and are converted together.
    std::uint32_t m_horizontal = 0, m_vertical = 0;
    std::optional<CYCbCrConverter> m_converter;
    std::vector<unsigned char> m_units;
    std::vector<unsigned char> m_rows;
    std::size_t m_nextRow = 0; // in m_rows
};

class CStripedStream final : public CSampleStream {
public:
    CStripedStream(BSE::CObjectPtr<CImage> image, std::uint32_t plane, BSE::CByteStreamPtr file);
    bool Rewind() override;

protected:
    bool ReadRow(unsigned char* to) override;

private:
    BSE::CObjectPtr<CImage> m_image;
    CBlockReader m_strip;
    std::size_t m_first, m_next;
    std::uint32_t m_rowsLeft = 0; // in the present strip
};

// Keeps one row of tiles.
class CTiledStream final : public CSampleStream {
public:
    CTiledStream(BSE::CObjectPtr<CImage> image, std::uint32_t plane, BSE::CByteStreamPtr file);
    bool Rewind() override;

protected:
    bool ReadRow(unsigned char* to) override;

private:
    bool ReadTiles();

    BSE::CObjectPtr<CImage> m_image;
    std::size_t m_first, m_next;
    std::vector<unsigned char> m_tiles;
    std::size_t m_taken = 0; // bytes of them
};

// Joins the samples of each pixel, which have a plane each.
class CPlanarStream final : public CSampleStream {
public:
    CPlanarStream(const BSE::CObjectPtr<CImage>& image, const BSE::CByteStreamPtr& file);
    bool Rewind() override;

protected:
    bool ReadRow(unsigned char* to) override;

private:
    std::vector<BSE::CObjectPtr<CSampleStream>> m_planes;
    std::vector<std::vector<unsigned char>> m_rows;
    std::uint32_t m_width, m_bits;
    std::optional<CYCbCrConverter> m_converter;
};

// One byte for each sample of at most 8 bits, scaled to the whole range unless it is an index.
class CUnpackStream final : public CSampleStream {
public:
    CUnpackStream(BSE::CByteStreamPtr samples, const CImageFormat& format);

protected:
    bool ReadRow(unsigned char* to) override;

private:
    std::vector<unsigned char> m_packed;
    std::uint32_t m_bits;
    bool m_isIndex;
};

// 16 bits for each sample, the high byte first.
class CIntegerSampleStream final : public CSampleStream {
public:
    CIntegerSampleStream(BSE::CByteStreamPtr samples, const CImageFormat& format);

protected:
    bool ReadRow(unsigned char* to) override;

private:
    [[nodiscard]] std::uint16_t GetSample(std::uint64_t index) const;

    std::vector<unsigned char> m_packed;
    std::uint32_t m_bits;
};

// Turns the bits of each byte round.
class CSwapBitsFilter final : public BSE::CBufferedDecodeFilter {
public:
    explicit CSwapBitsFilter(BSE::CByteStreamPtr source)
        : CBufferedDecodeFilter(std::move(source), nullptr) {}
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override;
};

// For both directions; the decoder doesn't need the end of the data marked.
[[nodiscard]] BSE::CCCITTFaxParameters MakeFaxParameters(const CImageFormat& format, std::uint32_t columns,
                                                         std::uint32_t rows);

// What TIFF's predictor 2 does to the samples of a row, and back. Samples have 8, 16 or 32 bits, the high
// byte first.
void PredictRow(std::span<unsigned char> row, std::uint32_t samplesPerPixel, std::uint32_t bits);
void UnpredictRow(std::span<unsigned char> row, std::uint32_t samplesPerPixel, std::uint32_t bits);
// From one byte order to the other, for samples of several bytes.
void SwapSampleBytes(std::span<unsigned char> row, std::uint32_t bits);

} // namespace TIFF
