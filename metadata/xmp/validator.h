#pragma once

#include "metadata/xmp/schema.h"
#include "metadata/xmp/tree.h"

namespace XMP {

// Checks metadata as PDF/A demands it: every property and field must be described, by the given schemas or by
// those in the metadata themselves, and must have the type, namespace and prefix that its description names.
// Reports what is wrong on the node concerned; the tree stays as it is. False when there was a warning.
bool Validate(CMeta& meta, const CSchemaDescriptionPool& schemas);

} // namespace XMP
