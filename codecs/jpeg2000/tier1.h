// Code-block coding (ISO/IEC 15444-1 Annexes C and D): what passes between the codestream side (packets) and
// the sample side (strips and wavelet).
#pragma once

#include "codecs/jpeg2000/structure.h"

#include <span>

// One codeword segment as the packet headers announced it; the data may end earlier.
struct JP2_Segment {
    uint32_t length = 0;
    uint32_t passes = 0;
};

// Everything received for one code-block.
struct JP2_Codeblock_Data {
    static constexpr std::size_t slack = 8;

    // The segments' bytes back to back, in coding order, with `slack` writable bytes behind them.
    std::span<uint8_t> bytes;
    std::span<const JP2_Segment> segments;
    // Magnitude bit-planes that were coded, a region of interest's shift included. Unchecked: may be any
    // number.
    uint32_t bitplanes = 0;
};

// The decoder's packets. Asked once for every code-block that the window needs.
class JP2_Codeblock_Source {
public:
    // False when nothing was received for the block: its samples are 0. What `data` points to lives until the
    // next call.
    virtual bool Read_Codeblock(const JP2_Band& band, uint32_t column, uint32_t row,
                                JP2_Codeblock_Data& data) = 0;

protected:
    ~JP2_Codeblock_Source() = default;
};

// State after one coding pass, everything counted from the start of the block.
struct JP2_Pass {
    uint32_t length = 0;  // bytes that decode all passes up to this one
    float distortion = 0; // by how much they lower the error
};

struct JP2_Coded_Block {
    std::span<const uint8_t> bytes;
    std::span<const JP2_Pass> passes; // in coding order
    uint32_t bitplanes = 0;
};

// The encoder's packets. Given each code-block once, as soon as it is coded; blocks without samples are left
// out.
class JP2_Codeblock_Sink {
public:
    virtual int32_t Write_Codeblock(const JP2_Band& band, uint32_t column, uint32_t row,
                                    const JP2_Coded_Block& block) = 0;

protected:
    ~JP2_Codeblock_Sink() = default;
};

// How much each coded decision lowers the error, with 13 fraction bits, indexed by the magnitude's fraction.
struct JP2_T1_Distortion_Tables {
    std::array<int32_t, 128> irreversibleSignificance;
    std::array<int32_t, 128> irreversibleRefinement;
    std::array<int32_t, 128> reversibleSignificance;
    std::array<int32_t, 128> reversibleRefinement;
};
