// Rectangles, matrices and dates as PDF objects hold them (ISO 32000-1, 7.9.4, 7.9.5 and 8.3.3).
#pragma once

#include "base/date.h"
#include "base/geometry.h"
#include "pdf/core/object.h"

namespace PDF {

using CPoint = BSE::CPoint;

class CRect : public BSE::CRect {
public:
    CRect() = default;
    CRect(double left, double bottom, double right, double top) : BSE::CRect{left, bottom, right, top} {}
    // Normalised; missing elements count as 0.
    explicit CRect(const CObjectPtr& array);
    [[nodiscard]] CObjectPtr ToObject() const;
};

class CMatrix : public BSE::CTransformMatrix {
public:
    CMatrix() = default;
    CMatrix(double a, double b, double c, double d, double e, double f)
        : BSE::CTransformMatrix{a, b, c, d, e, f} {}
    // The identity for whatever is no array of six elements.
    explicit CMatrix(const CObjectPtr& array);
    [[nodiscard]] CObjectPtr ToObject() const;
};

class CDate : public BSE::CDate {
public:
    CDate() = default;
    explicit CDate(const BSE::CDate& date) : BSE::CDate(date) {}
    // Empty when the text is no date.
    explicit CDate(const CString& text);
    explicit CDate(const CObjectPtr& string) : CDate(string.GetString()) {}
    [[nodiscard]] CString ToString() const { return CString(Format(BSE::DateStyle::Pdf)); }
    [[nodiscard]] CObjectPtr ToObject() const { return Make<CStringObject>(ToString()); }
};

} // namespace PDF
