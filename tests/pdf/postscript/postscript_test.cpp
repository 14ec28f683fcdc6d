/*
 * Checks the PostScript scanner and parser by comparing strings. Scan turns the tokens of a text
 * into tagged words, while RunProgram parses a program and writes the resulting font object
 * through the PDF generator. Both start from an in-memory stream, so no font files are needed.
 */
#include "pdf/postscript/parser.h"

#include "base/streams/memory.h"
#include "pdf/core/generator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

using namespace PS;

namespace {

BSE::CByteStreamPtr MakeInput(std::string_view text) {
    return BSE::MakeObject<BSE::CMemoryStream>(
        std::span(reinterpret_cast<const unsigned char*>(text.data()), text.size()));
}

// The tag keeps tokens of equal text but different type apart. Types without a case are spelt by
// their enumerator's number, so "#6" or "#10" in the expectations changes when TTokenType is
// reordered.
std::string Spell(const CScanner& scanner) {
    switch (scanner.GetType()) {
    case TTokenType::Integer:
        return "i" + std::to_string(scanner.GetInteger());
    case TTokenType::Real:
        return "r" + std::to_string(scanner.GetReal());
    case TTokenType::String:
        return "(" + std::string(scanner.GetText()) + ")";
    case TTokenType::Name:
        return "/" + std::string(scanner.GetText());
    case TTokenType::Operator:
        return "op:" + std::string(scanner.GetText());
    case TTokenType::ExecutableName:
        return "x:" + std::string(scanner.GetText());
    case TTokenType::Invalid:
        return "?";
    case TTokenType::End:
        return "end";
    default:
        return "#" + std::to_string(static_cast<int>(scanner.GetType()));
    }
}

// An invalid token does not end the scan: it is spelt "?" and the loop goes on until NextToken
// returns false.
std::string Scan(std::string_view text) {
    CScanner scanner(MakeInput(text));
    std::string tokens;
    while (scanner.NextToken()) tokens += (tokens.empty() ? "" : " ") + Spell(scanner);
    return tokens;
}

// The codes' numbers are name enough.
constexpr std::array<std::string_view, 3> kEncoding{".notdef", "space", "A"};

// The generator is flushed before its buffer is read, so that no output is still held back. Line
// breaks become spaces to let each expected font fit in one string; a program that defines no font
// yields "null".
std::string RunProgram(std::string_view program, bool& succeeded) {
    CParser parser(MakeInput(program), kEncoding);
    succeeded = parser.Parse();
    const auto output = BSE::MakeObject<BSE::CBufferStream>();
    PDF::CGenerator generator(output);
    generator.WriteObject(parser.GetFont());
    generator.Flush();
    std::string text(output->GetBuffer().begin(), output->GetBuffer().end());
    std::ranges::replace(text, '\n', ' ');
    return text;
}

} // namespace

TEST(PostScriptScanner, CutsTextIntoTokens) {
    using namespace std::string_literals;
    // An octal escape takes at most three digits, so \0123 is a line feed followed by "3". An odd
    // hex digit is padded with zero: <4> is 0x40, "@". In base 85, "z" stands for four zero bytes
    // but not inside a group, and "uuuuu" exceeds 32 bits. 16#FFFFFFFF wraps to -1, whereas
    // decimal 2147483648 turns into a real.
    const std::pair<std::string, std::string> cases[] = {
        {"(a(b)c\\101\\0123) (\\q\r) (a\\\r\nb) (open", "(a(b)cA\n3) (q\n) (ab) (open)"},
        {"<48 65 6C6C 6F> <4> <4G 1> 7 <", "(Hello) (@) ? i7 ()"},
        {"<~87cURDZ~> <~z~> <~!z~> <~!~> <~uuuuu~>", "(Hello) ("s + std::string(4, '\0') + ") ? ? ?"},
        {"/A#42C / /C# [x]%c\r\n}>", "/ABC / /C# #6 x:x #7 #9 ?"},
        {"16#FF 8#777 16#FFFFFFFF 2147483648 -5 +5", "i255 i511 i-1 r2147483648.000000 i-5 i5"},
        {"-.5 1e+2 1E2 1.5e-3 4. 1e-999999999999",
         "r-0.500000 r100.000000 r100.000000 r0.001500 r4.000000 r0.000000"},
        {"12abc - . -| def currentfile eexec <</a>>",
         "x:12abc x:- x:. x:-| op:def op:currentfile x:eexec #10 /a #11"},
    };
    for (const auto& [text, tokens] : cases) EXPECT_EQ(Scan(text), tokens) << text;
    // The string is cut to 65535 characters and the name to 127. The sum counts two parentheses,
    // one space and the name's slash; text beyond a limit is dropped rather than returned as
    // another token.
    EXPECT_EQ(Scan("(" + std::string(70000, 'a') + ") /" + std::string(200, 'b')).size(),
              65535 + 2 + 1 + 128);
}

// A few coded bytes can hold more text than anybody reads.
TEST(PostScriptScanner, EndsWhereNoProgramGoesOn) {
    CScanner scanner(MakeInput(std::string(std::size_t{1} << 24, ' ') + "5"));
    EXPECT_FALSE(scanner.NextToken());
}

TEST(PostScriptParser, BuildsFonts) {
    struct Case {
        std::string_view program;
        std::string_view font;
        bool succeeds;
    };
    // RD skips a single separator and then takes its count of raw bytes, hence 0D0A survives. A
    // Subrs index of 9 in an array of 3 is ignored without failure. StandardEncoding yields the
    // names given to the parser. A font already defined is kept when a later operator fails, and a
    // dictionary put into itself leaves no entry, so writing the font ends.
    const Case cases[] = {
        {"10 dict begin /FontName /A def currentdict end /A exch definefont", "<< /FontName /A >>", true},
        {"/F 1 def", "null", true},
        {"1 dict begin /a 2 RD \r\n ND /b 1 -| x |- currentdict end /A exch definefont pop",
         "<< /a <0D0A> /b (x) >>", true},
        {"2 dict begin /Subrs 3 array dup 1 2 RD ab NP dup 9 1 RD c NP def currentdict end /A exch "
         "definefont",
         "<< /Subrs [null (ab) null] >>", true},
        {"2 dict begin /Encoding StandardEncoding def /M [1 null 2] def currentdict end /A exch definefont ",
         "<< /Encoding [/.notdef /space /A] >>", true},
        {"4 dict begin /P {1 {exch} if} readonly def /D << /K true >> def currentdict end /A exch definefont "
         "closefile showpage garbage",
         "<< /P [1 [/exch] /if] /D << /K true >> >>", true},
        // The second set of outlines stays out.
        {"3 dict dup /F 1 put /k /v 2 index /C 1 dict dup begin /a 1 RD x ND end put 2 index /C 2 put "
         "pop /A exch definefont",
         "<< /F 1 /C << /a (x) >> >>", true},
        {"/A 1 dict definefont /B findfont pop myprocedure", "<< >>", false},
        {"/A 1 dict dup /Self 2 index put dup /Self 1 index put definefont", "<< >>", true},
    };
    for (const Case& c : cases) {
        bool succeeded = false;
        // RunProgram sets the flag, so this expectation has to come before the one that reads it.
        EXPECT_EQ(RunProgram(c.program, succeeded), c.font) << c.program;
        EXPECT_EQ(succeeded, c.succeeds) << c.program;
    }
}

TEST(PostScriptParser, SurvivesHostilePrograms) {
    const auto repeat = [](std::string_view text, int count) {
        std::string all;
        for (int i = 0; i < count; ++i) all += text;
        return all;
    };
    // The programs try deep nesting, huge and negative counts, long chains of dictionaries and
    // bulk allocation: the last asks for 10,000 arrays of 1,000,000 elements, ten billion in all.
    // Results are not compared; it is enough that each run returns.
    const std::string programs[] = {
        repeat("{", 1'000'000),
        repeat("[", 1'000'000) + repeat("]", 1'000'000),
        repeat("<</a ", 300'000),
        "2147483647 array 2147483647 RD x -1 array -1 RD x -5 index dup dup put",
        "/A 1 dict dup " + repeat("1 dict dup 3 1 roll /a exch put ", 10) + "definefont",
        "1 dict dup " + repeat("/a 1 dict dup 4 1 exch exch put dup /a get ", 100'000),
        repeat("1000000 array /a exch def ", 10'000),
    };
    for (const std::string& program : programs) {
        bool succeeded = false;
        RunProgram(program, succeeded);
    }
}
