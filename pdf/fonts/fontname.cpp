#include "pdf/fonts/fontname.h"

#include "base/unicode.h"
#include "platform/textencoding.h"

namespace PDF {
namespace {

struct CNameEncoding {
    std::string_view ordering;
    int codePage;
    // Characters of the words for kinds of typefaces. Read in a wrong encoding, names hardly ever have them.
    std::u16string_view typefaces;
};

// In the order in which they are tried.
constexpr CNameEncoding kEncodings[] = {
    {"Japan1", 932, u"ゴ朝書"},
    {"CNS1", 950, u"體明楷黑圓書"},
    {"GB1", 936, u"体宋黑楷隶圆书魏线华"},
    {"Korea1", 949, u"체굴림바탕돋움궁서고딕명조드"},
};

std::optional<std::u16string> Decode(const CNameEncoding& encoding, std::string_view name) {
    const auto decoded = platform::DecodeCodePage(encoding.codePage, name);
    return decoded ? BSE::Utf8ToUtf16(*decoded) : std::nullopt;
}

} // namespace

std::optional<std::u16string> DecodeEastAsianName(std::string_view name, std::string_view ordering) {
    for (const CNameEncoding& encoding : kEncodings)
        if (encoding.ordering == ordering)
            if (auto text = Decode(encoding, name)) return text;
    for (const CNameEncoding& encoding : kEncodings)
        if (auto text = Decode(encoding, name); text && text->find_first_of(encoding.typefaces) != text->npos)
            return text;
    return std::nullopt;
}

std::optional<std::u16string> GuessEastAsianName(std::string_view name) {
    for (const CNameEncoding& encoding : kEncodings)
        if (auto text = Decode(encoding, name)) return text;
    return std::nullopt;
}

} // namespace PDF
