// Keeps what is reported to it.
#pragma once

#include "base/errorcontext.h"
#include "base/unicode.h"

#include <cstdint>
#include <string>
#include <vector>

// Each error handled adds one entry to all three lists, so one index means the same error in each.
class CErrorRecorder final : public BSE::CErrorHandler {
public:
    explicit CErrorRecorder(BSE::ReportLevel level = BSE::ReportLevel::Everything) { SetReportLevel(level); }
    std::vector<BSE::CErrorPtr> errors;
    std::vector<std::uint32_t> codes;
    std::vector<std::string> texts;

private:
    void Handle(BSE::CErrorPtr error) override {
        codes.push_back(error->GetCode());
        texts.push_back(BSE::ToUtf8(error->GetMessage()));
        // Moved last, because the lines above still read the code and the message through this
        // pointer.
        errors.push_back(std::move(error));
    }
};
