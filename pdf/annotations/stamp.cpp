/*
 * Draws rubber stamps from a table of names, texts and inks. The annotation's name selects the
 * entry, and the form for it is built once per document, then shared by all its stamps of that
 * name. The form has a fixed height and a width that follows from its text; a gradient is painted
 * first, the frame over it and the text last. What differs between annotations, the opacity, is
 * applied by wrapping the shared form.
 */
#include "pdf/annotations/stamp.h"

#include "fonts/programs/standardfonts.h"
#include "pdf/annotations/apgenerator.h"

namespace PDF {
namespace {

struct CInk {
    // Both ends of the gradient need three components, because its shading is declared as
    // DeviceRGB.
    CColorValue lowerLeft;
    CColorValue upperRight;
    CColorValue border;
    CColorValue text;
};

enum class Ink { Green, Red, Blue };

// The inks are made on the first call and live as long as the program, so the reference may be
// kept.
const CInk& GetInk(Ink ink) {
    static const CInk kGreen{
        {.949, .969, .922}, {.812, .878, .776}, {.16078, .25882, .07059}, {.2549, .41568, .1098}};
    static const CInk kRed{
        {.976, .922, .91}, {1, .78, .78}, {.56862, .05882, .01961}, {.56862, .05882, .01961}};
    static const CInk kBlue{
        {.898, .949, 1}, {.792, .812, .89}, {.1098, .2549, .41568}, {.1098, .2549, .41568}};
    return ink == Ink::Green ? kGreen : ink == Ink::Red ? kRed : kBlue;
}

struct CStamp {
    std::string_view name;
    std::u16string_view text;
    Ink ink;
};

// Some programs put SB in front of the names.
constexpr CStamp kStamps[] = {
    {"Approved", u"APPROVED", Ink::Green},
    {"Final", u"FINAL", Ink::Green},
    {"NotApproved", u"NOT APPROVED", Ink::Red},
    {"Draft", u"DRAFT", Ink::Blue},
    {"Completed", u"COMPLETED", Ink::Green},
    {"Confidential", u"CONFIDENTIAL", Ink::Blue},
    {"ForPublicRelease", u"FOR PUBLIC RELEASE", Ink::Blue},
    {"NotForPublicRelease", u"NOT FOR PUBLIC RELEASE", Ink::Blue},
    {"ForComment", u"FOR COMMENT", Ink::Blue},
    {"Void", u"VOID", Ink::Red},
    {"PreliminaryResults", u"PRELIMINARY RESULTS", Ink::Blue},
    {"InformationOnly", u"INFORMATION ONLY", Ink::Blue},
};

constexpr double kHeight = 50;
constexpr double kFontSize = 30;
constexpr double kTextMargin = 11;

CObjectPtr MakeNumbers(std::initializer_list<double> numbers) {
    return CColorValue(numbers).ToArray();
}

// From the lower left corner of the stamp to the upper right one.
CObjectPtr MakeGradient(const CInk& ink, double width) {
    const CObjectPtr function = Make<CDictionaryObject>();
    function.AddEntry("FunctionType", Make<CIntegerObject>(2));
    function.AddEntry("Domain", MakeNumbers({0, 1}));
    function.AddEntry("C0", ink.lowerLeft.ToArray());
    function.AddEntry("C1", ink.upperRight.ToArray());
    // An exponent of 1 blends evenly: halfway, the red of the green ink is (.949 + .812) / 2 =
    // .8805.
    function.AddEntry("N", Make<CIntegerObject>(1));

    const CObjectPtr shading = Make<CDictionaryObject>();
    shading.AddEntry("ShadingType", Make<CIntegerObject>(2));
    shading.AddEntry("ColorSpace", Make<CNameObject>("DeviceRGB"));
    // The axis is the diagonal of the form, so it depends on the width of the text.
    shading.AddEntry("Coords", MakeNumbers({0, 0, width, kHeight}));
    shading.AddEntry("Function", function);

    const CObjectPtr pattern = Make<CDictionaryObject>();
    pattern.AddEntry("Type", Make<CNameObject>("Pattern"));
    pattern.AddEntry("PatternType", Make<CIntegerObject>(2));
    pattern.AddEntry("Shading", shading);
    return pattern;
}

// Adds a path without painting it, 3 units inside the form and with corners 7 units wide. The last
// curve ends where the path began. It serves as clip and as frame, so the two always match.
void AddOutline(CAPGenerator& content, double width) {
    constexpr double kEdge = 3;
    constexpr double kCorner = 10;
    const double right = width - kEdge;
    const double top = kHeight - kEdge;
    content.MoveTo(kCorner, kEdge);
    content.LineTo(width - kCorner, kEdge);
    content.CurveTo(width - kCorner, kEdge, right, kEdge, right, kCorner);
    content.LineTo(right, kHeight - kCorner);
    content.CurveTo(right, kHeight - kCorner, right, top, width - kCorner, top);
    content.LineTo(kCorner, top);
    content.CurveTo(kCorner, top, kEdge, top, kEdge, kHeight - kCorner);
    content.LineTo(kEdge, kCorner);
    content.CurveTo(kEdge, kCorner, kEdge, kEdge, kCorner, kEdge);
}

CObjectPtr MakeForm(CDocument& document, const CStamp& stamp) {
    ITextFont& font =
        document.CreateStandardFont(*FindStandardFont(u"Helvetica-BoldOblique"), "WinAnsiEncoding");
    // The glyph widths are for a font size of 1: if they add up to 4, the stamp is 22 + 4 * 30 =
    // 142 wide.
    double width = kTextMargin * 2;
    for (const char16_t character : stamp.text) width += font.GetWidth(font.FindCode(character)) * kFontSize;

    const CInk& ink = GetInk(stamp.ink);
    // Part 1 of PDF/A forbids transparency, so there the gradient stays opaque.
    const bool canBeTransparent = document.GetVersion().GetPart() != 1;
    CAPGenerator content(document, {0, 0, width, kHeight});
    // Keeps the clip, the transparency and the pattern to the background. If the clip lasted, it
    // would cut off the outer half of the frame's stroke.
    content.SaveGraphicsState();
    AddOutline(content, width);
    content.Clip();
    // A clip takes effect with the operator that ends its path; this one ends it without painting.
    content.EndPath();
    if (canBeTransparent) content.SetGraphicsStateParameter("ca", Make<CRealObject>(.85));
    content.SetFillColorSpace("Pattern");
    content.SetFillPattern({}, MakeGradient(ink, width));
    content.Rectangle(0, 0, width, kHeight);
    content.Fill();
    content.RestoreGraphicsState();

    content.SetStrokeColor(ink.border);
    // The path has been used up by the clip and must be added again.
    AddOutline(content, width);
    content.Stroke();

    content.SetFillColor(ink.text);
    content.SetFont(font, kFontSize);
    content.BeginText();
    // Starts at 9, so that 13 of the 22 units of margin remain on the right, the side to which the
    // oblique letters lean.
    content.SetTextPosition(kTextMargin - 2, 13);
    content.ShowText(stamp.text);
    content.EndText();
    return content.FinishForm();
}

} // namespace

bool CStampAnnotation::CreateAppearance() {
    std::string_view name = GetObject()["Name"].GetName();
    // "SBDraft" and "Draft" thus find the same entry and share one form.
    if (name.starts_with("SB")) name.remove_prefix(2);
    const auto* const stamp = std::ranges::find(kStamps, name, &CStamp::name);
    if (stamp == std::end(kStamps)) return false;

    // A reference to the document's entry, so the assignment below stores the form for the next
    // stamp.
    CObjectPtr& form = GetDocument().GetSharedObjects()["Stamp " + std::string(name)];
    if (!form) form = MakeForm(GetDocument(), *stamp);
    return SetAppearanceStream(WrapAppearanceForm(GetDocument(), form, GetOpacity()));
}

} // namespace PDF
