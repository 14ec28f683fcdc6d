// How a PDF file under the security handler Standard is encrypted, as its Encrypt dictionary says.
#pragma once

#include "base/passwordprotection.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace BSE {

// The entries of an Encrypt dictionary, references followed. Names without a solidus; strings as stored, for
// they are never encrypted themselves.
struct EncryptDictionary {
    struct CryptFilter {
        std::string name;
        std::string method; // CFM
        std::int64_t length = 16;
    };

    std::string handler; // Filter
    std::int64_t version = 0;
    std::int64_t revision = 0;
    std::int64_t length = 40;
    std::int64_t permissions = 0;
    bool encryptsMetadata = true;
    std::string ownerValue; // O, U, OE, UE and Perms
    std::string userValue;
    std::string ownerKey;
    std::string userKey;
    std::string permissionsValue;
    std::vector<CryptFilter> cryptFilters; // CF
    // StrF, StmF and EFF. One that is there but can't be read is empty: it says that something is encrypted.
    std::string stringFilter = "Identity";
    std::string streamFilter = "Identity";
    std::optional<std::string> attachmentFilter; // the one of streams for none
    std::string fileId;                          // the first part of the trailer's ID
};

// One cipher, from which strings, streams or attachments may be exempt: nobody writes anything else. It also
// covers the streams that name a crypt filter of their own, unless that is Identity.
struct FileEncryption {
    std::int32_t version = 0;
    std::size_t keyLength = 0;
    std::string cipher = "V2"; // as crypt filters name it
    std::string filterName = "StdCF";
    bool encryptsStrings = true;
    bool encryptsStreams = true;
    bool encryptsAttachments = true;
    PasswordProtection protection;

    // Nothing for an unknown handler, version or cipher, and for crypt filters that are named but not there:
    // taken for plain, the data would pass for rubbish.
    [[nodiscard]] static std::optional<FileEncryption> Read(const EncryptDictionary& dictionary);
    // Whether version, revision and key length fit together.
    [[nodiscard]] bool IsValid() const;
    // Tries a text string as user and as owner password; the key is of use when it fits.
    [[nodiscard]] bool Open(std::string_view password, FileKey& key) const;
};

// Where metadata are exempt from encryption, writers differ in which streams they leave plain: those that
// begin as XML does, in UTF-8 or UTF-16. Encrypted data look like it once in some hundred thousand streams.
[[nodiscard]] bool StartsLikeXml(std::string_view data);

} // namespace BSE
