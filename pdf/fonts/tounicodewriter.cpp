/*
 * Turns a map from codes to Unicode into the text of a ToUnicode CMap. WriteToUnicode() gathers
 * the usable codes into entries, a single code or a run of consecutive ones, then puts the single
 * ones first and writes blocks that each state their own length. Nothing is kept between calls. An
 * encoding that CanWriteToUnicode() turns down yields an empty string, which callers have to
 * expect.
 */
#include "common/hexdigit.h"
#include "pdf/core/generator.h"
#include "pdf/fonts/tounicode.h"

#include <algorithm>

namespace PDF {
namespace {

// As many as PostScript's operand stack was made for.
constexpr std::size_t kLongestBlock = 100;

// Codes from first to last, both included. The text belongs to first; in a run it is one
// character, and each further code stands for the next one. Only a single code may have a longer
// text.
struct CEntry {
    std::uint32_t first;
    std::uint32_t last;
    std::u16string text;
};

// Fonts without text of their own answer with these; written down they would pass for text.
bool IsPlaceholder(std::uint32_t code, char16_t character) {
    return character == static_cast<char16_t>(0xF000 + code) ||
           character == static_cast<char16_t>(0xE000 + code);
}

// Runs stay within codes that differ in the last byte only, as readers expect. Ghostscript misreads runs of
// characters that need two bytes, and passes the wrong ones on to the files that it writes.
std::vector<CEntry> CollectEntries(const IToUnicode& map, const std::vector<bool>& used,
                                   std::uint32_t count) {
    std::vector<CEntry> entries;
    for (std::uint32_t code = 0; code < count; ++code) {
        // An empty list lets all codes through; in any other, codes past its end count as unused.
        if (!used.empty() && (code >= used.size() || !used[code])) continue;
        std::u16string text = map.GetUnicode(static_cast<std::uint16_t>(code));
        if (text.empty() || (text.size() == 1 && IsPlaceholder(code, text[0]))) continue;
        // Code 0x100 starts a new entry even right after 0xFF, so first and last of a run share
        // their high byte. It also keeps code - 1 from wrapping at 0.
        if (!entries.empty() && text.size() == 1 && text[0] <= 0xFF && code % 256 != 0) {
            CEntry& run = entries.back();
            // If 0x41 to 0x43 stand for A to C, the run starts at 0x41 with A. At 0x43 the sum is
            // 0x41 + 2, which is C, so only the end of the run moves.
            if (run.last == code - 1 && run.text.size() == 1 && run.text[0] + (code - run.first) == text[0]) {
                run.last = code;
                continue;
            }
        }
        entries.push_back({code, code, std::move(text)});
    }
    return entries;
}

std::string MakeCMapName(std::u16string_view fontName) {
    std::string name;
    for (const char16_t character : fontName)
        name += static_cast<char>(
            CSimpleEncoding::GetShared(GlyphEncoding::PdfDoc).FindCode(character).value_or('?'));
    return name;
}

void AppendHex(std::string& to, std::uint32_t value, int bytes) {
    // Highest digit first, with leading zeros: 0x41 in two bytes takes the shifts 12, 8, 4 and 0
    // and gives 0041.
    for (int shift = 8 * bytes - 4; shift >= 0; shift -= 4) to += common::kHexDigits[value >> shift & 15];
}

} // namespace

bool CanWriteToUnicode(const CEncoding& encoding) {
    return encoding.GetCodeLength() != 0 && encoding.IsIdentity();
}

std::string WriteToUnicode(const IToUnicode& map, const CEncoding& encoding, std::u16string_view fontName,
                           const std::vector<bool>& used, std::uint32_t count) {
    if (!CanWriteToUnicode(encoding)) return {};
    const int length = encoding.GetCodeLength();
    // A count of 0 asks for all codes of the encoding. The cap below keeps codes within the code
    // space range that is declared for their length.
    if (count == 0) count = encoding.GetCodeCount();
    std::vector<CEntry> entries = CollectEntries(map, used, std::min(count, length == 1 ? 0x100u : 0x10000u));

    const std::string name = MakeCMapName(fontName);
    std::string text = "/CIDInit /ProcSet findresource begin\n"
                       "12 dict begin\n"
                       "begincmap\n"
                       "/CIDSystemInfo << /Registry " +
                       FormatString(name) +
                       " /Ordering (UCS) /Supplement 0 >> def\n"
                       "/CMapName " +
                       FormatName(name) +
                       " def\n"
                       "/CMapType 2 def\n"
                       "1 begincodespacerange\n" +
                       (length == 1 ? "<00> <FF>\n" : "<0000> <FFFF>\n") + "endcodespacerange\n";
    // The two kinds need different operators and cannot share a block. Stable, so that codes stay
    // ascending within each kind and those with the same high byte stay together.
    std::stable_partition(entries.begin(), entries.end(),
                          [](const CEntry& entry) { return entry.first == entry.last; });
    for (auto entry = entries.begin(); entry != entries.end();) {
        const bool isRun = entry->first != entry->last;
        const auto isElsewhere = [&](const CEntry& other) {
            return other.first >> 8 != entry->first >> 8 || (other.first != other.last) != isRun;
        };
        const auto limit = entry + std::min<std::ptrdiff_t>(entries.end() - entry, kLongestBlock);
        // The first entry never differs from itself, so a block has at least one and the loop
        // moves on. 150 single codes with one high byte give blocks of 100 and 50.
        const auto end = std::find_if(entry, limit, isElsewhere);
        const std::string kind = isRun ? "bfrange\n" : "bfchar\n";
        text += std::to_string(end - entry) + " begin" + kind;
        for (; entry != end; ++entry) {
            text += '<';
            AppendHex(text, entry->first, length);
            if (isRun) {
                text += "> <";
                AppendHex(text, entry->last, length);
            }
            text += "> <";
            // A text of several units is written without gaps: the letters f and i become
            // 00660069.
            for (const char16_t unit : entry->text) AppendHex(text, unit, 2);
            text += ">\n";
        }
        text += "end" + kind;
    }
    return text + "endcmap CMapName\n"
                  "currentdict /CMap defineresource pop\n"
                  "end\n"
                  "end\n";
}

} // namespace PDF
