/*
 * Checks which layers and memberships of a document are visible and in which order its layers are
 * listed. Open builds a document with three layers from a configuration and one free object; the
 * tests then ask IsOCVisible or GetOptionalContent about it.
 */
#include "pdf/document/document.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// Objects 2, 3 and 4 are the layers "one", "two" and "three"; `value` is object 5.
void Open(CDocument& document, const std::string& configuration, const std::string& value = "null") {
    // ASSERT_TRUE needs a function that returns void, so the document is passed in by reference.
    // Object 6 is a layer that OCGs doesn't list.
    ASSERT_TRUE(document.Open(MakeMemory(SpellFile({
        "<</Type/Catalog/Pages<</Kids[]>>/OCProperties<</OCGs[2 0 R 3 0 R 4 0 R]/D<<" + configuration +
            ">>>>>>",
        "<</Type/OCG/Name(one)>>",
        "<</Type/OCG/Name(two)>>",
        "<</Type/OCG/Name(three)>>",
        value,
        "<</Type/OCG/Name(foreign)>>",
    }))));
}

} // namespace

TEST(OptionalContent, ShowsLayersAsTheConfigurationSays) {
    struct Case {
        const char* configuration;
        const char* visible; // of layers 2, 3 and 4
    };
    // OFF wins where a layer is in both arrays, and the base state Unchanged hides the layers that
    // ON doesn't name.
    const Case cases[] = {
        {"", "234"},
        {"/OFF[3 0 R]", "24"},
        {"/BaseState/OFF/ON[3 0 R]", "3"},
        {"/BaseState/Unchanged/ON[4 0 R]", "4"},
        {"/ON[3 0 R]/OFF[3 0 R 6 0 R]", "24"},
    };
    for (const Case& c : cases) {
        CDocument document;
        Open(document, c.configuration);
        std::string visible;
        for (const int number : {2, 3, 4})
            if (document.IsOCVisible(document.GetFile().GetObject(number))) visible += std::to_string(number);
        EXPECT_EQ(visible, c.visible) << c.configuration;
    }
}

TEST(OptionalContent, EvaluatesMemberships) {
    struct Case {
        const char* groups; // 3 is off, 6 no layer of the document
        const char* visible;
    };
    // Each position in a result belongs to the policy at the same position here. No policy means
    // AnyOn, while an unknown one always shows the content. The foreign layer 6 counts as on. An
    // empty array fails both Any policies and meets both All policies, and a null among the groups
    // shows the content under every policy.
    const char* const policies[] = {"", "/P/AnyOn", "/P/AllOn", "/P/AnyOff", "/P/AllOff", "/P/Odd"};
    const Case cases[] = {
        {"2 0 R", "+++--+"},         {"3 0 R", "---+++"}, {"[2 0 R 3 0 R]", "++-+-+"},
        {"[3 0 R 6 0 R]", "++-+-+"}, {"[]", "--+-++"},    {"[3 0 R null]", "++++++"},
        {"[2 0 R 4 0 R]", "+++--+"},
    };
    for (const Case& c : cases) {
        std::string visible;
        for (const char* policy : policies) {
            CDocument document;
            Open(document, "/OFF[3 0 R]", std::string("<</Type/OCMD/OCGs ") + c.groups + policy + ">>");
            visible += document.IsOCVisible(document.GetFile().GetObject(5)) ? '+' : '-';
        }
        EXPECT_EQ(visible, c.visible) << c.groups;
    }
}

// Object 5 is the Order array and contains itself. The label comes first, then layers 4 and 3; the
// second 4, the loop, the number and the foreign layer are skipped, and layer 2, which the array
// doesn't name, follows at the end.
TEST(OptionalContent, ListsLayersInTheirOrder) {
    CDocument document;
    Open(document, "/Order 5 0 R", "[(Layers)[4 0 R 3 0 R 4 0 R] 5 0 R 17 6 0 R]");
    std::string names;
    for (const COCG& group : document.GetOptionalContent().GetGroups())
        names += group.GetName().GetAnsi() + " ";
    EXPECT_EQ(names, "Layers three two one ");
}
