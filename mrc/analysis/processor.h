#pragma once

#include "imaging/tiff/documentcopier.h"
#include "metadata/xml/document.h"
#include "mrc/analysis/engine.h"

#include <cstdint>

namespace TIFF {

// Copies pages and adds what the engine finds on them: the result as XML in the tag kOCRXml, and the mask as
// the page's first sub-image, with NewSubfileType 4. Pages that aren't bitonal, gray or RGB are copied as
// they are. The engine must outlive the processor.
//
// The output is meant to be read at once: grays and colours stand in it without compression.
class CDocumentOCRProcessor final : public CDocumentCopier {
public:
    struct SOptions {
        bool isPageMode = false; // the engine gets whole pages, not images
        bool binarizes = false;  // images reach the engine with one bit a pixel
        std::uint8_t threshold = 128;
        bool isVerbose = false; // tells its progress on the standard output
        // Gathers the XML of all pages too; must outlive the processor.
        XML::CElement* results = nullptr;
    };

    CDocumentOCRProcessor(const SOptions& options, BSE::CObjectPtr<CDocument> output, COCREngine& engine)
        : CDocumentCopier(std::move(output)), m_options(options), m_engine(engine) {}

protected:
    bool ProcessPage(CPage& to, CPage& from) override;

private:
    bool Recognize(COCRImage& page, const CImageFormat& format);
    bool WritePage(CPage& to, CPage& from, COCRImage page);
    bool AddXml(CPage& to, const COCRImage& page);
    bool AddMask(CPage& to, const COCRImage& mask);

    SOptions m_options;
    COCREngine& m_engine;
};

} // namespace TIFF
