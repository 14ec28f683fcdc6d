// Font files that a system can install, made from the programs that documents embed.
#pragma once

#include "fonts/programs/documentfont.h"
#include "fonts/programs/fontprogram.h"

namespace PDF {

enum class FontFileFormat {
    OpenType, // .otf, or .ttf for a TrueType program; the outlines stay as they are
    TrueType, // .ttf; outlines of other kinds are approximated
    Type1,    // .pfb
};

struct CFontFileData {
    std::vector<std::uint8_t> data;
    std::vector<std::uint8_t> metrics; // the .pfm file that belongs beside a .pfb file
};

// Embedded programs often lack names, or a table of characters: these come from the font of the document.
// Nothing when the format can't express the program.
[[nodiscard]] std::optional<CFontFileData> MakeFontFile(const CFontProgram& program,
                                                        const IDocumentFont& font, FontFileFormat format);

} // namespace PDF
