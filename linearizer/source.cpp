/*
 * Brings a whole stream into one contiguous view, either by mapping a temporary file or by reading
 * it into memory. Read tries the cheapest way first and falls back to the next; m_memory keeps
 * alive whatever m_bytes looks at, and m_file is set only when that is a mapping.
 */
#include "linearizer/source.h"

#include "linearizer/buffer.h"
#include "platform/memory.h"

#include <new>

namespace PDL {

bool PDSource::Read(const BSE::CByteStreamPtr& stream) {
    const std::int64_t length = stream->GetLength();
    if (length < 0 || !stream->Rewind()) return false;
    // A temporary file is mapped as it is, without a copy. If that fails, the ways below still
    // remain.
    if (const auto* temporary = dynamic_cast<const BSE::CTempFileStream*>(stream.Get());
        temporary && Map(temporary->GetFile()))
        return true;
    const auto size = static_cast<std::size_t>(length);
    if (size > PDBuffer::kMostInMemory) {
        const auto copy = BSE::OpenTemporaryFile();
        if (copy->IsValid() && copy->CopyFrom(stream.Get(), size) && Map(copy))
            return m_bytes.size() == size && !stream->HasFailed();
        // The failed copy may have moved the position.
        if (!stream->Rewind()) return false;
    }
    const std::shared_ptr<unsigned char[]> memory(new (std::nothrow) unsigned char[size]);
    if (!memory && size > PDBuffer::kMostInMemory) return false; // the document can do without this
    if (!memory) throw std::bad_alloc();
    // Holds only what was really read, so a short read shows in the comparison below.
    m_bytes = {reinterpret_cast<const char*>(memory.get()), stream->ReadAll(memory.get(), size)};
    // Shares ownership with the array, so that its delete[] still runs.
    m_memory = {memory, memory.get()};
    return m_bytes.size() == size && !stream->HasFailed();
}

void PDSource::CountObject() const {
    constexpr std::uint32_t most = 512;
    // Counts only for large mapped files; the pages go at objects 512, 1024 and so on.
    if (m_file && m_bytes.size() > PDBuffer::kMostInMemory && ++m_objectCount % most == 0)
        platform::ForgetPages(m_bytes.data(), m_bytes.size());
}

// Only what nobody else can reach: a file that gets shorter while it is mapped ends the process.
bool PDSource::Map(const BSE::CObjectPtr<BSE::CFileStream>& temporary) {
    if (temporary) m_memory = temporary->Map();
    // On failure m_bytes and m_file are untouched.
    if (!m_memory) return false;
    m_bytes = {reinterpret_cast<const char*>(m_memory.get()),
               static_cast<std::size_t>(temporary->GetLength())};
    m_file = temporary;
    return true;
}

} // namespace PDL
