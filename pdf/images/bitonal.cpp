/*
 * Turns rows of 8-bit gray into packed rows of one bit a pixel. For each row PrepareRow() supplies
 * gray samples, plain, averaged over blocks or with the errors of earlier pixels added, and
 * PackRow() compares them with thresholds chosen by mode and row. The three buffers in m_rows
 * carry state from row to row, so rows must be read in order, and Rewind() is needed to start
 * again. CImage::ConvertToBitonal() makes the image gray first and then installs the filter.
 */
#include "pdf/images/bitonal.h"

#include "base/trace.h"
#include "pdf/images/image.h"
#include "pdf/images/palette.h"

#include <algorithm>

namespace PDF {
namespace {

// A pixel is white when its sample reaches the threshold of its place; the thresholds repeat every 4 rows and
// columns.
using CThresholds = std::array<std::array<unsigned char, 4>, 4>;

constexpr CThresholds kEven = {{{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}}};
// From the centre outwards, so that the dots of a tone hang together.
constexpr CThresholds kClustered = {{{6, 7, 8, 9}, {5, 0, 1, 10}, {4, 3, 2, 11}, {15, 14, 13, 12}}};

// Of 17 tones, those above the matrix's value are white.
constexpr CThresholds ToThresholds(const CThresholds& matrix, int lowest, int highest) {
    // Before clamping, 0 to 15 become 8 to 248 in steps of 16. A sample of 128 reaches the
    // thresholds of 0 to 7 (at most 120) but not that of 8 (136), so 8 of 16 pixels turn white.
    CThresholds thresholds = matrix;
    for (auto& row : thresholds) {
        for (unsigned char& value : row)
            value = static_cast<unsigned char>(std::clamp(value * 16 + 8, lowest, highest));
    }
    return thresholds;
}

constexpr CThresholds Transpose(const CThresholds& matrix) {
    CThresholds transposed = matrix;
    for (std::size_t y = 0; y < 4; ++y) {
        for (std::size_t x = 0; x < 4; ++x) transposed[y][x] = matrix[x][y];
    }
    return transposed;
}

constexpr CThresholds kHalf = {
    {{128, 128, 128, 128}, {128, 128, 128, 128}, {128, 128, 128, 128}, {128, 128, 128, 128}}};
constexpr CThresholds kPattern = ToThresholds(kEven, 0, 255);
constexpr CThresholds kHalftone = Transpose(kPattern);
// 0 to 3 are clamped to 64 and 12 to 15 to 191, so a sample below 64 is black at every place and
// one from 191 on is white.
constexpr CThresholds kFax = ToThresholds(kClustered, 64, 191);

const CThresholds& GetThresholds(TDitheringMode mode) {
    switch (mode) {
    case TDitheringMode::Halftone:
        return kHalftone;
    case TDitheringMode::Pattern:
        return kPattern;
    case TDitheringMode::G3Optimized:
    case TDitheringMode::G4Optimized:
        return kFax;
    // Serves the error diffusions too. The 128 in kHalf must match the one in GetError(), or the
    // error passed on would belong to the wrong colour.
    default:
        return kHalf;
    }
}

void PackRow(const unsigned char* from, unsigned char* to, int width,
             const std::array<unsigned char, 4>& thresholds) {
    const auto pack = [&](int count) {
        int packed = 0;
        // The leftmost pixel takes the highest bit. Of 10 pixels the last two fill bits 7 and 6 of
        // a second byte, whose other bits stay 0.
        for (int i = 0; i < count; ++i) packed |= (from[i] >= thresholds[i % 4]) << (7 - i);
        *to++ = static_cast<unsigned char>(packed);
        from += count;
    };
    for (; width >= 8; width -= 8) pack(8);
    if (width > 0) pack(width);
}

void Add(unsigned char& sample, int error) {
    sample = static_cast<unsigned char>(std::clamp(sample + error, 0, 255));
}

// What is lost when the pixel becomes black or white.
int GetError(unsigned char sample) {
    // A sample of 100 becomes black and leaves 100 to hand on; one of 200 becomes white and leaves
    // -55.
    return sample < 128 ? sample : sample - 255;
}

// Errors reach past the ends of a row; there they are lost.
constexpr int kMargin = 2;

} // namespace

CConvertToBitonalFilter::CConvertToBitonalFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                                 TDitheringMode mode)
    : CPixelFilter(std::move(source), format, 1, 1), m_mode(mode) {
    if (format.bitsPerComponent != 8 || format.GetNComponents() != 1) m_rowSize = 0;
    // Relies on None being the first mode and Atkinson the last. A mode added outside these two
    // would be replaced by FloydSteinberg.
    if (mode >= TDitheringMode::None && mode <= TDitheringMode::Atkinson) return;
    BSE::Trace(BSE::TraceSeverity::Error, "Image Filter",
               "Convert to bitonal filter: dithering algorithmus %d not implemented.",
               static_cast<std::int32_t>(mode));
    m_mode = TDitheringMode::FloydSteinberg;
}

bool CConvertToBitonalFilter::Rewind() {
    // Otherwise LoadRows() would take the rows of the last pass for loaded and read nothing.
    m_loaded = 0;
    return CPixelFilter::Rewind();
}

bool CConvertToBitonalFilter::ReadRow(unsigned char* to) {
    const unsigned char* row = PrepareRow();
    if (!row) return false;
    PackRow(row, to, m_format.width, GetThresholds(m_mode)[static_cast<std::size_t>(GetRow() % 4)]);
    return true;
}

const unsigned char* CConvertToBitonalFilter::PrepareRow() {
    switch (m_mode) {
    case TDitheringMode::FloydSteinberg:
        return DiffuseFloydSteinberg();
    case TDitheringMode::Halftone:
        return AverageBlocks();
    case TDitheringMode::Atkinson:
        return DiffuseAtkinson();
    default:
        return LoadRows(GetRow()) ? GetSourceRow(GetRow()) : nullptr;
    }
}

// The first row of blocks makes the tones for its other rows too.
const unsigned char* CConvertToBitonalFilter::AverageBlocks() {
    // In this mode m_rows is no ring of source rows: the first buffer keeps the tones for four
    // rows, the second takes the samples just read.
    std::vector<unsigned char>& tones = m_rows[0];
    if (GetRow() % 4 != 0) return tones.data();
    const auto width = static_cast<std::size_t>(m_format.width);
    const int rows = std::min(4, m_format.height - GetRow());
    std::vector<unsigned char>& samples = m_rows[1];
    samples.resize(width);
    std::vector<int> sums((width + 3) / 4);
    for (int i = 0; i < rows; ++i) {
        if (!ReadSamples(samples.data())) return nullptr;
        // The 8 for each sample makes the division by 16 below round to the nearest step.
        for (std::size_t x = 0; x < width; ++x) sums[x / 4] += samples[x] + 8;
    }
    tones.resize(width);
    for (std::size_t x = 0; x < width; ++x) {
        // Blocks at the right and bottom edges may be smaller. With a width of 10, the block from
        // column 8 on has 2 columns.
        const int count = rows * static_cast<int>(std::min<std::size_t>(4, width - x / 4 * 4));
        // An average of 100 gives (100 + 8) / 16 = 6 and the tone 96, which turns 6 of the 16
        // pixels white. An average of 250 would give 256, hence the limit.
        tones[x] = static_cast<unsigned char>(std::min(sums[x / 4] / (count * 16) * 16, 255));
    }
    return tones.data();
}

const unsigned char* CConvertToBitonalFilter::DiffuseFloydSteinberg() {
    // The next row has to be loaded before errors are added to it, as reading it later would
    // overwrite them.
    if (!LoadRows(GetRow() + 1)) return nullptr;
    unsigned char* row = GetSourceRow(GetRow());
    unsigned char* next = GetSourceRow(GetRow() + 1);
    for (int x = 0; x < m_format.width; ++x) {
        const int error = GetError(row[x]);
        const int right = error * 7 / 16;
        const int belowLeft = x > 0 ? error * 3 / 16 : 0;
        const int below = error * 5 / 16;
        Add(row[x + 1], right);
        Add(next[x - 1], belowLeft);
        Add(next[x], below);
        // Takes what rounding left over. An error of 100 is split into 43, 18, 31 and 8. In the
        // first column it also gets the share for below left.
        Add(next[x + 1], error - right - belowLeft - below);
    }
    return row;
}

const unsigned char* CConvertToBitonalFilter::DiffuseAtkinson() {
    if (!LoadRows(GetRow() + 2)) return nullptr;
    unsigned char* row = GetSourceRow(GetRow());
    unsigned char* next = GetSourceRow(GetRow() + 1);
    unsigned char* last = GetSourceRow(GetRow() + 2);
    for (int x = 0; x < m_format.width; ++x) {
        const int error = GetError(row[x]);
        const int part = error / 8;
        Add(row[x + 1], part);
        Add(row[x + 2], part);
        Add(next[x - 1], part);
        Add(next[x], part);
        Add(next[x + 1], part);
        // Brings the total to three quarters despite rounding: an error of 100 gives five parts of
        // 12 and here 75 - 60 = 15.
        Add(last[x], error * 3 / 4 - 5 * part);
    }
    return row;
}

bool CConvertToBitonalFilter::LoadRows(int last) {
    // No row is read twice, so errors already added survive. Rows below the image count as loaded;
    // their buffers only catch errors that nobody reads.
    for (; m_loaded <= std::min(last, m_format.height - 1); ++m_loaded) {
        if (!ReadSamples(GetSourceRow(m_loaded))) return false;
    }
    return true;
}

unsigned char* CConvertToBitonalFilter::GetSourceRow(int row) {
    // Three buffers suffice because no mode looks further than two rows ahead: loading row + 2
    // replaces row - 1, which is done with.
    std::vector<unsigned char>& samples = m_rows[static_cast<std::size_t>(row % 3)];
    samples.resize(static_cast<std::size_t>(m_format.width) + 2 * kMargin);
    return samples.data() + kMargin;
}

bool CImage::ConvertToBitonal(TDitheringMode mode) {
    if (!m_object) return false;
    // An image that has one bit a pixel already counts as converted, whatever its two colours are.
    if (IsBitonal()) {
        const CColorSpace& space = *GetColorSpace();
        const bool isBlackAndWhite = space.GetBaseColorSpace() &&
                                     GetPaletteColor(space, 0) == TPaletteColor::Black &&
                                     GetPaletteColor(space, 1) == TPaletteColor::White;
        // The data stay as they are, encoded.
        if (isBlackAndWhite && !IsTiedToSamples()) SetColorSpace(TColorSpaceFamily::DeviceGray);
        return true;
    }
    if (IsTiedToSamples() || !ConvertToGray()) return false;
    const auto bitonal = BSE::MakeObject<CConvertToBitonalFilter>(GetSampleStream(), GetFormat(), mode);
    if (!bitonal->IsValid()) return false;
    SetConverted(bitonal, Make<CNameObject>("DeviceGray"), 1);
    return true;
}

} // namespace PDF
