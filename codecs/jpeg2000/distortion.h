// What rate allocation knows about the error: how much each coded decision lowers it, and at which passes a
// code-block is best cut.
#pragma once

#include "codecs/jpeg2000/tier1.h"

void JP2_Distortion_Tables_Init(JP2_T1_Distortion_Tables& tables);

// A run of passes that goes into a layer as a whole. Passes and length count from the start of the block.
struct JP2_Pass_Step {
    float slope;     // by how much the error falls for each byte of this step
    uint32_t length; // bytes that decode everything up to the end of this step
    uint32_t passes;
};

// Reduces the passes of a block to the convex hull of error over length, so that the slopes fall from step to
// step. The last step always ends with the last pass.
void JP2_Pass_Hull(std::span<const JP2_Pass> passes, JP2_Vector<JP2_Pass_Step>& steps);
