/*
 * Turns what libjpeg says through C callbacks into error codes and exceptions. A fatal message,
 * except the one about too little data, jumps back to the setjmp in Run, which then returns false
 * so that the caller can turn to Report; a warning leaves just a count and perhaps a flag. Message
 * numbers go through a table built from the library's own list, and CDCTError keeps the message's
 * parameters until its text is wanted.
 */
#include "base/filters/jpegerrors.h"

#include "base/errorcodes.h"
#include "base/filters/dct.h"
#include "base/format.h"
#include "base/trace.h"
#include "base/unicode.h"

#include <algorithm>
#include <utility>

namespace BSE {
namespace {

struct CCodes {
    using enum TPDFErrorCode;
    // Messages that our table lacks, by their nearest relative.
    static constexpr TPDFErrorCode JPEG_E_JERR_ARITH_NOTIMPL = JPEG_E_JERR_NOT_COMPILED;
    [[maybe_unused]] static constexpr TPDFErrorCode JPEG_E_JERR_BAD_RESTART = JPEG_E_JERR_NOTIMPL;
    static constexpr TPDFErrorCode JPEG_E_JERR_SOS_NO_SOF = JPEG_E_JERR_SOF_BEFORE;
};

// The numbers of the messages differ from one version of the library to the next, their names don't. The next
// version may have messages that nobody has heard of yet.
constexpr TPDFErrorCode kCodes[] = {
#define JMESSAGE(code, text)                                                                                 \
    []<typename Codes>(Codes) {                                                                              \
        if constexpr (requires { Codes::JPEG_E_##code; }) return Codes::JPEG_E_##code;                       \
        return Codes::JPEG_E_JMSG_NOMESSAGE;                                                                 \
    }(CCodes()),
#include <jerror.h>
};

} // namespace

CJPEGErrors::CJPEGErrors() {
    // Has to come first, since it fills in every handler and would overwrite ours. The standard
    // error_exit ends the process, and the standard output_message writes to stderr.
    jpeg_std_error(this);
    error_exit = &Exit;
    emit_message = &Warn;
    output_message = [](j_common_ptr) {};
}

void CJPEGErrors::StoreMissing(const CMemoryWatch& memory) noexcept {
    try {
        // Check throws when memory ran out. The exception is kept for Report, which prefers it to
        // the library's message.
        memory.Check();
    } catch (...) {
        StoreException();
    }
}

std::uint32_t CJPEGErrors::GetCode() const {
    // A negative number becomes a huge index here and so fails the range check too.
    const auto index = static_cast<std::size_t>(msg_code);
    return index < std::size(kCodes) ? kCodes[index] : JPEG_E_JMSG_NOMESSAGE;
}

void CJPEGErrors::Exit(j_common_ptr codec) {
    auto* errors = static_cast<CJPEGErrors*>(codec->err);
    // Images may end before their last row; the library then goes on and completes the data.
    if (errors->GetCode() != JPEG_E_JERR_TOO_LITTLE_DATA) std::longjmp(errors->m_escape, 1);
}

void CJPEGErrors::Warn(j_common_ptr codec, int level) {
    if (level >= 0) return;
    auto* errors = static_cast<CJPEGErrors*>(codec->err);
    ++errors->num_warnings;
    switch (errors->GetCode()) {
    case JPEG_E_JWRN_ARITH_BAD_CODE:
    case JPEG_E_JWRN_HIT_MARKER:
    case JPEG_E_JWRN_HUFF_BAD_CODE:
    case JPEG_E_JWRN_MUST_RESYNC:
        errors->m_hasMadeUpSamples = true;
    }
}

void CJPEGErrors::Report(jpeg_common_struct& codec, IErrorContext* context) {
    // Emptying the member matters: a later Run would return false as long as an exception is
    // stored.
    if (m_exception) std::rethrow_exception(std::exchange(m_exception, nullptr));
    if (GetErrorHandler(context)) {
        std::array<int, 8> numbers;
        // The parameters are a union, so numbers and text are copied from the same bytes. Only the
        // format in GetMessage tells which of the two is meant.
        std::copy_n(msg_parm.i, numbers.size(), numbers.begin());
        std::string text(msg_parm.s, std::find(std::begin(msg_parm.s), std::end(msg_parm.s), '\0'));
        if (GetCode() == JPEG_E_JERR_SOF_BEFORE) text = "SOS"; // our text has a field where theirs has this
        context->Report(std::make_unique<CDCTError>(GetCode(), numbers, std::move(text)));
        return;
    }
    char text[JMSG_LENGTH_MAX];
    format_message(&codec, text);
    Trace(TraceSeverity::Detail, "libjpeg", "%s", text);
}

CDCTError::CDCTError(std::uint32_t code, const std::array<int, 8>& numbers, std::string text)
    : CError(code), m_numbers(numbers), m_text(std::move(text)) {}

std::u16string CDCTError::GetMessage() const {
    const std::u16string format = CError::GetMessage();
    std::u16string message;
    // libjpeg's messages take either one string or up to eight integers, never both.
    if (format.find(u"%S") != std::u16string::npos) {
        AppendFormat(message, kWideFormat, format, std::array{CFormatArgument(m_text)});
        return message;
    }
    std::vector<CFormatArgument> arguments(m_numbers.begin(), m_numbers.end());
    AppendFormat(message, kWideFormat, format, arguments);
    return message;
}

} // namespace BSE
