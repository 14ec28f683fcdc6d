/*
 * Checks how ToUnicode maps are read, searched and written. Most tests turn a piece of CMap text
 * into a stream object, have CToUnicode read it together with an encoding, and then ask for the
 * text of a code or the code of a character. The encoding matters because it turns the codes in
 * the file into the keys of the map. Writing is tested against exact output and by reading a full
 * map back, while damaged input comes from cutting one text at every length from a certain point
 * on.
 */
#include "pdf/fonts/tounicode.h"

#include "tests/pdf/fonts/testobjects.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// The file is gone when this returns, so the map must hold all it needs by itself. The result is
// null if the text can't be read as a map.
std::unique_ptr<CToUnicode> ReadMap(std::string_view text, const CEncoding& encoding) {
    CFile file;
    return CToUnicode::Read(MakeStreamObject(file, text), encoding);
}

} // namespace

TEST(ToUnicode, ReadsWhatFilesSay) {
    struct Case {
        const char* map;
        std::uint16_t code;
        std::u16string text;
    };
    // In a range the last UTF-16 unit counts up: code 2 is one past the start, so DC00 becomes
    // DC01. From 0041 FFFF the step carries over to 0042 0000, and the expected string needs its
    // length because it ends in a zero. A plain number works as a character: 65 + 2 is C. Of the
    // contradicting ranges, the first has 11 codes and the second 16, so 0x0F, which is in both,
    // takes U+0100, while 0x0E is only in the first and gets 0x41 + 4. A code without text doesn't
    // spoil the next block.
    const Case cases[] = {
        {"beginbfchar <0041> <0391> <0042> <00660069> endbfchar", 0x41, u"\u0391"},
        {"beginbfchar <0041> <0391> <0042> <00660069> endbfchar", 0x42, u"fi"},
        {"beginbfchar <0041> <0000> endbfchar", 0x41, u"\uE041"}, // no text
        {"beginbfrange <0001> <0003> <D835DC00> endbfrange", 2, u"\xD835\xDC01"},
        {"beginbfrange <0001> <0003> <0041FFFF> endbfrange", 2, std::u16string(u"B\0", 2)},
        {"beginbfrange <0001> <0003> [<0041> <00420043> <0044>] <0009> <0009> <0045> endbfrange", 2, u"BC"},
        {"beginbfrange <0001> <0003> [<0041> <00420043> <0044>] <0009> <0009> <0045> endbfrange", 9, u"E"},
        {"beginbfrange <0001> <0003> 65 endbfrange", 3, u"C"},
        // Ranges that contradict each other: the longer one counts.
        {"beginbfrange <000A> <0014> <0041> <000F> <001E> <0100> endbfrange", 0x0E, u"E"},
        {"beginbfrange <000A> <0014> <0041> <000F> <001E> <0100> endbfrange", 0x0F, u"\u0100"},
        {"/Adobe-Japan1-UCS2 usecmap", 843, u"\u3042"},
        {"beginbfchar <0041> endbfchar beginbfchar <0042> <0043> endbfchar", 0x42, u"C"},
    };
    // Under Identity-H each two-byte code is its own CID, so the codes in the table serve directly
    // as keys.
    const CCMapEncoding identity("Identity-H");
    for (const auto& [map, code, text] : cases)
        EXPECT_EQ(ReadMap(map, identity)->GetUnicode(code), text) << map;
    const auto ligatures = ReadMap("beginbfchar <0041> <00660069> endbfchar", identity);
    // The map holds f and i as two characters, yet the single ligature character finds the code as
    // well.
    EXPECT_EQ(ligatures->GetCode(u'\uFB01'), 0x41);
    // Counting up the last letter would make this "fg". A range that starts at ff is taken as the
    // row of ligatures from U+FB00, so its second code is fi.
    EXPECT_EQ(ReadMap("beginbfrange <0041> <0043> <00660066> endbfrange", identity)->GetUnicode(0x42),
              u"\uFB01");
    // The two ends of the range have different lengths, one byte and two.
    EXPECT_EQ(ReadMap("beginbfrange <01> <0003> <0041> endbfrange", identity), nullptr);

    // Keys are CIDs, whatever the codes are.
    const CCMapEncoding shiftJis("90ms-RKSJ-H");
    // Here 82A0 is CID 843, so 82A1 is 844 and gets B, while the raw code finds nothing.
    const auto map = ReadMap("beginbfrange <82A0> <82A2> <0041> endbfrange", shiftJis);
    EXPECT_EQ(map->GetUnicode(844), u"B");
    EXPECT_EQ(map->GetUnicode(0x82A1), u"");
    EXPECT_EQ(map->GetCode(u'B'), 844);
    // With a name instead of a stream, the text comes from the encoding, whose codes are UTF-16
    // already. CID 13839 lies outside the basic plane and needs a surrogate pair.
    const auto byName = CToUnicode::Read(Make<CNameObject>("Identity-H"), CCMapEncoding("UniJIS-UTF16-H"));
    EXPECT_EQ(byName->GetUnicode(843), u"\u3042");
    EXPECT_EQ(byName->GetUnicode(13839), u"\xD840\xDC0B");
}

// Wherever the text breaks off, what stood before it holds.
TEST(ToUnicode, KeepsWhatADamagedFileStillSays) {
    const std::string text =
        "/M 1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <41> <0391> endbfchar "
        "1 begincidrange <60> <7E> 1 endcidrange 2 beginbfrange <30> <39> [<0030> <0031>] "
        "<50> <FFFFFFFFFF> 9 endbfrange /Adobe-Korea1-UCS2 usecmap";
    const auto simple = CEncoding::Create("WinAnsiEncoding");
    const CCMapEncoding composite("90ms-RKSJ-H");
    CFile file;
    // The first cut is just before endbfchar: the pair for 41 is complete, but its block isn't
    // closed. Each further round adds one byte, up to the whole text.
    for (std::size_t size = text.find("endbfchar"); size <= text.size(); ++size) {
        const CObjectPtr stream = MakeStreamObject(file, text.substr(0, size));
        CSharedParts shared;
        // The same bytes also serve as an encoding, which must stay within 65,536 codes wherever
        // the text breaks off.
        const CCMapEncoding embedded(ReadCMap(stream, shared));
        EXPECT_LE(embedded.GetCodeCount(), 0x10000u);
        for (const CEncoding* encoding :
             {static_cast<const CEncoding*>(simple.get()), static_cast<const CEncoding*>(&composite),
              static_cast<const CEncoding*>(&embedded)}) {
            const auto map = CToUnicode::Read(stream, *encoding);
            // For the two composite encodings it is enough that reading comes to an end. Only in
            // the simple one is the byte 41 sure to have the key 0x41.
            if (!map || encoding != simple.get()) continue;
            EXPECT_EQ(map->GetUnicode(0x41), u"\u0391") << size;
        }
    }
}

TEST(ToUnicode, IsWrittenAsReadersWantIt) {
    const auto encoding = CEncoding::Create("SymbolEncoding");
    CToUnicode map(*encoding);
    // Each code first gets a private-use character, U+F000 plus the code. The expected output
    // below has none of these, and it is in ascending order although the codes are set from the
    // top down.
    for (int code = 255; code >= 0; --code)
        map.SetUnicode(static_cast<std::uint16_t>(code), static_cast<char16_t>(0xF000 + code));
    for (const char16_t character : {u'A', u'B', u'C'})
        map.SetUnicode(static_cast<std::uint16_t>(character - u'A' + 200), character);
    for (const std::uint16_t code : {std::uint16_t{0}, std::uint16_t{1}}) {
        map.SetUnicode(code, static_cast<char16_t>(u'a' + code));
        map.SetUnicode(code + 10, static_cast<char16_t>(u'\u0391' + code)); // which some misread in runs
    }
    std::vector<bool> used(256, true);
    // Code 201 is C9, the B between A and C. Being unused it is left out, which leaves C8 and CA
    // as single entries.
    used[201] = false;
    const std::string text = WriteToUnicode(map, *encoding, u"A(b\\)\u3042", used);
    EXPECT_NE(text.find("/Registry (A\\(b\\\\\\)?) /Ordering"), text.npos) << text;
    // Only the pair a, b becomes a range. The Greek pair has neighbouring codes and characters
    // too, but is written singly.
    EXPECT_NE(text.find("<00> <FF>\nendcodespacerange\n"
                        "4 beginbfchar\n<0A> <0391>\n<0B> <0392>\n<C8> <0041>\n<CA> <0043>\nendbfchar\n"
                        "1 beginbfrange\n<00> <01> <0061>\nendbfrange\n"),
              text.npos)
        << text;
    EXPECT_EQ(WriteToUnicode(map, CCMapEncoding("90ms-RKSJ-H"), u"A"), "");

    // All of a large map comes back, block by block.
    const CCMapEncoding identity("Identity-H");
    CToUnicode large(identity);
    // Steps of 7 keep neighbouring codes from forming runs. The values lie between 1 and 50000, so
    // there is neither a zero nor a surrogate among them.
    for (std::uint32_t code = 0; code < 0x10000; ++code)
        large.SetUnicode(static_cast<std::uint16_t>(code), static_cast<char16_t>(code * 7 % 50000 + 1));
    large.AddRange(5, 5, u"abc"); // hidden behind the single character
    const auto again = ReadMap(WriteToUnicode(large, identity, u"Large"), identity);
    int differences = 0;
    for (std::uint32_t code = 0; code < 0x10000; ++code)
        differences += again->GetUnicode(static_cast<std::uint16_t>(code)) !=
                       large.GetUnicode(static_cast<std::uint16_t>(code));
    EXPECT_LE(differences, 2); // codes whose text looks like none
}
