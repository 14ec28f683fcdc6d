/*
 * Prints the errors and notices that reach the root of a chain to a text stream, and flushes after
 * each so that none waits in the buffer. Without a valid stream there is no m_output, and nothing
 * is printed.
 */
#include "base/errorhandlers.h"

namespace BSE {

CStreamErrorHandler::CStreamErrorHandler(CByteStreamPtr output, TextEncoding encoding) {
    if (output.IsValid()) m_output = MakeObject<CTextOutputStream>(output, encoding, true, LineEnd::CrLf);
}

void CStreamErrorHandler::ReportMessage(std::uint32_t code, FormatArguments arguments) {
    const auto message = FindMessage(code);
    if (!m_output || !message) return;
    m_output->VPrintf(*message, arguments);
    m_output->Flush();
}

void CStreamErrorHandler::Handle(CErrorPtr error) {
    if (!m_output) return;
    static constexpr char letters[] = {'I', 'W', 'E'};
    const std::u16string message = error->GetMessage(); // marks the properties that it shows
    m_output->Printf("0x%08X - %c - %S\n", error->GetCode(), letters[static_cast<int>(error->GetSeverity())],
                     message);
    // GetMessage must have run by now: only what it left unmarked is listed, so no property shows
    // up twice.
    for (const auto& property : error->GetProperties().GetAll())
        if (!property.used) m_output->Printf("    - %s: %S\n", property.name, property.GetText());
    m_output->Flush();
}

} // namespace BSE
