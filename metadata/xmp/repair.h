#pragma once

#include "metadata/xmp/schema.h"
#include "metadata/xmp/tree.h"

namespace XMP {

// What becomes of properties and fields that no schema describes.
enum class Unknown { Keep, Remove };

// Copies metadata and brings them into the form that their schemas ask for: single values are wrapped in the
// arrays that are expected, arrays get the right kind, texts their language, numbers and dates their proper
// form, deprecated properties the names of those that took their place, and namespaces the usual prefixes.
// What can't be made to fit its type is left out. Each change is reported on the node of the source; the copy
// reports to where the source does.
[[nodiscard]] std::unique_ptr<CMeta> Repair(CMeta& source, const CSchemaDescriptionPool& schemas,
                                            Unknown unknown);

} // namespace XMP
