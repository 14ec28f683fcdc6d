/*
 * Builds rectangles, matrices and dates from PDF objects or strings, and turns the first two back
 * into arrays of reals.
 */
#include "pdf/core/values.h"

namespace PDF {
namespace {

// Longer texts are a date with something behind it.
constexpr std::size_t kLongestDate = 39;

CObjectPtr ToArray(std::initializer_list<double> numbers) {
    const CObjectPtr array = Make<CArrayObject>();
    for (const double number : numbers) array.Add(Make<CRealObject>(number));
    return array;
}

} // namespace

CRect::CRect(const CObjectPtr& array)
    : CRect(array[0].GetReal(), array[1].GetReal(), array[2].GetReal(), array[3].GetReal()) {
    Normalize();
}

CObjectPtr CRect::ToObject() const {
    return ToArray({x1, y1, x2, y2});
}

CMatrix::CMatrix(const CObjectPtr& array) {
    // The early return leaves the default matrix untouched, so an array of five numbers isn't used
    // in part.
    if (!array.IsArray() || array.GetSize() != 6) return;
    double* const elements[] = {&a, &b, &c, &d, &e, &f};
    for (int i = 0; i < 6; ++i)
        if (const CObjectPtr element = array[i]) *elements[i] = element.GetReal();
}

CObjectPtr CMatrix::ToObject() const {
    return ToArray({a, b, c, d, e, f});
}

CDate::CDate(const CString& text) {
    // Clear also removes whatever Parse may have set before it failed.
    if (!Parse(text.GetBytes().substr(0, kLongestDate), BSE::DateStyle::Pdf)) Clear();
}

} // namespace PDF
