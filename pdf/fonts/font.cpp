#include "pdf/fonts/font.h"

#include <algorithm>
#include <string>

namespace PDF {
CFont::CFont(const CObjectPtr& dictionary)
    : m_object(dictionary), m_isComposite(dictionary["Subtype"].IsName("Type0")) {
    if (m_isComposite)
        ReadCompositeFont();
    else
        ReadSimpleFont();
}

void CFont::ReadSimpleFont() {
    m_hasEncoding = true; // that of the font program, if no other
    if (m_object["Subtype"].IsName("Type3")) m_glyphScale = m_object["FontMatrix"][0].GetReal(0.001);
    m_widths.fill(static_cast<float>(m_object["FontDescriptor"]["MissingWidth"].GetReal()));
    const std::int32_t first = m_object["FirstChar"].GetInteger();
    const CObjectPtr widths = m_object["Widths"];
    if (first < 0 || first > 255) return;
    for (int i = 0; i < std::min(widths.GetSize(), 256 - first); ++i)
        m_widths[first + i] = static_cast<float>(widths[i].GetReal());
}

void CFont::ReadCompositeFont() {
    const CObjectPtr encoding = m_object["Encoding"];
    m_hasEncoding = encoding != nullptr;
    m_encoding = CEncoding::CreateCMap(encoding);
    if (!m_encoding) m_encoding = CEncoding::CreateCMap(Make<CNameObject>("Identity-H"));
    const CObjectPtr descendant = m_object["DescendantFonts"][0];
    m_defaultWidth = descendant["DW"].GetReal(1000);
    m_verticalWidth = descendant["DW2"][1].GetReal(-1000);
    ReadCIDWidths(descendant["W"]);
}

// ISO 32000-1, 9.7.4.3: "first [widths]" or "first last width".
void CFont::ReadCIDWidths(const CObjectPtr& widths) {
    int left = 0x40000; // enough for every CID to be named a few times
    for (int i = 0; i + 1 < widths.GetSize() && left > 0;) {
        const std::int32_t first = widths[i].GetInteger();
        const CObjectPtr next = widths[i + 1];
        if (first < 0 || first > 0xFFFF) return;
        if (next.IsArray()) {
            for (int k = 0; k < std::min(next.GetSize(), 0x10000 - first); ++k, --left)
                m_widthsByCID[first + k] = next[k].GetReal();
            i += 2;
        } else {
            const double width = widths[i + 2].GetReal();
            for (std::int32_t cid = first; cid <= std::min(next.GetInteger(), 0xFFFF); ++cid, --left)
                m_widthsByCID[cid] = width;
            i += 3;
        }
    }
}

CCharacterCode CFont::ReadCode(std::string_view text) const {
    return m_encoding ? m_encoding->ReadCode(text) : CCharacterCode{static_cast<std::uint8_t>(text[0]), 1};
}

double CFont::GetWidth(CCharacterCode code) const {
    if (!m_isComposite) return m_widths[code.value & 0xFF];
    // Codes without a CID show the glyph of CID 0.
    const auto found = m_widthsByCID.find(m_encoding->GetCID(code).value_or(0));
    return found != m_widthsByCID.end() ? found->second : m_defaultWidth;
}

const CFont* CFontCache::Get(const CObjectPtr& dictionary) {
    // Asking what the object is would load it again.
    if (const auto known = m_fonts.find(dictionary.Get()); known != m_fonts.end()) return known->second.get();
    if (!dictionary.IsDictionary()) return nullptr;
    return m_fonts.emplace(dictionary.Get(), std::make_unique<CFont>(dictionary)).first->second.get();
}

const CFont* CFontCache::GetFallback() {
    if (!m_fallback) {
        const CObjectPtr dictionary = Make<CDictionaryObject>();
        dictionary.AddEntry("Type", Make<CNameObject>("Font"));
        dictionary.AddEntry("Subtype", Make<CNameObject>("Type1"));
        dictionary.AddEntry("BaseFont", Make<CNameObject>("Helvetica"));
        dictionary.AddEntry("Encoding", Make<CNameObject>("WinAnsiEncoding"));
        m_fallback = std::make_unique<CFont>(dictionary);
    }
    return m_fallback.get();
}

} // namespace PDF
