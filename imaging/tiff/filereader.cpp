/*
 * Gives access to a TIFF file at any offset and decodes integers in the file's byte order. Reads
 * share one buffered stream and set its position each time, while OpenWindow hands out streams of
 * their own over a part of the file.
 */
#include "imaging/tiff/filereader.h"

#include "base/streams/memory.h"
#include "base/streams/window.h"
#include "common/byteorder.h"

#include <algorithm>

namespace TIFF {

CFileReader::CFileReader(BSE::CByteStreamPtr file) : m_file(std::move(file)) {
    if (!m_file.IsValid()) return;
    m_input = BSE::MakeObject<BSE::CBufferedInputStream>(m_file);
    m_length = static_cast<std::uint64_t>(std::max<std::int64_t>(m_file->GetLength(), 0));
}

bool CFileReader::Read(std::uint64_t offset, std::span<std::uint8_t> to) {
    // A short read counts as a failure, though `to` may have changed by then.
    return Contains(offset, to.size()) && m_input && m_input->SetPos(static_cast<std::int64_t>(offset)) &&
           m_input->ReadAll(to.data(), to.size()) == to.size();
}

BSE::CByteStreamPtr CFileReader::OpenWindow(std::uint64_t offset, std::uint64_t length) const {
    // Gives an empty stream, not null, where there are no data. Past this test the subtraction
    // below can't wrap: in a file of 1000 bytes, 500 from offset 900 become 100.
    if (length == 0 || offset >= m_length) return BSE::MakeObject<BSE::CMemoryStream>();
    return BSE::MakeObject<BSE::CEmbeddedStream>(m_file, offset, std::min(length, m_length - offset));
}

std::uint16_t CFileReader::GetShort(const std::uint8_t* from) const {
    return m_isBigEndian ? common::LoadBigEndian<std::uint16_t>(from)
                         : common::LoadLittleEndian<std::uint16_t>(from);
}

std::uint32_t CFileReader::GetLong(const std::uint8_t* from) const {
    return m_isBigEndian ? common::LoadBigEndian<std::uint32_t>(from)
                         : common::LoadLittleEndian<std::uint32_t>(from);
}

} // namespace TIFF
