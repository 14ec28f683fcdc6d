#include "platform/passingfiles.h"

#include <limits.h>
#include <signal.h>
#include <sys/single_threaded.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

namespace platform {

namespace {

constexpr int kStops[] = {SIGHUP, SIGINT, SIGTERM};

// Read by a signal handler, so nothing here is ever allocated or freed. More files than these aren't
// guarded.
struct Entry {
    std::atomic<pid_t> process; // 0 for a free one; a child that was forked has no files here
    char path[PATH_MAX];
};
Entry entries[16];

void RemoveFiles(int stop) {
    const pid_t self = getpid();
    for (const Entry& entry : entries)
        if (entry.process == self) unlink(entry.path);
    raise(stop); // which now ends the process
}

void Exchange(void (*from)(int), void (*to)(int)) {
    for (const int stop : kStops) {
        struct sigaction action;
        if (sigaction(stop, nullptr, &action) != 0 || action.sa_handler != from) continue;
        action = {};
        action.sa_handler = to;
        action.sa_flags = static_cast<int>(SA_RESETHAND);
        sigaction(stop, &action, nullptr);
    }
}

} // namespace

void AddPassingFile(const std::string& path) {
    // Another thread could set handlers of its own between two of our steps, and they would be lost.
    if (!__libc_single_threaded) return;
    // The first process of a container outlives signals that nobody handles, and goes on with its file.
    if (getpid() == 1) return;
    const auto free = std::ranges::find_if(entries, [](const Entry& entry) { return entry.process == 0; });
    if (free == std::end(entries) || path.size() >= sizeof free->path) return;
    path.copy(free->path, path.size());
    free->path[path.size()] = '\0';
    free->process = getpid();
    Exchange(SIG_DFL, RemoveFiles);
}

void ForgetPassingFile(const std::string& path) {
    for (Entry& entry : entries)
        if (entry.process != 0 && path == entry.path) entry.process = 0;
    // The library may be unloaded before the process ends.
    if (std::ranges::all_of(entries, [](const Entry& entry) { return entry.process == 0; }))
        Exchange(RemoveFiles, SIG_DFL);
}

} // namespace platform
