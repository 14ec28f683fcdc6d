// Writes content streams, operator by operator.
#pragma once

#include "base/geometry.h"
#include "pdf/color/colorvalue.h"
#include "pdf/content/operand.h"
#include "pdf/core/generator.h"

#include <span>
#include <string_view>

namespace PDF {

// Keeps only what the syntax needs: whether a text object or a path is open, and the closing and clipping
// that a path still owes, because they are written with the operator that paints it. What may not stand
// inside a path or a text object ends it first.
//
// Finish, and look at its answer, before the target is used.
class CContentGenerator : public CGenerator {
public:
    explicit CContentGenerator(BSE::CByteStreamPtr output);

    void SaveGraphicsState();
    void RestoreGraphicsState();
    void ConcatMatrix(const BSE::CTransformMatrix& matrix); // nothing for the identity
    void SetLineWidth(double width);
    void SetLineCap(int cap);
    void SetLineJoin(int join);
    void SetMiterLimit(double limit);
    void SetDash(std::span<const double> array, double phase);
    void SetRenderingIntent(std::string_view name);
    void SetFlatness(double flatness);
    void SetExtGState(std::string_view name);
    void SetStrokeColorSpace(std::string_view name);
    void SetFillColorSpace(std::string_view name);
    void SetStrokeColorN(const CColorValue& color, std::string_view pattern);
    void SetFillColorN(const CColorValue& color, std::string_view pattern);

    void MoveTo(double x, double y);
    // False, and nothing written, without an open path; so are ClosePath, Clip and the painting operators.
    bool LineTo(double x, double y);
    bool CurveTo(double x1, double y1, double x2, double y2, double x3, double y3);
    void Rectangle(double x, double y, double width, double height);
    bool ClosePath();
    bool Clip();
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
    void SetCharSpacing(double spacing);
    void SetWordSpacing(double spacing);
    void SetHorizontalScaling(double fraction);
    void SetTextLeading(double leading);
    void SetFont(std::string_view name, double size);
    void SetTextRenderingMode(int mode);
    void SetTextRise(double rise);
    void SetTextMatrix(const BSE::CTransformMatrix& matrix);
    void MoveText(double x, double y);
    void ShowString(std::string_view text);
    void ShowTextArray(COperands elements);

    void BeginMarkedContent(std::string_view tag, COperands properties);
    void MarkPoint(std::string_view tag, COperands properties);
    void EndMarkedContent();

    void NewLine(std::string_view text);
    // Ends what is open. False when something was lost on its way; nothing more is written afterwards.
    bool Finish();

protected:
    [[nodiscard]] bool IsTextOpen() const { return m_isTextOpen; }
    [[nodiscard]] bool IsPathOpen() const { return m_isPathOpen; }

private:
    BSE::CPoint m_currentPoint;
    bool m_fillsEvenOdd = false;
    bool m_clipsEvenOdd = false;
    bool m_owesClose = false;
    bool m_owesClip = false;
    bool m_isTextOpen = false;
    bool m_isPathOpen = false;
};

} // namespace PDF
