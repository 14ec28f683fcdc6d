// The boxes of JP2 and JPX files around the codestream (ISO/IEC 15444-1 Annex I, 15444-2 Annex M).
#pragma once

#include "codecs/jpeg2000/stream.h"
#include "codecs/jpeg2000/structure.h"

// JP2_Palette with its own memory.
class JP2_Palette_Copy {
public:
    explicit JP2_Palette_Copy(std::pmr::memory_resource* memory)
        : depths(memory), signedFlags(memory), values(memory), columns(memory) {}

    void Assign(const JP2_Palette& palette);
    // Points to the arrays below; null without a palette.
    const JP2_Palette* Get();
    bool Empty() const { return depths.empty(); }

    uint32_t entryCount = 0;
    JP2_Vector<uint8_t> depths;
    JP2_Vector<uint8_t> signedFlags;
    JP2_Vector<uint32_t> values; // channel by channel
private:
    JP2_Vector<const uint32_t*> columns;
    JP2_Palette m_palette{};
};

// What an encoder puts into the boxes beyond the image itself.
struct JP2_File_Settings {
    explicit JP2_File_Settings(std::pmr::memory_resource* memory) : palette(memory), channels(memory) {}

    uint32_t colorSpace = JP2_COLOR_GRAY;
    bool defaultLab = true;
    JP2_Lab_Parameters lab{};
    JP2_Resolution_Values capture{}, display{};
    JP2_Palette_Copy palette;
    JP2_Vector<JP2_Channel_Role> channels; // "cdef" is written when there are any
};

// Everything from the signature to the header of the "jp2c" box, at the sink's extent. Nothing for a bare
// codestream.
int32_t JP2_Write_File_Header(JP2_Write_Sink& sink, const JP2_Image& image,
                              const JP2_File_Settings& settings);

// One record of "cmap": what an output channel shows.
struct JP2_Channel_Source {
    uint32_t component = 0;
    bool throughPalette = false;
    uint32_t column = 0; // of the palette
};

// One record of "cdef".
struct JP2_Channel_Definition {
    uint32_t channel = 0;
    JP2_Channel_Role role{};
};

// What a decoder learns from the boxes in front of the codestream.
struct JP2_File_Info {
    explicit JP2_File_Info(std::pmr::memory_resource* memory)
        : palette(memory), mapping(memory), definitions(memory), colors(memory) {}

    uint32_t fileFormat = JP2_FORMAT_CODESTREAM;
    // Of the colour specification with the highest precedence, the first one among equals; 0 without any.
    uint32_t colorSpace = 0;
    uint32_t profileChannels = 0; // for JP2_COLOR_ICC
    JP2_Resolution_Values capture{0, 1, 0, 0, 1, 0}, display{0, 1, 0, 0, 1, 0};
    JP2_Palette_Copy palette;
    JP2_Vector<JP2_Channel_Source> mapping;
    JP2_Vector<JP2_Channel_Definition> definitions;
    JP2_Vector<JP2_Color_Specification> colors;
};

// Reads up to the codestream and tells where it starts. A bare codestream has no boxes.
int32_t JP2_Read_File_Header(JP2_Stream& stream, JP2_File_Info& info, uint32_t& codestream);
// Number of colour channels of an ICC profile of `length` bytes from its 128-byte header.
int32_t JP2_ICC_Read_Header(std::span<const uint8_t, 128> header, uint32_t length, uint32_t& channels);
