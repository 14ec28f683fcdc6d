#pragma once

#include "imaging/tiff/document.h"

#include <cstdint>

namespace TIFF {

// Copies pages to another document without decoding them. Derive to treat pages or images otherwise.
class CDocumentCopier {
public:
    explicit CDocumentCopier(BSE::CObjectPtr<CDocument> output) : m_output(std::move(output)) {}
    virtual ~CDocumentCopier() = default;

    [[nodiscard]] bool IsValid() const { return m_output.IsValid(); }
    // Pages count from 1; below 0, and beyond the last one, stand for the last one. Pages that can't be read
    // are left out. The first page that can't be written ends the copy.
    bool Copy(CDocument& input, int first, int last);
    void SetConvertOldJPEG(bool convert) { m_convertOldJPEG = convert; }

protected:
    // Both write the new image. Its page number is set already.
    virtual bool ProcessPage(CPage& to, CPage& from) { return CopyImage(to, from); }
    // With all images below it.
    virtual bool CopyImage(CImage& to, CImage& from);

    BSE::CObjectPtr<CDocument> m_output;
    std::int32_t m_pageCount = 0; // handed to ProcessPage so far, from all inputs
    bool m_convertOldJPEG = false;

private:
    bool CopySubImages(CImage& to, CImage& from);
    BSE::CObjectPtr<CImage> CopyChain(BSE::CObjectPtr<CImage> first);

    int m_depth = 0; // of images below images
    int m_subImageCount = 0;
};

} // namespace TIFF
