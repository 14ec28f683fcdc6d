// What happens when the library is loaded and when a host announces itself.
#include "api/include/kalvex.h"
#include "base/library.h"
#include "base/product.h"
#include "base/trace.h"
#include "base/unicode.h"
#include "fonts/programs/installedfontcollection.h"
#include "pdf/color/cms.h"
#include "pdf/core/library.h"

#include <atomic>

namespace {

std::atomic<bool> g_isInitialized = false;

void ConnectServices() {
    PDF::CLibrary::GetLibrary().SetServices(
        {.createCMS = &PDF::CCMS::Create, .createFontCollection = &PDF::CInstalledFontCollection::Create});
}

// A host may change its environment and its current folder later, so both are read now. Colours and fonts are
// there for hosts that never call KalvexInitialize, too.
[[gnu::constructor]] void OnLoad() noexcept {
    try {
        BSE::CTracer::Get();
        BSE::CLibrary::GetInstance();
        ConnectServices();
    } catch (...) {
        // The first two come to life on first use then, and KalvexInitialize connects the services.
    }
}

} // namespace

void KalvexInitialize() {
    try {
        ConnectServices();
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
