/*
 * Holds the built-in schemas as constant rows: kTable gives each schema's namespace, prefix and
 * sets and points to its types and properties, and a structure type points to its fields. MakeSet
 * in schemasets.cpp walks kSchemas and copies a row when its mask meets the wanted set, so a row
 * has to pass at each level: schema first, then type or property, then field. Type texts are
 * parsed only there. The names in them are looked up in the whole pool and those below it, not
 * just in the schema that uses them.
 */
#include "metadata/xmp/schematables.h"

namespace XMP::Tables {
namespace {

using enum Category;
using enum Requirement;

// In makes a mask of sets, which rows combine with | and MakeSet tests with &. The PDF/A pools lie
// on an XMP pool, so a row for kOlder is found from PdfA1 too, without naming it.
constexpr Sets kOlder = In(SchemaSet::Xmp2004);
// Xmp2005 lies below both PdfA2 and PdfA3, so a row marked with this alone is found from those two
// and from Xmp2005 itself, but not from PdfA1, which rests on Xmp2004.
constexpr Sets kNewer = In(SchemaSet::Xmp2005);
// Rows for the same name may stand side by side with this mask and kPdfA23: a pool is made for one
// set and takes only one of them.
constexpr Sets kPdfA1 = In(SchemaSet::PdfA1);
// Two sets in one mask: such a row is copied into the PdfA2 pool and again into the PdfA3 pool, as
// the two are built separately.
constexpr Sets kPdfA23 = In(SchemaSet::PdfA2, SchemaSet::PdfA3);

// One entry a line.
// clang-format off

// Dublin Core Schema
constexpr Property kDublinCoreProperties[] = {
    {"contributor", "bag ProperName", External},
    {"publisher", "bag ProperName", Internal},
    {"coverage", "Text", External},
    {"identifier", "Text", External},
    {"source", "Text", External},
    {"creator", "seq ProperName", External},
    {"date", "seq Date", External},
    {"description", "lang alt", External},
    {"rights", "lang alt", External},
    {"title", "lang alt", External},
    {"format", "MIMEType", Internal},
    {"language", "bag Locale", Internal},
    {"relation", "bag Text", External},
    {"subject", "bag Text", External},
    {"type", "bag open choice of Text", External},
};

// XMP Basic Schema
constexpr Field kColorantFields[] = {
    {"swatchName", "Text"},
    {"mode", "closed choice of Text"},
    {"type", "closed choice of Text"},
    {"cyan", "Real"},
    {"magenta", "Real"},
    {"yellow", "Real"},
    {"black", "Real"},
    {"red", "Integer"},
    {"green", "Integer"},
    {"blue", "Integer"},
    {"L", "Real"},
    {"A", "Integer"},
    {"B", "Integer"},
};
// Used beyond XMP Basic, by MaxPageSize, videoFrameSize and the size of a barcode. They reach it
// through the name Dimensions, so a change to these fields changes what all of them may hold.
constexpr Field kDimensionsFields[] = {
    {"w", "Real"},
    {"h", "Real"},
    {"unit", "open choice of Text"},
};
// Reached through Fonts in the paged-text schema. The type and that property are both marked
// kNewer and must stay so together: with the property alone in the older set, its reference would
// lead nowhere.
constexpr Field kFontFields[] = {
    {"fontName", "Text"},
    {"fontFamily", "Text"},
    {"fontFace", "Text"},
    {"fontType", "open choice of Text"},
    {"versionString", "Text"},
    {"composite", "Boolean"},
    {"fontFileName", "Text"},
    {"childFontFiles", "seq Text"},
};
// The image is plain Text: its type tells nothing about how the picture is written in it.
constexpr Field kThumbnailFields[] = {
    {"height", "Integer"},
    {"width", "Integer"},
    {"format", "closed choice of Text"},
    {"image", "Text"},
};
// The first eleven rows have a name only. MakeType finds each in kBuiltinTypeNames and makes a
// type whose values can be checked; under a slightly different spelling it would become a simple
// type, and references to the proper name would find nothing. Other schemas use these names, and
// so does lang alt with its Text items, so they have to stay in a schema that both XMP sets
// include.
constexpr Type kXmpBasicTypes[] = {
    {"Boolean"},
    {"Date"},
    {"Integer"},
    {"Locale"},
    {"Real"},
    {"MIMEType"},
    {"ProperName"},
    {"Text"},
    {"URI"},
    {"URL"},
    {"XPath"},
    {"Colorant", Ns::xmpG, "xapG", kColorantFields, kNewer},
    {"Dimensions", Ns::stDim, "stDim", kDimensionsFields},
    {"Font", Ns::stFnt, "stFnt", kFontFields, kNewer},
    {"Thumbnail", Ns::xmpGImg, "xapGImg", kThumbnailFields},
};
// The fourth value is the property's successor and the fifth its sets, so a row with sets but no
// successor, such as Label, needs the empty braces between them. Author, Description and Title
// each point to a Dublin Core property, and the types differ: Title is "alt Text" here but "lang
// alt" there, Author is one ProperName here but a seq of them there. Moving a value to its
// successor therefore takes more than a new name.
constexpr Property kXmpBasicProperties[] = {
    {"Advisory", "bag XPath", External},
    {"BaseURL", "URL", Internal},
    {"CreateDate", "Date", External},
    {"MetadataDate", "Date", Internal},
    {"ModifyDate", "Date", Internal},
    {"CreatorTool", "AgentName", Internal},
    {"Identifier", "bag Text", External},
    {"Label", "Text", External, {}, kNewer},
    {"Nickname", "Text", External},
    {"Rating", "closed choice of Integer", External, {}, kNewer},
    {"Thumbnails", "alt Thumbnail", Internal},
    {"Author", "ProperName", External, {Ns::dc, "creator"}},
    {"Description", "alt Text", External, {Ns::dc, "description"}},
    {"Title", "alt Text", External, {Ns::dc, "title"}},
};

// XMP Rights Management Schema
constexpr Property kRightsProperties[] = {
    {"Certificate", "URL", External},
    {"WebStatement", "URL", External},
    {"Marked", "Boolean", External},
    {"Owner", "bag ProperName", External},
    {"UsageTerms", "lang alt", External},
    {"Copyright", "lang alt", External, {Ns::dc, "rights"}},
};

// XMP Media Management Schema
constexpr Field kResourceEventFields[] = {
    {"action", "open choice of Text"},
    {"instanceID", "Text"},
    {"parameters", "Text"},
    {"softwareAgent", "AgentName"},
    {"when", "Date"},
};
// One structure serves DerivedFrom, ManagedFrom and RenditionOf. AgentName and RenditionClass are
// declared further down, which does no harm: a type text is only a name until a finished pool is
// asked to resolve it.
constexpr Field kResourceRefFields[] = {
    {"instanceID", "Text"},
    {"documentID", "Text"},
    {"versionID", "Text"},
    {"renditionClass", "RenditionClass"},
    {"renditionParams", "Text"},
    {"manager", "AgentName"},
    {"managerVariant", "Text"},
    {"manageTo", "URI"},
    {"manageUI", "URI"},
};
// A structure within a structure: event refers to ResourceEvent by name, so its fields are found
// by a second lookup and aren't repeated here.
constexpr Field kVersionFields[] = {
    {"comments", "Text"},
    {"event", "ResourceEvent"},
    {"modifyDate", "Date"},
    {"modifier", "ProperName"},
    {"version", "Text"},
};
// AgentName and RenditionClass have no fields and no place in kBuiltinTypeNames, so they become
// simple types, texts of which nothing more is known. CreatorTool in XMP Basic, Producer in the
// PDF schema and Software in the TIFF one use AgentName too and depend on this row.
constexpr Type kMediaManagementTypes[] = {
    {"AgentName"},
    {"RenditionClass"},
    {"ResourceEvent", Ns::stEvt, "stEvt", kResourceEventFields},
    {"ResourceRef", Ns::stRef, "stRef", kResourceRefFields},
    {"Version", Ns::stVer, "stVer", kVersionFields},
};
// RenditionClass names a property and also its type; a schema keeps the two in separate maps, so
// they don't clash. InstanceID is marked kNewer, hence absent from Xmp2004; PdfA1, which lies on
// that set, gets it from kInstanceProperties.
constexpr Property kMediaManagementProperties[] = {
    {"DerivedFrom", "ResourceRef", Internal},
    {"ManagedFrom", "ResourceRef", Internal},
    {"RenditionOf", "ResourceRef", Internal},
    {"DocumentID", "Text", Internal},
    {"InstanceID", "Text", Internal, {}, kNewer},
    {"ManagerVariant", "Text", Internal},
    {"RenditionParams", "Text", Internal},
    {"VersionID", "Text", Internal},
    {"History", "seq ResourceEvent", Internal},
    {"Manager", "AgentName", Internal},
    {"ManageTo", "URI", Internal},
    {"ManageUI", "URI", Internal},
    {"RenditionClass", "RenditionClass", Internal},
    {"Versions", "seq Version", Internal},
    {"LastURL", "URL", Internal},
    {"SaveID", "Integer", Internal},
};

// XMP Basic Job Ticket Schema
constexpr Field kJobFields[] = {
    {"name", "Text"},
    {"id", "Text"},
    {"url", "URL"},
};
// A structure's fields have a namespace of their own: those of a Job are in stJob, while the
// JobRef property that holds the jobs is in xmpBJ.
constexpr Type kJobTicketTypes[] = {
    {"Job", Ns::stJob, "stJob", kJobFields},
};
// The text parses to a bag whose item type is a reference to Job; only the row in kJobTicketTypes
// makes a structure of it.
constexpr Property kJobTicketProperties[] = {
    {"JobRef", "bag Job", External},
};

// XMP Paged-Text Schema
constexpr Property kPagedTextProperties[] = {
    {"MaxPageSize", "Dimensions", Internal},
    {"NPages", "Integer", Internal},
    {"Fonts", "bag Font", Internal, {}, kNewer},
    {"Colorants", "seq Colorant", Internal, {}, kNewer},
    {"PlateNames", "seq Text", Internal, {}, kNewer},
};

// XMP Dynamic Media Schema
constexpr Field kBeatSpliceStretchFields[] = {
    {"useFileBeatsMarker", "Boolean"},
    {"riseInDecibel", "Real"},
    {"riseInTimeDuration", "Time"},
};
// A Time is itself a structure with a value and a scale, see kTimeFields, so startTime and
// duration aren't plain numbers.
constexpr Field kMarkerFields[] = {
    {"startTime", "Time"},
    {"duration", "Time"},
    {"comment", "Text"},
    {"name", "Text"},
    {"location", "URI"},
    {"target", "Text"},
    {"type", "closed choice of Text"},
};
constexpr Field kMediaFields[] = {
    {"path", "URI"},
    {"track", "Text"},
    {"startTime", "Time"},
    {"duration", "Time"},
    {"managed", "Boolean"},
    {"webStatement", "URI"},
};
constexpr Field kProjectLinkFields[] = {
    {"type", "closed choice of Text"},
    {"path", "URI"},
};
// The single field is what keeps this a structure: MakeType turns a row without fields into a
// simple type.
constexpr Field kResampleStretchFields[] = {
    {"quality", "closed choice of Text"},
};
// The scale is resolved in steps: from the open choice to the name Rational, and from there to the
// simple type that the EXIF schema declares. EXIF must therefore be in the set that has this
// schema, or below it.
constexpr Field kTimeFields[] = {
    {"value", "Integer"},
    {"scale", "open choice of Rational"},
};
// Nothing in these types ties timeValue to timeFormat: the first is Text, the second a choice that
// resolves to Text.
constexpr Field kTimecodeFields[] = {
    {"timeValue", "Text"},
    {"timeFormat", "closed choice of Text"},
};
constexpr Field kTimeScaleStretchFields[] = {
    {"quality", "closed choice of Text"},
    {"frameSize", "Real"},
    {"frameOverlappingPercentage", "Real"},
};
// These structures use the namespace of the schema itself, so a field and a property can have the
// same full name: duration is a property, and a field of Marker and of Media. They stay apart
// because each structure has its own map of fields. Type names are matched by exact spelling, so
// timeScaleStretch has to begin with a small letter wherever it is used.
constexpr Type kDynamicMediaTypes[] = {
    {"beatSpliceStretch", Ns::xmpDM, "xmpDM", kBeatSpliceStretchFields},
    {"Marker", Ns::xmpDM, "xmpDM", kMarkerFields},
    {"Media", Ns::xmpDM, "xmpDM", kMediaFields},
    {"ProjectLink", Ns::xmpDM, "xmpDM", kProjectLinkFields},
    {"resampleStretch", Ns::xmpDM, "xmpDM", kResampleStretchFields},
    {"Time", Ns::xmpDM, "xmpDM", kTimeFields},
    {"Timecode", Ns::xmpDM, "xmpDM", kTimecodeFields},
    {"timeScaleStretch", Ns::xmpDM, "xmpDM", kTimeScaleStretchFields},
};
// Several types come from other schemas: Dimensions and Colorant from XMP Basic, Rational from
// EXIF. Colorant is marked kNewer, and so is this whole schema in kTable, which is why the name is
// known wherever videoAlphaPremultipleColor is. Because the schema's mask already keeps the older
// set out, the rows needn't repeat it.
constexpr Property kDynamicMediaProperties[] = {
    {"projectRef", "ProjectLink", Internal},
    {"videoFrameRate", "open choice of Text", Internal},
    {"videoFrameSize", "Dimensions", Internal},
    {"videoPixelAspectRatio", "Rational", Internal},
    {"fileDataRate", "Rational", Internal},
    {"videoPixelDepth", "closed choice of Text", Internal},
    {"videoColorSpace", "closed choice of Text", Internal},
    {"videoAlphaMode", "closed choice of Text", External},
    {"videoFieldOrder", "closed choice of Text", Internal},
    {"pullDown", "closed choice of Text", Internal},
    {"audioSampleType", "closed choice of Text", Internal},
    {"audioChannelType", "closed choice of Text", Internal},
    {"key", "closed choice of Text", Internal},
    {"stretchMode", "closed choice of Text", Internal},
    {"timeSignature", "closed choice of Text", Internal},
    {"scaleType", "closed choice of Text", Internal},
    {"videoAlphaPremultipleColor", "Colorant", External},
    {"videoAlphaUnityIsTransparent", "Boolean", Internal},
    {"loop", "Boolean", Internal},
    {"videoCompressor", "Text", Internal},
    {"audioCompressor", "Text", Internal},
    {"speakerPlacement", "Text", External},
    {"tapeName", "Text", External},
    {"altTapeName", "Text", External},
    {"scene", "Text", External},
    {"shotName", "Text", External},
    {"shotLocation", "Text", External},
    {"logComment", "Text", External},
    {"artist", "Text", External},
    {"album", "Text", External},
    {"genre", "Text", External},
    {"copyright", "Text", External},
    {"composer", "Text", External},
    {"engineer", "Text", External},
    {"instrument", "Text", External},
    {"audioSampleRate", "Integer", Internal},
    {"trackNumber", "Integer", External},
    {"startTimecode", "Timecode", Internal},
    {"altTimecode", "Timecode", External},
    {"duration", "Time", Internal},
    {"introTime", "Time", Internal},
    {"outCue", "Time", Internal},
    {"relativeTimestamp", "Time", Internal},
    {"shotDate", "Date", External},
    {"videoModDate", "Date", Internal},
    {"audioModDate", "Date", Internal},
    {"metadataModDate", "Date", Internal},
    {"releaseDate", "Date", External},
    {"markers", "seq Marker", Internal},
    {"contributedMedia", "bag Media", Internal},
    {"absPeakAudioFilePath", "URI", Internal},
    {"relativePeakAudioFilePath", "URI", Internal},
    {"tempo", "Real", Internal},
    {"numberOfBeats", "Real", Internal},
    {"timeScaleParams", "timeScaleStretch", Internal},
    {"resampleParams", "resampleStretch", Internal},
    {"beatSpliceParams", "beatSpliceStretch", Internal},
};

// Adobe PDF Schema
constexpr Property kPdfProperties[] = {
    {"Keywords", "Text", External},
    {"PDFVersion", "Text", Internal},
    {"Subject", "Text", External, {Ns::dc, "description"}},
    {"Title", "Text", External, {Ns::dc, "title"}},
    {"Producer", "AgentName", Internal},
    {"Creator", "AgentName", Internal, {Ns::xmp, "CreatorTool"}},
    {"Author", "ProperName", External, {Ns::dc, "creator"}},
    {"BaseURL", "URL", Internal, {Ns::xmp, "BaseURL"}},
    {"CreationDate", "Date", External, {Ns::xmp, "CreateDate"}},
    {"ModDate", "Date", Internal, {Ns::xmp, "ModifyDate"}},
};

// Photoshop Schema
constexpr Property kPhotoshopProperties[] = {
    {"AuthorsPosition", "Text", External},
    {"Category", "Text", External},
    {"City", "Text", External},
    {"Country", "Text", External},
    {"Credit", "Text", External},
    {"Headline", "Text", External},
    {"Instructions", "Text", External},
    {"Source", "Text", External},
    {"State", "Text", External},
    {"TransmissionReference", "Text", External},
    {"Title", "Text", External, {Ns::dc, "title"}},
    {"CaptionWriter", "ProperName", External},
    {"Author", "ProperName", External, {Ns::dc, "creator"}},
    {"DateCreated", "Date", External},
    {"SupplementalCategories", "bag Text", External, {}, kNewer},
    {"SupplementalCategories", "Text", External, {}, kOlder},
    {"Urgency", "Integer", External},
    {"Copyright", "lang alt", External, {Ns::dc, "rights"}},
};

// Camera Raw Schema
constexpr Type kCameraRawTypes[] = {
    {"Point"},
};
// Point is a simple type, so ToneCurve is a list of texts, not of structures with coordinates.
// CropUnits has to be an Integer, but as lists of choices aren't kept, 12 would do as well as 1.
// WhiteBalance is a choice of Text here and of Integer in EXIF; the namespaces keep the two
// properties apart.
constexpr Property kCameraRawProperties[] = {
    {"AutoBrightness", "Boolean", External},
    {"AutoContrast", "Boolean", External},
    {"AutoExposure", "Boolean", External},
    {"AutoShadows", "Boolean", External},
    {"HasCrop", "Boolean", External},
    {"HasSettings", "Boolean", External},
    {"BlueHue", "Integer", External},
    {"BlueSaturation", "Integer", External},
    {"Brightness", "Integer", External},
    {"ChromaticAberrationB", "Integer", External},
    {"ChromaticAberrationR", "Integer", External},
    {"ColorNoiseReduction", "Integer", External},
    {"Contrast", "Integer", External},
    {"GreenHue", "Integer", External},
    {"GreenSaturation", "Integer", External},
    {"LuminanceSmoothing", "Integer", External},
    {"RedHue", "Integer", External},
    {"RedSaturation", "Integer", External},
    {"Saturation", "Integer", External},
    {"Shadows", "Integer", External},
    {"ShadowTint", "Integer", External},
    {"Sharpness", "Integer", External},
    {"Temperature", "Integer", External},
    {"Tint", "Integer", External},
    {"VignetteAmount", "Integer", External},
    {"VignetteMidpoint", "Integer", External},
    {"CameraProfile", "Text", External},
    {"RawFileName", "Text", Internal},
    {"Version", "Text", Internal},
    {"CropTop", "Real", External},
    {"CropLeft", "Real", External},
    {"CropBottom", "Real", External},
    {"CropRight", "Real", External},
    {"CropAngle", "Real", External},
    {"CropWidth", "Real", External},
    {"CropHeight", "Real", External},
    {"Exposure", "Real", External},
    {"CropUnits", "closed choice of Integer", External},
    {"ToneCurve", "seq Point", External},
    {"ToneCurveName", "open choice of Text", Internal},
    {"WhiteBalance", "closed choice of Text", External},
};

// EXIF Schema for EXIF-specific Properties
constexpr Field kFlashFields[] = {
    {"Fired", "Boolean"},
    {"Return", "closed choice of Integer"},
    {"Mode", "closed choice of Integer"},
    {"Function", "Boolean"},
    {"RedEyeMode", "Boolean"},
};
// Shared by OECF and SpatialFrequencyResponse. The types don't tie the fields together: with
// Columns 2 and Rows 3, nothing here demands six Values.
constexpr Field kOecfFields[] = {
    {"Columns", "Integer"},
    {"Rows", "Integer"},
    {"Names", "seq Text"},
    {"Values", "seq Rational"},
};
// Close to kOecfFields, but without Names and with Integer in place of Rational, so the two
// structures can't share one array.
constexpr Field kCFAPatternFields[] = {
    {"Columns", "Integer"},
    {"Rows", "Integer"},
    {"Values", "seq Integer"},
};
constexpr Field kDeviceSettingsFields[] = {
    {"Columns", "Integer"},
    {"Rows", "Integer"},
    {"Settings", "seq Text"},
};
// Rational and GPSCoordinate become simple types, so as far as the type goes "1/3" is a text like
// any other. The slash in OECF/SFR belongs to the name: the text begins with no known word, so
// ParseValueType makes a reference to a type of that name, which must be spelt the same here.
// Dynamic Media uses Rational as well.
constexpr Type kExifTypes[] = {
    {"Rational"},
    {"GPSCoordinate"},
    {"Flash", Ns::exif, "exif", kFlashFields},
    {"OECF/SFR", Ns::exif, "exif", kOecfFields},
    {"CFAPattern", Ns::exif, "exif", kCFAPatternFields},
    {"DeviceSettings", Ns::exif, "exif", kDeviceSettingsFields},
};
// ComponentsConfiguration is a choice around an array: Resolve follows the choice and stops at the
// seq, so a list of Integers is expected, not a single one. In dc:type, "bag open choice of Text",
// it is the other way round: the array is outside and each item is a choice. MakerNote is marked
// kOlder, so Xmp2004 and PdfA1 above it know the property, while the sets on Xmp2005 don't. Flash
// and CFAPattern are names of properties and of types alike.
constexpr Property kExifProperties[] = {
    {"ExifVersion", "closed choice of Text", Internal},
    {"FlashpixVersion", "closed choice of Text", Internal},
    {"GPSStatus", "closed choice of Text", Internal},
    {"GPSSpeedRef", "closed choice of Text", Internal},
    {"GPSTrackRef", "closed choice of Text", Internal},
    {"GPSImgDirectionRef", "closed choice of Text", Internal},
    {"GPSDestBearingRef", "closed choice of Text", Internal},
    {"GPSDestDistanceRef", "closed choice of Text", Internal},
    {"ColorSpace", "closed choice of Integer", Internal},
    {"ExposureProgram", "closed choice of Integer", Internal},
    {"MeteringMode", "closed choice of Integer", Internal},
    {"LightSource", "closed choice of Integer", Internal},
    {"FocalPlaneResolutionUnit", "closed choice of Integer", Internal},
    {"SensingMethod", "closed choice of Integer", Internal},
    {"FileSource", "closed choice of Integer", Internal},
    {"SceneType", "closed choice of Integer", Internal},
    {"CustomRendered", "closed choice of Integer", Internal},
    {"ExposureMode", "closed choice of Integer", Internal},
    {"WhiteBalance", "closed choice of Integer", Internal},
    {"SceneCaptureType", "closed choice of Integer", Internal},
    {"GainControl", "closed choice of Integer", Internal},
    {"Contrast", "closed choice of Integer", Internal},
    {"Saturation", "closed choice of Integer", Internal},
    {"Sharpness", "closed choice of Integer", Internal},
    {"SubjectDistanceRange", "closed choice of Integer", Internal},
    {"GPSAltitudeRef", "closed choice of Integer", Internal},
    {"GPSMeasureMode", "closed choice of Integer", Internal},
    {"GPSDifferential", "closed choice of Integer", Internal},
    {"ComponentsConfiguration", "closed choice of seq Integer", Internal},
    {"CompressedBitsPerPixel", "Rational", Internal},
    {"ExposureTime", "Rational", Internal},
    {"FNumber", "Rational", Internal},
    {"ShutterSpeedValue", "Rational", Internal},
    {"ApertureValue", "Rational", Internal},
    {"BrightnessValue", "Rational", Internal},
    {"ExposureBiasValue", "Rational", Internal},
    {"MaxApertureValue", "Rational", Internal},
    {"SubjectDistance", "Rational", Internal},
    {"FocalLength", "Rational", Internal},
    {"FlashEnergy", "Rational", Internal},
    {"FocalPlaneXResolution", "Rational", Internal},
    {"FocalPlaneYResolution", "Rational", Internal},
    {"ExposureIndex", "Rational", Internal},
    {"DigitalZoomRatio", "Rational", Internal},
    {"GPSAltitude", "Rational", Internal},
    {"GPSDOP", "Rational", Internal},
    {"GPSSpeed", "Rational", Internal},
    {"GPSTrack", "Rational", Internal},
    {"GPSImgDirection", "Rational", Internal},
    {"GPSDestBearing", "Rational", Internal},
    {"GPSDestDistance", "Rational", Internal},
    {"PixelXDimension", "Integer", Internal},
    {"PixelYDimension", "Integer", Internal},
    {"MakerNote", "Text", Internal, {}, kOlder},
    {"FocalLengthIn35mmFilm", "Integer", Internal},
    {"UserComment", "lang alt", Internal},
    {"RelatedSoundFile", "Text", Internal},
    {"SpectralSensitivity", "Text", Internal},
    {"ImageUniqueID", "Text", Internal},
    {"GPSVersionID", "Text", Internal},
    {"GPSSatellites", "Text", Internal},
    {"GPSMapDatum", "Text", Internal},
    {"GPSProcessingMethod", "Text", Internal},
    {"GPSAreaInformation", "Text", Internal},
    {"DateTimeOriginal", "Date", Internal},
    {"DateTimeDigitized", "Date", Internal},
    {"GPSTimeStamp", "Date", Internal},
    {"ISOSpeedRatings", "seq Integer", Internal},
    {"SubjectArea", "seq Integer", Internal},
    {"SubjectLocation", "seq Integer", Internal},
    {"OECF", "OECF/SFR", Internal},
    {"SpatialFrequencyResponse", "OECF/SFR", Internal},
    {"Flash", "Flash", Internal},
    {"CFAPattern", "CFAPattern", Internal},
    {"DeviceSettingDescription", "DeviceSettings", Internal},
    {"GPSLatitude", "GPSCoordinate", Internal},
    {"GPSLongitude", "GPSCoordinate", Internal},
    {"GPSDestLatitude", "GPSCoordinate", Internal},
    {"GPSDestLongitude", "GPSCoordinate", Internal},
};

// EXIF Schema for TIFF Properties
constexpr Property kTiffProperties[] = {
    {"ImageWidth", "Integer", Internal},
    {"ImageLength", "Integer", Internal},
    {"SamplesPerPixel", "Integer", Internal},
    {"BitsPerSample", "seq Integer", Internal},
    {"TransferFunction", "seq Integer", Internal},
    {"Compression", "closed choice of Integer", Internal},
    {"PhotometricInterpretation", "closed choice of Integer", Internal},
    {"Orientation", "closed choice of Integer", Internal},
    {"PlanarConfiguration", "closed choice of Integer", Internal},
    {"YCbCrPositioning", "closed choice of Integer", Internal},
    {"ResolutionUnit", "closed choice of Integer", Internal},
    {"YCbCrSubSampling", "closed choice of seq Integer", Internal},
    {"XResolution", "Rational", Internal},
    {"YResolution", "Rational", Internal},
    {"WhitePoint", "seq Rational", Internal},
    {"PrimaryChromaticities", "seq Rational", Internal},
    {"YCbCrCoefficients", "seq Rational", Internal},
    {"ReferenceBlackWhite", "seq Rational", Internal},
    {"Make", "ProperName", Internal},
    {"Model", "ProperName", Internal},
    {"Artist", "ProperName", External, {Ns::dc, "creator", false}},
    {"DateTime", "Date", Internal, {Ns::xmp, "ModifyDate", false}},
    {"ImageDescription", "lang alt", External, {Ns::dc, "description", false}},
    {"Copyright", "lang alt", External, {Ns::dc, "rights", false}},
    {"Software", "AgentName", Internal, {Ns::xmp, "CreatorTool", false}},
};

// EXIF Schema for Additional EXIF Properties
constexpr Property kExifAuxiliaryProperties[] = {
    {"Lens", "Text", Internal},
    {"SerialNumber", "Text", Internal},
};

// PDF/A Identification Schema
constexpr Property kPdfaIdentificationProperties[] = {
    {"part", "open choice of Integer", Internal},
    {"amd", "open choice of Text", Internal},
    {"corr", "open choice of Text", Internal, {}, kPdfA23},
    {"conformance", "closed choice of Text", Internal},
};

// PDF/A Extension Schema Container Schema
constexpr Field kSchemaFields[] = {
    {"schema", "Text", Optional, kPdfA1},
    {"schema", "Text", Required, kPdfA23},
    {"namespaceURI", "URI", Required},
    {"prefix", "Text", Required},
    {"property", "seq Property", Required},
    {"valueType", "seq ValueType", RequiredIfStrict},
};
// The valueType of a described property is a type text such as "bag ProperName". Its own type
// resolves to Text, so this table accepts any wording; whether the text leads to a known type
// shows only when it is parsed and resolved.
constexpr Field kPropertyFields[] = {
    {"name", "Text", Required},
    {"valueType", "open choice of Text", Required},
    {"category", "closed choice of Text", Required},
    {"description", "Text", Required},
};
// The field row stands twice because PDF/A-1 lets it be missing and the later parts don't. With
// PdfA1 the first row passes the mask and field stays out of requiredFields; with PdfA2 or PdfA3
// the second passes and it is listed there. Were the masks to overlap, one structure would get
// both.
constexpr Field kValueTypeFields[] = {
    {"description", "Text", Required},
    {"field", "seq Field", Optional, kPdfA1},
    {"field", "seq Field", Required, kPdfA23},
    {"namespaceURI", "URI", Required},
    {"prefix", "Text", Required},
    {"type", "Text", Required},
};
// The end of the nesting: a Schema holds ValueType items, these hold Field items, and a Field has
// nothing but texts.
constexpr Field kFieldFields[] = {
    {"description", "Text", Required},
    {"name", "Text", Required},
    {"valueType", "open choice of Text", Required},
};
// Type names are common to the whole chain, so on top of a PDF/A pool Schema, Property, ValueType
// and Field are taken, and a document can't define them anew. Their prefixes are compulsory:
// kTable passes true for the schema, and MakeType hands it on to each of its structures.
constexpr Type kPdfaExtensionTypes[] = {
    {"Schema", Ns::pdfaSchema, "pdfaSchema", kSchemaFields},
    {"Property", Ns::pdfaProperty, "pdfaProperty", kPropertyFields},
    {"ValueType", Ns::pdfaType, "pdfaType", kValueTypeFields},
    {"Field", Ns::pdfaField, "pdfaField", kFieldFields},
};
// The one way into the four structures: a bag of Schema, each with a seq of Property and a seq of
// ValueType, and each ValueType with a seq of Field.
constexpr Property kPdfaExtensionProperties[] = {
    {"schemas", "bag Schema", Internal},
};

// PDF/A-1 takes one property more from the newer specification.
constexpr Property kInstanceProperties[] = {
    {"InstanceID", "Text", Internal},
};

// PDF/UA Identification Schema
constexpr Property kPdfuaIdentificationProperties[] = {
    {"part", "open choice of Integer", Internal, {}, kAll, "Required PDF/UA version identifier"},
    {"amd", "open choice of Text", Internal, {}, kAll, "Optional PDF/UA amendment identifier"},
    {"corr", "open choice of Text", Internal, {}, kAll, "Optional PDF/UA corrigenda identifier"},
};

// ZUGFeRD PDFA Extension Schema
constexpr Property kZugferdCandidateProperties[] = {
    {"DocumentFileName", "Text", External, {}, kAll, "name of the embedded XML invoice file"},
    {"DocumentType", "Text", External, {}, kAll, "INVOICE"},
    {"Version", "Text", External, {}, kAll, "The actual version of the ZUGFeRD data"},
    {"ConformanceLevel", "Text", External, {}, kAll, "The conformance level of the ZUGFeRD data"},
};
// The names and types are those of kZugferdCandidateProperties; some descriptions differ and, in
// kTable, the namespace constant and the set. A new property for both has to be added twice. kAll
// is written out because the description comes after the sets and a positional value can't be
// skipped; the schema's own mask still confines the rows to one set.
constexpr Property kZugferdProperties[] = {
    {"DocumentFileName", "Text", External, {}, kAll, "name of the embedded xml invoice file"},
    {"DocumentType", "Text", External, {}, kAll, "INVOICE"},
    {"Version", "Text", External, {}, kAll, "The actual version of the ZUGFeRD XML schema"},
    {"ConformanceLevel", "Text", External, {}, kAll, "The conformance level of the embedded ZUGFeRD data"},
};

// Optical Character Recognition Schema
constexpr Field kBarcodeFields[] = {
    {"value", "Text", Optional, kAll, "The textual value of the barcode."},
    {"type", "open choice of Text", Optional, kAll,
     "The type of the barcode, possible values are:\n"
     "2of5, Aztec, Codabar, Code39, Code93, Code128, DataMatrix, EAN, Patch,\n"
     "PDF417, PostNet, QRCode, UCC128, UPC"},
    {"subtype", "open choice of Text", Optional, kAll,
     "List of subtypes per type:\n"
     "2of5: Interleaved, Industrial, IATA, Matrix\n"
     "EAN: 8, 13\n"
     "UPC: A, E"},
    {"page", "Integer", Optional, kAll, "The page containing the barcode."},
    {"position", "Position", Optional, kAll, "The position of the barcode on the page."},
    {"size", "Dimensions", Optional, kAll, "The size of the barcode."},
};
// In a field row the order is name, type, requirement, sets, description; a property row has a
// category and a successor where this has the requirement. Optional and kAll are written out to
// reach the description.
constexpr Field kPositionFields[] = {
    {"x", "Real", Optional, kAll, "Horizontal position"},
    {"y", "Real", Optional, kAll, "Vertical position"},
    {"unit", "open choice of Text", Optional, kAll, "Unit. For example: inch, mm, pixel, pica, point"},
};
// Barcode is a type here and a property below. Its size refers to Dimensions, which XMP Basic
// declares, so within the Ocr pool alone that stays a mere reference; Position is found in the
// second row.
constexpr Type kOcrTypes[] = {
    {"Barcode", Ns::bc, "bc", kBarcodeFields, kAll, "A structure describing a barcode on a page."},
    {"Position", Ns::stPos, "stPos", kPositionFields, kAll,
     "A structure containing the position for a drawn object."},
};
constexpr Property kOcrProperties[] = {
    {"Barcode", "bag Barcode", Internal, {}, kAll, "Recognized Barcode"},
};

// Producer Control Data Schema
constexpr Field kControlFields[] = {
    {"value", "Text", Optional, kAll, "Value of the control data pair"},
    {"key", "Text", Optional, kAll, "Key of the control data pair"},
};
// The fields are what make Control a structure. Without them MakeType would give a simple type,
// and each pair would be a single text.
constexpr Type kProducerControlTypes[] = {
    {"Control", Ns::cd, "cd", kControlFields, kAll, "A control data key value pair"},
};
// A bag has no order that counts, and its type doesn't keep two pairs from having the same key.
constexpr Property kProducerControlProperties[] = {
    {"Control", "bag Control", Internal, {}, kAll, "Control Data"},
};

// A namespace may have several rows as long as no set gets two of them, since AddSchema keeps the
// first and refuses the next. xmpMM has two: the one for PdfA1 goes into the upper pool, and
// GetSchema joins its InstanceID with what Xmp2004 below says. A mask names the pools that store a
// row, not all that find it: dc isn't marked for PdfA2, which reaches it through Xmp2005. The
// closing true makes the prefixes of the PDF/A schemas compulsory.
constexpr Schema kTable[] = {
    {Ns::dc, "dc", "Dublin Core Schema", kOlder | kNewer, {}, kDublinCoreProperties},
    {Ns::xmp, "xmp", "XMP Basic Schema", kOlder | kNewer, kXmpBasicTypes, kXmpBasicProperties},
    {Ns::xmpRights, "xmpRights", "XMP Rights Management Schema", kOlder | kNewer, {}, kRightsProperties},
    {Ns::xmpMM, "xmpMM", "XMP Media Management Schema",
     kOlder | kNewer, kMediaManagementTypes, kMediaManagementProperties},
    {Ns::xmpBJ, "xmpBJ", "XMP Basic Job Ticket Schema",
     kOlder | kNewer, kJobTicketTypes, kJobTicketProperties},
    {Ns::xmpTPg, "xmpTPg", "XMP Paged-Text Schema", kOlder | kNewer, {}, kPagedTextProperties},
    {Ns::xmpDM, "xmpDM", "XMP Dynamic Media Schema", kNewer, kDynamicMediaTypes, kDynamicMediaProperties},
    {Ns::pdf, "pdf", "Adobe PDF Schema", kOlder | kNewer, {}, kPdfProperties},
    {Ns::photoshop, "photoshop", "Photoshop Schema", kOlder | kNewer, {}, kPhotoshopProperties},
    {Ns::crs, "crs", "Camera Raw Schema", kNewer, kCameraRawTypes, kCameraRawProperties},
    {Ns::exif, "exif", "EXIF Schema for EXIF-specific Properties",
     kOlder | kNewer, kExifTypes, kExifProperties},
    {Ns::tiff, "tiff", "EXIF Schema for TIFF Properties", kOlder | kNewer, {}, kTiffProperties},
    {Ns::aux, "aux", "EXIF Schema for Additional EXIF Properties", kNewer, {}, kExifAuxiliaryProperties},
    {Ns::pdfaid, "pdfaid", "PDF/A Identification Schema",
     kPdfA1 | kPdfA23, {}, kPdfaIdentificationProperties, true},
    {Ns::pdfaExtension, "pdfaExtension", "PDF/A Extension Schema Container Schema",
     kPdfA1 | kPdfA23, kPdfaExtensionTypes, kPdfaExtensionProperties, true},
    {Ns::xmpMM, "xmpMM", "XMP Media Management Schema", kPdfA1, {}, kInstanceProperties},
    {Ns::zfCandidate, "zf", "ZUGFeRD PDFA Extension Schema",
     In(SchemaSet::ZugferdCandidate), {}, kZugferdCandidateProperties},
    {Ns::zf, "zf", "ZUGFeRD PDFA Extension Schema", In(SchemaSet::Zugferd), {}, kZugferdProperties},
    {Ns::ocr, "ocr", "Optical Character Recognition Schema", In(SchemaSet::Ocr), kOcrTypes, kOcrProperties},
    {Ns::pdfuaid, "pdfuaid", "PDF/UA Identification Schema",
     In(SchemaSet::PdfUA), {}, kPdfuaIdentificationProperties},
    {Ns::prn, "prn", "Producer Control Data Schema",
     In(SchemaSet::ProducerControl), kProducerControlTypes, kProducerControlProperties},
};

// clang-format on

} // namespace

// A view of kTable, not a copy; both last as long as the program, so the rows can point to one
// another freely. As constants they need no set-up at run time, so a pool may be built even while
// other static objects are still being initialized.
constexpr std::span<const Schema> kSchemas = kTable;

} // namespace XMP::Tables
