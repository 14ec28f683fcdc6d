#include "pdf/content/contentparser.h"

#include "base/errorcodes.h"
#include "base/streams/window.h"
#include "pdf/content/inlineimage.h"
#include "pdf/core/error.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace PDF {
namespace {

using enum TTokenType;

// Larger content isn't written by anybody; compressed to a thousandth, it would fill the memory.
constexpr std::size_t kMostData = std::size_t{1} << 28;
// An operator with more operands is dropped.
constexpr std::size_t kMostOperands = std::size_t{1} << 20;
// Room for more than these is taken from the system anew by each parser, which lasts longer than reading
// them. So each costs the document as much as so many bytes of content.
constexpr std::size_t kUsualOperands = 4096;
constexpr std::size_t kOperandCost = 24;
// What forms within forms may come to, counted once for every time that one is drawn. Their number can double
// on every level.
constexpr std::size_t kMostFormData = std::size_t{1} << 30;
constexpr std::size_t kFormCost = 4096;
// What a parser costs the document beside its data.
constexpr std::size_t kParserCost = 256;
// For all inline images together; each may ask for far more than it holds.
constexpr std::size_t kMostImageData = std::size_t{1} << 28;
// So much of it costs the document as much as a byte of content. Scanned pages decode to a hundred times what
// they take in the file.
constexpr std::size_t kImageDataPerByte = 8;
// What PDF/A-1 takes over from an earlier edition.
constexpr double kLargestInPDFA1 = 32767;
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

bool Paints(const COperator& operation) {
    switch (operation.category) {
    case TOperatorCategory::PathPainting:
        return operation.type != TOperator::Opn;
    case TOperatorCategory::TextShowing:
    case TOperatorCategory::Shading:
    case TOperatorCategory::InlineImage:
    case TOperatorCategory::XObject:
        return true;
    default:
        return false;
    }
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

void CContentParser::CheckNumbers() {
    m_largestNumber = m_document.GetVersion().GetPart() == 1 ? kLargestInPDFA1 : kLargestNumber;
}

bool CContentParser::Parse(CParserContext& context) {
    if (!ReadData()) return false;
    m_context = &context;
    m_state = context.state;
    const auto* const parts = dynamic_cast<const BSE::CCompoundStream*>(m_content.Get());
    m_scanner.SetData(m_data->GetBuffer(), parts ? parts->GetEnds() : std::vector<std::int64_t>());
    while (const COperator* operation = ReadOperator()) {
        const bool wasUnclear = std::exchange(m_isUnclear, false);
        Execute(*operation);
        WeighMistakes(*operation, wasUnclear);
        DropOperands();
    }
    m_hasMistake |= m_scanner.HasPartedEscape();
    m_isBalanced &= !m_isPathOpen && !m_isClipOpen && !m_isInText && CountOpenStates() == 0 &&
                    CountOpenMarks() == 0 && !m_isUnclear && m_operands.empty();
    if (m_isPathOpen) {
        ReportOperator(PDF_I_UNUSEDPATH);
        AbandonPath();
    }
    if (m_isInText) {
        ReportOperator(PDF_E_ENDTEXT);
        EndText();
    }
    m_context = nullptr;
    return !m_document.GetContentBudget().IsOverdrawn();
}

// Marks show nothing, and the place of text matters to text alone. TD sets the leading as well.
void CContentParser::WeighMistakes(const COperator& operation, bool wasUnclear) {
    const TOperatorCategory category = operation.category;
    m_isUnclear |= m_scanner.TakeMistake() && category != TOperatorCategory::MarkedContent;
    if (operation.type == TOperator::OpTm) m_isTextUnclear = false;
    if (category == TOperatorCategory::TextPositioning && operation.type != TOperator::OpTD)
        m_isTextUnclear |= std::exchange(m_isUnclear, false);
    m_isUnclear |= wasUnclear;
    m_hasMistake |= m_isUnclear && Paints(operation);
    m_isBalanced &= !m_isTextUnclear;
}

bool CContentParser::ReadData() {
    common::Budget& budget = m_document.GetContentBudget();
    m_budget.isExceeded |= budget.IsOverdrawn();
    if (budget.IsOverdrawn() || !m_content.IsValid() || !m_content->Rewind()) return false;
    std::vector<unsigned char>& data = m_data->GetBuffer();
    const std::int64_t length = m_content->GetLength();
    const std::size_t most = std::min(kMostData, budget.GetRest());
    std::size_t step = length > 0 ? std::min<std::size_t>(length, most) + 1 : 65536;
    while (true) {
        const std::size_t size = data.size();
        data.resize(size + step);
        const std::uint64_t got = m_content->ReadAll(data.data() + size, step);
        data.resize(size + got);
        if (data.size() > most) break;
        if (got < step) break;
        step = data.size();
    }
    if (data.size() > kMostData || !budget.Take(data.size() + kParserCost)) {
        m_budget.isExceeded = true;
        return false;
    }
    if (!m_forms) return true;
    const std::size_t cost = data.size() + kFormCost;
    if (cost > m_budget.formData) {
        m_budget.isExceeded = true;
        return false;
    }
    m_budget.formData -= cost;
    return true;
}

// Collects operands up to the next operator. Null at the end of the data.
const COperator* CContentParser::ReadOperator() {
    while (true) {
        if (m_operands.size() == m_operands.capacity() && !HasRoomForOperands()) return nullptr;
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
            ReportMistake(PDF_E_TOKEN);
            m_openBrackets.clear();
        }
        const bool isInside = !m_openBrackets.empty();
        if (operation && !isInside && !m_hasTooManyOperands) return operation;
        // Private operators are allowed between BX and EX. In other unknown words some readers find known
        // ones that paint, and one loses what is in front of a stray parenthesis.
        if (isInside || (!operation && m_compatibilityDepth == 0)) {
            ReportMistake(type == Unlisted ? PDF_E_OPERATOR : PDF_E_TOKEN);
            m_hasMistake |= type == Invalid || m_isPathOpen || !m_operands.empty();
        }
        if (!isInside) DropOperands();
    }
}

// Their number doubles.
bool CContentParser::HasRoomForOperands() {
    const std::size_t count = m_operands.size();
    if (count < kUsualOperands || m_document.GetContentBudget().Take(count * kOperandCost)) return true;
    m_budget.isExceeded = true;
    return false;
}

void CContentParser::CompleteOperand(COperand& operand) {
    const std::size_t index = m_operands.size() - 1;
    switch (operand.type) {
    case Integer:
    case Real:
        m_hasLargeNumber |= std::abs(operand.real) > std::min(m_largestNumber, kLargestNumber);
        break;
    case ArrayBegin:
    case DictionaryBegin:
        m_openBrackets.push_back(static_cast<std::uint32_t>(index));
        break;
    case ArrayEnd:
    case DictionaryEnd: {
        const TTokenType begin = operand.type == ArrayEnd ? ArrayBegin : DictionaryBegin;
        if (m_openBrackets.empty() || m_operands[m_openBrackets.back()].type != begin) {
            ReportMistake(PDF_E_TOKEN);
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
    if (!m_hasTooManyOperands) ReportMistake(PDF_E_OPNDSTACK);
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

// Points m_arguments to the operator's own operands, the last ones. False when they aren't there or not of
// the kinds that it takes: other readers leave such an operator out as well.
bool CContentParser::TakeOperands(const COperator& operation) {
    if (m_hasLargeNumber && operation.category != TOperatorCategory::MarkedContent) CheckOperands(operation);
    std::size_t first = m_operands.size();
    for (std::size_t i = operation.operands.size(); i-- > 0;) {
        if (first == 0) {
            ReportMistake(PDF_E_OPERANDS);
            return false;
        }
        const COperand& operand = m_operands[first - 1];
        if (!IsWanted(operation.operands[i], operand)) {
            ReportMistake(GetTypeError(operation.operands[i]));
            return false;
        }
        first -= std::max<std::uint32_t>(operand.span, 1);
    }
    m_arguments = COperands(m_operands).subspan(first);
    // One too many confuses readers only among others of its kind.
    for (const COperand& surplus : COperands(m_operands).first(first))
        m_isUnclear |=
            std::ranges::any_of(operation.operands, [&](char wanted) { return IsWanted(wanted, surplus); });
    return true;
}

// Of numbers beyond 32 bits some readers keep the last bits, and others nothing. Pages would look different
// with their numbers cut down to the limit of PDF/A-1.
void CContentParser::CheckOperands(const COperator& operation) {
    for (COperand& operand : m_operands) {
        const double size = operand.IsNumber() ? std::abs(operand.real) : 0;
        m_isUnclear |= size > kLargestNumber && operation.type != TOperator::OpTm; // only text will tell
        if (size <= m_largestNumber) continue;
        ReportOperator(m_largestNumber == kLargestInPDFA1 ? PDF_W_NUMBERVAL : PDF_W_NUMBERVAL2);
        if (size <= kLargestNumber) continue;
        operand.real = std::copysign(kLargestNumber, operand.real);
        operand.integer = static_cast<std::int64_t>(operand.real);
    }
}

// Whether the operator means anything where it stands.
bool CContentParser::CheckPlace(const COperator& operation) {
    switch (operation.category) {
    case TOperatorCategory::PathConstruction:
        if (!m_isPathOpen && operation.type != TOperator::Opm && operation.type != TOperator::Opre) {
            if (operation.type == TOperator::Oph)
                ReportOperator(PDF_W_BEGINPATH);
            else
                ReportMistake(PDF_E_BEGINPATH);
            return false;
        }
        m_isPathOpen = true;
        break;
    case TOperatorCategory::PathPainting:
    case TOperatorCategory::Clipping:
        if (!m_isPathOpen) ReportOperator(PDF_I_EMPTYPATH);
        break;
    case TOperatorCategory::TextObject:
        if (m_isInText == (operation.type == TOperator::OpBT))
            ReportOperator(m_isInText ? PDF_E_ENDTEXT : PDF_E_BEGINTEXT);
        return operation.type == TOperator::OpBT || m_isInText;
    case TOperatorCategory::TextPositioning:
    case TOperatorCategory::TextShowing:
        if (m_isInText) return true;
        ReportMistake(PDF_E_BEGINTEXT);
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

void CContentParser::ReadInlineImage() {
    const std::size_t before = m_budget.imageData;
    const CInlineImage image =
        PDF::ReadInlineImage(m_scanner, m_data, m_context->resources, m_budget.imageData, m_isLastEndPassed);
    // Thousands of pages may share them.
    if (!m_document.GetContentBudget().Take((before - m_budget.imageData) / kImageDataPerByte)) {
        m_budget.isExceeded = true;
        m_budget.imageData = 0;
    }
    if (!image.object) return ReportMistake(PDF_E_OPERANDS);
    m_isUnclear |= !image.isFitting;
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
    const bool isNotice = BSE::GetSeverity(code) == BSE::Severity::Information;
    if (isNotice && !BSE::IsReportWanted(this, code)) return;
    if (CanReport()) Report(std::make_unique<CError>(code));
}

void CContentParser::ReportMistake(std::uint32_t code) {
    m_isUnclear = true;
    ReportOperator(code);
}

void CContentParser::ReportName(std::uint32_t code, std::string_view name) {
    if (!CanReport()) return;
    auto error = std::make_unique<CError>(code);
    error->GetProperties().SetText("name", GetNameText(name));
    Report(std::move(error));
}

void CContentParser::ReportValue(std::uint32_t code, double value) {
    if (!CanReport()) return;
    auto error = std::make_unique<CError>(code);
    error->GetProperties().SetReal("value", value);
    Report(std::move(error));
}

} // namespace PDF
