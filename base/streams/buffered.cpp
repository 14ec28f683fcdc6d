#include "base/streams/buffered.h"

#include "base/format.h"
#include "base/trace.h"
#include "common/byteorder.h"

#include <algorithm>
#include <cstring>

namespace BSE {
namespace {

constexpr std::uint64_t kLargestBlock = 65536;

} // namespace

// A source with a size of its own (rows of pixels, or single bytes where nothing may be read ahead) is read
// in that size.
CBufferedInputStream::CBufferedInputStream(CByteStreamPtr source, ByteOrder order,
                                           std::uint64_t preferredSize)
    : m_order(order), m_source(std::move(source)) {
    if (!m_source.IsValid()) {
        m_source.Reset();
        return;
    }
    m_knownLength = m_source->GetLength();
    m_firstSize = m_source->GetBufferSize();
    if (m_firstSize == kBufferSize) m_firstSize = preferredSize;
    m_firstSize = std::max<std::uint64_t>(m_firstSize, 1);
    m_capacity = m_firstSize;
    m_buffer = std::make_unique_for_overwrite<unsigned char[]>(m_capacity);
    SetBuffer({m_buffer.get(), 0}, 0);
}

void CBufferedInputStream::SetBuffer(std::span<const unsigned char> bytes, std::int64_t start) {
    m_begin = m_next = bytes.data();
    m_end = m_begin + bytes.size();
    m_start = start;
}

bool CBufferedInputStream::IsValid() const {
    return m_source != nullptr; // a decoder that met damage can still be rewound
}

std::int64_t CBufferedInputStream::GetLength() {
    return m_knownLength;
}

bool CBufferedInputStream::IsSeekable() const {
    return m_source && m_source->IsSeekable();
}

std::uint64_t CBufferedInputStream::GetBufferSize() const {
    return m_source ? m_source->GetBufferSize() : 1;
}

bool CBufferedInputStream::IsFile() const {
    return m_source && m_source->IsFile();
}

std::u16string CBufferedInputStream::GetName() const {
    return m_source ? m_source->GetName() : std::u16string();
}

bool CBufferedInputStream::HasFailed() const {
    return m_source && m_source->HasFailed();
}

bool CBufferedInputStream::FillBuffer() {
    const std::int64_t next = GetBufferEnd();
    if (!m_buffer || (m_source->IsSeekable() && !m_source->SetPos(next))) return false;
    std::uint64_t size = m_firstSize;
    unsigned char* to = m_buffer.get();
    std::unique_ptr<unsigned char[]> larger;
    if (size == kBufferSize && m_end - m_begin >= static_cast<std::ptrdiff_t>(size)) {
        size = kLargestBlock;
        if (m_capacity < size) {
            larger = std::make_unique_for_overwrite<unsigned char[]>(size);
            to = larger.get();
        }
    }
    const std::uint64_t got = m_source->Read(to, size);
    if (got == 0) return false;
    if (larger) {
        m_buffer = std::move(larger);
        m_capacity = size;
    }
    SetBuffer({to, got}, next);
    return true;
}

// Large requests skip the buffer, which is used up here.
std::uint64_t CBufferedInputStream::ReadDirectly(unsigned char* to, std::uint64_t count) {
    const std::int64_t next = GetBufferEnd();
    if (m_source->IsSeekable() && !m_source->SetPos(next)) return 0;
    const std::uint64_t got = m_source->Read(to, count);
    if (got > 0) SetBuffer({m_buffer.get(), 0}, next + static_cast<std::int64_t>(got));
    return got;
}

std::uint64_t CBufferedInputStream::Read(unsigned char* to, std::uint64_t count) {
    std::uint64_t total = 0;
    while (total < count) {
        if (m_next == m_end) {
            if (m_buffer && count - total >= m_capacity) {
                const std::uint64_t got = ReadDirectly(to + total, count - total);
                if (got == 0) break;
                total += got;
                continue;
            }
            if (!FillBuffer()) break;
        }
        const std::uint64_t size = std::min<std::uint64_t>(count - total, m_end - m_next);
        std::memcpy(to + total, m_next, size);
        m_next += size;
        total += size;
    }
    return total;
}

std::uint64_t CBufferedInputStream::Write(const unsigned char*, std::uint64_t) {
    Trace(TraceSeverity::Error, "Stream", "Writing to input stream.");
    return 0;
}

bool CBufferedInputStream::Rewind() {
    if (m_start != 0) {
        SetBuffer({m_buffer.get(), 0}, 0);
        if (m_source && !m_source->IsSeekable()) return m_source->Rewind();
    }
    m_next = m_begin;
    return true;
}

bool CBufferedInputStream::SkipForward(std::int64_t position) {
    while (position >= GetBufferEnd()) {
        m_next = m_end;
        if (!FillBuffer()) return position == GetBufferEnd();
    }
    m_next = m_begin + (position - m_start);
    return true;
}

bool CBufferedInputStream::Skip(std::uint64_t count) {
    if (count == 0 || count == kToEnd) return true;
    if (count > static_cast<std::uint64_t>(INT64_MAX - GetPos())) return false;
    const std::int64_t target = GetPos() + static_cast<std::int64_t>(count);
    return IsSeekable() ? SetPos(target) : SkipForward(target);
}

bool CBufferedInputStream::SetPos(std::int64_t position) {
    if (position == GetPos()) return true;
    if (!m_source || position < -1) return false;
    if (position == -1) {
        m_knownLength = m_source->GetLength();
        if (m_knownLength >= 0) return SetPos(m_knownLength);
        do m_next = m_end;
        while (FillBuffer());
        return true;
    }
    if (position == 0) return Rewind();
    if (position >= m_start && position < GetBufferEnd()) {
        m_next = m_begin + (position - m_start);
        return true;
    }
    if (!IsSeekable()) {
        if (position < m_start && !Rewind()) return false;
        SkipForward(position);
        return true;
    }

    // Near the end a whole block is read that ends with the data: what is looked for there is read backwards.
    const auto block = static_cast<std::int64_t>(m_firstSize);
    std::int64_t start = position;
    if (m_knownLength >= 0 && start > m_knownLength - block) m_knownLength = m_source->GetLength();
    if (m_knownLength >= 0 && start > m_knownLength - block)
        start = std::max<std::int64_t>(m_knownLength - block, 0);
    SetBuffer({m_buffer.get(), 0}, start);
    if (!FillBuffer()) return false;
    SkipForward(position);
    return true;
}

std::int32_t CBufferedInputStream::ReadInt16() {
    unsigned char bytes[2];
    if (Read(bytes, sizeof bytes) < sizeof bytes) return -1;
    return m_order == ByteOrder::Big ? common::LoadBigEndian<std::uint16_t>(bytes)
                                     : common::LoadLittleEndian<std::uint16_t>(bytes);
}

std::int32_t CBufferedInputStream::ReadInt32() {
    unsigned char bytes[4];
    if (Read(bytes, sizeof bytes) < sizeof bytes) return -1;
    return static_cast<std::int32_t>(m_order == ByteOrder::Big
                                         ? common::LoadBigEndian<std::uint32_t>(bytes)
                                         : common::LoadLittleEndian<std::uint32_t>(bytes));
}

bool CBufferedInputStream::ReadLine(std::string& line, std::size_t longest) {
    line.clear();
    if (PeekByte() < 0) return false;
    for (int byte; (byte = ReadByte()) >= 0 && byte != '\n';) {
        if (byte == '\r') {
            if (PeekByte() == '\n') ReadByte();
            break;
        }
        if (line.size() < longest) line.push_back(static_cast<char>(byte));
    }
    return true;
}

CBufferedOutputStream::CBufferedOutputStream(CByteStreamPtr target, ByteOrder order)
    : m_target(std::move(target)), m_order(order) {
    if (!m_target.IsValid()) return;
    std::uint64_t capacity = m_target->GetBufferSize();
    if (capacity == kBufferSize) capacity = kLargestBlock;
    capacity = std::max<std::uint64_t>(capacity, 1);
    m_buffer = std::make_unique_for_overwrite<unsigned char[]>(capacity);
    m_next = m_highWater = m_buffer.get();
    m_limit = m_next + capacity;
}

CBufferedOutputStream::~CBufferedOutputStream() {
    if (!m_buffer) return;
    try {
        Flush();
    } catch (...) {
        SetFailed();
    }
}

std::int64_t CBufferedOutputStream::GetStart() const {
    if (m_start >= 0) return m_start;
    return m_target.IsValid() ? std::max<std::int64_t>(m_target->GetPos(), 0) : 0;
}

std::uint64_t CBufferedOutputStream::GetFilled() const {
    return static_cast<std::uint64_t>(std::max(m_next, m_highWater) - m_buffer.get());
}

bool CBufferedOutputStream::PassOn(const unsigned char* from, std::uint64_t count) {
    m_start = GetStart();
    if ((m_target->IsSeekable() && !m_target->SetPos(m_start)) || !m_target->WriteAll(from, count)) {
        SetFailed();
        return false;
    }
    return true;
}

bool CBufferedOutputStream::Flush() {
    if (!m_buffer || IByteStream::HasFailed()) return false;
    const std::uint64_t filled = GetFilled();
    if (filled == 0) return true;
    if (!PassOn(m_buffer.get(), filled)) return false;
    // After a SetPos back into the buffer writing goes on there, if the target can.
    m_start += m_target->IsSeekable() ? m_next - m_buffer.get() : static_cast<std::int64_t>(filled);
    m_next = m_highWater = m_buffer.get();
    return true;
}

std::uint64_t CBufferedOutputStream::Write(const unsigned char* from, std::uint64_t count) {
    if (IByteStream::HasFailed()) return 0;
    std::uint64_t taken = 0;
    while (taken < count) {
        if (m_next == m_limit && !Flush()) break;
        const std::uint64_t left = count - taken;
        const std::uint64_t room = static_cast<std::uint64_t>(m_limit - m_next);
        if (left >= room && GetFilled() == 0) { // nothing gained by a copy
            if (!PassOn(from + taken, left)) break;
            m_start += static_cast<std::int64_t>(left);
            return count;
        }
        const std::uint64_t size = std::min(left, room);
        std::memcpy(m_next, from + taken, size);
        m_next += size;
        taken += size;
    }
    return taken;
}

std::uint64_t CBufferedOutputStream::Read(unsigned char*, std::uint64_t) {
    Trace(TraceSeverity::Error, "Stream", "Reading from output stream.");
    return 0;
}

bool CBufferedOutputStream::IsValid() const {
    return m_buffer != nullptr;
}

bool CBufferedOutputStream::IsSeekable() const {
    return m_target.IsValid() && m_target->IsSeekable();
}

std::int64_t CBufferedOutputStream::GetLength() {
    if (!m_buffer) return 0;
    return std::max(m_target->GetLength(), GetStart() + static_cast<std::int64_t>(GetFilled()));
}

std::int64_t CBufferedOutputStream::GetPos() {
    return GetStart() + (m_next - m_buffer.get());
}

bool CBufferedOutputStream::Skip(std::uint64_t count) {
    if (count == kToEnd) return SetPos(GetLength());
    if (count > static_cast<std::uint64_t>(INT64_MAX - GetPos())) return false;
    return SetPos(GetPos() + static_cast<std::int64_t>(count));
}

bool CBufferedOutputStream::SetPos(std::int64_t position) {
    if (!m_buffer || position < 0) return false;
    if (position == GetPos()) return true;
    m_highWater = std::max(m_highWater, m_next);
    const std::int64_t offset = position - GetStart();
    if (offset >= 0 && offset <= m_highWater - m_buffer.get()) {
        m_next = m_buffer.get() + offset;
        return true;
    }
    if (!IsSeekable() || !Flush()) return false;
    m_start = position;
    return true;
}

std::uint64_t CBufferedOutputStream::GetBufferSize() const {
    return m_target.IsValid() ? m_target->GetBufferSize() : 1;
}

bool CBufferedOutputStream::IsFile() const {
    return m_target.IsValid() && m_target->IsFile();
}

std::u16string CBufferedOutputStream::GetName() const {
    return m_target.IsValid() ? m_target->GetName() : std::u16string();
}

template <typename T>
bool CBufferedOutputStream::WriteNumber(T value) {
    unsigned char bytes[sizeof(T)];
    m_order == ByteOrder::Big ? common::StoreBigEndian(bytes, value)
                              : common::StoreLittleEndian(bytes, value);
    return Write(bytes, sizeof bytes) == sizeof bytes;
}

bool CBufferedOutputStream::WriteUInt16(std::uint16_t value) {
    return WriteNumber(value);
}
bool CBufferedOutputStream::WriteInt32(std::uint32_t value) {
    return WriteNumber(value);
}
bool CBufferedOutputStream::WriteUInt64(std::uint64_t value) {
    return WriteNumber(value);
}

bool CBufferedOutputStream::WriteString(std::string_view text) {
    return Write(reinterpret_cast<const unsigned char*>(text.data()), text.size()) == text.size();
}

bool CBufferedOutputStream::VPrintf(std::string_view format, FormatArguments arguments) {
    std::string text;
    AppendFormat(text, kStreamFormat, format, arguments);
    return WriteString(text);
}

bool CBufferedOutputStream::Finish() {
    const bool isFlushed = Flush();
    return m_target && m_target->Finish() && isFlushed && !HasFailed();
}

bool CBufferedOutputStream::HasFailed() const {
    return IByteStream::HasFailed() || (m_target && m_target->HasFailed());
}

void CBufferedOutputStream::SetFailed() {
    IByteStream::SetFailed();
    if (m_target) m_target->SetFailed();
}

} // namespace BSE
