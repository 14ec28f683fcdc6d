/*
 * Changes a font that lies in memory: makes it CID-keyed, or takes out the subroutines that its
 * glyphs don't call. Both edits first run the glyph programs through CType2Parser and touch the
 * font only once all of them have parsed. Glyphs and subroutines are views, valid as long as the
 * shared storage holds their bytes.
 */
#include "fonts/formats/cff.h"

#include "fonts/formats/type2parser.h"

#include <algorithm>
#include <utility>

namespace CFF {

std::size_t CCFF::FindGlyph(std::string_view glyphName) const {
    const auto glyph = std::ranges::find(glyphs, glyphName, &CGlyph::name);
    return glyph == glyphs.end() ? 0 : static_cast<std::size_t>(glyph - glyphs.begin());
}

bool CCFF::MakeCIDKeyed() {
    if (IsCIDKeyed()) return true;
    class CSink final : public PS::CGlyphSink {
    public:
        void Compose(int, int, BSE::CPoint) override { isComposed = true; }
        bool isComposed = false;
    } sink;
    CType2Parser parser(*this);
    // This pass only looks, so a return of false leaves the font as it was. It must come before
    // the names are cleared.
    for (std::size_t i = 0; i < glyphs.size(); ++i)
        if (!parser.ParseGlyph(i, sink) || sink.isComposed) return false;

    for (std::size_t i = 0; i < glyphs.size(); ++i) {
        glyphs[i].cid = static_cast<std::uint16_t>(i);
        glyphs[i].name.clear();
    }
    encoding = {};
    // The new Top DICT keeps what describes the font, all that draws glyphs moves.
    fontDicts = {std::exchange(top, CDictionary())};
    CDictionary& dictionary = fontDicts[0];
    dictionary.fontName = name;
    using PS::FontValues;
    // By now top is a fresh dictionary, so each swap brings a text back and leaves the default in
    // the Font DICT.
    for (const auto text : {&FontValues::version, &FontValues::notice, &FontValues::copyright,
                            &FontValues::fullName, &FontValues::familyName, &FontValues::weight})
        std::swap(top.*text, dictionary.*text);
    std::swap(top.postScript, dictionary.postScript);
    top.fontBBox = dictionary.fontBBox;
    top.italicAngle = dictionary.italicAngle;
    top.isFixedPitch = dictionary.isFixedPitch;
    top.registry = "Adobe";
    top.ordering = "Identity";
    top.cidCount = static_cast<std::int32_t>(glyphs.size());
    return true;
}

void CCFF::DropUnusedSubrs() {
    std::unordered_set<const CData*> calls;
    CType2Parser parser(*this);
    parser.NoteCalls(calls);
    PS::CGlyphSink sink;
    for (std::size_t i = 0; i < glyphs.size(); ++i)
        if (!parser.ParseGlyph(i, sink)) return;

    for (CIndex* subrs : ListSubrs(*this)) {
        std::size_t count = 0;
        for (std::size_t i = 0; i < subrs->size(); ++i) {
            CData& subr = (*subrs)[i];
            if (calls.contains(&subr)) {
                count = i + 1;
            } else {
                subr = {};
            }
        }
        // With fewer than these all numbers would mean other subroutines.
        const std::size_t least = subrs->size() < 1240 ? 0 : subrs->size() < 33900 ? 1240 : 33900;
        // If number 500 is the last one called of 2000, count is 501 but 1240 stay, because the
        // bias added to call operands changes at 1240 and 33900. A list without calls can go
        // entirely.
        subrs->resize(count == 0 ? 0 : std::max(count, least));
    }
}

CData CCFF::Keep(std::vector<std::uint8_t> bytes) {
    // The view points into a vector of its own on the heap, which stays in place when m_storage
    // grows.
    m_storage.push_back(std::make_shared<const std::vector<std::uint8_t>>(std::move(bytes)));
    return *m_storage.back();
}

void CCFF::ShareStorage(const CCFF& other) {
    for (const auto& bytes : other.m_storage)
        if (std::ranges::find(m_storage, bytes) == m_storage.end()) m_storage.push_back(bytes);
}

} // namespace CFF
