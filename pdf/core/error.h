// Errors of the PDF layer.
#pragma once

#include "base/error.h"
#include "base/errorcontext.h"

namespace PDF {

// An error about a numbered object; 0 for none.
class CError final : public BSE::CError {
public:
    explicit CError(std::uint32_t code, std::uint32_t objectNumber = 0) : BSE::CError(code) {
        if (objectNumber != 0) GetProperties().SetInt("Object No.", static_cast<std::int32_t>(objectNumber));
    }
    [[nodiscard]] BSE::CErrorPtr Clone() const override { return std::make_unique<CError>(*this); }
};

// Errors of attempts that may fail don't leave the context while this lives.
class CSilence {
public:
    explicit CSilence(BSE::CBasicErrorContext& context)
        : m_context(context), m_parent(context.GetParentContext()) {
        context.SetParentContext(nullptr);
    }
    ~CSilence() { m_context.SetParentContext(m_parent); }
    CSilence(const CSilence&) = delete;
    CSilence& operator=(const CSilence&) = delete;

private:
    BSE::CBasicErrorContext& m_context;
    BSE::IErrorContext* m_parent;
};

} // namespace PDF
