// The lifting steps of both wavelet filters (ISO/IEC 15444-1 Annex F) for each sample type.
//
// Samples at even positions carry the low band, those at odd positions the high band. Step 1 changes the odd
// samples by their even neighbours, step 2 the even ones by their odd neighbours, and so on in turn; the
// inverse subtracts the same amounts in reverse order. The 9/7 filter's final scaling is left out: it is part
// of the quantisation steps.
#pragma once

#include "codecs/jpeg2000/floatrows.h"

#include <concepts>
#include <cstdint>

// Signed overflow in hostile streams must wrap rather than be undefined.
constexpr int32_t JP2_Wrapping_Multiply(int32_t factor, int32_t value) {
    return static_cast<int32_t>(static_cast<uint32_t>(factor) * static_cast<uint32_t>(value));
}
constexpr int32_t JP2_Wrapping_Add(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}

template <typename T>
struct JP2_Filter_53 {
    using Sample = T;
    static constexpr int steps = 2;

    template <int Step>
    static int32_t Amount(int32_t a, int32_t b) {
        const int32_t sum = JP2_Wrapping_Add(a, b);
        return Step == 1 ? -(sum >> 1) : JP2_Wrapping_Add(sum, 2) >> 2;
    }
    static T Add(T sample, int32_t amount) { return static_cast<T>(JP2_Wrapping_Add(sample, amount)); }
    static T Subtract(T sample, int32_t amount) { return static_cast<T>(JP2_Wrapping_Add(sample, -amount)); }
    // A single sample at an odd position is all high band.
    static T Double(T sample) { return Add(sample, sample); }
    static T Halve(T sample) { return static_cast<T>(sample >> 1); }
};

struct JP2_Filter_97_Fixed {
    using Sample = int16_t;
    static constexpr int steps = 4;

    template <int Step>
    static int32_t Amount(int32_t a, int32_t b) {
        constexpr int32_t factor = Step == 1 ? -103949 : Step == 2 ? -3472 : Step == 3 ? 57862 : 29066;
        return JP2_Wrapping_Add(JP2_Wrapping_Multiply(factor, a + b), 32768) >> 16;
    }
    static int16_t Add(int16_t sample, int32_t amount) { return static_cast<int16_t>(sample + amount); }
    static int16_t Subtract(int16_t sample, int32_t amount) { return static_cast<int16_t>(sample - amount); }
    static int16_t Double(int16_t sample) { return Add(sample, sample); }
    static int16_t Halve(int16_t sample) { return static_cast<int16_t>(sample >> 1); }
};

struct JP2_Filter_97_Float {
    using Sample = float;
    static constexpr int steps = 4;

    // Of the sum of both neighbours.
    template <int Step>
    static constexpr float factor = Step == 1   ? -1.5861343f
                                    : Step == 2 ? -0.052980117f
                                    : Step == 3 ? 0.8829111f
                                                : 0.44350687f;
    static float Double(float sample) { return sample + sample; }
    static float Halve(float sample) { return sample * 0.5f; }
};

// One step over a whole row: each sample by its neighbours a[i] and b[i].
template <typename Filter, int Step, bool Inverse>
void JP2_Lift(typename Filter::Sample* __restrict samples, const typename Filter::Sample* a,
              const typename Filter::Sample* b, uint32_t count) {
    if constexpr (std::same_as<Filter, JP2_Filter_97_Float>) {
        constexpr float factor = Filter::template factor<Step>;
        JP2_Lift_Floats(samples, a, b, count, Inverse ? -factor : factor);
    } else {
        for (uint32_t i = 0; i < count; ++i) {
            const auto amount = Filter::template Amount<Step>(a[i], b[i]);
            samples[i] = Inverse ? Filter::Subtract(samples[i], amount) : Filter::Add(samples[i], amount);
        }
    }
}

// The same along a row that is split into its low and high half: sample i lies between from[i + offset] and
// from[i + offset + 1], and at an end without a second neighbour the first counts twice.
template <typename Filter, int Step, bool Inverse>
void JP2_Lift_Along(typename Filter::Sample* samples, uint32_t count, const typename Filter::Sample* from,
                    uint32_t fromCount, int offset) {
    uint32_t begin = 0, end = count;
    if (offset < 0) {
        JP2_Lift<Filter, Step, Inverse>(samples, from, from, 1);
        begin = 1;
    }
    if (end > begin && static_cast<int64_t>(end) + offset >= fromCount) {
        --end;
        const typename Filter::Sample* last = from + fromCount - 1;
        JP2_Lift<Filter, Step, Inverse>(samples + end, last, last, 1);
    }
    from += static_cast<int64_t>(begin) + offset;
    JP2_Lift<Filter, Step, Inverse>(samples + begin, from, from + 1, end - begin);
}
