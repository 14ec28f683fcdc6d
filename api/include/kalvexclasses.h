/* Finds classes that libraries have registered for this user. The file is text, a "key=value" a line:
 *
 *     KalvexAPI.Kalvexor/CLSID={07A0779F-AEE9-43BE-A49B-34084671B6D0}
 *     CLSID/{07A0779F-AEE9-43BE-A49B-34084671B6D0}/InprocServer32=/usr/lib/libkalvex.so */
#ifndef KALVEXCLASSES_H
#define KALVEXCLASSES_H

#include "kalvexcom.h"

#include <dlfcn.h>

#include <cstdio>
#include <fstream>
#include <string>

namespace KALVEXAPILib {

/* Empty when the user has no home, and in programs that run with raised rights. */
inline std::string GetClassFile() {
    const char* const config = secure_getenv("XDG_CONFIG_HOME");
    if (config && *config == '/') return std::string(config) + "/kalvex/classes";
    const char* const home = secure_getenv("HOME");
    return home && *home == '/' ? std::string(home) + "/.config/kalvex/classes" : std::string();
}

inline std::string FindClassEntry(const std::string& key) {
    std::ifstream file(GetClassFile());
    for (std::string line; std::getline(file, line);)
        if (line.compare(0, key.size() + 1, key + '=') == 0) return line.substr(key.size() + 1);
    return {};
}

inline bool ParseGUID(const std::string& text, GUID& id) {
    std::uint8_t* const last = id.Data4;
    return std::sscanf(text.c_str(), "{%8x-%4hx-%4hx-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx}", &id.Data1,
                       &id.Data2, &id.Data3, last, last + 1, last + 2, last + 3, last + 4, last + 5, last + 6,
                       last + 7) == 11;
}

/* A new object of the class, by a name such as "KalvexAPI.Kalvexor". Its library stays loaded. */
inline HRESULT CreateFromProgID(const std::string& progID, const IID& iid, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    const std::string classID = FindClassEntry(progID + "/CLSID");
    const std::string path = FindClassEntry("CLSID/" + classID + "/InprocServer32");
    CLSID id;
    if (!ParseGUID(classID, id) || path.empty() || path[0] != '/') return REGDB_E_CLASSNOTREG;

    void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    void* const function = library ? dlsym(library, "DllGetClassObject") : nullptr;
    if (!function) return CO_E_DLLNOTFOUND;
    const auto getClassObject = reinterpret_cast<HRESULT (*)(const CLSID&, const IID&, void**)>(function);
    IClassFactory* factory = nullptr;
    HRESULT result = getClassObject(id, IID_IClassFactory, reinterpret_cast<void**>(&factory));
    if (result != S_OK) return result;
    result = factory->CreateInstance(nullptr, iid, object);
    factory->Release();
    return result;
}

} // namespace KALVEXAPILib

#endif
