#include "notation.h"

#include "base/errorcodes.h"
#include "metadata/xmp/builtinvalues.h"
#include "metadata/xmp/extensionschemas.h"
#include "metadata/xmp/schemasets.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace XMP;
using Codes = std::vector<std::uint32_t>;

namespace {

std::string TextOf(const CType& type) {
    std::string text;
    type.AppendText(text);
    return text;
}

} // namespace

TEST(ValueType, ReadsWhatDescriptionsWrite) {
    const struct {
        const char* text;
        const char* read;
        const char* name;
    } cases[] = {
        {"lang alt", "lang alt", "lang alt"},
        {"Lang Alt", "lang alt", "lang alt"},
        {" \n bag  of Text", "bag Text", "bag"},
        {"Bag claim", "bag claim", "bag"},
        {"Closed Choice of Integer", "closed choice of Integer", "closed choice of"},
        {"open choice of seq Text", "open choice of seq Text", "open choice of"},
        {"Thumbnail", "Thumbnail", "Thumbnail"},
        {"", "", ""},
    };
    for (const auto& test : cases) {
        const CTypePtr type = ParseValueType(test.text);
        EXPECT_EQ(TextOf(*type), test.read);
        EXPECT_EQ(type->GetName(), test.name);
    }
}

TEST(ValueType, DoesNotFollowEndlessNesting) {
    std::string text;
    for (int i = 0; i < 100'000; ++i) text += "bag ";
    EXPECT_EQ(TextOf(*ParseValueType(text)).size(), text.size());
}

TEST(BuiltinValue, BecomesProperOrIsRefused) {
    using enum BuiltinType;
    const struct {
        BuiltinType type;
        const char* value;
        const char* proper; // null when it can't be understood
    } cases[] = {
        {Boolean, " true ", "True"},
        {Boolean, "yes", nullptr},
        {Integer, "+42", "42"},
        {Integer, " -7.000", "-7"},
        {Integer, "7.5", nullptr},
        {Integer, "4 2", nullptr},
        {Integer, "", nullptr},
        {Real, "3.50", "3.50"},
        {Real, "3.00", "3"},
        {Real, ".5", nullptr},
        {Real, "1e5", nullptr},
        {Locale, " en-US ", "en-US"},
        {Locale, "x-default", "x-default"},
        {Locale, "en-", nullptr},
        {Locale, "en_US", nullptr},
        {Locale, "abcdefghi", nullptr},
        {Date, "2014-05-06T10:11:12+02:00", "2014-05-06T10:11:12+02:00"},
        {Date, "2014-05", "2014-05"},
        {Date, "D:20140506101112+02'00'", "2014-05-06T10:11:12+02:00"},
        {Date, "2014-05-06Z", "2014-05-06"},
        {Date, "6 May", nullptr},
        {URI, "a/relative", "a/relative"},
        {URL, "www.example.com", "http://www.example.com"},
        {URL, "example.com", nullptr},
        {Text, " any ", " any "},
    };
    for (const auto& test : cases) {
        const auto proper = ToProperValue(test.type, test.value);
        EXPECT_EQ(proper.value_or("refused"), test.proper ? test.proper : "refused") << test.value;
        // What the repair makes must pass the validation, or a PDF/A file loses all of its metadata.
        EXPECT_TRUE(!proper || IsProperValue(test.type, *proper)) << test.value;
    }
    EXPECT_TRUE(IsProperValue(Integer, " +42 "));
    EXPECT_TRUE(IsProperValue(Real, "-.5"));
    for (const auto& [type, value] : {std::pair(Boolean, "true"),
                                      {Integer, "1.0"},
                                      {Real, "."},
                                      {Date, "2014-05-06Z"},
                                      {Date, "2014-05-06T10:11"},
                                      {Date, "2014/05/06"}})
        EXPECT_FALSE(IsProperValue(type, value)) << value;
}

// A name that is misspelt in the tables would make valid metadata disappear.
TEST(SchemaSets, DeclareAllTypesThatTheyUse) {
    using enum SchemaSet;
    for (const SchemaSet set : {Xmp2004, Xmp2005, PdfA1, PdfA2, PdfA3}) {
        const CSchemaDescriptionPool& pool = GetSchemaSet(set);
        const auto check = [&](const CTypePtr& type, const std::string& name) {
            const CType* resolved = pool.Resolve(type.get());
            while (const auto* array = dynamic_cast<const CArrayType*>(resolved))
                resolved = pool.Resolve(array->GetItemType());
            EXPECT_TRUE(dynamic_cast<const CTypeDescription*>(resolved)) << name << ": " << TextOf(*type);
        };
        for (const auto& [ns, schema] : pool.GetOwnSchemas()) {
            for (const auto& [name, property] : schema.properties) check(property.type, name);
            for (const auto& [typeName, type] : schema.types)
                if (const auto* structure = dynamic_cast<const CStructTypeDescription*>(type.get()))
                    for (const auto& [name, field] : structure->fields) check(field.type, name);
        }
    }
}

TEST(SchemaSets, DifferByEdition) {
    using enum SchemaSet;
    const struct {
        std::string_view ns;
        const char* name;
        std::vector<SchemaSet> sets; // of the first five
    } cases[] = {
        {Ns::xmpMM, "InstanceID", {Xmp2005, PdfA1, PdfA2, PdfA3}},
        {Ns::xmpMM, "DocumentID", {Xmp2004, Xmp2005, PdfA1, PdfA2, PdfA3}},
        {Ns::crs, "Tint", {Xmp2005, PdfA2, PdfA3}},
        {Ns::exif, "MakerNote", {Xmp2004, PdfA1}},
        {Ns::pdfaid, "part", {PdfA1, PdfA2, PdfA3}},
        {Ns::pdfaid, "corr", {PdfA2, PdfA3}},
        {Ns::pdfuaid, "part", {}},
    };
    for (const auto& test : cases) {
        for (const SchemaSet set : {Xmp2004, Xmp2005, PdfA1, PdfA2, PdfA3}) {
            const CSchemaDescription* schema = GetSchemaSet(set).GetSchema(test.ns);
            EXPECT_EQ(schema && schema->properties.Find(test.name), std::ranges::count(test.sets, set) == 1)
                << test.name << " in set " << static_cast<int>(set);
        }
    }
}

TEST(SchemaPool, ADocumentAddsToBuiltInSchemasButChangesNothing) {
    CSchemaDescriptionPool pool(&GetSchemaSet(SchemaSet::Xmp2005));
    const auto describe = [](const char* prefix) {
        CSchemaDescription schema{"Own", std::string(Ns::dc), prefix, false, {}, {}};
        schema.properties.SetAt("title", {"title", ParseValueType("Integer"), Category::Internal, "", {}});
        schema.properties.SetAt("extra", {"extra", ParseValueType("Integer"), Category::Internal, "", {}});
        return schema;
    };
    EXPECT_TRUE(pool.AddSchema(describe("")));
    EXPECT_FALSE(pool.AddSchema(describe("other")));
    const CSchemaDescription* schema = pool.GetSchema(Ns::dc);
    EXPECT_EQ(schema->description, "Own");
    EXPECT_EQ(schema->prefix, "dc");
    EXPECT_EQ(TextOf(*schema->properties.Find("title")->type), "lang alt");
    EXPECT_EQ(TextOf(*schema->properties.Find("extra")->type), "Integer");
    EXPECT_TRUE(schema->properties.Find("creator"));
}

TEST(ExtensionSchemas, AreReadAsTheyWereWritten) {
    for (const SchemaSet set : {SchemaSet::PdfUA, SchemaSet::Ocr}) {
        const CSchemaDescriptionPool& original = GetSchemaSet(set);
        CMeta first, second;
        WriteExtensionSchemas(original, first);
        CSchemaDescriptionPool pool;
        ReadExtensionSchemas(first, pool);
        WriteExtensionSchemas(pool, second);
        EXPECT_EQ(ShowNotation(first), ShowNotation(second));
        EXPECT_EQ(pool.GetOwnSchemas().GetCount(), 1u);
    }
    CMeta meta;
    WriteExtensionSchemas(GetSchemaSet(SchemaSet::PdfUA), meta);
    EXPECT_TRUE(ShowNotation(meta).starts_with(
        "pdfaExtension:schemas=bag({pdfaSchema:schema=PDF/UA Identification Schema; "
        "pdfaSchema:namespaceURI=http://www.aiim.org/pdfua/ns/id/; pdfaSchema:prefix=pdfuaid; "
        "pdfaSchema:property=seq({pdfaProperty:name=part; pdfaProperty:valueType=open choice of Integer; "
        "pdfaProperty:category=internal; pdfaProperty:description=Required PDF/UA version identifier}; "));
}

TEST(ExtensionSchemas, LeaveOutWhatHasNoNameOrType) {
    CErrorRecorder reports;
    const auto meta = ReadNotation(
        "pdfaExtension:schemas=seq(stray text; {pdfaSchema:schema=no namespace}; "
        "seq({pdfaSchema:namespaceURI=own:; pdfaSchema:prefix=a b<; pdfaSchema:property=seq("
        "{pdfaProperty:name=typeless}; {pdfaProperty:valueType=Text}; "
        "{pdfaProperty:name=good; pdfaProperty:valueType=Pair; pdfaProperty:category=Internal}); "
        "pdfaSchema:valueType=seq({pdfaType:prefix=nameless}; {pdfaType:type=Any}; "
        "{pdfaType:type=Pair; pdfaType:field=seq({pdfaField:valueType=Text}; {pdfaField:name=typeless}; "
        "{pdfaField:name=left; pdfaField:valueType=Any})})}); "
        "{pdfaSchema:namespaceURI=own:; pdfaSchema:schema=again})",
        &reports);
    CSchemaDescriptionPool pool;
    ReadExtensionSchemas(*meta, pool);
    EXPECT_EQ(reports.codes, (Codes{XMP_E_SPARS_NOSCHEMURI, XMP_E_SPARS_TYPENONAME, XMP_E_SPARS_FDNONAME,
                                    XMP_W_SPARS_FDNOTYPE, XMP_W_SPARS_PROPNOTYPE, XMP_E_SPARS_PROPNONAME,
                                    XMP_I_SPARS_MULTSCHEMURI}));
    const CSchemaDescription* schema = pool.GetSchema("own:");
    ASSERT_TRUE(schema);
    EXPECT_EQ(schema->description, "");
    EXPECT_EQ(schema->prefix, "") << "an element with this prefix couldn't be read again";
    EXPECT_EQ(schema->properties.GetCount(), 1u);
    EXPECT_EQ(schema->properties.Find("good")->category, Category::Internal);
    const auto* pair = dynamic_cast<const CStructTypeDescription*>(pool.GetType("Pair"));
    ASSERT_TRUE(pair);
    EXPECT_EQ(pair->fields.GetCount(), 1u);
    EXPECT_TRUE(dynamic_cast<const CSimpleTypeDescription*>(pool.GetType("Any")));
}
