// Big-endian numbers of a font that lies in memory.
#pragma once

#include "common/byteorder.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace PS {

// What lies behind the end reads as 0, and IsOk is false from then on; so a whole table can be read before
// one check.
class CByteReader {
public:
    explicit CByteReader(std::span<const std::uint8_t> bytes, std::uint64_t position = 0) : m_bytes(bytes) {
        SetPosition(position);
    }

    [[nodiscard]] bool IsOk() const { return m_ok; }
    [[nodiscard]] std::size_t GetPosition() const { return m_position; }
    [[nodiscard]] std::size_t GetRest() const { return m_bytes.size() - m_position; }
    void SetPosition(std::uint64_t position) {
        m_ok = m_ok && position <= m_bytes.size();
        m_position = m_ok ? position : m_bytes.size();
    }

    std::uint8_t ReadByte() { return Read<std::uint8_t>(); }
    std::uint16_t ReadUInt16() { return Read<std::uint16_t>(); }
    std::uint32_t ReadUInt32() { return Read<std::uint32_t>(); }
    std::span<const std::uint8_t> ReadBytes(std::uint64_t count) {
        if (count > GetRest()) {
            m_ok = false;
            m_position = m_bytes.size();
            return {};
        }
        m_position += count;
        return m_bytes.subspan(m_position - count, count);
    }

private:
    template <typename T>
    T Read() {
        const auto bytes = ReadBytes(sizeof(T));
        return bytes.empty() ? T{0} : common::LoadBigEndian<T>(bytes.data());
    }

    std::span<const std::uint8_t> m_bytes;
    std::size_t m_position = 0;
    bool m_ok = true;
};

} // namespace PS
