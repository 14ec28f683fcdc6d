// How the text of fields and free text looks, unless something else says so (ISO 32000-1, 12.7.3.3).
#pragma once

#include "pdf/annotations/annotation.h"
#include "pdf/fonts/textfont.h"

#include <memory>
#include <string>
#include <string_view>

namespace PDF {

struct CStandardFont;

// A DA string, read.
class CDefaultAppearance {
public:
    // The font's name is looked up in the resources of the document's form. A string that many annotations
    // refer to is read once.
    CDefaultAppearance(CDocument& document, const CObjectPtr& operators);

    // 0 for one that suits the text.
    [[nodiscard]] double GetFontSize() const { return m_fontSize; }
    [[nodiscard]] const CColorValue& GetColor() const { return m_color; }
    // A font that has all characters of the text, line feeds aside, and looks the same everywhere: the form's
    // own, a standard one, or one that is installed on this machine. Null when there is none. It lives as
    // long as this object and the document's fonts.
    [[nodiscard]] ITextFont* FindFont(std::u16string_view text);

private:
    [[nodiscard]] ITextFont* FindInstalledFont(std::u16string_view text);

    CDocument& m_document;
    double m_fontSize = 0;
    CColorValue m_color{0};
    std::unique_ptr<ITextFont> m_font; // the form's own, if it has it
    const CStandardFont* m_standardFont;
};

} // namespace PDF
