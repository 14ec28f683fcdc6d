/*
 * Turns a program embedded in a document into a font file that can be installed, in one of two
 * ways. For OpenType and TrueType files the outlines are copied or built first, and the tables a
 * system asks for are then made from the program's metrics and the document font's codes. For Type
 * 1 files the glyphs are copied, converted from CFF or redrawn, in this order of preference, and
 * printer metrics are derived from the result. The given program isn't changed; the work happens
 * on a separate font. A step that can't express the program ends the whole with nothing.
 */
#include "fonts/programs/fontfile.h"

#include "common/checked.h"
#include "fonts/formats/pfm.h"
#include "fonts/formats/type1converter.h"
#include "fonts/formats/type1generator.h"
#include "fonts/programs/cffprogram.h"
#include "fonts/programs/documentcharacters.h"
#include "fonts/programs/opentypeprogram.h"
#include "fonts/programs/truetypebuilder.h"
#include "fonts/programs/type1program.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace PDF {
namespace {

// The outlines of a CFF program in the tables of an OpenType font.
bool BuildOpenTypeOutlines(const CFontProgram& program, TTF::CTTF& font) {
    const std::unique_ptr<CFontProgram> converted = program.ConvertToCFF();
    // The program writes itself when there was nothing to convert.
    const auto outlines = (converted ? *converted : program).Write();
    if (!outlines || program.GetOutlineFormat() == OutlineFormat::TrueType) return false;
    font.version = TTF::kOpenTypeVersion;
    font.SetTable("CFF ", outlines->data);
    // AddSystemTables reads "head" and "hhea" back from the font, so the headers have to be there
    // before it runs.
    AddHeaders(program, font);
    return true;
}

TTF::CCMap MakeCMap(const IDocumentFont& font) {
    // Symbolic fonts have no characters but codes, for which systems keep a place.
    const bool hasCodes = font.IsSymbolic() && !font.IsComposite();
    const std::vector<char16_t> characters = hasCodes ? std::vector<char16_t>() : AssignCharacters(font);
    TTF::CCMapSubtable subtable;
    subtable.platformID = TTF::CNameRecord::kWindows;
    // On the Windows platform, encoding 0 is for symbol fonts and 1 for Unicode characters of 16
    // bits.
    subtable.encodingID = hasCodes ? 0 : 1;
    const auto glyphs = font.GetGlyphMap();
    // The limit of 256 keeps symbolic codes within 0xF000 to 0xF0FF, where code 0x41 becomes
    // 0xF041.
    for (std::size_t code = 0; code < glyphs.size() && (!hasCodes || code < 256); ++code) {
        const std::uint32_t character =
            hasCodes ? 0xF000 + static_cast<std::uint32_t>(code) : characters[code];
        if (glyphs[code] != 0 && glyphs[code] != kNoGlyph && character != 0)
            subtable.mappings.push_back({character, glyphs[code]});
    }
    // The mappings were collected by code, while a "cmap" has to be ordered by character.
    TTF::SortMappings(subtable.mappings);
    TTF::CCMap cmap;
    cmap.subtables.push_back(std::move(subtable));
    return cmap;
}

// What a system wants to know of a font before it draws anything.
void AddSystemTables(TTF::CTTF& ttf, const CFontProgram& program, const IDocumentFont& font) {
    const CFontMetrics metrics = program.GetMetrics();
    const std::int16_t unitsPerEm =
        static_cast<std::int16_t>(TTF::CHead::Read(ttf.GetTable("head")).unitsPerEm);
    // Metrics come in thousandths of the em: an ascent of 750 is 1536 units in a font with 2048
    // units per em.
    const auto scale = [unitsPerEm](double value) { return RoundToUnits(value * unitsPerEm / 1000); };

    // Read, changed in one field and written back, so that the other fields keep their values.
    TTF::CHead head = TTF::CHead::Read(ttf.GetTable("head"));
    head.macStyle = static_cast<std::uint16_t>((metrics.weight >= 700 ? TTF::CHead::kBold : 0) |
                                               ((metrics.flags & kItalic) != 0 ? TTF::CHead::kItalic : 0));
    ttf.SetTable("head", head.Write());
    TTF::CHhea hhea = TTF::CHhea::Read(ttf.GetTable("hhea"));
    // The line has to hold the tallest glyph as well: with a yMax of 900 and a scaled ascent of
    // 750 this is 900. The descender goes the other way, to the lower of both values.
    hhea.ascender = std::max(head.yMax, scale(metrics.ascent));
    hhea.descender = std::min(head.yMin, scale(metrics.descent));
    hhea.lineGap = scale(100);
    ttf.SetTable("hhea", hhea.Write());

    TTF::COS2 os2;
    os2.usWeightClass = static_cast<std::uint16_t>(metrics.weight);
    // The high byte is the family class of the OpenType standard, 1 for old-style serifs and 8 for
    // sans serif.
    os2.sFamilyClass = (metrics.flags & kSerif) != 0 ? 0x0105 : 0x0805;
    os2.ySubscriptXSize = os2.ySubscriptYSize = os2.ySuperscriptXSize = os2.ySuperscriptYSize = scale(500);
    os2.ySuperscriptYOffset = scale(500);
    os2.yStrikeoutSize = scale(50);
    os2.yStrikeoutPosition = scale(225);
    // Derived from macStyle, because both fields state the style and have to agree.
    os2.fsSelection = static_cast<std::uint16_t>((head.macStyle & TTF::CHead::kItalic ? 0x01 : 0) |
                                                 (head.macStyle & TTF::CHead::kBold ? 0x20 : 0));
    // The regular bit excludes italic and bold, so it is set when neither is.
    if (os2.fsSelection == 0) os2.fsSelection = 0x40; // regular
    os2.sTypoAscender = hhea.ascender;
    os2.sTypoDescender = hhea.descender;
    os2.sTypoLineGap = hhea.lineGap;
    os2.usWinAscent = static_cast<std::uint16_t>(std::max<int>(hhea.ascender, 0));
    // Counted downwards as a positive number: a descender of -200 gives 200. One above the
    // baseline gives 0, as a negative value would wrap in an unsigned field.
    os2.usWinDescent = static_cast<std::uint16_t>(std::max<int>(-hhea.descender, 0));
    // An estimate of two thirds: an ascender of 900 gives 600.
    os2.sxHeight = static_cast<std::int16_t>(2 * hhea.ascender / 3);
    os2.sCapHeight = hhea.ascender;
    os2.usBreakChar = ' ';
    ttf.SetTable("OS/2", os2.Write());
    ttf.SetCMap(MakeCMap(font));

    TTF::CPost post;
    // Angles are fixed-point numbers with 16 bits of fraction: -12 degrees are stored as -786432.
    post.italicAngle = common::ToInt32(metrics.italicAngle * 65536);
    post.underlinePosition = scale(-100);
    post.underlineThickness = scale(50);
    post.isFixedPitch = (metrics.flags & kFixedPitch) != 0;
    ttf.SetTable("post", post.Write());

    const std::u16string name = program.GetFontName();
    TTF::CName names;
    names.AddWindowsName(0, u"This is a font which is temporarily installed. Do not use!");
    names.AddWindowsName(1, name);
    names.AddWindowsName(2, u"Regular");
    names.AddWindowsName(3, u"PDF:" + name + u":001.000");
    names.AddWindowsName(4, name);
    names.AddWindowsName(5, u"Version 1.0");
    names.AddWindowsName(6, name);
    ttf.SetTable("name", names.Write());
}

std::optional<CFontFileData> MakeSfnt(const CFontProgram& program, const IDocumentFont& font,
                                      bool keepsOutlines) {
    TTF::CTTF ttf;
    const auto* sfnt = dynamic_cast<const CSfntProgram*>(&program);
    const bool isTrueType = program.GetOutlineFormat() == OutlineFormat::TrueType;
    // CFF outlines inside an OpenType font are copied when outlines are to be kept. When TrueType
    // is asked for they go to the branch below, which builds new ones.
    if (sfnt != nullptr && (keepsOutlines || isTrueType)) {
        ttf = sfnt->GetFont();
    } else if (!(keepsOutlines ? BuildOpenTypeOutlines(program, ttf) : BuildTrueTypeOutlines(program, ttf))) {
        return std::nullopt;
    }
    // Runs for copied fonts too, so their own "cmap", "name", "OS/2" and "post" give way to tables
    // that fit the document.
    AddSystemTables(ttf, program, font);
    return CFontFileData{ttf.Write(), {}};
}

// Draws the glyphs that the font's names select, for programs that have no Type 1 glyphs or names of their
// own.
bool BuildType1Outlines(const CFontProgram& program, const IDocumentFont& font, PFB::CPFB& to) {
    // A composite font has no list of glyph names for 256 codes, and Type 1 glyphs are found by
    // name.
    if (font.IsComposite()) return false;
    const auto names = font.GetGlyphNames();
    const auto map = font.GetGlyphMap();
    const std::vector<double> widths = program.GetWidths();
    to.fontMatrix = program.GetFontMatrix();
    // Written as a negation so that NaN is refused along with zero and negative values, before the
    // division below.
    if (!(to.fontMatrix[0] > 0)) return false;
    const double unitsPerEm = 1 / to.fontMatrix[0];
    const auto add = [&](std::string_view name, std::uint16_t glyph) {
        // Not every program states the width while it draws.
        class CSink final : public PS::CGlyphSink {
        public:
            explicit CSink(PFB::CType1CharStringGenerator& to) : m_to(to) {}
            void MoveTo(BSE::CPoint to) override { m_to.MoveTo(to); }
            void LineTo(BSE::CPoint to) override { m_to.LineTo(to); }
            void CurveTo(BSE::CPoint a, BSE::CPoint b, BSE::CPoint to) override { m_to.CurveTo(a, b, to); }
            void ClosePath() override { m_to.ClosePath(); }

        private:
            PFB::CType1CharStringGenerator& m_to;
        };
        PFB::CType1CharStringGenerator generator;
        // The width has to be known before drawing, since a Type 1 charstring begins with it. A
        // width of 500 at 2048 units per em gives 1024.
        generator.SetWidth(glyph < widths.size() ? std::floor(widths[glyph] * unitsPerEm / 1000 + 0.5) : 0);
        CSink sink(generator);
        if (!program.DrawGlyph(glyph, sink)) return false;
        to.glyphs.push_back({std::string(name), generator.Finish()});
        return true;
    };
    // Comes first, so that it is glyph 0 of the new font as well.
    if (!add(PS::kNotDefined, 0)) return false;
    for (std::size_t code = 0; code < std::min<std::size_t>({256, names.size(), map.size()}); ++code) {
        const std::string_view name = names[code];
        if (map[code] == 0 || map[code] == kNoGlyph || name.empty() || name == PS::kNotDefined) continue;
        to.encoding[code] = name;
        // A name that several codes share is drawn once, for the first of them; the encoding still
        // refers all of them to it.
        if (to.FindGlyph(name) == nullptr && !add(name, map[code])) return false;
    }
    const CFontMetrics metrics = program.GetMetrics();
    to.fontBBox = {metrics.box.x1, metrics.box.y1, metrics.box.x2, metrics.box.y2};
    for (double& edge : to.fontBBox) edge = std::floor(edge * unitsPerEm / 1000 + 0.5);
    to.weight = metrics.weight >= 700 ? "Bold" : "Regular";
    to.italicAngle = metrics.italicAngle;
    to.isFixedPitch = (metrics.flags & kFixedPitch) != 0;
    to.forceBold = (metrics.flags & kForceBold) != 0;
    return true;
}

std::vector<std::uint8_t> MakePrinterMetrics(const CFontProgram& program, const PFB::CPFB& font) {
    // Widths and codes are taken from the finished Type 1 font, whose glyphs may be numbered
    // differently from those of the program. The general metrics come from the program.
    const CFontProgramType1 type1(font);
    const CFontMetrics metrics = program.GetMetrics();
    const std::vector<double> widths = type1.GetWidths();
    const std::vector<std::uint16_t> map = type1.GetCodeGlyphMap(256, false, {});
    PFM::CPFM pfm;
    pfm.faceName = pfm.postScriptName = font.fontName;
    pfm.firstCharacter = 0;
    pfm.ascent = common::ToInt32(metrics.ascent);
    pfm.internalLeading = pfm.externalLeading = 0;
    pfm.italic = common::ToInt32(metrics.italicAngle);
    pfm.pitchAndFamily = pfm.italic != 0 ? 1 : 0;
    pfm.capHeight = common::ToInt32(metrics.capHeight);
    pfm.xHeight = common::ToInt32(metrics.xHeight);
    // The average and the maximum below need at least one width. The sum starts with 0.0 to be
    // added up as a double; a plain 0 would cut off fractions at each step.
    pfm.averageWidth = common::ToInt32(std::accumulate(widths.begin(), widths.end(), 0.0) / widths.size());
    pfm.maximumWidth = common::ToInt32(*std::ranges::max_element(widths));
    // Codes that have no glyph get the width of glyph 0, which is what would be shown for them.
    for (std::size_t code = 0; code < map.size(); ++code)
        pfm.widths[code] = common::ToInt32(widths[map[code] == kNoGlyph ? 0 : map[code]] + 0.5);
    std::vector<std::uint8_t> bytes;
    pfm.Write(bytes);
    return bytes;
}

std::optional<CFontFileData> MakeType1(const CFontProgram& program, const IDocumentFont& font) {
    PFB::CPFB type1;
    if (const auto* own = dynamic_cast<const CFontProgramType1*>(&program)) {
        type1 = own->GetFont();
    } else {
        const auto* cff = dynamic_cast<const CFontProgramCFF*>(&program);
        const bool isConverted = cff != nullptr && CFF::ConvertToType1(cff->GetFont(), type1);
        // A conversion that failed may have left parts of the font behind, so drawing starts with
        // an empty one.
        if (!isConverted && !BuildType1Outlines(program, font, type1 = PFB::CPFB())) return std::nullopt;
    }
    // Keeps visible ASCII characters alone, as a PostScript name can't contain spaces: "Größe 1"
    // becomes "Gre1".
    if (type1.fontName.empty())
        for (const char16_t c : program.GetFontName())
            if (c > ' ' && c < 0x7F) type1.fontName += static_cast<char>(c);
    CFontFileData file;
    PFB::TSectionLengths lengths;
    if (!type1.Write(file.data, true, lengths)) return std::nullopt;
    // Has to wait for the name above, which is copied into the metrics.
    file.metrics = MakePrinterMetrics(program, type1);
    return file;
}

} // namespace

std::optional<CFontFileData> MakeFontFile(const CFontProgram& program, const IDocumentFont& font,
                                          FontFileFormat format) {
    // Later steps take glyph 0 for granted.
    if (program.GetGlyphCount() == 0) return std::nullopt;
    if (format == FontFileFormat::Type1) return MakeType1(program, font);
    return MakeSfnt(program, font, format == FontFileFormat::OpenType);
}

} // namespace PDF
