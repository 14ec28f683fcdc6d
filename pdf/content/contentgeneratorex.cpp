#include "pdf/content/contentgeneratorex.h"

#include <utility>

namespace PDF {
namespace {

// The operators that select a device space together with a colour.
struct CDeviceOperators {
    std::string_view space;
    int components;
    std::string_view stroke;
    std::string_view fill;
};
constexpr CDeviceOperators kDevices[] = {
    {"DeviceGray", 1, "G", "g"}, {"DeviceRGB", 3, "RG", "rg"}, {"DeviceCMYK", 4, "K", "k"}};

} // namespace

CContentGeneratorEx::CContentGeneratorEx(IContentDocument& document, const CObjectPtr& resources,
                                         BSE::CByteStreamPtr output)
    : CContentGenerator(std::move(output)), m_document(document), m_resources(resources) {}

void CContentGeneratorEx::ResetStates() {
    CState unknown;
    unknown.lineWidth.reset();
    unknown.lineCap.reset();
    unknown.lineJoin.reset();
    unknown.miterLimit.reset();
    unknown.dash.reset();
    unknown.renderingIntent.reset();
    unknown.stroke = unknown.fill = {};
    unknown.charSpacing.reset();
    unknown.wordSpacing.reset();
    unknown.horizontalScaling.reset();
    unknown.leading.reset();
    unknown.textRenderingMode.reset();
    unknown.textRise.reset();
    m_current = m_written = unknown;
}

// What was set before q is written before it, so that it needn't be written again after each Q.
void CContentGeneratorEx::SaveGraphicsState() {
    UpdateGraphicsState();
    UpdateLeading();
    m_savedStates.push_back(m_written);
    CContentGenerator::SaveGraphicsState();
}

void CContentGeneratorEx::RestoreGraphicsState() {
    CContentGenerator::RestoreGraphicsState();
    if (m_savedStates.empty()) return;
    m_current = m_written = std::move(m_savedStates.back());
    m_savedStates.pop_back();
    m_isChanged = false;
}

void CContentGeneratorEx::SetDash(std::span<const double> array, double phase) {
    Set(&CState::dash, CDash{{array.begin(), array.end()}, phase});
}

void CContentGeneratorEx::SetExtGState(std::string_view name, const CObjectPtr& entries) {
    CContentGenerator::SetExtGState(name);
    const auto forget = [&]<typename T>(std::string_view key, std::optional<T> CState::*member) {
        if (entries[key]) (m_current.*member).reset(), (m_written.*member).reset();
    };
    forget("LW", &CState::lineWidth);
    forget("LC", &CState::lineCap);
    forget("LJ", &CState::lineJoin);
    forget("ML", &CState::miterLimit);
    forget("D", &CState::dash);
    forget("RI", &CState::renderingIntent);
    forget("FL", &CState::flatness);
    forget("Font", &CState::font);
}

void CContentGeneratorEx::SetColorSpace(CPaintState& paint, std::string_view name) {
    paint.space = name;
    paint.color = name == "DeviceGray"   ? CColorValue{0}
                  : name == "DeviceRGB"  ? CColorValue{0, 0, 0}
                  : name == "DeviceCMYK" ? CColorValue{0, 0, 0, 1}
                                         : CColorValue();
    paint.pattern.clear();
    m_isChanged = true;
}

void CContentGeneratorEx::SetColor(CPaintState& paint, const CColorValue& color, std::string_view pattern) {
    paint.color = color;
    paint.pattern = pattern;
    m_isChanged = true;
}

void CContentGeneratorEx::MoveTo(double x, double y) {
    if (!IsPathOpen()) UpdateGraphicsState();
    CContentGenerator::MoveTo(x, y);
}

void CContentGeneratorEx::Rectangle(double x, double y, double width, double height) {
    if (!IsPathOpen()) UpdateGraphicsState();
    CContentGenerator::Rectangle(x, y, width, height);
}

void CContentGeneratorEx::PaintShading(std::string_view name) {
    UpdateGraphicsState();
    CContentGenerator::PaintShading(name);
}

// A form starts with all of the current state, leading included.
void CContentGeneratorEx::DrawXObject(std::string_view name) {
    UpdateGraphicsState();
    UpdateLeading();
    CContentGenerator::DrawXObject(name);
}

void CContentGeneratorEx::DrawInlineImage(const CObjectPtr& dictionary, const BSE::CByteStreamPtr& data) {
    UpdateGraphicsState();
    CContentGenerator::DrawInlineImage(dictionary, data);
}

void CContentGeneratorEx::BeginText() {
    CContentGenerator::BeginText();
    m_textMove = {};
}

void CContentGeneratorEx::SetFont(std::string_view name, double size) {
    Set(&CState::font, CFontState{std::string(name), size});
}

void CContentGeneratorEx::SetTextMatrix(const BSE::CTransformMatrix& matrix) {
    m_textMove = {matrix, {}, true};
}

void CContentGeneratorEx::MoveText(double x, double y) {
    m_textMove.distance.x += x;
    m_textMove.distance.y += y;
    m_textMove.isPending = true;
}

void CContentGeneratorEx::ShowString(std::string_view text) {
    UpdateGraphicsState();
    if (UpdateTextPosition())
        ShowStringOnNextLine(text);
    else
        CContentGenerator::ShowString(text);
}

void CContentGeneratorEx::ShowTextArray(COperands elements) {
    UpdateGraphicsState();
    if (UpdateTextPosition()) MoveToNextLine();
    CContentGenerator::ShowTextArray(elements);
}

template <typename T, typename Operation>
void CContentGeneratorEx::Update(std::optional<T> CState::*member, Operation write) {
    const std::optional<T>& wanted = m_current.*member;
    if (!wanted || wanted == m_written.*member) return;
    write(*wanted);
    m_written.*member = wanted;
}

void CContentGeneratorEx::UpdateGraphicsState() {
    if (!std::exchange(m_isChanged, false)) return;
    using Base = CContentGenerator;
    Update(&CState::lineWidth, [&](double width) { Base::SetLineWidth(width); });
    Update(&CState::lineCap, [&](int cap) { Base::SetLineCap(cap); });
    Update(&CState::lineJoin, [&](int join) { Base::SetLineJoin(join); });
    Update(&CState::miterLimit, [&](double limit) { Base::SetMiterLimit(limit); });
    Update(&CState::dash, [&](const CDash& dash) { Base::SetDash(dash.array, dash.phase); });
    Update(&CState::renderingIntent,
           [&](TRenderingIntent intent) { Base::SetRenderingIntent(GetName(intent)); });
    Update(&CState::flatness, [&](double flatness) { Base::SetFlatness(flatness); });
    UpdatePaint(&CState::stroke, true);
    UpdatePaint(&CState::fill, false);
    Update(&CState::font, [&](const CFontState& font) { Base::SetFont(font.name, font.size); });
    Update(&CState::charSpacing, [&](double spacing) { Base::SetCharSpacing(spacing); });
    Update(&CState::wordSpacing, [&](double spacing) { Base::SetWordSpacing(spacing); });
    Update(&CState::horizontalScaling, [&](double fraction) { Base::SetHorizontalScaling(fraction); });
    Update(&CState::textRenderingMode, [&](int mode) { Base::SetTextRenderingMode(mode); });
    Update(&CState::textRise, [&](double rise) { Base::SetTextRise(rise); });
}

void CContentGeneratorEx::UpdatePaint(CPaintState CState::*member, bool isStroke) {
    const CPaintState& wanted = m_current.*member;
    CPaintState& written = m_written.*member;
    if (wanted == written) return;

    for (const CDeviceOperators& device : kDevices) {
        if (wanted.space != device.space || wanted.color.GetCount() != device.components) continue;
        WriteColor(wanted.color, {}, isStroke ? device.stroke : device.fill);
        written = wanted;
        return;
    }
    const bool isInitial = wanted.color.GetCount() == 0 && wanted.pattern.empty();
    if (wanted.space != written.space || isInitial)
        isStroke ? CContentGenerator::SetStrokeColorSpace(wanted.space)
                 : CContentGenerator::SetFillColorSpace(wanted.space);
    if (!isInitial) WriteColor(wanted.color, wanted.pattern, isStroke ? "SCN" : "scn");
    written = wanted;
}

// Most text says itself where each line goes. The leading only matters to who reads it.
void CContentGeneratorEx::UpdateLeading() {
    Update(&CState::leading, [&](double leading) { CContentGenerator::SetTextLeading(leading); });
}

bool CContentGeneratorEx::UpdateTextPosition() {
    if (!m_textMove.isPending) return false;
    const CTextMove move = std::exchange(m_textMove, {});
    const auto& [x, y] = move.distance;
    if (move.matrix) {
        BSE::CTransformMatrix matrix = *move.matrix;
        matrix.Translate(x, y);
        CContentGenerator::SetTextMatrix(matrix);
        return false;
    }
    if (m_current.leading != -y) {
        CContentGenerator::MoveText(x, y);
        return false;
    }
    const bool isKnown = m_written.leading == m_current.leading;
    if (isKnown && x == 0) return true;
    if (isKnown)
        CContentGenerator::MoveText(x, y);
    else
        MoveTextSettingLeading(x, y);
    m_written.leading = m_current.leading;
    return false;
}

} // namespace PDF
