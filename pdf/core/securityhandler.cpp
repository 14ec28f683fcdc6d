#include "pdf/core/securityhandler.h"

#include "base/errorcodes.h"
#include "base/trace.h"
#include "common/wipe.h"
#include "pdf/core/file.h"
#include "pdf/core/standardsecurityhandler.h"

#include <algorithm>

namespace PDF {
namespace {

// XML as UTF-8 or UTF-16. Encrypted data look like it once in some hundred thousand streams.
bool StartsLikeXml(const BSE::CByteStreamPtr& stream) {
    unsigned char bytes[8];
    stream->Rewind();
    const std::uint64_t count = stream->ReadAll(bytes, sizeof bytes);
    stream->Rewind();
    std::string_view start(reinterpret_cast<const char*>(bytes), count);
    using namespace std::string_view_literals;
    if (start.starts_with("\xFE\xFF\0<"sv) || start.starts_with("\xFF\xFE<\0"sv)) return true;
    if (start.starts_with("\xEF\xBB\xBF")) start.remove_prefix(3);
    const std::size_t first = start.find_first_not_of(" \t\r\n");
    if (first == start.npos || start[first] != '<') return false;
    return std::ranges::all_of(start.substr(first), [](char c) {
        return (c >= ' ' && c < 0x7F) || c == '\n' || c == '\r' || c == '\t';
    });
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
    const bool isPublicKey =
        format == "adbe.pkcs7.s3" || format == "adbe.pkcs7.s4" || format == "adbe.pkcs7.s5";
    BSE::ReportError(&file, isPublicKey ? PDF_E_SECALGONIMP : PDF_E_UNKSECHANDLER);
    return nullptr;
}

CSecurityHandler::~CSecurityHandler() {
    common::Wipe(m_key.data(), m_key.size());
}

bool CSecurityHandler::IsValid() const {
    const auto hasKeyLength = [this](int shortest, int longest) {
        return m_keyLength >= shortest && m_keyLength <= longest;
    };
    const bool fits = m_version == 1   ? hasKeyLength(5, 5)
                      : m_version == 2 ? hasKeyLength(5, 16)
                      : m_version == 4 ? hasKeyLength(16, 16)
                                       : m_version == 5 && hasKeyLength(32, 32);
    return fits && m_stringAlgorithm && m_streamAlgorithm &&
           m_stringAlgorithm->GetName() == m_streamAlgorithm->GetName();
}

CVersion::Number CSecurityHandler::GetRequiredVersion() const {
    if (m_version < 3) return {1, 2};
    if (m_version == 4) return {1, 6};
    if (m_version == 5) return {1, 7};
    BSE::Trace(BSE::TraceSeverity::Error, "Encryption", "Unknown V value %d of security handler.", m_version);
    return {};
}

CString CSecurityHandler::DecryptString(const CString& string, CObjectId object) {
    m_stringAlgorithm->InitDecrypt(GetKey(), object.number, object.generation);
    return CString(BSE::DecryptBytes(*m_stringAlgorithm, string.GetBytes()));
}

CString CSecurityHandler::EncryptString(const CString& string, CObjectId object) {
    m_stringAlgorithm->InitEncrypt(GetKey(), object.number, object.generation);
    return CString(BSE::EncryptBytes(*m_stringAlgorithm, string.GetBytes()));
}

BSE::CByteStreamPtr CSecurityHandler::CreateDecryptFilter(BSE::CByteStreamPtr source, CObjectId object,
                                                          StreamKind kind) {
    if (!source.IsValid() || kind == StreamKind::CrossReference || kind == StreamKind::Identity)
        return source;
    // Writers differ in what they take for the document's metadata.
    if (!m_encryptsMetadata &&
        (object == m_metadataObject || (kind == StreamKind::Metadata && StartsLikeXml(source))))
        return source;
    auto algorithm = m_streamAlgorithm->Clone();
    algorithm->InitDecrypt(GetKey(), object.number, object.generation);
    return BSE::MakeObject<BSE::CDecryptFilter>(std::move(source), std::move(algorithm));
}

BSE::CByteStreamPtr CSecurityHandler::CreateEncryptFilter(BSE::CByteStreamPtr target, CObjectId object,
                                                          StreamKind kind) {
    if (!target.IsValid() || IsWrittenPlain(kind)) return target;
    auto algorithm = m_streamAlgorithm->Clone();
    algorithm->InitEncrypt(GetKey(), object.number, object.generation);
    return BSE::MakeObject<BSE::CEncryptFilter>(std::move(target), std::move(algorithm));
}

std::int64_t CSecurityHandler::GetEncryptedLength(std::int64_t length, StreamKind kind) const {
    return IsWrittenPlain(kind) ? length : m_streamAlgorithm->GetEncryptedLength(length);
}

bool CSecurityHandler::IsWrittenPlain(StreamKind kind) const {
    return kind == StreamKind::CrossReference || kind == StreamKind::Identity ||
           (kind == StreamKind::Metadata && !m_encryptsMetadata);
}

} // namespace PDF
