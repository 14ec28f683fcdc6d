// The loops over rows of floats, in which lossy coding spends most of its time beside the arithmetic coder.
#pragma once

#include <cstdint>

// samples += factor * (a + b)
void JP2_Lift_Floats(float* samples, const float* a, const float* b, uint32_t count, float factor);
// To whole steps towards 0, with the sign in bit 31.
void JP2_Quantise_Floats(const float* row, uint32_t count, float step, uint32_t* coefficients);
// The irreversible colour transform (ISO/IEC 15444-1 G.3), in place.
void JP2_Transform_Float_Colors(float* red, float* green, float* blue, uint32_t count);
