// Reading all fonts of a folder takes seconds. What they are is therefore kept in a small file of the user's
// own until another font file comes or goes.
#pragma once

#include "fonts/programs/installedfont.h"

namespace PDF {

// The files that hold fonts, with those in folders below; in an order that doesn't depend on the file system.
// Links to folders aren't followed.
[[nodiscard]] std::vector<std::u16string> ListFontFiles(std::u16string_view folder);

// Nothing when there is no such file, or it isn't about exactly these font files.
[[nodiscard]] std::optional<std::vector<CInstalledFont>> ReadFontCache(std::u16string_view folder,
                                                                       std::span<const std::u16string> files);
// False when the user has no place for it.
bool WriteFontCache(std::u16string_view folder, std::span<const std::u16string> files,
                    std::span<const CInstalledFont> fonts);

} // namespace PDF
