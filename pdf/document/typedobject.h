// What gives a PDF object a typed interface.
#pragma once

#include "pdf/core/object.h"

namespace PDF {

// A value that points at one PDF object.
class CTypedObject {
public:
    explicit CTypedObject(CObjectPtr object = {}) : m_object(std::move(object)) {}

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    explicit operator bool() const { return m_object != nullptr; }

private:
    CObjectPtr m_object;
};

} // namespace PDF
