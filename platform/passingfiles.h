#pragma once

#include <string>

namespace platform {

// Files that must not outlast this process, on disks where each file has a name. The signals by which users
// end a program remove them first. Where the host handles these signals itself, ignores them, has several
// threads or isn't ended by them, they stay as they are, and the files may be left behind.
void AddPassingFile(const std::string& path);
// It is gone, or has got another name. Nothing happens when it was never added.
void ForgetPassingFile(const std::string& path);

} // namespace platform
