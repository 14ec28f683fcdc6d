// The markers of a codestream (ISO/IEC 15444-1 Table A.2).
#pragma once

#include <cstdint>

enum JP2_Marker : uint16_t {
    SOC = 0xFF4F,
    SIZ = 0xFF51,
    COD = 0xFF52,
    COC = 0xFF53,
    TLM = 0xFF55,
    PLM = 0xFF57,
    PLT = 0xFF58,
    QCD = 0xFF5C,
    QCC = 0xFF5D,
    RGN = 0xFF5E,
    POC = 0xFF5F,
    PPM = 0xFF60,
    PPT = 0xFF61,
    COM = 0xFF64,
    SOT = 0xFF90,
    SOP = 0xFF91,
    SOD = 0xFF93,
    EOC = 0xFFD9
};
