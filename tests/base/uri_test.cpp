/*
 * Parses URI references, composes them again and resolves them against a base, comparing each
 * result with its expected text. Show spells out the parsed parts, so that a missing one and an
 * empty one look different.
 */
#include "base/uri.h"

#include <gtest/gtest.h>

using BSE::CUriReference;

namespace {

// All components in one line; a missing one shows as '-'.
std::string Show(const CUriReference& uri) {
    const auto show = [](const std::optional<std::string>& part) { return '[' + part.value_or("-") + ']'; };
    std::string text = show(uri.scheme);
    if (uri.authority)
        text += uri.authority->userInformation + '@' + uri.authority->host + ':' +
                std::to_string(uri.authority->port);
    return text + '[' + uri.path + ']' + show(uri.query) + show(uri.fragment);
}

} // namespace

TEST(Uri, SplitsAndComposes) {
    const std::pair<std::string, std::string> cases[] = {
        {"s://h:8080/a/b?q#f", "[s]@h:8080[/a/b][q][f]"},
        {"s://u:p@h/", "[s]u:p@h:0[/][-][-]"},
        {"s:x/y", "[s][x/y][-][-]"},
        {"C:\\x", "[C][\\x][-][-]"},
        {"a/b:c", "[-][a/b:c][-][-]"},
        {"//h", "[-]@h:0[][-][-]"},
        {"?", "[-][][][-]"},
        {"#a?b", "[-][][-][a?b]"},
        {"://?#", "[]@:0[][][]"},
        {"s://h:x/", "[s]@h:0[/][-][-]"},
        {"s://h:99999999999999999999/", "[s]@h:0[/][-][-]"},
        {"", "[-][][-][-]"},
    };
    // A port that isn't a number or overflows reads as 0, yet Compose must give back the text as
    // it was. In "://?#" the scheme, authority, query and fragment are empty, not missing.
    for (const auto& [text, parts] : cases) {
        EXPECT_EQ(Show(CUriReference(text)), parts) << text;
        EXPECT_EQ(CUriReference(text).Compose(), text);
    }
}

TEST(Uri, Resolves) {
    const struct {
        std::string_view base, reference, result;
    } cases[] = {
        {"s://h/a/b/d", "../c", "s://h/a/c"},
        {"s://h/a/b/d", "../../../g", "s://h/g"},
        {"s://h/a/b/d", "g?y", "s://h/a/b/g?y"},
        {"s://h/a/b/d?q#f", "", "s://h/a/b/d?q"},
        {"s://h/a/b/d?q#f", "#f2", "s://h/a/b/d?q#f2"},
        {"s://h/a/b/d", "/x/./y/..", "s://h/x/"},
        {"s://h", "g", "s://h/g"},
        {"a/b", "../../c", "../c"},
        {"a/b", "../../../c", "../../c"},
        {"s://h/", "s:a/../b", "s:a/../b"},
        {"s://h/", "//h2/a/../b", "s://h2/a/../b"},
        {"", "a/..", "./"},
        {"", "a/.x/..y/../z", "a/.x/z"},
    };
    // Dot segments go after merging: a/b with ../../c becomes a/../../c, then ../c, keeping the
    // step a relative base can't absorb. A reference with its own scheme or authority keeps its
    // path untouched. a/.. gives ./ because an empty path would refer to the base itself.
    for (const auto& c : cases) {
        CUriReference uri(c.reference);
        uri.Resolve(CUriReference(c.base));
        EXPECT_EQ(uri.Compose(), c.result) << c.reference;
    }
}
