// Reads content to find out which images and glyphs it shows.
#pragma once

#include "optimizer/analysis.h"
#include "optimizer/redundantobjects.h"
#include "pdf/content/contentparser.h"
#include "pdf/document/document.h"

#include <optional>
#include <set>
#include <vector>

namespace PDF {

// What all analyzers of one document share.
struct CContentAnalysis {
    CDocument& document;
    CRedundantObjectOptimizer& redundantObjects;
    CAnalysis results = {};
    bool isIncomplete = false; // nobody knows all that is shown
    // Images that others need as they are: as masks, thumbnails, or to be shown in their place.
    std::set<std::uint32_t> parts = {};
    // Patterns, soft masks and glyphs, each with the page whose resources it uses, or 0. Once is enough:
    // where they are drawn makes no difference.
    std::set<std::pair<std::uint32_t, int>> doneStreams = {};
    std::set<std::pair<const CFont*, int>> doneFonts = {};
    // Default colour spaces whose colours are those of the device.
    std::set<const CColorSpace*> plainDefaults = {};

    // Of redundant fonts the representative.
    [[nodiscard]] CFont* FindFont(const CObjectPtr& dictionary);
    void AddPart(const CObjectPtr& image);
    void AddParts(const CObjectPtr& image); // all that it refers to
};

// Where content stands, as far as that makes a difference.
struct CContentPlace {
    int page = 0;
    bool isCopied = false; // the new document gets this content as it is
    bool isVariableText =
        false; // readers write it anew when a field changes, with any character of its fonts
};

// For the content of a page, or of whatever else is drawn there; goes into forms, patterns, soft masks and
// glyphs. Clipping paths count as the boxes around them: an image is seen whole rather than cut too short.
class COptContentAnalyzer final : public CContentParser {
public:
    // Nothing outside the box can be seen. It is measured like the content.
    COptContentAnalyzer(CContentAnalysis& analysis, BSE::CByteStreamPtr content, const BSE::CRect& box,
                        const CContentPlace& place);

    bool Parse(CParserContext& context) override;

private:
    [[nodiscard]] std::unique_ptr<CContentParser> CreateParser(BSE::CByteStreamPtr content,
                                                               const BSE::CRect& box) override;
    [[nodiscard]] std::unique_ptr<CParserContext> CreateParserContext(const CObjectPtr& resources,
                                                                      const CParserContext& parent) override;
    [[nodiscard]] CFont* FindFont(const CObjectPtr& dictionary) override;
    [[nodiscard]] const CColorSpace* FindColorSpace(const CObjectPtr& object) override;

    void SaveGraphicsState() override { m_savedClips.push_back(m_clip); }
    void RestoreGraphicsState() override;
    void MoveTo(double x, double y) override { AddPoint(x, y); }
    void LineTo(double x, double y) override { AddPoint(x, y); }
    void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) override;
    void Rectangle(double x, double y, double width, double height) override;
    void Clip() override { m_isClipPending = true; }
    void Stroke() override { EndPath(); }
    void Fill() override { EndPath(); }
    void FillStroke() override { EndPath(); }
    void EndPath() override;

    void SetExtGState(std::string_view name) override;
    void SetStrokeColorSpace(std::string_view name) override { CheckColorSpace(name, GetState().stroke); }
    void SetFillColorSpace(std::string_view name) override { CheckColorSpace(name, GetState().fill); }
    void SetStrokeColor(const CColorValue& color, std::string_view pattern) override;
    void SetFillColor(const CColorValue& color, std::string_view pattern) override;
    void DoForm(std::string_view name, const CObjectPtr& form) override;
    void DoImage(std::string_view name, const CObjectPtr& image) override;
    void ShowString(std::string_view text) override;

    static void CheckColorSpace(std::string_view name, const CPaint& paint);
    void AddPoint(double x, double y);
    [[nodiscard]] BSE::CRect GetVisibleBox(const BSE::CTransformMatrix& space) const;
    void FindTransferFunctions(const CObjectPtr& extGState);
    void FindDefaultSpaces(const CResources& resources);
    void AnalyzePattern(std::string_view name, const CObjectPtr& pattern);
    void AnalyzeGlyphs(const CFont& font);
    void AnalyzeCopied(std::string_view name, const CObjectPtr& object, const CObjectPtr& resources,
                       CGraphicsState state);
    [[nodiscard]] bool HasInheritedColors() const {
        return GetState().stroke.IsInherited() || GetState().fill.IsInherited();
    }
    // A colour was set in the space of whoever draws this content.
    void UseInheritedSpace();

    CContentAnalysis& m_analysis;
    const CContentPlace m_place;
    // Both in the space that the content starts from.
    BSE::CRect m_clip;
    std::optional<BSE::CRect> m_path;
    bool m_isClipPending = false;
    std::vector<BSE::CRect> m_savedClips;
    // Of the nested content that is about to be parsed.
    bool m_isNextCopied = false;
    CObjectPtr m_nextResources;
    std::uint32_t m_nextForm = 0;

    COptContentAnalyzer* m_outer = nullptr; // of the content that draws this one
    std::uint32_t m_form = 0;               // its number if it is one
    bool m_isColorHeir = false;
};

} // namespace PDF
