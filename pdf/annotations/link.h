// Links (ISO 32000-1, 12.5.6.5).
#pragma once

#include "pdf/annotations/annotation.h"

namespace PDF {

class CLinkAnnotation final : public CAnnotation {
public:
    using CAnnotation::CAnnotation;

    [[nodiscard]] CObjectPtr GetAction() const { return GetObject()["A"]; }
    // Readers go by the action where there are both.
    [[nodiscard]] CObjectPtr GetDestination() const {
        return GetAction() ? CObjectPtr() : GetObject()["Dest"];
    }
    // The action that the link had before it was made one within the document.
    [[nodiscard]] CObjectPtr GetURIAction() const { return GetObject()["PA"]; }
    bool CreateAppearance() override;
};

} // namespace PDF
