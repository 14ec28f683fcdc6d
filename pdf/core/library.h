// What all documents of the process share: default colour profiles, the choice of colour management, and the
// installed fonts.
#pragma once

#include "base/inifile.h"
#include "base/object.h"

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace PDF {

class CCMS;
class CInstalledFontCollection;

// Made on first use, torn down when the module is unloaded. All functions may be called from any thread.
//
// Colour management and installed fonts are built by rooms above this one. They are plugged in at start-up;
// until then there are none.
class CLibrary {
public:
    struct Services {
        // By the name of an engine, empty for the default one, and the paths of the RGB and CMYK profiles.
        std::shared_ptr<CCMS> (*createCMS)(std::string_view engine, std::u16string_view rgbProfile,
                                           std::u16string_view cmykProfile,
                                           bool compensatesBlackPoint) = nullptr;
        std::shared_ptr<CInstalledFontCollection> (*createFontCollection)() = nullptr;
    };

    static CLibrary& GetLibrary();
    void SetServices(const Services& services);

    // A new engine; `engine` null stands for the one that was selected.
    [[nodiscard]] std::shared_ptr<CCMS> GetCMS(const char* engine, bool compensatesBlackPoint);
    // For engines made from now on. The first 1023 bytes count.
    bool SetCMSEngine(std::string_view name);
    [[nodiscard]] std::shared_ptr<CInstalledFontCollection> GetInstalledFontCollection();
    // Null when there is no such file beside this module; lives as long as this object.
    [[nodiscard]] const BSE::CIniFile* GetFontsIni();

    // Empty when the machine has none.
    [[nodiscard]] const std::u16string& GetRGBProfile() const { return m_rgbProfile; }
    [[nodiscard]] const std::u16string& GetCMYKProfile() const { return m_cmykProfile; }

private:
    CLibrary();
    ~CLibrary();
    static bool CreateInstance();
    static void DestroyInstance();

    const std::u16string m_rgbProfile;
    const std::u16string m_cmykProfile;

    // Recursive: the services ask for what they need of this library.
    std::recursive_mutex m_lock;
    Services m_services;
    std::string m_cmsEngine;
    std::shared_ptr<CInstalledFontCollection> m_fontCollection;
    BSE::CObjectPtr<BSE::CIniFile> m_fontsIni;
    bool m_hasLookedForFontsIni = false;
};

} // namespace PDF
