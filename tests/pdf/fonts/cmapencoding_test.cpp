/*
 * Compares the built-in tables for East Asian text with the CMap resources that Poppler installs,
 * then tries small CMaps written for the purpose. A published file is wrapped in a stream object
 * and read by the same ReadCMap or CToUnicode that serves embedded ones, so a difference can come
 * from the table or from the reader. Codes are cut from a string by ReadCode, turned into CIDs by
 * GetCID and from there into characters by GetUnicode. The comparisons need the resource files and
 * python3 on the machine.
 */
#include "pdf/fonts/cmapencoding.h"

#include "pdf/fonts/tounicode.h"
#include "tests/pdf/fonts/testobjects.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <sstream>

using namespace PDF;

namespace {

// A file that can't be opened gives an empty string, because the iterator is at its end at once.
// The test of the CMaps checks for that before it compares.
std::string ReadResource(std::string_view ordering, std::string_view name) {
    std::ifstream file("/usr/share/poppler/cMap/Adobe-" + std::string(ordering) + "/" + std::string(name));
    return {std::istreambuf_iterator<char>(file), {}};
}

CCMapEncoding ReadEncoding(const CObjectPtr& stream) {
    // New shared parts for each call, so nothing from an earlier reading is used again.
    // ReadEmbeddedOnes depends on it when it reads the same child with another parent.
    CSharedParts shared;
    return CCMapEncoding(ReadCMap(stream, shared));
}

// The greatest CID that is compared in each ordering. The published files know later ones, which
// the first test skips.
constexpr std::pair<const char*, std::uint32_t> kLastCIDs[] = {
    {"CNS1", 19087}, {"GB1", 30283}, {"Japan1", 23057}, {"Korea1", 18351}};

// Codes at which one of the maps begins or ends a range, and the neighbours of these.
void AddEdges(const CCodeMap& map, int length, std::vector<std::uint32_t>& codes) {
    // A map holds its own ranges only, so those of its parents are collected as well. Ranges are
    // kept by code length, with one-byte codes at index 0. One below code 0 wraps to 0xFFFFFFFF,
    // which both maps are asked for alike.
    for (const CCodeMap* part = &map; part; part = part->parent.get())
        for (const CCodeRange& range : part->cids[length - 1])
            for (const std::uint32_t edge : {range.first, range.last})
                for (const int step : {-1, 0, 1}) codes.push_back(edge + step);
}

} // namespace

// Each published CMap, read as if a document had it embedded, maps all codes as the built-in table does.
TEST(PredefinedCMaps, AgreeWithThePublishedOnes) {
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/../../../scripts/cjktables.py --check"), 0);
    const char* names =
        "83pv-RKSJ-H 90ms-RKSJ-H 90ms-RKSJ-V 90msp-RKSJ-H 90msp-RKSJ-V 90pv-RKSJ-H Add-RKSJ-H "
        "Add-RKSJ-V B5pc-H B5pc-V CNS-EUC-H CNS-EUC-V ETHK-B5-H ETHK-B5-V ETen-B5-H ETen-B5-V "
        "ETenms-B5-H ETenms-B5-V EUC-H EUC-V Ext-RKSJ-H Ext-RKSJ-V GB-EUC-H GB-EUC-V GBK-EUC-H "
        "GBK-EUC-V GBK2K-H GBK2K-V GBKp-EUC-H GBKp-EUC-V GBT-EUC-H GBT-EUC-V GBpc-EUC-H "
        "GBpc-EUC-V H HKdla-B5-H HKdla-B5-V HKdlb-B5-H HKdlb-B5-V HKgccs-B5-H HKgccs-B5-V "
        "HKm314-B5-H HKm314-B5-V HKm471-B5-H HKm471-B5-V HKscs-B5-H HKscs-B5-V KSC-EUC-H "
        "KSC-EUC-V KSCms-UHC-H KSCms-UHC-HW-H KSCms-UHC-HW-V KSCms-UHC-V KSCpc-EUC-H "
        "UniCNS-UCS2-H UniCNS-UCS2-V UniCNS-UTF16-H UniCNS-UTF16-V UniGB-UCS2-H UniGB-UCS2-V "
        "UniGB-UTF16-H UniGB-UTF16-V UniJIS-UCS2-H UniJIS-UCS2-HW-H UniJIS-UCS2-HW-V "
        "UniJIS-UCS2-V UniJIS-UTF16-H UniJIS-UTF16-V UniKS-UCS2-H UniKS-UCS2-V UniKS-UTF16-H "
        "UniKS-UTF16-V V";
    CFile file;
    CSharedParts shared;
    std::istringstream list(names);
    for (std::string name; list >> name;) {
        // The entry found by name also says which ordering it belongs to, and that names the
        // folder of the published file, such as Adobe-Japan1.
        const auto builtIn = FindPredefinedCMap(name);
        ASSERT_TRUE(builtIn) << name;
        const std::string text = ReadResource(builtIn->ordering, name);
        ASSERT_FALSE(text.empty()) << name;
        const auto published = ReadCMap(MakeStreamObject(file, text), shared);
        EXPECT_EQ(published->name, name);
        EXPECT_EQ(published->isVertical, builtIn->isVertical) << name;

        // Each ordering that occurs has to be in kLastCIDs. Were last still 0, any published CID
        // above 0 would be skipped and hardly anything compared.
        std::uint32_t last = 0;
        for (const auto& [ordering, lastCID] : kLastCIDs)
            if (builtIn->ordering == ordering) last = lastCID;
        for (int length = 1; length <= kLongestCode; ++length) {
            std::vector<std::uint32_t> codes;
            // One and two bytes are tried in full. For three and four that would be far too many
            // codes, so beyond 0xFFFF only the edges of ranges are tried, where an error in a
            // table shows.
            for (std::uint32_t code = 0; code < (length == 1 ? 0x100u : 0x10000u); ++code)
                codes.push_back(code);
            AddEdges(*published, length, codes);
            AddEdges(*builtIn, length, codes);
            // Differences are counted, so that a wrong table gives one message for each length and
            // not thousands.
            int differences = 0;
            for (const std::uint32_t code : codes) {
                const auto cid = published->GetCID({code, length});
                if (cid && *cid > last) continue; // newer than PDF
                // These are optional values, so a code without a CID differs from one with CID 0.
                differences += cid != builtIn->GetCID({code, length});
            }
            EXPECT_EQ(differences, 0) << name << " " << length;
        }
        // Codes of one, two and four bytes, among them a surrogate pair. Both maps must cut them
        // alike, even where the string makes no sense in the encoding. None contains a zero byte,
        // which would end the string early.
        for (const char* string :
             {"A", "\x82\xA0", "\xD8\x40\xDC\x0B", "\x8E\xA2\xA1\xA1", "\x81\x30\x81\x30"})
            EXPECT_EQ(published->ReadCode(string), builtIn->ReadCode(string)) << name;
    }
}

TEST(CharacterCollections, AgreeWithThePublishedOnes) {
    CFile file;
    // The published map goes from CIDs to characters. Identity-H makes each two-byte code its own
    // CID, so the map can be asked by CID.
    const CCMapEncoding identity("Identity-H");
    for (const auto& [name, last] : kLastCIDs) {
        const std::string text = ReadResource(name, std::string("Adobe-") + name + "-UCS2");
        const auto published = CToUnicode::Read(MakeStreamObject(file, text), identity);
        const CCJKOrdering* ordering = FindCJKOrdering(name);
        ASSERT_TRUE(ordering && published) << name;
        int differences = 0;
        // CID 0 is the missing glyph and has no character to compare. The greatest last CID is
        // 30283, so the casts to 16 bits lose nothing.
        for (std::uint32_t cid = 1; cid <= last; ++cid) {
            const std::u16string character = ordering->GetUnicode(static_cast<std::uint16_t>(cid));
            const std::u16string expected = published->GetUnicode(static_cast<std::uint16_t>(cid));
            // What isn't mapped is a character of the private use area to Identity.
            const bool isUnmapped = character.empty() && (expected.empty() || expected[0] == 0xE000 + cid ||
                                                          expected[0] == u'\uFFFD');
            // A character that we have must be the published one exactly. Only where we have none
            // may the published map have a substitute.
            differences += character != expected && !isUnmapped;
        }
        EXPECT_EQ(differences, 0) << name;
    }
}

TEST(CMapEncodings, CutStringsIntoCodes) {
    using namespace std::string_view_literals;
    struct Case {
        const char* name;
        std::string_view text;
        int length;
        int cid; // -1: none
    };
    // In 90ms-RKSJ the space is CID 231, so A is 33 further at 264. The control code 5 gets 231
    // too. A code may have a length but no CID, as in GBK2K-H, and an unknown name such as Foo-H
    // still cuts two bytes at a time.
    const Case cases[] = {
        {"Identity-H", "\x01\x02\x03"sv, 2, 0x0102},
        {"Identity-H", "\x01"sv, 1, -1}, // cut short
        {"90ms-RKSJ-H", "A\x82"sv, 1, 264},
        {"90ms-RKSJ-H", "\x82\xA0"sv, 2, 843},
        {"90ms-RKSJ-H", "\x05"sv, 1, 231},
        {"90ms-RKSJ-V", "\x81\x41"sv, 2, 7887},
        {"90ms-RKSJ-V", "\x82\xA0"sv, 2, 843},              // by its parent
        {"UniJIS-UTF16-H", "\xD8\x40\xDC\x0B"sv, 4, 13839}, // a surrogate pair
        {"GBK2K-H", "\x81\x30\x81\x30"sv, 4, -1},
        {"ETHK-B5-V", "\xA1\x4B"sv, 2, 13646},
        {"Foo-H", "\x12\x34"sv, 2, -1},
    };
    for (const auto& [name, text, length, cid] : cases) {
        const CCMapEncoding encoding(name);
        const CCharacterCode code = encoding.ReadCode(text);
        EXPECT_EQ(code.length, length) << name;
        const auto found = encoding.GetCID(code);
        EXPECT_EQ(found ? *found : -1, cid) << name;
        if (!found) continue;
        // Back from the CID to bytes and forth again. The CIDs are compared and not the bytes,
        // since several codes can share a CID: 5 and the space are both 231.
        EXPECT_EQ(encoding.GetCID(encoding.ReadCode(encoding.GetBytes(*found))), found) << name;
    }
    const CCMapEncoding vertical("UniJIS-UCS2-HW-V");
    EXPECT_TRUE(vertical.IsVertical());
    EXPECT_EQ(vertical.GetOrdering(), "Japan1");
    EXPECT_EQ(vertical.GetUnicode(843), u"\u3042");
    // Identity says nothing about characters, so CID 5 becomes 0xE000 + 5 in the private use area,
    // and HasUnicode tells callers not to take that for text.
    EXPECT_EQ(CCMapEncoding("Identity-H").GetUnicode(5), u"\uE005");
    EXPECT_FALSE(CCMapEncoding("Identity-H").HasUnicode());
}

TEST(CMapEncodings, ReadEmbeddedOnes) {
    CFile file;
    // The map builds on a predefined one and overrides parts of it: its name, its direction and
    // some codes. The second range lies within the first.
    const CCMapEncoding encoding = ReadEncoding(MakeStreamObject(file, R"(
/CIDInit /ProcSet findresource begin begincmap
/90ms-RKSJ-H usecmap /CMapName /Mine def /WMode 1 def
1 begincodespacerange <00> <80> <8140> <FFFC> endcodespacerange
2 begincidrange <41> <5A> 100 <43> <44> 500 endcidrange
2 begincidchar <20> 70000 <42> 7 endcidchar
1 beginnotdefrange <60> <70> 9 endnotdefrange
endcmap)"));
    EXPECT_EQ(encoding.GetName(), "Mine");
    EXPECT_TRUE(encoding.IsVertical());
    EXPECT_FALSE(encoding.IsIdentity());
    // Codes of one and two bytes occur, so there is no common length, which 0 expresses.
    EXPECT_EQ(encoding.GetCodeLength(), 0);
    // What is said last counts; what isn't said is the parent's.
    const std::pair<CCharacterCode, int> codes[] = {{{0x41, 1}, 100}, {{0x42, 1}, 7},     {{0x44, 1}, 501},
                                                    {{0x45, 1}, 104}, {{0x20, 1}, 231},   {{0x82A0, 2}, 843},
                                                    {{0x61, 1}, 296}, {{0x8140, 2}, 633}, {{0x41, 2}, -1}};
    // 0x41 and 0x45 count from 100, while the later range makes 0x44 501 and the single entry
    // makes 0x42 7. 70000 is no 16-bit CID, so the space keeps the parent's 231. The notdef range
    // doesn't hide the parent's 0x61, which is 231 + 65 = 296. The value 0x41 in two bytes is
    // another code and has no CID.
    for (const auto& [code, cid] : codes) {
        const auto found = encoding.GetCID(code);
        EXPECT_EQ(found ? *found : -1, cid) << code.value;
    }

    // A parent that is embedded as well, and one that is its own parent.
    const CObjectPtr parent = MakeStreamObject(file, "1 begincidrange <0000> <FFFF> 0 endcidrange");
    const CObjectPtr child = MakeStreamObject(file, "/WMode 0 def");
    child.AddEntry("UseCMap", parent);
    // The child has no ranges of its own. Its parent maps each two-byte code to itself, which is
    // recognized as identity although neither bears that name.
    EXPECT_TRUE(ReadEncoding(child).IsIdentity());
    child.AddEntry("UseCMap", child);
    // The search for a parent must end here instead of going round for ever, and the code is left
    // without a CID.
    EXPECT_EQ(ReadEncoding(child).GetCID({5, 2}), std::nullopt);
}
