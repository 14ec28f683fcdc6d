// CMaps (ISO 32000-1, 9.7.5): how the strings of a composite font fall into codes, and the CID of each.
#pragma once

#include "fonts/formats/coderanges.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

// A character code as it stands in a string, its first byte highest. <20> and <0020> are different codes.
struct CCharacterCode {
    std::uint32_t value = 0;
    int length = 1; // bytes
    bool operator==(const CCharacterCode&) const = default;
};

inline constexpr int kLongestCode = 4;

// All bytes of a string as one code. Damaged files have strings that are longer than any code.
[[nodiscard]] CCharacterCode ParseCode(std::string_view bytes);

// Plain data, complete once it is shared.
struct CCodeMap {
    // Each byte of a code lies between the same bytes of both ends.
    struct CCodeSpace {
        int length = 2;
        std::uint32_t first = 0;
        std::uint32_t last = 0xFFFF;
    };

    // Codes without characters, which have one CID for all.
    struct CUndefinedRange {
        int length = 1;
        std::uint32_t first = 0;
        std::uint32_t last = 0;
        std::uint16_t cid = 0;
    };

    std::string name = "Unknown";
    std::string ordering; // the character collection of its CIDs
    bool isVertical = false;
    std::vector<CCodeSpace> codeSpaces;
    std::array<CCodeRangeArray, kLongestCode> cids; // by length of the code
    std::vector<CUndefinedRange> undefined;
    // Answers what this map doesn't.
    std::shared_ptr<const CCodeMap> parent;

    // The code that a text begins with; never longer than the text. Text that is no code of the map is
    // skipped as far as readers do (ISO 32000-1, 9.7.6.3).
    [[nodiscard]] CCharacterCode ReadCode(std::string_view text) const;
    [[nodiscard]] std::optional<std::uint16_t> GetCID(CCharacterCode code) const;
    // False for codes of undefined ranges, too.
    [[nodiscard]] bool HasCharacter(CCharacterCode code) const { return FindOwnCID(code).has_value(); }
    [[nodiscard]] std::optional<CCharacterCode> FindCode(std::uint16_t cid) const;
    // 1 or 2 when all codes are that long, else 0.
    [[nodiscard]] int GetCodeLength() const;
    // Every code of one or two bytes is its own CID.
    [[nodiscard]] bool IsIdentity() const;
    // The highest CID and one more.
    [[nodiscard]] std::uint32_t GetCIDCount() const;

private:
    [[nodiscard]] std::optional<std::uint16_t> FindOwnCID(CCharacterCode code) const;
    [[nodiscard]] const std::vector<CCodeSpace>& GetCodeSpaces() const;
    [[nodiscard]] bool IsEmpty() const;
};

} // namespace PDF
