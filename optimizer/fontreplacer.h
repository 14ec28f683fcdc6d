// Takes font programs out of a document that readers can do without, and gives fonts other names.
#pragma once

#include "optimizer/redundantobjects.h"
#include "pdf/document/document.h"
#include "pdf/fonts/fontcache.h"

#include <map>
#include <string>
#include <string_view>
#include <tuple>

namespace PDF {

// What a host wants done with the font of a name; "*" stands for all fonts that it can be done with.
struct CFontRequest {
    std::u16string newName; // empty to keep the old one
    bool unembed = false;
};
using CFontRequests = std::map<std::u16string, CFontRequest>;

// Works on fonts whose used codes are marked. A font can only do without its program when the characters of
// these codes are known: that is how readers find the glyphs in a font of their own.
class CFontReplacer {
public:
    CFontReplacer(CDocument& document, CRedundantObjectOptimizer& redundantObjects)
        : m_document(document), m_redundantObjects(redundantObjects) {}

    // Readers will look for a font of that name. False when it must stay embedded.
    bool Unembed(CFont& font, const std::u16string& name);
    // Puts one of the fonts that all readers have in place of its namesake or of one that is as wide. False
    // when this isn't one.
    bool ReplaceByStandardFont(CFont& font);

private:
    [[nodiscard]] bool CanLoseProgram(const CFont& font) const;
    [[nodiscard]] CObjectPtr GetStandardFont(const CStandardFont& standard, const CObjectPtr& encoding,
                                             const std::string& toUnicode);

    CDocument& m_document;
    CRedundantObjectOptimizer& m_redundantObjects;
    // By name, encoding and text.
    std::map<std::tuple<std::u16string_view, std::string, std::string>, CObjectPtr> m_standardFonts;
};

} // namespace PDF
