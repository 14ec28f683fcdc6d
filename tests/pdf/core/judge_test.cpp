// What other programs say of files that went through this library.
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

using namespace PDF;

namespace {

// True just for exit status 0. The command goes through the shell, so characters such as | need
// quotes in it.
bool Execute(const std::string& command) {
    return std::system((command + " > /dev/null 2>&1").c_str()) == 0;
}

class Judge : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp replaces the six X in place, so the name has to be a string that can be written
        // to.
        std::string name = (std::filesystem::temp_directory_path() / "judgeXXXXXX").string();
        ASSERT_TRUE(mkdtemp(name.data()));
        m_folder = name;
    }
    void TearDown() override { std::filesystem::remove_all(m_folder); }
    [[nodiscard]] std::string GetPath(const char* name) const { return m_folder / name; }

    const std::string m_tool = KALVEX_BUILD_DIR "/pdftool";
    // Members are initialized in the order of declaration, so this must stay below m_tool, which
    // it uses.
    const std::string m_compare = "python3 " KALVEX_TEST_DIR "/comparewithqpdf.py " + m_tool + " ";

private:
    std::filesystem::path m_folder;
};

} // namespace

TEST_F(Judge, ReadsTheSameObjectsBeforeAndAfterCopying) {
    // The list position is the object number. Object 9 holds 13, the length of the page content in
    // object 8; the data of object 7 is 9 characters of hexadecimal that decode to ASCII85 text.
    const std::string text = SpellFile({
        "<</Type/Catalog/Pages 2 0 R/Odd[4 0 R 5 0 R 6 0 R 7 0 R]>>",
        "<</Type/Pages/Count 1/Kids[3 0 R]>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Resources<<>>/Contents 8 0 R>>",
        "[(\\050\\\\\\r\\n\\t) <feff00e9> <00ff1> (\\377\\000) () <>]",
        "[-0.5 .25 +7 1152921504606846976 12345.5 0 null true false]",
        "<</A#20B#2F /#c3#a9 /Empty null/Nested<</A[[[]]]>>>>",
        "<</Length 9/Filter[/ASCIIHexDecode/ASCII85Decode]>>\nstream\n46457e3e>\nendstream",
        "<</Length 9 0 R>>\nstream\n0 0 m 9 9 l S\nendstream",
        "13",
    });
    const std::string original = GetPath("original.pdf");
    // The temporary stream closes at the end of the statement, so the file is complete before qpdf
    // reads it.
    std::ofstream(original, std::ios::binary) << text;
    const std::string packed = GetPath("packed.pdf");
    const std::string copy = GetPath("copy.pdf");
    ASSERT_TRUE(
        Execute("qpdf --object-streams=generate --encrypt user owner 256 -- " + original + " " + packed));
    // The copy is made with the user password, while the comparison opens the same packed file
    // with the owner password.
    ASSERT_TRUE(Execute(m_tool + " copy " + packed + " " + copy + " user"));
    EXPECT_TRUE(Execute("qpdf --check " + copy));
    EXPECT_TRUE(Execute(m_compare + original + " '" + packed + "|owner' " + copy));

    std::ofstream(copy, std::ios::binary) << "%PDF-1.4\nnothing";
    EXPECT_FALSE(Execute(m_tool + " dump " + copy)) << "a refusal must be told";
}
