// The frame of the codec, documents and their pages: everything but the coding of pixels.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/codecs/jbig2/streams.h"
#include "tests/platform/testfolder.h"

namespace {

using namespace streams;

// Builds small streams out of segments, opens them through Host and checks result codes, messages,
// page counts and rows. Negative results are the library's error codes, such as -13 for data that
// end early and -16 for a page that doesn't exist. A document that Start hands out is closed with
// JB2_Document_End, and several tests then expect host.blocks to be 0. BlackBox gives a region 8
// pixels wide, from which the expected rows can be worked out. kWholePage, a zeroed region, asks
// for the whole page.
const JB2_Region kWholePage = {};

TEST(Jbig2Frame, TestsTheArgumentsOfStartFunctionsInOrder) {
    Host host;
    JB2_Compress_Handle* compression = nullptr;
    JB2_Document_Handle* document = nullptr;
    // The result names the first argument that is missing: -1 for the place of the handle, -2 for
    // the allocation callback, -3 for the release callback and, for documents, -4 for the read
    // callback. The arguments behind it are null as well and must not change the answer.
    EXPECT_EQ(JB2_Compress_Start(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(JB2_Compress_Start(&compression, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), -2);
    EXPECT_EQ(JB2_Compress_Start(&compression, Host::Alloc, &host, nullptr, nullptr, nullptr, nullptr), -3);
    EXPECT_EQ(JB2_Document_Start(&document, Host::Alloc, &host, Host::Free, &host, nullptr, nullptr, nullptr,
                                 nullptr),
              -4);

    // A handle of one kind isn't taken for one of the other kind.
    host.data = AnnexH();
    ASSERT_EQ(host.Start(document), 0);
    const std::uint8_t line = 0;
    EXPECT_EQ(JB2_Compress_Line(reinterpret_cast<JB2_Compress_Handle*>(document), &line), -1);
    EXPECT_EQ(JB2_Compress_Line(nullptr, &line), -1);
    // End takes the address of the handle so that it can clear it.
    EXPECT_EQ(JB2_Document_End(&document), 0);
    EXPECT_EQ(document, nullptr);
    EXPECT_EQ(host.blocks, 0);
}

TEST(Jbig2Frame, CutsLongMessagesAtSpacesAndEndsEachReport) {
    Host host;
    JB2_Document_Handle* document = nullptr;
    host.data = AnnexH();
    ASSERT_EQ(host.Start(document), 0);
    // Opening reports messages of its own, so they are dropped before the call under test.
    host.messages.clear();
    EXPECT_EQ(JB2_Document_Export_Document(document, nullptr, nullptr, 10), -7);
    using Messages = decltype(host.messages);
    // A report is its text and then an empty message with the same number, which tells the host
    // that it is complete.
    EXPECT_EQ(host.messages,
              (Messages{{91, "Invalid write callback passed to JB2_Document_Export_Document!"}, {91, ""}}));
    host.messages.clear();
    EXPECT_EQ(JB2_Document_Decompress_Page(document, {1, 2}, kWholePage, TakeLine, nullptr), -22);
    EXPECT_EQ(host.messages,
              (Messages{{91, "Scaling is not currently supported during decompression!"}, {91, ""}}));
    JB2_Document_End(&document);

    // The type is unknown, and the message about the bits of its header is longer than a line.
    host.messages.clear();
    // The header of segment 1 is written byte by byte. In 0x09 the upper three bits, the number of
    // segments referred to, are 0, while bits 0 and 3 are set. Bit 3 would belong to a third
    // reference, which this segment doesn't have.
    host.data = Segment(0, 48, 1, PageInfo(8, 1)) + Number(1) + Bytes{49, 0x09, 1} + Number(0);
    ASSERT_EQ(host.Start(document), 0);
    // Looked up by its beginning, because opening reports other things before it.
    const auto cut = std::find_if(host.messages.begin(), host.messages.end(),
                                  [](const auto& message) { return message.second.starts_with("Bit 3 of"); });
    ASSERT_LT(cut + 2, host.messages.end());
    EXPECT_EQ(cut[0].second, "Bit 3 of segment header retention flags non-zero (segment 1) !");
    EXPECT_EQ(cut[1], (std::pair<std::int32_t, std::string>(11, "")));
    JB2_Document_End(&document);
}

TEST(Jbig2Document, OpensEveryOrganisation) {
    const Bytes info = PageInfo(8, 2), box = BlackBox(1, 0, 1);
    const Bytes id = Hex("974A42320D0A1A0A");
    const Bytes segments = Segment(0, 48, 1, info) + Segment(1, 38, 1, box);
    const std::uint32_t boxLength = static_cast<std::uint32_t>(box.size());
    // Random access puts the headers together and the data behind them in the same order, so the
    // lengths given here are the way to find each segment's data. 19 is the size of a page info:
    // four numbers, a flag byte and two bytes about stripes.
    const Bytes headers = Header(0, 48, 1, {}, 19) + Header(1, 38, 1, {}, boxLength);
    const Bytes end = Header(2, 51, 0, {}, 0);
    // In the byte after the signature, bit 0 means sequential and bit 1 an unknown page count, in
    // which case no count follows; 5 sets a reserved bit. The expected page count is the larger of
    // the header's and the highest page that a segment belongs to: 1 and page 3 give 3, 5 and page
    // 1 give 5, 0 and page 1 give 1.
    const struct {
        const char* name;
        Bytes data;
        std::uint32_t pages;
        const char* message;
    } cases[] = {
        {"embedded", segments, 1, "Unknown or embedded file format organisation"},
        {"length unknown",
         Segment(0, 48, 1, info) + Header(1, 38, 1, {}, unknownLength) + box + Hex("0000") + Number(1), 1,
         "Generic region length is unknown, search end marker..."},
        {"sequential", id + Bytes{1} + Number(1) + segments + end, 1, "Sequential file format organisation"},
        {"without page count", id + Bytes{3} + segments, 1, "Number of pages in file  :  unknown"},
        {"page count too low", id + Bytes{1} + Number(1) + segments + Segment(2, 48, 3, info), 3,
         "Incorrect number of pages indicated!"},
        {"page count higher", id + Bytes{1} + Number(5) + segments, 5, ""},
        {"no pages by the header", id + Bytes{1} + Number(0) + segments, 1,
         "Assuming single page and attempting to decompress!"},
        {"reserved bits", id + Bytes{5} + Number(1) + segments, 1,
         "Bits 2-7 of JBIG2 file header flags non-zero!"},
        {"random access", id + Bytes{0} + Number(1) + headers + end + info + box, 1,
         "Random-access file format organisation"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        Host host;
        host.data = test.data;
        JB2_Document_Handle* document = nullptr;
        ASSERT_EQ(host.Start(document), 0);
        EXPECT_TRUE(host.Said(test.message));
        std::uint32_t pages = 0;
        EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_PAGE_COUNT, &pages), 0);
        EXPECT_EQ(pages, test.pages);
        EXPECT_EQ(Decode(document).rows, (std::vector<std::string>{"........", "########"}));

        // What is written out is the same document.
        if (test.pages == 1) {
            Host copy;
            EXPECT_EQ(DecodeData(copy, Export(document, 10)).rows, Decode(document).rows);
        }
        EXPECT_EQ(JB2_Document_End(&document), 0);
        EXPECT_EQ(host.blocks, 0);
    }
}

TEST(Jbig2Document, RefusesBrokenHeaders) {
    const Bytes info = Segment(0, 48, 1, PageInfo(8, 2));
    // The upper three bits of 0xA0 give 5 references, where the short form of the header may count
    // 0 to 4. 1 | 2 << 2 = 9 chooses Huffman coding and a table number of 2. The last three cases
    // hold a box of 10 rows with no length: the row count behind it says 9, which is too few, then
    // 11, which is too many, and in the end is missing together with the end marker.
    const struct {
        Bytes data;
        std::int32_t result;
        const char* message;
    } cases[] = {
        {Hex("00000000 30 00"), -14, "Invalid file -- can't read first 8 bytes of file!"},
        {info + Number(1) + Bytes{38, 0xA0, 1} + Number(0), -14,
         "Invalid segment header - invalid read count and retention flags!"},
        {Segment(0, 0, 1, Bytes{0, 1 | 2 << 2} + Number(0) + Number(0)), -14,
         "Symbol dictionary header - invalid SDHUFFDH value of 2!"},
        {info + Segment(1, 0, 1, {}) + Segment(2, 38, 1, BlackBox(2, 0, 0)), -13,
         "Symbol dictionary header - unable to read flags!"},
        {info + Header(1, 38, 1, {}, unknownLength) + BlackBox(10, 0, 0) + Hex("0000") + Number(9), -22,
         " Decoding of incomplete generic regions is currently not supported"},
        {info + Header(1, 38, 1, {}, unknownLength) + BlackBox(10, 0, 0) + Hex("0000") + Number(11), -19,
         " Invalid row count for generic region segment"},
        {info + Header(1, 38, 1, {}, unknownLength) + BlackBox(10, 0, 0), -13,
         " Can't find segment end marker"},
    };
    for (const auto& test : cases) {
        Host host;
        JB2_Document_Handle* document = nullptr;
        host.data = test.data;
        EXPECT_EQ(host.Start(document), test.result) << test.message;
        EXPECT_TRUE(host.Said(test.message)) << test.message;
        // A failed Start hands out no handle, so there is nothing to end and the blocks must be
        // gone already.
        EXPECT_EQ(document, nullptr);
        EXPECT_EQ(host.blocks, 0);
    }
}

TEST(Jbig2Document, InsertsPagesWithWhatTheyReferTo) {
    Host host, sourceHost;
    JB2_Document_Handle *document = nullptr, *source = nullptr;
    host.data = Segment(0, 48, 1, PageInfo(8, 1)) + Segment(1, 38, 1, BlackBox(1, 0, 0)) +
                Segment(2, 49, 1, {}) + Segment(3, 51, 0, {});
    sourceHost.data = AnnexH();
    ASSERT_EQ(host.Start(document), 0);
    ASSERT_EQ(sourceHost.Start(source), 0);
    // The second argument is the place in the target, the fourth the page of the source, both from
    // 0. The source has no page 1. The target has one page, so places 0 and 1 are possible and 2
    // isn't; after the first copy it has two, and place 2 appends.
    EXPECT_EQ(JB2_Document_Insert_Page(document, 0, source, 1), -16);
    EXPECT_EQ(JB2_Document_Insert_Page(document, 2, source, 0), -16);
    ASSERT_EQ(JB2_Document_Insert_Page(document, 0, source, 0), 0);
    ASSERT_EQ(JB2_Document_Insert_Page(document, 2, source, 0), 0);
    JB2_Document_End(&source); // the copies must live without it

    // The page that was current still is, one place further.
    std::uint32_t width = 0;
    EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_WIDTH, &width), 0);
    EXPECT_EQ(width, 8);
    Host copyHost;
    JB2_Document_Handle* copy = nullptr;
    copyHost.data = Export(document, 10);
    ASSERT_EQ(copyHost.Start(copy), 0);
    EXPECT_FALSE(copyHost.Said("Invalid segment numbering -- segment numbers must be ascending!"));
    // The same source page is now in the document twice, so its segments need new numbers and
    // references that go with them. Reading the export back shows whether both copies still find
    // their dictionaries.
    for (JB2_Document_Handle* each : {document, copy}) {
        EXPECT_EQ(Decode(each, 0).rows, spelled);
        EXPECT_EQ(Decode(each, 1).rows, std::vector<std::string>{"########"});
        EXPECT_EQ(Decode(each, 2).rows, spelled);
        EXPECT_EQ(JB2_Document_Set_Page(each, 3), -16);
        EXPECT_TRUE(Export(each, 100).empty());
    }
    JB2_Document_End(&copy);
    JB2_Document_End(&document);
}

TEST(Jbig2Document, ShowsThePageInsertedIntoAnEmptyDocument) {
    Host host, sourceHost;
    JB2_Document_Handle *document = nullptr, *source = nullptr;
    host.data = Segment(0, 51, 0, {});
    sourceHost.data = Segment(0, 48, 1, PageInfo(8, 1)) + Segment(1, 38, 1, BlackBox(1, 0, 0));
    ASSERT_EQ(host.Start(document), 0);
    ASSERT_EQ(sourceHost.Start(source), 0);
    ASSERT_EQ(JB2_Document_Insert_Page(document, 0, source, 0), 0);
    JB2_Document_End(&source);
    std::uint32_t width = 0;
    // No page was selected at any time, so a width of 8 shows that the inserted page became the
    // current one.
    EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_WIDTH, &width), 0);
    EXPECT_EQ(width, 8);
    JB2_Document_End(&document);
}

TEST(Jbig2Document, ExportsPdfFilesThatOtherProgramsRead) {
    Host host, globalHost;
    JB2_Document_Handle *document = nullptr, *second = nullptr;
    Bytes info = PageInfo(2480, 3508);
    // Bytes 8 to 15 of a page info hold the two resolutions in pixels per metre. 11811 is 300 dpi,
    // so 2480 pixels become 2480 * 72 / 300 = 595.20 points and 3508 become 841.92, the size
    // expected in the PDF.
    for (int at : {8, 12}) std::copy_n(Number(11811).begin(), 4, info.begin() + at);
    host.data = Segment(0, 48, 1, info) + Segment(1, 38, 1, BlackBox(400, 16, 16));
    ASSERT_EQ(host.Start(document), 0);
    const auto textOf = [](const Bytes& bytes) { return std::string(bytes.begin(), bytes.end()); };
    const std::string plain = textOf(Export(document, 20));
    for (const char* part : {"/MediaBox   [0 0 595.20 841.92]\n", "    595.20 0 0 841.92 0 0 cm\n",
                             "/Size       7\n", "/Kids     [ 6 0 R\n", "xref\n0 7\n0000000000 65535 f \n"}) {
        EXPECT_NE(plain.find(part), std::string::npos) << part;
    }
    // The number behind startxref has to be the byte offset of the cross-reference table, since
    // readers begin there. The 10 skips the word and its line break.
    EXPECT_EQ(std::stoul(plain.substr(plain.find("startxref\n") + 10)), plain.find("xref\n0 7"));

    globalHost.data = AnnexH();
    ASSERT_EQ(globalHost.Start(second), 0);
    // This document has a dictionary that belongs to no single page. In a PDF such segments go
    // into a stream of their own, which the page's image names as JBIG2Globals.
    ASSERT_EQ(JB2_Document_Insert_Page(second, 1, document, 0), 0);
    const std::string shared = textOf(Export(second, 20));
    EXPECT_NE(shared.find("     /DecodeParms      [ << /JBIG2Globals 3 0 R >>]\n"), std::string::npos);
    JB2_Document_End(&document);
    JB2_Document_End(&second);

    const TestFolder folder;
    const std::string pdf = folder.Bytes("shared.pdf"), image = folder.Bytes("page.pbm");
    folder.Write("shared.pdf", shared);
    // Both commands run through the shell, so qpdf and mutool have to be installed: a missing
    // program gives a non-zero status just like a failed check.
    EXPECT_EQ(std::system(("qpdf --check " + pdf + " > /dev/null 2>&1").c_str()), 0);
    // At 72 dpi the first page has its own size in pixels.
    const std::string draw = "mutool draw -q -r 72 -o " + image + " " + pdf + " 1 2> /dev/null";
    ASSERT_EQ(std::system(draw.c_str()), 0);
    const std::string pixels = folder.Read("page.pbm");
    ASSERT_GE(pixels.size(), 40u);
    Page page;
    // A raw PBM ends with its rows, each padded to whole bytes: 37 pixels take 5 bytes and 8 rows
    // take 40. Counting from the end avoids parsing the header.
    const auto* rows = reinterpret_cast<const std::uint8_t*>(pixels.data() + pixels.size() - 40);
    for (int row = 0; row < 8; ++row) TakeLine(rows + 5 * row, 0, 37, 1, &page);
    EXPECT_EQ(page.rows, spelled);
}

TEST(Jbig2Page, ComposesRegionsWithTheRightOperator) {
    // A box over the middle of a page that is black (flag 4), once with each operator.
    const struct {
        std::uint8_t pageFlags, regionOperator;
        const char* row;
    } cases[] = {
        {0x40, 0, "..########.."}, {0x44, 2, "##........##"}, {0x44, 1, "############"},
        {0x40, 3, "............"}, {0x40, 4, "..########.."}, {0x40, 1, "............"},
        {0x14, 0, "##........##"}, // the page's operator counts, not the region's
        {0x08, 4, "............"},
    };
    for (const auto& test : cases) {
        Host host;
        const Page page = DecodeData(host, Segment(0, 48, 1, PageInfo(12, 3, test.pageFlags)) +
                                               Segment(1, 38, 1, BlackBox(1, 2, 1, test.regionOperator)));
        ASSERT_EQ(page.result, 0);
        ASSERT_EQ(page.rows.size(), 3u);
        EXPECT_EQ(page.rows[1], test.row) << int{test.pageFlags} << ' ' << int{test.regionOperator};
        // The box lies in row 1 alone, so row 0 has to keep the default pixel.
        EXPECT_EQ(page.rows[0], std::string(12, test.pageFlags & 4 ? '#' : '.'));
    }
}

TEST(Jbig2Page, HandsOutTheAskedPart) {
    Host host;
    JB2_Document_Handle* document = nullptr;
    host.data = Segment(0, 48, 1, PageInfo(20, 4)) + Segment(1, 38, 1, BlackBox(2, 5, 1));
    ASSERT_EQ(host.Start(document), 0);
    // A region is left, right, top and bottom, the second and fourth lying just outside. Columns 3
    // to 10 of row 1 meet a box over columns 5 to 12, which leaves two white pixels and six black
    // ones.
    EXPECT_EQ(Decode(document, 0, {3, 11, 1, 2}).rows, std::vector<std::string>{"..######"});
    EXPECT_EQ(Decode(document, 0, {0, 20, 2, 4}).rows,
              (std::vector<std::string>{".....########.......", "...................."}));
    // One column too many, a span without columns, and one row too many.
    for (const JB2_Region region :
         {JB2_Region{0, 21, 0, 1}, JB2_Region{5, 5, 0, 1}, JB2_Region{0, 20, 0, 5}}) {
        EXPECT_EQ(Decode(document, 0, region).result, -22);
    }
    // {2, 2} is accepted where {1, 2} is refused, as equal numbers mean no scaling. The callback
    // returns the first byte of its line: ..###### is 0011 1111, 0x3F or 63. A value other than 0
    // counts as a failure of the callback and comes back as the result of the call.
    EXPECT_EQ(JB2_Document_Decompress_Page(
                  document, {2, 2}, {3, 11, 1, 2},
                  [](const std::uint8_t* line, std::uint32_t, std::uint32_t, std::uint32_t, void*) {
                      return std::int32_t{line[0]};
                  },
                  nullptr),
              0x3F);
    EXPECT_TRUE(host.Said("Error code 63 returned by output callback function!"));
    JB2_Document_End(&document);
}

TEST(Jbig2Page, TakesAnUnknownHeightFromTheStripes) {
    const Bytes start = Segment(0, 48, 1, PageInfo(8, 0xFFFFFFFF));
    Host host;
    // An end of stripe carries the number of its last row. The last one here says 3, so the page
    // has 4 rows, and the box of 9 rows that starts at row 2 is cut after two.
    const Page page =
        DecodeData(host, start + Segment(1, 50, 1, Number(1)) + Segment(2, 38, 1, BlackBox(9, 0, 2)) +
                             Segment(3, 50, 1, Number(3)));
    EXPECT_EQ(page.result, 0);
    EXPECT_EQ(page.rows, (std::vector<std::string>{"........", "........", "########", "########"}));
    // With no stripe to tell the height, the page comes out as a single row.
    EXPECT_EQ(DecodeData(host, start).rows.size(), 1u);
}

TEST(Jbig2Page, TellsWhenRegionsWillBeMissing) {
    const Bytes info = Segment(0, 48, 1, PageInfo(8, 1));
    const Bytes generic = RegionInfo(8, 1, 0, 0);
    const Bytes text = generic + Hex("0000") + Number(1) + Hex("FFAC");
    const Bytes retained = Hex("0200 03FFFDFF02FEFEFE") + Number(0) + Number(0) + Hex("FFAC");
    // Types 36, 4 and 20 are intermediate regions, which aren't drawn on the page themselves, and
    // 42 refines what is there. 0x0200 in the dictionary's flags asks for its coding contexts to
    // be kept.
    const struct {
        const char* message;
        Bytes segments;
    } cases[] = {
        {"Unsupported generic region segment!", Segment(1, 36, 1, BlackBox(1, 0, 0))},
        {"Unsupported generic region segment!", Segment(1, 42, 1, generic)},
        {"Unsupported generic region segment!", Segment(1, 38, 1, generic + Bytes(30, 0x10))},
        {"Unsupported text region segment!", Segment(1, 4, 1, text)},
        {"Unsupported halftone region segment!", Segment(1, 20, 1, generic)},
        {"Context retention in symbol dictionary not yet supported!",
         Segment(1, 0, 1, retained) + Segment(2, 6, 1, text, {1})},
        // The same one dictionary further away.
        {"Context retention in symbol dictionary not yet supported!",
         Segment(1, 0, 1, retained) +
             Segment(2, 0, 1, Hex("0000 03FFFDFF02FEFEFE") + Number(0) + Number(0), {1}) +
             Segment(3, 6, 1, text, {2})},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.message);
        Host host;
        host.data = info + test.segments;
        JB2_Document_Handle* document = nullptr;
        ASSERT_EQ(host.Start(document), 0);
        // 7 is neither of the answers, so a call that leaves the value alone is noticed.
        std::uint32_t decodable = 7;
        EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_DECODABLE, &decodable), 0);
        EXPECT_EQ(decodable, 0u);
        EXPECT_TRUE(host.Said(test.message));
        // The page opens and decodes without the region and stays white, so the property and the
        // message are what tells the caller that something is missing.
        EXPECT_EQ(Decode(document).rows, std::vector<std::string>{"........"});
        JB2_Document_End(&document);
    }
}

TEST(Jbig2Page, SurvivesEveryFailedAllocation) {
    std::int64_t allowed = 0;
    // Each round lets one more allocation succeed, so the failure moves step by step through
    // opening and decoding. A failed round has to answer -5 and return its blocks; the first that
    // gets through has to give the right picture. allowed is then the number of allocations
    // needed, and the check for more than 20 shows that many places were tried.
    for (; allowed < 10000; ++allowed) {
        Host host;
        host.allocationsLeft = allowed;
        const Page page = DecodeData(host, AnnexH());
        ASSERT_EQ(host.blocks, 0) << allowed;
        if (page.result == 0) {
            EXPECT_EQ(page.rows, spelled);
            break;
        }
        ASSERT_EQ(page.result, -5) << allowed;
    }
    EXPECT_GT(allowed, 20);
}

TEST(Jbig2Page, TellsWhenDataAreMissing) {
    const Bytes info = Segment(0, 48, 1, PageInfo(8, 4));
    const Bytes box = Segment(1, 38, 1, BlackBox(4, 0, 0));
    // The height is unknown and the second stripe has no end. The case that adds segment 4 closes
    // it at row 3, which makes the page complete.
    const Bytes striped = Segment(0, 48, 1, PageInfo(8, UINT32_MAX)) + Segment(1, 38, 1, BlackBox(2, 0, 0)) +
                          Segment(2, 50, 1, Number(1)) + Segment(3, 38, 1, BlackBox(2, 0, 2));
    // Start succeeds in each case, so the property alone tells damaged data from whole ones. Zeros
    // or blanks behind the last segment are padding and do no harm, while the same zeros in front
    // of a region make the page incomplete. One byte cut off the end of the box is enough for a 0.
    const struct {
        const char* what;
        Bytes data;
        std::uint32_t decodable;
    } cases[] = {
        {"whole", info + box, 1},
        {"zeros behind the data", info + box + Bytes(100), 1},
        {"zeros between the data", info + Bytes(100) + box, 0},
        {"blanks and ends of line behind the data", info + box + Bytes{' ', '\r', '\n', '\n'}, 1},
        {"cut in a header", info + box + Number(2) + Bytes{38}, 0},
        {"cut in a region", info + Bytes(box.begin(), box.end() - 1), 0},
        {"cut in a dictionary", info + Header(1, 0, 1, {}, 100) + Bytes(5), 0},
        {"unknown segment", info + Segment(1, 45, 1, Bytes(3)) + box, 0},
        {"last stripe closed", striped + Segment(4, 50, 1, Number(3)), 1},
        {"last stripe open", striped, 0},
    };
    for (const auto& test : cases) {
        Host host;
        host.data = test.data;
        JB2_Document_Handle* document = nullptr;
        ASSERT_EQ(host.Start(document), 0) << test.what;
        std::uint32_t decodable = 7;
        EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_DECODABLE, &decodable), 0) << test.what;
        EXPECT_EQ(decodable, test.decodable) << test.what;
        JB2_Document_End(&document);
    }
}

} // namespace
