// Errors of the PDF layer.
#pragma once

#include "base/error.h"

namespace PDF {

// An error about a numbered object; 0 for none.
class CError final : public BSE::CError {
public:
    explicit CError(std::uint32_t code, std::uint32_t objectNumber = 0) : BSE::CError(code) {
        if (objectNumber != 0) GetProperties().SetInt("Object No.", static_cast<std::int32_t>(objectNumber));
    }
    [[nodiscard]] BSE::CErrorPtr Clone() const override { return std::make_unique<CError>(*this); }
};

} // namespace PDF
