/*
 * Checks that metadata are copied, repaired and validated as the schemas demand. Sources are
 * mostly written in the short notation, given to Repair together with a set of schemas, and shown
 * again for comparison. Neither Repair nor Validate is handed a recorder: their reports arrive
 * through the one that the source metadata were made with. Two tests use very large input to hold
 * time and output within bounds. Another runs repair and validation in turn, since what the one
 * produces has to satisfy the other.
 */
#include "notation.h"

#include "base/errorcodes.h"
#include "metadata/xmp/copier.h"
#include "metadata/xmp/extensionschemas.h"
#include "metadata/xmp/repair.h"
#include "metadata/xmp/schemasets.h"
#include "metadata/xmp/validator.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace XMP;
using Codes = std::vector<std::uint32_t>;

namespace {

struct Outcome {
    std::string metadata;
    Codes codes;
};

// Repair must build new metadata and leave the source alone. To check that, the source is shown
// again and compared with the notation, which therefore has to be written exactly as ShowNotation
// would write it.
Outcome RunRepair(const char* notation, const CSchemaDescriptionPool& schemas, Unknown unknown) {
    CErrorRecorder reports;
    const auto source = ReadNotation(notation, &reports);
    const auto repaired = Repair(*source, schemas, unknown);
    EXPECT_EQ(ShowNotation(*source), notation) << "the source must stay as it is";
    return {ShowNotation(*repaired), reports.codes};
}

} // namespace

TEST(Copier, TakesQualifiersAndPrefixesAlong) {
    const auto source =
        ReadNotation("xap:Identifier=bag(1); dc:title=alt(a@de); xmpTPg:MaxPageSize={stDim:w=1}");
    source->SetAboutUri("about:it");
    auto* identifiers = static_cast<CArray*>(source->GetProperty(Ns::xmp, "Identifier"));
    // The notation can't express qualifiers, so this one is set by hand.
    identifiers->GetAt(0)->SetQualifier(Ns::xmpidq, "Scheme", source->NewLiteral("ISBN"));
    // Differs from the usual prefix, so a copy that merely fell back on the usual one would be
    // noticed.
    source->SetPrefix(Ns::xmpidq, "idq");

    const auto copy = Copy(*source, nullptr);
    EXPECT_EQ(ShowNotation(*copy), ShowNotation(*source));
    EXPECT_EQ(copy->GetAboutUri(), "about:it");
    const CNode* item = static_cast<CArray*>(copy->GetProperty(Ns::xmp, "Identifier"))->GetAt(0);
    EXPECT_EQ(item->GetQualifier(Ns::xmpidq, "Scheme")->GetValue(), "ISBN");
    EXPECT_EQ(copy->GetPrefix(Ns::xmpidq), "idq");
}

TEST(Repair, LeavesNoCodeBehindForAValueInAnotherSpelling) {
    // Records warnings and above. Writing true as True is worth no more than an information, so
    // the last code must still be 0 afterwards.
    CErrorRecorder reports(BSE::ReportLevel::Warnings);
    const auto source = ReadNotation("xmpRights:Marked=true", &reports);
    const auto repaired = Repair(*source, GetSchemaSet(SchemaSet::Xmp2005), Unknown::Keep);
    EXPECT_EQ(ShowNotation(*repaired), "xmpRights:Marked=True");
    EXPECT_EQ(reports.GetLastCode(), 0u);
}

// Codes tell whether something was lost. An item or property that merely repeats another is
// removed with an information, one with a value of its own with a warning. In alt(a; b@de; a; c)
// the first a becomes the default language, the second a goes quietly, and c is lost with a
// warning.
TEST(Repair, BringsValuesIntoTheFormOfTheirTypes) {
    const struct {
        const char* source;
        const char* repaired;
        // Compared in order, so a case also fixes the sequence of steps: pdf:Author is first made
        // an array, then the prefix is dealt with, then the property is moved.
        Codes codes;
    } cases[] = {
        {"dc:title=alt(a@x-default; b@de); dc:creator=seq(Ann); xmp:Rating=3",
         "dc:title=alt(a@x-default; b@de); dc:creator=seq(Ann); xmp:Rating=3",
         {}},
        // Arrays.
        {"dc:subject=one", "dc:subject=bag(one)", {XMP_I_SREP_GENARR}},
        {"dc:creator=bag(Ann; Bob)", "dc:creator=seq(Ann; Bob)", {XMP_I_SREP_CHARR}},
        {"dc:language=bag(en; en_US)", "dc:language=bag(en)", {XMP_W_SREP_RM}},
        {"exif:ComponentsConfiguration=seq(1; 2)", "exif:ComponentsConfiguration=seq(1; 2)", {}},
        // Languages.
        {"dc:title=a", "dc:title=alt(a@x-default)", {XMP_I_SREP_LANG, XMP_I_SREP_GENARR}},
        {"dc:title=alt(b@de; a@x-default)", "dc:title=alt(a@x-default; b@de)", {XMP_I_SREP_CHORD}},
        {"dc:title=alt(a; b@de; a; c)",
         "dc:title=alt(a@x-default; b@de)",
         {XMP_I_SREP_LANG, XMP_I_SREP_RM, XMP_W_SREP_RM}},
        // Built-in values.
        {"xmpRights:Marked=true", "xmpRights:Marked=True", {XMP_I_SREP_CHVAL}},
        {"xmp:Rating=good", "", {XMP_W_SREP_RM}},
        {"xmp:Label=bag(a)", "", {XMP_W_SREP_RM}},
        // Deprecated properties.
        {"pdf:Author=Ann",
         "dc:creator=seq(Ann)",
         {XMP_I_SREP_GENARR, XMP_I_SREP_CHPREFIX, XMP_I_SREP_MVPROP}},
        {"dc:creator=seq(Ann); pdf:Author=Ann", "dc:creator=seq(Ann)", {XMP_I_SREP_RM}},
        {"pdf:Title=a; dc:title=alt(a@x-default)", "dc:title=alt(a@x-default)", {XMP_I_SREP_RM}},
        {"dc:creator=seq(Ann); pdf:Author=Bob", "dc:creator=seq(Ann)", {XMP_W_SREP_RM}},
        // Prefixes and structures.
        {"xap:Label=a; xap:Rating=1", "xmp:Label=a; xmp:Rating=1", {XMP_I_SREP_CHPREFIX}},
        {"xmpTPg:MaxPageSize={stRef:w=+1; stDim:unit=mm}",
         "xmpTPg:MaxPageSize={stDim:w=1; stDim:unit=mm}",
         {XMP_I_SREP_CHVAL, XMP_I_SREP_CHNS, XMP_I_SREP_CHPREFIX}},
        // What no schema knows stays.
        {"own:thing=bag({own:a=true}); xmp:Own=+1", "own:thing=bag({own:a=true}); xmp:Own=+1", {}},
        {"xmpTPg:MaxPageSize={stDim:w=1; own:w2=x}", "xmpTPg:MaxPageSize={stDim:w=1; own:w2=x}", {}},
    };
    for (const auto& test : cases) {
        // With Keep, unknown properties stay just as they are. That is why +1 survives in xmp:Own,
        // while the known field stDim:w is changed to 1.
        const Outcome outcome = RunRepair(test.source, GetSchemaSet(SchemaSet::Xmp2005), Unknown::Keep);
        EXPECT_EQ(outcome.metadata, test.repaired);
        EXPECT_EQ(outcome.codes, test.codes) << test.source;
    }
}

// The three unknowns lie at different depths: a namespace without a schema, a property missing
// from a known schema, and a field missing from a known structure. Each costs one warning, and the
// structure keeps its known field.
TEST(Repair, RemovesWhatPdfADoesNotKnow) {
    const Outcome outcome = RunRepair("own:thing=1; xmp:Own=1; xmpTPg:MaxPageSize={stDim:w=1; stDim:own=2}",
                                      GetSchemaSet(SchemaSet::PdfA2), Unknown::Remove);
    EXPECT_EQ(outcome.metadata, "xmpTPg:MaxPageSize={stDim:w=1}");
    EXPECT_EQ(outcome.codes, (Codes{XMP_W_SREP_RM, XMP_W_SREP_RM, XMP_W_SREP_RM}));
}

// Searching all items for each would take a quarter of an hour.
TEST(Repair, FindsTheDefaultLanguageOnce) {
    constexpr int count = 400'000;
    CMeta meta;
    auto title = meta.NewArray(ArrayKind::Alt);
    // The German items come first, so a search from the front for the default language would pass
    // all of them. Done for each item of the second half, that makes 160 billion steps.
    for (int i = 0; i < count; ++i) title->Append(meta.NewLiteral("a", "de"));
    for (int i = 0; i < count; ++i) title->Append(meta.NewLiteral("a"));
    meta.SetProperty(Ns::dc, "title", std::move(title));
    const auto repaired = Repair(meta, GetSchemaSet(SchemaSet::Xmp2005), Unknown::Keep);
    // Of the 800'000 items half are left.
    EXPECT_EQ(static_cast<CArray*>(repaired->GetProperty(Ns::dc, "title"))->GetCount(), count);
}

// A document may describe a type with thousands of fields, and have thousands of empty structures of it.
TEST(Repair, AddsAndMissesNoMoreFieldsThanThereIsRoomFor) {
    // Used for the fields of the type as well as for the structures in the list. Filling in
    // everything would make 9 million fields, each with an array.
    constexpr int count = 3000;
    auto type = std::make_shared<CStructTypeDescription>("Thing");
    for (int i = 0; i < count; ++i) {
        // Adding a string to a character gives a string here, so the names are a0, a1 and so on.
        const std::string name = 'a' + std::to_string(i);
        type->AddField({name, ParseValueType("bag Text"), "", Requirement::Required});
    }
    CSchemaDescription schema;
    schema.nameSpace = "http://example.com/own#";
    schema.types.SetAt("Thing", type);
    schema.properties.SetAt("list", {"list", ParseValueType("bag Thing"), Category::External, "", {}});
    // Laid over the PDF/A-2 set, so its schemas are known beside the new one.
    CSchemaDescriptionPool schemas(&GetSchemaSet(SchemaSet::PdfA2));
    ASSERT_TRUE(schemas.AddSchema(schema));

    // Stands before the metadata, so it is destroyed after them and outlasts their use of it.
    CErrorRecorder reports;
    CMeta meta(&reports);
    auto list = meta.NewArray(ArrayKind::Bag);
    for (int i = 0; i < count; ++i) list->Append(meta.NewStructure());
    meta.SetProperty(schema.nameSpace, "list", std::move(list));
    const auto repaired = Repair(meta, schemas, Unknown::Keep);
    // The structures were empty, so every field counted here was added by repair.
    std::size_t added = 0;
    for (const CNodePtr& item :
         static_cast<CArray*>(repaired->GetProperty(schema.nameSpace, "list"))->GetItems())
        added += static_cast<CStructure&>(*item).GetProperties().size();
    // Some fields must be added, but fewer than one structure alone would need.
    EXPECT_GT(added, 100);
    EXPECT_LT(added, count);
    // Follows from the bound above: with fewer than 3000 fields in all, no structure can have the
    // 3000 that are required of it.
    EXPECT_FALSE(Validate(*repaired, schemas));
    // At most 60'000 reports, where one for each missing field would come to millions.
    EXPECT_LT(reports.codes.size(), 20 * count);
}

// A PDF/A file whose repaired metadata don't pass loses them all, so the two must agree.
TEST(Validator, AcceptsRepairedMetadataWithSchemasOfTheirOwn) {
    // The list of value types and the fields of the second type are left out, as many writers do.
    const char* notation =
        "pdfaExtension:schemas=bag({pdfaSchema:schema=Own; pdfaSchema:namespaceURI=http://example.com/own#; "
        "pdfaSchema:prefix=own; pdfaSchema:property=seq("
        "{pdfaProperty:name=claims; pdfaProperty:valueType=Bag claim; pdfaProperty:category=external; "
        "pdfaProperty:description=d}; "
        "{pdfaProperty:name=number; pdfaProperty:valueType=Number; pdfaProperty:category=external; "
        "pdfaProperty:description=d}); "
        "pdfaSchema:valueType=seq({pdfaType:type=claim; pdfaType:namespaceURI=http://example.com/type#; "
        "pdfaType:prefix=type; "
        "pdfaType:description=d; pdfaType:field=seq({pdfaField:name=by; pdfaField:valueType=Text; "
        "pdfaField:description=d})}; "
        "{pdfaType:type=Number; pdfaType:namespaceURI=http://example.com/type#; pdfaType:prefix=type; "
        "pdfaType:description=d})}); "
        "own:claims=bag({type:by=Ann}); own:number=12; pdfaid:part=2";
    for (const SchemaSet set : {SchemaSet::PdfA1, SchemaSet::PdfA2}) {
        CErrorRecorder reports;
        auto meta = ReadNotation(notation, &reports);
        // The second run starts from the result of the first, so the repaired description of the
        // schemas must itself be readable and need no more repair.
        for (int run = 0; run < 2; ++run) {
            // Made anew for each run, as it takes in the schemas described by the metadata of that
            // run.
            CSchemaDescriptionPool schemas(&GetSchemaSet(set));
            ReadExtensionSchemas(*meta, schemas);
            auto repaired = Repair(*meta, schemas, Unknown::Remove);
            // Gets the plain set and not the pool, so the schemas for own:claims and own:number
            // have to come from the metadata themselves.
            EXPECT_TRUE(Validate(*repaired, GetSchemaSet(set)));
            meta = std::move(repaired);
        }
        // Covers both runs of repair and validation: leaving out the optional parts must not even
        // be worth an information.
        EXPECT_EQ(reports.codes, Codes{});
        // Just the end is compared, so repair is free to complete the description in front of it.
        EXPECT_TRUE(
            ShowNotation(*meta).ends_with("own:claims=bag({type:by=Ann}); own:number=12; pdfaid:part=2"));
    }
}

// Each case names all codes that validation reports, in their order. A property can earn more than
// one: tiff:Artist is deprecated, which is an information, and has the wrong type, which is a
// warning.
TEST(Validator, ReportsEachDeviation) {
    const struct {
        const char* metadata;
        Codes codes;
    } cases[] = {
        {"pdfaid:part=2; dc:title=alt(a@x-default); dc:type=bag(a); tiff:Orientation=99", {}},
        {"own:a=1; own:b=1", {XMP_W_SVAL_NOSCHEMA, XMP_W_SVAL_NOSCHEMA}},
        {"xap:Own=1", {XMP_I_SVAL_PREFIX, XMP_W_SVAL_PROPNDEF}},
        {"pdf:Author=bag(Ann)", {XMP_W_SVAL_PROPDEPR}},
        {"tiff:Artist=bag(Ann)", {XMP_I_SVAL_PROPDEPR, XMP_W_SVAL_TYPE}},
        {"dc:title=a", {XMP_W_SVAL_TYPE}},
        {"dc:title=bag(a@x-default)", {XMP_W_SVAL_TYPE}},
        {"dc:title=alt(a; b)", {XMP_W_SVAL_NOLANG, XMP_W_SVAL_NOLANG}},
        {"xmpRights:Marked=true", {XMP_W_SVAL_TYPE}},
        {"xmpTPg:MaxPageSize={stDim:w=1; stDim:own=1}", {XMP_W_SVAL_FDNDEF}},
        {"xmpTPg:MaxPageSize={stRef:w=1}", {XMP_W_SVAL_FDNS, XMP_I_SVAL_PREFIX}},
        {"xmpTPg:MaxPageSize=1", {XMP_W_SVAL_TYPE}},
        {"xmp:Label={stDim:w=1}", {XMP_W_SVAL_TYPE}},
        {"pdfaExtension:schemas=bag({pdfaSchema:schema=Own; pdfaSchema:namespaceURI=own:; "
         "pdfaSchema:prefix=o; pdfaSchema:property=seq({pdfaProperty:name=a; pdfaProperty:valueType=bag "
         "Nowhere; pdfaProperty:category=external})})",
         {XMP_W_SVAL_TYPENDEF, XMP_W_SVAL_FDMISS}},
    };
    for (const auto& test : cases) {
        CErrorRecorder reports;
        const auto meta = ReadNotation(test.metadata, &reports);
        // Anything above an information counts, errors included.
        const auto isWarning = [](std::uint32_t code) {
            return BSE::CError(code).GetSeverity() != BSE::Severity::Information;
        };
        // Metadata pass if nothing worse than an information is expected. For xap:Own=1 the
        // unusual prefix alone would do no harm, but the unknown property makes it fail. An empty
        // list has no warning in it, so the first case must pass.
        EXPECT_EQ(Validate(*meta, GetSchemaSet(SchemaSet::PdfA2)),
                  std::ranges::none_of(test.codes, isWarning));
        EXPECT_EQ(reports.codes, test.codes) << test.metadata;
    }
}
