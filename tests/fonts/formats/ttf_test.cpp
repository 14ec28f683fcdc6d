/*
 * Checks that TrueType tables, files and collections survive writing and reading, and what happens
 * to damaged ones. Fonts come from CTestFont, are written to bytes, in some tests after a table is
 * changed or removed, and are read again. WriteAndRead does the round trip for one character map,
 * and MakeCollection joins written fonts into the file that the collection tests search or
 * stretch.
 */
#include "testfont.h"

#include "common/byteorder.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace TTF;

namespace {

// Returns a blank subtable unless exactly one comes back, so that a failed read doesn't index an
// empty list.
CCMapSubtable WriteAndRead(std::uint16_t format, const std::vector<CMapping>& mappings) {
    CCMap cmap;
    CCMapSubtable& subtable = cmap.subtables.emplace_back();
    subtable.platformID = 3;
    subtable.format = format;
    subtable.mappings = mappings;
    const CCMap read = CCMap::Read(cmap.Write());
    return read.subtables.size() == 1 ? read.subtables[0] : CCMapSubtable();
}

// Moves each font behind the others and tells its tables so.
std::vector<std::uint8_t> MakeCollection(const std::vector<CTTF>& fonts) {
    // A head of 12 bytes with the number of fonts at 8, then an offset of 4 bytes for each font.
    std::vector<std::uint8_t> file(12 + 4 * fonts.size());
    std::ranges::copy(std::string_view("ttcf"), file.begin());
    common::StoreBigEndian(&file[8], static_cast<std::uint32_t>(fonts.size()));
    for (std::size_t i = 0; i < fonts.size(); ++i) {
        std::vector<std::uint8_t> font = fonts[i].Write();
        const auto offset = static_cast<std::uint32_t>(file.size());
        // The directory has 16 bytes for each table, after a head of 12, and the table's position
        // at byte 8 of them. Positions count from the start of the whole file: in a font placed at
        // 16, a table at 28 moves to 44.
        for (std::size_t record = 12; record < 12 + 16 * fonts[i].GetTags().size(); record += 16) {
            std::uint8_t* const position = &font[record + 8];
            common::StoreBigEndian(position, common::LoadBigEndian<std::uint32_t>(position) + offset);
        }
        common::StoreBigEndian(&file[12 + 4 * i], offset);
        file.insert(file.end(), font.begin(), font.end());
    }
    return file;
}

} // namespace

TEST(CMap, KeepsMappingsInEveryFormat) {
    std::vector<CMapping> scattered;
    // Only even codes are mapped, so no two are neighbours and format 4 would need a segment of 8
    // bytes for each, about 240,000 bytes.
    for (std::uint32_t i = 0; i < 30'000; ++i)
        scattered.push_back({i * 2, static_cast<std::uint16_t>(i * 7 % 60'000 + 1)});
    // The format asked for, the mappings, and the format that comes back. The writer changes the
    // format if the one asked for can't hold the mappings, but the mappings must stay the same.
    const std::tuple<int, std::vector<CMapping>, int> cases[] = {
        {0, {{0x20, 3}, {0xFF, 200}}, 0},
        {0, {{0x20, 300}}, 6}, // too high for a byte
        {4, {}, 4},
        {4,
         {{1, 9}, {2, 5}, {3, 6}, {4, 1}, {10, 1}, {11, 2}, {12, 3}, {13, 4}, {14, 5}, {15, 1}, {0xF041, 7}},
         4},
        {4, {{0xFFFF, 1}}, 12}, // that code closes the list
        {4, scattered, 12},     // needs more than 64 KB
        {6, {{5, 1}, {9, 2}}, 6},
        {12, {{0x41, 1}, {0x42, 2}, {0x1F600, 3}}, 12},
    };
    for (const auto& [format, mappings, expected] : cases) {
        const CCMapSubtable subtable = WriteAndRead(static_cast<std::uint16_t>(format), mappings);
        EXPECT_EQ(subtable.format, expected);
        EXPECT_EQ(subtable.mappings, mappings) << format;
    }
}

TEST(CMap, ReadsSegmentsThatOverlapWithoutEnd) {
    // 8000 segments, each from 0 to 0xFFFE, ask for half a billion mappings.
    constexpr std::size_t kSegments = 8000;
    TTable table{0, 0, 0, 1, 0, 3, 0, 1, 0, 0, 0, 12, 0, 4, 0xFF, 0xFF, 0, 0};
    table.insert(table.end(), {kSegments * 2 >> 8, kSegments * 2 & 0xFF, 0, 0, 0, 0, 0, 0});
    for (std::size_t i = 0; i < kSegments; ++i) table.insert(table.end(), {0xFF, 0xFE});
    // The other arrays stay zero, which makes each segment start at 0.
    table.resize(table.size() + 2 + 6 * kSegments);
    // The subtable is still listed, so at(0) finds it, but it is marked as not understood instead
    // of being expanded.
    EXPECT_FALSE(CCMap::Read(table).subtables.at(0).IsUnderstood());
}

TEST(TrueTypeFile, IsWrittenWithItsSum) {
    const std::vector<std::uint8_t> file = CTestFont().AddSquare(10).AddSquare(20).Write();
    std::uint32_t sum = 0;
    // The file's length must be a multiple of 4, or the last load would read past its end. The sum
    // wraps, as TrueType checksums do.
    for (std::size_t i = 0; i < file.size(); i += 4) sum += common::LoadBigEndian<std::uint32_t>(&file[i]);
    EXPECT_EQ(sum, 0xB1B0AFBA);
    CTTF font;
    ASSERT_TRUE(font.Read(file));
    EXPECT_EQ(font.Write(), file);
}

TEST(TrueTypeFile, IsRepairedWhereReadersForgive) {
    const CTTF intact = CTestFont().AddSquare(10).AddSquare(20).AddSquare(30).AddSquare(30).Make();
    struct TCase {
        const char* what;
        const char* table;
        std::size_t position; // of a number of 16 bits
        std::uint16_t value;
        std::size_t size; // of the table
    };
    // With four glyphs, loca holds five offsets of 16 bits, and byte 4 is the end of glyph 1. The
    // 20 there stands for byte 40, too early for a glyph that takes 34 bytes and has another in
    // front of it. In the last case 500 is already the width of glyph 0, so only the cut from 16
    // bytes to 13 does damage.
    const TCase cases[] = {
        {"a glyph that ends before it starts", "loca", 4, 0, 10},
        {"a glyph that is longer than stated", "loca", 4, 20, 10},
        {"more metrics than glyphs", "hhea", 34, 9, 36},
        {"metrics that are cut", "hmtx", 0, 500, 13},
    };
    for (const auto& [what, tag, position, value, size] : cases) {
        CTTF damaged = intact;
        TTable table(intact.GetTable(tag).begin(), intact.GetTable(tag).end());
        common::StoreBigEndian(&table[position], value);
        table.resize(size);
        damaged.SetTable(tag, table);
        CTTF font;
        ASSERT_TRUE(font.Read(damaged.Write())) << what;
        // Glyph 1 is compared because the changes to loca fall on its end.
        EXPECT_TRUE(std::ranges::equal(font.GetGlyphs()[1], intact.GetGlyphs()[1])) << what;
        EXPECT_EQ(font.GetHorizontalMetrics()[1], intact.GetHorizontalMetrics()[1]) << what;
        EXPECT_EQ(font.GetHorizontalMetrics().size(), 4u) << what;
    }
    for (const char* needed : {"head", "hhea", "maxp", "hmtx", "loca"}) {
        CTTF damaged = intact;
        damaged.RemoveTable(needed);
        EXPECT_FALSE(CTTF().Read(damaged.Write())) << needed;
    }
    CTTF damaged = intact;
    CHhea hhea = CHhea::Read(intact.GetTable("hhea"));
    // Glyphs beyond this count share the last width listed, so with none listed there is nothing
    // to share.
    hhea.numberOfHMetrics = 0;
    damaged.SetTable("hhea", hhea.Write());
    EXPECT_FALSE(CTTF().Read(damaged.Write()));
}

TEST(TrueTypeFile, HoldsNamesOfGlyphsAndFonts) {
    CPost post;
    // Two glyphs may have the same name, and a name may go beyond ASCII.
    post.names = {".notdef", "space", "foot", "foot", "zwölf"};
    EXPECT_EQ(CPost::Read(post.Write()).names, post.names);
    CName name;
    name.AddWindowsName(1, u"Arial");
    name.AddWindowsName(2, u"Bold");
    name.AddWindowsName(6, u"Arial-BoldMT");
    const CFontNames names = CName::Read(name.Write()).GetFontNames();
    EXPECT_EQ(names.fullName, u"Arial,Bold");
    EXPECT_EQ(names.postScriptName, u"Arial-BoldMT");
}

TEST(TrueTypeCollection, FindsItsMembersByName) {
    std::vector<CTTF> fonts;
    for (const std::u16string_view name : {u"One", u"", u"Two Two"}) {
        CTTF& font = fonts.emplace_back(CTestFont().AddSquare(10).Make());
        CName names;
        names.AddWindowsName(6, name);
        // The second font gets no name table, so it isn't among the members. The third still has
        // number 2, its place in the file and not in the list.
        if (!name.empty()) font.SetTable("name", names.Write());
    }
    const std::vector<std::uint8_t> file = MakeCollection(fonts);
    const std::vector<CMember> members = ReadCollection(file);
    ASSERT_EQ(members.size(), 2u);
    EXPECT_EQ(members[1].number, 2u);
    // Spaces don't matter in the search but case does, and an empty name gives the first member.
    EXPECT_EQ(FindMember(members, u"TwoTwo"), &members[1]);
    EXPECT_EQ(FindMember(members, u""), &members[0]);
    EXPECT_EQ(FindMember(members, u"one"), nullptr);
    EXPECT_TRUE(CTTF().Read(file, members[1].offset));
}

// 400,000 members with one directory make a file that packs into some bytes.
TEST(TrueTypeCollection, ReadsNoMoreThanFontsCanHave) {
    CTTF font = CTestFont().AddSquare(10).Make();
    CName names;
    names.AddWindowsName(6, u"One");
    font.SetTable("name", names.Write());
    const std::vector<std::uint8_t> one = MakeCollection({font});
    constexpr std::uint32_t kMembers = 400'000;
    // Keeps the head and the first offset; the count and all offsets are then overwritten.
    std::vector<std::uint8_t> file(one.begin(), one.begin() + 16);
    common::StoreBigEndian(&file[8], kMembers);
    file.resize(12 + 4 * kMembers);
    for (std::uint32_t i = 0; i < kMembers; ++i)
        common::StoreBigEndian(&file[12 + 4 * i], static_cast<std::uint32_t>(file.size()));
    const std::vector<std::uint8_t> directory = font.Write();
    file.insert(file.end(), directory.begin(), directory.end());
    EXPECT_LT(ReadCollection(file).size(), kMembers / 10);
}
