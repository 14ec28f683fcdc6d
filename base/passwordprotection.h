// The security handler Standard (ISO 32000-1, 7.6.3, and ISO 32000-2, 7.6.4): how passwords protect the key
// of a file.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace BSE {

// All of it for AES with 256 bits; other ciphers take as many bytes from the front as their keys have.
using FileKey = std::array<unsigned char, 32>;

// What an Encrypt dictionary holds to check a password and to get the file's key from it. Passwords are bytes
// as PreparePassword gives them. Whoever owns passwords and keys wipes them.
struct PasswordProtection {
    std::int32_t revision = 0;
    std::int32_t permissions = 0;
    std::size_t keyLength = 0; // bytes of the key that come from the password, up to revision 4
    bool encryptsMetadata = true;
    std::string fileId;     // the first part of the identifier
    std::string ownerValue; // the entries O, U, OE, UE and Perms
    std::string userValue;
    std::string ownerKey;
    std::string userKey;
    std::string permissionsValue;

    // Whether the revision is known and its entries are long enough to be used.
    [[nodiscard]] bool IsComplete() const;
    // Tries the password as owner and as user password; the key is of use when one of them fits.
    [[nodiscard]] bool Open(std::string_view password, FileKey& key) const;
    // Makes the key and all entries anew, for revisions 2 to 5.
    void Protect(std::string_view userPassword, std::string_view ownerPassword, FileKey& key);

    // The key that a user password gives up to revision 4, right or wrong, and the entry U that belongs to
    // it.
    void ComputeKey(std::string_view userPassword, FileKey& key) const;
    [[nodiscard]] std::string ComputeUserValue(const FileKey& key) const;
};

// The bytes to hash for a text string. Up to revision 4 they are in PDFDocEncoding, and there are none when a
// character has no code: with a stand-in for it any text of that length would do. Later revisions take UTF-8.
[[nodiscard]] std::optional<std::string> PreparePassword(std::string_view textString, std::int32_t revision);

} // namespace BSE
