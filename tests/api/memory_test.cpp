// What happens to documents when there isn't enough memory.
#include "../spelledfile.h"

#include <gtest/gtest.h>
#include <kalvex.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <new>
#include <random>
#include <string>
#include <string_view>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#if defined(__GLIBC__) && !defined(__clang__) && !defined(__SANITIZE_THREAD__)

namespace {

// Allocations of this thread until one fails; negative for never.
thread_local long g_left = -1;
bool g_isLasting = false; // all later ones fail, too
bool g_hasFailed = false;
std::size_t g_largest = SIZE_MAX; // no block is larger

bool Fails(std::size_t size) {
    if (size <= g_largest && (g_left < 0 || g_left-- > 0)) return false;
    if (g_isLasting) g_left = 0;
    g_hasFailed = true;
    errno = ENOMEM;
    return true;
}

} // namespace

// Those of all libraries in the process come here, too.
#ifdef __SANITIZE_ADDRESS__
#define NEXT(function) __interceptor_##function
#else
#define NEXT(function) __libc_##function
#endif
extern "C" {
void* NEXT(malloc)(std::size_t size);
void* NEXT(calloc)(std::size_t count, std::size_t size);
void* NEXT(realloc)(void* block, std::size_t size);
void NEXT(free)(void* block);

void* malloc(std::size_t size) {
    return Fails(size) ? nullptr : NEXT(malloc)(size);
}
void* calloc(std::size_t count, std::size_t size) {
    return Fails(count * size) ? nullptr : NEXT(calloc)(count, size);
}
void* realloc(void* block, std::size_t size) {
    return Fails(size) ? nullptr : NEXT(realloc)(block, size);
}
}

#ifdef __SANITIZE_ADDRESS__
// The sanitizer's own don't ask malloc.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return malloc(size);
}
void* operator new(std::size_t size) {
    if (void* const block = malloc(size)) return block;
    throw std::bad_alloc();
}
void operator delete(void* block) noexcept {
    NEXT(free)(block);
}
void operator delete(void* block, std::size_t) noexcept {
    NEXT(free)(block);
}
#endif

namespace {

// Its colours need colour management.
constexpr std::string_view kPdf =
    "%PDF-1.4\n"
    "1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
    "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
    "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R\n"
    "/Resources<</ColorSpace<</C[/CalRGB<</WhitePoint[.95 1 1.09]/Gamma[2 2 2]>>]>>>>>>endobj\n"
    "4 0 obj<</Length 48>>stream\n"
    "/C cs .2 .5 .7 sc 0 0 5 5 re f .3 .9 0 0 k 0 0 3 3 re f\nendstream endobj\n"
    "trailer<</Root 1 0 R>>\n";

// The new document, empty for none. `left` is how many allocations succeed before one fails. Images get one
// of the compressions, if there are any.
std::string Save(std::string_view document, long left = -1, int compressions = 0) {
    g_hasFailed = false;
    g_left = left;
    const KalvexHandle handle = KalvexCreateObject();
    KalvexSetProfile(handle, eOptimizationProfileWeb);
    KalvexSetStrip(handle, 0);
    if (compressions != 0) {
        KalvexSetBitonalCompressions(handle, compressions);
        KalvexSetContinuousCompressions(handle, compressions);
        KalvexSetForceCompressionTypes(handle, 1);
    }
    const bool isSaved =
        KalvexOpenMemA(handle, document.data(), document.size(), nullptr) && KalvexSaveInMemory(handle);
    g_left = -1;
    EXPECT_TRUE(isSaved || !handle || KalvexGetErrorCode(handle) == BSE_ERROR_MEMORY_ALLOCATE) << left;
    const CByteBuffer* const pdf = isSaved ? KalvexGetPdf(handle) : nullptr;
    std::string bytes = pdf ? std::string(reinterpret_cast<char*>(pdf->data), pdf->size) : "";
    KalvexDestroyObject(handle);
    return bytes;
}

// Without what differs each time.
std::string Optimize(long left = -1, std::string_view document = kPdf, int compressions = 0) {
    std::string bytes = Save(document, left, compressions);
    for (const auto& [start, end] : {std::pair("/ID", ']'), {"(D:", ')'}})
        for (std::size_t at = 0; (at = bytes.find(start, at)) != bytes.npos;)
            bytes.erase(at, bytes.find(end, at) - at);
    return bytes;
}

// A page with a gray image of 32 by 32 samples.
std::string MakeImageDocument(int bits) {
    std::string samples;
    for (int i = 0; i < 32 * 4 * bits; ++i) samples += static_cast<char>(i * i / 7);
    return "%PDF-1.4\n"
           "1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
           "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
           "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 32 32]/Contents 4 0 R\n"
           "/Resources<</XObject<</I 5 0 R>>>>>>endobj\n"
           "4 0 obj<</Length 24>>stream\n32 0 0 32 0 0 cm /I Do  \nendstream endobj\n"
           "5 0 obj<</Type/XObject/Subtype/Image/Width 32/Height 32/ColorSpace/DeviceGray/BitsPerComponent " +
           std::to_string(bits) + "/Length " + std::to_string(samples.size()) + ">>stream\n" + samples +
           "\nendstream endobj\ntrailer<</Root 1 0 R>>\n";
}

// By a process of its own, so that this one has everything still to make that is made once.
std::string OptimizeElsewhere() {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), &std::fclose);
    if (fork() == 0) {
        const std::string saved = Optimize();
        std::fwrite(saved.data(), 1, saved.size(), file.get());
        std::fflush(file.get());
        std::_Exit(0);
    }
    wait(nullptr);
    std::rewind(file.get());
    std::string text(10000, '\0');
    text.resize(std::fread(text.data(), 1, text.size(), file.get()));
    return text;
}

} // namespace

// The host goes on, what it is told to be saved is whole, and the next document comes out as ever.
TEST(Memory, ThatRunsOutLosesNothing) {
    constexpr long step = 7; // for the sake of time
    KalvexInitialize();
    const std::string whole = OptimizeElsewhere();
    ASSERT_FALSE(whole.empty());
    for (long left = 0; left == 0 || g_hasFailed; left += step) {
        for (const bool isLasting : {true, false}) {
            g_isLasting = isLasting;
            const std::string saved = Optimize(left);
            EXPECT_TRUE(saved.empty() || saved == whole) << left;
        }
    }
    EXPECT_EQ(Optimize(), whole);
}

// Damaged images are left as they are, and the save goes on.
TEST(Memory, ThatRunsOutIsNoDamageOfImages) {
    const struct {
        const char* filter;
        int compression;
        int bits;
    } cases[] = {{"DCTDecode", 2, 8}, {"JPXDecode", 256, 8}, {"JBIG2Decode", 128, 1}};
    g_isLasting = false;
    for (const auto& test : cases) {
        const std::string document = Save(MakeImageDocument(test.bits), -1, test.compression);
        ASSERT_NE(document.find(test.filter), document.npos) << test.filter;
        constexpr int flate = 4;
        const std::string whole = Optimize(-1, document, flate);
        g_hasFailed = true;
        for (long left = 0; g_hasFailed; ++left) {
            const std::string saved = Optimize(left, document, flate);
            EXPECT_TRUE(saved.empty() || saved == whole) << test.filter << ' ' << left;
        }
    }
}

// Nor is the first page of a collection saved in place of its document, where no temporary folder helps.
TEST(Memory, ThatRunsOutOpensNoCollectionAsItself) {
    const std::string collection = SpellFile(
        {"<</Pages 2 0 R/Collection<</D(a)>>/Names<</EmbeddedFiles<</Names[(a)<</EF<</F 4 0 R>>>>]>>>>>>",
         "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>>",
         SpellStream("", kPdf)});
    const std::string whole = Optimize();
    setenv("TMPDIR", "/proc", true);
    g_isLasting = false;
    g_hasFailed = true;
    for (long left = 0; g_hasFailed; left += 7) { // for the sake of time
        const std::string saved = Optimize(left, collection);
        EXPECT_TRUE(saved.empty() || saved == whole) << left;
    }
    EXPECT_EQ(Optimize(-1, collection), whole);
    unsetenv("TMPDIR");
}

// A parser of XML that has no memory for a name takes it for a mistake, and can do without the element.
TEST(Memory, ThatRunsOutLeavesNoPropertyOut) {
    const std::string name = "a:n\u00E4" + std::string(2000, 'e');
    const std::string xmp =
        "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
        "xmlns:a='http://a/'><" +
        name + ">kept</" + name + "></rdf:Description></rdf:RDF>";
    const std::string document = "%PDF-1.4\n"
                                 "1 0 obj<</Type/Catalog/Pages 2 0 R/Metadata 4 0 R>>endobj\n"
                                 "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
                                 "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>endobj\n"
                                 "4 0 obj<</Type/Metadata/Subtype/XML/Length " +
                                 std::to_string(xmp.size()) + ">>stream\n" + xmp +
                                 "\nendstream endobj\ntrailer<</Root 1 0 R>>\n";
    ASSERT_NE(Save(document).find(">kept<"), document.npos);
    g_isLasting = false;
    g_hasFailed = true;
    for (long left = 0; g_hasFailed; ++left) {
        const std::string saved = Save(document, left);
        EXPECT_TRUE(saved.empty() || saved.find(">kept<") != saved.npos) << left;
    }
}

// Large data go from file to file: when a copy is arranged for fast display, where their beginning tells that
// compressing them gains nothing, and when a finished file is compressed, encrypted and decrypted.
TEST(Memory, HoldsNoFilmAsAWhole) {
    std::string folder = testing::TempDir() + "filmXXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    const auto getPath = [&](const char* name) { return folder + '/' + name; };
    std::string film(std::size_t{66} << 20, 'q');
    std::generate_n(film.begin(), std::size_t{65} << 20, std::minstd_rand());
    std::ofstream(getPath("film"), std::ios::binary) << film;
    std::ofstream(getPath("in.pdf"), std::ios::binary) << SpellFile(
        {"<</Type/Catalog/Pages 2 0 R/Names<</EmbeddedFiles<</Names[(film)4 0 R]>>>>>>",
         "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Resources<<>>>>",
         "<</Type/Filespec/F(film)/EF<</F 5 0 R>>>>", SpellStream("/Type/EmbeddedFile", film)});

    const KalvexHandle handle = KalvexCreateObject();
    KalvexSetLinearize(handle, 1);
    g_largest = film.size() / 16;
    EXPECT_TRUE(KalvexOpenA(handle, getPath("in.pdf").c_str(), nullptr));
    EXPECT_TRUE(KalvexSaveAsA(handle, getPath("plain.pdf").c_str(), nullptr, nullptr, ePermNoEncryption));
    EXPECT_TRUE(PdfLinearizeFileA(getPath("in.pdf").c_str(), nullptr, getPath("locked.pdf").c_str(), "user",
                                  nullptr, -1));
    EXPECT_TRUE(PdfLinearizeFileA(getPath("locked.pdf").c_str(), "user", getPath("small.pdf").c_str(),
                                  nullptr, nullptr, -1));
    g_largest = SIZE_MAX;
    KalvexDestroyObject(handle);

    EXPECT_GT(std::filesystem::file_size(getPath("plain.pdf")), film.size());
    EXPECT_LT(std::filesystem::file_size(getPath("small.pdf")), film.size());
    for (const char* name : {"plain.pdf", "small.pdf"}) {
        const std::string path = getPath(name);
        EXPECT_EQ(
            std::system(("qpdf --check-linearization " + path +
                         " >/dev/null && qpdf --show-attachment=film " + path + " | cmp - " + getPath("film"))
                            .c_str()),
            0)
            << name;
    }
    std::filesystem::remove_all(folder);
}

// The sanitizer ends the process instead.
#ifndef __SANITIZE_ADDRESS__
// It is saved as it was written, then, and the host hears of it.
TEST(Memory, ThatCannotHoldTheFileLeavesItUnarranged) {
    std::string film(std::size_t{65} << 20, '\0');
    std::generate(film.begin(), film.end(), std::minstd_rand());
    const std::string document =
        SpellFile({"<</Pages 2 0 R/Film 4 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                   "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>", SpellStream("/Filter/DCTDecode", film)});
    const std::string path = testing::TempDir() + "unarranged.pdf";
    const KalvexHandle handle = KalvexCreateObject();
    KalvexSetLinearize(handle, 1);
    EXPECT_TRUE(KalvexOpenMemA(handle, document.data(), document.size(), nullptr));
    long pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    rlimit before{};
    getrlimit(RLIMIT_AS, &before);
    const rlimit little{static_cast<rlim_t>(pages * sysconf(_SC_PAGESIZE)) + film.size() / 2,
                        before.rlim_max};
    setrlimit(RLIMIT_AS, &little);
    EXPECT_TRUE(KalvexSaveAsA(handle, path.c_str(), nullptr, nullptr, ePermNoEncryption));
    setrlimit(RLIMIT_AS, &before);
    EXPECT_EQ(KalvexGetErrorCode(handle), PDF_E_LINEARIZATION);
    KalvexDestroyObject(handle);
    EXPECT_GT(std::filesystem::file_size(path), film.size());
    std::filesystem::remove(path);
}
#endif

#endif
