#pragma once

#include <string>

namespace platform {

// Files that must not outlast this process, on disks where each file has a name. The signals by which users
// end a program remove them first. A host that handles these signals itself, or ignores them, goes on doing
// so.
void AddPassingFile(const std::string& path);
// It is gone, or has got another name. Nothing happens when it was never added.
void ForgetPassingFile(const std::string& path);

} // namespace platform
