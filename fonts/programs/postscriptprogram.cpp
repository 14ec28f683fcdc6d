/*
 * Answers questions about fonts whose glyphs are PostScript charstrings and plans how two such
 * programs become one. The derived class supplies the font's values, names, charstrings and a
 * runner, and all results here are computed from these. Drawing and the search for components both
 * run charstrings into a sink, where a composed glyph reports its parts through Compose. For a
 * merge, PlanMerge only compares and assigns numbers, and MergeFlags needs the finished plan.
 * Where m_usedGlyphs is empty nothing was marked, and every glyph counts as used.
 */
#include "fonts/programs/postscriptprogram.h"

#include "base/encoding.h"
#include "base/trace.h"
#include "common/byteorder.h"
#include "common/checked.h"
#include "fonts/formats/glyphnames.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace PDF {
namespace {

// A charstring that begins with this operator ends before it draws, by which HasContent knows an
// empty glyph.
constexpr std::uint8_t kEndChar = 14;

// Passes on what a part of a composed glyph draws, moved to its place.
class CPartSink final : public PS::CGlyphSink {
public:
    // Both codes are codes of StandardEncoding, not glyph numbers. The offset moves the accent
    // alone; the base stays where it is.
    struct TComposition {
        int base = 0;
        int accent = 0;
        BSE::CPoint offset;
    };

    // The first run is that of the glyph itself, with no offset. The runs of its parts pass false,
    // which holds back their widths and masks.
    CPartSink(PS::CGlyphSink& to, BSE::CPoint offset, bool isFirst)
        : m_to(to), m_offset(offset), m_isFirst(isFirst) {}

    // A composed glyph has a width of its own; that of a part would replace it.
    void SetWidth(double width) override {
        if (m_isFirst) m_to.SetWidth(width);
    }
    // Stems must move with the outline they describe. Only the position changes, as the height is
    // a length.
    void HStem(double y, double height) override { m_to.HStem(y + m_offset.y, height); }
    void VStem(double x, double width) override { m_to.VStem(x + m_offset.x, width); }
    void EndStems() override { m_to.EndStems(); }
    // The bits of a mask count the stems of one charstring. Once the stems of several parts have
    // gone to the same sink, the mask of a part would pick the wrong ones.
    void HintMask(std::span<const std::uint8_t> mask) override {
        if (m_isFirst) m_to.HintMask(mask);
    }
    void MoveTo(BSE::CPoint to) override { m_to.MoveTo(Place(to)); }
    void LineTo(BSE::CPoint to) override { m_to.LineTo(Place(to)); }
    void CurveTo(BSE::CPoint control1, BSE::CPoint control2, BSE::CPoint to) override {
        m_to.CurveTo(Place(control1), Place(control2), Place(to));
    }
    // All six points move by the same offset, so the depth, a distance between them, stays valid.
    void Flex(const std::array<BSE::CPoint, 6>& points, double depth) override {
        std::array<BSE::CPoint, 6> placed;
        std::ranges::transform(points, placed.begin(), [this](BSE::CPoint point) { return Place(point); });
        m_to.Flex(placed, depth);
    }
    void ClosePath() override { m_to.ClosePath(); }
    // Kept back rather than passed on: DrawGlyph draws the parts itself, and the target gets only
    // plain outlines.
    void Compose(int base, int accent, BSE::CPoint offset) override {
        m_composition = {base, accent, offset};
    }

    [[nodiscard]] const std::optional<TComposition>& GetComposition() const { return m_composition; }

private:
    [[nodiscard]] BSE::CPoint Place(BSE::CPoint point) const {
        return {point.x + m_offset.x, point.y + m_offset.y};
    }

    // Not owned; the target has to outlive this sink.
    PS::CGlyphSink& m_to;
    BSE::CPoint m_offset;
    bool m_isFirst;
    std::optional<TComposition> m_composition;
};

// Lists of different lengths are never near, and two empty ones always are. With a tolerance of
// 0.01, 500 and 500.005 count as equal.
bool AreNear(std::span<const double> a, std::span<const double> b, double tolerance) {
    return std::ranges::equal(a, b,
                              [tolerance](double x, double y) { return std::fabs(x - y) <= tolerance; });
}

} // namespace

// Brings the font's own units to 1000 to the em by means of its matrix. With 0.0005 in the matrix,
// that is 2000 units to the em, the scale is 0.5 and a box top of 1500 becomes 750.
CFontMetrics CPostScriptProgram::GetMetrics() const {
    const PS::FontValues& font = GetFontValues();
    CFontMetrics metrics;
    // Only this exact word counts; any other weight, even a heavier one, gives 400.
    metrics.weight = font.weight == "Bold" ? 700 : 400;
    metrics.flags = IsCIDKeyed() ? kSymbolic : kNonsymbolic;
    if (font.isFixedPitch) metrics.flags |= kFixedPitch;
    if (font.italicAngle != 0) metrics.flags |= kItalic;
    if (font.forceBold) metrics.flags |= kForceBold;
    const std::array<double, 6> matrix = GetFontMatrix();
    const double scaleX = matrix[0] * 1000;
    const double scaleY = matrix[3] * 1000;
    metrics.box = {font.fontBBox[0] * scaleX, font.fontBBox[1] * scaleY, font.fontBBox[2] * scaleX,
                   font.fontBBox[3] * scaleY};
    metrics.italicAngle = font.italicAngle;
    // Zones come in pairs, the first one at the baseline; letters reach up to the bottom of the others.
    metrics.ascent = std::max(metrics.box.y2, 0.0);
    // Starting at 2 skips the baseline zone, and steps of two visit only the bottoms. Of -15, 0,
    // 450, 460, 700 and 715 it looks at 450 and 700, so a box that ends at 690 gives an ascent of
    // 700.
    for (std::size_t i = 2; i < font.blueValues.size(); i += 2)
        metrics.ascent = std::max(metrics.ascent, font.blueValues[i] * scaleY);
    // Zero as the limit keeps the descent from being positive when the whole box lies above the
    // baseline.
    metrics.descent = std::min(metrics.box.y1, 0.0);
    for (std::size_t i = 0; i < font.otherBlues.size(); i += 2)
        metrics.descent = std::min(metrics.descent, font.otherBlues[i] * scaleY);
    // A vertical stem is measured across, so its thickness takes the horizontal scale, and the
    // other way round below.
    metrics.stemV = font.stdVW * scaleX;
    metrics.stemH = font.stdHW * scaleY;
    return metrics;
}

std::vector<std::string> CPostScriptProgram::GetGlyphNames() const {
    if (IsCIDKeyed()) return {};
    std::vector<std::string> names;
    for (std::uint16_t glyph = 0; glyph < GetGlyphCount(); ++glyph) names.emplace_back(GetGlyphName(glyph));
    return names;
}

// The position in the result is the glyph number. Characters beyond 0xFFFF don't fit one unit and
// become 0, so that the following ones keep their places.
std::vector<char16_t> CPostScriptProgram::GetUnicodes() const {
    if (IsCIDKeyed()) return {};
    std::vector<char16_t> characters;
    for (std::uint16_t glyph = 0; glyph < GetGlyphCount(); ++glyph) {
        const char32_t character = GetGlyphCharacter(GetGlyphName(glyph));
        characters.push_back(character <= 0xFFFF ? static_cast<char16_t>(character) : u'\0');
    }
    return characters;
}

// Gives a name for each of the 256 codes; those that lead to glyph 0 get kNotDefined.
std::vector<std::string> CPostScriptProgram::GetEncoding() const {
    if (IsCIDKeyed()) return {};
    std::vector<std::string> names;
    for (const std::uint16_t glyph : GetEncodedGlyphs())
        names.emplace_back(glyph == 0 ? PS::kNotDefined : GetGlyphName(glyph));
    return names;
}

// Codes that find no glyph stay at kNoGlyph. Once there are names, the built-in encoding isn't
// asked, not even for codes whose name is unknown.
std::vector<std::uint16_t>
CPostScriptProgram::GetCodeGlyphMap(std::size_t codes, bool /*isSymbolic*/,
                                    std::span<const std::string_view> names) const {
    std::vector<std::uint16_t> map(codes, kNoGlyph);
    if (names.empty()) {
        const auto encoded = GetEncodedGlyphs();
        for (std::size_t code = 0; code < std::min(codes, encoded.size()); ++code)
            if (encoded[code] != 0) map[code] = encoded[code];
        return map;
    }
    // Since emplace never replaces an entry, kNotDefined always leads to glyph 0, and of several
    // glyphs with one name the lowest wins.
    std::unordered_map<std::string_view, std::uint16_t> byName{{PS::kNotDefined, std::uint16_t{0}}};
    for (std::uint16_t glyph = 0; glyph < GetGlyphCount(); ++glyph)
        byName.emplace(GetGlyphName(glyph), glyph);
    for (std::size_t code = 0; code < std::min(codes, names.size()); ++code) {
        // An empty name leaves the code without a glyph, while kNotDefined maps it to glyph 0.
        const auto glyph = names[code].empty() ? byName.end() : byName.find(names[code]);
        if (glyph != byName.end()) map[code] = glyph->second;
    }
    return map;
}

// Draws a composed glyph in up to three runs of the same runner, so they share its limit of time.
// When the result is false, the sink may already have received a part of the outline.
bool CPostScriptProgram::DrawGlyph(std::uint16_t glyph, PS::CGlyphSink& sink) const {
    if (glyph >= GetGlyphCount()) return false;
    const TRunGlyph run = MakeRunner();
    CPartSink whole(sink, {}, true);
    if (!run(glyph, whole)) return false;
    const auto& composition = whole.GetComposition();
    if (!composition) return true;
    for (const bool isAccent : {false, true}) {
        const int code = isAccent ? composition->accent : composition->base;
        CPartSink part(sink, isAccent ? composition->offset : BSE::CPoint(), false);
        // The range is tested before the cast, which would turn code 256 into 0.
        if (code < 0 || code > 255 || !run(FindStandardGlyph(static_cast<std::uint8_t>(code)), part) ||
            part.GetComposition()) // parts can't be composed themselves
            return false;
    }
    return true;
}

// Marks the parts of composed glyphs, which would otherwise be lost when unmarked glyphs are
// removed. On false the marks are as they were.
bool CPostScriptProgram::AddComponentGlyphs() {
    class CSink final : public PS::CGlyphSink {
    public:
        void Compose(int base, int accent, BSE::CPoint) override { codes = {base, accent}; }
        std::vector<int> codes;
    };
    if (m_usedGlyphs.empty()) return false;
    // A copy takes the new marks while the loop asks the old ones. Parts that are added need no
    // run of their own, because they can't be composed.
    std::vector<bool> used = m_usedGlyphs;
    used[0] = true;
    const TRunGlyph run = MakeRunner();
    for (std::size_t glyph = 0; glyph < m_usedGlyphs.size(); ++glyph) {
        if (!m_usedGlyphs[glyph]) continue;
        CSink sink;
        if (!run(static_cast<std::uint16_t>(glyph), sink)) return false;
        for (const int code : sink.codes)
            if (code >= 0 && code <= 255) used[FindStandardGlyph(static_cast<std::uint8_t>(code))] = true;
    }
    m_usedGlyphs = std::move(used);
    return true;
}

// False also when nothing was marked at all.
bool CPostScriptProgram::HasUnusedGlyphs() const {
    return std::ranges::find(m_usedGlyphs, false) != m_usedGlyphs.end();
}

// A glyph that was removed, or that never showed anything, may be replaced by a real one. The space is real.
bool CPostScriptProgram::HasContent(std::uint16_t glyph) const {
    // The test for an empty charstring has to come first, since the next one reads its first byte.
    const auto program = GetCharstring(glyph);
    return !program.empty() && (program[0] != kEndChar || GetGlyphName(glyph) == "space");
}

// This font's glyphs keep their numbers and new ones follow. If it has A and B as 1 and 2, and the
// other has B and C as 1 and 2, then B is found at 2 and C goes to 3: otherNumbers is 0, 2, 3 and
// there are four sources. Neither font is changed.
CPostScriptProgram::TMergePlan CPostScriptProgram::PlanMerge(const CPostScriptProgram& other,
                                                             unsigned use) const {
    TMergePlan plan;
    // A refused plan may be half filled; only its result means anything.
    const auto refuse = [&plan](std::string_view reason) {
        BSE::Trace(BSE::TraceSeverity::Detail, "PDF Font Program", "Aborting merge because of different %s.",
                   reason);
        plan.result = MergeResult::Refused;
        return plan;
    };
    std::unordered_map<std::string, std::uint16_t> byId;
    for (std::uint16_t glyph = 0; glyph < GetGlyphCount(); ++glyph) {
        plan.sources.push_back({false, glyph});
        // Glyph 0 takes no part in the comparison: the other font's glyph 0 becomes this one's,
        // whatever it draws.
        if (glyph != 0) byId.emplace(GetGlyphId(glyph), glyph);
    }
    std::vector<bool> isTaken;
    bool hasCommon = false;
    bool isChanged = false;
    plan.otherNumbers.assign(other.GetGlyphCount(), 0);
    for (std::uint16_t glyph = 1; glyph < other.GetGlyphCount(); ++glyph) {
        const auto [entry, isNew] =
            byId.emplace(other.GetGlyphId(glyph), static_cast<std::uint16_t>(plan.sources.size()));
        const std::uint16_t place = entry->second;
        plan.otherNumbers[glyph] = place;
        // Two glyphs of one name can be told apart only by the font that has them.
        if (isTaken.size() <= place) isTaken.resize(place + 1u);
        if (isTaken[place]) return refuse("glyph names");
        isTaken[place] = true;
        if (isNew) {
            // Keeps the count of glyphs within 16 bits; the highest number possible is 0xFFFE.
            if (plan.sources.size() == 0xFFFF) return refuse("glyphs: they are too many");
            plan.sources.push_back({true, glyph});
            isChanged = true;
        } else if (!other.HasContent(glyph)) {
            // The other font has nothing to show here, so this font's glyph stays. It isn't
            // counted as common.
            continue;
        } else if (!HasContent(place)) {
            // Only the source of the outline changes; the glyph keeps its number.
            plan.sources[place] = {true, glyph};
            isChanged = true;
        } else if (!std::ranges::equal(GetCharstring(place), other.GetCharstring(glyph)) ||
                   GetFontDict(place) != other.GetFontDict(glyph)) {
            // One number can't stand for two drawings. The font dictionary counts too, because the
            // same charstring may call other subroutines under another one.
            return refuse("char strings");
        } else {
            hasCommon = true;
        }
    }
    // Composite fonts select the glyphs of a font with names by their places.
    if ((use & kUsedByComposite) != 0 && !IsCIDKeyed())
        for (std::size_t glyph = 0; glyph < plan.otherNumbers.size(); ++glyph)
            if (plan.otherNumbers[glyph] != glyph) return refuse("glyph numbers");
    if ((use & kUsesBuiltInEncoding) != 0) {
        const auto mine = GetEncodedGlyphs();
        const auto others = other.GetEncodedGlyphs();
        for (std::size_t code = 0; code < mine.size(); ++code) {
            // Glyphs are compared by their numbers in the merged program. A code that only the
            // other font encodes is a change even if its glyph is known.
            if (others[code] == 0) continue;
            if (mine[code] != 0 && mine[code] != plan.otherNumbers[others[code]])
                return refuse("intrinsic encodings");
            isChanged |= mine[code] == 0;
        }
    }
    // Two programs that share no drawn glyph are refused, unless both consist of glyph 0 alone.
    const bool isEmpty = GetGlyphCount() == 1 && other.GetGlyphCount() == 1;
    if (!hasCommon && !isEmpty) return refuse("glyphs: none is common");
    plan.result = isChanged ? MergeResult::Merged : MergeResult::NothingToAdd;
    return plan;
}

// Without marks everything in this font is used already. Otherwise new glyphs start unmarked, and
// an other font without marks counts as using all of its glyphs.
void CPostScriptProgram::MergeFlags(const CPostScriptProgram& other, const TMergePlan& plan) {
    if (m_usedGlyphs.empty()) return;
    m_usedGlyphs.resize(plan.sources.size());
    for (std::size_t glyph = 0; glyph < plan.otherNumbers.size(); ++glyph)
        if (other.m_usedGlyphs.empty() || other.m_usedGlyphs[glyph])
            m_usedGlyphs[plan.otherNumbers[glyph]] = true;
}

// The order is left, bottom, right, top, so the first two take the minimum and the last two the
// maximum.
void CPostScriptProgram::MergeBoxes(PS::FontValues& to, const PS::FontValues& from) {
    for (const std::size_t i : {0, 1}) to.fontBBox[i] = std::min(to.fontBBox[i], from.fontBBox[i]);
    for (const std::size_t i : {2, 3}) to.fontBBox[i] = std::max(to.fontBBox[i], from.fontBBox[i]);
}

// Matrix entries are usually near 0.001, hence their far smaller tolerance.
bool CPostScriptProgram::HaveSameShapes(const PS::FontValues& a, const PS::FontValues& b) {
    return AreNear(a.fontMatrix, b.fontMatrix, 1e-6) && AreNear(a.blueValues, b.blueValues, 0.01) &&
           AreNear(a.otherBlues, b.otherBlues, 0.01);
}

// Rounded, so that fonts of the same shapes hardly ever differ.
void CPostScriptProgram::AddValuesToDigest(BSE::CHashFunction& hash, const PS::FontValues& values) {
    // The count goes first, so that a number moved from the end of one list to the start of the
    // next gives another digest.
    const auto add = [&hash](std::span<const double> numbers, double factor) {
        const std::uint64_t count = numbers.size();
        hash.Update(&count, sizeof count);
        for (const double number : numbers) {
            // Halves go up: a matrix entry of 0.001 becomes 10, and a blue value of -14.96 becomes
            // -150.
            const std::int32_t rounded = common::ToInt32(std::floor(number * factor + 0.5));
            hash.Update(&rounded, sizeof rounded);
        }
    };
    add(values.fontMatrix, 10000);
    add(values.blueValues, 10);
    add(values.otherBlues, 10);
}

// The size in front keeps two neighbouring runs of bytes apart in the digest.
void CPostScriptProgram::AddBytesToDigest(BSE::CHashFunction& hash, std::span<const std::uint8_t> bytes) {
    const std::uint64_t size = bytes.size();
    hash.Update(&size, sizeof size);
    hash.Update(bytes.data(), bytes.size());
}

std::u16string CPostScriptProgram::DecodeName(std::string_view name) {
    std::u16string text;
    for (const char byte : name) text += BSE::kPdfDocEncoding.GetUnicode(static_cast<unsigned char>(byte));
    return text;
}

// Each unit gives exactly one byte, a question mark where the encoding has no code for it.
std::string CPostScriptProgram::EncodeName(std::u16string_view name) {
    std::string bytes;
    for (const char16_t character : name) {
        const int code = BSE::kPdfDocEncoding.GetCode(character);
        bytes += code > 0 ? static_cast<char>(code) : '?';
    }
    return bytes;
}

} // namespace PDF
