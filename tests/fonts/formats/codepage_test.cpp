/*
 * Checks which code page is chosen for a character, and that the script finds its tables up to
 * date.
 */
#include "fonts/formats/codepage.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <tuple>

using namespace PDF;

TEST(CodePages, AreFoundByCharacter) {
    // Character, running code page, whether East Asian ones may be chosen, and the result. A
    // running page that has the character is kept: A stays in 1251, but gets 1252 if none is
    // running.
    const std::tuple<char16_t, std::optional<int>, bool, std::optional<int>> cases[] = {
        {u'A', {}, true, 1252},
        {u'A', 1251, true, 1251},
        {u'A', kSymbolCodePage, true, 1252},
        {u' ', kSymbolCodePage, true, kSymbolCodePage},
        {u'\u0416', 1252, true, 1251},
        {u'\u2200', {}, true, kSymbolCodePage},
        {u'\u65E5', {}, true, 932},
        {u'\u65E5', {}, false, {}},
        {char16_t{0xD800}, 1252, true, {}},
        {u'\uAC00', {}, true, 949},
    };
    for (const auto& [character, running, withEastAsian, expected] : cases)
        EXPECT_EQ(FindCodePage(character, running, withEastAsian), expected) << static_cast<int>(character);
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/../../../scripts/codepages.py --check"), 0);
}
