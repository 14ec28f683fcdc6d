// What the command-line tools beside the tests have in common.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/filestream.h"
#include "base/unicode.h"

#include <cstdio>
#include <string_view>

// To standard error: code and message.
class CErrorPrinter final : public BSE::CErrorHandler {
    void Handle(BSE::CErrorPtr error) override {
        std::fprintf(stderr, "%08x %s\n", error->GetCode(), BSE::ToUtf8(error->GetMessage()).c_str());
    }
};

[[nodiscard]] inline BSE::CByteStreamPtr OpenFile(std::string_view path, BSE::FileMode mode,
                                                  BSE::IErrorContext* errors = nullptr) {
    return BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16(path), mode, errors);
}
