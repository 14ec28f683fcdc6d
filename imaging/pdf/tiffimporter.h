// Turns images of TIFF files into image XObjects.
#pragma once

#include "imaging/tiff/image.h"
#include "pdf/document/document.h"

#include <optional>
#include <string_view>

namespace PDF {

// Writes into an open document, which keeps the colour spaces that its images share. A new image and what
// belongs to it reach the file together with the first stored object that refers to it. Their data are in
// memory until then: the TIFF file isn't needed any more.
class CTIFFImporter {
public:
    // The output intent counts for PDF/A, see CDocument::GetOutputIntent. A document that is being written
    // may get its own after the images.
    CTIFFImporter(CDocument& document, std::optional<TColorSpaceFamily> outputIntent)
        : m_document(document), m_outputIntent(outputIntent) {}

    // JPEG, JPEG 2000 and JBIG2 data are taken as they are where they stand in one piece. Empty for an image
    // that can't be read whole or has colours that the document can't hold.
    //
    // A mask has one bit a pixel, and the image shows where it is black. TIFF's own transparency masks become
    // PDF's as they are, by which 0 is what shows.
    [[nodiscard]] CObjectPtr ImportImage(TIFF::CImage& source, TIFF::CImage* mask = nullptr);

private:
    [[nodiscard]] CObjectPtr ImportStencil(TIFF::CImage& source);
    [[nodiscard]] CObjectPtr ImportAlpha(TIFF::CImage& source);
    [[nodiscard]] CObjectPtr ImportMetadata(TIFF::CImage& source);
    [[nodiscard]] CIndirectPtr NewImage(TIFF::CImage& source);

    [[nodiscard]] CObjectPtr MakeColorSpace(TIFF::CImage& source);
    [[nodiscard]] CObjectPtr GetICCColorSpace(TIFF::CImage& source, TColorSpaceFamily device);
    [[nodiscard]] CObjectPtr GetDefaultColorSpace(TColorSpaceFamily device);
    [[nodiscard]] CObjectPtr CreateCalColorSpace(TColorSpaceFamily device);

    // Takes `count` samples from each pixel, beginning with sample `first`.
    bool Store(const CIndirectPtr& object, TIFF::CImage& source, std::uint32_t first, std::uint32_t count);
    bool StoreAsTheyAre(const CIndirectPtr& object, TIFF::CImage& source, std::string_view filter);
    [[nodiscard]] std::string_view ChooseFilter(const TIFF::CImageFormat& format);

    CDocument& m_document;
    std::optional<TColorSpaceFamily> m_outputIntent;
};

} // namespace PDF
