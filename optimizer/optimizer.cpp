#include "optimizer/optimizer.h"

#include "base/errorcodes.h"
#include "base/passwordprotection.h"
#include "optimizer/copypass.h"
#include "pdf/core/error.h"

namespace PDF {

bool COptimizer::Open(BSE::CByteStreamPtr stream, const CTextString& password) {
    Close();
    return m_input.Open(std::move(stream), password);
}

bool COptimizer::Close() {
    m_redundantObjects.Clear();
    if (m_input.IsOpen()) m_leastVersion = {};
    return m_input.Close();
}

bool COptimizer::SaveAs(BSE::CByteStreamPtr stream, const CProtection& protection) {
    if (!m_input.IsOpen()) return false;
    try {
        m_options.TraceUnheard();
        FindRedundantObjects();
        CCopyPass copy(m_input, m_output, m_options, m_redundantObjects, m_errors);
        copy.SetVersion(GetOutputVersion());
        copy.SetLinearize(m_options.linearize);
        for (const auto& [key, value] : m_infoEntries) copy.SetInfoEntry(key, value);
        return copy.SaveAs(std::move(stream), protection);
    } catch (...) {
        BSE::ReportError(m_errors, BSE::ErrorFromException(std::current_exception()));
        return false;
    }
}

bool COptimizer::CanProtect(const CProtection& protection) {
    if (!protection.IsWanted()) return true;
    const std::int32_t revision = protection.streamFilter == "AESV3" ? 5 : 3;
    const bool isEncodable = BSE::PreparePassword(protection.userPassword.GetBytes(), revision) &&
                             BSE::PreparePassword(protection.ownerPassword.GetBytes(), revision);
    if (isEncodable && !GetOutputVersion().IsPDFA()) return true;
    BSE::ReportError(m_errors, isEncodable ? PDF_W_NOENCRYPTION : PDF_E_ENCPARAM);
    return false;
}

void COptimizer::SetInfoEntry(std::u16string_view key, std::u16string_view value) {
    m_infoEntries.insert_or_assign(std::u16string(key), std::u16string(value));
}

void COptimizer::FindRedundantObjects() {
    using Scope = CRedundantObjectOptimizer::Scope;
    if (m_options.removeRedundantObjects)
        m_redundantObjects.FindDuplicates(m_input, Scope::AllResources);
    else if (m_options.mergeFontDictionaries)
        m_redundantObjects.FindDuplicates(m_input, Scope::Fonts);
    else
        m_redundantObjects.Clear();
}

// A claim of PDF/A must not outlive what it rests on: the metadata that make it, the output intents, and for
// level A the structure tree.
CVersion COptimizer::GetOutputVersion() {
    CVersion version = m_input.GetVersion();
    const CVersion::Number least = m_leastVersion.GetVersion();
    version.SetMinVersion(least.major, least.minor);
    if (!version.IsPDFA()) return version;
    const CVersion::Number number = version.GetVersion();
    if ((m_options.strip & (eStripMetadata | eStripOutputIntents)) != 0)
        version.SetVersion(number.major, number.minor);
    else if ((m_options.strip & eStripStructTree) != 0 &&
             version.GetConformance() == CVersion::Conformance::A)
        version.SetPDFA(version.GetPart(), CVersion::Conformance::B);
    return version;
}

} // namespace PDF
