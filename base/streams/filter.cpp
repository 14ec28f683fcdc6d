/*
 * Supplies what filters have in common: a position, an inner stream and the passing on of failure
 * and completion. Decoders reach a position by reading up to it, and start over to go back.
 * Encoders hand data to Encode and write their ending once, either in Finish or on destruction.
 * Delegates only note their position and move the shared inner stream there just before a
 * transfer.
 */
#include "base/streams/filter.h"

#include "base/trace.h"

#include <algorithm>

namespace BSE {

CFilter::CFilter(CByteStreamPtr inner, IErrorContext* context)
    : m_inner(std::move(inner)), m_context(context) {
    // Asked once, so later growth of the inner stream goes unnoticed here; CDelegateFilter asks
    // each time instead.
    if (m_inner.IsValid()) m_knownLength = m_inner->GetLength();
}

CFilter::CFilter(CByteStreamPtr inner, IErrorContext* context, std::int64_t innerLength)
    : m_inner(std::move(inner)), m_knownLength(innerLength), m_context(context) {}

bool CFilter::Rewind() {
    // Only the number changes. A subclass that reads from the inner stream has to move it itself.
    m_position = 0;
    return true;
}

bool CFilter::Skip(std::uint64_t count) {
    if (count == kToEnd) {
        if (m_knownLength < 0) return false;
        m_position = m_knownLength;
        return true;
    }
    // Only overflow is refused; the length is no limit here, unlike in SetPos. With length 100,
    // skipping 20 from 90 gives 110.
    if (count > static_cast<std::uint64_t>(INT64_MAX - m_position)) return false;
    m_position += static_cast<std::int64_t>(count);
    return true;
}

bool CFilter::SetPos(std::int64_t position) {
    if (m_knownLength < 0) {
        if (position < 0) return false;
        m_position = position;
    } else if (position < 0) {
        // Counts back from the end: with length 100, -1 gives 99 and -200 gives 0.
        m_position = std::max<std::int64_t>(m_knownLength + position, 0);
    } else {
        m_position = std::min(position, m_knownLength);
    }
    return true;
}

std::uint64_t CFilter::GetBufferSize() const {
    return m_inner.IsValid() ? m_inner->GetBufferSize() : 1;
}

bool CFilter::Finish() {
    // The inner stream finishes first, so that a failure which shows only then is seen by
    // HasFailed.
    return m_inner && m_inner->Finish() && !HasFailed();
}

bool CFilter::HasFailed() const {
    return IByteStream::HasFailed() || (m_inner && m_inner->HasFailed());
}

void CFilter::SetFailed() {
    IByteStream::SetFailed();
    if (m_inner) m_inner->SetFailed();
}

bool CDecodeFilter::Rewind() {
    // A subclass with decoding state of its own must override this and reset that as well.
    m_atEnd = false;
    m_position = 0;
    return m_inner && m_inner->Rewind();
}

bool CDecodeFilter::Skip(std::uint64_t count) {
    if (count == kToEnd) return SkipToEnd() && m_inner && m_inner->Skip(kToEnd);
    unsigned char dropped[kBufferSize];
    while (count > 0) {
        // Read has to advance m_position itself; nothing is added here, and SetPos relies on it.
        const std::uint64_t got = Read(dropped, std::min<std::uint64_t>(sizeof dropped, count));
        if (got == 0) {
            m_atEnd = true;
            return false;
        }
        count -= got;
    }
    return true;
}

bool CDecodeFilter::SetPos(std::int64_t position) {
    if (position < 0) return false;
    // From 500 to 200 means a rewind and 200 bytes decoded again; from 500 to 700, just 200 more.
    // Rewind must set the position to 0, or the difference below would be negative and wrap.
    if (position < m_position && !Rewind()) return false;
    return Skip(static_cast<std::uint64_t>(position - m_position));
}

std::uint64_t CDecodeFilter::Write(const unsigned char*, std::uint64_t) {
    Trace(TraceSeverity::Error, "Stream", "Writing to input stream.");
    return 0;
}

bool CDecodeFilter::DecodeToEnd() {
    unsigned char dropped[kBufferSize];
    while (!m_atEnd) {
        // A Read that gives nothing without setting m_atEnd stops the loop, and the result is then
        // false.
        if (Read(dropped, sizeof dropped) == 0) break;
    }
    return m_atEnd;
}

std::uint64_t CEncodeFilter::Read(unsigned char*, std::uint64_t) {
    Trace(TraceSeverity::Error, "Stream", "Reading from output stream.");
    return 0;
}

std::uint64_t CEncodeFilter::Write(const unsigned char* from, std::uint64_t count) {
    if (count == 0 || m_finished || !IsValid()) return 0;
    const std::uint64_t taken = Encode(from, count);
    // Counts the bytes taken in, not the coded bytes written.
    m_position += static_cast<std::int64_t>(taken);
    if (taken < count) SetFailed();
    return taken;
}

bool CEncodeFilter::Finish() {
    // The ending must reach the target before the target is finished.
    End();
    return CFilter::Finish();
}

// Leaves the target open: others may go on writing there.
void CEncodeFilter::Close() noexcept {
    // Concrete classes have to call this: in a destructor of this base, OnFinish would no longer
    // reach their override. End has already noted the failure when an exception arrives here.
    try {
        End();
    } catch (...) { // has failed, and nobody asks any more
    }
}

void CEncodeFilter::End() {
    if (m_finished) return;
    // Set before OnFinish, so that a later Finish or Close can't write the ending twice, even
    // after an exception. Write refuses data from here on, so OnFinish must write to the target
    // directly.
    m_finished = true;
    try {
        if (!IsValid() || !OnFinish()) SetFailed();
    } catch (...) {
        SetFailed();
        throw;
    }
}

CBufferedDecodeFilter::CBufferedDecodeFilter(CByteStreamPtr source, IErrorContext* context)
    : CDecodeFilter(std::move(source), context) {
    if (m_inner.IsValid()) m_input = MakeObject<CBufferedInputStream>(m_inner);
}

bool CBufferedDecodeFilter::Rewind() {
    m_atEnd = false;
    m_position = 0;
    // Goes through the buffer: rewinding only the source would leave old bytes in it.
    return m_input && m_input->Rewind();
}

std::uint64_t CBufferedDecodeFilter::GetBufferSize() const {
    return m_input ? m_input->GetBufferSize() : 1;
}

bool CBufferedDecodeFilter::SkipToEnd() {
    return DecodeToEnd();
}

// The buffer becomes the inner stream, so finishing the filter finishes the buffer. m_output owns
// nothing and depends on m_inner staying the same object.
CBufferedEncodeFilter::CBufferedEncodeFilter(CByteStreamPtr target, IErrorContext* context)
    : CEncodeFilter(MakeObject<CBufferedOutputStream>(std::move(target)), context),
      m_output(static_cast<CBufferedOutputStream*>(m_inner.Get())) {}

CDelegateFilter::CDelegateFilter(CByteStreamPtr inner, std::u16string name)
    : CFilter(std::move(inner), nullptr), m_name(std::move(name)) {}

std::int64_t CDelegateFilter::GetLength() {
    return m_inner.IsValid() ? m_inner->GetLength() : 0;
}

bool CDelegateFilter::Skip(std::uint64_t count) {
    // Added unsigned, where wrapping is defined. The result may be negative; MoveInner then
    // refuses the transfer.
    m_position = static_cast<std::int64_t>(static_cast<std::uint64_t>(m_position) + count);
    return true;
}

bool CDelegateFilter::SetPos(std::int64_t position) {
    m_position = position;
    return true;
}

bool CDelegateFilter::MoveInner() {
    // Needed before each transfer, as others may have moved the inner stream. A negative position
    // must not get through, because a stream may read it as counted from the end.
    return m_position >= 0 && m_inner.IsValid() && m_inner->SetPos(m_position);
}

std::uint64_t CDelegateFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!MoveInner()) return 0;
    const std::uint64_t got = m_inner->Read(to, count);
    m_position += static_cast<std::int64_t>(got);
    return got;
}

std::uint64_t CDelegateFilter::Write(const unsigned char* from, std::uint64_t count) {
    if (!MoveInner()) return 0;
    const std::uint64_t taken = m_inner->Write(from, count);
    m_position += static_cast<std::int64_t>(taken);
    return taken;
}

bool CDelegateFilter::IsFile() const {
    return m_inner.IsValid() && m_inner->IsFile();
}

std::u16string CDelegateFilter::GetName() const {
    if (!m_name.empty()) return m_name;
    return m_inner.IsValid() ? m_inner->GetName() : std::u16string();
}

CByteStreamPtr CDelegateFilter::Duplicate() {
    // Starts at 0 and without m_name, so it goes by the inner stream's name.
    return new CDelegateFilter(m_inner);
}

} // namespace BSE
