/*
 * Reads embedded CMaps into code maps and answers questions about the encoding of composite fonts.
 * ReadCMap goes through GetCMap to the shared parts, where CCMapReader scans the stream and the
 * map gets its parent, which may be another stream read the same way. CCMapEncoding then joins two
 * tables: the code map leads from bytes to CIDs and back, the character collection from CIDs to
 * Unicode and back. Without a collection there is no Unicode, but codes can still be read.
 */
#include "pdf/fonts/cmapencoding.h"

#include "base/trace.h"
#include "fonts/formats/unicodeblocks.h"
#include "pdf/postscript/scanner.h"

#include <algorithm>

namespace PDF {
namespace {

// Predefined CMaps build on each other in three steps at most.
constexpr int kLongestChain = 8;
// Real files have a few of each; all cost time for every code that is read.
constexpr std::size_t kMostCodeSpaces = 64;
constexpr std::size_t kMostUndefinedRanges = 256;

// Reads the operators of a CMap file (Adobe Technical Note 5014). What is damaged ends its block only.
class CCMapReader {
public:
    explicit CCMapReader(const BSE::CByteStreamPtr& data) : m_scanner(data) {}

    // Looks at one token at a time and remembers the name just before it, since `usecmap` follows
    // its operand. Any other kind of token clears that name.
    CCodeMap Read() {
        std::string literal;
        bool isScanned = false; // a block ends with a token that isn't its own
        while (isScanned || m_scanner.NextToken()) {
            isScanned = false;
            const PS::TTokenType type = m_scanner.GetType();
            const std::string name(m_scanner.GetText());
            if (type == PS::TTokenType::Name || type == PS::TTokenType::ExecutableName) {
                // When a value or block stopped at a token it couldn't use, the loop looks at that
                // token without scanning on, so an operator behind a damaged entry isn't lost.
                isScanned = ReadValue(name) || ReadBlock(name);
                if (name == "usecmap") m_map.parent = FindPredefinedCMap(literal);
            }
            literal = type == PS::TTokenType::Name ? name : std::string();
        }
        // Blocks may come in any order, so the ranges are sorted once all of them are in.
        for (CCodeRangeArray& cids : m_map.cids) cids.Sort();
        // The arrays are indexed by code length less one. A map that has CIDs for one-byte codes,
        // none for two-byte codes and no parent gets the code space 00 to FF, as it names none
        // itself.
        if (m_map.codeSpaces.empty() && !m_map.parent && m_map.cids[1].empty() && !m_map.cids[0].empty())
            m_map.codeSpaces.push_back({1, 0, 0xFF});
        return std::move(m_map);
    }

private:
    // True when it has read on to a token that is still to be looked at.
    bool ReadValue(std::string_view key) {
        // These names also occur without a value behind them, as in `CMapName currentdict`. There
        // `currentdict` is handed back to Read and the map keeps its name. At the end of the data
        // nothing is handed back.
        if (key != "CMapName" && key != "WMode" && key != "Ordering") return false;
        m_scanner.NextToken();
        const PS::TTokenType type = m_scanner.GetType();
        if (key == "CMapName" && type == PS::TTokenType::Name)
            m_map.name = m_scanner.GetText();
        else if (key == "WMode" && type == PS::TTokenType::Integer)
            m_map.isVertical = m_scanner.GetInteger() != 0;
        else if (key == "Ordering" && type == PS::TTokenType::String)
            m_map.ordering = m_scanner.GetText();
        else
            return type != PS::TTokenType::End;
        return false;
    }

    // True as well when it has read on to such a token.
    bool ReadBlock(std::string_view keyword) {
        if (keyword == "begincodespacerange")
            ReadCodeSpaces();
        else if (keyword == "begincidrange" || keyword == "begincidchar")
            ReadCIDs(keyword.ends_with("range"), false);
        else if (keyword == "beginnotdefrange" || keyword == "beginnotdefchar")
            ReadCIDs(keyword.ends_with("range"), true);
        else
            return false;
        // The readers stop at the first token that doesn't fit, usually the closing operator, and
        // Read goes on from there.
        return m_scanner.GetType() != PS::TTokenType::End;
    }

    void ReadCodeSpaces() {
        // Entries that are damaged or over the limit are still read, so that the ones behind them
        // stay in step.
        for (CCodeMap::CCodeSpace codes; ReadCodes(true, codes);)
            if (AreCodes(codes) && m_map.codeSpaces.size() < kMostCodeSpaces)
                m_map.codeSpaces.push_back(codes);
    }

    void ReadCIDs(bool areRanges, bool isUndefined) {
        for (CCodeMap::CCodeSpace codes; ReadCodes(areRanges, codes);) {
            // Anything but an integer here ends the block, while a CID out of range costs only its
            // own entry.
            if (!m_scanner.NextToken() || m_scanner.GetType() != PS::TTokenType::Integer) return;
            const std::int32_t cid = m_scanner.GetInteger();
            if (cid < 0 || cid > 0xFFFF)
                BSE::Trace(BSE::TraceSeverity::Information, "CMap encoding", "CID out of range %d", cid);
            else if (AreCodes(codes))
                Add(codes.length, codes.first, codes.last, static_cast<std::uint16_t>(cid), isUndefined);
        }
    }

    // The next code of a block, or the first and the last one of a range. False behind the last entry.
    bool ReadCodes(bool isRange, CCodeMap::CCodeSpace& codes) {
        if (!m_scanner.NextToken() || m_scanner.GetType() != PS::TTokenType::String) return false;
        const auto [first, length] = ParseCode(m_scanner.GetText());
        // A single code is a range of one: <8140> gives length 2 with 0x8140 as first and last, so
        // callers treat both forms alike.
        codes = {length, first, first};
        if (!isRange) return true;
        if (!m_scanner.NextToken() || m_scanner.GetType() != PS::TTokenType::String) return false;
        codes.last = ParseCode(m_scanner.GetText()).value;
        return true;
    }

    // Has to hold before Add is called, which uses the length less one as an index.
    static bool AreCodes(const CCodeMap::CCodeSpace& codes) {
        return codes.length >= 1 && codes.length <= kLongestCode && codes.first <= codes.last;
    }

    void Add(int length, std::uint32_t first, std::uint32_t last, std::uint16_t cid, bool isUndefined) {
        // The range is cut where its CIDs would pass 0xFFFF. Codes 0x100 to 0x1FF from CID 0xFFF0
        // on keep min(0xFF, 0xF) = 15 steps, so 0x10F is the last code and gets 0xFFFF. Undefined
        // ranges need no cut, as they are stored with a single CID.
        if (!isUndefined)
            m_map.cids[length - 1].AddRange(first, first + std::min(last - first, 0xFFFFu - cid), cid);
        else if (m_map.undefined.size() < kMostUndefinedRanges)
            m_map.undefined.push_back({length, first, last, cid});
    }

    PS::CScanner m_scanner;
    CCodeMap m_map;
};

// Declared ahead because ReadCMap and GetCMap call each other along the chain of parents.
std::shared_ptr<const CCodeMap> GetCMap(const CObjectPtr& stream, CSharedParts& shared, int chain);

std::shared_ptr<const CCodeMap> ReadCMap(const CObjectPtr& stream, CSharedParts& shared, int chain) {
    const BSE::CByteStreamPtr data = stream.GetDecodedStream();
    if (!data.IsValid()) return nullptr;
    const auto map = std::make_shared<CCodeMap>(CCMapReader(data).Read());
    // The dictionary must name the CMap that `usecmap` names, and alone can give one that is embedded too.
    const CObjectPtr parent = stream["UseCMap"];
    // A parent stream replaces what `usecmap` found, while a name in the dictionary counts only if
    // there is no parent yet.
    if (parent.IsStream()) map->parent = GetCMap(parent, shared, chain + 1);
    if (parent.IsName() && !map->parent) map->parent = FindPredefinedCMap(parent.GetName());
    // The dictionary can only switch vertical writing on. Any other value leaves what the CMap
    // itself says.
    if (stream["WMode"].GetInteger() == 1) map->isVertical = true;
    return map;
}

std::shared_ptr<const CCodeMap> GetCMap(const CObjectPtr& stream, CSharedParts& shared, int chain) {
    // The first map has chain 0, so nine can follow each other at most. This also ends a chain of
    // UseCMap entries that leads back into itself.
    if (chain > kLongestChain) return nullptr;
    return shared.Get<CCodeMap>(stream, [&] { return ReadCMap(stream, shared, chain); });
}

} // namespace

std::shared_ptr<const CCodeMap> ReadCMap(const CObjectPtr& stream, CSharedParts& shared) {
    return GetCMap(stream, shared, 0);
}

CCMapEncoding::CCMapEncoding(std::string_view name) : m_map(FindPredefinedCMap(name)) {
    if (!m_map) {
        BSE::Trace(BSE::TraceSeverity::Error, "Font Encoding", "Unknown encoding %s.", name);
        // Identity-H has to be among the predefined CMaps, since the map is used below without
        // another check.
        m_map = FindPredefinedCMap("Identity-H");
        m_isKnown = false;
    }
    SetOrdering(m_map->ordering);
}

CCMapEncoding::CCMapEncoding(std::shared_ptr<const CCodeMap> map) : m_map(std::move(map)) {
    // An empty map stands in for null, because the other methods use m_map unchecked.
    if (!m_map) m_map = std::make_shared<CCodeMap>();
}

std::u16string CCMapEncoding::GetUnicode(std::uint16_t cid) const {
    std::u16string text = m_ordering ? m_ordering->GetUnicode(cid) : std::u16string();
    if (text.empty())
        BSE::Trace(BSE::TraceSeverity::Error, "Font Encoding", "Unicode for CID %d not found.", int{cid});
    return text;
}

bool CCMapEncoding::GetUnicodes(std::span<char16_t> unicodes) const {
    // Cleared first, so that CIDs without a character read as zero, even when the result is false.
    std::ranges::fill(unicodes, u'\0');
    if (!m_ordering) return false;
    for (const CCodeRange& range : m_ordering->characters)
        for (std::uint32_t cid = range.first; cid <= range.last && cid < unicodes.size(); ++cid)
            unicodes[cid] = static_cast<char16_t>(range.GetValue(cid));
    return true;
}

std::bitset<128> CCMapEncoding::GetUnicodeRanges() const {
    std::bitset<128> bits;
    if (!m_ordering) return bits;
    for (const CCodeRange& range : m_ordering->characters)
        AddUnicodeRangeBits(static_cast<char16_t>(range.value),
                            static_cast<char16_t>(range.GetValue(range.last)), bits);
    return bits;
}

std::optional<std::uint16_t> CCMapEncoding::GetCode(char16_t character) const {
    // Searches the collection backwards, from the character to its CID.
    const auto cid = m_ordering ? m_ordering->characters.FindKey(character) : std::nullopt;
    return cid ? std::optional(static_cast<std::uint16_t>(*cid)) : std::nullopt;
}

std::string CCMapEncoding::GetBytes(std::uint16_t cid) const {
    std::string bytes;
    if (const auto code = m_map->FindCode(cid))
        for (int i = code->length - 1; i >= 0; --i) bytes += static_cast<char>(code->value >> 8 * i);
    return bytes;
}

std::uint32_t CCMapEncoding::GetCodeCount() const {
    const std::uint32_t count = m_map->GetCIDCount();
    if (count != 0 || !m_ordering || m_ordering->characters.empty()) return count;
    // A code map without a count of its own takes that of the collection. Its last range must be
    // the highest: if that ends at CID 999, the count is 1000.
    return std::prev(m_ordering->characters.end())->last + 1;
}

std::string_view CCMapEncoding::GetOrdering() const {
    return m_ordering ? m_ordering->name : "Identity";
}

} // namespace PDF
