// "cmap", which maps character codes to glyphs (OpenType specification). Whatever the format of a subtable,
// it is held as a list of mappings.
#pragma once

#include "fonts/formats/sfnttables.h"

#include <optional>

namespace TTF {

struct CMapping {
    std::uint32_t code = 0;
    std::uint16_t glyph = 0;

    bool operator==(const CMapping&) const = default;
};

// Sorts by code. Of several glyphs for one code the first counts.
void SortMappings(std::vector<CMapping>& mappings);

struct CCMapSubtable {
    std::uint16_t platformID = 0;
    std::uint16_t encodingID = 0;
    std::uint16_t format = 4;
    std::uint32_t language = 0;
    std::vector<CMapping> mappings; // by code; codes without a glyph aren't listed
    TTable unread;                  // instead of mappings, when the format isn't understood

    [[nodiscard]] bool Is(std::uint16_t platform, std::uint16_t encoding) const {
        return platformID == platform && encodingID == encoding;
    }
    [[nodiscard]] bool IsUnderstood() const { return unread.empty(); }
    // 0 when there is none.
    [[nodiscard]] std::uint16_t GetGlyph(std::uint32_t code) const;
};

class CCMap {
public:
    std::vector<CCMapSubtable> subtables;

    static CCMap Read(TBytes table);
    // Each subtable keeps its format where that can hold the mappings.
    [[nodiscard]] TTable Write() const;

    [[nodiscard]] const CCMapSubtable* Find(std::uint16_t platform, std::uint16_t encoding) const;
    // The subtable that viewers use for text of a simple font (ISO 32000-1, 9.6.6.4), or null.
    [[nodiscard]] const CCMapSubtable* Select(bool isSymbolic) const;
};

} // namespace TTF
