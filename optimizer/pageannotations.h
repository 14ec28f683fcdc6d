// What becomes of the annotations of a page.
#pragma once

#include "optimizer/analysis.h"
#include "optimizer/options.h"
#include "pdf/annotations/annotation.h"

#include <vector>

namespace PDF {

// The widget of a field for a signature; and of one that has got it.
[[nodiscard]] bool IsSignatureField(const CAnnotation& annotation);
[[nodiscard]] bool IsSigned(const CAnnotation& annotation);

// A picture of its icon would be all that is left of the file.
[[nodiscard]] bool HoldsFile(const CAnnotation& annotation);

// The StripType that the annotation goes with; 0 when it holds a file, since no part to strip is made of
// these.
[[nodiscard]] std::uint32_t GetStripType(const CAnnotation& annotation);

enum class Fate : std::uint8_t { Keep, Flatten, Drop };

// Annotations whose kind is stripped become part of the page, as they look on the screen; hidden ones go.
// Signatures don't survive a change of the document; fields that still wait for one are fields like others.
[[nodiscard]] Fate GetFate(const CAnnotation& annotation, std::uint32_t strip, bool drawsSignatures,
                           bool hasForm);

// What becomes of those of one page.
struct CPageAnnotations {
    CPageAnnotations() = default;
    CPageAnnotations(CDocument& document, int page, const COptions& options, const CAnalysis& analysis);

    struct CKept {
        int index; // in the page's array
        // Of a signature that can't become part of the page: only that stays.
        bool isPicture;
    };
    std::vector<CKept> kept;
    std::vector<CAnnotationPtr> flattened;
    std::vector<CObjectPtr> gone; // those flattened, or kept as a picture, included
    bool hasSignatures = false;
    int lostComments = 0; // whose words go, whatever is drawn of them
};

} // namespace PDF
