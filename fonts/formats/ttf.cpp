/*
 * Holds a font as a map from tag to table bytes. Reading goes in two stages: the directory is
 * walked and the known tables are copied, then the tables are checked against each other and small
 * disagreements are settled. Accessors decode the bytes anew at each call, so a changed glyph
 * count or offset size counts from the next call on. Writing lays the map out as a file with a new
 * directory and new sums. Collections are listed separately, and the offset of a listed member is
 * what Read takes to load it.
 */
#include "fonts/formats/ttf.h"

#include "base/trace.h"
#include "common/budget.h"
#include "fonts/formats/bytereader.h"
#include "fonts/formats/glyf.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace TTF {

struct CTableRecord {
    std::string tag;
    std::size_t offset;
    std::size_t length;
};

namespace {

constexpr std::uint32_t kCollectionVersion = 0x74746366; // "ttcf"
constexpr std::uint32_t kWholeFileSum = 0xB1B0AFBA;

// ReadTables finds tags here by binary search, so they must stand in the order of their bytes,
// capitals before small letters. Short tags keep their blanks, as they do in the file.
constexpr std::string_view kKnownTables[] = {
    "BASE", "CFF ", "DSIG", "EBDT", "EBLC", "EBSC", "GDEF", "GPOS", "GSUB", "JSTF", "LTSH",
    "OS/2", "PCLT", "VDMX", "VORG", "Zapf", "acnt", "avar", "bdat", "bhed", "bloc", "bsln",
    "cmap", "cvar", "cvt ", "fdsc", "feat", "fmtx", "fpgm", "fvar", "gasp", "glyf", "gvar",
    "hdmx", "head", "hhea", "hmtx", "hsty", "just", "kern", "lcar", "loca", "maxp", "mort",
    "morx", "name", "opbd", "post", "prep", "prop", "trak", "vhea", "vmtx",
};
static_assert(std::ranges::is_sorted(kKnownTables));

void Complain(std::string_view message) {
    BSE::Trace(BSE::TraceSeverity::Error, "TTF", message);
}

// A count that promises more records than the file holds does no harm: the first one that can't be
// read whole ends the loop, and those before it are kept. Offsets and lengths are passed on as
// stated; GetBytes fits them to the file.
std::vector<CTableRecord> ReadDirectory(TBytes file, std::size_t offset) {
    PS::CByteReader in(file, offset);
    in.ReadUInt32(); // the version
    const unsigned count = in.ReadUInt16();
    // Three numbers that help a binary search. They follow from the count, and Write computes them
    // again.
    in.ReadBytes(6);
    std::vector<CTableRecord> records;
    for (unsigned i = 0; i < count; ++i) {
        const TBytes tag = in.ReadBytes(4);
        in.ReadUInt32(); // the sum
        const std::size_t start = in.ReadUInt32();
        const std::size_t length = in.ReadUInt32();
        if (!in.IsOk()) break;
        records.push_back({std::string(tag.begin(), tag.end()), start, length});
    }
    return records;
}

// What the file holds of a table.
TBytes GetBytes(TBytes file, const CTableRecord& record) {
    // This has to come first, as the subtraction below would wrap around for an offset behind the
    // end.
    if (record.offset > file.size()) return {};
    return file.subspan(record.offset, std::min(record.length, file.size() - record.offset));
}

// The sum of all numbers of 32 bits, with zeros behind the last bytes.
std::uint32_t GetSum(TBytes table) {
    std::uint32_t sum = 0;
    std::size_t i = 0;
    for (; i + 4 <= table.size(); i += 4) sum += common::LoadBigEndian<std::uint32_t>(&table[i]);
    // At most three bytes are left, so the shift takes the values 24, 16 and 8: a rest of 1 and 2
    // adds 0x01020000.
    for (unsigned shift = 24; i < table.size(); ++i, shift -= 8) sum += std::uint32_t{table[i]} << shift;
    return sum;
}

// "Arial Bold" equals "ArialBold", but capitals and small letters differ.
bool IsEqualWithoutBlanks(std::u16string_view a, std::u16string_view b) {
    const auto squeeze = [](std::u16string text) {
        std::erase(text, u' ');
        return text;
    };
    return squeeze(std::u16string(a)) == squeeze(std::u16string(b));
}

} // namespace

std::vector<CMember> ReadCollection(TBytes file) {
    PS::CByteReader in(file);
    std::vector<CMember> members;
    if (in.ReadUInt32() != kCollectionVersion) return members;
    in.ReadUInt32();
    const std::size_t count = in.ReadUInt32();
    // Members may share directories and names. Together the largest collections have a tenth of this.
    common::Budget bytes(4'000'000);
    for (std::size_t number = 0; number < count; ++number) {
        const std::size_t offset = in.ReadUInt32();
        if (!in.IsOk()) break;
        const std::vector<CTableRecord> records = ReadDirectory(file, offset);
        const auto name = std::ranges::find(records, "name", &CTableRecord::tag);
        // Paid before the names are decoded, since many members may point to one big table and
        // make a small file cost much work. A member with 20 tables and a name table of 1000 bytes
        // takes 16 * 21 + 1000 = 1336. When the budget is used up, the members found so far are
        // the result.
        if (!bytes.Take(16 * (records.size() + 1) + (name != records.end() ? name->length : 0))) break;
        if (name == records.end()) continue;
        CFontNames names = CName::Read(GetBytes(file, *name)).GetFontNames();
        if (names.fullName.empty() && names.postScriptName.empty()) continue;
        members.push_back({offset, number, std::move(names)});
    }
    return members;
}

// The result points into the given span and lives no longer than its members.
const CMember* FindMember(std::span<const CMember> members, std::u16string_view name) {
    for (const CMember& member : members) {
        if (name.empty() || IsEqualWithoutBlanks(name, member.names.fullName) ||
            IsEqualWithoutBlanks(name, member.names.postScriptName))
            return &member;
    }
    if (!members.empty())
        BSE::Trace(BSE::TraceSeverity::Information, "TTCF", "Font \"%S\" not found in collection.", name);
    return nullptr;
}

// An unknown version leaves the font without tables; a failed repair leaves the tables as far as
// they were read and mended.
bool CTTF::Read(TBytes file, std::size_t offset) {
    return ReadTables(file, offset) && Repair();
}

bool CTTF::ReadTables(TBytes file, std::size_t offset) {
    m_tables.clear();
    version = PS::CByteReader(file, offset).ReadUInt32();
    // From here on two versions are enough to tell the kinds of outlines apart, and Write never
    // puts out the third.
    if (version == kAppleVersion) version = kTrueTypeVersion;
    if (version != kTrueTypeVersion && version != kOpenTypeVersion) return false;
    const std::vector<CTableRecord> records = ReadDirectory(file, offset);
    for (const CTableRecord& record : records) {
        if (!std::ranges::binary_search(kKnownTables, record.tag)) continue;
        const TBytes table = GetBytes(file, record);
        // Metrics may be cut: readers take the rest as 0. Of other tables they want all or nothing.
        if (table.size() < record.length && record.tag != "hmtx" && record.tag != "vmtx") {
            BSE::Trace(BSE::TraceSeverity::Error, "TTF", "Table %s reaches past the end of the file.",
                       record.tag);
            continue;
        }
        // When a tag occurs twice, the first table that got this far stays.
        m_tables.try_emplace(record.tag, table.begin(), table.end());
    }
    // Needs maxp and head, which may stand behind loca in the directory, so all tables are copied
    // before.
    ExtendLocations(file, records);
    return true;
}

// Some fonts understate the length of "loca" while it goes on up to the next table.
void CTTF::ExtendLocations(TBytes file, std::span<const CTableRecord> records) {
    const auto loca = std::ranges::find(records, "loca", &CTableRecord::tag);
    // One offset more than there are glyphs, as the last one marks the end: 100 glyphs with short
    // offsets take 202 bytes.
    const std::size_t size = (GetGlyphCount() + std::size_t{1}) * GetLocationSize();
    if (loca == records.end() || loca->length >= size) return;
    // The room for loca ends at the nearest table that starts behind it, or else at the end of the
    // file. With loca at 1000 and the next table at 1200 there are 200 bytes, too few for the 202
    // above, and the table stays as it was.
    std::size_t end = file.size();
    for (const CTableRecord& record : records) {
        if (record.offset > loca->offset) end = std::min(end, record.offset);
    }
    // The first test keeps the subtraction from wrapping around when loca starts behind the end of
    // the file.
    if (loca->offset > end || end - loca->offset < size) return;
    const TBytes table = file.subspan(loca->offset, size);
    SetTable("loca", TTable(table.begin(), table.end()));
}

// The order of the steps counts: headers are checked before they are used, and the number of
// glyphs is settled before the metrics are measured by it.
bool CTTF::Repair() {
    // Without head this is taken for bare "CFF " outlines, and none of the checks below apply.
    if (version == kOpenTypeVersion && GetTable("head").empty()) return true;
    // The full sizes of head and hhea, and of maxp the part up to and including the number of
    // glyphs.
    if (GetTable("head").size() < 54 || GetTable("hhea").size() < 36 || GetTable("maxp").size() < 6) {
        Complain("A header table is missing.");
        return false;
    }
    // Readers disagree on where glyphs stand then.
    if (CHhea::Read(GetTable("hhea")).numberOfHMetrics == 0) {
        Complain("hhea states no metrics.");
        return false;
    }
    if (CHead::Read(GetTable("head")).magicNumber != CHead::kMagicNumber) {
        Complain("head magicNumber wrong.");
        return false;
    }
    if (version != kOpenTypeVersion) {
        const std::size_t locations = GetTable("loca").size() / GetLocationSize();
        if (locations < 2) {
            Complain("loca table missing.");
            return false;
        }
        // Glyphs without an offset can't be found, so the count is lowered: 101 offsets bound 100
        // glyphs, and a maxp that states 120 is set to 100. A loca with too many offsets is left
        // alone. The cast loses nothing, as the value is below the old count.
        if (locations <= GetGlyphCount()) SetGlyphCount(static_cast<std::uint16_t>(locations - 1));
    }
    for (const auto& [header, table] : {std::pair("hhea", "hmtx"), std::pair("vhea", "vmtx")}) {
        const std::size_t glyphs = GetGlyphCount();
        const std::size_t fullCount = CHhea::Read(GetTable(header)).numberOfHMetrics;
        // A full entry has 4 bytes and each glyph behind those has 2, which adds up to this: 100
        // glyphs with 3 full entries take 12 + 194 = 206 bytes.
        const std::size_t size = 2 * (glyphs + fullCount);
        // Tables that are absent or have just the right size stay byte for byte. Others are
        // decoded for the present number of glyphs and written anew.
        if (GetTable(table).empty() || (fullCount <= glyphs && GetTable(table).size() == size)) continue;
        SetMetrics(header, table, GetMetrics(header, table));
    }
    // Vertical metrics may be absent, horizontal ones may not.
    if (GetTable("hmtx").empty()) {
        Complain("hmtx table missing.");
        return false;
    }
    return true;
}

// The directory's room is reserved first and filled in while the tables are appended. The map
// yields the tags in ascending order, as the directory must list them.
std::vector<std::uint8_t> CTTF::Write() const {
    std::vector<std::uint8_t> file(12 + 16 * m_tables.size());
    const auto put16 = [&file](std::size_t position, std::size_t value) {
        common::StoreBigEndian(&file[position], static_cast<std::uint16_t>(value));
    };
    const auto put32 = [&file](std::size_t position, std::size_t value) {
        common::StoreBigEndian(&file[position], static_cast<std::uint32_t>(value));
    };
    // With 10 tables the power is 8, and the three fields become 128, 3 and 32. Without tables the
    // logarithm is set to 0, since countr_zero would give the width of the type.
    const std::size_t power = std::bit_floor(m_tables.size());
    put32(0, version);
    put16(4, m_tables.size());
    put16(6, 16 * power);
    put16(8, power == 0 ? 0 : static_cast<std::size_t>(std::countr_zero(power)));
    put16(10, 16 * (m_tables.size() - power));
    std::size_t record = 12;
    std::optional<std::size_t> adjustment;
    for (const auto& [tag, table] : m_tables) {
        const std::size_t offset = file.size();
        file.insert(file.end(), table.begin(), table.end());
        if (tag == "head" && table.size() >= 12) {
            // Kept as a position, because the vector moves as it grows. The field must be 0 while
            // the sums of head and of the file are taken.
            adjustment = offset + 8;
            put32(*adjustment, 0);
        }
        std::ranges::copy(tag, &file[record]);
        // Taken before the padding, which changes nothing as GetSum adds the zeros itself. The
        // length is stated without padding: a table of 5 bytes takes up 8 but is listed with 5.
        put32(record + 4, GetSum(TBytes(file).subspan(offset)));
        put32(record + 8, offset);
        put32(record + 12, table.size());
        file.resize((file.size() + 3) & ~std::size_t{3});
        record += 16;
    }
    // Comes last, when the directory is complete. The sum of the whole file, this field included,
    // then wraps around to kWholeFileSum.
    if (adjustment) put32(*adjustment, kWholeFileSum - GetSum(file));
    return file;
}

// The view ends when that table is set again or removed.
TBytes CTTF::GetTable(std::string_view tag) const {
    const auto found = m_tables.find(tag);
    return found == m_tables.end() ? TBytes() : TBytes(found->second);
}

void CTTF::SetTable(std::string_view tag, TTable table) {
    m_tables.insert_or_assign(std::string(tag), std::move(table));
}

void CTTF::RemoveTable(std::string_view tag) {
    const auto found = m_tables.find(tag);
    if (found != m_tables.end()) m_tables.erase(found);
}

// Views of the map's own keys, in ascending order; removing a table ends the view of its tag.
std::vector<std::string_view> CTTF::GetTags() const {
    std::vector<std::string_view> tags;
    for (const auto& [tag, table] : m_tables) tags.push_back(tag);
    return tags;
}

std::uint16_t CTTF::GetGlyphCount() const {
    return CMaxp::Read(GetTable("maxp")).numGlyphs;
}

// Changes maxp alone. Whoever calls this also has to bring the glyphs and the metrics to the new
// number.
void CTTF::SetGlyphCount(std::uint16_t count) {
    CMaxp maxp = CMaxp::Read(GetTable("maxp"));
    maxp.numGlyphs = count;
    SetTable("maxp", maxp.Write());
}

std::size_t CTTF::GetLocationSize() const {
    return CHead::Read(GetTable("head")).indexToLocFormat == 0 ? 2 : 4;
}

std::vector<TBytes> CTTF::GetGlyphs() const {
    return SplitGlyphs(GetTable("loca"), GetTable("glyf"), GetLocationSize() == 4, GetGlyphCount());
}

void CTTF::SetGlyphs(std::span<const TBytes> glyphs) {
    // Joined before any table is replaced, so the glyphs may be views that GetGlyphs gave out.
    CGlyphTables tables = JoinGlyphs(glyphs);
    CHead head = CHead::Read(GetTable("head"));
    // The width of the offsets is stated here and used in loca, so both have to change together.
    head.indexToLocFormat = tables.isLong;
    SetTable("head", head.Write());
    SetTable("loca", std::move(tables.loca));
    SetTable("glyf", std::move(tables.glyf));
}

std::vector<CGlyphMetrics> CTTF::GetMetrics(std::string_view header, std::string_view table) const {
    if (GetTable(table).empty()) return {};
    return ReadMetrics(GetTable(table), GetGlyphCount(), CHhea::Read(GetTable(header)).numberOfHMetrics);
}

void CTTF::SetMetrics(std::string_view header, std::string_view table,
                      std::span<const CGlyphMetrics> metrics) {
    // vhea has the same layout as hhea, so one type serves both directions.
    CHhea hhea = CHhea::Read(GetTable(header));
    SetTable(table, WriteMetrics(metrics, hhea.numberOfHMetrics));
    SetTable(header, hhea.Write());
}

void CTTF::SetCMap(const CCMap& cmap) {
    SetTable("cmap", cmap.Write());
    // The two fields take the bytes 64 to 67; a shorter table has no room for them.
    if (GetTable("OS/2").size() < 68) return;
    constexpr std::size_t kFirstCharIndex = 64;
    TTable os2(GetTable("OS/2").begin(), GetTable("OS/2").end());
    for (const CCMapSubtable& subtable : cmap.subtables) {
        if (subtable.platformID != CNameRecord::kWindows || subtable.mappings.empty()) continue;
        // The fields have 16 bits, so a character such as 0x1F600 is stated as 0xFFFF.
        const auto limit = [](std::uint32_t code) {
            return static_cast<std::uint16_t>(std::min<std::uint32_t>(code, 0xFFFF));
        };
        // Relies on mappings that ascend by code. Of several Windows subtables with mappings the
        // last one decides.
        common::StoreBigEndian(&os2[kFirstCharIndex], limit(subtable.mappings.front().code));
        common::StoreBigEndian(&os2[kFirstCharIndex + 2], limit(subtable.mappings.back().code));
    }
    SetTable("OS/2", std::move(os2));
}

} // namespace TTF
