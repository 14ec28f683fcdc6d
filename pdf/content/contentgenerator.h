// Writes content streams, operator by operator.
#pragma once

#include "base/geometry.h"
#include "pdf/color/colorvalue.h"
#include "pdf/content/operand.h"
#include "pdf/core/generator.h"

#include <initializer_list>
#include <span>
#include <string_view>

namespace PDF {

// Keeps only what the syntax needs: whether a text object or a path is open, and the closing and clipping
// that a path still owes, because they are written with the operator that paints it. What may not stand
// inside a path or a text object ends it first.
//
// Numbers are written with six digits, those of matrices with eight, and never with fewer than kLeastDecimals
// behind the point. Both places and matrices get more where SetScale asks for them, and matrices also where
// they reach far from the origin.
//
// Finish, and look at its answer, before the target is used.
class CContentGenerator : public CGenerator {
public:
    static constexpr int kLeastDecimals = 2;

    explicit CContentGenerator(BSE::CByteStreamPtr output) : CGenerator(std::move(output)) {}

    // Text objects begin and end only where the caller says so. For content that is written again: after
    // text that a path interrupts, only the reader knows where the next text goes.
    void KeepTextObjects() { m_keepsTextObjects = true; }
    // From here on the page shows what is written through this matrix. Maps may be drawn in degrees.
    void SetScale(const BSE::CTransformMatrix& matrix);

    void SaveGraphicsState();
    void RestoreGraphicsState();
    void ConcatMatrix(const BSE::CTransformMatrix& matrix); // nothing for the identity
    void SetLineWidth(double width) { Write({width}, "w"); }
    void SetLineCap(int cap) { Write({static_cast<double>(cap)}, "J"); }
    void SetLineJoin(int join) { Write({static_cast<double>(join)}, "j"); }
    void SetMiterLimit(double limit) { Write({limit}, "M"); }
    void SetDash(std::span<const double> array, double phase);
    void SetRenderingIntent(std::string_view name) { Write(name, "ri"); }
    void SetFlatness(double flatness) { Write({flatness}, "i"); }
    void SetExtGState(std::string_view name) { Write(name, "gs"); }
    void SetStrokeColorSpace(std::string_view name) { Write(name, "CS"); }
    void SetFillColorSpace(std::string_view name) { Write(name, "cs"); }
    void SetStrokeColorN(const CColorValue& color, std::string_view pattern);
    void SetFillColorN(const CColorValue& color, std::string_view pattern);

    void MoveTo(double x, double y);
    void Rectangle(double x, double y, double width, double height);
    // False, and nothing written, without an open path; so are the following.
    bool LineTo(double x, double y);
    bool CurveTo(double x1, double y1, double x2, double y2, double x3, double y3);
    bool ClosePath();
    bool Clip();
    // For a path that other content may paint.
    void ClipByNextPath() { WriteOperator(m_clipsEvenOdd ? "W*" : "W"); }
    void SetFillRule(bool evenOdd) { m_fillsEvenOdd = evenOdd; }
    void SetClipRule(bool evenOdd) { m_clipsEvenOdd = evenOdd; }
    bool Stroke();
    bool Fill();
    bool FillAndStroke();
    bool EndPath();

    void PaintShading(std::string_view name);
    void DrawXObject(std::string_view name);
    // The dictionary as it is, and all of the data.
    void DrawInlineImage(const CObjectPtr& dictionary, const BSE::CByteStreamPtr& data);

    void BeginText();
    void EndText();
    void SetCharSpacing(double spacing) { Write({spacing}, "Tc"); }
    void SetWordSpacing(double spacing) { Write({spacing}, "Tw"); }
    void SetHorizontalScaling(double fraction) { Write({fraction * 100}, "Tz"); }
    void SetTextLeading(double leading) { Write({leading}, "TL"); }
    void SetFont(std::string_view name, double size);
    void SetTextRenderingMode(int mode) { Write({static_cast<double>(mode)}, "Tr"); }
    void SetTextRise(double rise) { Write({rise}, "Ts"); }
    void SetTextMatrix(const BSE::CTransformMatrix& matrix);
    void MoveText(double x, double y) { WritePlaces({x, y}, "Td"); }
    // With TD the distance down becomes the leading; T* goes down by it.
    void MoveTextSettingLeading(double x, double y) { WritePlaces({x, y}, "TD"); }
    void MoveToNextLine() { WriteOperator("T*"); }
    // Both write nothing outside a text object.
    void ShowString(std::string_view text);
    void ShowStringOnNextLine(std::string_view text);
    void ShowTextArray(COperands elements);

    void BeginMarkedContent(std::string_view tag, COperands properties);
    void MarkPoint(std::string_view tag, COperands properties);
    void EndMarkedContent() { WriteOperator("EMC"); }

    // Ends what is open. False when something was lost on its way; nothing may be written afterwards.
    bool Finish();

protected:
    [[nodiscard]] bool IsTextOpen() const { return m_isTextOpen; }
    [[nodiscard]] bool IsPathOpen() const { return m_isPathOpen; }
    [[nodiscard]] bool KeepsTextObjects() const { return m_keepsTextObjects; }
    void LeaveText();
    void WriteColor(const CColorValue& color, std::string_view pattern, std::string_view operation);

    // What a reader gets for the number of a place.
    [[nodiscard]] double ReadBack(double value) const;

private:
    void WriteOperator(std::string_view operation);
    void Write(std::initializer_list<double> numbers, std::string_view operation);
    void WritePlaces(std::initializer_list<double> numbers, std::string_view operation);
    void Write(std::string_view name, std::string_view operation);
    void WriteMatrix(const BSE::CTransformMatrix& matrix, std::string_view operation);
    void WriteNumber(double value);
    void WriteText(std::string_view text);
    void WriteMark(std::string_view tag, COperands properties, std::string_view plain, std::string_view full);
    void WriteProperties(COperands properties);
    void StartSubpath();
    void WriteClose();
    bool Paint(std::string_view operation);
    [[nodiscard]] bool CanShowText() const { return m_isTextOpen || m_keepsTextObjects; }

    BSE::CTransformMatrix m_toPage;
    int m_leastDecimals = kLeastDecimals; // of places
    BSE::CPoint m_currentPoint;
    bool m_keepsTextObjects = false;
    bool m_fillsEvenOdd = false;
    bool m_clipsEvenOdd = false;
    bool m_owesClose = false;
    bool m_owesClip = false;
    bool m_isTextOpen = false;
    bool m_isPathOpen = false;
    bool m_hasInlineImage = false;
};

} // namespace PDF
