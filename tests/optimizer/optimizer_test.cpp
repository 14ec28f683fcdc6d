/*
 * Saves small documents spelled out as text with COptimizer, mostly opens the result again as a
 * CDocument, and checks what is left, gone or changed. The tests cover stripping, claims of
 * conformance, signed fields, filters, repeated saves, deep nesting and exceptions. An optimizer
 * stays open over several saves in many of them, with its options changed in between, so they also
 * rely on a save leaving the input as it was. The helpers in front save to memory, blank out what
 * differs from one save to the next, and name the parts that a document has.
 */
#include "optimizer/optimizer.h"

#include "base/errorcodes.h"
#include "base/errorhandlers.h"
#include "base/streams/filestream.h"
#include "base/streams/filter.h"
#include "metadata/xmp/namespaces.h"
#include "optimizer/storeddata.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <algorithm>
#include <new>
#include <random>

using namespace PDF;

namespace {

// With one of each part that can be stripped.
const std::vector<std::string> kWholeDocument = {
    "<</Type/Catalog/Pages 2 0 R/Threads[4 0 R]/PieceInfo<</A 1>>/OutputIntents[<</S/GTS_PDFA1>>]"
    "/StructTreeRoot 7 0 R/AcroForm<</Fields[9 0 R]>>/SpiderInfo<</V 1>>/Metadata 10 0 R/Outlines 11 0 R"
    "/PageMode/UseOutlines/CREOx 1/HDAG 1/Creo 1/Perms<</DocMDP 1>>/MarkInfo<</Marked true>>>>",
    "<</Type/Pages/Count 1/Kids[3 0 R]>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Thumb 6 0 R/B[5 0 R]/PieceInfo<</A 1>>/Annots[9 0 R]"
    "/Resources<</XObject<</X 6 0 R>>>>>>",
    "<</Type/Thread/F 5 0 R/I<</Title(Thread)>>/Metadata 10 0 R>>",
    "<</Type/Bead/T 4 0 R/N 5 0 R/V 5 0 R/P 3 0 R/R[0 0 1 1]>>",
    SpellStream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8/Alternates[]"
                "/PieceInfo<<>>/Metadata 10 0 R",
                "x"),
    "<</Type/StructTreeRoot/K 8 0 R>>",
    "<</Type/StructElem/S/P/P 7 0 R/Pg 3 0 R/K 0/Metadata 10 0 R>>",
    "<</Type/Annot/Subtype/Widget/FT/Tx/T(field)/Rect[0 0 1 1]/P 3 0 R/AP<</N 13 0 R>>>>",
    SpellStream("/Type/Metadata/Subtype/XML",
                "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description "
                "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='1' pdfaid:conformance='A' "
                "xmlns:pdfuaid='http://www.aiim.org/pdfua/ns/id/' pdfuaid:part='1'/></rdf:RDF>"),
    "<</Type/Outlines/First 12 0 R/Last 12 0 R/Count 1>>",
    "<</Title(Item)/Parent 11 0 R/SE 8 0 R/A<</S/GoTo/D[3 0 R/Fit]/SD[8 0 R/Fit]>>>>",
    SpellStream("/Subtype/Form/BBox[0 0 1 1]", "0 0 1 1 re f"),
};

// A failed save is reported with EXPECT_TRUE, since ASSERT_TRUE can't be used in a function that
// returns a value. The caller then goes on with whatever was written so far.
CMemory Save(COptimizer& optimizer, const CProtection& protection = {}) {
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    EXPECT_TRUE(optimizer.SaveAs(output, protection));
    return output;
}

// Random identifiers are escaped and so differ in length. They end the trailer.
std::string WithoutDatesAndIds(const CMemory& file) {
    std::string text = ReadText(file);
    // 80 characters give way to 80 blanks, so the length of the text stays the same and sizes can
    // still be compared.
    if (const std::size_t date = text.find("/ModDate"); date != text.npos) text.replace(date, 80, 80, ' ');
    // Searched from the end, because the trailer comes last and the same characters might turn up
    // in earlier data. What is cut reaches up to the last startxref.
    if (const std::size_t id = text.rfind("\n/ID"); id != text.npos)
        text.erase(id, text.rfind("startxref") - id);
    return text;
}

// The parts that the document has, one word each.
std::string ListParts(CDocument& document) {
    // Lookups can be chained without checks: an entry that is missing gives an empty object, and
    // so does a lookup in that one. A part is therefore listed only if the whole path to it is
    // intact.
    const CObjectPtr catalog = document.GetCatalog();
    const CObjectPtr page = document.GetPage(1).GetObject();
    const CObjectPtr image = page["Resources"]["XObject"]["X"];
    const CObjectPtr item = catalog["Outlines"]["First"];
    std::string parts;
    // Many paths go on past the part itself, to something it refers to: "threads" needs the page
    // of the first bead, "outlines" the MediaBox of the page that the item leads to. The order
    // here is that of the words in the result, so a list to compare with must keep it.
    for (const auto& [name, part] : {
             std::pair("threads", catalog["Threads"][0]["F"]["P"]),
             std::pair("beads", page["B"][0]["N"]),
             std::pair("thread-metadata", catalog["Threads"][0]["Metadata"]),
             std::pair("metadata", catalog["Metadata"]),
             std::pair("image-metadata", image["Metadata"]),
             std::pair("pieces", catalog["PieceInfo"]),
             std::pair("page-pieces", page["PieceInfo"]),
             std::pair("structure", catalog["StructTreeRoot"]["K"]["Pg"]),
             std::pair("marks", catalog["MarkInfo"]),
             std::pair("element-metadata", catalog["StructTreeRoot"]["K"]["Metadata"]),
             std::pair("item-structure", item["SE"]),
             std::pair("destination", item["A"]["SD"][0]["Pg"]),
             std::pair("thumb", page["Thumb"]),
             std::pair("spider", catalog["SpiderInfo"]),
             std::pair("alternates", image["Alternates"]),
             std::pair("form", catalog["AcroForm"]["Fields"][0]["T"]),
             std::pair("intents", catalog["OutputIntents"]),
             std::pair("outlines", item["A"]["D"][0]["MediaBox"]),
             std::pair("mode", catalog["PageMode"]),
             std::pair("other-case", catalog["Creo"]),
             std::pair("private", catalog["CREOx"]),
             std::pair("private", catalog["HDAG"]),
             std::pair("permissions", catalog["Perms"]),
         })
        if (part) parts += std::string(name) + " ";
    return parts;
}

} // namespace

TEST(Optimizer, StripsExactlyWhatIsAskedFor) {
    // The words "private" and "permissions" are missing on purpose. ListParts would add them if
    // CREOx, HDAG or Perms were still there, so each case, even the one that strips nothing, also
    // checks that these are gone. Creo, which differs in case, has to stay.
    const std::string all =
        "threads beads thread-metadata metadata image-metadata pieces page-pieces structure marks "
        "element-metadata item-structure "
        "destination thumb spider alternates form intents outlines mode other-case ";
    struct Case {
        std::uint32_t strip;
        std::vector<std::string> gone;
    };
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile(kWholeDocument))));
    // Metadata of threads and of structure elements go in two ways, with their owner or with all
    // metadata, and so they stand in two cases each. Nothing is stripped in the last case again,
    // which shows that the saves before it haven't taken anything from the open document.
    for (const auto& [strip, gone] : {
             Case{0, {}},
             Case{eStripThreads, {"threads", "beads", "thread-metadata"}},
             Case{eStripMetadata, {"metadata", "image-metadata", "thread-metadata", "element-metadata"}},
             Case{eStripPieceInfo, {"pieces", "page-pieces"}},
             Case{eStripStructTree,
                  {"structure", "marks", "element-metadata", "item-structure", "destination"}},
             Case{eStripThumb, {"thumb"}},
             Case{eStripSpider, {"spider"}},
             Case{eStripAlternates, {"alternates"}},
             Case{eStripForms, {"form"}},
             Case{eStripOutputIntents, {"intents"}},
             Case{0, {}},
         }) {
        std::string expected = " " + all;
        // The blanks on both sides keep "metadata" from being found within "thread-metadata". The
        // word goes with the blank before it, while the one after it stays for its neighbour: "
        // threads beads " becomes " beads ". A word that isn't in the list would make erase throw.
        for (const std::string& part : gone) expected.erase(expected.find(" " + part + " "), part.size() + 1);
        optimizer.GetOptions().strip = strip;
        CDocument copy;
        ASSERT_TRUE(copy.Open(Save(optimizer)));
        EXPECT_EQ(" " + ListParts(copy), expected) << strip;
    }
}

// Page 1 stands in the tree three times. A page was removed to which a thread went on and outlines still
// lead.
TEST(Optimizer, KnowsWhichPagesAreMeant) {
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile({
        "<</Pages 2 0 R/Threads[6 0 R]/Outlines 10 0 R>>",
        "<</Kids[3 0 R 4 0 R 3 0 R 3 0 R]>>",
        "<</Type/Page/Annots[<</Subtype/Link/A<</S/Thread/D 6 0 R/B 8 0 R>>>>]/B[7 0 R]>>",
        "<</Type/Page>>",
        "<</Type/Page/B[8 0 R]/Contents 9 0 R>>",
        "<</Type/Thread/F 7 0 R>>",
        "<</T 6 0 R/N 8 0 R/V 8 0 R/P 3 0 R/R[0 0 9 9]>>",
        "<</T 6 0 R/N 7 0 R/V 7 0 R/P 5 0 R/R[0 0 9 9]>>",
        SpellStream("", "% removed"),
        "<</First 11 0 R/Last 12 0 R>>",
        "<</Title(Page 1)/Parent 10 0 R/Next 12 0 R/Dest[3 0 R/Fit]>>",
        "<</Title(Removed)/Parent 10 0 R/Dest[5 0 R/Fit]>>",
    }))));
    const CMemory saved = Save(optimizer);
    // The content stream belonged to object 5, which is not among the kids of the page tree. The
    // bead and the outline item that still point there must not bring the page back.
    EXPECT_EQ(ReadText(saved).find("% removed"), std::string::npos);
    CDocument copy;
    ASSERT_TRUE(copy.Open(saved));
    EXPECT_EQ(copy.GetPageCount(), 4);
    const CObjectPtr page = copy.GetPage(1).GetObject();
    // The item and the bead have to lead to the very object that the tree gives for page 1,
    // although the same page also stands third and fourth.
    EXPECT_EQ(copy.GetCatalog()["Outlines"]["First"]["Dest"][0], page);
    const CObjectPtr bead = page["B"][0];
    EXPECT_EQ(bead["P"], page);
    // The ring of the thread is closed as before: the bead on the removed page stays in it and
    // leads back to the first one. It has merely lost its page.
    EXPECT_EQ(bead["N"]["N"], bead);
    EXPECT_FALSE(bead["N"]["P"]);
}

// Marked content without a page would be taken for that of its element's page.
TEST(Optimizer, TellsRemovedPagesFromWhatIsOnlyCalledSo) {
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile({
        "<</Pages 2 0 R/StructTreeRoot 6 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/Resources 4 0 R/Annots[5 0 R]>>",
        "<</Type/Page/ExtGState<</G<</CA .5>>>>>>",
        "<</Type/Page/Subtype/Text/Contents(note)>>",
        "<</Type/StructTreeRoot/K 7 0 R>>",
        "<</S/P/Pg 3 0 R/K<</Type/MCR/Pg 8 0 R/MCID 0>>>>",
        "<</Type/Page/Parent 2 0 R/Rotate 90>>",
    }))));
    const CMemory saved = Save(optimizer);
    // Object 8 calls the page tree its parent but isn't among the kids, so it counts as removed.
    // Objects 4 and 5 have the type of a page as well, but are reached as resources and as an
    // annotation, and keep their contents.
    EXPECT_EQ(ReadText(saved).find("/Rotate"), std::string::npos);
    CDocument copy;
    ASSERT_TRUE(copy.Open(saved));
    const CObjectPtr page = copy.GetPage(1).GetObject();
    EXPECT_TRUE(page["Resources"]["ExtGState"]["G"]);
    EXPECT_TRUE(page["Annots"][0]["Contents"]);
    const CObjectPtr content = copy.GetCatalog()["StructTreeRoot"]["K"]["K"];
    // The reference stays, though to something that is no dictionary. If the entry were left out,
    // a reader would look for the content on the page of the element, object 3.
    EXPECT_TRUE(content["Pg"].IsIndirect());
    EXPECT_FALSE(content["Pg"].IsDictionary());
}

// Only in dictionaries whose keys have a meaning of their own.
TEST(Optimizer, KeepsNamesThatLookLikePrivateOrStrippedKeys) {
    COptimizer optimizer(nullptr);
    // Both keys that are stripped here are also used as names: Metadata names a destination, an
    // XObject and a state of an appearance.
    optimizer.GetOptions().strip = eStripMetadata | eStripThumb;
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile({
        "<</Pages 2 0 R/Dests<</Metadata[3 0 R/Fit]/HDAG[3 0 R/Fit]>>>>",
        "<</Kids[3 0 R]>>",
        "<</Thumb 5 0 R/Resources<</XObject<</CREO1 5 0 R/Metadata 5 0 R/I 6 0 R>>/Font 4 0 R>>"
        "/Annots[<</AP<</N<</Metadata 5 0 R>>/D 5 0 R>>>>]>>",
        "<</CREOFont<</Type/Font/CREOx 1/CharProcs<</HDAG 5 0 R>>>>>>",
        SpellStream("/Subtype/Form/BBox[0 0 1 1]/CREOx 1/Metadata(m)", "q"),
        SpellStream("/Subtype/Image/Name/I/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "x"),
    }))));
    CDocument copy;
    ASSERT_TRUE(copy.Open(Save(optimizer)));
    const CObjectPtr page = copy.GetPage(1).GetObject();
    const CObjectPtr font = page["Resources"]["Font"]["CREOFont"];
    const CObjectPtr form = page["Annots"][0]["AP"]["D"];
    // Destinations, resources, appearance states and glyphs are named freely by whoever made the
    // document, so these keys say nothing about the value. BBox is in the list to prove that the
    // form is there at all, as the checks for missing entries would pass without it.
    for (const CObjectPtr& kept :
         {copy.GetCatalog()["Dests"]["Metadata"], copy.GetCatalog()["Dests"]["HDAG"],
          page["Resources"]["XObject"]["CREO1"], page["Resources"]["XObject"]["Metadata"],
          page["Annots"][0]["AP"]["N"]["Metadata"], font["CharProcs"]["HDAG"], form["BBox"]})
        EXPECT_TRUE(kept);
    // Width serves the same purpose for the image, whose Name has to go.
    const CObjectPtr image = page["Resources"]["XObject"]["I"];
    EXPECT_TRUE(image["Width"]);
    for (const CObjectPtr& gone :
         {page["Thumb"], font["CREOx"], form["CREOx"], form["Metadata"], image["Name"]})
        EXPECT_FALSE(gone);
}

// What the version record says, the metadata say as well.
TEST(Optimizer, ClaimsOnlyWhatIsLeftOfPDFA) {
    // The document claims PDF/A-1a and PDF/UA-1 in its metadata. Each case names the version that
    // the copy reports after one kind of part is gone, "pdf1.4" if no claim to PDF/A is left.
    struct Case {
        std::uint32_t strip;
        std::string_view version;
        bool isAccessible; // as PDF/UA has it
    };
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile(kWholeDocument))));
    // Level A needs the structure, so without it 1a falls back to 1b, and PDF/UA is lost. Without
    // output intents no PDF/A is left, but accessibility doesn't depend on them. Without metadata
    // there is no place for either claim. Threads and links can go without harm to both.
    for (const auto& [strip, version, isAccessible] :
         {Case{eStripStructTree, "pdfa-1b", false}, Case{eStripOutputIntents, "pdf1.4", true},
          Case{eStripMetadata, "pdf1.4", false}, Case{eStripThreads, "pdfa-1a", true},
          Case{eStripForms, "pdfa-1b", false}, Case{eStripLinks, "pdfa-1a", true}}) {
        optimizer.GetOptions().strip = strip;
        CDocument copy;
        ASSERT_TRUE(copy.Open(Save(optimizer)));
        EXPECT_EQ(copy.GetVersion().GetName(), version) << strip;
        // There may be no XMP after the metadata were stripped, hence the check of the pointer.
        const XMP::CMeta* const xmp = copy.GetMetadata().GetXMP();
        EXPECT_EQ(xmp && xmp->GetProperty(XMP::Ns::pdfuaid, "part"), isAccessible) << strip;
    }
    // PDF/A-1 is tied to PDF 1.4, so a higher minimum ends the claim. The strip option of the last
    // case still holds, but that one alone kept "pdfa-1a", so the difference comes from the
    // version.
    optimizer.SetMinVersion({1, 6});
    CDocument copy;
    ASSERT_TRUE(copy.Open(Save(optimizer)));
    EXPECT_EQ(copy.GetVersion().GetName(), "pdf1.6");
}

// PDF/UA-2 rests on it. So does PDF/A-4, whose other rules we don't know.
TEST(Optimizer, WritesVersion2AsVersion2) {
    // Version 2 comes from the header in some cases and from the catalog in others, where it
    // overrides a header of 1.7. The last case asks for 2.1 and gets 2.0 as well.
    const struct {
        const char* header;
        std::string catalog;
        std::string archive;
        bool isLinearized;
        const char16_t* password;
    } cases[] = {
        {"%PDF-2.0", "", "", false, u""},
        {"%PDF-2.0", "", "a:part='4' a:rev='2020' a:conformance='F'", true, u""},
        {"%PDF-1.7", "/Version/2.0", "a:part='3' a:conformance='B'", false, u""},
        {"%PDF-1.7", "/Version/2.0", "", false, u"owner"},
        {"%PDF-2.1", "", "", true, u"owner"},
    };
    for (const auto& [header, catalog, archive, isLinearized, password] : cases) {
        SCOPED_TRACE(header + catalog + archive);
        std::string text =
            SpellFile({"<</Pages 2 0 R/Metadata 4 0 R" + catalog + ">>", "<</Kids[3 0 R]>>", "<</Type/Page>>",
                       SpellPacket("xmlns:u='http://www.aiim.org/pdfua/ns/id/' u:part='2' "
                                   "xmlns:a='http://www.aiim.org/pdfa/ns/id/' " +
                                   archive)});
        COptimizer optimizer(nullptr);
        // The new header has 8 characters like the one it replaces. With another length the
        // offsets in the cross-reference table would no longer be right.
        ASSERT_TRUE(optimizer.Open(MakeMemory(text.replace(0, 8, header))));
        optimizer.GetOptions().linearize = isLinearized;
        CProtection protection;
        protection.ownerPassword = CTextString(password);
        const CMemory saved = Save(optimizer, protection);
        EXPECT_EQ(ReadText(saved).substr(0, 8), "%PDF-2.0");
        CDocument copy;
        // No password is needed here even if the file is encrypted, because just the owner
        // password was set.
        ASSERT_TRUE(copy.Open(saved));
        const XMP::CMeta& xmp = *copy.GetMetadata().GetXMP();
        EXPECT_EQ(GetText(xmp.GetProperty(XMP::Ns::pdf, "PDFVersion")), "2.0");
        EXPECT_EQ(GetText(xmp.GetProperty(XMP::Ns::pdfuaid, "part")), "2");
        // The claim to PDF/A is dropped whatever its part, 3 or 4, while that to PDF/UA-2 above is
        // kept.
        for (const auto& property : xmp.GetProperties()) EXPECT_NE(property.ns, XMP::Ns::pdfaid);
    }
}

// PDF/X, in both places.
TEST(Optimizer, ClaimsToBeReadyForPrintAsLongAsThatIsTrue) {
    // The cases name the fields that matter to them; the others keep their defaults, which strip
    // and convert nothing, ask for no version and set no password.
    const struct {
        std::string claim;
        bool isClaimed;
        std::uint32_t strip = 0;
        std::int32_t conversion = eConvNone;
        CVersion::Number version = {};
        const char16_t* password = u"";
    } cases[] = {
        {.claim = "PDF/X-4", .isClaimed = true, .conversion = eConvCMYK},
        {.claim = "PDF/X-4", .isClaimed = false, .conversion = eConvRGB},
        {.claim = "PDF/X-4", .isClaimed = false, .strip = eStripOutputIntents},
        {.claim = "PDF/X-4", .isClaimed = false, .strip = eStripMetadata},
        {.claim = "PDF/X-3:2002", .isClaimed = true, .strip = eStripMetadata},
        {.claim = "PDF/X-4", .isClaimed = true, .version = {1, 6}},
        {.claim = "PDF/X-4", .isClaimed = false, .version = {1, 7}},
        {.claim = "PDF/X-1a:2003", .isClaimed = true, .version = {1, 4}},
        {.claim = "PDF/X-1:2001", .isClaimed = false, .version = {1, 4}},
        {.claim = "PDF/X-4", .isClaimed = false, .password = u"owner"},
    };
    for (const auto& test : cases) {
        // The place of the case in the table, from 0, as the claim alone occurs in several of
        // them.
        SCOPED_TRACE(&test - cases);
        std::string text = SpellFile(
            {"<</Pages 2 0 R/Metadata 3 0 R>>", "<</Kids[]>>",
             SpellPacket("xmlns:x='http://www.npes.org/pdfx/ns/id/' x:GTS_PDFXVersion='" + test.claim + "'")},
            "/Info<</GTS_PDFXVersion(" + test.claim + ")/GTS_Other(x)>>");
        COptimizer optimizer(nullptr);
        // The input starts as low as 1.3, so that a case that raises the version does so by its
        // own minimum. PDF/X-4 allows 1.6 but not 1.7, and PDF/X-1a:2003 allows 1.4, which is too
        // high for PDF/X-1:2001.
        ASSERT_TRUE(optimizer.Open(MakeMemory(text.replace(0, 8, "%PDF-1.3"))));
        optimizer.GetOptions().strip = test.strip;
        optimizer.GetOptions().colorConversion = test.conversion;
        optimizer.SetMinVersion(test.version);
        CProtection protection;
        protection.ownerPassword = CTextString(test.password);
        CDocument copy;
        ASSERT_TRUE(copy.Open(Save(optimizer, protection)));
        // PDF/X-3 makes its claim in the information dictionary and so outlives the metadata;
        // PDF/X-4 relies on the XMP and doesn't. Encryption ends the claim too.
        EXPECT_EQ(copy.GetFile().GetInfo()["GTS_PDFXVersion"] != nullptr, test.isClaimed);
        // The claim goes by its exact key, and a neighbour with the same prefix stays.
        EXPECT_TRUE(copy.GetFile().GetInfo()["GTS_Other"]);
        // Without metadata there is no packet to search.
        if (test.strip == eStripMetadata) continue;
        const std::string packet = ReadText(copy.GetCatalog()["Metadata"].GetDecodedStream());
        EXPECT_EQ(packet.find("GTS_PDFXVersion") != packet.npos, test.isClaimed);
    }
}

TEST(Optimizer, DeclaresNoGoodTagsWithoutTheStructure) {
    const auto declare = [](const std::string& uri) {
        return "<rdf:li rdf:parseType='Resource'><d:conformsTo>" + uri + "</d:conformsTo></rdf:li>";
    };
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile(
        {"<</Pages 2 0 R/Metadata 3 0 R>>", "<</Kids[]>>",
         SpellPacket("xmlns:d='http://pdfa.org/declarations/'",
                     "<d:declarations><rdf:Bag>" + declare("http://pdfa.org/declarations/wtpdf#reuse1.0") +
                         declare("urn:other") + "</rdf:Bag></d:declarations>")}))));
    // Stripping thumbnails is the counterpart that must leave both declarations alone. The
    // document has no structure tree in either round, so the option decides and not what was
    // found.
    for (const bool isStripped : {false, true}) {
        optimizer.GetOptions().strip = isStripped ? eStripStructTree : eStripThumb;
        // The declarations can be searched for in the file itself because metadata are written
        // without a filter.
        const std::string text = ReadText(Save(optimizer));
        EXPECT_EQ(text.find("wtpdf") == text.npos, isStripped);
        EXPECT_NE(text.find("urn:other"), text.npos);
    }
}

TEST(Optimizer, KeepsFormsWithoutSignedFields) {
    struct Case {
        std::string form;
        std::string kept; // the names of the fields; "-" without a form
        std::uint32_t code;
    };
    // A signature field counts as signed once it has a value. The field without one is expected to
    // stay in the form.
    const std::string signedField = "<</T(s)/FT/Sig/V<</Filter/F>>>>";
    const std::string unsignedField = "<</T(u)/FT/Sig>>";
    const std::string parent = "<</T(p)/Kids[" + signedField + unsignedField + "]>>";
    // The type stands in the parent and the value in its kid, so neither looks signed by itself.
    // Once the kid is gone the parent has nothing left and goes too.
    const std::string signedParent = "<</T(s)/FT/Sig/Kids[<</T(k)/V<</Filter/F>>>>]>>";
    // A form that ends up without fields is dropped, unless it has XFA, which keeps it with an
    // empty list. The warning comes only where a signed field was removed, not where the form was
    // empty from the start. Fields 4 and 5 are their own kids, so a walk down the tree has to
    // notice that it has been there.
    for (const auto& [form, kept, code] : {
             Case{"/SigFlags 3/Fields[" + signedField + unsignedField + "<</T(t)/FT/Tx>>]", "ut",
                  PDF_OPT_W_RMSIGANNOT},
             Case{"/Fields[" + parent + "]", "p", PDF_OPT_W_RMSIGANNOT},
             Case{"/Fields[" + signedField + "]", "-", PDF_OPT_W_RMSIGANNOT},
             Case{"/Fields[" + signedParent + "]", "-", PDF_OPT_W_RMSIGANNOT},
             Case{"/Fields[4 0 R]", "-", PDF_OPT_W_RMSIGANNOT},
             Case{"/Fields[5 0 R]", "o", 0},
             Case{"/Fields[]/DR<<>>", "-", 0},
             Case{"/DR<<>>", "-", 0},
             Case{"/Fields[]/XFA(x)", "", 0},
             Case{"/Fields[" + signedField + "]/XFA(x)", "", PDF_OPT_W_RMSIGANNOT},
             Case{"/Fields[" + unsignedField + "]/SigFlags 1", "u", 0},
         }) {
        // A new handler for each case, so that a code of 0 means that nothing was reported in this
        // one.
        BSE::CAPIErrorHandler errors;
        errors.SetReportLevel(BSE::ReportLevel::RecordOnly);
        COptimizer optimizer(&errors);
        ASSERT_TRUE(optimizer.Open(MakeMemory(
            SpellFile({"<</Pages 2 0 R/AcroForm<<" + form + ">>>>", "<</Kids[3 0 R]>>", "<</Type/Page>>",
                       "<</T(s)/FT/Sig/V<</Filter/F>>/Kids[4 0 R]>>", // their own kids
                       "<</T(o)/FT/Tx/Kids[5 0 R]>>"}))));
        CDocument copy;
        ASSERT_TRUE(copy.Open(Save(optimizer)));
        const CObjectPtr found = copy.GetAcroForm();
        std::string names = found ? "" : "-";
        for (int i = 0; i < found["Fields"].GetSize(); ++i)
            names += found["Fields"][i]["T"].GetString().GetBytes();
        EXPECT_EQ(names, kept) << form;
        // The flags go even if no field was signed, as in the last case.
        EXPECT_FALSE(found["SigFlags"]);
        EXPECT_EQ(errors.GetLastCode(), code) << form;
    }
}

// What the form refers to leads back to it.
TEST(Optimizer, KeepsTheKeysOfFormsThatAreUnloadedMeanwhile) {
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(
        MakeMemory(SpellFile({"<</Pages 2 0 R/AcroForm 4 0 R>>", "<</Kids[3 0 R]>>", "<</Type/Page>>",
                              "<</Fields[<</T(t)/FT/Tx>>]/AnEntryWithALongName 5 0 R/NeedAppearances true>>",
                              "<</Form 4 0 R>>"}))));
    CDocument copy;
    ASSERT_TRUE(copy.Open(Save(optimizer)));
    // This goes once round the loop, from the form through the entry to object 5 and back.
    // NeedAppearances stands behind that entry in the dictionary, so it also shows that the keys
    // after it weren't lost.
    EXPECT_TRUE(copy.GetAcroForm()["AnEntryWithALongName"]["Form"]["NeedAppearances"].GetBoolean());
    EXPECT_TRUE(copy.GetAcroForm()["NeedAppearances"].GetBoolean());
}

TEST(Optimizer, CompressesWhatStaysAsItWas) {
    const std::string text(400, 'q');
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile({
        "<</Pages 2 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/Resources<</XObject<</Long 4 0 R/Short 5 0 R/Metadata 6 0 R/Elsewhere 7 0 R>>>>>>",
        SpellStream("/Subtype/Form", text),
        SpellStream("/Subtype/Form", "q Q"),
        SpellStream("/Type/Metadata", text), // for readers that know nothing of filters
        SpellStream("/F(elsewhere)", text),
    }))));
    CDocument copy;
    ASSERT_TRUE(copy.Open(Save(optimizer)));
    const CObjectPtr streams = copy.GetPage(1).GetObject()["Resources"]["XObject"];
    // Three letters would gain nothing from a filter. With an F entry the data are in another
    // file, so a filter for the bytes here would be pointless. IsStream comes first, because a
    // missing object has no Filter either.
    for (const char* plain : {"Short", "Metadata", "Elsewhere"}) {
        EXPECT_TRUE(streams[plain].IsStream()) << plain;
        EXPECT_FALSE(streams[plain]["Filter"]) << plain;
    }
    // Below 100 bytes instead of 400, so the stored data are really compressed and not just marked
    // so.
    EXPECT_LT(streams["Long"].GetStream()->GetLength(), 100);
    EXPECT_EQ(ReadText(streams["Long"].GetDecodedStream()), text);
}

// Printable data, and those that were compressed less, take no more than plain ones.
TEST(Optimizer, UndoesWeakFilters) {
    const std::string text(400, 'q');
    std::string hex;
    for (std::size_t i = 0; i < text.size(); ++i) hex += "71";
    const std::string lzw = "\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01";
    // 300000 bytes of pairs become 150000 * 128 = 19200000 blanks, and the hex decoder skips every
    // one of them.
    std::string blanks; // 128 with each pair
    for (int i = 0; i < 150'000; ++i) blanks += "\x81 ";
    struct Case {
        std::string entries;
        std::string data;
        std::string filter; // the first one of the copy
    };
    // The filter expected is empty if the data end up plain: "37 31" in hex is "71", which in hex
    // again is a single q. Run lengths above 128 repeat the next byte 257 - n times, so the short
    // case makes 3 * 128 + 16 = 400 bytes out of nine, which Flate doesn't beat. Hex with a "!" in
    // it can't be decoded as a whole and is kept as it came.
    for (const auto& [entries, data, filter] : {
             Case{"/DecodeParms<</Predictor 12>>", text, "FlateDecode"}, // of no filter
             Case{"/Filter/ASCIIHexDecode", hex + ">", "FlateDecode"},
             Case{"/Filter[/ASCIIHexDecode/ASCIIHexDecode]", "37 31>", ""},
             Case{"/Filter[/ASCIIHexDecode/DCTDecode]/DecodeParms[null<</Mine true>>]", hex + ">",
                  "DCTDecode"},
             Case{"/Filter/LZWDecode", lzw, ""},
             // Nobody knows what these hold.
             Case{"/Filter/LZWDecode/DecodeParms<</Predictor 99>>", lzw, "LZWDecode"},
             // The copy of these parameters has no value before the stream is done.
             Case{"/Filter/LZWDecode/DecodeParms 5 0 R", lzw, "LZWDecode"},
             Case{"/Filter[/ASCIIHexDecode/LZWDecode]/DecodeParms[null 5 0 R]", "800B6050220C0C8501>",
                  "ASCIIHexDecode"},
             Case{"/Filter/ASCIIHexDecode", hex + "!" + hex + ">", "ASCIIHexDecode"},
             // Far more data than it seems, of which nothing is left.
             Case{"/Filter[/RunLengthDecode/ASCIIHexDecode]", blanks + "\x80", "RunLengthDecode"},
             // The same with Flate would be larger.
             Case{"/Filter/RunLengthDecode", "\x81q\x81q\x81q\xF1q\x80", "RunLengthDecode"},
             Case{"/Type/Metadata/Filter/ASCIIHexDecode", hex + ">", "ASCIIHexDecode"},
         }) {
        COptimizer optimizer(nullptr);
        // P stands before A in the resources and its object leads back to the stream through For.
        // That way the parameters can still be unfinished when the stream is dealt with.
        ASSERT_TRUE(optimizer.Open(MakeMemory(
            SpellFile({"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>", "<</Type/Page/Resources<</P 5 0 R/A 4 0 R>>>>",
                       SpellStream(entries, data), "<</Predictor 2/For 4 0 R>>"}))));
        CDocument copy;
        ASSERT_TRUE(copy.Open(Save(optimizer)));
        const CObjectPtr stream = copy.GetPage(1).GetObject()["Resources"]["A"];
        const CObjectPtr filters = stream["Filter"];
        // Filter may be a single name or an array; for an array the first name counts, as that is
        // the filter undone first on reading.
        EXPECT_EQ((filters.IsArray() ? filters[0] : filters).GetName(), filter) << entries;
        if (filter == "DCTDecode") {
            // DCTDecode stays, so the raw data are compared: they must be what the hex digits
            // stood for. The null of the hex filter is gone from the parameters too, which moves
            // Mine from the second place to the first.
            EXPECT_EQ(ReadText(stream.GetStream()), text);
            EXPECT_TRUE(stream["DecodeParms"][0]["Mine"].GetBoolean());
        } else if (filter == "FlateDecode") {
            // In the first case a predictor was given without a filter. Had it been kept, it would
            // apply to the new FlateDecode and garble the text.
            EXPECT_EQ(ReadText(stream.GetDecodedStream()), text);
        }
    }
}

// Attached films are larger than some memories, and gain nothing.
TEST(Optimizer, LargeDataWaitForTheOutputInAFileIfTheyShrink) {
    const std::string text(400, 'q');
    for (const std::int64_t size : {400, 400'000'000}) {
        // The size is passed apart from the data, which are 400 bytes both times. So the choice
        // between memory and a temporary file follows the announced size, and the test needs no
        // large input.
        const CStoredData stored(MakeMemory(text), size);
        EXPECT_TRUE(stored.isCompressed);
        EXPECT_EQ(dynamic_cast<const BSE::CTempFileStream*>(stored.stream.Get()) != nullptr, size > 400);
    }
    std::string film(5 << 20, 'q'); // noise, but for its end
    std::mt19937 random;
    std::generate_n(film.begin(), 2 << 20, [&] { return static_cast<char>(random()); });
    // 2 MB of noise come first and 3 MB of the same letter after them. The whole would shrink a
    // good deal, so the answer has to come from the beginning, before the end is seen. The
    // generator has its default seed and gives the same noise in each run.
    EXPECT_FALSE(CStoredData(MakeMemory(film)).isCompressed);
}

TEST(Optimizer, SavesTheSameAgainAndHeedsChangedOptions) {
    const std::string image = SpellStream("/Subtype/Image/Width 1/Height 1", std::string(3000, 'x'));
    COptimizer optimizer(nullptr);
    ASSERT_TRUE(optimizer.Open(
        MakeMemory(SpellFile({"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>",
                              "<</Type/Page/Resources<</XObject<</A 4 0 R/B 5 0 R>>>>>>", image, image}))));
    const std::string plain = WithoutDatesAndIds(Save(optimizer));
    optimizer.GetOptions().removeRedundantObjects = true;
    const std::string small = WithoutDatesAndIds(Save(optimizer));
    // The two images are equal to the byte. Sharing one of them saves its 3000 bytes of data and
    // its dictionary on top.
    EXPECT_LT(small.size(), plain.size() - 3000);
    EXPECT_EQ(WithoutDatesAndIds(Save(optimizer)), small);
    optimizer.GetOptions().removeRedundantObjects = false;
    // The first save with the option must not have merged the images in the open document itself,
    // or the way back to the larger file would be lost.
    EXPECT_EQ(WithoutDatesAndIds(Save(optimizer)), plain);
}

// What one save, or a list, has done to the input in memory doesn't reach the next one.
TEST(Optimizer, SavesLikeANewOneWhateverCameBefore) {
    const std::string font = "<</Type/Font/Subtype/TrueType/BaseFont/A/FontDescriptor ";
    const std::string descriptor = "<</Type/FontDescriptor/FontName/A/FontFile2 ";
    const std::string program = SpellStream("", "program");
    const std::string file = SpellFile({
        "<</Pages 2 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/MediaBox[0 0 9 9]/Contents 10 0 R/Resources<</Font<</A 4 0 R/B 5 0 R>>>>"
        "/Annots[<</Subtype/Square/Rect[1 1 5 5]/C[0 0 0]>>"
        "<</Subtype/FreeText/Rect[1 1 8 8]/DA(/Helv 4 Tf)/Contents(t)>>]>>",
        font + "6 0 R/FirstChar 1>>",
        font + "7 0 R>>",
        descriptor + "8 0 R>>",
        descriptor + "9 0 R>>",
        program,
        program,
        SpellStream("", "BT /A 1 Tf (a) Tj /B 1 Tf (b) Tj ET"),
    });
    // Both optimizers get the same version and title, so any difference between their files must
    // come from what the used one did before.
    const auto open = [&file](COptimizer& optimizer) {
        EXPECT_TRUE(optimizer.Open(MakeMemory(file)));
        optimizer.SetMinVersion({1, 6});
        optimizer.SetInfoEntry(u"Title", u"t");
    };
    COptimizer used(nullptr);
    open(used);
    EXPECT_TRUE(used.ListFonts(u"/dev/null"));
    // Profile 0 comes twice, the second time after three others, so leftovers of any of them would
    // show up against the fresh optimizer.
    for (const int profile : {3, 0, 1, 5, 0}) {
        COptimizer fresh(nullptr);
        open(fresh);
        for (COptimizer* const optimizer : {&fresh, &used}) {
            optimizer->GetOptions().SetProfile(profile);
            optimizer->GetOptions().linearize = false; // whose identifiers stand in two places
        }
        EXPECT_EQ(WithoutDatesAndIds(Save(used)), WithoutDatesAndIds(Save(fresh))) << profile;
        // With a list after each save, the next save has to cope with the traces of both.
        EXPECT_TRUE(used.ListImages(u"/dev/null"));
    }
}

// Forms in forms, and in each of them a chain of objects that nest deeply themselves.
std::string MakeDeepFile() {
    // Objects 1 to 5 are fixed, the forms are 6 to 155, the links 156 to 305, and the string at
    // the end is 306. The number 156 is written out in the resources, so it has to change along
    // with kForms.
    constexpr int kForms = 150, kLinks = 150, kLevels = 240;
    std::vector<std::string> objects{"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>",
                                     "<</Type/Page/MediaBox[0 0 9 9]/Contents 4 0 R/Resources 5 0 R>>",
                                     SpellStream("", "/F Do /G gs 0 0 9 9 re f"),
                                     "<</XObject<</F 6 0 R>>/ExtGState<</G 156 0 R>>>>"};
    for (int i = 0; i < kForms; ++i) {
        // The form about to be added gets the number size() + 1, so its successor has size() + 2.
        // It is reached both as an XObject and as the group of a soft mask, which doubles the
        // paths with each form: a walk that forgets where it has been would never end in practice.
        const std::string next = std::to_string(objects.size() + 2) + " 0 R";
        const std::string mask = "/M<</SMask<</S/Luminosity/G " + next + ">>>>";
        objects.push_back(SpellStream("/Subtype/Form/BBox[0 0 9 9]/Resources<</XObject<</F " + next +
                                          ">>/ExtGState<</G 156 0 R" + mask + ">>>>",
                                      "/M gs /F Do /G gs 0 0 9 9 re f"));
    }
    for (int i = 0; i < kLinks; ++i) {
        std::string link = std::to_string(objects.size() + 2) + " 0 R";
        // Dictionaries and arrays take turns from link to link, so that both kinds are nested.
        // With 240 levels in each of 150 links, the chain is 36000 levels deep.
        for (int level = 0; level < kLevels; ++level) link = i % 2 ? "[" + link + "]" : "<</A " + link + ">>";
        objects.push_back(link);
    }
    objects.push_back("(end)");
    return SpellFile(objects);
}

// A host may call from any thread: in a Java machine they have 1 MB.
TEST(Optimizer, NeedsLittleStackHoweverDeepAFileNests) {
#ifdef __SANITIZE_ADDRESS__
    constexpr std::size_t kStack = std::size_t{8} << 20; // for frames several times as large
#else
    constexpr std::size_t kStack = std::size_t{1} << 20;
#endif
    // The lambda captures nothing, which lets it pass as the plain function pointer that
    // pthread_create takes. The file comes in through the argument.
    const auto run = [](void* file) -> void* {
        for (int profile = 0; profile < 6; ++profile) {
            COptimizer optimizer(nullptr);
            optimizer.GetOptions().SetProfile(profile);
            EXPECT_TRUE(optimizer.Open(MakeMemory(*static_cast<std::string*>(file))));
            Save(optimizer);
        }
        return nullptr;
    };
    std::string file = MakeDeepFile();
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // The reason for using pthreads directly: std::thread has no way to set the size of the stack.
    // Running out of it would end the whole test program rather than fail a single check.
    pthread_attr_setstacksize(&attributes, kStack);
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &attributes, run, &file), 0);
    // The thread reads the string through a pointer, so this function must not return before it is
    // done.
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

TEST(Optimizer, SurvivesExceptions) {
    // Runs out of memory a little after the start.
    class CTightStream final : public BSE::CDelegateFilter {
    public:
        using CDelegateFilter::CDelegateFilter;
        std::uint64_t Write(const unsigned char* from, std::uint64_t count) override {
            // The first write, at position 0, gets through whatever its size; once something is
            // written, the next one throws.
            if (GetPos() > 0) throw std::bad_alloc();
            return CDelegateFilter::Write(from, count);
        }
    };
    BSE::CAPIErrorHandler errors;
    errors.SetReportLevel(BSE::ReportLevel::RecordOnly);
    COptimizer optimizer(&errors);
    // Without an open document a save just fails.
    EXPECT_FALSE(optimizer.SaveAs(BSE::MakeObject<BSE::CMemoryStream>()));
    std::vector<std::string> objects = kWholeDocument;
    // Index 5 is object 6, the image.
    objects[5] = SpellStream("/Subtype/Image/Filter/DCTDecode", std::string(100000, 'x'));
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile(objects))));
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    // The exception must not leave SaveAs. It ends there and becomes a result of false and a
    // recorded code.
    EXPECT_FALSE(optimizer.SaveAs(BSE::MakeObject<CTightStream>(output)));
    EXPECT_EQ(errors.GetLastCode(), 0x80308001);
    EXPECT_TRUE(optimizer.Close());
    // Checked after Close, so that cleaning up hasn't finished the file after all: what was cut
    // short must not look complete.
    EXPECT_EQ(ReadText(output).find("trailer"), std::string::npos);
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile(objects))));
    CDocument copy;
    // The same optimizer can open the document anew and save it in full after the failure.
    EXPECT_TRUE(copy.Open(Save(optimizer)));
}
