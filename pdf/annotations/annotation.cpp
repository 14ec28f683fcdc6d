/*
 * Turns annotation dictionaries into objects of the class for their subtype, and works out from
 * them visibility, appearance, placement, colour, border and text. The getters read the dictionary
 * anew at each call, so they see what a setter has just entered. Texts, number arrays and the walk
 * through the appearance dictionaries are charged to the document's drawing budget, which its
 * annotations share; once that is used up, the readers give empty results. New appearances go into
 * copies of the dictionaries, which are entered into the annotation at the end.
 */
#include "pdf/annotations/annotation.h"

#include "base/trace.h"
#include "pdf/annotations/freetext.h"
#include "pdf/annotations/icons.h"
#include "pdf/annotations/line.h"
#include "pdf/annotations/link.h"
#include "pdf/annotations/shapebox.h"
#include "pdf/annotations/shapes.h"
#include "pdf/annotations/stamp.h"
#include "pdf/annotations/textmarkup.h"
#include "pdf/annotations/widget.h"

#include <algorithm>
#include <cmath>

namespace PDF {

template <typename T>
CAnnotationPtr CAnnotation::CreateAs(CDocument& document, const CPage& page, const CObjectPtr& dictionary,
                                     AnnotationType type) {
    // The constructor of CAnnotation is protected, out of reach of std::make_unique, so a member
    // has to call new.
    return CAnnotationPtr(new T(document, page, dictionary, type));
}

struct CAnnotation::CSubtype {
    std::string_view name;
    AnnotationType type;
    // Every instance of CreateAs has the same signature, so the pointer type of this one fits them
    // all.
    decltype(&CreateAs<CAnnotation>) make;
};

// Subtypes may share a class, as the four text markups do; the type passed along still tells them
// apart. Those of type Other get an object too, so their flags and texts can be read.
const CAnnotation::CSubtype CAnnotation::kSubtypes[] = {
    {"Widget", AnnotationType::Widget, CreateAs<CWidgetAnnotation>},
    {"Link", AnnotationType::Link, CreateAs<CLinkAnnotation>},
    {"Popup", AnnotationType::Popup, CreateAs<CAnnotation>},
    {"Text", AnnotationType::Text, CreateAs<CTextAnnotation>},
    {"FreeText", AnnotationType::FreeText, CreateAs<CFreeTextAnnotation>},
    {"Line", AnnotationType::Line, CreateAs<CLineAnnotation>},
    {"Square", AnnotationType::Square, CreateAs<CSquareAnnotation>},
    {"Circle", AnnotationType::Circle, CreateAs<CCircleAnnotation>},
    {"Polygon", AnnotationType::Polygon, CreateAs<CPolygonAnnotation>},
    {"PolyLine", AnnotationType::PolyLine, CreateAs<CPolyLineAnnotation>},
    {"Highlight", AnnotationType::Highlight, CreateAs<CTextMarkupAnnotation>},
    {"Underline", AnnotationType::Underline, CreateAs<CTextMarkupAnnotation>},
    {"Squiggly", AnnotationType::Squiggly, CreateAs<CTextMarkupAnnotation>},
    {"StrikeOut", AnnotationType::StrikeOut, CreateAs<CTextMarkupAnnotation>},
    {"Stamp", AnnotationType::Stamp, CreateAs<CStampAnnotation>},
    {"Ink", AnnotationType::Ink, CreateAs<CInkAnnotation>},
    {"FileAttachment", AnnotationType::FileAttachment, CreateAs<CFileAttachmentAnnotation>},
    {"Caret", AnnotationType::Other, CreateAs<CMarkupAnnotation>},
    {"Sound", AnnotationType::Other, CreateAs<CMarkupAnnotation>},
    {"Movie", AnnotationType::Other, CreateAs<CAnnotation>},
    {"Screen", AnnotationType::Other, CreateAs<CAnnotation>},
    {"PrinterMark", AnnotationType::Other, CreateAs<CAnnotation>},
    {"TrapNet", AnnotationType::Other, CreateAs<CAnnotation>},
    {"Watermark", AnnotationType::Other, CreateAs<CAnnotation>},
    {"3D", AnnotationType::Other, CreateAs<CAnnotation>},
    {"Redact", AnnotationType::Other, CreateAs<CMarkupAnnotation>},
    {"Projection", AnnotationType::Other, CreateAs<CMarkupAnnotation>},
    {"RichMedia", AnnotationType::Other, CreateAs<CAnnotation>},
};

CAnnotationPtr CAnnotation::Create(CDocument& document, const CPage& page, const CObjectPtr& dictionary) {
    const CObjectPtr subtype = dictionary["Subtype"];
    // Only a missing subtype gives null. An unknown name still gives a plain CAnnotation of type
    // Unknown, for which IsVisible and IsPrinted heed eInvisible.
    if (!subtype.IsName()) return nullptr;
    const auto* const known = std::ranges::find(kSubtypes, subtype.GetName(), &CSubtype::name);
    const bool isKnown = known != std::end(kSubtypes);
    // Nothing here draws those of the other types.
    if (!isKnown || known->type == AnnotationType::Other)
        BSE::Trace(BSE::TraceSeverity::Information, "PDF Annotation", "Annotation type \"%s\".",
                   subtype.GetName());
    if (isKnown) return known->make(document, page, dictionary, known->type);
    return CreateAs<CAnnotation>(document, page, dictionary, AnnotationType::Unknown);
}

std::uint32_t CAnnotation::GetFlags() const {
    const auto flags = static_cast<std::uint32_t>(m_dictionary["F"].GetInteger());
    // The icons of notes keep their size and stand upright, whatever the flags say.
    return m_type == AnnotationType::Text ? flags | eNoZoom | eNoRotate : flags;
}

bool CAnnotation::IsVisible() const {
    const std::uint32_t flags = GetFlags();
    if (m_type == AnnotationType::Unknown && (flags & eInvisible)) return false;
    // Flags of 32 hide the annotation on the screen, but 288 (32 + 256) show it. eHidden overrules
    // both.
    return !(flags & eHidden) && (!(flags & eNoView) || (flags & eToggleNoView));
}

bool CAnnotation::IsPrinted() const {
    const std::uint32_t flags = GetFlags();
    if (m_type == AnnotationType::Unknown && (flags & eInvisible)) return false;
    // eNoView has no say on paper: flags of 36 (32 + 4) print an annotation that the screen
    // doesn't show.
    return !(flags & eHidden) && (flags & ePrint);
}

std::string_view CAnnotation::GetAppearanceState() const {
    return m_dictionary["AS"].GetName();
}

CObjectPtr CAnnotation::GetAppearanceStream() const {
    const CObjectPtr normal = m_dictionary["AP"]["N"];
    // N is either the form itself, whatever the state, or a dictionary with a form for each state.
    // In the second case an empty state, or one without a stream, gives nothing.
    if (normal.IsStream()) return normal;
    const std::string_view state = GetAppearanceState();
    const CObjectPtr appearance = state.empty() ? CObjectPtr() : normal[state];
    return appearance.IsStream() ? appearance : CObjectPtr();
}

// Other annotations may refer to the same dictionaries. Beyond the budget something may be missing.
bool CAnnotation::SetAppearanceStream(const CObjectPtr& form, const std::optional<CRect>& rect) {
    // The charge comes before the copying, which walks through the same dictionaries, and before
    // any change, so a refusal leaves the annotation as it was.
    if (!form || !ChargeAppearances()) return false;
    const CObjectPtr appearances = CopyDictionary(m_dictionary["AP"]);
    const std::string_view state = GetAppearanceState();
    if (state.empty()) {
        appearances.AddEntry("N", form);
    } else {
        const CObjectPtr normal = appearances["N"];
        // A single stream in N can't hold states, so it isn't copied and the new form becomes the
        // first state. Otherwise the forms of the other states are kept.
        const CObjectPtr states = CopyDictionary(normal.IsStream() ? CObjectPtr() : normal);
        states.AddEntry(state, form);
        appearances.AddEntry("N", states);
    }
    m_dictionary.AddEntry("AP", appearances);
    if (rect) m_dictionary.AddEntry("Rect", rect->ToObject());
    return true;
}

bool CAnnotation::ChargeAppearances() const {
    // For the state "On", an AP with only N, and an N with "On" and "Off", this is 2 + (1 + 1) +
    // (2 + 1) + (3 + 1) = 11. The 1 for each entry makes short keys count as well.
    std::uint64_t bytes = GetAppearanceState().size();
    for (const CObjectPtr& dictionary : {m_dictionary["AP"], m_dictionary["AP"]["N"]})
        for (const auto& [key, value] : Entries(dictionary)) bytes += key.size() + 1;
    return Charge(bytes);
}

// Like any form, an appearance may count on those of its page (ISO 32000-1, 7.8.3).
CObjectPtr CAnnotation::GetDefaultResources() const {
    const CObjectPtr resources = m_document.GetAcroForm()["DR"];
    // It is one or the other, not a mixture: where DR exists, the page's resources aren't
    // consulted.
    return resources ? resources : m_page.GetResources();
}

namespace {

// Not of two sizes of which one is 0.
bool IsScale(double scale) {
    // A width of 0 over 10 gives 0, 10 over 0 gives infinity, and 0 over 0 gives NaN; a matrix
    // with any of these is of no use.
    return std::isfinite(scale) && scale != 0;
}

} // namespace

std::optional<CMatrix> CAnnotation::GetAppearanceMatrix() const {
    const CObjectPtr form = GetAppearanceStream();
    const CRect rect = GetRect();
    const CObjectPtr bounds = form["BBox"];
    CRect box = bounds.IsArray() ? CRect(bounds) : CRect(0, 0, rect.x2 - rect.x1, rect.y2 - rect.y1);
    // Drawing the form applies its own Matrix before the one made here, so the box has to be
    // measured after that step.
    box.Transform(CMatrix(form["Matrix"]));
    const double scaleX = (rect.x2 - rect.x1) / (box.x2 - box.x1);
    const double scaleY = (rect.y2 - rect.y1) / (box.y2 - box.y1);
    if (!IsScale(scaleX) || !IsScale(scaleY)) return std::nullopt;

    // What comes last stands first.
    CMatrix matrix;
    if (GetFlags() & eNoRotate) {
        // The upper left corner stays where it is on the page.
        matrix.Translate(rect.x1, rect.y2);
        // Read from the bottom up: the corner moves to the origin, the turn is made there, and the
        // corner moves back.
        matrix.Concat(GetTurn(NormalizeRotation(m_page.GetRotate())));
        matrix.Translate(-rect.x1, -rect.y2);
    }
    // Maps the box onto the rectangle. With x from 10 to 110 in the box and from 100 to 150 in the
    // rectangle, scaleX is 0.5 and the offset 100 - 0.5 * 10 = 95, so 10 lands on 100 and 110 on
    // 150.
    matrix.Concat({scaleX, 0, 0, scaleY, rect.x1 - scaleX * box.x1, rect.y1 - scaleY * box.y1});
    return matrix;
}

CColorValue CAnnotation::GetColor() const {
    const CObjectPtr color = m_dictionary["C"];
    if (color.IsArray()) return CColorValue(color);
    if (color.IsReal()) return {color.GetReal()};
    // The defaults are only for a C that is missing or neither array nor number; an empty array
    // has been passed on above. Lines and shapes are then black, text markups yellow, and the rest
    // have no colour.
    switch (m_type) {
    case AnnotationType::Link:
    case AnnotationType::Line:
    case AnnotationType::Square:
    case AnnotationType::Circle:
    case AnnotationType::Polygon:
    case AnnotationType::PolyLine:
    case AnnotationType::Ink:
        return {0, 0, 0};
    case AnnotationType::Highlight:
    case AnnotationType::Underline:
    case AnnotationType::Squiggly:
    case AnnotationType::StrikeOut:
        return {1, 1, 0};
    default:
        return {};
    }
}

namespace {

// A dash array that no line can be drawn with gives an unbroken line. One of nothing but zeros leaves links
// without a frame, but most readers show notes all the same.
void SetDash(CBorderStyle& border, const std::vector<double>& dash, AnnotationType type) {
    const auto [shortest, longest] = std::ranges::minmax_element(dash);
    // For an empty array both iterators are the end, so emptiness has to be tested before either
    // is dereferenced.
    if (dash.empty() || *shortest < 0) return;
    // One positive length is enough: {3, 0} is kept, {0, 0} is not.
    if (*longest > 0)
        border.dash = dash;
    else if (type == AnnotationType::Link)
        border.width = 0;
}

CBorderStyle::Style FindStyle(std::string_view name) {
    using Style = CBorderStyle::Style;
    return name == "D"   ? Style::Dashed
           : name == "B" ? Style::Beveled
           : name == "I" ? Style::Inset
           : name == "U" ? Style::Underline
                         : Style::Solid;
}

} // namespace

CBorderStyle CAnnotation::GetBorderStyle() const {
    CBorderStyle border;
    // BS replaces Border altogether: nothing is taken from Border, even for entries that BS lacks.
    if (const CObjectPtr dictionary = m_dictionary["BS"]) {
        border.width = dictionary["W"].GetReal(1);
        border.style = FindStyle(dictionary["S"].GetName());
        if (border.style != CBorderStyle::Style::Dashed) return border;
        const CObjectPtr dash = dictionary["D"];
        // Without D the dashes and gaps are 3 long. An empty or negative D leaves the style Dashed
        // but the list empty, so users of the border can't count on a dash being there.
        SetDash(border, dash ? ReadNumbers(dash) : std::vector<double>{3}, m_type);
    } else if (const CObjectPtr array = m_dictionary["Border"]) {
        // [horizontal and vertical corner radius, width, dash array]
        border.width = array[2].GetReal();
        // The width has to be set before this call, which may reset it to 0 for a link. [0 0 2 [4
        // 2]] gives a dashed border of width 2, and [0 0 2] a solid one.
        SetDash(border, ReadNumbers(array[3]), m_type);
        if (!border.dash.empty()) border.style = CBorderStyle::Style::Dashed;
    }
    return border;
}

std::string CAnnotation::GetHighlighting() const {
    const std::string_view mode = m_dictionary["H"].GetName();
    // The length is tested because find would also accept an empty name, or a run of letters such
    // as "NI".
    const bool isKnown = mode.size() == 1 && std::string_view("NIOPT").find(mode) != std::string_view::npos;
    return std::string(isKnown ? mode : "I");
}

bool CAnnotation::Charge(std::uint64_t bytes) const {
    return m_document.GetDrawingBudget().Take(bytes);
}

CTextString CAnnotation::ReadText(const CObjectPtr& text) const {
    CString bytes = text.GetString();
    if (text.IsStream()) {
        std::vector<unsigned char> data;
        // The limit keeps a stream that unpacks to far more than the budget from filling the
        // memory. With 100 bytes left it is 101, and a text of that length is refused below
        // instead of being shown cut off.
        if (const BSE::CByteStreamPtr stream = text.GetDecodedStream())
            stream->ReadToEnd(data, m_document.GetDrawingBudget().GetRest() + 1);
        bytes = CString(std::string(data.begin(), data.end()));
    }
    // The extra 1 makes empty texts cost something too.
    return Charge(bytes.GetBytes().size() + 1) ? CTextString(bytes) : CTextString();
}

std::vector<double> CAnnotation::ReadNumbers(const CObjectPtr& array) const {
    std::vector<double> numbers;
    const int count = array.IsArray() ? array.GetSize() : 0;
    // Charged by the size of the array before any element is read: 8 numbers cost 9, and a missing
    // array costs 1. Callers can't tell a refusal from an empty array.
    if (!Charge(static_cast<std::uint64_t>(count) + 1)) return numbers;
    for (const CObjectPtr& number : Elements(array)) numbers.push_back(number.GetReal());
    return numbers;
}

std::vector<CQuadrilateral> CAnnotation::GetQuadPoints() const {
    const std::vector<double> numbers = ReadNumbers(m_dictionary["QuadPoints"]);
    // The division drops an incomplete end: 20 numbers give 2 quadrilaterals, and the last 4 are
    // ignored.
    std::vector<CQuadrilateral> quadrilaterals(numbers.size() / 8);
    // Counts corners, not numbers: corner 5 is corner 1 of quadrilateral 1 and takes numbers 10
    // and 11.
    for (std::size_t i = 0; i < quadrilaterals.size() * 4; ++i)
        quadrilaterals[i / 4][i % 4] = {numbers[i * 2], numbers[i * 2 + 1]};
    return quadrilaterals;
}

} // namespace PDF
