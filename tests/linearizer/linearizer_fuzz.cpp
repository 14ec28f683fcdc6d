// Linearizes any bytes.
#include "base/streams/memory.h"
#include "linearizer/linearizer.h"

#include <cstdint>

// The result is ignored, since most inputs are no PDF files; what counts is that the call returns.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto output = BSE::MakeObject<BSE::CMemoryStream>();
    PDL::LinearizeStream(BSE::MakeObject<BSE::CMemoryStream>(std::span(data, size)), "", output, {}, nullptr);
    return 0;
}
