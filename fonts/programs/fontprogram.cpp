#include "fonts/programs/fontprogram.h"

#include "base/trace.h"
#include "fonts/formats/bytereader.h"
#include "fonts/programs/truetypeprogram.h"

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

constexpr std::uint32_t kCollection = 0x74746366; // "ttcf"

} // namespace

std::unique_ptr<CFontProgram> CFontProgram::Create(std::span<const std::uint8_t> data,
                                                   std::u16string_view member) {
    const auto fail = [](std::string_view reason) {
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Font Program", reason);
        return nullptr;
    };
    std::size_t offset = 0;
    if (PS::CByteReader(data).ReadUInt32() == kCollection) {
        const std::vector<TTF::CMember> members = TTF::ReadCollection(data);
        if (members.empty()) return fail("Font program is invalid and could not be read.");
        const TTF::CMember* found = TTF::FindMember(members, member);
        offset = found ? found->offset : members.front().offset;
    }
    switch (PS::CByteReader(data, offset).ReadUInt32()) {
    case TTF::kTrueTypeVersion:
    case TTF::kAppleVersion: {
        TTF::CTTF font;
        if (!font.Read(data, offset)) return fail("Font program is invalid and could not be read.");
        return std::make_unique<CFontProgramTrueType>(std::move(font));
    }
    default:
        return fail("Font program is of unknown type.");
    }
}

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
