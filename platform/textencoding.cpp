/*
 * Converts text from a Windows code page to UTF-8 by a single call of iconv into a buffer that is
 * large enough from the start.
 */
#include "platform/textencoding.h"

#include <iconv.h>

namespace platform {

std::optional<std::string> DecodeCodePage(int codePage, std::string_view text) {
    const iconv_t converter = iconv_open("UTF-8", ("CP" + std::to_string(codePage)).c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
    std::string result(text.size() * 4 + 4, '\0'); // no character takes more
    char* in = const_cast<char*>(text.data());     // which iconv doesn't change
    char* out = result.data();
    std::size_t inLeft = text.size();
    std::size_t outLeft = result.size();
    // A sequence cut off at the end fails as well, so half a text is never returned.
    const bool isValid = iconv(converter, &in, &inLeft, &out, &outLeft) != static_cast<std::size_t>(-1);
    iconv_close(converter);
    if (!isValid) return std::nullopt;
    result.resize(result.size() - outLeft);
    return result;
}

} // namespace platform
