/*
 * Converts the "cmap" table between its bytes and lists of code and glyph pairs, and picks the
 * list that suits a simple font. Reading walks the directory and hands each offset to a subtable
 * reader, which expands the known formats into one sorted list without duplicates or missing
 * glyphs; a subtable it can't expand is kept as raw bytes. Writing goes the other way: it chooses
 * a format that can hold the list, builds the body and lays the directory in front. The lookups
 * and all writers rely on the mappings being sorted by code, so SortMappings must run after codes
 * are added or changed.
 */
#include "fonts/formats/cmap.h"

#include "fonts/formats/bytereader.h"

#include <algorithm>
#include <map>

namespace TTF {
namespace {

constexpr std::uint16_t kUnicodePlatform = 0;
constexpr std::uint16_t kMacintosh = 1;
constexpr std::uint16_t kWindows = 3;
constexpr std::uint16_t kSymbol = 0; // encodings of the Windows platform
constexpr std::uint16_t kBasicPlane = 1;
constexpr std::uint16_t kAllPlanes = 10;

constexpr std::uint16_t kLastFormat = 14;
constexpr std::uint16_t kVariations = 14; // of characters; the only format whose length stands in front

// Segments may overlap, and so may subtables: a few bytes can ask for billions of mappings.
constexpr std::size_t kMostMappings = 1 << 20;
// 4194304, counted in mappings and in bytes kept raw, over all subtables together. CCMap::Read
// tests it before each subtable, so the last one may go beyond it.
constexpr std::size_t kMostWork = 4 * kMostMappings;

// Reads one subtable; false when its format isn't known or its segments make no sense.
class CSubtableReader {
public:
    CSubtableReader(TBytes cmap, std::size_t offset) : m_cmap(cmap), m_offset(offset) {}

    bool Read(CCMapSubtable& to) {
        PS::CByteReader in(m_cmap, m_offset);
        to.format = in.ReadUInt16();
        // Formats below 8 have 16-bit lengths and languages; the later ones have 32-bit fields
        // behind two bytes of padding.
        if (to.format < 8) {
            m_length = in.ReadUInt16();
            to.language = in.ReadUInt16();
        } else {
            if (to.format != kVariations) in.ReadUInt16();
            m_length = in.ReadUInt32();
            to.language = in.ReadUInt32();
        }
        const bool isOk = in.IsOk() && ReadMappings(to.format, in);
        // Taken before duplicates and missing glyphs are dropped, since expanding those cost time
        // too.
        m_work = m_mappings.size();
        if (!isOk) return false;
        // Sorting must come before the removal of glyph 0. The first mapping of a code counts even
        // when it says there is no glyph; otherwise a later duplicate would take its place.
        SortMappings(m_mappings);
        std::erase_if(m_mappings, [](const CMapping& mapping) { return mapping.glyph == 0; });
        to.mappings = std::move(m_mappings);
        return true;
    }

    [[nodiscard]] std::size_t GetWork() const { return m_work; }
    // What the subtable occupies, as far as it lies in the table.
    [[nodiscard]] TBytes GetBytes() const {
        // Works only after Read, which sets the length, also when it then fails on the mappings.
        // The offset must lie within the table, as CCMap::Read checks, or the subtraction would
        // wrap.
        return m_cmap.subspan(m_offset, std::min<std::size_t>(m_length, m_cmap.size() - m_offset));
    }

private:
    bool ReadMappings(std::uint16_t format, PS::CByteReader& in) {
        switch (format) {
        case 0:
            return ReadList(in, 0, 256, 1);
        case 2:
            return ReadFormat2(in);
        case 4:
            return ReadFormat4(in);
        case 6: {
            // Read in a statement of its own because the first code stands before the count, and
            // C++ doesn't fix the order in which arguments are evaluated.
            const std::uint32_t first = in.ReadUInt16();
            return ReadList(in, first, in.ReadUInt16(), 2);
        }
        case 10: {
            const std::uint32_t first = in.ReadUInt32();
            return ReadList(in, first, in.ReadUInt32(), 2);
        }
        case 12:
            return ReadFormat12(in);
        default:
            // The caller then keeps the bytes as they are.
            return false;
        }
    }

    bool Add(std::uint32_t code, std::uint32_t glyph) {
        // The cast keeps the low 16 bits, which gives the modulo 65536 arithmetic that the deltas
        // of formats 2 and 4 count on.
        m_mappings.push_back({code, static_cast<std::uint16_t>(glyph)});
        return m_mappings.size() <= kMostMappings;
    }

    bool ReadList(PS::CByteReader& in, std::uint32_t first, std::uint32_t count, int size) {
        // What a cut list lacks has no glyph.
        for (std::uint32_t i = 0; i < count && in.IsOk(); ++i) {
            const std::uint16_t glyph = size == 1 ? in.ReadByte() : in.ReadUInt16();
            // The test after the read keeps a value from beyond the end out of the list. The
            // mappings before it stay, and the subtable still counts as read.
            if (in.IsOk() && !Add(first + i, glyph)) return false;
        }
        return true;
    }

    // One-byte codes and, behind certain first bytes, two-byte codes.
    bool ReadFormat2(PS::CByteReader& in) {
        std::array<std::uint16_t, 256> keys{};
        for (std::uint16_t& key : keys) key = in.ReadUInt16();
        const std::size_t headers = in.GetPosition();
        for (std::uint32_t high = 0; high < 256; ++high) {
            // A key is a distance in bytes from the first header, so several first bytes can share
            // one header.
            PS::CByteReader header(m_cmap, headers + keys[high]);
            const std::uint32_t first = header.ReadUInt16();
            const std::uint32_t count = header.ReadUInt16();
            const std::uint16_t delta = header.ReadUInt16();
            const std::size_t glyphs = header.GetPosition() + header.ReadUInt16();
            if (!header.IsOk()) return false;
            const auto add = [&](std::uint32_t code, std::uint32_t index) {
                const std::uint16_t glyph = PS::CByteReader(m_cmap, glyphs + 2 * index).ReadUInt16();
                // Glyph 0 means that there is none and must not be shifted by the delta into a
                // real glyph.
                return Add(code, glyph == 0 ? 0u : glyph + delta);
            };
            // Key 0 marks a byte that is a whole code by itself. It gets at most one mapping,
            // looked up at its own place in the first header's range.
            if (keys[high] == 0) {
                if (high >= first && high - first < count && !add(high, high - first)) return false;
                continue;
            }
            // The second byte must stay below 256, or it would spill into the first. First byte
            // 0x81 with a range from 0x40 gives 0x8142 for i = 2.
            for (std::uint32_t i = 0; i < count && first + i < 256; ++i) {
                if (!add(high << 8 | (first + i), i)) return false;
            }
        }
        return true;
    }

    bool ReadFormat4(PS::CByteReader& in) {
        std::size_t count = in.ReadUInt16() / 2;
        // Skips three search fields that the reader doesn't need. Behind the ends lie two bytes of
        // padding, then starts, deltas and offsets. For two segments with the ends at 14, these
        // lie at 20, 24 and 28, and the glyph list begins at 32.
        const std::size_t ends = in.GetPosition() + 6;
        const std::size_t starts = ends + 2 * count + 2;
        // Covers the three arrays from the starts on, and so the ends before them, but not the
        // glyph list.
        if (starts + 6 * count > m_cmap.size()) return false;
        const auto read = [this](std::size_t position) {
            return std::uint32_t{PS::CByteReader(m_cmap, position).ReadUInt16()};
        };
        for (std::size_t i = 0; i < count; ++i) {
            const std::uint32_t end = read(ends + 2 * i);
            const std::uint32_t start = read(starts + 2 * i);
            const std::uint32_t delta = read(starts + 2 * (count + i));
            const std::size_t offsetAt = starts + 2 * (2 * count + i);
            const std::uint32_t offset = read(offsetAt);
            // Some fonts mark the closing segment so.
            if (offset == 0xFFFF) continue;
            // The code has 32 bits, so an end of 0xFFFF can't make the loop run round. 0xFFFF
            // itself belongs to the closing segment and is never mapped.
            for (std::uint32_t code = start; code <= end && code != 0xFFFF; ++code) {
                // Add cuts the sum to 16 bits: code 0x41 with delta 0xFFC4 gives 0x10005, which is
                // glyph 5.
                std::uint32_t glyph = code + delta;
                if (offset != 0) {
                    // The offset counts from its own field, hence offsetAt. As in format 2, a
                    // listed 0 stays 0.
                    glyph = read(offsetAt + offset + 2 * (code - start));
                    if (glyph != 0) glyph += delta;
                }
                if (!Add(code, glyph)) return false;
            }
        }
        return true;
    }

    bool ReadFormat12(PS::CByteReader& in) {
        const std::uint32_t count = in.ReadUInt32();
        for (std::uint32_t i = 0; i < count && in.IsOk(); ++i) {
            const std::uint32_t first = in.ReadUInt32();
            const std::uint32_t last = in.ReadUInt32();
            const std::uint32_t glyph = in.ReadUInt32();
            // Stricter than ReadList: one bad or cut group rejects the whole subtable, which is
            // then kept raw. The upper limit also keeps the loop below from wrapping.
            if (!in.IsOk() || last < first || last > 0x10FFFF) return false;
            for (std::uint32_t code = first; code <= last; ++code) {
                if (!Add(code, glyph + (code - first))) return false;
            }
        }
        return in.IsOk();
    }

    TBytes m_cmap;
    std::size_t m_offset;
    std::size_t m_length = 0;
    std::size_t m_work = 0;
    std::vector<CMapping> m_mappings;
};

// Writes the low bytes of the value, highest first, and drops the rest. With size 2, 0x1234
// becomes 0x12 and 0x34, and a negative difference wraps as the deltas need.
void Append(TTable& to, std::size_t size, std::size_t value) {
    while (size-- > 0) to.push_back(static_cast<std::uint8_t>(value >> 8 * size));
}

void Append16(TTable& to, std::size_t value) {
    Append(to, 2, value);
}

// Mappings whose codes follow each other.
struct CSegment {
    std::size_t first; // places in the list of mappings
    std::size_t end;
    bool isIndexed; // glyphs are listed instead of computed
};

// Runs of following glyphs are computed from the code. Where they are short and their codes touch, listing
// the glyphs takes less room than another segment.
std::vector<CSegment> MakeSegments(std::span<const CMapping> mappings) {
    // A segment takes eight bytes over the four arrays and a listed glyph takes two, so listing up
    // to four glyphs costs no more than another segment.
    constexpr std::size_t kShortRun = 4;
    std::vector<CSegment> segments;
    for (std::size_t first = 0, end = 0; first < mappings.size(); first = end) {
        for (end = first + 1; end < mappings.size(); ++end) {
            if (mappings[end].code != mappings[end - 1].code + 1 ||
                mappings[end].glyph != mappings[end - 1].glyph + 1)
                break;
        }
        // The previous segment must be short or already indexed, because joining lists all of its
        // glyphs too. Codes 65, 66 and 67 with glyphs 10, 11 and 40 make runs of two and one,
        // which join into one indexed segment.
        const bool continues =
            !segments.empty() && mappings[first].code == mappings[first - 1].code + 1 &&
            end - first <= kShortRun &&
            (segments.back().isIndexed || segments.back().end - segments.back().first <= kShortRun);
        if (continues) {
            segments.back().end = end;
            segments.back().isIndexed = true;
        } else {
            segments.push_back({first, end, false});
        }
    }
    return segments;
}

// Expects all codes to be below 0xFFFF, which the closing segment takes. Offsets too big for 16
// bits do no harm, since a body that long is replaced by format 12 in WriteSubtable.
TTable WriteFormat4(std::span<const CMapping> mappings) {
    const std::vector<CSegment> segments = MakeSegments(mappings);
    const std::size_t count = segments.size() + 1; // one more closes the list
    std::size_t power = 1;
    std::size_t exponent = 0;
    // Finds the largest power of two that isn't above the count. For five segments that is 4 with
    // exponent 2, and the fields are 10, 8, 2 and 2.
    for (; power * 2 <= count; power *= 2) ++exponent;

    TTable table;
    for (const std::size_t value : {2 * count, 2 * power, exponent, 2 * (count - power)})
        Append16(table, value);
    for (const CSegment& segment : segments) Append16(table, mappings[segment.end - 1].code);
    Append16(table, 0xFFFF);
    Append16(table, 0);
    for (const CSegment& segment : segments) Append16(table, mappings[segment.first].code);
    Append16(table, 0xFFFF);
    for (const CSegment& segment : segments) {
        const CMapping& mapping = mappings[segment.first];
        // The inverse of the sum in ReadFormat4: glyph 5 for code 0x41 gives 0xFFC4. Indexed
        // segments take 0, so their listed glyphs count as they are.
        Append16(table, segment.isIndexed ? 0 : mapping.glyph - mapping.code);
    }
    // Makes the closing code 0xFFFF wrap to glyph 0.
    Append16(table, 1);
    TTable glyphs;
    // An offset spans the rest of the offset array and the glyphs listed so far, so it must be
    // written before the segment's own glyphs are added. With a count of 3, the segment at index 1
    // gets 4 when nothing is listed yet.
    for (std::size_t i = 0; i < segments.size(); ++i) {
        // Counted from this very field.
        Append16(table, segments[i].isIndexed ? 2 * (count - i) + glyphs.size() : 0);
        for (std::size_t j = segments[i].first; segments[i].isIndexed && j < segments[i].end; ++j)
            Append16(glyphs, mappings[j].glyph);
    }
    Append16(table, 0);
    table.insert(table.end(), glyphs.begin(), glyphs.end());
    return table;
}

TTable WriteFormat12(std::span<const CMapping> mappings) {
    TTable groups;
    for (std::size_t first = 0, end = 0; first < mappings.size(); first = end) {
        for (end = first + 1; end < mappings.size(); ++end) {
            // Compares with the start of the run, so a group holds codes and glyphs that rise
            // together. Computing in size_t keeps glyph 65535 from being followed by 0.
            if (mappings[end].code - mappings[first].code != end - first ||
                std::size_t{mappings[end].glyph} != mappings[first].glyph + (end - first))
                break;
        }
        for (const std::size_t value :
             {std::size_t{mappings[first].code}, std::size_t{mappings[end - 1].code},
              std::size_t{mappings[first].glyph}})
            Append(groups, 4, value);
    }
    TTable table;
    // Each group takes 12 bytes. The count stands in front but is known only now, which is why the
    // groups have a buffer of their own.
    Append(table, 4, groups.size() / 12);
    table.insert(table.end(), groups.begin(), groups.end());
    return table;
}

TTable WriteFormat6(std::span<const CMapping> mappings) {
    const std::uint32_t first = mappings.empty() ? 0 : mappings.front().code;
    const std::uint32_t end = mappings.empty() ? 0 : mappings.back().code + 1;
    // One entry for each code from the first to the last, with gaps left at 0, the missing glyph.
    // Codes 32 and 35 take four entries and 12 bytes in all.
    TTable table(2 * std::size_t{end - first} + 4);
    common::StoreBigEndian(&table[0], static_cast<std::uint16_t>(first));
    common::StoreBigEndian(&table[2], static_cast<std::uint16_t>(end - first));
    for (const CMapping& mapping : mappings)
        common::StoreBigEndian(&table[4 + 2 * std::size_t{mapping.code - first}], mapping.glyph);
    return table;
}

TTable WriteFormat0(std::span<const CMapping> mappings) {
    TTable table(256);
    // Codes and glyphs must be below 256, which WriteSubtable checks before it chooses this
    // format.
    for (const CMapping& mapping : mappings) table[mapping.code] = static_cast<std::uint8_t>(mapping.glyph);
    return table;
}

TTable WriteSubtable(const CCMapSubtable& subtable) {
    // Raw bytes still have their own header, so they go out unchanged.
    if (!subtable.IsUnderstood()) return subtable.unread;
    const std::span<const CMapping> mappings = subtable.mappings;
    const std::uint32_t last = mappings.empty() ? 0 : mappings.back().code;
    const bool fitsBytes = last < 256 && std::ranges::all_of(mappings, [](const CMapping& mapping) {
                               return mapping.glyph < 256;
                           });
    std::uint16_t format = subtable.format;
    // The steps build on each other: a format that can't hold the codes gives way to a wider one.
    // Code 0x1F600 in format 0 leads to 6, then to 4, whose body isn't built, and so to 12. Format
    // 10 also ends there.
    if (format == 0 && !fitsBytes) format = 6;
    if (format == 2 || (format == 6 && last >= 0xFFFF)) format = 4;
    TTable body;
    if (format == 0)
        body = WriteFormat0(mappings);
    else if (format == 6)
        body = WriteFormat6(mappings);
    else if (format == 4 && last < 0xFFFF)
        body = WriteFormat4(mappings);
    // A length of 16 bits must hold the subtable with its six bytes of header.
    if ((body.empty()) || body.size() > 0xFFFF - 6) {
        format = 12;
        body = WriteFormat12(mappings);
    }
    TTable table;
    Append16(table, format);
    if (format == 12) {
        Append16(table, 0);
        Append(table, 4, body.size() + 12);
        Append(table, 4, subtable.language);
    } else {
        Append16(table, body.size() + 6);
        Append16(table, subtable.language);
    }
    table.insert(table.end(), body.begin(), body.end());
    return table;
}

} // namespace

void SortMappings(std::vector<CMapping>& mappings) {
    // A stable sort leaves equal codes in the order they came, so that unique keeps the first of
    // them.
    std::ranges::stable_sort(mappings, {}, &CMapping::code);
    const auto isRepeated = [](const CMapping& a, const CMapping& b) { return a.code == b.code; };
    mappings.erase(std::unique(mappings.begin(), mappings.end(), isRepeated), mappings.end());
}

std::uint16_t CCMapSubtable::GetGlyph(std::uint32_t code) const {
    const auto found = std::ranges::lower_bound(mappings, code, {}, &CMapping::code);
    return found != mappings.end() && found->code == code ? found->glyph : std::uint16_t{0};
}

CCMap CCMap::Read(TBytes table) {
    CCMap cmap;
    PS::CByteReader in(table);
    in.ReadUInt16(); // the version
    const unsigned count = in.ReadUInt16();
    std::size_t work = 0;
    for (unsigned i = 0; i < count && work <= kMostWork; ++i) {
        CCMapSubtable subtable;
        subtable.platformID = in.ReadUInt16();
        subtable.encodingID = in.ReadUInt16();
        const std::size_t offset = in.ReadUInt32();
        // A cut directory ends the reading, but the subtables found so far are kept.
        if (!in.IsOk()) break;
        // Skips only this entry. It also guarantees what GetBytes needs, an offset within the
        // table.
        if (offset + 2 >= table.size()) continue;
        CSubtableReader reader(table, offset);
        if (!reader.Read(subtable)) {
            const TBytes bytes = reader.GetBytes();
            // Empty raw bytes must not be kept, because IsUnderstood would take them for a
            // subtable that was read.
            if (bytes.empty() || subtable.format > kLastFormat) continue;
            subtable.unread.assign(bytes.begin(), bytes.end());
        }
        work += reader.GetWork() + subtable.unread.size();
        cmap.subtables.push_back(std::move(subtable));
    }
    return cmap;
}

TTable CCMap::Write() const {
    TTable table;
    Append16(table, 0);
    Append16(table, subtables.size());
    TTable bodies;
    // Equal bodies are stored once, and their directory entries share the offset. The key is the
    // whole body, the value its place among the bodies.
    std::map<TTable, std::size_t> written;
    for (const CCMapSubtable& subtable : subtables) {
        TTable body = WriteSubtable(subtable);
        const auto [place, isNew] = written.try_emplace(std::move(body), bodies.size());
        if (isNew) bodies.insert(bodies.end(), place->first.begin(), place->first.end());
        Append16(table, subtable.platformID);
        Append16(table, subtable.encodingID);
        // Offsets count from the start of the table, past 4 bytes of header and 8 for each entry.
        // With two subtables the first body lies at 20.
        Append(table, 4, 4 + 8 * subtables.size() + place->second);
    }
    table.insert(table.end(), bodies.begin(), bodies.end());
    return table;
}

const CCMapSubtable* CCMap::Find(std::uint16_t platform, std::uint16_t encoding) const {
    const auto found = std::ranges::find_if(subtables, [&](const CCMapSubtable& subtable) {
        return subtable.IsUnderstood() && subtable.Is(platform, encoding);
    });
    return found == subtables.end() ? nullptr : &*found;
}

// Prefers the Windows encoding that fits the font, then Macintosh, then any Unicode subtable. A
// symbolic font that has only Windows encoding 1 and Macintosh 0 therefore gets the Macintosh one.
const CCMapSubtable* CCMap::Select(bool isSymbolic) const {
    const auto find = [this](std::uint16_t windowsEncoding) -> const CCMapSubtable* {
        if (const auto* subtable = Find(kWindows, windowsEncoding)) return subtable;
        if (const auto* subtable = Find(kMacintosh, 0)) return subtable;
        const auto found = std::ranges::find_if(subtables, [](const CCMapSubtable& subtable) {
            return subtable.IsUnderstood() && subtable.platformID == kUnicodePlatform;
        });
        return found == subtables.end() ? nullptr : &*found;
    };
    if (const auto* subtable = find(isSymbolic ? kSymbol : kBasicPlane)) return subtable;
    // Macintosh and Unicode have already failed here, so only the other Windows encoding can still
    // be found.
    if (const auto* subtable = find(isSymbolic ? kBasicPlane : kSymbol)) return subtable;
    return Find(kWindows, kAllPlanes);
}

} // namespace TTF
