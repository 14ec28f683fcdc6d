/*
 * Cuts the bytes of content streams into tokens, with one position that moves through data the
 * caller keeps. GetToken skips white space and comments, then chooses a reader by the first byte;
 * the reader fills the operand and leaves m_next behind the token. Texts are views of the data
 * where the bytes can be used as they stand, and views of m_copies where they had to be decoded.
 * SetData comes first, and its `ends` must be ascending because they are searched by halves.
 * Doubtful spellings set a flag and are still read as something.
 */
#include "pdf/content/contentscanner.h"

#include "common/characters.h"
#include "common/literalstring.h"
#include "pdf/core/text.h"

#include <algorithm>

namespace PDF {
namespace {

std::string_view MakeText(const unsigned char* begin, const unsigned char* end) {
    return {reinterpret_cast<const char*>(begin), static_cast<std::size_t>(end - begin)};
}

bool IsOfNumber(unsigned char byte) {
    return common::IsDigit(byte) || byte == '-' || byte == '.' || byte == '+';
}

} // namespace

void CContentScanner::SetData(std::span<const unsigned char> data, std::vector<std::int64_t> ends) {
    m_begin = m_next = data.data();
    m_end = m_begin + data.size();
    m_copies.clear();
    m_ends = std::move(ends);
    m_hasMistake = false;
    m_hasPartedEscape = false;
}

TTokenType CContentScanner::GetToken(COperand& token) {
    if (!SkipWhiteSpace()) return token.type = TTokenType::End;
    const unsigned char byte = *m_next;
    // Tested before words, so what begins with a digit, sign or point is a number whatever
    // follows: "10re" gives 10 here and "re" on the next call.
    if (IsOfNumber(byte)) return token.type = ReadNumber(token);
    if (common::kByteClasses[byte] == common::ByteClass::Regular) {
        const unsigned char* begin = m_next;
        while (++m_next != m_end && common::kByteClasses[*m_next] == common::ByteClass::Regular) {
        }
        token.text = MakeText(begin, m_next);
        // The shortest of the three words has four letters, so shorter operators skip the
        // comparisons.
        if (token.text.size() >= 4) {
            if (token.text == "null") return token.type = TTokenType::Null;
            if (token.text == "true") return token.type = TTokenType::True;
            if (token.text == "false") return token.type = TTokenType::False;
        }
        return token.type = TTokenType::Unlisted;
    }
    // From here on m_next is behind the opening byte, where the readers expect it. A second "<" or
    // ">" is consumed only in its own case below.
    ++m_next;
    const bool isDoubled = m_next != m_end && *m_next == byte;
    switch (byte) {
    case '/':
        ReadName(token);
        return token.type = TTokenType::Name;
    case '(':
        ReadLiteralString(token);
        return token.type = TTokenType::String;
    case '[':
        return token.type = TTokenType::ArrayBegin;
    case ']':
        return token.type = TTokenType::ArrayEnd;
    case '<':
        if (!isDoubled) {
            ReadHexString(token);
            return token.type = TTokenType::String;
        }
        ++m_next;
        return token.type = TTokenType::DictionaryBegin;
    case '>':
        if (!isDoubled) break;
        ++m_next;
        return token.type = TTokenType::DictionaryEnd;
    default:
        break;
    }
    // The byte has been passed already, so a caller that goes on after Invalid can't get stuck on
    // it.
    m_hasMistake = true;
    return token.type = TTokenType::Invalid;
}

// Comments included. False at the end of the data.
bool CContentScanner::SkipWhiteSpace() {
    for (; m_next != m_end; ++m_next) {
        if (common::kByteClasses[*m_next] == common::ByteClass::WhiteSpace) continue;
        if (*m_next != '%') return true;
        while (m_next != m_end && *m_next != '\n' && *m_next != '\r') ++m_next;
        // Without this the loop would step beyond m_end after a comment that closes the data.
        // Otherwise its increment passes the line end.
        if (m_next == m_end) return false;
    }
    return false;
}

// Writers produce "--5" and "1.-5" as well. A sign or a point alone is 0 for every reader. A number ends at
// the first byte that can't be part of it, and the next token begins there.
TTokenType CContentScanner::ReadNumber(COperand& token) {
    const unsigned char* const begin = m_next;
    bool isNegative = false;
    // One minus among the signs is enough: "--5" is -5, not 5, and counts as a mistake because of
    // its second sign.
    for (; m_next != m_end && (*m_next == '-' || *m_next == '+'); ++m_next) isNegative |= *m_next == '-';
    m_hasMistake |= m_next - begin > 1;
    std::uint64_t digits = 0;
    double dropped = 1; // the weight of digits in front of the point that found no room
    for (; m_next != m_end && common::IsDigit(*m_next); ++m_next) {
        if (digits < kEnoughDigits)
            digits = digits * 10 + static_cast<unsigned>(*m_next - '0');
        else
            dropped *= 10;
    }
    // An integer with too many digits becomes a real: the digits that found no room survive as a
    // power of ten in `dropped`.
    const bool isReal = dropped > 1 || (m_next != m_end && *m_next == '.');
    double value = static_cast<double>(digits);
    if (isReal) {
        value *= dropped;
        if (m_next != m_end && *m_next == '.') {
            int decimals = 0;
            // A minus behind the point is skipped and flagged, so "1.-5" gathers the digits 15
            // with one decimal and becomes 1.5. Digits beyond the precision are passed over, but
            // still belong to the token.
            for (++m_next; m_next != m_end && (common::IsDigit(*m_next) || *m_next == '-'); ++m_next) {
                m_hasMistake |= *m_next == '-';
                if (*m_next == '-' || digits >= kEnoughDigits || decimals == 18) continue;
                digits = digits * 10 + static_cast<unsigned>(*m_next - '0');
                ++decimals;
            }
            if (decimals > 0) value = static_cast<double>(digits) / kPowersOfTen[decimals];
        }
    }
    token.real = isNegative ? -value : value;
    // A number that stops just where two streams meet is doubtful if the next stream goes on with
    // a digit, sign or point: "1" and "2" could also be 12. Elsewhere it is doubtful when a
    // regular byte follows directly.
    if (std::ranges::binary_search(m_ends, m_next - m_begin))
        m_hasMistake |= m_end - m_next > 1 && IsOfNumber(m_next[1]);
    else
        m_hasMistake |= m_next != m_end && common::IsRegular(*m_next);
    if (isReal) return TTokenType::Real;
    token.integer = isNegative ? -static_cast<std::int64_t>(digits) : static_cast<std::int64_t>(digits);
    return TTokenType::Integer;
}

void CContentScanner::ReadName(COperand& token) {
    const unsigned char* begin = m_next;
    bool hasEscapes = false;
    for (; m_next != m_end && common::kByteClasses[*m_next] == common::ByteClass::Regular; ++m_next)
        hasEscapes |= *m_next == '#';
    token.text = MakeText(begin, m_next);
    // Without "#" the view of the data is the name itself, and nothing is copied.
    if (!hasEscapes) return;
    // Some readers take the byte behind the digit of "/A#1" for the second one.
    m_hasMistake |= m_next - begin > 1 && m_next[-2] == '#' && GetHexValue(m_next[-1]) >= 0;
    token.text = Keep(ParseName(token.text));
}

void CContentScanner::ReadLiteralString(COperand& token) {
    const unsigned char* begin = m_next;
    int depth = 1;
    bool needsCopy = false;
    for (; m_next != m_end; ++m_next) {
        const unsigned char byte = *m_next;
        if (byte == '\\') {
            needsCopy = true;
            // The byte behind a backslash is passed unseen, so that "\)" doesn't end the string
            // and "\(" doesn't deepen it. Plain parentheses nest: "(a(b)c)" has the text "a(b)c".
            if (++m_next == m_end) break;
            m_hasPartedEscape |= std::ranges::binary_search(m_ends, m_next - m_begin);
        } else if (byte == '(') {
            ++depth;
        } else if (byte == ')' && --depth == 0) {
            break;
        }
    }
    // Taken before EndString, which moves m_next over the closing parenthesis. Without one, the
    // string reaches to the end of the data.
    const std::string_view raw = MakeText(begin, m_next);
    EndString(begin);
    token.text = needsCopy ? Keep(common::DecodeLiteralString(raw)) : raw;
}

void CContentScanner::ReadHexString(COperand& token) {
    const unsigned char* begin = m_next;
    std::string text;
    // The first digit of a pair, or -1 between pairs. An odd last digit gets a zero behind it:
    // "<4A7>" gives the bytes 4A and 70.
    int high = -1;
    for (; m_next != m_end && *m_next != '>'; ++m_next) {
        const int digit = GetHexValue(*m_next);
        m_hasMistake |= digit < 0 && !common::IsWhiteSpace(*m_next);
        if (digit < 0) continue;
        if (high < 0) {
            high = digit;
        } else {
            text += static_cast<char>(high << 4 | digit);
            high = -1;
        }
    }
    if (high >= 0) text += static_cast<char>(high << 4);
    EndString(begin);
    token.text = Keep(std::move(text));
}

void CContentScanner::EndString(const unsigned char* begin) {
    // Finds the first join at or behind the start of the string; if it lies before the closing
    // byte, the string spans two streams. For this m_next must still be on that byte.
    const auto end = std::ranges::lower_bound(m_ends, begin - m_begin);
    m_hasMistake |= end != m_ends.end() && *end < m_next - m_begin;
    if (m_next != m_end) ++m_next;
}

std::string_view CContentScanner::Keep(std::string text) {
    // A deque leaves its elements in place when it grows, so earlier views stay valid until
    // ReleaseTexts or SetData clears it.
    return m_copies.emplace_back(std::move(text));
}

} // namespace PDF
