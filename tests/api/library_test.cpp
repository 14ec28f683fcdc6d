// The library as a whole: what it exports, and what it does when it is loaded.
#include <gtest/gtest.h>
#include <kalvex.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

namespace {

TEST(Library, ExportsWhatItsHeaderDeclaresAndNothingElse) {
    std::set<std::string> declared;
    std::ifstream header(KALVEX_TEST_DIR "/../../api/include/kalvex.h");
    for (std::string line; std::getline(header, line);) {
        if (!line.starts_with("KALVEX_API ")) continue;
        const std::string upToName = line.substr(0, line.find('('));
        declared.insert(upToName.substr(upToName.find_last_of(" *") + 1));
    }
    EXPECT_EQ(declared.size(), 116U);

    std::set<std::string> exported;
    const std::string list = testing::TempDir() + "kalvex-exports" + std::to_string(getpid());
    ASSERT_EQ(std::system(("nm -D --defined-only " KALVEX_BUILD_DIR "/libkalvex.so >" + list).c_str()), 0);
    std::ifstream symbols(list);
    for (std::string address, kind, name; symbols >> address >> kind >> name;) exported.insert(name);
    EXPECT_EQ(exported, declared);
    std::filesystem::remove(list);
}

TEST(Library, TellsItsVersionOnceInitialized) {
    EXPECT_STREQ(KalvexGetProductVersionA(), "");
    KalvexUnInitialize(); // one too many
    KalvexInitialize();
    EXPECT_STREQ(KalvexGetProductVersionA(), "4.9.25.1");
    EXPECT_EQ(std::u16string(KalvexGetProductVersionW()), u"4.9.25.1");
    KalvexUnInitialize();
    EXPECT_STREQ(KalvexGetProductVersionA(), "4.9.25.1");
}

TEST(Library, TracesFromTheMomentItIsLoaded) {
    const std::string trace = testing::TempDir() + "kalvex-trace" + std::to_string(getpid());
    const std::string command =
        "PDF_TRACE_OUTPUT=" + trace + " " KALVEX_BUILD_DIR "/optimize >/dev/null 2>&1";
    EXPECT_NE(std::system(command.c_str()), 0); // called without a document
    std::ifstream file(trace);
    std::string line;
    std::getline(file, line);
    EXPECT_EQ(line, "Time,Process,Thread,Severity,Product,Component,Message\r");
    std::getline(file, line);
    EXPECT_NE(line.find("Module initialized."), line.npos);
    std::filesystem::remove(trace);
}

} // namespace
