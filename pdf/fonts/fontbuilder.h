// Fonts for text that the library writes itself, such as the values of form fields.
#pragma once

#include "fonts/programs/fontprogram.h"
#include "fonts/programs/standardfonts.h"
#include "pdf/core/file.h"
#include "pdf/fonts/textfont.h"

#include <memory>
#include <string_view>

namespace PDF {

// Both write a new font dictionary into the file. It names the font and embeds nothing: readers take their
// own font of that name.
//
// The name of an encoding is one that CEncoding::Create knows.

// Without the name of an encoding the font keeps its own.
[[nodiscard]] std::unique_ptr<ITextFont> MakeStandardFont(CFile& file, const CStandardFont& font,
                                                          std::string_view encoding);

// Composite for "Identity-H", whose codes are the numbers of the program's glyphs; but Type 1 fonts are
// always simple and take WinAnsiEncoding instead. Symbolic fonts keep their own encoding.
[[nodiscard]] std::unique_ptr<ITextFont> MakeInstalledFont(CFile& file, const CFontProgram& program,
                                                           std::string_view encoding);

} // namespace PDF
