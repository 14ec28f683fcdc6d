/*
 * Tests how functions are created from their dictionaries and data, and what they compute. The
 * helpers turn text into objects: MakeFunction builds a dictionary or a stream, Create reads it
 * with a fresh CSharedFunctions, and Evaluate runs it for one point. The tests about sharing and
 * budgets call CFunction::Create themselves, since they need one CSharedFunctions across several
 * calls. The calculator's tests run small programs through the same helpers.
 */
#include "pdf/content/functions/function.h"

#include "base/streams/memory.h"
#include "pdf/core/indirect.h"
#include "pdf/core/parser.h"
#include "pdf/core/streamobject.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace PDF;

namespace {

BSE::CObjectPtr<BSE::CMemoryStream> MakeInput(std::string_view text) {
    return BSE::MakeObject<BSE::CMemoryStream>(
        std::span(reinterpret_cast<const unsigned char*>(text.data()), text.size()));
}

CObjectPtr Read(std::string_view text) {
    CParser parser(nullptr, BSE::MakeObject<BSE::CBufferedInputStream>(MakeInput(text)));
    parser.GetScanner().GetToken();
    return parser.ParseObject();
}

// With data the object is a stream.
CObjectPtr MakeFunction(std::string_view dictionary, std::string_view data = {}) {
    CObjectPtr value = Read(dictionary);
    // Without data the bare dictionary is returned, as for functions that are made of other
    // functions or of a formula.
    if (data.empty()) return value;
    const CIndirectPtr object(new CIndirectObject(CObjectId(), nullptr, true));
    object->SetValueObject(value);
    object->SetStreamObject(Make<CStreamObject>(MakeInput(data)));
    return object;
}

// Starts with full budgets and nothing shared, so no case can influence the next.
std::shared_ptr<CFunction> Create(const CObjectPtr& object) {
    CSharedFunctions shared;
    return CFunction::Create(object, shared);
}

std::vector<double> Evaluate(const CObjectPtr& object, std::vector<double> in) {
    const auto function = Create(object);
    // A refused function or a wrong number of inputs gives an empty result, which ExpectNear
    // reports as a difference in size.
    if (!function || function->GetInputCount() != in.size()) return {};
    std::vector<double> out(function->GetOutputCount());
    function->Evaluate(in.data(), out.data());
    return out;
}

void ExpectNear(const std::vector<double>& result, const std::vector<double>& expected,
                std::string_view what) {
    // Leaves this helper before the loop could read past the shorter vector; the caller goes on
    // with its next case.
    ASSERT_EQ(result.size(), expected.size()) << what;
    for (std::size_t i = 0; i < result.size(); ++i) EXPECT_NEAR(result[i], expected[i], 1e-9) << what;
}

} // namespace

TEST(Functions, FollowTheStandardsFormulas) {
    using namespace std::string_view_literals;
    struct Case {
        std::string_view dictionary;
        std::string_view data;
        std::vector<double> in;
        std::vector<double> out;
    };
    // Two samples, 0 and 255, make a straight line from 0 to 1. An input of -3 is first clipped to
    // the domain and gives 0.
    constexpr auto line = "<</FunctionType 0/Size[2]/BitsPerSample 8/Domain[0 1]/Range[0 1]>>"sv;
    // A grid of 2 by 3 points with two outputs each: 12 samples of 12 bits, or 18 bytes. The range
    // is that of the samples, so they come out unscaled. The first input varies fastest: {1, 2} is
    // point 1 + 2 * 2 = 5 with samples 10 and 11, and {0.5, 1.25} lies at 0.5 + 2 * 1.25 = 3,
    // which gives 6 and 7.
    constexpr auto plane = "<</Size[2 3]/BitsPerSample 12/Domain[0 1 0 2]/Range[0 4095 0 4095]>>"sv;
    // The numbers 0 to 11, packed without gaps, so that every other sample starts in the middle of
    // a byte.
    constexpr auto samples = "\x00\x00\x01\x00\x20\x03\x00\x40\x05\x00\x60\x07\x00\x80\x09\x00\xA0\x0B"sv;
    // The bound belongs to the second half, which is encoded backwards: 0.5 becomes 1 and gives
    // {6, 7}, and 1 becomes 0 and gives {5, 5}. In the first half 0.25 becomes 0.5.
    constexpr auto halves = "<</FunctionType 3/Domain[0 1]/Bounds[.5]/Encode[0 1 1 0]/Functions["
                            "<</N 1/Domain[0 1]/C0[0 0]/C1[1 2]>><</N 1/Domain[0 1]/C0[5 5]/C1[6 7]>>]>>"sv;
    // Many of the dictionaries have no FunctionType and must work all the same. In the first case
    // 0.5 squared is 0.25, and 1 + 0.25 * 2 = 1.5. In the one with Encode[1 0], 0.25 is read at
    // 0.75 between 0 and 51/255 = 0.2, which is 0.15; Decode makes that 1.5, and the range clips
    // it to 1.
    const Case cases[] = {
        {"<</FunctionType 2/N 2/C0[1]/C1[3]>>", {}, {0.5}, {1.5}},
        {"<</N 1/C0[0 0 0]/C1[1 .5 0]/Domain[0 1]>>", {}, {7}, {1, 0.5, 0}},
        {"<</N 1/Range[0 .25]>>", {}, {0.5}, {0.25}},
        {line, "\x00\xFF"sv, {0.5}, {0.5}},
        {line, "\x00"sv, {0.5}, {0.5}}, // what is missing counts as the greatest sample
        {line, "\x00\xFF"sv, {-3}, {0}},
        {"<</Size[4]/BitsPerSample 2/Domain[0 3]/Range[0 3]>>", "\x1B"sv, {2}, {2}},
        {plane, samples, {0, 0}, {0, 1}},
        {plane, samples, {1, 2}, {10, 11}},
        {plane, samples, {0.5, 1.25}, {6, 7}},
        {"<</Size[2]/Domain[0 1]/Range[0 1]/Encode[1 0]/Decode[0 10]>>", "\x00\x33"sv, {0.25}, {1}},
        {halves, {}, {0.25}, {0.5, 1}},
        {halves, {}, {0.5}, {6, 7}},
        {halves, {}, {1}, {5, 5}},
        {"[<</N 1>><</N 2>>]", {}, {0.5}, {0.5, 0.25}},
        {"<</FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1]>>", "{2 mul exch}"sv, {0.25, 0.75}, {1, 0.25}},
    };
    for (const Case& c : cases)
        ExpectNear(Evaluate(MakeFunction(c.dictionary, c.data), c.in), c.out, c.dictionary);
}

TEST(Functions, RefuseWhatCantBeEvaluated) {
    // A domain of 32 inputs, where a function with an exponent takes only one.
    std::string pairs;
    for (int i = 0; i < 32; ++i) pairs += "0 1 ";
    std::string nested = "<</N 1>>";
    // Each turn wraps the function in another one, 150 levels in all; each level alone would be
    // valid.
    for (int i = 0; i < 150; ++i) nested = "<</Functions[" + nested + "]/Bounds[]/Encode[0 1]>>";
    std::string endless = "{";
    for (int i = 0; i < 100'000; ++i) endless += "dup pop ";
    // Every brace opens a block within the last one, so reading them by unlimited recursion would
    // exhaust the stack.
    const std::string deep(200'000, '{');
    const std::pair<std::string, std::string_view> cases[] = {
        {"<</N 1/Domain[" + pairs + "]>>", ""},
        {"<</N 1.5>>", ""},
        {"<</FunctionType 1>>", ""},
        {"[]", ""},
        {"[<</N 1>><</N 1/C0[0 0]>>]", ""},
        {"[<</N 1>>null]", ""},
        {"<</Functions[]>>", ""},
        {"<</Functions[null]>>", ""},
        {"<</Functions[<</N 1>><</N 1/C0[0 0]>>]/Bounds[.5]/Encode[0 1 0 1]>>", ""},
        {nested, ""},
        {"<</Size[0]/Domain[0 1]/Range[0 1]>>", "a"},
        {"<</Size[2]/Domain[0 1 0 1]/Range[0 1]>>", "a"},
        {"<</Size[65536 65536 65536 65536]/Domain[0 1 0 1 0 1 0 1]/Range[0 1]>>", "a"},
        {"<</Size[2]/Domain[0 1]/Range[0 1]/BitsPerSample 64>>", "a"},
        // Half a program would compute other colours.
        {"<</FunctionType 4>>", endless},
        {"<</FunctionType 4>>", deep},
    };
    for (const auto& [dictionary, data] : cases)
        EXPECT_EQ(Create(MakeFunction(dictionary, data)), nullptr) << dictionary.substr(0, 80);

    // A function whose two parts are the function itself. The nulls hold the places until the
    // reference exists.
    const CObjectPtr circle = Read("<</FunctionType 3/Functions[null null]/Bounds[.5]/Encode[0 1 0 1]>>");
    const CIndirectPtr reference(new CIndirectObject(CObjectId(), nullptr, true));
    reference->SetValueObject(circle);
    circle["Functions"].SetAt(0, reference);
    circle["Functions"].SetAt(1, reference);
    EXPECT_EQ(Create(reference), nullptr);
    // Breaks the cycle; otherwise the objects would keep each other alive and never be freed.
    circle["Functions"].SetSize(0);
}

TEST(Functions, AreReadOnceForAllThatShareThem) {
    const CIndirectPtr program(new CIndirectObject(CObjectId{7, 0}, nullptr, true));
    program->SetValueObject(Read("<</FunctionType 4/Domain[0 1]/Range[0 1]>>"));
    program->SetStreamObject(Make<CStreamObject>(MakeInput("{.5 mul}")));
    CSharedFunctions shared;
    const auto first = CFunction::Create(program, shared);
    ASSERT_TRUE(first);
    EXPECT_EQ(CFunction::Create(program, shared), first);

    const CObjectPtr parts = Read("<</FunctionType 3/Functions[null]/Domain[0 1]/Bounds[]/Encode[0 1]>>");
    parts["Functions"].SetAt(0, program);
    // The part must be the very object that first points to, which adds one owner. Had the program
    // been read again, the count would stay the same.
    const long users = first.use_count();
    const auto whole = CFunction::Create(parts, shared);
    ASSERT_TRUE(whole);
    EXPECT_EQ(first.use_count(), users + 1) << "as a part of another one";
}

// A few bytes are enough for each of thousands that together would fill the memory.
TEST(Functions, ShareWhatADocumentMayCost) {
    const CObjectPtr sampled = MakeFunction("<</Size[2]/Domain[0 1]/Range[0 1]>>", "ab");
    const CObjectPtr parts = MakeFunction("<</Functions[<</N 1>><</N 1>>]/Bounds[.5]/Encode[0 1 0 1]>>", "");
    CSharedFunctions shared;
    // A function with two parts costs three, itself included. The first leaves 2 of 5, enough for
    // the second and one part of it.
    shared.functions = common::Budget(5);
    EXPECT_TRUE(CFunction::Create(parts, shared));
    EXPECT_FALSE(CFunction::Create(parts, shared)) << "there is room for one of its parts";
    // Restores the default budgets, so that the next refusal can only come from the samples.
    shared = {};
    // Each function takes two samples, so the first leaves one. The refusal must also overdraw the
    // budget of functions, even though that one had room.
    shared.samples = common::Budget(3);
    EXPECT_TRUE(CFunction::Create(sampled, shared));
    EXPECT_FALSE(shared.functions.IsOverdrawn());
    EXPECT_FALSE(CFunction::Create(sampled, shared)) << "a single sample is left";
    EXPECT_TRUE(shared.functions.IsOverdrawn()) << "or nobody would be told";
}

TEST(Functions, TakeManyInputs) {
    // Each sample is the sum of its inputs' weights, so that the function is a plain sum.
    std::string samples;
    double sum = 0;
    const std::vector<double> in{0.3, 0, 1, 0.9, 0.5, 0.1, 0.6, 0.2, 0.4, 0.8, 0.7, 0.25};
    // The weights are 1 to 12, so the expected result is 38.1. Interpolating between corners
    // reproduces a sum exactly, and a wrong order of the inputs would show.
    for (std::size_t i = 0; i < in.size(); ++i) sum += in[i] * static_cast<double>(i + 1);
    for (std::size_t corner = 0; corner < std::size_t{1} << in.size(); ++corner) {
        std::size_t sample = 0;
        // Bit i of the corner tells whether input i is at its upper end. Corner 5 has bits 0 and 2
        // set and gets 1 + 3 = 4. The greatest sample is 78, which fits into a byte.
        for (std::size_t i = 0; i < in.size(); ++i) sample += (corner >> i & 1) * (i + 1);
        samples += static_cast<char>(sample);
    }
    const CObjectPtr function = MakeFunction("<</Size[2 2 2 2 2 2 2 2 2 2 2 2]/Range[0 255]/Domain["
                                             "0 1 0 1 0 1 0 1 0 1 0 1 0 1 0 1 0 1 0 1 0 1 0 1]>>",
                                             samples);
    ExpectNear(Evaluate(function, in), {sum}, "sum");
}

TEST(Functions, ConvertRunsOfBytes) {
    const auto convert = [](const CObjectPtr& object, std::vector<unsigned char> in,
                            std::vector<CInterval> outputs) {
        const auto function = Create(object);
        const std::size_t count = in.size() / function->GetInputCount();
        std::vector<unsigned char> out(count * function->GetOutputCount());
        const std::vector<CInterval> inputs(function->GetInputCount(), CInterval{0, 1});
        function->Evaluate8(in.data(), inputs, out.data(), outputs, count);
        return out;
    };
    using Bytes = std::vector<unsigned char>;
    // Results are cut off, not rounded: 0.5 * 255 = 127.5 becomes 127. Values outside the output's
    // interval are clipped, here -0.01 to 0 and 2 to 255.
    EXPECT_EQ(convert(MakeFunction("<</N 1/C0[.5 -.01]/C1[1 2]>>"), {0, 255, 0}, {{0, 1}, {0, 1}}),
              (Bytes{127, 0, 255, 255, 127, 0}));
    // The second output spans 0 to 2, so a 1 lies in its middle and becomes 127.
    EXPECT_EQ(convert(MakeFunction("[<</N 1>><</N 1>>]"), {255}, {{0, 1}, {0, 2}}), (Bytes{255, 127}));
    // Two inputs for each of four points, the first two of them equal; 200 - 100 leaves 100.
    EXPECT_EQ(convert(MakeFunction("<</Domain[0 1 0 1]/Range[0 1]>>", "{sub}"),
                      {255, 0, 255, 0, 255, 255, 200, 100}, {{0, 1}}),
              (Bytes{255, 255, 0, 100}));
}

TEST(Calculator, ComputesAsPostScriptDoes) {
    // The input 7 lies at the bottom of the stack, and the results are taken from its top, so "{}"
    // returns the 7. Shifts count modulo 32: 33 shifts by 1. The least integer divided by -1
    // doesn't fit and stays as it is, where a plain C++ division would be undefined. An unknown
    // operator ends the program with what it has so far.
    const std::pair<std::string_view, std::vector<double>> cases[] = {
        {"{}", {7}},
        {"1 2 add", {3}},
        {"{2 3 exp}", {8}},
        {"{1 2 div}", {0.5}},
        {"{7 2 idiv -7 3 mod 5 0 idiv}", {3, -1, 5}},
        {"{-2147483648 -1 idiv -2147483648 -1 mod}", {-2147483648.0, 0}},
        {"{1 0 atan -1 0 atan 1 -1 atan 0 0 atan}", {90, 270, 135, 0}},
        {"{2.5 round -2.5 round 2.7 truncate -2.7 cvi 3 cvr}", {3, -3, 2, -2, 3}},
        {"{-1.5 floor -1.5 ceiling -3 abs -1.5 neg 9 sqrt -4 sqrt}", {-2, -1, 3, 1.5, 3, -4}},
        {"{1 2 3 3 1 roll}", {3, 1, 2}},
        {"{1 2 3 3 -1 roll}", {2, 3, 1}},
        {"{1 2 3 3 4 roll 2 copy 4 index}", {3, 1, 2, 1, 2, 3}},
        {"{30 sin 60 cos 100 log 1 ln}", {0.5, 0.5, 2, 0}},
        {"{1 1.0 eq 1 2 gt true false or 6 3 and 6 3 xor 5 not true not}", {1, 0, 1, 2, 5, -6, 0}},
        {"{1 3 bitshift -8 -1 bitshift 1 33 bitshift}", {8, -4, 2}},
        {"{1 2 lt {5} {6} ifelse 2 1 lt {7} if 1 2 exch dup pop}", {5, 2, 1}},
        {"{1.5e-3 -.5 1e2 % } 5\n}", {0.0015, -0.5, 100}},
        {"{4 truncatexyz 5}", {4}},
        {"{true {1 pop pop pop pop} if 9}", {9}},
        // Each of these would go on for ever, or leave the stack.
        {"{{dup true exch if} dup true exch if 5}", {0}},
        {"{1 2147483647 copy}", {0}},
        {"{1 -2 index}", {0}},
        {"{1 5 1 roll}", {0}},
    };
    for (const auto& [program, expected] : cases) {
        const CObjectPtr object = MakeFunction("<</FunctionType 4/Domain[0 10]>>", program);
        object.AddEntry("Range", Make<CArrayObject>());
        // The number of pairs in Range sets how many results are returned; the pairs are wide
        // enough to clip none of them.
        for (std::size_t i = 0; i < expected.size(); ++i) {
            object["Range"].Add(Make<CRealObject>(-1e10));
            object["Range"].Add(Make<CRealObject>(1e10));
        }
        ExpectNear(Evaluate(object, {7}), expected, program);
    }
}
