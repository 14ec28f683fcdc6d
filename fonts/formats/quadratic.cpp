/*
 * Replaces a cubic curve by one to three quadratic pieces. The curve is put into powers of t and
 * cut at its inflections or, when there are none, in the middle. The control point of a piece is
 * where the tangents at its two ends meet; a piece without such a point becomes a line, and a
 * result of nothing but lines shrinks to a single one.
 */
#include "fonts/formats/quadratic.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace TTF {
namespace {

using BSE::CPoint;

CPoint operator+(CPoint a, CPoint b) {
    return {a.x + b.x, a.y + b.y};
}
CPoint operator-(CPoint a, CPoint b) {
    return {a.x - b.x, a.y - b.y};
}
CPoint operator*(double factor, CPoint p) {
    return {factor * p.x, factor * p.y};
}
double Cross(CPoint a, CPoint b) {
    return a.x * b.y - a.y * b.x;
}
bool IsZero(CPoint p) {
    return p.x == 0 && p.y == 0;
}

// a t^3 + b t^2 + c t + d
struct CCubic {
    CPoint a, b, c, d;

    [[nodiscard]] CPoint GetPoint(double t) const { return t * (t * (t * a + b) + c) + d; }
    [[nodiscard]] CPoint GetDirection(double t) const { return t * (3 * t * a + 2 * b) + c; }
};

// Where the curve changes from a left turn to a right turn. Too near to an end it doesn't show.
std::vector<double> FindInflections(const CCubic& curve) {
    // First and second derivative are parallel at an inflection; half their cross product is a t^2
    // + b t + c. For (0,0), (1,1), (2,-1), (3,0) a is 0, b is 54 and c is -27, so the only root is
    // 0.5.
    const double a = 3 * Cross(curve.b, curve.a);
    const double b = 3 * Cross(curve.c, curve.a);
    const double c = Cross(curve.c, curve.b);
    std::vector<double> roots;
    if (a == 0) {
        if (b != 0) roots = {-c / b};
    } else if (const double half = -b / (2 * a), root = half * half - c / a; root >= 0) {
        roots = {half - std::sqrt(root), half + std::sqrt(root)};
    }
    std::ranges::sort(roots);
    std::erase_if(roots, [](double t) { return !(t > 0.1 && t < 0.9); });
    return roots;
}

// Where the tangents of both ends meet between them; nothing when the piece is as good as straight.
std::optional<CPoint> FindControl(CPoint start, CPoint startDirection, CPoint end, CPoint endDirection) {
    const double determinant = Cross(startDirection, endDirection);
    if (determinant == 0) return std::nullopt;
    const double forward = Cross(end - start, endDirection) / determinant;
    const double back = Cross(end - start, startDirection) / determinant;
    // The tangents must meet ahead of the start and behind the end, or the piece would run
    // backwards. The negated test refuses NaN too.
    if (!(forward > 0 && back < 0)) return std::nullopt;
    return start + forward * startDirection;
}

} // namespace

std::vector<CQuadratic> MakeQuadratic(CPoint start, CPoint control1, CPoint control2, CPoint end) {
    const CCubic curve{end - start + 3 * (control1 - control2), 3 * (start - control1 + control2 - control1),
                       3 * (control1 - start), start};
    // Without a cubic term one piece is exact: (0,0), (2,2), (4,2), (6,0) gives the control point
    // (3,3). If b is 0 as well the curve is straight, and the steps below mark it as a line.
    if (IsZero(curve.a) && !IsZero(curve.b)) return {{start + 1.5 * (control1 - start), end}};
    std::vector<double> joints = FindInflections(curve);
    if (joints.empty()) joints = {0.5};
    joints.push_back(1);

    // A control point on its end gives no direction there; the other one does.
    CPoint direction = IsZero(control1 - start) ? control2 - start : control1 - start;
    std::vector<CQuadratic> pieces;
    CPoint from = start;
    for (const double t : joints) {
        // Inner joints are below 0.9, so only the last one equals 1. It takes the given end
        // itself, free of rounding, so that the next segment of the outline fits on.
        const bool isLast = t == 1;
        const CPoint to = isLast ? end : curve.GetPoint(t);
        const CPoint nextDirection = !isLast                  ? curve.GetDirection(t)
                                     : IsZero(end - control2) ? end - control1
                                                              : end - control2;
        const std::optional<CPoint> control = FindControl(from, direction, to, nextDirection);
        pieces.push_back({control.value_or(0.5 * (from + to)), to, !control});
        from = to;
        direction = nextDirection;
    }
    const bool isStraight = std::ranges::all_of(pieces, &CQuadratic::isLine);
    if (isStraight) pieces = {{0.5 * (start + end), end, true}};
    return pieces;
}

} // namespace TTF
