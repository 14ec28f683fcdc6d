#pragma once

#include "platform/errorcode.h"

#include <string>
#include <string_view>
#include <vector>

namespace platform {

struct Entry {
    std::u16string name;
    bool isFolder;
};

// A file, a folder or anything else of that name.
[[nodiscard]] bool Exists(std::u16string_view path);
// False with a code when there is nothing to ask.
[[nodiscard]] bool IsFolder(std::u16string_view path, Code& code);
// A pipe, a terminal or the like.
[[nodiscard]] bool IsDevice(std::u16string_view path);
// Leads to what this process has as its standard output, as /dev/stdout does.
[[nodiscard]] bool IsStandardOutput(std::u16string_view path);
// Everything but "." and "..", in the system's order.
Code ListFolder(std::u16string_view folder, std::vector<Entry>& entries);
// One level: code 3 when the parent is missing, 183 when the name is taken.
Code MakeFolder(std::u16string_view path);
// Only the letters A to Z have a case.
[[nodiscard]] bool EqualIgnoringCase(std::u16string_view a, std::u16string_view b);
// The path of `name` in `folder` as it is written there: itself when it exists, else the first entry that
// differs only in case. Empty when there is none.
[[nodiscard]] std::u16string FindIgnoringCase(std::u16string_view folder, std::u16string_view name);

} // namespace platform
