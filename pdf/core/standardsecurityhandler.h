// Protection by passwords: the security handler Standard, revisions 2 to 6.
#pragma once

#include "pdf/core/securityhandler.h"

#include <string>
#include <string_view>

namespace PDF {

// Revision 6 is read, not written. Up to revision 4 a password must fit PDFDocEncoding; later ones are UTF-8.
class CStandardSecurityHandler final : public CSecurityHandler {
public:
    // For the file's Encrypt dictionary.
    explicit CStandardSecurityHandler(CFile& file);
    // For a new file, which has its identifier already. The key length is in bits. The filters are named V2
    // (or not at all), AESV2 or AESV3. Without a key afterwards, parameters or passwords weren't usable: the
    // caller reports PDF_E_ENCPARAM.
    CStandardSecurityHandler(CFile& target, const CTextString& userPassword, const CTextString& ownerPassword,
                             std::int32_t permissions, int keyLength, std::string_view stringFilter,
                             std::string_view streamFilter);
    ~CStandardSecurityHandler() override;

    bool Authenticate(const CTextString& password) override;
    [[nodiscard]] CObjectPtr GetEncryptDictionary(CFile& file) override;
    [[nodiscard]] std::string_view GetUserPassword() const override { return m_userPassword; }
    [[nodiscard]] std::string_view GetOwnerPassword() const override { return m_ownerPassword; }
    [[nodiscard]] std::int32_t GetPermissions() const override { return m_encryption.protection.permissions; }

    // Whether version, key length and ciphers are known and fit together.
    [[nodiscard]] bool IsValid() const { return m_algorithm != nullptr; }

private:
    std::string m_userPassword;
    std::string m_ownerPassword;
};

} // namespace PDF
