// How much the eye notices errors in each band (ISO/IEC 15444-1 Annex J.8 explains the idea).
#pragma once

#include "codecs/jpeg2000/structure.h"

// Modes 1 to 5 stand for growing viewing distances, 8 and 9 for modes 1 and 2 with the levels in reverse; any
// other mode weighs all bands alike. `table` is the component (0 to 2) of a colour-transformed picture, or
// JP2_ACHROMATIC.
constexpr std::size_t JP2_ACHROMATIC = 3;
float JP2_Visual_Weight(uint32_t mode, std::size_t table, const JP2_Band& band, uint32_t levels);
