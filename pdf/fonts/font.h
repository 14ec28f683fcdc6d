// Fonts (ISO 32000-1, 9.5 to 9.7) as readers of content need them: how long the codes are, how wide the
// glyphs.
#pragma once

#include "pdf/core/object.h"
#include "pdf/fonts/encoding.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace PDF {

// Belongs to the cache that made it; two pointers are equal when they mean the same font of one document.
class CFont {
public:
    explicit CFont(const CObjectPtr& dictionary);

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    // Type 0 fonts: their encoding is a CMap.
    [[nodiscard]] bool IsComposite() const { return m_isComposite; }
    [[nodiscard]] bool IsVertical() const { return m_encoding && m_encoding->IsVertical(); }
    [[nodiscard]] bool HasEncoding() const { return m_hasEncoding; }
    // From glyph units to text space: 0.001, or what a Type 3 font says.
    [[nodiscard]] double GetGlyphScale() const { return m_glyphScale; }

    // The code that a non-empty text begins with. Never longer than the text.
    [[nodiscard]] CCharacterCode ReadCode(std::string_view text) const;
    // In glyph units. The vertical one is negative: text runs down.
    [[nodiscard]] double GetWidth(CCharacterCode code) const;
    [[nodiscard]] double GetVerticalWidth() const { return m_verticalWidth; }

private:
    void ReadSimpleFont();
    void ReadCompositeFont();
    void ReadCIDWidths(const CObjectPtr& widths);

    CObjectPtr m_object;
    bool m_isComposite = false;
    bool m_hasEncoding = false;
    std::unique_ptr<CEncoding> m_encoding; // composite fonts
    double m_glyphScale = 0.001;
    double m_defaultWidth = 0;
    double m_verticalWidth = -1000;
    std::array<float, 256> m_widths{};                       // simple fonts
    std::unordered_map<std::uint32_t, double> m_widthsByCID; // composite fonts
};

// The fonts of one document, each made once. Clear it before the document's file closes.
class CFontCache {
public:
    // Null when the object is no dictionary.
    [[nodiscard]] const CFont* Get(const CObjectPtr& dictionary);
    // Helvetica, in place of a font that can't be found.
    [[nodiscard]] const CFont* GetFallback();
    void Clear() {
        m_fonts.clear();
        m_fallback.reset();
    }

private:
    std::unordered_map<const CObject*, std::unique_ptr<CFont>> m_fonts;
    std::unique_ptr<CFont> m_fallback;
};

} // namespace PDF
