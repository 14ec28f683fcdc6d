#include "base/filters/flate.h"

#include "base/streams/memory.h"

#include <algorithm>
#include <limits>
#include <new>
#include <string_view>
#include <zlib.h>

namespace BSE {
namespace {

constexpr std::uint64_t kLargestStep = std::numeric_limits<uInt>::max();

// A neighbour with small steps wants them: where single bytes are read, nothing may be taken that lies behind
// the data.
std::uint64_t ChooseCapacity(const CByteStreamPtr& neighbour) {
    const std::uint64_t size = neighbour->GetBufferSize();
    return size >= kBufferSize ? 65536 : std::max<std::uint64_t>(size, 1);
}

int WindowBits(FlateFormat format, int bits = MAX_WBITS) {
    return format == FlateFormat::Raw ? -bits : bits;
}

// The smallest window that still reaches from the end of the data to their start.
int ChooseWindow(std::uint64_t size) {
    constexpr int least = 9;
    constexpr std::uint64_t reserve = 262; // what zlib keeps ahead
    int bits = least;
    while (bits < MAX_WBITS && (std::uint64_t{1} << bits) - reserve < size) ++bits;
    return bits;
}

// Missing memory must not pass for damaged data: those are worked around, and the work reported as done.
int Checked(int result) {
    if (result == Z_MEM_ERROR) throw std::bad_alloc();
    return result;
}

} // namespace

CFlateError::CFlateError(int result) : CError(0x8A110000u | (static_cast<std::uint32_t>(result) & 0x7FFF)) {}

CFlateDecodeFilter::CFlateDecodeFilter(CByteStreamPtr source, IErrorContext* context, FlateFormat format)
    : CDecodeFilter(std::move(source), context), m_windowBits(WindowBits(format)) {
    if (!m_inner.IsValid()) return;
    m_capacity = ChooseCapacity(m_inner);
    m_buffer = std::make_unique_for_overwrite<unsigned char[]>(m_capacity);
    m_zlib = std::make_unique<z_stream>();
    const int result = Checked(inflateInit2(m_zlib.get(), m_windowBits));
    if (result < 0) Fail(result);
}

CFlateDecodeFilter::~CFlateDecodeFilter() {
    if (m_zlib) inflateEnd(m_zlib.get());
}

void CFlateDecodeFilter::Fail(int result) {
    m_result = result;
    m_atEnd = true;
    SetFailed();
    ReportError(m_context, std::make_unique<CFlateError>(result));
}

bool CFlateDecodeFilter::Rewind() {
    if (!m_zlib) return false;
    m_zlib->next_in = nullptr;
    m_zlib->avail_in = 0;
    m_result = inflateReset2(m_zlib.get(), m_windowBits); // after inflateSync it would take the data as raw
    if (m_result < 0) {
        Fail(m_result);
        return false;
    }
    return CDecodeFilter::Rewind();
}

bool CFlateDecodeFilter::FillInput() {
    const std::uint64_t got = m_inner->Read(m_buffer.get(), m_capacity);
    m_zlib->next_in = m_buffer.get();
    m_zlib->avail_in = static_cast<uInt>(got);
    return got > 0;
}

std::uint64_t CFlateDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_zlib || m_atEnd) return 0;
    count = std::min(count, kLargestStep);
    m_zlib->next_out = to;
    m_zlib->avail_out = static_cast<uInt>(count);
    while (m_zlib->avail_out > 0 && !m_atEnd) {
        // zlib may hold decoded bytes back: the source is asked, or believed to have ended, only when nothing
        // more comes out.
        switch (const int result = Checked(inflate(m_zlib.get(), Z_SYNC_FLUSH))) {
        case Z_OK:
            break;
        case Z_STREAM_END:
        case Z_NEED_DICT:
            m_atEnd = true;
            break;
        case Z_BUF_ERROR:
            m_atEnd = !FillInput();
            break;
        case Z_DATA_ERROR:
            m_atEnd = FindWrongChecksum() || !Recover();
            break;
        default:
            Fail(result);
        }
    }
    count -= m_zlib->avail_out;
    m_position += static_cast<std::int64_t>(count);
    return count;
}

// All of the data are there, and readers show them; hosts hear of it all the same. Only the message tells
// this from other damage.
bool CFlateDecodeFilter::FindWrongChecksum() {
    if (!m_zlib->msg || std::string_view(m_zlib->msg) != "incorrect data check") return false;
    ReportError(m_context, std::make_unique<CFlateError>(Z_DATA_ERROR));
    return true;
}

bool CFlateDecodeFilter::Recover() {
    SetFailed(); // something is missing, even if decoding goes on
    if (inflateSync(m_zlib.get()) == Z_OK) return true;
    Fail(Z_DATA_ERROR);
    // Hosts tell damage at the end of the data from damage before it by the second code.
    if (FillInput()) Fail(Z_STREAM_ERROR);
    return false;
}

CFlateEncodeFilter::CFlateEncodeFilter(CByteStreamPtr target, IErrorContext* context, FlateFormat format,
                                       std::uint64_t size)
    : CEncodeFilter(std::move(target), context) {
    if (!m_inner.IsValid()) return;
    m_capacity = ChooseCapacity(m_inner);
    m_buffer = std::make_unique_for_overwrite<unsigned char[]>(m_capacity);
    m_zlib = std::make_unique<z_stream>();
    const int window = ChooseWindow(size);
    const int memory = MAX_MEM_LEVEL - (MAX_WBITS - window);
    m_result = Checked(deflateInit2(m_zlib.get(), Z_DEFAULT_COMPRESSION, Z_DEFLATED,
                                    WindowBits(format, window), memory, Z_DEFAULT_STRATEGY));
    m_zlib->next_out = m_buffer.get();
    m_zlib->avail_out = static_cast<uInt>(m_capacity);
    if (m_result < 0) ReportError(m_context, std::make_unique<CFlateError>(m_result));
}

CFlateEncodeFilter::~CFlateEncodeFilter() {
    Close();
    if (m_zlib) deflateEnd(m_zlib.get());
}

bool CFlateEncodeFilter::WriteBuffer() {
    const std::uint64_t filled = m_capacity - m_zlib->avail_out;
    if (!m_inner->WriteAll(m_buffer.get(), filled)) return false;
    m_zlib->next_out = m_buffer.get();
    m_zlib->avail_out = static_cast<uInt>(m_capacity);
    return true;
}

bool CFlateEncodeFilter::Deflate(int flush) {
    if (m_zlib->avail_out == 0 && !WriteBuffer()) return false;
    m_result = deflate(m_zlib.get(), flush);
    if (m_result >= 0) return true;
    ReportError(m_context, std::make_unique<CFlateError>(m_result));
    return false;
}

std::uint64_t CFlateEncodeFilter::Encode(const unsigned char* from, std::uint64_t count) {
    std::uint64_t taken = 0;
    while (taken < count) {
        const std::uint64_t step = std::min(count - taken, kLargestStep);
        m_zlib->next_in = const_cast<unsigned char*>(from + taken);
        m_zlib->avail_in = static_cast<uInt>(step);
        while (m_zlib->avail_in > 0) {
            if (!Deflate(Z_NO_FLUSH)) return taken + step - m_zlib->avail_in;
        }
        taken += step;
    }
    return count;
}

bool CFlateEncodeFilter::OnFinish() {
    m_zlib->next_in = nullptr;
    m_zlib->avail_in = 0;
    do {
        if (!Deflate(Z_FINISH)) return false;
    } while (m_result != Z_STREAM_END);
    return WriteBuffer();
}

bool MayShrink(IByteStream& data, std::int64_t size) {
    if (size <= 4 * kJudgedBeginning) return true;
    const auto target = MakeObject<CMemoryStream>();
    const auto encoder = MakeObject<CFlateEncodeFilter>(target, nullptr);
    data.Rewind();
    return encoder->CopyFrom(&data, kJudgedBeginning) && encoder->Finish() &&
           target->GetLength() < encoder->GetLength();
}

} // namespace BSE
