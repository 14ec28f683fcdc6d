/*
 * Turns the caller's integer samples into wavelet rows and back. On the way in, samples are
 * centred around 0 and, on the irreversible path, scaled; the colour transform then mixes three
 * rows in place. On the way out the inverse transform comes first, then rounding, clipping and the
 * level shift give int32_t values, which packing narrows to the caller's words. Rows are untyped:
 * coding.reversible and wide select int16_t, int32_t or float, so they must match what the memory
 * holds.
 */
#include "codecs/jpeg2000/samples.h"

#include "codecs/jpeg2000/floatrows.h"

#include <bit>
#include <cmath>

namespace {

// How far above one sample unit the transform's unit lies, in bits, on the irreversible path.
int ScaleBits(const JP2_Tile_Component& component) {
    // At depth 8 with 2 guard bits a 16-bit row gets 11 - 2 - 8 = 1, so one sample step is stored
    // as 2; a float row gets 22. The result can be negative: depth 12 gives -3 in a 16-bit row.
    return (component.wide ? 32 : 11) - component.coding.guardBits - component.component.depth;
}

template <typename Word>
Word Swap(Word value) {
    if constexpr (sizeof(Word) == 2) return __builtin_bswap16(value);
    if constexpr (sizeof(Word) == 4) return __builtin_bswap32(value);
    return value;
}

// The sample as a signed number around 0: unsigned ones lose half their range, and bits above the depth are
// ignored.
template <typename Word>
int32_t Centred(Word sample, uint32_t offset, uint32_t mask, uint32_t half) {
    // Adding half before the mask turns signed samples into offset ones, so one subtraction serves
    // both kinds. At depth 8, unsigned 200 gives 200 - 128 = 72; signed 0xFF gives (255 + 128) &
    // 255 = 127, then -1.
    return static_cast<int32_t>(((sample + offset) & mask) - half);
}

template <typename Word, bool SwapBytes>
void ConvertInput(const JP2_Tile_Component& component, const Word* samples, void* row, uint32_t count) {
    const uint32_t half = 1u << (component.component.depth - 1);
    // Formed as a sum because a shift by 32 would be undefined at depth 32.
    const uint32_t mask = half - 1 + half;
    const uint32_t offset = component.component.isSigned ? half : 0;
    const auto convert = [&](auto* to, auto scale) {
        for (uint32_t i = 0; i < count; ++i)
            to[i] = scale(Centred<uint32_t>(SwapBytes ? Swap(samples[i]) : samples[i], offset, mask, half));
    };
    if (component.coding.reversible) {
        if (component.wide)
            convert(static_cast<int32_t*>(row), [](int32_t value) { return value; });
        else
            convert(static_cast<int16_t*>(row), [](int32_t value) { return static_cast<int16_t>(value); });
    } else if (component.wide) {
        const float unit = std::ldexp(1.f, ScaleBits(component));
        convert(static_cast<float*>(row), [unit](int32_t value) { return static_cast<float>(value) * unit; });
    } else {
        // The drivers choose wide rows where the unit would be less than one.
        const int32_t unit = 1 << std::max(ScaleBits(component), 0);
        convert(static_cast<int16_t*>(row),
                [unit](int32_t value) { return static_cast<int16_t>(value * unit); });
    }
}

template <typename Word>
void ConvertInput(const JP2_Tile_Component& component, const void* samples, bool swapBytes, void* row,
                  uint32_t count) {
    const Word* words = static_cast<const Word*>(samples);
    if (swapBytes)
        ConvertInput<Word, true>(component, words, row, count);
    else
        ConvertInput<Word, false>(component, words, row, count);
}

// Both directions calculate unsigned, so that samples beyond all measure wrap.
template <typename T>
void ForwardReversible(T* __restrict r, T* __restrict g, T* __restrict b, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t red = static_cast<uint32_t>(r[i]), green = static_cast<uint32_t>(g[i]),
                       blue = static_cast<uint32_t>(b[i]);
        // With 100, 50 and 30 this stores 230 >> 2 = 57, then -20 and 50. The sum is made signed
        // before the shift so that negative ones round down, which the inverse relies on.
        r[i] = static_cast<T>(static_cast<int32_t>(red + 2 * green + blue) >> 2);
        g[i] = static_cast<T>(blue - green);
        b[i] = static_cast<T>(red - green);
    }
}

void ForwardFixed(int16_t* __restrict r, int16_t* __restrict g, int16_t* __restrict b, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        const int32_t red = r[i], green = g[i], blue = b[i];
        r[i] = static_cast<int16_t>((19595 * red + 38470 * green + 7471 * blue + 32768) >> 16);
        // The + 1 supplies the rounding half, 32768. The two negative factors add up to 32768, so
        // a grey pixel gives exactly 0 in both colour rows.
        g[i] = static_cast<int16_t>(((blue + 1) * 32768 - 21709 * green - 11059 * red) >> 16);
        b[i] = static_cast<int16_t>(((red + 1) * 32768 - 27439 * green - 5329 * blue) >> 16);
    }
}

template <typename T>
void InverseReversible(T* __restrict y0, T* __restrict y1, T* __restrict y2, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t u = static_cast<uint32_t>(y1[i]), v = static_cast<uint32_t>(y2[i]);
        // The forward sum equals 4 * green + u + v, so its quarter rounded down is green plus (u +
        // v) >> 2. Taking off the same rounded term loses nothing: 57 - (30 >> 2) = 50, then red
        // is 50 + 50 = 100 and blue -20 + 50 = 30.
        const uint32_t green =
            static_cast<uint32_t>(y0[i]) - static_cast<uint32_t>(static_cast<int32_t>(u + v) >> 2);
        y0[i] = static_cast<T>(v + green);
        y1[i] = static_cast<T>(green);
        y2[i] = static_cast<T>(u + green);
    }
}

void InverseFixed(int16_t* __restrict y, int16_t* __restrict cb, int16_t* __restrict cr, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        const int32_t luma = y[i];
        // Factors near or above 1 are split into that and a rest, which keeps the sums within 32 bits.
        const int32_t blue = cb[i], red = cr[i];
        // 1.402 is applied as 1 + 26345 / 65536: luma 100 and red 10 give 100 + 10 + 4 = 114.
        y[i] = static_cast<int16_t>(luma + red + ((red * 26345 + 32768) >> 16));
        cb[i] = static_cast<int16_t>(luma - red + ((red * 18734 - blue * 22553 + 32768) >> 16));
        cr[i] = static_cast<int16_t>(luma + blue + ((blue * 50594 + 32768) >> 16));
    }
}

void InverseFloat(float* __restrict y, float* __restrict cb, float* __restrict cr, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        const double luma = y[i], blue = cb[i], red = cr[i];
        y[i] = static_cast<float>(luma + 1.402 * red);
        cb[i] = static_cast<float>(luma - 0.34413 * blue - 0.71414 * red);
        cr[i] = static_cast<float>(luma + 1.772 * blue);
    }
}

template <typename T>
std::array<T*, 3> RowsAs(const std::array<void*, 3>& rows) {
    return {static_cast<T*>(rows[0]), static_cast<T*>(rows[1]), static_cast<T*>(rows[2])};
}

template <typename Word, bool SwapBytes>
void Pack(const int32_t* values, void* samples, uint32_t count) {
    Word* to = static_cast<Word*>(samples);
    for (uint32_t i = 0; i < count; ++i) {
        // Narrowing keeps the low bits, so -1 becomes 0xFFFF in a 16-bit word.
        const Word word = static_cast<Word>(values[i]);
        to[i] = SwapBytes ? Swap(word) : word;
    }
}

} // namespace

void JP2_Convert_Input(const JP2_Tile_Component& component, const void* samples, bool swapBytes, void* row,
                       uint32_t count) {
    switch (JP2_Sample_Bytes(component.component.depth)) {
    case 1:
        return ConvertInput<uint8_t>(component, samples, false, row, count);
    case 2:
        return ConvertInput<uint16_t>(component, samples, swapBytes, row, count);
    default:
        return ConvertInput<uint32_t>(component, samples, swapBytes, row, count);
    }
}

void JP2_Forward_Color_Transform(const JP2_Tile_Component& component, const std::array<void*, 3>& rows,
                                 uint32_t count) {
    // T is deduced from the function passed in, so the untyped rows are cast to the very type that
    // this function works on.
    const auto transform = [&]<typename T>(void (*function)(T*, T*, T*, uint32_t)) {
        const auto [r, g, b] = RowsAs<T>(rows);
        function(r, g, b, count);
    };
    if (component.coding.reversible)
        component.wide ? transform(ForwardReversible<int32_t>) : transform(ForwardReversible<int16_t>);
    else
        component.wide ? transform(JP2_Transform_Float_Colors) : transform(ForwardFixed);
}

void JP2_Inverse_Color_Transform(const JP2_Tile_Component& component, const std::array<void*, 3>& rows,
                                 uint32_t count) {
    const auto transform = [&]<typename T>(void (*function)(T*, T*, T*, uint32_t)) {
        const auto [y, cb, cr] = RowsAs<T>(rows);
        function(y, cb, cr, count);
    };
    if (component.coding.reversible)
        component.wide ? transform(InverseReversible<int32_t>) : transform(InverseReversible<int16_t>);
    else
        component.wide ? transform(InverseFloat) : transform(InverseFixed);
}

void JP2_Convert_Output(const JP2_Tile_Component& component, const void* row, bool bitonalAsGray,
                        int32_t* values, uint32_t count) {
    const uint32_t depth = component.component.depth;
    // The depth must be 1 to 32, as the shifts use depth - 1. Depth 8 gives -128 to 127, depth 32
    // the whole int32_t range.
    const int32_t high = static_cast<int32_t>((1u << (depth - 1)) - 1);
    const int32_t low = -high - 1;
    // A 1-bit component has the centred values -1 and 0. Shift 1 and factor 255 turn them into 0
    // and 255, for signed samples too.
    const bool spread = bitonalAsGray && depth == 1;
    // Unsigned samples got back the half of their range that the level shift took.
    const uint32_t shift = component.component.isSigned && !spread ? 0 : 1u << (depth - 1);
    const uint32_t factor = spread ? 255 : 1;
    const auto convert = [&](const auto* from, auto rounded) {
        for (uint32_t i = 0; i < count; ++i) {
            const int32_t value = std::clamp<int32_t>(rounded(from[i]), low, high);
            // Added unsigned, so that at depth 32 the value 2147483647 plus 2^31 gives the bit
            // pattern 0xFFFFFFFF instead of overflowing.
            values[i] = static_cast<int32_t>((static_cast<uint32_t>(value) + shift) * factor);
        }
    };
    const int bits = ScaleBits(component);
    if (component.coding.reversible) {
        const auto same = [](int32_t value) { return value; };
        component.wide ? convert(static_cast<const int32_t*>(row), same)
                       : convert(static_cast<const int16_t*>(row), same);
    } else if (component.wide) {
        const float unit = std::ldexp(1.f, -bits);
        // Clipping happens while the value is still a float, because converting one outside the
        // int32_t range is undefined. The upper bound is the largest float below 2^(depth - 1).
        const float lowest = static_cast<float>(low), highest = std::nextafter(-lowest, 0.f);
        convert(static_cast<const float*>(row), [=](float value) {
            const float nearest = std::min(std::max(value * unit + 0.5f, lowest), highest);
            const int32_t truncated = static_cast<int32_t>(nearest);
            // Truncation goes towards 0, so negative fractions need one less: -1.3 truncates to
            // -1, which is greater, and becomes -2.
            return truncated - (static_cast<float>(truncated) > nearest);
        });
    } else if (bits >= 1) {
        // Half a unit added before the shift rounds to nearest: with bits = 1, 5 gives 6 >> 1 = 3.
        const int32_t half = 1 << (bits - 1);
        convert(static_cast<const int16_t*>(row), [=](int32_t value) { return (value + half) >> bits; });
    } else {
        // Drivers take 16-bit rows only up to few bits beyond.
        const int64_t unit = int64_t{1} << std::min(-bits, 31);
        // One row step is worth one or more sample steps here: at bits = -3, 5 becomes 40. The
        // product is clipped in 64 bits, since it may not fit into 32.
        convert(static_cast<const int16_t*>(row), [=](int32_t value) {
            return static_cast<int32_t>(std::clamp<int64_t>(value * unit, low, high));
        });
    }
}

void JP2_Pack_Samples(const int32_t* values, uint32_t depth, bool swapBytes, void* samples, uint32_t count) {
    switch (JP2_Sample_Bytes(depth)) {
    case 1:
        return Pack<uint8_t, false>(values, samples, count);
    case 2:
        return swapBytes ? Pack<uint16_t, true>(values, samples, count)
                         : Pack<uint16_t, false>(values, samples, count);
    default:
        return swapBytes ? Pack<uint32_t, true>(values, samples, count)
                         : Pack<uint32_t, false>(values, samples, count);
    }
}
