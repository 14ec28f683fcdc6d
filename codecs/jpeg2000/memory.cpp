/*
 * Serves a memory resource from a pair of callbacks, with malloc and free in place of null ones,
 * and turns a null block into std::bad_alloc.
 */
#include "codecs/jpeg2000/memory.h"

#include <cstdlib>
#include <limits>

namespace {

void* DefaultAlloc(uint32_t size, void*) {
    return std::malloc(size);
}

int32_t DefaultFree(void* block, void*) {
    std::free(block);
    return JP2_Success;
}

} // namespace

// A context goes only with its own callback; the defaults ignore theirs.
JP2_Memory::JP2_Memory(JP2_Alloc_Callback alloc, void* allocContext, JP2_Free_Callback free,
                       void* freeContext)
    : m_alloc(alloc ? alloc : DefaultAlloc), m_allocContext(alloc ? allocContext : nullptr),
      m_free(free ? free : DefaultFree), m_freeContext(free ? freeContext : nullptr) {}

void* JP2_Memory::do_allocate(std::size_t size, std::size_t) {
    // The callback counts in 32 bits, so a larger size would be cut to a smaller block.
    if (size > std::numeric_limits<uint32_t>::max()) throw std::bad_alloc();
    void* block = m_alloc(static_cast<uint32_t>(size), m_allocContext);
    if (!block) throw std::bad_alloc();
    return block;
}

void JP2_Memory::do_deallocate(void* block, std::size_t, std::size_t) {
    m_free(block, m_freeContext);
}
