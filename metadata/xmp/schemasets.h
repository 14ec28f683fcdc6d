// The schemas that are known without a document's help.
#pragma once

#include "metadata/xmp/schema.h"

namespace XMP {

enum class SchemaSet {
    Xmp2004, // the XMP specification that PDF/A-1 builds on
    Xmp2005, // the one that PDF/A-2 and -3 build on
    PdfA1,   // these three add PDF/A's own schemas to them
    PdfA2,
    PdfA3,
    ZugferdCandidate,
    Zugferd,
    Ocr,
    PdfUA,
    ProducerControl,
};

// Built on first use, once for the process; may be called from any thread.
[[nodiscard]] const CSchemaDescriptionPool& GetSchemaSet(SchemaSet set);

} // namespace XMP
