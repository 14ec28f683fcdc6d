/*
 * Maps character codes to the glyphs of a TrueType font, and drops, joins and writes these glyphs.
 * Code lookups go through a subtable picked from the font's cmap, where glyph 0 counts as not
 * found and lets the next way be tried. Removing glyphs depends on the flags in m_usedGlyphs:
 * AddComponentGlyphs has to complete them before Subset empties what isn't marked. m_glyphs holds
 * views of the outlines in m_font, so Subset and Merge replace outlines through SetGlyphs, which
 * renews the views.
 */
#include "fonts/programs/truetypeprogram.h"

#include "fonts/formats/glyf.h"
#include "fonts/formats/glyphnames.h"
#include "fonts/programs/truetypemerger.h"

#include <algorithm>
#include <unordered_map>

namespace PDF {
namespace {

constexpr std::size_t kCodes = 256; // of a simple font

// Symbolic fonts put their codes into one of these ranges (ISO 32000-1, 9.6.6.4).
constexpr std::uint32_t kSymbolRanges[] = {0xF000, 0xF100, 0xF200, 0};

// Tries the ranges in their order and takes the first glyph that isn't 0. Code 0x41 is looked up
// as 0xF041, 0xF141, 0xF241 and at last as 0x41 itself.
std::uint16_t FindSymbol(const TTF::CCMapSubtable& subtable, std::uint32_t code) {
    for (const std::uint32_t range : kSymbolRanges) {
        if (const std::uint16_t glyph = subtable.GetGlyph(range + code)) return glyph;
    }
    return 0;
}

// The kind of subtable decides what the key is: the code itself in (3, 0), where the name is
// ignored, the Mac OS Roman code of the name in (1, 0), and the Unicode character of the name in
// others. A name that has no such code or character gives 0.
std::uint16_t FindNamedGlyph(const TTF::CCMapSubtable& subtable, std::uint32_t code, std::string_view name) {
    if (subtable.Is(3, 0)) return FindSymbol(subtable, code);
    if (subtable.Is(1, 0)) {
        const auto macCode = FindMacOsRomanCode(name);
        return macCode ? subtable.GetGlyph(*macCode) : std::uint16_t{0};
    }
    const char32_t character = GetGlyphCharacter(name);
    return character == 0 ? std::uint16_t{0} : subtable.GetGlyph(character);
}

} // namespace

std::unique_ptr<CFontProgramTrueType> CFontProgramTrueType::Read(std::span<const std::uint8_t> data,
                                                                 std::size_t offset) {
    TTF::CTTF font;
    if (!font.Read(data, offset)) return nullptr;
    std::unique_ptr<CFontProgramTrueType> program(new CFontProgramTrueType(std::move(font)));
    // The constructor fetches the glyphs, so only now is it known whether there are some. The move
    // is needed because a conditional expression doesn't move a local variable by itself.
    return program->m_glyphs.empty() ? nullptr : std::move(program);
}

// The base class takes the font first; after that the parameter is moved from, and the glyphs must
// come from m_font.
CFontProgramTrueType::CFontProgramTrueType(TTF::CTTF font)
    : CSfntProgram(std::move(font)), m_glyphs(m_font.GetGlyphs()) {}

// Fills the names in three layers, each overwriting the one before: ".notdef", the names of the
// characters in the cmap, and the names in the "post" table. When several codes lead to one glyph,
// the last mapping with a known name wins.
std::vector<std::string> CFontProgramTrueType::GetGlyphNames() const {
    std::vector<std::string> names(GetGlyphCount(), ".notdef");
    const TTF::CCMap cmap = GetCMap();
    if (const auto* subtable = cmap.Select(false)) {
        for (const TTF::CMapping& mapping : subtable->mappings) {
            // Larger codes would lose their high bits in the cast to char16_t and get the name of
            // another character.
            if (mapping.glyph >= names.size() || mapping.code > 0xFFFF) continue;
            std::string_view name;
            if (subtable->Is(1, 0))
                name = GetMacOsRomanName(static_cast<std::uint8_t>(mapping.code));
            else
                name = GetGlyphName(static_cast<char16_t>(mapping.code));
            if (!name.empty()) names[mapping.glyph] = name;
        }
    }
    const std::vector<std::string> ownNames = TTF::CPost::Read(m_font.GetTable("post")).names;
    // The two tables may disagree about the number of glyphs, so the shorter list ends the loop.
    for (std::size_t i = 0; i < ownNames.size() && i < names.size(); ++i) {
        if (!ownNames[i].empty()) names[i] = ownNames[i];
    }
    return names;
}

// Turns the symbol lookup around: for each glyph the code that shows it, or 0xFFFF if none does.
// Codes are tried upwards, so a glyph with several codes keeps the highest. The result is empty
// without a fitting subtable.
std::vector<std::uint16_t> CFontProgramTrueType::GetGlyphCodes() const {
    const TTF::CCMap cmap = GetCMap();
    const auto* subtable = cmap.Select(true);
    if (!subtable) return {};
    std::vector<std::uint16_t> codes(GetGlyphCount(), 0xFFFF);
    for (std::uint16_t code = 0; code < kCodes; ++code) {
        const std::uint16_t glyph = FindSymbol(*subtable, code);
        if (glyph != 0 && glyph < codes.size()) codes[glyph] = code;
    }
    return codes;
}

// Names the glyph that each code shows. A (1, 0) subtable is asked for the code directly; for
// others the code's WinAnsi name is the way to the glyph. Codes without a glyph get their name in
// the standard encoding.
std::vector<std::string> CFontProgramTrueType::GetEncoding() const {
    const TTF::CCMap cmap = GetCMap();
    const auto* subtable = cmap.Select(false);
    if (!subtable) return {};
    const std::vector<std::string> names = GetGlyphNames();
    std::vector<std::string> encoding;
    for (std::size_t i = 0; i < kCodes; ++i) {
        const auto code = static_cast<std::uint8_t>(i);
        const std::string_view standard = GetGlyphName(GlyphEncoding::Standard, code);
        const std::string_view winAnsi = GetGlyphName(GlyphEncoding::WinAnsi, code);
        const std::uint16_t glyph =
            subtable->Is(1, 0) ? subtable->GetGlyph(code) : FindNamedGlyph(*subtable, code, winAnsi);
        encoding.emplace_back(glyph != 0 && glyph < names.size() ? std::string_view(names[glyph]) : standard);
    }
    return encoding;
}

// Codes that show nothing stay 0, as do all of them when no subtable fits.
std::array<std::uint16_t, 256> CFontProgramTrueType::GetEncodedGlyphs() const {
    std::array<std::uint16_t, kCodes> glyphs{};
    const TTF::CCMap cmap = GetCMap();
    if (const auto* subtable = cmap.Select(false))
        for (std::uint32_t code = 0; code < kCodes; ++code)
            glyphs[code] = subtable->Is(3, 0) ? FindSymbol(*subtable, code) : subtable->GetGlyph(code);
    return glyphs;
}

// Without names the codes are glyph numbers, as GetCodeGlyphMap takes them, so there are as many
// as glyphs.
std::size_t CFontProgramTrueType::GetCodeCount(std::span<const std::string_view> names) const {
    return names.empty() ? GetGlyphCount() : kCodes;
}

// Without names each code is its own glyph number. Otherwise up to three ways are tried until one
// gives a glyph other than 0: the symbol ranges for symbolic fonts, the name through the cmap, and
// the name in the "post" table. Codes that find nothing keep kNoGlyph.
std::vector<std::uint16_t>
CFontProgramTrueType::GetCodeGlyphMap(std::size_t codes, bool isSymbolic,
                                      std::span<const std::string_view> names) const {
    const std::uint16_t count = GetGlyphCount();
    std::vector<std::uint16_t> map(codes, kNoGlyph);
    if (names.empty()) {
        for (std::size_t code = 0; code < codes && code < count; ++code)
            map[code] = static_cast<std::uint16_t>(code);
        return map;
    }
    const TTF::CCMap cmap = GetCMap();
    const auto* subtable = cmap.Select(isSymbolic);
    // Names in the font itself are the last resort of viewers too.
    std::unordered_map<std::string, std::uint16_t> ownNames;
    std::vector<std::string> post = TTF::CPost::Read(m_font.GetTable("post")).names;
    // When two glyphs have the same name, try_emplace keeps the first.
    for (std::size_t glyph = 0; glyph < post.size() && glyph < count; ++glyph)
        ownNames.try_emplace(std::move(post[glyph]), static_cast<std::uint16_t>(glyph));

    for (std::size_t code = 0; code < codes && code < kCodes; ++code) {
        const std::string_view name = code < names.size() ? names[code] : std::string_view();
        std::uint16_t glyph = 0;
        if (subtable && isSymbolic) glyph = FindSymbol(*subtable, static_cast<std::uint32_t>(code));
        if (subtable && glyph == 0 && !name.empty())
            glyph = FindNamedGlyph(*subtable, static_cast<std::uint32_t>(code), name);
        if (glyph == 0 && !name.empty()) {
            const auto found = ownNames.find(std::string(name));
            if (found != ownNames.end()) glyph = found->second;
        }
        // Glyph 0 is let through only for a code that is named ".notdef"; for other names it means
        // that the search failed.
        if ((glyph != 0 && glyph < count) || name == ".notdef") map[code] = glyph;
    }
    return map;
}

bool CFontProgramTrueType::DrawGlyph(std::uint16_t glyph, PS::CGlyphSink& sink) const {
    return TTF::DrawGlyph(m_glyphs, glyph, sink);
}

// Scales font units to an em of 1: with 2048 units per em the factor is 1/2048. A head table that
// gives 0 leads to a matrix of zeros instead of a division by zero.
std::array<double, 6> CFontProgramTrueType::GetFontMatrix() const {
    const auto unitsPerEm = TTF::CHead::Read(m_font.GetTable("head")).unitsPerEm;
    const double scale = unitsPerEm == 0 ? 0 : 1.0 / unitsPerEm;
    return {scale, 0, 0, scale, 0, 0};
}

// Marks the glyphs that used composite glyphs are built from, at any depth. If 5 is used and
// consists of 3 and 7, and 7 contains 9, then 3, 7 and 9 become used. False when the use isn't
// known or a glyph can't be read; marks made until then stay.
bool CFontProgramTrueType::AddComponentGlyphs() {
    std::vector<bool>& used = GetUsedGlyphs();
    if (used.empty()) return false;
    used[0] = true;
    std::vector<std::size_t> open;
    for (std::size_t glyph = 0; glyph < used.size(); ++glyph) {
        if (used[glyph]) open.push_back(glyph);
    }
    while (!open.empty()) {
        const auto components = TTF::ReadComponents(m_glyphs[open.back()]);
        open.pop_back();
        // Viewers may get further with it than we do.
        if (!components) return false;
        for (const TTF::CComponent& component : *components) {
            // Skipping glyphs that are marked already also ends the loop when composites refer to
            // each other in a circle.
            if (component.glyph >= used.size() || used[component.glyph]) continue;
            used[component.glyph] = true;
            open.push_back(component.glyph);
        }
    }
    return true;
}

// Empties unused glyphs and cuts off those after the last used one. With 6 glyphs of which 0 and 3
// are used, 4 remain, and 1 and 2 are empty. Components are kept only if they are marked.
bool CFontProgramTrueType::Subset(unsigned /*use*/) {
    const std::size_t count = m_usedGlyphs.size();
    if (count == 0) return false;
    // This also stops the search for the last used glyph below, which would otherwise run past the
    // beginning.
    m_usedGlyphs[0] = true;
    std::size_t newCount = count;
    while (!m_usedGlyphs[newCount - 1]) --newCount;
    std::vector<std::uint16_t> numbers(count, kNoGlyph);
    std::vector<TTF::TBytes> glyphs(newCount);
    for (std::size_t glyph = 0; glyph < newCount; ++glyph) {
        if (!m_usedGlyphs[glyph]) continue;
        numbers[glyph] = static_cast<std::uint16_t>(glyph);
        glyphs[glyph] = m_glyphs[glyph];
    }
    RenumberGlyphs(numbers);
    SetGlyphs(glyphs);
    m_usedGlyphs.resize(newCount);
    return true;
}

void CFontProgramTrueType::SetGlyphs(std::span<const TTF::TBytes> glyphs) {
    m_font.SetGlyphs(glyphs);
    m_glyphs = m_font.GetGlyphs();
}

// Nothing in this program changes unless the result is Merged.
MergeResult CFontProgramTrueType::Merge(const CFontProgram& program, unsigned use) {
    const auto* other = dynamic_cast<const CFontProgramTrueType*>(&program);
    if (!other || !HasSameFrame(*other)) return MergeResult::Refused;
    CTrueTypeMerger merger({m_font, m_glyphs, m_usedGlyphs},
                           {other->m_font, other->m_glyphs, other->m_usedGlyphs});
    // Composite fonts select glyphs by number, so with such a use the merger mustn't move any.
    const MergeResult result = merger.Compare(use & kUsedByComposite);
    if (result != MergeResult::Merged) return result;
    // The merger only refers to m_font and m_glyphs, so the glyphs are fetched before either
    // changes.
    const auto glyphs = merger.GetGlyphs();
    MergeTables(other->m_font, merger.GetSources(), merger.GetOtherNumbers());
    SetGlyphs(std::vector<TTF::TBytes>(glyphs.begin(), glyphs.end()));
    // Empty flags mean that the use isn't known, and this has to remain so.
    if (!m_usedGlyphs.empty()) m_usedGlyphs = merger.GetUsedGlyphs();
    return result;
}

std::optional<CEmbeddedProgram> CFontProgramTrueType::Write() const {
    CEmbeddedProgram program;
    program.data = m_font.Write();
    program.lengths = {program.data.size()};
    return program;
}

} // namespace PDF
