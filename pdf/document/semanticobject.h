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
    [[nodiscard]] bool IsSubtype(std::string_view name) const { return m_object["Subtype"].IsName(name); }
    void SetSubtype(std::string_view name) {
        if (m_object) m_object.AddEntry("Subtype", Make<CNameObject>(name));
    }

private:
    CObjectPtr m_object;
};

// A counted object that reads a PDF object into fields of its own and writes them back. The document finds it
// again by the PDF object's number as long as it lives.
class CSemanticObject : public BSE::CObject {
public:
    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    // Derived classes read their fields after calling this one.
    virtual bool Load(const CObjectPtr& object) {
        m_object = object;
        return true;
    }
    // Writes the fields into the object and returns it.
    virtual CObjectPtr Store() { return m_object; }

private:
    CObjectPtr m_object;
};

using CSemanticObjectPtr = BSE::CObjectPtr<CSemanticObject>;

} // namespace PDF
