#include "pdf/core/standardsecurityhandler.h"

#include "common/wipe.h"
#include "pdf/core/file.h"

#include <algorithm>

namespace PDF {
namespace {

using BSE::CCryptAlgorithm;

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
    filter.AddEntry("Type", Make<CNameObject>("CryptAlgorithm"));
    filter.AddEntry("CFM", Make<CNameObject>(method));
    filter.AddEntry("AuthEvent", Make<CNameObject>("DocOpen"));
    return filter;
}

} // namespace

CStandardSecurityHandler::CStandardSecurityHandler(CFile& file) {
    const CObjectPtr encrypt = file.GetEncrypt();
    const auto getBytes = [&](std::string_view key) {
        return std::string(encrypt[key].GetString().GetBytes());
    };
    m_version = encrypt["V"].GetInteger();
    m_protection.fileId = file.GetID()[0].GetBytes();
    m_protection.revision = encrypt["R"].GetInteger();
    m_protection.permissions = encrypt["P"].GetInteger();
    m_protection.ownerValue = getBytes("O");
    m_protection.userValue = getBytes("U");
    if (m_protection.revision >= 4) m_encryptsMetadata = encrypt["EncryptMetadata"].GetBoolean(true);
    m_protection.encryptsMetadata = m_encryptsMetadata;
    if (m_protection.revision >= 5) {
        m_protection.ownerKey = getBytes("OE");
        m_protection.userKey = getBytes("UE");
        m_protection.permissionsValue = getBytes("Perms");
    }
    int secretLength = 0;
    if (m_version >= 4) {
        m_stringAlgorithm = CreateCryptFilter(encrypt, "StrF");
        m_streamAlgorithm = CreateCryptFilter(encrypt, "StmF");
        m_keyLength = m_version == 4 ? 16 : 32;
        secretLength = m_keyLength;
        // Only RC4 leaves a choice, which stands with the crypt filter. Zeros fill up the key then.
        if (m_version == 4 && m_streamAlgorithm && m_streamAlgorithm->GetName() == "V2") {
            const CObjectPtr filter = encrypt["CF"][encrypt["StmF"].GetName()];
            secretLength = std::clamp(ToKeyLength(filter["Length"].GetInteger(m_keyLength)), 5, 16);
        }
    } else {
        m_keyLength = m_version < 2 ? 5 : ToKeyLength(encrypt["Length"].GetInteger(40));
        secretLength = m_keyLength;
        m_stringAlgorithm = CCryptAlgorithm::CreateByName("V2");
        m_streamAlgorithm = CCryptAlgorithm::CreateByName("V2");
    }
    m_protection.keyLength = static_cast<std::size_t>(std::max(secretLength, 0));
}

CStandardSecurityHandler::CStandardSecurityHandler(CFile& target, const CTextString& userPassword,
                                                   const CTextString& ownerPassword, std::int32_t permissions,
                                                   int keyLength, std::string_view stringFilter,
                                                   std::string_view streamFilter) {
    const auto isNamed = [&](std::string_view name) { return stringFilter == name || streamFilter == name; };
    m_version = isNamed("AESV3") ? 5 : isNamed("AESV2") ? 4 : keyLength < 41 ? 1 : 2;
    m_keyLength = m_version == 5 ? 32 : m_version == 4 ? 16 : keyLength / 8;
    m_protection.fileId = target.GetID()[0].GetBytes();
    m_protection.revision = m_version == 1 ? 2 : m_version == 2 ? 3 : m_version;
    m_protection.keyLength = static_cast<std::size_t>(std::max(m_keyLength, 0));
    // What ISO 32000-1, table 22, reserves: bits 1 and 2 are 0, all others 1.
    m_protection.permissions =
        static_cast<std::int32_t>((static_cast<std::uint32_t>(permissions) & ~3u) | 0xFFFFF0C0u);
    m_stringAlgorithm = CCryptAlgorithm::CreateByName(stringFilter);
    m_streamAlgorithm = CCryptAlgorithm::CreateByName(streamFilter);
    if (!CSecurityHandler::IsValid()) return;

    auto userBytes = BSE::PreparePassword(userPassword.GetBytes(), m_protection.revision);
    auto ownerBytes = BSE::PreparePassword(ownerPassword.GetBytes(), m_protection.revision);
    const bool isUsable = userBytes && ownerBytes;
    if (isUsable) m_protection.Protect(*userBytes, *ownerBytes, m_key);
    if (userBytes) common::Wipe(*userBytes);
    if (ownerBytes) common::Wipe(*ownerBytes);
    if (!isUsable) return;
    m_userPassword = userPassword.GetBytes();
    m_ownerPassword = ownerPassword.GetBytes();
    m_hasKey = true;
}

CStandardSecurityHandler::~CStandardSecurityHandler() {
    common::Wipe(m_userPassword);
    common::Wipe(m_ownerPassword);
}

// The revision decides how the key is made, the version how long it is: they must agree.
bool CStandardSecurityHandler::IsValid() const {
    return (m_protection.revision >= 5) == (m_version == 5) && m_protection.IsComplete() &&
           CSecurityHandler::IsValid();
}

bool CStandardSecurityHandler::Authenticate(const CTextString& password) {
    auto bytes = BSE::PreparePassword(password.GetBytes(), m_protection.revision);
    m_hasKey = bytes && m_protection.Open(*bytes, m_key);
    // A host that has the password in UTF-8 gives its bytes.
    if (!m_hasKey && m_protection.revision >= 5) m_hasKey = m_protection.Open(password.GetBytes(), m_key);
    if (bytes) common::Wipe(*bytes);
    return m_hasKey;
}

CObjectPtr CStandardSecurityHandler::GetEncryptDictionary(CFile& file) {
    const CIndirectPtr encrypt = file.NewObject();
    const auto addInteger = [&](const char* key, std::int32_t value) {
        encrypt.AddEntry(key, Make<CIntegerObject>(value));
    };
    const auto addString = [&](const char* key, std::string_view value) {
        encrypt.AddEntry(key, Make<CStringObject>(CString(value)));
    };
    encrypt.AddEntry("Filter", Make<CNameObject>("Standard"));
    addInteger("V", m_version);
    addInteger("Length", m_keyLength * 8);
    addInteger("R", m_protection.revision);
    addString("O", m_protection.ownerValue);
    addString("U", m_protection.userValue);
    addInteger("P", m_protection.permissions);
    if (m_protection.revision < 4) return encrypt;
    if (m_protection.revision >= 5) {
        addString("OE", m_protection.ownerKey);
        addString("UE", m_protection.userKey);
        addString("Perms", m_protection.permissionsValue);
    }
    if (!m_encryptsMetadata) encrypt.AddEntry("EncryptMetadata", Make<CBooleanObject>(false));
    const CObjectPtr filters = Make<CDictionaryObject>();
    filters.AddEntry("StdCF", MakeCryptFilter(m_streamAlgorithm->GetName()));
    encrypt.AddEntry("CF", filters);
    encrypt.AddEntry("StrF", Make<CNameObject>("StdCF"));
    encrypt.AddEntry("StmF", Make<CNameObject>("StdCF"));
    return encrypt;
}

} // namespace PDF
