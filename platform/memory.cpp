#include "platform/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>

namespace platform {

void PreferLargePages(void* memory, std::size_t size) {
    constexpr std::size_t leastSize = std::size_t{4} << 20; // has a large page, wherever it begins
    if (size < leastSize) return;
    const auto pageSize = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    const std::size_t before = (pageSize - reinterpret_cast<std::uintptr_t>(memory) % pageSize) % pageSize;
    const std::size_t whole = (size - before) / pageSize * pageSize;
    madvise(static_cast<char*>(memory) + before, whole, MADV_HUGEPAGE);
}

void ForgetPages(const void* file, std::size_t size) {
    madvise(const_cast<void*>(file), size, MADV_DONTNEED);
}

} // namespace platform
