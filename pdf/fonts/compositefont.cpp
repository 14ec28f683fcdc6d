/*
 * Tells for fonts with up to 65536 CIDs how wide each CID is, where its vertical origin lies and
 * which glyph draws it. The W and W2 arrays are flattened into sorted runs, fetched through the
 * shared parts, and a metrics object lays a default and, on demand, changeable values over them.
 * The composite font passes questions about metrics to its descendant, which may be null, and adds
 * the encoding, the ordering and the name. Results are loaded on first use into mutable members.
 * Both fonts must count codes alike, so the composite one raises the descendant's count before it
 * asks for widths.
 */
#include "pdf/fonts/compositefont.h"

#include "base/trace.h"
#include "base/unicode.h"
#include "fonts/programs/sfntprogram.h"
#include "pdf/fonts/fontname.h"

#include <algorithm>
#include <limits>

namespace PDF {
namespace {

// CIDs have 16 bits, so this is also the first number behind the last CID; ranges and code counts
// are cut off here.
constexpr std::uint32_t kMostCIDs = 0x10000;
// Enough for every CID to be listed a dozen times.
constexpr std::uint32_t kMostListedCIDs = 12 * kMostCIDs;
// The horizontal place of vertical origins that no array lists.
constexpr double kMiddle = std::numeric_limits<double>::infinity();

// Two bytes for each CID, the high one first: bytes 01 02 at offset 6 give CID 3 the glyph 258. An
// invalid stream gives an empty list, and an odd last byte is dropped.
std::vector<std::uint16_t> ReadGlyphNumbers(const CObjectPtr& stream) {
    const BSE::CByteStreamPtr data = stream.GetDecodedStream();
    // Room for the longest useful map, so whatever a stream holds beyond 131072 bytes is ignored.
    std::vector<unsigned char> bytes(data.IsValid() ? 2 * kMostCIDs : 0);
    if (data.IsValid()) bytes.resize(data->ReadAll(bytes.data(), bytes.size()));
    std::vector<std::uint16_t> glyphs;
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2)
        glyphs.push_back(static_cast<std::uint16_t>(bytes[i] << 8 | bytes[i + 1]));
    return glyphs;
}

// What a W or W2 array lists (ISO 32000-1, 9.7.4.3), in its order: "first [value ...]" or "first last value".
class CListedValues {
public:
    struct CRange {
        std::uint32_t first;
        std::uint32_t end;
        double value;
    };

    // `numbers` is how many the array has for each CID; the one at `place` is wanted.
    CListedValues(const CObjectPtr& array, int numbers, int place) {
        const int size = array.IsArray() ? array.GetSize() : 0;
        // The limit counts CIDs, repeated ones again, and not entries: an array that lists the
        // full range over and over is left after twelve rounds. This also keeps m_count far from
        // overflowing.
        for (int i = 0; i < size && m_count < kMostListedCIDs;) {
            const std::int64_t first = array[i].GetInteger();
            const CObjectPtr next = array[i + 1];
            if (next.IsArray()) {
                // Rounds up, so that a last group that is cut short still counts: 4 elements with
                // 3 numbers each make (4 + 2) / 3 = 2 CIDs. A negative first CID drops the whole
                // list, while the other form is clipped in Add.
                const int listed = first >= 0 ? (next.GetSize() + numbers - 1) / numbers : 0;
                for (int k = 0; k < listed && first + k < kMostCIDs; ++k)
                    Add(first + k, first + k, next[k * numbers + place].GetReal());
                i += 2;
            } else {
                // With 3 numbers and place 1, the entry "7 9 -900 400 800" gives CIDs 7 to 9 the
                // value 400, and the next entry begins 5 elements further.
                Add(first, next.GetInteger(), array[i + 2 + place].GetReal());
                i += 2 + numbers;
            }
        }
    }

    [[nodiscard]] std::vector<CRange>& GetRanges() { return m_ranges; }
    // Each CID weighs the same, however it was listed, but one that is listed twice counts twice.
    [[nodiscard]] std::optional<double> GetMean() const {
        return m_count > 0 ? std::optional(m_sum / m_count) : std::nullopt;
    }

private:
    void Add(std::int64_t first, std::int64_t last, double value) {
        // Clipping comes before the casts to 32 bits. A range that lies outside or runs backwards
        // ends up with first > last and is dropped.
        first = std::max<std::int64_t>(first, 0);
        last = std::min<std::int64_t>(last, kMostCIDs - 1);
        if (first > last) return;
        const auto start = static_cast<std::uint32_t>(first);
        const auto end = static_cast<std::uint32_t>(last + 1);
        // Lists often repeat a value; "5 [500 500 500]" becomes the single range from 5 up to but
        // not including 8.
        if (!m_ranges.empty() && m_ranges.back().end == start && m_ranges.back().value == value)
            m_ranges.back().end = end;
        else
            m_ranges.push_back({start, end, value});
        m_sum += value * (end - start);
        m_count += end - start;
    }

    std::vector<CRange> m_ranges;
    double m_sum = 0;
    std::uint32_t m_count = 0;
};

} // namespace

// Where ranges overlap, readers know only the one that begins last in front of a CID.
CCIDFont::CRuns::CRuns(const CObjectPtr& array, int numbers, int place) {
    CListedValues listed(array, numbers, place);
    mean = listed.GetMean();
    auto& ranges = listed.GetRanges();
    // Has to be stable: ranges with the same first CID keep the order of the array, and the last
    // of them wins below.
    std::ranges::stable_sort(ranges, {}, &CListedValues::CRange::first);
    // There must be a run at CID 0, because Get steps back from the run behind a CID.
    runs.emplace_back(0, std::nullopt);
    for (std::size_t i = 0; i < ranges.size(); ++i) {
        const std::uint32_t next = i + 1 < ranges.size() ? ranges[i + 1].first : kMostCIDs;
        if (ranges[i].first == next) continue;
        // Happens for a range at CID 0, which takes the place of the initial run.
        if (runs.back().first == ranges[i].first) runs.pop_back();
        runs.emplace_back(ranges[i].first, ranges[i].value);
        // A range ends where the next begins, even if it reaches further. With 500 for CIDs 0 to 9
        // and 600 for 3 and 4, the runs begin at 0 (500), 3 (600) and 5 (nothing), so CID 7 gets
        // the default.
        if (ranges[i].end < next) runs.emplace_back(ranges[i].end, std::nullopt);
    }
}

double CCIDFont::CMetrics::Get(std::uint32_t cid) const {
    // Values that were unrolled for changing win over the runs; CIDs behind them still come from
    // the runs.
    if (cid < m_values.size()) return m_values[cid];
    const auto next = std::ranges::upper_bound(m_runs->runs, cid, {},
                                               &std::pair<std::uint32_t, std::optional<double>>::first);
    return std::prev(next)->second.value_or(m_absent);
}

std::span<double> CCIDFont::CMetrics::GetValues(std::uint32_t count) {
    // Only CIDs that aren't unrolled yet are added, so earlier changes survive a call with a
    // larger count. Such a call can move the values, which ends the life of spans handed out
    // before.
    m_values.reserve(count);
    for (auto cid = static_cast<std::uint32_t>(m_values.size()); cid < count; ++cid)
        m_values.push_back(Get(cid));
    return std::span(m_values).first(count);
}

CCIDFont::CMetrics CCIDFont::ReadMetrics(std::string_view key, int numbers, int place, double absent) const {
    const CObjectPtr array = GetObject()[key];
    const auto read = [&] { return std::make_shared<const CRuns>(array, numbers, place); };
    // The sum keeps the readings of one array apart: 1 for W, and 3, 4 and 5 for the places of W2.
    // The default stays outside the shared runs, since fonts with the same array may differ in it.
    return {GetSharedParts().Get<CRuns>(array, read, static_cast<std::uintptr_t>(numbers + place)), absent};
}

CCIDFont::CMetrics& CCIDFont::LoadWidths() const {
    if (!m_widths) m_widths = ReadMetrics("W", 1, 0, GetObject()["DW"].GetReal(1000));
    return *m_widths;
}

double CCIDFont::GetWidth(std::uint32_t cid) const {
    return LoadWidths().Get(cid);
}

const std::array<CCIDFont::CMetrics, 3>& CCIDFont::LoadVerticalMetrics() const {
    if (m_verticalMetrics) return *m_verticalMetrics;
    const CObjectPtr usual = GetObject()["DW2"];
    // DW2 holds the origin's height before the width, whereas W2 begins with the width; hence the
    // swapped indices.
    return m_verticalMetrics.emplace(std::array{ReadMetrics("W2", 3, 0, usual[1].GetReal(-1000)),
                                                ReadMetrics("W2", 3, 1, kMiddle),
                                                ReadMetrics("W2", 3, 2, usual[0].GetReal(880))});
}

double CCIDFont::GetVerticalWidth(std::uint32_t cid) const {
    return LoadVerticalMetrics()[0].Get(cid);
}

BSE::CPoint CCIDFont::GetVerticalOrigin(std::uint32_t cid, double width) const {
    const double x = LoadVerticalMetrics()[1].Get(cid);
    // Infinity equals itself, so the comparison finds the marker; a width of 600 then puts the
    // origin at 300.
    return {x == kMiddle ? width / 2 : x, LoadVerticalMetrics()[2].Get(cid)};
}

std::span<double> CCIDFont::GetWidths() {
    // The span is the storage that GetWidth reads, so changes made through it take effect there.
    return LoadWidths().GetValues(GetCodeCount());
}

double CCIDFont::FindSpaceWidth() const {
    // The mean is that of the array and ignores changed widths. If nothing is listed it is already
    // the default, and a mean of 0 leads there too.
    const double mean = LoadWidths().GetMean();
    return mean != 0 ? mean : GetObject()["DW"].GetReal(1000);
}

std::uint32_t CCIDFont::GetCodeCount() const {
    if (m_codeCount) return *m_codeCount;
    std::size_t count = 0;
    if (const auto* glyphs = GetCIDToGIDMap())
        count = glyphs->size();
    else if (const CFontProgram* program = GetProgram())
        count = program->GetCodeCount({});
    m_codeCount = static_cast<std::uint32_t>(std::min<std::size_t>(count, kMostCIDs));
    return *m_codeCount;
}

void CCIDFont::SetCodeCount(std::uint32_t count) {
    // The count can only grow. GetCodeCount never exceeds kMostCIDs, which keeps the bounds of the
    // clamp in order.
    m_codeCount = std::clamp(count, GetCodeCount(), kMostCIDs);
}

// Only programs that number CIDs themselves do without a CIDToGIDMap. Readers heed it for OpenType fonts,
// whatever the dictionary calls them.
bool CCIDFont::UsesGlyphNumbers() const {
    return m_type == FontType::TrueType || GetObject()["Subtype"].IsName("CIDFontType2") ||
           dynamic_cast<const CSfntProgram*>(GetProgram());
}

const std::vector<std::uint16_t>* CCIDFont::GetCIDToGIDMap() const {
    if (!m_glyphs) {
        using TGlyphs = std::vector<std::uint16_t>;
        const CObjectPtr map = GetObject()["CIDToGIDMap"];
        const auto read = [&] { return std::make_shared<const TGlyphs>(ReadGlyphNumbers(map)); };
        const bool isNeeded = map.IsStream() && UsesGlyphNumbers();
        // An empty list records that there is no map to use, so that the dictionary isn't searched
        // again.
        m_glyphs = isNeeded ? GetSharedParts().Get<TGlyphs>(map, read) : std::make_shared<const TGlyphs>();
    }
    return m_glyphs->empty() ? nullptr : m_glyphs.get();
}

std::vector<std::uint16_t> CCIDFont::MakeGlyphMap(const CFontProgram& program, std::uint32_t codes) const {
    const auto* glyphs = GetCIDToGIDMap();
    if (!glyphs) return program.GetCodeGlyphMap(codes, false, {});
    // Starts with glyph 0, which stays for CIDs whose glyph the program lacks. With a map of 100
    // entries and 300 glyphs, CID 150 gets glyph 150 and CID 400 gets 0.
    std::vector<std::uint16_t> map(codes);
    const std::uint16_t glyphCount = program.GetGlyphCount(); // which costs something
    for (std::size_t cid = 0; cid < codes; ++cid) {
        // Readers take the CIDs behind the end of the map for glyphs.
        const std::size_t glyph = cid < glyphs->size() ? (*glyphs)[cid] : cid;
        if (glyph < glyphCount) map[cid] = static_cast<std::uint16_t>(glyph);
    }
    return map;
}

std::string CType0Font::GetName() const {
    return m_descendant ? m_descendant->GetName() : CFont::GetName();
}

std::u16string CType0Font::GetNameW() const {
    const std::string name = GetName();
    // The attempts go from strict to lenient, and the first that succeeds ends the search.
    if (const auto text = BSE::Utf8ToUtf16(name)) return *text;
    const std::string_view known = GetEncoding()->GetOrdering();
    // GetEncoding has already passed this ordering to SetOrdering, so a difference means that the
    // encoding goes by another one. That is only traced.
    if (const auto ordering = FindOrdering(); ordering && *ordering != known)
        BSE::Trace(BSE::TraceSeverity::Information, "PDF Font", "Unknown ordering %s.", *ordering);
    if (const auto text = DecodeEastAsianName(name, known)) return *text;
    if (const auto text = GuessEastAsianName(name)) return *text;
    if (const auto text = DecodeNameAsText(name)) return *text;
    return ConvertToUnicode(name);
}

std::optional<std::u16string> CType0Font::DecodeNameAsText(std::string_view name) const {
    std::u16string text;
    while (!name.empty()) {
        const CCharacterCode code = ReadCode(name);
        name.remove_prefix(static_cast<std::size_t>(code.length));
        const std::u16string character = GetEncoding()->GetUnicode(static_cast<std::uint16_t>(GetCode(code)));
        // One code without a character fails the whole name, so that no half-decoded text is
        // returned.
        if (character.empty()) return std::nullopt;
        text += character;
    }
    return text;
}

const CEncoding* CType0Font::GetEncoding() const {
    if (m_encoding) return m_encoding.get();
    m_encoding = CEncoding::CreateCMap(GetObject()["Encoding"], GetSharedParts());
    // A missing or unsuitable Encoding is read as Identity-H, so the result is never null.
    if (!m_encoding) m_encoding = CEncoding::CreateCMap(Make<CNameObject>("Identity-H"), GetSharedParts());
    if (const auto ordering = FindOrdering()) m_encoding->SetOrdering(*ordering);
    return m_encoding.get();
}

std::optional<std::string> CType0Font::FindOrdering() const {
    if (!m_descendant) return std::nullopt;
    CObjectPtr info = m_descendant->GetObject()["CIDSystemInfo"];
    // The descendant's entry goes first; that of the composite font only fills in for it.
    if (!info) info = GetObject()["CIDSystemInfo"];
    const CObjectPtr ordering = info["Ordering"];
    if (!ordering.IsString()) return std::nullopt;
    return CTextString(ordering.GetString()).GetAnsi();
}

std::span<double> CType0Font::GetWidths() {
    if (!m_descendant) return {};
    // Has to come first: the descendant may count fewer codes by itself, and first() must not ask
    // for more than the span has.
    m_descendant->SetCodeCount(GetCodeCount());
    return m_descendant->GetWidths().first(GetCodeCount());
}

std::uint32_t CType0Font::GetCodeCount() const {
    if (m_codeCount) return *m_codeCount;
    std::uint32_t count = m_descendant ? m_descendant->GetCodeCount() : 0;
    // Neither a map nor a program could tell, so the encoding decides, and the descendant is told
    // the same number.
    if (count == 0) {
        count = std::min(GetEncoding()->GetCodeCount(), kMostCIDs);
        if (m_descendant) m_descendant->SetCodeCount(count);
    }
    m_codeCount = count;
    return count;
}

void CType0Font::SetCodeCount(std::uint32_t count) {
    m_codeCount = std::clamp(count, GetCodeCount(), kMostCIDs);
    if (m_descendant) m_descendant->SetCodeCount(*m_codeCount);
}

double CType0Font::FindSpaceWidth() const {
    // A width of 0 passes for unknown at each step, so the result is never 0. Code 0 isn't
    // accepted as a space.
    if (const auto code = GetToUnicode()->GetCode(u' '); code && *code != 0)
        if (const double width = GetWidth(*code); width != 0) return width;
    if (const double width = m_descendant ? m_descendant->GetSpaceWidth() : 0; width != 0) return width;
    if (IsVertical()) return 1000;
    return HasFlag(kFixedPitch) ? 600 : 278;
}

} // namespace PDF
