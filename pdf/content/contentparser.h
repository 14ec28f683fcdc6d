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

// Made for one stream and one Parse. Keeps the graphics state itself and calls an operation for every
// operator. Derived classes override those that they need; none has to call its base.
//
// Content of every kind gets through. What is wrong is reported and left out: an unknown operator, missing or
// wrong operands, a line without a starting point. Each reader makes something else of these, so whoever
// finds a mistake leaves the content as it is. Paths and text objects don't end each other: a path begun
// between BT and ET doesn't cost the text its place.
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

    // False when the data can't be read, or are too large or costly to be content; some operations may have
    // been called.
    virtual bool Parse(CParserContext& context);

    // Everything counts as visible, whatever the document's layers say.
    void SetIgnoreOptionalContent(bool ignore) { m_ignoresOptionalContent = ignore; }
    [[nodiscard]] bool HasPainted() const { return m_hasPainted; }
    // After Parse: readers may show something else than what the operations say. What writers do and no
    // reader minds is no mistake: an empty path, a text object that nothing ends, whatever has nothing
    // painted behind it.
    [[nodiscard]] bool HasMistake() const { return m_hasMistake; }
    // After Parse: other content can go before and behind these data. Nothing was left open, nothing ended
    // that hadn't begun, and no reader stops within them. They may end with a comment.
    [[nodiscard]] bool IsBalanced() const { return m_isBalanced; }

protected:
    // For the content of forms.
    [[nodiscard]] virtual std::unique_ptr<CContentParser> CreateParser(BSE::CByteStreamPtr content,
                                                                       const BSE::CRect& box);
    [[nodiscard]] virtual std::unique_ptr<CParserContext> CreateParserContext(const CObjectPtr& resources,
                                                                              const CParserContext& parent);

    // What a font or colour space of the resources stands for; null when it is none. A derived class may take
    // another object that is equal.
    [[nodiscard]] virtual CFont* FindFont(const CObjectPtr& dictionary);
    [[nodiscard]] virtual const CColorSpace* FindColorSpace(const CObjectPtr& object);

    // The operations. GetState has changed already when one of these is called; only text moves on
    // afterwards.
    virtual void SaveGraphicsState() {}
    virtual void RestoreGraphicsState() {} // of a state that was saved
    virtual void ConcatMatrix(const BSE::CTransformMatrix&) {}
    virtual void SetLineWidth(double) {}
    virtual void SetLineCap(int) {}
    virtual void SetLineJoin(int) {}
    virtual void SetMiterLimit(double) {}
    virtual void SetDash(std::span<const double> /*array*/, double /*phase*/) {}
    virtual void SetRenderingIntent(std::string_view) {}
    virtual void SetFlatness(double) {}
    // Comes behind the operations above for those of its entries that have one.
    virtual void SetExtGState(std::string_view /*name*/) {}

    // g, rg and the like call these two one after the other, with the name of the device space. A new space
    // brings its initial colour with it.
    virtual void SetStrokeColorSpace(std::string_view /*name*/) {}
    virtual void SetFillColorSpace(std::string_view /*name*/) {}
    // The pattern's name is empty when there is none. Under an unknown colour space all numbers arrive.
    virtual void SetStrokeColor(const CColorValue&, std::string_view /*pattern*/) {}
    virtual void SetFillColor(const CColorValue&, std::string_view /*pattern*/) {}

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
    // The content has ended before the path was painted.
    virtual void AbandonPath() { EndPath(); }

    virtual void PaintShading(std::string_view) {}
    // An indirect object that belongs to no file: the dictionary with its short keys, and the data. Filters
    // that code images are left in place, and others where the data have no end without them.
    virtual void DrawInlineImage(const CObjectPtr&) {}
    // Finds the XObject and, unless its layer is hidden, passes it on to one of the two below.
    virtual void DoXObject(std::string_view name);
    // Parses the form's content.
    virtual void DoForm(std::string_view name, const CObjectPtr& form);
    virtual void DoImage(std::string_view /*name*/, const CObjectPtr& /*image*/) {}
    // Runs the content of a form or a tiling pattern through a parser of its own. Without resources it uses
    // those of this stream. What draws itself is reported under the name, and left out.
    void ParseNested(std::string_view name, const CObjectPtr& object, const BSE::CRect& defaultBox,
                     CGraphicsState state);

    virtual void BeginText() {}
    // Text operators outside a text object go on where the last one ended.
    virtual void ResumeText() {}
    virtual void EndText() {}
    virtual void SetCharSpacing(double) {}
    virtual void SetWordSpacing(double) {}
    virtual void SetHorizontalScaling(double /*fraction*/) {}
    virtual void SetTextLeading(double) {}
    virtual void SetFont(std::string_view /*name*/, double /*size*/) {}
    virtual void SetTextRenderingMode(int) {}
    virtual void SetTextRise(double) {}
    virtual void MoveText(double, double) {}
    virtual void MoveToNextLine() {} // T*, ' and "
    virtual void SetTextMatrix(const BSE::CTransformMatrix&) {}
    // A whole operator; then, for each of its strings and numbers, one of the two below.
    virtual void ShowText(std::string_view) {} // Tj, ' and "
    virtual void ShowTextArray(COperands) {}   // TJ
    virtual void ShowString(std::string_view) {}
    virtual void AdjustText(double /*thousandths*/) {}

    virtual void SetCharWidth(double, double) {}
    virtual void SetCacheDevice(double, double, const BSE::CRect&) {}

    // The properties: none, a name, or a dictionary with its brackets.
    virtual void BeginMarkedContent(std::string_view /*tag*/, COperands /*properties*/) {}
    virtual void MarkPoint(std::string_view, COperands) {}
    virtual void EndMarkedContent() {} // also of what never began

    [[nodiscard]] IContentDocument& GetDocument() const { return m_document; }
    // Only while Parse runs.
    [[nodiscard]] CParserContext& GetContext() const { return *m_context; }
    [[nodiscard]] const CGraphicsState& GetState() const { return m_state; }
    [[nodiscard]] const BSE::CRect& GetBox() const { return m_box; }
    [[nodiscard]] int GetRotation() const { return m_rotation; }
    [[nodiscard]] bool IsVisible() const { return m_visibility.back(); }
    [[nodiscard]] std::size_t CountOpenStates() const { return m_savedStates.GetDepth(); }
    [[nodiscard]] std::size_t CountOpenMarks() const { return m_visibility.size() - 1; }
    void SetPainted() { m_hasPainted = true; }
    // After Parse: some content was passed over that readers may show. There was too much of it, or forms
    // were nested too deeply.
    [[nodiscard]] bool IsIncomplete() const { return m_budget.isExceeded; }
    // For content that is written again: numbers beyond what readers accept are cut down to it, those beyond
    // the limit of PDF/A-1 reported.
    void CheckNumbers();

    void ReportOperator(std::uint32_t code);
    void ReportMistake(std::uint32_t code);
    void ReportName(std::uint32_t code, std::string_view name);
    void ReportValue(std::uint32_t code, double value);

private:
    static constexpr double kLargestNumber = 2147483647; // ISO 32000-1, annex C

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
        bool isExceeded = false;
    };

    [[nodiscard]] bool ReadData();
    [[nodiscard]] const COperator* ReadOperator();
    [[nodiscard]] bool HasRoomForOperands();
    void CompleteOperand(COperand& operand);
    void DropOperands();
    void Execute(const COperator& operation);
    void WeighMistakes(const COperator& operation, bool wasUnclear); // behind Execute
    [[nodiscard]] bool IsUnclear(const COperator& operation) const;
    [[nodiscard]] bool IsNextTextUnclear() const;
    [[nodiscard]] bool TakeOperands(const COperator& operation);
    void CheckOperands(const COperator& operation);
    [[nodiscard]] bool CheckPlace(const COperator& operation);

    // The arguments of the operator being executed.
    [[nodiscard]] double Number(std::size_t index) const { return m_arguments[index].real; }
    [[nodiscard]] double Within(double lowest, double highest);
    [[nodiscard]] std::optional<int> Choice(int highest);
    [[nodiscard]] BSE::CTransformMatrix Matrix() const;

    void ExecuteState(TOperator type);
    void ExecutePath(TOperator type);
    void ExecutePainting(TOperator type);
    void ExecuteTextState(TOperator type);
    void ExecuteText(TOperator type);
    void ExecuteColor(const COperator& operation);
    void ExecuteMarkedContent(TOperator type);
    void Save();
    void Restore();
    void ChangeDash(std::vector<double> array, double phase);
    void ChangeExtGState(std::string_view name);
    void ChangeExtGStateEntry(std::string_view key, const CObjectPtr& value);
    void ChangeFont(CFont* font, double size);
    void ChangeColorSpace(bool isStroke, std::string_view name);
    void ChangeColor(bool isStroke, const CColorValue& color, std::string_view pattern);
    void ChangeDeviceColor(bool isStroke);
    void ReadColor(const COperator& operation);
    void ShowElements(COperands elements);
    void EnterMarkedContent(std::string_view tag, COperands properties);
    void LeaveMarkedContent();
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
    bool m_isClipOpen = false;
    bool m_isInText = false;
    BSE::CPoint m_currentPoint;
    BSE::CPoint m_pathStart;
    std::vector<bool> m_visibility{true};
    int m_compatibilityDepth = 0;
    bool m_isLastEndPassed = false; // no EI stands behind the current place

    bool m_hasPainted = false;
    bool m_isBalanced = true;
    bool m_isUnclear = false;     // readers may differ in what is painted next
    bool m_isTextUnclear = false; // or in where this text object shows its text
    bool m_hasMistake = false;
    bool m_ignoresOptionalContent = false;
    const CFormChain* m_forms = nullptr; // those being drawn
    CBudget m_budget;
};

} // namespace PDF
