/*
 * Runs arbitrary bytes through the PostScript parser as a whole program; the parse result is
 * ignored, so only crashes count.
 */
#include "base/streams/memory.h"
#include "pdf/postscript/parser.h"

#include <array>
#include <cstdint>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    constexpr std::array<std::string_view, 2> encoding{".notdef", "A"};
    PS::CParser parser(BSE::MakeObject<BSE::CMemoryStream>(std::span(data, size)), encoding);
    (void)parser.Parse();
    return 0;
}
