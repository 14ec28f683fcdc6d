/*
 * Cuts the width lists and glyph tables of fonts down to the codes in use, and writes out the
 * widths of standard fonts that list none. The marks of used codes go in, and FindSpan turns them
 * into the range that a list has to cover. DropUnusedCodes rewrites simple fonts one by one, but
 * gathers the marks of all composite fonts over a CID font before it rewrites that one. The used
 * codes have to be marked before any of this.
 */
#include "optimizer/fontwidths.h"

#include "common/byteorder.h"
#include "optimizer/datasize.h"
#include "optimizer/fontmarks.h"
#include "pdf/core/file.h"
#include "pdf/fonts/widthobjects.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <string>

namespace PDF {
namespace {

// In thousandths of the font's size; producers round differently.
constexpr double kSameWidth = 2;

// Those in arrays within it as well.
int CountNumbers(const CObjectPtr& array) {
    // Brackets don't count: [3 [500 600] 7 9 400] gives 1 + 2 + 1 + 1 + 1 = 6.
    int count = 0;
    for (const CObjectPtr& element : Elements(array)) count += element.IsNumber() ? 1 : element.GetSize();
    return count;
}

// Whoever edits the document may need the other codes of a whole font.
bool IsFinished(const CFont& font) {
    // False without a font file too, so such fonts keep their lists.
    const CFontFile* file = font.GetFontFile();
    return file && (file->marks & (kMustStayWhole | kUntouchable)) == 0 && font.IsSubset() &&
           !font.AreAllCodesUsed();
}

// From the first to the last code that is marked.
struct CSpan {
    std::size_t first = 0;
    std::size_t end = 0;
};
// The end lies one behind the last mark: marks at 1 and 3 of five codes give 1 and 4. Without a
// mark both are the size of the list, not 0.
CSpan FindSpan(const std::vector<bool>& used) {
    const auto first = std::ranges::find(used, true);
    auto end = used.end();
    while (end != first && !end[-1]) --end;
    return {static_cast<std::size_t>(first - used.begin()), static_cast<std::size_t>(end - used.begin())};
}

void DropUnusedSimpleWidths(CFont& font) {
    const std::vector<bool> used = GetCodesWithWidths(font);
    const auto [first, end] = FindSpan(used);
    const auto size = static_cast<std::size_t>(font.GetObject()["Widths"].GetSize());
    // A span longer than the present array would make it grow, and without a mark there is nothing
    // to list.
    if (first == end || end - first > size) return;
    // This doesn't move the span that WriteSimpleWidths finds again: a space whose width isn't 0
    // is marked already, so it keeps its width.
    for (std::size_t code = first; code < end; ++code)
        if (!used[code]) font.GetWidths()[code] = 0;
    WriteSimpleWidths(font);
}

void DropUnusedGlyphs(CFont& font, const std::vector<bool>& used) {
    constexpr std::size_t most = 2 * 0x10000;
    const CObjectPtr table = font.GetObject()["CIDToGIDMap"];
    const BSE::CByteStreamPtr data = table.GetDecodedStream();
    std::vector<unsigned char> numbers;
    if (!data || !data->ReadToEnd(numbers, most + 1)) return;
    // CIDs that aren't used keep glyph 0, whatever the old table had for them.
    std::vector<std::uint16_t> glyphs(FindSpan(used).end);
    if (2 * glyphs.size() > numbers.size()) return; // readers disagree about what lies behind its end
    for (std::size_t cid = 0; cid < glyphs.size(); ++cid)
        if (used[cid]) glyphs[cid] = common::LoadBigEndian<std::uint16_t>(&numbers[2 * cid]);
    const CObjectPtr shorter = MakeGlyphTable(*table.GetFile(), glyphs, used);
    // A name replaces the table in any case, a stream only when it is smaller.
    if (!shorter.IsStream() || GetDataSize(shorter) < GetDataSize(table))
        font.SetEntry("CIDToGIDMap", shorter);
}

} // namespace

std::vector<bool> GetCodesWithWidths(CFont& font) {
    std::vector<bool> codes = font.GetUsedCodes();
    const std::size_t space = font.GetToUnicode()->GetCode(u' ').value_or(u' ');
    // A space without a width tells readers nothing, so it isn't worth a longer span.
    if (space < codes.size() && font.GetWidth(static_cast<std::uint32_t>(space)) != 0) codes[space] = true;
    return codes;
}

void WriteSimpleWidths(CFont& font) {
    const std::span<const double> widths = font.GetWidths();
    // LastChar is a code, not an end: with a space of some width at 32 and 65 to 67 shown, the
    // entries are 32 and 67, and the array has 36 widths.
    const auto [first, end] = FindSpan(GetCodesWithWidths(font));
    const CObjectPtr array = Make<CArrayObject>();
    for (std::size_t code = first; code < end; ++code) array.Add(MakeWidth(widths[code]));
    font.SetEntry("FirstChar", Make<CIntegerObject>(static_cast<std::int64_t>(first)));
    font.SetEntry("LastChar", Make<CIntegerObject>(static_cast<std::int64_t>(end) - 1));
    font.SetEntry("Widths", array);
}

bool HasWidthsOfProgram(CFont& font) {
    const CFontProgram* program = font.GetProgram();
    if (!program) return true;
    const std::vector<double> widths = program->GetWidths();
    const auto glyphs = font.GetGlyphMap();
    const auto encoded = program->GetEncodedGlyphs();
    for (std::uint32_t code = 0; code < glyphs.size(); ++code) {
        // The program's own encoding steps in for codes without a glyph. A glyph behind the end of
        // the program's widths can't be compared and doesn't count as different.
        const std::uint16_t glyph = glyphs[code] != kNoGlyph ? glyphs[code] : encoded[code];
        if (font.GetUsedCodes()[code] && glyph < widths.size() &&
            std::fabs(widths[glyph] - font.GetWidth(code)) > kSameWidth)
            return false;
    }
    return true;
}

bool ListStandardWidths(CFont& font) {
    if (font.IsComposite() || font.GetObject()["Widths"].IsArray() || !FindStandardFont(font.GetNameW()))
        return true;
    if (!HasWidthsOfProgram(font)) return false;
    const CObjectPtr widths = Make<CArrayObject>();
    // Unlike WriteSimpleWidths, this lists the codes that aren't used as well, so the first is 0.
    for (const double width : font.GetWidths()) widths.Add(MakeWidth(width));
    font.SetEntry("FirstChar", Make<CIntegerObject>(0));
    font.SetEntry("LastChar", Make<CIntegerObject>(widths.GetSize() - 1));
    font.SetEntry("Widths", widths);
    return true;
}

CObjectPtr ListCIDWidths(CFont& font, const std::vector<bool>& used, double usual) {
    std::vector<std::optional<double>> widths(FindSpan(used).end);
    for (std::size_t cid = 0; cid < widths.size(); ++cid) {
        if (!used[cid]) continue;
        const double width = font.GetWidth(static_cast<std::uint32_t>(cid));
        // What stays empty is left to the usual width, so that must be the DW the font ends up
        // with. If it is 1000 and CIDs 3 and 5 have 500 and 1000, only place 3 of six is filled.
        if (width != usual) widths[cid] = width;
    }
    return MakeCIDWidths(widths);
}

CObjectPtr MakeGlyphTable(CFile& file, std::span<const std::uint16_t> glyphs, const std::vector<bool>& used) {
    bool isIdentity = true;
    std::string table;
    for (std::size_t cid = 0; cid < glyphs.size(); ++cid) {
        // Only used CIDs decide, so the zeros of the others don't stand in the way of the name.
        isIdentity = isIdentity && (cid >= used.size() || !used[cid] || glyphs[cid] == cid);
        table += static_cast<char>(glyphs[cid] >> 8);
        table += static_cast<char>(glyphs[cid]);
    }
    return isIdentity ? CObjectPtr(Make<CNameObject>("Identity")) : file.NewStream(table);
}

void DropUnusedCodes(std::span<CFont* const> fonts) {
    // Several composite fonts may have one CID font. Nothing where all must stay.
    std::map<CFont*, std::optional<std::vector<bool>>> shared;
    for (CFont* font : fonts) {
        CFont* descendant = font->GetDescendant();
        if (!descendant) {
            if (IsFinished(*font)) DropUnusedSimpleWidths(*font);
            continue;
        }
        // Starts as an empty list for the first font. Later ones find what is there, even if it
        // was reset: one unfinished font is enough to keep the CID font as it is, wherever it
        // comes in the order.
        auto& used = shared.try_emplace(descendant, std::in_place).first->second;
        if (!IsFinished(*font)) used.reset();
        if (!used) continue;
        const std::vector<bool> codes = GetCodesWithWidths(*font);
        used->resize(std::max(used->size(), codes.size()));
        for (std::size_t code = 0; code < codes.size(); ++code)
            if (codes[code]) (*used)[code] = true;
    }
    for (const auto& [font, used] : shared) {
        if (!used) continue;
        const CObjectPtr widths = ListCIDWidths(*font, *used, font->GetObject()["DW"].GetReal(1000));
        // Runs can be grouped in several ways, so the new list may come out no shorter; then the
        // old one stays.
        if (CountNumbers(widths) < CountNumbers(font->GetObject()["W"])) font->SetEntry("W", widths);
        DropUnusedGlyphs(*font, *used);
    }
}

} // namespace PDF
