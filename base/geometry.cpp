/*
 * Sends points and rectangles through affine matrices, and builds, inverts and interprets such
 * matrices. Rectangles go corner by corner through TransformPoint. Concat, Translate, Scale and
 * Rotate put the new step in front, so the one called last acts on a point first; SetRotation
 * replaces the matrix instead.
 */
#include "base/geometry.h"

#include "base/trace.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace BSE {

void CPoint::Transform(const CTransformMatrix& matrix) {
    matrix.TransformPoint(x, y);
}

double GetDistance(CPoint a, CPoint b) {
    return std::hypot(b.x - a.x, b.y - a.y);
}

void CRect::Normalize() {
    if (x1 > x2) std::swap(x1, x2);
    if (y1 > y2) std::swap(y1, y2);
}

void CRect::Transform(const CTransformMatrix& matrix) {
    // The identity leaves even a rectangle that isn't normalised as it is; other matrices give a
    // normalised box.
    if (matrix.IsIdentity()) return;
    CPoint corners[] = {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}};
    for (CPoint& corner : corners) corner.Transform(matrix);
    const auto [left, right] = std::ranges::minmax(corners, {}, &CPoint::x);
    const auto [bottom, top] = std::ranges::minmax(corners, {}, &CPoint::y);
    *this = {left.x, bottom.y, right.x, top.y};
}

void CTransformMatrix::TransformPoint(double& x, double& y) const {
    // The line for y still needs x as it was before the line above it.
    const double oldX = x;
    x = a * oldX + c * y + e;
    y = b * oldX + d * y + f;
}

void CTransformMatrix::Concat(const CTransformMatrix& other) {
    *this = {other.a * a + other.b * c, other.a * b + other.b * d,     other.c * a + other.d * c,
             other.c * b + other.d * d, other.e * a + other.f * c + e, other.e * b + other.f * d + f};
}

void CTransformMatrix::Translate(double tx, double ty) {
    // The shift passes through the matrix so far: on an identity scaled by 2, a shift of 10 adds
    // 20 to e.
    e += tx * a + ty * c;
    f += tx * b + ty * d;
}

void CTransformMatrix::Scale(double sx, double sy) {
    a *= sx;
    b *= sx;
    c *= sy;
    d *= sy;
}

void CTransformMatrix::Rotate(double radians) {
    const double s = std::sin(radians), k = std::cos(radians);
    *this = {a * k + c * s, b * k + d * s, c * k - a * s, d * k - b * s, e, f};
}

bool CTransformMatrix::Invert() {
    const double determinant = a * d - b * c;
    // Written as a negation so that a NaN determinant is refused as well.
    if (!(std::fabs(determinant) >= 1e-15)) {
        Trace(TraceSeverity::Detail, "CTransformMatrix::Invert", "Determinant to small");
        return false;
    }
    *this = {d / determinant,
             -b / determinant,
             -c / determinant,
             a / determinant,
             (c * f - d * e) / determinant,
             (b * e - a * f) / determinant};
    return true;
}

int CTransformMatrix::GetOrientation() const {
    // When b outweighs d, the new y comes mainly from the old x, which means a quarter turn. {0,
    // -1, 1, 0} has b < 0 and c >= 0 and gives 6.
    if (std::fabs(b) <= std::fabs(d)) {
        if (d >= 0) return a >= 0 ? 1 : 2;
        return a < 0 ? 3 : 4;
    }
    if (b < 0) return c < 0 ? 5 : 6;
    return c >= 0 ? 7 : 8;
}

double CTransformMatrix::GetRotationAngle() const {
    // Absolute values give an angle in the first quadrant, and the signs then move it. A turn of
    // 150 degrees has a = -0.87 and b = 0.5, so 30 degrees becomes 180 - 30.
    double ofX = ArcTan(std::fabs(b), std::fabs(a));
    if (b < 0) ofX = -ofX;
    if (a < 0) ofX = std::numbers::pi - ofX;
    double ofY = ArcTan(std::fabs(c), std::fabs(d));
    if (c >= 0) ofY = -ofY;
    if (d < 0) ofY = std::numbers::pi - ofY;
    return (ofX + ofY) / 2;
}

double CTransformMatrix::GetLargestScale() const {
    return std::max(std::hypot(a, b), std::hypot(c, d));
}

void CTransformMatrix::SetRotation(int degrees, const CRect& page) {
    // Brings negative angles into the range 0 to 359: -90 becomes 270.
    switch ((degrees % 360 + 360) % 360) {
    case 0:
        SetIdentity();
        break;
    // (x, y) goes to (y, x2 - x), so the lower right corner lands on the origin.
    case 90:
        *this = {0, -1, 1, 0, 0, page.x2};
        break;
    case 180:
        *this = {-1, 0, 0, -1, page.x2, page.y2};
        break;
    case 270:
        *this = {0, 1, -1, 0, page.y2, 0};
        break;
    }
}

// Takes any x up to 0.001 as vertical, which also avoids a division by zero.
double ArcTan(double y, double x) {
    if (x > 0.001) return std::atan(y / x);
    return y >= 0 ? std::numbers::pi / 2 : -std::numbers::pi / 2;
}

} // namespace BSE
