/*
 * Writes content operators with their operands as compact text. Closing and clipping are only
 * noted at first: the next segment or the painting operator writes them where the syntax wants
 * them, or merges the closing into its own operator. Coordinates and matrices take their digits
 * from the matrix last given to SetScale, which therefore has to follow each change of scale.
 * Operators that can't stand inside a path or a text object end these first, though text objects
 * may be left to the caller. Finish ends what is still open.
 */
#include "pdf/content/contentgenerator.h"

#include "base/numbertext.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

namespace PDF {
namespace {

constexpr std::size_t kNumberSize = BSE::kNumberTextSize;

// Below this a number is the remains of a computation: no distance on a page comes near it.
constexpr double kNothing = 1e-10;
// From here on six digits leave fewer than two behind the point.
constexpr double kLarge = 10000;
// Below this a whole number converts exactly to 64 bits, and so do its hundredths: 1e15 times 100
// is 1e17, and the limit is about 9.2e18.
constexpr double kLargest = 1e15;

// Takes the zero away that stands in front of a point.
char* DropZero(char* number, char* end) {
    // The sign stays in place: "-0.5" becomes "-.5".
    char* digits = *number == '-' ? number + 1 : number;
    // A lone "0" has nothing behind it and is kept.
    if (digits[0] != '0' || end - digits < 2) return end;
    std::memmove(digits, digits + 1, static_cast<std::size_t>(end - digits - 1));
    return end - 1;
}

// Returns the end of the number.
char* SpellNumber(double value, char* to) {
    // PDF has no notation for infinity or NaN, so they become 0 like the tiny remains.
    if (std::fabs(value) < kNothing || !std::isfinite(value)) {
        *to = '0';
        return to + 1;
    }
    const double size = std::fabs(value);
    if (size < kLargest && value == std::trunc(value))
        return std::to_chars(to, to + kNumberSize, static_cast<std::int64_t>(value)).ptr;
    if (size >= kLarge && size < kLargest) {
        // Rounds to two decimals: 12345.678 gives 1234568 hundredths and the text 12345.68. With
        // 12345.5 the rest is 50, whose second digit is left out.
        const std::int64_t hundredths = std::llround(size * 100);
        // The hundredths come from the absolute value, so that quotient and rest are both positive
        // and the sign is written once.
        if (value < 0) *to++ = '-';
        to = std::to_chars(to, to + kNumberSize, hundredths / 100).ptr;
        if (const int rest = static_cast<int>(hundredths % 100)) {
            *to++ = '.';
            *to++ = static_cast<char>('0' + rest / 10);
            if (rest % 10) *to++ = static_cast<char>('0' + rest % 10);
        }
        return to;
    }
    return DropZero(to, to + BSE::DoubleToText(value, to, kNumberSize).size());
}

// For a number that isn't 0.
char* SpellDecimals(double value, int decimals, char* to) {
    // There must be at least one decimal, because the point is what stops the loop below: without
    // it 100 would shrink to 1. With six decimals 0.125 is first 0.125000 and ends as .125.
    char* end = std::to_chars(to, to + kNumberSize, value, std::chars_format::fixed, decimals).ptr;
    while (end[-1] == '0') --end;
    if (end[-1] == '.') --end;
    return DropZero(to, end);
}

// With six digits, or more where these leave too few behind the point.
char* SpellPlace(double value, int leastDecimals, char* to) {
    const double size = std::fabs(value);
    // With 4 decimals wanted the bound is 10 to the power of 2. In 99.1234 six digits still leave
    // four behind the point, but in 123.4567 only three, so that one is spelled with fixed
    // decimals.
    const bool needsMore = leastDecimals > CContentGenerator::kLeastDecimals &&
                           size >= std::pow(10, 6 - leastDecimals) && size < kLargest;
    return needsMore ? SpellDecimals(value, leastDecimals, to) : SpellNumber(value, to);
}

// Matrices multiply the errors of their numbers: by each other, and by whatever they are applied to. There is
// content that moves on by thousands of them.
char* SpellExactly(double value, int digits, int leastDecimals, char* to) {
    const double size = std::fabs(value);
    // Whole numbers lose nothing in the short spelling.
    if (size < kNothing || size >= kLargest || value == std::trunc(value)) return SpellNumber(value, to);
    // The power of ten of the first digit, which turns a count of digits into one of decimals. For
    // 0.00123456789 it is -3, so 8 digits take 8 - 1 + 3 = 10 decimals: .0012345679. For
    // 123.456789 it is 2, which asks for 5 decimals, and the minimum of 6 wins.
    const int exponent = static_cast<int>(std::floor(std::log10(size)));
    return SpellDecimals(value, std::max({digits - 1 - exponent, 6, leastDecimals}), to);
}

// Room for the six operands of a matrix or a curve, each with a space behind it. SpellAll doesn't
// check the size, so no longer list may be passed.
constexpr std::size_t kLineSize = 6 * (kNumberSize + 1);

// The result points into `line` and is valid only as long as that buffer. Each number has its
// space behind it, so the operator can follow at once.
template <typename Spell>
std::string_view SpellAll(std::initializer_list<double> numbers, const Spell& spell,
                          char (&line)[kLineSize]) {
    char* end = line;
    for (const double number : numbers) {
        end = spell(number, end);
        *end++ = ' ';
    }
    return {line, static_cast<std::size_t>(end - line)};
}

} // namespace

// The same separator behind operators as behind operands: two kinds take more room after Flate.
void CContentGenerator::WriteOperator(std::string_view operation) {
    GetOutput().WriteString(operation);
    GetOutput().WriteByte(' ');
}

void CContentGenerator::Write(std::initializer_list<double> numbers, std::string_view operation) {
    char line[kLineSize];
    GetOutput().WriteString(SpellAll(numbers, SpellNumber, line));
    WriteOperator(operation);
}

// For coordinates, whose decimals grow with the scale. Write doesn't look at the scale.
void CContentGenerator::WritePlaces(std::initializer_list<double> numbers, std::string_view operation) {
    char line[kLineSize];
    const auto spell = [this](double number, char* to) { return SpellPlace(number, m_leastDecimals, to); };
    GetOutput().WriteString(SpellAll(numbers, spell, line));
    WriteOperator(operation);
}

void CContentGenerator::WriteMatrix(const BSE::CTransformMatrix& matrix, std::string_view operation) {
    // Maps in metres begin millions of units away from their page, and errors grow with the distance.
    BSE::CPoint origin{matrix.e, matrix.f};
    // Moves the origin in place, from the current space to the page.
    m_toPage.TransformPoint(origin.x, origin.y);
    // The 1 keeps the logarithm from going below 0. It also stands first so that a NaN, which
    // never compares as larger, is passed over; infinity is cut to kLargest.
    const double distance = std::min(std::max({1.0, std::fabs(origin.x), std::fabs(origin.y)}), kLargest);
    // Digits ahead of the point plus the least number behind it: a distance of 5000000 has the
    // logarithm 6.7 and so 7 digits ahead. More than 16 would hardly add anything, as a double
    // holds no more than 15 to 17.
    const int digits = std::clamp(static_cast<int>(std::log10(distance)) + 1 + kLeastDecimals, 8, 16);
    const auto spell = [&](double number, char* to) {
        return SpellExactly(number, digits, m_leastDecimals, to);
    };
    char line[kLineSize];
    GetOutput().WriteString(
        SpellAll({matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f}, spell, line));
    WriteOperator(operation);
}

void CContentGenerator::Write(std::string_view name, std::string_view operation) {
    WriteName(name);
    GetOutput().WriteByte(' ');
    WriteOperator(operation);
}

// What a reader will find where WritePlaces writes this value. At the least number of decimals
// 12345.678 comes back as 12345.68, so whoever goes on from the result includes the rounding.
double CContentGenerator::ReadBack(double value) const {
    char text[kNumberSize];
    double number = 0;
    std::from_chars(text, SpellPlace(value, m_leastDecimals, text), number);
    return number;
}

void CContentGenerator::WriteNumber(double value) {
    char text[kNumberSize];
    const char* end = SpellNumber(value, text);
    GetOutput().WriteString({text, static_cast<std::size_t>(end - text)});
}

// As bytes: escapes and hexadecimal digits cost more, before and after Flate.
void CContentGenerator::WriteText(std::string_view text) {
    BSE::CBufferedOutputStream& output = GetOutput();
    output.WriteByte('(');
    for (const char character : text) {
        // Parentheses are escaped even where they are balanced, which saves looking for their
        // partners.
        if (character == '(' || character == ')' || character == '\\') output.WriteByte('\\');
        // A bare carriage return inside a string is read as a line feed, so this byte can't be
        // written as it is.
        if (character == '\r')
            output.WriteString("\\r");
        else
            output.WriteByte(static_cast<unsigned char>(character));
    }
    output.WriteByte(')');
}

void CContentGenerator::LeaveText() {
    // When text objects are kept, the caller writes each ET itself by calling EndText.
    if (!m_keepsTextObjects) EndText();
}

// As many digits as keep a place where it is to a twentieth of a unit of the page.
void CContentGenerator::SetScale(const BSE::CTransformMatrix& matrix) {
    constexpr double largest = 1e12;
    const double scale = matrix.GetLargestScale();
    m_toPage = matrix;
    m_leastDecimals = kLeastDecimals;
    // One more decimal for each power of ten: a scale of 10 adds one and 250 adds two, while
    // anything below 10 adds none. The cap limits this to twelve.
    if (scale >= 10) m_leastDecimals += static_cast<int>(std::log10(std::min(scale, largest)));
}

void CContentGenerator::SaveGraphicsState() {
    LeaveText();
    WriteOperator("q");
}

void CContentGenerator::RestoreGraphicsState() {
    // A clip that is still owed belongs to the state that Q ends, so it has to be written before.
    EndPath();
    LeaveText();
    WriteOperator("Q");
}

void CContentGenerator::ConcatMatrix(const BSE::CTransformMatrix& matrix) {
    // Changes nothing, so the path and the text object may stay open as well.
    if (matrix.IsIdentity()) return;
    EndPath();
    LeaveText();
    WriteMatrix(matrix, "cm");
}

void CContentGenerator::SetDash(std::span<const double> array, double phase) {
    GetOutput().WriteByte('[');
    // Spaces go only between the numbers, as the bracket separates the phase: "[3 2]0 d". An empty
    // array gives "[]0 d", a solid line.
    for (std::size_t i = 0; i < array.size(); ++i) {
        if (i > 0) GetOutput().WriteByte(' ');
        WriteNumber(array[i]);
    }
    GetOutput().WriteByte(']');
    Write({phase}, "d");
}

void CContentGenerator::SetStrokeColorN(const CColorValue& color, std::string_view pattern) {
    WriteColor(color, pattern, "SCN");
}

void CContentGenerator::SetFillColorN(const CColorValue& color, std::string_view pattern) {
    WriteColor(color, pattern, "scn");
}

void CContentGenerator::WriteColor(const CColorValue& color, std::string_view pattern,
                                   std::string_view operation) {
    // An uncoloured pattern takes the components of its colour ahead of its name, as in ".5 /P1
    // scn".
    for (const double component : color.GetComponents()) {
        WriteNumber(component);
        GetOutput().WriteByte(' ');
    }
    if (pattern.empty())
        WriteOperator(operation);
    else
        Write(pattern, operation);
}

// Lines and curves pass through here too: an h that ClosePath held back has to stand before
// whatever segment follows.
void CContentGenerator::StartSubpath() {
    LeaveText();
    WriteClose();
    m_isPathOpen = true;
}

void CContentGenerator::WriteClose() {
    if (m_owesClose) WriteOperator("h");
    m_owesClose = false;
}

void CContentGenerator::MoveTo(double x, double y) {
    StartSubpath();
    WritePlaces({x, y}, "m");
    m_currentPoint = {x, y};
}

void CContentGenerator::Rectangle(double x, double y, double width, double height) {
    StartSubpath();
    WritePlaces({x, y, width, height}, "re");
    // A rectangle ends where it began, so its corner is the current point, not the opposite one.
    m_currentPoint = {x, y};
}

bool CContentGenerator::LineTo(double x, double y) {
    // Without an open path there is no current point to draw from. Nothing is written, and the
    // caller learns of it.
    if (!m_isPathOpen) return false;
    StartSubpath();
    WritePlaces({x, y}, "l");
    m_currentPoint = {x, y};
    return true;
}

bool CContentGenerator::CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) {
    if (!m_isPathOpen) return false;
    StartSubpath();
    // The operator v takes the current point as its first control point, and y takes the end point
    // as its second, which saves two numbers each. After ClosePath the NaN equals nothing, so v
    // isn't chosen then.
    if (x1 == m_currentPoint.x && y1 == m_currentPoint.y)
        WritePlaces({x2, y2, x3, y3}, "v");
    else if (x2 == x3 && y2 == y3)
        WritePlaces({x1, y1, x3, y3}, "y");
    else
        WritePlaces({x1, y1, x2, y2, x3, y3}, "c");
    m_currentPoint = {x3, y3};
    return true;
}

bool CContentGenerator::ClosePath() {
    // The h is held back because stroking can include it in its own operator. Closing twice in a
    // row writes it once.
    if (m_isPathOpen) m_owesClose = true;
    // Where the next segment starts isn't worth remembering: no shortcut for it.
    m_currentPoint.x = std::numeric_limits<double>::quiet_NaN();
    return m_isPathOpen;
}

bool CContentGenerator::Clip() {
    // W has to stand between the last segment and the painting operator, so Paint writes it.
    if (m_isPathOpen) m_owesClip = true;
    return m_isPathOpen;
}

// Filling and clipping close a path by themselves, but some readers fit the edges of rectangles to their
// pixels only when they were closed explicitly.
bool CContentGenerator::EndPath() {
    // An h is owed only while a path is open, so without one nothing is written at all. Other
    // methods can therefore call this without asking first.
    WriteClose();
    return Paint("n");
}

bool CContentGenerator::Fill() {
    WriteClose();
    return Paint(m_fillsEvenOdd ? "f*" : "f");
}

bool CContentGenerator::Stroke() {
    // The operator s closes the path itself, so the owed h isn't written apart. The same holds for
    // b and b* below.
    return Paint(m_owesClose ? "s" : "S");
}

bool CContentGenerator::FillAndStroke() {
    if (m_owesClose) return Paint(m_fillsEvenOdd ? "b*" : "b");
    return Paint(m_fillsEvenOdd ? "B*" : "B");
}

bool CContentGenerator::Paint(std::string_view operation) {
    if (!m_isPathOpen) return false;
    // The rule for clipping is independent of the one for filling: "W* f" is possible. The debts
    // are settled below, so the next path starts without them.
    if (m_owesClip) WriteOperator(m_clipsEvenOdd ? "W*" : "W");
    WriteOperator(operation);
    m_owesClose = false;
    m_owesClip = false;
    m_isPathOpen = false;
    return true;
}

void CContentGenerator::PaintShading(std::string_view name) {
    EndPath();
    LeaveText();
    Write(name, "sh");
}

void CContentGenerator::DrawXObject(std::string_view name) {
    EndPath();
    LeaveText();
    Write(name, "Do");
}

void CContentGenerator::DrawInlineImage(const CObjectPtr& dictionary, const BSE::CByteStreamPtr& data) {
    EndPath();
    LeaveText();
    WriteOperator("BI");
    for (const auto& [key, value] : Entries(dictionary)) {
        WriteName(key);
        GetOutput().WriteByte(' ');
        WriteObject(value);
        WriteNewLine();
    }
    // The space that WriteOperator adds is the single white-space byte that has to separate ID
    // from the data.
    WriteOperator("ID");
    if (data) {
        // The stream may have been read before, and the image needs it from its first byte.
        data->Rewind();
        GetOutput().CopyFrom(data.Get(), BSE::kToEnd);
    }
    // The line feed keeps EI apart from the last byte of the data.
    WriteOperator("\nEI");
    m_hasInlineImage = true;
}

void CContentGenerator::BeginText() {
    // A path can't go on inside a text object, so it ends before BT.
    EndPath();
    WriteOperator("BT");
    m_isTextOpen = true;
}

void CContentGenerator::EndText() {
    if (m_isTextOpen) WriteOperator("ET");
    m_isTextOpen = false;
}

void CContentGenerator::SetFont(std::string_view name, double size) {
    WriteName(name);
    GetOutput().WriteByte(' ');
    Write({size}, "Tf");
}

// Tm gets as many digits as cm, since it multiplies the errors of its numbers in the same way.
void CContentGenerator::SetTextMatrix(const BSE::CTransformMatrix& matrix) {
    WriteMatrix(matrix, "Tm");
}

void CContentGenerator::ShowString(std::string_view text) {
    if (!CanShowText()) return;
    WriteText(text);
    WriteOperator("Tj");
}

void CContentGenerator::ShowStringOnNextLine(std::string_view text) {
    if (!CanShowText()) return;
    WriteText(text);
    WriteOperator("'");
}

void CContentGenerator::ShowTextArray(COperands elements) {
    if (!CanShowText()) return;
    GetOutput().WriteByte('[');
    bool followsNumber = false;
    for (const COperand& element : elements) {
        if (element.type == TTokenType::String) {
            WriteText(element.text);
        } else if (element.real != 0) {
            if (followsNumber) GetOutput().WriteByte(' ');
            WriteNumber(element.real);
        }
        // Strings bring their own delimiters, so only two numbers in a row need a space: (A) 0 -20
        // 5 (B) becomes "[(A)-20 5(B)]TJ". A zero is left out but doesn't reset the flag, so -20 0
        // 5 still gives "-20 5".
        followsNumber = element.type != TTokenType::String && (followsNumber || element.real != 0);
    }
    WriteOperator("]TJ");
}

void CContentGenerator::BeginMarkedContent(std::string_view tag, COperands properties) {
    WriteMark(tag, properties, "BMC", "BDC");
}

void CContentGenerator::MarkPoint(std::string_view tag, COperands properties) {
    WriteMark(tag, properties, "MP", "DP");
}

void CContentGenerator::WriteMark(std::string_view tag, COperands properties, std::string_view plain,
                                  std::string_view full) {
    WriteName(tag);
    // The short operators BMC and MP take the tag alone; BDC and DP need properties behind it.
    if (properties.empty()) {
        GetOutput().WriteByte(' ');
        WriteOperator(plain);
        return;
    }
    WriteProperties(properties);
    WriteOperator(full);
}

// Tokens that begin or end with a delimiter need no space between them.
void CContentGenerator::WriteProperties(COperands properties) {
    BSE::CBufferedOutputStream& output = GetOutput();
    // The name of the tag has just been written, and a word would run into it. A dictionary
    // doesn't: the result is "/Span<</MCID 0>>BDC".
    bool needsSpace = true;
    const auto writeWord = [&](std::string_view word) {
        if (needsSpace) output.WriteByte(' ');
        output.WriteString(word);
        needsSpace = true;
    };
    const auto writeDelimiter = [&](std::string_view delimiter) {
        output.WriteString(delimiter);
        needsSpace = false;
    };
    for (const COperand& operand : properties) {
        switch (operand.type) {
        case TTokenType::Null:
            writeWord("null");
            break;
        case TTokenType::False:
            writeWord("false");
            break;
        case TTokenType::True:
            writeWord("true");
            break;
        case TTokenType::Integer:
            // The empty word writes just the space, if one is needed, and notes that the number
            // will need one behind it.
            writeWord("");
            WriteInteger(operand.integer);
            break;
        case TTokenType::Real:
            writeWord("");
            WriteNumber(operand.real);
            break;
        case TTokenType::Name:
            // The slash of a name is a delimiter, so only what comes after the name needs a space.
            WriteName(operand.text);
            needsSpace = true;
            break;
        case TTokenType::String:
            WriteText(operand.text);
            needsSpace = false;
            break;
        case TTokenType::ArrayBegin:
            writeDelimiter("[");
            break;
        case TTokenType::ArrayEnd:
            writeDelimiter("]");
            break;
        case TTokenType::DictionaryBegin:
            writeDelimiter("<<");
            break;
        default:
            writeDelimiter(">>");
            break;
        }
    }
    // A last word or name would otherwise run into the operator, as in "/MC0 BDC".
    if (needsSpace) output.WriteByte(' ');
}

bool CContentGenerator::Finish() {
    // Also writes a clip that is still owed. EndText is called directly, not LeaveText, so an open
    // text object is ended even when the caller keeps them.
    EndPath();
    EndText();
    // One reader writes the end of a JPEG image over the last two bytes of the content.
    if (m_hasInlineImage) WriteNewLine();
    return GetOutput().Finish();
}

} // namespace PDF
