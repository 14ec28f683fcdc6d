/*
 * Inverts the source's bytes directly in the caller's buffer.
 */
#include "base/filters/invert.h"

namespace BSE {

std::uint64_t CInvertDecodeFilter::Read(unsigned char* to, std::uint64_t count) {
    if (!m_input || count == 0) return 0;
    const std::uint64_t got = m_input->Read(to, count);
    for (std::uint64_t i = 0; i < got; ++i) to[i] = static_cast<unsigned char>(~to[i]);
    // Fewer bytes than asked for count as the end.
    m_atEnd = got < count;
    m_position += static_cast<std::int64_t>(got);
    return got;
}

} // namespace BSE
