// What happens to documents when there isn't enough memory.
#include <gtest/gtest.h>
#include <kalvex.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <sys/wait.h>
#include <unistd.h>

#if defined(__GLIBC__) && !defined(__clang__) && !defined(__SANITIZE_THREAD__)

namespace {

// Allocations of this thread until one fails; negative for never.
thread_local long g_left = -1;
bool g_isLasting = false; // all later ones fail, too
bool g_hasFailed = false;

bool Fails() {
    if (g_left < 0 || g_left-- > 0) return false;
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
    return Fails() ? nullptr : NEXT(malloc)(size);
}
void* calloc(std::size_t count, std::size_t size) {
    return Fails() ? nullptr : NEXT(calloc)(count, size);
}
void* realloc(void* block, std::size_t size) {
    return Fails() ? nullptr : NEXT(realloc)(block, size);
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

// The new document without what differs each time; empty for none. `left` is how many allocations succeed
// before one fails.
std::string Optimize(long left = -1) {
    g_hasFailed = false;
    g_left = left;
    const KalvexHandle handle = KalvexCreateObject();
    KalvexSetProfile(handle, eOptimizationProfileWeb);
    const bool isSaved =
        KalvexOpenMemA(handle, kPdf.data(), kPdf.size(), nullptr) && KalvexSaveInMemory(handle);
    g_left = -1;
    EXPECT_TRUE(isSaved || !handle || KalvexGetErrorCode(handle) == BSE_ERROR_MEMORY_ALLOCATE) << left;
    const CByteBuffer* const pdf = isSaved ? KalvexGetPdf(handle) : nullptr;
    std::string bytes = pdf ? std::string(reinterpret_cast<char*>(pdf->data), pdf->size) : "";
    KalvexDestroyObject(handle);
    for (const auto& [start, end] : {std::pair("/ID", ']'), {"(D:", ')'}})
        for (std::size_t at = 0; (at = bytes.find(start, at)) != bytes.npos;)
            bytes.erase(at, bytes.find(end, at) - at);
    return bytes;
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

#endif
