/*
 * Puts together a long output as a list of pieces that point into memory or into files, and copies
 * them to a stream at the end. Copied texts go to chunks in memory, or to a temporary file once
 * there are many; long ones can stay in place. Pieces hold bare pointers, so what they point at
 * must neither move nor go away before the writing.
 */
#include "linearizer/buffer.h"

#include "base/streams/filestream.h"

#include <algorithm>

namespace PDL {
namespace {

constexpr std::size_t kChunkSize = 1 << 18;
constexpr std::size_t kShort = 1024; // copying costs less than keeping track

const unsigned char* ToBytes(const char* text) {
    return reinterpret_cast<const unsigned char*>(text);
}

} // namespace

void PDBuffer::Append(std::string_view bytes) {
    if (bytes.empty()) return;
    m_copied += bytes.size();
    // The count never falls and includes what went to the file: with 10 bytes left below the
    // limit, a text of 20 goes to the file, and so does every later copy.
    if (m_copied > kMostInMemory) return AppendToFile(bytes);
    // A chunk with 100 bytes free isn't grown for a text of 300, as that could move the bytes that
    // earlier pieces point at.
    if (m_chunks.empty() || m_chunks.back().capacity() - m_chunks.back().size() < bytes.size()) {
        std::string chunk;
        chunk.reserve(std::max(kChunkSize, bytes.size()));
        m_chunks.push_back(std::move(chunk));
    }
    std::string& chunk = m_chunks.back();
    const char* const to = chunk.data() + chunk.size();
    chunk.append(bytes);
    Add({.size = bytes.size(), .memory = to});
}

void PDBuffer::Append(BSE::CByteStreamPtr file) {
    Add({.size = static_cast<std::uint64_t>(file->GetLength()), .file = file.Get()});
    m_otherFiles.push_back(std::move(file));
}

void PDBuffer::AppendInPlace(std::string_view bytes, const PDSource& source) {
    if (bytes.size() < kShort) return Append(bytes);
    const std::string_view all = source.GetBytes();
    // The bytes may lie in another block of memory, where plain comparison of pointers has no
    // specified result; std::less_equal still gives a total order.
    const bool isInSource = std::less_equal<>()(all.data(), bytes.data()) &&
                            std::less_equal<>()(bytes.data() + bytes.size(), all.data() + all.size());
    if (source.GetFile() && isInSource)
        Add({.size = bytes.size(),
             .file = source.GetFile().Get(),
             .position = static_cast<std::uint64_t>(bytes.data() - all.data())});
    else
        Add({.size = bytes.size(), .memory = bytes.data()});
}

void PDBuffer::Append(const PDBuffer& other) {
    // The pieces point at the other buffer's file, not at its writer, so what the writer still
    // holds must get there first.
    if (other.m_fileWriter) other.m_fileWriter->Flush();
    m_pieces.insert(m_pieces.end(), other.m_pieces.begin(), other.m_pieces.end());
    m_length += other.m_length;
}

void PDBuffer::Add(const Piece& piece) {
    m_length += piece.size;
    if (!m_pieces.empty()) {
        Piece& last = m_pieces.back();
        const bool continuesMemory = piece.memory && last.memory && last.memory + last.size == piece.memory;
        const bool continuesFile =
            piece.file && last.file == piece.file && last.position + last.size == piece.position;
        // Texts of 10 and 20 bytes, copied one after the other into a chunk, become one piece of
        // 30.
        if (continuesMemory || continuesFile) {
            last.size += piece.size;
            return;
        }
    }
    m_pieces.push_back(piece);
}

void PDBuffer::AppendToFile(std::string_view bytes) {
    if (!m_file) {
        m_file = BSE::MakeObject<BSE::CTempFileStream>();
        m_fileWriter = BSE::MakeObject<BSE::CBufferedOutputStream>(m_file);
    }
    const std::int64_t position = m_fileWriter->GetPos();
    m_fileWriter->WriteAll(ToBytes(bytes.data()), bytes.size());
    Add({.size = bytes.size(), .file = m_file.Get(), .position = static_cast<std::uint64_t>(position)});
}

bool PDBuffer::WriteTo(BSE::IByteStream& stream) const {
    const auto hasLostBytes = [](const Piece& piece) { return piece.file && piece.file->HasFailed(); };
    if (std::ranges::any_of(m_pieces, hasLostBytes)) return false;
    if (CopyTo(stream)) return true;
    stream.SetFailed(); // also when a piece couldn't be read
    return false;
}

bool PDBuffer::CopyTo(BSE::IByteStream& stream) const {
    std::vector<unsigned char> gathered;
    gathered.reserve(kChunkSize);
    const auto flush = [&] {
        const bool isWritten = stream.WriteAll(gathered.data(), gathered.size());
        gathered.clear();
        return isWritten;
    };
    for (const Piece& piece : m_pieces) {
        // With 200,000 bytes gathered, a piece of 100,000 would exceed the 262,144 of a chunk, so
        // they go out first. This also keeps the order when a large piece is written directly.
        if (gathered.size() + piece.size > kChunkSize && !flush()) return false;
        // Several pieces may share a file, so each sets its own position.
        if (piece.file && !piece.file->SetPos(static_cast<std::int64_t>(piece.position))) return false;
        if (piece.size >= kChunkSize) {
            const bool isWritten = piece.file ? stream.CopyFrom(piece.file, piece.size)
                                              : stream.WriteAll(ToBytes(piece.memory), piece.size);
            if (!isWritten) return false;
        } else if (piece.file) {
            const std::size_t before = gathered.size();
            gathered.resize(before + piece.size);
            if (piece.file->ReadAll(gathered.data() + before, piece.size) != piece.size) return false;
        } else {
            gathered.insert(gathered.end(), piece.memory, piece.memory + piece.size);
        }
    }
    return flush();
}

} // namespace PDL
