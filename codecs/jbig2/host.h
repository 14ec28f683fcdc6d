// What the caller of the codec gave it: memory and a place for messages. Every handle owns one JB2_Host,
// which outlives everything allocated through it.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "codecs/jbig2/jb2.h"

namespace jbig2 {

// The caller's allocate and free callbacks. Throws std::bad_alloc when there is no block to be had;
// the interface functions turn what nobody caught into JB2_ERROR_OUT_OF_MEMORY.
class JB2_Memory {
public:
    JB2_Memory(JB2_Alloc_Callback alloc, void* allocContext, JB2_Free_Callback free, void* freeContext)
        : m_alloc(alloc), m_allocContext(allocContext), m_free(free), m_freeContext(freeContext) {}
    JB2_Memory(const JB2_Memory&) = delete;
    JB2_Memory& operator=(const JB2_Memory&) = delete;

    [[nodiscard]] void* Alloc(std::uint64_t size);
    void Free(void* block) noexcept;

    // For the block that holds this object: nothing of it may be used afterwards.
    std::int32_t FreeItself(void* block) const { return m_free(block, m_freeContext); }

    // The first result other than 0 of the free callback since the last call.
    std::int32_t TakeFreeResult() { return std::exchange(m_freeResult, 0); }

private:
    JB2_Alloc_Callback m_alloc;
    void* m_allocContext;
    JB2_Free_Callback m_free;
    void* m_freeContext;
    std::int32_t m_freeResult = 0;
};

// Has no default constructor on purpose: a container that forgets the caller's memory doesn't compile.
template <class T>
class JB2_Allocator {
public:
    using value_type = T;
    using propagate_on_container_move_assignment = std::true_type;
    using propagate_on_container_swap = std::true_type;

    JB2_Allocator(JB2_Memory& memory) : m_memory(&memory) {} // NOLINT: containers take the memory itself
    template <class U>
    JB2_Allocator(const JB2_Allocator<U>& other) : m_memory(&other.Memory()) {}

    [[nodiscard]] T* allocate(std::size_t count) {
        if (count > UINT32_MAX / sizeof(T)) throw std::bad_alloc();
        return static_cast<T*>(m_memory->Alloc(count * sizeof(T)));
    }
    void deallocate(T* block, std::size_t) noexcept { m_memory->Free(block); }

    [[nodiscard]] JB2_Memory& Memory() const { return *m_memory; }
    template <class U>
    bool operator==(const JB2_Allocator<U>& other) const {
        return m_memory == &other.Memory();
    }

private:
    JB2_Memory* m_memory;
};

template <class T>
using JB2_Vector = std::vector<T, JB2_Allocator<T>>; // JB2_Vector<T> v(host.memory)

struct JB2_Deleter {
    JB2_Memory* memory = nullptr;
    template <class T>
    void operator()(T* object) const noexcept {
        object->~T();
        memory->Free(object);
    }
};

template <class T>
using JB2_Ptr = std::unique_ptr<T, JB2_Deleter>;

template <class T, class... Arguments>
[[nodiscard]] JB2_Ptr<T> JB2_New(JB2_Memory& memory, Arguments&&... arguments) {
    void* block = memory.Alloc(sizeof(T));
    try {
        return JB2_Ptr<T>(new (block) T(std::forward<Arguments>(arguments)...), JB2_Deleter{&memory});
    } catch (...) {
        memory.Free(block);
        throw;
    }
}

// Sends texts to the caller's message callback, cut into lines; silent without one.
class JB2_Message {
public:
    JB2_Message(JB2_Message_Callback callback, void* context) : m_callback(callback), m_context(context) {}

    // One text without the empty one that ends a report.
    void Send(std::int32_t severity, const char* format, ...) __attribute__((format(printf, 3, 4)));
    // A whole report: the text, then the empty text of the same severity.
    void Warn(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void Info(const char* format, ...) __attribute__((format(printf, 2, 3))); // one line, report not ended
    // A whole error report; returns the code, so a failing step reads `return message.Fail(code, "...")`.
    std::int32_t Fail(std::int32_t code, const char* format, ...) __attribute__((format(printf, 3, 4)));
    void End(std::int32_t severity) { Send(severity, "%s", ""); }

private:
    void SendList(std::int32_t severity, const char* format, std::va_list arguments);

    JB2_Message_Callback m_callback;
    void* m_context;
};

struct JB2_Host {
    JB2_Memory memory;
    JB2_Message message;
};

// Runs `step`, which may allocate; when memory runs out, reports `failure`.
template <class Step>
[[nodiscard]] std::int32_t JB2_Try_Alloc(JB2_Host& host, const char* failure, Step&& step) {
    try {
        step();
        return JB2_SUCCESS;
    } catch (const std::bad_alloc&) {
        return host.message.Fail(JB2_ERROR_OUT_OF_MEMORY, "%s", failure);
    }
}

// For "%ld" in messages: unsigned 32-bit values print as signed ones, 0xFFFFFFFF as -1.
inline long JB2_Long(std::uint32_t value) {
    return static_cast<std::int32_t>(value);
}

} // namespace jbig2
