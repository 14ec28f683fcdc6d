#include "pdf/fonts/font.h"

#include <algorithm>
#include <string>

namespace PDF {
namespace {

// Predefined CMaps for encodings that mix one-byte codes with longer ones (ISO 32000-1, table 118).
bool MixesCodeLengths(std::string_view cmap) {
    constexpr std::string_view marks[] = {"RKSJ",  "EUC",  "GBK", "GBpc", "B5pc",
                                          "HKscs", "ETen", "UHC", "KSCpc"};
    return std::ranges::any_of(marks, [&](std::string_view mark) { return cmap.find(mark) != cmap.npos; });
}

// An embedded CMap says how long its codes are in its first code space range.
bool HasOneByteCodes(const CObjectPtr& cmap) {
    const BSE::CByteStreamPtr data = cmap.GetDecodedStream();
    std::vector<unsigned char> bytes(65536);
    if (!data.IsValid()) return false;
    bytes.resize(data->ReadAll(bytes.data(), bytes.size()));
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const std::size_t ranges = text.find("begincodespacerange");
    const std::size_t first = ranges != text.npos ? text.find('<', ranges) : text.npos;
    const std::size_t end = first != text.npos ? text.find('>', first) : text.npos;
    return end != text.npos && end - first <= 3;
}

} // namespace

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
    const std::string_view name = encoding.IsName() ? encoding.GetName() : encoding["CMapName"].GetName();
    m_hasEncoding = encoding != nullptr;
    m_isVertical = name == "V" || name.ends_with("-V") || encoding["WMode"].GetInteger() == 1;
    m_hasOneByteCodes = !encoding.IsName() && HasOneByteCodes(encoding);
    m_mixesCodeLengths = MixesCodeLengths(name);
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

CFont::CCode CFont::ReadCode(std::string_view text) const {
    const auto first = static_cast<unsigned char>(text[0]);
    if (!m_isComposite || m_hasOneByteCodes || (m_mixesCodeLengths && first <= 0x80)) return {first, 1};
    const auto second = text.size() > 1 ? static_cast<unsigned char>(text[1]) : 0;
    return {static_cast<std::uint32_t>(first << 8 | second), text.size() > 1 ? 2 : 1};
}

double CFont::GetWidth(std::uint32_t code) const {
    if (!m_isComposite) return m_widths[code & 0xFF];
    const auto found = m_widthsByCID.find(code);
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
