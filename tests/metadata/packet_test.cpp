/*
 * Checks that XMP packets are read, reported on and written as they should be. The helpers build a
 * packet from the inside out: Rdf puts the root element around some content, Frame adds the
 * packet's header and trailer, and ToBytes turns the text into another encoding before Read hands
 * the bytes to ReadPacket. What was read is compared in the short notation, and what was reported
 * as a list of codes in the order of their arrival. Several tests also write the result and read
 * it once more, since reading and writing must agree.
 */
#include "metadata/xmp/packet.h"

#include "base/errorcodes.h"
#include "base/streams/memory.h"
#include "base/unicode.h"
#include "metadata/xmp/compare.h"
#include "metadata/xmp/history.h"
#include "tests/metadata/notation.h"
#include "tests/platform/testfolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>

using namespace XMP;

namespace {

// The text goes in as plain bytes, so finding out the encoding is left to ReadPacket. Without a
// context the caller sees only the result.
CReadResult Read(std::string_view text, BSE::IErrorContext* context = nullptr) {
    const std::span bytes(reinterpret_cast<const unsigned char*>(text.data()), text.size());
    return ReadPacket(new BSE::CMemoryStream(bytes), context);
}

// Declares rdf, dc and ex and nothing else. Content with another prefix has to declare it itself,
// unless the missing declaration is what is being tested. Used without Frame, the packet lacks its
// header and trailer, which is worth two warnings of its own.
std::string Rdf(std::string_view content) {
    return "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' xmlns:dc='" +
           std::string(Ns::dc) + "' xmlns:ex='http://example.org/'>" + std::string(content) + "</rdf:RDF>";
}

// The defaults make a frame that nothing is reported about, so a test that replaces one of them
// gets the codes for that part alone.
std::string Frame(std::string_view content,
                  std::string_view header = "begin='\uFEFF' id='W5M0MpCehiHzreSzNTczkc9d'",
                  std::string_view trailer = "end='w'") {
    return "<?xpacket " + std::string(header) + "?>" + std::string(content) + "<?xpacket " +
           std::string(trailer) + "?>";
}

// Byte i of a unit is found by shifting: by 8 * i for little endian, and from the other end for
// big endian. U+FEFF in 16 bits gives FF FE in the first case and FE FF in the second.
template <typename Unit>
std::string ToBytes(std::basic_string_view<Unit> text, std::endian order) {
    std::string bytes;
    for (Unit unit : text)
        for (std::size_t i = 0; i < sizeof(Unit); ++i)
            bytes += static_cast<char>(unit >> 8 * (order == std::endian::little ? i : sizeof(Unit) - 1 - i));
    return bytes;
}

} // namespace

TEST(Packet, ReadsEveryEncodingWhateverTheTextSays) {
    // The declaration names ISO-8859-1, which is wrong for all the forms below and must not be
    // believed. The second character lies beyond 16 bits, so in UTF-16 it takes two units that
    // have to be joined again.
    const std::string text = "<?xml version='1.0' encoding='ISO-8859-1'?>" +
                             Frame(Rdf("<rdf:Description rdf:about='' ex:a='\u00E4\U0001F600'/>"));
    const std::u16string utf16 = BSE::ToUtf16(text);
    const std::u32string utf32 = *BSE::Utf8ToUtf32(text);
    using std::endian;
    // UTF-8, UTF-16 and UTF-32 come with and without a byte order mark. Where there is none, the
    // encoding has to follow from the bytes of the first characters.
    for (const std::string& bytes :
         {text, "\uFEFF" + text, ToBytes<char16_t>(utf16, endian::little),
          ToBytes<char16_t>(utf16, endian::big), ToBytes<char16_t>(u'\uFEFF' + utf16, endian::little),
          ToBytes<char32_t>(utf32, endian::little), ToBytes<char32_t>(utf32, endian::big),
          ToBytes<char32_t>(U'\uFEFF' + utf32, endian::big)}) {
        CErrorRecorder reports;
        const auto result = Read(bytes, &reports);
        ASSERT_TRUE(result.meta) << testing::PrintToString(reports.texts);
        EXPECT_EQ(ShowNotation(*result.meta), "ex:a=\u00E4\U0001F600");
        EXPECT_EQ(testing::PrintToString(reports.texts), "{}");
    }
    // A lone E4 starts a longer sequence in UTF-8, but y can't continue it. Just the broken byte
    // is replaced; x and y stay.
    EXPECT_EQ(ShowNotation(*Read(Rdf("<rdf:Description ex:a='x\xE4y'/>")).meta), "ex:a=x\uFFFDy");
}

// Each case gives some RDF, the tree expected of it and the codes reported on the way. Items are
// put in order by their number: rdf:li counts for itself, so 1 and 2 come before the item of
// rdf:_5. A property given twice with equal values is worth a warning, but with different values
// the last one wins and the packet no longer conforms.
TEST(Packet, ReadsAllWaysOfWritingRdf) {
    const struct {
        const char* rdf;
        const char* tree;
        // The defaults stand for a packet without faults, so cases that name just the RDF and the
        // tree expect no report at all.
        std::vector<std::uint32_t> codes = {};
        bool isConforming = true;
    } cases[] = {
        {"<rdf:Description rdf:about='' ex:a='1'/><rdf:Description rdf:about='' "
         "dc:b='2'><ex:c/></rdf:Description>",
         "ex:a=1; dc:b=2; ex:c="},
        {"<rdf:Description rdf:about=''><dc:title><rdf:Alt><rdf:li xml:lang='x-default'>T</rdf:li><rdf:li "
         "xml:lang='de'>D</rdf:li></rdf:Alt></dc:title></rdf:Description>",
         "dc:title=alt(T@x-default; D@de)"},
        {"<rdf:Description rdf:about=''><dc:x><rdf:Seq><rdf:li>1</rdf:li><rdf:_5>5</rdf:_5><rdf:li>2</rdf:li>"
         "</rdf:Seq></dc:x></rdf:Description>",
         "dc:x=seq(1; 2; 5)"},
        {"<rdf:Description rdf:about=''><ex:s rdf:parseType='Resource'><ex:w>1</ex:w></ex:s><ex:t ex:w='2'/>"
         "<ex:u><rdf:Description ex:w='3'/></ex:u></rdf:Description>",
         "ex:s={ex:w=1}; ex:t={ex:w=2}; ex:u={ex:w=3}"},
        {"<rdf:Description rdf:about=''><ex:a "
         "rdf:parseType='Resource'><rdf:value>v</rdf:value><ex:q>w</ex:q></ex:a>"
         "<ex:b rdf:value='v' ex:q='w'/></rdf:Description>",
         "ex:a=v<ex:q=w>; ex:b=v<ex:q=w>"},
        // The value is a name, which must not get lost.
        {"<rdf:Description rdf:about=''><ex:license rdf:resource='http://example.org/l'/></rdf:Description>",
         "ex:license=http://example.org/l"},
        // What is said of the document within itself isn't all that is said of it.
        {"<rdf:Description rdf:about='' ex:a='1'><ex:h><rdf:Seq><rdf:li><rdf:Description rdf:about='' "
         "ex:b='2'/></rdf:li><rdf:li rdf:resource='' ex:b='3'/></rdf:Seq></ex:h></rdf:Description>",
         "ex:a=1; ex:h=seq({ex:b=2}; {ex:b=3})"},
        {"<rdf:Description rdf:about='u' ex:a='1'><ex:b rdf:resource='u'/><ex:c rdf:resource='v'/>"
         "</rdf:Description><rdf:Description rdf:about='v'><ex:d rdf:resource='u'/></rdf:Description>",
         "ex:a=1; ex:b=u; ex:c={ex:d=u}; ex:d={ex:a=1; ex:b=u; ex:c=v}",
         {XMP_E_META_LOOP, XMP_E_META_LOOP, XMP_W_META_MULTRES, XMP_E_META_LOOP, XMP_E_META_LOOP},
         false},
        {"<rdf:Description about='' type='u' foo='x' ex:a='1'/>",
         "ex:a=1",
         {RDF_I_UNQUAL, RDF_I_NONS, XMP_W_META_MAINTYPED}},
        {"<rdf:Description rdf:about=''><ex:a rdf:parseType='Literal'><b/></ex:a><ex:b "
         "rdf:datatype='http://t'>1</ex:b><ex:c rdf:datatype='t'>1</ex:c></rdf:Description>",
         "ex:b=1",
         {RDF_E_FEATNIMPL, RDF_E_URI, XMP_W_META_DATATYPE},
         false},
        {"<rdf:Description rdf:about=''><ex:a>1</ex:a><ex:a>1</ex:a></rdf:Description>",
         "ex:a=1",
         {XMP_W_META_MULTPROP}},
        {"<rdf:Description rdf:about=''><ex:a>1</ex:a><ex:a>2</ex:a></rdf:Description>",
         "ex:a=2",
         {XMP_W_META_MULTPROP},
         false},
        {"<rdf:Description rdf:about='' ex:a='1'/><rdf:Description rdf:about='u' ex:b='2'/><rdf:Description "
         "ex:c='3'/>",
         "ex:a=1; ex:b=2; ex:c=3",
         {XMP_W_META_MULTRES, XMP_W_META_ANONRES},
         false},
        {"<rdf:Description rdf:about=''><ex:a><rdf:Bag><ex:x>1</ex:x><rdf:_0>2</rdf:_0><rdf:_2147483647>3"
         "</rdf:_2147483647><rdf:li>4</rdf:li></rdf:Bag></ex:a><ex:b><ex:Thing "
         "ex:c='5'/></ex:b></rdf:Description>",
         "ex:a=bag(4); ex:b={ex:c=5}",
         {RDF_I_RDFNS, XMP_E_META_INVARRELEM, XMP_E_META_INVARRELEM, XMP_E_META_INVARRELEM,
          XMP_W_META_INVTYPE},
         false},
    };
    for (const auto& [rdf, tree, codes, isConforming] : cases) {
        CErrorRecorder reports;
        const auto result = Read(Frame(Rdf(rdf)), &reports);
        // Has to end the test, as the lines below use the metadata.
        ASSERT_TRUE(result.meta) << rdf;
        EXPECT_EQ(ShowNotation(*result.meta), tree) << rdf;
        EXPECT_EQ(reports.codes, codes) << rdf << '\n' << testing::PrintToString(reports.texts);
        EXPECT_EQ(result.isConforming, isConforming) << rdf;

        // Whatever was wrong with the source, what is written of it must read without a single
        // report. A new recorder is needed for that, as the first one may already hold the codes
        // of the case.
        CErrorRecorder again;
        const auto copy = Read(WritePacket(*result.meta), &again);
        EXPECT_TRUE(AreEqual(*result.meta, *copy.meta)) << WritePacket(*result.meta);
        EXPECT_EQ(testing::PrintToString(again.texts), "{}") << WritePacket(*result.meta);
    }
}

// Whoever relies on a packet must know whether it could say more.
TEST(Packet, TellsWhetherAllOfItWasRead) {
    const struct {
        const char* rdf;
        // Not the same as a fault. The first case has a bare '&' and a property given twice, and
        // still counts as read in full. Undeclared prefixes, nodeID, a bag with something other
        // than items and a missing end tag do leave gaps.
        bool hasGaps;
    } cases[] = {
        {"<rdf:Description rdf:about=''><ex:a>R&D</ex:a><ex:a>2</ex:a></rdf:Description>", false},
        {"<rdf:Description rdf:about=''><lost:a>1</lost:a></rdf:Description>", true},
        {"<rdf:Description rdf:about='' lost:a='1'/>", true},
        {"<rdf:Description rdf:about=''><ex:a rdf:nodeID='n'/></rdf:Description>", true},
        {"<rdf:Description rdf:nodeID='n' ex:a='1'/>", true},
        {"<rdf:Description rdf:about=''><ex:a><rdf:Bag><ex:b>1</ex:b></rdf:Bag></ex:a></rdf:Description>",
         true},
        {"<rdf:Description rdf:about=''><ex:a>1</ex:a>", true},
    };
    for (const auto& [rdf, hasGaps] : cases) EXPECT_EQ(Read(Rdf(rdf)).hasGaps, hasGaps) << rdf;
}

TEST(Packet, ReportsWhatIsWrongWithTheFrame) {
    const std::string id = "id='W5M0MpCehiHzreSzNTczkc9d'";
    const std::string rdf = Rdf("<rdf:Description rdf:about='' ex:a='1'/>");
    // The end tag is left off, so that a case can put more content behind the RDF before it closes
    // the element.
    const std::string meta = "<x:xmpmeta xmlns:x='adobe:ns:meta/'>" + rdf;
    // The faults lie in the frame or around the RDF, never in the property. That is why all cases
    // expect the same ex:a=1 below, and differ only in their codes. One mistake may be reported
    // for both attributes: with the two swapped, each is out of order.
    const struct {
        std::string packet;
        std::vector<std::uint32_t> codes;
    } cases[] = {
        {Frame(rdf, "begin=\"\" " + id), {XMP_I_PACKET_ATTRCONT}},
        {Frame(rdf, "begin='x' " + id), {XMP_W_PACKET_ATTRCONT}},
        {Frame(rdf, id + " begin='\uFEFF'"), {XMP_W_PACKET_ATTRORD, XMP_W_PACKET_ATTRORD}},
        {Frame(rdf, "begin='\uFEFF'  " + id), {XMP_W_PACKET_ATTRSPACE}},
        {Frame(rdf, "begin='\uFEFF' " + id + " bytes='1024' encoding='UTF-8'"),
         {XMP_I_PACKET_ATTR, XMP_I_PACKET_ATTR}},
        {Frame(rdf, "begin=x " + id), {XMP_W_PACKET_ATTRMISS, XMP_W_PACKET_ATTRMISS}},
        {Frame(rdf, "begin='\uFEFF' " + id, "end='x'"), {XMP_W_PACKET_ATTRCONT}},
        {meta + "</x:xmpmeta>", {XMP_W_PACKET_NOHEAD, XMP_W_PACKET_NOTRAIL}},
        {Frame(meta + "<rdf/></x:xmpmeta>"), {XMP_E_META_ADDCONT}},
        {Frame("<x:xapmeta xmlns:x='adobe:ns:meta/'>" + rdf + "</x:xapmeta>"), {XMP_I_META_XAPMETA}},
        {Frame(
             "<rdf:RDF xmlns:rdf='http://old/' xmlns:ex='http://example.org/'><rdf:Description rdf:about='' "
             "ex:a='1'/></rdf:RDF>"),
         {XMP_W_META_INVRDFNS}},
    };
    for (const auto& [packet, codes] : cases) {
        CErrorRecorder reports;
        const auto result = Read(packet, &reports);
        ASSERT_TRUE(result.meta) << packet;
        EXPECT_EQ(ShowNotation(*result.meta), "ex:a=1") << packet;
        EXPECT_EQ(reports.codes, codes) << packet << '\n' << testing::PrintToString(reports.texts);
        // An error may carry a piece of the packet as its content. If it does, the content must be
        // marked as used.
        for (const BSE::CErrorPtr& error : reports.errors) {
            const auto* content = error->GetProperties().Find("content");
            EXPECT_TRUE(!content || content->used) << "told behind the message: " << error->GetCode();
        }
    }
    // With an intact frame but no RDF inside there is exactly one thing to report.
    CErrorRecorder reports;
    EXPECT_FALSE(Read(Frame("<x/>"), &reports).isConforming);
    EXPECT_EQ(reports.codes, std::vector<std::uint32_t>{XMP_W_META_NORDFELEM});
}

TEST(Packet, RefusesWhatOnlyDoesHarm) {
    // Each entity names the one before it twice. From 20 characters for a, 24 doublings lead to y
    // with 20 * 2^24, or about 335 million characters, out of a packet of less than a thousand.
    std::string bomb = "<!DOCTYPE x [<!ENTITY a 'aaaaaaaaaaaaaaaaaaaa'>";
    for (char c = 'b'; c < 'z'; ++c)
        bomb += std::string("<!ENTITY ") + c + " '" +
                (std::string("&") + char(c - 1) + ";&" + char(c - 1) + ";") + "'>";
    EXPECT_FALSE(Read(bomb + "]>" + Rdf("&y;")).meta);

    // A reader that calls itself for each level could use up the stack here.
    std::string deep;
    for (int i = 0; i < 100000; ++i) deep += "<a>";
    EXPECT_FALSE(Read(deep).meta);

    // The names all differ, so comparing each with those before it would take 125 billion steps. A
    // '>' is allowed within a value, so the tag doesn't end at the first one.
    std::string wide = "<a";
    for (int i = 0; i < 500000; ++i) wide += " b" + std::to_string(i) + "='>'";
    EXPECT_FALSE(Read(wide + "/>").meta);

    // Each element has the long text of an outer one.
    const std::string text(20'000, 'x');
    // If each of the 2000 elements got its own copy of the 20'000 characters, they would take up
    // 40 million.
    std::string items;
    for (int i = 0; i < 2000; ++i) items += "<ex:a/>";
    // Language, base address and namespaces are what inner elements inherit in XML. The opening
    // quote stands here and the closing one behind the text.
    for (const std::string attribute : {"xml:lang='", "xml:base='http://", "xmlns:ex='http://"})
        EXPECT_FALSE(
            Read(Rdf("<rdf:Description " + attribute + text + "'>" + items + "</rdf:Description>")).meta)
            << attribute;

    // Each resource names the next one twice: 2^30 values.
    std::string shared = "<rdf:Description rdf:about='' ex:a='1'/>";
    // Copied before the loop, so both begin with the same description of the document. This one
    // tests depth: 10'000 resources, each naming the next one once.
    std::string chain = shared;
    for (int i = 0; i < 10000; ++i) {
        // Begins with the quote that closes the one left open by ex:x='. For i = 0 the chain gets
        // an element ex:c with an empty ex:x and rdf:resource='r1'.
        const std::string next = "' rdf:resource='r" + std::to_string(i + 1) + "'/>";
        const std::string start = "<rdf:Description rdf:about='r" + std::to_string(i) + "'>";
        // Thirty resources are enough, as the number of values doubles with each.
        if (i < 30) shared += start + "<ex:a ex:x='" + next + "<ex:b ex:x='" + next + "</rdf:Description>";
        chain += start + "<ex:c ex:x='" + next + "</rdf:Description>";
    }
    // Here a single resource is long and is named often: 500 properties with 20'000 characters
    // each would make 10 million.
    std::string longValue =
        "<rdf:Description rdf:about='r0' ex:a='" + text + "'/><rdf:Description rdf:about=''>";
    for (int i = 0; i < 500; ++i) longValue += "<ex:b" + std::to_string(i) + " rdf:resource='r0'/>";
    longValue += "</rdf:Description>";
    // Unlike above, metadata may come back for these. What counts is that the packet doesn't pass
    // as conforming and that XMP_E_META_LOOP tells why.
    for (const std::string& rdf : {shared, chain, longValue}) {
        CErrorRecorder reports;
        const auto result = Read(Rdf(rdf), &reports);
        EXPECT_FALSE(result.isConforming);
        EXPECT_EQ(std::ranges::count(reports.codes, XMP_E_META_LOOP) > 0, true);
    }
}

// What each part of a packet looks up, inherits or is reported with must not grow with the others: each of
// these would take hours, or fill the memory with messages.
TEST(Packet, PaysForEachPartOnce) {
    const auto repeat = [](std::string_view text, int count) {
        std::string all;
        for (int i = 0; i < count; ++i) all += text;
        return all;
    };
    // The cases put these inside many levels of elements. With 240 levels of 1000 attributes,
    // looking through all of them for each of 400'000 elements would take 96 billion steps. With
    // 90 levels of 900 declarations and 800'000 elements it would be about 65 billion.
    std::string attributes, names, declarations;
    for (int i = 0; i < 1000; ++i) attributes += " a" + std::to_string(i) + "=''";
    for (int i = 0; i < 900; ++i) declarations += " xmlns:n" + std::to_string(i) + "='u'";
    for (int i = 0; i < 900'000; ++i) names += "<ex:a" + std::to_string(i) + "/>";
    // The resource text ends the start tag, so whatever stands before it must leave its tag open.
    // Ninety nested names of 10'000 characters make a path of 900'000, which 20'000 messages must
    // not each repeat.
    const std::string longName(10'000, 'n'), resource = " rdf:parseType='Resource'>";
    // In the last case two prefixes stand for one namespace. Writing the long one for all the
    // fields that came with the short one would turn 20'000 of them into 200 million characters.
    const struct {
        const char* what;
        std::string content;
        std::size_t size; // of the tree; 0 when the packet is refused
    } cases[] = {
        {"attributes of ancestors",
         "<ex:a" + resource + repeat("<e" + attributes + ">", 240) + repeat("<e/>", 400'000) +
             repeat("</e>", 240) + "</ex:a><ex:b/>",
         2},
        {"prefixes in force",
         repeat("<ex:a" + declarations + resource, 90) + repeat("<ex:b/>", 800'000) + repeat("</ex:a>", 90),
         0},
        {"different names", names, 0},
        {"long names around faults",
         repeat("<ex:" + longName + resource, 90) + repeat("<a/>", 20'000) +
             repeat("</ex:" + longName + ">", 90),
         1},
        {"a long prefix for short names",
         "<ex:a><rdf:Bag xmlns:" + longName + "='u' xmlns:s='u'>" +
             repeat("<rdf:li" + resource + "<s:b/></rdf:li>", 20'000) + "<rdf:li" + resource + "<" +
             longName + ":b/></rdf:li></rdf:Bag></ex:a>",
         1},
    };
    for (const auto& c : cases) {
        const std::string packet = Rdf("<rdf:Description rdf:about=''>" + c.content + "</rdf:Description>");
        CErrorRecorder reports;
        const auto result = Read(packet, &reports);
        // A size of 0 stands for a packet that must be refused, any other for one that must be
        // read.
        ASSERT_EQ(result.meta != nullptr, c.size > 0) << c.what;
        // The length of all messages together is measured, not their number, since a few long ones
        // do as much harm as many short ones.
        std::size_t length = 0;
        for (const std::string& text : reports.texts) length += text.size();
        EXPECT_LT(length, 20 * packet.size()) << c.what;
        if (!result.meta) continue;
        EXPECT_EQ(result.meta->GetProperties().size(), c.size) << c.what;
        // The packet may grow when written, but not by more than a fixed factor.
        EXPECT_LT(WritePacket(*result.meta).size(), 3 * packet.size()) << c.what;
    }
}

TEST(Packet, WritesOnlyWhatCanBeReadAgain) {
    auto meta = std::make_unique<CMeta>();
    meta->SetPrefix("http://one/", "p");
    meta->SetPrefix("http://two/", "p");
    meta->SetPrefix("http://bad/", "a b<");
    auto structure = meta->NewStructure();
    structure->SetText("http://two/", "b", "2");
    structure->SetText("http://bad/", "c", "3");
    structure->SetText("http://none/", "d", "4");
    // No prefix can help here, as the name itself can't be written in XML. The field is dropped
    // and the rest of the structure stays.
    structure->SetText("http://one/", "a<b", "lost");
    meta->SetProperty("http://one/", "a", std::move(structure));
    // Each part needs its own care: XML allows no bell character, which becomes a space, and the
    // markup characters must be escaped. A bare carriage return would be read as a line feed, and
    // the last three bytes are half a surrogate pair, which comes back as U+FFFD.
    meta->SetText("http://one/", "text", "\a<&>\r\xED\xA0\x80");
    const std::string text = WritePacket(*meta);

    CErrorRecorder reports;
    const auto copy = Read(text, &reports);
    ASSERT_TRUE(copy.meta) << text << testing::PrintToString(reports.texts);
    const CMeta& read = *copy.meta;
    EXPECT_EQ(ShowNotation(read), "p:a={ns2:b=2; ns3:c=3; ns4:d=4}; p:text= <&>\r\uFFFD") << text;
    // Looks the fields up by namespace, as the notation shows just prefixes and couldn't tell
    // whether the new ones stand for the right namespaces.
    auto* fields = static_cast<const CStructure*>(read.GetProperty("http://one/", "a"));
    EXPECT_TRUE(fields->GetProperty("http://two/", "b") && fields->GetProperty("http://bad/", "c"));
    // The three bytes are U+FEFF in UTF-8.
    EXPECT_TRUE(text.starts_with("<?xpacket begin='\xEF\xBB\xBF' id=") &&
                text.ends_with("</x:xmpmeta>\n<?xpacket end='w'?>\n"));
}

TEST(Packet, RecordsHistoryWhereItIsKept) {
    // The first event has no parameters, and its entry below has no such field rather than an
    // empty one.
    const CHistoryEvent events[] = {{"optimized", ""}, {"linearized", "all"}};
    BSE::CDate date;
    ASSERT_TRUE(date.Parse("2024-01-02", BSE::DateStyle::Xmp));
    // Reads a document with the given content, records the events in it and shows the result. The
    // packet declares mm for the namespace, so that is the prefix in the results.
    const auto record = [&](HistoryMode mode, std::string_view content) {
        auto meta = Read(Rdf("<rdf:Description rdf:about='' xmlns:mm='" + std::string(Ns::xmpMM) + "'>" +
                             std::string(content) + "</rdf:Description>"))
                        .meta;
        RecordHistory(*meta, mode, events, "agent", date);
        std::string text = ShowNotation(*meta);
        const CNode* id = meta->GetProperty(Ns::xmpMM, "InstanceID");
        // The identifier can't be known beforehand, so its 45 characters are replaced by ID
        // wherever they occur. As the history is covered too, this shows that its entry names the
        // same instance as the property. Without an identifier there is nothing to replace.
        while (id && text.find(*id->GetValue()) != text.npos)
            text.replace(text.find(*id->GetValue()), 45, "ID");
        return text;
    };
    // Of the two entries, just the last has the instance identifier.
    const std::string entries = "{stEvt:action=optimized; stEvt:softwareAgent=agent; stEvt:when=2024-01-02}; "
                                "{stEvt:action=linearized; stEvt:instanceID=ID; stEvt:parameters=all; "
                                "stEvt:softwareAgent=agent; stEvt:when=2024-01-02}";
    // Maintain starts no history: an empty document stays empty, and one with an identifier gets a
    // new identifier and nothing else.
    EXPECT_EQ(record(HistoryMode::Maintain, ""), "");
    EXPECT_EQ(record(HistoryMode::Maintain, "<mm:InstanceID>x</mm:InstanceID>"), "mm:InstanceID=ID");
    // A history that is there is continued in the kind of array it has, and the missing identifier
    // is added.
    EXPECT_EQ(record(HistoryMode::Maintain, "<mm:History><rdf:Bag/></mm:History>"),
              "mm:History=bag(" + entries + "); mm:InstanceID=ID");
    // Always writes a history in any case. A plain text can't take entries, so a sequence replaces
    // it.
    EXPECT_EQ(record(HistoryMode::Always, "<mm:History>x</mm:History>"),
              "mm:History=seq(" + entries + "); mm:InstanceID=ID");
}

TEST(Packet, IsTheSameGraphToOtherReaders) {
    const TestFolder folder;
    const std::string path = folder.Bytes("judged.xmp");
    // The stream is a temporary and closes at the end of this statement, so the file is complete
    // before the script starts.
    std::ofstream(path, std::ios::binary) << Frame(Rdf(
        "<rdf:Description rdf:about='' ex:a='1'><dc:title><rdf:Alt><rdf:li xml:lang='de'>T</rdf:li></rdf:Alt>"
        "</dc:title><ex:s "
        "rdf:parseType='Resource'><ex:w>1</ex:w><dc:x><rdf:Seq/></dc:x></ex:s></rdf:Description>"
        "<rdf:Description rdf:about=''><ex:t dc:w='2'/><ex:q rdf:value='v' ex:r='w'/></rdf:Description>"));
    // Both macros have to be string literals, as they are joined with their neighbours at compile
    // time. The script gets the tool and the packet as arguments and must end with 0.
    EXPECT_EQ(std::system((KALVEX_TEST_DIR "/judgepackets.py " KALVEX_BUILD_DIR "/xmptool " + path).c_str()),
              0);
}
