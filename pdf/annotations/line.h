// Lines with their endings and leader lines (ISO 32000-1, 12.5.6.7).
#pragma once

#include "pdf/annotations/markup.h"

namespace PDF {

class CLineAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

} // namespace PDF
