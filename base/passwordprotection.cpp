/*
 * Derives and checks the keys of password-protected PDF files, and creates the entries that such a
 * file stores. Two schemes live side by side. Below revision 5 the file key is computed from the
 * user password and other entries with MD5 and RC4, and the owner password leads to it by
 * decrypting the user password. From revision 5 on the file key is random and stored twice,
 * encrypted under a key from each password. PreparePassword brings typed text into the bytes that
 * Open and Protect expect, and IsComplete checks the lengths that Open relies on.
 */
#include "base/passwordprotection.h"

#include "base/cryptalgorithm.h"
#include "base/encoding.h"
#include "base/hash.h"
#include "base/library.h"
#include "common/byteorder.h"
#include "common/bytes.h"
#include "common/utf.h"
#include "common/wipe.h"

#include <openssl/sha.h>

#include <algorithm>
#include <span>
#include <vector>

namespace BSE {
namespace {

using Key = CCryptAlgorithm::Key;
using Digest = std::array<unsigned char, 32>;

constexpr std::size_t kValueLength = 32; // of O and U up to revision 4
constexpr std::size_t kSaltLength = 8;
constexpr std::size_t kHashedValueLength = 48; // of O and U from revision 5 on: hash and two salts
// In bytes of UTF-8, not in characters.
constexpr std::size_t kLongestPassword = 127;

// ISO 32000-1, 7.6.3.3: fills up short passwords.
constexpr std::string_view kPadding("\x28\xBF\x4E\x5E\x4E\x75\x8A\x41\x64\x00\x4E\x56\xFF\xFA\x01\x08"
                                    "\x2E\x2E\x00\xB6\xD0\x68\x3E\x80\x2F\x0C\xA9\xFE\x64\x53\x69\x7A",
                                    kValueLength);

// Only a view: the bytes must outlive it.
std::string_view ToText(const unsigned char* bytes, std::size_t count) {
    return {reinterpret_cast<const char*>(bytes), count};
}

std::array<unsigned char, kValueLength> PadPassword(std::string_view password) {
    std::array<unsigned char, kValueLength> padded;
    // Longer passwords count with their first 32 bytes. One of 5 bytes is followed by the first 27
    // of the padding, and an empty one gives the padding alone.
    const std::size_t count = std::min(password.size(), padded.size());
    std::ranges::copy(password.substr(0, count), padded.begin());
    std::ranges::copy(kPadding.substr(0, padded.size() - count), padded.begin() + count);
    return padded;
}

// Digests the beginning of a digest again and again.
void HashRepeatedly(unsigned char* digest, std::size_t keyLength) {
    CHashMD5 hash;
    // Works in place: each round reads the first keyLength bytes and overwrites the digest.
    for (int i = 0; i < 50; ++i) hash.Digest(digest, keyLength, digest);
}

// RC4 under the key with each of its bytes changed by the number of the round.
void ApplyRound(Key key, int round, unsigned char* data, std::size_t count) {
    std::array<unsigned char, 32> changed;
    // Round 0 leaves the key as it is, so a single round is plain RC4.
    std::ranges::transform(key, changed.begin(),
                           [round](unsigned char byte) { return static_cast<unsigned char>(byte ^ round); });
    CRC4CryptAlgorithm cipher;
    cipher.SetEncryptKey({changed.data(), key.size()});
    cipher.Encrypt(data, data, count);
    // The changed key gives away the real one, so it doesn't stay on the stack.
    common::Wipe(changed.data(), changed.size());
}

void EncryptInRounds(Key key, int revision, unsigned char* data, std::size_t count) {
    // Twenty rounds, 0 to 19, from revision 3 on; just round 0 before.
    const int last = revision >= 3 ? 19 : 0;
    for (int round = 0; round <= last; ++round) ApplyRound(key, round, data, count);
}

void DecryptInRounds(Key key, int revision, unsigned char* data, std::size_t count) {
    // RC4 combines data and key stream by exclusive or, so applying a round again with the same
    // key undoes it. That is why ApplyRound serves both directions.
    for (int round = revision >= 3 ? 19 : 0; round >= 0; --round) ApplyRound(key, round, data, count);
}

// ISO 32000-2, 7.6.4.3.4, algorithm 2.B. Starts from a SHA-256 digest and ends with its first 32 bytes.
void HardenHash(std::string_view password, std::string_view userValue, unsigned char* digest) {
    // Room for the longest of the three digests; hashLength tells how much of it counts in the
    // current round.
    std::array<unsigned char, SHA512_DIGEST_LENGTH> hash;
    std::size_t hashLength = SHA256_DIGEST_LENGTH;
    std::copy_n(digest, hashLength, hash.begin());
    std::vector<unsigned char> data;
    // Reserved for the longest hash, so that the vector doesn't move and leave copies of the
    // password in freed memory.
    data.reserve(64 * (password.size() + hash.size() + userValue.size()));
    // Here `round` is the number of rounds done. After 64 the last encrypted byte decides: with 40
    // it goes on at 64, since 40 > 32, and stops at 72. As a byte is at most 255, it ends after
    // 287 rounds at the latest. The first test also keeps back() from an empty vector.
    for (int round = 0; round < 64 || data.back() > round - 32; ++round) {
        data.clear();
        // 64 copies make the length a multiple of the AES block whatever the password's length, so
        // no padding is needed.
        for (int copy = 0; copy < 64; ++copy) {
            data.insert(data.end(), password.begin(), password.end());
            data.insert(data.end(), hash.begin(), hash.begin() + hashLength);
            data.insert(data.end(), userValue.begin(), userValue.end());
        }
        CAESCryptAlgorithm cipher;
        // Key and initialization vector are the first and second 16 bytes of the hash, which has
        // at least 32 in each round.
        cipher.SetEncryptKey({hash.data(), 16});
        cipher.SetIV(hash.data() + 16);
        cipher.Encrypt(data.data(), data.data(), data.size());
        int sum = 0; // 256 leaves 1 when divided by 3, so the digits' sum decides for the whole number
        for (int i = 0; i < 16; ++i) sum += data[i];
        if (sum % 3 == 0) {
            SHA256(data.data(), data.size(), hash.data());
            hashLength = SHA256_DIGEST_LENGTH;
        } else if (sum % 3 == 1) {
            SHA384(data.data(), data.size(), hash.data());
            hashLength = SHA384_DIGEST_LENGTH;
        } else {
            SHA512(data.data(), data.size(), hash.data());
            hashLength = SHA512_DIGEST_LENGTH;
        }
    }
    // The last hash may have 48 or 64 bytes; the rest is dropped.
    std::copy_n(hash.begin(), SHA256_DIGEST_LENGTH, digest);
    common::Wipe(hash.data(), hash.size());
    common::Wipe(data.data(), data.size());
}

// Algorithm 3, steps a to d.
void ComputeOwnerKey(const PasswordProtection& protection, std::string_view password, unsigned char* key) {
    auto padded = PadPassword(password);
    // Writes 16 bytes whatever keyLength is; callers use the first keyLength of them.
    CHashMD5().Digest(padded.data(), padded.size(), key);
    if (protection.revision >= 3) HashRepeatedly(key, protection.keyLength);
    common::Wipe(padded.data(), padded.size());
}

std::string ComputeOwnerValue(const PasswordProtection& protection, std::string_view userPassword,
                              std::string_view ownerPassword) {
    unsigned char key[CHashMD5::kLength];
    ComputeOwnerKey(protection, ownerPassword, key);
    // What gets encrypted is the user password, under a key made from the owner password.
    // TryOwnerPassword reverses this to get from one to the other.
    auto value = PadPassword(userPassword);
    EncryptInRounds({key, protection.keyLength}, protection.revision, value.data(), value.size());
    common::Wipe(key, sizeof key);
    return std::string(ToText(value.data(), value.size()));
}

// Algorithm 6.
bool TryUserPassword(const PasswordProtection& protection, std::string_view password, FileKey& key) {
    // Fills `key` for a wrong password too, so it means something only when the result is true.
    protection.ComputeKey(password, key);
    // From revision 3 on only these 16 bytes are computed; the other half of U is filler.
    return protection.ComputeUserValue(key).compare(0, 16, protection.userValue, 0, 16) == 0;
}

// Algorithm 7: the entry O holds the user password.
bool TryOwnerPassword(const PasswordProtection& protection, std::string_view password, FileKey& key) {
    unsigned char ownerKey[CHashMD5::kLength];
    ComputeOwnerKey(protection, password, ownerKey);
    // A copy, because it is decrypted in place. With the right password it holds the padded user
    // password, whose full 32 bytes PadPassword takes over unchanged.
    std::string userPassword = protection.ownerValue.substr(0, kValueLength);
    DecryptInRounds({ownerKey, protection.keyLength}, protection.revision,
                    reinterpret_cast<unsigned char*>(userPassword.data()), userPassword.size());
    const bool isRight = TryUserPassword(protection, userPassword, key);
    common::Wipe(ownerKey, sizeof ownerKey);
    common::Wipe(userPassword);
    return isRight;
}

// For owner passwords the entry U is hashed too.
Digest Hash(std::int32_t revision, std::string_view password, std::string_view salt,
            std::string_view userValue) {
    std::string input;
    // The full size at once, so that appending leaves no copies of the password behind.
    input.reserve(password.size() + salt.size() + userValue.size());
    input.append(password).append(salt).append(userValue);
    Digest digest;
    SHA256(common::ToBytes(input).data(), input.size(), digest.data());
    // Revision 5 stops at the single SHA-256.
    if (revision >= 6) HardenHash(password, userValue, digest.data());
    common::Wipe(input);
    return digest;
}

// ISO 32000-2, 7.6.4.3.3, algorithm 2.A. The value holds a hash and the salts of hash and key.
bool TryHashedPassword(const PasswordProtection& protection, std::string_view password,
                       std::string_view value, std::string_view encryptedKey, std::string_view userValue,
                       FileKey& key) {
    // The layout is 32 bytes of hash, 8 of salt for the hash and 8 of salt for the key. IsComplete
    // has made sure of the 48 bytes.
    const std::string_view salts = value.substr(sizeof(Digest));
    const Digest hash = Hash(protection.revision, password, salts.substr(0, kSaltLength), userValue);
    // A wrong password ends here, with `key` untouched.
    if (!std::ranges::equal(hash, std::span(common::ToBytes(value).data(), hash.size()))) return false;

    // The second salt makes this differ from the hash that stands readable in the file.
    Digest wrappingKey =
        Hash(protection.revision, password, salts.substr(kSaltLength, kSaltLength), userValue);
    CAESV3CryptAlgorithm cipher;
    cipher.SetDecryptKey(wrappingKey);
    cipher.Decrypt(common::ToBytes(encryptedKey).data(), key.data(), key.size());
    common::Wipe(wrappingKey.data(), wrappingKey.size());

    std::array<unsigned char, kAESBlockSize> permissions;
    // By now `key` is filled, so as in TryUserPassword it counts only when the result is true.
    if (protection.permissionsValue.size() < permissions.size()) return false;
    cipher.SetDecryptKey(key);
    cipher.Decrypt(common::ToBytes(protection.permissionsValue).data(), permissions.data(),
                   permissions.size());
    // ComputePermissionsValue puts these letters at byte 9. Finding them again shows that the
    // decrypted key is the one the file was written with.
    return ToText(permissions.data() + 9, 3) == "adb";
}

// Algorithms 8 and 9.
void ProtectKey(std::int32_t revision, std::string_view password, std::string_view userValue,
                const FileKey& key, std::string& value, std::string& encryptedKey) {
    unsigned char salts[2 * kSaltLength];
    // Fresh for each call, so equal passwords for user and owner still give different entries.
    CLibrary::GetRandomBytes(salts, sizeof salts);
    const Digest hash = Hash(revision, password, ToText(salts, kSaltLength), userValue);
    // 32 bytes of hash and both salts make the 48 bytes that TryHashedPassword takes apart.
    value.assign(ToText(hash.data(), hash.size()));
    value.append(ToText(salts, sizeof salts));

    // Same password, but the second salt: this digest isn't stored and encrypts the file key.
    Digest wrappingKey = Hash(revision, password, ToText(salts + kSaltLength, kSaltLength), userValue);
    CAESV3CryptAlgorithm cipher;
    cipher.SetEncryptKey(wrappingKey);
    unsigned char wrapped[sizeof(FileKey)];
    cipher.Encrypt(key.data(), wrapped, sizeof wrapped);
    encryptedKey.assign(ToText(wrapped, sizeof wrapped));
    common::Wipe(wrappingKey.data(), wrappingKey.size());
}

// Algorithm 10.
std::string ComputePermissionsValue(const PasswordProtection& protection, const FileKey& key) {
    std::array<unsigned char, kAESBlockSize> block;
    // Bytes 4 to 7 keep this value; the others are set below: flags in 0 to 3, the metadata letter
    // in 8, the mark in 9 to 11, random bytes in 12 to 15.
    block.fill(0xFF);
    common::StoreLittleEndian(block.data(), static_cast<std::uint32_t>(protection.permissions));
    block[8] = protection.encryptsMetadata ? 'T' : 'F';
    std::ranges::copy(std::string_view("adb"), block.begin() + 9);
    CLibrary::GetRandomBytes(block.data() + 12, 4);
    CAESV3CryptAlgorithm cipher;
    cipher.SetEncryptKey(key);
    cipher.Encrypt(block.data(), block.data(), block.size());
    return std::string(ToText(block.data(), block.size()));
}

// Characters that PDFDocEncoding lacks, and the codes of those that writers take in their place.
constexpr std::pair<char16_t, char> kStandIns[] = {
    {u'\u0097', '\x84'}, {u'\u00A0', ' '},    {u'\u00AD', '-'},    {u'\u02C9', '\xAF'},
    {u'\u03BC', '\xB5'}, {u'\u2215', '\x87'}, {u'\u2219', '\xB7'},
};

// Nothing when a character has no code.
std::optional<std::string> EncodePassword(std::u16string_view text) {
    std::optional<std::string> bytes;
    // Each character becomes one byte, so the string doesn't grow and leave copies.
    bytes.emplace().reserve(text.size());
    for (const char16_t character : text) {
        const auto standIn = std::ranges::find(kStandIns, character, &std::pair<char16_t, char>::first);
        const int code = character < 32 ? character : kPdfDocEncoding.GetCode(character);
        if (standIn != std::end(kStandIns))
            *bytes += standIn->second;
        else if (code >= 0)
            *bytes += static_cast<char>(code);
        else
            return std::nullopt;
    }
    return bytes;
}

} // namespace

bool PasswordProtection::IsComplete() const {
    const bool isHashed = revision >= 5;
    const std::size_t length = isHashed ? kHashedValueLength : kValueLength;
    // Longer entries pass, and their users cut them. A keyLength above 16 would reach past the MD5
    // digest that the older revisions take their key from.
    return revision <= 6 && ownerValue.size() >= length && userValue.size() >= length &&
           (isHashed ? ownerKey.size() >= sizeof(FileKey) && userKey.size() >= sizeof(FileKey)
                     : keyLength > 0 && keyLength <= CHashMD5::kLength);
}

bool PasswordProtection::Open(std::string_view password, FileKey& key) const {
    // The user password is tried first, then the same text as owner password. After two failures
    // `key` holds leftovers.
    if (revision < 5) return TryUserPassword(*this, password, key) || TryOwnerPassword(*this, password, key);
    // Exactly 48 bytes go into the owner's hash; filler after them in the file would change it.
    const std::string_view hashedUser = std::string_view(userValue).substr(0, kHashedValueLength);
    return TryHashedPassword(*this, password, ownerValue, ownerKey, hashedUser, key) ||
           TryHashedPassword(*this, password, userValue, userKey, {}, key);
}

void PasswordProtection::Protect(std::string_view userPassword, std::string_view ownerPassword,
                                 FileKey& key) {
    // An empty owner password would open the file for everybody.
    if (ownerPassword.empty()) ownerPassword = userPassword;
    if (revision >= 5) {
        // The key doesn't depend on the passwords, which only encrypt it.
        CLibrary::GetRandomBytes(key.data(), key.size());
        ProtectKey(revision, userPassword, {}, key, userValue, userKey);
        // Must follow the user's entries, because the new U is part of the owner's hash.
        ProtectKey(revision, ownerPassword, userValue, key, ownerValue, ownerKey);
        permissionsValue = ComputePermissionsValue(*this, key);
    } else {
        // The order matters: ComputeKey digests O, and U is computed with the finished key.
        ownerValue = ComputeOwnerValue(*this, userPassword, ownerPassword);
        ComputeKey(userPassword, key);
        userValue = ComputeUserValue(key);
    }
}

// ISO 32000-1, 7.6.3.3, algorithm 2.
void PasswordProtection::ComputeKey(std::string_view userPassword, FileKey& key) const {
    auto padded = PadPassword(userPassword);
    CHashMD5 hash;
    hash.Update(padded.data(), padded.size());
    // Reads 32 bytes whatever the string's size, so O must be at least that long.
    hash.Update(ownerValue.data(), kValueLength);
    unsigned char flags[4];
    // The byte order is fixed, so the same file gives the same key on every machine.
    common::StoreLittleEndian(flags, static_cast<std::uint32_t>(permissions));
    hash.Update(flags, sizeof flags);
    hash.Update(fileId.data(), fileId.size());
    if (revision >= 4 && !encryptsMetadata) hash.Update("\xFF\xFF\xFF\xFF", 4);
    hash.Final(key.data());
    if (revision >= 3) HashRepeatedly(key.data(), keyLength);
    // The digest wrote 16 bytes. With a keyLength of 5, bytes 5 and up become 0, and no rest of
    // the digest or of an earlier attempt remains.
    std::fill(key.begin() + static_cast<std::ptrdiff_t>(keyLength), key.end(), 0);
    common::Wipe(padded.data(), padded.size());
}

// Algorithms 4 and 5.
std::string PasswordProtection::ComputeUserValue(const FileKey& key) const {
    // Revision 2 encrypts these 32 bytes as they are.
    std::string value(kPadding);
    auto* bytes = reinterpret_cast<unsigned char*>(value.data());
    std::size_t count = value.size();
    if (revision >= 3) {
        CHashMD5 hash;
        hash.Update(kPadding.data(), kPadding.size());
        hash.Update(fileId.data(), fileId.size());
        hash.Final(bytes);
        count = CHashMD5::kLength;
        // Fills the second half with the start of the padding, unencrypted. The length stays 32,
        // so `bytes` still points into the string.
        value.replace(count, count, kPadding.substr(0, count));
    }
    EncryptInRounds({key.data(), keyLength}, revision, bytes, count);
    return value;
}

std::optional<std::string> PreparePassword(std::string_view textString, std::int32_t revision) {
    // Without a byte order mark the older revisions take the bytes as they come. With one the text
    // is decoded and encoded again, and there is no result when a character has no code.
    if (revision < 5 && GetByteOrderMark(textString).empty()) return std::string(textString);
    std::u16string text = DecodeTextString(textString);
    std::optional<std::string> bytes;
    if (revision < 5) {
        bytes = EncodePassword(text);
    } else {
        bytes.emplace().reserve(3 * text.size()); // no copies left behind by growth
        for (std::u16string_view rest = text; !rest.empty();) {
            const common::Decoded character = common::DecodeUtf16(rest);
            common::AppendUtf8(*bytes, character.codePoint);
            // A surrogate pair takes two units at once and gives four bytes, fewer than the six
            // reserved for it.
            rest.remove_prefix(character.length);
        }
        // Counts bytes and may split the last character. The same text is cut at the same place
        // each time, so it still matches.
        if (bytes->size() > kLongestPassword) bytes->resize(kLongestPassword);
    }
    // The decoded copy is wiped here; the returned bytes are left to the caller.
    common::Wipe(text.data(), text.size() * sizeof(char16_t));
    return bytes;
}

} // namespace BSE
