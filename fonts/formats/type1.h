// Type 1 fonts (Adobe Type 1 Font Format): the programs that a PDF file embeds as FontFile, and .pfb and .pfa
// files.
#pragma once

#include "fonts/formats/glyphpen.h"
#include "fonts/formats/postscriptfont.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace PFB {

// Programs are kept decrypted.
using TProgram = std::vector<std::uint8_t>;

struct CGlyph {
    std::string name;
    TProgram charstring;
};

// The bytes in plain text, encrypted and behind that, as PDF files state them beside the font.
struct TSectionLengths {
    std::uint64_t clear = 0;
    std::uint64_t encrypted = 0;
    std::uint64_t trailer = 0;
};

class CPFB : public PS::FontValues {
public:
    std::string fontName;
    std::vector<CGlyph> glyphs;            // the first is .notdef
    std::array<std::string, 256> encoding; // glyph names by code; empty where the code selects nothing
    std::vector<TProgram> subrs;
    std::int32_t lenIV = 4; // meaningless bytes in front of every program in the file
    // Of a multiple master font: how much each master design counts in this instance.
    std::vector<double> weights;
    PS::TSteps steps; // that its glyph programs may take

    // Replaces all of the above. False when the font isn't understood, each of its glyphs included.
    bool Read(std::span<const std::uint8_t> bytes, const PS::TSteps& itsSteps = {});
    // As PDF files embed it, or framed in the segments of a .pfb file. False when the font can't be written
    // so that it still works, as with multiple masters.
    [[nodiscard]] bool Write(std::vector<std::uint8_t>& to, bool isFramed, TSectionLengths& lengths) const;

    // The first glyph of that name, or nothing.
    [[nodiscard]] const CGlyph* FindGlyph(std::string_view name) const;
};

} // namespace PFB
