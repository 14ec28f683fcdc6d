#include "platform/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <span>

namespace platform {
namespace {

constexpr std::size_t kLargePage = std::size_t{2} << 20;

std::span<char> GetWholePages(std::span<char> block, std::size_t pageSize) {
    const std::size_t before =
        (pageSize - reinterpret_cast<std::uintptr_t>(block.data()) % pageSize) % pageSize;
    if (before >= block.size()) return block.first(0);
    return block.subspan(before, (block.size() - before) / pageSize * pageSize);
}

} // namespace

void PrepareToFill(void* memory, std::size_t size) {
    constexpr std::size_t leastSize = std::size_t{256} << 10; // smaller blocks are mostly mapped already
    if (size < leastSize) return;
    const auto block = std::span(static_cast<char*>(memory), size);
    const std::span<char> pages = GetWholePages(block, static_cast<std::size_t>(sysconf(_SC_PAGESIZE)));
    const std::span<char> large = GetWholePages(pages, kLargePage);
    if (!large.empty()) madvise(large.data(), large.size(), MADV_HUGEPAGE);
#ifdef MADV_POPULATE_WRITE
    const auto before = static_cast<std::size_t>(large.data() - pages.data());
    for (const std::span<char> end : {pages.first(before), pages.subspan(before + large.size())})
        madvise(end.data(), end.size(), MADV_POPULATE_WRITE);
#endif
}

void ReserveToFill(std::vector<unsigned char>& bytes, std::size_t size) {
    bytes.reserve(size < kLargePage / 2 ? size : size + kLargePage);
    const auto block = std::span(reinterpret_cast<char*>(bytes.data()), bytes.capacity());
    const std::span<char> large = GetWholePages(block, kLargePage);
    const std::size_t end = static_cast<std::size_t>(large.data() - block.data()) + large.size();
    PrepareToFill(block.data(), std::max(size, end));
}

void ForgetPages(const void* file, std::size_t size) {
    madvise(const_cast<void*>(file), size, MADV_DONTNEED);
}

} // namespace platform
