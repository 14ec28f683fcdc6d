/*
 * Interns URI texts and resolves references.
 */
#include "metadata/xml/uri.h"

#include "base/uri.h"

namespace XML {

bool CUri::IsRelative() const {
    return !BSE::CUriReference(m_text).scheme;
}

// The set keeps its elements in place when it grows, so references handed out earlier stay valid.
const CUri& CUriPool::Intern(std::string_view text) {
    if (const auto found = m_uris.find(text); found != m_uris.end()) return *found;
    return *m_uris.emplace(text).first;
}

std::string Resolve(std::string_view base, std::string_view reference) {
    if (base.empty()) return std::string(reference);
    BSE::CUriReference target(reference);
    target.Resolve(BSE::CUriReference(base));
    return target.Compose();
}

} // namespace XML
