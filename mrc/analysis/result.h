// What the analysis of a page has found.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace TIFF {

// A rectangle of pixels, or of blocks of them; right and bottom lie just outside.
struct CRegion {
    std::int32_t left = 0, top = 0, right = 0, bottom = 0;

    [[nodiscard]] std::int32_t GetWidth() const { return right - left; }
    [[nodiscard]] std::int32_t GetHeight() const { return bottom - top; }
    bool operator==(const CRegion&) const = default;
};

struct COCRText {
    enum class Family { Serif, Sans, Mono };
    enum Style : std::uint32_t { Barcode = 1, Bold = 2, Italic = 4, Underline = 8, Strikeout = 16 };

    double fontSize = 0;
    std::string fontName; // "Barcode", or "BarcodeHex" where the text is hexadecimal, marks a barcode
    Family fontFamily = Family::Serif;
    std::uint32_t fontStyles = 0;
    std::int32_t baseline = 0;    // of the text turned upright
    std::int32_t orientation = 0; // degrees from 0 to 359
    CRegion box;
    std::string text; // UTF-8

    [[nodiscard]] bool IsBarcode() const { return fontName.starts_with("Barcode"); }
};

struct COCRResult {
    std::vector<COCRText> texts;   // in the order in which they were recognised
    std::vector<CRegion> pictures; // photographs
    bool isBlank = false;
};

struct CPageDescription {
    std::uint32_t width = 0, height = 0;     // pixels
    double resolutionX = 0, resolutionY = 0; // pixels per inch
    std::int32_t orientation = 0;            // degrees
    double skew = 0;                         // radians
    std::string imageName;
};

} // namespace TIFF
