/*
 * Reads what a font with one-byte codes says about its encoding and widths, each on the first
 * request, and keeps it. Widths come from the dictionary's array; without one, fonts other than
 * Type 3 take them from a standard font by the glyph names of the encoding, so loading widths may
 * load the encoding too.
 */
#include "pdf/fonts/simplefont.h"

#include <algorithm>

namespace PDF {

CSimpleFont::CSimpleFont(CSharedParts& shared, const CObjectPtr& dictionary, CFontDescriptor* descriptor,
                         FontType type)
    : CFont(shared, dictionary, descriptor), m_type(type) {
    if (type != FontType::Type3) return;
    const CObjectPtr matrix = dictionary["FontMatrix"];
    // The scale takes widths to text space: with 0.01, a width of 50 is half the font size.
    m_glyphScale = matrix.IsArray() ? matrix[0].GetReal() : 1; // readers take the identity matrix
}

const CEncoding* CSimpleFont::GetEncoding() const {
    if (m_encoding) return m_encoding.get();
    const CObjectPtr encoding = GetObject()["Encoding"];
    const CEncodingFont font = DescribeForEncoding(encoding);
    // The name NULL counts as no entry, as in DescribeForEncoding; the built-in encoding also
    // steps in when the object yields none.
    if (!encoding.IsName("NULL")) m_encoding = CEncoding::CreateFromObject(encoding, font);
    if (!m_encoding) m_encoding = CEncoding::CreateBuiltIn(font);
    return m_encoding.get();
}

CEncodingFont CSimpleFont::DescribeForEncoding(const CObjectPtr& encoding) const {
    if (encoding.IsName() && !encoding.IsName("NULL")) return {};
    CEncodingFont font{
        .name = GetNameW(), .isTrueType = m_type == FontType::TrueType, .isSymbolic = IsSymbolic()};
    if (font.isTrueType || encoding["BaseEncoding"].IsName()) return font; // nobody will ask the program
    if (const CFontProgram* program = GetProgram()) font.programEncoding = program->GetEncoding();
    return font;
}

double CSimpleFont::GetWidth(std::uint32_t code) const {
    if (!m_areWidthsLoaded) LoadWidths();
    return m_widths[code & 0xFF];
}

std::span<double> CSimpleFont::GetWidths() {
    if (!m_areWidthsLoaded) LoadWidths();
    return m_widths;
}

void CSimpleFont::LoadWidths() const {
    m_areWidthsLoaded = true;
    const CObjectPtr widths = GetObject()["Widths"];
    if (widths.IsArray()) return ReadWidths(widths);
    if (m_type == FontType::Type3) return;
    // Codes whose glyph the standard font lacks keep the width of its space; with a substitute
    // they stay 0.
    if (const CStandardFont* standard = FindStandardFont(GetNameW())) {
        m_widths.fill(standard->GetWidth("space").value_or(0));
        UseStandardWidths(*standard);
    } else {
        UseStandardWidths(GetStandardFontSubstitute());
    }
}

void CSimpleFont::ReadWidths(const CObjectPtr& widths) const {
    m_widths.fill(GetDescriptor() ? GetDescriptor()->GetMissingWidth() : 0);
    const std::int64_t first = GetObject()["FirstChar"].GetInteger();
    const std::int64_t last = std::min(GetObject()["LastChar"].GetInteger(255), 255);
    // Elements count from FirstChar: if it is 32, code 65 takes element 33; if it is -2, code 0
    // takes element 2. A short array leaves the other codes at MissingWidth.
    for (std::int64_t code = std::max<std::int64_t>(first, 0);
         code <= last && code - first < widths.GetSize(); ++code)
        m_widths[static_cast<std::size_t>(code)] = widths[static_cast<int>(code - first)].GetReal();
}

void CSimpleFont::UseStandardWidths(const CStandardFont& font) const {
    const auto names = GetEncoding()->GetGlyphNames();
    for (std::size_t code = 0; code < names.size(); ++code)
        if (const auto width = font.GetWidth(names[code])) m_widths[code] = *width;
}

double CSimpleFont::FindSpaceWidth() const {
    if (const auto code = GetEncoding()->GetCodeOfGlyphName("space"))
        if (const double width = GetWidth(*code); width != 0) return width;
    // The average leaves out zeros: 0, 500 and 700 give 600.
    double sum = 0;
    int count = 0;
    for (const CObjectPtr& element : Elements(GetObject()["Widths"])) {
        const double width = element.GetReal();
        sum += width;
        count += width != 0;
    }
    if (sum != 0 && count != 0) return sum / count;
    if (const double width = GetDescriptor() ? GetDescriptor()->GetMissingWidth() : 0; width != 0)
        return width;
    const double width = HasFlag(kFixedPitch) ? 600 : 278;
    // Thousandths of the font size become glyph units: 278 stays 278 at a scale of 0.001 and is
    // 27.8 at 0.01. A scale of 0 can't be divided by.
    return m_glyphScale != 0 ? width * 0.001 / m_glyphScale : width;
}

std::vector<std::uint16_t> CSimpleFont::MakeGlyphMap(const CFontProgram& program, std::uint32_t codes) const {
    return program.GetCodeGlyphMap(codes, IsSymbolic(), GetNamesIn(program));
}

} // namespace PDF
