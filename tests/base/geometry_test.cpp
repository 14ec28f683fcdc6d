/*
 * Checks matrices that map a point to (a*x + c*y + e, b*x + d*y + f), and the rectangles they
 * move. Small whole numbers allow exact comparison; where sine and cosine come in, a tolerance is
 * used.
 */
#include "base/geometry.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

using namespace BSE;

TEST(TransformMatrix, PageRotation) {
    const CRect page{0, 0, 10, 20};
    // The turned page must lie at the origin again, hence the offsets. At 450 degrees, which is
    // 90, corner (10, 0) goes to (0, -10 + 10) = (0, 0) and (0, 20) to (20, 10).
    const struct {
        int degrees;
        CTransformMatrix matrix;
        CRect turned;
        int orientation;
    } cases[] = {
        {0, {1, 0, 0, 1, 0, 0}, {0, 0, 10, 20}, 1},
        {450, {0, -1, 1, 0, 0, 10}, {0, 0, 20, 10}, 6},
        {180, {-1, 0, 0, -1, 10, 20}, {0, 0, 10, 20}, 3},
        {-90, {0, 1, -1, 0, 20, 0}, {0, 0, 20, 10}, 8},
    };
    for (const auto& c : cases) {
        // Filled with fives to show that every entry is overwritten.
        CTransformMatrix matrix{5, 5, 5, 5, 5, 5};
        matrix.SetRotation(c.degrees, page);
        EXPECT_EQ(matrix, c.matrix) << c.degrees;
        EXPECT_EQ(matrix.GetOrientation(), c.orientation) << c.degrees;
        CRect turned = page;
        turned.Transform(matrix);
        EXPECT_EQ(turned, c.turned) << c.degrees;
    }
    CTransformMatrix matrix{5, 5, 5, 5, 5, 5};
    matrix.SetRotation(45, page);
    // An angle that is no quarter turn leaves the matrix as it was.
    EXPECT_EQ(matrix.a, 5);
    EXPECT_EQ((CTransformMatrix{-1, 0, 0, 1, 0, 0}.GetOrientation()), 2);
}

TEST(TransformMatrix, OperationsTakePlaceBeforeTheMatrix) {
    CTransformMatrix scale{2, 0, 0, 2, 0, 0};
    scale.Concat({1, 0, 0, 1, 5, 0});
    CPoint point{1, 0};
    point.Transform(scale);
    // The shift comes first: (1 + 5) * 2 = 12. The other order would give 7.
    EXPECT_EQ(point.x, 12);
    EXPECT_EQ(point.y, 0);

    // Each shortcut equals the concatenation of its matrix.
    const CTransformMatrix start{1, 2, 3, 5, 7, 11};
    const double s = std::sin(0.3), k = std::cos(0.3);
    CTransformMatrix moved = start, scaled = start, turned = start;
    CTransformMatrix expectedMoved = start, expectedScaled = start, expectedTurned = start;
    moved.Translate(3, 4);
    expectedMoved.Concat({1, 0, 0, 1, 3, 4});
    EXPECT_EQ(moved, expectedMoved);
    scaled.Scale(3, 4);
    expectedScaled.Concat({3, 0, 0, 4, 0, 0});
    EXPECT_EQ(scaled, expectedScaled);
    turned.Rotate(0.3);
    expectedTurned.Concat({k, s, -s, k, 0, 0});
    EXPECT_NEAR(turned.a, expectedTurned.a, 1e-12);
    EXPECT_NEAR(turned.d, expectedTurned.d, 1e-12);
}

TEST(TransformMatrix, InvertsWhatCanBeInverted) {
    CTransformMatrix matrix{2, 0, 0, 2, 4, 6};
    EXPECT_TRUE(matrix.Invert());
    EXPECT_EQ(matrix, (CTransformMatrix{0.5, 0, 0, 0.5, -2, -3}));
    // The first has determinant 1*4 - 2*2 = 0, the second none that is a number. Both must stay
    // unchanged; d is compared because NAN never equals itself.
    for (CTransformMatrix flat : {CTransformMatrix{1, 2, 2, 4, 0, 0}, CTransformMatrix{NAN, 0, 0, 1, 0, 0}}) {
        const double d = flat.d;
        EXPECT_FALSE(flat.Invert());
        EXPECT_EQ(flat.d, d);
    }
}

TEST(TransformMatrix, RotationAngle) {
    // At a quarter turn the cosine is almost 0, and for 2.5 a plain arctangent of the slope would
    // give 2.5 - pi.
    for (double angle : {0.0, 0.5, 1.5, std::numbers::pi / 2, 2.5, -0.5, -1.2}) {
        CTransformMatrix matrix;
        matrix.Rotate(angle);
        EXPECT_NEAR(matrix.GetRotationAngle(), angle, 1e-12) << angle;
    }
}

TEST(Rect, Normalizes) {
    CRect rect{3, 4, 1, 2};
    rect.Normalize();
    EXPECT_EQ(rect, (CRect{1, 2, 3, 4}));
    EXPECT_FALSE(rect.IsZero());
}
