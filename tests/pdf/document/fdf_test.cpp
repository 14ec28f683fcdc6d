/*
 * Opens FDF files through CDocument and checks that the PDF named by their F entry is found and
 * opened, with the annotations of the form merged into its pages. The fixture keeps its files in a
 * temporary folder; tests replace a.pdf or a.fdf there, open the form and look at the pages or the
 * error codes. Other tests hand the form over as a stream with a name of its own, since its origin
 * decides where F may lead. The last one writes an FDF file itself.
 */
#include "pdf/document/fdf.h"

#include "base/errorcodes.h"
#include "base/streams/filestream.h"
#include "base/unicode.h"
#include "metadata/xmp/packet.h"
#include "tests/errorrecorder.h"
#include "tests/loopback.h"
#include "tests/metadata/notation.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

using namespace PDF;

namespace {

// Its a.pdf has two pages that share one array of annotations, object 5. A change to one page must
// therefore not show up on the other.
class FormData : public testing::Test {
protected:
    void SetUp() override {
        // The process number keeps test programs that run at the same time out of each other's
        // folder.
        m_folder = std::filesystem::temp_directory_path() / ("fdf" + std::to_string(getpid()));
        std::filesystem::create_directory(m_folder);
        Write("a.pdf", SpellFile({
                           "<</Type/Catalog/Pages 2 0 R>>",
                           "<</Kids[3 0 R 4 0 R]/Annots 5 0 R>>",
                           "<</Parent 2 0 R/Annots 5 0 R>>",
                           "<</Parent 2 0 R/Annots 5 0 R>>",
                           "[6 0 R 7 0 R 8 0 R]",
                           "<</Subtype/Text/NM(one)/Contents(old)/Popup 7 0 R>>",
                           "<</Subtype/Popup/Parent 6 0 R>>",
                           "<</Subtype/Link/Contents(link)>>",
                       }));
    }
    // Does nothing if the folder is gone already, which one of the tests relies on.
    void TearDown() override { std::filesystem::remove_all(m_folder); }

    void Write(const std::string& name, const std::string& content) const {
        // The stream is a temporary, so the file is written out and closed at the end of the
        // statement, before anyone opens it.
        std::ofstream(m_folder / name, std::ios::binary) << content;
    }
    // Of objects; the first is its FDF dictionary.
    static std::string SpellFDF(std::vector<std::string> objects) {
        // The catalog goes last so that the given objects keep their numbers from 1 on; for a
        // single object it becomes 2 0 R. There is no cross-reference table, so the reader has to
        // find the objects itself.
        objects.push_back("<</FDF 1 0 R>>");
        std::string text = "%FDF-1.2\n";
        for (std::size_t i = 0; i < objects.size(); ++i)
            text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
        return text + "trailer\n<</Root " + std::to_string(objects.size()) + " 0 R>>\n%%EOF\n";
    }
    void WriteFDF(const std::vector<std::string>& objects) const { Write("a.fdf", SpellFDF(objects)); }
    bool Open(CDocument& document) const {
        return document.Open(BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16((m_folder / "a.fdf").string()),
                                                               BSE::FileMode::Read, nullptr));
    }
    // What its annotations say, and "popup" for each of those.
    static std::string Describe(const CPage& page) {
        // A blank follows each annotation, so one without Contents still shows as a blank of its
        // own.
        std::string text;
        for (const CObjectPtr& annotation : Elements(page.GetObject()["Annots"]))
            text += (annotation["Subtype"].IsName("Popup")
                         ? std::string("popup")
                         : std::string(annotation["Contents"].GetString().GetBytes())) +
                    ' ';
        return text;
    }

    std::filesystem::path m_folder;
};

} // namespace

TEST_F(FormData, BringsItsAnnotationsToTheDocumentThatItNames) {
    // Page counts from 0, so Page 0 is what GetPage(1) returns, and Page 9 doesn't exist here, so
    // its annotation is dropped. The last NM spells "one" in UTF-16 and must match the plain (one)
    // in the PDF.
    WriteFDF({
        "<</F(a.pdf)/Annots[2 0 R 3 0 R 4 0 R 5 0 R<</Subtype/Text/Page 0/Contents(direct)>>"
        "<</Subtype/Text/Page 9/Contents(nowhere)>>]>>",
        "<</Subtype/Text/Page 0/NM(one)/Contents(new)/Popup 3 0 R>>",
        "<</Subtype/Popup/Page 0/Parent 2 0 R>>",
        "<</Subtype/Text/Page 0/NM(two)/Contents(reply)/IRT 2 0 R>>",
        "<</Subtype/Text/Page 1/NM<FEFF006F006E0065>/Contents(alone)>>",
    });
    CDocument document;
    ASSERT_TRUE(Open(document));
    ASSERT_EQ(document.GetPageCount(), 2);
    const CObjectPtr first = document.GetPage(1).GetObject();
    // The annotation with a known NM takes the place of the old one, together with its popup;
    // those with no counterpart go to the end.
    EXPECT_EQ(Describe(document.GetPage(1)), "new popup link reply direct ");
    EXPECT_EQ(Describe(document.GetPage(2)), "alone link ") << "the old popup goes with its annotation";
    const CObjectPtr annotation = first["Annots"][0];
    EXPECT_EQ(annotation["P"], first);
    // Page has a meaning in FDF alone; in the PDF the reference P takes its place.
    EXPECT_FALSE(annotation["Page"]);
    EXPECT_EQ(annotation["Popup"], first["Annots"][1]);
    EXPECT_EQ(first["Annots"][1]["Parent"], annotation);
    EXPECT_EQ(first["Annots"][3]["IRT"], annotation);

    // The document lives on without the files.
    std::filesystem::remove_all(m_folder);
    // Held beyond Close, as the merged document lives in this stream. Reopening it after the
    // folder is gone shows that nothing depends on the files any more.
    const BSE::CByteStreamPtr stream = document.GetStream();
    document.Close();
    ASSERT_TRUE(document.Open(stream));
    EXPECT_EQ(Describe(document.GetPage(2)), "alone link ");
}

TEST_F(FormData, LeadsRepliesToTheNotesThatTheyAnswer) {
    Write("a.pdf", SpellFile({
                       "<</Type/Catalog/Pages 2 0 R>>",
                       "<</Kids[3 0 R]>>",
                       "<</Parent 2 0 R/Annots[4 0 R 5 0 R<</Subtype/Text/NM(two)/Contents(kept)>>]>>",
                       "<</Subtype/Text/NM(one)/Contents(old)>>",
                       "<</Subtype/Text/Contents(reply)/IRT 4 0 R>>",
                   }));
    // IRT is a string here, the NM of the note that is answered. Note two is already on the page,
    // while note one comes in the form itself and only after its reply, so replies can be linked
    // only when all annotations are in place.
    WriteFDF({
        "<</F(a.pdf)/Annots[2 0 R 3 0 R 4 0 R]>>",
        "<</Subtype/Text/Page 0/Contents(to kept)/IRT(two)>>",
        "<</Subtype/Text/Page 0/Contents(to new)/IRT(one)>>",
        "<</Subtype/Text/Page 0/NM(one)/Contents(new)>>",
    });
    CDocument document;
    ASSERT_TRUE(Open(document));
    std::string text;
    for (const CObjectPtr& annotation : Elements(document.GetPage(1).GetObject()["Annots"])) {
        text += std::string(annotation["Contents"].GetString().GetBytes());
        // Note two is a direct dictionary in a.pdf, so it has to become an object of its own
        // before a reply can refer to it.
        if (const CObjectPtr note = annotation["IRT"]; note.IsIndirect()) // not a copy of it
            text += " -> " + std::string(note["Contents"].GetString().GetBytes());
        text += "; ";
    }
    // The old reply pointed to the note that was replaced and must now lead to the new one.
    EXPECT_EQ(text, "new; reply -> new; kept; to kept -> kept; to new -> new; ");
}

TEST_F(FormData, EndsTheClaimsOfPagesThatItChanges) {
    // Claims both PDF/A and PDF/UA, so that the test sees each of them end or stay.
    const std::string packet =
        XMP::WritePacket(*XMP::ReadNotation("pdfaid:part=2; pdfaid:conformance=A; pdfuaid:part=1"));
    Write("a.pdf", SpellFile({"<</Type/Catalog/Pages 2 0 R/Metadata 4 0 R>>", "<</Kids[3 0 R]>>",
                              "<</Parent 2 0 R>>", SpellStream("/Type/Metadata/Subtype/XML", packet)}));
    // The document has a single page. An annotation for page 0 changes it and ends both claims;
    // one for page 1 finds no page, so the document and its claims stay as they are.
    for (const int page : {0, 1}) {
        WriteFDF({"<</F(a.pdf)/Annots[<</Subtype/Text/Page " + std::to_string(page) + ">>]>>"});
        CDocument document;
        ASSERT_TRUE(Open(document));
        const bool isChanged = page == 0;
        EXPECT_EQ(document.GetVersion().IsPDFA(), !isChanged);
        const XMP::CMeta* xmp = document.GetMetadata().GetXMP();
        EXPECT_EQ(xmp->GetProperty(XMP::Ns::pdfuaid, "part") != nullptr, !isChanged);
    }
}

TEST_F(FormData, FindsItsDocumentOrSaysWhyNot) {
    const std::string path = (m_folder / "a.pdf").string();
    Write("broken.pdf", "nothing");
    std::filesystem::copy_file(path, m_folder / "\u017Blob\u00E9.pdf");
    std::filesystem::copy_file(path, m_folder / "\u00E9.pdf");
    // Opening a pipe that nobody writes to would wait for ever, so it must be refused before that;
    // a mistake here shows as a test that hangs.
    ASSERT_EQ(mkfifo((m_folder / "pipe").c_str(), 0600), 0);
    // Paths from another machine fall back to their last part, looked for beside the form: both
    // spellings of Documents/a.pdf find a.pdf. The single byte E9 must find the file whose name
    // has the same letter in UTF-8. A form that names itself is an error, not an endless descent.
    const struct {
        std::string name;
        std::uint32_t error; // 0: it opens
    } cases[] = {
        {"(" + path + ")", 0},
        {"<</Type/Filespec/UF(a.pdf)>>", 0},
        {"(/C/Documents/a.pdf)", 0},
        {"(C:\\\\Documents\\\\a.pdf)", 0},
        {"(\xE9.pdf)", 0},
        {"(\u017Blob\u00E9.pdf)", 0}, // in UTF-8
        {"(missing.pdf)", PDF_E_FILEOPEN},
        {"(a.fdf)", PDF_E_FILEOPEN},
        {"(/dev/zero)", PDF_E_FILEOPEN},
        {"(pipe)", PDF_E_FILEOPEN},
        {"null", PDF_E_FILEOPEN},
        {"(broken.pdf)", PDF_E_HEADER},
    };
    for (const auto& c : cases) {
        WriteFDF({"<</F " + c.name + ">>"});
        CErrorRecorder errors;
        CDocument document(&errors);
        EXPECT_EQ(Open(document), c.error == 0) << c.name;
        EXPECT_EQ(errors.codes.empty() ? 0 : errors.codes.back(), c.error) << c.name;
    }
}

// From memory or the web, by the name of its stream.
TEST_F(FormData, FromElsewhereLeadsToNoDeviceAndFromTheWebToNoFile) {
    const std::string file = (m_folder / "a.pdf").string(), pipe = (m_folder / "pipe").string();
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // A form from memory has no origin and may name files by their path, but /dev/zero never ends
    // and the pipe never begins, so both are refused. With an origin on the web, no way of writing
    // a local path may open it.
    const struct {
        std::u16string origin;
        std::string name;
        bool opens;
    } cases[] = {
        {u"", "(" + file + ")", true},
        {u"", "<</FS/URL/F(" + file + ")>>", true},
        {u"", "<</FS/URL/F(/dev/zero)>>", false},
        {u"", "<</FS/URL/F(" + pipe + ")>>", false},
        {u"http://127.0.0.1:1/a.fdf", "(" + file + ")", false},
        {u"http://127.0.0.1:1/a.fdf", "<</FS/URL/F(file:" + file + ")>>", false},
        {u"http://127.0.0.1:1/a.fdf", "<</FS/URL/F(" + pipe + ")>>", false},
        {u"https://127.0.0.1:1/a.fdf", "(" + file + ")", false},
        {u"ftp://127.0.0.1:1/a.fdf", "(" + file + ")", false},
    };
    for (const auto& c : cases) {
        CErrorRecorder errors;
        CDocument document(&errors);
        const CMemory form = MakeMemory(SpellFDF({"<</F " + c.name + ">>"}));
        // The filter passes the bytes of the form on and adds the name that tells where it came
        // from.
        EXPECT_EQ(document.Open(BSE::MakeObject<BSE::CDelegateFilter>(form, c.origin)), c.opens) << c.name;
        EXPECT_EQ(errors.codes.empty() ? 0u : errors.codes.back(), c.opens ? 0u : +PDF_E_FILEOPEN) << c.name;
    }
}

TEST_F(FormData, FromTheWebFindsItsDocumentOnTheSameServer) {
    const std::string pdf =
        SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]>>", "<</Parent 2 0 R>>"});
    // Names are resolved like links on a web page: a.pdf beside /dir/a.fdf is /dir/a.pdf, while
    // /a.pdf starts at the root of the server.
    for (const auto& [name, path] : {std::pair("a.pdf", "/dir/a.pdf"), std::pair("/a.pdf", "/a.pdf")}) {
        Server server("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(pdf.size()) + "\r\n\r\n" + pdf);
        const CMemory form = MakeMemory(SpellFDF({"<</F(" + std::string(name) + ")>>"}));
        const std::u16string origin = BSE::ToUtf16("http://" + server.GetHost() + "/dir/a.fdf");
        CDocument document;
        EXPECT_TRUE(document.Open(BSE::MakeObject<BSE::CDelegateFilter>(form, origin)));
        EXPECT_TRUE(server.GetRequest().starts_with("GET " + std::string(path) + " ")) << server.GetRequest();
    }
}

TEST(FDFFiles, CanBeWritten) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    FDF::CFile file;
    ASSERT_TRUE(file.CreateFDF(memory));
    const CIndirectPtr root = file.NewObject();
    root.AddEntry("FDF", Make<CDictionaryObject>());
    file.SetRoot(root);
    // The root is stored before the file is closed, since Close ends the writing.
    ASSERT_TRUE(root->Store());
    ASSERT_TRUE(file.Close());
    EXPECT_EQ(ReadText(memory).substr(0, 9), "%FDF-1.2\n");
    // The file is written without a cross-reference table to point to, and Open below has to
    // manage without one.
    EXPECT_EQ(ReadText(memory).find("startxref"), std::string::npos);
    ASSERT_TRUE(file.Open(memory));
    EXPECT_TRUE(file.GetRoot()["FDF"].IsDictionary());
}
