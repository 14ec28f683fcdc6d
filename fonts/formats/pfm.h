// Printer Font Metrics: the file beside a .pfb file that tells a spooler how wide the font's characters are.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace PFM {

// Created with what holds for any PostScript font; the rest of the record is the same in every file.
class CPFM {
public:
    std::string faceName;
    std::string postScriptName;
    std::int32_t ascent = -1;
    std::int32_t internalLeading = -1;
    std::int32_t externalLeading = 196;
    std::int32_t italic = 0;
    std::int32_t weight = 400;
    std::int32_t pitchAndFamily = 16;
    std::int32_t averageWidth = 500;
    std::int32_t maximumWidth = 1000;
    std::int32_t firstCharacter = 32;
    std::int32_t lastCharacter = 255;
    std::int32_t capHeight = -1;
    std::int32_t xHeight = -1;
    std::array<std::int32_t, 256> widths; // by code

    CPFM() { widths.fill(500); }

    void Write(std::vector<std::uint8_t>& to) const;
};

} // namespace PFM
