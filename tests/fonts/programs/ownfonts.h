// Fonts that a test installs for itself, so that those of the machine don't matter.
#pragma once

#include "fonts/programs/installedfontcollection.h"
#include "tests/fonts/formats/testfont.h"
#include "tests/platform/testfolder.h"

#include <cstdlib>

// A font file whose glyphs are squares, in the order of these characters; the blank has none.
[[nodiscard]] inline std::string SpellFontFile(std::u16string_view family, std::u16string_view style,
                                               std::u16string_view characters,
                                               const TTF::COS2& os2 = TTF::COS2()) {
    CTestFont builder;
    builder.AddSquare(500);
    std::vector<TTF::CMapping> mappings;
    for (const char16_t character : characters) {
        mappings.push_back({character, static_cast<std::uint16_t>(mappings.size() + 1)});
        builder.AddSquare(static_cast<std::int16_t>(character == u' ' ? 0 : 400));
    }
    TTF::SortMappings(mappings);
    TTF::CTTF font = builder.Map(3, 1, mappings).Make();
    TTF::CName name;
    name.AddWindowsName(1, family);
    name.AddWindowsName(2, style);
    font.SetTable("name", name.Write());
    font.SetTable("OS/2", os2.Write());
    const std::vector<std::uint8_t> file = font.Write();
    return {file.begin(), file.end()};
}

// For CLibrary: one font is installed, which has no more than these characters.
inline constexpr std::u16string_view kSquares = u" ABC\u00E9\u0416\u0417";

[[nodiscard]] inline std::shared_ptr<PDF::CInstalledFontCollection> InstallSquares() {
    static const TestFolder folder;
    std::filesystem::create_directories(folder.Bytes("fonts"));
    folder.Write("fonts/squares.ttf", SpellFontFile(u"Squares (own)", u"Regular", kSquares));
    setenv("XDG_CACHE_HOME", folder.Bytes("cache").c_str(), 1);
    auto collection = PDF::CInstalledFontCollection::Create();
    collection->AddFolder(folder.Path("fonts"));
    return collection;
}
