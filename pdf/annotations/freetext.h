// Text that stands on the page itself (ISO 32000-1, 12.5.6.6).
#pragma once

#include "pdf/annotations/markup.h"

namespace PDF {

class CFreeTextAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

} // namespace PDF
