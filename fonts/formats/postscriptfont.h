// What Type 1 and Compact Font Format programs say about a font in the same words.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace PS {

inline constexpr std::string_view kNotDefined = ".notdef";

// Texts are empty when the font has none.
struct FontValues {
    std::string version;
    std::string notice;
    std::string copyright;
    std::string fullName;
    std::string familyName;
    std::string weight;
    double italicAngle = 0;
    bool isFixedPitch = false;
    double underlinePosition = -100;
    double underlineThickness = 50;
    std::int32_t paintType = 0;
    double strokeWidth = 0;
    std::int32_t uniqueId = 0;
    std::array<double, 6> fontMatrix{0.001, 0, 0, 0.001, 0, 0};
    std::array<double, 4> fontBBox{};

    // How glyphs are fitted to pixels.
    std::vector<double> blueValues;
    std::vector<double> otherBlues;
    std::vector<double> familyBlues;
    std::vector<double> familyOtherBlues;
    double blueScale = 0.039625;
    double blueShift = 7;
    double blueFuzz = 1;
    double stdHW = 0;
    double stdVW = 0;
    std::vector<double> stemSnapH;
    std::vector<double> stemSnapV;
    bool forceBold = false;
    std::int32_t languageGroup = 0;
    double expansionFactor = 0.06;
};

} // namespace PS
