// ToUnicode maps (ISO 32000-1, 9.10.3).
#pragma once

#include "fonts/formats/coderanges.h"
#include "pdf/fonts/cmapencoding.h"
#include "pdf/fonts/encoding.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

// The text that a font gives its codes, above what its encoding says. Files map the codes of their strings;
// here keys are codes for simple fonts and CIDs for composite ones, as everywhere in the library.
// Belongs to its font, which also owns the encoding and keeps it longer.
class CToUnicode final : public IToUnicode {
public:
    explicit CToUnicode(const CEncoding& encoding)
        : m_encoding(encoding), m_texts(std::make_shared<CTexts>()) {}
    // By the ToUnicode entry of a font: a stream, or the name of an Identity CMap. Null when the stream
    // contradicts itself; a map that knows no more than the encoding when it can't be read.
    [[nodiscard]] static std::unique_ptr<CToUnicode> Read(const CObjectPtr& object,
                                                          const CEncoding& encoding);
    // The map that a font has read, for another one whose encoding gives the same codes the same CIDs.
    CToUnicode(const CToUnicode& map, const CEncoding& encoding)
        : m_encoding(encoding), m_texts(map.m_texts) {}

    [[nodiscard]] bool HasUnicode() const override;
    [[nodiscard]] std::u16string GetUnicode(std::uint16_t code) const override;
    // Without asking the encoding.
    [[nodiscard]] std::u16string GetOwnUnicode(std::uint16_t code) const;
    bool GetUnicodes(std::span<char16_t> unicodes) const override;
    [[nodiscard]] std::bitset<128> GetUnicodeRanges() const override;
    [[nodiscard]] std::optional<std::uint16_t> GetCode(char16_t character) const override;

    void Clear();
    void SetUnicode(std::uint16_t code, char16_t character);
    // The text of the first code; its last unit goes up by one with each further code. Call Normalize after
    // the last one, before anything else.
    void AddRange(std::uint16_t first, std::uint16_t last, std::u16string_view text);
    void Normalize();

private:
    friend class CToUnicodeReader;

    struct CSequence {
        std::uint16_t first;
        std::uint16_t last;
        std::u16string text;
    };

    struct CTexts {
        CCodeRangeArray characters;
        std::vector<CSequence> sequences; // texts of more than one unit
        const CCJKOrdering* ordering = nullptr;
    };

    const CEncoding& m_encoding;
    std::shared_ptr<CTexts> m_texts;
};

// Whether a ToUnicode CMap can be written for such an encoding: its codes must be its CIDs.
[[nodiscard]] bool CanWriteToUnicode(const CEncoding& encoding);
// The text of a ToUnicode stream for the codes below `count` (0 for all) that are marked as used; without
// marks all are. Empty when it can't be written.
[[nodiscard]] std::string WriteToUnicode(const IToUnicode& map, const CEncoding& encoding,
                                         std::u16string_view fontName, const std::vector<bool>& used = {},
                                         std::uint32_t count = 0);

} // namespace PDF
