// Shared by the platform's own files: descriptors and paths as the system calls want them.
#pragma once

#include "platform/errorcode.h"
#include "platform/path.h"

#include <cerrno>
#include <optional>
#include <string>

namespace platform {

// Repeats a system call that a signal interrupted.
template <typename Call>
auto Uninterrupted(Call call) {
    decltype(call()) result;
    do result = call();
    while (result < 0 && errno == EINTR);
    return result;
}

// A NUL inside would make the system see another, shorter path. Nothing and a code then, or when it is empty.
inline std::optional<std::string> SystemPath(std::u16string_view path, Code& code) {
    code = path.empty() ? FileNotFound : path.find(u'\0') != path.npos ? InvalidName : NoError;
    if (code != NoError) return std::nullopt;
    return PathBytes(path);
}

} // namespace platform
