/*
 * Reads switches from a parameter string, then splits a page into picture regions and a mask of
 * its dark parts. SetPage only borrows the page, and Recognize uses that pointer up, so each
 * recognition needs its own SetPage before it and a page that lives until it returns. Pictures
 * gather in the result and are filled into the mask once there is one.
 */
#include "mrc/analysis/internalengine.h"

#include "base/trace.h"
#include "mrc/analysis/blankpage.h"
#include "mrc/analysis/halftones.h"
#include "mrc/analysis/photographs.h"
#include "mrc/analysis/pictureregions.h"
#include "mrc/analysis/solidregions.h"
#include "mrc/analysis/textmask.h"

#include <algorithm>
#include <utility>

namespace TIFF {
namespace {

constexpr const char* kComponent = "Internal Engine";

} // namespace

bool CInternalEngine::SetParameters(std::string_view parameters) {
    std::string_view name;
    while (!parameters.empty()) {
        if (static_cast<unsigned char>(parameters[0]) < ' ') { // line breaks between the items
            parameters.remove_prefix(1);
            continue;
        }
        // In "RecognizePictures=true;" the first round ends at "=" and keeps the name, the second
        // ends at ";" and sets the flag. Without a further separator the rest is the token.
        const std::size_t end = std::min(parameters.find_first_of("=;,"), parameters.size());
        const std::string_view token = parameters.substr(0, end);
        const bool isName = end < parameters.size() && parameters[end] == '=';
        parameters.remove_prefix(std::min(end + 1, parameters.size()));
        if (isName) name = token;
        // An empty value leaves its flag as it was.
        if (isName || token.empty()) continue;
        if (name == "RecognizePictures") {
            m_findsPictures = token == "true";
        } else if (name == "RecognizeDrawings") {
            m_findsDrawings = token == "true";
        } else if (name == "RecognizeBlankPages") {
            m_findsBlankPages = token == "true";
        } else if (name == "DisableMaskEmbedding") {
            m_makesNoMask = token == "true";
        } else {
            // Items before the unknown one stay in force.
            BSE::Trace(BSE::TraceSeverity::Error, kComponent, "No ocr parameter \"%s\" available.", name);
            return false;
        }
    }
    return true;
}

void CInternalEngine::AddPictures(std::span<const CRegion> pictures) {
    m_result.pictures.insert(m_result.pictures.end(), pictures.begin(), pictures.end());
    MergeRegions(m_result.pictures);
    if (m_mask) FillRegions(*m_mask, m_result.pictures);
}

bool CInternalEngine::SetPage(const COCRImage& page) {
    m_page = &page;
    return true;
}

bool CInternalEngine::Recognize() {
    m_result = {};
    m_mask.reset();
    const COCRImage* const page = std::exchange(m_page, nullptr);
    if (!page) return false;
    if (m_findsBlankPages && IsBlankPage(*page)) {
        m_result.isBlank = true;
        return true;
    }
    // MeasureBlocks needs 8 bits a sample. If no mask is wanted, such a page succeeds without
    // pictures.
    if (page->bitsPerPixel < 8) {
        if (m_makesNoMask) return true;
        BSE::Trace(BSE::TraceSeverity::Information, kComponent, "Couldn't compute mask.\n");
        return false;
    }
    CPageBlocks blocks = MeasureBlocks(*page);
    if (m_findsPictures) {
        // Unless drawings are wanted, each one shrinks to the photographs inside it, or vanishes
        // if it has none.
        const auto select = [&](std::vector<CRegion> regions) {
            return m_findsDrawings ? regions : SelectPhotographs(*page, regions);
        };
        const std::vector<CRegion> solid = select(FindSolidRegions(*page, blocks));
        AddPictures(select(FindPictureRegions(*page, solid)));
        // These have texture; the rest of a photograph would fall apart in the layers.
        AddPictures(solid);
        // Not passed through the selection, so they stay even when drawings are unwanted.
        AddPictures(FindHalftones(*page, blocks));
    }
    if (m_makesNoMask) return true;
    CompleteThresholds(blocks, *page);
    m_mask = ComputeMask(*page, blocks);
    // AddPictures ran above while the mask was still empty, so its regions are filled in only
    // here.
    FillRegions(*m_mask, m_result.pictures);
    return true;
}

} // namespace TIFF
