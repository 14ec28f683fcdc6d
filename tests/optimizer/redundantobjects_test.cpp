/*
 * Each test writes a small PDF file in memory, opens it, lets CRedundantObjectOptimizer search it
 * and then asks by object number which object stands for which. FindDuplicates has to run before
 * GetRepresentative can tell of duplicates. An object without a duplicate stands for itself; after
 * a search, the lower number of an equal pair stands for both. The last test goes on to merge
 * groups by hand, which changes the member that stands for the rest.
 */
#include "optimizer/redundantobjects.h"

#include "pdf/document/document.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;
using Scope = CRedundantObjectOptimizer::Scope;

namespace {

// Objects 4 and 5 are the resources X of two pages; more objects follow from 6 on.
std::string SpellPair(const std::string& category, const std::string& a, const std::string& b,
                      const std::vector<std::string>& more) {
    // The place in the list, counted from 1, is the object number: catalog, page tree, page, then
    // a as 4 and b as 5. The page names these two X and Y, which is how the search gets to them.
    std::vector<std::string> objects = {"<</Pages 2 0 R>>", "<</Kids[3 0 R]>>",
                                        "<</Type/Page/Resources<</" + category + "<</X 4 0 R/Y 5 0 R>>>>>>",
                                        a, b};
    objects.insert(objects.end(), more.begin(), more.end());
    return SpellFile(objects);
}

// Equal arguments give equal bytes, so a pair differs just in what its case passes. The entries go
// into the dictionary as they are.
std::string Form(const std::string& entries, const std::string& data = "0 0 1 1 re f") {
    return SpellStream("/Subtype/Form/BBox[0 0 1 1]" + entries, data);
}

std::string Tiling(const std::string& entries) {
    return SpellStream("/PatternType 1/BBox[0 0 1 1]" + entries, "0 0 1 1 re f");
}

} // namespace

TEST(RedundantObjects, FindsWhatIsEqualAndNothingElse) {
    struct Case {
        // A key of the page's Resources. It matters for the result: two equal dictionaries under
        // Properties are expected to stay apart.
        std::string category;
        std::string a;
        std::string b;
        bool areEqual;
        // If there are two, they are expected to be merged exactly when a and b are.
        std::vector<std::string> more = {};
    };
    // The first and the third read the same, yet forms that refer to one each must stay apart,
    // since a viewer can switch each layer on its own. Two forms that both say 6 0 R share one
    // layer and are equal.
    const std::string layers[] = {"<</Type/OCG/Name(a)>>", "<</Type/OCG/Name(b)>>", "<</Type/OCG/Name(a)>>"};
    // Two cases have rings: form 4 uses resources 6, which name form 4 again, and likewise 5 and
    // 7. The comparison has to end there, and a difference elsewhere in the ring still counts:
    // with N 1 against N 2, neither the forms nor their resources may be merged.
    for (const Case& c : {
             // Numbers count by value, so 2 equals 2.0, but content counts by its bytes, so f
             // differs from F though both fill. A form's own Name is ignored; one further down, as
             // in PieceInfo, is not.
             Case{"XObject", Form(""), Form(""), true},
             Case{"XObject", Form(""), Form("", "0 0 1 1 re F"), false},
             Case{"XObject", Form("/Name/A"), Form("/Name/B"), true},
             Case{"XObject", Form("/Matrix[1 0 0 1 0 2]"), Form("/Matrix[1 0 0 1 0 2.0]"), true},
             Case{"XObject", Form("/Matrix[1 0 0 1 0 2]"), Form("/Matrix[1 0 0 1 0 2.01]"), false},
             Case{"XObject", Form("/Odd 1"), Form("/Even 1"), false},
             Case{"XObject", Form("/PieceInfo<</Name/A>>"), Form("/PieceInfo<</Name/B>>"), false},
             Case{"XObject", Form("/OC 6 0 R"), Form("/OC 7 0 R"), false, {layers[0], layers[1]}},
             Case{"XObject", Form("/OC 6 0 R"), Form("/OC 7 0 R"), false, {layers[0], layers[2]}},
             Case{"XObject", Form("/OC 6 0 R"), Form("/OC 6 0 R"), true, {layers[0]}},
             Case{"XObject",
                  Form("/Resources 6 0 R"),
                  Form("/Resources 7 0 R"),
                  true,
                  {"<</XObject<</F 4 0 R>>>>", "<</XObject<</F 5 0 R>>>>"}},
             Case{"XObject",
                  Form("/Resources 6 0 R"),
                  Form("/Resources 7 0 R"),
                  false,
                  {"<</XObject<</F 4 0 R>>/N 1>>", "<</XObject<</F 5 0 R>>/N 2>>"}},
             Case{"Font",
                  "<</Type/Font/Name/F1/Widths 6 0 R>>",
                  "<</Type/Font/Name/F2/Widths 7 0 R>>",
                  true,
                  {"[1 2]", "[1 2]"}},
             Case{"Font",
                  "<</Type/Font/Widths 6 0 R>>",
                  "<</Type/Font/Widths 7 0 R>>",
                  false,
                  {"[1 2]", "[1 3]"}},
             Case{"ColorSpace", "[/Lab<</Range[-1 1 -1 1]>>]", "[/Lab<</Range[-1 1 -1 1]>>]", true},
             Case{"Pattern", "<</PatternType 2>>", "<</PatternType 2>>", true},
             // Readers that place a pattern once would draw the second one where the first one is.
             Case{"Pattern",
                  Tiling("/Matrix[1 0 0 1 0 0]/Resources<</Pattern<</P 6 0 R>>>>"),
                  Tiling("/Matrix[2 0 0 2 0 0]/Resources<</Pattern<</P 7 0 R>>>>"),
                  false,
                  {Tiling(""), Tiling("")}},
             Case{"Pattern",
                  Tiling("/Matrix[2 0 0 2 0 0]/Resources<</Pattern<</P 6 0 R>>>>"),
                  Tiling("/Matrix[2 0 0 2 0 0]/Resources<</Pattern<</P 7 0 R>>>>"),
                  true,
                  {Tiling(""), Tiling("")}},
             Case{"Pattern",
                  "<</PatternType 2/Matrix[2 0 0 2 0 0]/Shading 6 0 R>>",
                  "<</PatternType 2/Shading 7 0 R>>",
                  false,
                  {"<</ShadingType 2>>", "<</ShadingType 2>>"}},
             Case{
                 "ExtGState", "<</SMask<</G 6 0 R>>>>", "<</SMask<</G 7 0 R>>>>", true, {Form(""), Form("")}},
             Case{"Properties", "<</A 1>>", "<</A 1>>", false},
         }) {
        CDocument document;
        ASSERT_TRUE(document.Open(MakeMemory(SpellPair(c.category, c.a, c.b, c.more))));
        CRedundantObjectOptimizer search;
        search.FindDuplicates(document, Scope::AllResources);
        const auto getNumber = [&](std::uint32_t number) {
            return search.GetRepresentative(document.GetFile().GetObject(number)).GetObjNumber();
        };
        EXPECT_EQ(getNumber(4), 4);
        EXPECT_EQ(getNumber(5), c.areEqual ? 4 : 5) << c.a << " and " << c.b;
        // A single extra object is shared by both forms, and then there is no object 7 to ask for.
        if (c.more.size() == 2) {
            EXPECT_EQ(getNumber(7), c.areEqual ? 6 : 7) << c.a << " and " << c.b;
        }
    }
}

// Profile 4 is found through a page's colour space and profile 5 through the catalog, so both ways
// have to lead into the same comparison.
TEST(RedundantObjects, OutputIntentsShareTheirProfileWithColorSpaces) {
    const std::string profile = "<</N 4/Length 3>>\nstream\nicc\nendstream";
    CDocument document;
    ASSERT_TRUE(document.Open(MakeMemory(SpellFile(
        {"<</Pages 2 0 R/OutputIntents[<</DestOutputProfile 5 0 R>>]>>", "<</Kids[3 0 R]>>",
         "<</Type/Page/Resources<</ColorSpace<</DefaultCMYK[/ICCBased 4 0 R]>>>>>>", profile, profile}))));
    CRedundantObjectOptimizer search;
    search.FindDuplicates(document, Scope::AllResources);
    EXPECT_EQ(search.GetRepresentative(document.GetFile().GetObject(5)).GetObjNumber(), 4);
}

// Field 4 lists itself among its kids, so the walk has to notice where it has been. Fonts 8 and 9
// are reached only through appearances: one is a stream directly under N, the other lies one level
// deeper, under the state On.
TEST(RedundantObjects, SearchesFieldsWithoutAPage) {
    CDocument document;
    ASSERT_TRUE(document.Open(MakeMemory(
        SpellFile({"<</Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Kids[3 0 R]>>", "<</Type/Page>>",
                   "<</Kids[5 0 R 4 0 R]/AP<</N 6 0 R>>>>", "<</Parent 4 0 R/AP<</N<</On 7 0 R>>>>>>",
                   Form("/Resources<</Font<</A 8 0 R>>>>"), Form("/Resources<</Font<</A 9 0 R>>>>"),
                   "<</Type/Font>>", "<</Type/Font>>"}))));
    CRedundantObjectOptimizer search;
    search.FindDuplicates(document, Scope::AllResources);
    EXPECT_EQ(search.GetRepresentative(document.GetFile().GetObject(9)).GetObjNumber(), 8);
}

TEST(RedundantObjects, LooksForFontsAloneWhereverTheyAre) {
    CDocument document;
    ASSERT_TRUE(document.Open(
        MakeMemory(SpellPair("XObject", Form("/Resources<</XObject<</Self 4 0 R>>/Font<</A 6 0 R>>>>"),
                             Form("/Resources<</XObject<</Self 4 0 R>>/Font<</A 6 0 R>>>>"),
                             {"<</Type/Font>>", "<</DR<</Font<</A 8 0 R>>>>>>", "<</Type/Font>>"}))));
    // SpellPair writes a fixed catalog, so the form dictionary is hung in after opening, but
    // before the search that has to find font 8 through it.
    document.GetCatalog().AddEntry("AcroForm", document.GetFile().GetObject(7));
    CRedundantObjectOptimizer search;
    search.FindDuplicates(document, Scope::Fonts);
    const auto get = [&](std::uint32_t number) { return document.GetFile().GetObject(number); };
    EXPECT_EQ(search.GetRepresentative(get(8)).GetObjNumber(), 6);
    // Forms 4 and 5 are equal, but a search for fonts alone leaves them as they are.
    EXPECT_EQ(search.GetRepresentative(get(5)).GetObjNumber(), 5);

    // The group of the second argument provides the representative: 6 stood for 8, and now 5
    // stands for both.
    search.UnionGroups(get(6), get(5));
    EXPECT_EQ(search.GetRepresentative(get(8)).GetObjNumber(), 5) << "the whole group moves";
    search.UnionGroups(get(8), get(4));
    EXPECT_EQ(search.GetRepresentative(get(8)).GetObjNumber(), 5) << "it belongs to another one already";
    EXPECT_TRUE(search.CompareObjects(get(6), get(8)));
    EXPECT_FALSE(search.CompareObjects(get(6), get(7)));
}
