// The one engine behind every printf-like format of the library. Formats know few conversions:
//
//     %[flag][width][.digits][h|l|L]letter
//
// Only the flag '0' counts: sign and digits fill the width. Without it a number isn't padded; either way the
// width, or 11 decimal and 8 hexadecimal digits for 32-bit numbers, is also the most that is written. Real
// numbers always come out as DoubleToText writes them. An argument that its letter doesn't suit is written
// the way its own type wants.
#pragma once

#include "base/formatargument.h"

#include <array>
#include <string>
#include <string_view>

namespace BSE {

// Traces, messages and the texts of stored files differ in details, and each has its readers.
struct FormatDialect {
    std::string_view letters;  // the conversions known; any other stays in the text, its argument is dropped
    bool escapes;              // backslashes in the format mean what they mean in C source
    std::string_view nullText; // stands for a null pointer
    std::string (*fromWide)(std::u16string_view); // puts wide text into narrow output
};

extern const FormatDialect kTraceFormat;  // trace lines; text that is no valid UTF-16 is left out
extern const FormatDialect kWideFormat;   // messages and paths
extern const FormatDialect kStreamFormat; // buffered output streams
extern const FormatDialect kTextFormat;   // text output streams

void AppendFormat(std::string& to, const FormatDialect& dialect, std::string_view format,
                  FormatArguments arguments);
void AppendFormat(std::u16string& to, const FormatDialect& dialect, std::u16string_view format,
                  FormatArguments arguments);

template <typename... Arguments>
[[nodiscard]] std::u16string FormatW(std::u16string_view format, const Arguments&... arguments) {
    std::u16string text;
    const std::array<CFormatArgument, sizeof...(Arguments)> list{CFormatArgument(arguments)...};
    AppendFormat(text, kWideFormat, format, list);
    return text;
}

} // namespace BSE
