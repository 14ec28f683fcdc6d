// A PDF image for code that works on TIFF files.
#pragma once

#include "imaging/tiff/document.h"
#include "pdf/images/image.h"

namespace PDF {

// The only page of a CTiffDocument. Its colours are gray or RGB whatever exactly the image says they are.
class CTiffPage final : public TIFF::CPage {
public:
    CTiffPage(TIFF::CDocument& document, PDF::CImage image);

    // Null for samples that can't be had, or that aren't the colours yet.
    [[nodiscard]] BSE::CByteStreamPtr GetSampleStream() override;

private:
    PDF::CImage m_image; // CImage is the base here
};

// Holds nothing but the image, and can only be read. The samples are the image's own stream: whoever reads it
// elsewhere in the meantime moves its position.
class CTiffDocument final : public TIFF::CDocument {
public:
    CTiffDocument(CImage image, BSE::IErrorContext* context)
        : TIFF::CDocument(nullptr, Mode::Read, context), m_image(std::move(image)) {}

    [[nodiscard]] bool IsValid() const override { return static_cast<bool>(m_image); }
    [[nodiscard]] std::uint32_t GetPageCount() override { return IsValid() ? 1 : 0; }
    [[nodiscard]] BSE::CObjectPtr<TIFF::CPage> GetPage(std::uint32_t number) override;
    [[nodiscard]] BSE::CObjectPtr<TIFF::CPage> CreatePage() override { return nullptr; }

private:
    CImage m_image;
};

} // namespace PDF
