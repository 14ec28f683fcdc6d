/*
 * Turns text into one glyph entry per UTF-16 unit, with the code, the bytes to write and the
 * advance. A unit whose code isn't usable gets a substitute, and if there is none, code 0. Entries
 * without bytes stay in the result, so its indexes match those of the text.
 */
#include "pdf/content/textencoder.h"

#include "base/trace.h"

namespace PDF {
namespace {

// In order of preference: the first one that the font can show is taken.
constexpr std::u16string_view kSubstitutes = u"\u2022 ?";

bool IsUsable(const ITextFont& font, int code, bool allowsMissingGlyphs) {
    // A negative code means that the encoding lacks the character. Code 0 and glyph 0 pass only
    // where missing glyphs are allowed.
    if (code < 0) return false;
    const std::optional<std::uint32_t> glyph = font.GetGlyph(code);
    return glyph && (allowsMissingGlyphs || (code != 0 && *glyph != 0));
}

int FindSubstitute(const ITextFont& font, bool allowsMissingGlyphs) {
    for (const char16_t character : kSubstitutes) {
        const int code = font.FindCode(character);
        // Code 0 is skipped even where missing glyphs are allowed, since the caller takes 0 as
        // nothing found.
        if (code > 0 && IsUsable(font, code, allowsMissingGlyphs)) return code;
    }
    return 0;
}

template <typename... Arguments>
void Report(std::string_view format, const Arguments&... arguments) {
    BSE::Trace(BSE::TraceSeverity::Detail, "PDF Content Generator", format, arguments...);
}

int FindCode(const ITextFont& font, char16_t character, TTextInput input) {
    return input == TTextInput::Unicode ? font.FindCode(character) : font.FindProgramCode(character);
}

void ReportMissing(int code, char16_t character, TTextInput input) {
    if (code < 0)
        Report("Font's encoding does not contain Unicode U+%04X", character);
    else
        Report("Font program does not contain glyph for %s U+%04X",
               input == TTextInput::Unicode ? "Unicode" : "code", character);
}

} // namespace

CEncodedText EncodeText(const ITextFont& font, const CTextStyle& style, std::u16string_view text,
                        TTextInput input, bool allowsMissingGlyphs) {
    // Horizontal scaling doesn't apply to the advance of vertical text.
    const double scaling = font.IsVertical() ? 1 : style.horizontalScaling;
    CEncodedText result;
    for (const char16_t character : text) {
        CEncodedText::CGlyph glyph;
        glyph.code = FindCode(font, character, input);
        if (!IsUsable(font, glyph.code, allowsMissingGlyphs)) {
            ReportMissing(glyph.code, character, input);
            glyph.code = FindSubstitute(font, allowsMissingGlyphs);
            result.isComplete = false;
        }
        if (glyph.code != 0 || allowsMissingGlyphs) {
            glyph.bytes = font.GetBytes(glyph.code);
            if (glyph.bytes.empty()) {
                Report("No encoding found for cid 0x%04X", glyph.code);
                result.isComplete = false;
            }
        }
        if (!glyph.bytes.empty()) {
            // Word spacing goes by the bytes, not the character: a two-byte code for a space gets
            // none.
            const double spacing = style.charSpacing + (glyph.bytes == " " ? style.wordSpacing : 0);
            // Width 0.5 at size 12 with spacing 1 and scaling 0.5 gives (6 + 1) * 0.5 = 3.5.
            glyph.advance = (font.GetWidth(glyph.code) * style.fontSize + spacing) * scaling;
        }
        result.glyphs.push_back(std::move(glyph));
    }
    return result;
}

} // namespace PDF
