// How an image divides into tiles, tile-components, resolutions, bands, precincts and code-blocks (ISO/IEC
// 15444-1 Annex B). Encoder and decoder build their tiles with the same functions, so both cut alike.
//
// Code-blocks are addressed by their column and row in the band's own grid, which is anchored at the band's
// origin (0, 0): block (c, r) covers [c << xcb, (c + 1) << xcb) x [r << ycb, (r + 1) << ycb), clipped to the
// band. Precincts never cut a block, so every block belongs to exactly one of them.
#pragma once

#include "codecs/jpeg2000/memory.h"

#include <algorithm>
#include <array>

// x1 and y1 are exclusive.
struct JP2_Rect {
    uint32_t x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    uint32_t Width() const { return x1 > x0 ? x1 - x0 : 0; }
    uint32_t Height() const { return y1 > y0 ? y1 - y0 : 0; }
    uint64_t Area() const { return uint64_t{Width()} * Height(); }
    bool Empty() const { return x1 <= x0 || y1 <= y0; }
    bool operator==(const JP2_Rect&) const = default;
};

JP2_Rect JP2_Intersect(const JP2_Rect& a, const JP2_Rect& b);

constexpr uint32_t JP2_Ceil_Div(uint64_t value, uint64_t divisor) {
    return static_cast<uint32_t>((value + divisor - 1) / divisor);
}
constexpr uint32_t JP2_Ceil_Shift(uint64_t value, uint32_t shift) {
    return shift > 32 ? value != 0 : static_cast<uint32_t>((value + (uint64_t{1} << shift) - 1) >> shift);
}

constexpr uint32_t JP2_MAX_LEVELS = 32;
constexpr uint32_t JP2_MAX_BANDS = 3 * JP2_MAX_LEVELS + 1;

// Bits of a code-block style byte (ISO/IEC 15444-1 Table A.19).
enum JP2_Codeblock_Style : uint8_t {
    JP2_STYLE_BYPASS = 1,
    JP2_STYLE_RESET = 2,
    JP2_STYLE_TERMINATE = 4,
    JP2_STYLE_CAUSAL = 8,
    JP2_STYLE_PREDICTABLE = 16,
    JP2_STYLE_SEGMENTATION = 32
};

enum class JP2_Quantization : uint8_t { None, Derived, Expounded };
enum class JP2_Progression : uint8_t { LRCP, RLCP, RPCL, PCRL, CPRL };
enum class JP2_Orientation : uint8_t { LL, HL, LH, HH };

// What COD or COC and QCD or QCC say about one component of one tile.
struct JP2_Component_Coding {
    uint8_t levels = 5;
    uint8_t xcb = 6, ycb = 6; // exponents of the nominal code-block size
    uint8_t style = 0;        // JP2_Codeblock_Style bits
    bool reversible = true;   // 5/3 wavelet; else 9/7
    JP2_Quantization quantization = JP2_Quantization::None;
    uint8_t guardBits = 2;
    uint8_t roiShift = 0;
    std::array<uint8_t, JP2_MAX_LEVELS + 1> precincts; // PPx in the low nibble, PPy in the high one
    // Index 0 is LL; resolution r has HL, LH and HH from 3 * (r - 1) + 1 on.
    std::array<uint8_t, JP2_MAX_BANDS> exponents{};
    std::array<uint16_t, JP2_MAX_BANDS> mantissas{};

    JP2_Component_Coding() { precincts.fill(0xFF); }
};

struct JP2_Tile_Coding {
    JP2_Progression progression = JP2_Progression::LRCP;
    uint16_t layers = 1;
    bool colorTransform = false; // over components 0 to 2
    bool sop = false;
    bool eph = false;

    bool operator==(const JP2_Tile_Coding&) const = default;
};

struct JP2_Component {
    uint8_t depth = 0; // bits per sample
    bool isSigned = false;
    uint8_t xrsiz = 1, yrsiz = 1;

    bool operator==(const JP2_Component&) const = default;
};

// The reference grid of SIZ.
struct JP2_Image {
    explicit JP2_Image(std::pmr::memory_resource* memory) : components(memory) {}

    uint32_t xsiz = 0, ysiz = 0, xosiz = 0, yosiz = 0;
    uint32_t xtsiz = 0, ytsiz = 0, xtosiz = 0, ytosiz = 0;
    uint32_t tilesAcross = 1, tilesDown = 1;
    uint32_t fileFormat = JP2_FORMAT_JP2;
    bool wideSamples = false;
    JP2_Vector<JP2_Component> components;

    uint32_t Tile_Count() const { return tilesAcross * tilesDown; }
    JP2_Rect Tile_Bounds(uint32_t tile) const;
    // An area of the reference grid on a component's own grid.
    JP2_Rect Component_Area(const JP2_Rect& area, uint32_t component) const;
};

struct JP2_Band {
    JP2_Rect bounds;
    JP2_Orientation orientation = JP2_Orientation::LL;
    uint8_t resolution = 0;
    uint8_t level = 0;          // decomposition level: NL for LL, NL - r + 1 for the others
    uint8_t xcb = 0, ycb = 0;   // exponents of the code-block size, limited by the precincts
    uint16_t index = 0;         // in exponents and mantissas
    uint32_t magnitudeBits = 0; // Mb, without a region of interest's shift

    // Filled by quantise.cpp.
    float quantStep = 1;
    float distortionWeight = 0;
    float dequantStep = 1;
    int32_t dequantStepFixed = 1 << 26;

    // Decoder: the part of the band that the requested region needs, filter margins included.
    JP2_Rect window;

    // First and one past the last code-block in both directions, over the whole band.
    JP2_Rect Blocks() const { return Blocks(bounds); }
    JP2_Rect Blocks(const JP2_Rect& area) const;
    // Samples covered by one code-block, in band coordinates.
    JP2_Rect Block_Bounds(uint32_t column, uint32_t row) const;
};

struct JP2_Resolution {
    JP2_Rect bounds;
    uint8_t ppx = 15, ppy = 15;
    uint32_t precinctsAcross = 0, precinctsDown = 0; // 0 where the resolution is empty
    uint8_t bandCount = 0;                           // 1 (LL) at resolution 0, else 3 (HL, LH, HH)
    std::array<JP2_Band, 3> bands;

    uint64_t Precincts() const { return uint64_t{precinctsAcross} * precinctsDown; }
    // The code-blocks of a band that lie in a precinct; empty where they don't meet.
    JP2_Rect Precinct_Blocks(uint64_t precinct, uint32_t band) const;
    // The precinct that holds a code-block.
    uint64_t Precinct_Of_Block(uint32_t band, uint32_t column, uint32_t row) const;
};

struct JP2_Tile_Component {
    explicit JP2_Tile_Component(std::pmr::memory_resource* memory) : resolutions(memory) {}

    JP2_Component component;
    JP2_Component_Coding coding;
    JP2_Rect bounds;
    // Samples and coefficients in 32 bits (integers for 5/3, floats for 9/7), else in 16. Set by the driver
    // before the wavelet is made.
    bool wide = false;
    JP2_Vector<JP2_Resolution> resolutions; // levels + 1, the lowest first
    // Decoder: the part of the bounds that the requested region needs.
    JP2_Rect window;

    // Cuts the component from bounds and coding. Precedes everything that reads the resolutions.
    void Build();
    // Largest magnitude bit count over all bands, from which the drivers choose the sample width.
    uint32_t Max_Magnitude_Bits() const;
    // Decoder: marks what is needed of each band for an area of the component.
    void Set_Window(const JP2_Rect& area);
};

struct JP2_Tile {
    explicit JP2_Tile(std::pmr::memory_resource* memory) : components(memory) {}

    uint32_t index = 0;
    JP2_Rect bounds;
    JP2_Tile_Coding coding;
    JP2_Vector<JP2_Tile_Component> components;
};
