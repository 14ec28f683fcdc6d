/*
 * Checks the scanner that splits PDF text into tokens, looks ahead for references, searches for
 * words and reads lines. Scan wraps a text in CPieces and a buffered stream, so the same input can
 * arrive in buffers of 1 byte or of full size; ReadAll and Describe turn the tokens into one
 * string to compare. The other tests call the scanner directly and also check its position, since
 * searches and reads continue from where the last one stopped.
 */
#include "pdf/core/scanner.h"

#include "base/errorcodes.h"
#include "base/streams/filter.h"
#include "base/streams/memory.h"
#include "tests/errorrecorder.h"

#include <gtest/gtest.h>

using namespace PDF;
using namespace std::string_literals;

namespace {

// A source with this buffer size hands out so many bytes at a time: tokens must not care where a buffer ends.
class CPieces final : public BSE::CDelegateFilter {
public:
    CPieces(std::string_view text, std::uint64_t size)
        : CDelegateFilter(BSE::MakeObject<BSE::CMemoryStream>(
              std::span(reinterpret_cast<const unsigned char*>(text.data()), text.size()))),
          m_size(size) {}
    [[nodiscard]] std::uint64_t GetBufferSize() const override { return m_size; }

private:
    std::uint64_t m_size;
};

CScanner Scan(std::string_view text, std::uint32_t version = 0x1700, BSE::IErrorContext* context = nullptr,
              std::uint64_t pieces = BSE::kBufferSize) {
    return CScanner(BSE::MakeObject<BSE::CBufferedInputStream>(BSE::MakeObject<CPieces>(text, pieces)),
                    context, CVersion(version));
}

// The prefix keeps an integer 4 apart from a real 4.000000 or a string. Other types appear as the
// number of their enumerator, so the expected texts depend on the order of TTokenType.
std::string Describe(CScanner& scanner) {
    switch (scanner.GetType()) {
    case TTokenType::Integer:
        return "i" + std::to_string(scanner.GetInteger());
    case TTokenType::Real:
        return "r" + std::to_string(scanner.GetReal());
    case TTokenType::String:
        return "s" + std::string(scanner.GetText());
    case TTokenType::Name:
        return "/" + std::string(scanner.GetText());
    default:
        return "t" + std::to_string(static_cast<int>(scanner.GetType()));
    }
}

std::string ReadAll(CScanner scanner) {
    std::string tokens;
    while (scanner.GetToken()) tokens += Describe(scanner) + "|";
    return tokens;
}

} // namespace

TEST(Scanner, ReadsTokens) {
    struct Case {
        std::string text;
        std::string tokens;
    };
    // Of several signs the last counts, and a lone one is 0. 1152921504606846976 is 2^60, the
    // largest integer kept; one more becomes a real, which prints alike because a double has only
    // 53 bits. In strings, \53 is octal for "+", and \0053 is the byte 5 followed by "3", as an
    // escape has at most three digits. The expected literal is split there, or C++ would read the
    // 3 as part of \x05. The odd digit in <41 5> is completed to 50, the letter P.
    const Case cases[] = {
        // Numbers, as writers produce them.
        {"12 -7 +3 0.5 -.25 4. .", "i12|i-7|i3|r0.500000|r-0.250000|r4.000000|r0.000000|"},
        {"12abc 1.2.3 +-5 -+5 - 1-2", "i12|r1.200000|i-5|i5|i0|i1|"},
        {"1152921504606846976 1152921504606846977 000000000000000000000000000001",
         "i1152921504606846976|r1152921504606846976.000000|i1|"},
        {"99999999999999999999", "r100000000000000000000.000000|"},
        {"0.1234567890123456789012345", "r0.123457|"},
        // Strings.
        {"(a(b)c)(\\n\\)\\q\\53\\0053)", "sa(b)c|s\n)q+\x05"
                                         "3|"},
        {"(a\\\nb)(a\r\nb)(a\rb)(a\\\r\nb)", "sab|sa\r\nb|sa\rb|sab|"},
        {"(open", "sopen|"},
        {"<41 5><><4G>7", "sAP|s|t22|i7|"},
        {"<4142", "sAB|"},
        // Names.
        {"/A/Name#20With/A#z/ /A#2 /A# 1", "/A|/Name With|/A#z|/|/A#2|/A#|i1|"},
        // Punctuation and comments.
        {"<<>>[]>%x\n%y\r1%", "t10|t11|t8|t9|t22|i1|"},
        {"<", "t22|"},
        // Keywords: what sticks to a long one is dropped.
        {"null nulls truex endobj1 endstreamx xrefs", "t1|t1|t3|t16|t13|t17|"},
        {"R obj stream trailer startxref", "t14|t15|t12|t18|t19|"},
        {"xre tr abc na nz )x { }a", "t20|t20|t20|t20|t20|t20|t20|t20|"},
        {"f n BDC", "t23|t24|t20|"},
    };
    // Buffers of 1 and 3 bytes split tokens, escapes and line ends at many places, and the result
    // must be the same as with a full buffer.
    for (const Case& c : cases)
        for (const std::uint64_t pieces : {std::uint64_t{1}, std::uint64_t{3}, BSE::kBufferSize})
            EXPECT_EQ(ReadAll(Scan(c.text, 0x1700, nullptr, pieces)), c.tokens) << c.text << " by " << pieces;
}

TEST(Scanner, KeepsLongNamesAndReportsThem) {
    CErrorRecorder errors;
    // 200 bytes are more than the 127 that PDF allows for a name. The name must come back uncut,
    // with a single warning.
    const std::string name(200, 'n');
    CScanner scanner = Scan("/" + name, 0x1700, &errors);
    scanner.GetToken();
    EXPECT_EQ(scanner.GetText(), name);
    EXPECT_EQ(errors.codes, std::vector<std::uint32_t>{PDF_W_NAMELENGTH});
}

TEST(Scanner, ReportsStringsAboveTheLimitOfTheVersion) {
    struct Case {
        std::uint32_t version;
        std::size_t length;
        bool isReported;
    };
    // Version 0x1400 accepts 65535 bytes and reports 70000, while 0x1701 already reports 40000 and
    // 0x1700 doesn't report 70000. The text keeps its full length either way.
    for (const Case& c : {Case{0x1400, 70000, true}, Case{0x1700, 70000, false}, Case{0x1701, 40000, true},
                          Case{0x1400, 65535, false}}) {
        CErrorRecorder errors;
        CScanner scanner = Scan("(" + std::string(c.length, 'x') + ")", c.version, &errors);
        scanner.GetToken();
        EXPECT_EQ(scanner.GetText().size(), c.length);
        EXPECT_EQ(errors.codes.size(), c.isReported ? 1u : 0u) << c.version;
    }
}

TEST(Scanner, SeesReferencesAhead) {
    struct Case {
        const char* text;
        bool isReference;
    };
    // A comment or several white spaces may separate the parts, and -0 still counts as a number.
    // In "1 0R" the R sticks to the number and is dropped with it, just as "12abc" reads as 12.
    const Case cases[] = {{"1 0 R", true},        {"1 0 R/", true}, {"1 0 0 R", false},  {"1 0", false},
                          {"1 0 r", false},       {"1 0 Rx", true}, {"1 %c\n0 R", true}, {"1 0 %c\nR", true},
                          {"1 0.0 R", false},     {"1 0R", false},  {"1/0 R", false},    {"1 -0 R", true},
                          {"1 0\r\n \tR]", true}, {"1", false},     {"1 (0) R", false}};
    for (const Case& c : cases) {
        for (const std::uint64_t pieces : {std::uint64_t{1}, BSE::kBufferSize}) {
            CScanner scanner = Scan(c.text, 0x1700, nullptr, pieces);
            scanner.GetToken();
            const std::int64_t position = scanner.GetPos();
            // The look ahead must leave no trace: the current token is still 1 and the position is
            // unchanged, so the caller can go on with the integer if no reference follows.
            EXPECT_EQ(scanner.IsReferenceAhead(), c.isReference) << c.text;
            EXPECT_EQ(scanner.GetInteger(), 1);
            EXPECT_EQ(scanner.GetPos(), position);
        }
    }
}

TEST(Scanner, FindsTextAcrossBuffers) {
    const std::string filler(20000, 'e');
    // The second word starts at 9 + 20000 + 8 = 20017. The eight letters "endstrea" before it are
    // a false start: after the mismatch the search has to begin again at that very "e".
    const std::string text = "endstream" + filler + "endstreaendstream" + filler;
    for (const std::uint64_t pieces : {std::uint64_t{5}, std::uint64_t{4096}, BSE::kBufferSize}) {
        CScanner scanner = Scan(text, 0x1700, nullptr, pieces);
        EXPECT_EQ(scanner.FindLiteral("endstream"), 0);
        // A search stops at the start of what it finds, so without moving on by one byte the next
        // would find position 0 again.
        scanner.SetPos(1);
        EXPECT_EQ(scanner.FindLiteral("endstream"), 20017);
        EXPECT_EQ(scanner.GetPos(), 20017);
        EXPECT_TRUE(scanner.GetToken());
        EXPECT_EQ(scanner.GetType(), TTokenType::EndStream);
        EXPECT_EQ(scanner.FindLiteral("endstream"), -1);

        EXPECT_TRUE(scanner.SeekToEnd());
        // Backward, each search goes on in front of the last hit, so no step is needed between
        // them: 20017, then 0, then nothing.
        EXPECT_EQ(scanner.FindLiteralBackward("endstream"), 20017);
        EXPECT_EQ(scanner.FindLiteralBackward("endstream"), 0);
        EXPECT_EQ(scanner.FindLiteralBackward("endstream"), -1);
    }
}

TEST(Scanner, FindsWhereStreamDataBegin) {
    struct Case {
        std::string text;
        std::int64_t start;
        bool isGood;
    };
    // Only "\r\n" or a single "\n" is a proper line end here. Spaces before it or a lone "\r" are
    // skipped too but make HasStreamEOL false. Of "\r\n\n" just two bytes are skipped, because the
    // second line feed already belongs to the data.
    const Case cases[] = {{"\r\nx", 2, true}, {"\nx", 1, true},   {" \r\nx", 3, false}, {"  \nx", 3, false},
                          {"\rx", 1, false},  {" \rx", 2, false}, {"x", 0, false},      {"\r\n\n", 2, true}};
    for (const Case& c : cases) {
        CScanner scanner = Scan(c.text, 0x1701);
        EXPECT_EQ(scanner.SkipStreamEOL(), c.start);
        EXPECT_EQ(scanner.HasStreamEOL(), c.isGood);
    }
}

TEST(Scanner, RemembersWhiteSpaceForPdfA) {
    struct Case {
        std::string text;
        bool isOneSpace, isOneEndOfLine, endsWithEndOfLine;
    };
    // The flags describe the white space before the token. "\r\n" is one line end, but "\n\r" is
    // two, so only endsWithEndOfLine holds; in "\n 1" the space comes last and none does.
    const Case cases[] = {{" 1", true, false, false},    {"\r\n1", false, true, true},
                          {"\n1", false, true, true},    {"1", false, false, false},
                          {"\n\r1", false, false, true}, {"\r\n\n1", false, false, true},
                          {"\n 1", false, false, false}};
    for (const Case& c : cases) {
        CScanner scanner = Scan(c.text, 0x1401);
        scanner.GetToken();
        EXPECT_EQ(scanner.GetWhiteSpace().isOneSpace, c.isOneSpace) << c.text;
        EXPECT_EQ(scanner.GetWhiteSpace().isOneEndOfLine, c.isOneEndOfLine) << c.text;
        EXPECT_EQ(scanner.GetWhiteSpace().endsWithEndOfLine, c.endsWithEndOfLine) << c.text;
    }
    // Keeping track of white space must not change the tokens, even where a sign stands alone
    // before a space.
    EXPECT_EQ(ReadAll(Scan("- 5", 0x1401)), ReadAll(Scan("- 5")));
}

TEST(Scanner, ReadsLines) {
    CScanner scanner = Scan("%PDF-1.4 and more\r\n\r\nnext word");
    std::string line;
    // The limit of 8 cuts the text, not the reading: the rest of the line is passed over, and so
    // is the empty line. That is 17 characters and two line ends of 2, hence position 21.
    EXPECT_TRUE(scanner.ReadLine(line, 8));
    EXPECT_EQ(line, "%PDF-1.4");
    EXPECT_EQ(scanner.GetPos(), 21);
    EXPECT_TRUE(scanner.ReadLine(line, 100));
    EXPECT_EQ(line, "next word");
    EXPECT_FALSE(scanner.ReadLine(line, 100));
}
