// Writes content streams and leaves out what changes nothing.
#pragma once

#include "pdf/content/contentgenerator.h"
#include "pdf/content/graphicsstate.h"
#include "pdf/content/resources.h"
#include "pdf/content/textencoder.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

// Setters only note what is wanted. An operator that paints, shows text or saves the state first writes what
// differs from the state that the content written so far has established.
//
// Resources go by the caller's names, which must stand in the resources already, or are objects that get a
// name there.
class CContentGeneratorEx : protected CContentGenerator {
public:
    CContentGeneratorEx(IContentDocument& document, const CObjectPtr& resources, BSE::CByteStreamPtr output);

    // For forms, which start from a state that isn't known here: what the caller doesn't set is never
    // written, and what it sets always.
    void ResetStates();
    using CContentGenerator::KeepTextObjects;
    using CContentGenerator::SetScale;

    void SaveGraphicsState();
    void RestoreGraphicsState();
    using CContentGenerator::ConcatMatrix;
    void SetLineWidth(double width) { Set(&CState::lineWidth, width); }
    void SetLineCap(int cap) { Set(&CState::lineCap, cap); }
    void SetLineJoin(int join) { Set(&CState::lineJoin, join); }
    void SetMiterLimit(double limit) { Set(&CState::miterLimit, limit < 1 ? 1 : limit); }
    void SetDash(std::span<const double> array, double phase);
    void SetRenderingIntent(std::string_view name) {
        Set(&CState::renderingIntent, FindRenderingIntent(name));
    }
    void SetFlatness(double flatness) { Set(&CState::flatness, flatness); }
    // Whatever the entries set isn't known afterwards.
    void SetExtGState(std::string_view name, const CObjectPtr& entries);
    // One entry of an extended graphics state. What has no operator goes into a new one when it's needed.
    void SetGraphicsStateParameter(std::string_view key, const CObjectPtr& value);

    // A new space brings its initial colour with it.
    void SetStrokeColorSpace(std::string_view name) { SetColorSpace(m_current.stroke, name); }
    void SetFillColorSpace(std::string_view name) { SetColorSpace(m_current.fill, name); }
    void SetStrokeColor(const CColorValue& color, std::string_view pattern) {
        SetColor(m_current.stroke, color, pattern);
    }
    void SetFillColor(const CColorValue& color, std::string_view pattern) {
        SetColor(m_current.fill, color, pattern);
    }
    void SetStrokeColorSpace(const CColorSpace& space) { SetStrokeColorSpace(AddColorSpace(space)); }
    void SetFillColorSpace(const CColorSpace& space) { SetFillColorSpace(AddColorSpace(space)); }
    void SetFillPattern(const CColorValue& color, const CObjectPtr& pattern) {
        SetFillColor(color, m_resources.AddPattern(&m_document, pattern));
    }

    void MoveTo(double x, double y);
    // Neither closed nor painted.
    void Circle(double x, double y, double radius);
    void Rectangle(double x, double y, double width, double height);
    using CContentGenerator::Clip;
    using CContentGenerator::ClipByNextPath;
    using CContentGenerator::ClosePath;
    using CContentGenerator::CurveTo;
    using CContentGenerator::EndPath;
    using CContentGenerator::Fill;
    using CContentGenerator::FillAndStroke;
    using CContentGenerator::LineTo;
    using CContentGenerator::SetClipRule;
    using CContentGenerator::SetFillRule;
    using CContentGenerator::Stroke;

    void PaintShading(std::string_view name);
    void DrawXObject(std::string_view name);
    void DrawXObject(const CObjectPtr& object) { DrawXObject(m_resources.AddXObject(&m_document, object)); }
    void DrawInlineImage(const CObjectPtr& dictionary, const BSE::CByteStreamPtr& data);

    void BeginText();
    void EndText();
    void SetCharSpacing(double spacing) { Set(&CState::charSpacing, spacing); }
    void SetWordSpacing(double spacing) { Set(&CState::wordSpacing, spacing); }
    void SetHorizontalScaling(double fraction) { Set(&CState::horizontalScaling, fraction); }
    void SetTextLeading(double leading) { Set(&CState::leading, leading); }
    void SetTextRenderingMode(int mode) { Set(&CState::textRenderingMode, mode); }
    void SetTextRise(double rise) { Set(&CState::textRise, rise); }
    void SetFont(std::string_view name, double size);
    void SetTextMatrix(const BSE::CTransformMatrix& matrix);
    void MoveText(double x, double y);
    // By the leading, whatever it is.
    void MoveToNextLine();
    // In the units and directions of the current matrix, from its origin.
    void SetTextPosition(double x, double y);
    void ShowString(std::string_view text);
    void ShowTextArray(COperands elements);

    // Text in characters. The font must outlive the generator. These two answer whether every character has
    // been shown by a glyph of its own; without such a font nothing is shown.
    void SetFont(ITextFont& font, double size);
    void SetFontSize(double size);
    // The advances, one a character, may be left out: then the font's own widths count.
    bool ShowText(std::u16string_view text, std::span<const double> advances = {},
                  TTextInput input = TTextInput::Unicode);
    // Changes between the fonts of the family.
    bool ShowTextWithFont(std::u16string_view text, std::span<const double> advances = {});
    // What ShowText would advance by.
    bool GetTextWidth(std::u16string_view text, std::vector<double>& advances,
                      TTextInput input = TTextInput::Unicode) const;

    // Null, and 0, where nothing was set or only the reader knows.
    [[nodiscard]] ITextFont* GetFont() const { return m_current.font ? m_current.font->font : nullptr; }
    [[nodiscard]] double GetFontSize() const { return m_current.font ? m_current.font->size : 0; }

    using CContentGenerator::BeginMarkedContent;
    using CContentGenerator::EndMarkedContent;
    using CContentGenerator::Finish;
    using CContentGenerator::MarkPoint;

private:
    // By their names in the resources. Without components and pattern it's the space's initial colour.
    struct CPaintState {
        std::string space;
        CColorValue color;
        std::string pattern;
        friend bool operator==(const CPaintState&, const CPaintState&) = default;
    };
    struct CFontState {
        std::string name;
        double size = 0;
        ITextFont* font = nullptr; // when text is given in characters
        friend bool operator==(const CFontState&, const CFontState&) = default;
    };
    // An empty value is one that isn't known. It is never written.
    struct CState {
        std::optional<double> lineWidth = 1;
        std::optional<int> lineCap = 0;
        std::optional<int> lineJoin = 0;
        std::optional<double> miterLimit = 10;
        std::optional<CDash> dash = CDash();
        std::optional<TRenderingIntent> renderingIntent = TRenderingIntent::RelativeColorimetric;
        std::optional<double> flatness;
        CPaintState stroke{"DeviceGray", {0}, {}};
        CPaintState fill{"DeviceGray", {0}, {}};
        std::optional<CFontState> font;
        std::optional<double> charSpacing = 0;
        std::optional<double> wordSpacing = 0;
        std::optional<double> horizontalScaling = 1;
        std::optional<double> leading = 0;
        std::optional<int> textRenderingMode = 0;
        std::optional<double> textRise = 0;
        std::shared_ptr<const CRareState> rare = std::make_shared<CRareState>();
    };
    struct CSavedState {
        CState written;
        std::optional<double> leading; // the one wanted
    };
    // Where the next line of text starts.
    struct CTextLine {
        BSE::CTransformMatrix matrix;
        BSE::CPoint distance; // moved since the last text, unless the matrix was set
        bool isMoved = false;
        bool isMatrixSet = false;
        bool hasText = false;
        // In another text object than it began in: the reader's line may start elsewhere.
        bool isResumed = false;
        bool isLeft = false; // its text object has ended since the last move
        BSE::CPoint shown;   // how far the text on this line goes, as far as that is known
        // Where the text written last started; empty when only the reader knows.
        std::optional<BSE::CTransformMatrix> written = BSE::CTransformMatrix();
    };

    template <typename T, typename Value>
    void Set(std::optional<T> CState::*member, const Value& value) {
        m_current.*member = value;
        m_isChanged = true;
    }
    void SetColorSpace(CPaintState& paint, std::string_view name);
    void SetColor(CPaintState& paint, const CColorValue& color, std::string_view pattern);

    [[nodiscard]] std::string AddColorSpace(const CColorSpace& space);

    void UpdateGraphicsState();
    void UpdateExtGState();
    void AddExtGState(const CObjectPtr& entries);
    template <typename T, typename Operation>
    void Update(std::optional<T> CState::*member, Operation write);
    void UpdatePaint(CPaintState CState::*member, bool isStroke);
    void UpdateLeading();
    void WriteTextPosition();
    // True when the text goes to the start of the next line, and nothing was written for it.
    [[nodiscard]] bool UpdateTextPosition();
    [[nodiscard]] bool FindDistance();
    void StartText();
    [[nodiscard]] CEncodedText Encode(std::u16string_view text, TTextInput input) const;
    void ShowGlyphs(const std::vector<CEncodedText::CGlyph>& glyphs, std::span<const double> advances);

    IContentDocument& m_document;
    CResources m_resources;
    CState m_current;
    CState m_written;
    bool m_isChanged = false; // m_current, since it was written
    std::vector<CSavedState> m_savedStates;
    CTextLine m_line;
};

} // namespace PDF
