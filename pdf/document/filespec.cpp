/*
 * Builds file specifications from paths or URLs, reads names out of existing ones and makes
 * relative names absolute. The whole state is one object, either a dictionary or a bare string
 * that is itself the name. Name lookups go through GetNameEntry, which leaves the choice among
 * several names to FindName. ResolveAll rewrites the names in the dictionary, so it has to run
 * before GetFileName if an absolute name is wanted.
 */
#include "pdf/document/filespec.h"

#include "base/net/inputstream.h"
#include "base/trace.h"
#include "base/unicode.h"
#include "base/uri.h"
#include "platform/path.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "CFileSpec";
// The order is the preference: UF wins over F when both are present.
constexpr std::string_view kNameKeys[] = {"UF", "F", "DOS", "Mac", "Unix"};

// A key that the dictionary lacks isn't an error: the search goes on as if none had been given.
CObjectPtr FindName(const CObjectPtr& dictionary, std::string_view key) {
    if (const CObjectPtr entry = key.empty() ? CObjectPtr() : dictionary[key]) return entry;
    for (const std::string_view name : kNameKeys)
        if (const CObjectPtr entry = dictionary[name]) return entry;
    return {};
}

bool IsDrive(std::u16string_view name) {
    // Setting bit 0x20 turns an ASCII capital into its small letter: C (0x43) becomes c (0x63).
    const char16_t letter = name.empty() ? u'\0' : name[0] | 0x20;
    return name.size() > 2 && letter >= u'a' && letter <= u'z' && name[1] == u':' &&
           (name[2] == u'\\' || name[2] == u'/');
}

// Native paths are what PDF wants already. Hosts also hand us names from Windows: C:\dir is /C/dir there, and
// \\server\dir is //server/dir. A colon or a backslash elsewhere belongs to the name.
std::u16string ToPDFName(std::u16string_view path) {
    std::u16string name(path);
    if (!IsDrive(name) && !name.starts_with(u"\\\\")) return name;
    // C:\dir\a.pdf becomes /C\dir\a.pdf here, and /C/dir/a.pdf after the replacement below.
    if (IsDrive(name)) name = u'/' + name.substr(0, 1) + name.substr(2);
    std::ranges::replace(name, u'\\', u'/');
    return name;
}

} // namespace

CFileSpec::CFileSpec(std::u16string_view name) : m_object(Make<CDictionaryObject>()) {
    const bool isURL = BSE::IsWebAddress(name);
    const CTextString text(isURL ? std::u16string(name) : ToPDFName(name));
    m_object.AddEntry("Type", Make<CNameObject>("Filespec"));
    if (isURL) m_object.AddEntry("FS", Make<CNameObject>("URL"));
    m_object.AddEntry("UF", Make<CStringObject>(text));
    m_object.AddEntry("F", Make<CStringObject>(CString(text.GetAnsi())));
}

CObjectPtr CFileSpec::GetNameEntry(std::string_view key) const {
    return m_object.IsDictionary() ? FindName(m_object, key) : m_object;
}

bool CFileSpec::IsURL() const {
    return m_object["FS"].IsName("URL");
}

std::optional<std::u16string> CFileSpec::GetFileNameForPlatform(std::string_view key) const {
    const CObjectPtr entry = GetNameEntry(key);
    if (entry.IsString()) return CTextString(entry.GetString()).GetUnicode();
    BSE::Trace(BSE::TraceSeverity::Error, kComponent,
               "CFileSpec::GetFileName() could not retrieve a valid string from object");
    return std::nullopt;
}

std::optional<std::u16string> CFileSpec::GetFileName(std::string_view key) const {
    // Only a name other than URL is refused; without FS the entry counts as a plain file.
    if (m_object["FS"].IsName() && !IsURL()) {
        BSE::Trace(BSE::TraceSeverity::Error, kComponent,
                   "CFileSpec::GetFileName() found \"FS\" entry that is !=\"URL\". This results in unknown "
                   "behaviour.");
        return std::nullopt;
    }
    return GetFileNameForPlatform(key);
}

bool CFileSpec::IsRelative(std::string_view key) const {
    const std::u16string name = CTextString(GetNameEntry(key).GetString()).GetUnicode();
    return IsURL() ? name.find(u':') == name.npos : !name.starts_with(u'/');
}

CObjectPtr CFileSpec::GetEmbeddedFile(std::string_view key) const {
    const CObjectPtr files = m_object["EF"];
    // Unlike names, a file asked for by key has no substitute under another key.
    return key.empty() ? FindName(files, {}) : files[key];
}

void CFileSpec::ResolveAll(const CFileSpec& base) {
    // A bare string has no entries to replace and stays relative.
    if (!m_object.IsDictionary()) return;
    // First: what is an absolute path in a folder is a relative reference on a server.
    if (base.IsURL()) m_object.AddEntry("FS", Make<CNameObject>("URL"));
    for (const std::string_view key : kNameKeys)
        if (m_object[key] && IsRelative(key)) ResolveAgainstBase(base, key);
}

// File names aren't URIs: a number sign in one begins no fragment.
bool CFileSpec::ResolveAgainstBase(const CFileSpec& base, std::string_view key) {
    // The base may lack this key; its first present name then serves instead.
    const std::optional<std::u16string> baseName = base.GetFileNameForPlatform(key);
    const std::optional<std::u16string> name = GetFileNameForPlatform(key);
    if (!baseName || !name) return false;
    std::u16string resolved;
    if (base.IsURL()) {
        BSE::CUriReference reference(BSE::ToUtf8(*name));
        reference.Resolve(BSE::CUriReference(BSE::ToUtf8(*baseName)));
        resolved = BSE::ToUtf16(reference.Compose());
    } else {
        // Without a solidus rfind gives npos, which wraps to 0 when 1 is added, so the folder is
        // empty. From /C/dir/form.fdf the folder is /C/dir/, and ../a.pdf resolves to /C/a.pdf.
        const std::u16string folder = baseName->substr(0, baseName->rfind(u'/') + 1);
        resolved = platform::PathText(BSE::RemoveDotSegments(platform::PathBytes(folder + *name)));
    }
    const CTextString text(resolved);
    // Only UF takes the full Unicode text; the other keys get the ANSI form, as in the
    // constructor.
    m_object.AddEntry(key, Make<CStringObject>(key == "UF" ? CString(text) : CString(text.GetAnsi())));
    return true;
}

} // namespace PDF
