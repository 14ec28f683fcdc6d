/*
 * Carries the data of one stream through decryption, compression and encryption to the output
 * buffer. While m_file is null the data are m_bytes; once it is set, it alone counts, and each
 * step writes a new temporary file and puts it in place of the last. Compress belongs before
 * Encrypt, as encrypted data hardly shrink.
 */
#include "linearizer/streamdata.h"

#include "base/filters/flate.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "base/streams/window.h"
#include "common/bytes.h"
#include "linearizer/filters.h"

namespace PDL {
namespace {

// The buffer that gets the file asks it whether it has failed.
void Pass(const BSE::CByteStreamPtr& from, const BSE::CByteStreamPtr& to, const BSE::CByteStreamPtr& file) {
    // Finish matters when the target is a filter, which may still hold back its last bytes. Errors
    // aren't returned but stay marked on the file.
    if (!from->Rewind() || !to->CopyFrom(from.Get(), BSE::kToEnd) || !to->Finish()) file->SetFailed();
}

} // namespace

// The bytes must lie within those of the source: their distance from its start becomes the offset
// in the file.
PDStreamData::PDStreamData(std::string_view stored, const PDSource& source)
    : m_source(source), m_bytes(stored) {
    if (stored.size() > PDBuffer::kMostInMemory && source.GetFile())
        m_file = BSE::MakeObject<BSE::CEmbeddedStream>(
            source.GetFile(), static_cast<std::uint64_t>(stored.data() - source.GetBytes().data()),
            stored.size());
}

std::uint64_t PDStreamData::GetSize() const {
    return m_file ? static_cast<std::uint64_t>(m_file->GetLength()) : m_bytes.size();
}

bool PDStreamData::MayShrink() const {
    const std::string_view beginning = m_bytes.substr(0, BSE::kJudgedBeginning);
    const BSE::CByteStreamPtr data = m_file ? m_file : new BSE::CMemoryStream(common::ToBytes(beginning));
    // The full size goes along because the stream may hold just the beginning.
    return BSE::MayShrink(*data, static_cast<std::int64_t>(GetSize()));
}

void PDStreamData::Decrypt(const PDSecurity& security, PDDataKind kind, std::uint32_t number,
                           std::uint32_t generation) {
    // The new string is complete before Keep replaces m_storage, which m_bytes may still point to.
    if (!m_file) return Keep(security.Decrypt(m_bytes, kind, number, generation));
    const BSE::CByteStreamPtr plain = BSE::MakeObject<BSE::CTempFileStream>();
    // Decryption happens on the reading side, so target and file are the same.
    Pass(security.CreateDecryptFilter(m_file, number, generation), plain, plain);
    m_file = plain;
}

bool PDStreamData::Compress() {
    if (!m_file) {
        std::string encoded = PDEncodeFlate(m_bytes);
        // Equal size counts as no gain.
        if (encoded.size() >= m_bytes.size()) return false;
        Keep(std::move(encoded));
        return true;
    }
    const BSE::CByteStreamPtr encoded = BSE::MakeObject<BSE::CTempFileStream>();
    // Here the filter sits on the writing side: plain data go in, encoded data arrive in the file.
    Pass(m_file, BSE::MakeObject<BSE::CFlateEncodeFilter>(encoded, nullptr), encoded);
    // After an error too, m_file stays the uncompressed data, which are still good.
    if (encoded->HasFailed() || encoded->GetLength() >= m_file->GetLength()) return false;
    m_file = encoded;
    return true;
}

void PDStreamData::Encrypt(const PDSecurity& security, PDDataKind kind, std::uint32_t number) {
    if (!m_file) return Keep(security.Encrypt(m_bytes, kind, number));
    const BSE::CByteStreamPtr encrypted = BSE::MakeObject<BSE::CTempFileStream>();
    Pass(m_file, security.CreateEncryptFilter(encrypted, number), encrypted);
    m_file = encrypted;
}

void PDStreamData::Keep(std::string bytes) {
    m_storage = std::move(bytes);
    // To be set anew after each move: short strings lie inside the string object, longer ones
    // elsewhere.
    m_bytes = m_storage;
}

void PDStreamData::AppendTo(PDBuffer& buffer) const {
    // The address tells data made here from data that still stand in the source.
    if (m_file)
        buffer.Append(m_file);
    else if (m_bytes.data() == m_storage.data())
        buffer.Append(m_bytes);
    else
        buffer.AppendInPlace(m_bytes, m_source);
}

} // namespace PDL
