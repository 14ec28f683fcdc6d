// The library's entries in the user's file of classes.
#include "api/include/kalvexclasses.h"
#include "api/include/kalvexor.h"
#include "base/streams/outputfile.h"
#include "platform/folder.h"
#include "platform/path.h"

using namespace KALVEXAPILib;

namespace {

// CLSID_Kalvexor as text, and the identifier that goes with the declarations in kalvexor.h.
#define CLASS_ID "{07A0779F-AEE9-43BE-A49B-34084671B6D0}"
#define TYPE_LIBRARY_ID "{1106C3F8-16F0-4F41-912E-F02CB7ED1BF3}"

constexpr std::string_view kProgID = "KalvexAPI.Kalvexor";
constexpr std::string_view kVersionedProgID = "KalvexAPI.Kalvexor.1";
constexpr std::string_view kClassKey = "CLSID/" CLASS_ID;

std::string MakeEntries(std::string_view libraryPath) {
    const struct {
        std::string_view key, subkey, value;
    } entries[] = {
        {kVersionedProgID, "", "Kalvexor Class"},
        {kVersionedProgID, "/CLSID", CLASS_ID},
        {kProgID, "", "Kalvexor Class"},
        {kProgID, "/CLSID", CLASS_ID},
        {kProgID, "/CurVer", kVersionedProgID},
        {kClassKey, "", "Kalvexor Class"},
        {kClassKey, "/ProgID", kVersionedProgID},
        {kClassKey, "/VersionIndependentProgID", kProgID},
        {kClassKey, "/Programmable", ""},
        {kClassKey, "/InprocServer32", libraryPath},
        {kClassKey, "/InprocServer32/ThreadingModel", "Apartment"},
        {kClassKey, "/TypeLib", TYPE_LIBRARY_ID},
    };
    std::string text;
    for (const auto& [key, subkey, value] : entries) {
        text += key;
        text += subkey;
        text += '=';
        text += value;
        text += '\n';
    }
    return text;
}

bool IsOurs(std::string_view line) {
    const std::string_view key = line.substr(0, line.find_first_of("/=", line.starts_with("CLSID/") ? 6 : 0));
    return key == kProgID || key == kVersionedProgID || key == kClassKey;
}

// What other libraries have registered.
std::string ReadOtherEntries(const std::string& path) {
    std::string entries;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);)
        if (!IsOurs(line)) entries += line + '\n';
    return entries;
}

bool WriteEntries(const std::string& path, const std::string& entries) {
    // The user's folder of settings and ours in it may both be missing.
    const std::string folder = path.substr(0, path.rfind('/'));
    platform::MakeFolder(platform::PathText(folder.substr(0, folder.rfind('/'))));
    platform::MakeFolder(platform::PathText(folder));
    BSE::COutputFile file(platform::PathText(path));
    return file.IsValid() &&
           file.GetStream()->WriteAll(reinterpret_cast<const unsigned char*>(entries.data()),
                                      entries.size()) &&
           file.Commit();
}

} // namespace

HRESULT KALVEXAPILib::DllRegisterServer() {
    try {
        const std::string path = GetClassFile();
        const std::string library = platform::PathBytes(platform::LibraryPath());
        // A line can't hold a path with a line break in it.
        if (path.empty() || library.find('\n') != library.npos) return E_FAIL;
        return WriteEntries(path, ReadOtherEntries(path) + MakeEntries(library)) ? S_OK : E_FAIL;
    } catch (...) {
        return E_OUTOFMEMORY;
    }
}

HRESULT KALVEXAPILib::DllUnregisterServer() {
    try {
        const std::string path = GetClassFile();
        if (path.empty() || !platform::Exists(platform::PathText(path))) return S_OK;
        return WriteEntries(path, ReadOtherEntries(path)) ? S_OK : E_FAIL;
    } catch (...) {
        return E_OUTOFMEMORY;
    }
}
