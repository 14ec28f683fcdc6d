/* Kalvex makes PDF files smaller.
 *
 *     KalvexInitialize();
 *     KalvexHandle handle = KalvexCreateObject();
 *     KalvexSetProfile(handle, eOptimizationProfileWeb);
 *     if (!KalvexOpenA(handle, "in.pdf", NULL) ||
 *         !KalvexSaveAsA(handle, "out.pdf", NULL, NULL, ePermNoEncryption))
 *         printf("failed: 0x%08X\n", KalvexGetErrorCode(handle));
 *     KalvexDestroyObject(handle);
 *     KalvexUnInitialize();
 *
 * A handle holds the options, at most one open document, and the code of what was reported last. One thread
 * at a time may use it; other handles may be at work beside it. Options stay set from one document to the
 * next.
 *
 * Functions that end in W take UTF-16, those that end in A take UTF-8. Bytes of a path that aren't UTF-8 are
 * 0xDC00 plus their value in UTF-16. Passwords given to the A functions are bytes that go to the document as
 * they are: people's passwords belong to the W functions. A BOOL is 1 for success and 0 for failure; without
 * a handle all functions answer 0 and do nothing else. */
#ifndef KALVEX_H
#define KALVEX_H

#include "kalvexerrors.h"

#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

#define KALVEX_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

typedef int32_t KalvexBOOL;
typedef struct CAPIHandle* KalvexHandle;

/* A document in memory. It belongs to the handle: read it, never free it. */
typedef struct CByteBuffer {
    unsigned char* data;
    uint64_t size;
    uint64_t capacity;
} CByteBuffer;

/* ---- The library ---- */

/* Once before the first use and once after the last; pairs may be nested. */
KALVEX_API void KalvexInitialize(void);
KALVEX_API void KalvexUnInitialize(void);
/* Empty before KalvexInitialize. */
KALVEX_API const char* KalvexGetProductVersionA(void);
KALVEX_API const char16_t* KalvexGetProductVersionW(void);

/* For all documents that are opened from now on: "lcms", "msicm", "neugebauer", "none", or the path of a
 * table. */
KALVEX_API KalvexBOOL KalvexSetCMSEngineW(const char16_t* name);
KALVEX_API KalvexBOOL KalvexSetCMSEngineA(const char* name);

/* ---- Documents ---- */

/* NULL when there is no memory. */
KALVEX_API KalvexHandle KalvexCreateObject(void);
KALVEX_API void KalvexDestroyObject(KalvexHandle handle);

/* The path may be an http URL. The password, of the user or the owner, may be NULL.
 *
 * An FDF file is accepted wherever a PDF is, in memory too, and opened as the PDF that it names: any file or
 * web address that the process can read. A host that takes files from strangers should refuse data with %FDF
 * among their first 1024 bytes. */
KALVEX_API KalvexBOOL KalvexOpenW(KalvexHandle handle, const char16_t* path, const char16_t* password);
KALVEX_API KalvexBOOL KalvexOpenA(KalvexHandle handle, const char* path, const char* password);
/* The bytes are copied. */
KALVEX_API KalvexBOOL KalvexOpenMemW(KalvexHandle handle, const void* data, uint64_t length,
                                     const char16_t* password);
KALVEX_API KalvexBOOL KalvexOpenMemA(KalvexHandle handle, const void* data, uint64_t length,
                                     const char* password);
KALVEX_API KalvexBOOL KalvexClose(KalvexHandle handle);
KALVEX_API int32_t KalvexGetPageCount(KalvexHandle handle);

/* What stood at the path stays there until the new document is complete, and for good when the save fails.
 * The open document itself can't be replaced. Passwords may be NULL; permissions are bits of TPDFPermission.
 *
 * No copy is signed, and none is encrypted unless it is given a password or permissions. When the input was,
 * the save succeeds and leaves one of three codes, whatever else it had to report:
 *     PDF_OPT_W_RMSIGANNOT       a signature is gone, or the usage rights that one has granted
 *     PDF_OPT_W_RMPROTECTION     the copy of an encrypted document is open to everyone
 *     PDF_OPT_W_RMSIGPROTECTION  both */
KALVEX_API KalvexBOOL KalvexSaveAsW(KalvexHandle handle, const char16_t* path, const char16_t* userPassword,
                                    const char16_t* ownerPassword, int32_t permissions);
KALVEX_API KalvexBOOL KalvexSaveAsA(KalvexHandle handle, const char* path, const char* userPassword,
                                    const char* ownerPassword, int32_t permissions);
/* Never encrypted. The document waits for KalvexGetPdf, also after KalvexClose. */
KALVEX_API KalvexBOOL KalvexSaveInMemory(KalvexHandle handle);
/* NULL when nothing is waiting. The bytes stay until the next call that returns some. */
KALVEX_API const CByteBuffer* KalvexGetPdf(KalvexHandle handle);

/* The code, one of TPDFErrorCode, of what was last reported since the document was last opened, closed or
 * saved: an error when bit 31 is set, else a warning when bit 15 is, else information; 0 for nothing.
 * An error after a save that succeeded: the document is sound, but something else that was asked for, such as
 * the files of its images, couldn't be done. kalvexmessages.inc has the texts, whose fields, such as %name%,
 * stay open. Without a handle it is PDF_E_FATAL. */
KALVEX_API uint32_t KalvexGetErrorCode(KalvexHandle handle);
/* The same in words, in UTF-8, with what is known of the place: the file that is missing, the object. It
 * belongs to the handle and is valid until the next call. NULL when nothing was reported.
 * After a save that succeeded, a line follows for each other warning or error that the save has reported: a
 * line feed, the code in the form 0x8A1B0001, a space, and its words. */
KALVEX_API const char* KalvexGetErrorTextA(KalvexHandle handle);

/* Lists as comma-separated values, into a file or (NULL) to the standard output. */
KALVEX_API KalvexBOOL KalvexListFontsW(KalvexHandle handle, const char16_t* fileName);
KALVEX_API KalvexBOOL KalvexListFontsA(KalvexHandle handle, const char* fileName);
KALVEX_API KalvexBOOL KalvexListImagesW(KalvexHandle handle, const char16_t* fileName);
KALVEX_API KalvexBOOL KalvexListImagesA(KalvexHandle handle, const char* fileName);

/* Requests for the saves of this document, or of the next one when none is open. Fonts go by their names
 * without the tags of subsets ("ABCDEF+"); "*" unembeds all. A font stays embedded when nobody could tell its
 * characters without it, and only fonts that aren't embedded, or no longer, can be renamed. */
KALVEX_API KalvexBOOL KalvexRenameFontW(KalvexHandle handle, const char16_t* name, const char16_t* newName);
KALVEX_API KalvexBOOL KalvexRenameFontA(KalvexHandle handle, const char* name, const char* newName);
KALVEX_API KalvexBOOL KalvexUnembedFontW(KalvexHandle handle, const char16_t* name);
KALVEX_API KalvexBOOL KalvexUnembedFontA(KalvexHandle handle, const char* name);
/* "Title", "Author", "Subject", "Keywords", "Creator", "Producer", "CreationDate", "ModDate" or a key of your
 * own, for all saves from now on. Dates are written as 2024-03-05, 2024-03-05T14:05:09+01:00 or in PDF's
 * form; anything else is refused. */
KALVEX_API KalvexBOOL KalvexSetInfoEntryW(KalvexHandle handle, const char16_t* key, const char16_t* value);
KALVEX_API KalvexBOOL KalvexSetInfoEntryA(KalvexHandle handle, const char* key, const char* value);
/* "1.0" to "1.7": the least version that the output will have. Call it after opening. */
KALVEX_API KalvexBOOL KalvexSetVersionW(KalvexHandle handle, const char16_t* version);
KALVEX_API KalvexBOOL KalvexSetVersionA(KalvexHandle handle, const char* version);

/* Rewrites a file for fast display over a network. When none of the three passwords is given, an encrypted
 * input keeps its protection; otherwise the copy has only the one that is given here. No signature holds in
 * the copy. Without a handle, nothing warns of either loss. */
KALVEX_API KalvexBOOL PdfLinearizeFileW(const char16_t* inputPath, const char16_t* inputPassword,
                                        const char16_t* outputPath, const char16_t* userPassword,
                                        const char16_t* ownerPassword, int32_t permissions);
KALVEX_API KalvexBOOL PdfLinearizeFileA(const char* inputPath, const char* inputPassword,
                                        const char* outputPath, const char* userPassword,
                                        const char* ownerPassword, int32_t permissions);

/* ---- Options ---- */

/* Numbers of 32 bits, which may hold others than the listed values. */
#ifdef __cplusplus
#define KALVEX_INT32 : int32_t
#else
#define KALVEX_INT32
#endif

typedef enum TPDFOptimizationProfile KALVEX_INT32 {
    eOptimizationProfileDefault = 0, /* every option at its default */
    eOptimizationProfileWeb = 1,
    eOptimizationProfilePrint = 2,
    eOptimizationProfileMax = 3, /* the smallest file */
    eOptimizationProfileMRC = 4  /* split scanned pages into layers */
} TPDFOptimizationProfile;

typedef enum TPDFCompression KALVEX_INT32 {
    eComprRaw = 0,
    eComprJPEG = 1,
    eComprFlate = 2,
    eComprLZW = 3,
    eComprGroup3 = 4,
    eComprGroup3_2D = 5,
    eComprGroup4 = 6,
    eComprJBIG2 = 7,
    eComprJPEG2000 = 8,
    eComprTIFFJPEG = 9,
    eComprUnknown = 10,
    eComprDefault = 11
} TPDFCompression;

typedef enum TPDFStripType KALVEX_INT32 {
    eStripThreads = 1,
    eStripMetadata = 2,
    eStripPieceInfo = 4,
    eStripStructTree = 8,
    eStripThumb = 16,
    eStripSpider = 32,
    eStripAlternates = 64,
    eStripForms = 128,
    eStripLinks = 256,
    eStripAnnots = 512,
    eStripFormsAnnots = 896,
    eStripOutputIntents = 1024,
    eStripAll = 4095
} TPDFStripType;

typedef enum TPDFColorConversion KALVEX_INT32 {
    eConvNone = 0,
    eConvRGB = 1,
    eConvCMYK = 2, /* inks by the characterization data of ANSI/CGATS/SWOP TR 003-2007 */
    eConvGray = 3
} TPDFColorConversion;

typedef enum TPDFDitheringMode KALVEX_INT32 {
    eDitherNone = 0,
    eDitherFloydSteinberg = 1,
    eDitherHalftone = 2,
    eDitherPattern = 3,
    eDitherG3Optimized = 4,
    eDitherG4Optimized = 5,
    eDitherAtkinson = 6
} TPDFDitheringMode;

typedef enum TPDFPermission KALVEX_INT32 {
    ePermNoEncryption = -1,
    ePermPrint = 4,
    ePermModify = 8,
    ePermCopy = 16,
    ePermAnnotate = 32,
    ePermFillForms = 256,
    ePermSupportDisabilities = 512,
    ePermAssemble = 1024,
    ePermDigitalPrint = 2048,
    ePermAll = 3900
} TPDFPermission;

/* No setter refuses a value or reports anything. Unless its comment says otherwise, it stores what it is
 * given, listed or not, and of a BOOL whether it is other than 0. The getter tells what has come of it. */

/* Resets all options but ExtractImages and ExtractFonts, then applies one of TPDFOptimizationProfile, or 5,
 * which only merges fonts. Any other number is taken for eOptimizationProfileDefault. */
KALVEX_API void KalvexSetProfile(KalvexHandle handle, int32_t profile);

/* The compressions allowed for a class of images, bit n for the value n of TPDFCompression. Bit 10 lets an
 * image keep what it has; bit 9, of continuous-tone images, splits scanned pages into layers.
 * Every class can be raw or Flate; bitonal images also LZW, Group 3, Group 4 or JBIG2, continuous-tone images
 * JPEG or JPEG 2000, indexed ones LZW. The setters clear the bits of other compressions. */
KALVEX_API int32_t KalvexGetBitonalCompressions(KalvexHandle handle);
KALVEX_API void KalvexSetBitonalCompressions(KalvexHandle handle, int32_t mask);
KALVEX_API int32_t KalvexGetContinuousCompressions(KalvexHandle handle);
KALVEX_API void KalvexSetContinuousCompressions(KalvexHandle handle, int32_t mask);
KALVEX_API int32_t KalvexGetIndexedCompressions(KalvexHandle handle);
KALVEX_API void KalvexSetIndexedCompressions(KalvexHandle handle, int32_t mask);

/* The same masks with a single value of TPDFCompression; colour and monochrome images share one. A
 * compression that the class can't have empties its mask, as eComprUnknown does. */
KALVEX_API int32_t KalvexGetBitonalCompression(KalvexHandle handle);
KALVEX_API void KalvexSetBitonalCompression(KalvexHandle handle, int32_t compression);
KALVEX_API int32_t KalvexGetColorCompression(KalvexHandle handle);
KALVEX_API void KalvexSetColorCompression(KalvexHandle handle, int32_t compression);
KALVEX_API int32_t KalvexGetMonochromeCompression(KalvexHandle handle);
KALVEX_API void KalvexSetMonochromeCompression(KalvexHandle handle, int32_t compression);

/* Recompress every image, whether or not it changes otherwise. */
KALVEX_API KalvexBOOL KalvexGetForceRecompression(KalvexHandle handle);
KALVEX_API void KalvexSetForceRecompression(KalvexHandle handle, KalvexBOOL value);
/* Leave no other compressions than the allowed ones. */
KALVEX_API KalvexBOOL KalvexGetForceCompressionTypes(KalvexHandle handle);
KALVEX_API void KalvexSetForceCompressionTypes(KalvexHandle handle, KalvexBOOL value);
/* Recompress only what changes or is forced. */
KALVEX_API KalvexBOOL KalvexGetImageStratConserv(KalvexHandle handle);
KALVEX_API void KalvexSetImageStratConserv(KalvexHandle handle, KalvexBOOL value);
/* 0 to 100, for lossy compressions. Other numbers become the nearer of the two. */
KALVEX_API int32_t KalvexGetImageQuality(KalvexHandle handle);
KALVEX_API void KalvexSetImageQuality(KalvexHandle handle, int32_t quality);

/* Images above the threshold are scaled down to the resolution, both in dots per inch. A negative threshold
 * leaves them alone. The functions without a class set all three and get that of colour images. */
KALVEX_API float KalvexGetResolutionDPI(KalvexHandle handle);
KALVEX_API void KalvexSetResolutionDPI(KalvexHandle handle, float dpi);
KALVEX_API float KalvexGetThresholdDPI(KalvexHandle handle);
KALVEX_API void KalvexSetThresholdDPI(KalvexHandle handle, float dpi);
KALVEX_API float KalvexGetBitonalResolutionDPI(KalvexHandle handle);
KALVEX_API void KalvexSetBitonalResolutionDPI(KalvexHandle handle, float dpi);
KALVEX_API float KalvexGetBitonalThresholdDPI(KalvexHandle handle);
KALVEX_API void KalvexSetBitonalThresholdDPI(KalvexHandle handle, float dpi);
KALVEX_API float KalvexGetMonochromeResolutionDPI(KalvexHandle handle);
KALVEX_API void KalvexSetMonochromeResolutionDPI(KalvexHandle handle, float dpi);
KALVEX_API float KalvexGetMonochromeThresholdDPI(KalvexHandle handle);
KALVEX_API void KalvexSetMonochromeThresholdDPI(KalvexHandle handle, float dpi);
KALVEX_API float KalvexGetColorResolutionDPI(KalvexHandle handle);
KALVEX_API void KalvexSetColorResolutionDPI(KalvexHandle handle, float dpi);
KALVEX_API float KalvexGetColorThresholdDPI(KalvexHandle handle);
KALVEX_API void KalvexSetColorThresholdDPI(KalvexHandle handle, float dpi);

/* One of TPDFColorConversion. */
KALVEX_API int32_t KalvexGetColorConversion(KalvexHandle handle);
KALVEX_API void KalvexSetColorConversion(KalvexHandle handle, int32_t conversion);
/* eDitherNone or eDitherFloydSteinberg, for bitonal images that are scaled down. Other values change
 * nothing. */
KALVEX_API int32_t KalvexGetDitheringMode(KalvexHandle handle);
KALVEX_API void KalvexSetDitheringMode(KalvexHandle handle, int32_t mode);
/* Store images with no more colours and bits than they use. */
KALVEX_API KalvexBOOL KalvexGetReduceColorComplexity(KalvexHandle handle);
KALVEX_API void KalvexSetReduceColorComplexity(KalvexHandle handle, KalvexBOOL value);
/* Cut off what no page shows. */
KALVEX_API KalvexBOOL KalvexGetClipImages(KalvexHandle handle);
KALVEX_API void KalvexSetClipImages(KalvexHandle handle, KalvexBOOL value);
KALVEX_API KalvexBOOL KalvexGetRemoveImages(KalvexHandle handle);
KALVEX_API void KalvexSetRemoveImages(KalvexHandle handle, KalvexBOOL value);
/* Write the images of a document to files in the current folder, with each save and list. */
KALVEX_API KalvexBOOL KalvexGetExtractImages(KalvexHandle handle);
KALVEX_API void KalvexSetExtractImages(KalvexHandle handle, KalvexBOOL value);

/* Scanned pages split into layers: compressions (TPDFCompression) of the mask, of the two layers below and
 * above it, and of the pictures recognised among the text. Each may be raw, Flate or LZW; the mask also one
 * of the three fax codings or JBIG2, the others JPEG or JPEG 2000. Other values change nothing. */
KALVEX_API int32_t KalvexGetMrcMaskCompression(KalvexHandle handle);
KALVEX_API void KalvexSetMrcMaskCompression(KalvexHandle handle, int32_t compression);
KALVEX_API int32_t KalvexGetMrcLayerCompression(KalvexHandle handle);
KALVEX_API void KalvexSetMrcLayerCompression(KalvexHandle handle, int32_t compression);
KALVEX_API int32_t KalvexGetMrcPictCompression(KalvexHandle handle);
KALVEX_API void KalvexSetMrcPictCompression(KalvexHandle handle, int32_t compression);
KALVEX_API int32_t KalvexGetMrcLayerQuality(KalvexHandle handle);
KALVEX_API void KalvexSetMrcLayerQuality(KalvexHandle handle, int32_t quality);
KALVEX_API float KalvexGetMrcLayerResolutionDPI(KalvexHandle handle);
KALVEX_API void KalvexSetMrcLayerResolutionDPI(KalvexHandle handle, float dpi);
KALVEX_API KalvexBOOL KalvexGetMrcRecognizePictures(KalvexHandle handle);
KALVEX_API void KalvexSetMrcRecognizePictures(KalvexHandle handle, KalvexBOOL value);

/* Parts to leave out, bits of TPDFStripType. Forms, links and annotations become part of their pages; those
 * that hold a file, that nothing can draw, or whose page has mistakes in its content, stay as they are, and
 * PDF_OPT_E_ANNOTAPPEAR tells of it. So does PDF_E_XFANEEDSRENDERING of a dynamic XFA form, which stays
 * whole. Of a comment the page shows the icon or the mark, but not the words: PDF_OPT_W_RMCOMMENTS says how
 * many there are. */
KALVEX_API int32_t KalvexGetStrip(KalvexHandle handle);
KALVEX_API void KalvexSetStrip(KalvexHandle handle, int32_t parts);
/* Draw the pictures of signatures into the pages; otherwise they go with their fields. A field that nobody
 * has signed yet stays one, unless forms are stripped. */
KALVEX_API KalvexBOOL KalvexGetFlattenSignatureFields(KalvexHandle handle);
KALVEX_API void KalvexSetFlattenSignatureFields(KalvexHandle handle, KalvexBOOL value);
/* Store identical objects once. */
KALVEX_API KalvexBOOL KalvexGetRemoveRedundantObjects(KalvexHandle handle);
KALVEX_API void KalvexSetRemoveRedundantObjects(KalvexHandle handle, KalvexBOOL value);
/* Write the content of pages anew, with the resources that it uses. */
KALVEX_API KalvexBOOL KalvexGetOptimizeResources(KalvexHandle handle);
KALVEX_API void KalvexSetOptimizeResources(KalvexHandle handle, KalvexBOOL value);
/* Rewrite the output for fast display over a network. */
KALVEX_API KalvexBOOL KalvexGetLinearize(KalvexHandle handle);
KALVEX_API void KalvexSetLinearize(KalvexHandle handle, KalvexBOOL value);

/* Keep only the glyphs that the document uses. */
KALVEX_API KalvexBOOL KalvexGetSubsetFonts(KalvexHandle handle);
KALVEX_API void KalvexSetSubsetFonts(KalvexHandle handle, KalvexBOOL value);
/* Join embedded fonts that are parts of one. */
KALVEX_API KalvexBOOL KalvexGetMergeEmbeddedFonts(KalvexHandle handle);
KALVEX_API void KalvexSetMergeEmbeddedFonts(KalvexHandle handle, KalvexBOOL value);
/* Leave out the programs of the 14 fonts that every viewer has. */
KALVEX_API KalvexBOOL KalvexGetRemoveStandardFonts(KalvexHandle handle);
KALVEX_API void KalvexSetRemoveStandardFonts(KalvexHandle handle, KalvexBOOL value);
/* Store Type 1 fonts in the compact format. */
KALVEX_API KalvexBOOL KalvexGetConvertToCFF(KalvexHandle handle);
KALVEX_API void KalvexSetConvertToCFF(KalvexHandle handle, KalvexBOOL value);
/* Write the embedded fonts of a document to files in the current folder, with each save and list. */
KALVEX_API KalvexBOOL KalvexGetExtractFonts(KalvexHandle handle);
KALVEX_API void KalvexSetExtractFonts(KalvexHandle handle, KalvexBOOL value);
/* Without effect: only the 14 standard fonts can be left out without changing letters. */
KALVEX_API KalvexBOOL KalvexGetRemoveNonSymbolicFonts(KalvexHandle handle);
KALVEX_API void KalvexSetRemoveNonSymbolicFonts(KalvexHandle handle, KalvexBOOL value);

#ifdef __cplusplus
}
#endif

#endif
