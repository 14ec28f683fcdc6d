/*
 * Checks how file names turn from bytes into UTF-16 and back, how paths are made absolute, and how
 * folders are found, made and listed. The folder tests work on real directories in a TestFolder.
 * Names that are not valid UTF-8 must survive throughout, from conversion to listing.
 */
#include "platform/path.h"

#include "platform/errorcode.h"
#include "platform/folder.h"
#include "testfolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>

using namespace platform;

TEST(Path, AnyFileNameSurvives) {
    EXPECT_EQ(PathText("/a/\xC3\xA9"), u"/a/é");
    // A byte that is not valid UTF-8 becomes a lone surrogate, 0xDC00 + 0xE9 = 0xDCE9, from which
    // the byte can be recovered.
    EXPECT_EQ(PathText("\xE9"), u"\xDCE9");
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    // Bytes that often come close to valid sequences.
    const std::string_view bytes = "a\x80\xBF\xC0\xC3\xE0\xED\xA0\xF0\x90\xF4\xFF";
    for (int i = 0; i < 100000; ++i) {
        std::string name;
        while (name.size() < 1 + random() % 6) name += bytes[random() % bytes.size()];
        ASSERT_EQ(PathBytes(PathText(name)), name);
    }
}

TEST(Path, AbsolutePaths) {
    const std::u16string here = PathText(std::filesystem::current_path().native());
    // ".." is kept because a link may lead elsewhere, so "/a/link/.." need not be "/a". A
    // backslash is an ordinary character here.
    const std::pair<std::u16string, std::u16string> cases[] = {
        {u"", u""},           {u"/", u"/"}, {u"//a//b/", u"/a/b"}, {u"/a/./link/../c", u"/a/link/../c"},
        {u"x", here + u"/x"}, {u".", here}, {u"/a\\b", u"/a\\b"},
    };
    for (const auto& [path, expected] : cases) EXPECT_EQ(AbsolutePath(path), expected) << PathBytes(path);
}

TEST(Path, WellKnownFolders) {
    EXPECT_TRUE(Exists(ExecutablePath()));
    EXPECT_EQ(LibraryPath(), ExecutablePath());
    EXPECT_TRUE(Exists(TempFolder()));

    const TestFolder folder;
    // The folder does not exist yet; UserCacheFolder has to create it.
    setenv("XDG_CACHE_HOME", folder.Bytes("cache").c_str(), 1);
    EXPECT_EQ(UserCacheFolder(), folder.Path("cache"));
    EXPECT_TRUE(Exists(folder.Path("cache")));
    unsetenv("XDG_CACHE_HOME");
}

TEST(Folder, ListsAndFinds) {
    const TestFolder folder;
    // Missing parents are not created.
    EXPECT_EQ(MakeFolder(folder.Path("a/b")), PathNotFound);
    EXPECT_EQ(MakeFolder(folder.Path("Fonts")), NoError);
    EXPECT_EQ(MakeFolder(folder.Path("Fonts")), AlreadyExists);
    folder.Write("\xE9", "");
    std::filesystem::create_symlink("Fonts", folder.Bytes("link"));

    std::vector<Entry> entries;
    EXPECT_EQ(ListFolder(folder.Path(""), entries), NoError);
    // Directory order is unspecified, so the entries are sorted before they are checked by index.
    std::ranges::sort(entries, {}, &Entry::name);
    ASSERT_EQ(entries.size(), 3u);
    EXPECT_EQ(entries[0].name, u"Fonts");
    EXPECT_TRUE(entries[0].isFolder);
    EXPECT_EQ(entries[1].name, u"link");
    EXPECT_TRUE(entries[1].isFolder);
    EXPECT_EQ(entries[2].name, u"\xDCE9");
    EXPECT_FALSE(entries[2].isFolder);
    EXPECT_TRUE(Exists(folder.Path("") + entries[2].name));
    EXPECT_EQ(ListFolder(folder.Path("none"), entries), PathNotFound);

    EXPECT_EQ(FindIgnoringCase(folder.Path(""), u"fonts"), folder.Path("Fonts"));
    EXPECT_EQ(FindIgnoringCase(folder.Path(""), u"font"), u"");

    Code code;
    EXPECT_TRUE(IsFolder(folder.Path("Fonts"), code));
    EXPECT_FALSE(IsFolder(folder.Path("none"), code));
    // A missing folder is FileNotFound here but PathNotFound from ListFolder.
    EXPECT_EQ(code, FileNotFound);
}
