// The pass that decides what stands in the output for each image.
#pragma once

#include "base/geometry.h"
#include "optimizer/analysis.h"
#include "optimizer/options.h"
#include "pdf/core/traverser.h"
#include "pdf/document/document.h"

#include <optional>
#include <vector>

namespace PDF {

// How content has to draw a new image that doesn't simply take the place of the old one. Areas are parts of
// the unit square that the old one filled.
struct CImageResult {
    std::optional<BSE::CRect> area; // what is left of a cropped image
    CObjectPtr background;          // drawn before it, over the whole square; empty for none
    struct CPicture {
        CObjectPtr image;
        BSE::CRect area;
    };
    std::vector<CPicture> pictures; // drawn after it, in this order
};

// Made for one save, by the copy pass, which comes here with every image before it copies it.
class CImagePass {
public:
    CImagePass(CObjectCopier& objects, CDocument& output, const COptions& options, const CAnalysis& analysis)
        : m_objects(objects), m_output(output), m_options(options), m_analysis(analysis) {}

    // The object of the output that stands for the image from now on; empty when it is to be copied as it is.
    // Nothing changes images yet.
    [[nodiscard]] CObjectPtr OptimizeImage(const CObjectPtr& /*image*/) { return {}; }
    // For an image of the input that has been copied; null when its copy is drawn like itself.
    [[nodiscard]] const CImageResult* FindResult(const CObjectPtr& /*image*/) const { return nullptr; }

private:
    [[maybe_unused]] CObjectCopier& m_objects;
    [[maybe_unused]] CDocument& m_output;
    [[maybe_unused]] const COptions& m_options;
    [[maybe_unused]] const CAnalysis& m_analysis;
};

} // namespace PDF
