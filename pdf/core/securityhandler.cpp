/*
 * Picks the handler for a file's encryption and runs strings and streams through its cipher. A
 * handler made by Create holds no key until Authenticate succeeds, and only then do the
 * conversions give meaningful results. Strings are converted at once, whereas streams get a filter
 * that does the work as data passes through. Encrypts decides which kinds of stream are touched,
 * for reading, writing and lengths alike; reading adds a closer look at metadata.
 */
#include "pdf/core/securityhandler.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "common/wipe.h"
#include "pdf/core/file.h"
#include "pdf/core/standardsecurityhandler.h"

namespace PDF {
namespace {

// Rewinds before and after the look, so that whoever reads the stream next still gets its first
// bytes. A stream of fewer than 8 bytes is judged by those it has.
bool StartsLikeXml(const BSE::CByteStreamPtr& stream) {
    unsigned char bytes[8];
    stream->Rewind();
    const std::uint64_t count = stream->ReadAll(bytes, sizeof bytes);
    stream->Rewind();
    return BSE::StartsLikeXml({reinterpret_cast<const char*>(bytes), count});
}

} // namespace

std::unique_ptr<CSecurityHandler> CSecurityHandler::Create(CFile& file) {
    const CObjectPtr dictionary = file.GetEncrypt();
    if (dictionary["Filter"].IsName("Standard")) {
        auto handler = std::make_unique<CStandardSecurityHandler>(file);
        if (handler->IsValid()) return handler;
        BSE::ReportError(&file, PDF_E_UNKSECHANDLER);
        return nullptr;
    }
    const std::string_view format = dictionary["SubFilter"].GetName();
    // These formats are told apart only to report a different error; no handler is made for them
    // either.
    const bool isPublicKey =
        format == "adbe.pkcs7.s3" || format == "adbe.pkcs7.s4" || format == "adbe.pkcs7.s5";
    BSE::ReportError(&file, isPublicKey ? PDF_E_SECALGONIMP : PDF_E_UNKSECHANDLER);
    return nullptr;
}

CSecurityHandler::~CSecurityHandler() {
    common::Wipe(m_key.data(), m_key.size());
}

CVersion::Number CSecurityHandler::GetRequiredVersion() const {
    if (m_encryption.version < 3) return {1, 2};
    if (m_encryption.version == 4) return {1, 6};
    if (m_encryption.version == 5) return {1, 7};
    // Reached for V 3 and for everything above 5; the caller then gets a default-constructed
    // number.
    BSE::Trace(BSE::TraceSeverity::Error, "Encryption", "Unknown V value %d of security handler.",
               m_encryption.version);
    return {};
}

CString CSecurityHandler::DecryptString(const CString& string, CObjectId object) {
    if (!m_encryption.encryptsStrings) return string;
    // The one m_algorithm can serve all strings, since each call sets it up anew and finishes with
    // it before returning.
    m_algorithm->InitDecrypt(GetKey(), object.number, object.generation);
    return CString(BSE::DecryptBytes(*m_algorithm, string.GetBytes()));
}

CString CSecurityHandler::EncryptString(const CString& string, CObjectId object) {
    if (!m_encryption.encryptsStrings) return string;
    m_algorithm->InitEncrypt(GetKey(), object.number, object.generation);
    return CString(BSE::EncryptBytes(*m_algorithm, string.GetBytes()));
}

BSE::CByteStreamPtr CSecurityHandler::CreateDecryptFilter(BSE::CByteStreamPtr source, CObjectId object,
                                                          StreamKind kind) {
    if (!source.IsValid()) return source;
    if (!m_encryption.protection.encryptsMetadata) {
        if (object == m_metadataObject) return source;
        // The file says its metadata is plain, but the bytes have the last word: what does not
        // begin like XML is taken for encrypted and handled as an ordinary stream.
        if (kind == StreamKind::Metadata && !StartsLikeXml(source)) kind = StreamKind::Ordinary;
    }
    if (!Encrypts(kind)) return source;
    // The filter outlives this call and keeps its cipher state between reads. With a cipher of its
    // own, strings and other streams can be decrypted while this one is half read.
    auto algorithm = m_algorithm->Clone();
    algorithm->InitDecrypt(GetKey(), object.number, object.generation);
    return BSE::MakeObject<BSE::CDecryptFilter>(std::move(source), std::move(algorithm));
}

BSE::CByteStreamPtr CSecurityHandler::CreateEncryptFilter(BSE::CByteStreamPtr target, CObjectId object,
                                                          StreamKind kind) {
    if (!target.IsValid() || !Encrypts(kind)) return target;
    auto algorithm = m_algorithm->Clone();
    algorithm->InitEncrypt(GetKey(), object.number, object.generation);
    return BSE::MakeObject<BSE::CEncryptFilter>(std::move(target), std::move(algorithm));
}

std::int64_t CSecurityHandler::GetEncryptedLength(std::int64_t length, StreamKind kind) const {
    // The kind has to be the one given to CreateEncryptFilter, or the length will not match the
    // bytes written.
    return Encrypts(kind) ? m_algorithm->GetEncryptedLength(length) : length;
}

bool CSecurityHandler::Encrypts(StreamKind kind) const {
    switch (kind) {
    case StreamKind::Ordinary:
        return m_encryption.encryptsStreams;
    case StreamKind::Metadata:
        return m_encryption.encryptsStreams && m_encryption.protection.encryptsMetadata;
    case StreamKind::Attachment:
        return m_encryption.encryptsAttachments;
    case StreamKind::CrossReference:
    case StreamKind::Identity:
        return false;
    // A stream that names its own filter is encrypted even where encryptsStreams is false.
    case StreamKind::Named:
        break;
    }
    return true;
}

} // namespace PDF
