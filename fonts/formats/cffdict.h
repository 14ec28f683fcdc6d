// The dictionaries of a font file: operands, each group followed by the operator that names its value.
#pragma once

#include "fonts/formats/cff.h"

#include <functional>

namespace CFF {

// Where the file keeps what a dictionary refers to; 0 is nowhere.
struct TReferences {
    std::int32_t charset = 0;
    std::int32_t encoding = 0;
    std::int32_t charStrings = 0;
    std::int32_t privateSize = 0;
    std::int32_t privateOffset = 0;
    std::int32_t subrs = 0; // counted from the Private DICT
    std::int32_t fdArray = 0;
    std::int32_t fdSelect = 0;
    bool isCIDKeyed = false;
};

using TGetString = std::function<std::string(std::uint16_t)>;
using TPutString = std::function<std::uint16_t(std::string_view)>;

// Adds what one DICT says. False when it is damaged.
[[nodiscard]] bool ReadDict(CData bytes, const TGetString& getString, CDictionary& to,
                            TReferences& references);

// Values that a reader assumes anyway are left out.
[[nodiscard]] std::vector<std::uint8_t> WriteTopDict(const CDictionary& from, const TReferences& references,
                                                     const TPutString& putString);
[[nodiscard]] std::vector<std::uint8_t> WritePrivateDict(const CDictionary& from, std::int32_t subrs);

} // namespace CFF
