/*
 * Keeps the icons as ready-made content streams and builds a form from one when an annotation
 * needs it. The annotation's name picks the icon, and GetIconForm looks in the document's shared
 * objects before it draws anything. SetIcon then places the form at the annotation's rectangle, so
 * the form itself must hold nothing that belongs to a single annotation, such as its opacity.
 */
#include "pdf/annotations/icons.h"

#include "pdf/annotations/apgenerator.h"

namespace PDF {
namespace {

// Drawn with the annotation's colour as both colours at first.
struct CIcon {
    std::string_view name;
    double width;
    double height;
    // PDF operators in a space of width by height. What is filled before the first g, or after a Q
    // that undoes it, has the annotation's colour.
    std::string_view content;
};

constexpr CIcon kSpeechBubble{"Comment", 20, 18,
                              "0 G .6 w 1 j "
                              "3.66 17.63 m 16.32 17.63 l 18.14 17.63 19.62 16.15 19.62 14.33 c "
                              "19.62 7.56 l 19.62 5.74 18.14 4.26 16.32 4.26 c 8.6 4.26 l 4.93 .32 l "
                              "4.93 4.26 l 3.66 4.26 l 1.84 4.26 .36 5.74 .36 7.56 c "
                              ".36 14.33 l .36 16.15 1.84 17.63 3.66 17.63 c b "
                              "0 g 3.57 13.8 12.84 .6 re 3.57 10.6 12.84 .6 re 3.57 7.45 9.58 .6 re f"};

// The second path is the folded corner: b closes the triangle along the slanted edge.
constexpr CIcon kNote{"Note", 18, 20,
                      "0 G .61 w "
                      ".38 .4 m 12.62 .4 l 17.62 5.4 l 17.62 19.65 l .38 19.65 l b "
                      "12.62 .4 m 12.62 5.4 l 17.62 5.4 l b "
                      "0 g 4.12 15.2 9.91 .71 re 4.12 11.46 9.91 .71 re 4.12 7.71 7.39 .71 re f"};

// The bars are drawn twice. Within q and Q they are black shadows on a white square, .55 further
// right and down; Q brings the annotation's colour back for the bars themselves.
constexpr CIcon kGraph{"Graph", 20, 20,
                       "0 G .39 w q 1 g .27 .24 19.38 19.38 re B 0 g "
                       "1.89 1.35 3.09 13.18 re 6.34 1.35 3.09 8.89 re "
                       "10.79 1.35 3.09 16.25 re 15.24 1.35 3.1 11.81 re f Q "
                       "1.34 1.9 3.09 13.18 re 5.79 1.9 3.09 8.89 re "
                       "10.24 1.9 3.09 16.25 re 14.69 1.9 3.1 11.81 re B"};

// One wire, drawn twice: the black one stands out as an outline.
constexpr CIcon kPaperclip{
    "Paperclip", 20, 20,
    "1 J q 0 G 1.9 w "
    "2.7 5.2 m 2.7 12.2 l 2.7 13.8 4.4 13.8 4.4 12.2 c 4.4 3.2 l "
    "4.4 .7 1.45 .7 1.45 3.2 c 1.45 13 l 1.45 16.3 5.6 16.3 5.6 13 c 5.6 5.2 l S Q .7 w "
    "2.7 5.2 m 2.7 12.2 l 2.7 13.8 4.4 13.8 4.4 12.2 c 4.4 3.2 l "
    "4.4 .7 1.45 .7 1.45 3.2 c 1.45 13 l 1.45 16.3 5.6 16.3 5.6 13 c 5.6 5.2 l S"};

// B* fills by the even-odd rule, which leaves the circle open as a hole in the tag.
constexpr CIcon kTag{"Tag", 20, 20,
                     "0 G .59 w 1 j "
                     "1.44 8 m 6.2 15.63 l 18.4 15.63 l 19.05 15.63 19.58 15.1 19.58 14.45 c "
                     "19.58 1.53 l 19.58 .88 19.05 .35 18.4 .35 c 6.2 .35 l h "
                     "4.73 7.98 m 4.73 9.31 2.73 9.31 2.73 7.98 c 2.73 6.65 4.73 6.65 4.73 7.98 c h B* "
                     "0 g 7.3 11.23 9.2 .6 re 7.3 7.66 9.2 .6 re 7.3 4.1 6.86 .6 re f "
                     "3.73 7.98 m .3 11 -.6 17.2 4.4 19.3 c S"};

// The needle comes first, so that the head covers its upper end.
constexpr CIcon kPushPin{"PushPin", 20, 20,
                         "0 G .61 w 1 j 6.63 6.35 m 7.04 .36 l 7.4 6.35 l B "
                         "11.95 19.58 m 12.63 19.53 9.78 16.31 y 9.78 10.26 l 14.37 7.11 13.51 6.42 v "
                         "12.74 6.16 1.4 6.22 .52 6.41 c -.51 7.17 4.33 10.25 y 4.33 16.31 l "
                         "1.42 19.58 2.16 19.58 v 2.91 19.58 11.27 19.63 11.95 19.58 c h B "
                         ".2 w 4.31 16.39 m 6.08 16.21 7.08 16.22 v 8.02 16.23 9.65 16.39 y S "
                         "4.53 10.11 m 6.16 10.28 7.29 10.28 v 8.4 10.29 9.86 10.11 y S"};

// Unknown and missing names get the push pin. The result refers to a constant and stays valid.
const CIcon& GetFileIcon(std::string_view name) {
    for (const CIcon* icon : {&kGraph, &kPaperclip, &kTag})
        if (name == icon->name) return *icon;
    return kPushPin;
}

// Of the appearance, which all annotations with the same icon and colour share.
CObjectPtr GetIconForm(CDocument& document, const CIcon& icon, const CColorValue& color) {
    // Red on the graph gives "Icon Graph 1.000000 0.000000 0.000000". Colours that differ only
    // after the sixth decimal share a form, while gray and RGB never do, as the number of
    // components differs.
    std::string key = "Icon " + std::string(icon.name);
    for (const double component : color.GetComponents()) key += ' ' + std::to_string(component);
    // A reference to the table's own entry, which is made empty if it is new; the assignment at
    // the end thereby stores the form for the next annotation.
    CObjectPtr& form = document.GetSharedObjects()[key];
    if (form) return form;

    CAPGenerator content(document, {0, 0, icon.width, icon.height});
    content.SetFillColor(color);
    content.SetStrokeColor(color);
    content.Draw(icon.content);
    return form = content.FinishForm();
}

} // namespace

bool CTextAnnotation::CreateAppearance() {
    const bool isComment = GetObject()["Name"].IsName("Comment");
    CColorValue color = GetColor();
    // Without a colour of its own a comment is yellow and any other note white.
    if (color.GetCount() == 0) color = isComment ? CColorValue{1, 1, 0} : CColorValue{1, 1, 1};
    return SetIcon(GetIconForm(GetDocument(), isComment ? kSpeechBubble : kNote, color));
}

bool CFileAttachmentAnnotation::CreateAppearance() {
    return SetIcon(GetIconForm(GetDocument(), GetFileIcon(GetObject()["Name"].GetName()), GetColor()));
}

} // namespace PDF
