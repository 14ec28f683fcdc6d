/*
 * Checks the page tree from both sides: the balanced tree that CDocumentCopier writes, and the
 * pages that CDocument finds in sound, damaged or hostile trees. Files are spelled object by
 * object in memory, with the first string as object 1, and pages carry a number of their own so
 * that their order can be verified. The later tests cover what a page inherits from the nodes
 * above it and how its content streams are joined.
 */
#include "base/errorcodes.h"
#include "base/errorhandlers.h"
#include "pdf/document/documentcopier.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// A node that holds only pages has height 1, and the root counts among the nodes.
struct CTreeShape {
    int height = 0;
    int nodes = 0;
    int pages = 0;
    bool isSound = true; // pages at one depth, Count and Parent right, at most 20 kids
};

// Adds up the subtree from the bottom: each kid node is measured first, then its sums go into its
// parent. A kid that isn't of type Page is taken for a node.
CTreeShape Measure(const CObjectPtr& node) {
    CTreeShape shape{1, 1};
    const CObjectPtr kids = node["Kids"];
    for (int i = 0; i < kids.GetSize(); ++i) {
        const CObjectPtr kid = kids[i];
        shape.isSound &= node == kid["Parent"];
        if (kid["Type"].IsName("Page")) {
            ++shape.pages;
            continue;
        }
        const CTreeShape below = Measure(kid);
        // The first kid sets the height and each later node must match it. A shorter branch would
        // leave its pages at another depth.
        shape.isSound &= below.isSound && (i == 0 || shape.height == below.height + 1);
        shape.height = below.height + 1;
        shape.nodes += below.nodes;
        shape.pages += below.pages;
    }
    // Count is the number of pages in the whole subtree, not of direct kids, so it can only be
    // compared after the loop.
    shape.isSound &= kids.GetSize() <= 20 && node["Count"].GetInteger() == shape.pages;
    return shape;
}

// Pages 3, 4, 5 ... in one flat node.
std::string SpellPages(int count) {
    std::string kids;
    // The catalog and the node are objects 1 and 2, so the page with index 0 is object 3.
    for (int i = 0; i < count; ++i) kids += std::to_string(i + 3) + " 0 R ";
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count " +
                                                                             std::to_string(count) +
                                                                             "/Kids[" + kids + "]>>"};
    for (int i = 0; i < count; ++i)
        objects.push_back("<</Type/Page/Parent 2 0 R/Number " + std::to_string(i + 1) + ">>");
    return SpellFile(objects);
}

} // namespace

// A node takes up to 20 kids. So 21 pages need two nodes and a root, 3 in all; 400 fill 20 nodes
// under one root, 21 in all; 401 need 21 nodes, two above them and a root, 24 in all. No pages
// still leave an empty root.
TEST(PageTree, GrowsEvenly) {
    struct Case {
        int pages;
        int height;
        int nodes;
    };
    for (const Case& c :
         {Case{0, 1, 1}, Case{1, 1, 1}, Case{20, 1, 1}, Case{21, 2, 3}, Case{400, 2, 21}, Case{401, 3, 24}}) {
        CDocument source;
        CDocument target;
        ASSERT_TRUE(source.Open(MakeMemory(SpellPages(c.pages))));
        const auto output = BSE::MakeObject<BSE::CMemoryStream>();
        ASSERT_TRUE(CDocumentCopier(source, target).SaveAs(output));

        CDocument copy;
        ASSERT_TRUE(copy.Open(output));
        const CTreeShape shape = Measure(copy.GetCatalog()["Pages"]);
        EXPECT_EQ(shape.pages, c.pages);
        EXPECT_EQ(shape.height, c.height) << c.pages;
        EXPECT_EQ(shape.nodes, c.nodes) << c.pages;
        EXPECT_TRUE(shape.isSound) << c.pages;
        // An assertion rather than an expectation, so that a wrong order is reported once and not
        // for each page behind it.
        for (int i = 1; i <= c.pages; ++i) ASSERT_EQ(copy.GetPage(i).GetAttribute("Number").GetInteger(), i);
    }
}

// Wrong counts don't matter, because the kids decide. A node is entered only once, which ends
// loops and drops a repeated branch, but a page that two nodes list counts twice. A kid of type
// Pages with neither Kids nor Count is taken for a page, while one with just a Count is not. Where
// the catalog leads to no tree, the pages are found by their type.
TEST(PageTree, FindsThePagesOfDamagedTrees) {
    struct Case {
        const char* fault;
        std::vector<std::string> objects; // behind the catalog
        std::vector<int> pages;           // their numbers N
    };
    const Case cases[] = {
        {"wrong counts",
         {"<</Type/Pages/Count -7/Kids[3 0 R 5 0 R]>>", "<</Type/Pages/Count 2000000000/Kids[4 0 R]>>",
          "<</Type/Page/N 1>>", "<</Type/Page/N 2>>"},
         {1, 2}},
        {"content among the pages",
         {"<</Type/Pages/Kids[4 0 R 3 0 R]>>", "<</Type/Page/N 1/Contents 4 0 R>>",
          SpellStream("/N 2", "q Q")},
         {1}},
        {"loops",
         {"<</Type/Pages/Kids[3 0 R 4 0 R]>>", "<</Type/Pages/Kids[2 0 R 4 0 R 3 0 R]>>", "<</N 1>>"},
         {1, 1}},
        {"a branch listed twice",
         {"<</Type/Pages/Kids[3 0 R 3 0 R]>>", "<</Type/Pages/Kids[4 0 R]>>", "<</N 1>>"},
         {1}},
        {"kids without pages",
         {"<</Type/Pages/Kids[3 0 R null 9 0 R 7 4 0 R]>>", "<</Type/Pages/Count 1>>", "<</N 1>>"},
         {1}},
        {"one kid in place of the array", {"<</Type/Pages/Kids 3 0 R>>", "<</N 1>>"}, {1}},
        {"pages inside the node", {"<</Type/Pages/Kids[<</N 1>> <</N 2>>]>>"}, {1, 2}},
        {"a font in place of the tree", {"<</Type/Font>>", "<</Type/Page/N 1>>"}, {1}},
        {"pages that call themselves nodes",
         {"<</Type/Pages/Kids[3 0 R 4 0 R]>>", "<</Type/Pages/N 1/Contents[]>>", "<</Type/Pages/N 2>>"},
         {1, 2}},
        {"no tree", {"(lost)", "<</Type/Page/N 1>>", "<</Type/Page/N 2>>"}, {1, 2}},
    };
    for (const Case& c : cases) {
        std::vector<std::string> objects = c.objects;
        // The catalog goes in front as object 1, so the objects of each case are numbered from 2.
        objects.insert(objects.begin(), "<</Type/Catalog/Pages 2 0 R>>");
        CDocument document;
        ASSERT_TRUE(document.Open(MakeMemory(SpellFile(objects)))) << c.fault;
        std::vector<int> pages;
        for (int i = 1; i <= document.GetPageCount(); ++i)
            pages.push_back(document.GetPage(i).GetAttribute("N").GetInteger());
        EXPECT_EQ(pages, c.pages) << c.fault;
    }
}

// An empty Kids array, even a nested one, is a valid document without pages. If a kid is lost but
// a page remains, the document opens and reports PDF_E_PAGE. If no page remains though the tree
// counts some, refers to a lost kid, loops or has no Kids, opening fails with PDF_E_CORRUPT.
TEST(PageTree, TellsOfLostPagesAndIsNoEmptyDocumentWithoutThem) {
    const struct {
        const char* node;
        std::uint32_t code;
        bool isOpen;
    } cases[] = {
        {"<</Kids[]>>", 0, true},
        {"<</Kids[<</Kids[]>>]>>", 0, true},
        {"<</Kids[9 0 R<</Type/Page>>]>>", PDF_E_PAGE, true},
        {"<</Count 1/Kids[9 0 R]>>", PDF_E_CORRUPT, false},
        {"<</Count 1/Kids[]>>", PDF_E_CORRUPT, false},
        {"<</Kids[<</Type/Pages/Count 1/Kids 9 0 R>>]>>", PDF_E_CORRUPT, false},
        {"<</Kids[2 0 R]>>", PDF_E_CORRUPT, false},
        {"<</Type/Pages>>", PDF_E_CORRUPT, false},
        {"null", PDF_E_CORRUPT, false},
    };
    for (const auto& [node, code, isOpen] : cases) {
        // Created anew for each case, so that the last code comes from this document, and declared
        // before it, so that it outlives it.
        BSE::CAPIErrorHandler errors;
        CDocument document(&errors);
        EXPECT_EQ(document.Open(MakeMemory(SpellFile({"<</Pages 2 0 R>>", node}))), isOpen) << node;
        EXPECT_EQ(errors.GetLastCode(), code) << node;
    }
}

// Nodes that share one long array of kids would make a page of every pair.
TEST(PageTree, BoundsWhatSmallFilesClaim) {
    // The root lists 3000 nodes, objects 4 to 3003, which all take object 3 as their Kids. That
    // array names the single page, object 3004, 3000 times, which would make 9,000,000 pages. The
    // file must still open, with far fewer.
    const int count = 3000;
    std::string kids;
    std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "", ""};
    for (int i = 0; i < count; ++i) {
        kids += std::to_string(i + 4) + " 0 R ";
        objects.push_back("<</Type/Pages/Kids 3 0 R>>");
    }
    objects[1] = "<</Type/Pages/Kids[" + kids + "]>>";
    const std::string page = std::to_string(count + 4) + " 0 R ";
    for (int i = 0; i < count; ++i) objects[2] += page;
    objects[2] = "[" + objects[2] + "]";
    objects.push_back("<</Type/Page>>");
    CDocument document;
    ASSERT_TRUE(document.Open(MakeMemory(SpellFile(objects))));
    EXPECT_LT(document.GetPageCount(), 20'000);
}

// A box that is incomplete or has no area gives way to the default of 612 by 792, even if the node
// above has a usable one. Swapped corners are put in order, and the crop box is cut to the media
// box, so 700 becomes 612 on the right. Rotate is returned as written: 450 isn't reduced to 90.
TEST(Pages, InheritBoxesAndRotation) {
    struct Case {
        const char* node;
        const char* page;
        CRect media;
        CRect crop;
        int rotation;
    };
    const Case cases[] = {
        {"", "", {0, 0, 612, 792}, {0, 0, 612, 792}, 0},
        {"/MediaBox[0 0 100 200]/Rotate 90", "", {0, 0, 100, 200}, {0, 0, 100, 200}, 90},
        {"/MediaBox[0 0 1 1]", "/MediaBox[200 100 0 0]/Rotate 450", {0, 0, 200, 100}, {0, 0, 200, 100}, 450},
        {"", "/MediaBox[0 0 5]", {0, 0, 612, 792}, {0, 0, 612, 792}, 0},
        {"/MediaBox[0 0 0 0]/CropBox[0 0 9 9]", "", {0, 0, 612, 792}, {0, 0, 9, 9}, 0},
        {"/MediaBox[0 0 1 1]", "/MediaBox[0 5 612 5]", {0, 0, 612, 792}, {0, 0, 612, 792}, 0},
        {"/CropBox[10 10 700 700]", "", {0, 0, 612, 792}, {10, 10, 612, 700}, 0},
    };
    for (const Case& c : cases) {
        CDocument document;
        // The page's Parent names object 4, which doesn't list it. The rotation of 7 there must
        // not show up, since the page inherits from the node whose Kids led to it.
        ASSERT_TRUE(document.Open(MakeMemory(
            SpellFile({"<</Type/Catalog/Pages 2 0 R>>", "<</Kids[3 0 R]" + std::string(c.node) + ">>",
                       "<</Parent 4 0 R" + std::string(c.page) + ">>", "<</Parent 4 0 R/Rotate 7>>"}))));
        const CPage page = document.GetPage(1);
        EXPECT_EQ(page.GetMediaBox(), c.media) << c.page;
        EXPECT_EQ(page.GetCropBox(), c.crop) << c.page;
        EXPECT_EQ(page.GetRotate(), c.rotation) << c.page;
        // Pages are numbered from 1, and a number outside the document gives an empty page.
        EXPECT_FALSE(document.GetPage(0));
        EXPECT_FALSE(document.GetPage(2));
    }
}

// Also where the nodes don't list their kids, and pages are found by their type.
TEST(Pages, InheritAtAnyDepth) {
    // Objects 2 to 999 are a chain of nodes with one kid each, and object 1000 is the page. With
    // "/Lost" in place of "/Kids" only the Parent entries lead up from the page. The rotation of
    // 180 in object 9 is nearer to it than the 90 in object 2 and wins, while the boxes and
    // resources come all the way from the top.
    constexpr int kPage = 1000;
    for (const std::string key : {"/Kids", "/Lost"}) {
        std::vector<std::string> objects{
            "<</Pages 2 0 R>>",
            "<</Type/Pages/MediaBox[0 0 9 9]/CropBox[1 1 8 8]/Rotate 90/Resources<</A 1>>" + key +
                "[3 0 R]>>"};
        for (int number = 3; number < kPage; ++number)
            objects.push_back("<</Parent " + std::to_string(number - 1) + " 0 R" + key + '[' +
                              std::to_string(number + 1) + " 0 R]" + (number == 9 ? "/Rotate 180>>" : ">>"));
        objects.push_back("<</Type/Page/Parent " + std::to_string(kPage - 1) + " 0 R>>");
        CDocument document;
        ASSERT_TRUE(document.Open(MakeMemory(SpellFile(objects))));
        const CPage page = document.GetPage(1);
        EXPECT_EQ(page.GetMediaBox(), CRect(0, 0, 9, 9)) << key;
        EXPECT_EQ(page.GetCropBox(), CRect(1, 1, 8, 8)) << key;
        EXPECT_EQ(page.GetRotate(), 180) << key;
        EXPECT_TRUE(page.GetResources()["A"]) << key;
    }
}

// The Contents array holds a stream, itself and a nested array with the same stream. The loop is
// skipped and the nested array is read in place, which leaves the stream twice.
TEST(Pages, JoinTheirContents) {
    CDocument document;
    ASSERT_TRUE(document.Open(MakeMemory(SpellFile({
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Parent 2 0 R/Contents 4 0 R>>",
        "[5 0 R 4 0 R [5 0 R]]",
        "<</Length 3>>\nstream\nBT \nendstream",
    }))));
    // Each part is the three bytes "BT ", and white space between them keeps the last token of one
    // from running into the next: 3 + 1 + 3 = 7 characters. Whatever follows the second part is
    // not compared.
    EXPECT_EQ(ReadText(document.GetPage(1).GetContentStream()).substr(0, 7), "BT  BT ");
}
