/*
 * Presents one image as a one-page TIFF document, so that code for TIFF pages can read its size,
 * sample layout and samples. A page describes the image in its format when it is constructed and
 * fetches the samples only on request.
 */
#include "optimizer/tiffdocument.h"

namespace PDF {
namespace {

TIFF::Photometric GetPhotometric(const CColorSpace& space) {
    if (space.GetFamily() == TColorSpaceFamily::DeviceCMYK) return TIFF::Photometric::Separated;
    return space.GetNComponents() == 3 ? TIFF::Photometric::RGB : TIFF::Photometric::BlackIsZero;
}

} // namespace

CTiffPage::CTiffPage(TIFF::CDocument& document, PDF::CImage image)
    : CPage(document), m_image(std::move(image)) {
    const CColorSpace* const space = m_image.GetColorSpace();
    // Without a colour space the number of components is unknown, so the format keeps its
    // defaults.
    if (!space) return;
    format.width = static_cast<std::uint32_t>(m_image.GetWidth());
    format.height = static_cast<std::uint32_t>(m_image.GetHeight());
    format.samplesPerPixel = static_cast<std::uint32_t>(space->GetNComponents());
    format.bitsPerSample = static_cast<std::uint32_t>(m_image.GetBitsPerComponent());
    format.photometric = GetPhotometric(*space);
    format.compression = TIFF::Compression::None;
    format.resolutionX = m_image.GetResolutionX();
    format.resolutionY = m_image.GetResolutionY();
}

BSE::CByteStreamPtr CTiffPage::GetSampleStream() {
    if (!IsValid() || m_image.HasDecode()) return nullptr;
    const BSE::CByteStreamPtr samples = m_image.GetSampleStream();
    // The stream may have been read before. One that can't go back gives null, not the rest of its
    // samples.
    return samples && samples->Rewind() ? samples : nullptr;
}

BSE::CObjectPtr<TIFF::CPage> CTiffDocument::GetPage(std::uint32_t number) {
    // Pages count from 1: both 0 and 2 give null.
    if (number != 1 || !IsValid()) return nullptr;
    return BSE::MakeObject<CTiffPage>(*this, m_image);
}

} // namespace PDF
