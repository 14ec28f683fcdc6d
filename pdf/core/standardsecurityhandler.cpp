/*
 * Implements the password-based handler, for files that are read and for files that are written.
 * The reading constructor takes its settings from the Encrypt dictionary and leaves the key to
 * Authenticate. The writing constructor chooses the settings, derives the key from both passwords
 * at once, and GetEncryptDictionary later writes the outcome into the new file. Either constructor
 * may stop early, so a handler has to be checked before use.
 */
#include "pdf/core/standardsecurityhandler.h"

#include "common/wipe.h"
#include "pdf/core/file.h"

#include <algorithm>

namespace PDF {
namespace {

BSE::EncryptDictionary ReadDictionary(const CFile& file) {
    const CObjectPtr encrypt = file.GetEncrypt();
    const auto getBytes = [&](const char* key) { return std::string(encrypt[key].GetString().GetBytes()); };
    // An absent entry leaves the default that the structure came with, instead of replacing it
    // with an empty name.
    const auto readName = [&](const char* key, auto& to) {
        if (const CObjectPtr name = encrypt[key]) to = std::string(name.GetName());
    };
    BSE::EncryptDictionary dictionary;
    readName("Filter", dictionary.handler);
    dictionary.version = encrypt["V"].GetInteger64();
    dictionary.revision = encrypt["R"].GetInteger64();
    dictionary.length = encrypt["Length"].GetInteger64(dictionary.length);
    dictionary.permissions = encrypt["P"].GetInteger64();
    dictionary.encryptsMetadata = encrypt["EncryptMetadata"].GetBoolean(true);
    dictionary.ownerValue = getBytes("O");
    dictionary.userValue = getBytes("U");
    dictionary.ownerKey = getBytes("OE");
    dictionary.userKey = getBytes("UE");
    dictionary.permissionsValue = getBytes("Perms");
    for (const auto& [name, filter] : Entries(encrypt["CF"]))
        dictionary.cryptFilters.push_back(
            {std::string(name), std::string(filter["CFM"].GetName()), filter["Length"].GetInteger64(16)});
    readName("StrF", dictionary.stringFilter);
    readName("StmF", dictionary.streamFilter);
    readName("EFF", dictionary.attachmentFilter);
    // The first ID string goes into the key up to revision 4, so a file whose ID has changed no
    // longer opens with its password.
    dictionary.fileId = file.GetID()[0].GetBytes();
    return dictionary;
}

CObjectPtr MakeCryptFilter(std::string_view method) {
    const CObjectPtr filter = Make<CDictionaryObject>();
    filter.AddEntry("Type", Make<CNameObject>("CryptAlgorithm"));
    filter.AddEntry("CFM", Make<CNameObject>(method));
    filter.AddEntry("AuthEvent", Make<CNameObject>("DocOpen"));
    return filter;
}

} // namespace

CStandardSecurityHandler::CStandardSecurityHandler(CFile& file) {
    auto encryption = BSE::FileEncryption::Read(ReadDictionary(file));
    if (!encryption) return;
    m_encryption = *std::move(encryption);
    m_algorithm = BSE::CCryptAlgorithm::CreateByName(m_encryption.cipher);
}

CStandardSecurityHandler::CStandardSecurityHandler(CFile& target, const CTextString& userPassword,
                                                   const CTextString& ownerPassword, std::int32_t permissions,
                                                   int keyLength, std::string_view stringFilter,
                                                   std::string_view streamFilter) {
    const auto isNamed = [&](std::string_view name) { return stringFilter == name || streamFilter == name; };
    // One AES name in either filter is enough to set the version; whether the two filters agree is
    // checked further down. Without AES the key length decides: 40 bits give V 1, 128 bits give V
    // 2.
    const int version = isNamed("AESV3") ? 5 : isNamed("AESV2") ? 4 : keyLength < 41 ? 1 : 2;
    m_encryption.version = version;
    // In bytes, whereas the parameter counts bits: 128 becomes 16. AES ignores the parameter, and
    // a negative one becomes 0 before the cast could turn it into a huge number.
    m_encryption.keyLength = version == 5   ? 32
                             : version == 4 ? 16
                                            : static_cast<std::size_t>(std::max(keyLength, 0)) / 8;
    // The target must have its ID by now, because the key is derived from it. Permissions are
    // normalized here as well: 4 becomes 0xFFFFF0C4, which is written as -3900.
    BSE::PasswordProtection& protection = m_encryption.protection;
    protection.fileId = target.GetID()[0].GetBytes();
    protection.revision = version == 1 ? 2 : version == 2 ? 3 : version;
    protection.keyLength = m_encryption.keyLength;
    // What ISO 32000-1, table 22, reserves: bits 1 and 2 are 0, all others 1.
    protection.permissions =
        static_cast<std::int32_t>((static_cast<std::uint32_t>(permissions) & ~3u) | 0xFFFFF0C0u);
    auto cipher = BSE::CCryptAlgorithm::CreateByName(streamFilter);
    const auto stringCipher = BSE::CCryptAlgorithm::CreateByName(stringFilter);
    // A single algorithm serves strings and streams, so both filters must lead to the same cipher.
    // On a mismatch the handler stays without algorithm and key.
    if (!cipher || !stringCipher || cipher->GetName() != stringCipher->GetName() || !m_encryption.IsValid())
        return;
    m_encryption.cipher = cipher->GetName();
    m_algorithm = std::move(cipher);

    auto userBytes = BSE::PreparePassword(userPassword.GetBytes(), protection.revision);
    auto ownerBytes = BSE::PreparePassword(ownerPassword.GetBytes(), protection.revision);
    // Both passwords must be convertible for this revision, otherwise no key is made. Each
    // prepared copy is wiped even if the other one failed.
    const bool isUsable = userBytes && ownerBytes;
    if (isUsable) protection.Protect(*userBytes, *ownerBytes, m_key);
    if (userBytes) common::Wipe(*userBytes);
    if (ownerBytes) common::Wipe(*ownerBytes);
    if (!isUsable) return;
    m_userPassword = userPassword.GetBytes();
    m_ownerPassword = ownerPassword.GetBytes();
    m_hasKey = true;
}

// Runs before the base destructor, which then wipes the key.
CStandardSecurityHandler::~CStandardSecurityHandler() {
    common::Wipe(m_userPassword);
    common::Wipe(m_ownerPassword);
}

bool CStandardSecurityHandler::Authenticate(const CTextString& password) {
    // Each try replaces the earlier result: a wrong password after a right one makes HasKey false
    // again.
    m_hasKey = m_encryption.Open(password.GetBytes(), m_key);
    return m_hasKey;
}

// Needs the values that protecting or reading has put into m_encryption, and from revision 4 on
// the algorithm too, whose name goes into the crypt filter.
CObjectPtr CStandardSecurityHandler::GetEncryptDictionary(CFile& file) {
    const BSE::PasswordProtection& protection = m_encryption.protection;
    const CIndirectPtr encrypt = file.NewObject();
    const auto addInteger = [&](const char* key, std::int32_t value) {
        encrypt.AddEntry(key, Make<CIntegerObject>(value));
    };
    const auto addString = [&](const char* key, std::string_view value) {
        encrypt.AddEntry(key, Make<CStringObject>(CString(value)));
    };
    encrypt.AddEntry("Filter", Make<CNameObject>("Standard"));
    addInteger("V", m_encryption.version);
    // The dictionary counts in bits: a key of 16 bytes is written as 128.
    addInteger("Length", GetKeyLength() * 8);
    addInteger("R", protection.revision);
    addString("O", protection.ownerValue);
    addString("U", protection.userValue);
    addInteger("P", protection.permissions);
    // Older revisions know no crypt filters; for them V and Length describe the cipher completely.
    if (protection.revision < 4) return encrypt;
    if (protection.revision >= 5) {
        addString("OE", protection.ownerKey);
        addString("UE", protection.userKey);
        addString("Perms", protection.permissionsValue);
    }
    // Written only when false, since a reader takes a missing entry for true, as ReadDictionary
    // does.
    if (!protection.encryptsMetadata) encrypt.AddEntry("EncryptMetadata", Make<CBooleanObject>(false));
    const CObjectPtr filters = Make<CDictionaryObject>();
    filters.AddEntry("StdCF", MakeCryptFilter(m_algorithm->GetName()));
    encrypt.AddEntry("CF", filters);
    // Both names must match the key under CF. EFF is left out, so attachments follow the filter
    // for streams.
    encrypt.AddEntry("StrF", Make<CNameObject>("StdCF"));
    encrypt.AddEntry("StmF", Make<CNameObject>("StdCF"));
    return encrypt;
}

} // namespace PDF
