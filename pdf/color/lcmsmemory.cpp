#include "pdf/color/lcmsmemory.h"

#include "platform/time.h"

#include <array>
#include <cstddef>
#include <cstdlib>
#include <functional>
#include <lcms2_plugin.h>
#include <memory_resource>
#include <mutex>
#include <new>
#include <utility>

namespace PDF {
namespace {

constexpr cmsUInt32Number kLargestBlock = 512 << 20; // only damaged profiles ask for more

thread_local bool t_hasFailed = false;

// Little CMS ends the process where it gets no memory for some of its small blocks. They come from here then:
// it goes on to the end of what it does, and that is thrown away.
class CReserve {
public:
    [[nodiscard]] void* Allocate(std::size_t size) {
        const std::lock_guard lock(m_lock);
        try {
            void* const block = m_memory.allocate(size);
            ++m_blocks;
            return block;
        } catch (const std::bad_alloc&) {
            return nullptr;
        }
    }
    [[nodiscard]] bool Holds(const void* block) const {
        const std::less<const void*> isBefore;
        return !isBefore(block, m_bytes.data()) && isBefore(block, m_bytes.data() + m_bytes.size());
    }
    void Free() {
        const std::lock_guard lock(m_lock);
        if (--m_blocks == 0) m_memory.release();
    }

private:
    std::mutex m_lock;
    std::array<std::byte, 1 << 20> m_bytes;
    std::pmr::monotonic_buffer_resource m_memory{m_bytes.data(), m_bytes.size(),
                                                 std::pmr::null_memory_resource()};
    int m_blocks = 0;
};

// Never destroyed, and no memory that is in use before it is needed.
CReserve& GetReserve() {
    alignas(CReserve) static std::array<std::byte, sizeof(CReserve)> place;
    static CReserve& reserve = *::new (place.data()) CReserve;
    return reserve;
}

void* Allocate(cmsContext, cmsUInt32Number size) {
    if (size > kLargestBlock) return nullptr;
    if (void* const block = std::malloc(size)) return block;
    t_hasFailed = true;
    return GetReserve().Allocate(size);
}

void Free(cmsContext, void* block) {
    if (GetReserve().Holds(block))
        GetReserve().Free();
    else
        std::free(block);
}

// Only lists grow, and Little CMS can do without the larger one.
void* Reallocate(cmsContext context, void* block, cmsUInt32Number size) {
    if (!block) return Allocate(context, size);
    if (size > kLargestBlock) return nullptr;
    void* const moved = GetReserve().Holds(block) ? nullptr : std::realloc(block, size);
    if (!moved) t_hasFailed = true;
    return moved;
}

cmsContext CreateContext() {
    // Little CMS asks for the time, and whoever does so first prepares the time zone: let it be us, who hold
    // a lock that ThreadSanitizer sees.
    static_cast<void>(platform::Local(0));
    cmsPluginMemHandler memory{};
    memory.base = {cmsPluginMagicNumber, 2000, cmsPluginMemHandlerSig, nullptr};
    memory.MallocPtr = &Allocate;
    memory.FreePtr = &Free;
    memory.ReallocPtr = &Reallocate;
    const cmsContext context = cmsCreateContext(&memory, nullptr);
    const bool hasFailed = std::exchange(t_hasFailed, false);
    if (context && !hasFailed) return context;
    // Its first block doesn't come from here. To go on without a context would mean not to hear of failures.
    if (context) cmsDeleteContext(context);
    throw std::bad_alloc();
}

} // namespace

cmsContext GetLcmsContext() {
    static const cmsContext context = CreateContext();
    return context;
}

void CheckLcmsMemory() {
    if (std::exchange(t_hasFailed, false)) throw std::bad_alloc();
}

} // namespace PDF
