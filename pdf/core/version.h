// A PDF version with an optional claim of PDF/A conformance.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string_view>

namespace PDF {

// The codes are known to hosts: 0x1000 to 0x1700 for PDF 1.0 to 1.7, 0x2000 for 2.0, others for the PDF/A
// levels, 0 for none.
class CVersion {
public:
    struct Number {
        std::uint32_t major = 0;
        std::uint32_t minor = 0;
        friend auto operator<=>(const Number&, const Number&) = default;
    };
    enum class Conformance : std::uint32_t { None = 0, B = 1, U = 2, A = 3 };

    CVersion() = default;
    explicit CVersion(std::uint32_t code) { SetCode(code); }

    void SetCode(std::uint32_t code);
    void SetVersion(std::uint32_t major, std::uint32_t minor); // drops a claim
    void SetPDFA(std::uint32_t part, Conformance conformance);
    // Raises a lower version, and drops its claim then.
    void SetMinVersion(std::uint32_t major, std::uint32_t minor);
    // What both records allow: the higher version, a claim only where both make one.
    void Combine(const CVersion& other);

    [[nodiscard]] std::uint32_t GetCode() const { return m_code; }
    [[nodiscard]] Number GetVersion() const;
    [[nodiscard]] bool IsPDFA() const { return m_part != 0; }
    [[nodiscard]] std::uint32_t GetPart() const { return m_part; }
    [[nodiscard]] Conformance GetConformance() const { return m_conformance; }
    // Of versions that don't exist the last one before: 1.4 would hide what such files contain.
    [[nodiscard]] static CVersion OfFile(Number version);
    // "pdf1.4", "pdfa-2b"; empty for none. FromName accepts just these.
    [[nodiscard]] std::string_view GetName() const;
    [[nodiscard]] static CVersion FromName(std::string_view name);
    // Two numbers with a point between them, as in "1.7"; what follows doesn't count.
    [[nodiscard]] static std::optional<Number> ParseNumber(std::string_view text);

private:
    std::uint32_t m_code = 0;
    std::uint32_t m_part = 0;
    Conformance m_conformance = Conformance::None;
};

} // namespace PDF
