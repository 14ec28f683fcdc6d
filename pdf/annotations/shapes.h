// Squares, circles, polygons and ink (ISO 32000-1, 12.5.6.8, 12.5.6.9 and 12.5.6.13).
#pragma once

#include "pdf/annotations/markup.h"

namespace PDF {

// Drawn inside the annotation's rectangle; no points are read that could be missing.
class CSquareAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

class CCircleAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

// Closed and filled; without two vertices CreateAppearance fails.
class CPolygonAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

// Stays open, so the interior color is for the line endings.
class CPolyLineAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

// Strokes with fewer than two points are skipped; if none remains, CreateAppearance fails.
class CInkAnnotation final : public CMarkupAnnotation {
public:
    using CMarkupAnnotation::CMarkupAnnotation;
    bool CreateAppearance() override;
};

} // namespace PDF
