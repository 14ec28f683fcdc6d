// Errors travel up a chain of contexts that mirrors ownership: an object reports to its file, the file to its
// document, and so on up to the handler behind the host's handle. Each context adds what it knows of the
// place.
#pragma once

#include "base/error.h"
#include "base/formatargument.h"

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

namespace BSE {

class CErrorHandler;

class IErrorContext {
public:
    virtual ~IErrorContext() = default;
    // The root of the chain, or null.
    [[nodiscard]] virtual CErrorHandler* GetErrorHandler() = 0;
    virtual void Report(CErrorPtr error) = 0;
    // A notice without an error object: the message text of `code` is the format of the arguments.
    virtual void ReportMessage(std::uint32_t code, FormatArguments arguments) = 0;
    virtual void AddContext(IError& error) = 0;
};

// A link of the chain. The parent must outlive it.
class CBasicErrorContext : public IErrorContext {
public:
    explicit CBasicErrorContext(IErrorContext* parent = nullptr) : m_parent(parent) {}

    [[nodiscard]] CErrorHandler* GetErrorHandler() override;
    void Report(CErrorPtr error) override;
    void ReportMessage(std::uint32_t code, FormatArguments arguments) override;
    void AddContext(IError&) override {}

    [[nodiscard]] IErrorContext* GetParentContext() const { return m_parent; }
    void SetParentContext(IErrorContext* parent) { m_parent = parent; }

private:
    IErrorContext* m_parent;
};

// All accept a null context: what can't be reported is traced.
void ReportError(IErrorContext* context, CErrorPtr error);
// With texts for the fields of the message, by name.
using ErrorTexts = std::initializer_list<std::pair<std::string_view, std::string_view>>;
void ReportError(IErrorContext* context, std::uint32_t code, ErrorTexts texts = {});
[[nodiscard]] CErrorHandler* GetErrorHandler(IErrorContext* context);
// Whether anybody would hear of such a code. Ask before reporting a notice: one that nobody hears only takes
// the place of the last code, which may be an error.
[[nodiscard]] bool IsReportWanted(IErrorContext* context, std::uint32_t code);

// What the root passes on. Whatever the level, it records the last code and the flags.
enum class ReportLevel : std::uint32_t {
    RecordOnly = 0xF0000000,
    Errors = 0x80000000,
    Warnings = 0x00008000, // and errors
    Everything = 0,
};

// The root of a chain. Records every code, passes those above its level on to the listener or to Handle.
class CErrorHandler : public IErrorContext {
public:
    // Takes every error that passes the level, in place of the handler itself.
    class IListener {
    public:
        virtual ~IListener() = default;
        virtual void OnError(CErrorPtr error) = 0;
    };

    [[nodiscard]] CErrorHandler* GetErrorHandler() override { return this; }
    void Report(CErrorPtr error) override;
    void ReportMessage(std::uint32_t, FormatArguments) override {}
    void AddContext(IError& error) override;

    void SetReportLevel(int level); // 0 record only, 1 errors, 2 warnings too, 3 everything
    void SetReportLevel(ReportLevel level) { m_level = level; }
    [[nodiscard]] ReportLevel GetReportLevel() const { return m_level; }
    void SetListener(IListener* listener) { m_listener = listener; }

    [[nodiscard]] std::uint32_t GetLastCode() const { return m_lastCode; }
    [[nodiscard]] std::uint32_t GetFlags() const { return m_flags; }
    void ClearRecord() { m_lastCode = m_flags = 0; }

    // Contexts pushed here add their properties to every error that passes, the last pushed first.
    void PushContext(IErrorContext* context) { m_contexts.push_back(context); }
    void PopContext() { m_contexts.pop_back(); }

protected:
    virtual void Handle(CErrorPtr error) = 0;
    // What doesn't pass the level: only its code counts, unless somebody wants to describe it later.
    virtual void Drop(CErrorPtr) {}

private:
    std::uint32_t m_lastCode = 0;
    std::uint32_t m_flags = 0;
    ReportLevel m_level = ReportLevel::Errors;
    IListener* m_listener = nullptr;
    std::vector<IErrorContext*> m_contexts;
};

} // namespace BSE
