/*
 * Checks the INI reader on awkward text, library handles that start on demand, the module's own
 * path and the making of UUIDs. The callbacks of both handles in the second test write to the
 * shared list of events, and its order tells which of them ran and when.
 */
#include "base/inifile.h"
#include "base/library.h"
#include "base/streams/memory.h"

#include <gtest/gtest.h>

#include <set>
#include <string>
#include <string_view>
#include <vector>

using namespace BSE;

namespace {

CObjectPtr<CIniFile> Load(std::string_view text) {
    const std::span bytes(reinterpret_cast<const unsigned char*>(text.data()), text.size());
    return CIniFile::Load(MakeObject<CMemoryStream>(bytes));
}

std::vector<std::string> events;

} // namespace

TEST(IniFile, ReadsSectionsAndEntries) {
    // An empty key or value, a comment or a missing equals sign leaves no entry. An unclosed
    // header doesn't end the section: the two lines below it still belong to Replace.
    const auto file = Load("lost=1\r\n"
                           "[Replace] ; comment\r\n"
                           "  Arial,Bold = ArialBold ; x\r\n"
                           "key=\n=value\n;a=b\nno equals\n[broken\n"
                           "\xC3\x84=caf\xC3\xA9=\nARIAL,bold=Other\n"
                           "[twice]\na=1\n[TWICE]\nb=2");
    const CIniFile::CSection* section = file->GetSection(u"REPLACE");
    ASSERT_TRUE(section);
    std::u16string entries;
    for (const auto& [key, entry] : section->GetEntries())
        entries += key + u"/" + entry.key + u"/" + entry.value + u"|";
    EXPECT_EQ(entries, u"arial,bold/ARIAL,bold/Other|\u00C4/\u00C4/caf\u00E9=|");
    ASSERT_TRUE(file->GetSection(u"twice"));
    // One entry, not two: sections of the same name aren't merged.
    EXPECT_EQ(file->GetSection(u"twice")->GetEntries().GetCount(), 1u);
    EXPECT_FALSE(file->GetSection(u"broken"));
    EXPECT_FALSE(Load("")->GetSection(u""));
}

TEST(Library, HandlesAreMadeOnceAndCanTryAgain) {
    static bool canStart = false;
    static constinit CLibraryHandle inner(
        [] {
            events.push_back("inner");
            return true;
        },
        nullptr);
    static constinit CLibraryHandle handle(
        [] {
            events.push_back("start");
            return canStart && inner.GetLibrary(); // the lock is held, and must not stand in the way
        },
        [] { events.push_back("stop"); });
    EXPECT_FALSE(handle.GetLibrary());
    canStart = true;
    EXPECT_TRUE(handle.GetLibrary());
    EXPECT_TRUE(handle.GetLibrary());
    handle.Release();
    handle.Release();
    // The first call stops at canStart, so inner isn't reached. The second starts both, the third
    // finds the handle ready, and the second Release has nothing left to stop.
    EXPECT_EQ(events, (std::vector<std::string>{"start", "start", "inner", "stop"}));
}

TEST(Library, KnowsItsPlace) {
    const CLibrary& library = CLibrary::GetInstance();
    // The directory comes without a slash at its end, and the test program has to be called
    // base_tests.
    EXPECT_EQ(std::u16string(library.GetModuleDirectory()) + u"/base_tests", library.GetModuleFile());
    EXPECT_FALSE(library.LoadLibraryFromModuleDirectory(u"missing.so").IsValid());
}

TEST(Library, UuidsDiffer) {
    std::set<std::u16string> texts;
    for (int i = 0; i < 100; ++i) texts.insert(CreateUuidString());
    EXPECT_EQ(texts.size(), 100u);
    // 32 hexadecimal digits and four hyphens.
    EXPECT_EQ(texts.begin()->size(), 36u);
}
