// Four-character codes and enumerated values of JP2 and JPX boxes.
#pragma once

#include <cstdint>

// Packs a four-character name into a 32-bit number at compile time, first character in the top
// byte, so that a tag read or written as one big-endian number needs no text comparison: "ihdr"
// becomes 0x69686472. The parameter is a reference to five characters, the four and the
// terminator, so a literal of another length doesn't compile; that is why "res " carries its
// space.
constexpr uint32_t JP2_Tag(const char (&text)[5]) {
    uint32_t tag = 0;
    for (int i = 0; i < 4; ++i) tag = tag << 8 | static_cast<uint8_t>(text[i]);
    return tag;
}

constexpr uint32_t JP2_BOX_SIGNATURE = JP2_Tag("jP  ");
constexpr uint32_t JP2_SIGNATURE_CONTENT = 0x0D0A870A;
constexpr uint32_t JP2_BOX_FTYP = JP2_Tag("ftyp");
constexpr uint32_t JP2_BOX_RREQ = JP2_Tag("rreq");
constexpr uint32_t JP2_BOX_JP2H = JP2_Tag("jp2h");
constexpr uint32_t JP2_BOX_IHDR = JP2_Tag("ihdr");
constexpr uint32_t JP2_BOX_PCLR = JP2_Tag("pclr");
constexpr uint32_t JP2_BOX_CMAP = JP2_Tag("cmap");
constexpr uint32_t JP2_BOX_CDEF = JP2_Tag("cdef");
constexpr uint32_t JP2_BOX_BPCC = JP2_Tag("bpcc");
constexpr uint32_t JP2_BOX_COLR = JP2_Tag("colr");
constexpr uint32_t JP2_BOX_RES = JP2_Tag("res ");
constexpr uint32_t JP2_BOX_RESC = JP2_Tag("resc");
constexpr uint32_t JP2_BOX_RESD = JP2_Tag("resd");
constexpr uint32_t JP2_BOX_JP2C = JP2_Tag("jp2c");
constexpr uint32_t JP2_BRAND_JP2 = JP2_Tag("jp2 ");
constexpr uint32_t JP2_BRAND_JPX = JP2_Tag("jpx ");

constexpr uint32_t JP2_ENUMCS_CMYK = 12;
constexpr uint32_t JP2_ENUMCS_LAB = 14;
constexpr uint32_t JP2_ENUMCS_SRGB = 16;
constexpr uint32_t JP2_ENUMCS_GRAY = 17;
constexpr uint32_t JP2_ENUMCS_SYCC = 18;
