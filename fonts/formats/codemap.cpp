/*
 * Splits strings into character codes and translates between codes and CIDs. A map answers from
 * its own tables first and then walks up its parents, so an entry in a child hides the parent's
 * entry for the same code. Code spaces decide only how many bytes a code takes, while the CID
 * tables are kept apart by that length. Nothing here changes a map, which lets several maps share
 * a parent.
 */
#include "fonts/formats/codemap.h"

#include <algorithm>

namespace PDF {
namespace {

// How many bytes at the start of the text are those of a code in the code space.
int CountMatches(const CCodeMap::CCodeSpace& space, std::string_view text) {
    const int count = std::min(space.length, static_cast<int>(std::min<std::size_t>(text.size(), 4)));
    for (int i = 0; i < count; ++i) {
        const int shift = 8 * (space.length - 1 - i);
        const auto byte = static_cast<std::uint8_t>(text[i]);
        // Bytes are compared one by one, not as a whole number. In the space 8140 to 9FFC, the
        // text 81 20 matches one byte, since 20 lies below 40.
        if (byte < (space.first >> shift & 0xFF) || byte > (space.last >> shift & 0xFF)) return i;
    }
    return count;
}

} // namespace

CCharacterCode ParseCode(std::string_view bytes) {
    CCharacterCode code{0, static_cast<int>(std::min<std::size_t>(bytes.size(), 99))};
    // Of more than four bytes only the last four remain in the value; the length then tells that
    // it is no valid code.
    for (const char byte : bytes) code.value = code.value << 8 | static_cast<std::uint8_t>(byte);
    return code;
}

CCharacterCode CCodeMap::ReadCode(std::string_view text) const {
    int nearest = 0;
    int length = kLongestCode;
    for (const CCodeSpace& space : GetCodeSpaces()) {
        const int matches = CountMatches(space, text);
        if (matches == space.length) return ParseCode(text.substr(0, space.length));
        // The code space that comes nearest says how much to skip, and of equal ones the shortest.
        if (matches < nearest || (matches == nearest && space.length >= length)) continue;
        nearest = matches;
        length = space.length;
    }
    // With spaces 00 to 80 and 8140 to 9FFC, the text 81 20 comes nearest to the second, so two
    // bytes are skipped. Empty text gives length 0.
    return ParseCode(text.substr(0, length));
}

std::optional<std::uint16_t> CCodeMap::GetCID(CCharacterCode code) const {
    // Characters of the whole chain come before undefined ranges, so a parent's character beats a
    // child's undefined range.
    if (const auto cid = FindOwnCID(code)) return cid;
    for (const CCodeMap* map = this; map; map = map->parent.get())
        for (const auto& [length, first, last, cid] : map->undefined)
            if (length == code.length && first <= code.value && code.value <= last) return cid;
    return std::nullopt;
}

std::optional<std::uint16_t> CCodeMap::FindOwnCID(CCharacterCode code) const {
    // Guards the index below, since ParseCode can return length 0 or more than 4.
    if (code.length < 1 || code.length > kLongestCode) return std::nullopt;
    for (const CCodeMap* map = this; map; map = map->parent.get())
        if (const auto cid = map->cids[code.length - 1].Lookup(code.value))
            return static_cast<std::uint16_t>(*cid);
    return std::nullopt;
}

std::optional<CCharacterCode> CCodeMap::FindCode(std::uint16_t cid) const {
    for (const CCodeMap* map = this; map; map = map->parent.get()) {
        for (int length = 1; length <= kLongestCode; ++length) {
            const auto code = map->cids[length - 1].FindKey(cid);
            // The code may have another CID in a map that comes first.
            if (code && GetCID({*code, length}) == cid) return CCharacterCode{*code, length};
        }
    }
    return std::nullopt;
}

int CCodeMap::GetCodeLength() const {
    const std::vector<CCodeSpace>& spaces = GetCodeSpaces();
    const int length = spaces.front().length;
    const bool isOnly =
        std::ranges::all_of(spaces, [&](const auto& space) { return space.length == length; });
    return isOnly && length <= 2 ? length : 0;
}

bool CCodeMap::IsIdentity() const {
    // A map that adds nothing but its name or direction is as much an identity as its parent.
    if (IsEmpty() && parent) return parent->IsIdentity();
    const int length = GetCodeLength();
    if (parent || length == 0 || cids[length - 1].size() != 1) return false;
    return *cids[length - 1].begin() == CCodeRange{0, length == 1 ? 0xFFu : 0xFFFFu, 0};
}

std::uint32_t CCodeMap::GetCIDCount() const {
    std::uint32_t count = parent ? parent->GetCIDCount() : 0;
    for (const CCodeRangeArray& table : cids)
        for (const CCodeRange& range : table) count = std::max(count, range.GetValue(range.last) + 1);
    for (const CUndefinedRange& range : undefined) count = std::max(count, range.cid + 1u);
    return std::min(count, 0x10000u);
}

const std::vector<CCodeMap::CCodeSpace>& CCodeMap::GetCodeSpaces() const {
    static const std::vector<CCodeSpace> kTwoBytes(1);
    // A map's own code spaces replace those of its parent. The result is never empty, which
    // GetCodeLength relies on.
    if (!codeSpaces.empty()) return codeSpaces;
    return parent ? parent->GetCodeSpaces() : kTwoBytes;
}

bool CCodeMap::IsEmpty() const {
    return undefined.empty() && std::ranges::all_of(cids, &CCodeRangeArray::empty);
}

} // namespace PDF
