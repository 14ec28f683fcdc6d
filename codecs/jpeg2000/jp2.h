/* JPEG 2000 codestreams, JP2 and JPX files: a small C interface over callbacks.
 *
 * A compression handle takes properties, then pulls the image's rows through the input callback and writes
 * through the write callback; a decompression handle reads through the read callback, answers questions about
 * the image and hands decoded rows to the output callback. Handles share nothing: different handles may run
 * on different threads, one handle belongs to one thread at a time. Offsets have 32 bits, so data beyond 4
 * GiB is out of reach and the caller must refuse it. */
#ifndef KALVEX_CODECS_JPEG2000_JP2_H
#define KALVEX_CODECS_JPEG2000_JP2_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* 0 is success. A caller's callback may stop an operation with a code of its own, which is passed through. */
enum {
    JP2_Success = 0,
    JP2_Failure_Malloc = -1,
    JP2_Failure_Read = -2,
    JP2_Failure_Write = -3,
    JP2_Invalid_Handle = -4,
    JP2_Invalid_Pointer = -5,
    JP2_Invalid_Number_Of_Components = -6,
    JP2_Invalid_Component_Index = -7,
    JP2_Invalid_Property_Value = -8,
    JP2_Invalid_Property_Key = -9,
    JP2_Invalid_Width = -10,
    JP2_Invalid_Height = -11,
    JP2_Invalid_Bits_Per_Sample = -12,
    JP2_Invalid_Tile_Arrangement = -13,
    JP2_Invalid_Colorspace = -14,
    JP2_Invalid_Component_Dimensions = -15,
    JP2_Invalid_Tile_Index = -16,
    JP2_Invalid_Resolution_Level = -17,
    JP2_Invalid_Wavelet_Filter_Combination = -18,
    JP2_Invalid_Stream = -19,
    JP2_Single_Value_For_All_Components = -20,
    JP2_Single_Value_For_All_Tiles = -21,
    JP2_Read_Only_Property = -22,
    JP2_Set_Only_Property = -23,
    JP2_Quality_Compression_Mode = -24,
    JP2_Decompression_Only_Property = -25,
    JP2_Compression_Only_Property = -26,
    JP2_Bits_Per_Sample_Too_High = -27,
    JP2_Input_Callback_Undefined = -28,
    JP2_Write_Callback_Undefined = -29,
    JP2_Read_Callback_Undefined = -30,
    JP2_Cannot_Find_Suitable_Grid = -31,
    JP2_Byte_Compression_Mode = -32,
    JP2_Requested_File_Size_Too_Small = -33,
    JP2_Invalid_Sample_Rate = -34,
    JP2_Not_Yet_Supported = -35,
    JP2_Invalid_Quantization_Filter_Pair = -37,
    JP2_Invalid_Precinct_Dimensions = -38,
    JP2_ROI_Shift_Failed = -39,
    JP2_Scale_Factor_Is_Too_Large = -40,
    JP2_Invalid_Resolution = -41,
    JP2_Invalid_Resolution_Unit = -42,
    JP2_Invalid_Resolution_Type = -43,
    JP2_Max_Number_Of_ROIs_Reached = -45,
    JP2_More_Bytes_Required = -50,
    JP2_Decompression_Cancelled = -51,
    JP2_File_Format_Required = -52,
    JP2_JPX_File_Format_Required = -53,
    JP2_Invalid_Meta_Data_Box_Index = -54,
    JP2_Invalid_Color_Spec_Index = -55,
    JP2_Invalid_ICC_Profile = -56,
    JP2_Use_SetICC_Function = -57,
    JP2_Use_SetLAB_Function = -58,
    JP2_Missing_Palette = -59,
    JP2_Invalid_Palette = -60,
    JP2_Missing_Component_Mapping = -61,
    JP2_Invalid_Component_Mapping = -62,
    JP2_Invalid_Channel_Definition = -63,
    JP2_Use_SetPalette = -64,
    JP2_Transcoding_Finished = -65,
    JP2_Transcode_Scale_Palette_Images = -66,
    JP2_Invalid_Region = -67,
    JP2_Lossless_Compression_Mode = -68,
    JP2_Maximum_Box_Size_Exceeded = -69,
    JP2_Invalid_Label = -70,
    JP2_Invalid_Header = -71,
    JP2_Incompatible_Format = -72,
    JP2_Invalid_Marker = -73,
    JP2_Fatal = -100
};

/* Property keys. Callbacks and contexts are passed as pointer-sized numbers. */
enum {
    JP2_PROP_WIDTH = 1,
    JP2_PROP_HEIGHT = 2,
    JP2_PROP_COMPONENTS = 3,
    JP2_PROP_BITS_PER_SAMPLE = 4,
    JP2_PROP_SIGNED = 5,
    JP2_PROP_TILE_WIDTH = 6,
    JP2_PROP_TILE_HEIGHT = 7,
    JP2_PROP_TILE_COUNT = 8,
    JP2_PROP_FILE_FORMAT = 9,
    JP2_PROP_GRID_WIDTH = 10,
    JP2_PROP_GRID_HEIGHT = 11,
    JP2_PROP_IMAGE_X_OFFSET = 12,
    JP2_PROP_IMAGE_Y_OFFSET = 13,
    JP2_PROP_TILE_X_OFFSET = 14,
    JP2_PROP_TILE_Y_OFFSET = 15,
    JP2_PROP_WIDE_SAMPLES = 16,
    JP2_PROP_X_SAMPLING = 17, /* how many columns of the grid a sample of the component stands for */
    JP2_PROP_Y_SAMPLING = 18,
    JP2_PROP_COLOR_SPACE = 20,
    JP2_PROP_BIG_ENDIAN = 21,
    JP2_PROP_REDUCE = 23,
    JP2_PROP_ENLARGE = 24,
    JP2_PROP_READ_CACHE = 25,
    JP2_PROP_BITONAL_AS_GRAY = 26,
    JP2_PROP_LACKS_DATA = 27, /* whether some of what the last region is made of was missing or cut */
    JP2_PROP_INPUT_CALLBACK = 40,
    JP2_PROP_INPUT_CONTEXT = 41,
    JP2_PROP_WRITE_CALLBACK = 42,
    JP2_PROP_WRITE_CONTEXT = 43,
    JP2_PROP_OUTPUT_CALLBACK = 50,
    JP2_PROP_OUTPUT_CONTEXT = 51,
    JP2_PROP_PROGRESS_CALLBACK = 52,
    JP2_PROP_PROGRESS_CONTEXT = 53,
    JP2_PROP_SOP_EPH = 60,
    JP2_PROP_PROGRESSION = 61,
    JP2_PROP_LAYERS = 62,
    JP2_PROP_TARGET_SIZE = 63,
    JP2_PROP_QUALITY = 64,
    JP2_PROP_VISUAL_WEIGHTING = 65,
    JP2_PROP_WEIGHTING_MODE = 66,
    JP2_PROP_TLM = 67,
    JP2_PROP_GUARD_BITS = 70,
    JP2_PROP_REVERSIBLE = 71,
    JP2_PROP_LEVELS = 72,
    JP2_PROP_CODEBLOCK_WIDTH = 73,
    JP2_PROP_CODEBLOCK_HEIGHT = 74,
    JP2_PROP_CODEBLOCK_STYLE = 75,
    JP2_PROP_QUANTIZATION_STYLE = 76
};

/* Values of JP2_PROP_COLOR_SPACE. A file with a palette reports its colour space plus JP2_COLOR_PALETTE. */
enum {
    JP2_COLOR_GRAY = 10,
    JP2_COLOR_SRGB = 20,
    JP2_COLOR_SYCC = 30,
    JP2_COLOR_ICC = 40,
    JP2_COLOR_CMYK = 50,
    JP2_COLOR_LAB = 60,
    JP2_COLOR_PALETTE = 1
};

enum { JP2_FORMAT_CODESTREAM = 0, JP2_FORMAT_JP2 = 1, JP2_FORMAT_JPX = 2 };

/* The last argument of every callback but the progress callback is the context that came with it.
 *
 * Samples take 1 byte for components of up to 8 bits, 2 bytes up to 16 and 4 bytes above, signed where the
 * component is, in the machine's byte order unless JP2_PROP_BIG_ENDIAN says otherwise. Rows and columns count
 * from the component's (on decoding: the requested region's) own top left corner. */
typedef void* (*JP2_Alloc_Callback)(uint32_t size, void* context);
typedef int32_t (*JP2_Free_Callback)(void* block, void* context);
typedef int32_t (*JP2_Input_Callback)(void* samples, uint16_t component, uint32_t row, uint32_t column,
                                      uint32_t count, void* context);
/* Offsets count from the start of the output; lengths are filled in late, so the output must be seekable. */
typedef int32_t (*JP2_Write_Callback)(const uint8_t* bytes, uint32_t offset, uint32_t size, void* context);
/* Returns the number of bytes placed in the buffer: fewer than asked for only at the end of the data. */
typedef uint32_t (*JP2_Read_Callback)(uint8_t* buffer, uint32_t offset, uint32_t size, void* context);
/* `channel` is the output channel: colour channels first, then opacity, then the rest. */
typedef int32_t (*JP2_Output_Callback)(const void* samples, uint16_t channel, uint32_t row, uint32_t column,
                                       uint32_t count, void* context);
/* Anything but 0 ends the decompression with JP2_Decompression_Cancelled. */
typedef int32_t (*JP2_Progress_Callback)(void* context, void* handle, uint32_t tile, uint32_t component);

typedef struct JP2_Compress_Handle JP2_Compress_Handle;
typedef struct JP2_Decompress_Handle JP2_Decompress_Handle;

/* One column of entryCount values for each channel. Depths are 1 to 32 bits. */
typedef struct JP2_Palette {
    uint32_t entryCount;
    uint32_t channelCount;
    const uint8_t* depths;
    const uint8_t* signedFlags;
    const uint32_t* const* columns;
} JP2_Palette;

/* Ranges and offsets of L*, a* and b*, and the illuminant as four characters (0x00443635 is D65). */
typedef struct JP2_Lab_Parameters {
    uint32_t rl, ol, ra, oa, rb, ob, il;
} JP2_Lab_Parameters;

/* Numerator / denominator * 10^exponent samples per metre. */
typedef struct JP2_Resolution_Values {
    uint16_t verticalNumerator, verticalDenominator;
    int8_t verticalExponent;
    uint16_t horizontalNumerator, horizontalDenominator;
    int8_t horizontalExponent;
} JP2_Resolution_Values;

/* type: 0 colour, 1 opacity, 2 premultiplied opacity, 65535 unspecified; association: the colour number from
 * 1 on that the channel belongs to, 0 for the whole image. */
typedef struct JP2_Channel_Role {
    uint32_t type;
    uint32_t association;
} JP2_Channel_Role;

typedef struct JP2_Color_Specification {
    uint32_t colorSpace;
    int32_t precedence;
    uint32_t approximation;
} JP2_Color_Specification;

/* x1 and y1 are exclusive, in output coordinates of component 0. */
typedef struct JP2_Region {
    uint32_t x0, x1, y0, y1;
} JP2_Region;

/* Without an allocate or free callback the C library's own is used. */
int32_t JP2_Compress_Start(JP2_Compress_Handle** handle, JP2_Alloc_Callback alloc, void* allocContext,
                           JP2_Free_Callback free, void* freeContext, uint16_t components);
/* A tile or component of -1 addresses all of them. */
int32_t JP2_Compress_Set_Property(JP2_Compress_Handle* handle, int32_t id, uintptr_t value, int32_t tile,
                                  int16_t component);
int32_t JP2_Compress_Set_Palette(JP2_Compress_Handle* handle, const JP2_Palette* palette);
/* Null asks for the default parameters. The file format must be JPX before. */
int32_t JP2_Compress_Set_Lab_Parameters(JP2_Compress_Handle* handle, const JP2_Lab_Parameters* parameters);
/* unit: 0 per inch, 1 per centimetre, 2 per metre; kind: 0 capture, 1 display. With `values` the first two
 * are unused. */
int32_t JP2_Compress_Set_Resolution(JP2_Compress_Handle* handle, uint32_t vertical, uint32_t horizontal,
                                    const JP2_Resolution_Values* values, uint32_t unit, uint32_t kind);
/* For callers that don't have the whole image yet: codes what its first `rows` rows allow. Where no tiles lie
 * side by side, no row is asked for twice. JP2_Compress_Image does the rest. */
int32_t JP2_Compress_Rows(JP2_Compress_Handle* handle, uint32_t rows);
int32_t JP2_Compress_Image(JP2_Compress_Handle* handle);
int32_t JP2_Compress_End(JP2_Compress_Handle* handle);

/* Reads everything up to the first tile. */
int32_t JP2_Decompress_Start(JP2_Decompress_Handle** handle, JP2_Alloc_Callback alloc, void* allocContext,
                             JP2_Free_Callback free, void* freeContext, JP2_Read_Callback read,
                             void* readContext);
int32_t JP2_Decompress_Get_Property(JP2_Decompress_Handle* handle, int32_t id, uintptr_t* value, int32_t tile,
                                    int16_t component);
int32_t JP2_Decompress_Set_Property(JP2_Decompress_Handle* handle, int32_t id, uintptr_t value);
int32_t JP2_Decompress_Get_Resolution(JP2_Decompress_Handle* handle, uint32_t* vertical, uint32_t* horizontal,
                                      JP2_Resolution_Values* values, uint32_t unit, uint32_t kind);
/* What the next three hand out belongs to the handle and lives as long. */
int32_t JP2_Decompress_Get_Palette(JP2_Decompress_Handle* handle, const JP2_Palette** palette);
int32_t JP2_Decompress_Get_Component_Mapping(JP2_Decompress_Handle* handle, const JP2_Channel_Role** roles,
                                             uint32_t* count);
int32_t JP2_Decompress_Get_Color_Specifications(JP2_Decompress_Handle* handle, uint32_t* count,
                                                const JP2_Color_Specification** list);
/* An empty region stands for the whole image and is filled in. Samples of damaged or missing data may never
 * arrive, or lack detail: the caller clears its own buffer first, and JP2_PROP_LACKS_DATA tells. May be
 * repeated with other regions. */
int32_t JP2_Decompress_Region(JP2_Decompress_Handle* handle, JP2_Region* region);
int32_t JP2_Decompress_Image(JP2_Decompress_Handle* handle);
int32_t JP2_Decompress_End(JP2_Decompress_Handle* handle);

#ifdef __cplusplus
}
#endif

#endif
