// Byte access: the decoder's cached reads, the packet-header bit reader, the encoder's write sink and bit
// writer.
#pragma once

#include "codecs/jpeg2000/memory.h"

#include "common/byteorder.h"

#include <optional>
#include <span>

// The caller's data, read through its callback and kept in blocks, so that many small reads cost few calls.
class JP2_Stream {
public:
    JP2_Stream(std::pmr::memory_resource* memory, JP2_Read_Callback read, void* context);

    // Fills the buffer; returns the number of bytes delivered, fewer at the end of the data.
    uint32_t Read(uint32_t offset, std::span<uint8_t> buffer);
    // The bytes from the offset on that lie in one cached block; empty at the end of the data. They stay
    // valid until the stream reads again.
    std::span<const uint8_t> Peek(uint32_t offset);

    // Big-endian numbers; JP2_Failure_Read when the data ends before them.
    int32_t Read_U8(uint32_t offset, uint8_t& value);
    int32_t Read_U16(uint32_t offset, uint16_t& value);
    int32_t Read_U32(uint32_t offset, uint32_t& value);

    // Without the cache every read goes straight to the callback.
    void Set_Cached(bool cached);

private:
    using Block = JP2_Vector<uint8_t>;
    Block& Load(uint32_t index);

    JP2_Read_Callback m_read;
    void* m_context;
    bool m_cached = true;
    JP2_Vector<Block> m_blocks;
    Block m_direct;
};

// Reads forward through one box or marker segment, never past its end.
class JP2_Fields {
public:
    JP2_Fields(JP2_Stream& stream, uint32_t position, uint32_t end)
        : m_stream(stream), m_position(position), m_end(end) {}

    // The next big-endian number of up to 4 bytes; nothing at the end of the segment or of the data.
    std::optional<uint32_t> Next(uint32_t size);
    // Whether the segment and the data hold that many more bytes.
    bool Holds(uint64_t size) const;
    uint32_t Position() const { return m_position; }
    uint32_t Left() const { return m_end - m_position; }

private:
    JP2_Stream& m_stream;
    uint32_t m_position;
    uint32_t m_end;
};

// Packet headers, bit by bit with the bit-stuffing rule of ISO/IEC 15444-1 B.10.1.
class JP2_Bit_Reader {
public:
    static constexpr uint32_t endOfData = 255;

    explicit JP2_Bit_Reader(JP2_Stream& stream) : m_stream(&stream) {}

    int32_t Seek(uint32_t position);
    // 0 or 1, or endOfData where the data ends or a marker stands.
    uint32_t Read();
    // Moves past the header's last byte; JP2_Bit_Reader::Position is then where the next thing starts.
    void Align();
    // Markers that may, but need not, stand around a header.
    void Skip_SOP();
    void Skip_EPH();
    uint32_t Position() const { return m_position; }

private:
    bool At_Marker(uint8_t code);

    JP2_Stream* m_stream;
    std::span<const uint8_t> m_bytes; // from m_position on
    uint32_t m_position = 0;          // the byte behind the current one
    uint8_t m_current = 0;
    uint8_t m_left = 0; // bits not yet read of the current byte
};

// Appends a big-endian number.
template <std::unsigned_integral T>
void JP2_Put(JP2_Vector<uint8_t>& out, T value) {
    out.resize(out.size() + sizeof(T));
    common::StoreBigEndian(out.data() + out.size() - sizeof(T), value);
}

// Everything the encoder writes, at explicit offsets. Adjacent writes are joined, so Flush must come before
// the end; the first failure sticks and is returned by every later call.
class JP2_Write_Sink {
public:
    explicit JP2_Write_Sink(std::pmr::memory_resource* memory) : m_pending(memory) {}

    void Set_Callback(JP2_Write_Callback write) { m_write = write; }
    void Set_Context(void* context) { m_context = context; }
    bool Has_Callback() const { return m_write != nullptr; }

    int32_t Write(std::span<const uint8_t> bytes, uint32_t offset);
    int32_t Append(std::span<const uint8_t> bytes) { return Write(bytes, m_extent); }
    int32_t Flush();
    // One past the highest byte written so far.
    uint32_t Extent() const { return m_extent; }

private:
    JP2_Write_Callback m_write = nullptr;
    void* m_context = nullptr;
    JP2_Vector<uint8_t> m_pending;
    uint32_t m_pendingOffset = 0;
    uint32_t m_extent = 0;
    int32_t m_result = JP2_Success;
};

// Packet headers as they are written; the bytes grow as needed.
class JP2_Bit_Writer {
public:
    explicit JP2_Bit_Writer(JP2_Vector<uint8_t>& out) : m_out(out) {}

    void Put_Bit(uint32_t bit);
    // The low `count` bits, most significant first.
    void Put_Bits(uint32_t value, uint32_t count);
    // Ends at a byte boundary, never on 0xFF.
    void Flush();

private:
    JP2_Vector<uint8_t>& m_out;
    uint8_t m_current = 0;
    uint8_t m_free = 0; // bits still free in the last byte
};
