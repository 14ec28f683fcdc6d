/*
 * Checks the XML reader by round trips: text is parsed from memory into a CDocument, and its root
 * element is serialized and compared with the expected string. Sound and damaged input both go
 * this way, the damaged with a recorder that must have caught something. Further tests look at the
 * line numbers in reports, the paths of nodes and the refusal of huge trees.
 */
#include "metadata/xml/document.h"

#include "base/streams/memory.h"
#include "tests/metadata/notation.h"

#include <gtest/gtest.h>

using namespace XML;

namespace {

bool Parse(CDocument& document, std::string_view text) {
    BSE::CObjectPtr<BSE::CMemoryStream> input =
        new BSE::CMemoryStream({reinterpret_cast<const unsigned char*>(text.data()), text.size()});
    return document.Parse(*input);
}

} // namespace

TEST(XmlDocument, WritesWhatItReadAndIndentsWhereBlanksDoNotCount) {
    // Indentation goes only where an element holds no text. In the second case <a> has just <b>
    // and is broken into lines, while <b> holds "x" and stays on one, since added blanks would
    // become content. A carriage return is written as &#13; because a parser would read a bare one
    // as a line feed.
    const struct {
        const char* text;
        const char* written;
    } cases[] = {
        {"<a><b/><c d = '1'></c></a>", "<a>\n  <b/>\n  <c d=\"1\"/>\n</a>"},
        {"<a><b>x<c><d/></c></b></a>", "<a>\n  <b>x<c><d/></c></b>\n</a>"},
        {"<a> <b/><!-- c --><![CDATA[<&]]></a>", "<a> <b/>&lt;&amp;</a>"},
        {"<a b='&lt;&amp;&quot;&#13;&#10;\u00E4'>&amp;\u00E4&#13;\"</a>",
         "<a b=\"&lt;&amp;&quot;&#13;&#10;&#xE4;\">&amp;\u00E4&#13;\"</a>"},
        {"<x:a xmlns:x='u' x:b='1' xml:lang='de'><c xmlns='v'/><?p q?></x:a>",
         "<x:a xmlns:x=\"u\" x:b=\"1\" xml:lang=\"de\">\n  <c xmlns=\"v\"/>\n  <?p q?>\n</x:a>"},
    };
    for (const auto& [text, written] : cases) {
        CDocument document;
        ASSERT_TRUE(Parse(document, text)) << text;
        EXPECT_EQ(Serialize(*document.GetDocumentElement()), written);
    }
}

TEST(XmlDocument, KeepsWhatDamageLeaves) {
    // A stray ampersand becomes text, but real references are resolved just once: "&#x26;amp;"
    // reads as "&amp;" and is written "&amp;amp;".
    const struct {
        const char* text;
        const char* written;
    } cases[] = {
        {"<a><b>x & y</b><c>\bz</c></a>", "<a>\n  <b>x &amp; y</b>\n  <c>z</c>\n</a>"},
        {"<a b='J&J&amp;&lt;&apos;'>J&J&amp;&lt;&gt;&quot;&apos;&#38;&#x26;amp;&amp;lt;AT&T;&</a>",
         "<a b=\"J&amp;J&amp;&lt;'\">J&amp;J&amp;&lt;&gt;\"'&amp;&amp;amp;&amp;lt;AT&amp;T;&amp;</a>"},
        {"\n<?xml version='1.0'?><a>x &amp; y</a>", "<a>x &amp; y</a>"},
        // What has no references stays as it is, and so does what follows it.
        {"<a>&<![CDATA[&amp;<!--]]>&<!--<![CDATA[-->&<?p &lt;&?>&</a>",
         "<a>&amp;&amp;amp;&lt;!--&amp;&amp;<?p &lt;&?>&amp;</a>"},
        {"<a><b>x</b><c>y", "<a>\n  <b>x</b>\n  <c>y</c>\n</a>"},
        {"<a>x</a><a>y</a>", "<a>x</a>"},
    };
    for (const auto& [text, written] : cases) {
        CErrorRecorder reports;
        CDocument document(&reports);
        ASSERT_TRUE(Parse(document, text)) << text;
        EXPECT_EQ(Serialize(*document.GetDocumentElement()), written);
        // Parse returns true for repaired input, so the reports are the only sign of damage.
        EXPECT_FALSE(reports.codes.empty()) << text;
    }
    // Some versions of libxml2 keep what XML has no character for.
    CDocument document;
    ASSERT_TRUE(Parse(document, "<a>&#8;z</a>"));
    const std::string written = Serialize(*document.GetDocumentElement());
    EXPECT_TRUE(written == "<a>z</a>" || written == "<a> z</a>") << written;
}

TEST(XmlDocument, ReportsWhereSomethingIsWrong) {
    CErrorRecorder reports;
    CDocument document(&reports);
    EXPECT_FALSE(Parse(document, ""));
    EXPECT_TRUE(Parse(document, "<a>\n<b></a>"));
    // The recorder spans both parses, so index 1 relies on the empty text having left one entry
    // before.
    ASSERT_GE(reports.texts.size(), 2) << testing::PrintToString(reports.texts);
    EXPECT_TRUE(reports.texts[1].starts_with("XML line 2:")) << reports.texts[1];

    ASSERT_TRUE(Parse(document, "<r><item/><other/><item b='1'/><item/></r>"));
    const auto children = document.GetDocumentElement()->GetChildElements();
    // An index counts only siblings of the same name, and a lone name gets none: the third child
    // below is item[2], for "other" does not count.
    EXPECT_EQ(children[1]->GetPath(), "/r/other");
    EXPECT_EQ(children[2]->GetAttributes()[0]->GetPath(), "/r/item[2]/@b");
}

// Some megabytes could fill the memory with a tree of tiny elements.
TEST(XmlDocument, RefusesMoreThanMetadataEverHold) {
    std::string text = "<r>";
    // Each element brings three attributes, so about 5.7 MB of text would make 1.2 million nodes.
    for (int i = 0; i < 300000; ++i) text += "<a b='' c='' d=''/>";
    CErrorRecorder reports;
    CDocument document(&reports);
    EXPECT_FALSE(Parse(document, text + "</r>"));
    EXPECT_FALSE(reports.codes.empty());
}
