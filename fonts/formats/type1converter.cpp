/*
 * Converts glyph by glyph: a parser of one charstring language calls a generator of the other, so
 * that what passes between them is widths, stems and outlines, not bytes. The encoding goes from
 * names to glyph numbers one way and back the other way. When a glyph fails, the target keeps what
 * was converted before it.
 */
#include "fonts/formats/type1converter.h"

#include "fonts/formats/type1generator.h"
#include "fonts/formats/type1parser.h"
#include "fonts/formats/type2generator.h"
#include "fonts/formats/type2parser.h"

#include <unordered_map>

namespace CFF {

namespace {

// The same for every font, so that subsets of one font can be merged.
constexpr double kUsualWidth = 600;

} // namespace

bool ConvertFromType1(const PFB::CPFB& from, CCFF& to) {
    if (!from.weights.empty()) return false;
    to = CCFF();
    to.steps = from.steps;
    to.name = !from.fontName.empty()   ? from.fontName
              : !from.fullName.empty() ? from.fullName
                                       : from.familyName;
    static_cast<PS::FontValues&>(to.top) = from;
    to.top.hasFontMatrix = from.fontMatrix != CDictionary().fontMatrix;
    // The generator below must be given the same two numbers, as glyph programs state their widths
    // relative to them.
    to.top.defaultWidthX = kUsualWidth;
    to.top.nominalWidthX = kUsualWidth;

    // The keys are views of the names in the source, which stays unchanged here.
    std::unordered_map<std::string_view, std::uint16_t> byName;
    PFB::CType1CharStringParser parser(from);
    for (const PFB::CGlyph& glyph : from.glyphs) {
        CCharStringGenerator generator(kUsualWidth, kUsualWidth);
        if (!parser.ParseGlyph(glyph.charstring, generator)) return false;
        auto program = generator.Finish();
        if (!program) return false;
        // The size before the glyph is added is its number. Of glyphs with the same name the first
        // is kept, as FindGlyph would choose.
        byName.emplace(glyph.name, static_cast<std::uint16_t>(to.glyphs.size()));
        to.glyphs.push_back({glyph.name, 0, 0, to.Keep(std::move(*program))});
    }
    for (std::size_t code = 0; code < to.encoding.size(); ++code) {
        const auto glyph = byName.find(from.encoding[code]);
        if (glyph != byName.end()) to.encoding[code] = glyph->second;
    }
    return true;
}

bool ConvertToType1(const CCFF& from, PFB::CPFB& to) {
    if (from.IsCIDKeyed()) return false;
    to = PFB::CPFB();
    to.steps = from.steps;
    to.fontName = from.name;
    static_cast<PS::FontValues&>(to) = from.top;

    CType2Parser parser(from);
    for (std::size_t i = 0; i < from.glyphs.size(); ++i) {
        PFB::CType1CharStringGenerator generator;
        if (!parser.ParseGlyph(i, generator)) return false;
        to.glyphs.push_back({from.glyphs[i].name, generator.Finish()});
    }
    for (std::size_t code = 0; code < from.encoding.size(); ++code) {
        const std::size_t glyph = from.encoding[code];
        // Glyph 0 is .notdef; its codes stay empty, which means that they select nothing.
        if (glyph != 0) to.encoding[code] = from.glyphs[glyph].name;
    }
    return true;
}

} // namespace CFF
