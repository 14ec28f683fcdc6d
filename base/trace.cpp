#include "base/trace.h"

#include "base/date.h"
#include "base/format.h"
#include "base/unicode.h"
#include "platform/errorcode.h"
#include "platform/file.h"
#include "platform/path.h"
#include "platform/process.h"

#include <cstdio>

namespace BSE {
namespace {

// A record is one line; longer messages are cut.
constexpr std::size_t kLongestMessage = 1023;
constexpr std::uint16_t kToMillisecond = 0x1FF; // every field of a date but the day of the week

// Texts from files may be no valid UTF-8, but the trace always is.
void CleanMessage(std::string& message) {
    message = ToUtf8(ToUtf16(message));
    if (message.size() <= kLongestMessage) return;
    std::size_t end = kLongestMessage;
    while (end > 0 && (message[end] & 0xC0) == 0x80) --end; // not within a character
    message.resize(end);
}

void AppendQuoted(std::string& to, std::string_view text) {
    to += '"';
    for (const char c : text) {
        if (c == '\n' || c == '\0') continue;
        if (c == '"') to += '"';
        to += c;
    }
    to += '"';
}

void AppendField(std::string& to, std::string_view text) {
    if (text.find_first_of("\",\r\n") == text.npos) {
        to += text;
    } else {
        AppendQuoted(to, text);
    }
    to += ',';
}

// Appends to a file that other processes may be writing to as well. It is opened for each record, so that
// nothing is lost when the process dies.
class CFileTraceOutput final : public CTraceOutput {
public:
    explicit CFileTraceOutput(std::string_view path) : m_path(platform::PathText(path)) {
        if (IsOpen())
            std::fprintf(stderr, "Writing tracing messages to file %s.\n", std::string(path).c_str());
    }

    [[nodiscard]] bool IsOpen() const override { return !m_path.empty(); }

    bool Write(std::uint32_t processId, std::uint32_t threadId, TraceSeverity severity,
               std::string_view product, std::string_view component, std::string_view message) override {
        CDate now;
        now.SetLocalTime(std::nullopt, kToMillisecond);
        std::string record = now.Format(DateStyle::Trace);
        record += ',' + std::to_string(processId) + ',' + std::to_string(threadId) + ',';
        record += static_cast<char>(severity);
        record += ',';
        AppendField(record, product);
        AppendField(record, component);
        AppendQuoted(record, message);
        record += "\r\n";
        if (platform::AppendLocked(GetPath(now), "Time,Process,Thread,Severity,Product,Component,Message\r\n",
                                   record) == platform::NoError)
            return true;
        std::fputs("Failed to open trace file.\n", stderr);
        return false;
    }

private:
    // Each day gets a file of its own when the path has a place for the date.
    [[nodiscard]] std::u16string GetPath(const CDate& now) const {
        const std::size_t place = m_path.find(u"%s");
        if (place == m_path.npos) return m_path;
        const std::u16string date = FormatW(u"%04d-%02d-%02d", now.year, now.month, now.day);
        return std::u16string(m_path).replace(place, 2, date);
    }

    std::u16string m_path;
};

} // namespace

CTracer& CTracer::Get() {
    // Never destroyed: objects that die at the end of the process still trace.
    static CTracer& tracer = *new CTracer;
    return tracer;
}

CTracer::CTracer() {
    if (const auto path = platform::Environment("PDF_TRACE_OUTPUT")) {
        std::fputs("Environment variable PDF_TRACE_OUTPUT is set.\n", stderr);
        SetOutput(path->c_str());
    }
}

bool CTracer::Trace(TraceSeverity severity, std::string_view component, std::string_view format,
                    FormatArguments arguments) {
    if (!IsEnabled()) return true;
    const platform::ErrnoKeeper errnoKeeper;
    const std::lock_guard lock(m_lock);
    if (!m_output) return true;
    bool formatted = true;
    try {
        std::string message;
        try {
            AppendFormat(message, kTraceFormat, format, arguments);
            CleanMessage(message);
        } catch (const std::exception&) {
            message = "Exception while formatting trace message.";
            formatted = false;
        }
        return m_output->Write(platform::ProcessId(), platform::ThreadId(), severity, m_product, component,
                               message) &&
               formatted;
    } catch (const std::exception&) {
        std::fputs("Failed to write trace message.\n", stderr);
        return false;
    }
}

void CTracer::SetOutput(const char* path) {
    SetOutput(path ? std::make_unique<CFileTraceOutput>(path) : nullptr);
}

void CTracer::SetOutput(std::unique_ptr<CTraceOutput> output) {
    const std::lock_guard lock(m_lock);
    m_output = output && output->IsOpen() ? std::move(output) : nullptr;
    m_enabled = m_output != nullptr;
}

void CTracer::SetProduct(std::string_view product) {
    const std::lock_guard lock(m_lock);
    m_product = product.substr(0, 255);
}

} // namespace BSE
