// Encryption of a file (ISO 32000-1, 7.6, and the 256-bit keys of PDF 2.0).
#pragma once

#include "base/cryptalgorithm.h"
#include "base/encryption.h"
#include "base/errorcontext.h"
#include "pdf/core/object.h"
#include "pdf/core/version.h"

#include <array>
#include <memory>
#include <string>
#include <string_view>

namespace PDF {

// What encryption makes of a stream: cross-reference streams and those under the crypt filter Identity are
// never encrypted, those that name another one always; the others may be exempt.
enum class StreamKind : std::uint8_t { Ordinary, Metadata, Attachment, CrossReference, Identity, Named };
[[nodiscard]] StreamKind GetStreamKind(const CObjectPtr& dictionary);

// Decrypts what is read from an encrypted file and encrypts what is written to one. The key of each string
// and stream depends on the object it lies in, so every call names that object. Keys and passwords are wiped
// when the handler dies, and never reach a trace or an error.
class CSecurityHandler {
public:
    virtual ~CSecurityHandler();
    CSecurityHandler(const CSecurityHandler&) = delete;
    CSecurityHandler& operator=(const CSecurityHandler&) = delete;

    // The handler that the file's Encrypt dictionary asks for; null, with a report, for an unknown one.
    [[nodiscard]] static std::unique_ptr<CSecurityHandler> Create(CFile& file);

    // Tries the password as user and as owner password; true when the file's key is known then.
    virtual bool Authenticate(const CTextString& password) = 0;
    [[nodiscard]] bool HasKey() const { return m_hasKey; }
    // Only files of newer versions tell streams apart by such filters.
    [[nodiscard]] bool HasCryptFilters() const { return m_encryption.version >= 4; }
    // The catalog's metadata stream, which some files leave unencrypted without a word in the stream itself.
    void SetMetadataObject(CObjectId object) { m_metadataObject = object; }

    // The Encrypt dictionary for a new file, as an object of that file.
    [[nodiscard]] virtual CObjectPtr GetEncryptDictionary(CFile& file) = 0;
    // The first PDF version that knows this encryption.
    [[nodiscard]] CVersion::Number GetRequiredVersion() const;

    [[nodiscard]] CString DecryptString(const CString& string, CObjectId object);
    [[nodiscard]] CString EncryptString(const CString& string, CObjectId object);
    // Both give the stream itself where nothing is to be done.
    [[nodiscard]] BSE::CByteStreamPtr CreateDecryptFilter(BSE::CByteStreamPtr source, CObjectId object,
                                                          StreamKind kind);
    [[nodiscard]] BSE::CByteStreamPtr CreateEncryptFilter(BSE::CByteStreamPtr target, CObjectId object,
                                                          StreamKind kind);
    [[nodiscard]] std::int64_t GetEncryptedLength(std::int64_t length, StreamKind kind) const;

    // What a new file is protected with, as text strings; handed to the linearizer.
    [[nodiscard]] virtual std::string_view GetUserPassword() const = 0;
    [[nodiscard]] virtual std::string_view GetOwnerPassword() const = 0;
    [[nodiscard]] virtual std::int32_t GetPermissions() const = 0;
    [[nodiscard]] int GetKeyLength() const { return static_cast<int>(m_encryption.keyLength); } // bytes

protected:
    CSecurityHandler() = default;

    [[nodiscard]] BSE::CCryptAlgorithm::Key GetKey() const { return {m_key.data(), m_encryption.keyLength}; }

    BSE::FileEncryption m_encryption;
    BSE::FileKey m_key{};
    bool m_hasKey = false;
    std::unique_ptr<BSE::CCryptAlgorithm> m_algorithm;

private:
    [[nodiscard]] bool Encrypts(StreamKind kind) const;

    CObjectId m_metadataObject;
};

} // namespace PDF
