#include "fonts/programs/fontprogram.h"

namespace PDF {
namespace {

// Notes whether anything is drawn but single points.
class CInkDetector final : public PS::CGlyphSink {
public:
    void MoveTo(BSE::CPoint to) override { m_pen = to; }
    void LineTo(BSE::CPoint to) override { Draw(to); }
    void CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) override {
        for (const BSE::CPoint point : {control1, control2, to}) Draw(point);
    }
    void Compose(int /*base*/, int /*accent*/, BSE::CPoint /*offset*/) override { m_hasInk = true; }
    [[nodiscard]] bool HasInk() const { return m_hasInk; }

private:
    void Draw(BSE::CPoint to) { m_hasInk |= to.x != m_pen.x || to.y != m_pen.y; }

    BSE::CPoint m_pen;
    bool m_hasInk = false;
};

} // namespace

bool CFontProgram::HasOutline(std::uint16_t glyph) const {
    CInkDetector detector;
    return DrawGlyph(glyph, detector) && detector.HasInk();
}

std::vector<bool>& CFontProgram::GetUsedGlyphs() {
    if (m_usedGlyphs.empty()) m_usedGlyphs.resize(GetGlyphCount());
    return m_usedGlyphs;
}

std::u16string CFontProgram::GetSubsetTag() const {
    // FNV-1a over what tells the glyphs apart: their numbers may have changed.
    std::uint32_t hash = 0x811C9DC5;
    for (std::size_t glyph = 0; glyph < m_usedGlyphs.size(); ++glyph) {
        if (!m_usedGlyphs[glyph]) continue;
        for (const char byte : GetGlyphId(static_cast<std::uint16_t>(glyph)) + ' ')
            hash = (hash ^ static_cast<std::uint8_t>(byte)) * 0x01000193;
    }
    std::u16string tag;
    for (int i = 0; i < 6; ++i, hash /= 26) tag += static_cast<char16_t>(u'A' + hash % 26);
    return tag;
}

} // namespace PDF
