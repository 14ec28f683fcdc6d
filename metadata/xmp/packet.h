// The XMP packet: the tree between two processing instructions that let anybody find it in a file.
#pragma once

#include "base/streams/stream.h"
#include "metadata/xml/document.h"
#include "metadata/xmp/rdf.h"

#include <string>

namespace XMP {

// Reads UTF-8, UTF-16 and UTF-32. Every deviation from the format is reported, and reading goes on as far as
// it can. The context must outlive the tree; it may be null. For `mostNodes` see XML::CDocument::Parse.
[[nodiscard]] CReadResult ReadPacket(const BSE::CByteStreamPtr& input, BSE::IErrorContext* context,
                                     std::size_t mostNodes = XML::CDocument::kMostNodes);

// In UTF-8. There is no room for changes in place: whoever changes a PDF writes the packet anew.
[[nodiscard]] std::string WritePacket(const CMeta& meta);

} // namespace XMP
