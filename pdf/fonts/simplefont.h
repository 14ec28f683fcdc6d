/*
 * Declares the fonts whose codes are single bytes, with a table of 256 widths and an encoding that
 * are filled in on demand, by const methods too.
 */
#pragma once

#include "pdf/fonts/font.h"

#include <array>

namespace PDF {

// Type 1, TrueType and Type 3 fonts (ISO 32000-1, 9.6).
class CSimpleFont final : public CFont {
public:
    CSimpleFont(CSharedParts& shared, const CObjectPtr& dictionary, CFontDescriptor* descriptor,
                FontType type);

    [[nodiscard]] FontType GetType() const override { return m_type; }
    [[nodiscard]] const CEncoding* GetEncoding() const override;
    [[nodiscard]] double GetGlyphScale() const override { return m_glyphScale; }
    [[nodiscard]] double GetWidth(std::uint32_t code) const override;
    // The table itself, not a copy: what is written here GetWidth returns afterwards, while the
    // dictionary stays as it is.
    [[nodiscard]] std::span<double> GetWidths() override;
    [[nodiscard]] std::uint32_t GetCodeCount() const override { return kCodes; }

private:
    static constexpr std::uint32_t kCodes = 256;

    [[nodiscard]] double FindSpaceWidth() const override;
    [[nodiscard]] std::vector<std::uint16_t> MakeGlyphMap(const CFontProgram& program,
                                                          std::uint32_t codes) const override;
    [[nodiscard]] CEncodingFont DescribeForEncoding(const CObjectPtr& encoding) const;
    void LoadWidths() const;
    void ReadWidths(const CObjectPtr& widths) const;
    void UseStandardWidths(const CStandardFont& font) const;

    FontType m_type;
    // Type 3 fonts replace it by the first number of their FontMatrix, or by 1 without a matrix.
    double m_glyphScale = 0.001;
    mutable std::shared_ptr<const CEncoding> m_encoding;
    // Set before the reading starts, so that a font without widths is examined only once.
    mutable bool m_areWidthsLoaded = false;
    mutable std::array<double, kCodes> m_widths{};
};

} // namespace PDF
