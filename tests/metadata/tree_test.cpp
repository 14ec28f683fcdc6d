#include "metadata/xmp/tree.h"

#include "base/errorcodes.h"
#include "tests/metadata/notation.h"

#include <gtest/gtest.h>

namespace {

constexpr std::string_view kDC = "http://purl.org/dc/elements/1.1/";
constexpr std::string_view kXmp = "http://ns.adobe.com/xap/1.0/";

std::string NamesOf(const XMP::CStructure& structure) {
    std::string names;
    for (const auto& property : structure.GetProperties()) names += std::string(property.name) + ' ';
    return names;
}

TEST(Tree, KeepsTheOrderOfPropertiesAndTheNamespaceTheyShare) {
    XMP::CMeta meta;
    meta.SetText(kDC, "format", "a");
    EXPECT_EQ(meta.GetFieldNamespace(), kDC);
    meta.SetText(kXmp, "Label", "b");
    meta.SetText(kDC, "format", "c");
    EXPECT_EQ(meta.GetFieldNamespace(), "");
    EXPECT_EQ(NamesOf(meta), "format Label ");

    meta.SetProperty(kDC, "format", meta.RemoveProperty(kDC, "format"));
    EXPECT_EQ(NamesOf(meta), "Label format ");

    EXPECT_TRUE(meta.RemoveProperty(kXmp, "Label"));
    EXPECT_EQ(meta.GetProperty(kXmp, "Label"), nullptr);
}

TEST(Tree, ReportsNameTheirPlace) {
    CErrorRecorder reports;
    XMP::CMeta meta(&reports);
    meta.SetPrefix(kDC, "dc");
    meta.SetPrefix("http://www.w3.org/XML/1998/namespace", "xml");
    meta.SetLocalizedText(kDC, "title", "text");
    auto* title = static_cast<XMP::CArray*>(meta.GetProperty(kDC, "title"));
    XMP::CNode* language = title->GetAt(0)->SetQualifier("http://www.w3.org/XML/1998/namespace", "lang",
                                                         meta.NewLiteral("x-default"));
    BSE::ReportError(language, XMP_I_SREP_RM);
    auto removed = meta.RemoveProperty(kDC, "title");
    BSE::ReportError(title->GetAt(0), XMP_I_SREP_RM);
    EXPECT_EQ(reports.texts, (std::vector<std::string>{"dc:title/*[0]/@xml:lang :: Value removed.",
                                                       "*[0] :: Value removed."}));
}

} // namespace
