#include "mrc/analysis/processor.h"

#include "base/streams/memory.h"
#include "base/trace.h"
#include "mrc/analysis/raster.h"
#include "mrc/analysis/resultxml.h"

#include <chrono>
#include <cstdio>
#include <new>
#include <optional>

namespace TIFF {
namespace {

bool IsAnalysable(const CImageFormat& format) {
    if (!format.extraSamples.empty()) return false;
    switch (format.photometric) {
    case Photometric::WhiteIsZero:
    case Photometric::BlackIsZero:
        return format.samplesPerPixel == 1 && (format.bitsPerSample == 1 || format.bitsPerSample == 8);
    case Photometric::RGB:
    case Photometric::YCbCr:
        return format.samplesPerPixel == 3 && format.bitsPerSample == 8;
    default:
        return false;
    }
}

bool Fail(const char* message) {
    BSE::Trace(BSE::TraceSeverity::Error, "TIFFOCR", message);
    return false;
}

} // namespace

bool CDocumentOCRProcessor::ProcessPage(CPage& to, CPage& from) {
    if (!IsAnalysable(from.format)) return CDocumentCopier::ProcessPage(to, from);
    const auto start = std::chrono::steady_clock::now();
    if (m_options.isVerbose) std::printf(" - processing page %d.\n", m_pageCount);
    bool isWritten = false;
    try {
        std::optional<COCRImage> page = ReadRaster(from);
        if (!page) return Fail("Couldn't read from samples.");
        if (m_options.isVerbose) std::printf(" - recognizing page %d.\n", m_pageCount);
        isWritten = Recognize(*page, from.format) && WritePage(to, from, std::move(*page));
    } catch (const std::bad_alloc&) {
        Fail("Failed to allocate memory for OCR.");
    }
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    if (m_options.isVerbose) std::printf(" - Time used: %7.2f sec.\n", time.count());
    return isWritten;
}

// In image mode the page itself is turned upright, so that it goes with the result.
bool CDocumentOCRProcessor::Recognize(COCRImage& page, const CImageFormat& format) {
    COCRImage bitonal;
    if (!m_options.isPageMode) {
        if (format.photometric == Photometric::WhiteIsZero) page = Invert(std::move(page));
        if (format.orientation > 1) page = MakeUpright(page, format.orientation);
        if (m_options.binarizes && page.bitsPerPixel > 1) bitonal = Binarize(page, m_options.threshold);
    }
    const bool isAccepted =
        m_options.isPageMode ? m_engine.SetPage(page) : m_engine.SetImage(bitonal.width ? bitonal : page);
    if (isAccepted && m_engine.Recognize()) return true;
    BSE::Trace(BSE::TraceSeverity::Error, "TIFFOCR", "OCR failed: %s", m_engine.GetErrorMessage());
    return false;
}

bool CDocumentOCRProcessor::WritePage(CPage& to, CPage& from, COCRImage page) {
    const BSE::CByteStreamPtr xmp = from.GetXMP(), profile = from.GetICCProfile();
    if ((xmp && !to.SetXMP(xmp)) || (profile && !to.SetICCProfile(profile)) || !AddXml(to, page))
        return false;
    const COCRImage* const processed = m_engine.GetProcessedImage();
    if (processed) page = *processed;

    to.format.newSubfileType = kPageOfSeveral;
    to.format.photometric = page.bitsPerPixel == 24 ? Photometric::RGB : Photometric::BlackIsZero;
    if (m_options.isPageMode) {
        to.format.orientation = from.format.orientation;
        if (!processed && from.format.photometric == Photometric::WhiteIsZero)
            to.format.photometric = Photometric::WhiteIsZero;
    }
    SetRaster(to, std::move(page));
    const COCRImage* const mask = m_engine.GetMask();
    return (!mask || AddMask(to, *mask)) && to.Write();
}

bool CDocumentOCRProcessor::AddXml(CPage& to, const COCRImage& page) {
    COCRPage result;
    result.description.width = page.width;
    result.description.height = page.height;
    result.description.resolutionX = page.resolutionX;
    result.description.resolutionY = page.resolutionY;
    result.result = m_engine.GetResult();
    if (m_options.results) WriteXml(*m_options.results, result);
    XML::CDocument document;
    const std::string text =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" + XML::Serialize(WriteXml(document, result)) + '\n';
    const auto* bytes = reinterpret_cast<const unsigned char*>(text.data());
    return to.SetTag(kOCRXml, Type::Ascii,
                     BSE::MakeObject<BSE::CMemoryStream>(std::span(bytes, text.size())));
}

bool CDocumentOCRProcessor::AddMask(CPage& to, const COCRImage& mask) {
    const auto image = BSE::MakeObject<CImage>(*m_output);
    image->format.newSubfileType = kTransparencyMask;
    image->format.pageNumber = to.format.pageNumber;
    image->format.photometric = Photometric::Mask;
    SetRaster(*image, mask);
    image->format.resolutionX = to.format.resolutionX;
    image->format.resolutionY = to.format.resolutionY;
    return image->Write() && to.AddSubImage(*image);
}

} // namespace TIFF
