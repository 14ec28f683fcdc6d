// The compression handle: everything its caller set, as it stands until JP2_Compress_Image begins.
#pragma once

#include "codecs/jpeg2000/boxes.h"
#include "codecs/jpeg2000/quantise.h"
#include "codecs/jpeg2000/tier1.h"

#include <bit>

struct JP2_Tile_Settings {
    uint8_t sopEph = 0; // bit 0: SOP markers, bit 1: EPH markers
    JP2_Progression progression = JP2_Progression::LRCP;
    uint8_t layers = 1;
};

// For one component of one tile.
struct JP2_Component_Settings {
    uint8_t levels = 5;
    uint8_t xcb = 6, ycb = 6; // exponents of the code-block size
    uint8_t style = 0;        // JP2_Codeblock_Style bits
    uint8_t guardBits = 2;
    bool reversible = true;
    JP2_Quantization quantization = JP2_Quantization::None;

    bool operator==(const JP2_Component_Settings&) const = default;
};

struct JP2_Component_Size {
    uint32_t width = 0, height = 0; // 0: not set yet
};

class JP2_Encoder;

struct JP2_Compress_Handle {
    static constexpr uint32_t validTag = 12345;

    JP2_Compress_Handle(const JP2_Memory& callbacks, uint16_t components);
    ~JP2_Compress_Handle();
    JP2_Compress_Handle(const JP2_Compress_Handle&) = delete;
    JP2_Compress_Handle& operator=(const JP2_Compress_Handle&) = delete;

    // Finds the reference grid and the sub-sampling factors that give every component its size.
    int32_t Fit_Grid();
    // Cuts the grid into tiles. New tiles take the settings of the last one there was.
    int32_t Update_Tile_Grid();
    // Completes the settings and refuses what can't be coded; nothing has been written by then.
    int32_t Check_Parameters();

    JP2_Component_Settings& Settings(uint32_t tile, uint32_t component) {
        return componentSettings[std::size_t{tile} * image.components.size() + component];
    }

    uint32_t tag = validTag;
    JP2_Memory memory;
    JP2_Image image;
    JP2_Vector<JP2_Component_Size> sizes;
    JP2_Vector<JP2_Tile_Settings> tileSettings;
    JP2_Vector<JP2_Component_Settings> componentSettings; // tile by tile
    JP2_File_Settings file;
    JP2_Rate_Settings rate;
    JP2_T1_Distortion_Tables distortion;
    bool colorTransform = false; // over components 0 to 2; decided by Check_Parameters
    bool tileLengths = false;    // write a TLM marker segment
    bool bigEndian = std::endian::native == std::endian::big;
    bool compressed = false;

    JP2_Input_Callback input = nullptr;
    void* inputContext = nullptr;
    JP2_Write_Sink sink;
    JP2_Owned<JP2_Encoder> encoder; // from the first rows to the last

private:
    int32_t Define_Channels();
    int32_t Check_Image();
    int32_t Check_Palette() const;
    int32_t Choose_Color_Transform();
};
