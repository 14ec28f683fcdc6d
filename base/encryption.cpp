#include "base/encryption.h"

#include "common/wipe.h"

#include <algorithm>

namespace BSE {
namespace {

using CryptFilter = EncryptDictionary::CryptFilter;

// In bytes. Writers count in bits, or in bytes.
std::size_t ToKeyLength(std::int64_t length) {
    return static_cast<std::size_t>(std::clamp<std::int64_t>(length < 40 ? length : length / 8, 5, 16));
}

bool HasCipher(const CryptFilter& filter) {
    return filter.method == "V2" || filter.method == "AESV2" || filter.method == "AESV3";
}

PasswordProtection ReadProtection(const EncryptDictionary& dictionary) {
    PasswordProtection protection;
    protection.revision = static_cast<std::int32_t>(std::clamp<std::int64_t>(dictionary.revision, 2, 99));
    // Some writers store it unsigned.
    protection.permissions = static_cast<std::int32_t>(static_cast<std::uint32_t>(dictionary.permissions));
    protection.encryptsMetadata = protection.revision < 4 || dictionary.encryptsMetadata;
    protection.fileId = dictionary.fileId;
    protection.ownerValue = dictionary.ownerValue;
    protection.userValue = dictionary.userValue;
    protection.ownerKey = dictionary.ownerKey;
    protection.userKey = dictionary.userKey;
    protection.permissionsValue = dictionary.permissionsValue;
    return protection;
}

// False when one of the named filters isn't there, or they don't share a cipher.
bool ReadCryptFilters(const EncryptDictionary& dictionary, FileEncryption& encryption) {
    const auto& filters = dictionary.cryptFilters;
    const CryptFilter* used = nullptr;
    const auto read = [&](std::string_view name, bool& encrypts) {
        const auto filter = std::ranges::find(filters, name, &CryptFilter::name);
        encrypts = name != "Identity" && (filter == filters.end() || filter->method != "None");
        if (!encrypts) return true;
        if (filter == filters.end() || !HasCipher(*filter)) return false;
        if (!used) used = &*filter;
        return filter->method == used->method;
    };
    if (!read(dictionary.streamFilter, encryption.encryptsStreams) ||
        !read(dictionary.stringFilter, encryption.encryptsStrings) ||
        !read(dictionary.attachmentFilter.value_or(dictionary.streamFilter), encryption.encryptsAttachments))
        return false;
    // Single streams may still name one.
    const auto other = std::ranges::find_if(filters, HasCipher);
    if (!used && other != filters.end()) used = &*other;
    if (!used) return true;
    encryption.cipher = used->method;
    encryption.filterName = used->name;
    // Only RC4 leaves a choice. Zeros fill up the key then.
    if (used->method == "V2") encryption.protection.keyLength = ToKeyLength(used->length);
    return true;
}

} // namespace

std::optional<FileEncryption> FileEncryption::Read(const EncryptDictionary& dictionary) {
    if (dictionary.handler != "Standard") return {};
    FileEncryption encryption;
    encryption.protection = ReadProtection(dictionary);
    encryption.version = static_cast<std::int32_t>(std::clamp<std::int64_t>(dictionary.version, 1, 99));
    if (encryption.version < 4) {
        encryption.keyLength = encryption.version == 1 ? 5 : ToKeyLength(dictionary.length);
        encryption.protection.keyLength = encryption.keyLength;
    } else {
        encryption.keyLength = encryption.version == 4 ? 16 : 32;
        encryption.protection.keyLength = 16;
        if (!ReadCryptFilters(dictionary, encryption)) return {};
    }
    return encryption.IsValid() && encryption.protection.IsComplete() ? std::optional(std::move(encryption))
                                                                      : std::nullopt;
}

// The revision decides how the key is made, the version how long it is. What version 3 does to data was never
// published.
bool FileEncryption::IsValid() const {
    const auto hasKeyLength = [this](std::size_t shortest, std::size_t longest) {
        return keyLength >= shortest && keyLength <= longest;
    };
    const bool fits = version == 1   ? hasKeyLength(5, 5)
                      : version == 2 ? hasKeyLength(5, 16)
                      : version == 4 ? hasKeyLength(16, 16)
                                     : version == 5 && hasKeyLength(32, 32);
    return fits && (protection.revision >= 5) == (version == 5);
}

bool FileEncryption::Open(std::string_view password, FileKey& key) const {
    auto bytes = PreparePassword(password, protection.revision);
    const bool isRight = bytes && protection.Open(*bytes, key);
    if (bytes) common::Wipe(*bytes);
    // A host that has the password in UTF-8 gives its bytes.
    return isRight || (protection.revision >= 5 && protection.Open(password, key));
}

bool StartsLikeXml(std::string_view data) {
    using namespace std::string_view_literals;
    if (data.starts_with("\xFE\xFF\0<"sv) || data.starts_with("\xFF\xFE<\0"sv)) return true;
    if (data.starts_with("\xEF\xBB\xBF")) data.remove_prefix(3);
    const std::size_t first = data.find_first_not_of(" \t\r\n");
    if (first == data.npos || data[first] != '<') return false;
    return std::ranges::all_of(data.substr(first, 8), [](char c) {
        return (c >= ' ' && c < 0x7F) || c == '\n' || c == '\r' || c == '\t';
    });
}

} // namespace BSE
