// Images that stand in the middle of content (ISO 32000-1, 8.9.7).
#pragma once

#include "base/streams/memory.h"
#include "pdf/content/contentscanner.h"
#include "pdf/content/resources.h"

namespace PDF {

struct CInlineImage {
    // Belongs to no file. Short keys; the data have gone through the general filters, and only filters that
    // code images remain, unless the others alone tell where the data end. Empty when there is no image at
    // all.
    CObjectPtr object;
    // What the dictionary asks for and what there was; the rest is zero. Both 0 for coded images.
    std::size_t expectedSize = 0;
    std::size_t foundSize = 0;
    // The data end where EI stands, and are what the dictionary asks for, without a doubt.
    bool isFitting = true;
};

// Reads from behind BI to behind EI. Data that can't be decoded stay as they are. The data tell themselves
// where they end; only when EI isn't there it is searched for. Without any the rest of the content belongs to
// an image that isn't whole, and is lost with it.
//
// Damaged data may send the decoder through all that follows, and the next image again. What it reads is
// taken off `decodingLeft`; when nothing is left, images stay as they are. `isLastEndPassed` tells, from one
// image of the content to the next, that there is no EI any more.
[[nodiscard]] CInlineImage ReadInlineImage(CContentScanner& scanner,
                                           const BSE::CObjectPtr<BSE::CBufferStream>& content,
                                           const CResources& resources, std::size_t& decodingLeft,
                                           bool& isLastEndPassed);

// The name that may stand for a colour space of the resources, or an empty one; valid as long as the image.
[[nodiscard]] std::string_view GetColorSpaceName(const CObjectPtr& image);

} // namespace PDF
