// Linearized files as other programs see them.
#include "linearizer/linearizer.h"

#include "base/encoding.h"
#include "base/errorcodes.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "base/unicode.h"
#include "linearizer/buffer.h"
#include "linearizer/parser.h"
#include "tests/errorrecorder.h"
#include "tests/spelledfile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <regex>
#include <sys/resource.h>

using namespace PDL;

namespace {

// Four pages in two branches of the tree. They inherit fonts and size, share a form, and link to each other.
std::string SpellDocument(const std::string& catalogEntries = {}) {
    const auto page = [](int parent, int contents, const std::string& entries) {
        return "<</Type/Page/Parent " + std::to_string(parent) + " 0 R/Contents " + std::to_string(contents) +
               " 0 R" + entries + ">>";
    };
    // The 200 blanks bring the length of each stream into the two hundreds. Tests below rely on
    // that when they change the first digit of a length.
    const auto text = [](int number) {
        return SpellStream("", "BT /F1 20 Tf 20 150 Td (This is page " + std::to_string(number) + ") Tj ET" +
                                   std::string(200, ' ') + (number > 2 ? "/X1 Do" : ""));
    };
    // The place in the list is the number of the object: the catalog is 1, the root of the pages
    // 2, their contents 9 to 12 and the information 21. Object 99 doesn't exist, on purpose. Later
    // tests search this text for pieces to damage, so a change here has to keep them.
    return SpellFile(
        {
            "<</Type/Catalog/Pages 2 0 R/Outlines 14 0 R/Dests 18 0 R" + catalogEntries + ">>",
            "<</Type/Pages/Count 4/Kids[3 0 R 4 0 R]/Resources 17 0 R/MediaBox[0 0 300 200]>>",
            "<</Type/Pages/Parent 2 0 R/Count 2/Kids[5 0 R 6 0 R]/Rotate 90>>",
            "<</Type/Pages/Parent 2 0 R/Count 2/Kids[7 0 R 8 0 R]>>",
            page(3, 9, "/Annots[13 0 R 99 0 R]"),
            page(3, 10, ""),
            page(4, 11, "/Resources<</Font<</F1 19 0 R>>/XObject<</X1 20 0 R>>>>"),
            page(4, 12, "/Resources<</Font<</F1 19 0 R>>/XObject<</X1 20 0 R>>>>"),
            text(1),
            text(2),
            text(3),
            text(4),
            "<</Type/Annot/Subtype/Link/Rect[10 10 90 40]/Dest[8 0 R/XYZ 0 0 0]/P 5 0 R>>",
            "<</Type/Outlines/First 15 0 R/Last 16 0 R/Count 2>>",
            "<</Title(First)/Parent 14 0 R/Next 16 0 R/Dest[5 0 R/Fit]>>",
            "<</Title(Second)/Parent 14 0 R/Prev 15 0 R/Dest[7 0 R/Fit]>>",
            "<</Font<</F1 19 0 R>>>>",
            "<</here[5 0 R/Fit]/lost[99 0 R/XYZ 0 0 0]>>",
            "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>",
            SpellStream("/Type/XObject/Subtype/Form/BBox[0 0 300 200]", "1 0 0 rg 100 20 50 50 re f"),
            "<</Title 22 0 R/Author<feff00c4>>>",
            "(A title of its own)",
        },
        "/Info 21 0 R");
}

class Linearizer : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp replaces the six X in place, so it needs the string's own buffer. Each test gets
        // a folder for itself.
        std::string name = (std::filesystem::temp_directory_path() / "linearXXXXXX").string();
        ASSERT_TRUE(mkdtemp(name.data()));
        m_folder = name;
    }
    void TearDown() override { std::filesystem::remove_all(m_folder); }

    [[nodiscard]] std::string GetPath(const std::string& name) const { return m_folder / name; }
    // The stream is a temporary and closes at the end of its statement, so the file is complete
    // when other programs get the path.
    std::string Write(const std::string& name, std::string_view bytes) const {
        std::ofstream(GetPath(name), std::ios::binary) << bytes;
        return GetPath(name);
    }
    [[nodiscard]] static std::string Read(const std::string& path) {
        std::ifstream file(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }
    bool Linearize(const std::string& from, const std::string& to, const std::string& password = {},
                   const PDProtection& protection = {}) {
        return LinearizeFile(BSE::ToUtf16(from), BSE::EncodeTextString(BSE::ToUtf16(password)),
                             BSE::ToUtf16(to), protection, &m_errors);
    }
    static int Execute(const std::string& command) {
        return WEXITSTATUS(std::system((command + " >/dev/null 2>&1").c_str()));
    }
    // Every call overwrites the same file, named "output" and thus distinct from output.pdf. The
    // exit status is ignored: a program that fails shows by the text that it leaves out. After a
    // pipe, the output of the last program is what is kept.
    [[nodiscard]] std::string GetOutput(const std::string& command) const {
        (void)std::system((command + " >" + GetPath("output") + " 2>/dev/null").c_str());
        return Read(GetPath("output"));
    }

    CErrorRecorder m_errors;

private:
    std::filesystem::path m_folder;
};

} // namespace

TEST_F(Linearizer, TellsReadersWhereEachPageIs) {
    const std::string plain = Write("plain.pdf", SpellDocument());
    const std::string text = GetOutput("pdftotext -layout " + plain + " -");
    ASSERT_NE(text.find("This is page 4"), text.npos);
    const std::string output = GetPath("output.pdf");
    // The same document with a plain table, with object streams, linearized already, and spelled
    // out without compression. All of them have to give the same text.
    for (const char* options :
         {"", "--object-streams=generate", "--linearize", "--compress-streams=n --qdf"}) {
        const std::string input = GetPath("input.pdf");
        ASSERT_EQ(Execute("qpdf " + std::string(options) + " --warning-exit-0 " + plain + ' ' + input), 0);
        ASSERT_TRUE(Linearize(input, output)) << options;
        EXPECT_EQ(GetOutput("qpdf --check-linearization " + output), output + ": no linearization errors\n")
            << options;
        EXPECT_EQ(Execute("qpdf --check " + output), 0) << options;
        EXPECT_EQ(GetOutput("python3 " KALVEX_TEST_DIR "/checkhints.py " + output), "") << options;
        EXPECT_EQ(GetOutput("pdftotext -layout " + output + " -"), text) << options;
        const std::string info = GetOutput("pdfinfo -dests " + output);
        EXPECT_NE(info.find("\"here\""), info.npos) << options;
        EXPECT_NE(GetOutput("pdfinfo " + output).find("A title of its own"), info.npos) << options;
    }
    // Object 0 is free, and some readers warn about references to it.
    ASSERT_TRUE(Linearize(plain, output));
    EXPECT_NE(Read(output).find("/lost [ null /XYZ 0 0 0 ]"), std::string::npos);
}

// Content spells them so, too.
TEST(LinearizerNames, KeepTheirNumberSigns) {
    // A name is decoded as a whole or not at all. If #42 in A##42C became B, the result A#BC would
    // read as an escape of its own; likewise A#2#41 would turn into A#2A. Decoding #23 would make
    // A#23zq the same as the other name A#zq.
    for (const auto& [written, kept] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"/A#42", "AB"},
             {"/A#23zq", "A#23zq"},
             {"/A#zq", "A#zq"},
             {"/A#2#41", "A#2#41"},
             {"/A##42C", "A##42C"},
         }) {
        PDArena arena;
        EXPECT_EQ(PDParser(written, 0, arena).ParseValue().GetText(), kept);
    }
}

// Palettes have them, and encrypted strings.
TEST(LinearizerStrings, KeepTheirLineEnds) {
    // Bare line ends stay as they are, though PDF lets readers take each as a single newline. A
    // backslash before a line end removes both, which joins d and e. \501 is 321 and keeps its
    // lower eight bits, 65 or A. In \18 the 8 is no octal digit, so it follows byte 1 as a letter.
    // The inner parentheses are balanced, apart from the escaped one.
    EXPECT_EQ(PDDecodeString("(a\rb\r\nc\nd\\\r\ne\\r\\501\\18(\\)))"), "a\rb\r\nc\nde\rA\0018())");
}

// A page with a UserUnit is larger.
TEST_F(Linearizer, LeavesInTheTreeWhatPagesDoNotInherit) {
    // Pages inherit Resources, MediaBox, CropBox and Rotate, but not UserUnit. Moved down to the
    // pages, it would scale them. The note can be reached through the node of the tree alone.
    const std::string input = SpellFile(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/UserUnit 2/Note 5 0 R>>",
         "<</Type/Page/Parent 2 0 R>>", "<</Type/Page/Parent 2 0 R>>", "(noted)"});
    ASSERT_TRUE(Linearize(Write("input.pdf", input), GetPath("output.pdf")));
    const std::string output = Read(GetPath("output.pdf"));
    EXPECT_GT(output.find("/UserUnit"), output.find("/Type /Pages"));
    EXPECT_EQ(output.find("/UserUnit"), output.rfind("/UserUnit"));
    EXPECT_NE(output.find("(noted)"), output.npos);
}

// Readers go by where an object stands, not by what it calls itself.
TEST_F(Linearizer, KeepsWhatIsOfAnotherTypeThanItSays) {
    // Object 4 calls itself Pages but has no Kids and stands where a page belongs. The resources,
    // the form and the font all claim to be pages, and would be lost or misplaced if their type
    // were believed.
    const std::string input = Write(
        "input.pdf",
        SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]>>",
                   "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]/Contents 5 0 R/Resources 6 0 R>>",
                   "<</Type/Pages/Parent 2 0 R/MediaBox[0 0 99 99]>>", SpellStream("", "/X Do"),
                   "<</Type/Page/XObject<</X 7 0 R>>/Font<</F 8 0 R>>>>",
                   SpellStream("/Type/Page/Subtype/Form/BBox[0 0 99 99]", "BT /F 12 Tf 9 9 Td (Hello) Tj ET"),
                   "<</Type/Page/Subtype/Type1/BaseFont/Helvetica>>"}));
    const std::string output = GetPath("output.pdf");
    ASSERT_TRUE(Linearize(input, output));
    // pdftotext ends each page with a form feed, so there are two pages, and the text is on the
    // first.
    EXPECT_EQ(GetOutput("pdftotext " + output + " -"), "Hello\n\n\f\f");
    EXPECT_NE(Read(output).find("/Helvetica"), std::string::npos);
}

TEST_F(Linearizer, ShowsTheFirstPageBeforeTheOthersArrive) {
    const std::string output = GetPath("output.pdf");
    // With UseOutlines a reader shows the outlines on opening, so they belong to what has to
    // arrive first.
    for (const char* mode : {"", "/PageMode/UseOutlines"}) {
        ASSERT_TRUE(Linearize(Write("input.pdf", SpellDocument(mode)), output));
        std::string bytes = Read(output);
        std::smatch end;
        ASSERT_TRUE(std::regex_search(bytes, end, std::regex("/E ([0-9]+)")));
        const std::string picture = GetOutput("pdftoppm -r 50 -f 1 -l 1 " + output);
        // If pdftoppm failed, it would leave an empty text, and two of those would agree below.
        ASSERT_GT(picture.size(), 1000u);
        // /E in the first dictionary is the offset where the first page ends, with all that it
        // needs.
        const std::size_t first = std::stoul(end[1]);
        // From the tree of pages back to the "obj" of its header, and five bytes more for a number
        // of two digits, a blank, the 0 and another blank.
        const std::size_t tree = bytes.rfind("obj", bytes.find("/Type /Pages")) - 5;
        ASSERT_LT(first, tree);
        // Blanks of the same length stand for what hasn't arrived yet, so later offsets stay
        // right. The tree itself remains, and so does what follows it.
        bytes.replace(first, tree - first, tree - first, ' ');
        Write("output.pdf", bytes);
        EXPECT_EQ(GetOutput("pdftoppm -r 50 -f 1 -l 1 " + output), picture) << mode;
    }
}

// What opens without a password stays as protected as it was; a password given is the permission to take the
// protection off.
TEST_F(Linearizer, KeepsOrLiftsTheProtectionOfItsInput) {
    struct Case {
        const char* options;
        const char* method;
    };
    // The key length and options for qpdf, and what it reports about the result, which shows that
    // the output has the very method of the input and no other.
    const Case cases[] = {
        {"40", "R = 2"},
        {"128 --use-aes=n --modify=none", "R = 3"},
        {"128 --use-aes=n --force-V4", "stream encryption method: RC4"},
        {"128 --use-aes=y --cleartext-metadata", "stream encryption method: AESv2"},
        {"256 --force-R5", "R = 5"},
        {"256 --print=none", "R = 6"},
    };
    const std::string plain = Write("plain.pdf", SpellDocument());
    const std::string text = GetOutput("pdftotext " + plain + " -");
    const std::string input = GetPath("input.pdf");
    const std::string output = GetPath("output.pdf");
    // The quotes keep an empty user password as an argument of its own. The owner password is the
    // same in every case.
    const auto encrypt = [&](const std::string& user, const std::string& options) {
        return Execute("qpdf --warning-exit-0 --allow-weak-crypto --object-streams=generate --encrypt '" +
                       user + "' owner " + options + " -- " + plain + ' ' + input) == 0;
    };
    for (const auto& [options, method] : cases) {
        ASSERT_TRUE(encrypt("", options));
        ASSERT_TRUE(Linearize(input, output)) << options;
        EXPECT_EQ(GetOutput("pdftotext " + output + " -"), text) << options;
        // The owner password has to work still, although the caller never gave it.
        EXPECT_EQ(GetOutput("pdftotext -opw owner " + output + " -"), text) << options;
        const std::string state = GetOutput("qpdf --show-encryption " + output);
        EXPECT_NE(state.find(method), state.npos) << options << state;
        EXPECT_EQ(Execute("qpdf --check-linearization " + output), 0) << options;
        // The seven bytes skipped are "/ID [ <". What follows is 32 hexadecimal digits, the three
        // characters "> <" and 32 digits more, so the second half begins at 35.
        const auto getId = [&](const std::string& path) {
            const std::string trailer = GetOutput("qpdf --show-object=trailer " + path);
            return trailer.substr(trailer.find("/ID [ <") + 7, 2 * 32 + 3);
        };
        EXPECT_EQ(getId(output).substr(0, 32), getId(input).substr(0, 32)) << "the keys depend on it";
        EXPECT_NE(getId(output).substr(35), getId(input).substr(35)) << "this is another file";

        // Now the file doesn't open without a password, and either of the two lifts the
        // protection.
        ASSERT_TRUE(encrypt("user", options));
        for (const char* password : {"user", "owner"}) {
            ASSERT_TRUE(Linearize(input, output, password)) << options;
            EXPECT_EQ(GetOutput("qpdf --show-encryption " + output), "File is not encrypted\n") << options;
            EXPECT_EQ(GetOutput("pdftotext " + output + " -"), text) << options;
            EXPECT_NE(GetOutput("pdfinfo " + output).find("A title of its own"), text.npos) << options;
        }
        m_errors.ClearRecord();
        EXPECT_FALSE(Linearize(input, output, "third")) << options;
        EXPECT_EQ(m_errors.GetLastCode(), PDF_E_PASSWORD) << options;
    }
}

TEST_F(Linearizer, ProtectsItsOutputAsAsked) {
    const std::string input = Write("input.pdf", SpellDocument());
    const std::string text = GetOutput("pdftotext " + input + " -");
    const std::string output = GetPath("output.pdf");
    const std::string chinese = "\xE4\xB8\xAD\xE6\x96\x87";
    struct Case {
        int keyBits;
        std::string user;
        std::string owner;
        std::int32_t permissions;
    };
    // The second password has a letter beyond ASCII, the third is one that only 256 bits can have.
    // The last two let anybody open the file and limit what may be done with it; even without any
    // password the output is encrypted.
    const Case cases[] = {
        {40, "user", "owner", -1}, {128, "p\xC3\xA4ss", "", -1}, {256, chinese, "owner", -1},
        {128, "", "owner", -3904}, {128, "", "", -3904},
    };
    for (const auto& [keyBits, user, owner, permissions] : cases) {
        const auto encode = [](const std::string& password) {
            return BSE::EncodeTextString(BSE::ToUtf16(password));
        };
        ASSERT_TRUE(Linearize(input, output, "", {encode(user), encode(owner), permissions, keyBits}));
        EXPECT_NE(GetOutput("qpdf --show-encryption --password='" + user + "' " + output).find("P = "),
                  std::string::npos)
            << keyBits;
        // Decrypted by qpdf first, because pdftotext would have to be told the password in another
        // way.
        EXPECT_EQ(GetOutput("qpdf --password='" + user + "' --decrypt " + output + " - | pdftotext - -"),
                  text)
            << keyBits;
        EXPECT_EQ(Execute("qpdf --check-linearization --password='" + user + "' " + output), 0) << keyBits;
        // qpdf exits with 2 on errors, and a wrong password is one.
        EXPECT_EQ(Execute("qpdf --check --password=third " + output), 2) << keyBits;
    }
    // Up to 128 bits passwords are in PDFDocEncoding. One that isn't must not become an empty one.
    EXPECT_FALSE(Linearize(input, output, "", {BSE::EncodeTextString(BSE::ToUtf16(chinese)), "", -1, 128}));
}

TEST_F(Linearizer, LosesNothingWhenItFails) {
    const std::string input = Write("input.pdf", SpellDocument());
    const std::string output = Write("output.pdf", "precious");
    struct Case {
        std::string from;
        std::string to;
        std::uint32_t code;
    };
    // Every case leaves the files that exist as they were, even when the output is the input
    // itself. /dev/full can be opened but fails on writing, so its error comes later than that of
    // a folder that doesn't exist. A document without pages is refused without an error code.
    const Case cases[] = {
        {GetPath("missing.pdf"), output, PDF_E_FILEOPEN},
        {Write("text.pdf", "no PDF file"), output, PDF_E_FILEOPEN},
        {input, input, PDF_E_FILECREATE},
        {input, GetPath("missing/output.pdf"), PDF_E_FILECREATE},
        {input, "/dev/full", PDF_E_LINEARIZATION},
        {Write("empty.pdf", SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"})),
         output, 0},
    };
    for (const auto& [from, to, code] : cases) {
        m_errors.ClearRecord();
        EXPECT_FALSE(Linearize(from, to)) << from << ' ' << to;
        EXPECT_EQ(m_errors.GetLastCode(), code) << from << ' ' << to;
    }
    // The parser stands behind the last byte.
    EXPECT_FALSE(Linearize(Write("cut.pdf", "%PDF-1.4\n1 0 obj\n[("), output));
    // The input was also named as an output above, so it is compared as well.
    EXPECT_EQ(Read(input), SpellDocument());
    EXPECT_EQ(Read(output), "precious");
}

// It goes through temporary files, be it copied as it stands, encrypted or decrypted.
TEST_F(Linearizer, CopiesWhatIsTooLargeForTheMemory) {
    // 33 MB of noise, twice in the document. The generator starts from its default seed, so the
    // bytes are the same in each run.
    std::string data(std::size_t{33} << 20, '\0');
    std::generate(data.begin(), data.end(), std::minstd_rand());
    const std::string image = SpellStream("/Type/XObject/Subtype/Image/Filter/DCTDecode", data);
    const std::string input =
        Write("input.pdf", SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                                      "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<</XObject"
                                      "<</A 4 0 R/B 5 0 R>>>>>>",
                                      image, image}));
    // Three ways through the temporary files: encrypted on the way out, decrypted on the way in,
    // and copied as it stands. The second needs the output of the first.
    ASSERT_TRUE(Linearize(input, GetPath("locked.pdf"), "", {"", "owner", -1, 128}));
    ASSERT_TRUE(Linearize(GetPath("locked.pdf"), GetPath("unlocked.pdf"), "owner"));
    ASSERT_TRUE(Linearize(input, GetPath("copied.pdf")));
    EXPECT_EQ(Read(GetPath("locked.pdf")).find(data.substr(0, 100)), data.npos);
    for (const char* name : {"unlocked.pdf", "copied.pdf"}) {
        const std::string output = Read(GetPath(name));
        const std::size_t first = output.find(data);
        EXPECT_NE(first, output.npos) << name;
        // The search goes on behind the first image, so that it can't count twice.
        EXPECT_NE(output.find(data, first + data.size()), output.npos) << name;
        EXPECT_EQ(Execute("qpdf --check-linearization " + GetPath(name)), 0) << name;
    }
}

// Files as they are found: whatever can be read of them is kept.
TEST_F(Linearizer, KeepsThePagesOfDamagedFiles) {
    const std::string whole = SpellDocument();
    // Changes the first match, and reports a piece that SpellDocument no longer has, as the damage
    // would silently be none.
    const auto replace = [&](std::string_view from, std::string_view to) {
        std::string text = whole;
        const std::size_t at = text.find(from);
        EXPECT_NE(at, text.npos) << from;
        return text.replace(at, from.size(), to);
    };
    // Nothing but these streams tells where their objects are.
    ASSERT_EQ(Execute("qpdf --warning-exit-0 --object-streams=generate --encrypt '' owner 256 -- " +
                      Write("whole.pdf", whole) + ' ' + GetPath("packed.pdf")),
              0);
    const std::string packed = Read(GetPath("packed.pdf"));
    // Object 2, the tree of pages, is renamed to 40, and two object streams follow that each hold
    // another object 2: 41 an older tree with one page, 42 the whole one. The later has to win.
    // The renamed text is a byte longer than `whole`, so the cut also drops the last byte before
    // the table, and the next piece begins with a line end again.
    const std::string updated =
        replace("\n2 0 obj", "\n40 0 obj").substr(0, whole.find("xref\n")) + "\n41 0 obj\n" +
        SpellStream("/Type/ObjStm/N 1/First 4", "2 0 <</Type/Pages/Count 1/Kids[5 0 R]>>") +
        "\nendobj\n42 0 obj\n" +
        SpellStream("/Type/ObjStm/N 1/First 4",
                    "2 0 <</Type/Pages/Count 4/Kids[3 0 R 4 0 R]/Resources 17 0 R/MediaBox[0 0 300 200]>>") +
        "\nendobj\n";
    const std::string oldTree = "\n2 0 obj\n<</Type/Pages/Count 1/Kids[5 0 R]>>\nendobj";
    const std::string oldPackedTree =
        "\n41 0 obj\n" + SpellStream("/Type/ObjStm/N 1/First 4", "2 0 <</Type/Pages/Count 1/Kids[5 0 R]>>") +
        "\nendobj";
    // A plain object 2 in front of both streams. It is the oldest of the three, though it is the
    // easiest to find.
    const std::string replacing = std::string(updated).insert(updated.find("\n3 0 obj"), oldTree);
    // The attached file brings its own objects 1 and 2 and its own table, which say nothing about
    // the document around it.
    const std::string attached =
        "43 0 obj\n" + SpellStream("/Type/EmbeddedFile", SpellFile({"1", "2"})) + "\nendobj\n";
    const std::string section = "43 0 obj\n" + SpellStream("/Type/XRef/Root 1 0 R", "") + "\nendobj\n";
    // Adds an update whose table has the given rows. No section begins at byte 17, so the way to
    // older ones is lost.
    const auto list = [](const std::string& text, const std::string& rows) {
        return text + "xref\n" + rows + "trailer\n<</Root 1 0 R/Prev 17>>\n";
    };
    // Number, start and filter of this object stream stand in objects 42 to 44 behind it, so they
    // have to be known before it can be unpacked. The data is hexadecimal, which /AHx in object 44
    // says.
    const auto pack = [&](const std::string& filter) {
        std::string digits;
        for (const char byte : std::string_view("2 0 <</Type/Pages/Count 4/Kids[3 0 R 4 0 R]/Resources 17 0 R"
                                                "/MediaBox[0 0 300 200]>>")) {
            // The upper half of the byte comes first: the digit 2 is 0x32 and becomes "32".
            digits += "0123456789ABCDEF"[byte >> 4];
            digits += "0123456789ABCDEF"[byte & 15];
        }
        return replace("\n2 0 obj", "\n40 0 obj").substr(0, whole.find("xref\n")) + "\n41 0 obj\n" +
               SpellStream("/Type/ObjStm/N 42 0 R/First 43 0 R/Filter " + filter, digits) +
               "\nendobj\n42 0 obj\n1\nendobj\n43 0 obj\n4\nendobj\n44 0 obj\n/AHx\nendobj\n";
    };
    // A row has 20 bytes, so this is where the last one begins. The first case cuts from 11 rows
    // before it to its end: 12 of 23 rows are gone, and those of objects 0 to 10 remain.
    const std::size_t lastRow = whole.find("trailer") - 20;
    // Adds an update with an empty table, which depends on the section that `previous` names. It
    // begins right behind `text`, so the size of that is its offset.
    const auto refer = [](const std::string& text, const std::string& previous) {
        return text + "xref\n0 0\ntrailer\n<</Size 24/Root 1 0 R/Prev " + previous + ">>\nstartxref\n" +
               std::to_string(text.size()) + "\n%%EOF\n";
    };
    std::string freed = replace("/Root 1 0 R", "/Prev 17/Root 1 0 R");
    // "xref\n0 23\n" has 10 bytes and each row 20, with the n or f at byte 17 of a row, behind ten
    // digits, five digits and their blanks. This is the row of object 2.
    freed[freed.find("xref\n0 23\n") + 10 + 2 * 20 + 17] = 'f';
    // An update that gives up all 40 objects and has no usable older section. Its trailer copies
    // /Root from the old one; the search for the R that ends the reference starts behind "/Root ",
    // so as not to stop at the name. /Encrypt isn't copied and stands in the older trailer alone.
    std::string lockedAndFreed = packed + "xref\n0 40\n";
    for (int i = 0; i < 40; ++i) lockedAndFreed += "0000000000 00001 f \n";
    const std::size_t root = packed.find("/Root ");
    lockedAndFreed += "trailer\n<</Size 40/Prev 17" +
                      packed.substr(root, packed.find('R', root + 6) + 1 - root) + ">>\nstartxref\n" +
                      std::to_string(packed.size()) + "\n%%EOF\n";
    // The length now reaches far beyond the stream, and the first "endstream", which belongs to
    // the same object, is missing. Neither can tell where the data ends.
    std::string endless = replace("<</Length 2", "<</Length 99");
    endless.erase(endless.find("endstream"), 9);
    // Every case has to give the text of the whole document and a file that qpdf accepts. Most
    // leave it open where an object is or which version of it counts. When the table starts at 1,
    // for instance, each row speaks for the wrong object: that of the tree, 2, is taken for 3.
    // Other cases lead in circles, such as a length stored in the stream that it measures.
    const std::pair<const char*, std::string> cases[] = {
        {"fewer rows than announced", whole.substr(0, lastRow - 11 * 20) + whole.substr(lastRow + 20)},
        {"an older section named by a reference",
         refer(whole + "23 0 obj\n" + std::to_string(whole.find("xref\n")) + "\nendobj\n", "23 0 R")},
        {"an older section that isn't there", refer(whole, "17")},
        {"an older section that isn't there, and a page that nobody has",
         refer(replace("Kids[3 0 R", "Kids[99 0 R 3 0 R"), "17")},
        {"an older section that isn't there, and leftovers behind the end",
         replace("/Root 1 0 R", "/Prev 17/Root 1 0 R") +
             "2 0 obj\n<</Type/Pages/Kids[5 0 R]/Count 1>>\nendobj\n"},
        {"an older section that isn't there, and the tree of pages given up", freed},
        {"the same of an encrypted file", lockedAndFreed},
        {"null in place of what is inherited",
         replace("/Annots[13 0 R 99 0 R]", "/Resources null/MediaBox null/Kids null")},
        {"a stream without an end", endless},
        {"unclosed parentheses", replace("/here[5 0 R/Fit]", "/here[" + std::string(40'000, '(') + ']')},
        {"encrypted object streams without cross-references", packed.substr(0, packed.rfind("startxref"))},
        {"an object stream that replaces an older one", updated},
        {"an object stream that replaces a plain object", replacing},
        {"the same, and an update whose older section isn't there",
         list(replacing, "1 1\n0000000000 00000 n \n")},
        {"the same in a hybrid file", list(replacing, "1 2\n0000000000 00000 n \n0000000000 65535 f \n")},
        {"the same, and the table of an attached file", replacing + attached},
        {"the same, and a cross-reference stream behind a table",
         list(replacing, "2 1\n0000000000 00000 n \n") + section},
        {"an object stream that was left behind", replace("\nxref\n", oldPackedTree + "\nxref\n")},
        {"the same, and fewer rows announced", replace("\nxref\n0 23", oldPackedTree + "\nxref\n0 2")},
        {"the same, and a trailer without a table",
         replace("\nxref\n", oldPackedTree + "\nxref\n") + "trailer\n<</Root 1 0 R>>\n"},
        {"a plain object that replaces one of an object stream",
         replace("\n2 0 obj", oldPackedTree + "\n2 0 obj")
             .substr(0, whole.find("xref\n") + oldPackedTree.size())},
        {"an object stream described in other objects", pack("[44 0 R]")},
        {"rubbish in front", std::string(600, 'x') + whole},
        {"moved by an editor", replace("%PDF-1.7\n", "%PDF-1.7\r\n%more\r\n")},
        {"no cross-references", whole.substr(0, whole.find("xref\n"))},
        {"an attached document, encrypted by its trailer, and no cross-references",
         whole.substr(0, whole.find("xref\n")) + "23 0 obj\n" +
             SpellStream("/Type/EmbeddedFile", SpellFile({"1", "2", "3", "4"}, "/Encrypt 4 0 R")) +
             "\nendobj\n"},
        {"a length that leads back to itself", replace("<</Length ", "<</Length 9 0 R/Old ")},
        {"a length too short", replace("<</Length 2", "<</Length 1")},
        {"a length too long", replace("<</Length 2", "<</Length 72")},
        {"a tree that leads back to itself", replace("Kids[3 0 R", "Kids[2 0 R 3 0 R")},
        {"a catalog among the pages", replace("Kids[3 0 R", "Kids[1 0 R 3 0 R")},
        {"a wrong count", replace("/Count 4", "/Count 2")},
        {"a page without a type", replace("/Type/Page/", "/")},
        {"tabs and signs", replace("[0 0 300 200]", "[0\t+0\t300\t200]")},
        {"a table that starts one too high", replace("xref\n0 23", "xref\n1 23")},
    };
    const std::string text = GetOutput("pdftotext " + Write("whole.pdf", whole) + " -");
    for (const auto& [damage, bytes] : cases) {
        ASSERT_TRUE(Linearize(Write("input.pdf", bytes), GetPath("output.pdf"))) << damage;
        EXPECT_EQ(GetOutput("pdftotext " + GetPath("output.pdf") + " -"), text) << damage;
        EXPECT_EQ(Execute("qpdf --check " + GetPath("output.pdf")), 0) << damage;
    }

    // Nobody would hear of the pages that are missing.
    const auto cutPacked = [&] {
        // The second branch of the tree, object 4, exists in this object stream alone. The header
        // "4 0 19 90 " has 10 bytes and puts object 4 at 0 and 19 at 90, but the data ends in the
        // middle of the first.
        std::string text = replace("\n4 0 obj", "\n40 0 obj").substr(0, whole.find("xref\n"));
        return text + "\n41 0 obj\n" + SpellStream("/Type/ObjStm/N 2/First 10", "4 0 19 90 <</Type/Pages") +
               "\nendobj\n";
    };
    ASSERT_EQ(Execute("qpdf --encrypt '' owner 256 -- " + GetPath("whole.pdf") + ' ' + GetPath("locked.pdf")),
              0);
    const std::string locked = Read(GetPath("locked.pdf"));
    // Here pages or their contents can't be recovered, and the call has to fail instead of writing
    // a shorter document. In the fifth case the replacement is as long as the original, so the
    // offset from `whole` still cuts before object 8. Kids still names 8, so a new object with
    // that number would pass for the page.
    const std::pair<const char*, std::string> lost[] = {
        {"an encrypted file without its trailer", locked.substr(0, locked.rfind("trailer"))},
        {"a lost filter", pack("99 0 R")},
        {"an object stream that ends too early", cutPacked()},
        {"a file that ends before its last pages", whole.substr(0, whole.find("\n7 0 obj"))},
        {"one whose last page has the number of a new object",
         replace("/Resources 17 0 R", "/Resources<<>>   ").substr(0, whole.find("\n8 0 obj"))},
        {"a file that ends before what its last page shows", whole.substr(0, whole.find("\n12 0 obj"))},
        {"the same, and a list of that",
         replace("/Contents 12 0 R", "/Contents 30 0 R").substr(0, whole.find("\n12 0 obj")) +
             "\n30 0 obj\n[11 0 R 12 0 R]\nendobj\n"},
        {"a page that isn't where its row says", replace("\n7 0 obj", "\n7 0 xxx")},
        {"the same, and no section that has the row", refer(replace("\n7 0 obj", "\n7 0 xxx"), "17")},
    };
    for (const auto& [damage, bytes] : lost)
        EXPECT_FALSE(Linearize(Write("input.pdf", bytes), GetPath("output.pdf"))) << damage;

    const std::string titled = replace("/Info 21 0 R", "/Info<</Title(Plain)>>");
    ASSERT_TRUE(Linearize(Write("input.pdf", titled), GetPath("output.pdf")));
    EXPECT_NE(GetOutput("pdfinfo " + GetPath("output.pdf")).find("Plain"), titled.npos)
        << "an information dictionary in the trailer itself";

    for (const char* place : {"/Info 21 0 R", "/PieceInfo<</Info 21 0 R>>"}) {
        ASSERT_TRUE(Linearize(Write("input.pdf", SpellDocument(place)), GetPath("output.pdf")));
        EXPECT_NE(GetOutput("pdfinfo " + GetPath("output.pdf")).find("A title of its own"), titled.npos)
            << "an information dictionary that the catalog names, too";
    }

    // The offset of the old table, which the update names as its older section. The objects are
    // all found, but the newest trailer has no /Info, and that decides.
    const std::size_t start = whole.rfind("startxref\n") + 10;
    const std::string untitled = whole + "xref\n0 0\ntrailer\n<</Size 23/Root 1 0 R/Prev " +
                                 whole.substr(start, whole.find('\n', start) - start) + ">>\nstartxref\n" +
                                 std::to_string(whole.size()) + "\n%%EOF\n";
    ASSERT_TRUE(Linearize(Write("input.pdf", untitled), GetPath("output.pdf")));
    EXPECT_EQ(GetOutput("pdfinfo " + GetPath("output.pdf")).find("A title of its own"), titled.npos)
        << "removed by an update";
}

// Nothing tells where the objects of such an update are, and the last one isn't whole.
TEST_F(Linearizer, TakesWhatACutUpdateHasWhole) {
    const std::string whole = SpellDocument();
    const auto replace = [&](std::string_view from, std::string_view to) {
        return std::string(whole).replace(whole.find(from), from.size(), to);
    };
    // The added stream of 5000 blanks moves the old startxref far away from the end, where readers
    // look for it. The objects behind it stand in no table.
    const auto update = [](const std::string& text, const std::string& objects) {
        return text + "60 0 obj\n" + SpellStream("", std::string(5000, ' ')) + "\nendobj\n" + objects;
    };
    const std::string tree =
        "<</Type/Pages/Count 4/Kids[3 0 R 4 0 R]/Resources 17 0 R/MediaBox[0 0 300 200]>>";
    const auto packOne = [](int number, const std::string& value) {
        // The number of the object and its offset 0, such as "19 0 ". The size of this header is
        // where the value begins, here 5.
        const std::string start = std::to_string(number) + " 0 ";
        return "61 0 obj\n" +
               SpellStream("/Type/ObjStm/N 1/First " + std::to_string(start.size()), start + value) +
               "\nendobj\n";
    };
    // The document with one object packed, and a cross-reference stream that tells of it.
    const auto spellPacked = [&](int packedNumber, const std::string& value) {
        // The plain object gets the unused number 40, and the packed one takes its place in stream
        // 61.
        std::string text = replace('\n' + std::to_string(packedNumber) + " 0 obj", "\n40 0 obj");
        text = text.substr(0, text.find("xref\n")) + packOne(packedNumber, value);
        std::string rows;
        // Rows of 1, 2 and 1 bytes, as /W says. The packed object has type 2, its stream 61 and
        // the index 0. Others have type 1 and their offset, which two bytes hold as long as the
        // text stays below 64 KB. For a number that isn't found, npos + 1 is 0, and the row says
        // that it is free.
        for (int number = 1; number <= 61; ++number) {
            const std::size_t at = text.find('\n' + std::to_string(number) + " 0 obj") + 1;
            rows += number == packedNumber
                        ? std::string({2, 0, 61, 0})
                        : std::string({at > 0, static_cast<char>(at >> 8), static_cast<char>(at), 0});
        }
        return text + "62 0 obj\n" + SpellStream("/Type/XRef/Size 63/Index[1 61]/W[1 2 1]/Root 1 0 R", rows) +
               "\nendobj\nstartxref\n" + std::to_string(text.size()) + "\n%%EOF\n";
    };
    const std::string font = "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>";
    // The new drawing is as long as the old one, so the offsets stay right. Then row 20, that of
    // the drawing, is marked as free: GONE would show if a search for objects brought it back.
    std::string deleted = replace("1 0 0 rg 100 20 50 50 re f", "BT /F1 9 Tf (GONE) Tj ET  ");
    deleted[deleted.find("xref\n0 23\n") + 10 + 20 * 20 + 17] = 'f';
    std::string withoutFont = whole;
    withoutFont[withoutFont.find("xref\n0 23\n") + 10 + 19 * 20 + 17] = 'f';
    const std::string text = GetOutput("pdftotext " + Write("whole.pdf", whole) + " -");
    // What the update has whole counts, and what is cut off leaves the older version in force. The
    // old trees name fewer pages, or the cut ones would, so a wrong choice shows in the text.
    // Replaced Kids are filled up with blanks to keep the offsets.
    const std::pair<const char*, std::string> cases[] = {
        {"a newer tree of pages", update(replace("Kids[3 0 R 4 0 R]", "Kids[4 0 R      ]"),
                                         "2 0 obj\n" + tree + "\nendobj\nxref\n2 1\n00000")},
        {"the same, packed", update(replace("Kids[3 0 R 4 0 R]", "Kids[4 0 R      ]"), packOne(2, tree))},
        {"a deleted object's number for a packed one", update(withoutFont, packOne(19, font))},
        {"half an object", update(whole, "2 0 obj\n<</Type/Pages/Count 1/Kids[4 0 R")},
        {"half an object that was packed",
         update(spellPacked(2, tree), "2 0 obj\n<</Type/Pages/Count 1/Kids[4 0 R")},
        {"half an object stream",
         update(whole,
                "62 0 obj\n<</Type/ObjStm/N 1/First 4/Length 99>>stream\n2 0 <</Type/Pages/Kids[4 0 R]>>")},
        {"half an attached document",
         update(whole, "62 0 obj\n<</Type/EmbeddedFile/Length 9999>>stream\n%PDF-1.7\n"
                       "2 0 obj\n<</Type/Pages/Kids[5 0 R]>>\nendobj\n")},
        {"nothing for a drawing that was deleted before", update(deleted, "xref\n0 1\n00000")},
    };
    for (const auto& [content, bytes] : cases) {
        ASSERT_TRUE(Linearize(Write("input.pdf", bytes), GetPath("output.pdf"))) << content;
        EXPECT_EQ(GetOutput("pdftotext " + GetPath("output.pdf") + " -"), text) << content;
        EXPECT_EQ(Execute("qpdf --check " + GetPath("output.pdf")), 0) << content;
    }

    // What an encrypted file has packed can't be read while the objects are looked for, but later.
    ASSERT_EQ(Execute("qpdf --warning-exit-0 --object-streams=preserve --encrypt '' owner 256 -- " +
                      Write("input.pdf", spellPacked(19, font)) + ' ' + GetPath("packed.pdf")),
              0);
    // An older object in front of the file, under each number in turn, shifts all offsets, so the
    // objects have to be searched for. When the number is 19, the font that is packed and
    // encrypted has to win over this plain 0, although it can't be read until later.
    for (int number = 1; number < 30; ++number) {
        const std::string older = std::to_string(number) + " 0 obj 0 endobj\n";
        Write("input.pdf", update(older + Read(GetPath("packed.pdf")), ""));
        ASSERT_TRUE(Linearize(GetPath("input.pdf"), GetPath("output.pdf"))) << number;
        EXPECT_EQ(GetOutput("pdftotext " + GetPath("output.pdf") + " -"), text) << number;
    }
}

// Each version ends with a cross-reference stream of which only the dictionary can be read.
TEST_F(Linearizer, ShowsTheNewestVersionWithoutCrossReferences) {
    const auto number = [](int object, const std::string& value) {
        return std::to_string(object) + " 0 obj\n" + value + "\nendobj\n";
    };
    const auto page = [](int contents) {
        return "<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Resources<</Font<</F 5 0 R>>>>/Contents " +
               std::to_string(contents) + " 0 R>>";
    };
    const auto text = [](const std::string& word) {
        return SpellStream("", "BT /F 20 Tf 20 150 Td (" + word + ") Tj ET");
    };
    const auto trailer = [](const std::string& entries) { return SpellStream("/Type/XRef" + entries, ""); };
    // The streams of the cross-references are empty, so the places of objects have to be found by
    // a search, while /Root and /Info come from these dictionaries.
    const std::string oldest =
        "%PDF-1.7\n" + number(1, "<</Type/Catalog/Pages 2 0 R>>") +
        number(2, "<</Type/Pages/Kids[3 0 R]/Count 1>>") + number(3, page(4)) + number(4, text("old")) +
        number(5, "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>") + number(6, "<</Title(Old)>>") +
        number(20, trailer("/Root 1 0 R/Info 6 0 R/ID[(a)(b)]"));
    // The update uses new numbers for everything, including its catalog. Both versions are
    // complete, and the last trailer alone tells which is meant.
    const std::string newest = oldest + number(7, text("new")) + number(8, "<</Title(New)>>") +
                               number(10, "<</Type/Catalog/Pages 11 0 R>>") +
                               number(11, "<</Type/Pages/Kids[12 0 R]/Count 1>>") + number(12, page(7)) +
                               number(21, trailer("/Root 10 0 R/Info 8 0 R/ID[(a)(c)]"));
    // An update keeps the first half of the ID, as (a) here. The trailer behind the end has (d),
    // so it belongs to another file and mustn't lead back to the old catalog.
    const std::pair<const char*, std::string> cases[] = {
        {"two versions", newest},
        {"what another file has left behind the end",
         newest + number(31, trailer("/Root 1 0 R/Info 6 0 R/ID[(d)(d)]"))},
    };
    for (const auto& [name, bytes] : cases) {
        ASSERT_TRUE(Linearize(Write("input.pdf", bytes), GetPath("output.pdf"))) << name;
        EXPECT_EQ(GetOutput("pdftotext " + GetPath("output.pdf") + " -"), "new\n\n\f") << name;
        EXPECT_NE(GetOutput("pdfinfo " + GetPath("output.pdf")).find("New"), std::string::npos) << name;
    }
}

// Each of the objects is small, and so is the file. Read one by one they would take gigabytes.
TEST_F(Linearizer, RefusesThousandsOfObjectsInOnePlace) {
    std::string places;
    std::string references;
    for (int number = 10; number < 3000; ++number) {
        // All 2990 objects, 10 to 2999, claim the offset 0 in the object stream, and the catalog
        // refers to each of them, so none can be left out.
        places += std::to_string(number) + " 0 ";
        references += std::to_string(number) + " 0 R ";
    }
    // The place they share holds an array of 5000 numbers. Read once for every object, that makes
    // nearly 15 million values from a file of a few dozen kilobytes.
    std::string numbers = "[";
    while (numbers.size() < 10'000) numbers += "1 ";
    const std::string input =
        "%PDF-1.7\n1 0 obj\n<</Type/Catalog/Pages 2 0 R/All[" + references +
        "]>>\nendobj\n2 0 obj\n<</Type/Pages/Count 1/Kids[3 0 R]>>\nendobj\n3 0 obj\n<</Type/Page>>\nendobj\n"
        "4 0 obj\n" +
        SpellStream("/Type/ObjStm/N 2990/First " + std::to_string(places.size()), places + numbers + ']') +
        "\nendobj\n";
    EXPECT_FALSE(Linearize(Write("input.pdf", input), GetPath("output.pdf")));
    EXPECT_EQ(m_errors.GetLastCode(), PDF_E_CORRUPT);
}

// What is missing here are spaces; it could be most of the document.
TEST_F(Linearizer, RefusesAnInputThatIsCutWhileItIsRead) {
    // Announces one byte more than the stream can give, like a file that got shorter after its
    // length was asked for.
    class CCutStream final : public BSE::CDelegateFilter {
    public:
        using CDelegateFilter::CDelegateFilter;
        std::int64_t GetLength() override { return CDelegateFilter::GetLength() + 1; }
    };
    // The blanks behind the document are all that gets lost below. What remains is a complete
    // file, so no damage to its objects gives the cut away.
    const std::string path = Write("input.pdf", SpellDocument() + std::string(100, ' '));
    const auto open = [&] {
        return BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16(path), BSE::FileMode::Read, nullptr);
    };
    const auto linearize = [&](const BSE::CByteStreamPtr& input) {
        return LinearizeStream(input, "", BSE::MakeObject<BSE::CMemoryStream>(), {}, &m_errors);
    };
    // The untouched file passes, so the refusals below are due to the cut.
    EXPECT_TRUE(linearize(open()));
    EXPECT_FALSE(linearize(BSE::MakeObject<CCutStream>(open())));
    // A large file has its new size before the time of the change.
    const auto cut = open();
    // The file is open before it shrinks, and the old time is put back afterwards. So the new size
    // is the one sign of the change.
    const auto time = std::filesystem::last_write_time(path);
    std::filesystem::resize_file(path, SpellDocument().size());
    std::filesystem::last_write_time(path, time);
    EXPECT_FALSE(linearize(cut));
}

// The caller can still write the document as it was, but not behind a part of this one.
TEST(LinearizerBuffer, WritesNothingWhenAPartGotLost) {
    PDBuffer body;
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    // Without this, the first write beyond the limit would end the process by a signal. Ignored,
    // the signal leaves an ordinary error of that write.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // The lower limit stands in for a full disk. The upper one stays as it was, since a process
    // without privileges couldn't raise it again.
    const rlimit small{100'000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // One byte more than a buffer keeps in memory.
    body.Append(std::string(PDBuffer::kMostInMemory + 1, 'x'));
    PDBuffer file;
    file.Append("%PDF-1.4");
    file.Append(body);
    // Limit and handler are restored before the first check, so that whatever comes next can write
    // files again.
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_TRUE(file.WriteTo(*BSE::MakeObject<BSE::CMemoryStream>())) << "a full disk loses nothing";
    const auto lost = BSE::MakeObject<BSE::CMemoryStream>(10);
    // The source has failed before it is appended, so its part is lost for good, unlike the text
    // above, which was still at hand.
    lost->SetFailed();
    file.Append(lost);
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    EXPECT_FALSE(file.WriteTo(*output));
    // The buffer remembers the loss and refuses before the first byte. The output is empty and
    // without an error, so the caller can use it for something else.
    EXPECT_EQ(output->GetLength(), 0);
    EXPECT_FALSE(output->HasFailed());
}
