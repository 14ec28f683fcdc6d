// Pictures of noise, and what a filter makes of them.
#pragma once

#include "base/streams/memory.h"
#include "pdf/images/pixelfilters.h"

#include <random>
#include <vector>

namespace PDF {

[[nodiscard]] inline std::vector<unsigned char> MakeNoise(std::uint64_t size) {
    std::vector<unsigned char> noise(size);
    // The fixed seed gives the same bytes in each run, so a failure can be repeated. Shorter noise
    // is the beginning of longer noise.
    std::mt19937 random(1);
    for (unsigned char& byte : noise) byte = static_cast<unsigned char>(random());
    return noise;
}

[[nodiscard]] inline BSE::CByteStreamPtr MakeSource(std::span<const unsigned char> samples) {
    return BSE::MakeObject<BSE::CMemoryStream>(samples);
}

struct COutput {
    std::vector<unsigned char> samples;
    bool hasFailed = false;
};

// Reads it twice, as encoders may.
[[nodiscard]] inline COutput ReadFilter(BSE::IByteStream& filter) {
    COutput output;
    for (int pass = 0; pass < 2; ++pass) {
        // Only the second pass is returned, so a filter that doesn't rewind properly gives a wrong
        // or empty result.
        output.samples.clear();
        filter.Rewind();
        filter.ReadToEnd(output.samples);
    }
    // Missing rows are noticed only while reading, hence the question after both passes.
    output.hasFailed = filter.HasFailed();
    return output;
}

} // namespace PDF
