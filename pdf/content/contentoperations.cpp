// What each operator does to the graphics state, and the operation that it becomes.
#include "base/errorcodes.h"
#include "base/trace.h"
#include "pdf/content/contentparser.h"
#include "pdf/core/values.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace PDF {
namespace {

using enum TOperator;

// Turns one parsed operator at a time into a change of m_state and a call such as MoveTo,
// SetLineWidth or ShowString that passes the operation on. Execute checks the operands and picks a
// handler by category; state setters mostly update m_state within the call that passes the value
// on. Hidden optional content still changes state but doesn't paint. Forms run through ParseNested
// in a parser of their own, which gets a copy of the state and hands back its budget and whether
// it painted. Questionable input is mostly reported or marked unclear, and parsing goes on.
constexpr std::string_view kTag = "PDF Content Parser";
constexpr int kDeepestForm = 30;
// Content full of q would fill the memory. What is saved beyond this can't be restored.
constexpr std::size_t kMostSavedStates = 4096;
// Readers disagree about where things are. Images there may be as large as any.
constexpr BSE::CTransformMatrix kUnclearPlace{1e30, 0, 0, 1e30, 0, 0};

} // namespace

// Expects TakeOperands to have filled m_arguments before a handler indexes it; the handlers rely
// on the kinds and number of operands and don't check them again, except ReadColor, which works on
// m_operands.
void CContentParser::Execute(const COperator& operation) {
    const TOperator type = operation.type;
    if (!TakeOperands(operation)) {
        // Without its operands a cm can't be applied, so from here on nobody can tell where things
        // are. Other operators are simply skipped and leave the state as it was.
        if (type == Opcm) m_state.ctm = kUnclearPlace;
        return;
    }
    // Accumulates: one unclear operation marks the content, and later clear ones don't take that
    // back.
    m_isUnclear |= IsUnclear(operation);
    if (!CheckPlace(operation)) return;
    switch (operation.category) {
    case TOperatorCategory::GeneralState:
    case TOperatorCategory::SpecialState:
        ExecuteState(type);
        break;
    case TOperatorCategory::PathConstruction:
        ExecutePath(type);
        break;
    case TOperatorCategory::PathPainting:
        ExecutePainting(type);
        break;
    case TOperatorCategory::Clipping:
        m_isClipOpen = true;
        SetClipRule(type == OpWStar);
        Clip();
        break;
    case TOperatorCategory::TextObject:
        m_isInText = type == OpBT;
        if (!m_isInText) {
            EndText();
            break;
        }
        // Both matrices start from the identity in each text object, before BeginText is told, so
        // nothing carries over from the previous one.
        m_state.textMatrix = m_state.textLineMatrix = {};
        m_isTextUnclear = false;
        BeginText();
        break;
    case TOperatorCategory::TextState:
        ExecuteTextState(type);
        break;
    case TOperatorCategory::TextPositioning:
    case TOperatorCategory::TextShowing:
        ExecuteText(type);
        break;
    case TOperatorCategory::Type3:
        if (type == Opd0)
            SetCharWidth(Number(0), Number(1));
        else
            SetCacheDevice(Number(0), Number(1), {Number(2), Number(3), Number(4), Number(5)});
        break;
    case TOperatorCategory::Color:
        ExecuteColor(operation);
        break;
    case TOperatorCategory::Shading:
        // Hidden shadings must not set m_hasPainted, which ParseNested reads to learn whether a
        // form has left a mark.
        if (!IsVisible()) break;
        m_hasPainted = true;
        PaintShading(m_arguments[0].text);
        break;
    case TOperatorCategory::XObject:
        if (IsVisible()) DoXObject(m_arguments[0].text);
        break;
    case TOperatorCategory::InlineImage:
        ReadInlineImage();
        break;
    case TOperatorCategory::MarkedContent:
        ExecuteMarkedContent(type);
        break;
    case TOperatorCategory::Compatibility:
        // An EX without its BX leaves the depth at 0, so that a later BX still counts as the first
        // level.
        m_compatibilityDepth = std::max(0, m_compatibilityDepth + (type == OpBX ? 1 : -1));
        break;
    }
}

// Whether readers disagree about operands that are of the right kinds.
bool CContentParser::IsUnclear(const COperator& operation) const {
    // A whole number from 0 to highest. 1.5 is unclear although Choice accepts it and cuts it down
    // to 1.
    const auto isOneUpTo = [this](int highest) {
        return Number(0) >= 0 && Number(0) <= highest && Number(0) == std::trunc(Number(0));
    };
    switch (operation.type) {
    case Opw:
        return Number(0) < 0;
    case OpJ:
    case Opj:
        return !isOneUpTo(2);
    case OpTr:
        return !isOneUpTo(7);
    case Opd:
        // The arguments are the bracket, the elements, the closing bracket and the phase. For [3
        // 2] 0 d that makes 5, and subspan(1, 2) picks out the 3 and the 2.
        return !std::ranges::all_of(m_arguments.subspan(1, m_arguments.size() - 3), &COperand::IsNumber);
    case OpTJ:
        // As for d but with no phase behind the array, so only the two brackets are taken off.
        return !std::ranges::all_of(m_arguments.subspan(1, m_arguments.size() - 2), [](const COperand& item) {
            return item.IsNumber() || item.type == TTokenType::String;
        });
    case Opm:
    case Opl:
    case OpTz:
    case OpRG:
    case Oprg:
    case OpK:
    case Opk:
        return m_operands.size() > m_arguments.size(); // one reader skips them behind anything left over
    default:
        return false;
    }
}

BSE::CTransformMatrix CContentParser::Matrix() const {
    return {Number(0), Number(1), Number(2), Number(3), Number(4), Number(5)};
}

// An operand that selects one of a few ways. Nothing when there is no such way.
std::optional<int> CContentParser::Choice(int highest) {
    const double value = Number(0);
    // The range is checked before the cast, since converting a double that doesn't fit an int is
    // undefined. With a highest of 2, 2.7 becomes 2, while 3 and -0.5 are reported and the caller
    // keeps its former setting.
    if (value >= 0 && value < highest + 1) return static_cast<int>(value);
    ReportValue(PDF_E_OPNDVALUE, value);
    return std::nullopt;
}

// Reports a value outside the range but still goes on with the nearest bound: a line width of -3
// becomes 0, a flatness of 150 becomes 100.
double CContentParser::Within(double lowest, double highest) {
    const double value = Number(0);
    if (value < lowest || value > highest) ReportValue(PDF_E_OPNDVALUE, value);
    return std::clamp(value, lowest, highest);
}

void CContentParser::ExecuteState(TOperator type) {
    constexpr double unlimited = std::numeric_limits<double>::infinity();
    switch (type) {
    case Opq:
        Save();
        break;
    case OpQ:
        Restore();
        break;
    case Opcm:
        // The tracked matrix changes first, so that ConcatMatrix already finds the new one in
        // m_state.
        m_state.ctm.Concat(Matrix());
        ConcatMatrix(Matrix());
        break;
    case Opw:
        SetLineWidth(m_state.lineWidth = Within(0, unlimited));
        break;
    case OpJ:
        if (const auto cap = Choice(2)) SetLineCap(m_state.lineCap = *cap);
        break;
    case Opj:
        if (const auto join = Choice(2)) SetLineJoin(m_state.lineJoin = *join);
        break;
    case OpM:
        SetMiterLimit(m_state.miterLimit = Within(0, unlimited));
        break;
    case Opd: {
        std::vector<double> array;
        // Elements that aren't numbers are dropped here; IsUnclear has already marked the content
        // for them.
        for (const COperand& element : m_arguments.subspan(1, m_arguments.size() - 3))
            if (element.IsNumber()) array.push_back(element.real);
        ChangeDash(std::move(array), m_arguments.back().real);
        break;
    }
    case Opri:
        m_state.renderingIntent = FindRenderingIntent(m_arguments[0].text);
        SetRenderingIntent(m_arguments[0].text);
        break;
    case Opi:
        SetFlatness(m_state.flatness = Within(0, 100));
        break;
    default:
        // What remains in these two categories is gs, with the name of a resource as its operand.
        ChangeExtGState(m_arguments[0].text);
        break;
    }
}

// Each q either pushes a state or is counted in m_skippedSaves. Restore depends on that count to
// pair every Q with its own q.
void CContentParser::Save() {
    if (m_savedStates.GetDepth() == kMostSavedStates) {
        ++m_skippedSaves;
        return;
    }
    // Equality reports the moment the usual depth is reached, not each level beyond it. The state
    // is saved all the same.
    if (m_savedStates.GetDepth() == CGraphicsStateStack::kUsualDepth) ReportOperator(PDF_E_GSSTACK);
    m_savedStates.Push(m_state);
    SaveGraphicsState();
}

void CContentParser::Restore() {
    // Skipped saves are the innermost ones, so they must be used up before anything is popped.
    // With 4098 nested q, the first two Q only lower the count and the third pops the state saved
    // last.
    if (m_skippedSaves == 0 && m_savedStates.Pop(m_state)) return RestoreGraphicsState();
    if (m_skippedSaves > 0) --m_skippedSaves;
    ReportMistake(PDF_E_GSSTACK); // where nothing was saved, some readers go back to before the page began
    // The state that belongs here is lost. The place stays unclear until a later Q pops a saved
    // state, or a further cm is added to this matrix.
    m_state.ctm = kUnclearPlace;
}

void CContentParser::ChangeDash(std::vector<double> array, double phase) {
    // The array has been moved into the state, so SetDash must be given the stored one; the
    // parameter no longer holds the lengths.
    const CDash& dash = m_state.EditRare().dash = {std::move(array), phase};
    SetDash(dash.array, dash.phase);
}

// ISO 32000-1, table 58.
void CContentParser::ChangeExtGState(std::string_view name) {
    const CObjectPtr entries = m_context->resources.GetExtGState(name);
    if (!entries.IsDictionary()) ReportName(PDF_E_UNKGS, name);
    // A few bytes of content have all this read again, and a file can make it long.
    constexpr int usualSize = 64;
    // The dash array is counted too, as it's the one entry here whose length is copied element by
    // element.
    const int size = entries.GetSize() + entries["D"][0].GetSize();
    // Up to 64 entries and lengths are free; from 65 on the whole size is charged. If the budget
    // refuses, neither the entries nor the name take effect.
    if (size > usualSize && !m_document.GetContentBudget().Take(static_cast<std::uint64_t>(size))) {
        m_budget.isExceeded = true;
        return;
    }
    // The entries are applied one by one first, so that m_state is complete when SetExtGState
    // passes on the name.
    for (const auto& [key, value] : Entries(entries)) ChangeExtGStateEntry(key, value);
    SetExtGState(name);
}

void CContentParser::ChangeExtGStateEntry(std::string_view key, const CObjectPtr& value) {
    if (key == "LW") {
        SetLineWidth(m_state.lineWidth = value.GetReal());
    } else if (key == "LC") {
        SetLineCap(m_state.lineCap = value.GetInteger());
    } else if (key == "LJ") {
        SetLineJoin(m_state.lineJoin = value.GetInteger());
    } else if (key == "ML") {
        SetMiterLimit(m_state.miterLimit = value.GetReal());
    } else if (key == "D") {
        // The value is an array of its own, holding the dash array and then the phase. If the
        // first isn't an array the old dash stays.
        if (!value[0].IsArray()) return;
        std::vector<double> array;
        for (const CObjectPtr& length : Elements(value[0])) array.push_back(length.GetReal());
        ChangeDash(std::move(array), value[1].GetReal());
    } else if (key == "RI") {
        m_state.renderingIntent = FindRenderingIntent(value.GetName());
        SetRenderingIntent(value.GetName());
    } else if (key == "FL") {
        SetFlatness(m_state.flatness = value.GetReal());
    } else if (key == "Font") {
        CFont* font = FindFont(value[0]);
        // An unusable font leaves the current one in place, unlike Tf, which changes to the
        // fallback.
        if (font && !font->IsCIDFont()) ChangeFont(font, value[1].GetReal());
    } else {
        m_state.EditRare().Apply(key, value);
    }
}

void CContentParser::ExecutePath(TOperator type) {
    // Needed by v, whose first control point is the current point; the assignment below overwrites
    // it.
    const BSE::CPoint start = m_currentPoint;
    if (type == Oph) {
        m_currentPoint = m_pathStart;
        ClosePath();
        return;
    }
    // The new current point is the last pair of operands: for c with its six, numbers 4 and 5. A
    // rectangle ends where it began, at its first pair.
    const std::size_t last = type == Opre ? 0 : m_arguments.size() - 2;
    m_currentPoint = {Number(last), Number(last + 1)};
    switch (type) {
    case Opm:
        m_pathStart = m_currentPoint;
        MoveTo(Number(0), Number(1));
        break;
    case Opl:
        LineTo(Number(0), Number(1));
        break;
    case Opc:
        CurveTo(Number(0), Number(1), Number(2), Number(3), Number(4), Number(5));
        break;
    case Opv:
        // v leaves out the first control point, which is the point the curve starts from.
        CurveTo(start.x, start.y, Number(0), Number(1), Number(2), Number(3));
        break;
    case Opy:
        // y leaves out the second control point, which is the end point, so the last pair is
        // passed twice.
        CurveTo(Number(0), Number(1), Number(2), Number(3), Number(2), Number(3));
        break;
    default:
        m_pathStart = m_currentPoint;
        Rectangle(Number(0), Number(1), Number(2), Number(3));
        break;
    }
}

// Ends the current path whatever the operator. The two flags below are computed for n as well but
// mean nothing there, since it returns before they are used.
void CContentParser::ExecutePainting(TOperator type) {
    m_isPathOpen = m_isClipOpen = false;
    const bool strokes = type != Opf && type != OpF && type != OpfStar;
    const bool fills = type != OpS && type != Ops;
    // Closing adds to the path, so it has to come before the painting, and it happens for hidden
    // content too.
    if (type == Ops || type == Opb || type == OpbStar) ClosePath();
    if (type == Opn) {
        EndPath();
        return;
    }
    if (fills) SetFillRule(type == OpfStar || type == OpBStar || type == OpbStar);
    // A hidden path is ended like one with n: it must not stay open and run into the next one.
    if (!IsVisible()) {
        EndPath();
        return;
    }
    m_hasPainted = true;
    if (strokes && fills)
        FillStroke();
    else if (strokes)
        Stroke();
    else
        Fill();
}

void CContentParser::ExecuteTextState(TOperator type) {
    switch (type) {
    case OpTc:
        SetCharSpacing(m_state.charSpacing = Number(0));
        break;
    case OpTw:
        SetWordSpacing(m_state.wordSpacing = Number(0));
        break;
    case OpTz:
        // The operand is a percentage, the state keeps a fraction: 50 Tz gives 0.5.
        SetHorizontalScaling(m_state.horizontalScaling = Number(0) / 100);
        break;
    case OpTL:
        SetTextLeading(m_state.leading = Number(0));
        break;
    case OpTf: {
        CFont* font = FindFont(m_context->resources.GetFont(m_arguments[0].text));
        // Text needs some font to be measured with, so an unknown font, or a CIDFont used
        // directly, is replaced by the fallback in m_state. SetFont below still gets the name from
        // the content.
        ChangeFont(font && !font->IsCIDFont() ? font : m_document.GetFonts().GetFallback(), Number(1));
        SetFont(m_arguments[0].text, Number(1));
        break;
    }
    case OpTr:
        if (const auto mode = Choice(7)) SetTextRenderingMode(m_state.textRenderingMode = *mode);
        break;
    default:
        SetTextRise(m_state.textRise = Number(0));
        break;
    }
}

void CContentParser::ChangeFont(CFont* font, double size) {
    m_state.font = font;
    m_state.fontSize = size;
}

void CContentParser::ExecuteText(TOperator type) {
    switch (type) {
    case OpTD:
        // TD sets the leading to the negated vertical move, so 0 -14 TD gives 14, and then moves
        // as Td does.
        SetTextLeading(m_state.leading = -Number(1));
        [[fallthrough]];
    case OpTd:
        m_state.MoveTextLine(Number(0), Number(1));
        MoveText(Number(0), Number(1));
        return;
    case OpTm:
        m_state.textMatrix = m_state.textLineMatrix = Matrix();
        SetTextMatrix(Matrix());
        return;
    case OpDoubleQuote:
        // The operands are word spacing, character spacing and string. Both spacings stay in force
        // afterwards, and from here on it's the same as the single quote.
        SetWordSpacing(m_state.wordSpacing = Number(0));
        SetCharSpacing(m_state.charSpacing = Number(1));
        [[fallthrough]];
    case OpQuote:
    case OpTStar:
        // Moves down by the leading: with 14 the next line starts at 0, -14 from the start of this
        // one.
        m_state.MoveTextLine(0, -m_state.leading);
        MoveToNextLine();
        break;
    default:
        break;
    }
    // The line has moved by now, also for hidden text; T* has nothing to show.
    if (type == OpTStar || !IsVisible()) return;
    m_hasPainted = true;
    if (type == OpTJ) {
        const COperands elements = m_arguments.subspan(1, m_arguments.size() - 2);
        ShowTextArray(elements);
        // The text is announced as a whole first, then taken apart string by string. Only the
        // second step moves m_state along.
        ShowElements(elements);
    } else if (!m_arguments.back().text.empty()) {
        ShowText(m_arguments.back().text);
        ShowElements(m_arguments.last(1));
    }
}

// Formulas carry their source as text far beyond the page, invisible or next to nothing in size.
bool CContentParser::IsNextTextUnclear() const {
    constexpr int invisible = 3;
    constexpr double smallest = 0.001;
    const auto& [a, b, c, d, e, f] = m_state.textMatrix;
    const double size =
        std::abs(m_state.fontSize) * std::max({std::abs(a), std::abs(b), std::abs(c), std::abs(d)});
    const bool isFar = std::max({size, std::abs(e), std::abs(f)}) > kLargestNumber;
    // Text of 0.001 or less is never unclear: size 12 under a matrix scaled by 0.00005 comes to
    // 0.0006. Larger text is, if m_isTextUnclear is set or if it's far out and not in the
    // invisible mode.
    return size > smallest && (m_isTextUnclear || (isFar && m_state.textRenderingMode != invisible));
}

// Both calls for an element are made before m_state moves past it, so AdjustText and ShowString
// find the text matrix at which the element starts.
void CContentParser::ShowElements(COperands elements) {
    for (const COperand& element : elements) {
        if (element.IsNumber()) {
            AdjustText(element.real);
            m_state.AdjustText(element.real);
        } else if (element.type == TTokenType::String && !element.text.empty()) {
            m_isUnclear |= IsNextTextUnclear();
            ShowString(element.text);
            m_state.AdvanceText(element.text);
        }
    }
}

void CContentParser::ExecuteColor(const COperator& operation) {
    const TOperator type = operation.type;
    switch (type) {
    case OpCS:
        ChangeColorSpace(true, m_arguments[0].text);
        break;
    case Opcs:
        ChangeColorSpace(false, m_arguments[0].text);
        break;
    case OpSC:
    case OpSCN:
    case Opsc:
    case Opscn:
        ReadColor(operation);
        break;
    default:
        ChangeDeviceColor(type == OpG || type == OpRG || type == OpK);
        break;
    }
}

void CContentParser::ChangeDeviceColor(bool isStroke) {
    CColorValue color;
    for (const COperand& operand : m_arguments) color.Add(operand.real);
    // The number of operands tells the space: one for g, three for rg, and otherwise the four of
    // k.
    const TColorSpaceFamily space = color.GetCount() == 1   ? TColorSpaceFamily::DeviceGray
                                    : color.GetCount() == 3 ? TColorSpaceFamily::DeviceRGB
                                                            : TColorSpaceFamily::DeviceCMYK;
    // The space must come first, since changing it resets the colour to the initial one.
    ChangeColorSpace(isStroke, GetName(space));
    ChangeColor(isStroke, color, {});
}

// SC and SCN alike: writers use one for the other.
void CContentParser::ReadColor(const COperator& operation) {
    const bool isStroke = operation.type == OpSC || operation.type == OpSCN;
    // Takes all operands, since their number depends on the colour space and not on the operator.
    COperands components = m_operands;
    std::string_view pattern;
    if (!components.empty() && components.back().type == TTokenType::Name) {
        pattern = components.back().text;
        components = components.first(components.size() - 1);
        m_isUnclear |= operation.type == OpSC || operation.type == Opsc;
    }
    const CColorSpace* space = (isStroke ? m_state.stroke : m_state.fill).space;
    if (space) {
        const bool takesPattern = space->GetFamily() == TColorSpaceFamily::Pattern;
        // A pattern space is measured by its base: over DeviceRGB it takes three components before
        // the name, and without a base none.
        const CColorSpace* const mixed = takesPattern ? space->GetBaseColorSpace() : space;
        const auto count = static_cast<std::size_t>(mixed ? mixed->GetNComponents() : 0);
        // The second part is true for a pattern space without a pattern name and for any other
        // space with one.
        m_isUnclear |= components.size() > count || takesPattern == pattern.empty();
        // In DeviceRGB, 1 0 sc is a mistake and leaves the colour as it was, while 1 0 0 0 sc is
        // only unclear and passes on all four numbers.
        if (pattern.empty() && (components.size() < count || takesPattern))
            return ReportMistake(PDF_E_OPERANDS);
    }
    CColorValue color;
    for (const COperand& component : components) {
        if (!component.IsNumber()) return ReportMistake(PDF_E_OPERANDS);
        color.Add(component.real);
    }
    ChangeColor(isStroke, color, pattern);
}

// Looks for names beginning with Device in the cache first, for others in the resources, and falls
// back to the cache for what isn't found there. An unknown space is reported and becomes null,
// which makes ReadColor skip its check of the component count.
void CContentParser::ChangeColorSpace(bool isStroke, std::string_view name) {
    CColorSpaceCache& cache = m_document.GetColorSpaces();
    const CColorSpace* space = name.starts_with("Device") ? cache.GetDevice(name) : nullptr;
    if (!space) space = FindColorSpace(m_context->resources.GetColorSpace(name));
    if (!space) {
        m_isUnclear |= name != "Pattern"; // short names are for inline images alone
        space = cache.GetDevice(name);
    }
    if (!space) ReportName(PDF_E_UNKCOLORSPACE, name);
    CPaint& paint = isStroke ? m_state.stroke : m_state.fill;
    paint.space = space;
    paint.spaceName = name;
    // Colour and pattern belong to the old space and would not fit the new one, so both are
    // replaced along with it.
    paint.color = space ? space->GetInitialColor() : CColorValue();
    paint.pattern.Reset();
    isStroke ? SetStrokeColorSpace(name) : SetFillColorSpace(name);
}

void CContentParser::ChangeColor(bool isStroke, const CColorValue& color, std::string_view pattern) {
    CPaint& paint = isStroke ? m_state.stroke : m_state.fill;
    paint.color = color;
    paint.pattern = pattern.empty() ? CObjectPtr() : m_context->resources.GetPattern(pattern);
    // A pattern that isn't in the resources is reported, yet its name is still passed on with the
    // colour.
    if (!pattern.empty() && !paint.pattern) ReportName(PDF_E_UNKPAT, pattern);
    isStroke ? SetStrokeColor(color, pattern) : SetFillColor(color, pattern);
}

void CContentParser::ExecuteMarkedContent(TOperator type) {
    switch (type) {
    case OpBMC:
    case OpBDC:
        EnterMarkedContent(m_arguments[0].text, m_arguments.subspan(1));
        break;
    case OpMP:
    case OpDP:
        MarkPoint(m_arguments[0].text, m_arguments.subspan(1));
        break;
    default:
        LeaveMarkedContent();
        break;
    }
}

// ISO 32000-1, 8.11.3.2: only properties from the resources can name a layer.
void CContentParser::EnterMarkedContent(std::string_view tag, COperands properties) {
    bool isVisible = IsVisible();
    if (!m_ignoresOptionalContent && tag == "OC" && properties.size() == 1) {
        const CObjectPtr membership = m_context->resources.GetProperties(properties[0].text);
        // Content inside a hidden section stays hidden whatever its own layer says. Properties
        // that can't be found hide nothing.
        isVisible = isVisible && (!membership || m_document.IsOCVisible(membership));
    }
    // Pushed for every tag, not only OC, because EMC doesn't say which section it ends.
    m_visibility.push_back(isVisible);
    BeginMarkedContent(tag, properties);
}

void CContentParser::LeaveMarkedContent() {
    // The lowest entry is the visibility outside all sections and must stay. An EMC too many marks
    // the content as unbalanced instead, and is still passed on.
    if (m_visibility.size() > 1) {
        m_visibility.pop_back();
    } else {
        m_isBalanced = false;
        BSE::Trace(BSE::TraceSeverity::Error, kTag, "Marked content stack underflow.");
    }
    EndMarkedContent();
}

void CContentParser::DoXObject(std::string_view name) {
    const CObjectPtr object = m_context->resources.GetXObject(name);
    if (!object.IsDictionary()) {
        ReportName(PDF_E_UNKXOBJ, name);
        return;
    }
    const CObjectPtr membership = object["OC"];
    if (!m_ignoresOptionalContent && membership && !m_document.IsOCVisible(membership)) return;
    const CObjectPtr subtype = object["Subtype"];
    // Without a usable subtype the entries decide: BBox makes it a form, Width an image. With
    // neither it's ignored without a report.
    const bool isKnown = subtype.IsName("Form") || subtype.IsName("Image");
    if (subtype.IsName("Form") || (!isKnown && object["BBox"])) {
        DoForm(name, object);
    } else if (subtype.IsName("Image") || (!isKnown && object["Width"])) {
        if (!object.IsStream()) return ReportName(PDF_E_EMPTYXOBJ, name);
        m_hasPainted = true;
        DoImage(name, object);
    }
}

// Whether a form draws itself.
bool CContentParser::IsDrawing(const CObjectPtr& form) const {
    // Compares the objects themselves all the way out, so it also finds a form that draws itself
    // through others.
    for (const CFormChain* chain = m_forms; chain; chain = chain->outer)
        if (chain->form == form.Get()) return true;
    return false;
}

void CContentParser::DoForm(std::string_view name, const CObjectPtr& form) {
    // The form works on a copy, so nothing it sets reaches the content behind the Do. Its own
    // matrix is applied on top of the current one.
    CGraphicsState state = m_state;
    state.ctm.Concat(CMatrix(form["Matrix"]));
    ParseNested(name, form, m_box, std::move(state));
}

// Runs the content of an object in a new parser that starts from the given state. defaultBox
// stands in when the object has no BBox of four numbers.
void CContentParser::ParseNested(std::string_view name, const CObjectPtr& object,
                                 const BSE::CRect& defaultBox, CGraphicsState state) {
    const bool isTooDeep = m_forms && m_forms->depth >= kDeepestForm; // as forms never nest in earnest
    // Too deep a nesting counts as an exceeded budget, whereas a form that draws itself is only
    // reported and left out.
    m_budget.isExceeded |= isTooDeep;
    const BSE::CByteStreamPtr content =
        isTooDeep || IsDrawing(object) ? BSE::CByteStreamPtr() : object.GetDecodedStream();
    if (!content.IsValid()) {
        ReportName(PDF_E_EMPTYXOBJ, name);
        return;
    }
    const CObjectPtr own = object["Resources"];
    const CObjectPtr box = object["BBox"];
    const auto parser = CreateParser(content, box.GetSize() == 4 ? CRect(box) : defaultBox);
    // A form without resources of its own uses those of the content that draws it.
    const auto context = CreateParserContext(own ? own : m_context->resources.GetObject(), *m_context);
    context->state = std::move(state);

    // Lives on the stack and points to the outer links, so it's only valid while this call runs.
    // The outermost form has depth 1.
    const CFormChain chain{object.Get(), m_forms, m_forms ? m_forms->depth + 1 : 1};
    parser->m_forms = &chain;
    parser->m_ignoresOptionalContent = m_ignoresOptionalContent;
    // The budget goes in and comes back below, so that nested forms use up one common budget and
    // can't each start afresh.
    parser->m_budget = m_budget;
    parser->Parse(*context);
    m_budget = parser->m_budget;
    // Painting in a form counts as painting in the content around it. If nothing was painted, only
    // a form whose data is empty is reported.
    if (parser->m_hasPainted)
        m_hasPainted = true;
    else if (parser->m_data->GetBuffer().empty())
        ReportName(PDF_E_EMPTYXOBJ, name);
}

CFont* CContentParser::FindFont(const CObjectPtr& dictionary) {
    return m_document.GetFonts().Get(dictionary);
}

const CColorSpace* CContentParser::FindColorSpace(const CObjectPtr& object) {
    return m_document.GetColorSpaces().Get(object);
}

std::unique_ptr<CContentParser> CContentParser::CreateParser(BSE::CByteStreamPtr content,
                                                             const BSE::CRect& box) {
    return std::make_unique<CContentParser>(m_document, std::move(content), box, m_rotation);
}

// The outer context isn't used here, and ParseNested sets the state of the new one afterwards.
std::unique_ptr<CParserContext> CContentParser::CreateParserContext(const CObjectPtr& resources,
                                                                    const CParserContext&) {
    return std::make_unique<CParserContext>(m_document, resources);
}

} // namespace PDF
