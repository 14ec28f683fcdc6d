// Whatever the bytes are: a font that is read can be run and converted, and what is written is read again.
#include "fonts/formats/type1converter.h"
#include "fonts/formats/type2parser.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CFF::CCFF font;
    if (!font.Read({data, size})) return 0;
    PFB::CPFB type1;
    (void)CFF::ConvertToType1(font, type1);
    std::vector<std::uint8_t> bytes;
    if (font.Write(bytes) && !font.Read(bytes)) std::abort();
    if (font.MakeCIDKeyed()) {
        bytes.clear();
        if (font.Write(bytes) && !font.Read(bytes)) std::abort();
    }
    return 0;
}
