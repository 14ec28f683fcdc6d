// Documents through the exported functions: opening, saving, and the codes of what goes wrong.
#include "../loopback.h"
#include "../spelledfile.h"

#include <gtest/gtest.h>
#include <kalvex.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <memory>
#include <random>
#include <sstream>
#include <thread>
#include <vector>

namespace {

// A unique_ptr calls its deleter for non-null pointers alone, so a creation that returned null
// ends without a call to KalvexDestroyObject.
struct CDestroyer {
    void operator()(KalvexHandle handle) const { KalvexDestroyObject(handle); }
};
using Handle = std::unique_ptr<CAPIHandle, CDestroyer>;

// Ownership goes to the returned Handle, which destroys the object at the end of the test's scope,
// also when an ASSERT leaves the test early.
Handle Create() {
    return Handle(KalvexCreateObject());
}

// One page whose content is comments of that length.
std::string MakePdf(std::size_t contentLength = 10, const std::string& catalogEntries = "") {
    // The place in the array gives the object number, starting at 1, so the references 2 0 R, 3 0
    // R and 4 0 R in these texts depend on this order. What catalogEntries holds lands inside the
    // dictionary of object 1.
    const std::string objects[] = {
        "<</Type/Catalog/Pages 2 0 R" + catalogEntries + ">>",
        "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R>>",
        "<</Length " + std::to_string(contentLength) + ">>stream\n" + std::string(contentLength, '%') +
            "\nendstream",
    };
    std::string pdf = "%PDF-1.4\n";
    // A row of the table has exactly 20 bytes, the blank before the line feed included, because
    // readers compute where a row starts. This first row is the free entry for object 0, and so
    // the table counts five entries for four objects.
    std::string table = "0000000000 65535 f \n";
    int number = 0;
    for (const std::string& object : objects) {
        char entry[32];
        // The offset must be taken before the object is appended. The header has 9 bytes, so the
        // row of object 1 reads 0000000009 00000 n.
        std::snprintf(entry, sizeof entry, "%010zu 00000 n \n", pdf.size());
        table += entry;
        pdf += std::to_string(++number) + " 0 obj\n" + object + "\nendobj\n";
    }
    // Taken while the table is not yet appended, so this is where the word xref will stand, as
    // startxref has to tell.
    const std::string position = std::to_string(pdf.size());
    return pdf + "xref\n0 5\n" + table + "trailer\n<</Root 1 0 R/Size 5>>\nstartxref\n" + position +
           "\n%%EOF\n";
}

// The metadata are the page's content, which nobody looks at.
std::string MakePdfA() {
    // This has to be well-formed XML as it stands, for it becomes the whole stream of object 4,
    // which the catalog names as its metadata and the page as its content.
    const std::string claim =
        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description "
        "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='1' pdfaid:conformance='B'/></rdf:RDF>";
    std::string pdf = MakePdf(claim.size(), "/Metadata 4 0 R");
    // Five percent signs in a row first occur at the start of the content, as the header has one
    // and the end mark two. The claim takes the place of equally many bytes, so the stream's
    // length and the offsets in the table stay right.
    return pdf.replace(pdf.find("%%%%%"), claim.size(), claim);
}

// A file that doesn't exist gives an empty string, just as an empty file does. Tests that compare
// with known content therefore also notice a file that has vanished.
std::string ReadFile(const std::filesystem::path& path) {
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

// The parentheses make one group of the whole command line, so the errors of its parts land in the
// output too, unless a part redirects them itself. The exit status is dropped; a script that cares
// about it prints $?.
std::string RunCommand(const std::string& command) {
    std::string output;
    const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(("(" + command + ") 2>&1").c_str(), "r"), pclose);
    std::array<char, 4096> part;
    // fread gives 0 at the end of the output, which comes when the processes holding the pipe have
    // closed it. A part may be shorter than the array, hence the append with a length.
    while (const std::size_t got = std::fread(part.data(), 1, part.size(), pipe.get()))
        output.append(part.data(), got);
    return output;
}

// Hands over the string's own bytes without a copy, so the caller decides how long they live.
bool OpenMemory(const Handle& handle, const std::string& pdf, const char* password = nullptr) {
    return KalvexOpenMemA(handle.get(), pdf.data(), pdf.size(), password);
}

// Copies the bytes out of the library's buffer. Fetching takes the result away, so a second call
// without another save gives an empty string, as does a save that failed.
std::string Fetch(const Handle& handle) {
    const CByteBuffer* const buffer = KalvexGetPdf(handle.get());
    return buffer ? std::string(reinterpret_cast<const char*>(buffer->data), buffer->size) : std::string();
}

// Gives each test a new folder with a small valid document as in.pdf, so tests can damage, replace
// or lock files without disturbing one another.
class Document : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp writes the final name over the six letters X, so the pattern has to be a string
        // that can be changed.
        std::string pattern = testing::TempDir() + "kalvexXXXXXX";
        ASSERT_TRUE(mkdtemp(pattern.data()));
        m_folder = pattern;
        std::ofstream(In(), std::ios::binary) << m_pdf;
    }
    // Runs after a failed test as well, so the folder has to be removable by then: a script that
    // takes away the right to write in a subfolder must give it back.
    void TearDown() override { std::filesystem::remove_all(m_folder); }

    [[nodiscard]] std::string In() const { return m_folder / "in.pdf"; }
    [[nodiscard]] std::string Out() const { return m_folder / "out.pdf"; }
    // What a script prints that runs in the folder, with the program as $o: one word, even with spaces.
    [[nodiscard]] std::string RunScript(const std::string& script) const {
        // Each call starts a new shell. Variables, umask and ulimit are gone in the next one,
        // while the files in the folder stay.
        return RunCommand("cd " + m_folder.string() + "; IFS=; o=" KALVEX_BUILD_DIR "/optimize; " + script);
    }

    std::filesystem::path m_folder;
    // Kept beside the file so that a test can tell whether in.pdf is still what SetUp wrote.
    const std::string m_pdf = MakePdf();
};

TEST_F(Document, IsSavedInMemoryAndFetchedAfterClosing) {
    const Handle handle = Create();
    {
        // This string dies at the end of the block, before the pages are counted and the document
        // is saved. Both work only if opening doesn't rely on the caller's memory afterwards.
        const std::string vanishing = m_pdf;
        ASSERT_TRUE(OpenMemory(handle, vanishing));
    }
    EXPECT_EQ(KalvexGetPageCount(handle.get()), 1);
    ASSERT_TRUE(KalvexSaveInMemory(handle.get()));
    // Closing drops the document, so the page count falls to 0, but not the result of the save,
    // which is fetched below.
    EXPECT_TRUE(KalvexClose(handle.get()));
    EXPECT_EQ(KalvexGetPageCount(handle.get()), 0);

    const CByteBuffer* const buffer = KalvexGetPdf(handle.get());
    ASSERT_TRUE(buffer);
    EXPECT_LE(buffer->size, buffer->capacity);
    const std::string saved(reinterpret_cast<const char*>(buffer->data), buffer->size);
    // The second fetch gives null, yet the buffer from the first one has to remain readable, which
    // the next comparison checks.
    EXPECT_FALSE(KalvexGetPdf(handle.get()));
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(buffer->data), buffer->size), saved);
    // The saved bytes open again through the same handle, which shows that they form a document
    // and that a closed handle can be used further.
    ASSERT_TRUE(OpenMemory(handle, saved));
    EXPECT_EQ(KalvexGetPageCount(handle.get()), 1);

    // Saving to a file drops what nobody fetched.
    EXPECT_TRUE(KalvexSaveInMemory(handle.get()));
    EXPECT_TRUE(KalvexSaveAsA(handle.get(), Out().c_str(), nullptr, nullptr, ePermNoEncryption));
    EXPECT_FALSE(KalvexGetPdf(handle.get()));
    // grep -c prints the number of matching lines, so 1 means that qpdf said once that it found no
    // errors.
    EXPECT_EQ(RunCommand("qpdf --check " + Out() + " | grep -c 'No syntax or stream'"), "1\n");
}

TEST_F(Document, ThatCannotBeOpenedGivesItsCode) {
    const Handle handle = Create();
    const std::string missing = m_folder / "missing.pdf";
    // A path that leads nowhere, one to a folder, an empty one and null are to give the same code,
    // so callers need not check their path first.
    const char* const paths[] = {missing.c_str(), m_folder.c_str(), "", nullptr};
    for (const char* path : paths) {
        EXPECT_FALSE(KalvexOpenA(handle.get(), path, nullptr));
        EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_E_FILEOPEN) << (path ? path : "null");
        EXPECT_EQ(KalvexGetPageCount(handle.get()), 0);
    }
    // The length claims ten bytes behind a null pointer, which has to be refused before a byte is
    // read.
    EXPECT_FALSE(KalvexOpenMemA(handle.get(), nullptr, 10, nullptr));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_E_FILEOPEN);
    // This one is read well enough to find the name of the document it belongs to. What fails is
    // opening that second file, and so the text below names nowhere.pdf.
    EXPECT_FALSE(
        OpenMemory(handle, "%FDF-1.2\n1 0 obj <</FDF<</F(nowhere.pdf)>>>> endobj trailer <</Root 1 0 R>>"));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_E_FILEOPEN);
    EXPECT_STREQ(KalvexGetErrorTextA(handle.get()), "The file couldn't be opened. Document: nowhere.pdf.");
    const long unknownLength = -1; // as a failed ftell gives it
    EXPECT_FALSE(KalvexOpenMemA(handle.get(), m_pdf.data(), unknownLength, nullptr));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_E_FILEOPEN);
    EXPECT_FALSE(OpenMemory(handle, "no document"));
    // Here the exact code is left open. The shift leaves the top bit of the 32, which is set in
    // codes of failures.
    EXPECT_TRUE(KalvexGetErrorCode(handle.get()) >> 31);
    // Setting an option leaves the last error in place, while the successful opening below clears
    // both the code and the text.
    KalvexSetStrip(handle.get(), 1);
    EXPECT_NE(KalvexGetErrorCode(handle.get()), 0U);
    ASSERT_TRUE(KalvexOpenA(handle.get(), In().c_str(), nullptr));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), 0U);
    EXPECT_EQ(KalvexGetErrorTextA(handle.get()), nullptr);
}

TEST_F(Document, ThatAServerDoesNotSendTellsWhy) {
    // A status other than 200 gives BSE_E_HTTP_RESP, and a redirect counts as one instead of being
    // followed. A reply without a length is refused although the document is complete, and one
    // that promises 9999 bytes but sends fewer is a broken transfer. The last reply has the right
    // length and succeeds, which also shows that the failures before it left nothing behind in the
    // handle.
    const struct {
        std::string reply;
        std::uint32_t code;
    } cases[] = {
        {"HTTP/1.1 404 Not Found\r\nContent-Length: 1\r\n\r\nx", BSE_E_HTTP_RESP},
        {"HTTP/1.1 301 Moved\r\nLocation: /x\r\nContent-Length: 0\r\n\r\n", BSE_E_HTTP_RESP},
        {"HTTP/1.1 200 OK\r\n\r\n" + m_pdf, BSE_E_STREAM_LENGTH},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9999\r\n\r\n" + m_pdf, BSE_E_TCP_RESP},
        {"HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(m_pdf.size()) + "\r\n\r\n" + m_pdf, 0},
    };
    const Handle handle = Create();
    for (const auto& [reply, code] : cases) {
        // The server lives for one round, so each request meets exactly the reply of its case.
        const Server server(reply);
        const std::string url = "http://" + server.GetHost() + "/a.pdf";
        EXPECT_EQ(KalvexOpenA(handle.get(), url.c_str(), nullptr), code == 0) << reply;
        EXPECT_EQ(KalvexGetErrorCode(handle.get()), code) << reply;
    }
}

TEST_F(Document, ThatCannotBeSavedLosesNothing) {
    const Handle handle = Create();
    const auto save = [&](const char* path) {
        return KalvexSaveAsA(handle.get(), path, nullptr, nullptr, ePermNoEncryption);
    };
    // Nothing is open yet. Saving then returns false without setting a code, and it must not touch
    // the file at the path.
    EXPECT_FALSE(save(In().c_str()));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), 0U);
    EXPECT_EQ(ReadFile(In()), m_pdf);

    ASSERT_TRUE(KalvexOpenA(handle.get(), In().c_str(), nullptr));
    const std::string link = m_folder / "link.pdf";
    // The link has a different name but leads to the open document. Comparing paths as text would
    // miss that, and writing through it would destroy the source while it is still being read.
    std::filesystem::create_symlink(In(), link);
    // The loop below works with bare pointers, so this string and the next need names: temporaries
    // would be gone before the first round.
    const std::string in = In();
    const std::string unreachable = m_folder / "none" / "out.pdf";
    for (const char* path :
         {in.c_str(), link.c_str(), m_folder.c_str(), unreachable.c_str(), "", (const char*)nullptr}) {
        EXPECT_FALSE(save(path)) << (path ? path : "null");
        EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_E_FILECREATE) << (path ? path : "null");
    }
    EXPECT_EQ(ReadFile(In()), m_pdf);
    // After six refused paths the document is still open and can be saved to a proper one.
    EXPECT_TRUE(save(Out().c_str()));
}

// Also a truncated one: what it lost would be missing in the copy.
TEST_F(Document, ThatFailsToBeSavedKeepsWhatStoodThere) {
    // One MiB of content, so that cutting the file later takes away half of the stream and not
    // just its end mark.
    std::ofstream(In(), std::ios::binary) << MakePdf(1 << 20);
    std::ofstream(Out(), std::ios::binary) << "precious";
    const Handle handle = Create();
    ASSERT_TRUE(KalvexOpenA(handle.get(), In().c_str(), nullptr));
    const std::u16string out = std::filesystem::path(Out()).u16string();
    // The Cyrillic letter can't be expressed in the password's encoding. The save has to fail on
    // that before it replaces the file that is already there.
    EXPECT_FALSE(KalvexSaveAsW(handle.get(), out.c_str(), u"\u0416", nullptr, ePermNoEncryption));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_E_ENCPARAM);
    EXPECT_NE(std::string(KalvexGetErrorTextA(handle.get())).find("letters"), std::string::npos);
    // The file shrinks to 512 KiB after it was opened, so the loss shows only when the stream is
    // read for saving.
    std::filesystem::resize_file(In(), 1 << 19);
    EXPECT_FALSE(KalvexSaveAsW(handle.get(), out.c_str(), nullptr, nullptr, ePermNoEncryption));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), BSE_E_STREAM_LENGTH);
    EXPECT_EQ(ReadFile(Out()), "precious");
}

// What was read before and after doesn't fit together: most of the document may be missing.
TEST_F(Document, ThatOthersWriteToWhileItIsOpenIsNotSaved) {
    const Handle handle = Create();
    ASSERT_TRUE(KalvexOpenA(handle.get(), In().c_str(), nullptr));
    const auto before = std::filesystem::last_write_time(In());
    // Equally many blanks replace the document, so its size gives nothing away and the changed
    // time has to.
    std::ofstream(In(), std::ios::binary) << std::string(m_pdf.size(), ' ');
    std::filesystem::last_write_time(In(),
                                     before + std::chrono::hours(1)); // clocks of file systems are coarse
    std::ofstream(Out(), std::ios::binary) << "precious";
    EXPECT_FALSE(KalvexSaveAsA(handle.get(), Out().c_str(), nullptr, nullptr, ePermNoEncryption));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), BSE_E_STREAM_LENGTH);
    EXPECT_EQ(ReadFile(Out()), "precious");
}

TEST_F(Document, IsReadFromAPipeAndWrittenIntoOne) {
    const std::string optimize = KALVEX_BUILD_DIR "/optimize ";
    const std::string check = " && qpdf --check " + Out() + " | grep -c 'No syntax or stream'";
    // Neither pipe can be rewound, so the program has to gather its input and write its output in
    // one pass. Its messages go to /dev/null because they would otherwise stand beside the
    // expected 1 in the output.
    EXPECT_EQ(RunCommand("cat " + In() + " | " + optimize + "/dev/stdin /dev/stdout 2>/dev/null | cat > " +
                         Out() + check),
              "1\n");
}

// Objects that are compressed already: no writing makes them smaller.
TEST_F(Document, IsCopiedByTheProgramWhenNothingGetsSmaller) {
    const std::string optimize = KALVEX_BUILD_DIR "/optimize ";
    const std::string small = m_folder / "small.pdf";
    // The first run leaves a file that the second, with default options, can't make smaller. That
    // second run then has to pass on the same bytes.
    RunCommand(optimize + "Profile=1 " + In() + ' ' + small);
    const std::string told = RunCommand(optimize + small + ' ' + Out());
    EXPECT_NE(told.find("is a copy"), told.npos) << told;
    EXPECT_EQ(ReadFile(Out()), ReadFile(small));
    // Asking for linearization is a reason to write the document even if it doesn't shrink, so
    // here the copy must not happen.
    RunCommand(optimize + "Linearize=1 " + small + ' ' + Out());
    EXPECT_NE(ReadFile(Out()), ReadFile(small));
}

TEST_F(Document, ThatWasSignedOrEncryptedSaysSoWhateverElseHappened) {
    // This entry in the catalog suffices for the document to count as signed; there is no
    // signature value in it.
    const std::string rights = "/Perms<</UR3<</Filter/F>>>>";
    const std::string dynamicForm = "/NeedsRendering true/AcroForm<</XFA(x)>>";
    const std::string inside = MakePdf();
    // Makes the file a collection whose start document is the stream of object 4, which the loop
    // fills with the inner document.
    const std::string collection =
        "/Collection<</D(a)>>/Names<</EmbeddedFiles<</Names[(a)<</EF<</F 4 0 R>>>>]>>>>";
    // Without a new password, a locked document loses its protection and the code says so; with
    // one it stays protected and the code is 0. Rights in the catalog give the code about
    // signatures in either case, and where both are lost a third code covers them together. The
    // wrappers, a collection or a file of form data that names the locked document, must not hide
    // this.
    const struct {
        std::string catalog;
        std::string opened;
        const char* newPassword;
        std::uint32_t code;
    } cases[] = {
        {"", "in.pdf", nullptr, 0},
        {"", "locked.pdf", nullptr, PDF_OPT_W_RMPROTECTION},
        {"", "locked.pdf", "new", 0},
        {"", "notes.fdf", nullptr, PDF_OPT_W_RMPROTECTION},
        {collection, "locked.pdf", nullptr, PDF_OPT_W_RMPROTECTION},
        {collection + rights, "in.pdf", nullptr, PDF_OPT_W_RMSIGANNOT},
        {rights, "locked.pdf", "new", PDF_OPT_W_RMSIGANNOT},
        {rights + dynamicForm, "locked.pdf", nullptr, PDF_OPT_W_RMSIGPROTECTION},
    };
    std::ofstream(m_folder / "notes.fdf")
        << "%FDF-1.2\n1 0 obj <</FDF<</F(locked.pdf)>>>> endobj trailer <</Root 1 0 R>>";
    const Handle handle = Create();
    KalvexSetStrip(handle.get(), eStripForms);
    for (const auto& c : cases) {
        // The content is made as long as the inner document, so replacing the percent signs with
        // it keeps the lengths and offsets right, as in MakePdfA.
        std::string pdf = MakePdf(inside.size(), c.catalog);
        if (c.catalog.starts_with(collection)) pdf.replace(pdf.find("%%%%%"), inside.size(), inside);
        std::ofstream(In(), std::ios::binary) << pdf;
        (void)RunScript("qpdf --encrypt old owner 256 -- in.pdf locked.pdf");
        // The password is passed for in.pdf too, which has none, and does no harm there.
        ASSERT_TRUE(KalvexOpenA(handle.get(), (m_folder / c.opened).c_str(), "old")) << c.catalog;
        // The second save has to give the same code: what the first one reported must not count as
        // settled.
        for (int save = 0; save < 2; ++save) {
            ASSERT_TRUE(
                KalvexSaveAsA(handle.get(), Out().c_str(), c.newPassword, nullptr, ePermNoEncryption));
            EXPECT_EQ(KalvexGetErrorCode(handle.get()), c.code) << c.catalog << c.opened;
        }
    }
    // The text goes on after the main warning with further notices, one per line, each with its
    // code in front.
    EXPECT_TRUE(std::string(KalvexGetErrorTextA(handle.get()))
                    .ends_with(".\n0x80410117 The file contains unrendered XFA fields."));
    // A later failure replaces the whole text, so none of the notices about the last document may
    // remain in it.
    EXPECT_FALSE(KalvexListFontsA(handle.get(), (m_folder / "none/list").c_str()));
    EXPECT_STREQ(KalvexGetErrorTextA(handle.get()),
                 "The file couldn't be created. Reason: The path cannot be found.");
    // locked.pdf is still the one from the last case: signed, encrypted and with a form that needs
    // rendering. The program therefore has all three things to tell.
    const std::string told = RunScript("$o Password=old Profile=3 locked.pdf out.pdf");
    for (const char* words : {"no longer signed", "UserPassword", "out.pdf: 0x80410117 The file"})
        EXPECT_NE(told.find(words), told.npos) << told;
}

// Notices about the metadata come behind what is wrong with a page, and an empty form behind both.
TEST_F(Document, HasItsWarningsToldByTheProgramAndNothingElse) {
    const std::string packet = "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?>"
                               "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'/>"
                               "<?xpacket end='w'?>";
    // A name that the page's resources don't hold gives 0x8041050F. Drawing a form that contains
    // nothing but a comment gives no code in the program's output, also when it follows the
    // missing name.
    const struct {
        std::string option;
        std::string content;
        std::string codes;
    } cases[] = {
        {"Profile=0", "/None Do", "0x8041050F\n"},
        {"Strip=0", "/Empty Do", ""},
        {"Strip=0", "/None Do /Empty Do", "0x8041050F\n"},
    };
    for (const auto& [option, content, codes] : cases) {
        // The references count on the objects being numbered from 1 in this order: the empty form
        // is the fifth and the metadata the sixth.
        std::ofstream(In(), std::ios::binary) << SpellFile(
            {"<</Pages 2 0 R/Metadata 6 0 R>>", "<</Kids[3 0 R]>>",
             "<</Type/Page/Resources<</XObject<</Empty 5 0 R>>>>/Contents 4 0 R>>", SpellStream("", content),
             SpellStream("/Subtype/Form/BBox[0 0 9 9]", "% blank"), SpellStream("", packet)});
        // grep -o prints just the codes, one per line, so a code too many breaks the comparison
        // while the wording of messages doesn't matter.
        EXPECT_EQ(RunScript("$o " + option + " in.pdf out.pdf 2>&1 | grep -o '0x[0-9A-F]*'"), codes)
            << content;
    }
}

TEST_F(Document, HasTheCommentsCountedThatLoseTheirWords) {
    const std::string note = "<</Subtype/Text/Contents(word)/Rect[0 0 9 9]>>";
    // Two notes on the first page and one on the second, so a count that stops after a page would
    // give 2 or 1 and not 3.
    std::ofstream(In(), std::ios::binary) << SpellFile({"<</Pages 2 0 R>>", "<</Kids[3 0 R 4 0 R]>>",
                                                        "<</Parent 2 0 R/Annots[" + note + note + "]>>",
                                                        "<</Parent 2 0 R/Annots[" + note + "]>>"});
    EXPECT_EQ(RunScript("$o Strip=512 in.pdf out.pdf 2>&1 | grep -o 'copy: [0-9]*'"), "copy: 3\n");
}

// The metadata that make the claim are read last, long behind the first row of the table and the catalog.
TEST_F(Document, HasTheBreachesOfItsClaimToldInOneLine) {
    // Each wrong text is as long as the right one, 8 bytes, because a shift would make the offsets
    // in the table wrong and add other breaches.
    const std::pair<std::string_view, std::string_view> breaches[] = {{"xref\n0 5", "xref\n0\t5"},
                                                                      {"1 0 obj\n", "1 0 obj "}};
    std::string pdf = MakePdfA();
    for (const auto& [right, wrong] : breaches) pdf.replace(pdf.find(right), wrong.size(), wrong);
    std::ofstream(In(), std::ios::binary) << pdf;
    // What precedes the codes on the line is cut off up to the third colon. Both codes have to
    // stand in the one line that remains.
    EXPECT_EQ(RunScript("$o Profile=0 in.pdf out.pdf 2>&1 | grep 0x034185 | cut -d: -f4-"),
              " 0x03418525 0x0341851D\n");
}

// big.pdf gets smaller and in.pdf doesn't. Both are signed.
TEST_F(Document, IsHandledByTheProgramAsUsersOfAShellExpect) {
    const std::string signature = "/Perms<</UR3<</Filter/F>>>>";
    // The scripts run one after another in the same folder, so later ones meet the files of
    // earlier ones. As a sample, the second prints the first four bytes of the document and then
    // the count from the log, which gives %PDF1. In the one with a link, the file behind it keeps
    // its mode 640, the folder holds x and nothing left over, and the link still leads to d/x.
    const struct {
        std::string script;
        // cmp is silent when files are equal, so a script that ends with it and expects nothing
        // more demands the same bytes. Where refused values are tried, a value that was accepted
        // would print itself.
        std::string printed;
    } cases[] = {
        {"$o big.pdf out.pdf 2>&1 | grep -c 'no longer signed'", "1\n"},
        {"$o big.pdf /dev/stdout 2>log | head -c 4; grep -c 'no longer signed' log", "%PDF1\n"},
        {"$o in.pdf out.pdf 2>&1 | grep -c signed; cmp in.pdf out.pdf", "0\n"},
        {"mkdir d; echo old >d/x; chmod 640 d/x; ln -s d/x to; $o in.pdf to 2>log; cmp in.pdf to; "
         "stat -c %a d/x; ls d; readlink to",
         "640\nx\nd/x\n"},
        {"$o in.pdf /dev/stdout 2>log | cmp - in.pdf; grep -c signed log", "0\n"},
        {"$o --help | grep -c 'FlattenSignatureFields *.1]'", "1\n"},
        // What belongs to the caller.
        {"cp in.pdf x; $o x /dev/stdout >>x 2>log; echo $?; cmp x in.pdf", "1\n"},
        {"echo old >x; $o in.pdf /dev/stdout >>x 2>log; echo old | cat - in.pdf | cmp - x", ""},
        {"echo old >x; $o Profile=0 in.pdf /dev/fd/3 3>>x 2>log; head -c 8 x", "old\n%PDF"},
        {"echo old >x; ln -s /dev/stderr link; $o big.pdf link 2>>x; head -c 8 x", "old\n%PDF"},
        {"echo old >x; $o big.pdf x/ 2>log; echo $?; cat x", "1\nold\n"},
        // Who may read it.
        {"umask 022; chmod 600 big.pdf; $o big.pdf new 2>log; stat -c %a new", "600\n"},
        {"umask 022; chmod 444 in.pdf; $o in.pdf newer 2>log; stat -c %a newer", "644\n"},
        // Why it failed.
        {"$o big.pdf /dev/full 2>&1 | grep -c space", "1\n"},
        {"$o Profile=0 big.pdf /dev/full 2>&1 | grep -c space", "1\n"},
        {"(ulimit -f 1; $o RemoveRedundantObjects=0 big.pdf x 2>&1) | grep -c space", "1\n"},
        {"$o big.pdf none/x 2>&1 | grep -c 'path cannot be found'", "1\n"},
        // Which values it takes.
        {"for v in Profile=6 ImageQuality=-1 ImageQuality=101 ColorConversion=77 Linearize=2 Strip=4096 "
         "Permissions=1 BitonalCompression=1 IndexedCompressions=2 ResolutionDPI=0 ThresholdDPI=inf; do "
         "$o $v in.pdf refused 2>log && echo $v; done; test -e refused && echo written",
         ""},
        {"$o Profile=5 ImageQuality=0 Strip=4095 Permissions=3900 BitonalCompressions=0xFFFFFFFF "
         "ColorCompression=10 ThresholdDPI=-1 ResolutionDPI=72.5 in.pdf out.pdf 2>log; echo $?",
         "0\n"},
    };
    // Ten bytes of content leave nothing to gain, so the program copies this file and its
    // signature stays valid. That is why the scripts expect no notice about signatures for it.
    std::ofstream(In(), std::ios::binary) << MakePdf(10, signature);
    // 65536 equal bytes compress to very little, so this file is rewritten, which ends the
    // signature and has to be told.
    std::ofstream(m_folder / "big.pdf", std::ios::binary) << MakePdf(1 << 16, signature);
    for (const auto& [script, printed] : cases) EXPECT_EQ(RunScript(script), printed) << script;
}

// The project's own script, with a stand-in for CMake that tells the folder it configures.
TEST_F(Document, IsHandledByTheScriptWhereverThatHasMovedAndWhoeverHasBuilt) {
    const std::string prepare =
        "mkdir a bin; cp -r '" KALVEX_PROJECT_DIR "/optimize' '" KALVEX_PROJECT_DIR
        "/scripts' a; PATH=$PWD/bin:$PATH; chmod 755 .; cat > bin/cmake <<'END'\n"
        "#!/bin/sh\n"
        "if [ $1 = --build ]; then printf '#!/bin/sh\\necho $1' > $2/optimize; chmod +x $2/optimize; exit; "
        "fi\n"
        "echo CMAKE_HOME_DIRECTORY:INTERNAL=$2 > $4/CMakeCache.txt; echo at ${2##*/} >&2\n"
        "END\n"
        "chmod +x bin/cmake; as_another() { if [ `id -u` = 0 ]; then setpriv --reuid 65534 $@; else $@; fi; "
        "}\n";
    // The name of the folder appears when it is configured: before 1, and again before 3 because
    // the move made the cache point to the old place. Runs 2 and 4 find everything in order. Run 5
    // may not write in the folder and still has to work. The right to write is given back at the
    // end so that TearDown can delete the folder.
    EXPECT_EQ(RunScript(prepare + "a/optimize 1; a/optimize 2; mv a b; b/optimize 3; b/optimize 4; "
                                  "chmod -R a-w b; as_another b/optimize 5; chmod -R u+w b"),
              "at a\n1\n2\nat b\n3\n4\n5\n");
}

// Whichever fonts this machine has, the list beside the library knows one with serifs for this field.
TEST_F(Document, GetsTheLettersOfOtherAlphabetsFromTheMachine) {
    // The field's value is UTF-16 behind its byte order mark: 0141, 00F3, 0064 and 017A. The first
    // and the last are missing from the usual Western encoding, so the font named in the field
    // can't simply be used with it. The field has no appearance of its own, so the text that is
    // read back must have been drawn by the program.
    std::ofstream(In(), std::ios::binary) << SpellFile(
        {"<</Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
         "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Annots[4 0 R]>>",
         "<</Subtype/Widget/FT/Tx/T(t)/V<FEFF014100F30064017A>/DA(/TiRo 9 Tf)/Rect[0 0 99 20]>>"});
    (void)RunScript("XDG_CACHE_HOME=$PWD $o Strip=128 in.pdf out.pdf");
    EXPECT_EQ(RunScript("pdftotext out.pdf - | head -1"), "\u0141\u00F3d\u017A\n");
    EXPECT_NE(RunScript("pdffonts out.pdf").find("Serif"), std::string::npos);
}

// PDF/A forbids encryption. A request for a password therefore has to fail as a whole, before the
// file at the target is replaced.
TEST_F(Document, ThatClaimsPDFAIsNotEncryptedOverAnotherFile) {
    std::ofstream(Out(), std::ios::binary) << "precious";
    const Handle handle = Create();
    ASSERT_TRUE(OpenMemory(handle, MakePdfA()));
    EXPECT_FALSE(KalvexSaveAsA(handle.get(), Out().c_str(), "user", nullptr, ePermNoEncryption));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_W_NOENCRYPTION);
    EXPECT_EQ(ReadFile(Out()), "precious");
}

TEST_F(Document, ThatDoesNotFitOnTheDiskLeavesNoFile) {
    std::string pdf = MakePdf(1 << 20);
    std::mt19937 random; // equal bytes would be compressed to next to nothing
    // Letters take the place of exactly the percent signs, so the structure stays valid. One of 26
    // equally likely letters holds about 4.7 bits, so even perfect compression leaves some 600 KB,
    // far above the limit set below.
    std::generate_n(pdf.begin() + pdf.find("%%%%%"), 1 << 20, [&] { return 'a' + random() % 26; });
    std::ofstream(In(), std::ios::binary) << pdf;
    const std::string optimize = KALVEX_BUILD_DIR "/optimize ";
    // Exceeding the limit normally kills a process by signal. With XFSZ ignored, which programs
    // inherit from the shell, the write fails with an error instead and the program can report it
    // and clean up.
    const std::string output = RunCommand("trap '' XFSZ; ulimit -f 64; " + optimize + "Profile=0 " + In() +
                                          ' ' + Out() + "; echo $?");
    EXPECT_NE(output.find("0x80410102"), output.npos) << output;
    // The last line is the exit status printed by the shell, so the program ended by itself with
    // 1.
    EXPECT_TRUE(output.ends_with("\n1\n")) << output;
    EXPECT_FALSE(std::filesystem::exists(Out()));
}

// What is gathered before it is read: the document in a collection, a pipe, and data for forms merged into
// their document.
TEST_F(Document, IsReadWholeWithoutATemporaryFolder) {
    // The inner document shows the same page twice and the outer one has a single page, so the
    // number of pages in the result tells which of the two was written.
    const std::string pages = "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2>>";
    const std::string page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>";
    const std::string inside = SpellFile({"<</Pages 2 0 R>>", pages, page});
    std::ofstream(In(), std::ios::binary) << inside;
    std::ofstream(m_folder / "all.pdf", std::ios::binary) << SpellFile(
        {"<</Pages 2 0 R/Collection<</D(a)>>/Names<</EmbeddedFiles<</Names[(a)<</EF<</F 4 0 R>>>>]>>>>>>",
         "<</Type/Pages/Kids[3 0 R]/Count 1>>", page, SpellStream("", inside)});
    std::ofstream(m_folder / "notes.fdf") << "%FDF-1.2\n1 0 obj<</FDF<</F(in.pdf)>>>>endobj\ntrailer<</Root "
                                             "1 0 R>>";
    // No file can be created in /proc, so gathering must do without one. all.pdf is opened by name
    // and through the pipe, and notes.fdf leads to in.pdf, so 2 pages are right in each case.
    // Removing out.pdf keeps a failed round from passing on the result of the one before.
    for (const char* opened : {"all.pdf", "/dev/stdin", "notes.fdf"})
        EXPECT_EQ(RunScript("cat all.pdf | TMPDIR=/proc $o Profile=0 " + std::string(opened) +
                            " out.pdf 2>log; qpdf --show-npages out.pdf; rm out.pdf"),
                  "2\n")
            << opened;
}

// A few bytes could hold one that fills the disk, or the memory. Each filter makes 64 bytes of one.
TEST_F(Document, ThatUnpacksToFarMoreThanItsCollectionStaysThere) {
    // Codes the text for the run-length filter without making it smaller: up to 128 bytes follow a
    // byte that holds their number less one. A text of 300 bytes becomes runs of 128, 128 and 44
    // behind the bytes 127, 127 and 43, 303 bytes in all.
    const auto quote = [](const std::string& text) {
        std::string coded;
        for (std::size_t i = 0; i < text.size(); i += 128) {
            const std::string part = text.substr(i, 128);
            coded += static_cast<char>(part.size() - 1) + part;
        }
        return coded;
    };
    const std::string page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>";
    const std::string inside =
        SpellFile({"<</Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2>>", page});
    // Byte 0x81 means that the next byte is repeated 128 times, so two such bytes make 128 more of
    // the same. Through both filters, 100 of them become 6400 and then 409600 bytes, which is
    // accepted: no notice, two pages, no attachment. 10000 become about 41 million, so the outer
    // page is kept, with a notice and the document still attached.
    for (const auto& [padding, printed] : {std::pair(100, "0\n2\n0\n"), std::pair(10000, "1\n1\n1\n")}) {
        std::ofstream(In(), std::ios::binary) << SpellFile(
            {"<</Pages 2 0 R/Collection<</D(a)>>/Names<</EmbeddedFiles<</Names[(a)<</Type/Filespec/EF<</F 4 "
             "0 R>>>>]"
             ">>>>>>",
             "<</Type/Pages/Kids[3 0 R]/Count 1>>", page,
             SpellStream("/Filter[/RL/RL]", quote(quote(inside)) + std::string(padding, '\x81'))});
        EXPECT_EQ(RunScript("$o Profile=1 in.pdf out.pdf 2>&1 | grep -c 0x0A1B8005; "
                            "qpdf --show-npages out.pdf; qpdf --list-attachments out.pdf | grep -c '>'"),
                  printed);
    }
}

TEST_F(Document, OpensWithItsPasswordsAlone) {
    const Handle handle = Create();
    ASSERT_TRUE(OpenMemory(handle, m_pdf));
    // The wide call takes the user password as a letter and not as bytes, and the narrow calls
    // below have to find the same password. The owner password is a different one, and printing is
    // the one permission granted.
    ASSERT_TRUE(KalvexSaveAsW(handle.get(), std::filesystem::path(Out()).u16string().c_str(), u"\u00E4",
                              u"owner", ePermPrint));
    EXPECT_FALSE(KalvexOpenA(handle.get(), Out().c_str(), nullptr));
    EXPECT_EQ(KalvexGetErrorCode(handle.get()), PDF_E_PASSWORD);
    // Narrow passwords are the bytes of the document's encoding, not UTF-8.
    EXPECT_FALSE(KalvexOpenA(handle.get(), Out().c_str(), "\u00E4"));
    // The single byte E4 is the letter in the document's encoding, where UTF-8 would give the two
    // bytes C3 A4.
    EXPECT_TRUE(KalvexOpenA(handle.get(), Out().c_str(), "\xE4"));
    EXPECT_TRUE(KalvexOpenW(handle.get(), std::filesystem::path(Out()).u16string().c_str(), u"owner"));
    const std::string shown = RunCommand("qpdf --password=owner --show-encryption " + Out());
    // The plain permission to print covers low resolution alone, so a mix-up of the two bits would
    // show here.
    EXPECT_NE(shown.find("print high resolution: not allowed"), shown.npos) << shown;
    EXPECT_NE(shown.find("print low resolution: allowed"), shown.npos) << shown;
}

TEST_F(Document, GetsAHigherVersionWhenAsked) {
    const Handle handle = Create();
    // The first 8 characters are the header with its version. Each call saves anew, as fetching
    // takes the result away.
    const auto getHeader = [&] {
        EXPECT_TRUE(KalvexSaveInMemory(handle.get()));
        return Fetch(handle).substr(0, 8);
    };
    ASSERT_TRUE(OpenMemory(handle, m_pdf));
    EXPECT_TRUE(KalvexSetVersionW(handle.get(), u"1.6"));
    EXPECT_EQ(getHeader(), "%PDF-1.6");
    // A lower version and 2.0 are both accepted as calls, yet neither changes the header from 1.6.
    EXPECT_TRUE(KalvexSetVersionA(handle.get(), "1.5"));
    EXPECT_TRUE(KalvexSetVersionA(handle.get(), "2.0"));
    EXPECT_EQ(getHeader(), "%PDF-1.6");
    for (const char* text : {"1", "abc", "1.", "", (const char*)nullptr})
        EXPECT_FALSE(KalvexSetVersionA(handle.get(), text));
    // Opening a document again forgets the version that was asked for, so the request doesn't leak
    // into the next document of the same handle.
    ASSERT_TRUE(OpenMemory(handle, m_pdf));
    EXPECT_EQ(getHeader(), "%PDF-1.4");
}

TEST_F(Document, CarriesTheEntriesThatItWasGiven) {
    const Handle handle = Create();
    ASSERT_TRUE(OpenMemory(handle, m_pdf));
    EXPECT_FALSE(KalvexSetInfoEntryA(handle.get(), "Title", nullptr));
    EXPECT_TRUE(KalvexSetInfoEntryA(handle.get(), "Title", "\u010Cesk\u00FD"));
    // A word, a day that February doesn't have, an hour of 25 and an empty text: dates are checked
    // by their values and not just by their shape.
    for (const char* none : {"yesterday", "2024-02-30", "D:20240102250000", ""})
        EXPECT_FALSE(KalvexSetInfoEntryA(handle.get(), "CreationDate", none)) << none;
    // A date without a time is stored as D:20240102, with no time made up for it.
    EXPECT_TRUE(KalvexSetInfoEntryA(handle.get(), "CreationDate", "2024-01-02"));
    ASSERT_TRUE(KalvexSaveAsA(handle.get(), Out().c_str(), nullptr, nullptr, ePermNoEncryption));
    const std::string info = RunCommand("pdfinfo -rawdates " + Out());
    EXPECT_NE(info.find("\u010Cesk\u00FD"), info.npos) << info;
    EXPECT_NE(info.find("D:20240102\n"), info.npos) << info;
}

// A claim of PDF/A falls when the two differ.
TEST_F(Document, SaysTheSameInItsDictionaryAndItsMetadata) {
    const Handle handle = Create();
    ASSERT_TRUE(OpenMemory(handle, MakePdfA()));
    // The first entry spells out its type because the braces of the others take theirs from it.
    // The title has a letter beyond ASCII as well as signs that XML must escape.
    for (const auto& [key, value] : {std::pair("Title", "\u010Cesk\u00FD & <b>"),
                                     {"Author", "Ann"},
                                     {"Subject", "s"},
                                     {"Keywords", "a; b"},
                                     {"Creator", "c"},
                                     {"CreationDate", "D:20200102030405Z"}})
        EXPECT_TRUE(KalvexSetInfoEntryA(handle.get(), key, value));
    ASSERT_TRUE(KalvexSaveAsA(handle.get(), Out().c_str(), nullptr, nullptr, ePermNoEncryption));

    // The ampersand is restored last; otherwise an escaped one in front of lt; would turn into a
    // sign that the text never had.
    const std::string xmp =
        RunCommand("pdfinfo -meta " + Out() + " | sed 's/&lt;/</g; s/&gt;/>/g; s/&amp;/\\&/g'");
    // The time zone is fixed because pdfinfo prints dates in local time, while the metadata are
    // compared as text.
    std::istringstream info(RunCommand("TZ=UTC0 pdfinfo -isodates " + Out() + " | head -8"));
    int count = 0;
    for (std::string line; std::getline(info, line); ++count) {
        // The value starts behind the first colon and its blanks. If there is nothing but blanks,
        // the search gives npos, and the minimum turns that into an empty value instead of an
        // exception.
        std::string value =
            line.substr(std::min(line.find_first_not_of(' ', line.find(':') + 1), line.size()));
        // 19 characters are a date and time such as 2020-01-02T03:04:05. The zone behind them can
        // be written in several ways.
        if (line.find("Date:") != line.npos) value.resize(std::min<std::size_t>(value.size(), 19));
        // The bracket in front ties the value to the start of an element's text, so a match in the
        // middle of another value doesn't count.
        EXPECT_NE(xmp.find('>' + value), xmp.npos) << line << '\n' << xmp;
    }
    // Without this count the test would pass if pdfinfo printed nothing and the loop never ran.
    EXPECT_EQ(count, 8);
}

TEST(Handles, WorkSideBySide) {
    const std::string pdf = MakePdf();
    std::vector<std::thread> threads;
    // Each thread adds to its own element, so the counters need no lock, and the main thread reads
    // them after the joins.
    std::array<int, 8> saved{};
    for (int& count : saved)
        threads.emplace_back([&] {
            const Handle handle = Create();
            // The distance from the start of the array is the thread's number, 0 to 7. Taken
            // modulo 4, it gives four profiles to two threads each: thread 5 gets the second one,
            // as thread 1 does.
            const auto profile = static_cast<int>(&count - saved.data()) % 4 + eOptimizationProfileWeb;
            KalvexSetProfile(handle.get(), static_cast<TPDFOptimizationProfile>(profile));
            for (int round = 0; round < 50; ++round)
                count +=
                    OpenMemory(handle, pdf) && KalvexSaveInMemory(handle.get()) && !Fetch(handle).empty();
        });
    for (std::thread& thread : threads) thread.join();
    for (const int count : saved) EXPECT_EQ(count, 50);
}

TEST(Handles, GiveBackTheMemoryOfEveryRound) {
    const std::string pdf = MakePdf();
    const Handle handle = Create();
    const auto run = [&](int rounds) {
        for (int round = 0; round < rounds; ++round) {
            // The results are not checked or fetched here, so a saved document that nobody took
            // has to be given back by the handle as well.
            OpenMemory(handle, pdf);
            KalvexSaveInMemory(handle.get());
            KalvexClose(handle.get());
        }
        // The number of bytes that malloc has handed out and not got back, so freed memory that
        // stays with the process doesn't count.
        return mallinfo2().uordblks;
    };
    // The first rounds may fill caches and tables that stay for good, so the measure starts after
    // 20 of them.
    const std::size_t before = run(20);
    // 500 rounds may add less than 8000 bytes. On 64-bit systems the smallest block of glibc takes
    // 32 bytes, so a single one lost per round would add 16000 and be noticed.
    EXPECT_LT(run(500), before + 500 * 16);
}

// A caller who overlooks that creating the object failed gets refusals and zeros instead of a
// crash. The error code is the one answer that tells, and destroying null is allowed.
TEST(Handles, ThatAreMissingAnswerNothing) {
    EXPECT_EQ(KalvexGetErrorCode(nullptr), PDF_E_FATAL);
    EXPECT_FALSE(KalvexOpenA(nullptr, "x", nullptr));
    EXPECT_FALSE(KalvexSaveInMemory(nullptr));
    EXPECT_FALSE(KalvexGetPdf(nullptr));
    EXPECT_EQ(KalvexGetPageCount(nullptr), 0);
    EXPECT_FALSE(KalvexClose(nullptr));
    EXPECT_FALSE(KalvexSetVersionA(nullptr, "1.4"));
    KalvexDestroyObject(nullptr);
}

} // namespace

// A viewer can show the first page of such a file before the rest has arrived.
TEST_F(Document, IsWrittenForFastDisplayWhenAsked) {
    const Handle handle = Create();
    // The setting belongs to the handle and outlasts a save, so it holds for the file and for the
    // document in memory.
    KalvexSetLinearize(handle.get(), true);
    ASSERT_TRUE(KalvexOpenA(handle.get(), In().c_str(), nullptr));
    ASSERT_TRUE(KalvexSaveAsA(handle.get(), Out().c_str(), nullptr, nullptr, ePermNoEncryption));
    ASSERT_TRUE(KalvexSaveInMemory(handle.get()));
    // Both ways of saving have to put the entry at the same place. This would also hold if both
    // lacked it, so the check by qpdf has to follow.
    EXPECT_EQ(Fetch(handle).find("/Linearized"), ReadFile(Out()).find("/Linearized"));
    EXPECT_NE(RunCommand("qpdf --check-linearization " + Out()).find("no linearization errors"),
              std::string::npos);

    const std::string again = m_folder / "again.pdf";
    // This function works from file to file without a handle. With passwords given it also
    // encrypts, so qpdf needs one of them to check the result.
    ASSERT_TRUE(PdfLinearizeFileA(In().c_str(), nullptr, again.c_str(), "user", "owner", -1));
    EXPECT_NE(
        RunCommand("qpdf --check-linearization --password=owner " + again).find("no linearization errors"),
        std::string::npos);
}
