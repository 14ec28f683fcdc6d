// Bilevel images of print streams: MO:DCA documents, and IOCA segments by themselves.
#pragma once

#include "base/errorcontext.h"
#include "base/streams/buffered.h"

namespace PDF {

// Whether a file that begins with this byte may be one.
[[nodiscard]] bool IsPrintStream(int firstByte);

// The images as pages of a TIFF file, without decoding them; null when there are none. Images that aren't
// bilevel, or are coded in another way than as plain bits or Group 4, are left out.
[[nodiscard]] BSE::CByteStreamPtr ConvertPrintStream(BSE::CBufferedInputStream& input,
                                                     BSE::IErrorContext* context);

} // namespace PDF
