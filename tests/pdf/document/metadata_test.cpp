/*
 * Checks how a document's Info dictionary and its XMP packet are reconciled when CDocumentCopier
 * saves a copy. Most tests spell a small PDF in memory, open it as the source, save it through the
 * copier and open the output as a third document, whose two kinds of metadata are then compared
 * with the expected text. Others check that large packets neither swell the output nor load beyond
 * what the size of the file justifies.
 */
#include "pdf/document/documentcopier.h"

#include "base/filters/flate.h"
#include "base/unicode.h"
#include "metadata/xmp/copier.h"
#include "metadata/xmp/namespaces.h"
#include "metadata/xmp/packet.h"
#include "tests/metadata/notation.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;
namespace Ns = XMP::Ns;

namespace {

// With a packet unless its notation is empty.
std::string SpellDocument(const std::string& info, std::string_view notation) {
    // Without a packet the catalog has no Metadata entry, but object 4 is still written as an
    // empty stream. The Info dictionary is object 3 either way, as the trailer entry below
    // expects.
    const std::string packet = notation.empty() ? "" : XMP::WritePacket(*XMP::ReadNotation(notation));
    const std::vector<std::string> objects = {
        packet.empty() ? "<</Type/Catalog/Pages 2 0 R>>" : "<</Type/Catalog/Pages 2 0 R/Metadata 4 0 R>>",
        "<</Type/Pages/Kids[]/Count 0>>",
        "<<" + info + ">>",
        SpellStream("/Type/Metadata/Subtype/XML", packet),
    };
    return SpellFile(objects, "/Info 3 0 R");
}

// What is new in every saved file is left out.
std::string ShowInfo(const CObjectPtr& info) {
    // The entries come out in the order of this list, whatever their order in the dictionary, and
    // absent ones are skipped, so the result can be compared as plain text. An entry that is
    // present but empty would still show, as in "/Title()".
    std::string text;
    for (const char* key : {"Title", "Author", "Subject", "Creator", "CreationDate", "Keywords", "Own"})
        if (info[key])
            text += '/' + std::string(key) + '(' +
                    BSE::ToUtf8(CTextString(info[key].GetString()).GetUnicode()) + ')';
    return text;
}
std::string ShowXMP(const XMP::CMeta* meta) {
    if (!meta) return "";
    // The properties are removed from a copy because the packet belongs to the document and is
    // const here. What remains doesn't depend on the time or the program of the save.
    const auto copy = XMP::Copy(*meta, nullptr);
    for (const auto& [ns, name] : {std::pair(Ns::dc, "format"), std::pair(Ns::pdf, "PDFVersion"),
                                   std::pair(Ns::pdf, "Producer"), std::pair(Ns::xmp, "ModifyDate"),
                                   std::pair(Ns::xmp, "MetadataDate"), std::pair(Ns::xmpMM, "InstanceID")})
        copy->RemoveProperty(ns, name);
    return XMP::ShowNotation(*copy);
}

} // namespace

// Each case gives both inputs and both expected outputs. Keywords are split into dc:subject, where
// quotes protect the comma in "b,c" and the single space in "d e" doesn't divide. In titles the
// control character \007 becomes a space while the tab stays. Dates are carried over only if they
// can be read: "Monday" stays in the dictionary and adds nothing to the XMP, "soon" is replaced by
// the dictionary's date, and a time without seconds gains ":00" when it is carried over.
TEST(Metadata, CompleteEachOther) {
    // Outside PDF/A only the first of several XMP creators becomes the Author, while PDF/A-1 joins
    // them to "Ann, Bob" on both sides. A title that has only a language such as de gains an
    // x-default text if the dictionary has no title of its own; otherwise it stays as it was. In
    // the last case the refused schema is gone from the output and the dictionary's title is added
    // in spite of level U.
    const struct {
        const char* info;
        const char* xmp;
        const char* newInfo;
        const char* newXMP;
    } cases[] = {
        {"/Title(a)/Own(b)", "", "/Title(a)/Own(b)", ""},
        // Both stay where both have a value, and the dictionary counts where the XMP has none.
        {"/Title(new)/Author(Ann)/Keywords(one;two  \"b,c\" d e)/Own(b)", "dc:title=alt(old@x-default)",
         "/Title(new)/Author(Ann)/Keywords(one;two  \"b,c\" d e)/Own(b)",
         "dc:title=alt(old@x-default); dc:creator=seq(Ann); dc:subject=bag(one; two; b,c; d e); "
         "pdf:Keywords=one;two  \"b,c\" d e"},
        {"/Title(a\\007\\tb)/Creator(c)", "xmp:CreatorTool=", "/Title(a \tb)/Creator(c)",
         "xmp:CreatorTool=c; dc:title=alt(a \tb@x-default)"},
        {"/Title(c)/Author(Ann; Bob)/CreationDate(D:2001)",
         "dc:title=alt(b@de); dc:creator=seq(Ann; Bob); xmp:CreateDate=2020-01-02T03:04Z",
         "/Title(c)/Author(Ann; Bob)/CreationDate(D:2001)",
         "dc:title=alt(b@de); dc:creator=seq(Ann; Bob); xmp:CreateDate=2020-01-02T03:04Z"},
        // An empty entry says nothing.
        {"/Title()/Subject()", "dc:title=alt(b@de)", "/Title(b)", "dc:title=alt(b@x-default; b@de)"},
        {"/CreationDate(Monday)", "pdf:Trapped=False", "/CreationDate(Monday)", "pdf:Trapped=False"},
        {"", "dc:title=alt(b@de)", "/Title(b)", "dc:title=alt(b@x-default; b@de)"},
        {"/CreationDate(D:20200102030405Z)", "xmp:CreateDate=soon", "/CreationDate(D:20200102030405Z)",
         "xmp:CreateDate=2020-01-02T03:04:05Z"},
        {"/CreationDate(2020-01-02T03:04:05+01:00)", "pdf:Trapped=False",
         "/CreationDate(D:20200102030405+01'00')",
         "pdf:Trapped=False; xmp:CreateDate=2020-01-02T03:04:05+01:00"},
        {"", "xmp:CreateDate=2020-01-02 03:04:05+01:00", "/CreationDate(D:20200102030405+01'00')",
         "xmp:CreateDate=2020-01-02T03:04:05+01:00"},
        {"", "xmp:CreateDate=2020-01-02T03:04+01:00", "/CreationDate(D:20200102030400+01'00')",
         "xmp:CreateDate=2020-01-02T03:04:00+01:00"},
        {"", "dc:creator=seq(Ann; Bob)", "/Author(Ann)", "dc:creator=seq(Ann; Bob)"},
        {"/Title(a)", "dc:title=alt(@x-default; b@de)", "/Title(a)", "dc:title=alt(a@x-default; b@de)"},
        // In PDF/A the XMP counts. It takes one author, and at its higher levels the dictionary adds nothing.
        {"/Title(a)/Author(Cy)", "dc:creator=seq(Ann; Bob); pdfaid:part=1; pdfaid:conformance=B",
         "/Title(a)/Author(Ann, Bob)",
         "dc:creator=seq(Ann, Bob); dc:title=alt(a@x-default); pdfaid:part=1; pdfaid:conformance=B"},
        {"/Title(a)", "dc:creator=seq(Ann); pdfaid:part=2; pdfaid:conformance=U", "/Author(Ann)",
         "dc:creator=seq(Ann); pdfaid:part=2; pdfaid:conformance=U"},
        // It refuses the schema, whose property has an unknown type; all else is saved.
        {"/Title(a)",
         "dc:creator=seq(Ann); pdfaid:part=2; pdfaid:conformance=U; "
         "pdfaExtension:schemas=bag({pdfaSchema:namespaceURI=urn:x#; pdfaSchema:prefix=x; "
         "pdfaSchema:schema=s; "
         "pdfaSchema:property=seq({pdfaProperty:name=n; pdfaProperty:valueType=Odd; "
         "pdfaProperty:category=external; pdfaProperty:description=d})})",
         "/Title(a)/Author(Ann)",
         "dc:title=alt(a@x-default); dc:creator=seq(Ann); pdfaid:part=2; pdfaid:conformance=U"},
    };
    for (const auto& test : cases) {
        // Fresh documents for each case: the source is read, the target takes the copy, and the
        // third one reads back what was really written.
        CDocument source, target, copy;
        ASSERT_TRUE(source.Open(MakeMemory(SpellDocument(test.info, test.xmp))));
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        ASSERT_TRUE(CDocumentCopier(source, target).SaveAs(output));
        ASSERT_TRUE(copy.Open(output));
        EXPECT_EQ(ShowInfo(copy.GetFile().GetInfo()), test.newInfo);
        EXPECT_EQ(ShowXMP(copy.GetMetadata().GetXMP()), test.newXMP);
        // Adding or completing metadata must not change the PDF version of the file.
        EXPECT_EQ(source.GetVersion().GetCode(), copy.GetVersion().GetCode());
    }
}

// With the title declared properly, the packet alone decides, as level A demands. Without its
// namespace declaration dc:title can't be read, so the title has to come back from the dictionary
// instead of being deleted there. Both runs therefore expect the same result.
TEST(Metadata, CountAloneOnlyWhereAllOfThemWereRead) {
    for (const bool isDeclared : {true, false}) {
        std::string text = SpellDocument("/Title(a)", "dc:title=alt(a@x-default); xmp:Label=b; "
                                                      "pdfaid:part=2; pdfaid:conformance=A");
        const std::string declaration = "xmlns:dc=\"" + std::string(Ns::dc) + '"';
        // If the declaration weren't found, the replacement below would start at npos and throw,
        // so the test stops here first.
        ASSERT_NE(text.find(declaration), text.npos);
        // Overwritten with as many spaces, so that the length of the stream and the offsets of
        // everything behind it stay right.
        if (!isDeclared) text.replace(text.find(declaration), declaration.size(), declaration.size(), ' ');
        CDocument source, target, copy;
        ASSERT_TRUE(source.Open(MakeMemory(text)));
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        ASSERT_TRUE(CDocumentCopier(source, target).SaveAs(output));
        ASSERT_TRUE(copy.Open(output));
        EXPECT_EQ(ShowInfo(copy.GetFile().GetInfo()), "/Title(a)") << isDeclared;
        EXPECT_EQ(XMP::Show(*copy.GetMetadata().GetXMP()->GetProperty(Ns::dc, "title")), "alt(a@x-default)");
    }
}

// A few KB can unpack to megabytes, which must not stand in the copy in plain text, once or several times.
TEST(Metadata, TakeNoMoreRoomThanInTheInput) {
    std::string keywords, packet;
    // This makes 600,000 characters, and the hexadecimal packet below is more than twice as long.
    for (int i = 0; i < 300'000; ++i) keywords += "a,";
    const auto source = XMP::ReadNotation("");
    source->SetPrefix(Ns::pdf, "pdf");
    source->SetText(Ns::pdf, "Keywords", keywords);
    // Two hexadecimal digits for each byte, so 'a' (0x61) gives "61". The shift binds tighter than
    // the mask, and the mask removes the sign bits that a negative char would bring along.
    for (const char c : XMP::WritePacket(*source)) {
        constexpr char digits[] = "0123456789ABCDEF";
        packet += {digits[c >> 4 & 15], digits[c & 15]};
    }
    CDocument input, output, copy;
    ASSERT_TRUE(input.Open(MakeMemory(
        SpellFile({"<</Type/Catalog/Pages 2 0 R/Metadata 3 0 R>>", "<</Type/Pages/Kids[]/Count 0>>",
                   SpellStream("/Type/Metadata/Subtype/XML/Filter/ASCIIHexDecode", packet)}))));
    const auto saved = BSE::MakeObject<BSE::CMemoryStream>();
    ASSERT_TRUE(CDocumentCopier(input, output).SaveAs(saved));
    // The limit is about a thirtieth of the keywords alone, so they can't be in the file unpacked
    // even once. The last check of this test makes sure that they weren't simply dropped to get
    // there.
    EXPECT_LT(saved->GetLength(), 20'000);
    ASSERT_TRUE(copy.Open(saved));
    EXPECT_EQ(GetText(copy.GetMetadata().GetXMP()->GetProperty(Ns::pdf, "Keywords")), keywords);
}

// The same packet with 120,001 authors is stored once plainly and once compressed. The plain file
// is large enough to account for its elements and is read; the compressed one is small, and its
// packet is refused although the document itself opens.
TEST(Metadata, HoldNoMoreElementsThanTheFileHasRoomFor) {
    std::string authors = "a";
    for (int i = 0; i < 120'000; ++i) authors += "; a";
    const std::string packet = XMP::WritePacket(*XMP::ReadNotation("dc:creator=seq(" + authors + ")"));
    const auto compressed = BSE::MakeObject<BSE::CBufferStream>();
    BSE::CFlateEncodeFilter encoder(compressed, nullptr);
    // Finish has to be called before the buffer is read, since the encoder may still hold data
    // back until then.
    ASSERT_TRUE(encoder.WriteAll(reinterpret_cast<const unsigned char*>(packet.data()), packet.size()) &&
                encoder.Finish());
    const std::vector<unsigned char>& bytes = compressed->GetBuffer();
    for (const bool isCompressed : {false, true}) {
        const std::string stream =
            isCompressed ? SpellStream("/Filter/FlateDecode", std::string(bytes.begin(), bytes.end()))
                         : SpellStream("", packet);
        CDocument document;
        ASSERT_TRUE(document.Open(MakeMemory(SpellFile(
            {"<</Type/Catalog/Pages 2 0 R/Metadata 3 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", stream}))));
        EXPECT_EQ(document.GetMetadata().GetXMP() != nullptr, !isCompressed);
    }
}

// The source claims an old producer and an old date, and both have to be replaced in the
// dictionary and the XMP alike.
TEST(Metadata, TellWhenAndByWhatTheFileWasWritten) {
    CDocument source, target, copy;
    ASSERT_TRUE(source.Open(MakeMemory(
        SpellDocument("/Producer(Old)/ModDate(D:2001)",
                      "pdf:Producer=Old; xmp:ModifyDate=2001; pdfaid:part=3; pdfaid:conformance=B"))));
    CDocumentCopier copier(source, target);
    // Entries have to be set before SaveAs. The title must also reach the XMP, where it becomes
    // the x-default text, and the CreationDate that can't be read must leave no entry at all.
    copier.SetInfoEntry(u"Title", u"\u4E2D");
    copier.SetInfoEntry(u"CreationDate", u"no date");
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    ASSERT_TRUE(copier.SaveAs(output));
    ASSERT_TRUE(copy.Open(output));

    const CObjectPtr info = copy.GetFile().GetInfo();
    const XMP::CMeta& xmp = *copy.GetMetadata().GetXMP();
    // The property itself has to exist; only a missing value is turned into an empty string.
    const auto get = [&](std::string_view ns, const char* name) {
        return std::string(xmp.GetProperty(ns, name)->GetValue().value_or(""));
    };
    EXPECT_TRUE(get(Ns::pdf, "Producer").starts_with("Ostaro(TM) Brevane 4.9.25.1 ("));
    EXPECT_EQ(info["Producer"].GetString().GetBytes(), get(Ns::pdf, "Producer"));
    EXPECT_EQ(get(Ns::xmp, "MetadataDate"), get(Ns::xmp, "ModifyDate"));
    // The two are compared as dates, not as text, because the dictionary writes D:2020... where
    // the XMP writes 2020-...
    EXPECT_EQ(CDate(info["ModDate"]), *xmp.GetProperty(Ns::xmp, "ModifyDate")->GetDate());
    EXPECT_GT(CDate(info["ModDate"]).year, 2001);
    EXPECT_EQ(XMP::Show(*xmp.GetProperty(Ns::dc, "title")), "alt(\u4E2D@x-default)");
    EXPECT_FALSE(info["CreationDate"]);
    EXPECT_TRUE(get(Ns::xmpMM, "InstanceID").starts_with("urn:uuid:"));
}
