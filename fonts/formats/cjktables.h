// The CMaps and character collections that PDF files may use without holding them (ISO 32000-1, 9.7.5.2).
#pragma once

#include "fonts/formats/codemap.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

// The characters that the CIDs of a collection show.
struct CCJKOrdering {
    struct CSequence {
        std::uint16_t cid;
        std::u16string text;
    };

    std::string_view name;
    CCodeRangeArray characters;
    std::vector<CSequence> sequences; // CIDs with more than one UTF-16 unit, in ascending order

    // False for Identity, whose CIDs mean nothing outside their font.
    [[nodiscard]] bool HasUnicode() const { return characters.size() > 1; }
    // Empty when unknown. Identity gives characters of the private use area, which tell its CIDs apart.
    [[nodiscard]] std::u16string GetUnicode(std::uint16_t cid) const;
};

// Both unpack their table on first use and keep it; safe to call from every thread. Null for unknown names.
[[nodiscard]] std::shared_ptr<const CCodeMap> FindPredefinedCMap(std::string_view name);
// CNS1, GB1, Japan1, Korea1 or Identity.
[[nodiscard]] const CCJKOrdering* FindCJKOrdering(std::string_view name);

} // namespace PDF
