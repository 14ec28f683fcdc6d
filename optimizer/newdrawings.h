// What the pages get that the document didn't have: drawings of links, notes and fields without one.
#pragma once

#include "pdf/document/document.h"

#include <set>

namespace PDF {

// PDF/A sets limits to each of these.
struct CNewDrawings {
    // Reads the content of a form, with that of the forms in it.
    void Add(CDocument& document, const CObjectPtr& form);

    std::set<TColorSpaceFamily> deviceColors;
    bool areBlended = false;       // with what is below them
    bool useForeignFonts = false;  // which the file doesn't hold
    bool useUnlistedFonts = false; // subsets that don't say which glyphs they have
};

} // namespace PDF
