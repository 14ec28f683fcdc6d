/*
 * Holds the one CLibrary of the process, which finds the default colour profiles when it is made
 * and hands out colour management, installed fonts and the font settings on request. GetLibrary
 * creates it through a BSE::CLibraryHandle and afterwards reads an atomic pointer. The profile
 * paths are constant and need no lock; everything that can change later is guarded by m_lock.
 * Engines and the font collection come from the functions given to SetServices, so both are null
 * before that call.
 */
#include "pdf/core/library.h"

#include "base/library.h"
#include "base/product.h"
#include "base/streams/filestream.h"
#include "base/trace.h"
#include "platform/folder.h"
#include "platform/path.h"

#include <atomic>
#include <initializer_list>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "libpdf";
constexpr std::size_t kLongestEngineName = 1023;

constinit std::atomic<CLibrary*> theLibrary{nullptr};

// Whatever the case of their letters, since these names come from systems that ignore it; empty when missing.
std::u16string FindIn(std::u16string_view folder, std::u16string_view name) {
    return folder.empty() ? std::u16string() : platform::FindIgnoringCase(folder, name);
}

std::u16string FindModuleFolder(std::u16string_view name) {
    return FindIn(BSE::CLibrary::GetInstance().GetModuleDirectory(), name);
}

// The first of these names that exists, beside this module or among the machine's profiles.
std::u16string FindProfile(std::initializer_list<std::u16string_view> names) {
    // The names are the outer loop: a preferred name in any folder wins over the second name in
    // the Icc folder beside the module. FindIn skips that folder when it is missing, since its
    // path is then empty.
    std::vector<std::u16string> folders = platform::ColourProfileFolders();
    folders.insert(folders.begin(), FindModuleFolder(u"Icc"));
    for (const std::u16string_view name : names) {
        for (const std::u16string& folder : folders) {
            const std::u16string profile = FindIn(folder, name);
            if (!profile.empty()) return profile;
        }
    }
    return {};
}

} // namespace

CLibrary& CLibrary::GetLibrary() {
    static constinit BSE::CLibraryHandle handle(&CreateInstance, &DestroyInstance);
    // The acquire pairs with the release in CreateInstance, so a thread that sees the pointer also
    // sees the finished object. The load after handle.GetLibrary() relies on CreateInstance having
    // run by then.
    if (CLibrary* library = theLibrary.load(std::memory_order_acquire)) return *library;
    handle.GetLibrary();
    return *theLibrary.load(std::memory_order_acquire);
}

bool CLibrary::CreateInstance() {
    theLibrary.store(new CLibrary, std::memory_order_release);
    return true;
}

void CLibrary::DestroyInstance() {
    // The pointer is cleared before the object is deleted, so a later load doesn't find one that
    // is going away.
    delete theLibrary.exchange(nullptr);
}

CLibrary::CLibrary()
    : m_rgbProfile(FindProfile({u"sRGB Color Space Profile.icm", u"sRGB.icc"})),
      m_cmykProfile(FindProfile({u"USWebCoatedSWOP.icc"})) {
    BSE::Trace(BSE::TraceSeverity::Information, kComponent, "Initialized Ostaro PDF Library, version %s",
               BSE::kLibraryVersion);
}

CLibrary::~CLibrary() {
    // Members are destroyed in reverse order, so without this m_fontsIni would go before the
    // collection.
    m_fontCollection.reset(); // may still use the rest
    BSE::Trace(BSE::TraceSeverity::Information, kComponent, "Uninitialized Ostaro PDF Library");
}

void CLibrary::SetServices(const Services& services) {
    const std::lock_guard lock(m_lock);
    // A font collection that was already made is kept; only engines made from now on come from the
    // new services.
    m_services = services;
}

std::shared_ptr<CCMS> CLibrary::GetCMS(const char* engine, bool compensatesBlackPoint) {
    const std::lock_guard lock(m_lock);
    if (!m_services.createCMS) return nullptr;
    return m_services.createCMS(engine ? engine : m_cmsEngine, m_rgbProfile, m_cmykProfile,
                                compensatesBlackPoint);
}

bool CLibrary::SetCMSEngine(std::string_view name) {
    const std::lock_guard lock(m_lock);
    m_cmsEngine = name.substr(0, kLongestEngineName);
    return true;
}

std::shared_ptr<CInstalledFontCollection> CLibrary::GetInstalledFontCollection() {
    const std::lock_guard lock(m_lock);
    // Without a service nothing is remembered, so a call after SetServices can still succeed.
    if (!m_fontCollection && m_services.createFontCollection)
        m_fontCollection = m_services.createFontCollection();
    return m_fontCollection;
}

const BSE::CIniFile* CLibrary::GetFontsIni() {
    const std::lock_guard lock(m_lock);
    if (!m_hasLookedForFontsIni) {
        const std::u16string path = FindIn(FindModuleFolder(u"Fonts"), u"fonts.ini");
        const auto file = BSE::MakeObject<BSE::CFileStream>(path, BSE::FileMode::ReadRegular, nullptr);
        if (file->IsValid()) m_fontsIni = BSE::CIniFile::Load(file);
        // Set whether the file was found or not, so the disk is searched once. m_fontsIni doesn't
        // change after that, which keeps the returned pointer good without the lock.
        m_hasLookedForFontsIni = true;
    }
    return m_fontsIni.Get();
}

} // namespace PDF
