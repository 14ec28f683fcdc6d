// Fonts for text that the library writes itself, such as the values of form fields.
#pragma once

#include "fonts/programs/fontprogram.h"
#include "fonts/programs/standardfonts.h"
#include "pdf/core/file.h"
#include "pdf/fonts/textfont.h"

#include <memory>
#include <string_view>

namespace PDF {

// Both write a new font dictionary into the file. The name of an encoding is one that CEncoding::Create
// knows.

// Nothing is embedded, since all readers have these fonts. Without the name of an encoding the font keeps its
// own.
[[nodiscard]] std::unique_ptr<ITextFont> MakeStandardFont(CFile& file, const CStandardFont& font,
                                                          std::string_view encoding);

// Its last step embeds the glyphs that were shown. Composite for "Identity-H"; but Type 1 fonts are always
// simple and take WinAnsiEncoding instead. Symbolic fonts keep their own encoding. Null when the program
// can't be cut down to a part of its glyphs.
[[nodiscard]] std::unique_ptr<ITextFont> MakeInstalledFont(CFile& file, std::unique_ptr<CFontProgram> program,
                                                           std::string_view encoding);

} // namespace PDF
