#include "../../platform/testfolder.h"
#include "../formats/testfont.h"

#include "fonts/programs/fontcache.h"
#include "fonts/programs/installedfontcollection.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

std::string MakeNamedFont(std::u16string_view family, std::u16string_view style) {
    TTF::CTTF font = CTestFont().AddSquare(10).Make();
    TTF::CName name;
    name.AddWindowsName(1, family);
    name.AddWindowsName(2, style);
    font.SetTable("name", name.Write());
    TTF::COS2 os2;
    os2.usWeightClass = 700;
    os2.sCapHeight = 712;
    os2.sFamilyClass = 0x0102;
    font.SetTable("OS/2", os2.Write());
    const std::vector<std::uint8_t> file = font.Write();
    return {file.begin(), file.end()};
}

class InstalledFonts : public testing::Test {
protected:
    InstalledFonts() {
        setenv("XDG_CACHE_HOME", m_folder.Bytes("cache").c_str(), 1);
        std::filesystem::create_directories(m_folder.Bytes("fonts/inner"));
        m_folder.Write("fonts/b.ttf", MakeNamedFont(u"Own Sans", u"Bold"));
        m_folder.Write("fonts/inner/a.TTF", MakeNamedFont(u"Other", u"regular"));
        m_folder.Write("fonts/broken.otf", "OTTO");
        m_folder.Write("fonts/readme.txt", "no font");
        std::filesystem::create_symlink("..", m_folder.Bytes("fonts/inner/circle"));
    }
    ~InstalledFonts() override { unsetenv("XDG_CACHE_HOME"); }

    [[nodiscard]] const CInstalledFont* Find(std::u16string_view name) {
        m_collection = CInstalledFontCollection::Create();
        m_collection->AddFolder(m_folder.Path("fonts"));
        return m_collection->FindFont(name);
    }

    TestFolder m_folder;
    std::shared_ptr<CInstalledFontCollection> m_collection;
};

} // namespace

TEST_F(InstalledFonts, AreFoundByName) {
    const CInstalledFont* font = Find(u"OWNSANS,bold");
    ASSERT_TRUE(font);
    EXPECT_EQ(font->path, m_folder.Path("fonts/b.ttf"));
    EXPECT_TRUE(font->isBold && font->isSerif && font->isOldStyle && !font->isItalic);
    EXPECT_EQ(font->capHeight, 712);
    EXPECT_TRUE(Find(u"other"));
    EXPECT_FALSE(Find(u"Own Sans"));
}

TEST_F(InstalledFonts, AreRememberedUntilFilesComeOrGo) {
    ASSERT_TRUE(Find(u"other"));
    const std::u16string folder = m_folder.Path("fonts");
    const auto cached = ReadFontCache(folder, ListFontFiles(folder));
    ASSERT_TRUE(cached);
    EXPECT_EQ(*cached,
              (std::vector{*m_collection->FindFont(u"OwnSans,Bold"), *m_collection->FindFont(u"Other")}));

    // The same names: nobody looks into the file again.
    m_folder.Write("fonts/b.ttf", "");
    EXPECT_TRUE(Find(u"OwnSans,Bold"));
    m_folder.Write("fonts/c.ttf", MakeNamedFont(u"New", u""));
    EXPECT_TRUE(Find(u"New"));
    EXPECT_FALSE(Find(u"OwnSans,Bold"));

    // A damaged cache is made anew.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(m_folder.Bytes("cache"))) {
        if (entry.is_regular_file()) std::filesystem::resize_file(entry.path(), entry.file_size() - 1);
    }
    EXPECT_FALSE(ReadFontCache(folder, ListFontFiles(folder)));
    EXPECT_TRUE(Find(u"New"));
    EXPECT_TRUE(ReadFontCache(folder, ListFontFiles(folder)));
}
