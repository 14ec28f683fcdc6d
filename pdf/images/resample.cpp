/*
 * Makes images smaller by giving each new pixel the mean of a box of old ones. CImage::Resample
 * puts a chain of streams together: samples of few bits become bytes, then a filter for plain,
 * masked or bitonal images averages them, and bitonal results are made black and white again. The
 * plain filter adds source rows up by column, the columns into boxes, and divides at the end. The
 * image itself is changed only after the last step that can refuse.
 */
#include "pdf/images/resample.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "common/byteorder.h"
#include "pdf/images/bitonal.h"
#include "pdf/images/bitonalresample.h"
#include "pdf/images/image.h"
#include "pdf/images/maskedresample.h"
#include "pdf/images/scalingloss.h"

#include <algorithm>

namespace PDF {
namespace {

// As many 16-bit samples fit into a column's sum.
constexpr int kMostRowsPerSum = 65536;

// In bytes of rows, for scaled images that have to be held whole.
constexpr std::int64_t kMostHeld = 256 << 20;

// Thousands of small images may share a large mask, which is read for each of them.
constexpr std::int64_t kMostMaskPixelsPerPixel = 256;

// Never enlarges: factors from 1 up, and those that aren't numbers, count as 1, negative ones as
// 0. Halves are rounded up, so 101 at 0.5 gives 51, and the result is at least 1.
int ComputeSize(int size, double factor) {
    const double bounded = factor < 1 ? std::max(factor, 0.0) : 1;
    return std::max(static_cast<int>(size * bounded + 0.5), 1);
}

// How many of `size` pixels or rows belong to the box at `index`.
int ComputeBoxSize(std::int64_t size, std::int64_t boxes, std::int64_t index) {
    return ComputeBoxStart(size, boxes, index + 1) - ComputeBoxStart(size, boxes, index);
}

// For N components a pixel.
template <int N>
void AddToBoxes(const std::uint32_t* from, const std::vector<int>& widths, std::uint64_t* to) {
    // The widths must add up to the pixels of the row. The boxes are added to, not set, as a tall
    // box comes in several lots.
    for (const int width : widths) {
        for (int x = 0; x < width; ++x) {
            for (int i = 0; i < N; ++i) to[i] += *from++;
        }
        to += N;
    }
}

// Black and white again from the means of an image that was; null where that would show something else.
BSE::CByteStreamPtr MakeBitonal(CImage& source, const BSE::CByteStreamPtr& means, int width, int height,
                                TDitheringMode mode) {
    const auto bitonal = BSE::MakeObject<CConvertToBitonalFilter>(
        means, CImageFormat{source.GetColorSpace(), 8, width, height}, mode);
    // KeepsContent gets all rows at once, so the length is bounded before they are read into
    // memory.
    if (!bitonal->IsValid() || bitonal->GetLength() > kMostHeld || !bitonal->Rewind()) return {};
    std::vector<unsigned char> rows(static_cast<std::size_t>(bitonal->GetLength()));
    if (bitonal->ReadAll(rows.data(), rows.size()) != rows.size() ||
        !KeepsContent(source, rows, width, height, mode))
        return {};
    return BSE::MakeObject<BSE::CMemoryStream>(std::span<const unsigned char>(rows));
}

} // namespace

CResampleFilter::CResampleFilter(BSE::CByteStreamPtr source, const CImageFormat& format,
                                 double horizontalFactor, double verticalFactor)
    : CPixelFilter(std::move(source), format, format.GetNComponents()),
      m_width(ComputeSize(format.width, horizontalFactor)) {
    m_height = ComputeSize(format.height, verticalFactor);
    // The base class has left 0 in m_rowSize if the source's format is no good, and that must
    // survive the new size. Results a single pixel wide or high are refused too.
    const bool isPossible = m_rowSize > 0 && m_width >= 2 && m_height >= 2;
    m_rowSize =
        isPossible ? BSE::ComputeRowSize(m_width, format.GetNComponents(), format.bitsPerComponent) : 0;
}

bool CResampleFilter::ReadRow(unsigned char* to) {
    // Before the first row the sums are still empty; they get their size, filled with zeros, when
    // they are first added to.
    std::ranges::fill(m_boxes, 0);
    const int rows = ComputeBoxSize(m_format.height, m_height, GetRow());
    for (int added = 0; added < rows;) {
        std::ranges::fill(m_columns, 0);
        // 65536 rows of the highest sample, 65535, make 4294901760, which 32 bits just hold.
        // Taller boxes are emptied into the 64-bit sums in between.
        const int end = std::min(rows, added + kMostRowsPerSum);
        for (; added < end; ++added) {
            if (!AddSourceRow()) return false;
        }
        AddColumns();
    }
    StoreMeans(to, rows);
    return true;
}

bool CResampleFilter::AddSourceRow() {
    const unsigned char* row = ReadPackedRow();
    if (!row) return false;
    const auto count =
        static_cast<std::size_t>(m_format.width) * static_cast<std::size_t>(m_format.GetNComponents());
    m_columns.resize(count);
    std::uint32_t* columns = m_columns.data();
    if (m_format.bitsPerComponent == 16) {
        for (std::size_t i = 0; i < count; ++i)
            columns[i] += common::LoadBigEndian<std::uint16_t>(row + 2 * i);
        return true;
    }
    if (m_format.bitsPerComponent < 8) {
        m_samples.resize(count);
        // Scale 1 keeps the samples in their own range, so that their means fit into as many bits
        // again.
        UnpackSamples(row, m_samples.data(), count, m_format.bitsPerComponent, 1);
        row = m_samples.data();
    }
    for (std::size_t i = 0; i < count; ++i) columns[i] += row[i];
    return true;
}

void CResampleFilter::AddColumns() {
    const int components = m_format.GetNComponents();
    if (m_boxWidths.empty()) {
        m_boxWidths.resize(static_cast<std::size_t>(m_width));
        for (int x = 0; x < m_width; ++x)
            m_boxWidths[static_cast<std::size_t>(x)] = ComputeBoxSize(m_format.width, m_width, x);
        m_boxes.resize(m_boxWidths.size() * static_cast<std::size_t>(components));
    }
    const std::uint32_t* from = m_columns.data();
    std::uint64_t* to = m_boxes.data();
    if (components == 1) return AddToBoxes<1>(from, m_boxWidths, to);
    if (components == 3) return AddToBoxes<3>(from, m_boxWidths, to);
    if (components == 4) return AddToBoxes<4>(from, m_boxWidths, to);
    for (const int width : m_boxWidths) {
        for (int x = 0; x < width; ++x) {
            for (int i = 0; i < components; ++i) to[i] += *from++;
        }
        to += components;
    }
}

void CResampleFilter::StoreMeans(unsigned char* to, int rows) const {
    const auto forEachMean = [&](const auto& store) {
        const std::uint64_t* box = m_boxes.data();
        for (const int width : m_boxWidths) {
            const std::uint64_t pixels = static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(rows);
            // Rounded down: four samples with a sum of 1019 give 254. The division needs a pixel
            // in each box; ComputeSize gives no more boxes than pixels.
            for (int i = 0; i < m_format.GetNComponents(); ++i) store(*box++ / pixels);
        }
    };
    const int bits = m_format.bitsPerComponent;
    if (bits == 8) return forEachMean([&](std::uint64_t mean) { *to++ = static_cast<unsigned char>(mean); });
    if (bits == 16) {
        return forEachMean([&](std::uint64_t mean) {
            common::StoreBigEndian(to, static_cast<std::uint16_t>(mean));
            to += 2;
        });
    }
    int free = 8;
    *to = 0;
    // From the highest bits down: 10 and 3 of 4 bits give 0xA3. A new byte is begun only when
    // another sample comes, so nothing is written behind a row that ends with a full byte.
    forEachMean([&](std::uint64_t mean) {
        if (free == 0) {
            *++to = 0;
            free = 8;
        }
        free -= bits;
        *to = static_cast<unsigned char>(*to | mean << free);
    });
}

bool CImage::Resample(double horizontal, double vertical, TDitheringMode mode, CImage mask) {
    CImageFormat format = GetFormat();
    if (!m_object || !format.colorSpace) return false;
    const TColorSpaceFamily family = format.colorSpace->GetFamily();
    // A mean of indexes names an unrelated colour: 0 and 2 would give entry 1.
    if (family == TColorSpaceFamily::Indexed || family == TColorSpaceFamily::DeviceN) {
        BSE::Trace(BSE::TraceSeverity::Information, "PDF Image", "Unable to resample %s image.",
                   family == TColorSpaceFamily::Indexed ? "indexed" : "DeviceN");
        return false;
    }
    if ((horizontal >= 1 && vertical >= 1) || IsTiedToSamples()) return false;

    const bool isBitonal = IsBitonal();
    BSE::CByteStreamPtr samples = GetSampleStream();
    if (format.bitsPerComponent < 8) {
        // Means lie between the few tones that such samples know.
        samples = BSE::MakeObject<CConvertTo8BPCFilter>(samples, format);
        // From here on the format describes the converted stream, no longer the image. The bitonal
        // filter below therefore asks for stream and format anew.
        format.bitsPerComponent = 8;
    }
    // Even where another filter does the work, this one checks the format and works out the size.
    const auto resampled = BSE::MakeObject<CResampleFilter>(samples, format, horizontal, vertical);
    if (!resampled->IsValid()) return false;
    const int width = resampled->GetWidth();
    const int height = resampled->GetHeight();
    // A factor near 1 may round to the old size, as 10 at 0.96 does; the image then stays as it
    // is.
    if (width == format.width && height == format.height) return true;
    const COpacity opacity = mask.GetOpacity(format);
    // The masked filter holds its whole result, while the plain one goes row by row.
    if (opacity.samples && resampled->GetLength() > kMostHeld) return false;
    if (opacity.samples)
        samples = BSE::MakeObject<CMaskedResampleFilter>(samples, format, opacity, width, height);
    else if (isBitonal && mode == TDitheringMode::None)
        samples = BSE::MakeObject<CBitonalResampleFilter>(GetSampleStream(), GetFormat(), width, height);
    else
        samples = resampled;
    if (isBitonal) {
        // This compares with the image at its old size, so it has to come before the setters
        // below.
        samples = MakeBitonal(*this, samples, width, height, mode);
        if (!samples) return false;
    } else {
        SetBitsPerComponent(format.bitsPerComponent);
    }
    SetWidth(width);
    SetHeight(height);
    // By the sizes after rounding, not the factor: from 101 to 51 pixels, a resolution of 300
    // becomes about 151.5, and the extent is kept.
    m_resolutionX *= static_cast<double>(width) / format.width;
    m_resolutionY *= static_cast<double>(height) / format.height;
    SetData(samples);
    return true;
}

// Of a soft mask or a stencil, for the image that it lies on. Without samples where they can't be had.
COpacity CImage::GetOpacity(const CImageFormat& image) {
    // A mask of 1600 by 1600 pixels will do for an image of 100 by 100, but not for a smaller one.
    // Without opacity the caller averages as if there were no mask.
    if (!m_object.IsStream() || std::int64_t{GetWidth()} * GetHeight() / kMostMaskPixelsPerPixel >
                                    std::int64_t{image.width} * image.height)
        return {};
    CImageFormat format;
    const BSE::CByteStreamPtr samples = GetColorSamples(format);
    // Samples of a space with a base, such as Indexed, aren't opacities.
    if (!samples || format.GetNComponents() != 1 || format.colorSpace->GetBaseColorSpace()) return {};
    const auto bytes = BSE::MakeObject<CConvertTo8BPCFilter>(samples, format);
    if (!bytes->IsValid()) return {};
    return {bytes, format.width, format.height, IsImageMask()};
}

} // namespace PDF
