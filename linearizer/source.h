// The input of the linearizer.
#pragma once

#include "base/streams/filestream.h"

#include <cstdint>
#include <memory>
#include <string_view>

namespace PDL {

// All bytes of a stream in one piece. Large ones stay in a temporary file: the system brings to memory what
// is looked at. Whoever only wants to pass them on copies them from the file.
class PDSource {
public:
    // False when not everything could be read.
    [[nodiscard]] bool Read(const BSE::CByteStreamPtr& stream);

    [[nodiscard]] std::string_view GetBytes() const { return m_bytes; }
    // Null when the bytes are in memory.
    [[nodiscard]] const BSE::CByteStreamPtr& GetFile() const { return m_file; }

    // To be called for each object that is looked at: the system brings its neighbours to memory with it, and
    // they go again after some hundred objects.
    void CountObject() const;

private:
    bool Map(const BSE::CObjectPtr<BSE::CFileStream>& temporary);

    std::string_view m_bytes;
    std::shared_ptr<const unsigned char> m_memory;
    BSE::CByteStreamPtr m_file;
    mutable std::uint32_t m_objectCount = 0;
};

} // namespace PDL
