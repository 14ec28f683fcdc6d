/* Writes a smaller copy of a PDF: optimize [NAME=VALUE ...] IN OUT
 * A host like any other: it knows the library by its public header alone. */
#include <kalvex.h>

#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

typedef struct {
    const char* name;
    int32_t (*get)(KalvexHandle);
    void (*set)(KalvexHandle, int32_t);
} Option;

typedef struct {
    const char* name;
    float (*get)(KalvexHandle);
    void (*set)(KalvexHandle, float);
} Resolution;

#define ACCESSORS(name)                                                                                      \
    { #name, KalvexGet##name, KalvexSet##name }

static const Option options[] = {
    ACCESSORS(BitonalCompression),
    ACCESSORS(BitonalCompressions),
    ACCESSORS(ClipImages),
    ACCESSORS(ColorCompression),
    ACCESSORS(ColorConversion),
    ACCESSORS(ContinuousCompressions),
    ACCESSORS(ConvertToCFF),
    ACCESSORS(DitheringMode),
    ACCESSORS(ExtractFonts),
    ACCESSORS(ExtractImages),
    ACCESSORS(FlattenSignatureFields),
    ACCESSORS(ForceCompressionTypes),
    ACCESSORS(ForceRecompression),
    ACCESSORS(ImageQuality),
    ACCESSORS(ImageStratConserv),
    ACCESSORS(IndexedCompressions),
    ACCESSORS(Linearize),
    ACCESSORS(MergeEmbeddedFonts),
    ACCESSORS(MonochromeCompression),
    ACCESSORS(MrcLayerCompression),
    ACCESSORS(MrcLayerQuality),
    ACCESSORS(MrcMaskCompression),
    ACCESSORS(MrcPictCompression),
    ACCESSORS(MrcRecognizePictures),
    ACCESSORS(OptimizeResources),
    ACCESSORS(ReduceColorComplexity),
    ACCESSORS(RemoveImages),
    ACCESSORS(RemoveRedundantObjects),
    ACCESSORS(RemoveStandardFonts),
    ACCESSORS(Strip),
    ACCESSORS(SubsetFonts),
};

static const Resolution resolutions[] = {
    ACCESSORS(ResolutionDPI),           ACCESSORS(ThresholdDPI),           ACCESSORS(BitonalResolutionDPI),
    ACCESSORS(BitonalThresholdDPI),     ACCESSORS(ColorResolutionDPI),     ACCESSORS(ColorThresholdDPI),
    ACCESSORS(MonochromeResolutionDPI), ACCESSORS(MonochromeThresholdDPI), ACCESSORS(MrcLayerResolutionDPI),
};

static const struct {
    uint32_t code;
    const char* text;
} messages[] = {
#include <kalvexmessages.inc>
};

#define COUNT(table) (sizeof(table) / sizeof *(table))

/* What isn't an option of the handle but an argument of opening and saving. */
typedef struct {
    const char* password;
    const char* userPassword;
    const char* ownerPassword;
    int32_t permissions;
} Access;

static void PrintHelp(KalvexHandle handle) {
    size_t i;
    puts("optimize [NAME=VALUE ...] IN OUT\n"
         "Writes a smaller copy of the PDF IN, a file or an http URL, to OUT.\n\n"
         "  Password                 of the input, when it has one\n"
         "  UserPassword, OwnerPassword, Permissions\n"
         "                           protect the output; permissions are a sum of 4 print, 8 modify,\n"
         "                           16 copy, 32 annotate, 256 fill forms, 512 accessibility,\n"
         "                           1024 assemble, 2048 print in high quality\n"
         "  Profile                  0 default, 1 web, 2 print, 3 smallest file, 4 scans in layers;\n"
         "                           give it first, since it sets all other options\n\n"
         "Options and their defaults:");
    for (i = 0; i < COUNT(options); ++i) printf("  %-24s %d\n", options[i].name, (int)options[i].get(handle));
    for (i = 0; i < COUNT(resolutions); ++i)
        printf("  %-24s %g\n", resolutions[i].name, resolutions[i].get(handle));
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
        access->password = value;
    else if (strcmp(argument, "UserPassword") == 0)
        access->userPassword = value;
    else if (strcmp(argument, "OwnerPassword") == 0)
        access->ownerPassword = value;
    else if (!SetNumber(handle, argument, value, access) && !SetResolution(handle, argument, value)) {
        *equals = '=';
        return 0;
    }
    return 1;
}

/* -1 for what isn't a file. */
static long GetSize(const char* path) {
    long size = -1;
    FILE* const file = fopen(path, "rb");
    if (!file) return -1;
    if (fseek(file, 0, SEEK_END) == 0) size = ftell(file);
    fclose(file);
    return size;
}

static void PrintSizes(long before, long after) {
    if (before <= 0) {
        printf("%ld bytes\n", after);
        return;
    }
    printf("%ld -> %ld bytes", before, after);
    if (after < before)
        printf(", %.1f %% smaller\n", 100.0 * (double)(before - after) / (double)before);
    else if (after > before)
        printf(", %.1f %% LARGER\n", 100.0 * (double)(after - before) / (double)before);
    else
        puts(", the same size");
}

static void PrintError(const char* what, uint32_t code) {
    const char* text = "";
    size_t i;
    for (i = 0; i < COUNT(messages); ++i)
        if (messages[i].code == code) text = messages[i].text;
    fprintf(stderr, "optimize: %s: 0x%08X %s\n", what, (unsigned)code, text);
}

static int Optimize(KalvexHandle handle, const char* in, const char* out, const Access* access) {
    const long before = GetSize(in);
    uint32_t code;
    if (!KalvexOpenA(handle, in, access->password)) {
        PrintError(in, KalvexGetErrorCode(handle));
        return 0;
    }
    if (!KalvexSaveAsA(handle, out, access->userPassword, access->ownerPassword, access->permissions)) {
        PrintError(out, KalvexGetErrorCode(handle));
        return 0;
    }
    /* An error after all: the file is sound, but something that was asked for couldn't be done. */
    code = KalvexGetErrorCode(handle);
    if (code >> 31) PrintError(out, code);
    PrintSizes(before, GetSize(out));
    return 1;
}

int main(int argc, char** argv) {
    Access access = {NULL, NULL, NULL, ePermNoEncryption};
    KalvexHandle handle;
    int i;
    int done = 1;

    KalvexInitialize();
    handle = KalvexCreateObject();
    if (argc == 2 && strcmp(argv[1], "--help") == 0) {
        PrintHelp(handle);
    } else if (argc < 3) {
        fputs("usage: optimize [NAME=VALUE ...] IN OUT; optimize --help lists the names\n", stderr);
        done = 0;
    } else {
        for (i = 1; done && i < argc - 2; ++i) {
            done = Set(handle, argv[i], &access);
            if (!done) fprintf(stderr, "optimize: %s: no such option or value\n", argv[i]);
        }
        done = done && Optimize(handle, argv[argc - 2], argv[argc - 1], &access);
    }
    KalvexDestroyObject(handle);
    KalvexUnInitialize();
    return done ? EXIT_SUCCESS : EXIT_FAILURE;
}
