// The trace: one line of comma-separated values for each noteworthy step, appended to the file that the
// environment variable PDF_TRACE_OUTPUT names. Without it tracing is off and costs one test.
#pragma once

#include "base/formatargument.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

namespace BSE {

enum class TraceSeverity : char { Error = 'E', Warning = 'W', Information = 'I', Detail = 'D' };

// Where records go; owned by the tracer.
class CTraceOutput {
public:
    virtual ~CTraceOutput() = default;
    [[nodiscard]] virtual bool IsOpen() const = 0;
    virtual bool Write(std::uint32_t processId, std::uint32_t threadId, TraceSeverity severity,
                       std::string_view product, std::string_view component, std::string_view message) = 0;
};

// One for the process, safe to use from every thread. Records of several processes may share one file.
class CTracer {
public:
    static CTracer& Get();

    [[nodiscard]] bool IsEnabled() const { return m_enabled.load(std::memory_order_relaxed); }
    // False when the record couldn't be written. Never reports anything else, never changes errno.
    bool Trace(TraceSeverity severity, std::string_view component, std::string_view format,
               FormatArguments arguments);
    // A path in which "%s" stands for the date; null switches tracing off.
    void SetOutput(const char* path);
    void SetOutput(std::unique_ptr<CTraceOutput> output);
    void SetProduct(std::string_view product);

private:
    CTracer();

    std::atomic<bool> m_enabled{false};
    std::recursive_mutex m_lock;
    std::unique_ptr<CTraceOutput> m_output;
    std::string m_product;
};

// The call to use: arguments are only gathered while tracing is on. Passwords, keys and document text never
// belong into a trace.
template <typename... Arguments>
bool Trace(TraceSeverity severity, std::string_view component, std::string_view format,
           const Arguments&... arguments) {
    CTracer& tracer = CTracer::Get();
    if (!tracer.IsEnabled()) return true;
    const std::array<CFormatArgument, sizeof...(Arguments)> list{CFormatArgument(arguments)...};
    return tracer.Trace(severity, component, format, list);
}

} // namespace BSE
