// Streams between bytes and 16 or 32-bit units in a given byte order. Positions and lengths count what the
// stream delivers.
#pragma once

#include "base/charset.h"

#include <array>

namespace BSE {

[[nodiscard]] CObjectPtr<IUnitStream> CreateByteOrderDecodeReader16(ByteOrder order, CByteStreamPtr source,
                                                                    IErrorContext* context);
[[nodiscard]] CObjectPtr<ICodePointStream>
CreateByteOrderDecodeReader32(ByteOrder order, CByteStreamPtr source, IErrorContext* context);
[[nodiscard]] CByteStreamPtr CreateByteOrderEncodeReader16(ByteOrder order, CObjectPtr<IUnitStream> source,
                                                           IErrorContext* context);
[[nodiscard]] CByteStreamPtr
CreateByteOrderEncodeReader32(ByteOrder order, CObjectPtr<ICodePointStream> source, IErrorContext* context);

} // namespace BSE
