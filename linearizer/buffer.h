// Collects the bytes of a file before any of them is written.
#pragma once

#include "base/streams/buffered.h"
#include "linearizer/source.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace PDL {

// A text in pieces. Long ones may stay where they are: the data of most streams are only pointed at. What is
// copied beyond some megabytes goes to a temporary file.
class PDBuffer {
public:
    static constexpr std::size_t kMostInMemory = std::size_t{64} << 20;

    void Append(std::string_view bytes); // copies them
    void Append(const PDBuffer& other);  // which must outlive this one
    // All of the file, which belongs to the buffer from now on.
    void Append(BSE::CByteStreamPtr file);
    // Bytes of the source, or others that stay in memory.
    void AppendInPlace(std::string_view bytes, const PDSource& source);

    [[nodiscard]] std::uint64_t GetLength() const { return m_length; }
    // Writes nothing when something got lost on the way: the disk may have been full. What breaks off later
    // leaves the stream failed.
    [[nodiscard]] bool WriteTo(BSE::IByteStream& stream) const;

private:
    struct Piece {
        std::uint64_t size = 0;
        const char* memory = nullptr;     // null for a piece in a file
        BSE::IByteStream* file = nullptr; // where it stands at this position
        std::uint64_t position = 0;
    };

    void Add(const Piece& piece);
    void AppendToFile(std::string_view bytes);
    [[nodiscard]] bool CopyTo(BSE::IByteStream& stream) const;

    std::vector<std::string>
        m_chunks; // none ever grows beyond its capacity, so that pieces can point into it
    std::vector<BSE::CByteStreamPtr> m_otherFiles;
    BSE::CByteStreamPtr m_file;
    BSE::CObjectPtr<BSE::CBufferedOutputStream> m_fileWriter;
    std::vector<Piece> m_pieces;
    std::uint64_t m_length = 0;
    std::uint64_t m_copied = 0;
};

} // namespace PDL
