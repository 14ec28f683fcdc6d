/*
 * Splits PostScript text into tokens, one for each call of NextToken. It skips white space and
 * comments, chooses a reader by the first byte, and leaves type, text and numbers in the members
 * until the next call. Readers of names and numbers only peek at the byte that ends them, so
 * ReadBinary can start right behind a token. A reader may replace the type set before it, as when
 * a string proves damaged.
 */
#include "pdf/postscript/scanner.h"

#include "base/streams/window.h"
#include "common/characters.h"
#include "common/checked.h"
#include "common/literalstring.h"
#include "pdf/core/text.h"
#include "pdf/postscript/operatornames.h"

#include <charconv>
#include <limits>

namespace PS {
namespace {

// PostScript tells the same kinds of bytes apart.
using common::IsDigit;
using common::IsRegular;
using common::IsWhiteSpace;

// Nobody writes longer programs; a few coded bytes could keep a reader busy for hours.
constexpr std::uint64_t kMostData = 1 << 24;

// Accepts a number only if it fills the text: "12ab" is invalid_argument. A number that is whole
// but too large keeps result_out_of_range, and ParseNumber relies on the difference.
template <typename Number>
[[nodiscard]] std::errc ReadWhole(std::string_view text, Number& number, auto... format) {
    const char* end = text.data() + text.size();
    const auto [next, error] = std::from_chars(text.data(), end, number, format...);
    return next == end ? error : std::errc::invalid_argument;
}

} // namespace

CScanner::CScanner(BSE::CByteStreamPtr input, Names names)
    : m_input(BSE::MakeObject<BSE::CBufferedInputStream>(
          BSE::MakeObject<BSE::CEmbeddedStream>(std::move(input), 0, kMostData))),
      m_names(names) {}

// Moves only the input; the current token stays until NextToken is called.
bool CScanner::Rewind() {
    return m_input->Rewind();
}

std::string CScanner::ReadBinary(std::size_t count) {
    // The separator, whichever byte it is.
    m_input->ReadByte();
    std::string bytes;
    // Grows with the bytes that are really there, so a huge count in a damaged program doesn't
    // allocate memory in advance.
    while (bytes.size() < count) {
        const auto ahead = m_input->PeekBuffer().substr(0, count - bytes.size());
        if (ahead.empty()) break;
        bytes.append(ahead.begin(), ahead.end());
        m_input->Consume(ahead.size());
    }
    return bytes;
}

bool CScanner::NextToken() {
    // Cleared first, so that no token shows the number or text of the one before.
    m_type = TTokenType::Invalid;
    m_integer = 0;
    m_real = 0;
    m_text.clear();
    while (true) {
        const int byte = m_input->PeekByte();
        if (byte == '%')
            SkipComment();
        else if (IsWhiteSpace(byte))
            m_input->ReadByte();
        else
            break;
    }

    const auto take = [&](TTokenType type) {
        m_input->ReadByte();
        m_type = type;
    };
    const int first = m_input->PeekByte();
    switch (first) {
    case -1:
        m_type = TTokenType::End;
        return false;
    case '[':
        take(TTokenType::ArrayBegin);
        break;
    case ']':
        take(TTokenType::ArrayEnd);
        break;
    case '{':
        take(TTokenType::ProcedureBegin);
        break;
    case '}':
        take(TTokenType::ProcedureEnd);
        break;
    case '(':
        take(TTokenType::String);
        ReadLiteralString();
        break;
    case '<':
        take(TTokenType::String);
        // The second byte decides: "<<" opens a dictionary, "<~" a base-85 string, and anything
        // else is read as hexadecimal digits.
        if (m_input->PeekByte() == '<')
            take(TTokenType::DictionaryBegin);
        else if (m_input->PeekByte() == '~')
            ReadBase85String();
        else
            ReadHexString();
        break;
    case '>':
        take(TTokenType::Invalid);
        if (m_input->PeekByte() == '>') take(TTokenType::DictionaryEnd);
        break;
    case '/':
        take(TTokenType::Name);
        ReadName();
        break;
    case ')':
        // Consumed although it means nothing here; otherwise the next call would meet it again.
        take(TTokenType::Invalid);
        break;
    default:
        ReadRegular();
        // What only looks like a number at its start, such as "-|", is turned into an executable
        // name by ReadNumber.
        if (IsDigit(first) || first == '+' || first == '-' || first == '.') {
            ReadNumber();
        } else {
            m_type = IsOperatorName(m_text) ? TTokenType::Operator : TTokenType::ExecutableName;
        }
    }
    return true;
}

void CScanner::Append(int byte, std::size_t longest) {
    // Bytes over the limit are dropped while the reader goes on, so an overlong token still ends
    // where it should.
    if (m_text.size() < longest) m_text += static_cast<char>(byte);
}

void CScanner::SkipComment() {
    int byte;
    // Of a CR LF pair only the CR is taken; the LF is then skipped as white space.
    do byte = m_input->ReadByte();
    while (byte >= 0 && byte != '\n' && byte != '\r');
}

void CScanner::ReadLiteralString() {
    // Balanced parentheses belong to the string: "(a(b)c)" gives a(b)c. Escaped ones are handled
    // before the counting and don't change the depth.
    int depth = 0;
    while (true) {
        int byte = m_input->ReadByte();
        if (byte < 0 || (byte == ')' && depth == 0)) return;
        if (byte == '\\') {
            // A negative result stands for an escape that yields no byte.
            if (const int meant = common::ReadEscape(*m_input); meant >= 0) Append(meant, kLongestString);
            continue;
        }
        if (byte == '(') ++depth;
        if (byte == ')') --depth;
        if (byte == '\r') { // unlike in PDF files, as readers have it
            if (m_input->PeekByte() == '\n') m_input->ReadByte();
            byte = '\n';
        }
        Append(byte, kLongestString);
    }
}

void CScanner::ReadHexString() {
    // The first digit of a pair waits here; -1 when none does.
    int high = -1;
    while (true) {
        const int byte = m_input->ReadByte();
        if (byte == '>' || byte < 0) break;
        // A zero byte is white space elsewhere, but here it goes on to the digit test.
        if (IsWhiteSpace(byte) && byte != 0) continue;
        const int value = PDF::GetHexValue(byte);
        if (value < 0) {
            m_type = TTokenType::Invalid;
            int skipped;
            // Skips to the closing bracket, so that the rest of a damaged string isn't read as
            // tokens.
            do skipped = m_input->ReadByte();
            while (skipped != '>' && skipped >= 0);
            return;
        }
        if (high >= 0) Append(high * 16 + value, kLongestString);
        high = high >= 0 ? -1 : value;
    }
    // An odd last digit is completed with 0: <486> gives the bytes 48 and 60.
    if (high >= 0) Append(high * 16, kLongestString);
}

void CScanner::ReadBase85String() {
    m_input->ReadByte(); // the tilde
    std::uint64_t group = 0;
    int digits = 0;
    const auto writeGroup = [&](int bytes) {
        // Five digits reach 85^5 - 1 = 4,437,053,124, more than 32 bits hold. The 64-bit group
        // makes that visible instead of wrapping round.
        if (group > std::numeric_limits<std::uint32_t>::max()) m_type = TTokenType::Invalid;
        for (int i = 0; i < bytes; ++i) Append(group >> (24 - 8 * i) & 0xFF, kLongestString);
        group = 0;
        digits = 0;
    };
    int byte;
    while ((byte = m_input->ReadByte()) >= 0 && byte != '~') {
        if (byte <= ' ') continue;
        // Short for four zero bytes, and only between groups; inside one it falls through to
        // Invalid.
        if (byte == 'z' && digits == 0) {
            writeGroup(4);
        } else if (byte >= '!' && byte <= 'u') {
            group = group * 85 + static_cast<unsigned>(byte - '!');
            if (++digits == 5) writeGroup(4);
        } else {
            m_type = TTokenType::Invalid;
        }
    }
    if (m_input->PeekByte() == '>') m_input->ReadByte();
    // One digit left over carries less than a byte; two to four give one byte fewer than there are
    // digits.
    if (digits == 1) m_type = TTokenType::Invalid;
    if (digits < 2) return;
    const int bytes = digits - 1;
    // Fills up with the highest digit, since zeros would round the last byte down. "5l" is 20 * 85
    // + 75 = 1775; filled with 84s its top byte is 65, with zeros it would be 64.
    for (; digits < 5; ++digits) group = group * 85 + 84;
    writeGroup(bytes);
}

void CScanner::ReadName() {
    ReadRegular();
    if (m_names == Names::Plain) return;
    std::string name;
    for (std::size_t i = 0; i < m_text.size(); ++i) {
        // A number sign without two hexadecimal digits behind it stays as it is. "A#42" becomes
        // "AB", as 4 * 16 + 2 = 66.
        const bool isEscape = m_text[i] == '#' && i + 2 < m_text.size() &&
                              PDF::GetHexValue(m_text[i + 1]) >= 0 && PDF::GetHexValue(m_text[i + 2]) >= 0;
        if (isEscape) {
            name += static_cast<char>(PDF::GetHexValue(m_text[i + 1]) * 16 + PDF::GetHexValue(m_text[i + 2]));
            i += 2;
        } else {
            name += m_text[i];
        }
    }
    m_text = std::move(name);
}

void CScanner::ReadRegular() {
    while (IsRegular(m_input->PeekByte())) Append(m_input->ReadByte(), kLongestName);
}

void CScanner::ReadNumber() {
    // Only the view loses its sign; m_text keeps the spelling.
    std::string_view digits = m_text;
    const bool isNegative = digits.front() == '-';
    if (isNegative || digits.front() == '+') digits.remove_prefix(1);
    if (!ParseNumber(digits)) {
        m_type = TTokenType::ExecutableName;
        // Needed because a failed attempt can leave a value behind: "1.5x" stores 1.5 before the x
        // is noticed.
        m_integer = 0;
        m_real = 0;
        return;
    }
    if (isNegative) m_real = -m_real;
    m_integer = common::ToInt32(m_real);
}

// Without a sign. Integers too large for 32 bits become reals, as PostScript has it; those with a radix are
// bit patterns.
bool CScanner::ParseNumber(std::string_view text) {
    // The sign is already gone, so a second one, as in "+-5", must fail here; from_chars would
    // accept the minus.
    if (text.empty() || !(IsDigit(text.front()) || text.front() == '.')) return false;

    if (const std::size_t mark = text.find('#'); mark != std::string_view::npos) {
        int radix = 0;
        std::uint32_t bits = 0;
        // The conversion below is defined only for a radix from 2 to 36.
        if (ReadWhole(text.substr(0, mark), radix) != std::errc() || radix < 2 || radix > 36) return false;
        if (ReadWhole(text.substr(mark + 1), bits, radix) != std::errc()) return false;
        m_type = TTokenType::Integer;
        // 16#FFFFFFFF fills all 32 bits and so becomes -1. Longer patterns have failed above.
        m_real = static_cast<std::int32_t>(bits);
        return true;
    }

    std::int32_t integer = 0;
    if (ReadWhole(text, integer) == std::errc()) {
        m_type = TTokenType::Integer;
        m_real = integer;
        return true;
    }
    const std::errc error = ReadWhole(text, m_real, std::chars_format::general);
    if (error == std::errc::invalid_argument) return false;
    if (error == std::errc::result_out_of_range) {
        // The error doesn't tell too large from too small, so the exponent's sign decides: 1e-400
        // becomes 0, 1e400 the largest double.
        const bool isTiny = text.find("e-") != text.npos || text.find("E-") != text.npos;
        m_real = isTiny ? 0 : std::numeric_limits<double>::max();
    }
    m_type = TTokenType::Real;
    return true;
}

} // namespace PS
