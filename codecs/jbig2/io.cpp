/*
 * Passes the codec's reads and writes on to the caller's 32-bit callbacks and never reports more
 * bytes than were asked for.
 */
#include "codecs/jbig2/io.h"

#include <algorithm>

namespace jbig2 {

std::uint32_t JB2_Read_Data::Read(void* buffer, std::uint64_t offset, std::uint32_t count) const {
    if (offset > UINT32_MAX) return 0;
    count = static_cast<std::uint32_t>(std::min<std::uint64_t>(count, UINT32_MAX - offset));
    if (count == 0) return 0;
    return std::min(count, m_callback(buffer, static_cast<std::uint32_t>(offset), count, m_context));
}

std::uint32_t JB2_Write_Data::Write(const void* buffer, std::uint64_t offset, std::uint32_t count) const {
    // Unlike a read, which is cut short, a block that would pass the limit is refused whole.
    if (count == 0 || offset + count > UINT32_MAX) return 0;
    return std::min(count, m_callback(buffer, static_cast<std::uint32_t>(offset), count, m_context));
}

} // namespace jbig2
