// The three kinds of text in PDF files: names, byte strings, and text strings, which are byte strings in
// PDFDocEncoding or UTF-16 (ISO 32000-1, 7.3.4, 7.3.5, 7.9.2).
#pragma once

#include "common/characters.h"
#include "common/hexdigit.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace PDF {

// The bytes of a string object: any values, no terminator.
class CString {
public:
    CString() = default;
    explicit CString(std::string bytes) : m_bytes(std::move(bytes)) {}
    explicit CString(std::string_view bytes) : m_bytes(bytes) {}
    explicit CString(const char* text) : m_bytes(text ? text : "") {}

    [[nodiscard]] std::string_view GetBytes() const { return m_bytes; }
    [[nodiscard]] const unsigned char* GetData() const {
        return reinterpret_cast<const unsigned char*>(m_bytes.data());
    }
    [[nodiscard]] std::size_t GetLength() const { return m_bytes.size(); }
    [[nodiscard]] bool IsEmpty() const { return m_bytes.empty(); }
    // 0 outside the string.
    [[nodiscard]] unsigned char operator[](std::size_t index) const {
        return index < m_bytes.size() ? static_cast<unsigned char>(m_bytes[index]) : 0;
    }
    // Begins with a byte-order mark.
    [[nodiscard]] bool IsUnicode() const;

    void Assign(std::string_view bytes) { m_bytes.assign(bytes); }
    void Append(std::string_view bytes) { m_bytes.append(bytes); }
    void SetLength(std::size_t length) { m_bytes.resize(length); }
    void Empty() { m_bytes.clear(); }

    // Equality and order are those of the bytes.
    friend bool operator==(const CString&, const CString&) = default;
    friend auto operator<=>(const CString&, const CString&) = default;

    // What lookups that find no string refer to.
    static const CString EmptyString;

private:
    std::string m_bytes;
};

// A string that people read. Made from wide text it takes PDFDocEncoding when that can hold every character,
// else UTF-16BE with its mark.
class CTextString : public CString {
public:
    CTextString() = default;
    explicit CTextString(CString bytes) : CString(std::move(bytes)) {}
    explicit CTextString(const char* bytes) : CString(bytes) {} // taken as they are
    explicit CTextString(std::u16string_view text);

    // One byte a character in PDFDocEncoding; a question mark where it has none.
    [[nodiscard]] std::string GetAnsi() const;
    [[nodiscard]] std::u16string GetUnicode() const;
    // Same text, whatever the encodings.
    [[nodiscard]] bool IsSameText(const CString& other) const;
};

using common::GetHexValue;

// The name as a file shows it: a solidus, then its bytes with #xx for all that is no regular character.
[[nodiscard]] std::string FormatName(std::string_view name);
// The reverse, for the bytes behind the solidus. Some readers decode any two bytes behind a number sign,
// others only digits. A name with other ones there keeps its spelling, and is written so again, as content
// that is copied spells it so, too; NUL, which no name can hold, then stands for its number signs.
[[nodiscard]] std::string ParseName(std::string_view written);
[[nodiscard]] inline bool KeepsSpelling(std::string_view name) {
    return name.find('\0') != name.npos;
}
// Hands over each byte that a file has for the name, behind its solidus.
template <typename Write>
void SpellName(std::string_view name, const Write& write) {
    const bool keepsSpelling = KeepsSpelling(name);
    for (const char character : name) {
        const auto byte = static_cast<unsigned char>(character);
        // Some readers take 0x80 and 0xFF for white space, and lose the page with such a name in its
        // resources.
        if (common::IsPlainInName(byte) || (keepsSpelling && byte > 0x80 && byte != 0xFF)) {
            write(character);
            continue;
        }
        write('#');
        if (byte == 0) continue;
        write(common::kHexDigits[byte >> 4]);
        write(common::kHexDigits[byte & 15]);
    }
}
// With all its number signs, as people and font programs know it.
[[nodiscard]] std::string GetNameText(std::string_view name);

// A font name's bytes as text: UTF-8 when they are, else WinAnsiEncoding.
[[nodiscard]] std::u16string ConvertToUnicode(std::string_view bytes);

} // namespace PDF
