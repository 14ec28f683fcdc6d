// Highlighted, underlined and struck out text (ISO 32000-1, 12.5.6.10).
#pragma once

#include "pdf/annotations/markup.h"

namespace PDF {

class CAPGenerator;

class CTextMarkupAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;

private:
    void Draw(CAPGenerator& content, const CQuadrilateral& text) const;
};

} // namespace PDF
