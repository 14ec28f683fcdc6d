// Boxes around what annotations draw.
#pragma once

#include "pdf/core/values.h"

#include <algorithm>
#include <span>

namespace PDF {

// Of at least one point.
[[nodiscard]] inline CRect GetBoundingBox(std::span<const CPoint> points) {
    const auto [left, right] = std::ranges::minmax(points, {}, &CPoint::x);
    const auto [bottom, top] = std::ranges::minmax(points, {}, &CPoint::y);
    return {left.x, bottom.y, right.x, top.y};
}

[[nodiscard]] inline CRect Grow(const CRect& rect, double margin) {
    return {rect.x1 - margin, rect.y1 - margin, rect.x2 + margin, rect.y2 + margin};
}

} // namespace PDF
