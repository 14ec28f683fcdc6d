#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstring>
#include <memory>
#include <utility>

namespace BSE {

// Bytes that stay inside the object while there are at most N of them and move to the heap when they outgrow
// it: for short texts that are made in great numbers, such as the tokens of a file. The owner keeps the
// length. Throws std::bad_alloc, and keeps its contents then.
template <std::size_t N = 8>
class CBuffer {
public:
    CBuffer() = default;
    // All bytes up to the capacity are zero.
    explicit CBuffer(std::size_t size) { ReallocateZeroed(size); }
    CBuffer(const CBuffer& other) { *this = other; }
    CBuffer(CBuffer&& other) noexcept { *this = std::move(other); }
    CBuffer& operator=(const CBuffer& other) {
        if (this == &other) return *this;
        Reallocate(other.m_capacity);
        std::memcpy(GetData(), other.GetData(), m_capacity);
        return *this;
    }
    CBuffer& operator=(CBuffer&& other) noexcept {
        m_inline = other.m_inline;
        m_heap = std::move(other.m_heap);
        m_capacity = std::exchange(other.m_capacity, N);
        return *this;
    }

    // The capacity that a request for `size` bytes gets.
    [[nodiscard]] static constexpr std::size_t GetAllocSize(std::size_t size) {
        if (size <= N) return N;
        if (size < 4096) return std::bit_ceil(std::max<std::size_t>(size, 32));
        return size + (4096 - size % 4096) % 4096;
    }

    // Makes room for `size` bytes, or gives room back, and keeps what fits. Bytes gained are undefined.
    void Reallocate(std::size_t size) {
        const std::size_t capacity = GetAllocSize(size);
        if (capacity == m_capacity) return;
        if (capacity == N) {
            std::memcpy(m_inline.data(), m_heap.get(), N);
            m_heap.reset();
        } else {
            auto heap = std::make_unique_for_overwrite<unsigned char[]>(capacity);
            std::memcpy(heap.get(), GetData(), std::min(capacity, m_capacity));
            m_heap = std::move(heap);
        }
        m_capacity = capacity;
    }
    void ReallocateZeroed(std::size_t size) {
        const std::size_t before = m_capacity;
        Reallocate(size);
        if (m_capacity > before) std::memset(GetData() + before, 0, m_capacity - before);
    }
    void Clear() { *this = CBuffer(); }

    [[nodiscard]] unsigned char* GetData() { return m_heap ? m_heap.get() : m_inline.data(); }
    [[nodiscard]] const unsigned char* GetData() const { return m_heap ? m_heap.get() : m_inline.data(); }
    [[nodiscard]] std::size_t GetCapacity() const { return m_capacity; }

private:
    std::array<unsigned char, N> m_inline{};
    std::unique_ptr<unsigned char[]> m_heap;
    std::size_t m_capacity = N;
};

} // namespace BSE
