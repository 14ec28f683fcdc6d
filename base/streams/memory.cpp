/*
 * Keeps bytes in memory behind the stream interface, in equal-sized chunks or in one contiguous
 * vector. A chunked stream and its duplicates hold one shared table of chunks with a common
 * length, while each has its own position, so what one writes the others can read. Reading and
 * in-place access both go through GetChunk, which hands out one piece at a time. The buffered
 * reader at the end takes the same pieces as its buffer and copies nothing.
 */
#include "base/streams/memory.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace BSE {
namespace {

// Positions can come from damaged files. No writer leaves gaps this large.
constexpr std::uint64_t kLargestGap = std::uint64_t{1} << 30;
constexpr std::uint64_t kSmallestChunk = 256;

// Stands in for chunks that were never allocated, so reading a skipped gap costs no memory.
constexpr std::array<unsigned char, kBufferSize> kZeros{};

// Where SetPos(position) leads in a stream of that length: negative positions count back from the end.
std::uint64_t Resolve(std::int64_t position, std::uint64_t length) {
    if (position >= 0) return static_cast<std::uint64_t>(position);
    // Negating after the cast also works for INT64_MIN, which has no positive counterpart. With a
    // length of 10, position -3 leads to 7 and -20 to 0.
    const std::uint64_t back = -static_cast<std::uint64_t>(position);
    return length - std::min(back, length);
}

// Skip(count) as a position, kept within the range of SetPos.
std::int64_t Advance(std::uint64_t position, std::uint64_t count) {
    // Without the cap, a huge count would wrap round or turn negative, and SetPos would count it
    // back from the end.
    const std::uint64_t limit = INT64_MAX;
    return static_cast<std::int64_t>(count > limit - position ? limit : position + count);
}

} // namespace

// A chunk that was skipped over by SetPos isn't allocated until something is written there. What lies behind
// the length has no value yet.
struct CMemoryStream::Chunks {
    explicit Chunks(std::uint64_t chunkSize) : size(chunkSize) {}

    [[nodiscard]] std::unique_ptr<unsigned char[]> MakeChunk(std::uint64_t index) const {
        // A chunk that begins before the length already counts as data that read as zeros, so it
        // must start out zeroed. One that begins at the length or behind it is filled by Write
        // from its first byte.
        return index * size < length ? std::make_unique<unsigned char[]>(size)
                                     : std::make_unique_for_overwrite<unsigned char[]>(size);
    }

    // Expects `end` behind the length. With chunks of 8192, a length of 10000 and an end of 20000,
    // the table grows to 3 entries, the last 6384 bytes of chunk 1 are cleared, and chunk 2 stays
    // null.
    void FillGap(std::uint64_t end) {
        Cover(end);
        const std::uint64_t offset = length % size;
        if (unsigned char* chunk = offset != 0 ? table[length / size].get() : nullptr)
            std::memset(chunk + offset, 0, std::min(size - offset, end - length));
        length = end;
    }

    void Cover(std::uint64_t end) {
        const std::uint64_t needed = (end + size - 1) / size;
        if (needed > table.size()) table.resize(needed);
    }

    std::uint64_t size;
    std::uint64_t length = 0;
    std::vector<std::unique_ptr<unsigned char[]>> table;
};

CMemoryStream::CMemoryStream(std::uint64_t initialSize, std::uint64_t chunkSize)
    : m_chunks(std::make_shared<Chunks>(chunkSize ? std::max(chunkSize, kSmallestChunk) : kBufferSize)) {
    // Only the table of pointers is reserved, and for no more than 1 GiB; chunks are allocated
    // when they are written.
    m_chunks->table.reserve(std::min(initialSize, kLargestGap) / m_chunks->size + 1);
}

// The chunk is at least as large as the data, so GetChunk(0) returns them all in one piece.
CMemoryStream::CMemoryStream(std::span<const unsigned char> bytes)
    : CMemoryStream(bytes.size(), std::max<std::uint64_t>(bytes.size(), kBufferSize)) {
    Write(bytes.data(), bytes.size());
    m_position = 0;
}

CMemoryStream::CMemoryStream(std::shared_ptr<Chunks> chunks) : m_chunks(std::move(chunks)) {}

std::int64_t CMemoryStream::GetLength() {
    return static_cast<std::int64_t>(m_chunks->length);
}

bool CMemoryStream::Rewind() {
    m_position = 0;
    return true;
}

bool CMemoryStream::Skip(std::uint64_t count) {
    // Has to come first: as a plain count, kToEnd would be taken for a move far behind the end.
    if (count == kToEnd) {
        m_position = m_chunks->length;
        return true;
    }
    return SetPos(Advance(m_position, count));
}

bool CMemoryStream::SetPos(std::int64_t position) {
    const std::uint64_t target = Resolve(position, m_chunks->length);
    if (target > m_chunks->length) {
        // A refused move leaves position and length as they were. An accepted one extends the
        // length at once, also for the duplicates, so the position never lies behind the length.
        if (target - m_chunks->length > kLargestGap) return false;
        m_chunks->FillGap(target);
    }
    m_position = target;
    return true;
}

std::span<const unsigned char> CMemoryStream::GetChunk(std::uint64_t position) const {
    if (position >= m_chunks->length) return {};
    const std::uint64_t offset = position % m_chunks->size;
    const std::uint64_t size = std::min(m_chunks->size - offset, m_chunks->length - position);
    const unsigned char* chunk = m_chunks->table[position / m_chunks->size].get();
    // The offset doesn't matter among zeros. A missing chunk larger than 8192 bytes comes in
    // several pieces, so callers must go on until they get an empty span.
    if (!chunk) return {kZeros.data(), std::min<std::uint64_t>(size, kZeros.size())};
    return {chunk + offset, size};
}

std::uint64_t CMemoryStream::Read(unsigned char* to, std::uint64_t count) {
    std::uint64_t total = 0;
    while (total < count) {
        const std::span<const unsigned char> piece = GetChunk(m_position);
        if (piece.empty()) break;
        const std::uint64_t size = std::min<std::uint64_t>(piece.size(), count - total);
        std::memcpy(to + total, piece.data(), size);
        total += size;
        m_position += size;
    }
    return total;
}

std::uint64_t CMemoryStream::Write(const unsigned char* from, std::uint64_t count) {
    Chunks& chunks = *m_chunks;
    // The table must have its entries before the loop indexes it. With chunks of 8192, 5 bytes at
    // position 8190 go 2 into chunk 0 and 3 into chunk 1.
    chunks.Cover(m_position + count);
    for (std::uint64_t left = count; left > 0;) {
        std::unique_ptr<unsigned char[]>& chunk = chunks.table[m_position / chunks.size];
        if (!chunk) chunk = chunks.MakeChunk(m_position / chunks.size);
        const std::uint64_t offset = m_position % chunks.size;
        const std::uint64_t size = std::min(chunks.size - offset, left);
        std::memcpy(chunk.get() + offset, from, size);
        from += size;
        left -= size;
        m_position += size;
        // Overwriting in the middle must not shorten the stream. MakeChunk also relies on the
        // length being current for each new chunk.
        chunks.length = std::max(chunks.length, m_position);
    }
    return count;
}

CByteStreamPtr CMemoryStream::Duplicate() {
    return new CMemoryStream(m_chunks);
}

bool CBufferStream::Rewind() {
    m_position = 0;
    return true;
}

bool CBufferStream::Skip(std::uint64_t count) {
    if (count == kToEnd) {
        m_position = m_buffer.size();
        return true;
    }
    return SetPos(Advance(m_position, count));
}

bool CBufferStream::SetPos(std::int64_t position) {
    const std::uint64_t target = Resolve(position, m_buffer.size());
    if (target > m_buffer.size()) {
        if (target - m_buffer.size() > kLargestGap) return false;
        // The vector fills the new bytes with zeros.
        m_buffer.resize(target);
    }
    m_position = target;
    return true;
}

std::uint64_t CBufferStream::Read(unsigned char* to, std::uint64_t count) {
    if (m_position >= m_buffer.size()) return 0; // the owner may have shortened the buffer
    count = std::min<std::uint64_t>(count, m_buffer.size() - m_position);
    std::copy_n(m_buffer.begin() + static_cast<std::ptrdiff_t>(m_position), count, to);
    m_position += count;
    return count;
}

std::uint64_t CBufferStream::Write(const unsigned char* from, std::uint64_t count) {
    // Keeps memcpy away from the null pointer that an empty vector may return.
    if (count == 0) return 0;
    if (m_position + count > m_buffer.size()) m_buffer.resize(m_position + count);
    std::memcpy(m_buffer.data() + m_position, from, count);
    m_position += count;
    return count;
}

CMemoryInputStream::CMemoryInputStream(CObjectPtr<CMemoryStream> memory, ByteOrder order)
    : m_memory(std::move(memory)) {
    m_source = m_memory;
    m_order = order;
    if (m_memory) m_knownLength = m_memory->GetLength();
}

bool CMemoryInputStream::FillBuffer() {
    if (!m_memory) return false;
    const std::int64_t next = GetBufferEnd();
    // Continues where the last buffer ended. The span stays valid while the memory stream grows,
    // because only the table's pointers move, not the chunks.
    const std::span<const unsigned char> chunk = m_memory->GetChunk(static_cast<std::uint64_t>(next));
    if (chunk.empty()) return false;
    SetBuffer(chunk, next);
    return true;
}

} // namespace BSE
