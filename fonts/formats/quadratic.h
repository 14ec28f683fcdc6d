// The curves of TrueType outlines, which have one control point, for those of PostScript outlines, which have
// two.
#pragma once

#include "base/geometry.h"

#include <vector>

namespace TTF {

struct CQuadratic {
    BSE::CPoint control; // halfway for a straight line
    BSE::CPoint end;
    bool isLine = false;
};

// One to three pieces that start where the curve starts and have its direction at every joint.
[[nodiscard]] std::vector<CQuadratic> MakeQuadratic(BSE::CPoint start, BSE::CPoint control1,
                                                    BSE::CPoint control2, BSE::CPoint end);

} // namespace TTF
