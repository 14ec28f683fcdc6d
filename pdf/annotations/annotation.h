// Annotations (ISO 32000-1, 12.5).
//
//     for (const CObjectPtr& entry : Elements(page.GetObject()["Annots"])) {
//         const CAnnotationPtr annotation = CAnnotation::Create(document, page, entry);
//         if (!annotation || !annotation->IsVisible()) continue;
//         ...
//     }
#pragma once

#include "pdf/color/colorvalue.h"
#include "pdf/document/document.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

class CAnnotation;
using CAnnotationPtr = std::unique_ptr<CAnnotation>;

enum class AnnotationType : std::uint8_t {
    Unknown,
    Text,
    Link,
    FreeText,
    Line,
    Square,
    Circle,
    Polygon,
    PolyLine,
    Highlight,
    Underline,
    Squiggly,
    StrikeOut,
    Stamp,
    Ink,
    Popup,
    FileAttachment,
    Widget,
    Other, // known to every reader, but nothing here draws it
};

// How the border of an annotation, and the lines that it draws, look.
struct CBorderStyle {
    enum class Style : std::uint8_t { Solid, Dashed, Beveled, Inset, Underline };

    double width = 1;
    Style style = Style::Solid;
    std::vector<double> dash; // only of a dashed border
};

// Four corners in the order in which the file has them.
using CQuadrilateral = std::array<CPoint, 4>;

// Looks at one annotation dictionary. Nothing is read before somebody asks and nothing is kept, so making one
// costs next to nothing. Only CreateAppearance and the setters change the document. The document outlives it.
class CAnnotation {
public:
    // Of the class for the dictionary's subtype; null when it has none.
    [[nodiscard]] static CAnnotationPtr Create(CDocument& document, const CPage& page,
                                               const CObjectPtr& dictionary);
    // Adds one to the page. What else it says is entered into its dictionary, then CreateAppearance draws it.
    [[nodiscard]] static CAnnotationPtr CreateNew(CDocument& document, const CPage& page,
                                                  std::string_view subtype, const CRect& rect);
    virtual ~CAnnotation() = default;
    CAnnotation(const CAnnotation&) = delete;
    CAnnotation& operator=(const CAnnotation&) = delete;

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_dictionary; }
    [[nodiscard]] AnnotationType GetType() const { return m_type; }
    [[nodiscard]] bool IsLink() const { return m_type == AnnotationType::Link; }
    [[nodiscard]] bool IsPopup() const { return m_type == AnnotationType::Popup; }
    [[nodiscard]] bool IsWidget() const { return m_type == AnnotationType::Widget; } // a CWidgetAnnotation

    enum Flags : std::uint32_t {
        eInvisible = 1,
        eHidden = 2,
        ePrint = 4,
        eNoZoom = 8,
        eNoRotate = 16,
        eNoView = 32,
        eToggleNoView = 256,
    };
    [[nodiscard]] std::uint32_t GetFlags() const;
    // On the screen and on paper, as far as the flags decide.
    [[nodiscard]] bool IsVisible() const;
    [[nodiscard]] bool IsPrinted() const;

    [[nodiscard]] CRect GetRect() const { return CRect(m_dictionary["Rect"]); }

    // The key of the appearance shown now, where there is one for each state; else empty.
    [[nodiscard]] virtual std::string_view GetAppearanceState() const;
    // The form XObject that readers show now; empty when there is none.
    [[nodiscard]] CObjectPtr GetAppearanceStream() const;
    // For an appearance without resources of its own.
    [[nodiscard]] virtual CObjectPtr GetDefaultResources() const;
    // Where the page shows the appearance: the matrix for "cm" before the form is drawn, which keeps its own
    // Matrix and BBox. Without a BBox it is [0 0 w h], as large as GetRect. Empty when the form has no area.
    [[nodiscard]] std::optional<CMatrix> GetAppearanceMatrix() const;

    // Draws what the annotation says and makes that the appearance of the current state. True without an
    // appearance: there is nothing to draw. False, and nothing is changed: no appearance can show all that a
    // reader may show for the live annotation, or the document's budget for drawing is used up.
    virtual bool CreateAppearance() { return false; }

    [[nodiscard]] CTextString GetContents() const { return ReadText(m_dictionary["Contents"]); }
    // No colour when there is none.
    [[nodiscard]] CColorValue GetColor() const;
    [[nodiscard]] CBorderStyle GetBorderStyle() const;
    // Of links and widgets, while the mouse button is pressed: N none, I inverted, O outlined, P pushed in.
    [[nodiscard]] std::string GetHighlighting() const;

    // Moves and stretches what is drawn by points, and draws it anew; false when that can't be done. Lines
    // keep their size: false, and nothing changed, for another one.
    bool SetRect(const CRect& rect);
    // Markup annotations show the colour at once.
    virtual void SetColor(const CColorValue& color);

protected:
    CAnnotation(CDocument& document, const CPage& page, const CObjectPtr& dictionary, AnnotationType type)
        : m_document(document), m_page(page), m_dictionary(dictionary), m_type(type) {}

    [[nodiscard]] CDocument& GetDocument() const { return m_document; }
    [[nodiscard]] const CPage& GetPage() const { return m_page; }
    // Replaces the one for the current state, and the rectangle when the drawing needs another one. False,
    // and nothing changed, without a form.
    bool SetAppearanceStream(const CObjectPtr& form, const std::optional<CRect>& rect = {});

    // Thousands of annotations may refer to one large object: whatever a file can make long is taken off the
    // budget for drawing when it is read, drawn or not. False once that is used up; the Read functions give
    // nothing then.
    [[nodiscard]] bool Charge(std::uint64_t bytes) const;
    // For a look through the dictionaries of the appearances and their states.
    [[nodiscard]] bool ChargeAppearances() const;
    // The text of a string or of a stream.
    [[nodiscard]] CTextString ReadText(const CObjectPtr& text) const;
    [[nodiscard]] std::vector<double> ReadNumbers(const CObjectPtr& array) const;
    // Incomplete ones are left out.
    [[nodiscard]] std::vector<CQuadrilateral> GetQuadPoints() const;

private:
    template <typename T>
    static CAnnotationPtr CreateAs(CDocument& document, const CPage& page, const CObjectPtr& dictionary,
                                   AnnotationType type);
    struct CSubtype;
    static const CSubtype kSubtypes[];

    CDocument& m_document;
    const CPage m_page;
    const CObjectPtr m_dictionary;
    const AnnotationType m_type;
};

} // namespace PDF
