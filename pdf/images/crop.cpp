/*
 * Cuts a rectangle out of an image by laying a stream of shortened rows over its old samples.
 * CImage::Crop decides whether the image allows it and turns rows counted from below into rows
 * counted from above; CCropFilter then copies the bytes when somebody reads the new data.
 */
#include "pdf/images/crop.h"

#include "pdf/images/image.h"

#include <algorithm>

namespace PDF {

CCropFilter::CCropFilter(BSE::CByteStreamPtr source, const CImageFormat& format, const CPixelBox& box)
    : CPixelFilter(std::move(source), format, format.GetNComponents(), format.bitsPerComponent), m_box(box) {
    const bool isInside = 0 <= box.left && box.left < box.right && box.right <= format.width &&
                          0 <= box.top && box.top < box.bottom && box.bottom <= format.height;
    m_height = box.bottom - box.top;
    // The division is reached only when isInside holds, which implies a width above 0. A row of
    // 300 bytes for 100 pixels and a box from 20 to 50 give 300 / 100 * 30 = 90.
    m_rowSize = isInside && format.bitsPerComponent >= 8
                    ? m_rowSize / static_cast<std::uint64_t>(format.width) *
                          static_cast<std::uint64_t>(box.right - box.left)
                    : 0;
}

bool CCropFilter::ReadRow(unsigned char* to) {
    // The rows above the box are read and dropped once, before the first row that is kept.
    for (int skipped = GetRow() == 0 ? m_box.top : 0; skipped > 0; --skipped) {
        if (!ReadPackedRow()) return false;
    }
    const unsigned char* row = ReadPackedRow();
    if (!row) return false;
    const std::uint64_t pixelSize = m_rowSize / static_cast<std::uint64_t>(m_box.right - m_box.left);
    std::copy_n(row + static_cast<std::uint64_t>(m_box.left) * pixelSize, m_rowSize, to);
    return true;
}

bool CImage::Crop(std::int32_t left, std::int32_t top, std::int32_t bottom, std::int32_t right) {
    const CImageFormat format = GetFormat();
    const bool isWhole = left == 0 && bottom == 0 && right == format.width && top == format.height;
    // A mask covers the whole image, whatever size that has.
    const bool isMasked = GetMask() || GetSMask() || IsTiedToSamples();
    if (isWhole || isMasked || format.bitsPerComponent != 8) return false;
    // Something has to be left.
    if (left == right) {
        left = 0;
        right = 1;
    }
    if (bottom == top) {
        bottom = 0;
        top = 1;
    }
    // Of 100 rows, bottom 10 and top 70 become the rows from 30 up to 90.
    const CPixelBox box{left, format.height - top, right, format.height - bottom};
    const auto cropped = BSE::MakeObject<CCropFilter>(GetSampleStream(), format, box);
    if (!cropped->IsValid()) return false;
    // The dictionary changes only after the filter proved valid, so a refusal leaves the image as
    // it was.
    SetWidth(right - left);
    SetHeight(top - bottom);
    SetData(cropped);
    return true;
}

} // namespace PDF
