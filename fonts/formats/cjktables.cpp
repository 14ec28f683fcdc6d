/*
 * Unpacks predefined CMaps and character collections from compact strings when they are first
 * asked for, and keeps the results for the life of the process. A lookup by name tries the
 * built-in identity first, then the packed table, and unpacks under a lock into a static map. The
 * unpacker is a cursor that only moves forward, so the order of its reads is the data format. A
 * CMap finds its parent through the same lookup, so the chain above it is unpacked with it.
 */
#include "fonts/formats/cjktables.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <mutex>

namespace PDF {
namespace {

struct CPackedCMap {
    std::string_view name;
    std::string_view ordering;
    std::string_view parent;
    std::string_view data;
};
struct CPackedCollection {
    std::string_view name;
    std::string_view data;
};
#include "fonts/formats/cjktables.inc"

// Reads what scripts/cjktables.py wrote: numbers in printable characters, the last digit of each from ']' on.
class CUnpacker {
public:
    // Only the start is kept. Each number marks its own end, so callers must read exactly as many
    // as were written.
    explicit CUnpacker(std::string_view data) : m_next(data.data()) {}

    std::uint64_t ReadWide() {
        std::uint64_t number = 0;
        for (;;) {
            const char digit = *m_next++;
            if (digit >= ']') return number * 34 + static_cast<std::uint64_t>(digit - ']');
            number = number * 28 + static_cast<std::uint64_t>(digit - '#');
        }
    }

    std::uint32_t ReadNumber() { return static_cast<std::uint32_t>(ReadWide()); }

    CCodeRangeArray ReadRanges() {
        CCodeRangeArray ranges;
        std::uint32_t code = 0;
        std::uint32_t value = 0;
        for (std::uint32_t left = ReadNumber(); left > 0; --left) {
            // The rest is the distance from the code after the previous range. Doubled, it can
            // need 33 bits, hence the wide read. At code 0, a 65 starts a longer range at 32.
            const std::uint64_t start = ReadWide(); // the lowest bit: whether it is more than one code
            const auto first = static_cast<std::uint32_t>(code + start / 2);
            const std::uint32_t last = start % 2 != 0 ? first + 1 + ReadNumber() : first;
            const std::uint32_t change = ReadNumber(); // odd numbers are negative
            // A change of 2 adds 1, while 1 subtracts 1 and 3 subtracts 2, by unsigned wraparound.
            value += change % 2 != 0 ? ~(change / 2) : change / 2;
            ranges.AddRange(first, last, value);
            code = last + 1;
            // The value moves on with the code, so a range that continues the numbering has change
            // 0. After codes 32 to 126 with values from 1, the next expected value is 96.
            value += code - first;
        }
        return ranges;
    }

private:
    const char* m_next;
};

std::shared_ptr<const CCodeMap> Unpack(const CPackedCMap& packed) {
    const auto map = std::make_shared<CCodeMap>();
    map->name = packed.name;
    map->ordering = packed.ordering;
    map->isVertical = packed.name.ends_with('V');
    map->parent = FindPredefinedCMap(packed.parent);
    CUnpacker data(packed.data);
    map->codeSpaces.resize(data.ReadNumber());
    for (auto& [length, first, last] : map->codeSpaces) {
        length = static_cast<int>(data.ReadNumber());
        first = data.ReadNumber();
        last = data.ReadNumber();
    }
    map->undefined.resize(data.ReadNumber());
    for (auto& [length, first, last, cid] : map->undefined) {
        length = static_cast<int>(data.ReadNumber());
        first = data.ReadNumber();
        last = data.ReadNumber();
        cid = static_cast<std::uint16_t>(data.ReadNumber());
    }
    for (CCodeRangeArray& cids : map->cids) cids = data.ReadRanges();
    return map;
}

std::shared_ptr<const CCodeMap> MakeIdentity(std::string_view name) {
    const auto map = std::make_shared<CCodeMap>();
    map->name = name;
    map->ordering = "Identity";
    map->isVertical = name.ends_with('V');
    // The default code space is two bytes from 0000 to FFFF, so the CIDs go into the table for
    // length 2, at index 1.
    map->codeSpaces.resize(1);
    map->cids[1].AddRange(0, 0xFFFF, 0);
    return map;
}

CCJKOrdering Unpack(const CPackedCollection& packed) {
    CUnpacker data(packed.data);
    CCJKOrdering ordering{packed.name, data.ReadRanges(), {}};
    ordering.sequences.resize(data.ReadNumber());
    std::uint32_t cid = 0;
    for (CCJKOrdering::CSequence& sequence : ordering.sequences) {
        // Stored as distances, the CIDs come out in the ascending order that the search in
        // GetUnicode needs.
        cid += data.ReadNumber();
        sequence.cid = static_cast<std::uint16_t>(cid);
        sequence.text.resize(data.ReadNumber());
        for (char16_t& unit : sequence.text) unit = static_cast<char16_t>(data.ReadNumber());
    }
    return ordering;
}

} // namespace

std::u16string CCJKOrdering::GetUnicode(std::uint16_t cid) const {
    const auto character = characters.Lookup(cid);
    if (character == 0xFFFD) return {}; // .notdef: what is written for it would pass for text
    // Zero and values that don't fit one unit lead on to the sequences.
    if (character && *character > 0 && *character < 0xFFFF)
        return std::u16string(1, static_cast<char16_t>(*character));
    const auto sequence = std::ranges::lower_bound(sequences, cid, {}, &CSequence::cid);
    return sequence != sequences.end() && sequence->cid == cid ? sequence->text : std::u16string();
}

std::shared_ptr<const CCodeMap> FindPredefinedCMap(std::string_view name) {
    static const std::array kIdentity{MakeIdentity("Identity-H"), MakeIdentity("Identity-V")};
    for (const auto& map : kIdentity)
        if (map->name == name) return map;

    // The binary search needs kPackedCMaps sorted by name.
    const auto packed = std::ranges::lower_bound(kPackedCMaps, name, {}, &CPackedCMap::name);
    if (packed == std::end(kPackedCMaps) || packed->name != name) return nullptr;
    static std::recursive_mutex lock; // a map looks for its parent
    static std::map<std::string_view, std::shared_ptr<const CCodeMap>> maps;
    const std::lock_guard guard(lock);
    // The key views the packed table, not the caller's string, which may be gone later. The
    // reference stays valid while Unpack adds parents, because a std::map doesn't move its
    // entries.
    std::shared_ptr<const CCodeMap>& map = maps[packed->name];
    if (!map) map = Unpack(*packed);
    return map;
}

const CCJKOrdering* FindCJKOrdering(std::string_view name) {
    static const CCJKOrdering kIdentity = [] {
        CCJKOrdering identity{"Identity", {}, {}};
        // CID 5 becomes U+E005. It must stay a single range, since HasUnicode tells Identity by
        // that.
        identity.characters.AddRange(0, 0xFFFF, 0xE000);
        return identity;
    }();
    if (name == kIdentity.name) return &kIdentity;

    const auto packed = std::ranges::find(kPackedCollections, name, &CPackedCollection::name);
    if (packed == std::end(kPackedCollections)) return nullptr;
    static std::mutex lock;
    static std::map<std::string_view, CCJKOrdering> orderings;
    const std::lock_guard guard(lock);
    const auto known = orderings.find(packed->name);
    // Entries are never erased or moved, so the pointer stays valid after the lock is released.
    return known != orderings.end() ? &known->second
                                    : &orderings.emplace(packed->name, Unpack(*packed)).first->second;
}

} // namespace PDF
