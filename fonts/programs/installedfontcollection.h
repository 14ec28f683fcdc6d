#pragma once

#include "fonts/programs/installedfont.h"
#include "fonts/programs/standardfonts.h"

#include <deque>
#include <memory>
#include <mutex>
#include <unordered_map>

namespace PDF {

// The fonts of this machine by name, one collection for the process. It may be used from any thread; fonts
// live as long as the collection.
class CInstalledFontCollection {
public:
    // CLibrary hands out the one that all documents share.
    static std::shared_ptr<CInstalledFontCollection> Create();

    // The folders of the machine and the folder "Fonts" beside this library are read when a font is wanted
    // and there is none yet. By PostScript name, or by family and style as in "Arial,Bold"; case doesn't
    // matter. Null when there is none.
    [[nodiscard]] const CInstalledFont* FindFont(std::u16string_view name);
    // These two find fonts that may be embedded and have all the characters, the best one first: those that
    // go by the names of a standard font, or of Helvetica where these lack a letter;
    [[nodiscard]] std::vector<const CInstalledFont*> FindSubstitutes(std::u16string_view characters,
                                                                     const CStandardFont& standardFont);
    // or any fonts, those in front that look most like it.
    [[nodiscard]] std::vector<const CInstalledFont*> FindSimilarFonts(std::u16string_view characters,
                                                                      const CStandardFont& standardFont);
    // With all folders below it. A folder that was added before isn't read again.
    void AddFolder(std::u16string_view folder);

private:
    [[nodiscard]] const CInstalledFont* LookUp(std::u16string_view name);
    void AddDefaultFolders();
    void ReadFonts(std::u16string_view folder);
    void AddSubstitutes();

    std::mutex m_lock;
    std::vector<std::u16string> m_folders;
    std::deque<CInstalledFont> m_fonts;
    std::unordered_map<std::u16string, const CInstalledFont*> m_names; // in lower case
};

} // namespace PDF
