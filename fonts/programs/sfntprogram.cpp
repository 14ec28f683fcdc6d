/*
 * Reads and rewrites the tables that fonts in the sfnt container share, whatever kind of outlines
 * they have. A change reads a table into a structure, alters it and sets it again in m_font, so
 * fields that aren't touched survive. Renumbering and merging take the metrics and names out
 * first, under the old count of glyphs, and put them back after the new count is set. MergeTables
 * pairs the subtables of characters by position, which is why HasSameFrame must have agreed
 * before. The outlines themselves aren't touched by either.
 */
#include "fonts/programs/sfntprogram.h"

#include "base/trace.h"
#include "common/byteorder.h"
#include "fonts/formats/glyphnames.h"

#include <algorithm>
#include <cmath>

namespace PDF {
namespace {

constexpr std::size_t kOldestOS2 = 68; // bytes up to the last character
// A table below this size has no complete header, and GetMetrics passes over it.
constexpr std::size_t kPostHeader = 32;

// With 2048 units to the em, 1024 becomes 500. Zero units, as from a damaged header, give 0
// instead of a division by zero.
double Scale(double value, std::uint16_t unitsPerEm) {
    return unitsPerEm == 0 ? 0 : value * 1000 / unitsPerEm;
}

// The subtable that says best which characters the glyphs show.
const TTF::CCMapSubtable* FindUnicodeSubtable(const TTF::CCMap& cmap) {
    // The order is full Unicode, its first 65536 characters, symbols, then Macintosh; the first
    // one present wins. Only without any of them does the general choice decide.
    for (const auto& [platform, encoding] :
         {std::pair<std::uint16_t, std::uint16_t>{3, 10}, {3, 1}, {3, 0}, {1, 0}}) {
        if (const auto* subtable = cmap.Find(platform, encoding)) return subtable;
    }
    return cmap.Select(false);
}

// The character of a code in that subtable; 0 when it has none that fits 16 bits.
char16_t GetCharacter(const TTF::CCMapSubtable& subtable, std::uint32_t code) {
    // Outside the Macintosh platform a code is taken for the character itself, so a symbol font
    // may give private characters such as 0xF041.
    if (subtable.platformID != TTF::CNameRecord::kMacintosh)
        return code > 0xFFFF ? u'\0' : static_cast<char16_t>(code);
    if (code > 0xFF) return 0;
    // The way leads through the glyph name: 0x8E is eacute, which gives U+00E9.
    return static_cast<char16_t>(GetGlyphCharacter(GetMacOsRomanName(static_cast<std::uint8_t>(code))));
}

// The range spans the supplementary CJK radicals and the Kangxi radicals.
bool IsRadical(char16_t character) {
    return character >= u'\u2E80' && character < u'\u2FE0';
}

// Gives either nothing or exactly one name for each glyph, so a list that isn't empty can be
// indexed by any glyph number.
std::vector<std::string> GetNames(const TTF::CTTF& font) {
    std::vector<std::string> names = TTF::CPost::Read(font.GetTable("post")).names;
    if (!names.empty()) names.resize(font.GetGlyphCount());
    return names;
}

// Readers set memory aside by these, and refuse glyphs that go beyond them.
void RaiseLimits(TTF::CTTF& font, const TTF::CTTF& other) {
    // Takes the larger value of each limit, so that the glyphs of both fonts stay within it. The
    // number of glyphs isn't among them, as SetGlyphCount takes care of it.
    TTF::CMaxp maxp = TTF::CMaxp::Read(font.GetTable("maxp"));
    const TTF::CMaxp otherMaxp = TTF::CMaxp::Read(other.GetTable("maxp"));
    for (const auto limit :
         {&TTF::CMaxp::maxPoints, &TTF::CMaxp::maxContours, &TTF::CMaxp::maxCompositePoints,
          &TTF::CMaxp::maxCompositeContours, &TTF::CMaxp::maxZones, &TTF::CMaxp::maxTwilightPoints,
          &TTF::CMaxp::maxStorage, &TTF::CMaxp::maxFunctionDefs, &TTF::CMaxp::maxInstructionDefs,
          &TTF::CMaxp::maxStackElements, &TTF::CMaxp::maxSizeOfInstructions,
          &TTF::CMaxp::maxComponentElements, &TTF::CMaxp::maxComponentDepth})
        maxp.*limit = std::max(maxp.*limit, otherMaxp.*limit);
    font.SetTable("maxp", maxp.Write());
}

// Reads the table before writing it, so that the italic angle and the pitch stay.
void SetNames(TTF::CTTF& font, std::vector<std::string> names) {
    TTF::CPost post = TTF::CPost::Read(font.GetTable("post"));
    post.names = std::move(names);
    font.SetTable("post", post.Write());
}

} // namespace

// Halves go up: 2.5 gives 3 and -2.5 gives -2. The value is clamped before the cast, which is
// undefined for one out of range; 40000 gives 32767.
std::int16_t RoundToUnits(double value) {
    return static_cast<std::int16_t>(std::clamp(std::floor(value + 0.5), -32768.0, 32767.0));
}

// Falls back on the full name when there is no PostScript name. Without its spaces "Times New
// Roman" becomes "TimesNewRoman".
std::u16string CSfntProgram::GetFontName() const {
    const TTF::CFontNames names = TTF::CName::Read(m_font.GetTable("name")).GetFontNames();
    std::u16string name = names.postScriptName.empty() ? names.fullName : names.postScriptName;
    std::erase(name, u' ');
    return name;
}

// The headers give the first values, and OS/2 and post refine them where they are long enough. All
// lengths are scaled to 1000 units to the em.
CFontMetrics CSfntProgram::GetMetrics() const {
    const auto head = TTF::CHead::Read(m_font.GetTable("head"));
    const auto hhea = TTF::CHhea::Read(m_font.GetTable("hhea"));
    const auto scale = [&head](double value) { return Scale(value, head.unitsPerEm); };
    CFontMetrics metrics;
    metrics.box = {scale(head.xMin), scale(head.yMin), scale(head.xMax), scale(head.yMax)};
    metrics.ascent = scale(hhea.ascender);
    metrics.descent = scale(hhea.descender);
    metrics.leading = scale(hhea.lineGap);
    metrics.weight = head.macStyle & TTF::CHead::kBold ? 700 : 400;
    if (head.macStyle & TTF::CHead::kItalic) metrics.flags |= kItalic;
    if (m_font.GetTable("OS/2").size() >= kOldestOS2) {
        const auto os2 = TTF::COS2::Read(m_font.GetTable("OS/2"));
        // Replaces the weight guessed from the style bits, which knows only 400 and 700.
        metrics.weight = os2.usWeightClass;
        metrics.capHeight = scale(os2.sCapHeight);
        metrics.xHeight = scale(os2.sxHeight);
        // The high byte is the class and the low one the subclass, so 0x0805 is class 8, sans
        // serif. Classes below it count as having serifs, and 10 is for scripts.
        const int familyClass = os2.sFamilyClass >> 8;
        if (familyClass < 8) metrics.flags |= kSerif;
        if (familyClass == 10) metrics.flags |= kScript;
    }
    if (m_font.GetTable("post").size() >= kPostHeader) {
        const auto post = TTF::CPost::Read(m_font.GetTable("post"));
        // The angle is a fixed-point number with 16 bits of fraction: -786432 means -12 degrees.
        metrics.italicAngle = post.italicAngle / 65536.0;
        if (post.isFixedPitch != 0) metrics.flags |= kFixedPitch;
        if (post.italicAngle != 0) metrics.flags |= kItalic;
    }
    const TTF::CCMap cmap = GetCMap();
    // A Unicode subtable for Windows always makes the font nonsymbolic. Without it, a symbol
    // subtable makes it symbolic, and so does the lack of any subtable that can be selected.
    const bool isSymbolic = !cmap.Find(3, 1) && (cmap.Find(3, 0) || !cmap.Select(false));
    metrics.flags |= isSymbolic ? kSymbolic : kNonsymbolic;
    return metrics;
}

// The position in the result is the glyph number.
std::vector<double> CSfntProgram::GetWidths() const {
    const auto unitsPerEm = TTF::CHead::Read(m_font.GetTable("head")).unitsPerEm;
    std::vector<double> widths;
    for (const TTF::CGlyphMetrics& metrics : m_font.GetHorizontalMetrics())
        widths.push_back(Scale(metrics.advance, unitsPerEm));
    return widths;
}

// Turns the map from codes to glyphs around. Glyphs that no character reaches keep 0, and the
// result is empty when there is no subtable to ask.
std::vector<char16_t> CSfntProgram::GetUnicodes() const {
    const TTF::CCMap cmap = GetCMap();
    const auto* subtable = FindUnicodeSubtable(cmap);
    if (!subtable) return {};
    std::vector<char16_t> unicodes(GetGlyphCount());
    for (const TTF::CMapping& mapping : subtable->mappings) {
        // Of several characters the lowest counts. Control characters often share a glyph with others, and
        // radicals with the ideographs that people write.
        if (mapping.code < 32 || mapping.glyph >= unicodes.size()) continue;
        // The first character found stays unless it is a radical. A glyph reached from U+2F00 and
        // U+4E00 first gets the radical, then the ideograph, which is kept.
        if (unicodes[mapping.glyph] != 0 && !IsRadical(unicodes[mapping.glyph])) continue;
        unicodes[mapping.glyph] = GetCharacter(*subtable, mapping.code);
    }
    return unicodes;
}

std::vector<CCharacterRange> CSfntProgram::GetCharacterRanges() const {
    return ListCharacterRanges(GetCMap(), GetGlyphCount());
}

// Joins neighbouring characters whose glyphs are neighbours too. If U+0041, U+0042 and U+0043 lead
// to glyphs 5, 6 and 9, the result is one range from U+0041 to U+0042 at glyph 5 and another for
// U+0043 at glyph 9.
std::vector<CCharacterRange> ListCharacterRanges(const TTF::CCMap& cmap, std::uint16_t glyphCount) {
    const auto* subtable = FindUnicodeSubtable(cmap);
    std::vector<CCharacterRange> ranges;
    if (!subtable) return ranges;
    for (const TTF::CMapping& mapping : subtable->mappings) {
        const char16_t character = GetCharacter(*subtable, mapping.code);
        // Codes without a character are left out, as are glyphs that the font doesn't have.
        if (character == 0 || mapping.glyph >= glyphCount) continue;
        if (!ranges.empty()) {
            CCharacterRange& last = ranges.back();
            // The glyph must lie as far from the first glyph of the range as the character does
            // from its first character.
            if (character == last.last + 1 && mapping.glyph == last.glyph + (character - last.first)) {
                last.last = character;
                continue;
            }
        }
        ranges.push_back({character, character, mapping.glyph});
    }
    // The codes of a Macintosh subtable aren't in the order of their characters, so the ranges may
    // come out unsorted.
    std::ranges::stable_sort(ranges, {}, &CCharacterRange::first);
    return ranges;
}

// Builds a new table of names and drops the old one entirely. The given name serves as family,
// full and PostScript name alike, so the font answers to it under each of them.
void CSfntProgram::SetFontName(std::u16string_view name) {
    const std::u16string text(name);
    TTF::CName names;
    names.AddWindowsName(0, u"This is a font which is temporarily installed. Do not use!");
    names.AddWindowsName(1, text);
    names.AddWindowsName(2, u"Regular");
    names.AddWindowsName(3, u"PDF:" + text + u":001.000");
    names.AddWindowsName(4, text);
    names.AddWindowsName(5, u"Version 1.0");
    names.AddWindowsName(6, text);
    const TTF::CCMap cmap = GetCMap();
    const auto windows =
        std::ranges::find(cmap.subtables, TTF::CNameRecord::kWindows, &TTF::CCMapSubtable::platformID);
    // The records take the encoding of the first Windows subtable of characters, so that both
    // tables agree on whether this is a symbol font. Without such a subtable they get 0.
    for (TTF::CNameRecord& record : names.records)
        record.encodingID = windows == cmap.subtables.end() ? std::uint16_t{0} : windows->encodingID;
    m_font.SetTable("name", names.Write());
}

// Drops what the given kinds of use don't need: first whole tables, then subtables of characters,
// then names that belong to none of the subtables kept.
void CSfntProgram::Optimize(unsigned use) {
    // Viewers of PDF files lay out no text and show no instance of a variable font but its default.
    static constexpr std::string_view kNeeded[] = {"CFF ", "OS/2", "VORG", "cmap", "cvt ", "fpgm",
                                                   "glyf", "head", "hhea", "hmtx", "loca", "maxp",
                                                   "name", "post", "prep", "vhea", "vmtx"};
    std::vector<std::string> unneeded;
    // Tags are collected first and removed afterwards, so the list isn't changed while it is
    // walked.
    for (const std::string_view tag : m_font.GetTags()) {
        // The binary search needs kNeeded sorted by bytes, with capitals before small letters. A
        // tag added out of order could be missed and its table removed.
        if (!std::ranges::binary_search(kNeeded, tag)) unneeded.emplace_back(tag);
    }
    for (const std::string& tag : unneeded) m_font.RemoveTable(tag);
    // Widths that depend on the size stood in the tables that are gone.
    auto head = TTF::CHead::Read(m_font.GetTable("head"));
    head.flags &= static_cast<std::uint16_t>(~0x10u);
    m_font.SetTable("head", head.Write());

    if (!(use & (kUsedBySimple | kUsedBySymbolic))) {
        // Composite fonts select glyphs by number.
        const TTF::CCMap cmap = GetCMap();
        // The characters are no longer needed to find glyphs, but one subtable stays when text is
        // to be read from the font.
        const auto* characters = use & kUsedForText ? FindUnicodeSubtable(cmap) : nullptr;
        if (characters)
            m_font.SetCMap({{*characters}});
        else
            m_font.RemoveTable("cmap");
        m_font.RemoveTable("name");
        // SetNames writes the table in any case, so it is called only when there are names to
        // drop.
        if (!GetNames(m_font).empty()) SetNames(m_font, {});
        return;
    }
    TTF::CCMap cmap = GetCMap();
    // These pointers lead into cmap.subtables and are compared by address below. The vector must
    // not grow or be reordered in between.
    const auto* simple = use & kUsedBySimple ? cmap.Select(false) : nullptr;
    const auto* symbolic = use & kUsedBySymbolic ? cmap.Select(true) : nullptr;
    // Where readers disagree, one of them prefers the table of the Macintosh to any other.
    const auto* macintosh = simple && symbolic ? cmap.Find(1, 0) : nullptr;
    // In compact programs it is the second one, whichever that is.
    const bool keepsAll = symbolic && GetOutlineFormat() == OutlineFormat::CFF;
    TTF::CCMap kept;
    for (TTF::CCMapSubtable& subtable : cmap.subtables) {
        if (keepsAll || &subtable == simple || &subtable == symbolic || &subtable == macintosh)
            kept.subtables.push_back(std::move(subtable));
    }
    if (kept.subtables.empty()) return; // viewers may understand what we don't
    // Moving subtables out doesn't shrink the old vector, so the two sizes still tell whether any
    // was dropped. If none was, the table isn't written again.
    if (kept.subtables.size() != cmap.subtables.size()) m_font.SetCMap(kept);
    TTF::CName names = TTF::CName::Read(m_font.GetTable("name"));
    // A name stays if its platform still has a subtable and its number is from 1 to 6; for Windows
    // it must be in English as well.
    std::erase_if(names.records, [&kept](const TTF::CNameRecord& record) {
        const bool hasPlatform =
            std::ranges::any_of(kept.subtables, [&record](const TTF::CCMapSubtable& subtable) {
                return subtable.platformID == record.platformID;
            });
        return !hasPlatform || record.nameID < 1 || record.nameID > 6 ||
               (record.platformID == TTF::CNameRecord::kWindows &&
                record.languageID != TTF::CNameRecord::kWindowsEnglish);
    });
    if (names.records.empty())
        m_font.RemoveTable("name");
    else
        m_font.SetTable("name", names.Write());
}

bool CSfntProgram::HasCMap(std::uint16_t platform, std::uint16_t encoding) const {
    return GetCMap().Find(platform, encoding) != nullptr;
}

// Covers the instructions, the units and the kinds of subtables. HasSameFrame compares these too,
// so fonts that differ in them couldn't be merged anyway.
void CSfntProgram::AddToDigest(BSE::CHashFunction& hash) const {
    const auto addNumber = [&hash](std::uint64_t number) {
        // Eight bytes in a fixed order make the digest independent of the machine.
        std::array<std::uint8_t, 8> bytes{};
        common::StoreLittleEndian(bytes.data(), number);
        hash.Update(bytes.data(), bytes.size());
    };
    for (const char* tag : {"fpgm", "prep", "cvt "}) {
        const TTF::TBytes table = m_font.GetTable(tag);
        // The size marks where one table ends, so bytes can't pass from one to the next unnoticed.
        // A missing table still adds its 0.
        addNumber(table.size());
        if (!table.empty()) hash.Update(table.data(), table.size());
    }
    addNumber(TTF::CHead::Read(m_font.GetTable("head")).unitsPerEm);
    const TTF::CCMap cmap = GetCMap();
    addNumber(cmap.subtables.size());
    // Platform and encoding share one number: 3 and 10 give 0x3000A.
    for (const TTF::CCMapSubtable& subtable : cmap.subtables)
        addNumber(std::uint64_t{subtable.platformID} << 16 | subtable.encodingID);
}

// Checks what must agree before glyphs can move between the fonts, and traces the first
// difference.
bool CSfntProgram::HasSameFrame(const CSfntProgram& other) const {
    const auto explain = [](std::string_view what) {
        BSE::Trace(BSE::TraceSeverity::Detail, "PDF Font Program",
                   "Aborting TTF merge because of different %s.", what);
        return false;
    };
    // Glyphs call the functions of fpgm and read the values of cvt, so the same glyph could look
    // different under other tables.
    for (const char* tag : {"fpgm", "prep", "cvt "}) {
        if (!std::ranges::equal(m_font.GetTable(tag), other.m_font.GetTable(tag)))
            return explain("instructions");
    }
    const auto getUnits = [](const TTF::CTTF& font) {
        return TTF::CHead::Read(font.GetTable("head")).unitsPerEm;
    };
    if (getUnits(m_font) != getUnits(other.m_font)) return explain("units");
    // Only the presence of vertical metrics counts here, not their values.
    if (m_font.GetTable("vmtx").empty() != other.m_font.GetTable("vmtx").empty())
        return explain("vertical metrics");
    // A subtable that isn't understood prevents the merge even when both fonts have it, since its
    // mappings couldn't be combined.
    const auto isSameKind = [](const TTF::CCMapSubtable& a, const TTF::CCMapSubtable& b) {
        return a.Is(b.platformID, b.encodingID) && a.IsUnderstood() && b.IsUnderstood();
    };
    // The subtables must agree in number and order, because MergeTables joins those at the same
    // position.
    return std::ranges::equal(GetCMap().subtables, other.GetCMap().subtables, isSameKind) ||
           explain("cmap tables");
}

// The list is indexed by the old number and holds the new one, or kNoGlyph for a glyph that goes.
// It must cover all glyphs for which the font has metrics or names.
void CSfntProgram::RenumberGlyphs(std::span<const std::uint16_t> newNumbers) {
    std::size_t count = 0;
    // The new count is the highest new number plus one: 0, kNoGlyph, 1 gives 2.
    for (const std::uint16_t number : newNumbers) {
        if (number != kNoGlyph) count = std::max<std::size_t>(count, number + 1u);
    }
    // Moves each entry to its new place. With the numbers 0, kNoGlyph, 1 a list of A, B, C becomes
    // A, C. A place that no glyph takes keeps an empty value.
    const auto renumber = [&](const auto& from) {
        std::remove_cvref_t<decltype(from)> to(count);
        for (std::size_t i = 0; i < from.size(); ++i) {
            if (newNumbers[i] != kNoGlyph) to[newNumbers[i]] = from[i];
        }
        return to;
    };
    const auto horizontal = renumber(m_font.GetHorizontalMetrics());
    const auto vertical = renumber(m_font.GetVerticalMetrics());
    const auto names = GetNames(m_font);
    if (!names.empty()) SetNames(m_font, renumber(names));
    TTF::CCMap cmap = GetCMap();
    for (TTF::CCMapSubtable& subtable : cmap.subtables) {
        // The condition also writes the new number into the mapping, so one pass both renumbers
        // and drops.
        std::erase_if(subtable.mappings, [&](TTF::CMapping& mapping) {
            const std::uint16_t number =
                mapping.glyph < newNumbers.size() ? newNumbers[mapping.glyph] : kNoGlyph;
            mapping.glyph = number;
            return number == kNoGlyph;
        });
    }
    // A font without this table isn't given one.
    if (!m_font.GetTable("cmap").empty()) m_font.SetCMap(cmap);
    m_font.SetGlyphCount(static_cast<std::uint16_t>(count));
    m_font.SetHorizontalMetrics(horizontal);
    if (!m_font.GetTable("vmtx").empty()) m_font.SetVerticalMetrics(vertical);
}

// The sources say for each merged glyph which font it comes from, and otherNumbers translates the
// other font's glyphs for its characters. Both have to come from the same plan.
void CSfntProgram::MergeTables(const TTF::CTTF& other, std::span<const CGlyphSource> sources,
                               std::span<const std::uint16_t> otherNumbers) {
    // An entry that its font lacks stays empty. This way fonts with and without glyph names can be
    // merged.
    const auto merge = [&sources](const auto& own, const auto& others) {
        std::remove_cvref_t<decltype(own)> merged(sources.size());
        for (std::size_t i = 0; i < sources.size(); ++i) {
            const auto& from = sources[i].isOther ? others : own;
            if (sources[i].glyph < from.size()) merged[i] = from[sources[i].glyph];
        }
        return merged;
    };
    const auto horizontal = merge(m_font.GetHorizontalMetrics(), other.GetHorizontalMetrics());
    const auto vertical = merge(m_font.GetVerticalMetrics(), other.GetVerticalMetrics());
    const auto names = merge(GetNames(m_font), GetNames(other));
    // When neither font has names, the table post is left as it was.
    if (std::ranges::any_of(names, [](const std::string& name) { return !name.empty(); }))
        SetNames(m_font, names);

    TTF::CCMap cmap = GetCMap();
    const TTF::CCMap otherCMap = TTF::CCMap::Read(other.GetTable("cmap"));
    for (std::size_t i = 0; i < cmap.subtables.size() && i < otherCMap.subtables.size(); ++i) {
        std::vector<TTF::CMapping>& mappings = cmap.subtables[i].mappings;
        for (TTF::CMapping mapping : otherCMap.subtables[i].mappings) {
            // Characters whose glyph didn't get into the merged program are dropped.
            if (mapping.glyph >= otherNumbers.size() || otherNumbers[mapping.glyph] == kNoGlyph) continue;
            mapping.glyph = otherNumbers[mapping.glyph];
            mappings.push_back(mapping);
        }
        // Where both know a code, this font's glyph stays: it is the same one.
        TTF::SortMappings(mappings);
    }
    if (!m_font.GetTable("cmap").empty()) m_font.SetCMap(cmap);

    auto head = TTF::CHead::Read(m_font.GetTable("head"));
    const auto otherHead = TTF::CHead::Read(other.GetTable("head"));
    // The merged box encloses both: minima for the lower left corner and maxima for the upper
    // right one.
    head.xMin = std::min(head.xMin, otherHead.xMin);
    head.yMin = std::min(head.yMin, otherHead.yMin);
    head.xMax = std::max(head.xMax, otherHead.xMax);
    head.yMax = std::max(head.yMax, otherHead.yMax);
    m_font.SetTable("head", head.Write());
    auto hhea = TTF::CHhea::Read(m_font.GetTable("hhea"));
    const auto otherHhea = TTF::CHhea::Read(other.GetTable("hhea"));
    // These values are extremes over all glyphs, so the wider of the two holds for the merged font
    // without measuring any glyph again.
    hhea.advanceWidthMax = std::max(hhea.advanceWidthMax, otherHhea.advanceWidthMax);
    hhea.minLeftSideBearing = std::min(hhea.minLeftSideBearing, otherHhea.minLeftSideBearing);
    hhea.minRightSideBearing = std::min(hhea.minRightSideBearing, otherHhea.minRightSideBearing);
    hhea.xMaxExtent = std::max(hhea.xMaxExtent, otherHhea.xMaxExtent);
    m_font.SetTable("hhea", hhea.Write());
    RaiseLimits(m_font, other);

    // The lists set below have one entry for each source, which is why the count has to be theirs.
    m_font.SetGlyphCount(static_cast<std::uint16_t>(sources.size()));
    m_font.SetHorizontalMetrics(horizontal);
    if (!m_font.GetTable("vmtx").empty()) m_font.SetVerticalMetrics(vertical);
}

} // namespace PDF
