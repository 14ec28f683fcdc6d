// Reads content to find out which images and glyphs it shows.
#pragma once

#include "optimizer/analysis.h"
#include "optimizer/earliersaves.h"
#include "optimizer/readings.h"
#include "optimizer/redundantobjects.h"
#include "pdf/content/contentparser.h"
#include "pdf/document/document.h"

#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace PDF {

// Resource dictionaries, each once and in the order that they came in.
class CResourcesList {
public:
    void Add(const CObjectPtr& resources) {
        if (m_known.insert(resources.Get()).second) m_list.push_back(resources);
    }
    [[nodiscard]] const std::vector<CObjectPtr>& Get() const { return m_list; }

private:
    std::vector<CObjectPtr> m_list;
    std::set<const CObject*> m_known;
};

// What all analyzers of one document share.
struct CContentAnalysis {
    // So many missing names stand for any name.
    static constexpr std::size_t kMostMissingNames = 1000;
    // Thousands of forms may draw thousands of images each.
    static constexpr std::size_t kMostDrawnImages = std::size_t{1} << 18;

    CDocument& document;
    CRedundantObjectOptimizer& redundantObjects;
    bool convertsColors;
    CAnalysis results = {};
    // Images that others need as they are: as masks, thumbnails, or to be shown in their place.
    std::set<std::uint32_t> parts = {};
    // Where colours are converted: which form draws which image, until it is known what becomes of the form.
    // The page that is being read counts as form 0.
    std::set<std::pair<std::uint32_t, std::uint32_t>> drawnImages = {};
    // Those of content that wasn't read to its end.
    CResourcesList unreadResources = {};
    // Those of content that is copied alone; and that with mistakes among it, which may show any of them.
    CResourcesList copiedResources = {};
    CResourcesList mistakenResources = {};
    // What some content names and its resources don't list, with the category; the forms that do so; and
    // where readers may find it all the same.
    std::set<std::pair<std::string_view, std::string>> missingNames = {};
    std::set<std::uint32_t> lackingForms = {};
    CResourcesList lentResources = {};
    std::unordered_map<std::uint32_t, CReadings> streamReadings = {};
    std::unordered_map<const CFont*, CReadings> glyphReadings = {};
    // Default colour spaces whose colours are those of the device.
    std::set<const CColorSpace*> plainDefaults = {};

    // Of redundant fonts the representative.
    [[nodiscard]] CFont* FindFont(const CObjectPtr& dictionary);
    void KeepFont(const CObjectPtr& dictionary);
    void AddPart(const CObjectPtr& image);
    void AddParts(const CObjectPtr& image); // all that it refers to
    void FindTransferFunctions(const CObjectPtr& extGState);
    // For one that readers may use in a way that nobody has read. False when it has content of its own, which
    // may draw whatever is listed around it.
    bool KeepResource(std::string_view category, const CObjectPtr& resource);
    // Both decide what becomes of the content, after each reading. Every stream but a page's counts as a
    // form.
    void AddPage(int number, const CFindings& findings);
    void AddForm(const CObjectPtr& form, const CCircumstances& circumstances, const CFindings& findings);
};

// For the content of a page, or of whatever else is drawn there; goes into forms, patterns, soft masks and
// glyphs. Clipping paths count as the boxes around them: an image is seen whole rather than cut too short.
class COptContentAnalyzer final : public CContentParser {
public:
    // Nothing outside the box can be seen. It is measured like the content.
    COptContentAnalyzer(CContentAnalysis& analysis, BSE::CByteStreamPtr content, const BSE::CRect& box,
                        const CContentPlace& place);

    bool Parse(CParserContext& context) override;
    [[nodiscard]] const CFindings& GetFindings() const { return m_findings; } // after Parse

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
    void SetStrokeColorSpace(std::string_view name) override { UseColorSpace(name, GetState().stroke); }
    void SetFillColorSpace(std::string_view name) override { UseColorSpace(name, GetState().fill); }
    void SetStrokeColor(const CColorValue&, std::string_view pattern) override {
        UseColor(pattern, GetState().stroke);
    }
    void SetFillColor(const CColorValue&, std::string_view pattern) override {
        UseColor(pattern, GetState().fill);
    }
    void PaintShading(std::string_view name) override { UseResource("Shading", name); }
    void DrawInlineImage(const CObjectPtr& image) override;
    void DoXObject(std::string_view name) override;
    void DoForm(std::string_view name, const CObjectPtr& form) override;
    void DoImage(std::string_view name, const CObjectPtr& image) override;
    void SetFont(std::string_view name, double) override { UseResource("Font", name); }
    void ShowString(std::string_view text) override;
    void BeginMarkedContent(std::string_view tag, COperands properties) override {
        MarkPoint(tag, properties);
    }
    void MarkPoint(std::string_view tag, COperands properties) override;

    CObjectPtr UseResource(std::string_view category, std::string_view name); // the category is a literal
    void UseColorSpace(std::string_view name);
    void UseColorSpace(std::string_view name, const CPaint& paint);
    void UseColor(std::string_view pattern, const CPaint& paint);
    void AddPoint(double x, double y);
    [[nodiscard]] BSE::CRect GetVisibleBox(const BSE::CTransformMatrix& space) const;
    void FindDefaultSpaces(const CResources& resources);
    void AnalyzePattern(std::string_view name, const CObjectPtr& pattern);
    void AnalyzeGlyphs(const CFont& font);
    CFindings AnalyzeCopied(std::string_view name, const CObjectPtr& object, const CObjectPtr& resources,
                            CGraphicsState state);
    CFindings AnalyzeNested(std::string_view name, const CObjectPtr& stream, const CObjectPtr& resources,
                            const CCircumstances& circumstances, CGraphicsState state);
    // Of nested content with these resources of its own.
    [[nodiscard]] CCircumstances GetCircumstances(const CObjectPtr& resources, const CFont* font) const;
    void AddFindings(const CFindings& nested, const CObjectPtr& resources);
    // Or the same one, chosen once more.
    [[nodiscard]] bool HasInheritedFont() const { return GetState().font == GetContext().state.font; }
    [[nodiscard]] bool IsWithin(const CObjectPtr& stream, const CCircumstances& circumstances) const;

    CContentAnalysis& m_analysis;
    const BSE::CByteStreamPtr m_content;
    const CContentPlace m_place;
    CFindings m_findings;
    CEarlierSaveFinder m_earlierSaves;
    // In the space that the content starts from.
    BSE::CRect m_clip;
    std::optional<BSE::CRect> m_path;
    bool m_isClipPending = false;
    std::vector<BSE::CRect> m_savedClips;
    // The nested content that is being read.
    struct CNested {
        CContentPlace place;
        CObjectPtr resources;
        CObjectPtr borrowedResources;
        std::optional<CFindings> findings = {}; // none if it can't be opened
    } m_nested;
    COptContentAnalyzer* m_outer = nullptr; // of the content that draws this one
};

} // namespace PDF
