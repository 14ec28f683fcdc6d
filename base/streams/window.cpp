#include "base/streams/window.h"

#include "base/trace.h"
#include "common/bytes.h"
#include "common/checked.h"

#include <algorithm>

namespace BSE {

CEmbeddedStream::CEmbeddedStream(CByteStreamPtr base, std::uint64_t offset, std::uint64_t length)
    : CEmbeddedStream(base, offset, length, base.IsValid() ? base->GetLength() : 0) {}

CEmbeddedStream::CEmbeddedStream(CByteStreamPtr base, std::uint64_t offset, std::uint64_t length,
                                 std::int64_t baseLength)
    : CFilter(std::move(base), nullptr, baseLength),
      m_offset(static_cast<std::int64_t>(std::min<std::uint64_t>(offset, INT64_MAX))) {
    const auto wanted = static_cast<std::int64_t>(std::min<std::uint64_t>(length, INT64_MAX));
    if (m_knownLength >= 0) {
        m_knownLength = std::max<std::int64_t>(m_knownLength - m_offset, 0);
        if (length > 0) m_knownLength = std::min(m_knownLength, wanted);
    } else if (length > 0) {
        m_knownLength = wanted;
    }
}

// Without a known end whatever follows the window must stay in the base: only single bytes are safe to take.
std::uint64_t CEmbeddedStream::GetBufferSize() const {
    return m_knownLength >= 0 ? CFilter::GetBufferSize() : 1;
}

bool CEmbeddedStream::MoveBase() {
    const auto target = common::CheckedAdd(m_offset, m_position);
    return target && m_inner.IsValid() && m_inner->SetPos(*target);
}

std::uint64_t CEmbeddedStream::Read(unsigned char* to, std::uint64_t count) {
    if (m_knownLength >= 0)
        count = std::min(count,
                         static_cast<std::uint64_t>(std::max<std::int64_t>(m_knownLength - m_position, 0)));
    if (count == 0 || !MoveBase()) return 0;
    const std::uint64_t got = m_inner->Read(to, count);
    m_position += static_cast<std::int64_t>(got);
    return got;
}

std::uint64_t CEmbeddedStream::Write(const unsigned char* from, std::uint64_t count) {
    if (count == 0 || !MoveBase()) return 0;
    const std::uint64_t taken = m_inner->Write(from, count);
    m_position += static_cast<std::int64_t>(taken);
    m_knownLength = std::max(m_knownLength, m_position);
    return taken;
}

CCompoundStream::CCompoundStream(std::string_view separator) {
    if (separator.empty()) return;
    m_separator = new CMemoryStream(common::ToBytes(separator));
}

bool CCompoundStream::Add(CByteStreamPtr part, int index) {
    if (!part.IsValid()) return false;
    const std::size_t step = m_separator ? 2 : 1;
    const std::size_t count = (m_parts.size() + step - 1) / step;
    const std::size_t place = index == -1 ? count : static_cast<std::size_t>(index);
    if (index < -1 || (index >= 0 && place >= count)) return false;

    const std::int64_t length = part->GetLength();
    m_length = length < 0 || m_length < 0 ? -1 : m_length + length;
    if (m_separator && count > 0) {
        if (m_length >= 0) m_length += m_separator->GetLength();
        const std::size_t gap = index == -1 ? m_parts.size() : place * step;
        m_parts.insert(m_parts.begin() + static_cast<std::ptrdiff_t>(gap), m_separator);
    }
    m_parts.insert(m_parts.begin() + static_cast<std::ptrdiff_t>(place * step), std::move(part));
    // What was in front before may stand elsewhere now.
    return (index == -1 && count > 0) || Rewind();
}

bool CCompoundStream::HasFailed() const {
    return IByteStream::HasFailed() ||
           std::ranges::any_of(m_parts, [](const CByteStreamPtr& part) { return part->HasFailed(); });
}

// Every part starts from its beginning, which lets one separator serve all gaps.
bool CCompoundStream::Enter(std::size_t part) {
    m_current = part;
    m_position = m_start;
    return m_parts[part]->Rewind();
}

bool CCompoundStream::Rewind() {
    m_start = m_position = 0;
    m_ends.clear();
    return m_parts.empty() || Enter(0);
}

std::uint64_t CCompoundStream::Read(unsigned char* to, std::uint64_t count) {
    std::uint64_t total = 0;
    while (total < count && m_current < m_parts.size()) {
        const std::uint64_t got = m_parts[m_current]->Read(to + total, count - total);
        total += got;
        m_position += static_cast<std::int64_t>(got);
        if (got > 0) continue;
        if (m_current + 1 == m_parts.size()) break;
        m_start = m_position;
        if (!m_separator || m_current % 2 == 0) m_ends.push_back(m_position);
        if (!Enter(m_current + 1)) break;
    }
    return total;
}

std::uint64_t CCompoundStream::Write(const unsigned char*, std::uint64_t) {
    Trace(TraceSeverity::Error, "Stream", "Writing to input stream.");
    return 0;
}

bool CCompoundStream::Skip(std::uint64_t count) {
    if (count == 0 || count == kToEnd) return true;
    while (m_current < m_parts.size()) {
        IByteStream& part = *m_parts[m_current];
        const std::int64_t length = part.GetLength();
        if (length < 0) { // a decoder: only reading tells where it ends
            unsigned char dropped[kBufferSize];
            const std::uint64_t got = Read(dropped, std::min<std::uint64_t>(sizeof dropped, count));
            if (got == 0) return false;
            count -= got;
        } else {
            const auto left =
                static_cast<std::uint64_t>(std::max<std::int64_t>(length - (m_position - m_start), 0));
            const std::uint64_t step = std::min(count, left);
            if (step > 0 && !part.Skip(step)) return false;
            m_position += static_cast<std::int64_t>(step);
            count -= step;
            if (count > 0) {
                if (m_current + 1 == m_parts.size()) return false;
                m_start = m_position;
                if (!Enter(m_current + 1)) return false;
            }
        }
        if (count == 0) return true;
    }
    return false;
}

bool CCompoundStream::SetPos(std::int64_t position) {
    if (m_parts.empty() || position < 0) return false;
    if (position < m_position && !(position < m_start ? Rewind() : Enter(m_current))) return false;
    return Skip(static_cast<std::uint64_t>(position - m_position));
}

CCachedInputStream::CCachedInputStream(CByteStreamPtr source)
    : m_source(std::move(source)), m_cache(MakeObject<CMemoryStream>()) {
    if (!m_source.IsValid()) return;
    m_length = m_source->GetLength();
    if (!m_source->IsSeekable()) m_source->Rewind();
}

std::uint64_t CCachedInputStream::GetBufferSize() const {
    return m_source.IsValid() ? m_source->GetBufferSize() : 1;
}

// Makes the cache reach to `end`; false when the source ends before.
bool CCachedInputStream::Load(std::int64_t end) {
    const std::int64_t cached = m_cache->GetLength();
    if (end <= cached) return true;
    if (!m_source.IsValid() || (m_source->IsSeekable() && !m_source->SetPos(cached))) return false;
    const auto missing = static_cast<std::uint64_t>(end - cached);
    const std::int64_t position = m_cache->GetPos();
    m_cache->Skip(kToEnd);
    m_cache->CopyFrom(m_source.Get(), std::max(missing, m_source->GetBufferSize()));
    m_cache->SetPos(position);
    if (m_cache->GetLength() >= end) return true;
    m_length = m_cache->GetLength();
    return false;
}

std::uint64_t CCachedInputStream::Read(unsigned char* to, std::uint64_t count) {
    const std::int64_t position = m_cache->GetPos();
    Load(position + static_cast<std::int64_t>(std::min<std::uint64_t>(count, INT64_MAX - position)));
    return m_cache->Read(to, count);
}

std::uint64_t CCachedInputStream::Write(const unsigned char*, std::uint64_t) {
    Trace(TraceSeverity::Error, "Stream", "Writing to input stream.");
    return 0;
}

bool CCachedInputStream::Rewind() {
    return m_cache->Rewind();
}

bool CCachedInputStream::Skip(std::uint64_t count) {
    if (count == kToEnd) {
        if (m_length < 0) return false;
        SetPos(m_length);
        return true;
    }
    if (count > static_cast<std::uint64_t>(INT64_MAX - GetPos())) return false;
    return SetPos(GetPos() + static_cast<std::int64_t>(count));
}

bool CCachedInputStream::SetPos(std::int64_t position) {
    if (position < 0) {
        if (m_length < 0) return false;
        position = std::max<std::int64_t>(m_length + position, 0);
    }
    const bool isInside = position < INT64_MAX && Load(position + 1);
    m_cache->SetPos(std::min(position, m_cache->GetLength()));
    return isInside;
}

} // namespace BSE
