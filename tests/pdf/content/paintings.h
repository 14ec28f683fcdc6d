// What a content stream paints, each mark with all of the state that it depends on: two streams that give the
// same list look the same.
#pragma once

#include "tests/pdf/content/recorder.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

// One mark to compare. The text holds what must match exactly: the kind of mark, names, path
// letters and colour space families. The numbers hold, in the order in which they were appended,
// what may differ a little.
struct CPainting {
    std::string text;
    std::vector<double> numbers;

    // Written numbers are rounded, and matrices multiply the errors.
    [[nodiscard]] bool IsLike(const CPainting& other) const {
        // The tolerance is a thousandth of the largest magnitude in this painting, and never less
        // than 0.01, because largest starts at 10. With a coordinate of 600 among the numbers, two
        // values may be 0.6 apart. One tolerance serves the whole list, since a matrix mixes large
        // and small numbers.
        double largest = 10;
        for (const double number : numbers) largest = std::max(largest, std::fabs(number));
        // Lists of different length are unequal. The exact comparison comes first because two
        // equal infinities have no usable difference: it is NaN, which would fail the second test.
        return text == other.text && std::ranges::equal(numbers, other.numbers, [&](double a, double b) {
                   return a == b || std::fabs(a - b) <= largest * 0.001;
               });
    }
};

class CPaintingRecorder final : public PDF::CContentParser {
public:
    CPaintingRecorder(CTestDocument& document, std::string_view content)
        : CContentParser(document, CRecorder::MakeStream(content), {0, 0, 100, 100}, 0) {
        SetIgnoreOptionalContent(true);
        CheckNumbers();
    }
    // The last entry stays open: AddPaint, AddTextState, AddMatrix and Append write to
    // paintings.back(), so Add has to come before them.
    std::vector<CPainting> paintings;

protected:
    void MoveTo(double x, double y) override { AddSegment('m', {x, y}); }
    void LineTo(double x, double y) override { AddSegment('l', {x, y}); }
    void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) override {
        AddSegment('c', {x1, y1, x2, y2, x3, y3});
    }
    void Rectangle(double x, double y, double width, double height) override {
        AddSegment('r', {x, y, width, height});
    }
    // Closing twice, or before there is a segment, adds nothing, so that streams which differ in
    // this alone give the same text.
    void ClosePath() override {
        if (!m_path.text.empty() && m_path.text.back() != 'h') m_path.text += 'h';
    }
    // Kept until PaintPath takes it, since a clip belongs to the path that is painted or ended
    // next.
    void SetClipRule(bool evenOdd) override { m_clip = evenOdd ? " clip*" : " clip"; }
    // Stays set after painting. PaintPath takes an empty rule to mean that nothing is filled, so a
    // rule must have been set before Fill or FillStroke.
    void SetFillRule(bool evenOdd) override { m_fill = evenOdd ? " fill*" : " fill"; }
    void Stroke() override { PaintPath(true, ""); }
    void Fill() override { PaintPath(false, m_fill); }
    void FillStroke() override { PaintPath(true, m_fill); }
    // A path that clips is recorded though it paints nothing, with neither fill nor line state.
    // Without a clip it is dropped here, so that its segments don't join the next path.
    void EndPath() override {
        if (!m_clip.empty()) PaintPath(false, "");
        m_path = {};
    }
    void PaintShading(std::string_view name) override { Add("shading " + std::string(name), false, true); }
    void DrawInlineImage(const PDF::CObjectPtr& image) override {
        Add("image " + std::to_string(image["W"].GetInteger()), false, true);
    }
    // A form inherits the graphics state, so both paints, the line state and the text state may
    // show in what it draws.
    void DoXObject(std::string_view name) override {
        Add("object " + std::string(name), true, true);
        AddTextState();
    }
    void ShowString(std::string_view text) override {
        if (text.empty()) return;
        // Modes 0 and 4 fill without stroking and give 0 here, which leaves the line state out.
        // The other modes record it.
        Add("text " + std::string(text), GetState().textRenderingMode % 4 != 0, true);
        AddTextState();
        AddMatrix(GetState().textMatrix);
    }
    // Goes past Add, since a mark paints nothing and depends on no state. Of the properties just
    // the count is compared.
    void BeginMarkedContent(std::string_view tag, PDF::COperands properties) override {
        paintings.push_back({"mark " + std::string(tag), {static_cast<double>(properties.size())}});
    }
    void EndMarkedContent() override { paintings.push_back({"end mark", {}}); }

private:
    // The letters tell how the flat list of numbers divides: two for m and l, six for c, four for
    // r and none for h.
    void AddSegment(char kind, std::initializer_list<double> numbers) {
        m_path.text += kind;
        m_path.numbers.insert(m_path.numbers.end(), numbers);
    }
    // A path without segments paints nothing, and doesn't clip.
    void PaintPath(bool strokes, const std::string& fill) {
        // Both are emptied before the early return, so that an empty path takes its clip along
        // instead of leaving it to the next one.
        const CPainting path = std::exchange(m_path, {});
        const std::string clip = std::exchange(m_clip, {});
        if (path.text.empty()) return;
        Add("path " + path.text + fill + clip, strokes, !fill.empty());
        // Taken after Add, whose push_back may move the paintings. The coordinates thus follow the
        // state, and a filled triangle reads "path mllh fill" and then the colour space.
        std::vector<double>& numbers = paintings.back().numbers;
        numbers.insert(numbers.end(), path.numbers.begin(), path.numbers.end());
    }
    // State that the mark doesn't use is left out: a fill looks the same whatever the line width
    // is.
    void Add(std::string text, bool strokes, bool fills) {
        const PDF::CGraphicsState& state = GetState();
        paintings.push_back({std::move(text), {}});
        AddMatrix(state.ctm);
        const PDF::CRareState& rare = state.GetRare();
        Append({state.flatness, static_cast<double>(state.renderingIntent), rare.fillAlpha});
        if (fills) AddPaint(state.fill);
        if (!strokes) return;
        AddPaint(state.stroke);
        // A miter limit below 1 counts as 1, so 0 and 1 look the same.
        Append({state.lineWidth, static_cast<double>(state.lineCap), static_cast<double>(state.lineJoin),
                std::max(state.miterLimit, 1.0), rare.dash.phase});
        Append(rare.dash.array);
    }
    // A space goes in by its family name and a pattern just by being there, either may be missing.
    // The colour itself is compared by its components.
    void AddPaint(const PDF::CPaint& paint) {
        if (paint.space) paintings.back().text += " " + std::string(paint.space->GetFamilyName());
        if (paint.pattern) paintings.back().text += " pattern";
        Append(paint.color.GetComponents());
    }
    void AddTextState() {
        const PDF::CGraphicsState& state = GetState();
        paintings.back().text +=
            state.font ? " " + std::string(state.font->GetObject()["BaseFont"].GetName()) : "";
        Append({state.fontSize, state.charSpacing, state.wordSpacing, state.horizontalScaling, state.textRise,
                static_cast<double>(state.textRenderingMode)});
    }
    void AddMatrix(const BSE::CTransformMatrix& m) { Append({m.a, m.b, m.c, m.d, m.e, m.f}); }
    void Append(std::initializer_list<double> values) { Append(std::span(values)); }
    void Append(std::span<const double> values) {
        std::vector<double>& numbers = paintings.back().numbers;
        numbers.insert(numbers.end(), values.begin(), values.end());
    }

    CPainting m_path;
    std::string m_fill;
    std::string m_clip;
};
