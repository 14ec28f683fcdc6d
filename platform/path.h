// Paths as UTF-16 text above, as bytes below. The separator is '/', a backslash is an ordinary character.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

// File names are bytes, and not always UTF-8. A byte that isn't part of a valid sequence becomes U+DC80 to
// U+DCFF and turns back into the same byte, so every name that a folder lists can be opened again.
[[nodiscard]] std::string PathBytes(std::u16string_view path);
[[nodiscard]] std::u16string PathText(std::string_view bytes);

// Against the current folder, without ".", doubled or trailing separators; ".." stays, for behind a link it
// leads elsewhere than the text says. Nothing need exist. Empty when `path` is empty or the current folder is
// gone.
[[nodiscard]] std::u16string AbsolutePath(std::u16string_view path);
// Where a file of that name really lies or would be made: `path`, or what it leads to when it is a link.
[[nodiscard]] std::u16string FollowLinks(std::u16string_view path);

[[nodiscard]] std::u16string ExecutablePath();
// The file that this code was loaded from: the shared library, or the program it is linked into.
[[nodiscard]] std::u16string LibraryPath();

[[nodiscard]] std::u16string TempFolder();
// The user's own folder for caches, made when missing; empty when the user has none.
[[nodiscard]] std::u16string UserCacheFolder();
// Existing folders that hold the machine's ICC profiles, the user's first.
[[nodiscard]] std::vector<std::u16string> ColourProfileFolders();
// Existing folders that hold the machine's fonts, the user's last.
[[nodiscard]] std::vector<std::u16string> FontFolders();

} // namespace platform
