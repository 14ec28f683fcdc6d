// Plane geometry as PDF counts it: points are row vectors, multiplied from the left.
#pragma once

namespace BSE {

class CTransformMatrix;

class CPoint {
public:
    double x = 0;
    double y = 0;

    void Transform(const CTransformMatrix& matrix);

    bool operator==(const CPoint&) const = default;
};

[[nodiscard]] double GetDistance(CPoint a, CPoint b);

// (x1, y1) is the lower left corner once it is normalised.
class CRect {
public:
    double x1 = 0;
    double y1 = 0;
    double x2 = 0;
    double y2 = 0;

    [[nodiscard]] bool IsZero() const { return *this == CRect(); }
    void Normalize();
    // The box around the four transformed corners.
    void Transform(const CTransformMatrix& matrix);

    bool operator==(const CRect&) const = default;
};

// Maps (x, y) to (a x + c y + e, b x + d y + f).
class CTransformMatrix {
public:
    double a = 1;
    double b = 0;
    double c = 0;
    double d = 1;
    double e = 0;
    double f = 0;

    void SetIdentity() { *this = CTransformMatrix(); }
    [[nodiscard]] bool IsIdentity() const { return *this == CTransformMatrix(); }
    void TransformPoint(double& x, double& y) const;

    // All of these take place before what the matrix did so far.
    void Concat(const CTransformMatrix& other);
    void Translate(double tx, double ty);
    void Scale(double sx, double sy);
    void Rotate(double radians); // counter-clockwise

    // False, and unchanged, when there is no inverse.
    bool Invert();

    // 1 upright, 2 mirrored left to right, 3 upside down, 4 mirrored top to bottom; 5 to 8 the same after a
    // quarter turn. These are the numbers of TIFF's Orientation.
    [[nodiscard]] int GetOrientation() const;
    // The mean of how far both axes are turned, in radians.
    [[nodiscard]] double GetRotationAngle() const;
    // How long a distance of 1 becomes along the axis that is enlarged most.
    [[nodiscard]] double GetLargestScale() const;
    // Turns a page that has its lower left corner at the origin clockwise and puts that corner there again.
    // Only multiples of 90 degrees do anything.
    void SetRotation(int degrees, const CRect& page);

    bool operator==(const CTransformMatrix&) const = default;
};

[[nodiscard]] double ArcTan(double y, double x);

} // namespace BSE
