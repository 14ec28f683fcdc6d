// What becomes of the fields of a form.
#pragma once

#include "optimizer/pageannotations.h"

#include <unordered_set>
#include <vector>

namespace PDF {

// Readers make the pages of such a form from its XFA entry. Those in the file only ask to wait for that.
[[nodiscard]] bool HasDynamicForm(CDocument& document);

// A field goes when nothing below it stays, and it is signed or gone itself. A stripped form lives on in the
// widgets that couldn't become part of their page.
class CFormFields {
public:
    CFormFields(CDocument& document, const COptions& options, const CAnalysis& analysis);

    std::vector<int> kept;                  // their places in the form's array
    std::unordered_set<std::uint32_t> gone; // the numbers of fields and annotations that go
    bool hasSignatures = false;

private:
    void AddLive(CObjectPtr annotation);
    bool Sort(const CObjectPtr& field, CObjectPtr type, CObjectPtr value);

    bool m_isStripped;
    std::unordered_set<std::uint32_t> m_live; // annotations that stay, and the fields above them
    std::unordered_set<std::uint32_t> m_seen;
    int m_depth = 0;
};

} // namespace PDF
