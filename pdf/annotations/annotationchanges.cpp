// What moves, resizes and recolours annotations together with their appearances.
#include "base/library.h"
#include "base/numbertext.h"
#include "base/trace.h"
#include "common/characters.h"
#include "pdf/annotations/markup.h"
#include "pdf/content/contentscanner.h"

#include <cmath>

namespace PDF {

// The dictionary has its subtype and rectangle before Create makes the annotation from it. The
// flags come afterwards, since they are what GetFlags says of the new annotation with the print
// bit added. The page is changed last.
CAnnotationPtr CAnnotation::CreateNew(CDocument& document, const CPage& page, std::string_view subtype,
                                      const CRect& rect) {
    const CIndirectPtr dictionary = document.GetFile().NewObject();
    dictionary.AddEntry("Type", Make<CNameObject>("Annot"));
    dictionary.AddEntry("Subtype", Make<CNameObject>(subtype));
    dictionary.AddEntry("Rect", rect.ToObject());
    dictionary.AddEntry("P", page.GetObject());
    CAnnotationPtr annotation = Create(document, page, dictionary);
    dictionary.AddEntry("F", Make<CIntegerObject>(static_cast<int>(annotation->GetFlags() | ePrint)));
    // Links, popups and widgets get no name here. The others get a fresh UUID, so that two
    // annotations of one page can be told apart.
    if (!annotation->IsLink() && !annotation->IsPopup() && !annotation->IsWidget())
        dictionary.AddEntry("NM", Make<CStringObject>(CTextString(BSE::CreateUuidString())));

    // The old entries go into a new array in their order, with the new annotation behind them. The
    // old array isn't extended, so whatever else refers to it keeps its former entries.
    const CObjectPtr annotations = Make<CArrayObject>();
    for (const CObjectPtr& other : Elements(page.GetObject()["Annots"])) annotations.Add(other);
    annotations.Add(dictionary);
    page.GetObject().AddEntry("Annots", annotations);
    return annotation;
}

namespace {

// From a corner of one rectangle to the same corner of the other, and with it all between.
CMatrix MapRect(const CRect& from, const CRect& to) {
    // A side of length 0 has no ratio. Its factor is 1, which avoids a division by zero and just
    // moves the points along that axis.
    const auto scale = [](double was, double is) { return was != 0 ? is / was : 1; };
    const double x = scale(from.x2 - from.x1, to.x2 - to.x1);
    const double y = scale(from.y2 - from.y1, to.y2 - to.y1);
    // The offsets bring the first corner to its new place after scaling. From 10, 10, 30, 20 to
    // 50, 50, 90, 60 the factors are 2 and 1 and the offsets 30 and 40, so x = 30 lands on 2 * 30
    // + 30 = 90.
    return {x, 0, 0, y, to.x1 - x * from.x1, to.y1 - y * from.y1};
}

// Takes the numbers in pairs of x and y and drops a last one without a partner. The given array
// stays as it is, so the caller has to store the result.
CObjectPtr MapPoints(const CObjectPtr& points, const CMatrix& matrix) {
    const CObjectPtr mapped = Make<CArrayObject>();
    for (int i = 0; i + 1 < points.GetSize(); i += 2) {
        double x = points[i].GetReal();
        double y = points[i + 1].GetReal();
        matrix.TransformPoint(x, y);
        mapped.Add(Make<CRealObject>(x));
        mapped.Add(Make<CRealObject>(y));
    }
    return mapped;
}

} // namespace

// Returns false in two different states: for a line that would change its size nothing has been
// touched yet, but when CreateAppearance fails the new rectangle and points are already in the
// dictionary.
bool CAnnotation::SetRect(const CRect& rect) {
    const CRect old = GetRect();
    CRect upright = rect;
    upright.Normalize();
    // Built from the rectangle as given, not from the upright one. If its corners are swapped, a
    // factor becomes negative and the points are mirrored, while Rect still gets ordered corners.
    const CMatrix matrix = MapRect(old, rect);
    bool isDrawnAnew = true;
    switch (m_type) {
    case AnnotationType::Text: // an icon that has its size
        // Whatever size was asked for, the icon keeps its own and stands on the first corner: a
        // Comment put at 100, 100 gets the rectangle 100, 100, 120, 118.
        upright.x2 = upright.x1 + (m_dictionary["Name"].IsName("Comment") ? 20 : 18);
        upright.y2 = upright.y1 + (m_dictionary["Name"].IsName("Comment") ? 18 : 20);
        isDrawnAnew = false;
        break;
    case AnnotationType::Line:
        // Its rectangle has room for endings and leader lines, which keep their size.
        if (std::abs((old.x2 - old.x1) - (rect.x2 - rect.x1)) > 1 ||
            std::abs((old.y2 - old.y1) - (rect.y2 - rect.y1)) > 1)
            return false;
        // The end points are shifted, not scaled. Sizes that differ by up to 1 have passed the
        // test above, so a move from x1 = 10 to x1 = 25 adds 15 to both x values even if the width
        // went from 80 to 80.5.
        m_dictionary.AddEntry("L",
                              MapPoints(m_dictionary["L"], {1, 0, 0, 1, rect.x1 - old.x1, rect.y1 - old.y1}));
        break;
    case AnnotationType::Ink: {
        const CObjectPtr strokes = Make<CArrayObject>();
        for (const CObjectPtr& stroke : Elements(m_dictionary["InkList"]))
            strokes.Add(MapPoints(stroke, matrix));
        m_dictionary.AddEntry("InkList", strokes);
        break;
    }
    case AnnotationType::Highlight:
    case AnnotationType::Underline:
    case AnnotationType::Squiggly:
    case AnnotationType::StrikeOut:
        if (const CObjectPtr points = m_dictionary["QuadPoints"])
            m_dictionary.AddEntry("QuadPoints", MapPoints(points, matrix));
        break;
    case AnnotationType::Square:
    case AnnotationType::Circle:
    case AnnotationType::FreeText:
        break;
    default:
        isDrawnAnew = false;
    }
    // Stored before CreateAppearance runs, so that the drawing can start from the new rectangle.
    // Kinds that aren't drawn anew report success at once.
    m_dictionary.AddEntry("Rect", upright.ToObject());
    return !isDrawnAnew || CreateAppearance();
}

void CAnnotation::SetColor(const CColorValue& color) {
    m_dictionary.AddEntry("C", color.ToArray());
}

namespace {

// For one of the two kinds of painting; empty for a colour of no device space.
std::string SpellColor(const CColorValue& color, bool isStroke) {
    // Indexed by the number of components, then by isStroke: the small letter fills and the
    // capital one strokes. Three components need operators of two letters and are handled apart;
    // the empty entries are there to keep the positions.
    const std::string_view operators[] = {"", "gG", "", "", "kK"};
    const int count = color.GetCount();
    if (count != 1 && count != 3 && count != 4) return {};
    std::string text;
    char number[BSE::kNumberTextSize];
    for (const double component : color.GetComponents())
        text.append(BSE::DoubleToText(component, number)) += ' ';
    if (count == 3) return text + (isStroke ? "RG" : "rg");
    return text + operators[count][isStroke];
}

// Gray may be written with one component or with three.
CColorValue Simplify(const CColorValue& color) {
    // With this "0 0 0 RG" and "0 G" count as the same black. The components must be exactly
    // equal.
    const bool isGray = color.GetCount() == 3 && color[0] == color[1] && color[1] == color[2];
    return isGray ? CColorValue{color[0]} : color;
}

// Where the first colour for that kind of painting is set, operands included, if it is the one given.
std::optional<std::span<const unsigned char>> FindColor(std::span<const unsigned char> content,
                                                        const CColorValue& color, bool isStroke) {
    // Colours are compared as text that SpellColor has written for both sides, so differences too
    // small for DoubleToText to show don't matter.
    const std::string wanted = SpellColor(Simplify(color), isStroke);
    CContentScanner scanner;
    scanner.SetData(content);
    CColorValue operands;
    std::size_t begin = 0;
    COperand token;
    for (std::size_t at = 0;; at = scanner.GetPos()) {
        const TTokenType type = scanner.GetToken(token);
        if (type == TTokenType::End) return std::nullopt;
        if (type == TTokenType::Integer || type == TTokenType::Real) {
            // The position was taken before the token was read, so it may lie on the white space
            // in front of the number. The loop below moves it to the first digit or sign, and the
            // white space survives the replacement.
            if (operands.GetCount() == 0) begin = at;
            while (common::IsWhiteSpace(content[begin])) ++begin;
            operands.Add(token.real);
            continue;
        }
        // Spelling the collected numbers as a colour shows which operator would have to follow
        // them. After 1 0 0 that is "RG" for strokes, so "w" or "rg" fails the test and the
        // numbers are forgotten. The first operator that matches decides, even if its colour is
        // another one; later colours aren't looked at.
        const std::string spelled = SpellColor(operands, isStroke);
        if (type == TTokenType::Unlisted && !spelled.empty() &&
            spelled.ends_with(' ' + std::string(token.text)))
            return SpellColor(Simplify(operands), isStroke) == wanted
                       ? std::optional(content.subspan(begin, scanner.GetPos() - begin))
                       : std::nullopt;
        operands = {};
    }
}

} // namespace

// The appearance may be the work of another program: only its colour changes, where it begins with the old
// one. Lines come first, for the inside of a shape has a colour of its own.
void CMarkupAnnotation::SetColor(const CColorValue& color) {
    // Has to be read before the base class overwrites C, as it is what the content is searched
    // for.
    const CColorValue old = GetColor();
    CAnnotation::SetColor(color);
    const CObjectPtr form = GetAppearanceStream();
    const BSE::CByteStreamPtr stream = form.GetDecodedStream();
    if (!stream || old.GetCount() == 0) return;
    std::vector<unsigned char> content;
    stream->ReadToEnd(content);
    const bool isStroke = FindColor(content, old, true).has_value();
    const auto found = FindColor(content, old, isStroke);
    const std::string replacement = SpellColor(color, isStroke);
    if (!found || replacement.empty()) {
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Annotation",
                   "Failed to adjust appearance stream of annotation %d.", GetObject().GetObjNumber());
        return;
    }
    // Other annotations may share the old one.
    const CIndirectPtr copy = GetDocument().GetFile().NewObject();
    // These three entries describe how the old data was encoded. The copy gets its data through a
    // filter of its own, so taking them over would contradict it.
    for (const auto& [key, value] : Entries(form))
        if (key != "Length" && key != "Filter" && key != "DecodeParms") copy.AddEntry(key, value);
    const BSE::CByteStreamPtr recolored = copy.GetEncodeFilter("FlateDecode");
    // The span found points into content, which therefore mustn't change until all three pieces
    // are written: what precedes the colour, the new colour and what follows it.
    const unsigned char* rest = found->data() + found->size();
    recolored->WriteAll(content.data(), found->data() - content.data());
    recolored->WriteAll(reinterpret_cast<const unsigned char*>(replacement.data()), replacement.size());
    recolored->WriteAll(rest, content.data() + content.size() - rest);
    // The copy replaces the appearance only once it is complete. If writing fails, the annotation
    // keeps its old drawing, although C has the new colour.
    if (recolored->Finish()) SetAppearanceStream(copy);
}

} // namespace PDF
