// Where annotations draw, and how it is turned.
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

// 0, 90, 180 or 270; 0 for what is no multiple of 90.
[[nodiscard]] inline int NormalizeRotation(int degrees) {
    return degrees % 90 ? 0 : (degrees % 360 + 360) % 360;
}

// Counter-clockwise, by a normalized angle.
[[nodiscard]] inline CMatrix GetTurn(int rotation) {
    switch (rotation) {
    case 90:
        return {0, 1, -1, 0, 0, 0};
    case 180:
        return {-1, 0, 0, -1, 0, 0};
    case 270:
        return {0, -1, 1, 0, 0, 0};
    default:
        return {};
    }
}

// What fills the rectangle once it is turned by that.
[[nodiscard]] inline CRect GetUprightBox(const CRect& rect, int rotation) {
    const double width = rect.x2 - rect.x1;
    const double height = rect.y2 - rect.y1;
    return rotation % 180 == 0 ? CRect(0, 0, width, height) : CRect(0, 0, height, width);
}

} // namespace PDF
