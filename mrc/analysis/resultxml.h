// The result of a page's analysis as XML, which travels with the page in a TIFF tag of its own.
#pragma once

#include "base/streams/stream.h"
#include "metadata/xml/document.h"
#include "mrc/analysis/result.h"

#include <cstdint>
#include <optional>
#include <string>

namespace TIFF {

inline constexpr std::uint16_t kOCRXml = 41202; // the tag

struct COCRPage {
    CPageDescription description;
    // When the engine has turned the page upright: coordinates of the result belong to this one then.
    std::optional<CPageDescription> deskewed;
    std::string maskName;
    COCRResult result;
};

// Appends the element of one page: as the root of a document, or as one of several pages below `parent`.
XML::CElement& WriteXml(XML::CDocument& document, const COCRPage& page);
XML::CElement& WriteXml(XML::CElement& parent, const COCRPage& page);

// Reads either, the first page of several. False when something is wrong; `page` keeps what came before it.
bool LoadXml(BSE::IByteStream& input, COCRPage& page);

} // namespace TIFF
