#include "platform/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

namespace platform {

void PreferLargePages(void* memory, std::size_t size) {
    constexpr std::size_t leastSize = std::size_t{4} << 20; // has a large page, wherever it begins
    if (size < leastSize) return;
    const auto pageSize = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    const std::size_t before = (pageSize - reinterpret_cast<std::uintptr_t>(memory) % pageSize) % pageSize;
    const std::size_t whole = (size - before) / pageSize * pageSize;
    madvise(static_cast<char*>(memory) + before, whole, MADV_HUGEPAGE);
}

// glibc maps large blocks one by one, until it has taken back one of at most 32 MB. From then on blocks of
// that size come from its heap, and what is free at the end of that stays as long as it is less than twice as
// much.
void PrepareForLargeBlocks() {
    constexpr std::size_t largest = (std::size_t{32} << 20) - (std::size_t{64} << 10);
    const auto take = [](std::size_t size) {
        void* const block = std::malloc(size);
        if (block) PreferLargePages(block, size);
        return block;
    };
    std::free(take(largest));
    void* const first = take(largest);
    std::free(take(largest * 3 / 4));
    std::free(first);
}

void ForgetPages(const void* file, std::size_t size) {
    madvise(const_cast<void*>(file), size, MADV_DONTNEED);
}

} // namespace platform
