// Images that stand in the middle of content (ISO 32000-1, 8.9.7).
#pragma once

#include "base/streams/memory.h"
#include "pdf/content/contentscanner.h"
#include "pdf/content/resources.h"

namespace PDF {

struct CInlineImage {
    // Belongs to no file. Short keys; the data have gone through the general filters, and only filters that
    // code images remain. One with a key in both spellings, on which readers disagree, has its keys and data
    // as they stand. Empty when there is no image at all.
    CObjectPtr object;
    // What the dictionary asks for and what there was; the rest is zero. Both 0 for coded images.
    std::size_t expectedSize = 0;
    std::size_t foundSize = 0;
    bool isFitting = true; // the data end where EI stands, and are all that the dictionary asks for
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

// The names that may stand for colour spaces of the resources; valid as long as the image.
[[nodiscard]] std::vector<std::string_view> GetColorSpaceNames(const CObjectPtr& image);

} // namespace PDF
