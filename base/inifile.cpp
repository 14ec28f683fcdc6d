#include "base/inifile.h"

namespace BSE {
namespace {

constexpr std::size_t kLongestName = 127;

std::u16string ToLower(std::u16string_view text) {
    std::u16string lower(text);
    for (char16_t& c : lower)
        if (c >= u'A' && c <= u'Z') c += u'a' - u'A';
    return lower;
}

// Without blanks and control characters at either end.
std::u16string_view Trim(std::u16string_view text) {
    while (!text.empty() && text.front() <= u' ') text.remove_prefix(1);
    while (!text.empty() && text.back() <= u' ') text.remove_suffix(1);
    return text;
}

} // namespace

CObjectPtr<CIniFile> CIniFile::Load(CByteStreamPtr stream, TextEncoding encoding) {
    auto file = MakeObject<CIniFile>();
    CTextInputStream text(stream, encoding);
    std::u16string buffer;
    while (text.ReadLine(buffer)) {
        const std::u16string_view line = Trim(buffer);
        if (line.starts_with(u'[')) {
            file->AddSection(line);
        } else if (!line.starts_with(u';')) {
            file->AddEntry(line);
        }
    }
    file->m_current.Reset();
    return file;
}

void CIniFile::AddSection(std::u16string_view line) {
    const std::size_t end = line.find(u']');
    if (end == line.npos || end - 1 > kLongestName) return;
    m_current = MakeObject<CSection>();
    m_sections.SetAt(ToLower(line.substr(1, end - 1)), m_current);
}

void CIniFile::AddEntry(std::u16string_view line) {
    const std::size_t equals = line.find(u'=');
    if (!m_current || equals == line.npos) return;
    const std::u16string_view key = Trim(line.substr(0, equals));
    const std::u16string_view value = Trim(line.substr(equals + 1));
    if (key.empty() || key.size() > kLongestName || value.empty()) return;
    m_current->m_entries.SetAt(ToLower(key), {std::u16string(key), std::u16string(value)});
}

const CIniFile::CSection* CIniFile::GetSection(std::u16string_view name) const {
    return m_sections.Lookup(ToLower(name)).Get();
}

} // namespace BSE
