#pragma once

#include "base/errorcontext.h"
#include "base/streams/stream.h"

#include <string_view>

namespace BSE {

// Opens what a host or a document names as input: "http:" is fetched whole by our own client, "https:" and
// "ftp:" are read through the plug-in, anything else is a file. There is always a stream; it isn't valid when
// opening failed, and what is reported never shows a URL's user name and password.
[[nodiscard]] CByteStreamPtr OpenInputStream(std::u16string_view pathOrUrl, IErrorContext* context);

// Has one of the schemes that aren't taken for files.
[[nodiscard]] bool IsWebAddress(std::u16string_view text);
// Begins with "http://" or "https://".
[[nodiscard]] bool IsHttpUrl(std::u16string_view text);

} // namespace BSE
