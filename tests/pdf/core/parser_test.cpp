/*
 * Parses short texts and writes the result back with the generator, so that a case is a pair of
 * strings. Content without a file and objects inside a file go by different rules: the first stops
 * at a word that doesn't fit, the second passes over it. Later tests cover shared values, extreme
 * nesting and the generator's own output, including its Format function.
 */
#include "pdf/core/parser.h"

#include "base/streams/memory.h"
#include "pdf/core/generator.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

#include <algorithm>

using namespace PDF;

namespace {

// A parser over plain text with no file behind it. ParseObject starts at the token already read,
// so the constructor fetches the first one; afterwards the scanner stands on the token that
// follows the value.
class CContent {
public:
    explicit CContent(std::string_view text)
        : m_parser(nullptr,
                   BSE::MakeObject<BSE::CBufferedInputStream>(BSE::MakeObject<BSE::CMemoryStream>(
                       std::span(reinterpret_cast<const unsigned char*>(text.data()), text.size())))) {
        m_parser.GetScanner().GetToken();
    }
    std::string Parse() { return Write(m_parser.ParseObject()); }
    CScanner& GetScanner() { return m_parser.GetScanner(); }

    // Line breaks become blanks to keep the expected texts on one line. The generator has to be
    // flushed before its output is looked at.
    static std::string Write(const CObjectPtr& object) {
        const auto output = BSE::MakeObject<BSE::CBufferStream>();
        CGenerator generator(output);
        generator.WriteObject(object);
        generator.Flush();
        std::string text(output->GetBuffer().begin(), output->GetBuffer().end());
        std::ranges::replace(text, '\n', ' ');
        return text;
    }

private:
    CParser m_parser;
};

} // namespace

TEST(Parser, ReadsValuesUpToWhatCantContinueThem) {
    struct Case {
        const char* text;
        const char* value;
        TTokenType next;
    };
    // A repeated key takes the later value but keeps its first place, and null entries are left
    // out. In the sixth case the missing ] is made up for by >>, which closes array and inner
    // dictionary, so C lands in the outer one.
    const Case cases[] = {
        {"[1 null [/A (b)] true] 5", "[1 null [/A (b)] true]", TTokenType::Integer},
        {"[1 2 R 3]", "[1 2]", TTokenType::Reference}, // no file, no references
        {"<</A 1/B null/C[]>>", "<< /A 1 /C [] >>", TTokenType::End},
        {"<</A 1 2>>", "<< /A 1 >>", TTokenType::Integer},
        {"<</A 1/B 3/A 2>> endobj", "<< /A 2 /B 3 >>", TTokenType::EndObj},
        {"<</A <</B[1 2>> /C 3>>", "<< /A << /B [1 2] >> /C 3 >>", TTokenType::End},
        {"[1 2 endobj", "[1 2]", TTokenType::EndObj},
        {"] 1", "null", TTokenType::ArrayEnd},
    };
    for (const Case& c : cases) {
        CContent content(c.text);
        EXPECT_EQ(content.Parse(), c.value) << c.text;
        EXPECT_EQ(content.GetScanner().GetType(), c.next) << c.text;
    }
}

// Other readers do the same, so such files are around.
TEST(Parser, PassesOverStrayWordsInFiles) {
    struct Case {
        const char* text;
        const char* value;
    };
    // After a complete value, the parser skips to the next key: in the second case 2, (x) and the
    // whole inner dictionary go, so its B doesn't turn up outside. In an array an unknown word
    // becomes null instead.
    const Case cases[] = {
        {"<</F/Arial Unicode MS/A 2 0 R>>", "<< /F /Arial /A 2 0 R >>"},
        {"<</A 1 2(x)<</B 3>>/C 4>>", "<< /A 1 /C 4 >>"},
        {"<</A[1 foo 2 R]/C 4", "<< /A [1 null 2 null] /C 4 >>"},
        {"<</A 1]/B[<</C 2]/D 3>>", "<< /A 1 /B [<< /C 2 >>] /D 3 >>"},
        {"<</A<</B 1 endobj", "<< /A << /B 1 >> >>"},
    };
    // The catalog is object 1, so case i is object i + 2.
    std::vector<std::string> objects = {"<</Type/Catalog>>"};
    for (const Case& c : cases) objects.push_back(c.text);
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile(objects))));
    for (std::uint32_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(CContent::Write(file.GetObject(i + 2).GetDirect()), cases[i].value);
}

TEST(Parser, KeepsEqualValuesOfAFileOnce) {
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile({"<</Type/Catalog>>", "[7 .5 /A [7 .5 /A 8 1.5 /B]]"}))));
    const CObjectPtr array = file.GetObject(2);
    // The first three elements equal the start of the inner array; the inner elements 3 to 5 are
    // 8, 1.5 and /B, which differ from them.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(array[i], array[3][i]) << i;
        EXPECT_NE(array[i], array[3][i + 3]) << i;
    }
    // Replacing an element changes the slot of this array, not the shared 7, which the inner array
    // still shows.
    array.SetAt(0, Make<CIntegerObject>(9));
    EXPECT_EQ(CContent::Write(array.GetDirect()), "[9 0.5 /A [7 0.5 /A 8 1.5 /B]]");
}

TEST(Parser, SkipsWhatNestsWithoutEnd) {
    // So many levels would exhaust the stack if each took a call of its own.
    const int depth = 1'000'000;
    CContent open(std::string(depth, '['));
    open.Parse();
    EXPECT_EQ(open.GetScanner().GetType(), TTokenType::End);

    // One more bracket encloses the million pairs. The 7 ends up in the outermost array just when
    // the closing brackets of skipped levels are counted too.
    CContent closed("[" + std::string(depth, '[') + std::string(depth, ']') + " 7] 8");
    const std::string value = closed.Parse();
    EXPECT_TRUE(value.ends_with("]]] 7]")) << value;
    EXPECT_EQ(closed.GetScanner().GetInteger(), 8);
}

TEST(Generator, WritesDirectObjects) {
    using namespace std::string_literals;
    const auto string = [](std::string bytes) { return Make<CStringObject>(CString(std::move(bytes))); };
    struct Case {
        CObjectPtr object;
        std::string text;
    };
    // Reals lose trailing zeros, and small ones get more than six decimals instead of becoming 0.
    // Strings are written in hexadecimal when escapes would prevail, as for two line breaks; a
    // single odd byte in Hello stays an octal escape.
    const Case cases[] = {
        {{}, "null"},
        {Make<CIntegerObject>(INT64_MIN), "-9223372036854775808"},
        {Make<CRealObject>(-0.0), "0"},
        {Make<CRealObject>(612), "612"},
        {Make<CRealObject>(2.0 / 3), "0.666667"},
        {Make<CRealObject>(1e-7), "0.0000001"},
        {Make<CRealObject>(-1e8), "-100000000"},
        {Make<CRealObject>(-1e10), "-10000000000.0"},
        {string(""), "<>"},
        {string("a(b"), "(a\\(b)"},
        {string("\0\xFF"
                "A"s),
         "<00FF41>"},
        {string("Hello\xE9"), "(Hello\\351)"},
        {string("\n\n"), "<0A0A>"},
        {Make<CNameObject>("A B#\xE9\x7F"), "/A#20B#23#E9\x7F"},
        {Make<CNameObject>(""), "/"},
        {Make<CArrayObject>(), "[]"},
        {Make<CDictionaryObject>(), "<< >>"},
    };
    for (const Case& c : cases) EXPECT_EQ(CContent::Write(c.object), c.text);
}

TEST(Generator, FormatsContent) {
    // The width counts the sign, so -12 becomes -0012, and it also cuts: 123 in two places leaves
    // 23.
    EXPECT_EQ(Format("%f %f %d %05d %2d", 0.5, 612.0, -3, -12, 123), "0.5 612 -3 -0012 23");
    // 3054 is BEE in hexadecimal. The euro sign has the byte 80, a character without a byte of its
    // own gives 95, and %u isn't known here and is copied as it stands.
    EXPECT_EQ(Format("%08x %X|%s|%S|%u%%", 3054, 255, static_cast<const char*>(nullptr), u"A\u4E00\u20AC", 1),
              "00000BEE FF|(null)|A\x95\x80|%u%");
    EXPECT_EQ(Format("\\101B%"), "AB%");
}
