#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace TIFF {

// All zero. Faster than a plain vector where they are many.
[[nodiscard]] std::vector<unsigned char> MakeSamples(std::size_t count);

// A raster in memory. Rows begin at a byte; 1-bit pixels have the high bit first, 24-bit pixels are three
// bytes.
struct COCRImage {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::uint32_t bitsPerPixel = 0; // 1, 8 or 24
    double resolutionX = 0, resolutionY = 0;
    std::vector<unsigned char> pixels;

    COCRImage() = default;
    // All zero.
    COCRImage(std::uint32_t columns, std::uint32_t rows, std::uint32_t bits);

    [[nodiscard]] std::size_t GetRowSize() const { return (std::size_t{width} * bitsPerPixel + 7) / 8; }
    [[nodiscard]] unsigned char* GetRow(std::size_t y) { return pixels.data() + y * GetRowSize(); }
    [[nodiscard]] const unsigned char* GetRow(std::size_t y) const {
        return pixels.data() + y * GetRowSize();
    }
};

// Turns and mirrors an image that is stored as TIFF's Orientation says.
[[nodiscard]] COCRImage MakeUpright(const COCRImage& image, std::uint32_t orientation);

// Twice as wide and as high, with smooth edges. Of an image with 8 bits a sample.
[[nodiscard]] COCRImage Double(const COCRImage& image);

// Black for white, and the other way round.
[[nodiscard]] COCRImage Invert(COCRImage image);

// One bit a pixel, set for those brighter than the threshold.
[[nodiscard]] COCRImage Binarize(const COCRImage& image, int threshold);

// Of an image with 8 bits a sample, each channel by itself.
struct CColorRange {
    std::array<unsigned char, 3> darkest{255, 255, 255};
    std::array<unsigned char, 3> brightest{};
};
[[nodiscard]] CColorRange FindRange(const COCRImage& image);
// That of the colour half way between the two.
[[nodiscard]] std::uint8_t ComputeMiddleBrightness(const COCRImage& image);

} // namespace TIFF
