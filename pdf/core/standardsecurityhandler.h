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
    [[nodiscard]] std::int32_t GetPermissions() const override { return m_permissions; }

    [[nodiscard]] bool IsValid() const override;

private:
    using Digest = std::array<unsigned char, 32>;

    // Revisions 2 to 4.
    [[nodiscard]] CCryptAlgorithm::Key GetSecret() const {
        return GetKey().first(static_cast<std::size_t>(m_secretLength));
    }
    void ComputeKey(std::string_view password);
    void ComputeOwnerKey(std::string_view password, unsigned char* key) const;
    [[nodiscard]] std::string ComputeOwnerValue() const;
    [[nodiscard]] std::string ComputeUserValue() const;
    bool TryUserPassword(std::string_view password);
    bool TryOwnerPassword(std::string_view password);

    // Revisions 5 and 6. `userValue` is the entry U for owner passwords, else empty.
    [[nodiscard]] Digest Hash(std::string_view password, std::string_view salt,
                              std::string_view userValue) const;
    bool TryPassword(std::string_view password, const CString& value, const CString& encryptedKey,
                     std::string_view userValue);
    void ProtectKey(std::string_view password, std::string_view userValue, CString& value,
                    CString& encryptedKey) const;
    [[nodiscard]] std::string ComputePermissionsValue() const;

    std::int32_t m_revision = 0;
    std::int32_t m_permissions = 0;
    int m_secretLength = 0; // how much of the key comes from the password
    CString m_fileId;
    CString m_ownerValue; // the entries O, U, OE, UE and Perms
    CString m_userValue;
    CString m_ownerKey;
    CString m_userKey;
    CString m_permissionsValue;
    std::string m_userPassword;
    std::string m_ownerPassword;
};

} // namespace PDF
