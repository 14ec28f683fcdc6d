// From characters to the codes of a font.
#pragma once

#include "pdf/fonts/textfont.h"

#include <string>
#include <string_view>
#include <vector>

namespace PDF {

struct CTextStyle {
    double fontSize = 1;
    double charSpacing = 0;
    double wordSpacing = 0;
    double horizontalScaling = 1;
};

struct CEncodedText {
    struct CGlyph {
        std::string bytes; // empty for what is left out
        int code = 0;
        double advance = 0;
    };
    std::vector<CGlyph> glyphs; // one a character
    bool isComplete = true;     // every character has its own glyph
};

enum class TTextInput { Unicode, ProgramCodes };

// Characters that the font hasn't show a bullet, a space or a question mark, whichever it has; else the sign
// for missing glyphs, unless the text must do without it (PDF/A-2 and later).
[[nodiscard]] CEncodedText EncodeText(const ITextFont& font, const CTextStyle& style,
                                      std::u16string_view text, TTextInput input, bool allowsMissingGlyphs);

} // namespace PDF
