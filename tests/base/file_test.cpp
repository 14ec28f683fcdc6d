/*
 * Takes paths apart and puts them together as plain text, then makes and lists folders below a
 * temporary root. Failures reach the recorder as Windows error numbers, and one list at the end of
 * the folder test checks them in the order of the calls.
 */
#include "base/streams/file.h"
#include "tests/errorrecorder.h"
#include "tests/platform/testfolder.h"

#include <gtest/gtest.h>
#include <set>

namespace {

using namespace BSE;

TEST(File, TakesPathsApart) {
    // Doubled slashes, "." parts and a slash at the end drop out. A backslash is an ordinary
    // character of a name. A name ending in a dot has an empty extension, while one without a dot
    // has none, and the root is its own folder.
    const struct {
        const char16_t *path, *folder, *name;
        std::optional<std::u16string_view> extension;
        const char16_t* withoutExtension;
    } cases[] = {
        {u"/dir/file.tar.gz", u"/dir", u"file.tar.gz", u"gz", u"/dir/file.tar"},
        {u"/dir.old/file", u"/dir.old", u"file", std::nullopt, u"/dir.old/file"},
        {u"/a//./c.pdf/", u"/a", u"c.pdf", u"pdf", u"/a/c"},
        {u"/back\\slash.", u"/", u"back\\slash.", u"", u"/back\\slash"},
        {u"/", u"/", u"", std::nullopt, u"/"},
    };
    for (const auto& test : cases) {
        const CFile file(test.path);
        EXPECT_EQ(file.GetFileName(), test.name);
        EXPECT_EQ(file.GetExtension(), test.extension);
        CFile other;
        other.SetToDirectoryOf(file);
        EXPECT_EQ(other.GetPath(), test.folder);
        other = file;
        other.RemoveExtension();
        EXPECT_EQ(other.GetPath(), test.withoutExtension);
    }
    CFile file(CFile(u"/fonts"), u"Arial.TTF");
    // The second argument makes the comparison ignore case.
    EXPECT_TRUE(file.HasExtension(u"ttf", true));
    EXPECT_FALSE(file.HasExtension(u"ttf", false));
    file.SetExtension(u"otf");
    file.Append(u"x");
    EXPECT_EQ(file.GetPath(), u"/fonts/Arial.otf/x");
    EXPECT_FALSE(CFile(u"").IsValid());
}

TEST(File, MakesFoldersWithTheirParents) {
    const TestFolder root;
    root.Write("file", "");
    CErrorRecorder errors;
    const CFile deep(root.Path("x/y/z"), &errors);
    EXPECT_FALSE(deep.CreateDirectory(false));
    EXPECT_TRUE(deep.CreateDirectory(true));
    EXPECT_TRUE(deep.IsDirectory());
    // With parents allowed, an existing folder counts as success and reports nothing; without, it
    // is an error.
    EXPECT_TRUE(deep.CreateDirectory(true));
    EXPECT_FALSE(deep.CreateDirectory(false));
    EXPECT_FALSE(CFile(root.Path("file"), &errors).CreateDirectory(true));
    EXPECT_FALSE(CFile(root.Path("file/below"), &errors).CreateDirectory(true));
    EXPECT_FALSE(CFile(root.Path("missing"), &errors).IsDirectory());
    // In order: no parent (3), folder exists (183), a file has the name (183), a file stands where
    // the parent should be (3), nothing found (2).
    EXPECT_EQ(errors.codes, (std::vector<std::uint32_t>{3, 183, 183, 3, 2}));
}

TEST(File, ListsWhatMatches) {
    const TestFolder root;
    root.Write("a.TTF", "");
    root.Write("b.otf", "");
    // A folder named like a font tells the filter for files from the one for extensions.
    ASSERT_TRUE(CFile(root.Path("c.ttf")).CreateDirectory(false));
    const auto list = [&](bool filesOnly, std::u16string_view extension) {
        // A set, because folders list their entries in no fixed order.
        std::set<std::u16string> names;
        for (CFileFinder finder(CFile(root.Path("")), filesOnly, extension); finder.IsValid();
             finder.FindNext())
            names.emplace(finder.GetFile().GetFileName());
        return names;
    };
    using Names = std::set<std::u16string>;
    EXPECT_EQ(list(false, {}), (Names{u"a.TTF", u"b.otf", u"c.ttf"}));
    EXPECT_EQ(list(true, {}), (Names{u"a.TTF", u"b.otf"}));
    EXPECT_EQ(list(false, u"ttf"), (Names{u"a.TTF", u"c.ttf"}));
    EXPECT_FALSE(CFileFinder(CFile(root.Path("missing")), false).IsValid());
}

} // namespace
