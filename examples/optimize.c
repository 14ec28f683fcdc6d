/* Writes a smaller copy of a PDF: optimize [NAME=VALUE ...] IN OUT
 * A host like any other: it knows the library by its public headers alone. */
#define _XOPEN_SOURCE 700
#include <kalvex.h>

#include <errno.h>
#include <limits.h>
#include <math.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

/* The values that an option takes. The library's setters would drop or bend others without a word. */
typedef struct {
    enum { eOneOf, eSumOf, ePercent } kind;
    uint32_t bits; /* bit n for the value n, or the parts of the sum */
} Values;

typedef struct {
    const char* name;
    const char* meaning;
    int32_t (*get)(KalvexHandle);
    void (*set)(KalvexHandle, int32_t);
    Values values;
} Option;

typedef struct {
    const char* name;
    const char* meaning;
    float (*get)(KalvexHandle);
    void (*set)(KalvexHandle, float);
    int isThreshold;
} Resolution;

#define BIT(number) (1u << (number))
enum {
    kLossless = BIT(eComprRaw) | BIT(eComprFlate) | BIT(eComprLZW),
    kLossy = BIT(eComprJPEG) | BIT(eComprJPEG2000),
    kBitonal = kLossless | BIT(eComprGroup3) | BIT(eComprGroup4) | BIT(eComprJBIG2),
    kContinuous = BIT(eComprRaw) | BIT(eComprFlate) | kLossy,
    kInLayers = BIT(9),
    kAsItIs = BIT(eComprUnknown)
};

/* clang-format off */
#define ONE_OF(bits) {eOneOf, bits}
#define SUM_OF(bits) {eSumOf, bits}
#define UP_TO(last) {eOneOf, BIT((last) + 1) - 1}
#define PERCENT {ePercent, 0}
#define OPTION(name, values, meaning) {#name, meaning, KalvexGet##name, KalvexSet##name, values}
#define FLAG(name, meaning) OPTION(name, UP_TO(1), meaning)
#define THRESHOLD(name, meaning) OPTION(name, 1, meaning)
#define RESOLUTION(name, meaning) OPTION(name, 0, meaning)
/* clang-format on */

static const Values profiles = UP_TO(5);
static const Values permissions = SUM_OF(ePermAll);

static const Option options[] = {
    OPTION(BitonalCompression, ONE_OF(kBitonal | kAsItIs), "of black-and-white images, see below"),
    OPTION(BitonalCompressions, SUM_OF(kBitonal | kAsItIs), "the same, when several are allowed"),
    OPTION(IndexedCompressions, SUM_OF(kLossless | kAsItIs), "of images with a palette"),
    OPTION(ColorCompression, ONE_OF(kContinuous | kAsItIs), "of colour and gray images"),
    OPTION(MonochromeCompression, ONE_OF(kContinuous | kAsItIs), "another name for ColorCompression"),
    OPTION(ContinuousCompressions, SUM_OF(kContinuous | kInLayers | kAsItIs),
           "the same, when several are allowed"),
    FLAG(ForceCompressionTypes, "compress anew the images whose compression isn't allowed"),
    FLAG(ForceRecompression, "compress images anew even where they grow"),
    FLAG(ImageStratConserv, "compress anew only what changes or is forced"),
    OPTION(ImageQuality, PERCENT, "of lossy compressions"),
    OPTION(ColorConversion, UP_TO(eConvGray), "none, to RGB, to CMYK, to gray"),
    OPTION(DitheringMode, UP_TO(eDitherFloydSteinberg), "of black-and-white images: none, Floyd-Steinberg"),
    FLAG(ReduceColorComplexity, "store images with no more colours and bits than they use"),
    FLAG(ClipImages, "cut off what no page shows"),
    FLAG(RemoveImages, "leave out the images that pages draw"),
    FLAG(ExtractImages, "write the images to files in the current folder"),
    OPTION(MrcMaskCompression, ONE_OF(kBitonal | BIT(eComprGroup3_2D)), "of scans in layers: the mask"),
    OPTION(MrcLayerCompression, ONE_OF(kLossless | kLossy), "the layers"),
    OPTION(MrcLayerQuality, PERCENT, "of the layers; raised where it would show"),
    OPTION(MrcPictCompression, ONE_OF(kLossless | kLossy), "pictures among the text"),
    FLAG(MrcRecognizePictures, "look for pictures among the text"),
    OPTION(Strip, SUM_OF(BIT(11) - 1), "parts to leave out, see below"),
    FLAG(FlattenSignatureFields, "draw the pictures of signatures into the pages; else they go"),
    FLAG(RemoveRedundantObjects, "store equal objects once"),
    FLAG(OptimizeResources, "write the content of pages anew, with the resources that it uses"),
    FLAG(Linearize, "arrange the file for fast display over a network"),
    FLAG(SubsetFonts, "keep only the glyphs that are used"),
    FLAG(MergeEmbeddedFonts, "join fonts that are parts of one"),
    FLAG(RemoveStandardFonts, "leave out the 14 fonts that every viewer has"),
    FLAG(ConvertToCFF, "store Type 1 fonts in the compact format"),
    FLAG(ExtractFonts, "write the embedded fonts to files in the current folder"),
};

/* In dots per inch. */
static const Resolution resolutions[] = {
    THRESHOLD(ThresholdDPI, "images above it are scaled down"),
    RESOLUTION(ResolutionDPI, "and to this"),
    THRESHOLD(BitonalThresholdDPI, "the same for black-and-white images alone"),
    RESOLUTION(BitonalResolutionDPI, "and to this"),
    THRESHOLD(MonochromeThresholdDPI, "for gray images alone"),
    RESOLUTION(MonochromeResolutionDPI, "and to this"),
    THRESHOLD(ColorThresholdDPI, "for colour images alone"),
    RESOLUTION(ColorResolutionDPI, "and to this"),
    RESOLUTION(MrcLayerResolutionDPI, "of the layers of scans"),
};

#define COUNT(table) (sizeof(table) / sizeof *(table))

/* What isn't an option of the handle but an argument of opening and saving. */
typedef struct {
    char16_t* password;
    char16_t* userPassword;
    char16_t* ownerPassword;
    int32_t permissions;
} Access;

static void PrintValues(Values values) {
    const char* separator = values.kind == eSumOf ? "a sum of " : "";
    unsigned bit;
    if (values.kind == ePercent) fputs("0 to 100", stdout);
    for (bit = 0; bit < 32; ++bit) {
        if (!(values.bits & BIT(bit))) continue;
        printf("%s%u", separator, values.kind == eSumOf ? BIT(bit) : bit);
        separator = " ";
    }
}

static void PrintHelp(KalvexHandle handle) {
    size_t i;
    puts(
        "optimize [NAME=VALUE ...] IN OUT\n"
        "Writes a smaller copy of the PDF IN, a file or an http URL, to OUT.\n\n"
        "Images lose what no screen shows, fonts the glyphs that nobody reads; the parts of the document\n"
        "and its colours stay. No copy is signed, and none is encrypted unless it is given passwords or\n"
        "permissions: the program tells when IN was. With no option given and a PDF file for IN, OUT is\n"
        "never larger: at worst it is IN byte for byte. A new OUT is no more readable than IN.\n\n"
        "  Password                  of the input, when it has one\n"
        "  UserPassword, OwnerPassword, Permissions\n"
        "                            protect the output; permissions are a sum of 4 print, 8 modify,\n"
        "                            16 copy, 32 annotate, 256 fill forms, 512 accessibility,\n"
        "                            1024 assemble, 2048 print in high quality\n"
        "  Profile                   sets all options below but the two that extract, so give it first:\n"
        "                            0 copy what is reached, with images and fonts as they are\n"
        "                            1 web: colours become RGB; drops the structure, metadata and\n"
        "                              alternate images\n"
        "                            2 print: full resolution, colours become CMYK; drops the structure\n"
        "                            3 smallest file: as 1, with coarser images; draws forms and notes into\n"
        "                              the pages, but not the words of comments; drops output intents and\n"
        "                              the 14 standard fonts\n"
        "                            4 scans in layers: sharp letters over a small background; drops the\n"
        "                              structure\n"
        "                            5 as 0, with fonts merged that are parts of one\n"
        "                            1 to 4 also drop article threads, notes of other programs, thumbnails\n"
        "                            and web capture; all drop the pictures of signatures\n\n"
        "Options, [their values when no profile is given], the values that they take, and what they mean:");
    for (i = 0; i < COUNT(options); ++i) {
        printf("  %-25s [%d] ", options[i].name, (int)options[i].get(handle));
        PrintValues(options[i].values);
        printf(": %s\n", options[i].meaning);
    }
    for (i = 0; i < COUNT(resolutions); ++i)
        printf("  %-25s [%g] %s: %s\n", resolutions[i].name, resolutions[i].get(handle),
               resolutions[i].isThreshold ? "0 or more, -1 for none" : "above 0", resolutions[i].meaning);
    puts("\nCompressions: 0 none, 1 JPEG, 2 Flate, 3 LZW, 4 Group 3, 5 Group 3 two-dimensional, 6 Group 4,\n"
         "  7 JBIG2, 8 JPEG 2000, 10 as it is\n"
         "In sums: 1 none, 2 JPEG, 4 Flate, 8 LZW, 16 Group 3, 64 Group 4, 128 JBIG2, 256 JPEG 2000,\n"
         "  512 scans in layers, 1024 as it is\n"
         "Parts to strip: 1 article threads, 2 metadata, 4 notes of other programs, 8 structure,\n"
         "  16 thumbnails, 32 web capture, 64 alternate images, 128 forms, 256 links, 512 annotations,\n"
         "  1024 output intents; 4095 all of them\n"
         "Forms, links and annotations are drawn into their pages, but not the words of comments.\n"
         "In place of a sum, -1 stands for all its parts.");
}

/* UTF-8 to UTF-16. Names of files may hold other bytes too: each becomes 0xDC00 plus its value. Ends the
 * program when there is no memory. */
static char16_t* ToWide(const char* text) {
    const unsigned char* from = (const unsigned char*)text;
    char16_t* const wide = malloc((strlen(text) + 1) * sizeof *wide);
    char16_t* to = wide;
    if (!wide) exit(EXIT_FAILURE);
    while (*from) {
        static const uint32_t least[] = {0, 0x80, 0x800, 0x10000};
        const int more = *from < 0x80 ? 0 : *from >= 0xF0 ? 3 : *from >= 0xE0 ? 2 : 1;
        uint32_t character = more == 0 ? *from : *from & (0x3Fu >> more);
        int i = 1;
        for (; i <= more && (from[i] & 0xC0) == 0x80; ++i) character = character << 6 | (from[i] & 0x3Fu);
        if (i <= more || (*from & 0xC0) == 0x80 || *from >= 0xF8 || character < least[more] ||
            character > 0x10FFFF || (character >= 0xD800 && character <= 0xDFFF)) {
            *to++ = (char16_t)(0xDC00 + *from++);
            continue;
        }
        if (character >= 0x10000) {
            *to++ = (char16_t)(0xD7C0 + (character >> 10));
            character = 0xDC00 + (character & 0x3FF);
        }
        *to++ = (char16_t)character;
        from += i;
    }
    *to = 0;
    return wide;
}

static int ReadNumber(const char* text, int32_t* result) {
    char* end = NULL;
    /* Masks may be written in full, as 0xFFFFFFFF. A leading 0 alone makes nothing octal. */
    const long long number = strtoll(text, &end, strpbrk(text, "xX") ? 16 : 10);
    *result = (int32_t)number;
    return *text != '\0' && *end == '\0' && number >= INT32_MIN && number <= UINT32_MAX;
}

static int Fits(int32_t number, Values values) {
    if (values.kind == ePercent) return number >= 0 && number <= 100;
    if (values.kind == eSumOf) return number == -1 || ((uint32_t)number & ~values.bits) == 0;
    return number >= 0 && number < 32 && (values.bits & BIT(number)) != 0;
}

static int SetNumber(KalvexHandle handle, const char* name, const char* value, Access* access) {
    size_t i;
    int32_t number;
    if (!ReadNumber(value, &number)) return 0;
    if (strcmp(name, "Profile") == 0) {
        KalvexSetProfile(handle, number);
        return Fits(number, profiles);
    }
    if (strcmp(name, "Permissions") == 0) {
        access->permissions = number;
        return Fits(number, permissions);
    }
    for (i = 0; i < COUNT(options); ++i) {
        if (strcmp(name, options[i].name) != 0) continue;
        options[i].set(handle, number);
        return Fits(number, options[i].values) || (options[i].set == KalvexSetStrip && number == eStripAll);
    }
    return 0;
}

static int SetResolution(KalvexHandle handle, const char* name, const char* value) {
    size_t i;
    char* end = NULL;
    const float dpi = strtof(value, &end);
    if (*value == '\0' || *end != '\0' || !isfinite(dpi)) return 0;
    for (i = 0; i < COUNT(resolutions); ++i) {
        if (strcmp(name, resolutions[i].name) != 0) continue;
        resolutions[i].set(handle, dpi);
        return dpi > 0 || (resolutions[i].isThreshold && (dpi == 0 || dpi == -1));
    }
    return 0;
}

/* Takes NAME=VALUE apart where it stands. */
static int Set(KalvexHandle handle, char* argument, Access* access) {
    char* const equals = strchr(argument, '=');
    const char* value;
    if (!equals) return 0;
    *equals = '\0';
    value = equals + 1;
    if (strcmp(argument, "Password") == 0)
        access->password = ToWide(value);
    else if (strcmp(argument, "UserPassword") == 0)
        access->userPassword = ToWide(value);
    else if (strcmp(argument, "OwnerPassword") == 0)
        access->ownerPassword = ToWide(value);
    else if (!SetNumber(handle, argument, value, access) && !SetResolution(handle, argument, value)) {
        *equals = '=';
        return 0;
    }
    return 1;
}

/* A report, a presentation or a scan: as small as a screen allows, with everything that it consists of. */
static void SetDefaults(KalvexHandle handle) {
    KalvexSetProfile(handle, eOptimizationProfileWeb);
    KalvexSetStrip(handle, 0);
    KalvexSetColorConversion(handle, eConvNone);
    KalvexSetFlattenSignatureFields(handle, 1);
}

/* -1 for what isn't a file: whoever opens a pipe takes its data. */
static long long GetSize(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 && S_ISREG(status.st_mode) ? (long long)status.st_size : -1;
}

/* To the standard error, like all that the program tells: the PDF may go to the standard output. */
static void PrintSizes(long long before, long long after) {
    if (after < 0) return;
    if (before <= 0) {
        fprintf(stderr, "%lld bytes\n", after);
        return;
    }
    fprintf(stderr, "%lld -> %lld bytes", before, after);
    if (after < before)
        fprintf(stderr, ", %.1f %% smaller\n", 100.0 * (double)(before - after) / (double)before);
    else if (after > before)
        fprintf(stderr, ", %.1f %% LARGER\n", 100.0 * (double)(after - before) / (double)before);
    else
        fputs(", the same size\n", stderr);
}

static int StartsWith(const char* text, const char* start) {
    return strncmp(text, start, strlen(start)) == 0;
}

static int Fail(const char* path, const char* what) {
    fprintf(stderr, "optimize: %s: %s: %s\n", path, what, strerror(errno));
    return 0;
}

/* Errors and warnings tell what a reader will miss in a file that is sound otherwise; notices are for
 * programs. Nobody misses a form that draws nothing, and most signatures have one. */
static int IsWarning(uint32_t code) {
    return (code & 0x80008000) != 0 && code != PDF_E_EMPTYXOBJ;
}

/* Rules of early versions and of PDF/A alike: alone they are no news, since no reader minds. */
static int IsOldRule(uint32_t code) {
    return code == PDF_W_ARRAYSIZE || code == PDF_W_DICTCAPACITY || code == PDF_W_KEYPROHIB;
}

/* What a file breaches of PDF/A when it claims to follow that. */
static int IsRuleOfPdfA(uint32_t code) {
    static const uint32_t codes[] = {
        PDF_W_EOFDATA,   PDF_W_ENDOBJEOL,   PDF_W_EOLENDOBJ,     PDF_W_EOLENDSTREAM, PDF_W_EOLOBJNUM,
        PDF_W_EXTSTM,    PDF_W_GENSPACEOBJ, PDF_W_HEXODD,        PDF_E_JPXOPACITY,   PDF_W_JPXBITDEPTH,
        PDF_W_JPXCIEJAB, PDF_W_JPXCLRBD,    PDF_W_JPXCOLRAPPROX, PDF_W_JPXCOLRMETH,  PDF_W_JPXNUMCHAN,
        PDF_W_LINEARID,  PDF_W_NAMEENC,     PDF_W_NUMSPACEGEN,   PDF_W_OBJEOL,       PDF_W_STREAMEOL,
        PDF_W_XREFEOL,   PDF_W_XREFSEP,     PDF_W_XREFSPACE,     PDF_E_XREFSTREAM};
    size_t i = 0;
    while (i < COUNT(codes) && codes[i] != code) ++i;
    return i < COUNT(codes);
}

static void PrintAdvice(uint32_t code, const char* what, KalvexHandle handle) {
    if (code == PDF_OPT_W_RMSIGANNOT) fputs(" The copy is no longer signed.", stderr);
    if (code == PDF_OPT_W_RMSIGANNOT || code == PDF_OPT_W_RMSIGPROTECTION) {
        fputs(" A signature holds only for the very file that got it.", stderr);
        if (!KalvexGetFlattenSignatureFields(handle))
            fputs(" Where it has a picture, FlattenSignatureFields=1 keeps that on the page.", stderr);
    }
    if (code == PDF_OPT_W_RMPROTECTION || code == PDF_OPT_W_RMSIGPROTECTION)
        fputs(" UserPassword, OwnerPassword and Permissions protect the copy.", stderr);
    if (code == PDF_OPT_W_RMCOMMENTS)
        fputs(" The pages show their icons and marks alone; without 512 in Strip they stay whole.", stderr);
    if (code == PDF_E_XFANEEDSRENDERING)
        fputs(" Only a reader can draw this form, so it stays, with its data.", stderr);
    if (code == PDF_OPT_E_ANNOTAPPEAR)
        fputs(" What nothing draws, holds a file or lies on a damaged page stays an annotation.", stderr);
    if (code == PDF_E_FILEOPEN && !StartsWith(what, "http:") && access(what, R_OK) != 0)
        fprintf(stderr, " Reason: %s.", strerror(errno));
    if (code == BSE_E_STREAM_LENGTH && StartsWith(what, "http:"))
        fputs(" The server must tell the file's length, or a part could pass for the whole.", stderr);
}

/* What the library has to tell, kept beyond its next call. */
typedef struct {
    uint32_t code;
    char* text;
} Report;

static Report TakeReport(KalvexHandle handle) {
    const char* const text = KalvexGetErrorTextA(handle);
    const Report report = {KalvexGetErrorCode(handle), strdup(text ? text : "")};
    if (!report.text) exit(EXIT_FAILURE);
    return report;
}

/* The lines behind the first begin with their own codes. Of a call that succeeded only the warnings count,
 * and all about the claim to PDF/A share a line. */
static void PrintReport(Report report, int isDone, const char* what, KalvexHandle handle) {
    uint32_t code = report.code;
    char* line = report.text;
    char breaches[512] = "";
    int claimsPdfA = 0;
    for (;;) {
        const size_t length = strcspn(line, "\n");
        if (isDone && (IsOldRule(code) || IsRuleOfPdfA(code))) {
            const size_t end = strlen(breaches);
            claimsPdfA |= IsRuleOfPdfA(code);
            snprintf(breaches + end, sizeof breaches - end, " 0x%08X", (unsigned)code);
        } else if (!isDone || IsWarning(code)) {
            fprintf(stderr, "optimize: %s: 0x%08X %.*s", what, (unsigned)code, (int)length, line);
            PrintAdvice(code, what, handle);
            fputc('\n', stderr);
        }
        if (line[length] == '\0') break;
        code = (uint32_t)strtoul(line + length + 1, &line, 16);
        line += strspn(line, " ");
    }
    if (claimsPdfA)
        fprintf(stderr, "optimize: %s: the input claims PDF/A, but breaks rules of it:%s\n", what, breaches);
}

/* Tells why a call failed, or what it warns of, and hands on its answer. */
static int Tell(int isDone, const char* what, KalvexHandle handle) {
    const Report report = TakeReport(handle);
    PrintReport(report, isDone, what, handle);
    free(report.text);
    return isDone;
}

static int AreOneFile(const struct stat* first, const struct stat* second) {
    return first->st_dev == second->st_dev && first->st_ino == second->st_ino;
}

static int IsSameFile(const char* a, const char* b) {
    struct stat first;
    struct stat second;
    return stat(a, &first) == 0 && stat(b, &second) == 0 && S_ISREG(first.st_mode) &&
           AreOneFile(&first, &second);
}

static int IsStandardOutput(const char* path) {
    struct stat named;
    struct stat output;
    return stat(path, &named) == 0 && fstat(STDOUT_FILENO, &output) == 0 && AreOneFile(&named, &output);
}

/* The number in /dev/fd/N, also behind links such as /dev/stderr; -1 for other names. */
static int FindDescriptor(const char* path) {
    char name[PATH_MAX];
    int links;
    for (links = 0; links < _POSIX_SYMLOOP_MAX; ++links) {
        char next[sizeof name];
        int descriptor;
        char more;
        ssize_t length;
        if (sscanf(path, "/dev/fd/%9d%c", &descriptor, &more) == 1) return descriptor;
        if (sscanf(path, "/proc/self/fd/%9d%c", &descriptor, &more) == 1) return descriptor;
        length = readlink(path, next, sizeof next - 1);
        if (length <= 0 || next[0] != '/') break;
        next[length] = '\0';
        path = strcpy(name, next);
    }
    return -1;
}

/* A file that the caller has opened for us, a log for instance, must be written where it stands and never
 * be replaced. The library does that for the standard output, so such a file becomes the standard output. */
static int AdoptDescriptor(const char* path) {
    const int descriptor = FindDescriptor(path);
    return descriptor < 0 || dup2(descriptor, STDOUT_FILENO) >= 0;
}

/* What has gone into it can't be taken back: the standard output, a pipe, a device. */
static int IsStream(const char* path) {
    struct stat status;
    return IsStandardOutput(path) ||
           (stat(path, &status) == 0 && !S_ISREG(status.st_mode) && !S_ISDIR(status.st_mode));
}

/* New files give nobody more than the input does. They may belong to another group. */
static void KeepPrivate(const char* in) {
    struct stat status;
    mode_t allowed;
    if (stat(in, &status) != 0 || !S_ISREG(status.st_mode)) return;
    allowed = status.st_mode;
    if (status.st_gid != getegid()) allowed &= ~(mode_t)S_IRWXG | (status.st_mode & S_IRWXO) << 3;
    umask(umask(0) | (~allowed & (S_IRGRP | S_IWGRP | S_IROTH | S_IWOTH)));
}

/* Null unless it is a file with a PDF in it. Readers accept some bytes before the header; data for forms
 * (FDF) have another one. */
static FILE* OpenPdf(const char* path) {
    char start[1024];
    FILE* const file = GetSize(path) >= 0 ? fopen(path, "rb") : NULL;
    size_t length;
    size_t i;
    if (!file) return NULL;
    length = fread(start, 1, sizeof start, file);
    rewind(file);
    for (i = 0; i + 5 <= length; ++i)
        if (memcmp(start + i, "%PDF-", 5) == 0) return file;
    fclose(file);
    return NULL;
}

/* Closes the target, unless it is the standard output. */
static int Copy(FILE* from, FILE* to) {
    char part[65536];
    size_t length;
    int isCopied;
    while ((length = fread(part, 1, sizeof part, from)) > 0 && fwrite(part, 1, length, to) == length) {
    }
    isCopied = !ferror(from) && !ferror(to) && length == 0;
    return (to == stdout ? fflush(to) : fclose(to)) == 0 && isCopied;
}

static int CopyInto(FILE* from, const char* path) {
    FILE* const to = IsStandardOutput(path) ? stdout : fopen(path, "wb");
    return (to && Copy(from, to)) || Fail(path, "can't be written");
}

/* A copy with the owner and permissions of the old file takes its place in one step. Nothing changes where
 * that can't be done. */
static int CopyBeside(FILE* from, const char* path) {
    const int folder = (int)(strrchr(path, '/') + 1 - path);
    char beside[PATH_MAX];
    struct stat old;
    struct stat own;
    int descriptor;
    FILE* to = NULL;
    if (snprintf(beside, sizeof beside, "%.*sunfinishedXXXXXX", folder, path) >= PATH_MAX) return 0;
    descriptor = mkstemp(beside);
    if (descriptor < 0) return 0;
    if (stat(path, &old) == 0 && fstat(descriptor, &own) == 0 &&
        ((own.st_uid == old.st_uid && own.st_gid == old.st_gid) ||
         fchown(descriptor, old.st_uid, old.st_gid) == 0) &&
        (own.st_mode == old.st_mode || fchmod(descriptor, old.st_mode & 07777) == 0))
        to = fdopen(descriptor, "wb");
    if (!to) close(descriptor);
    if (to && Copy(from, to) && rename(beside, path) == 0) return 1;
    unlink(beside);
    return 0;
}

/* Puts a copy in the place of the larger file that the library has just written. Who stops the program
 * meanwhile is heard when that is done, and finds no half of it. */
static int Replace(FILE* from, const char* path) {
    char target[PATH_MAX]; /* where links lead to */
    sigset_t stops;
    sigset_t before;
    int isDone;
    if (!realpath(path, target)) return Fail(path, "can't be written");
    sigemptyset(&stops);
    sigaddset(&stops, SIGHUP);
    sigaddset(&stops, SIGINT);
    sigaddset(&stops, SIGTERM);
    sigprocmask(SIG_BLOCK, &stops, &before);
    isDone = CopyBeside(from, target);
    if (!isDone) { /* a folder that takes no new file, or a disk without room for both */
        rewind(from);
        isDone = CopyInto(from, target);
        if (!isDone) unlink(target);
    }
    sigprocmask(SIG_SETMASK, &before, NULL);
    return isDone;
}

static int Deliver(const CByteBuffer* document, const char* path) {
    FILE* const from = fmemopen(document->data, document->size, "rb");
    int isCopied;
    if (!from) return Fail(path, "can't be written");
    isCopied = CopyInto(from, path);
    fclose(from);
    return isCopied;
}

static int Open(KalvexHandle handle, const char* in, const Access* access) {
    char16_t* const path = ToWide(in);
    const int isOpen = KalvexOpenW(handle, path, access->password);
    free(path);
    if (!isOpen && (StartsWith(in, "https:") || StartsWith(in, "ftp:"))) {
        fprintf(stderr, "optimize: %s: only http URLs can be read here; download the file first\n", in);
        return 0;
    }
    /* Whatever a damaged file has lost is missing from its copy. */
    return Tell(isOpen, in, handle);
}

static int SaveAs(KalvexHandle handle, const char* out, const Access* access) {
    char16_t* const path = ToWide(out);
    const int isSaved =
        KalvexSaveAsW(handle, path, access->userPassword, access->ownerPassword, access->permissions);
    free(path);
    return isSaved;
}

/* A file that gets no smaller stays as it is, and then has lost nothing that the save warns of. A stream gets
 * nothing until that is known. */
static int SaveSmaller(KalvexHandle handle, FILE* original, const char* in, const char* out,
                       const Access* access) {
    const int isStream = IsStream(out);
    const CByteBuffer* document;
    Report report;
    int isDone;
    if (!(isStream ? KalvexSaveInMemory(handle) : SaveAs(handle, out, access))) return Tell(0, out, handle);
    report = TakeReport(handle);
    document = isStream ? KalvexGetPdf(handle) : NULL;
    if (isStream && !document) {
        isDone = Tell(0, out, handle);
    } else if ((document ? (long long)document->size : GetSize(out)) >= GetSize(in)) {
        isDone = isStream ? CopyInto(original, out) : Replace(original, out);
        if (isDone) fprintf(stderr, "optimize: found nothing to save in %s: %s is a copy of it\n", in, out);
    } else {
        isDone = !document || Deliver(document, out);
        if (isDone) PrintReport(report, isDone, out, handle);
    }
    free(report.text);
    return isDone;
}

static int Optimize(KalvexHandle handle, const char* in, const char* out, const Access* access,
                    int hasOptions) {
    long long start;
    FILE* original;
    int isDone;
    if (IsSameFile(in, out)) {
        fprintf(stderr, "optimize: %s: is the input itself; give the copy another name\n", out);
        return 0;
    }
    /* The library would drop the slash, and write a file where a folder was meant. */
    if (*out != '\0' && out[strlen(out) - 1] == '/') {
        fprintf(stderr, "optimize: %s: is the name of a folder; give the copy that of a file\n", out);
        return 0;
    }
    if (!AdoptDescriptor(out)) return Fail(out, "can't be written");
    start = IsStream(out) ? GetSize(out) : 0;
    KeepPrivate(in);
    if (!Open(handle, in, access)) return 0;
    original = hasOptions ? NULL : OpenPdf(in);
    isDone = original ? SaveSmaller(handle, original, in, out, access)
                      : Tell(SaveAs(handle, out, access), out, handle);
    if (original) fclose(original);
    if (isDone && start >= 0) PrintSizes(GetSize(in), GetSize(out) - start);
    return isDone;
}

int main(int argc, char** argv) {
    Access access = {NULL, NULL, NULL, ePermNoEncryption};
    KalvexHandle handle;
    int i;
    int done = 1;

    /* A write that fails is told, instead of ending the program. */
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);
    KalvexInitialize();
    handle = KalvexCreateObject();
    SetDefaults(handle);
    if (argc == 2 && strcmp(argv[1], "--help") == 0) {
        PrintHelp(handle);
    } else if (argc < 3) {
        fputs("usage: optimize [NAME=VALUE ...] IN OUT; optimize --help lists the names\n", stderr);
        done = 0;
    } else {
        for (i = 1; done && i < argc - 2; ++i) {
            done = Set(handle, argv[i], &access);
            if (!done) fprintf(stderr, "optimize: %s: no such option or value; see --help\n", argv[i]);
        }
        done = done && Optimize(handle, argv[argc - 2], argv[argc - 1], &access, argc > 3);
    }
    free(access.password);
    free(access.userPassword);
    free(access.ownerPassword);
    KalvexDestroyObject(handle);
    KalvexUnInitialize();
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}
