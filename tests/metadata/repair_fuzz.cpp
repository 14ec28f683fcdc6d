// Whatever metadata hold, repair brings them into a form in which it finds nothing more to do.
#include "base/streams/memory.h"
#include "metadata/xmp/extensionschemas.h"
#include "metadata/xmp/packet.h"
#include "metadata/xmp/repair.h"
#include "metadata/xmp/schemasets.h"
#include "metadata/xmp/validator.h"

#include <cstdlib>

// Schemas that the metadata bring along are laid over the PDF/A-2 set, as they decide what repair
// knows.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    const auto read = XMP::ReadPacket(new BSE::CMemoryStream({data, size}), nullptr);
    if (!read.meta) return 0;
    const XMP::CSchemaDescriptionPool& known = XMP::GetSchemaSet(XMP::SchemaSet::PdfA2);
    XMP::CSchemaDescriptionPool schemas(&known);
    XMP::ReadExtensionSchemas(*read.meta, schemas);
    // Both ways of treating unknown properties must settle after one run, so the second result is
    // compared as written text.
    for (const XMP::Unknown unknown : {XMP::Unknown::Keep, XMP::Unknown::Remove}) {
        const auto first = XMP::Repair(*read.meta, schemas, unknown);
        const auto second = XMP::Repair(*first, schemas, unknown);
        if (XMP::WritePacket(*first) != XMP::WritePacket(*second)) std::abort();
        // The verdict doesn't matter here; validation just has to get through whatever repair has
        // left.
        XMP::Validate(*first, known);
    }
    return 0;
}
