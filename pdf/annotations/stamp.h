// Rubber stamps (ISO 32000-1, 12.5.6.12).
#pragma once

#include "pdf/annotations/markup.h"

namespace PDF {

// Names outside the table of stamps get no appearance: CreateAppearance returns false for them.
class CStampAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

} // namespace PDF
