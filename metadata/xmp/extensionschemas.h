// PDF/A files describe the XMP schemas of their own inside their XMP (ISO 19005-1, 6.7.8).
#pragma once

#include "metadata/xmp/schema.h"
#include "metadata/xmp/tree.h"

namespace XMP {

// Adds the schemas that the metadata describe to the pool. Whatever lacks a name or a type is reported and
// left out; the result is false then.
bool ReadExtensionSchemas(const CMeta& meta, CSchemaDescriptionPool& pool);

// Adds descriptions of the pool's own schemas to the metadata.
void WriteExtensionSchemas(const CSchemaDescriptionPool& pool, CMeta& meta);

} // namespace XMP
