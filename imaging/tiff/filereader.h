#pragma once

#include "base/streams/buffered.h"

#include <cstdint>
#include <span>

namespace TIFF {

// Random access to the file that is read, in its byte order.
class CFileReader {
public:
    explicit CFileReader(BSE::CByteStreamPtr file);

    [[nodiscard]] std::uint64_t GetLength() const { return m_length; }
    [[nodiscard]] bool IsBigEndian() const { return m_isBigEndian; }
    void SetBigEndian(bool isBigEndian) { m_isBigEndian = isBigEndian; }

    // Whether the file holds all these bytes.
    [[nodiscard]] bool Contains(std::uint64_t offset, std::uint64_t length) const {
        return offset <= m_length && length <= m_length - offset;
    }
    // All bytes, or false.
    bool Read(std::uint64_t offset, std::span<std::uint8_t> to);
    // A part of the file as a stream of its own, cut at the end of the file.
    [[nodiscard]] BSE::CByteStreamPtr OpenWindow(std::uint64_t offset, std::uint64_t length) const;

    [[nodiscard]] std::uint16_t GetShort(const std::uint8_t* from) const;
    [[nodiscard]] std::uint32_t GetLong(const std::uint8_t* from) const;

private:
    BSE::CByteStreamPtr m_file;
    BSE::CObjectPtr<BSE::CBufferedInputStream> m_input;
    std::uint64_t m_length = 0;
    bool m_isBigEndian = false;
};

} // namespace TIFF
