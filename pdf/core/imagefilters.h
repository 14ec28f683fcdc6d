// The filters of image data, set up from the image that they serve.
#pragma once

#include "base/streams/stream.h"
#include "pdf/core/object.h"

namespace PDF {

// The filter factory's share for images: `holder` is the image, or any stream that somebody coded like one.
[[nodiscard]] BSE::CByteStreamPtr CreateFaxDecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder,
                                                        const CObjectPtr& parameters);
[[nodiscard]] BSE::CByteStreamPtr CreateDCTDecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder,
                                                        const CObjectPtr& parameters);
[[nodiscard]] BSE::CByteStreamPtr
CreateJBIG2DecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder, const CObjectPtr& parameters);
// Judges the data as well, and completes the image's dictionary from them. There is no filter for data that
// are not as the dictionary has them: other channels, another depth, a colour space that it can't name.
[[nodiscard]] BSE::CByteStreamPtr CreateJPXDecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder);

[[nodiscard]] BSE::CByteStreamPtr CreateFaxEncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder,
                                                        const CObjectPtr& parameters);
[[nodiscard]] BSE::CByteStreamPtr CreateDCTEncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder,
                                                        const CObjectPtr& parameters);
// XResolution and YResolution of the parameters, in dots per inch, are those of the image on its page.
[[nodiscard]] BSE::CByteStreamPtr
CreateJBIG2EncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder, const CObjectPtr& parameters);
[[nodiscard]] BSE::CByteStreamPtr CreateJPXEncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder,
                                                        const CObjectPtr& parameters);

} // namespace PDF
