// Keeps what is reported to it.
#pragma once

#include "base/errorcontext.h"

#include <cstdint>
#include <vector>

class CErrorRecorder final : public BSE::CErrorHandler {
public:
    explicit CErrorRecorder(BSE::ReportLevel level = BSE::ReportLevel::Everything) { SetReportLevel(level); }
    std::vector<BSE::CErrorPtr> errors;
    std::vector<std::uint32_t> codes;

private:
    void Handle(BSE::CErrorPtr error) override {
        codes.push_back(error->GetCode());
        errors.push_back(std::move(error));
    }
};
