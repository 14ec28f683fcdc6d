// The text arguments of hosts, in both widths. A null pointer is empty text.
#pragma once

#include "base/unicode.h"
#include "pdf/core/text.h"
#include "platform/path.h"

#include <string>

// File names are bytes and need not be UTF-8.
inline std::u16string GetPath(const char* path) {
    return path ? platform::PathText(path) : std::u16string();
}
inline std::u16string GetPath(const char16_t* path) {
    return path ? path : std::u16string();
}

inline std::u16string GetText(const char* text) {
    return text ? BSE::ToUtf16(text) : std::u16string();
}
inline std::u16string GetText(const char16_t* text) {
    return text ? text : std::u16string();
}

// Narrow passwords go to the document as they are.
inline PDF::CTextString GetPassword(const char* password) {
    return PDF::CTextString(password);
}
inline PDF::CTextString GetPassword(const char16_t* password) {
    return password ? PDF::CTextString(std::u16string_view(password)) : PDF::CTextString();
}
