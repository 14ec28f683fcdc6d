// What happens to documents when there isn't enough memory.
#include <gtest/gtest.h>
#include <kalvex.h>

#include <cstdlib>
#include <new>
#include <string_view>
#include <utility>

// Sanitizers bring an allocator of their own.
#if defined(__GLIBC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) &&                           \
    !defined(__SANITIZE_THREAD__)

namespace {

constexpr long kNever = 1'000'000;

// Allocations of this thread until one fails; negative for never.
thread_local long g_left = -1;
long g_unused = 0; // of those that the last document might have made

bool Fails() {
    return g_left >= 0 && g_left-- == 0;
}

} // namespace

// Those of all libraries in the process come here, too.
extern "C" {
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* block, std::size_t size);

void* malloc(std::size_t size) {
    return Fails() ? nullptr : __libc_malloc(size);
}
void* calloc(std::size_t count, std::size_t size) {
    return Fails() ? nullptr : __libc_calloc(count, size);
}
void* realloc(void* block, std::size_t size) {
    return Fails() ? nullptr : __libc_realloc(block, size);
}
}

namespace {

constexpr std::string_view kPdf =
    "%PDF-1.4\n"
    "1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n"
    "2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj\n"
    "3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>endobj\n"
    // 0 0 5 5 re f
    "4 0 obj<</Length 37/Filter[/ASCIIHexDecode/FlateDecode]>>stream\n"
    "789C335030503005C2A2548534000EAF02A8>\nendstream endobj\n"
    "trailer<</Root 1 0 R>>\n";

// The size of the new document, 0 for none. `left` is how many allocations succeed before one fails.
long Optimize(long left) {
    g_left = left;
    const KalvexHandle handle = KalvexCreateObject();
    KalvexSetProfile(handle, eOptimizationProfileWeb);
    const bool isSaved =
        KalvexOpenMemA(handle, kPdf.data(), kPdf.size(), nullptr) && KalvexSaveInMemory(handle);
    g_unused = std::exchange(g_left, -1);
    const CByteBuffer* const pdf = isSaved ? KalvexGetPdf(handle) : nullptr;
    const long size = pdf ? static_cast<long>(pdf->size) : 0;
    KalvexDestroyObject(handle);
    return size;
}

} // namespace

// Each allocation in turn fails: the host goes on, and what it is told to be saved is whole.
TEST(Memory, ThatRunsOutLosesNothing) {
    KalvexInitialize();
    Optimize(kNever); // makes the tables that are made once
    const long whole = Optimize(kNever);
    ASSERT_GT(whole, 0);
    const long count = kNever - g_unused;
    for (long left = 0; left < count; ++left) {
        const long size = Optimize(left);
        // Identifiers are random, and some of their bytes take two.
        if (size != 0) {
            EXPECT_NEAR(size, whole, 20) << left;
        }
    }
}

#endif
