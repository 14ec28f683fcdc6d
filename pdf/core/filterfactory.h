// Stream filters by the names that PDF gives them (ISO 32000-1, 7.4), inline images' short names included.
#pragma once

#include "base/streams/stream.h"
#include "pdf/core/object.h"

#include <cstdint>
#include <string_view>

namespace PDF {

// One filter each; chains are the caller's. `holder` is the object whose data pass through: it receives the
// filter's errors and tells what a filter must know of an image. Empty for an unknown name and when the
// filter can't be made; reporting that is the caller's.
//
// Making the decoder of a JPEG 2000 image enters the colour space and depth that its dictionary leaves open.
[[nodiscard]] BSE::CByteStreamPtr CreateDecodeFilter(BSE::CByteStreamPtr source, std::string_view name,
                                                     const CObjectPtr& holder, const CObjectPtr& parameters);
// Empties `parameters` where the encoded data need none to be read. `size`: how much data will come at most,
// where that is known; encoders for a little are made faster.
[[nodiscard]] BSE::CByteStreamPtr CreateEncodeFilter(BSE::CByteStreamPtr target, std::string_view name,
                                                     const CObjectPtr& holder, CObjectPtr& parameters,
                                                     std::uint64_t size = UINT64_MAX);

[[nodiscard]] bool IsAbbreviatedFilterName(std::string_view name);

// Takes the first filters of a stream and their parameters out of its dictionary: its data no longer need
// them.
void DropFirstFilters(const CObjectPtr& stream, int count);

} // namespace PDF
