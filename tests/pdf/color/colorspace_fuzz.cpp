/*
 * Feeds arbitrary bytes to the reading of colour spaces and runs each space that comes out through
 * its queries and conversions. Results are ignored: what counts is that nothing crashes or reads
 * out of bounds.
 */
#include "tests/pdf/color/spaces.h"

#include <algorithm>

using namespace PDF;

// An array as in a file; what follows a NUL is the data of a stream in its place 1 or 3.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // Enough for 64 pixels of a space with the most components, so its size never depends on the
    // input.
    static const CBytes samples(64 * CColorValue::kMost, 200);
    const std::span input(data, size);
    const auto end = std::ranges::find(input, 0);
    const CObjectPtr object =
        Read({reinterpret_cast<const char*>(data), static_cast<std::size_t>(end - input.begin())});
    // A stream can't be written inside an array, so it is put in afterwards. Without a NUL there
    // is no data, and end + 1 must not be formed.
    if (end != input.end() && object.IsArray() && object.GetSize() > 1)
        object.SetAt(object.GetSize() > 3 ? 3 : 1, MakeStream("<</N 3>>", {end + 1, input.end()}));

    CColorSpaceCache cache;
    const CColorSpace* space = cache.Get(object);
    if (!space) return 0;
    CBytes converted(64 * CColorValue::kMost);
    (void)space->GetInitialColor();
    (void)space->IsGray();
    (void)space->HasColor();
    if (space->GetNComponents() > 0) space->ExpandSamples(samples.data(), converted.data(), 64);
    for (const TPixelFormat format :
         {TPixelFormat::Gray, TPixelFormat::RGB, TPixelFormat::BGRA, TPixelFormat::CMYK}) {
        if (space->GetNComponents() > 0)
            (void)space->ConvertRow(samples.data(), converted.data(), 64, format);
        (void)space->ConvertColor(space->SamplesToColor(samples.data()), format);
    }
    return 0;
}
