/*
 * Moves bytes between the codec and the caller's callbacks. Cached reads go through fixed-size
 * blocks fetched on first use, and the field and bit readers on top keep their own positions.
 * Writes collect in one pending run, while header bits go straight into a byte vector. Bit writer
 * and reader mirror each other: the byte that Flush adds after 0xFF is the one that Align steps
 * over.
 */
#include "codecs/jpeg2000/stream.h"

#include "common/byteorder.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

constexpr uint32_t readBlockSize = 10240;
constexpr std::size_t joinedWriteSize = 65536;

} // namespace

JP2_Stream::JP2_Stream(std::pmr::memory_resource* memory, JP2_Read_Callback read, void* context)
    : m_read(read), m_context(context), m_blocks(memory), m_direct(memory) {}

uint32_t JP2_Stream::Read(uint32_t offset, std::span<uint8_t> buffer) {
    // Keeps offset + size within 32 bits, so the additions below cannot wrap.
    const uint32_t size = static_cast<uint32_t>(std::min<uint64_t>(buffer.size(), UINT32_MAX - offset));
    if (!m_cached) return size == 0 ? 0 : std::min(size, m_read(buffer.data(), offset, size, m_context));
    uint32_t done = 0;
    // A read may span blocks: 20 bytes at offset 10230 take 10 from block 0 and 10 from block 1.
    // Behind a short last block Peek is empty, which ends the loop.
    while (done < size) {
        const std::span<const uint8_t> bytes = Peek(offset + done);
        if (bytes.empty()) break;
        const uint32_t count = std::min(size - done, static_cast<uint32_t>(bytes.size()));
        std::memcpy(buffer.data() + done, bytes.data(), count);
        done += count;
    }
    return done;
}

std::span<const uint8_t> JP2_Stream::Peek(uint32_t offset) {
    if (!m_cached) {
        m_direct.resize(readBlockSize);
        m_direct.resize(std::min(readBlockSize, m_read(m_direct.data(), offset, readBlockSize, m_context)));
        return m_direct;
    }
    const Block& block = Load(offset / readBlockSize);
    // Behind the end of a short block the limit keeps subspan in range and makes the result empty.
    return std::span<const uint8_t>(block).subspan(
        std::min<std::size_t>(offset % readBlockSize, block.size()));
}

JP2_Stream::Block& JP2_Stream::Load(uint32_t index) {
    if (index >= m_blocks.size()) m_blocks.resize(index + 1);
    Block& block = m_blocks[index];
    // Empty means not fetched. A block behind the end of the data stays empty, so the callback is
    // asked again at the next access.
    if (block.empty()) {
        block.resize(readBlockSize);
        block.resize(
            std::min(readBlockSize, m_read(block.data(), index * readBlockSize, readBlockSize, m_context)));
    }
    return block;
}

int32_t JP2_Stream::Read_U8(uint32_t offset, uint8_t& value) {
    return Read(offset, {&value, 1}) == 1 ? JP2_Success : JP2_Failure_Read;
}

int32_t JP2_Stream::Read_U16(uint32_t offset, uint16_t& value) {
    uint8_t bytes[2];
    if (Read(offset, bytes) != sizeof(bytes)) return JP2_Failure_Read;
    value = common::LoadBigEndian<uint16_t>(bytes);
    return JP2_Success;
}

int32_t JP2_Stream::Read_U32(uint32_t offset, uint32_t& value) {
    uint8_t bytes[4];
    if (Read(offset, bytes) != sizeof(bytes)) return JP2_Failure_Read;
    value = common::LoadBigEndian<uint32_t>(bytes);
    return JP2_Success;
}

void JP2_Stream::Set_Cached(bool cached) {
    if (cached == m_cached) return;
    m_cached = cached;
    // Ends the life of spans that Peek returned from the blocks.
    m_blocks.clear();
    m_blocks.shrink_to_fit();
}

std::optional<uint32_t> JP2_Fields::Next(uint32_t size) {
    uint8_t bytes[4] = {};
    // The bytes fill the end of a zeroed array, so 0x12 0x34 becomes 0x00001234. The size must not
    // exceed 4, and a failure leaves the position unchanged.
    if (size > Left() || m_stream.Read(m_position, std::span(bytes).last(size)) != size) return std::nullopt;
    m_position += size;
    return common::LoadBigEndian<uint32_t>(bytes);
}

bool JP2_Fields::Holds(uint64_t size) const {
    uint8_t last = 0;
    // Probing the last byte avoids reading the rest.
    return size == 0 || (size <= Left() &&
                         m_stream.Read_U8(static_cast<uint32_t>(m_position + size - 1), last) == JP2_Success);
}

int32_t JP2_Bit_Reader::Seek(uint32_t position) {
    m_position = position;
    m_current = 0;
    m_left = 0;
    m_bytes = m_stream->Peek(position);
    return m_bytes.empty() ? JP2_More_Bytes_Required : JP2_Success;
}

uint32_t JP2_Bit_Reader::Read() {
    if (m_left == 0) {
        if (m_bytes.empty()) m_bytes = m_stream->Peek(m_position);
        if (m_bytes.empty()) return endOfData;
        const uint8_t next = m_bytes.front();
        // After 0xFF comes a stuffed 0 bit; a 1 in its place means a marker.
        if (m_current == 0xFF && next >= 0x80) return endOfData;
        // With 7 bits left the first shift is by 6, which passes over the stuffed top bit.
        m_left = m_current == 0xFF ? 7 : 8;
        m_current = next;
        m_bytes = m_bytes.subspan(1);
        ++m_position;
    }
    return m_current >> --m_left & 1;
}

void JP2_Bit_Reader::Align() {
    // A header never ends on 0xFF: the byte with the stuffed bit belongs to it.
    Seek(m_current == 0xFF ? m_position + 1 : m_position);
}

void JP2_Bit_Reader::Skip_SOP() {
    // The segment has 6 bytes: marker, length and packet number, 2 each. Seek drops unread bits,
    // so the position must already be aligned.
    if (At_Marker(0x91)) Seek(m_position + 6);
}

void JP2_Bit_Reader::Skip_EPH() {
    if (At_Marker(0x92)) Seek(m_position + 2);
}

bool JP2_Bit_Reader::At_Marker(uint8_t code) {
    uint16_t marker = 0;
    return m_stream->Read_U16(m_position, marker) == JP2_Success && marker == (0xFF00 | code);
}

int32_t JP2_Write_Sink::Write(std::span<const uint8_t> bytes, uint32_t offset) {
    if (m_result != JP2_Success) return m_result;
    if (!m_write) return m_result = JP2_Write_Callback_Undefined;
    if (bytes.size() > UINT32_MAX - offset) return m_result = JP2_Failure_Write;
    const bool adjacent = offset == m_pendingOffset + m_pending.size();
    // The pending bytes form one contiguous run. With 10 of them at offset 100, a write at 110
    // joins them, while one at 50 sends them off first. A failure returned here stems from those
    // earlier bytes.
    if ((!adjacent || m_pending.size() + bytes.size() > joinedWriteSize) && Flush() != JP2_Success)
        return m_result;
    if (m_pending.empty()) m_pendingOffset = offset;
    m_pending.insert(m_pending.end(), bytes.begin(), bytes.end());
    // A maximum, so that rewriting earlier bytes leaves the place for Append unchanged.
    m_extent = std::max(m_extent, offset + static_cast<uint32_t>(bytes.size()));
    return JP2_Success;
}

int32_t JP2_Write_Sink::Flush() {
    if (m_result == JP2_Success && !m_pending.empty())
        m_result =
            m_write(m_pending.data(), m_pendingOffset, static_cast<uint32_t>(m_pending.size()), m_context);
    m_pending.clear();
    return m_result;
}

void JP2_Bit_Writer::Put_Bit(uint32_t bit) {
    if (m_free == 0) {
        // A byte after 0xFF starts with a stuffed 0, so that no marker can appear.
        m_free = m_current == 0xFF ? 7 : 8;
        m_current = 0;
        m_out.push_back(0);
    }
    m_current |= static_cast<uint8_t>((bit & 1) << --m_free);
    m_out.back() = m_current;
}

// The count drops before the shift: 5 in 3 bits goes out as 1, 0, 1.
void JP2_Bit_Writer::Put_Bits(uint32_t value, uint32_t count) {
    while (count-- > 0) Put_Bit(value >> count);
}

void JP2_Bit_Writer::Flush() {
    if (m_current == 0xFF) m_out.push_back(0);
    m_current = 0;
    m_free = 0;
}
