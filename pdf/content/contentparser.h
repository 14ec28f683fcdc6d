// Reads content streams: turns every operator into a call, and keeps the graphics state on the way.
#pragma once

#include "base/errorcontext.h"
#include "base/geometry.h"
#include "base/streams/memory.h"
#include "pdf/content/contentdocument.h"
#include "pdf/content/contentscanner.h"
#include "pdf/content/graphicsstate.h"
#include "pdf/content/operand.h"
#include "pdf/content/resources.h"

#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace PDF {

// What a content stream starts from. Change the state before Parse: a form begins with that of its page.
class CParserContext {
public:
    CParserContext(IContentDocument& document, CObjectPtr resources);
    virtual ~CParserContext() = default;

    CResources resources;
    CGraphicsState state;
};

// Made for one stream and one Parse. Derived classes override the operations below; those that need the state
// call the base, which does nothing but keep it.
//
// Content of every kind gets through. What is wrong is reported, and left out if other readers ignore it too:
// an unknown operator, missing or wrong operands, a line without a starting point. Paths and text objects
// don't end each other: a path begun between BT and ET doesn't cost the text its place.
//
// All names, strings and operands handed to an operation are valid until it returns.
class CContentParser : public BSE::CBasicErrorContext {
public:
    // The box stands in for that of a form without one. The rotation is the page's, for derived classes.
    CContentParser(IContentDocument& document, BSE::CByteStreamPtr content, const BSE::CRect& box,
                   int rotation);
    ~CContentParser() override;
    CContentParser(const CContentParser&) = delete;
    CContentParser& operator=(const CContentParser&) = delete;

    // False when the data can't be read or are too large to be content; some operations may have been called.
    virtual bool Parse(CParserContext& context);

    // Everything counts as visible, whatever the document's layers say.
    void SetIgnoreOptionalContent(bool ignore) { m_ignoresOptionalContent = ignore; }
    [[nodiscard]] bool HasPainted() const { return m_hasPainted; }

protected:
    // For the content of forms.
    [[nodiscard]] virtual std::unique_ptr<CContentParser> CreateParser(BSE::CByteStreamPtr content,
                                                                       const BSE::CRect& box);
    [[nodiscard]] virtual std::unique_ptr<CParserContext> CreateParserContext(const CObjectPtr& resources,
                                                                              const CParserContext& parent);

    virtual void SaveGraphicsState();
    // Also called without a saved state; the base reports that.
    virtual void RestoreGraphicsState();
    virtual void ConcatMatrix(const BSE::CTransformMatrix& matrix);
    virtual void SetLineWidth(double width);
    virtual void SetLineCap(int cap);
    virtual void SetLineJoin(int join);
    virtual void SetMiterLimit(double limit);
    virtual void SetDash(std::span<const double> array, double phase);
    virtual void SetRenderingIntent(std::string_view name);
    virtual void SetFlatness(double flatness);
    // The base calls the operations above, and SelectFont, for the entries that have one.
    virtual void SetExtGState(std::string_view name);

    // g, rg and the like call these two one after the other, with the name of the device space. A new space
    // brings its initial colour with it.
    virtual void SetStrokeColorSpace(std::string_view name);
    virtual void SetFillColorSpace(std::string_view name);
    // The pattern's name is empty when there is none. Under an unknown colour space all numbers arrive.
    virtual void SetStrokeColor(const CColorValue& color, std::string_view pattern);
    virtual void SetFillColor(const CColorValue& color, std::string_view pattern);

    // Path construction; the first call for a path is MoveTo or Rectangle.
    virtual void MoveTo(double, double) {}
    virtual void LineTo(double, double) {}
    virtual void CurveTo(double, double, double, double, double, double) {}
    virtual void Rectangle(double, double, double, double) {}
    virtual void ClosePath() {}
    // Clip comes before the painting operation and takes effect with it. The path may be empty for all of
    // these.
    virtual void SetClipRule(bool evenOdd) { SetFillRule(evenOdd); }
    virtual void Clip() {}
    virtual void SetFillRule(bool) {}
    virtual void Stroke() {}
    virtual void Fill() {}
    virtual void FillStroke() {}
    virtual void EndPath() {}

    virtual void PaintShading(std::string_view) {}
    // An indirect object that belongs to no file: the dictionary with its short keys, and the data. Only the
    // filters that code images are left in place.
    virtual void DrawInlineImage(const CObjectPtr&) {}
    virtual void DoXObject(std::string_view name);
    // The XObject under this name was found and is one.
    virtual void DoForm(std::string_view name, const CObjectPtr& form);
    virtual void DoImage(std::string_view name, const CObjectPtr& image);
    // Runs the content of a form or a tiling pattern through a parser of its own. Without resources it uses
    // those of this stream. What draws itself is reported under the name, and left out.
    void ParseNested(std::string_view name, const CObjectPtr& object, const BSE::CRect& defaultBox,
                     CGraphicsState state);

    virtual void BeginText();
    // Text operators outside a text object go on where the last one ended.
    virtual void ResumeText() {}
    virtual void EndText() {}
    virtual void SetCharSpacing(double spacing);
    virtual void SetWordSpacing(double spacing);
    virtual void SetHorizontalScaling(double fraction);
    virtual void SetTextLeading(double leading);
    virtual void SetFont(std::string_view name, double size);
    // The font behind SetFont, or the one of an extended graphics state.
    virtual void SelectFont(const CFont& font, double size);
    virtual void SetTextRenderingMode(int mode);
    virtual void SetTextRise(double rise);
    virtual void MoveText(double x, double y);
    // T*, ' and "; the base passes on to MoveText.
    virtual void MoveToNextLine();
    virtual void SetTextMatrix(const BSE::CTransformMatrix& matrix);
    // Tj, ' and "; the base passes on to ShowString.
    virtual void ShowText(std::string_view text);
    // Strings and numbers; the base passes on to ShowString and AdjustText.
    virtual void ShowTextArray(COperands elements);
    virtual void ShowString(std::string_view text);
    virtual void AdjustText(double thousandths);

    virtual void SetCharWidth(double, double) {}
    virtual void SetCacheDevice(double, double, const BSE::CRect&) {}

    // The properties: none, a name, or a dictionary with its brackets.
    virtual void BeginMarkedContent(std::string_view tag, COperands properties);
    virtual void MarkPoint(std::string_view, COperands) {}
    virtual void EndMarkedContent();

    [[nodiscard]] IContentDocument& GetDocument() const { return m_document; }
    // Only while Parse runs.
    [[nodiscard]] CParserContext& GetContext() const { return *m_context; }
    [[nodiscard]] const CGraphicsState& GetState() const { return m_state; }
    [[nodiscard]] std::size_t GetSavedStateCount() const { return m_savedStates.GetDepth(); }
    [[nodiscard]] const BSE::CRect& GetBox() const { return m_box; }
    [[nodiscard]] int GetRotation() const { return m_rotation; }
    [[nodiscard]] bool IsVisible() const { return m_visibility.back(); }
    void SetPainted() { m_hasPainted = true; }
    // For content that is written again: numbers beyond what readers accept reach the operations cut down to
    // it.
    void ClampNumbers();

    void ReportOperator(std::uint32_t code);
    void ReportName(std::uint32_t code, std::string_view name);
    void ReportValue(std::uint32_t code, double value);

private:
    // The forms within which a parser works.
    struct CFormChain {
        const CObject* form;
        const CFormChain* outer;
        int depth;
    };
    // What a stream, together with all that it draws, may still use up.
    struct CBudget {
        std::size_t formData;
        std::size_t imageData;
        int reports;
    };

    [[nodiscard]] bool ReadData();
    [[nodiscard]] const COperator* ReadOperator();
    void CompleteOperand(COperand& operand);
    void DropOperands();
    void Execute(const COperator& operation);
    [[nodiscard]] bool TakeOperands(const COperator& operation);
    void ClampOperands();
    [[nodiscard]] bool CheckPlace(const COperator& operation);

    // The arguments of the operator being executed.
    [[nodiscard]] double Number(std::size_t index) const { return m_arguments[index].real; }
    [[nodiscard]] double Within(double lowest, double highest);
    [[nodiscard]] std::optional<int> Choice(int highest);
    [[nodiscard]] BSE::CTransformMatrix Matrix() const;

    void ExecuteState(TTokenType type);
    void ExecutePath(TTokenType type);
    void ExecutePainting(TTokenType type);
    void ExecuteTextState(TTokenType type);
    void ExecuteText(TTokenType type);
    void ExecuteColor(TTokenType type);
    void ExecuteMarkedContent(TTokenType type);
    void SetDeviceColor(bool isStroke);
    void SetColor(bool isStroke);
    void SetPaintSpace(CPaint& paint, std::string_view name);
    void SetPaint(CPaint& paint, const CColorValue& color, std::string_view pattern);
    void ApplyExtGStateEntry(std::string_view key, const CObjectPtr& value);
    void ReadInlineImage();
    [[nodiscard]] bool CanReport();
    [[nodiscard]] bool IsDrawing(const CObjectPtr& form) const;

    IContentDocument& m_document;
    BSE::CByteStreamPtr m_content;
    BSE::CObjectPtr<BSE::CBufferStream> m_data;
    CContentScanner m_scanner;
    BSE::CRect m_box;
    int m_rotation;

    CParserContext* m_context = nullptr;
    CGraphicsState m_state;
    CGraphicsStateStack m_savedStates;
    std::size_t m_skippedSaves = 0;

    std::vector<COperand> m_operands;
    std::vector<std::uint32_t> m_openBrackets; // their places among the operands
    COperands m_arguments;                     // of the operator being executed
    bool m_hasTooManyOperands = false;
    bool m_hasLargeNumber = false;
    double m_largestNumber;

    bool m_isPathOpen = false;
    bool m_isInText = false;
    BSE::CPoint m_currentPoint;
    BSE::CPoint m_pathStart;
    std::vector<bool> m_visibility{true};
    int m_compatibilityDepth = 0;

    bool m_hasPainted = false;
    bool m_ignoresOptionalContent = false;
    const CFormChain* m_forms = nullptr; // those being drawn
    CBudget m_budget;
};

} // namespace PDF
