#include "pdf/core/library.h"

#include "base/library.h"
#include "base/streams/file.h"
#include "base/streams/filestream.h"
#include "base/trace.h"
#include "platform/path.h"

#include <atomic>
#include <initializer_list>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "libpdf";
constexpr std::size_t kLongestEngineName = 1023;

constinit std::atomic<CLibrary*> theLibrary{nullptr};

BSE::CFile GetModuleFolder(std::u16string_view name) {
    return BSE::CFile(BSE::CFile(BSE::CLibrary::GetInstance().GetModuleDirectory()), name);
}

// The first of these names that exists, beside this module or among the machine's profiles.
std::u16string FindProfile(std::initializer_list<std::u16string_view> names) {
    std::vector<std::u16string> folders = platform::ColourProfileFolders();
    folders.insert(folders.begin(), GetModuleFolder(u"Icc").GetPath());
    for (const std::u16string_view name : names) {
        for (const std::u16string& folder : folders) {
            const BSE::CFile profile(BSE::CFile(folder), name);
            if (profile.Exists()) return profile.GetPath();
        }
    }
    return {};
}

} // namespace

CLibrary& CLibrary::GetLibrary() {
    static constinit BSE::CLibraryHandle handle(&CreateInstance, &DestroyInstance);
    if (CLibrary* library = theLibrary.load(std::memory_order_acquire)) return *library;
    handle.GetLibrary();
    return *theLibrary.load(std::memory_order_acquire);
}

bool CLibrary::CreateInstance() {
    theLibrary.store(new CLibrary, std::memory_order_release);
    return true;
}

void CLibrary::DestroyInstance() {
    delete theLibrary.exchange(nullptr);
}

CLibrary::CLibrary()
    : m_rgbProfile(FindProfile({u"sRGB Color Space Profile.icm", u"sRGB.icc", u"srgb.icc"})),
      m_cmykProfile(FindProfile({u"USWebCoatedSWOP.icc", u"default_cmyk.icc"})) {
    BSE::Trace(BSE::TraceSeverity::Information, kComponent, "Initialized Ostaro PDF Library, version %s",
               BSE::kLibraryVersion);
}

CLibrary::~CLibrary() {
    m_fontCollection.reset(); // may still use the rest
    BSE::Trace(BSE::TraceSeverity::Information, kComponent, "Uninitialized Ostaro PDF Library");
}

void CLibrary::SetServices(const Services& services) {
    const std::lock_guard lock(m_lock);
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
    if (!m_fontCollection && m_services.createFontCollection)
        m_fontCollection = m_services.createFontCollection();
    return m_fontCollection;
}

const BSE::CIniFile* CLibrary::GetFontsIni() {
    const std::lock_guard lock(m_lock);
    if (!m_hasLookedForFontsIni) {
        m_hasLookedForFontsIni = true;
        const BSE::CFile path(GetModuleFolder(u"Fonts"), u"fonts.ini");
        const auto file = BSE::MakeObject<BSE::CFileStream>(path.GetPath(), BSE::FileMode::Read, nullptr);
        if (file->IsValid()) m_fontsIni = BSE::CIniFile::Load(file);
    }
    return m_fontsIni.Get();
}

} // namespace PDF
