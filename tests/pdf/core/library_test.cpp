/*
 * Exercises the settings that the process shares through one CLibrary: the colour engine, the font
 * list and the default profiles. A recording function stands in for the engine maker and notes
 * what it was asked for. The font test puts files beside the running program, where the library
 * looks for its list.
 */
#include "pdf/core/library.h"

#include "platform/path.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <unistd.h>

using namespace PDF;

namespace {

std::string requestedEngine;
std::u16string requestedProfile;

// Returns no engine, so GetCMS fails even when it gets here; the recorded strings show that it was
// called. They are copies, as the views may not outlive the call.
std::shared_ptr<CCMS> RecordRequest(std::string_view engine, std::u16string_view rgbProfile,
                                    std::u16string_view, bool) {
    requestedEngine = engine;
    requestedProfile = rgbProfile;
    return nullptr;
}

} // namespace

TEST(PdfLibrary, MakesEnginesByTheSelectedName) {
    CLibrary& library = CLibrary::GetLibrary();
    EXPECT_FALSE(library.GetCMS(nullptr, true)) << "no engine was plugged in";
    library.SetServices({&RecordRequest, nullptr});
    EXPECT_TRUE(library.SetCMSEngine("lcms"));
    EXPECT_FALSE(library.GetCMS(nullptr, true));
    EXPECT_EQ(requestedEngine, "lcms");
    EXPECT_EQ(requestedProfile, library.GetRGBProfile());
    EXPECT_FALSE(library.GetCMS("none", true));
    EXPECT_EQ(requestedEngine, "none");
    // Names are cut to 1023 characters.
    library.SetCMSEngine(std::string(2000, 'x'));
    EXPECT_FALSE(library.GetCMS(nullptr, true));
    EXPECT_EQ(requestedEngine, std::string(1023, 'x'));
    // The library outlives this test, so the recorder is unplugged for those that follow.
    library.SetServices({});
}

TEST(PdfLibrary, FindsTheFontListWhateverItsCaseUnlessItHasNoEnd) {
    const std::filesystem::path program = platform::PathBytes(platform::ExecutablePath());
    const std::filesystem::path folder = program.parent_path() / "FONTS";
    std::filesystem::create_directory(folder);
    // A device; one that isn't empty could be read for ever, and a pipe wouldn't even open.
    std::filesystem::create_symlink("/dev/null", folder / "Fonts.INI");
    // The statement runs in a child process, so nothing the library remembers from this attempt
    // reaches the lookup below.
    EXPECT_EXIT(_exit(CLibrary::GetLibrary().GetFontsIni() ? 1 : 0), testing::ExitedWithCode(0), "");
    // Without this the stream would write through the link into the device.
    std::filesystem::remove(folder / "Fonts.INI");
    std::ofstream(folder / "Fonts.INI") << "[Replace]\nArial=Helvetica\n";
    const BSE::CIniFile* list = CLibrary::GetLibrary().GetFontsIni();
    // Removed before the assertion, which would otherwise leave the folder behind on failure.
    std::filesystem::remove_all(folder);
    ASSERT_TRUE(list);
    EXPECT_TRUE(list->GetSection(u"replace"));
}

TEST(PdfLibrary, NamesOnlyProfilesThatExist) {
    const CLibrary& library = CLibrary::GetLibrary();
    for (const std::u16string& profile : {library.GetRGBProfile(), library.GetCMYKProfile()})
        EXPECT_TRUE(profile.empty() || std::filesystem::is_regular_file(platform::PathBytes(profile)));
}
