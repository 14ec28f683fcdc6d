/*
 * Turns a ToUnicode CMap into the map from CIDs to text. One loop goes through the stream's
 * tokens, hands each block of characters or ranges to a method that reads one entry per call, and
 * adds the results to the map, which is normalised at the end because entries may come in any
 * order. An Identity name instead of a stream takes the codes of the encoding's own CMap as the
 * characters.
 */
#include "base/trace.h"
#include "pdf/fonts/tounicode.h"
#include "pdf/postscript/scanner.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "ToUnicode CMap";
constexpr std::size_t kLongestText = 32;

// Adds one to the text, as a number of 16-bit digits. False when it starts again at 0.
bool Increment(std::u16string& text) {
    // The search stops at the first unit that isn't 0 after the step, which makes the carry: 0041
    // FFFF becomes 0042 0000. An empty text gives false too.
    return std::any_of(text.rbegin(), text.rend(), [](char16_t& unit) { return ++unit != 0; });
}

} // namespace

// Files map the codes of strings; the map wants CIDs.
class CToUnicodeReader {
public:
    CToUnicodeReader(const BSE::CByteStreamPtr& data, const CEncoding& encoding)
        : m_scanner(data), m_encoding(encoding), m_isIdentity(encoding.IsIdentity()),
          m_codeCount(encoding.GetCodeCount() != 0 ? encoding.GetCodeCount() : 0x10000),
          m_map(std::make_unique<CToUnicode>(encoding)) {}

    std::unique_ptr<CToUnicode> Read() {
        std::string literal;
        bool isScanned = false; // a block ends with a token that isn't its own
        while (isScanned || m_scanner.NextToken()) {
            isScanned = false;
            if (m_scanner.GetType() == PS::TTokenType::Name) literal = m_scanner.GetText();
            if (m_scanner.GetType() != PS::TTokenType::ExecutableName) continue;
            const std::string name(m_scanner.GetText());
            if (name == "endcmap") break;
            // The operand stands before its operator, so the last name read is the one meant.
            if (name == "usecmap") UseCollection(literal);
            const bool isRange = name == "beginbfrange" || name == "begincidrange";
            if (!isRange && name != "beginbfchar" && name != "begincidchar") continue;
            while (m_scanner.NextToken() && m_scanner.GetType() == PS::TTokenType::String)
                if (!(isRange ? ReadRange() : ReadCharacter())) break;
            // A contradiction voids the whole map, also what earlier blocks gave.
            if (m_isContradictory) return nullptr;
            isScanned = m_scanner.GetType() != PS::TTokenType::End;
        }
        m_map->Normalize();
        return std::move(m_map);
    }

    // Each CID shows the character that is its code: true for CMaps over Unicode.
    static void UseCodesAsCharacters(const CCodeMap& codes, CToUnicode& map) {
        if (codes.parent) UseCodesAsCharacters(*codes.parent, map);
        for (const CCodeRangeArray& cids : codes.cids) {
            for (const CCodeRange& range : cids) {
                // Codes of four bytes can be UTF-16 pairs: 0xD83DDE00 becomes D83D DE00. Others
                // with something in the upper half, such as 0x00410042, are left out.
                const auto high = static_cast<char16_t>(range.first >> 16);
                if (high != 0 && (high < 0xD800 || high > 0xDBFF)) continue;
                std::u16string text(1, static_cast<char16_t>(range.first));
                if (high != 0) text.insert(text.begin(), high);
                // If codes 0x20 to 0x7E have the CIDs 1 to 95, CID 34 shows 0x41.
                map.AddRange(static_cast<std::uint16_t>(range.value),
                             static_cast<std::uint16_t>(range.GetValue(range.last)), text);
            }
        }
        map.Normalize();
    }

private:
    // "/Adobe-Japan1-UCS2 usecmap": all CIDs of Japan1.
    void UseCollection(std::string_view cmap) {
        const std::size_t start = cmap.find('-');
        if (start == cmap.npos) return;
        const std::string_view rest = cmap.substr(start + 1);
        m_map->m_texts->ordering = FindCJKOrdering(rest.substr(0, rest.find('-')));
    }

    // These two begin behind the first code, and answer false when their block is over.
    bool ReadCharacter() {
        const CCharacterCode code = ParseCode(m_scanner.GetText());
        m_scanner.NextToken();
        std::u16string text;
        if (!ReadText(text)) return false;
        Add(code, text);
        return true;
    }

    bool ReadRange() {
        CCharacterCode code = ParseCode(m_scanner.GetText());
        if (!m_scanner.NextToken() || m_scanner.GetType() != PS::TTokenType::String) return false;
        const CCharacterCode last = ParseCode(m_scanner.GetText());
        // 20 with 007E is such a case. An entry that merely breaks off ends its block but keeps
        // the map.
        m_isContradictory = code.length != last.length;
        if (m_isContradictory) return false;

        m_scanner.NextToken();
        std::u16string text;
        if (m_scanner.GetType() == PS::TTokenType::ArrayBegin) {
            // Surplus texts are read but not added, so that the scanner reaches the end of the
            // array; codes without a text get none here.
            for (; m_scanner.NextToken() && ReadText(text); ++code.value)
                if (code.value <= last.value) Add(code, text);
            return m_scanner.GetType() == PS::TTokenType::ArrayEnd;
        }
        if (!ReadText(text)) return false;
        if (m_isIdentity) {
            // Codes are keys here, so the range goes in whole. Its end is cut to the last key
            // before the cast to 16 bits: with 0x10000 keys, 0xFFF0 to 0x1000F ends at 0xFFFF.
            if (code.value < m_codeCount)
                m_map->AddRange(static_cast<std::uint16_t>(code.value),
                                static_cast<std::uint16_t>(std::min(last.value, m_codeCount - 1)), text);
            return true;
        }
        // Neighbouring codes may have CIDs far apart, so each is looked up by itself. The steps
        // are counted over all such ranges of the stream. A range of three codes that starts at
        // FFFE gets FFFE and FFFF and then stops.
        for (; code.value <= last.value && m_stepsLeft > 0; ++code.value, --m_stepsLeft) {
            Add(code, text);
            if (Increment(text) || code.value == last.value) continue;
            BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Unicode overflow");
            break;
        }
        return true;
    }

    // UTF-16BE, or a number.
    bool ReadText(std::u16string& text) {
        text.clear();
        if (m_scanner.GetType() == PS::TTokenType::Integer) {
            text += static_cast<char16_t>(m_scanner.GetInteger());
            return true;
        }
        if (m_scanner.GetType() != PS::TTokenType::String) return false;
        const std::string_view bytes = m_scanner.GetText();
        if (bytes.size() / 2 > kLongestText)
            BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Unicode string too long (%d).",
                       static_cast<int>(bytes.size() / 2));
        if (bytes.size() == 1)
            text += static_cast<std::uint8_t>(bytes[0]); // meant as a character all the same
        // An odd byte at the end of a longer string is dropped, and so are units beyond the limit.
        for (std::size_t i = 0; i + 1 < bytes.size() && text.size() < kLongestText; i += 2)
            text += static_cast<char16_t>(ParseCode(bytes.substr(i, 2)).value);
        return true;
    }

    void Add(CCharacterCode code, std::u16string_view text) {
        const auto key = m_isIdentity ? code.value : FindCID(code);
        // FindCID's 0xFFFFFFFF for an unknown code is dropped here, with other keys out of range.
        if (key < m_codeCount)
            m_map->AddRange(static_cast<std::uint16_t>(key), static_cast<std::uint16_t>(key), text);
    }

    // Some files write codes of one byte with two, or the other way round.
    [[nodiscard]] std::uint32_t FindCID(CCharacterCode code) const {
        auto cid = m_encoding.GetCID(code);
        // The subtraction swaps lengths 1 and 2: 41 is tried as 0041.
        if (!cid && code.length <= 2) cid = m_encoding.GetCID({code.value, 3 - code.length});
        return cid ? *cid : 0xFFFFFFFF;
    }

    PS::CScanner m_scanner;
    const CEncoding& m_encoding;
    const bool m_isIdentity;
    const std::uint32_t m_codeCount;
    // Read moves it out, so a reader serves only once.
    std::unique_ptr<CToUnicode> m_map;
    // Tells Read why ReadRange answered false, which is also how a block ends normally.
    bool m_isContradictory = false;
    // Ranges cost a few bytes in the file and up to 65,536 steps here; no font needs more than some.
    int m_stepsLeft = 0x20000;
};

std::unique_ptr<CToUnicode> CToUnicode::Read(const CObjectPtr& object, const CEncoding& encoding) {
    if (object.IsStream())
        if (const BSE::CByteStreamPtr data = object.GetDecodedStream(); data.IsValid())
            return CToUnicodeReader(data, encoding).Read();
    // As long as it is empty, GetUnicode answers from the encoding.
    auto map = std::make_unique<CToUnicode>(encoding);
    if (object.IsName() && object.GetName().starts_with("Identity")) {
        if (const auto* cmap = dynamic_cast<const CCMapEncoding*>(&encoding))
            CToUnicodeReader::UseCodesAsCharacters(cmap->GetCodeMap(), *map);
        else
            BSE::Trace(BSE::TraceSeverity::Error, kComponent,
                       "Non standard Identity ToUnicode not implemented for encoding type.");
    }
    return map;
}

} // namespace PDF
