// How much room the data of a stream take in its file.
#pragma once

#include "pdf/core/object.h"

#include <algorithm>
#include <cstdint>

namespace PDF {

// Encrypted data don't know their length before they have been read; their dictionary does.
[[nodiscard]] inline std::int64_t GetDataSize(const CObjectPtr& stream) {
    const BSE::CByteStreamPtr data = stream.GetStream();
    const std::int64_t length = data ? data->GetLength() : 0;
    return std::max<std::int64_t>(length >= 0 ? length : stream["Length"].GetInteger64(), 0);
}

} // namespace PDF
