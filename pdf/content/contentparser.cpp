#include "pdf/content/contentparser.h"

#include "base/errorcodes.h"
#include "pdf/content/inlineimage.h"
#include "pdf/core/error.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace PDF {
namespace {

using enum TTokenType;

// Larger content isn't written by anybody; compressed to a thousandth, it would fill the memory.
constexpr std::size_t kMostData = std::size_t{1} << 30;
// An operator with more operands is dropped.
constexpr std::size_t kMostOperands = std::size_t{1} << 20;
// Content full of q would fill the memory. What is saved beyond this is restored to no effect.
constexpr std::size_t kMostSavedStates = 4096;
// What forms within forms may come to, counted once for every time that one is drawn. Their number can double
// on every level.
constexpr std::size_t kMostFormData = std::size_t{1} << 30;
constexpr std::size_t kFormCost = 4096;
// For all inline images together; each may ask for far more than it holds.
constexpr std::size_t kMostImageData = std::size_t{1} << 28;
// Damaged content can hold millions of mistakes, and a report costs more than an operator.
constexpr int kMostReports = 1000;

bool StartsOperand(TTokenType type) {
    return type <= DictionaryEnd;
}

// Writers have left text operators in the arrays of TJ. Any other operator means that a bracket was never
// closed, and must not take the rest of the content with it.
bool CanStrayIntoArray(const COperator& operation) {
    return operation.category >= TOperatorCategory::TextState &&
           operation.category <= TOperatorCategory::TextShowing;
}

std::uint32_t GetTypeError(char wanted) {
    switch (wanted) {
    case 'N':
        return PDF_E_OPNDNAME;
    case 'S':
        return PDF_E_OPNDSTRING;
    case 'A':
        return PDF_E_OPNDARRAY;
    case 'P':
        return PDF_E_OPNDDICT;
    default:
        return PDF_E_OPERANDS;
    }
}

bool IsWanted(char wanted, const COperand& operand) {
    switch (wanted) {
    case 'n':
        return operand.IsNumber();
    case 'N':
        return operand.type == Name;
    case 'S':
        return operand.type == String;
    case 'A':
        return operand.type == ArrayEnd;
    default:
        return operand.type == Name || operand.type == DictionaryEnd;
    }
}

} // namespace

CParserContext::CParserContext(IContentDocument& document, CObjectPtr dictionary)
    : resources(std::move(dictionary)),
      state(document.GetColorSpaces().GetDevice(TColorSpaceFamily::DeviceGray)) {}

CContentParser::CContentParser(IContentDocument& document, BSE::CByteStreamPtr content, const BSE::CRect& box,
                               int rotation)
    : BSE::CBasicErrorContext(&document.GetFile()), m_document(document), m_content(std::move(content)),
      m_data(BSE::MakeObject<BSE::CBufferStream>()), m_box(box), m_rotation(rotation),
      m_largestNumber(std::numeric_limits<double>::infinity()), m_budget{kMostFormData, kMostImageData,
                                                                         kMostReports} {}

CContentParser::~CContentParser() = default;

void CContentParser::ClampNumbers() {
    m_largestNumber = m_document.GetVersion().GetPart() == 1 ? 32767 : 2147483647;
}

bool CContentParser::Parse(CParserContext& context) {
    if (!ReadData()) return false;
    m_context = &context;
    m_state = context.state;
    m_scanner.SetData(m_data->GetBuffer());
    while (const COperator* operation = ReadOperator()) {
        Execute(*operation);
        DropOperands();
    }
    if (m_isPathOpen) {
        ReportOperator(PDF_I_UNUSEDPATH);
        EndPath();
    }
    if (m_isInText) {
        ReportOperator(PDF_E_ENDTEXT);
        EndText();
    }
    m_context = nullptr;
    return true;
}

bool CContentParser::ReadData() {
    if (!m_content.IsValid() || !m_content->Rewind()) return false;
    std::vector<unsigned char>& data = m_data->GetBuffer();
    const std::int64_t length = m_content->GetLength();
    std::size_t step = length > 0 ? std::min<std::size_t>(length, kMostData) + 1 : 65536;
    while (true) {
        const std::size_t size = data.size();
        data.resize(size + step);
        const std::uint64_t got = m_content->ReadAll(data.data() + size, step);
        data.resize(size + got);
        if (got < step) break;
        if (data.size() > kMostData) return false;
        step = data.size();
    }
    if (!m_forms) return true;
    const std::size_t cost = data.size() + kFormCost;
    if (cost > m_budget.formData) return false;
    m_budget.formData -= cost;
    return true;
}

// Collects operands up to the next operator. Null at the end of the data.
const COperator* CContentParser::ReadOperator() {
    while (true) {
        COperand& token = m_operands.emplace_back();
        const TTokenType type = m_scanner.GetToken(token);
        if (StartsOperand(type)) {
            CompleteOperand(token);
            continue;
        }
        const std::string_view word = token.text;
        m_operands.pop_back();
        if (type == End) {
            if (!m_operands.empty()) ReportOperator(PDF_E_OPERANDS);
            return nullptr;
        }
        const COperator* operation = type == Unlisted ? FindOperator(word) : nullptr;
        if (operation && !m_openBrackets.empty() && !CanStrayIntoArray(*operation)) {
            ReportOperator(PDF_E_TOKEN);
            m_openBrackets.clear();
        }
        const bool isInside = !m_openBrackets.empty();
        if (operation && !isInside && !m_hasTooManyOperands) return operation;
        // Private operators are allowed between BX and EX.
        if (isInside || (!operation && m_compatibilityDepth == 0))
            ReportOperator(type == Unlisted ? PDF_E_OPERATOR : PDF_E_TOKEN);
        if (!isInside) DropOperands();
    }
}

void CContentParser::CompleteOperand(COperand& operand) {
    const std::size_t index = m_operands.size() - 1;
    switch (operand.type) {
    case Integer:
    case Real:
        m_hasLargeNumber |= std::abs(operand.real) > m_largestNumber;
        break;
    case ArrayBegin:
    case DictionaryBegin:
        m_openBrackets.push_back(static_cast<std::uint32_t>(index));
        break;
    case ArrayEnd:
    case DictionaryEnd: {
        const TTokenType begin = operand.type == ArrayEnd ? ArrayBegin : DictionaryBegin;
        if (m_openBrackets.empty() || m_operands[m_openBrackets.back()].type != begin) {
            ReportOperator(PDF_E_TOKEN);
            DropOperands();
            return;
        }
        operand.span = static_cast<std::uint32_t>(index + 1 - m_openBrackets.back());
        m_openBrackets.pop_back();
        break;
    }
    default:
        break;
    }
    if (m_operands.size() < kMostOperands) return;
    if (!m_hasTooManyOperands) ReportOperator(PDF_E_OPNDSTACK);
    DropOperands();
    m_hasTooManyOperands = true;
}

void CContentParser::DropOperands() {
    m_operands.clear();
    m_openBrackets.clear();
    m_scanner.ReleaseTexts();
    m_hasTooManyOperands = false;
    m_hasLargeNumber = false;
}

void CContentParser::Execute(const COperator& operation) {
    if (!TakeOperands(operation) || !CheckPlace(operation)) return;
    const TTokenType type = operation.type;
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
        SetClipRule(type == OpWStar);
        Clip();
        break;
    case TOperatorCategory::TextObject:
        m_isInText = type == OpBT;
        if (m_isInText)
            BeginText();
        else
            EndText();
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
        ExecuteColor(type);
        break;
    case TOperatorCategory::Shading:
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
        m_compatibilityDepth = std::max(0, m_compatibilityDepth + (type == OpBX ? 1 : -1));
        break;
    }
}

// Points m_arguments to the operator's own operands, the last ones. False when they aren't there or not of
// the kinds that it takes: other readers leave such an operator out as well.
bool CContentParser::TakeOperands(const COperator& operation) {
    if (m_hasLargeNumber && operation.category != TOperatorCategory::MarkedContent) ClampOperands();
    std::size_t first = m_operands.size();
    for (std::size_t i = operation.operands.size(); i-- > 0;) {
        if (first == 0) {
            ReportOperator(PDF_E_OPERANDS);
            return false;
        }
        const COperand& operand = m_operands[first - 1];
        if (!IsWanted(operation.operands[i], operand)) {
            ReportOperator(GetTypeError(operation.operands[i]));
            return false;
        }
        first -= std::max<std::uint32_t>(operand.span, 1);
    }
    m_arguments = COperands(m_operands).subspan(first);
    return true;
}

void CContentParser::ClampOperands() {
    for (COperand& operand : m_operands) {
        if (!operand.IsNumber() || std::abs(operand.real) <= m_largestNumber) continue;
        operand.real = std::copysign(m_largestNumber, operand.real);
        operand.integer = static_cast<std::int64_t>(operand.real);
        ReportOperator(m_largestNumber == 32767 ? PDF_W_NUMBERVAL : PDF_W_NUMBERVAL2);
    }
}

// Whether the operator means anything where it stands.
bool CContentParser::CheckPlace(const COperator& operation) {
    switch (operation.category) {
    case TOperatorCategory::PathConstruction:
        if (!m_isPathOpen && operation.type != Opm && operation.type != Opre) {
            ReportOperator(operation.type == Oph ? PDF_W_BEGINPATH : PDF_E_BEGINPATH);
            return false;
        }
        m_isPathOpen = true;
        break;
    case TOperatorCategory::PathPainting:
    case TOperatorCategory::Clipping:
        if (!m_isPathOpen) ReportOperator(PDF_I_EMPTYPATH);
        break;
    case TOperatorCategory::TextObject:
        if (m_isInText == (operation.type == OpBT))
            ReportOperator(m_isInText ? PDF_E_ENDTEXT : PDF_E_BEGINTEXT);
        return operation.type == OpBT || m_isInText;
    case TOperatorCategory::TextPositioning:
    case TOperatorCategory::TextShowing:
        if (m_isInText) return true;
        ReportOperator(PDF_E_BEGINTEXT);
        m_isInText = true;
        ResumeText();
        return true;
    case TOperatorCategory::Shading:
    case TOperatorCategory::InlineImage:
    case TOperatorCategory::XObject:
        break;
    default:
        return true;
    }
    if (m_isInText) ReportOperator(PDF_E_ENDTEXT);
    return true;
}

BSE::CTransformMatrix CContentParser::Matrix() const {
    return {Number(0), Number(1), Number(2), Number(3), Number(4), Number(5)};
}

// An operand that selects one of a few ways. Nothing when there is no such way.
std::optional<int> CContentParser::Choice(int highest) {
    const double value = Number(0);
    if (value >= 0 && value < highest + 1) return static_cast<int>(value);
    ReportValue(PDF_E_OPNDVALUE, value);
    return std::nullopt;
}

double CContentParser::Within(double lowest, double highest) {
    const double value = Number(0);
    if (value < lowest || value > highest) ReportValue(PDF_E_OPNDVALUE, value);
    return std::clamp(value, lowest, highest);
}

void CContentParser::ExecuteState(TTokenType type) {
    constexpr double unlimited = std::numeric_limits<double>::infinity();
    switch (type) {
    case Opq:
        if (m_savedStates.GetDepth() < kMostSavedStates)
            SaveGraphicsState();
        else
            ++m_skippedSaves;
        break;
    case OpQ:
        if (m_skippedSaves == 0)
            RestoreGraphicsState();
        else
            --m_skippedSaves;
        break;
    case Opcm:
        ConcatMatrix(Matrix());
        break;
    case Opw:
        SetLineWidth(Within(0, unlimited));
        break;
    case OpJ:
        if (const auto cap = Choice(2)) SetLineCap(*cap);
        break;
    case Opj:
        if (const auto join = Choice(2)) SetLineJoin(*join);
        break;
    case OpM:
        SetMiterLimit(Within(0, unlimited));
        break;
    case Opd: {
        std::vector<double> array;
        for (const COperand& element : m_arguments.subspan(1, m_arguments.size() - 3))
            if (element.IsNumber()) array.push_back(element.real);
        SetDash(array, m_arguments.back().real);
        break;
    }
    case Opri:
        SetRenderingIntent(m_arguments[0].text);
        break;
    case Opi:
        SetFlatness(Within(0, 100));
        break;
    default:
        SetExtGState(m_arguments[0].text);
        break;
    }
}

void CContentParser::ExecutePath(TTokenType type) {
    const BSE::CPoint start = m_currentPoint;
    if (type == Oph) {
        m_currentPoint = m_pathStart;
        ClosePath();
        return;
    }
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
        CurveTo(start.x, start.y, Number(0), Number(1), Number(2), Number(3));
        break;
    case Opy:
        CurveTo(Number(0), Number(1), Number(2), Number(3), Number(2), Number(3));
        break;
    default:
        m_pathStart = m_currentPoint;
        Rectangle(Number(0), Number(1), Number(2), Number(3));
        break;
    }
}

void CContentParser::ExecutePainting(TTokenType type) {
    m_isPathOpen = false;
    const bool strokes = type != Opf && type != OpF && type != OpfStar;
    const bool fills = type != OpS && type != Ops;
    if (type == Ops || type == Opb || type == OpbStar) ClosePath();
    if (type == Opn) {
        EndPath();
        return;
    }
    if (fills) SetFillRule(type == OpfStar || type == OpBStar || type == OpbStar);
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

void CContentParser::ExecuteTextState(TTokenType type) {
    switch (type) {
    case OpTc:
        SetCharSpacing(Number(0));
        break;
    case OpTw:
        SetWordSpacing(Number(0));
        break;
    case OpTz:
        SetHorizontalScaling(Number(0) / 100);
        break;
    case OpTL:
        SetTextLeading(Number(0));
        break;
    case OpTf:
        SetFont(m_arguments[0].text, Number(1));
        break;
    case OpTr:
        if (const auto mode = Choice(7)) SetTextRenderingMode(*mode);
        break;
    default:
        SetTextRise(Number(0));
        break;
    }
}

void CContentParser::ExecuteText(TTokenType type) {
    switch (type) {
    case OpTd:
        MoveText(Number(0), Number(1));
        return;
    case OpTD:
        SetTextLeading(-Number(1));
        MoveText(Number(0), Number(1));
        return;
    case OpTm:
        SetTextMatrix(Matrix());
        return;
    case OpTStar:
        MoveToNextLine();
        return;
    case OpDoubleQuote:
        SetWordSpacing(Number(0));
        SetCharSpacing(Number(1));
        [[fallthrough]];
    case OpQuote:
        MoveToNextLine();
        break;
    default:
        break;
    }
    if (!IsVisible()) return;
    m_hasPainted = true;
    if (type == OpTJ)
        ShowTextArray(m_arguments.subspan(1, m_arguments.size() - 2));
    else if (!m_arguments.back().text.empty())
        ShowText(m_arguments.back().text);
}

void CContentParser::ExecuteColor(TTokenType type) {
    switch (type) {
    case OpCS:
        SetStrokeColorSpace(m_arguments[0].text);
        break;
    case Opcs:
        SetFillColorSpace(m_arguments[0].text);
        break;
    case OpSC:
    case OpSCN:
    case Opsc:
    case Opscn:
        SetColor(type == OpSC || type == OpSCN);
        break;
    default:
        SetDeviceColor(type == OpG || type == OpRG || type == OpK);
        break;
    }
}

void CContentParser::SetDeviceColor(bool isStroke) {
    CColorValue color;
    for (const COperand& operand : m_arguments) color.Add(operand.real);
    const std::string_view space = color.GetCount() == 1   ? "DeviceGray"
                                   : color.GetCount() == 3 ? "DeviceRGB"
                                                           : "DeviceCMYK";
    if (isStroke) {
        SetStrokeColorSpace(space);
        SetStrokeColor(color, {});
    } else {
        SetFillColorSpace(space);
        SetFillColor(color, {});
    }
}

// SC and SCN alike: writers use one for the other.
void CContentParser::SetColor(bool isStroke) {
    COperands components = m_operands;
    std::string_view pattern;
    if (!components.empty() && components.back().type == Name) {
        pattern = components.back().text;
        components = components.first(components.size() - 1);
    }
    const CColorSpace* space = (isStroke ? m_state.stroke : m_state.fill).space;
    if (pattern.empty() && space) {
        const auto count = static_cast<std::size_t>(space->GetNComponents());
        if (components.size() < count || count == 0) {
            ReportOperator(PDF_E_OPERANDS);
            return;
        }
        components = components.last(count);
    }
    CColorValue color;
    for (const COperand& component : components) {
        if (!component.IsNumber()) {
            ReportOperator(PDF_E_OPERANDS);
            return;
        }
        color.Add(component.real);
    }
    if (isStroke)
        SetStrokeColor(color, pattern);
    else
        SetFillColor(color, pattern);
}

void CContentParser::ExecuteMarkedContent(TTokenType type) {
    switch (type) {
    case OpBMC:
    case OpBDC:
        BeginMarkedContent(m_arguments[0].text, m_arguments.subspan(1));
        break;
    case OpMP:
    case OpDP:
        MarkPoint(m_arguments[0].text, m_arguments.subspan(1));
        break;
    default:
        EndMarkedContent();
        break;
    }
}

void CContentParser::ReadInlineImage() {
    const CInlineImage image =
        PDF::ReadInlineImage(m_scanner, m_data, m_context->resources, m_document, m_budget.imageData);
    if (!image.object) {
        ReportOperator(PDF_E_OPERANDS);
        return;
    }
    if (!IsVisible()) return;
    if (image.foundSize < image.expectedSize && CanReport()) {
        auto error = std::make_unique<CError>(PDF_E_IMAGEDATA);
        error->GetProperties().SetInt64("l1", static_cast<std::int64_t>(image.expectedSize));
        error->GetProperties().SetInt64("l2", static_cast<std::int64_t>(image.foundSize));
        Report(std::move(error));
    }
    m_hasPainted = true;
    DrawInlineImage(image.object);
}

bool CContentParser::CanReport() {
    if (m_budget.reports == 0) return false;
    --m_budget.reports;
    return true;
}

void CContentParser::ReportOperator(std::uint32_t code) {
    constexpr std::uint32_t errorOrWarning = 0x80008000;
    const BSE::CErrorHandler* handler = (code & errorOrWarning) == 0 ? GetErrorHandler() : nullptr;
    const bool isWanted = (code & errorOrWarning) != 0 ||
                          (handler && handler->GetReportLevel() == BSE::ReportLevel::Everything);
    if (isWanted && CanReport()) Report(std::make_unique<CError>(code));
}

void CContentParser::ReportName(std::uint32_t code, std::string_view name) {
    if (!CanReport()) return;
    auto error = std::make_unique<CError>(code);
    error->GetProperties().SetText("name", name);
    Report(std::move(error));
}

void CContentParser::ReportValue(std::uint32_t code, double value) {
    if (!CanReport()) return;
    auto error = std::make_unique<CError>(code);
    error->GetProperties().SetReal("value", value);
    Report(std::move(error));
}

} // namespace PDF
