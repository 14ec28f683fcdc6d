// What happens when the library is loaded and when a host announces itself.
#include "api/include/kalvex.h"
#include "base/library.h"
#include "base/trace.h"
#include "base/unicode.h"
#include "fonts/programs/installedfontcollection.h"
#include "pdf/color/cms.h"
#include "pdf/core/library.h"

#include <atomic>

namespace {

std::atomic<bool> g_isInitialized = false;

// A host may change its environment and its current folder later, so both are read now.
[[gnu::constructor]] void OnLoad() noexcept {
    try {
        BSE::CTracer::Get();
        BSE::CLibrary::GetInstance();
    } catch (...) {
        // Both come to life on first use then.
    }
}

} // namespace

void KalvexInitialize() {
    try {
        PDF::CLibrary::GetLibrary().SetServices(
            {.createCMS = &PDF::CCMS::Create,
             .createFontCollection = &PDF::CInstalledFontCollection::Create});
        g_isInitialized = true;
    } catch (...) {
        // There was no memory. The missing version tells it.
    }
}

void KalvexUnInitialize() {}

const char* KalvexGetProductVersionA() {
    return g_isInitialized ? BSE::kLibraryVersion : "";
}

const char16_t* KalvexGetProductVersionW() {
    try {
        static const std::u16string version = BSE::ToUtf16(BSE::kLibraryVersion);
        return g_isInitialized ? version.c_str() : u"";
    } catch (...) {
        return nullptr;
    }
}
