/*
 * Generated font files in a temporary folder are scanned by CInstalledFontCollection, and the
 * tests ask it for fonts by name or by characters. The fixture also points the cache into that
 * folder. Find starts with a new collection on every call, so what a later lookup knows from an
 * earlier one has passed through the cache on disk. The last test runs the command line tool on
 * the same folder instead of calling the collection.
 */
#include "base/unicode.h"
#include "fonts/programs/fontcache.h"
#include "tests/fonts/programs/ownfonts.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <sys/stat.h>

using namespace PDF;

namespace {

// The defaults describe a bold font that may be embedded; tests pass weight 400 for a regular one,
// and another fsType to limit what its maker allows.
std::string MakeNamedFont(std::u16string_view family, std::u16string_view style,
                          std::u16string_view characters = u"", std::uint16_t weight = 700,
                          std::uint16_t fsType = 0) {
    TTF::COS2 os2;
    os2.usWeightClass = weight;
    os2.fsType = fsType;
    os2.sCapHeight = 712;
    // The high byte is the class, and 1 stands for old style serifs in the OpenType standard. That
    // is where AreFoundByName gets isSerif and isOldStyle from.
    os2.sFamilyClass = 0x0102;
    return SpellFontFile(family, style, characters, os2);
}

class InstalledFonts : public testing::Test {
protected:
    InstalledFonts() {
        // This comes before any lookup, so that the machine's own cache is neither read nor
        // written. The 1 replaces a value that is already set.
        setenv("XDG_CACHE_HOME", m_folder.Bytes("cache").c_str(), 1);
        std::filesystem::create_directories(m_folder.Bytes("fonts/inner"));
        m_folder.Write("fonts/b.ttf", MakeNamedFont(u"Own Sans", u"Bold"));
        // The extension in capitals must be accepted, and the style "regular" must not become part
        // of the name: the font is looked up as "other".
        m_folder.Write("fonts/inner/a.TTF", MakeNamedFont(u"Other", u"regular"));
        // The signature of an OpenType font with nothing behind it: the scan has to pass over it
        // and go on.
        m_folder.Write("fonts/broken.otf", "OTTO");
        m_folder.Write("fonts/readme.txt", "no font");
        // Opening a pipe for reading waits until someone writes, so a scan that opened it by its
        // extension would hang here.
        EXPECT_EQ(mkfifo(m_folder.Bytes("fonts/pipe.ttf").c_str(), 0600), 0); // nobody writes into it
        // The link leads from inner back to fonts; a scan that followed it would go round through
        // inner/circle/inner/circle.
        std::filesystem::create_symlink("..", m_folder.Bytes("fonts/inner/circle"));
    }
    ~InstalledFonts() override { unsetenv("XDG_CACHE_HOME"); }

    // The font comes from m_collection, which the next call replaces, so use the pointer before
    // calling Find again.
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
    // Case doesn't matter, the family is written without its blank, and the style follows a comma.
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
    // The cache is asked with the list of files as it is now. Two fonts are expected, b.ttf before
    // inner/a.TTF; the broken file leaves no entry.
    const auto cached = ReadFontCache(folder, ListFontFiles(folder));
    ASSERT_TRUE(cached);
    EXPECT_EQ(*cached,
              (std::vector{*m_collection->FindFont(u"OwnSans,Bold"), *m_collection->FindFont(u"Other")}));

    // The same names: nobody looks into the file again.
    m_folder.Write("fonts/b.ttf", "");
    EXPECT_TRUE(Find(u"OwnSans,Bold"));
    // One more file changes the list, so all files are read again. Now it shows that b.ttf is
    // empty, and its font is gone.
    m_folder.Write("fonts/c.ttf", MakeNamedFont(u"New", u""));
    EXPECT_TRUE(Find(u"New"));
    EXPECT_FALSE(Find(u"OwnSans,Bold"));
    // The file keeps its own name and just its folder changes; that too must count as a change, or
    // the old path would be returned.
    std::filesystem::rename(m_folder.Bytes("fonts/inner"), m_folder.Bytes("fonts/moved"));
    ASSERT_TRUE(Find(u"Other"));
    EXPECT_EQ(Find(u"Other")->path, m_folder.Path("fonts/moved/a.TTF"));

    // A damaged cache is made anew.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(m_folder.Bytes("cache"))) {
        // One missing byte at the end must be enough for ReadFontCache to refuse the cache. The
        // next Find then reads the fonts themselves and leaves a whole cache behind.
        if (entry.is_regular_file()) std::filesystem::resize_file(entry.path(), entry.file_size() - 1);
    }
    EXPECT_FALSE(ReadFontCache(folder, ListFontFiles(folder)));
    EXPECT_TRUE(Find(u"New"));
    EXPECT_TRUE(ReadFontCache(folder, ListFontFiles(folder)));
}

TEST_F(InstalledFonts, AreFoundByTheirCharacters) {
    m_folder.Write("fonts/c.ttf", MakeNamedFont(u"Greek", u"Bold", u"abc\u03B1\u03B2\u03B4"));
    m_folder.Write("fonts/d.ttf", MakeNamedFont(u"Greek", u"", u"abc\u03B1\u03B2\u03B4", 400));
    m_folder.Write("fonts/e.ttf", MakeNamedFont(u"Second", u"", u"\u03B1", 400));
    m_folder.Write("fonts/no.ttf", MakeNamedFont(u"Restricted", u"", u"\u03B3", 400, 2));
    m_folder.Write("fonts/whole.ttf", MakeNamedFont(u"Whole", u"", u"\u03B3", 400, 0x100));
    m_folder.Write("fonts/symbols.ttf", MakeNamedFont(u"Symbols", u"", u"\uF041", 400));
    const struct {
        std::u16string_view characters;
        std::u16string_view like;
        std::u16string_view fonts;
    } cases[] = {
        {u"\u03B1", u"Helvetica", u"Greek Second Greek,Bold "},
        {u"\u03B1", u"Times-Bold", u"Greek,Bold Greek Second "},
        {u"c\u03B4", u"Helvetica", u"Greek Greek,Bold "},
        {u"d\u03B1", u"Helvetica", u""},
        {u"\u03B3", u"Helvetica", u""}, // their makers forbid it
        {u"\uF041", u"Helvetica", u""}, // nobody knows what it means
    };
    // No cache exists in the first round, so the files are read; the second round uses what the
    // first has stored. Characters and permissions must therefore survive the cache.
    for (const bool isCached : {false, true}) {
        ASSERT_TRUE(Find(u"Greek"));
        for (const auto& c : cases) {
            std::u16string found;
            for (const CInstalledFont* font :
                 m_collection->FindSimilarFonts(c.characters, *FindStandardFont(c.like)))
                found += font->displayName + u' ';
            EXPECT_EQ(found, c.fonts) << isCached;
        }
    }
}

// The list of fonts stands beside the library, and so beside the tool.
TEST_F(InstalledFonts, TakeThePlaceOfStandardFonts) {
    // All six have the same weight and the same single character, so the choice has to come from
    // their names. C059-Roman is upright and must not be taken for Times-Italic.
    for (const std::u16string name : {u"C059-Roman", u"FreeSans", u"NimbusSans-Regular", u"FreeSerifItalic",
                                      u"NimbusMonoPS-Bold", u"FreeMonoBold"})
        m_folder.Write("fonts/" + BSE::ToUtf8(name) + ".ttf", MakeNamedFont(name, u"", u"x"));
    const std::string found = m_folder.Bytes("found");
    // The tool inherits XDG_CACHE_HOME and so uses the test's cache as well. Its output goes
    // beside the fonts folder, not into it.
    const std::string command = KALVEX_BUILD_DIR "/fonttool find " + m_folder.Bytes("fonts") +
                                " x Helvetica Times-Italic Courier-Bold >" + found;
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::ostringstream text;
    text << std::ifstream(found).rdbuf();
    EXPECT_EQ(text.str(), "Helvetica: NimbusSans-Regular\n"
                          "Times-Italic: FreeSerifItalic\n"
                          "Courier-Bold: NimbusMonoPS-Bold\n");
}
