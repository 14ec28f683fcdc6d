// Lists, requests and entries for the open document, and what acts for the whole process.
#include "api/handle.h"
#include "api/text.h"
#include "base/date.h"
#include "linearizer/linearizer.h"
#include "pdf/core/library.h"

namespace {

template <typename Character>
bool ListFonts(CAPIHandle* handle, const Character* fileName) {
    return Call(handle, [&](CAPIHandle& api) { return api.GetOptimizer().ListFonts(GetPath(fileName)); });
}

template <typename Character>
bool ListImages(CAPIHandle* handle, const Character* fileName) {
    return Call(handle, [&](CAPIHandle& api) { return api.GetOptimizer().ListImages(GetPath(fileName)); });
}

template <typename Character>
bool RenameFont(CAPIHandle* handle, const Character* name, const Character* newName) {
    return Call(handle, [&](CAPIHandle& api) {
        return name && newName && api.GetOptimizer().RenameFont(GetText(name), GetText(newName));
    });
}

template <typename Character>
bool UnembedFont(CAPIHandle* handle, const Character* name) {
    return Call(handle,
                [&](CAPIHandle& api) { return name && api.GetOptimizer().UnembedFont(GetText(name)); });
}

// From PDF's own form or from digits with separators, as people write dates. False for anything else.
bool MakePdfDate(std::u16string& text) {
    BSE::CDate date;
    bool isClean = false;
    if (!date.Parse(std::u16string_view(text), BSE::DateStyle::Lenient, &isClean) || !isClean ||
        !date.IsReal())
        return false;
    text = BSE::ToUtf16(date.Format(BSE::DateStyle::Pdf));
    return true;
}

template <typename Character>
bool SetInfoEntry(CAPIHandle* handle, const Character* key, const Character* value) {
    return Call(handle, [&](CAPIHandle& api) {
        if (!key || !value) return false;
        const std::u16string name = GetText(key);
        std::u16string text = GetText(value);
        const bool isDate = name == u"CreationDate" || name == u"ModDate";
        if (isDate && !MakePdfDate(text)) return false;
        api.GetOptimizer().SetInfoEntry(name, text);
        return true;
    });
}

template <typename Character>
bool SetVersion(CAPIHandle* handle, const Character* text) {
    return Call(handle, [&](CAPIHandle& api) {
        const auto version = PDF::CVersion::ParseNumber(BSE::ToUtf8(GetText(text)));
        if (version) api.GetOptimizer().SetMinVersion(*version);
        return version.has_value();
    });
}

template <typename Character>
bool SetCMSEngine(const Character* name) noexcept {
    try {
        return name && PDF::CLibrary::GetLibrary().SetCMSEngine(platform::PathBytes(GetPath(name)));
    } catch (...) {
        return false;
    }
}

template <typename Character>
bool LinearizeFile(const Character* inputPath, const Character* inputPassword, const Character* outputPath,
                   const Character* userPassword, const Character* ownerPassword,
                   std::int32_t permissions) noexcept {
    if (!inputPath || !outputPath) return false;
    try {
        const auto getPassword = [](const Character* password) {
            return std::string(GetPassword(password).GetBytes());
        };
        const PDL::PDProtection protection{getPassword(userPassword), getPassword(ownerPassword), permissions,
                                           128};
        return PDL::LinearizeFile(GetPath(inputPath), getPassword(inputPassword), GetPath(outputPath),
                                  protection, nullptr);
    } catch (...) {
        return false;
    }
}

} // namespace

KalvexBOOL KalvexListFontsW(KalvexHandle handle, const char16_t* fileName) {
    return ListFonts(handle, fileName);
}

KalvexBOOL KalvexListFontsA(KalvexHandle handle, const char* fileName) {
    return ListFonts(handle, fileName);
}

KalvexBOOL KalvexListImagesW(KalvexHandle handle, const char16_t* fileName) {
    return ListImages(handle, fileName);
}

KalvexBOOL KalvexListImagesA(KalvexHandle handle, const char* fileName) {
    return ListImages(handle, fileName);
}

KalvexBOOL KalvexRenameFontW(KalvexHandle handle, const char16_t* name, const char16_t* newName) {
    return RenameFont(handle, name, newName);
}

KalvexBOOL KalvexRenameFontA(KalvexHandle handle, const char* name, const char* newName) {
    return RenameFont(handle, name, newName);
}

KalvexBOOL KalvexUnembedFontW(KalvexHandle handle, const char16_t* name) {
    return UnembedFont(handle, name);
}

KalvexBOOL KalvexUnembedFontA(KalvexHandle handle, const char* name) {
    return UnembedFont(handle, name);
}

KalvexBOOL KalvexSetInfoEntryW(KalvexHandle handle, const char16_t* key, const char16_t* value) {
    return SetInfoEntry(handle, key, value);
}

KalvexBOOL KalvexSetInfoEntryA(KalvexHandle handle, const char* key, const char* value) {
    return SetInfoEntry(handle, key, value);
}

KalvexBOOL KalvexSetVersionW(KalvexHandle handle, const char16_t* version) {
    return SetVersion(handle, version);
}

KalvexBOOL KalvexSetVersionA(KalvexHandle handle, const char* version) {
    return SetVersion(handle, version);
}

KalvexBOOL KalvexSetCMSEngineW(const char16_t* name) {
    return SetCMSEngine(name);
}

KalvexBOOL KalvexSetCMSEngineA(const char* name) {
    return SetCMSEngine(name);
}

KalvexBOOL PdfLinearizeFileW(const char16_t* inputPath, const char16_t* inputPassword,
                             const char16_t* outputPath, const char16_t* userPassword,
                             const char16_t* ownerPassword, int32_t permissions) {
    return LinearizeFile(inputPath, inputPassword, outputPath, userPassword, ownerPassword, permissions);
}

KalvexBOOL PdfLinearizeFileA(const char* inputPath, const char* inputPassword, const char* outputPath,
                             const char* userPassword, const char* ownerPassword, int32_t permissions) {
    return LinearizeFile(inputPath, inputPassword, outputPath, userPassword, ownerPassword, permissions);
}
