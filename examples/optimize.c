/* Writes a smaller copy of a PDF: optimize [NAME=VALUE ...] IN OUT
 * A host like any other: it knows the library by its public headers alone. */
#define _POSIX_C_SOURCE 200809L
#include <kalvex.h>

#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>

typedef struct {
    const char* name;
    const char* meaning;
    int32_t (*get)(KalvexHandle);
    void (*set)(KalvexHandle, int32_t);
} Option;

typedef struct {
    const char* name;
    const char* meaning;
    float (*get)(KalvexHandle);
    void (*set)(KalvexHandle, float);
} Resolution;

#define ACCESSORS(name, meaning)                                                                             \
    { #name, meaning, KalvexGet##name, KalvexSet##name }

static const Option options[] = {
    ACCESSORS(BitonalCompression, "of black-and-white images: a compression, see below"),
    ACCESSORS(BitonalCompressions, "the same, when several are allowed: a sum, see below"),
    ACCESSORS(IndexedCompressions, "of images with a palette: a sum"),
    ACCESSORS(ColorCompression, "of colour and gray images: a compression"),
    ACCESSORS(MonochromeCompression, "another name for ColorCompression"),
    ACCESSORS(ContinuousCompressions, "of colour and gray images: a sum; 512 splits scans into layers"),
    ACCESSORS(ForceCompressionTypes, "1: leave no other compressions than the allowed ones"),
    ACCESSORS(ForceRecompression, "1: compress every image anew"),
    ACCESSORS(ImageStratConserv, "1: compress anew only what changes or is forced"),
    ACCESSORS(ImageQuality, "0 to 100, for lossy compressions"),
    ACCESSORS(ColorConversion, "0 none, 1 RGB, 2 CMYK, 3 gray"),
    ACCESSORS(DitheringMode, "of black-and-white images: 0 none, 1 Floyd-Steinberg"),
    ACCESSORS(ReduceColorComplexity, "1: store images with no more colours and bits than they use"),
    ACCESSORS(ClipImages, "1: cut off what no page shows"),
    ACCESSORS(RemoveImages, "1: leave out all images"),
    ACCESSORS(ExtractImages, "1: write all images to files in the current folder"),
    ACCESSORS(MrcMaskCompression, "of scans in layers, the mask: a compression"),
    ACCESSORS(MrcLayerCompression, "the layers: a compression"),
    ACCESSORS(MrcLayerQuality, "0 to 100"),
    ACCESSORS(MrcPictCompression, "pictures among the text: a compression"),
    ACCESSORS(MrcRecognizePictures, "1: look for pictures among the text"),
    ACCESSORS(Strip, "parts to leave out: a sum, see below"),
    ACCESSORS(FlattenSignatureFields, "1: draw signatures into the pages"),
    ACCESSORS(RemoveRedundantObjects, "1: store equal objects once"),
    ACCESSORS(OptimizeResources, "1: write the content of pages anew, with the resources that it uses"),
    ACCESSORS(Linearize, "1: arrange the file for fast display over a network"),
    ACCESSORS(SubsetFonts, "1: keep only the glyphs that are used"),
    ACCESSORS(MergeEmbeddedFonts, "1: join fonts that are parts of one"),
    ACCESSORS(RemoveStandardFonts, "1: leave out the 14 fonts that every viewer has"),
    ACCESSORS(ConvertToCFF, "1: store Type 1 fonts in the compact format"),
    ACCESSORS(ExtractFonts, "1: write all fonts to files in the current folder"),
};

/* In dots per inch. */
static const Resolution resolutions[] = {
    ACCESSORS(ThresholdDPI, "images above it are scaled down; -1 for none"),
    ACCESSORS(ResolutionDPI, "and to this"),
    ACCESSORS(BitonalThresholdDPI, "of black-and-white images alone"),
    ACCESSORS(BitonalResolutionDPI, ""),
    ACCESSORS(MonochromeThresholdDPI, "of gray images alone"),
    ACCESSORS(MonochromeResolutionDPI, ""),
    ACCESSORS(ColorThresholdDPI, "of colour images alone"),
    ACCESSORS(ColorResolutionDPI, ""),
    ACCESSORS(MrcLayerResolutionDPI, "of the layers of scans"),
};

#define COUNT(table) (sizeof(table) / sizeof *(table))

/* What isn't an option of the handle but an argument of opening and saving. */
typedef struct {
    char16_t* password;
    char16_t* userPassword;
    char16_t* ownerPassword;
    int32_t permissions;
} Access;

static void PrintHelp(KalvexHandle handle) {
    size_t i;
    puts("optimize [NAME=VALUE ...] IN OUT\n"
         "Writes a smaller copy of the PDF IN, a file or an http URL, to OUT.\n\n"
         "Images lose what no screen shows, fonts the glyphs that nobody reads; all parts of the document\n"
         "and its colours stay. With no option given, OUT is never larger than IN.\n\n"
         "  Password                  of the input, when it has one\n"
         "  UserPassword, OwnerPassword, Permissions\n"
         "                            protect the output; permissions are a sum of 4 print, 8 modify,\n"
         "                            16 copy, 32 annotate, 256 fill forms, 512 accessibility,\n"
         "                            1024 assemble, 2048 print in high quality\n"
         "  Profile                   sets all other options, so give it first:\n"
         "                            0 copy what is reached, changing nothing\n"
         "                            1 web: also drops structure and metadata, colours become RGB\n"
         "                            2 print: full resolution, colours become CMYK; drops the structure\n"
         "                            3 smallest file: also drops forms and notes once they are drawn\n"
         "                            4 scans in layers: sharp letters over a small background\n"
         "                            5 copy, with fonts merged that are parts of one\n\n"
         "Options, their values when none is given, and what these mean:");
    for (i = 0; i < COUNT(options); ++i)
        printf("  %-25s [%d] %s\n", options[i].name, (int)options[i].get(handle), options[i].meaning);
    for (i = 0; i < COUNT(resolutions); ++i)
        printf("  %-25s [%g] %s\n", resolutions[i].name, resolutions[i].get(handle), resolutions[i].meaning);
    puts("\nCompressions: 0 none, 1 JPEG, 2 Flate, 3 LZW, 4 Group 3, 5 Group 3 two-dimensional, 6 Group 4,\n"
         "  7 JBIG2, 8 JPEG 2000, 10 as it is. In sums the same in this order:\n"
         "  1, 2, 4, 8, 16, 32, 64, 128, 256, 1024\n"
         "Parts to strip: 1 article threads, 2 metadata, 4 notes of other programs, 8 structure,\n"
         "  16 thumbnails, 32 web capture, 64 alternate images, 128 forms, 256 links, 512 annotations,\n"
         "  1024 output intents");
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

static int SetNumber(KalvexHandle handle, const char* name, const char* value, Access* access) {
    size_t i;
    char* end = NULL;
    long long number;
    errno = 0;
    /* Masks may be written in full, as 0xFFFFFFFF. */
    number = strtoll(value, &end, 0);
    if (*value == '\0' || *end != '\0' || errno != 0 || number < INT32_MIN || number > UINT32_MAX) return 0;
    if (strcmp(name, "Profile") == 0) {
        KalvexSetProfile(handle, (int32_t)number);
        return 1;
    }
    if (strcmp(name, "Permissions") == 0) {
        access->permissions = (int32_t)number;
        return 1;
    }
    for (i = 0; i < COUNT(options); ++i) {
        if (strcmp(name, options[i].name) != 0) continue;
        options[i].set(handle, (int32_t)number);
        return 1;
    }
    return 0;
}

static int SetResolution(KalvexHandle handle, const char* name, const char* value) {
    size_t i;
    for (i = 0; i < COUNT(resolutions); ++i) {
        char* end = NULL;
        if (strcmp(name, resolutions[i].name) != 0) continue;
        resolutions[i].set(handle, strtof(value, &end));
        return *value != '\0' && *end == '\0';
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

static void PrintMessage(const char* what, KalvexHandle handle) {
    const uint32_t code = KalvexGetErrorCode(handle);
    const char* const text = KalvexGetErrorTextA(handle);
    const char* advice = "";
    if (code == PDF_OPT_W_RMSIGANNOT)
        advice = " It no longer held; FlattenSignatureFields=1 draws it into its page.";
    if (code == PDF_OPT_E_ANNOTAPPEAR)
        advice = " What nothing draws, or what holds a file, stays an annotation.";
    if (code == BSE_E_STREAM_LENGTH && StartsWith(what, "http:"))
        advice = " The server must tell the file's length, or a part could pass for the whole.";
    fprintf(stderr, "optimize: %s: 0x%08X %s%s\n", what, (unsigned)code, text ? text : "", advice);
}

static int IsSameFile(const char* a, const char* b) {
    struct stat first;
    struct stat second;
    return stat(a, &first) == 0 && stat(b, &second) == 0 && S_ISREG(first.st_mode) &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

/* Readers accept some bytes before the header. Data for forms (FDF) have another one. */
static int IsPdf(FILE* file) {
    char start[1024];
    const size_t length = fread(start, 1, sizeof start, file);
    size_t i;
    rewind(file);
    for (i = 0; i + 5 <= length; ++i)
        if (memcmp(start + i, "%PDF-", 5) == 0) return 1;
    return 0;
}

/* Puts the content of one file into the place of another's, which has room for it: it isn't smaller. */
static int CopyOver(FILE* from, const char* path) {
    char part[65536];
    size_t length;
    int isCopied;
    FILE* const to = fopen(path, "wb");
    if (!to) return 0;
    while ((length = fread(part, 1, sizeof part, from)) > 0 && fwrite(part, 1, length, to) == length) {
    }
    isCopied = !ferror(from) && !ferror(to) && length == 0;
    isCopied = fclose(to) == 0 && isCopied;
    if (!isCopied) remove(path);
    return isCopied;
}

/* A file that is as small as it can be stays as it is. */
static int KeepSmaller(const char* in, const char* out) {
    const long long before = GetSize(in);
    const long long after = GetSize(out);
    FILE* file;
    int isKept = 1;
    if (before < 0 || after < before) return 1;
    file = fopen(in, "rb");
    if (!file) return 1;
    if (IsPdf(file)) {
        isKept = CopyOver(file, out);
        if (isKept)
            fprintf(stderr, "optimize: %s is as small as it gets: %s is a copy of it\n", in, out);
        else
            fprintf(stderr, "optimize: %s: can't be written: %s\n", out, strerror(errno));
    }
    fclose(file);
    return isKept;
}

/* Errors and warnings tell what a reader will miss in a file that is sound otherwise; notices are for
 * programs. */
static int IsWarning(uint32_t code) {
    return (code & 0x80008000) != 0;
}

static int Optimize(KalvexHandle handle, const char* in, const char* out, const Access* access) {
    char16_t* const wideIn = ToWide(in);
    char16_t* const wideOut = ToWide(out);
    const int isOpen = KalvexOpenW(handle, wideIn, access->password);
    int isSaved;
    /* Whatever a damaged file has lost is missing from its copy. */
    if (isOpen && IsWarning(KalvexGetErrorCode(handle))) PrintMessage(in, handle);
    isSaved = isOpen && KalvexSaveAsW(handle, wideOut, access->userPassword, access->ownerPassword,
                                      access->permissions);
    free(wideIn);
    free(wideOut);
    if (!isOpen && (StartsWith(in, "https:") || StartsWith(in, "ftp:")))
        fprintf(stderr, "optimize: %s: only http URLs can be read here; download the file first\n", in);
    else if (isOpen && !isSaved && IsSameFile(in, out))
        fprintf(stderr, "optimize: %s: is the input itself; give the copy another name\n", out);
    else if (!isSaved || IsWarning(KalvexGetErrorCode(handle)))
        PrintMessage(isOpen ? out : in, handle);
    return isSaved;
}

int main(int argc, char** argv) {
    Access access = {NULL, NULL, NULL, ePermNoEncryption};
    KalvexHandle handle;
    int i;
    int done = 1;

    KalvexInitialize();
    handle = KalvexCreateObject();
    SetDefaults(handle);
    if (argc == 2 && strcmp(argv[1], "--help") == 0) {
        PrintHelp(handle);
    } else if (argc < 3) {
        fputs("usage: optimize [NAME=VALUE ...] IN OUT; optimize --help lists the names\n", stderr);
        done = 0;
    } else {
        const char* const in = argv[argc - 2];
        const char* const out = argv[argc - 1];
        for (i = 1; done && i < argc - 2; ++i) {
            done = Set(handle, argv[i], &access);
            if (!done) fprintf(stderr, "optimize: %s: no such option or value\n", argv[i]);
        }
        done = done && Optimize(handle, in, out, &access);
        if (argc == 3) done = done && KeepSmaller(in, out);
        if (done) PrintSizes(GetSize(in), GetSize(out));
    }
    free(access.password);
    free(access.userPassword);
    free(access.ownerPassword);
    KalvexDestroyObject(handle);
    KalvexUnInitialize();
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}
