/*
 * Keeps the cipher settings and the key of one encrypted file, and turns its strings and streams
 * from stored to plain form and back. An object comes from Read, for an input, and then has no
 * usable key until Authenticate succeeds, or from Create, which settles the ciphers and derives
 * the key at once. Small data pass through Decrypt and Encrypt as whole strings, large ones
 * through filters around a stream. MakeDictionary puts the same settings into PDF values that live
 * in the arena.
 */
#include "linearizer/security.h"

#include "common/wipe.h"

#include <algorithm>
#include <vector>

namespace PDL {
namespace {

// Key lengths of 5 to 8 are modes rather than lengths; hosts hand them through.
struct Mode {
    std::int32_t version;
    std::int32_t revision;
    std::size_t keyLength;
    const char* cipher;
};

// Maps the wanted bits to the version, the revision, the key length in bytes and the cipher. 128
// gives AESV2 with 16 bytes, 256 gives AESV3 with 32; 40, and also 0, the default of PDProtection,
// reach the last line: V2 with 5 bytes.
Mode GetMode(int keyBits) {
    if (keyBits == 5) return {2, 3, 16, "V2"};
    if (keyBits == 8 || (keyBits > 128 && keyBits <= 256)) return {5, 5, 32, "AESV3"};
    if (keyBits == 6 || keyBits == 7 || (keyBits > 40 && keyBits <= 128)) return {4, 4, 16, "AESV2"};
    return {1, 2, 5, "V2"};
}

} // namespace

PDSecurity::~PDSecurity() {
    // The whole array, not just the keyLength bytes in use.
    common::Wipe(m_key.data(), m_key.size());
}

std::unique_ptr<PDSecurity> PDSecurity::Read(const BSE::EncryptDictionary& dictionary) {
    auto encryption = BSE::FileEncryption::Read(dictionary);
    if (!encryption) return nullptr;
    // The constructor is private, which rules out std::make_unique.
    std::unique_ptr<PDSecurity> security(new PDSecurity);
    security->m_encryption = *std::move(encryption);
    return security;
}

std::unique_ptr<PDSecurity> PDSecurity::Create(const PDProtection& wanted, std::string fileId) {
    const Mode mode = GetMode(wanted.keyBits);
    std::unique_ptr<PDSecurity> security(new PDSecurity);
    security->m_encryption.version = mode.version;
    security->m_encryption.keyLength = mode.keyLength;
    security->m_encryption.cipher = mode.cipher;
    BSE::PasswordProtection& protection = security->m_encryption.protection;
    protection.fileId = std::move(fileId);
    protection.revision = mode.revision;
    // Never more than 16 here, even for AESV3, whose file key has 32 bytes: the two lengths differ
    // on purpose and MakeDictionary picks between them.
    protection.keyLength = std::min<std::size_t>(mode.keyLength, 16);
    // What ISO 32000-1, table 22, reserves: bits 1 and 2 are 0, all others 1.
    protection.permissions =
        static_cast<std::int32_t>((static_cast<std::uint32_t>(wanted.permissions) & ~3u) | 0xFFFFF0C0u);
    // The revision decides the encoding, so the same text may be usable with one key length and
    // not with another.
    auto user = BSE::PreparePassword(wanted.userPassword, mode.revision);
    auto owner = BSE::PreparePassword(wanted.ownerPassword, mode.revision);
    const bool isUsable = user && owner;
    // Protect is handed only the passwords and the place for the key. Whatever else it needs must
    // stand in protection before this call.
    if (isUsable) protection.Protect(*user, *owner, security->m_key);
    // One password may have been prepared although the other failed, hence a check for each. These
    // are the prepared copies; those in wanted stay with the caller.
    if (user) common::Wipe(*user);
    if (owner) common::Wipe(*owner);
    return isUsable ? std::move(security) : nullptr;
}

bool PDSecurity::Authenticate(std::string_view password) {
    // Fills in m_key, which the ciphers below read through GetKey.
    return m_encryption.Open(password, m_key);
}

bool PDSecurity::Encrypts(PDDataKind kind) const {
    switch (kind) {
    case PDDataKind::String:
        return m_encryption.encryptsStrings;
    case PDDataKind::Stream:
        return m_encryption.encryptsStreams;
    case PDDataKind::Attachment:
        return m_encryption.encryptsAttachments;
    case PDDataKind::Metadata:
        // Metadata are a stream too: they stay plain when either streams in general or metadata in
        // particular aren't encrypted.
        return m_encryption.encryptsStreams && EncryptsMetadata();
    case PDDataKind::Identity:
        return false;
    case PDDataKind::Named:
        // A stream that names a crypt filter counts as encrypted, whatever the flags for the other
        // kinds say.
        break;
    }
    return true;
}

std::string PDSecurity::Decrypt(std::string_view stored, PDDataKind kind, std::uint32_t number,
                                std::uint32_t generation) const {
    // Returns a copy, so the result doesn't depend on the life of stored.
    if (!Encrypts(kind)) return std::string(stored);
    const auto algorithm = BSE::CCryptAlgorithm::CreateByName(m_encryption.cipher);
    algorithm->InitDecrypt(GetKey(), number, generation);
    return BSE::DecryptBytes(*algorithm, stored);
}

std::string PDSecurity::Encrypt(std::string_view plain, PDDataKind kind, std::uint32_t number) const {
    if (!Encrypts(kind)) return std::string(plain);
    const auto algorithm = BSE::CCryptAlgorithm::CreateByName(m_encryption.cipher);
    // Generation 0, which is also what PDWriter::Reference writes. A reader derives the object's
    // key from both numbers, so they must match the object that the data end up in.
    algorithm->InitEncrypt(GetKey(), number, 0);
    return BSE::EncryptBytes(*algorithm, plain);
}

BSE::CByteStreamPtr PDSecurity::CreateDecryptFilter(BSE::CByteStreamPtr stored, std::uint32_t number,
                                                    std::uint32_t generation) const {
    // Encrypts isn't asked here, unlike in Decrypt: the caller has to do that first. The algorithm
    // moves into the filter because it is needed for as long as the filter is read.
    auto algorithm = BSE::CCryptAlgorithm::CreateByName(m_encryption.cipher);
    algorithm->InitDecrypt(GetKey(), number, generation);
    return BSE::MakeObject<BSE::CDecryptFilter>(std::move(stored), std::move(algorithm));
}

BSE::CByteStreamPtr PDSecurity::CreateEncryptFilter(BSE::CByteStreamPtr target, std::uint32_t number) const {
    auto algorithm = BSE::CCryptAlgorithm::CreateByName(m_encryption.cipher);
    algorithm->InitEncrypt(GetKey(), number, 0);
    return BSE::MakeObject<BSE::CEncryptFilter>(std::move(target), std::move(algorithm));
}

// Values only point to their texts and entries. What is built here on the stack must therefore go
// through arena.Keep, while string literals may be used directly.
PDValue PDSecurity::MakeDictionary(PDArena& arena) const {
    std::vector<PDEntry> entries;
    const auto add = [&](std::string_view key, PDValue value) { entries.push_back({key, value}); };
    const auto addBytes = [&](std::string_view key, std::string_view bytes) {
        // Hexadecimal, since these are arbitrary bytes. The encoded string is a temporary; the
        // arena's copy is what the value points to.
        add(key, PDValue::String(arena.Keep(PDEncodeString(bytes, StringForm::Hexadecimal))));
    };
    const auto makeDictionary = [&](std::initializer_list<PDEntry> items) {
        // The array behind an initializer list is gone after the statement, so the entries are
        // copied.
        return PDValue::Dictionary(arena.Keep(std::span<const PDEntry>(items.begin(), items.size())));
    };
    const BSE::PasswordProtection& protection = m_encryption.protection;
    add("Filter", PDValue::Name("Standard"));
    add("V", PDValue::Integer(m_encryption.version));
    add("R", PDValue::Integer(protection.revision));
    // In bits: 16 bytes become 128.
    add("Length", PDValue::Integer(static_cast<std::int64_t>(m_encryption.keyLength * 8)));
    addBytes("O", protection.ownerValue);
    addBytes("U", protection.userValue);
    add("P", PDValue::Integer(protection.permissions));
    if (HasCryptFilters()) {
        // Left out when true, as that is the default.
        if (!protection.encryptsMetadata) add("EncryptMetadata", PDValue::Token("false"));
        const std::string_view name = arena.Keep(m_encryption.filterName);
        const bool isRC4 = m_encryption.cipher == "V2";
        // In bytes, unlike the Length above: 16 for AESV2, 32 for AESV3.
        const auto length = static_cast<std::int64_t>(isRC4 ? protection.keyLength : m_encryption.keyLength);
        add("CF",
            makeDictionary({{name, makeDictionary({{"Type", PDValue::Name("CryptAlgorithm")},
                                                   {"CFM", PDValue::Name(arena.Keep(m_encryption.cipher))},
                                                   {"AuthEvent", PDValue::Name("DocOpen")},
                                                   {"Length", PDValue::Integer(length)}})}}));
        const auto addFilter = [&](std::string_view key, bool encrypts) {
            // Identity is the predefined filter that changes nothing.
            add(key, PDValue::Name(encrypts ? name : "Identity"));
        };
        addFilter("StrF", m_encryption.encryptsStrings);
        addFilter("StmF", m_encryption.encryptsStreams);
        // Without EFF, attachments follow StmF, so it is needed only where the two differ.
        if (m_encryption.encryptsAttachments != m_encryption.encryptsStreams)
            addFilter("EFF", m_encryption.encryptsAttachments);
    }
    // From revision 5 on, the file key itself is stored, encrypted once for each password.
    if (protection.revision >= 5) {
        addBytes("OE", protection.ownerKey);
        addBytes("UE", protection.userKey);
        addBytes("Perms", protection.permissionsValue);
    }
    return PDValue::Dictionary(arena.Keep(std::span<const PDEntry>(entries)));
}

} // namespace PDL
