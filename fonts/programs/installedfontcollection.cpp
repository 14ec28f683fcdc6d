/*
 * Holds the installed fonts and an index from their names to them. The first search reads the
 * default folders, through a cache where there is one; then the index gets the substitutes of the
 * configuration. Searches by name use the index, the one for similar fonts walks and sorts all of
 * them. Public methods that touch this state take the lock, and private ones rely on it being
 * held, since the mutex can't be locked twice by one thread.
 */
#include "fonts/programs/installedfontcollection.h"

#include "base/trace.h"
#include "fonts/programs/fontcache.h"
#include "pdf/core/library.h"
#include "platform/path.h"

#include <algorithm>
#include <cmath>

namespace PDF {
namespace {

// Folds A to Z alone, so other letters must match exactly. Names must pass through here both when
// they are stored and when they are looked up.
std::u16string GetKey(std::u16string_view name) {
    std::u16string key(name);
    for (char16_t& letter : key) {
        if (letter >= u'A' && letter <= u'Z') letter += u'a' - u'A';
    }
    return key;
}

bool CanShow(const CInstalledFont& font, std::u16string_view characters) {
    return font.mayBeEmbedded && font.HasCharacters(characters);
}

// Between the looks of a font and those that its name promises.
double GetDifference(const CFontCharacteristics& font, std::u16string_view name) {
    const auto has = [name](std::u16string_view part) { return name.find(part) != name.npos; };
    const double weight = has(u"Bold") ? 700 : 400;
    // The steps are wide enough that a wrong slant outweighs usual differences in weight. For
    // "Helvetica-Bold", an upright sans serif of weight 700 gives 0, its serif counterpart 50, one
    // of weight 400 gives 300, and a bold italic 1000.
    return 4000 * (font.isSymbolic || font.isScript) + 2000 * (font.isFixedPitch != has(u"Courier")) +
           1000 * (font.isItalic != (has(u"Italic") || has(u"Oblique"))) + std::abs(font.weight - weight) +
           50 * (font.isSerif != has(u"Times"));
}

std::vector<CInstalledFont> ReadFolder(std::u16string_view folder) {
    const std::vector<std::u16string> files = ListFontFiles(folder);
    // Font files are opened only when the cache has no answer for this list of files.
    if (auto fonts = ReadFontCache(folder, files)) return std::move(*fonts);
    std::vector<CInstalledFont> fonts;
    for (const std::u16string& file : files)
        std::ranges::move(ReadInstalledFonts(file), std::back_inserter(fonts));
    WriteFontCache(folder, files, fonts);
    return fonts;
}

} // namespace

std::shared_ptr<CInstalledFontCollection> CInstalledFontCollection::Create() {
    return std::make_shared<CInstalledFontCollection>();
}

const CInstalledFont* CInstalledFontCollection::FindFont(std::u16string_view name) {
    const std::lock_guard lock(m_lock);
    return LookUp(name);
}

std::vector<const CInstalledFont*>
CInstalledFontCollection::FindSubstitutes(std::u16string_view characters, const CStandardFont& standardFont) {
    const std::lock_guard lock(m_lock);
    // The whole name goes behind "Arial", as in "ArialTimes-Bold", so that words for the style
    // stay in it.
    const CStandardFont& plain = GetStandardFontSubstitute(u"Arial" + std::u16string(standardFont.name), 0);
    std::vector<const CInstalledFont*> fonts;
    for (const CStandardFont* wanted : {&standardFont, &plain})
        for (const std::u16string_view name : ListNames(*wanted))
            if (const CInstalledFont* font = LookUp(name); font && CanShow(*font, characters))
                fonts.push_back(font);
    return fonts;
}

std::vector<const CInstalledFont*>
CInstalledFontCollection::FindSimilarFonts(std::u16string_view characters,
                                           const CStandardFont& standardFont) {
    const std::lock_guard lock(m_lock);
    // LookUp does the same, but this search doesn't pass through it.
    if (m_fonts.empty()) AddDefaultFolders();
    std::vector<const CInstalledFont*> fonts;
    for (const CInstalledFont& font : m_fonts)
        if (CanShow(font, characters)) fonts.push_back(&font);
    // Equals stay in the order of their folders and files, which is the same every time.
    std::ranges::stable_sort(
        fonts, {}, [&](const CInstalledFont* font) { return GetDifference(*font, standardFont.name); });
    return fonts;
}

const CInstalledFont* CInstalledFontCollection::LookUp(std::u16string_view name) {
    // Once AddFolder has brought in a font, the default folders are no longer read. While there
    // are no fonts at all, each search comes here again, but ReadFonts skips the folders it knows.
    if (m_fonts.empty()) AddDefaultFolders();
    const auto found = m_names.find(GetKey(name));
    return found == m_names.end() ? nullptr : found->second;
}

void CInstalledFontCollection::AddFolder(std::u16string_view folder) {
    const std::lock_guard lock(m_lock);
    ReadFonts(folder);
    AddSubstitutes();
}

void CInstalledFontCollection::AddDefaultFolders() try {
    for (const std::u16string& folder : platform::FontFolders()) ReadFonts(folder);
    const std::u16string library = platform::LibraryPath();
    // Keeps the path up to and including its last slash: "/opt/app/lib.so" leads to
    // "/opt/app/Fonts".
    ReadFonts(library.substr(0, library.rfind(u'/') + 1) + u"Fonts");
    AddSubstitutes();
} catch (...) {
    // Some of the fonts would pass for all of them.
    m_names.clear();
    // Callers hold no pointers into this list yet, because the default folders are read only while
    // it is empty.
    m_fonts.clear();
    // Otherwise the next attempt would skip these folders as already read.
    m_folders.clear();
    throw;
}

void CInstalledFontCollection::ReadFonts(std::u16string_view folder) {
    if (std::ranges::find(m_folders, folder) != m_folders.end()) return;
    m_folders.emplace_back(folder);
    for (CInstalledFont& found : ReadFolder(folder)) {
        // The index points into the deque, which leaves its elements in place when it grows at the
        // end; a vector would move them.
        const CInstalledFont& font = m_fonts.emplace_back(std::move(found));
        for (const std::u16string_view name : {font.postScriptName, font.displayName}) {
            // A font read later takes over the name from an earlier one, so the order of the
            // folders matters.
            if (!name.empty()) m_names.insert_or_assign(GetKey(name), &font);
        }
    }
}

// "fonts.ini" gives fonts that this machine lacks the name of one that it has.
void CInstalledFontCollection::AddSubstitutes() {
    // Runs after the folders are read, as a replacement must be in the index to be found.
    const BSE::CIniFile* ini = CLibrary::GetLibrary().GetFontsIni();
    const auto* section = ini ? ini->GetSection(u"replace") : nullptr;
    if (!section) return;
    for (const auto& [key, entry] : section->GetEntries()) {
        const auto prepare = [](std::u16string name) {
            std::erase(name, u' ');
            return GetKey(name);
        };
        // The value lists candidates between bars, and the first one installed wins. "Foo|Arial"
        // is cut at 3, then at its end, 9; if Foo isn't there, Arial is taken.
        for (std::size_t begin = 0, end = 0; begin < entry.value.size(); begin = end + 1) {
            end = std::min(entry.value.find(u'|', begin), entry.value.size());
            const std::u16string name = entry.value.substr(begin, end - begin);
            const auto font = m_names.find(prepare(name));
            if (font == m_names.end()) continue;
            BSE::Trace(BSE::TraceSeverity::Information, "Font Collection",
                       "Replace pdf font %S with installed font %S.", entry.key, name);
            // Adds another name for the same font and no second copy of it. It also replaces an
            // index entry that the name already had.
            m_names.insert_or_assign(prepare(entry.key), font->second);
            break;
        }
    }
}

} // namespace PDF
