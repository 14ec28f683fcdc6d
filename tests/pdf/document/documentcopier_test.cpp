/*
 * Copies small documents, spelled out in the tests, through CDocumentCopier into memory streams,
 * opens the results again and looks at their objects or their text. Streams that fail on purpose
 * show what SaveAs reports when the target or the input breaks down. Later tests cover outlines,
 * rings of beads and CDocument itself: its version, output intent, collections and embedded files.
 * The test of name trees also runs qpdf and pdfdetach, which must be installed.
 */
#include "pdf/document/documentcopier.h"

#include "base/errorcodes.h"
#include "base/errorhandlers.h"
#include "base/streams/filestream.h"
#include "base/unicode.h"
#include "pdf/document/filespec.h"
#include "pdf/document/treecopiers.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <unistd.h>

using namespace PDF;

namespace {

// Uses EXPECT, not ASSERT, since ASSERT can't be used in a function that returns a value; after a
// failure the stream comes back as far as it was written. It outlives both documents, so callers
// can open it again or read its text.
CMemory CopyFile(const std::string& file, const CProtection& protection = {}) {
    CDocument source;
    CDocument target;
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    EXPECT_TRUE(source.Open(MakeMemory(file)));
    EXPECT_TRUE(CDocumentCopier(source, target).SaveAs(output, protection));
    return output;
}
CMemory Copy(const std::vector<std::string>& objects, const CProtection& protection = {}) {
    return CopyFile(SpellFile(objects), protection);
}

// Loses what lies beyond its size, as a full disk does.
class CFullStream final : public BSE::CDelegateFilter {
public:
    CFullStream(BSE::CByteStreamPtr base, std::int64_t size)
        : CDelegateFilter(std::move(base)), m_size(size) {}
    std::uint64_t Write(const unsigned char* from, std::uint64_t count) override {
        // A write that would cross the limit is refused as a whole: with a size of 100 and the
        // position at 90, ten bytes pass and eleven don't.
        if (GetPos() + static_cast<std::int64_t>(count) <= m_size) return CDelegateFilter::Write(from, count);
        SetFailed();
        return 0;
    }

private:
    std::int64_t m_size;
};

// Fails from the given read on, as a broken disk does.
class CFailingStream final : public BSE::CDelegateFilter {
public:
    using CDelegateFilter::CDelegateFilter;
    // Once the counter has reached 0 it stays there, so that all later reads fail too. With
    // readsLeft = 2, two reads pass and the third is the first to fail.
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override {
        if (readsLeft != 0) {
            --readsLeft;
            return CDelegateFilter::Read(to, count);
        }
        SetFailed();
        return 0;
    }
    // Negative means no limit in practice, since counting down from -1 leads away from 0. Tests
    // can thus open a document undisturbed and set the limit afterwards.
    int readsLeft = -1;
};

// Returns what the command writes to its standard output; callers add 2>&1 to see its messages as
// well. An exit status other than 0 fails the test.
std::string GetOutputOf(const std::string& command) {
    std::string output;
    FILE* pipe = popen(command.c_str(), "r");
    // Reads to the end before pclose, so that the command isn't cut off while it still writes. The
    // int keeps a byte 0xFF distinct from EOF.
    for (int c = std::fgetc(pipe); c != EOF; c = std::fgetc(pipe)) output += static_cast<char>(c);
    EXPECT_EQ(pclose(pipe), 0) << command;
    return output;
}

} // namespace

TEST(DocumentCopier, MakesPagesComplete) {
    // The first page inherits its box, resources and rotation from the node above, while the
    // second has a Rotate of its own. Object 6 is a page that the tree doesn't list and that is
    // reached through Odd alone.
    CDocument copy;
    ASSERT_TRUE(copy.Open(Copy({
        "<</Type/Catalog/Version/1.2/Pages 2 0 R/Lang(en)/Open[4 0 R/Fit]>>",
        "<</Type/Pages/Count 2/MediaBox[0 0 9 9]/Rotate -90/Resources<</Font 5 0 R>>/Kids[3 0 R 4 0 R]>>",
        "<</Type/Page/Parent 2 0 R/Annots[<</Dest[4 0 R/Fit]>>]/Odd 6 0 R>>",
        "<</Type/Page/Parent 2 0 R/Rotate 0/Private 1/Back 1 0 R>>",
        "<</F1(font)>>",
        "<</Type/Page/Parent 2 0 R/Lost true>>",
    })));
    const CObjectPtr first = copy.GetPage(1).GetObject();
    const CObjectPtr second = copy.GetPage(2).GetObject();
    EXPECT_EQ(CRect(first["MediaBox"]), CRect(0, 0, 9, 9));
    EXPECT_EQ(first["Resources"]["Font"]["F1"].GetString().GetBytes(), "font");
    EXPECT_EQ(first["Resources"], second["Resources"]);
    EXPECT_EQ(first["Rotate"].GetInteger(), -90);
    // The page's own 0 wins over the inherited -90, and the copy leaves the entry out. Taking over
    // -90 here would turn the page.
    EXPECT_FALSE(second["Rotate"]);
    EXPECT_EQ(second["Private"].GetInteger(), 1);
    // The link on the first page refers to the second before that one's turn comes. Both ways must
    // lead to one object, or the link would point to a page outside the tree.
    EXPECT_EQ(second, first["Annots"][0]["Dest"][0]);
    EXPECT_EQ(second, copy.GetCatalog()["Open"][0]);
    EXPECT_EQ(copy.GetCatalog(), second["Back"]);
    EXPECT_EQ(copy.GetCatalog()["Lang"].GetString().GetBytes(), "en");
    // The Version of the old catalog is not taken over, while other entries such as Lang are.
    EXPECT_FALSE(copy.GetCatalog()["Version"]);
    EXPECT_TRUE(first["Odd"]["Lost"].GetBoolean());
    // The lost page still names its old parent, object 2. That reference has to lead to the new
    // page tree; followed blindly, it would drag the old tree into the copy.
    EXPECT_EQ(first["Odd"]["Parent"], copy.GetCatalog()["Pages"]) << "no old tree beside the new";
}

// Readers differ in the angles that they take; a page must turn in none that it didn't turn in.
TEST(DocumentCopier, KeepsRotationsAsTheyStand) {
    for (const std::string angle : {"90", "450", "-90", "90.0", "44.5"}) {
        // The angle is inherited and stands in an object of its own, so the copier has to resolve
        // it and write its value into the page.
        const auto copy = Copy({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]/Rotate 4 0 R>>",
                                "<</Type/Page/Parent 2 0 R>>", angle});
        // Searches the text, since reading the number back would hide a change of spelling. 450
        // must not become 90, nor 90.0 become 90; the line end after the angle keeps a longer
        // number from matching.
        EXPECT_NE(ReadText(copy).find("/Rotate " + angle + '\n'), std::string::npos) << ReadText(copy);
    }
}

TEST(DocumentCopier, SavesAgainAndCopiesRanges) {
    // Object 3 is listed twice, so pages 1 and 3 are the same object. The copy must still count
    // three pages, and its third must again have N 1.
    const std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R 4 0 R 3 0 R]>>",
                                              "<</N 1>>", "<</N 2>>"};
    CDocument source;
    CDocument target;
    ASSERT_TRUE(source.Open(MakeMemory(SpellFile(objects))));
    CDocumentCopier copier(source, target);
    copier.SetInfoEntry(u"Title", u"First");
    // Replaces the first title; the saved file must hold the later value.
    copier.SetInfoEntry(u"Title", u"Second");
    // One copier saves twice into the same target document, so the first SaveAs must leave nothing
    // behind that spoils the second.
    for (int i = 0; i < 2; ++i) {
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        ASSERT_TRUE(copier.SaveAs(output));
        CDocument copy;
        ASSERT_TRUE(copy.Open(output));
        EXPECT_EQ(copy.GetPageCount(), 3);
        EXPECT_EQ(copy.GetPage(3).GetAttribute("N").GetInteger(), 1);
        EXPECT_EQ(copy.GetFile().GetInfo()["Title"].GetString().GetBytes(), "Second");
        EXPECT_TRUE(CDate(copy.GetFile().GetInfo()["ModDate"]).IsSet());
    }

    CDocument output;
    CDocumentCopier ranges(source, output);
    struct Case {
        int first;
        int last;
        int copied; // -1: refused
    };
    // Page numbers start at 1, and of the three pages a last of 0 means up to the end: 2 to 0
    // copies two pages. 99 is cut to 3, which also gives two. A first page of 0 or 4 and the
    // reversed range 3 to 2 are refused.
    for (const Case& c :
         {Case{0, 3, -1}, Case{4, 4, -1}, Case{3, 2, -1}, Case{2, 0, 2}, Case{2, 99, 2}, Case{1, 1, 1}}) {
        // BeginCopy needs a target that has been created, so each case starts with a new one.
        ASSERT_TRUE(output.Create(BSE::MakeObject<BSE::CMemoryStream>()));
        ASSERT_TRUE(ranges.BeginCopy());
        EXPECT_EQ(ranges.CopyPages(c.first, c.last), c.copied > 0);
        // A refused range must leave no page behind; max turns the mark -1 into the expected count
        // 0.
        EXPECT_EQ(output.GetPageCount(), std::max(c.copied, 0)) << c.first << " to " << c.last;
        // Gives the target up without finishing it, so that the next case can create it anew.
        output.Abandon();
    }
}

TEST(DocumentCopier, TakesInformationFromTheTrailerItself) {
    std::string text = SpellFile({"<</Pages 2 0 R>>", "<</Kids[]>>"});
    const std::string_view trailer = "trailer\n<<";
    // Puts the dictionary straight into the trailer, where a reference is usual. The trailer
    // stands behind the objects, so the inserted text doesn't move them.
    text.insert(text.rfind(trailer) + trailer.size(), "/Info<</Title(t)>>");
    CDocument copy;
    ASSERT_TRUE(copy.Open(CopyFile(text)));
    EXPECT_EQ(copy.GetFile().GetInfo()["Title"].GetString().GetBytes(), "t");
}

// Some readers stop at links whose page is a plain null.
TEST(DocumentCopier, KeepsLinksToLostPagesReadable) {
    const CMemory output = Copy({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/Annots[<</Subtype/Link/Rect[0 0 9 9]/Dest[null/Fit]>>]/Other[null/Name]>>",
    });
    CDocument copy;
    ASSERT_TRUE(copy.Open(output));
    const CObjectPtr page = copy.GetPage(1).GetObject();
    // In the destination of a link the null becomes a reference, so that the array no longer
    // starts with a plain null.
    EXPECT_TRUE(page["Annots"][0]["Dest"][0].IsIndirect());
    // An array that merely looks like a destination keeps its null, as it doesn't belong to a
    // link.
    EXPECT_FALSE(page["Other"][0]);
}

TEST(DocumentCopier, TellsWhenTheTargetIsFull) {
    const std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]>>", "<</Contents 4 0 R>>",
        "<</Length 20000>>\nstream\n" + std::string(20000, ' ') + "\nendstream"};
    CDocument source;
    CDocument target;
    ASSERT_TRUE(source.Open(MakeMemory(SpellFile(objects))));
    CDocumentCopier copier(source, target);
    for (const bool linearize : {false, true}) { // written directly or at the end
        copier.SetLinearize(linearize);
        const auto whole = BSE::MakeObject<BSE::CMemoryStream>();
        ASSERT_TRUE(copier.SaveAs(whole));
        // The length of a complete copy gives the limits: 0 fails at the first byte, half of it in
        // the middle, and ten bytes less only near the end, where a failure is easily missed.
        const std::int64_t length = whole->GetLength();
        for (const std::int64_t size : {std::int64_t{0}, length / 2, length - 10})
            EXPECT_FALSE(
                copier.SaveAs(BSE::MakeObject<CFullStream>(BSE::MakeObject<BSE::CMemoryStream>(), size)))
                << size;
    }
    copier.SetLinearize(false);
    // The same copier has failed six times by now, three for each way of writing. It must still be
    // able to read the source and save to a good stream.
    EXPECT_TRUE(copier.SaveAs(BSE::MakeObject<BSE::CMemoryStream>())) << "the input is still there";
}

TEST(DocumentCopier, TellsWhatCouldNotBeRead) {
    const std::string file =
        SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]>>", "<</Contents 4 0 R>>",
                   "<</Length 200000>>\nstream\n" + std::string(200000, ' ') + "\nendstream"});
    for (const bool linearize : {false, true}) {
        bool isSaved = false;
        // Each round allows one read more than the last, so that the failure moves through the
        // whole copy until a save succeeds. The bound of 100 keeps the loop from running for ever
        // if none does.
        for (int reads = 0; !isSaved && reads < 100; ++reads) {
            BSE::CAPIErrorHandler errors;
            CDocument source(&errors);
            CDocument target(&errors);
            // Input and documents are new in each round, as a stream that has failed keeps that
            // state.
            const auto input = BSE::MakeObject<CFailingStream>(MakeMemory(file));
            ASSERT_TRUE(source.Open(input));
            // Set after Open, so that the count covers the reads of the copying alone.
            input->readsLeft = reads;
            CDocumentCopier copier(source, target);
            copier.SetLinearize(linearize);
            isSaved = copier.SaveAs(BSE::MakeObject<BSE::CMemoryStream>());
            // The shift leaves the top bit of the 32-bit code, which is set for errors and clear
            // for success and warnings. A failed save must have reported an error, and a good one
            // none.
            EXPECT_EQ(errors.GetLastCode() >> 31, isSaved ? 0U : 1U) << reads;
            // Holds in both directions: SaveAs may not claim success after a lost read, nor fail
            // while the input was sound.
            EXPECT_EQ(isSaved, !input->HasFailed()) << reads;
        }
        // Without this, a copier that never succeeds would pass the loop above.
        EXPECT_TRUE(isSaved);
    }
}

TEST(DocumentCopier, AbandonsWhatAnErrorInterrupts) {
    // Overrides a step that SaveAs calls on its way, so that the exception strikes when the target
    // is already begun.
    class CThrowing final : public CDocumentCopier {
        using CDocumentCopier::CDocumentCopier;
        bool CopyCatalog() override { throw std::bad_alloc(); }
    };
    CDocument source;
    CDocument target;
    ASSERT_TRUE(source.Open(MakeMemory(SpellFile({"<</Pages 2 0 R/Type/Catalog>>", "<</Kids[]>>"}))));
    CThrowing copier(source, target);
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    EXPECT_THROW((void)copier.SaveAs(output), std::bad_alloc);
    // Checked while the target still exists. A trailer would make the interrupted copy look like a
    // finished file.
    EXPECT_EQ(ReadText(output).find("trailer"), std::string::npos);
}

TEST(DocumentCopier, ProtectsTheCopy) {
    struct Case {
        const char* user;
        const char* owner;
        std::uint32_t permissions;
        std::int32_t written; // entry P; 0: not encrypted
    };
    // An owner password alone encrypts the file, and when no permissions are given all bits of
    // 0xF3C are set. With 0x4 given, that one bit remains of them.
    for (const Case& c :
         {Case{"", "", CProtection::kNoPermissionsGiven, 0},
          Case{"", "owner", CProtection::kNoPermissionsGiven, 0xF3C}, Case{"user", "owner", 0x4, 0x4}}) {
        CProtection protection;
        protection.userPassword = CTextString(c.user);
        protection.ownerPassword = CTextString(c.owner);
        protection.permissions = c.permissions;
        const CMemory output = Copy({"<</Type/Catalog/Pages 2 0 R/Lang(en)>>", "<</Kids[]>>"}, protection);
        CDocument copy;
        // Opening without a password works just where the user password is empty, so the third
        // case has to fail here.
        EXPECT_EQ(copy.Open(output), *c.user == 0);
        // The owner password opens all three; in the first case it is empty, as nothing is
        // encrypted.
        ASSERT_TRUE(copy.Open(output, CTextString(c.owner)));
        EXPECT_EQ(copy.GetCatalog()["Lang"].GetString().GetBytes(), "en");
        // The mask keeps the permission bits and drops the others that P carries. A file without
        // encryption has no P, which reads as 0.
        EXPECT_EQ(copy.GetFile().GetEncrypt()["P"].GetInteger() & 0xF3C, c.written);
    }
}

TEST(TreeCopier, RebuildsOutlines) {
    CDocument copy;
    // The links between the items are wrong on purpose. Going from First along Next gives a, then
    // b, then a again, where the copier must stop; below b it finds c and d, whose Next leads to
    // an object that doesn't exist.
    ASSERT_TRUE(copy.Open(Copy({
        "<</Type/Catalog/Pages 2 0 R/Outlines 3 0 R>>",
        "<</Kids[]>>",
        "<</Type/Outlines/First 4 0 R/Last 9 0 R/Count 2>>",
        "<</Title(a)/Parent 9 0 R/Prev 5 0 R/Next 5 0 R/A 8 0 R>>",
        "<</Title(b)/First 6 0 R/Next 4 0 R>>", // the chain leads back
        "<</Title(c)/Next 7 0 R>>",
        "<</Title(d)/Next 99 0 R>>",
        "<</S/Named/N/NextPage/Next<</S/Named/N/LastPage>>>>", // actions have a Next of their own
        "<</Title(only reached through Last)>>",
    })));
    const CObjectPtr root = copy.GetCatalog()["Outlines"];
    const CObjectPtr a = root["First"];
    const CObjectPtr b = a["Next"];
    EXPECT_EQ(a["Title"].GetString().GetBytes(), "a");
    EXPECT_FALSE(a["Prev"]);
    // The Next of an action is no link between outline items and must be copied like an ordinary
    // entry.
    EXPECT_TRUE(a["A"]["Next"]["N"].IsName("LastPage"));
    EXPECT_EQ(root, a["Parent"]);
    // Last is set to the end of the chain that was really walked, so object 9 is left out.
    EXPECT_EQ(b, root["Last"]);
    EXPECT_EQ(a, b["Prev"]);
    EXPECT_FALSE(b["Next"]);
    const CObjectPtr d = b["First"]["Next"];
    EXPECT_EQ(d["Title"].GetString().GetBytes(), "d");
    // In the source b has a First but no Last; the copier adds it, and the Parent of d as well.
    EXPECT_EQ(d, b["Last"]);
    EXPECT_EQ(b, d["Parent"]);
}

TEST(ListCopier, ClosesRingsOfBeads) {
    CFile source;
    // Beads 3, 4 and 5 form a ring through N. The V of bead 3 wrongly names bead 4, and beads 4
    // and 5 have no V at all.
    ASSERT_TRUE(source.Open(MakeMemory(SpellFile({
        "<</Type/Catalog>>",
        "<</F 3 0 R/I<</Title(t)>>>>",
        "<</T 2 0 R/N 4 0 R/V 4 0 R/P 6 0 R>>",
        "<</N 5 0 R/P 7 0 R>>",
        "<</N 3 0 R/P 6 0 R>>",
        "<</Type/Page/B 3 0 R>>",
        "<</Type/Page/Large(not copied)>>",
    }))));
    CFile target;
    ASSERT_TRUE(target.Create(BSE::MakeObject<BSE::CMemoryStream>()));
    CListCopier copier(source, target);
    // Stands in for a page that was copied before. The mapping must exist before CopyThread runs,
    // since the beads look for their pages there.
    const CObjectPtr page = target.GetCopyMap().MapObject(&source, 6).object;
    page.AddEntry("Type", Make<CNameObject>("Page"));
    const CObjectPtr thread = copier.CopyThread(source.GetObject(2));
    const CObjectPtr first = thread["F"];
    const CObjectPtr second = first["N"];
    const CObjectPtr third = second["N"];
    EXPECT_EQ(thread["I"]["Title"].GetString().GetBytes(), "t");
    EXPECT_EQ(thread, first["T"]);
    EXPECT_EQ(first, third["N"]);
    // V is derived from the ring and not copied: the bead before the first is the third, whatever
    // the source says.
    EXPECT_EQ(third, first["V"]);
    EXPECT_EQ(page, first["P"]);
    // Page 7 was never mapped, so the bead loses its P. Following the reference would bring in a
    // page that nobody asked for.
    EXPECT_FALSE(second["P"]);
    // Asking again from one of the beads must give the ring that is already there, not a second
    // copy.
    EXPECT_EQ(first, copier.CopyBeads(source.GetObject(3)));
}

TEST(Documents, KnowTheirVersion) {
    struct Case {
        const char* packet;
        std::uint32_t code;
    };
    // 0x17 stands for 1.7, and the last two digits tell the kinds of PDF/A apart. The claim may be
    // written as attributes or as elements, but the conformance must be a capital letter: a small
    // u leaves plain 0x1700.
    const Case cases[] = {
        {"<rdf:Description pdfaid:part='2' pdfaid:conformance='U'/>", 0x1702},
        {"<rdf:Description><pdfaid:part>1</pdfaid:part><pdfaid:conformance>A</pdfaid:conformance></"
         "rdf:Description>",
         0x1402},
        {"<rdf:Description pdfaid:part='2' pdfaid:conformance='u'/>", 0x1700},
        {"", 0x1700},
    };
    for (const Case& c : cases) {
        CDocument document;
        const std::string packet = "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
                                   "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/'>" +
                                   std::string(c.packet) + "</rdf:RDF>";
        ASSERT_TRUE(document.Open(MakeMemory(SpellFile(
            {"<</Type/Catalog/Pages 2 0 R/Metadata 3 0 R>>", "<</Kids[]>>", SpellStream("", packet)}))));
        EXPECT_EQ(document.GetVersion().GetCode(), c.code) << c.packet;
    }
    std::string text = SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[]>>"});
    // The new header is as long as the old one, so that all offsets in the file stay right.
    text.replace(0, 8, "%PDF-1.9");
    CDocument later;
    ASSERT_TRUE(later.Open(MakeMemory(text)));
    EXPECT_EQ(later.GetVersion().GetCode(), 0x1700u) << "the last one before";

    CDocument raised;
    raised.SetVersionCode(0x1401);
    // Merging with the same version keeps the claim in the last digits.
    raised.MergeVersion(0x1401);
    EXPECT_EQ(raised.GetVersion().GetCode(), 0x1401u);
    raised.SetMinVersion(1, 5);
    // Raising the minimum from 1.4 to 1.5 gives up the claim: 0x1401 becomes 0x1500, not 0x1501.
    EXPECT_EQ(raised.GetVersion().GetCode(), 0x1500u);
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    ASSERT_TRUE(raised.Create(output));
    ASSERT_TRUE(raised.Close());
    EXPECT_TRUE(ReadText(output).starts_with("%PDF-1.5"));
}

TEST(Documents, KnowTheirOutputIntent) {
    struct Case {
        const char* subtype;
        const char* space;
        std::optional<TColorSpaceFamily> family;
    };
    // The names of colour spaces in a profile have four characters, hence the blank after Lab. Lab
    // has no device family, and an intent of another subtype doesn't count even if its profile is
    // CMYK.
    for (const Case& c : {Case{"GTS_PDFA1", "CMYK", TColorSpaceFamily::DeviceCMYK},
                          Case{"GTS_PDFA1", "GRAY", TColorSpaceFamily::DeviceGray},
                          Case{"GTS_PDFA1", "Lab ", std::nullopt}, Case{"GTS_PDFX", "CMYK", std::nullopt}}) {
        CDocument document;
        // An intent of another kind, without a profile, comes first, so that taking the first
        // element of the array isn't enough.
        ASSERT_TRUE(document.Open(MakeMemory(SpellFile({
            "<</Type/Catalog/Pages 2 0 R/OutputIntents[<</S/GTS_Other>> <</S/" + std::string(c.subtype) +
                "/DestOutputProfile 3 0 R>>]>>",
            "<</Kids[]>>",
            SpellStream("", SpellProfileHead(c.space)),
        }))));
        EXPECT_EQ(document.GetOutputIntent(), c.family) << c.subtype << c.space;
    }
}

TEST(Documents, KeepPDFAUnprotectedAndTagged) {
    CErrorRecorder errors;
    CDocument document(&errors);
    document.SetVersionCode(0x1703);
    CProtection protection;
    protection.ownerPassword = CTextString("x");
    // A protected PDF/A file is refused outright instead of being written without its protection.
    EXPECT_FALSE(document.Create(BSE::MakeObject<BSE::CMemoryStream>(), protection));
    EXPECT_EQ(errors.GetLastCode(), PDF_W_NOENCRYPTION);

    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    // The refusal must leave the document usable: the same object now creates a file without a
    // password.
    ASSERT_TRUE(document.Create(output));
    ASSERT_TRUE(document.Close());
    CDocument copy;
    ASSERT_TRUE(copy.Open(output));
    EXPECT_TRUE(copy.GetCatalog()["MarkInfo"]["Marked"].GetBoolean());
    EXPECT_TRUE(copy.GetCatalog()["StructTreeRoot"]["ClassMap"]["P"]["O"].IsName("Layout"));
}

// One that holds anything else, wherever that is, stays what it is.
TEST(Documents, OpenTheOnlyDocumentOfCollections) {
    // The entry Inner marks this catalog, so that the test can tell which of the two documents is
    // open.
    const std::string inner = SpellFile({"<</Type/Catalog/Pages 2 0 R/Inner true>>", "<</Kids[]>>"});
    struct Case {
        std::string data;
        std::string names;
        std::string annotation;
        bool isOpenedInside;
    };
    const std::string other = "<</EF<</F 6 0 R>>>>";
    // Object 5 holds the inner document and object 6 another file. A second name for object 5 does
    // no harm, nor does an annotation whose FS is a mere string. Any way to object 6 keeps the
    // collection closed: through a name, an annotation, associated files, related files or a
    // platform's own key in EF.
    for (const auto& [data, names, annotation, isOpenedInside] : {
             Case{inner, "", "", true},
             Case{inner, "(c)<</EF<</UF 5 0 R>>>>", "/FS(elsewhere)", true},
             Case{inner, "(c)" + other, "", false},
             Case{inner, "", "/FS" + other, false},
             Case{inner, "", "/AF[" + other + "]", false},
             Case{inner, "(c)<</EF<</F 5 0 R>>/RF<</F[(d)6 0 R]>>>>", "", false},
             Case{inner, "(c)<</EF<</UF 5 0 R/Mac 6 0 R>>>>", "", false},
             Case{"no PDF", "", "", false},
         }) {
        CDocument document;
        // The name tree is awkward on purpose: node 3 lists itself among its kids, which must not
        // lead into an endless loop, and the name a has the value null, which is no file.
        ASSERT_TRUE(document.Open(MakeMemory(SpellFile({
            "<</Type/Catalog/Pages 2 0 R/Collection<</D(b)>>/Names<</EmbeddedFiles 3 0 R>>>>",
            "<</Kids[<</Type/Page/Annots[<<" + annotation + ">>]>>]>>",
            "<</Kids[3 0 R 4 0 R]>>",
            "<</Limits[(a)(c)]/Names[(a)null(b)<</Type/Filespec/EF<</F 5 0 R>>>>" + names + "]>>",
            SpellStream("", data),
            SpellStream("", "other"),
        }))));
        EXPECT_EQ(document.GetCatalog()["Inner"].GetBoolean(), isOpenedInside) << names << annotation;
        EXPECT_EQ(document.GetCatalog()["Collection"] == nullptr, isOpenedInside) << names << annotation;
        EXPECT_TRUE(document.Close());
    }
}

TEST(NameTree, IsReadByOthers) {
    const std::string path = testing::TempDir() + "attachments" + std::to_string(getpid()) + ".pdf";
    // One name more than two levels can hold with 64 to a node: 4097 names need 65 leaves, these
    // need two nodes above them, and the root gets these two as its kids.
    const int count = 64 * 64 + 1;
    {
        CDocument document;
        ASSERT_TRUE(document.Create(
            BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16(path), BSE::FileMode::CreateReadWrite, nullptr)));
        const CIndirectPtr page = document.GetFile().NewObject();
        page.AddEntry("Type", Make<CNameObject>("Page"));
        ASSERT_TRUE(document.GetPageTree()->AddPage(page));
        for (int i = 0; i < count; ++i) {
            const std::string name = "file" + std::to_string(i);
            const CIndirectPtr data = document.GetFile().NewObject();
            data->SetValueObject(Make<CDictionaryObject>());
            // The content of each file is its own name, so that a lookup that finds the wrong
            // entry shows when the file is read back.
            data->Encode(MakeMemory(name), {}, {});
            const CObjectPtr files = Make<CDictionaryObject>();
            files.AddEntry("F", data);
            const CFileSpec spec(BSE::ToUtf16(name));
            spec.GetObject().AddEntry("EF", files);
            document.GetEmbeddedFiles().SetAt(CString(name), spec.GetObject());
        }
        ASSERT_TRUE(document.Close());
    }
    EXPECT_EQ(GetOutputOf("qpdf --check " + path + " 2>&1").find("WARNING"), std::string::npos);
    EXPECT_TRUE(GetOutputOf("pdfdetach -list " + path + " 2>&1")
                    .starts_with(std::to_string(count) + " embedded files"));

    CDocument copy;
    ASSERT_TRUE(
        copy.Open(BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16(path), BSE::FileMode::Read, nullptr)));
    const CObjectPtr root = copy.GetCatalog()["Names"]["EmbeddedFiles"];
    EXPECT_EQ(root["Kids"].GetSize(), 2);
    // In a name tree the root has no Limits; they belong to the nodes below it.
    EXPECT_FALSE(root["Limits"]);
    // The names are sorted as text, not as numbers, so file999 comes last in the tree although
    // file4096 was added last.
    for (const char* name : {"file0", "file999", "file4096"}) {
        const CObjectPtr spec = copy.ReadEmbeddedFiles(Make<CStringObject>(CString(name)));
        EXPECT_EQ(ReadText(CFileSpec(spec).GetEmbeddedFile().GetDecodedStream()), name);
    }
    // A mere beginning of the names must not match.
    EXPECT_FALSE(copy.ReadEmbeddedFiles(Make<CStringObject>(CString("file"))));
    std::filesystem::remove(path);
}
