/*
 * Recognizes the format of font data by its first four bytes and hands the data to the reader for
 * that format; failures are traced and give null. It also holds what programs of all formats
 * share: telling whether a glyph draws anything, recording the glyphs in use and deriving a subset
 * tag from them. These rely on the virtual methods for drawing, counting and identifying glyphs.
 */
#include "fonts/programs/fontprogram.h"

#include "base/trace.h"
#include "fonts/formats/bytereader.h"
#include "fonts/programs/cffprogram.h"
#include "fonts/programs/opentypeprogram.h"
#include "fonts/programs/truetypeprogram.h"
#include "fonts/programs/type1program.h"

namespace PDF {
namespace {

// Notes whether anything is drawn but single points.
class CInkDetector final : public PS::CGlyphSink {
public:
    void MoveTo(BSE::CPoint to) override { m_pen = to; }
    void LineTo(BSE::CPoint to) override { Draw(to); }
    void CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) override {
        // Control points count too: a curve that returns to its start may still enclose an area.
        for (const BSE::CPoint point : {control1, control2, to}) Draw(point);
    }
    // A composed glyph counts as drawn, without a look at its parts.
    void Compose(int /*base*/, int /*accent*/, BSE::CPoint /*offset*/) override { m_hasInk = true; }
    [[nodiscard]] bool HasInk() const { return m_hasInk; }

private:
    // The pen isn't moved along. Until ink is found all points have been equal to it, and
    // afterwards its place no longer matters.
    void Draw(BSE::CPoint to) { m_hasInk |= to.x != m_pen.x || to.y != m_pen.y; }

    BSE::CPoint m_pen;
    bool m_hasInk = false;
};

// What the first bytes of a font say about its format.
constexpr std::uint32_t kCollection = 0x74746366; // "ttcf"
constexpr std::uint32_t kSegment = 0x8001;        // of a .pfb file
constexpr std::uint32_t kComment = 0x2521;        // "%!"

// Two bytes of version, the length of the header and the size of offsets.
bool IsCFF(std::uint32_t start) {
    // The bytes 01 00 04 02 give a header of 4 bytes and offsets of 2. A .pfb segment whose length
    // begins with 04 02 would pass as well, so callers have to test for kSegment first.
    const std::uint32_t headerSize = start >> 8 & 0xFF;
    const std::uint32_t offsetSize = start & 0xFF;
    return headerSize >= 4 && headerSize <= 8 && offsetSize >= 1 && offsetSize <= 4;
}

} // namespace

std::unique_ptr<CFontProgram> CFontProgram::Create(std::span<const std::uint8_t> data,
                                                   std::u16string_view member, const PS::TSteps& steps) {
    const auto fail = [](std::string_view reason) {
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Font Program", reason);
        return std::unique_ptr<CFontProgram>();
    };
    std::size_t offset = 0;
    if (PS::CByteReader(data).ReadUInt32() == kCollection) {
        const std::vector<TTF::CMember> members = TTF::ReadCollection(data);
        if (members.empty()) return fail("Font program is invalid and could not be read.");
        const TTF::CMember* found = TTF::FindMember(members, member);
        // A name that isn't found falls back to the first font of the collection.
        offset = found ? found->offset : members.front().offset;
    }
    std::unique_ptr<CFontProgram> program;
    PS::CByteReader in(data, offset);
    const std::uint32_t version = in.ReadUInt32();
    if (version == TTF::kTrueTypeVersion || version == TTF::kAppleVersion) {
        // The reader gets the whole data along with the offset, because table offsets in a
        // collection count from the start of the file.
        program = CFontProgramTrueType::Read(data, offset);
    } else if (version == TTF::kOpenTypeVersion) {
        program = CFontProgramOpenType::Read(data, offset, steps);
    } else if (version >> 16 == kSegment || version >> 16 == kComment) {
        program = CFontProgramType1::Read(data, steps);
    } else if (IsCFF(version)) {
        program = CFontProgramCFF::Read(data, steps);
    } else {
        return fail("Font program is of unknown type.");
    }
    return program ? std::move(program) : fail("Font program is invalid and could not be read.");
}

std::optional<OutlineFormat> CFontProgram::FindOutlineFormat(std::span<const std::uint8_t> start) {
    // Four bytes are enough, so the caller needn't have loaded the font. A collection counts as
    // TrueType without a look at its members.
    const std::uint32_t version = PS::CByteReader(start).ReadUInt32();
    if (version == TTF::kTrueTypeVersion || version == TTF::kAppleVersion || version == kCollection)
        return OutlineFormat::TrueType;
    if (version >> 16 == kSegment || version >> 16 == kComment) return OutlineFormat::Type1;
    if (version == TTF::kOpenTypeVersion || IsCFF(version)) return OutlineFormat::CFF;
    return std::nullopt;
}

bool CFontProgram::HasOutline(std::uint16_t glyph) const {
    CInkDetector detector;
    // A glyph that can't be drawn counts as one without an outline.
    return DrawGlyph(glyph, detector) && detector.HasInk();
}

std::vector<bool>& CFontProgram::GetUsedGlyphs() {
    // Sized at the first request, with no glyph marked. Callers mark glyphs through the reference.
    if (m_usedGlyphs.empty()) m_usedGlyphs.resize(GetGlyphCount());
    return m_usedGlyphs;
}

std::u16string CFontProgram::GetSubsetTag() const {
    // FNV-1a over what tells the glyphs apart: their numbers may have changed.
    std::uint32_t hash = 0x811C9DC5;
    for (std::size_t glyph = 0; glyph < m_usedGlyphs.size(); ++glyph) {
        if (!m_usedGlyphs[glyph]) continue;
        // The space separates the identifiers: without it, "1" and "23" would hash like "12" and
        // "3".
        for (const char byte : GetGlyphId(static_cast<std::uint16_t>(glyph)) + ' ')
            hash = (hash ^ static_cast<std::uint8_t>(byte)) * 0x01000193;
    }
    std::u16string tag;
    // The remainders by 26 become letters, lowest digit first: a hash of 27 would give "BBAAAA".
    for (int i = 0; i < 6; ++i, hash /= 26) tag += static_cast<char16_t>(u'A' + hash % 26);
    return tag;
}

} // namespace PDF
