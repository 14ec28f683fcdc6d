#include "linearizer/buffer.h"

#include <algorithm>

namespace PDL {
namespace {

constexpr std::size_t kChunkSize = 1 << 18;
constexpr std::size_t kShort = 1024; // copying costs less than keeping track

} // namespace

void PDBuffer::Append(std::string_view bytes) {
    if (bytes.empty()) return;
    if (m_chunks.empty() || m_chunks.back().capacity() - m_chunks.back().size() < bytes.size()) {
        std::string chunk;
        chunk.reserve(std::max(kChunkSize, bytes.size()));
        m_chunks.push_back(std::move(chunk));
    }
    std::string& chunk = m_chunks.back();
    const char* const to = chunk.data() + chunk.size();
    chunk.append(bytes);
    m_length += bytes.size();
    if (!m_pieces.empty() && m_pieces.back().data() + m_pieces.back().size() == to)
        m_pieces.back() = {m_pieces.back().data(), m_pieces.back().size() + bytes.size()};
    else
        m_pieces.emplace_back(to, bytes.size());
}

void PDBuffer::AppendInPlace(std::string_view bytes) {
    if (bytes.size() < kShort) return Append(bytes);
    m_pieces.push_back(bytes);
    m_length += bytes.size();
}

void PDBuffer::Append(const PDBuffer& other) {
    m_pieces.insert(m_pieces.end(), other.m_pieces.begin(), other.m_pieces.end());
    m_length += other.m_length;
}

bool PDBuffer::WriteTo(BSE::IByteStream& stream) const {
    std::string gathered;
    gathered.reserve(kChunkSize);
    const auto write = [&](std::string_view bytes) {
        return bytes.empty() ||
               stream.WriteAll(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    };
    for (const std::string_view piece : m_pieces) {
        if (gathered.size() + piece.size() > kChunkSize) {
            if (!write(gathered)) return false;
            gathered.clear();
        }
        if (piece.size() >= kChunkSize) {
            if (!write(piece)) return false;
        } else {
            gathered += piece;
        }
    }
    return write(gathered);
}

} // namespace PDL
