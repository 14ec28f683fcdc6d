#include "pdf/core/standardsecurityhandler.h"

#include "base/hash.h"
#include "base/library.h"
#include "common/byteorder.h"
#include "common/utf.h"
#include "common/wipe.h"
#include "pdf/core/file.h"

#include <openssl/sha.h>

#include <algorithm>
#include <optional>
#include <vector>

namespace PDF {
namespace {

using Key = CCryptAlgorithm::Key;

constexpr std::size_t kValueLength = 32; // of O and U up to revision 4
constexpr std::size_t kSaltLength = 8;
constexpr std::size_t kHashedValueLength = 48; // of O and U from revision 5 on: hash and two salts
constexpr std::size_t kLongestPassword = 127;

// ISO 32000-1, 7.6.3.3: fills up short passwords.
constexpr std::string_view kPadding("\x28\xBF\x4E\x5E\x4E\x75\x8A\x41\x64\x00\x4E\x56\xFF\xFA\x01\x08"
                                    "\x2E\x2E\x00\xB6\xD0\x68\x3E\x80\x2F\x0C\xA9\xFE\x64\x53\x69\x7A",
                                    kValueLength);

const unsigned char* ToBytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

std::string_view ToText(const unsigned char* bytes, std::size_t count) {
    return {reinterpret_cast<const char*>(bytes), count};
}

// Nothing when a character has no code: with a stand-in for it any text of that length would do.
std::optional<std::string> ToPdfDocEncoding(const CTextString& password) {
    if (!password.IsUnicode()) return std::string(password.GetBytes());
    const CTextString shortForm(password.GetUnicode());
    if (shortForm.IsUnicode()) return std::nullopt;
    return std::string(shortForm.GetBytes());
}

std::string ToUtf8(const CTextString& password) {
    std::u16string text = password.GetUnicode();
    std::string bytes;
    bytes.reserve(3 * text.size()); // no copies left behind by growth
    for (std::u16string_view rest = text; !rest.empty();) {
        const common::Decoded character = common::DecodeUtf16(rest);
        common::AppendUtf8(bytes, character.codePoint);
        rest.remove_prefix(character.length);
    }
    common::Wipe(text.data(), text.size() * sizeof(char16_t));
    if (bytes.size() > kLongestPassword) bytes.resize(kLongestPassword);
    return bytes;
}

std::array<unsigned char, kValueLength> PadPassword(std::string_view password) {
    std::array<unsigned char, kValueLength> padded;
    const std::size_t count = std::min(password.size(), padded.size());
    std::ranges::copy(password.substr(0, count), padded.begin());
    std::ranges::copy(kPadding.substr(0, padded.size() - count), padded.begin() + count);
    return padded;
}

// Digests the beginning of a digest again and again.
void HashRepeatedly(unsigned char* digest, std::size_t keyLength) {
    BSE::CHashMD5 hash;
    for (int i = 0; i < 50; ++i) hash.Digest(digest, keyLength, digest);
}

// RC4 under the key with each of its bytes changed by the number of the round.
void ApplyRound(Key key, int round, unsigned char* data, std::size_t count) {
    std::array<unsigned char, 32> changed;
    std::ranges::transform(key, changed.begin(),
                           [round](unsigned char byte) { return static_cast<unsigned char>(byte ^ round); });
    CRC4CryptAlgorithm cipher;
    cipher.SetEncryptKey({changed.data(), key.size()});
    cipher.Encrypt(data, data, count);
    common::Wipe(changed.data(), changed.size());
}

void EncryptInRounds(Key key, int revision, unsigned char* data, std::size_t count) {
    const int last = revision >= 3 ? 19 : 0;
    for (int round = 0; round <= last; ++round) ApplyRound(key, round, data, count);
}

void DecryptInRounds(Key key, int revision, unsigned char* data, std::size_t count) {
    for (int round = revision >= 3 ? 19 : 0; round >= 0; --round) ApplyRound(key, round, data, count);
}

// ISO 32000-2, 7.6.4.3.4, algorithm 2.B. Starts from a SHA-256 digest and ends with its first 32 bytes.
void HardenHash(std::string_view password, std::string_view userValue, unsigned char* digest) {
    std::array<unsigned char, SHA512_DIGEST_LENGTH> hash;
    std::size_t hashLength = SHA256_DIGEST_LENGTH;
    std::copy_n(digest, hashLength, hash.begin());
    std::vector<unsigned char> data;
    data.reserve(64 * (password.size() + hash.size() + userValue.size()));
    for (int round = 0; round < 64 || data.back() > round - 32; ++round) {
        data.clear();
        for (int copy = 0; copy < 64; ++copy) {
            data.insert(data.end(), password.begin(), password.end());
            data.insert(data.end(), hash.begin(), hash.begin() + hashLength);
            data.insert(data.end(), userValue.begin(), userValue.end());
        }
        CAESCryptAlgorithm cipher;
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
    std::copy_n(hash.begin(), SHA256_DIGEST_LENGTH, digest);
    common::Wipe(hash.data(), hash.size());
    common::Wipe(data.data(), data.size());
}

// In bytes. Writers count in bits, or in bytes.
int ToKeyLength(int length) {
    return length < 40 ? length : length / 8;
}

std::unique_ptr<CCryptAlgorithm> CreateCryptFilter(const CObjectPtr& encrypt, std::string_view key) {
    const CObjectPtr filters = encrypt["CF"];
    const CObjectPtr name = encrypt[key];
    if (!filters.IsDictionary() || !name.IsName()) return CCryptAlgorithm::CreateByName("V2");
    const CObjectPtr method = filters[name.GetName()]["CFM"];
    return method.IsName() ? CCryptAlgorithm::CreateByName(method.GetName()) : nullptr;
}

CObjectPtr MakeCryptFilter(std::string_view method) {
    const CObjectPtr filter = Make<CDictionaryObject>();
    filter->AddEntry("Type", Make<CNameObject>("CryptAlgorithm"));
    filter->AddEntry("CFM", Make<CNameObject>(method));
    filter->AddEntry("AuthEvent", Make<CNameObject>("DocOpen"));
    return filter;
}

} // namespace

CStandardSecurityHandler::CStandardSecurityHandler(CFile& file) : m_fileId(file.GetID()[0]) {
    const CObjectPtr encrypt = file.GetEncrypt();
    m_version = encrypt["V"].GetInteger();
    m_revision = encrypt["R"].GetInteger();
    m_permissions = encrypt["P"].GetInteger();
    m_ownerValue = encrypt["O"].GetString();
    m_userValue = encrypt["U"].GetString();
    if (m_revision >= 4) m_encryptsMetadata = encrypt["EncryptMetadata"].GetBoolean(true);
    if (m_revision >= 5) {
        m_ownerKey = encrypt["OE"].GetString();
        m_userKey = encrypt["UE"].GetString();
        m_permissionsValue = encrypt["Perms"].GetString();
    }
    if (m_version >= 4) {
        m_stringAlgorithm = CreateCryptFilter(encrypt, "StrF");
        m_streamAlgorithm = CreateCryptFilter(encrypt, "StmF");
        m_keyLength = m_version == 4 ? 16 : 32;
        m_secretLength = m_keyLength;
        // Only RC4 leaves a choice, which stands with the crypt filter. Zeros fill up the key then.
        if (m_version == 4 && m_streamAlgorithm && m_streamAlgorithm->GetName() == "V2") {
            const CObjectPtr filter = encrypt["CF"][encrypt["StmF"].GetName()];
            m_secretLength = std::clamp(ToKeyLength(filter["Length"].GetInteger(m_keyLength)), 5, 16);
        }
    } else {
        m_keyLength = m_version < 2 ? 5 : ToKeyLength(encrypt["Length"].GetInteger(40));
        m_secretLength = m_keyLength;
        m_stringAlgorithm = CCryptAlgorithm::CreateByName("V2");
        m_streamAlgorithm = CCryptAlgorithm::CreateByName("V2");
    }
}

CStandardSecurityHandler::CStandardSecurityHandler(CFile& target, const CTextString& userPassword,
                                                   const CTextString& ownerPassword, std::int32_t permissions,
                                                   int keyLength, std::string_view stringFilter,
                                                   std::string_view streamFilter)
    : m_fileId(target.GetID()[0]) {
    const auto isNamed = [&](std::string_view name) { return stringFilter == name || streamFilter == name; };
    m_version = isNamed("AESV3") ? 5 : isNamed("AESV2") ? 4 : keyLength < 41 ? 1 : 2;
    m_revision = m_version == 1 ? 2 : m_version == 2 ? 3 : m_version;
    m_keyLength = m_version == 5 ? 32 : m_version == 4 ? 16 : keyLength / 8;
    m_secretLength = m_keyLength;
    // What ISO 32000-1, table 22, reserves: bits 1 and 2 are 0, all others 1.
    m_permissions = static_cast<std::int32_t>((static_cast<std::uint32_t>(permissions) & ~3u) | 0xFFFFF0C0u);
    m_stringAlgorithm = CCryptAlgorithm::CreateByName(stringFilter);
    m_streamAlgorithm = CCryptAlgorithm::CreateByName(streamFilter);
    if (!CSecurityHandler::IsValid()) return;

    // An empty owner password would open the file for everybody.
    const CTextString& owner = ownerPassword.IsEmpty() ? userPassword : ownerPassword;
    if (m_revision >= 5) {
        m_userPassword = ToUtf8(userPassword);
        m_ownerPassword = ToUtf8(owner);
        BSE::CLibrary::GetRandomBytes(m_key.data(), m_key.size());
        ProtectKey(m_userPassword, {}, m_userValue, m_userKey);
        ProtectKey(m_ownerPassword, m_userValue.GetBytes(), m_ownerValue, m_ownerKey);
        m_permissionsValue.Assign(ComputePermissionsValue());
    } else {
        auto user = ToPdfDocEncoding(userPassword);
        auto ownerBytes = ToPdfDocEncoding(owner);
        if (!user || !ownerBytes) return;
        m_userPassword = *std::move(user);
        m_ownerPassword = *std::move(ownerBytes);
        m_ownerValue.Assign(ComputeOwnerValue());
        ComputeKey(m_userPassword);
        m_userValue.Assign(ComputeUserValue());
    }
    m_hasKey = true;
}

CStandardSecurityHandler::~CStandardSecurityHandler() {
    common::Wipe(m_userPassword);
    common::Wipe(m_ownerPassword);
}

// The revision decides how the key is made, the version how long it is: they must agree.
bool CStandardSecurityHandler::IsValid() const {
    const bool isHashed = m_revision >= 5;
    const std::size_t length = isHashed ? kHashedValueLength : kValueLength;
    return m_revision <= 6 && isHashed == (m_version == 5) && m_ownerValue.GetLength() >= length &&
           m_userValue.GetLength() >= length &&
           (!isHashed || (m_ownerKey.GetLength() >= 32 && m_userKey.GetLength() >= 32)) &&
           CSecurityHandler::IsValid();
}

bool CStandardSecurityHandler::Authenticate(const CTextString& password) {
    m_hasKey = false;
    if (m_revision >= 5) {
        std::string bytes = ToUtf8(password);
        m_hasKey = TryPassword(bytes, m_ownerValue, m_ownerKey,
                               m_userValue.GetBytes().substr(0, kHashedValueLength)) ||
                   TryPassword(bytes, m_userValue, m_userKey, {});
        common::Wipe(bytes);
    } else if (auto bytes = ToPdfDocEncoding(password)) {
        m_hasKey = TryUserPassword(*bytes) || TryOwnerPassword(*bytes);
        common::Wipe(*bytes);
    }
    return m_hasKey;
}

// ISO 32000-1, 7.6.3.3, algorithm 2.
void CStandardSecurityHandler::ComputeKey(std::string_view password) {
    auto padded = PadPassword(password);
    BSE::CHashMD5 hash;
    hash.Update(padded.data(), padded.size());
    hash.Update(m_ownerValue.GetData(), kValueLength);
    unsigned char permissions[4];
    common::StoreLittleEndian(permissions, static_cast<std::uint32_t>(m_permissions));
    hash.Update(permissions, sizeof permissions);
    hash.Update(m_fileId.GetData(), m_fileId.GetLength());
    if (m_revision >= 4 && !m_encryptsMetadata) hash.Update("\xFF\xFF\xFF\xFF", 4);
    hash.Final(m_key.data());
    if (m_revision >= 3) HashRepeatedly(m_key.data(), GetSecret().size());
    std::fill(m_key.begin() + m_secretLength, m_key.end(), 0);
    common::Wipe(padded.data(), padded.size());
}

// Algorithm 3, steps a to d.
void CStandardSecurityHandler::ComputeOwnerKey(std::string_view password, unsigned char* key) const {
    auto padded = PadPassword(password);
    BSE::CHashMD5().Digest(padded.data(), padded.size(), key);
    if (m_revision >= 3) HashRepeatedly(key, GetSecret().size());
    common::Wipe(padded.data(), padded.size());
}

std::string CStandardSecurityHandler::ComputeOwnerValue() const {
    unsigned char key[BSE::CHashMD5::kLength];
    ComputeOwnerKey(m_ownerPassword, key);
    auto value = PadPassword(m_userPassword);
    EncryptInRounds({key, GetSecret().size()}, m_revision, value.data(), value.size());
    common::Wipe(key, sizeof key);
    return std::string(ToText(value.data(), value.size()));
}

// Algorithms 4 and 5.
std::string CStandardSecurityHandler::ComputeUserValue() const {
    std::string value(kPadding);
    auto* bytes = reinterpret_cast<unsigned char*>(value.data());
    std::size_t count = value.size();
    if (m_revision >= 3) {
        BSE::CHashMD5 hash;
        hash.Update(kPadding.data(), kPadding.size());
        hash.Update(m_fileId.GetData(), m_fileId.GetLength());
        hash.Final(bytes);
        count = BSE::CHashMD5::kLength;
        value.replace(count, count, kPadding.substr(0, count));
    }
    EncryptInRounds(GetSecret(), m_revision, bytes, count);
    return value;
}

// Algorithm 6.
bool CStandardSecurityHandler::TryUserPassword(std::string_view password) {
    ComputeKey(password);
    return ComputeUserValue().compare(0, 16, m_userValue.GetBytes(), 0, 16) == 0;
}

// Algorithm 7: the entry O holds the user password.
bool CStandardSecurityHandler::TryOwnerPassword(std::string_view password) {
    unsigned char key[BSE::CHashMD5::kLength];
    ComputeOwnerKey(password, key);
    std::string userPassword(m_ownerValue.GetBytes().substr(0, kValueLength));
    DecryptInRounds({key, GetSecret().size()}, m_revision,
                    reinterpret_cast<unsigned char*>(userPassword.data()), userPassword.size());
    const bool isRight = TryUserPassword(userPassword);
    common::Wipe(key, sizeof key);
    common::Wipe(userPassword);
    return isRight;
}

CStandardSecurityHandler::Digest CStandardSecurityHandler::Hash(std::string_view password,
                                                                std::string_view salt,
                                                                std::string_view userValue) const {
    std::string input;
    input.reserve(password.size() + salt.size() + userValue.size());
    input.append(password).append(salt).append(userValue);
    Digest digest;
    SHA256(ToBytes(input), input.size(), digest.data());
    if (m_revision >= 6) HardenHash(password, userValue, digest.data());
    common::Wipe(input);
    return digest;
}

// ISO 32000-2, 7.6.4.3.3, algorithm 2.A. The value holds a hash and the salts of hash and key.
bool CStandardSecurityHandler::TryPassword(std::string_view password, const CString& value,
                                           const CString& encryptedKey, std::string_view userValue) {
    const std::string_view salts = value.GetBytes().substr(sizeof(Digest));
    const Digest hash = Hash(password, salts.substr(0, kSaltLength), userValue);
    if (!std::ranges::equal(hash, std::span(value.GetData(), hash.size()))) return false;

    Digest wrappingKey = Hash(password, salts.substr(kSaltLength, kSaltLength), userValue);
    CAESV3CryptAlgorithm cipher;
    cipher.SetDecryptKey(wrappingKey);
    cipher.Decrypt(encryptedKey.GetData(), m_key.data(), m_key.size());
    common::Wipe(wrappingKey.data(), wrappingKey.size());

    std::array<unsigned char, kAESBlockSize> permissions;
    if (m_permissionsValue.GetLength() < permissions.size()) return false;
    cipher.SetDecryptKey(m_key);
    cipher.Decrypt(m_permissionsValue.GetData(), permissions.data(), permissions.size());
    return ToText(permissions.data() + 9, 3) == "adb";
}

// Algorithms 8 and 9.
void CStandardSecurityHandler::ProtectKey(std::string_view password, std::string_view userValue,
                                          CString& value, CString& encryptedKey) const {
    unsigned char salts[2 * kSaltLength];
    BSE::CLibrary::GetRandomBytes(salts, sizeof salts);
    const Digest hash = Hash(password, ToText(salts, kSaltLength), userValue);
    value.Assign(ToText(hash.data(), hash.size()));
    value.Append(ToText(salts, sizeof salts));

    Digest wrappingKey = Hash(password, ToText(salts + kSaltLength, kSaltLength), userValue);
    CAESV3CryptAlgorithm cipher;
    cipher.SetEncryptKey(wrappingKey);
    unsigned char wrapped[sizeof m_key];
    cipher.Encrypt(m_key.data(), wrapped, sizeof wrapped);
    encryptedKey.Assign(ToText(wrapped, sizeof wrapped));
    common::Wipe(wrappingKey.data(), wrappingKey.size());
}

// Algorithm 10.
std::string CStandardSecurityHandler::ComputePermissionsValue() const {
    std::array<unsigned char, kAESBlockSize> block;
    block.fill(0xFF);
    common::StoreLittleEndian(block.data(), static_cast<std::uint32_t>(m_permissions));
    block[8] = m_encryptsMetadata ? 'T' : 'F';
    std::ranges::copy(std::string_view("adb"), block.begin() + 9);
    BSE::CLibrary::GetRandomBytes(block.data() + 12, 4);
    CAESV3CryptAlgorithm cipher;
    cipher.SetEncryptKey(m_key);
    cipher.Encrypt(block.data(), block.data(), block.size());
    return std::string(ToText(block.data(), block.size()));
}

CObjectPtr CStandardSecurityHandler::GetEncryptDictionary(CFile& file) {
    const CObjectPtr encrypt = file.GetObject(0);
    const auto addInteger = [&](const char* key, std::int32_t value) {
        encrypt->AddEntry(key, Make<CIntegerObject>(value));
    };
    const auto addString = [&](const char* key, const CString& value) {
        encrypt->AddEntry(key, Make<CStringObject>(value));
    };
    encrypt->AddEntry("Filter", Make<CNameObject>("Standard"));
    addInteger("V", m_version);
    addInteger("Length", m_keyLength * 8);
    addInteger("R", m_revision);
    addString("O", m_ownerValue);
    addString("U", m_userValue);
    addInteger("P", m_permissions);
    if (m_revision < 4) return encrypt;
    if (m_revision >= 5) {
        addString("OE", m_ownerKey);
        addString("UE", m_userKey);
        addString("Perms", m_permissionsValue);
    }
    if (!m_encryptsMetadata) encrypt->AddEntry("EncryptMetadata", Make<CBooleanObject>(false));
    const CObjectPtr filters = Make<CDictionaryObject>();
    filters->AddEntry("StdCF", MakeCryptFilter(m_streamAlgorithm->GetName()));
    encrypt->AddEntry("CF", filters);
    encrypt->AddEntry("StrF", Make<CNameObject>("StdCF"));
    encrypt->AddEntry("StmF", Make<CNameObject>("StdCF"));
    return encrypt;
}

} // namespace PDF
