// Encryption of the files that the linearizer reads and writes: the security handler Standard.
#pragma once

#include "base/cryptalgorithm.h"
#include "base/encryption.h"
#include "linearizer/value.h"

#include <memory>
#include <string>
#include <string_view>

namespace PDL {

// What encryption tells apart. Named and Identity: streams with a crypt filter of their own.
enum class PDDataKind { String, Stream, Attachment, Metadata, Named, Identity };

// What the caller wants for an output. Passwords are text strings: in PDFDocEncoding, or in UTF-16 with a
// mark.
struct PDProtection {
    std::string userPassword;
    std::string ownerPassword;
    std::int32_t permissions = -1;
    int keyBits = 0;

    [[nodiscard]] bool IsWanted() const {
        return !userPassword.empty() || !ownerPassword.empty() || permissions != -1;
    }
};

// Knows the ciphers of one file and, after Authenticate or Create, its key. Wipes the key when it dies.
class PDSecurity {
public:
    ~PDSecurity();

    // Null when the handler or its ciphers are unknown.
    [[nodiscard]] static std::unique_ptr<PDSecurity> Read(const BSE::EncryptDictionary& dictionary);
    // For an output. Null when a password can't be written in the encoding that the cipher demands.
    [[nodiscard]] static std::unique_ptr<PDSecurity> Create(const PDProtection& protection,
                                                            std::string fileId);

    // Tries the password as user and as owner password.
    [[nodiscard]] bool Authenticate(std::string_view password);

    [[nodiscard]] bool Encrypts(PDDataKind kind) const;
    [[nodiscard]] bool EncryptsMetadata() const { return m_encryption.protection.encryptsMetadata; }
    [[nodiscard]] bool HasCryptFilters() const { return m_encryption.version >= 4; }
    // Both leave alone what isn't encrypted. The key depends on the object.
    [[nodiscard]] std::string Decrypt(std::string_view stored, PDDataKind kind, std::uint32_t number,
                                      std::uint32_t generation) const;
    [[nodiscard]] std::string Encrypt(std::string_view plain, PDDataKind kind, std::uint32_t number) const;
    // The same for data that are too large for the memory, whatever their kind.
    [[nodiscard]] BSE::CByteStreamPtr CreateDecryptFilter(BSE::CByteStreamPtr stored, std::uint32_t number,
                                                          std::uint32_t generation) const;
    [[nodiscard]] BSE::CByteStreamPtr CreateEncryptFilter(BSE::CByteStreamPtr target,
                                                          std::uint32_t number) const;

    [[nodiscard]] const std::string& GetFileId() const { return m_encryption.protection.fileId; }
    // The Encrypt dictionary for a file that this protects.
    [[nodiscard]] PDValue MakeDictionary(PDArena& arena) const;

private:
    PDSecurity() = default;
    [[nodiscard]] BSE::CCryptAlgorithm::Key GetKey() const { return {m_key.data(), m_encryption.keyLength}; }

    BSE::FileEncryption m_encryption;
    BSE::FileKey m_key{};
};

} // namespace PDL
