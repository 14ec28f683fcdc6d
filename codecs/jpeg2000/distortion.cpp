/*
 * Computes by how much each coding decision lowers the squared error, and finds from the running
 * lengths and distortions of a block's passes where cutting it pays best.
 */
#include "codecs/jpeg2000/distortion.h"

#include <cmath>
#include <limits>

void JP2_Distortion_Tables_Init(JP2_T1_Distortion_Tables& tables) {
    // Fixed point with 13 fraction bits: 2.25 becomes 18432.
    const auto fixed = [](double value) { return static_cast<int32_t>(std::floor(value * 8192 + 0.5)); };
    const auto square = [](double value) { return value * value; };
    for (std::size_t i = 0; i < 128; ++i) {
        // The magnitude in units of the bit-plane being coded, and where a decoder will place it.
        const double x = static_cast<double>(i) / 64;
        // For i = 96, x is 1.5 and so is its refined place: the error falls from 0.25 to 0.
        const double refined = x >= 1 ? 1.5 : 0.5;
        tables.irreversibleSignificance[i] = fixed(square(x) - square(x - 1.5));
        tables.irreversibleRefinement[i] = fixed(square(x - 1) - square(x - refined));
        tables.reversibleSignificance[i] = fixed(square(x));
        tables.reversibleRefinement[i] = fixed(square(x - 1));
    }
}

void JP2_Pass_Hull(std::span<const JP2_Pass> passes, JP2_Vector<JP2_Pass_Step>& steps) {
    steps.clear();
    for (uint32_t count = 1; count <= passes.size(); ++count) {
        const JP2_Pass& pass = passes[count - 1];
        if (!steps.empty() && pass.length <= steps.back().length) {
            // Costs nothing, so it comes along.
            steps.back().passes = count;
            continue;
        }
        float slope = 0;
        for (;;) {
            const JP2_Pass before = steps.empty() ? JP2_Pass{} : passes[steps.back().passes - 1];
            const uint32_t cost = pass.length - before.length;
            slope = cost == 0 ? std::numeric_limits<float>::max()
                              : (pass.distortion - before.distortion) / static_cast<float>(cost);
            // Distortions 10 and 40 at lengths 10 and 20 give slopes 1, then 3. The first step is
            // dropped and the second measured from the start: one step of slope 2.
            if (steps.empty() || slope < steps.back().slope) break;
            steps.pop_back();
        }
        steps.push_back({slope, pass.length, count});
    }
}
