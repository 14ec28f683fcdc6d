// The two roots of error chains: one prints what it gets, the other keeps it for a host.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/textstream.h"

namespace BSE {

// Prints errors with the properties that their messages don't show, and notices, to a text stream.
class CStreamErrorHandler : public CErrorHandler {
public:
    // Prints nothing without a valid stream.
    CStreamErrorHandler(CByteStreamPtr output, TextEncoding encoding);

    void ReportMessage(std::uint32_t code, FormatArguments arguments) override;

protected:
    void Handle(CErrorPtr error) override;

private:
    CObjectPtr<CTextOutputStream> m_output;
};

// Stands behind the handle of a host, which asks for the last code and the last error.
class CAPIErrorHandler : public CErrorHandler {
public:
    // Null before the first one that passed the level.
    [[nodiscard]] IError* GetLastError() const { return m_lastError.get(); }

protected:
    void Handle(CErrorPtr error) override { m_lastError = std::move(error); }

private:
    CErrorPtr m_lastError;
};

} // namespace BSE
