// A document and a parser for tests: the parser writes down what it is told to do.
#pragma once

#include "base/errorcodes.h"
#include "pdf/content/contentparser.h"
#include "pdf/core/generator.h"
#include "pdf/core/parser.h"
#include "pdf/core/streamobject.h"
#include "tests/errorrecorder.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// A document without a file behind it. Records the codes of everything that is reported.
class CTestDocument final : public PDF::IContentDocument {
    // Must stay the first member: codes refers into it and m_file takes its address, and members
    // are initialized in the order of their declaration. It is also destroyed last, after the file
    // that reports to it.
    CErrorRecorder m_errors;

public:
    [[nodiscard]] PDF::CFile& GetFile() override { return m_file; }
    [[nodiscard]] const PDF::CVersion& GetVersion() override { return version; }
    [[nodiscard]] PDF::CFontCache& GetFonts() override { return m_fonts; }
    [[nodiscard]] PDF::CColorSpaceCache& GetColorSpaces() override { return m_colorSpaces; }
    // Tests hide content with a plain Hidden entry in the membership dictionary, without any real
    // optional content groups.
    [[nodiscard]] bool IsOCVisible(const PDF::CObjectPtr& membership) override {
        return !membership["Hidden"].GetBoolean();
    }
    [[nodiscard]] common::Budget& GetContentBudget() override { return contentBudget; }
    // One count from 0 for fonts and XObjects alike, so a number is handed out once in a document,
    // whichever resources ask.
    [[nodiscard]] std::uint32_t TakeResourceNumber() override { return m_resourceNumber++; }

    // The recorder's own list and not a copy, so tests can read and clear it between steps.
    std::vector<std::uint32_t>& codes = m_errors.codes;
    PDF::CVersion version;
    // 2^40 is far more than a short test stream needs. A test of the limit can put a smaller
    // budget here before it parses.
    common::Budget contentBudget{std::uint64_t{1} << 40};

private:
    PDF::CFile m_file{&m_errors};
    PDF::CFontCache m_fonts;
    PDF::CColorSpaceCache m_colorSpaces;
    std::uint32_t m_resourceNumber = 0;
};

// Writes one line an operation: its name and what it was given.
class CRecorder final : public PDF::CContentParser {
public:
    CRecorder(CTestDocument& document, std::string_view content)
        : CContentParser(document, MakeStream(content), {0, 0, 100, 100}, 0) {}

    static BSE::CByteStreamPtr MakeStream(std::string_view bytes) {
        return BSE::MakeObject<BSE::CMemoryStream>(
            std::span(reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
    }

    using CContentParser::CheckNumbers;
    // What tests compare. Each logged operation ends in a line break, the last one too.
    std::string log;
    // The log has just the word "image" for an inline image, the objects are kept here in the same
    // order.
    std::vector<PDF::CObjectPtr> images;
    // A copy of the state at the last logged operation, which can still be read when parsing is
    // over. A change shows here once something is logged after it, so tests let an operator such
    // as BT follow.
    PDF::CGraphicsState lastState;

protected:
    // Numbers of any type are converted to double and written after the name, each behind a space.
    // Without numbers the line is the name alone.
    template <typename... Numbers>
    void Log(std::string_view name, Numbers... numbers) {
        log += name;
        ((log += " " + PDF::Format("%f", static_cast<double>(numbers))), ...);
        log += "\n";
        lastState = GetState();
    }
    // The space is written even when the text is empty, so an empty string gives "show " with a
    // space at the end.
    void LogText(std::string_view name, std::string_view text) {
        log += std::string(name) + " " + std::string(text) + "\n";
        lastState = GetState();
    }
    std::unique_ptr<CContentParser> CreateParser(BSE::CByteStreamPtr content,
                                                 const BSE::CRect& box) override {
        // Logged before the parser is made, so the box of a form stands ahead of whatever its
        // content causes.
        Log("form", box.x1, box.y1, box.x2, box.y2);
        return CContentParser::CreateParser(std::move(content), box);
    }
    void SaveGraphicsState() override { Log("q"); }
    void RestoreGraphicsState() override { Log("Q"); }
    void SetLineWidth(double width) override { Log("width", width); }
    void SetLineCap(int cap) override { Log("cap", cap); }
    void SetFlatness(double value) override { Log("flatness", value); }
    // The array goes in by its length, not its values: [3 2] with phase 1 logs the numbers 2 and
    // 1.
    void SetDash(std::span<const double> array, double phase) override { Log("dash", array.size(), phase); }
    void MoveTo(double x, double y) override { Log("move", x, y); }
    void LineTo(double x, double y) override { Log("line", x, y); }
    void CurveTo(double a, double b, double c, double d, double e, double f) override {
        Log("curve", a, b, c, d, e, f);
    }
    void Rectangle(double x, double y, double w, double h) override { Log("rectangle", x, y, w, h); }
    void ClosePath() override { Log("close"); }
    // The rule gets a line of its own, apart from the fill or clip that uses it.
    void SetFillRule(bool evenOdd) override { Log(evenOdd ? "even-odd" : "non-zero"); }
    void Clip() override { Log("clip"); }
    void Stroke() override { Log("stroke"); }
    void Fill() override { Log("fill"); }
    void FillStroke() override { Log("fillstroke"); }
    void EndPath() override { Log("end"); }
    void PaintShading(std::string_view name) override { LogText("shading", name); }
    void DrawInlineImage(const PDF::CObjectPtr& image) override {
        images.push_back(image);
        Log("image");
    }
    void SetFillColor(const PDF::CColorValue& color, std::string_view pattern) override {
        // The name of the pattern comes first. Without one the text begins with the space of the
        // first component, so two spaces follow "color" in the log.
        std::string text(pattern);
        for (const double component : color.GetComponents()) text += PDF::Format(" %f", component);
        LogText("color", text);
    }
    void BeginText() override { Log("begin"); }
    void ResumeText() override { Log("resume"); }
    void EndText() override { Log("endtext"); }
    void MoveText(double x, double y) override { Log("next", x, y); }
    void MoveToNextLine() override { Log("next line"); }
    void ShowString(std::string_view text) override { LogText("show", text); }
    void AdjustText(double amount) override { Log("adjust", amount); }
    void BeginMarkedContent(std::string_view tag, PDF::COperands properties) override {
        LogText("mark", std::string(tag) + " " + std::to_string(properties.size()));
    }
};

// Resources from their text.
inline PDF::CObjectPtr ParseResources(std::string_view text) {
    PDF::CParser parser(nullptr, BSE::MakeObject<BSE::CBufferedInputStream>(CRecorder::MakeStream(text)));
    // ParseObject goes on from the token that the scanner has read, so the first one has to be
    // fetched beforehand.
    parser.GetScanner().GetToken();
    return parser.ParseObject();
}
