// Encryption of a file (ISO 32000-1, 7.6, and the 256-bit keys of PDF 2.0).
#pragma once

#include "base/errorcontext.h"
#include "pdf/core/object.h"

#include <memory>

namespace PDF {

// What encryption makes of a stream: cross-reference streams are never encrypted, metadata may be exempt.
enum class StreamKind : std::uint8_t { Ordinary, Metadata, CrossReference };
[[nodiscard]] StreamKind GetStreamKind(const CObjectPtr& dictionary);

// Decrypts what is read from an encrypted file and encrypts what is written to one. The key of each string
// and stream depends on the object it lies in, so every call names that object. Keys and passwords are wiped
// when the handler dies, and never reach a trace or an error.
class CSecurityHandler {
public:
    virtual ~CSecurityHandler() = default;

    // The handler that the file's Encrypt dictionary asks for; null, with a report, for an unknown one.
    [[nodiscard]] static std::unique_ptr<CSecurityHandler> Create(CFile& file);

    // Tries the password as user and as owner password; true when the file's key is known then.
    virtual bool Authenticate(const CTextString& password) = 0;
    [[nodiscard]] virtual bool HasKey() const = 0;

    // The Encrypt dictionary for a new file, as an object of that file.
    [[nodiscard]] virtual CObjectPtr GetEncryptDictionary(CFile& file) = 0;

    [[nodiscard]] virtual CString DecryptString(const CString& string, CObjectId object) = 0;
    [[nodiscard]] virtual CString EncryptString(const CString& string, CObjectId object) = 0;
    // Both give the stream itself where nothing is to be done.
    [[nodiscard]] virtual BSE::CByteStreamPtr CreateDecryptFilter(BSE::CByteStreamPtr source,
                                                                  CObjectId object, StreamKind kind) = 0;
    [[nodiscard]] virtual BSE::CByteStreamPtr CreateEncryptFilter(BSE::CByteStreamPtr target,
                                                                  CObjectId object, StreamKind kind) = 0;
    [[nodiscard]] virtual std::int64_t GetEncryptedLength(std::int64_t length, StreamKind kind) = 0;

    // What the file was, or is to be, protected with; handed to the linearizer.
    [[nodiscard]] virtual const CString& GetUserPassword() const = 0;
    [[nodiscard]] virtual const CString& GetOwnerPassword() const = 0;
    [[nodiscard]] virtual std::int32_t GetPermissions() const = 0;
    [[nodiscard]] virtual int GetKeyLength() const = 0; // bytes
};

} // namespace PDF
