#include "pdf/fonts/tounicode.h"

#include "base/trace.h"
#include "fonts/formats/unicodeblocks.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "ToUnicode CMap";

// The character that stands for the whole text, or 0. Glyphs are looked for by it; the text stays as the file
// has it, since people search for its letters.
char16_t FindLigature(std::u16string_view text) {
    constexpr std::pair<std::u16string_view, char16_t> kLigatures[] = {
        {u"ff", u'\uFB00'}, {u"fi", u'\uFB01'}, {u"fl", u'\uFB02'}, {u"ffi", u'\uFB03'}, {u"ffl", u'\uFB04'}};
    for (const auto& [letters, character] : kLigatures)
        if (letters == text) return character;
    return 0;
}

char16_t GetCharacter(const CCodeRange& range, std::uint32_t code) {
    return static_cast<char16_t>(range.GetValue(code));
}

// Adds to the last unit and carries into those before it.
std::u16string Advance(std::u16string text, std::uint32_t steps) {
    for (auto unit = text.rbegin(); unit != text.rend() && steps != 0; ++unit) {
        steps += *unit;
        *unit = static_cast<char16_t>(steps);
        steps >>= 16;
    }
    return text;
}

// For a range that begins within the one before it, or right behind it. False when nothing is left of it that
// the other one doesn't say.
//
// Files contradict themselves. Of two ranges that overlap the longer one is right more often: short ones are
// remains of a code that was used otherwise before.
bool Separate(CCodeRange& before, CCodeRange& range) {
    const char16_t expected = GetCharacter(before, range.first);
    if (expected == range.value) {
        before.last = std::max(before.last, range.last);
        return false;
    }
    if (range.first > before.last) return true;
    BSE::Trace(BSE::TraceSeverity::Detail, kComponent, "Conflicting range 0x%04X - 0x%04X: 0x%04X vs. 0x%04X",
               range.first, std::min(before.last, range.last), static_cast<std::uint32_t>(expected),
               range.value);
    const bool isLonger = range.last - range.first > before.last - before.first;
    if (isLonger && range.first == before.first) {
        before = range;
        return false;
    }
    if (isLonger) {
        before.last = range.first - 1;
        return true;
    }
    if (range.last <= before.last) return false;
    range = {before.last + 1, range.last, GetCharacter(range, before.last + 1)};
    return true;
}

} // namespace

bool CToUnicode::HasUnicode() const {
    return !m_texts->characters.empty() || !m_texts->sequences.empty() ||
           (m_texts->ordering && m_texts->ordering->HasUnicode()) || m_encoding.HasUnicode();
}

std::u16string CToUnicode::GetUnicode(std::uint16_t code) const {
    std::u16string text = GetOwnUnicode(code);
    return text.empty() ? m_encoding.GetUnicode(code) : text;
}

std::u16string CToUnicode::GetOwnUnicode(std::uint16_t code) const {
    if (const auto character = m_texts->characters.Lookup(code))
        return std::u16string(1, static_cast<char16_t>(*character));
    const auto next = std::ranges::upper_bound(m_texts->sequences, code, {}, &CSequence::first);
    if (next != m_texts->sequences.begin() && std::prev(next)->last >= code)
        return Advance(std::prev(next)->text, code - std::prev(next)->first);
    return m_texts->ordering ? m_texts->ordering->GetUnicode(code) : std::u16string();
}

bool CToUnicode::GetUnicodes(std::span<char16_t> unicodes) const {
    std::ranges::fill(unicodes, u'\0');
    const bool isKnown = m_encoding.GetUnicodes(unicodes);
    for (const CCodeRange& range : m_texts->characters)
        for (std::uint32_t code = range.first; code <= range.last && code < unicodes.size(); ++code)
            unicodes[code] = GetCharacter(range, code);
    for (const CSequence& sequence : m_texts->sequences)
        if (const char16_t ligature = FindLigature(sequence.text);
            ligature != 0 && sequence.first < unicodes.size())
            unicodes[sequence.first] = ligature;
    return isKnown || !m_texts->characters.empty();
}

std::bitset<128> CToUnicode::GetUnicodeRanges() const {
    std::bitset<128> bits = m_encoding.GetUnicodeRanges();
    for (const CCodeRange& range : m_texts->characters)
        AddUnicodeRangeBits(GetCharacter(range, range.first), GetCharacter(range, range.last), bits);
    return bits;
}

std::optional<std::uint16_t> CToUnicode::GetCode(char16_t character) const {
    if (const auto code = m_texts->characters.FindKey(character)) return static_cast<std::uint16_t>(*code);
    for (const CSequence& sequence : m_texts->sequences)
        if (character != 0 && FindLigature(sequence.text) == character) return sequence.first;
    return m_encoding.GetCode(character);
}

void CToUnicode::Clear() {
    *m_texts = {};
}

void CToUnicode::SetUnicode(std::uint16_t code, char16_t character) {
    m_texts->characters.Set(code, character);
}

void CToUnicode::AddRange(std::uint16_t first, std::uint16_t last, std::u16string_view text) {
    if (first > last || text.empty()) return;
    if (text.size() > 1) {
        // The next code after "ff" shows "fi", not "fg".
        const char16_t ligature = first < last ? FindLigature(text) : u'\0';
        if (ligature != 0) return m_texts->characters.AddRange(first, last, ligature);
        m_texts->sequences.push_back({first, last, std::u16string(text)});
        return;
    }
    // Some programs write this for codes that they know nothing about.
    if (text[0] == 0 && first == last) return;
    m_texts->characters.AddRange(first, last, text[0]);
}

void CToUnicode::Normalize() {
    std::vector<CCodeRange>& ranges = m_texts->characters.GetRanges();
    std::ranges::stable_sort(ranges, {},
                             [](const CCodeRange& range) { return std::pair(range.first, range.last); });
    std::vector<CCodeRange> kept;
    for (CCodeRange range : ranges) {
        const bool isApart = kept.empty() || range.first > kept.back().last + 1;
        if (isApart || Separate(kept.back(), range)) kept.push_back(range);
    }
    ranges = std::move(kept);
    std::ranges::stable_sort(m_texts->sequences, {}, &CSequence::first);
}

} // namespace PDF
