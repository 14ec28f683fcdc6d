// Writes the content of one document again in another.
#pragma once

#include "pdf/content/contentgeneratorex.h"
#include "pdf/content/contentparser.h"
#include "pdf/content/path.h"
#include "pdf/core/traverser.h"

#include <array>
#include <memory>
#include <string>
#include <unordered_set>

namespace PDF {

// Every operator that means something comes out again, layers that are switched off included; what changes
// nothing is left out. Resources keep their names, and the first one of a name stays. XObjects aren't copied,
// only drawn: that is for the caller, or a derived class. So are the default colour spaces.
//
// For each stream: SetTarget, Parse, Finish.
class CContentCopier : public CContentParser {
public:
    CContentCopier(IContentDocument& source, BSE::CByteStreamPtr content, const BSE::CRect& box, int rotation,
                   IContentDocument& target, CObjectCopier& objects);

    bool Parse(CParserContext& context) override;

    // Where the operators and their resources go. The dictionary must be there; the stream is written plain.
    void SetTarget(const CObjectPtr& resources, BSE::CByteStreamPtr output);
    // A form starts from the state of whoever draws it, colour spaces and leading included, and what that is
    // isn't known here. Before SetTarget.
    void SetForm() { m_isForm = true; }
    // False when something was lost on its way to the target.
    [[nodiscard]] bool Finish();

protected:
    void SaveGraphicsState() override { m_generator->SaveGraphicsState(); }
    void RestoreGraphicsState() override;
    void ConcatMatrix(const BSE::CTransformMatrix& matrix) override;
    void SetLineWidth(double width) override { m_generator->SetLineWidth(width); }
    void SetLineCap(int cap) override { m_generator->SetLineCap(cap); }
    void SetLineJoin(int join) override { m_generator->SetLineJoin(join); }
    void SetMiterLimit(double limit) override { m_generator->SetMiterLimit(limit); }
    void SetDash(std::span<const double> array, double phase) override { m_generator->SetDash(array, phase); }
    void SetRenderingIntent(std::string_view name) override { m_generator->SetRenderingIntent(name); }
    void SetFlatness(double flatness) override { m_generator->SetFlatness(flatness); }
    void SetExtGState(std::string_view name) override;
    void SetStrokeColorSpace(std::string_view name) override;
    void SetFillColorSpace(std::string_view name) override;
    void SetStrokeColor(const CColorValue& color, std::string_view pattern) override;
    void SetFillColor(const CColorValue& color, std::string_view pattern) override;

    void MoveTo(double x, double y) override { m_path.MoveTo(x, y); }
    void LineTo(double x, double y) override { m_path.LineTo(x, y); }
    void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) override {
        m_path.CurveTo(x1, y1, x2, y2, x3, y3);
    }
    void Rectangle(double x, double y, double width, double height) override {
        m_path.Rectangle(x, y, width, height);
    }
    void ClosePath() override { m_path.ClosePath(); }
    void SetClipRule(bool evenOdd) override { m_generator->SetClipRule(evenOdd); }
    void Clip() override { m_isClipPending = true; }
    void SetFillRule(bool evenOdd) override { m_generator->SetFillRule(evenOdd); }
    void Stroke() override;
    void Fill() override;
    void FillStroke() override;
    void EndPath() override;
    void AbandonPath() override { m_path.Clear(); }

    void PaintShading(std::string_view name) override;
    void DrawInlineImage(const CObjectPtr& image) override;
    void DoXObject(std::string_view name) override;

    void BeginText() override { m_generator->BeginText(); }
    void EndText() override { m_generator->EndText(); }
    void SetCharSpacing(double spacing) override { m_generator->SetCharSpacing(spacing); }
    void SetWordSpacing(double spacing) override { m_generator->SetWordSpacing(spacing); }
    void SetHorizontalScaling(double fraction) override { m_generator->SetHorizontalScaling(fraction); }
    void SetTextLeading(double leading) override { m_generator->SetTextLeading(leading); }
    void SetFont(std::string_view name, double size) override;
    void SetTextRenderingMode(int mode) override { m_generator->SetTextRenderingMode(mode); }
    void SetTextRise(double rise) override { m_generator->SetTextRise(rise); }
    void MoveText(double x, double y) override { m_generator->MoveText(x, y); }
    void MoveToNextLine() override { m_generator->MoveToNextLine(); }
    void SetTextMatrix(const BSE::CTransformMatrix& matrix) override { m_generator->SetTextMatrix(matrix); }
    void ShowText(std::string_view text) override { m_generator->ShowString(text); }
    void ShowTextArray(COperands elements) override { m_generator->ShowTextArray(elements); }

    void BeginMarkedContent(std::string_view tag, COperands properties) override;
    void MarkPoint(std::string_view tag, COperands properties) override;
    void EndMarkedContent() override { m_generator->EndMarkedContent(); }

    // Called once for each name that the operators use; `category` is the key of the resources.
    virtual void CopyResource(std::string_view category, std::string_view name);

    // The path that a W waits for may be the first one of a form, or the first one behind it.
    void WritePendingClip();

    [[nodiscard]] CContentGeneratorEx& GetGenerator() { return *m_generator; }
    [[nodiscard]] IContentDocument& GetTarget() const { return m_target; }
    [[nodiscard]] CObjectCopier& GetObjectCopier() const { return m_objects; }

private:
    enum TCategory { ColorSpace, ExtGState, Font, Pattern, Properties, Shading, kCategoryCount };

    void UseResource(TCategory category, std::string_view name);
    void CopyColorSpace(std::string_view name);
    void CopyProperties(COperands properties);
    void WritePath();

    struct NameHash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Names = std::unordered_set<std::string, NameHash, std::equal_to<>>;

    IContentDocument& m_target;
    CObjectCopier& m_objects;
    CObjectPtr m_resources;
    std::array<Names, kCategoryCount> m_copied;
    std::unique_ptr<CContentGeneratorEx> m_generator;
    CPath m_path;
    bool m_isClipPending = false;
    bool m_isForm = false;
};

} // namespace PDF
