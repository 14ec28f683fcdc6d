// Collects the bytes of a file before any of them is written.
#pragma once

#include "base/streams/stream.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace PDL {

// A text in pieces. Long ones may stay where they are: the data of most streams are only pointed at.
class PDBuffer {
public:
    void Append(std::string_view bytes); // copies them
    void Append(const PDBuffer& other);  // which must outlive this one
    void AppendInPlace(std::string_view bytes);

    [[nodiscard]] std::uint64_t GetLength() const { return m_length; }
    [[nodiscard]] bool WriteTo(BSE::IByteStream& stream) const;

private:
    std::vector<std::string>
        m_chunks; // none ever grows beyond its capacity, so that pieces can point into it
    std::vector<std::string_view> m_pieces;
    std::uint64_t m_length = 0;
};

} // namespace PDL
