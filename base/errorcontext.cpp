/*
 * Passes errors up a chain of contexts to the handler at its root, which records their codes and
 * lets its level decide who hears of them. Each link adds what it knows before it hands the error
 * to its parent; the root adds its pushed contexts last, then gives the error to the listener, or
 * to Handle if there is none. Ownership moves along at each step. Where the chain has no root, a
 * trace line replaces the report.
 */
#include "base/errorcontext.h"

#include "base/trace.h"

#include <algorithm>

namespace BSE {
namespace {

constexpr std::string_view kComponent = "BSE Reporting";

// Codes without a module count as errors, though neither severity bit is set.
bool IsPlainCode(std::uint32_t code) {
    // Leaves out 0, which passes only at ReportLevel::Everything, and stops short of 0x8000, the
    // bit of warnings.
    return code >= 1 && code <= 0x7FFF;
}

bool Passes(std::uint32_t code, ReportLevel level) {
    const auto threshold = static_cast<std::uint32_t>(level);
    if (IsPlainCode(code)) return level != ReportLevel::RecordOnly;
    // The mask leaves at most 0x80008000, less than RecordOnly's 0xF0000000, so that level lets
    // nothing through. 0x80010005 keeps 0x80000000 and passes Errors; 0x00018003 keeps 0x8000 and
    // passes Warnings but not Errors.
    return (code & 0x80008000) >= threshold;
}

// The place where memory ran out says little, and there may be none left to tell it with.
bool HasPlace(const IError& error) {
    return error.GetCode() != kErrorOutOfMemory;
}

} // namespace

CErrorHandler* CBasicErrorContext::GetErrorHandler() {
    return BSE::GetErrorHandler(m_parent);
}

void CBasicErrorContext::Report(CErrorPtr error) {
    if (!error) return;
    if (HasPlace(*error)) AddContext(*error);
    ReportError(m_parent, std::move(error));
}

void CBasicErrorContext::ReportMessage(std::uint32_t code, FormatArguments arguments) {
    if (m_parent) {
        m_parent->ReportMessage(code, arguments);
    } else {
        Trace(TraceSeverity::Information, kComponent, "Message %d not reported.", code);
    }
}

void ReportError(IErrorContext* context, CErrorPtr error) {
    if (context) {
        context->Report(std::move(error));
    } else if (error) {
        Trace(TraceSeverity::Information, kComponent, "Error 0x%08X not reported.", error->GetCode());
    }
}

void ReportError(IErrorContext* context, std::uint32_t code, ErrorTexts texts) {
    auto error = std::make_unique<CError>(code);
    for (const auto& [name, text] : texts) error->GetProperties().SetText(name, text);
    ReportError(context, std::move(error));
}

CErrorHandler* GetErrorHandler(IErrorContext* context) {
    if (context) return context->GetErrorHandler();
    Trace(TraceSeverity::Information, kComponent, "No error context.");
    return nullptr;
}

bool IsReportWanted(IErrorContext* context, std::uint32_t code) {
    const CErrorHandler* handler = GetErrorHandler(context);
    return handler && Passes(code, handler->GetReportLevel());
}

void CErrorHandler::Report(CErrorPtr error) {
    if (!error) return;
    m_lastCode = error->GetCode();
    // Gathers the bits of all codes since ClearRecord. This comes before the level is tested, so
    // that dropped errors count too.
    m_flags |= IsPlainCode(m_lastCode) ? 0x80000000 : m_lastCode;
    if (!Passes(m_lastCode, m_level)) return Drop(std::move(error));
    if (HasPlace(*error)) AddContext(*error);
    if (m_listener) {
        m_listener->OnError(std::move(error));
    } else {
        Handle(std::move(error));
    }
}

void CErrorHandler::AddContext(IError& error) {
    std::for_each(m_contexts.rbegin(), m_contexts.rend(),
                  [&](IErrorContext* context) { context->AddContext(error); });
}

void CErrorHandler::SetReportLevel(int level) {
    static constexpr ReportLevel levels[] = {ReportLevel::RecordOnly, ReportLevel::Errors,
                                             ReportLevel::Warnings, ReportLevel::Everything};
    const bool isKnown = level >= 0 && level < 4;
    if (!isKnown) Trace(TraceSeverity::Information, kComponent, "ERROR.");
    m_level = isKnown ? levels[level] : ReportLevel::Errors;
}

} // namespace BSE
