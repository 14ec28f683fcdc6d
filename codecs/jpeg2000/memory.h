// All memory of a handle comes from its caller's callbacks. Containers take the handle's JP2_Memory as their
// memory resource; a refused allocation arrives as std::bad_alloc, which the interface functions turn into a
// result code.
#pragma once

#include "codecs/jpeg2000/jp2.h"

#include <memory>
#include <memory_resource>
#include <new>
#include <utility>
#include <vector>

class JP2_Memory final : public std::pmr::memory_resource {
public:
    // Null callbacks stand for the C library's own.
    JP2_Memory(JP2_Alloc_Callback alloc, void* allocContext, JP2_Free_Callback free, void* freeContext);

private:
    void* do_allocate(std::size_t size, std::size_t alignment) override;
    void do_deallocate(void* block, std::size_t size, std::size_t alignment) override;
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override {
        return this == &other;
    }

    JP2_Alloc_Callback m_alloc;
    void* m_allocContext;
    JP2_Free_Callback m_free;
    void* m_freeContext;
};

// Both kinds of handle begin their life with their kind's tag and own the memory that they stand in.
template <typename Handle>
bool JP2_Is_Valid(const Handle* handle) {
    return handle && handle->tag == Handle::validTag;
}
template <typename Handle>
void JP2_Destroy(Handle* handle) {
    JP2_Memory memory = handle->memory; // outlives the handle that it frees
    handle->tag = 0;
    handle->~Handle();
    memory.deallocate(handle, sizeof(Handle));
}

// Elements that hold containers themselves get the memory as a constructor argument:
// list.emplace_back(memory).
template <typename T>
using JP2_Vector = std::pmr::vector<T>;

// Owns one object made by JP2_New. T must be destroyed as what it was made: no derived classes.
template <typename T>
struct JP2_Deleter {
    std::pmr::memory_resource* memory = nullptr;
    void operator()(T* object) const {
        object->~T();
        memory->deallocate(object, sizeof(T), alignof(T));
    }
};
template <typename T>
using JP2_Owned = std::unique_ptr<T, JP2_Deleter<T>>;

template <typename T, typename... Arguments>
JP2_Owned<T> JP2_New(std::pmr::memory_resource* memory, Arguments&&... arguments) {
    void* block = memory->allocate(sizeof(T), alignof(T));
    try {
        return JP2_Owned<T>(new (block) T(std::forward<Arguments>(arguments)...), JP2_Deleter<T>{memory});
    } catch (...) {
        memory->deallocate(block, sizeof(T), alignof(T));
        throw;
    }
}
