/*
 * Reads what markup annotations have in common and gives the derived classes their geometry,
 * opacity and icon placement. Everything is taken from the dictionary at each call, and nothing is
 * kept. GetReplyType decides much of the rest: a member of a group hides its own entries through
 * GetOwnEntry and has no comment.
 */
#include "pdf/annotations/markup.h"

#include "base/trace.h"
#include "pdf/annotations/apgenerator.h"

#include <algorithm>

namespace PDF {

CMarkupAnnotation::ReplyType CMarkupAnnotation::GetReplyType() const {
    // RT counts only beside an IRT that is a dictionary; without RT the annotation is a reply.
    if (!GetObject()["IRT"].IsDictionary()) return ReplyType::None;
    return GetObject()["RT"].IsName("Group") ? ReplyType::Group : ReplyType::Reply;
}

CAnnotationPtr CMarkupAnnotation::GetInReplyTo() const {
    const CObjectPtr annotation = GetObject()["IRT"];
    if (annotation.IsString())
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Annotation", "Cannot find IRT annotation by name.");
    return Create(GetDocument(), GetPage(), annotation);
}

// What a reviewer thinks of a note is a state, even if programs put that into words, too.
bool CMarkupAnnotation::HasComment() const {
    const bool isOnPage = GetType() == AnnotationType::FreeText || GetObject()["Cap"].GetBoolean();
    if (isOnPage || GetReplyType() == ReplyType::Group || GetObject()["StateModel"]) return false;
    const auto isVisible = [](char16_t character) { return character > u' '; };
    if (std::ranges::any_of(GetContents().GetUnicode(), isVisible)) return true;
    // Rich text is markup, so only what stands outside of tags counts: "<p>Hi</p>" has a comment,
    // "<p> </p>" has none. A tag is left only after its closing bracket was judged, or that would
    // pass for a word.
    bool isInTag = false;
    return std::ranges::any_of(GetRichContents().GetUnicode(), [&](char16_t character) {
        isInTag |= character == u'<';
        const bool isWord = !isInTag && isVisible(character);
        isInTag &= character != u'>';
        return isWord;
    });
}

CObjectPtr CMarkupAnnotation::GetOwnEntry(std::string_view key) const {
    return GetReplyType() == ReplyType::Group ? CObjectPtr() : GetObject()[key];
}

double CMarkupAnnotation::GetOpacity() const {
    // Without the entry the annotation is opaque.
    return std::clamp(GetObject()["CA"].GetReal(1), 0.0, 1.0);
}

CRect CMarkupAnnotation::GetInnerRect() const {
    const CObjectPtr margins = GetObject()["RD"];
    CRect rect = GetRect();
    rect.x1 += margins[0].GetReal();
    rect.y1 += margins[1].GetReal();
    rect.x2 -= margins[2].GetReal();
    rect.y2 -= margins[3].GetReal();
    return rect;
}

bool CMarkupAnnotation::SetIcon(const CObjectPtr& form) {
    const CRect rect = GetRect();
    const CRect size(form["BBox"]);
    // The form may be shared with other annotations, so opacity goes into a wrapper around it. The
    // upper left corner stays: with a left edge of 100 and a top of 700, an icon of 20 by 18 takes
    // 100 to 120 and 682 to 700.
    return SetAppearanceStream(GetOpacity() == 1 ? form
                                                 : WrapAppearanceForm(GetDocument(), form, GetOpacity()),
                               CRect(rect.x1, rect.y2 - size.y2, rect.x1 + size.x2, rect.y2));
}

std::array<std::string_view, 2> CMarkupAnnotation::GetLineEndings() const {
    const CObjectPtr endings = GetObject()["LE"];
    return {endings[0].GetName(), endings[1].GetName()};
}

std::vector<CPoint> CMarkupAnnotation::ReadPoints(const CObjectPtr& array) const {
    const std::vector<double> numbers = ReadNumbers(array);
    std::vector<CPoint> points;
    // Written as i + 1 < size because size - 1 would wrap around for an empty array.
    for (std::size_t i = 0; i + 1 < numbers.size(); i += 2) points.push_back({numbers[i], numbers[i + 1]});
    return points;
}

} // namespace PDF
