#pragma once

#include "mrc/analysis/pageblocks.h"

namespace TIFF {

// Bars and tinted fields are darker than the paper beside them, and yet text stands on them: corrects the
// thresholds there, so that the ground is light and only the text dark. `measured` has 0 for blocks with a
// single tone.
void SeparateTextFromGrounds(CPageBlocks& blocks, const CByteImage& measured);

} // namespace TIFF
