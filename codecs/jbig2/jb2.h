/* The JBIG2 codec: compresses bitonal pages and decodes JBIG2 data (ITU-T T.88).
 *
 * A compression takes the rows of one page and ends as a document of one page:
 *     JB2_Compress_Start, JB2_Compress_Set_Property ..., JB2_Compress_Line once per row, JB2_Compress_End.
 * A document comes from a compression or from JB2_Document_Start; its pages can be decoded, inserted into
 * another document, and exported. It ends with JB2_Document_End. Until then the callbacks that it was
 * started with, and their contexts, must stay usable.
 *
 * Every function returns 0 or a negative JB2_Result; what a line or free callback returns passes through
 * unchanged. One thread at a time may use a handle; different handles are independent.
 *
 * Rows are packed, leftmost pixel in the most significant bit, 1 = black. */
#ifndef CODECS_JBIG2_JB2_H
#define CODECS_JBIG2_JB2_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct JB2_Compress_Handle JB2_Compress_Handle;
typedef struct JB2_Document_Handle JB2_Document_Handle;

enum JB2_Result {
    JB2_SUCCESS = 0,
    JB2_ERROR_INVALID_HANDLE = -1,
    JB2_ERROR_NO_ALLOC_CALLBACK = -2,
    JB2_ERROR_NO_FREE_CALLBACK = -3,
    JB2_ERROR_NO_READ_CALLBACK = -4,
    JB2_ERROR_OUT_OF_MEMORY = -5,
    JB2_ERROR_NOTHING_TO_FREE = -6,
    JB2_ERROR_NULL_ARGUMENT = -7,
    JB2_ERROR_INVALID_KEY = -8,
    JB2_ERROR_INVALID_VALUE = -11,
    JB2_ERROR_WRITE = -12,
    JB2_ERROR_READ = -13,
    JB2_ERROR_INVALID_HEADER = -14,
    JB2_ERROR_PAGE_INDEX = -16,
    JB2_ERROR_NOT_WRITABLE = -17,
    JB2_ERROR_EXPORT_FORMAT = -18,
    JB2_ERROR_INVALID_DATA = -19,
    JB2_ERROR_STARTED = -20,
    JB2_ERROR_UNFINISHED = -21,
    JB2_ERROR_UNSUPPORTED = -22,
    JB2_ERROR_HUFFMAN_TABLE = -24,
    JB2_ERROR_INTERNAL = -500
};

enum JB2_Severity { JB2_SEVERITY_INFO = 1, JB2_SEVERITY_WARNING = 11, JB2_SEVERITY_ERROR = 91 };

/* The keys of JB2_Compress_Set_Property (11 to 60) and JB2_Document_Get_Property (10 to 14, 70 to 80). */
enum JB2_Property {
    JB2_PROP_PAGE_COUNT = 10,
    JB2_PROP_WIDTH = 11,
    JB2_PROP_HEIGHT = 12,
    JB2_PROP_X_RESOLUTION = 13, /* dots per metre, 0 = not given */
    JB2_PROP_Y_RESOLUTION = 14,
    JB2_PROP_BITMAP_CODER = 30,     /* 10 = MMR, 20 = arithmetic */
    JB2_PROP_GENERIC_TEMPLATE = 40, /* 0 to 3 */
    JB2_PROP_TEXT_TEMPLATE = 41,    /* 0 to 3 */
    JB2_PROP_SYMBOL_MATCHING = 50,  /* 0 = none, 1 = classes, 2 = against the dictionary so far */
    JB2_PROP_MATCHING_QUALITY = 51, /* 0 to 10, lossy encoding only */
    JB2_PROP_ENCODING_MODE = 60,    /* 0 = lossless, 1 = lossy */
    JB2_PROP_DECODABLE = 70,        /* 1 when nothing of the document will be left out */
    JB2_PROP_WORK = 71,             /* what the page took to decode, in units of 1024 pixels drawn */
    JB2_PROP_TEXT_REGION_OPTION = 80
};

enum JB2_Export_Format {
    cJB2_Export_Format_File = 10,
    cJB2_Export_Format_PDF = 20,
    cJB2_Export_Format_Stream_For_PDF = 100 /* the segments of a single page, as PDF embeds them */
};

/* A block of `size` bytes (never 0), aligned for 64-bit values, or null. */
typedef void* (*JB2_Alloc_Callback)(uint32_t size, void* context);
/* 0, or a code that the operation which was freeing returns. */
typedef int32_t (*JB2_Free_Callback)(void* block, void* context);
/* The number of bytes delivered from the absolute position `offset`; fewer than `count` at the end. */
typedef uint32_t (*JB2_Read_Callback)(void* buffer, uint32_t offset, uint32_t count, void* context);
/* The number of bytes written; fewer than `count` is a failure. Offsets ascend from 0 without gaps. */
typedef uint32_t (*JB2_Write_Callback)(const void* buffer, uint32_t offset, uint32_t count, void* context);
/* A line of at most 67 characters. An empty text ends each report. */
typedef void (*JB2_Message_Callback)(const char* text, int32_t severity, void* context);
/* One decoded row, counted from the top of the asked region. Anything but 0 stops the output. */
typedef int32_t (*JB2_Line_Callback)(const uint8_t* line, uint32_t row, uint32_t width, uint32_t line_count,
                                     void* context);

/* Only equal factors other than 0 are supported: the page at its full size. */
typedef struct JB2_Scale {
    uint32_t up;
    uint32_t down;
} JB2_Scale;

/* Columns left to right - 1, rows top to bottom - 1; all 0 for the whole page. */
typedef struct JB2_Region {
    uint32_t left;
    uint32_t right;
    uint32_t top;
    uint32_t bottom;
} JB2_Region;

int32_t JB2_Compress_Start(JB2_Compress_Handle** handle, JB2_Alloc_Callback alloc, void* alloc_context,
                           JB2_Free_Callback free, void* free_context, JB2_Message_Callback message,
                           void* message_context);
int32_t JB2_Compress_Set_Property(JB2_Compress_Handle* handle, uint32_t key, uint32_t value);
int32_t JB2_Compress_Line(JB2_Compress_Handle* handle, const uint8_t* line);
/* Frees the compression in any case. With `document` null its page is dropped. */
int32_t JB2_Compress_End(JB2_Compress_Handle** handle, JB2_Document_Handle** document);

int32_t JB2_Document_Start(JB2_Document_Handle** handle, JB2_Alloc_Callback alloc, void* alloc_context,
                           JB2_Free_Callback free, void* free_context, JB2_Read_Callback read,
                           void* read_context, JB2_Message_Callback message, void* message_context);
int32_t JB2_Document_Set_Page(JB2_Document_Handle* handle, uint32_t page_index);
int32_t JB2_Document_Get_Property(JB2_Document_Handle* handle, uint32_t key, uint32_t* value);
/* Regions of kinds that the decoder doesn't support are left out with a warning and don't fail the page:
 * ask JB2_PROP_DECODABLE first where a whole picture is needed. */
int32_t JB2_Document_Decompress_Page(JB2_Document_Handle* handle, JB2_Scale scale, JB2_Region region,
                                     JB2_Line_Callback line, void* output_context);
/* Copies the page with the global segments that it needs; the source may end right after. */
int32_t JB2_Document_Insert_Page(JB2_Document_Handle* handle, uint32_t page_index,
                                 JB2_Document_Handle* source, uint32_t source_page_index);
int32_t JB2_Document_Export_Document(JB2_Document_Handle* handle, JB2_Write_Callback write,
                                     void* write_context, uint32_t format);
int32_t JB2_Document_End(JB2_Document_Handle** handle);

#ifdef __cplusplus
}
#endif

#endif
