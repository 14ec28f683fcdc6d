/*
 * Chooses the quantisation step of each band for the encoder and rebuilds the steps from exponents
 * and mantissas for the decoder. JP2_Quantise_Setup starts from a base step, divides it by the
 * band's norm where steps are set per band, coarsens it for the wanted size or quality, and rounds
 * it to a StepSize. It also derives the distortion weight, which tells how much an error of one
 * step matters. JP2_Dequantise_Setup must use the same exponent, guard bit and gain rules, or the
 * two sides would scale coefficients differently.
 */
#include "codecs/jpeg2000/quantise.h"

#include "codecs/jpeg2000/visualweights.h"

#include <cmath>

namespace {

// Sums of squares of the one-dimensional synthesis basis functions by decomposition level: how much an error
// in a coefficient weighs in the picture.
struct FilterNorms {
    // Entry 0 is 1 because no filter has been applied there; MakeNorms fills the levels from 1 on.
    std::array<float, JP2_MAX_LEVELS + 1> low{1};
    std::array<float, JP2_MAX_LEVELS + 1> high{1};
};

// Autocorrelation at distances -8 to 8 of a symmetric filter given from its centre tap on.
using Correlation = std::array<double, 17>;

// The index 8 + a - b runs from 0 to 16, and entry 8, distance zero, is the sum of squares. The
// taps 1 and 0.5 give 1 + 2 * 0.25 = 1.5 there.
Correlation Correlate(const std::array<double, 5>& taps) {
    Correlation result{};
    for (int a = -4; a <= 4; ++a)
        for (int b = -4; b <= 4; ++b)
            result[static_cast<std::size_t>(8 + a - b)] +=
                taps[static_cast<std::size_t>(std::abs(a))] * taps[static_cast<std::size_t>(std::abs(b))];
    return result;
}

// One level more: upsampled by two and filtered by the low-pass filter.
Correlation Expand(const Correlation& function, const Correlation& lowPass) {
    // Cutting off at distance 8 loses nothing that is needed: an entry n draws on entries k with
    // |n - 2k| up to 8, so for |n| up to 8 no k beyond 8 takes part.
    Correlation result{};
    for (int n = -8; n <= 8; ++n)
        for (int k = -8; k <= 8; ++k)
            if (std::abs(n - 2 * k) <= 8)
                result[static_cast<std::size_t>(8 + n)] += function[static_cast<std::size_t>(8 + k)] *
                                                           lowPass[static_cast<std::size_t>(8 + n - 2 * k)];
    return result;
}

FilterNorms MakeNorms(const std::array<double, 5>& lowTaps, const std::array<double, 5>& highTaps) {
    FilterNorms norms;
    const Correlation lowPass = Correlate(lowTaps);
    Correlation low = lowPass, high = Correlate(highTaps);
    for (std::size_t level = 1; level <= JP2_MAX_LEVELS; ++level) {
        norms.low[level] = static_cast<float>(low[8]);
        norms.high[level] = static_cast<float>(high[8]);
        low = Expand(low, lowPass);
        high = Expand(high, lowPass);
    }
    return norms;
}

const FilterNorms& NormsOf(bool reversible) {
    // Both tables are computed once, on first use. Taps that a list leaves out are zero.
    static const FilterNorms norms53 = MakeNorms({1, 0.5}, {0.75, -0.25, -0.125});
    static const FilterNorms norms97 = MakeNorms(
        {1.115087052456994, 0.591271763114247, -0.057543526228500, -0.091271763114247},
        {1.205898036472720, -0.533728236885750, -0.156446533057980, 0.033728236885750, 0.053497514821620});
    return reversible ? norms53 : norms97;
}

// A band's squared norm is the product of its horizontal and vertical sums of squares. The root of
// that is the plain table entry where both directions use the same filter, and a square root
// remains for the mixed bands. On the reversible path, bands other than LL take the low norm of
// the level before, which needs a level of at least 1.
float BandNorm(const JP2_Band& band, bool reversible) {
    const FilterNorms& norms = NormsOf(reversible);
    if (band.orientation == JP2_Orientation::LL) return norms.low[band.level];
    if (reversible) return norms.low[band.level - 1u];
    if (band.orientation == JP2_Orientation::HH) return norms.high[band.level];
    return std::sqrt(norms.low[band.level] * norms.high[band.level]);
}

// How much an error in a colour-transformed component weighs in the picture.
float ColorWeight(std::size_t component, bool reversible) {
    constexpr std::array<float, 3> rct = {1.7321f, 0.8292f, 0.8292f};
    constexpr std::array<float, 3> ict = {1.7321f, 1.8051f, 1.5734f};
    // The component must be below 3; JP2_Quantise_Setup calls this just for colour-transformed
    // ones.
    return (reversible ? rct : ict)[component];
}

// Bits by which a band's nominal range exceeds the component's (Table E.1).
int GainBits(const JP2_Band& band) {
    switch (band.orientation) {
    case JP2_Orientation::LL:
        return 0;
    case JP2_Orientation::HH:
        return 2;
    default:
        return 1;
    }
}

// A step of 2^-exponent * (1 + mantissa / 2048).
struct StepSize {
    int exponent = 0;
    int mantissa = 0;

    static StepSize Nearest(float step) {
        int exponent = 0;
        const double fraction = std::frexp(double{step}, &exponent); // from 0.5 up to 1
        // frexp's fraction is doubled to lie from 1 up to 2, which lowers its exponent by one. A
        // step of 0.3 is 0.6 * 2^-1, so the exponent is 2 and the mantissa 0.2 * 2048, rounded to
        // 410. The step must be positive.
        StepSize result{1 - exponent, static_cast<int>(std::floor((2 * fraction - 1) * 2048 + 0.5))};
        // A step just below a power of two can round up to it; the mantissa then carries into the
        // exponent.
        if (result.mantissa == 2048) result = {result.exponent - 1, 0};
        return result;
    }
    // The marker segments hold five bits of exponent.
    StepSize Clamped() const {
        // A negative exponent means a step of 2 or more, so the largest step that can be written
        // takes its place. Beyond 31 it is the smallest one.
        if (exponent < 0) return {0, 2047};
        if (exponent > 31) return {31, 0};
        return *this;
    }
    // The step times 2^scale.
    float Value(int scale = 0) const {
        return std::ldexp(1 + static_cast<float>(mantissa) / 2048, scale - exponent);
    }
};

uint32_t MagnitudeBits(int exponent, int guardBits) {
    // An exponent of 10 with 2 guard bits gives 11 bit-planes.
    return static_cast<uint32_t>(std::max(exponent + guardBits - 1, 0));
}

double RawSize(const JP2_Tile& tile) {
    uint64_t size = 0;
    for (const JP2_Tile_Component& component : tile.components)
        size +=
            uint64_t{component.bounds.Width()} * component.bounds.Height() * component.component.depth / 8;
    return static_cast<double>(size);
}

// By how much a band's step exceeds the one that costs as much error as the base step, for a file that is
// `ratio` times smaller than the samples. The size comes from cutting the blocks: steps only spare the work
// of coding what will be cut, and must stay well below what the size allows for, or plain pictures suffer.
float CoarseningForSize(const JP2_Rate_Settings& settings, float ratio, const JP2_Band& band,
                        uint32_t levels) {
    // With 5 levels these are resolutions 4 and 5, the two largest.
    const bool fine = band.resolution + 1u >= levels;
    float factor = 1;
    if (settings.weightingMode == 0) {
        // At a ratio of 40 the step grows by 4 in the two finest resolutions and by 2 in the
        // others above the lowest.
        if (band.resolution >= 1) factor = (fine ? 0.1f : 0.05f) * ratio;
    } else if (fine && ratio > 10) {
        factor = 0.05f * ratio;
    }
    if (settings.visualWeighting >= 8) factor /= 2;
    // The step is never made finer than the base calls for.
    factor = std::max(factor, 1.f);
    return settings.weightingMode == 1 ? std::min(factor, 32.f) : factor;
}

// The same for a quality from 1 to 100.
float CoarseningForQuality(uint32_t quality, uint32_t space, std::size_t component, uint32_t depth,
                           bool transformed, const JP2_Band& band) {
    if (quality == 0 || band.resolution == 0) return 1;
    // Quality 95 gives a base of 0.5, hence a factor of 2 for a plain component and 6.5 for a
    // colour-transformed one. Lower quality raises the base steeply.
    const float base = 500.f / (static_cast<float>(quality) + 5) - 4.5f;
    float factor = 2 * base + 1;
    if (component < 3 && (transformed || space == JP2_COLOR_SYCC))
        factor = 3 * base + 5;
    else if ((space == JP2_COLOR_CMYK && component < 4) ||
             ((space == JP2_COLOR_LAB || space == JP2_COLOR_ICC) && component < 3))
        factor = 2.5f * base + 2;
    // At 12 bits the factor grows 16 times, while 9 bits leave it as it is.
    if (depth > 8) factor *= static_cast<float>((depth - 8) * (depth - 8));
    return factor;
}

} // namespace

void JP2_Quantise_Setup(JP2_Tile& tile, const JP2_Rate_Settings& settings, uint32_t colorSpace,
                        float baseStep) {
    // A target of zero counts as no target, which also keeps the division below from dividing by
    // zero.
    const bool sized = settings.mode == 2 && settings.targetSize != 0;
    const float ratio = sized ? static_cast<float>(RawSize(tile) / settings.targetSize) : 0;
    for (std::size_t c = 0; c < tile.components.size(); ++c) {
        JP2_Tile_Component& component = tile.components[c];
        JP2_Component_Coding& coding = component.coding;
        const uint32_t depth = component.component.depth;
        const int guardBits = coding.guardBits;
        const bool transformed = tile.coding.colorTransform && c < 3;
        for (JP2_Resolution& resolution : component.resolutions) {
            for (uint32_t b = 0; b < resolution.bandCount; ++b) {
                JP2_Band& band = resolution.bands[b];
                const float norm = BandNorm(band, coding.reversible);
                const float weightedNorm = transformed ? norm * ColorWeight(c, coding.reversible) : norm;
                StepSize step;
                float normalised; // the step as a fraction of the band's nominal range
                if (coding.quantization == JP2_Quantization::None) {
                    // Without quantisation the exponent carries the band's nominal range in bits.
                    step.exponent = static_cast<int>(depth) + GainBits(band);
                    normalised = std::ldexp(1.f, -static_cast<int>(depth));
                    band.quantStep = 1;
                } else {
                    const float base = std::ldexp(baseStep, -static_cast<int>(std::max(depth, 8u)));
                    if (coding.quantization == JP2_Quantization::Derived) {
                        step = StepSize::Nearest(base);
                        // The step halves with each level. The level is added before clamping, so
                        // that the final exponent is the one held within five bits.
                        step.exponent += band.level;
                        step = step.Clamped();
                        normalised = step.Value();
                    } else {
                        normalised =
                            sized ? base / norm * CoarseningForSize(settings, ratio, band, coding.levels)
                                  : base / weightedNorm *
                                        CoarseningForQuality(settings.quality, colorSpace, c, depth,
                                                             tile.coding.colorTransform, band);
                        step = StepSize::Nearest(normalised).Clamped();
                    }
                    // This is the formula of dequantStep in JP2_Dequantise_Setup, times 2^32.
                    band.quantStep = step.Value(32 - guardBits + GainBits(band));
                }
                const float error = normalised * weightedNorm;
                // Distortion is a squared error, hence the square. Without a colour transform the
                // component number says nothing about luma or chroma, so the achromatic weight is
                // asked for.
                band.distortionWeight =
                    error * error * 500000 *
                    JP2_Visual_Weight(settings.visualWeighting, transformed ? c : JP2_ACHROMATIC, band,
                                      coding.levels);
                band.magnitudeBits = MagnitudeBits(step.exponent, guardBits);
                coding.exponents[band.index] = static_cast<uint8_t>(step.exponent);
                coding.mantissas[band.index] = static_cast<uint16_t>(step.mantissa);
            }
        }
    }
}

void JP2_Dequantise_Setup(JP2_Tile_Component& component) {
    JP2_Component_Coding& coding = component.coding;
    for (JP2_Resolution& resolution : component.resolutions) {
        for (uint32_t b = 0; b < resolution.bandCount; ++b) {
            JP2_Band& band = resolution.bands[b];
            StepSize step{coding.exponents[band.index], coding.mantissas[band.index]};
            // Derived steps use entry 0 alone. An exponent of 13 there gives 13 for resolutions 0
            // and 1 and 11 for resolution 3, matching the level that the encoder adds.
            if (coding.quantization == JP2_Quantization::Derived) {
                // Equation E-5.
                step = {coding.exponents[0] - std::max(band.resolution - 1, 0), coding.mantissas[0]};
                step.exponent = std::max(step.exponent, 0);
            }
            band.magnitudeBits = MagnitudeBits(step.exponent, coding.guardBits);
            band.dequantStep = coding.reversible ? 1 : step.Value(GainBits(band) - coding.guardBits);
            // The fixed-point step has 26 fraction bits. Steps of 32 and more would not fit into
            // 32 bits and are held at the largest value.
            band.dequantStepFixed = static_cast<int32_t>(std::min(band.dequantStep * 0x1p26, 2147483647.0));
        }
    }
}
