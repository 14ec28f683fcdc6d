// The library as a whole: what it exports, and what it does when it is loaded.
#include <gtest/gtest.h>
#include <kalvex.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

namespace {

// The names that the lines of a file have before their first parenthesis.
void Collect(const std::string& path, const std::string& mark, const std::string& prefix,
             std::set<std::string>& names) {
    // An unreadable file adds no names, which then shows as a difference between the two sets.
    // Lines that start with '#' are passed over, so the preprocessor lines that define or test the
    // mark don't count as declarations.
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with('#') || line.find(mark) == line.npos) continue;
        const std::string upToName = line.substr(0, line.find('('));
        // The name is what follows the last space or asterisk before the parenthesis: `KALVEX_API
        // int* F(int a);` gives `F`. Without either, find_last_of returns npos, and adding 1 wraps
        // it to 0, so the whole text is taken.
        names.insert(prefix + upToName.substr(upToName.find_last_of(" *") + 1));
    }
}

TEST(Library, ExportsWhatItsBindingsDeclareAndNothingElse) {
    const std::string project = KALVEX_PROJECT_DIR "/";
    std::set<std::string> declared;
    Collect(project + "api/include/kalvex.h", "KALVEX_API ", "", declared);
    Collect(project + "api/include/kalvexor.h", "KALVEX_API ", "", declared);
#ifdef KALVEX_WITH_JAVA
    Collect(project + "examples/java/com/quandrel/zubo/Kalvex.java", " native ",
            "Java_com_quandrel_zubo_Kalvex_", declared);
#endif

    std::set<std::string> exported;
    // The process id keeps test processes that run at the same time from writing to the same list.
    const std::string list = testing::TempDir() + "kalvex-exports" + std::to_string(getpid());
    ASSERT_EQ(std::system(("nm -D --defined-only " KALVEX_BUILD_DIR "/libkalvex.so >" + list).c_str()), 0);
    std::ifstream symbols(list);
    // nm prints address, kind and name for a defined symbol, so three words are read at a time.
    for (std::string address, kind, name; symbols >> address >> kind >> name;) exported.insert(name);
    EXPECT_EQ(exported, declared);
    std::filesystem::remove(list);
}

TEST(Library, TellsItsVersionOnceInitialized) {
    // The version stays readable after the last KalvexUnInitialize, so an earlier test that
    // initialized the library in this process would spoil the start.
    if (*KalvexGetProductVersionA()) GTEST_SKIP() << "needs a process of its own, which ctest gives it";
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
    // The variable is set for the child process alone, and this process doesn't trace.
    EXPECT_NE(std::system(command.c_str()), 0); // called without a document
    std::ifstream file(trace);
    std::string line;
    std::getline(file, line);
    // getline takes away the line feed and leaves the carriage return, so this also checks that
    // lines end in CR LF.
    EXPECT_EQ(line, "Time,Process,Thread,Severity,Product,Component,Message\r");
    std::getline(file, line);
    EXPECT_NE(line.find("Module initialized."), line.npos);
    std::filesystem::remove(trace);
}

} // namespace
