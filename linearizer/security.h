// Encryption of the files that the linearizer reads and writes: the security handler Standard.
#pragma once

#include "base/cryptalgorithm.h"
#include "base/passwordprotection.h"
#include "linearizer/value.h"

#include <array>
#include <memory>
#include <string>
#include <string_view>

namespace PDL {

// Which crypt filter applies.
enum class PDDataKind { String, Stream, Attachment, Plain };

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

    // For an Encrypt dictionary with decoded strings in place; null when its handler or ciphers are unknown.
    [[nodiscard]] static std::unique_ptr<PDSecurity> Read(const PDValue& encrypt, std::string fileId);
    // For an output. Null when a password can't be written in the encoding that the cipher demands.
    [[nodiscard]] static std::unique_ptr<PDSecurity> Create(const PDProtection& protection,
                                                            std::string fileId);

    // Tries the password as user and as owner password.
    [[nodiscard]] bool Authenticate(std::string_view password);

    // Streams may be exempt from encryption, by their crypt filter or as metadata.
    [[nodiscard]] PDDataKind GetKind(const PDValue& streamDictionary) const;
    // The key depends on the object.
    [[nodiscard]] std::string Decrypt(std::string_view stored, PDDataKind kind, std::uint32_t number,
                                      std::uint32_t generation) const;
    [[nodiscard]] std::string Encrypt(std::string_view plain, PDDataKind kind, std::uint32_t number) const;

    [[nodiscard]] const std::string& GetFileId() const { return m_protection.fileId; }
    // The Encrypt dictionary for a file that this protects.
    [[nodiscard]] PDValue MakeDictionary(PDArena& arena) const;

private:
    using AlgorithmPtr = std::unique_ptr<BSE::CCryptAlgorithm>;

    PDSecurity() = default;
    [[nodiscard]] AlgorithmPtr MakeAlgorithm(PDDataKind kind) const;
    [[nodiscard]] BSE::CCryptAlgorithm::Key GetKey() const { return {m_key.data(), m_keyLength}; }

    std::int64_t m_version = 0; // the entry V
    std::size_t m_keyLength = 0;
    BSE::PasswordProtection m_protection;
    BSE::FileKey m_key{};
    // The methods of strings, streams and attachments, as crypt filters name them; empty for none.
    std::array<std::string, 3> m_methods;
};

} // namespace PDL
