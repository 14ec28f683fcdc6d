/*
 * Deletes a counted object when its last reference goes, and traces counts that don't add up.
 */
#include "base/object.h"

#include "base/trace.h"

namespace BSE {

std::int32_t CObject::Release() {
    // Kept in a local, since the member is gone after the delete.
    const std::int32_t count = --m_refCount;
    if (count == 0) {
        delete this;
    } else if (count < 0) {
        Trace(TraceSeverity::Error, "BSE Object", "m_nRefCount == %d", count);
    }
    return count;
}

bool CObject::IsValid() const {
    Trace(TraceSeverity::Error, "BSE Object", "BSE Object: IsValid() not implemented.");
    return false;
}

CObject::~CObject() {
    if (m_refCount != 0) Trace(TraceSeverity::Error, "BSE Object", "m_nRefCount == %d", m_refCount);
}

} // namespace BSE
