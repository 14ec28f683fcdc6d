// Lines with their endings and leader lines (ISO 32000-1, 12.5.6.7).
#pragma once

#include "pdf/annotations/markup.h"

namespace PDF {

class CLineAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;

    // Its contents stand on the line or, when the position says so, above it; the offset moves them from
    // there, along the line and across.
    [[nodiscard]] bool HasCaption() const { return GetObject()["Cap"].GetBoolean(); }
    [[nodiscard]] bool IsCaptionAbove() const { return GetObject()["CP"].IsName("Top"); }
    [[nodiscard]] CPoint GetCaptionOffset() const {
        return {GetObject()["CO"][0].GetReal(), GetObject()["CO"][1].GetReal()};
    }
    bool CreateAppearance() override;
};

} // namespace PDF
