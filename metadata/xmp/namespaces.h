// The URIs of the namespaces that XMP schemas and value types live in. Each constant bears the prefix that
// packets usually give it, so that GetProperty(Ns::dc, "title") reads like dc:title.
#pragma once

#include "base/product.h"

#include <string_view>

namespace XMP::Ns {

using Uri = std::string_view;

// Schemas of ISO 16684-1 and -2.
inline constexpr Uri dc = "http://purl.org/dc/elements/1.1/";
inline constexpr Uri xmp = "http://ns.adobe.com/xap/1.0/";
inline constexpr Uri xmpRights = "http://ns.adobe.com/xap/1.0/rights/";
inline constexpr Uri xmpMM = "http://ns.adobe.com/xap/1.0/mm/";
inline constexpr Uri xmpBJ = "http://ns.adobe.com/xap/1.0/bj/";
inline constexpr Uri xmpTPg = "http://ns.adobe.com/xap/1.0/t/pg/";
inline constexpr Uri xmpDM = "http://ns.adobe.com/xmp/1.0/DynamicMedia/";
inline constexpr Uri xmpidq = "http://ns.adobe.com/xmp/Identifier/qual/1.0/";
inline constexpr Uri pdf = "http://ns.adobe.com/pdf/1.3/";
inline constexpr Uri photoshop = "http://ns.adobe.com/photoshop/1.0/";
inline constexpr Uri crs = "http://ns.adobe.com/camera-raw-settings/1.0/";
inline constexpr Uri exif = "http://ns.adobe.com/exif/1.0/";
inline constexpr Uri tiff = "http://ns.adobe.com/tiff/1.0/";
inline constexpr Uri aux = "http://ns.adobe.com/exif/1.0/aux/";

// Their value types.
inline constexpr Uri stDim = "http://ns.adobe.com/xap/1.0/sType/Dimensions#";
inline constexpr Uri stFnt = "http://ns.adobe.com/xap/1.0/sType/Font#";
inline constexpr Uri stEvt = "http://ns.adobe.com/xap/1.0/sType/ResourceEvent#";
inline constexpr Uri stRef = "http://ns.adobe.com/xap/1.0/sType/ResourceRef#";
inline constexpr Uri stVer = "http://ns.adobe.com/xap/1.0/sType/Version#";
inline constexpr Uri stJob = "http://ns.adobe.com/xap/1.0/sType/Job#";
inline constexpr Uri xmpG = "http://ns.adobe.com/xap/1.0/g/";
inline constexpr Uri xmpGImg = "http://ns.adobe.com/xap/1.0/g/img/";

// Identification of PDF/A (ISO 19005) and PDF/UA (ISO 14289), and the vocabulary in which a PDF/A file
// describes schemas of its own.
inline constexpr Uri pdfaid = "http://www.aiim.org/pdfa/ns/id/";
inline constexpr Uri pdfuaid = "http://www.aiim.org/pdfua/ns/id/";
inline constexpr Uri pdfaExtension = "http://www.aiim.org/pdfa/ns/extension/";
inline constexpr Uri pdfaSchema = "http://www.aiim.org/pdfa/ns/schema#";
inline constexpr Uri pdfaProperty = "http://www.aiim.org/pdfa/ns/property#";
inline constexpr Uri pdfaType = "http://www.aiim.org/pdfa/ns/type#";
inline constexpr Uri pdfaField = "http://www.aiim.org/pdfa/ns/field#";

// Declarations of conformity with further specifications.
inline constexpr Uri pdfd = "http://pdfa.org/declarations/";

// Electronic invoices: the release candidate and version 1.0.
inline constexpr Uri zfCandidate = "urn:ferd:pdfa:invoice:rc#";
inline constexpr Uri zf = "urn:ferd:pdfa:CrossIndustryDocument:invoice:1p0#";

// The maker's own: recognised barcodes and their positions, control data for producers, and qualifiers that
// refine a schema description beyond the standard's vocabulary.
inline constexpr Uri ocr = KALVEX_WEB_ADDRESS "/xmp/ns/ocr/1#";
inline constexpr Uri bc = KALVEX_WEB_ADDRESS "/xmp/ns/ocr/barcode/1#";
inline constexpr Uri stPos = KALVEX_WEB_ADDRESS "/xmp/ns/position#";
inline constexpr Uri prn = KALVEX_WEB_ADDRESS "/xmp/ns/prn/1#";
inline constexpr Uri cd = KALVEX_WEB_ADDRESS "/xmp/ns/prn/control/1#";
inline constexpr Uri schemaQualifier = KALVEX_WEB_ADDRESS "/ns/pdfa/schema/custom#";

} // namespace XMP::Ns
