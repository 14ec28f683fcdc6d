// Rewrites finished PDF files so that a viewer can show the first page before the rest has arrived.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/stream.h"
#include "linearizer/security.h"

#include <string_view>

namespace PDL {

// Both write the whole document anew. Without a wanted protection the output is plain, unless the input opens
// without a password: then it keeps its own. The password is a text string and may be the user's or the
// owner's. The error context may be null.

// The output appears at its path once it is complete; until then whatever stood there stays.
bool LinearizeFile(std::u16string_view inputPath, std::string_view password, std::u16string_view outputPath,
                   const PDProtection& protection, BSE::IErrorContext* errors);
// For a file that was just written: large data that are plain all the same were judged by their beginning,
// and so they are here. Writes nothing before the input is known to be usable. The output is written from
// front to back. Neither needs memory for the whole document when the input is a temporary file.
bool LinearizeStream(const BSE::CByteStreamPtr& input, std::string_view password,
                     const BSE::CByteStreamPtr& output, const PDProtection& protection,
                     BSE::IErrorContext* errors);

} // namespace PDL
