/*
 * Checks what CFile writes: whole new files, updates appended to old ones, saves that fail, copies
 * between files and the rules about versions. Most tests write to memory and open the result
 * again, so writer and reader are checked against each other. Those about failing or refused
 * targets need real files, which CFolder keeps apart and removes. CErrorRecorder holds the
 * reported codes and has to be cleared where one recorder serves several steps.
 */
#include "pdf/core/file.h"

#include "base/errorcodes.h"
#include "base/streams/filestream.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sys/resource.h>

using namespace PDF;

namespace {

// A folder of its own for a test, gone afterwards.
class CFolder {
public:
    CFolder() {
        // An array and not a pointer to the literal, because mkdtemp writes the name it has chosen
        // over the X's.
        char name[] = "/tmp/pdffileXXXXXX";
        m_path = mkdtemp(name);
    }
    ~CFolder() { std::filesystem::remove_all(m_path); }
    [[nodiscard]] std::filesystem::path operator/(const char* name) const { return m_path / name; }

private:
    std::filesystem::path m_path;
};

// A file that can't be opened reads as an empty string.
std::string ReadFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

BSE::CByteStreamPtr OpenFile(const std::filesystem::path& path, BSE::FileMode mode) {
    return BSE::MakeObject<BSE::CFileStream>(path.u16string(), mode, nullptr);
}

// Fills a new file with more than any buffer holds.
bool WriteLargeFile(CFile& file) {
    const CIndirectPtr root = file.NewObject();
    const CIndirectPtr data = file.NewObject();
    root.AddEntry("Type", Make<CNameObject>("Catalog"));
    root.AddEntry("Data", data);
    // 1,048,576 bytes of plain data, more than ten times the file size that the test of failed
    // saves allows.
    data->Encode(MakeMemory(std::string(1 << 20, 'x')), "", {});
    file.SetRoot(root);
    // The result is kept and not returned at once, since the file must be closed even when storing
    // failed. Either step may be the one that meets the error.
    const bool isStored = root->Store();
    return file.Close() && isStored;
}

} // namespace

TEST(WrittenFiles, EndInTableAndTrailer) {
    const std::string text = ReadText(MakeFile([](CFile& file) {
        const CIndirectPtr root = file.NewObject();
        const CIndirectPtr unwritten = file.NewObject();
        const CIndirectPtr last = file.NewObject();
        root.AddEntry("Last", last);
        last->SetValueObject(Make<CIntegerObject>(7));
        return root;
    }));
    // The offsets follow from the text. The header takes 9 + 6 = 15 bytes, where object 3 begins.
    // It takes 17, so object 1 begins at 32, and that takes 33, so the table begins at 65. Object
    // 2 was never given a value and is free: entry 0 leads to it, and it leads back to 0.
    const std::string expected =
        "%PDF-1.4\n%\xE2\xE3\xCF\xD3\n3 0 obj\n7\nendobj\n1 0 obj\n<<\n/Last 3 0 R\n>>\nendobj\n"
        "xref\n0 4\n0000000002 65535 f\r\n0000000032 00000 n\r\n0000000000 00000 f\r\n"
        "0000000015 00000 n\r\ntrailer\n<<\n/Size 4\n/Root 1 0 R\n/ID [";
    // Compared up to the ID and then from its end, so the ID itself may be anything.
    EXPECT_EQ(text.substr(0, expected.size()), expected);
    EXPECT_TRUE(text.ends_with("]\n>>\nstartxref\n65\n%%EOF\n")) << text;
}

TEST(WrittenFiles, GrowByUpdates) {
    const CMemory memory = MakeMemory(SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "(old)", "(same)"}));
    const std::string original = ReadText(memory);
    // Skips the 10 characters of "startxref" and its line break. Taking 3 digits works as long as
    // the table of this small file begins between 100 and 999.
    const std::string previous = original.substr(original.find("startxref\n") + 10, 3);
    CFile file;
    // Opened for changes, which Close appends to the same memory.
    ASSERT_TRUE(file.Open(memory, true));
    file.GetObject(2).GetIndirect()->SetValueObject(Make<CStringObject>("new"));
    const CIndirectPtr added = file.NewObject();
    added->SetValueObject(Make<CStringObject>("added"));
    ASSERT_TRUE(added->Store());
    ASSERT_TRUE(file.Close());

    const std::string text = ReadText(memory);
    // An update must leave the earlier bytes as they were, since the offsets in the old table
    // still point into them.
    EXPECT_EQ(text.substr(0, original.size()), original);
    // The new table starts with a section for object 2 alone. Object 3 is unchanged and found
    // through Prev, so 2 and 4 can't share a section.
    EXPECT_NE(text.find("xref\n2 1\n", original.size()), std::string::npos) << text;
    EXPECT_NE(text.find("/Prev " + previous), std::string::npos);
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    EXPECT_EQ(file.GetObject(2).GetString().GetBytes(), "new");
    EXPECT_EQ(file.GetObject(3).GetString().GetBytes(), "same");
    EXPECT_EQ(file.GetObject(4).GetString().GetBytes(), "added");
}

TEST(WrittenFiles, KeepCrossReferenceStreams) {
    const CMemory memory = MakeMemory(SpellCompressedFile());
    CFile file;
    ASSERT_TRUE(file.Open(memory, true));
    EXPECT_TRUE(file.GetRoot()["Type"].IsName("Catalog"));
    file.GetRoot().AddEntry("Changed", Make<CBooleanObject>(true));
    ASSERT_TRUE(file.GetRoot().GetIndirect()->Store());
    ASSERT_TRUE(file.Close());
    const std::string text = ReadText(memory);
    // A file with cross-reference streams gets another one for its update, and no table with a
    // trailer.
    EXPECT_EQ(text.find("trailer"), std::string::npos);
    ASSERT_TRUE(file.Open(MakeMemory(text)));
    EXPECT_TRUE(file.GetRoot()["Changed"].GetBoolean());
    // Object 2 wasn't touched, so it is still read from where the first part of the file holds it.
    EXPECT_EQ(file.GetObject(2).GetString().GetBytes(), "compressed");
}

TEST(WrittenFiles, ReachTheirTargetWhenTheyWereSavedBefore) {
    const CMemory memory = MakeMemory("");
    CFile file;
    ASSERT_TRUE(file.Create(memory));
    const CIndirectPtr root = file.NewObject();
    root.AddEntry("Type", Make<CNameObject>("Catalog"));
    file.SetRoot(root);
    ASSERT_TRUE(root->Store());
    // Nothing changes between Save and Close, and Close must still leave a complete file in the
    // target.
    ASSERT_TRUE(file.Save());
    ASSERT_TRUE(file.Close());
    ASSERT_TRUE(file.Open(memory));
    EXPECT_TRUE(file.GetRoot()["Type"].IsName("Catalog"));
}

TEST(WrittenFiles, TellInTheCatalogWhatTheHeaderCouldNot) {
    const CMemory memory = MakeFile([](CFile& file) {
        const CIndirectPtr root = file.NewObject();
        root.AddEntry("Type", Make<CNameObject>("Catalog"));
        file.SetRoot(root);
        // The header goes out with the first stored object, so the version set afterwards can't go
        // there any more and has to come from the catalog.
        EXPECT_TRUE(file.NewObject()->Store()); // begins the file
        file.SetVersion(1, 6);
        return root;
    });
    CFile file;
    ASSERT_TRUE(file.Open(memory));
    EXPECT_EQ(file.GetFileVersion(), (CVersion::Number{1, 6}));
}

TEST(WrittenFiles, HoldLaterChangesOfStoredObjects) {
    const CMemory memory = MakeFile([](CFile& file) {
        const CIndirectPtr root = file.NewObject();
        const CIndirectPtr value = file.NewObject();
        root.AddEntry("Value", value);
        // Adding to an object that has no value yet makes it an array.
        value.Add(Make<CIntegerObject>(1));
        EXPECT_TRUE(root->Store());
        // The root, which refers to the value, is already stored. The second element must reach
        // the file all the same.
        value.Add(Make<CIntegerObject>(2));
        return root;
    });
    CFile file;
    ASSERT_TRUE(file.Open(memory));
    EXPECT_EQ(file.GetRoot()["Value"].GetSize(), 2);
}

TEST(FailedSaves, AreTold) {
    const CFolder folder;
    CErrorRecorder errors;
    CFile file(&errors);
    // A device without room gets the whole file at the end, a file grows with each object.
    ASSERT_TRUE(file.Create(OpenFile("/dev/full", BSE::FileMode::CreateWrite)));
    EXPECT_FALSE(WriteLargeFile(file));
    EXPECT_EQ(errors.GetLastCode(), PDF_E_FILECREATE);

    // The first failure left the same code, which would otherwise satisfy the check below.
    errors.ClearRecord();
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    // Writing past the size limit raises SIGXFSZ, which ends the process by default. Ignored, it
    // lets the write fail with an error that the file can report.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard limit stays, so that the old value can be set
    // again.
    const rlimit small{100'000, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    ASSERT_TRUE(file.Create(OpenFile(folder / "out.pdf", BSE::FileMode::CreateReadWrite)));
    EXPECT_FALSE(WriteLargeFile(file));
    // The limit and the handler hold for the whole process, so they are put back before the checks
    // and the tests that follow.
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(errors.GetLastCode(), PDF_E_FILECREATE);
    EXPECT_EQ(ReadFile(folder / "out.pdf").find("startxref"), std::string::npos);
}

TEST(FailedSaves, LeaveTheOpenInputWhole) {
    const CFolder folder;
    const std::string text = SpellFile({"<</Type/Catalog>>"});
    // The temporary stream is closed at the end of the statement, so the text is on disk before
    // the file is opened.
    std::ofstream(folder / "in.pdf", std::ios::binary) << text;
    CErrorRecorder errors;
    CFile input;
    CFile output(&errors);
    ASSERT_TRUE(input.Open(OpenFile(folder / "in.pdf", BSE::FileMode::Read)));
    // Creating would empty the file that the input still reads from, so it has to be refused
    // before the file is touched.
    EXPECT_FALSE(output.Create(OpenFile(folder / "in.pdf", BSE::FileMode::CreateReadWrite)));
    EXPECT_EQ(errors.GetLastCode(), PDF_E_FILECREATE);
    EXPECT_EQ(ReadFile(folder / "in.pdf"), text);
    EXPECT_TRUE(input.GetRoot().IsDictionary());
}

TEST(Linearization, StaysAwayWithAReport) {
    const CFolder folder;
    CErrorRecorder errors;
    CFile file(&errors);
    ASSERT_TRUE(file.Create(OpenFile(folder / "out.pdf", BSE::FileMode::CreateReadWrite)));
    file.SetLinearize(true);
    // The file is written without linearization: the save succeeds, and the report is the one sign
    // of it.
    EXPECT_TRUE(WriteLargeFile(file));
    EXPECT_EQ(errors.GetLastCode(), PDF_E_LINEARIZATION);
    ASSERT_TRUE(file.Open(OpenFile(folder / "out.pdf", BSE::FileMode::Read)));
    EXPECT_FALSE(std::filesystem::exists(folder / "out.pdf.tmp"));
}

// A source has to be registered before its objects can be mapped. The first request then makes the
// target object, later ones return the same, until the object is unmapped.
TEST(Copies, KnowEachObjectOnce) {
    CFile source;
    CFile target;
    ASSERT_TRUE(source.Open(MakeMemory(SpellFile({"<</Type/Catalog>>", "7"}))));
    ASSERT_TRUE(target.Create(BSE::MakeObject<BSE::CMemoryStream>()));
    EXPECT_FALSE(target.GetCopyMap().MapObject(&source, 2).object) << "not registered";
    target.GetCopyMap().AddSourceFile(source);
    const CCopyMap::Mapped first = target.GetCopyMap().MapObject(&source, 2);
    EXPECT_TRUE(first.isNew);
    EXPECT_FALSE(target.GetCopyMap().MapObject(&source, 2).isNew);
    EXPECT_EQ(target.GetCopyMap().FindMappedObject(&source, 2), first.object);
    target.GetCopyMap().UnmapObject(&source, source.GetObject(2));
    EXPECT_FALSE(target.GetCopyMap().FindMappedObject(&source, 2));
    source.Close();
    EXPECT_FALSE(target.GetCopyMap().FindMappedObject(&source, 2));
}

// Readers of early versions knew shorter strings.
TEST(Versions, OfOpenedFilesDecideWhatTheyMayHold) {
    // A version in the catalog counts over a lower one in the header, so the last case has no
    // warning.
    const struct {
        const char* header;
        std::string catalog;
        std::vector<std::uint32_t> codes;
    } cases[] = {
        {"%PDF-1.7", "", {}},
        {"%PDF-2.0", "", {}},
        {"%PDF-1.4", "", {PDF_W_STRINGLENGTH}},
        {"%PDF-1.4", "/Version/1.7", {}},
    };
    CErrorRecorder errors(BSE::ReportLevel::Warnings);
    // Reusing the file also shows that the version of one case doesn't carry over to the next.
    CFile file(&errors); // the same for all
    for (const auto& [header, catalog, codes] : cases) {
        const std::string text =
            SpellFile({"<</Type/Catalog/Pages 2 0 R" + catalog + ">>", '(' + std::string(70000, 'x') + ')'});
        errors.codes.clear();
        // Replaces the 8 characters of the header by as many others, which keeps the offsets in
        // the table right.
        ASSERT_TRUE(file.Open(MakeMemory(header + text.substr(8))));
        // Reading the object is what brings up the warning. The string still arrives whole.
        EXPECT_EQ(file.GetObject(2).GetString().GetLength(), 70000u);
        EXPECT_EQ(errors.codes, codes) << header << catalog;
        file.Close();
    }
}

TEST(Versions, CombineToWhatBothAllow) {
    // Two PDF/A versions give the higher part with the lower conformance: 2b and 3a make 3b. A
    // plain PDF version drops PDF/A, and an empty name leaves the other side as it is.
    const struct {
        const char* a;
        const char* b;
        const char* result;
    } cases[] = {{"pdfa-2b", "pdfa-3a", "pdfa-3b"}, {"pdfa-1b", "pdf1.5", "pdf1.5"},
                 {"pdfa-2u", "pdf1.7", "pdf1.7"},   {"", "pdfa-1a", "pdfa-1a"},
                 {"pdf1.3", "", "pdf1.3"},          {"pdfa-1a", "pdfa-1b", "pdfa-1b"}};
    for (const auto& c : cases) {
        CVersion version = CVersion::FromName(c.a);
        version.Combine(CVersion::FromName(c.b));
        EXPECT_EQ(version.GetName(), c.result) << c.a << " and " << c.b;
    }
    CVersion version;
    // Part 1 has no level U, so the version stays unset.
    version.SetPDFA(1, CVersion::Conformance::U);
    EXPECT_EQ(version.GetCode(), 0u);
    version.SetPDFA(1, CVersion::Conformance::B);
    // PDF/A-1 builds on PDF 1.4, so asking for 1.5 leaves a plain version.
    version.SetMinVersion(1, 5);
    EXPECT_EQ(version.GetName(), "pdf1.5");
}
