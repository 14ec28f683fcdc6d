/*
 * Cuts a byte stream into tokens. GetToken passes white space and comments, notes where the token
 * starts and lets its first byte choose the routine that reads it; the results stay in the members
 * for the caller to ask for. Names, numbers and words end at a byte that is only peeked at, so the
 * delimiter behind them is left for the next token. m_doubtedLength says when a string or comment
 * without an end comes under suspicion, and finding such damage can lower it. The literal searches
 * and ReadLine move the position but leave the current token as it was.
 */
#include "pdf/core/scanner.h"

#include "base/errorcodes.h"
#include "common/characters.h"
#include "common/literalstring.h"
#include "pdf/core/text.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <optional>

namespace PDF {
namespace {

// Line ends aren't, whatever ISO 32000-1, 7.3.4.2, makes of them: writers leave them in palettes and in
// encrypted strings, and readers take each byte as it is.
bool IsSpecialInString(unsigned char byte) {
    return byte == '(' || byte == ')' || byte == '\\';
}

// The least that DoubtEarlier goes down to. It must stay above kLongestHeader, which
// ReadLiteralString subtracts from the length of a text.
constexpr std::size_t kShortestDoubt = 512;
constexpr std::size_t kLongestHeader = 64;

// Over the white space and comments in front of `end`.
std::size_t SkipGapBackward(std::string_view text, std::size_t end) {
    while (true) {
        bool isLineOver = false;
        // A comment can only lie in front if a line end was crossed, since it runs up to one.
        while (end > 0 && common::IsWhiteSpace(static_cast<unsigned char>(text[end - 1])))
            isLineOver |= common::IsEndOfLine(text[--end]);
        if (!isLineOver) return end;
        const std::size_t line = text.substr(0, end).find_last_of("\r\n") + 1;
        const std::size_t comment = text.substr(0, end).find('%', line);
        if (comment == text.npos) return end;
        // With "12 %a", a line end and "0 obj", going back from the 0 crosses the line end, jumps
        // to the "%" and then stops behind the 12.
        end = comment;
    }
}

// Where "12 0 obj" begins in the text; npos when it doesn't occur.
std::size_t FindObjectHeader(std::string_view text, std::size_t from) {
    for (std::size_t i = text.find("obj", from); i != text.npos; i = text.find("obj", i + 1)) {
        std::size_t begin = i;
        int numbers = 0;
        for (; numbers < 2; ++numbers) {
            const std::size_t end = SkipGapBackward(text, begin);
            if (end == begin) break;
            begin = end;
            while (begin > 0 && common::IsRegular(static_cast<unsigned char>(text[begin - 1]))) --begin;
            // Whatever sticks to a number is no part of it.
            while (begin < end && !common::IsDigit(static_cast<unsigned char>(text[begin]))) ++begin;
            if (begin == end) break;
        }
        // In "junk12 0 obj" the result is 4, where the 12 begins.
        if (numbers == 2) return begin;
    }
    return text.npos;
}

std::size_t GetMaxStringLength(const CVersion& version) {
    if (version.GetCode() < 0x1600) return 65535;
    return version.GetPart() < 2 ? std::numeric_limits<std::size_t>::max() : 32767;
}

// Above this an integer is taken as a real number.
constexpr std::uint64_t kLargestInteger = std::uint64_t{1} << 60;

// Whether "generation R" follows, told from the bytes alone; nothing when they don't suffice or look odd.
std::optional<bool> LooksLikeReference(std::basic_string_view<unsigned char> bytes) {
    // Spares IsReferenceAhead the reading of two tokens in plain cases: " 0 R " is true and " 0 5
    // " false. The end of the buffer proves nothing, since the input may go on.
    std::size_t i = 0;
    const auto skip = [&](auto&& matches) {
        while (i < bytes.size() && matches(bytes[i])) ++i;
        return i < bytes.size();
    };
    if (!skip(&common::IsWhiteSpace)) return std::nullopt;
    if (!common::IsDigit(bytes[i])) {
        if (std::strchr("+-.%", bytes[i])) return std::nullopt;
        return false;
    }
    if (!skip(&common::IsDigit)) return std::nullopt;
    if (!common::IsWhiteSpace(bytes[i])) return std::nullopt;
    if (!skip(&common::IsWhiteSpace)) return std::nullopt;
    if (bytes[i] == '%') return std::nullopt;
    if (bytes[i] != 'R') return false;
    // What follows the R directly, as in "0 RG", is left to FindKeyword.
    if (i + 1 == bytes.size() || common::IsRegular(bytes[i + 1])) return std::nullopt;
    return true;
}

// Writers glue things to keywords: "endobj1" and "nulls" are read as the keywords that they begin with.
TTokenType FindKeyword(std::string_view word) {
    using enum TTokenType;
    // Compared whole, because "null" and "false" begin with these letters.
    if (word == "n") return UsedEntry;
    if (word == "f") return FreeEntry;
    // No keyword is the beginning of another, so their order doesn't matter.
    constexpr std::pair<std::string_view, TTokenType> keywords[] = {
        {"R", Reference},         {"obj", Obj},   {"endobj", EndObj},  {"true", True},
        {"false", False},         {"null", Null}, {"stream", Stream},  {"endstream", EndStream},
        {"startxref", StartXRef}, {"xref", XRef}, {"trailer", Trailer}};
    for (const auto& [keyword, type] : keywords)
        if (word.front() == keyword.front() && word.starts_with(keyword)) return type;
    return Unlisted;
}

} // namespace

CScanner::CScanner(BSE::CObjectPtr<BSE::CBufferedInputStream> input, BSE::IErrorContext* context,
                   const CVersion& version)
    : m_input(std::move(input)), m_context(context) {
    SetVersion(version);
}

void CScanner::SetVersion(const CVersion& version) {
    m_maxStringLength = GetMaxStringLength(version);
    m_isPDFA = version.IsPDFA();
}

bool CScanner::GetToken() {
    if (m_isPDFA) m_whiteSpace = {};
    while (true) {
        if (!SkipWhiteSpace()) {
            m_type = TTokenType::End;
            m_tokenPosition = GetPos();
            return false;
        }
        if (m_input->PeekByte() != '%') break;
        SkipComment();
    }
    m_tokenPosition = GetPos();
    // This stays for a single ">" and for a "<" at the end of the input. The result is true all
    // the same, so callers must look at the type.
    m_type = TTokenType::Invalid;
    const int byte = m_input->PeekByte();
    switch (byte) {
    case '(':
        ReadLiteralString();
        break;
    case '<':
        m_input->ReadByte();
        if (m_input->PeekByte() == '<') {
            m_input->ReadByte();
            m_type = TTokenType::DictionaryBegin;
        } else if (m_input->PeekByte() >= 0) {
            ReadHexString();
        }
        break;
    case '>':
        m_input->ReadByte();
        if (m_input->PeekByte() == '>') {
            m_input->ReadByte();
            m_type = TTokenType::DictionaryEnd;
        }
        break;
    case '[':
        m_input->ReadByte();
        m_type = TTokenType::ArrayBegin;
        break;
    case ']':
        m_input->ReadByte();
        m_type = TTokenType::ArrayEnd;
        break;
    case '/':
        ReadName();
        break;
    // Delimiters without a case of their own, like ")", come here as well. ReadKeyword takes at
    // least one byte, so the scan moves on.
    default:
        if (common::IsDigit(byte) || byte == '+' || byte == '-' || byte == '.')
            ReadNumber();
        else
            ReadKeyword();
    }
    return true;
}

// False at the end of the input.
bool CScanner::SkipWhiteSpace() {
    if (!m_isPDFA) {
        int byte;
        while (common::IsWhiteSpace(byte = m_input->PeekByte())) m_input->ReadByte();
        return byte >= 0;
    }
    int first = 0;
    int byte;
    for (int count = 1; common::IsWhiteSpace(byte = m_input->PeekByte()); ++count) {
        m_input->ReadByte();
        if (count == 1) {
            first = byte;
            m_whiteSpace.isOneSpace = byte == ' ';
            m_whiteSpace.isOneEndOfLine = common::IsEndOfLine(byte);
        } else {
            m_whiteSpace.isOneSpace = false;
            // CR LF counts as one line end; a third byte makes it false again.
            m_whiteSpace.isOneEndOfLine = count == 2 && first == '\r' && byte == '\n';
        }
        m_whiteSpace.endsWithEndOfLine = common::IsEndOfLine(byte);
    }
    return byte >= 0;
}

void CScanner::SkipComment() {
    int byte;
    // A comment this long may have lost its line end. It is left in the middle, and the rest is
    // read as tokens.
    for (std::size_t length = 0; (byte = m_input->ReadByte()) >= 0 && !common::IsEndOfLine(byte); ++length)
        if (length == m_doubtedLength) return DoubtEarlier();
    if (byte == '\r' && m_input->PeekByte() == '\n') m_input->ReadByte();
}

void CScanner::DoubtEarlier() {
    // From 2000 this goes to 1000, then to 512 and stays there, so repeated damage is noticed
    // sooner.
    m_doubtedLength = std::max(m_doubtedLength / 2, kShortestDoubt);
}

void CScanner::SkipRegular() {
    while (common::IsRegular(m_input->PeekByte())) m_input->ReadByte();
}

// Writers produce numbers like "+-5" and "1.2.3"; whatever sticks to a number is dropped. A sign alone is 0,
// as other readers have it.
void CScanner::ReadNumber() {
    bool isNegative = false;
    int byte;
    // The last sign counts: "+-5" is -5 and "-+5" is 5.
    while ((byte = m_input->PeekByte()) == '+' || byte == '-') {
        isNegative = byte == '-';
        m_type = TTokenType::Integer;
        m_input->ReadByte();
    }
    std::uint64_t integer = 0;
    if (common::IsDigit(byte) || byte == '.') m_type = TTokenType::Integer;
    for (; m_type == TTokenType::Integer && common::IsDigit(byte); byte = m_input->PeekByte()) {
        // Can't overflow: integer is at most 2^60, and ten times that plus 9 is still below 2^64.
        const std::uint64_t value = integer * 10 + static_cast<unsigned>(byte - '0');
        // From here on the number is real and gathers its digits in m_real; m_integer keeps what
        // was read before.
        if (value > kLargestInteger) {
            m_type = TTokenType::Real;
            m_real = static_cast<double>(value);
        } else {
            integer = value;
        }
        m_input->ReadByte();
    }
    if (m_type == TTokenType::Real) {
        for (; common::IsDigit(byte); byte = m_input->PeekByte()) {
            m_real = m_real * 10 + (byte - '0');
            m_input->ReadByte();
        }
    } else {
        m_real = static_cast<double>(integer);
        if (byte == '.') {
            m_type = TTokenType::Real;
            m_input->ReadByte();
            std::uint64_t digits = integer;
            int decimals = 0;
            for (; common::IsDigit(byte = m_input->PeekByte()); m_input->ReadByte()) {
                // Further digits are dropped, but "continue" still takes their bytes in the head
                // of the loop. The limit of 18 also bounds the index into kPowersOfTen.
                if (digits >= kEnoughDigits || decimals == 18) continue;
                digits = digits * 10 + static_cast<unsigned>(byte - '0');
                ++decimals;
            }
            // "3.14" is 314 / 100. Dividing once rounds once, where adding up tenths and
            // hundredths would gather errors.
            m_real = static_cast<double>(digits) / kPowersOfTen[decimals];
        }
    }
    // For a number with decimals this is the whole part: 3 for "3.14", -3 for "-3.14".
    m_integer = static_cast<std::int64_t>(integer);
    if (isNegative) {
        m_integer = -m_integer;
        m_real = -m_real;
    }
    SkipRegular();
}

void CScanner::ReadLiteralString() {
    m_type = TTokenType::String;
    m_text.clear();
    m_input->ReadByte();
    int depth = 1;
    std::size_t checked = 0;
    bool isClosed = false;
    while (true) {
        // A text this long without its end is searched for an object header, a sign that the ")"
        // is missing. If the string closes further on, it is believed and not searched again; if
        // not, it is cut where the header begins.
        if (!isClosed && m_text.size() - checked >= m_doubtedLength) {
            const std::size_t object = FindObjectHeader(m_text, checked);
            isClosed = object != std::string::npos && IsClosedAhead(depth); // a script may be about objects
            if (object != std::string::npos && !isClosed) {
                DoubtEarlier();
                m_text.resize(object);
                break;
            }
            // Steps back by the longest header, so that one lying across the border is found next
            // time.
            checked = m_text.size() - kLongestHeader;
        }
        const auto bytes = m_input->PeekBuffer();
        if (bytes.empty()) break;
        std::size_t plain = 0;
        while (plain < bytes.size() && !IsSpecialInString(bytes[plain])) ++plain;
        m_text.append(reinterpret_cast<const char*>(bytes.data()), plain);
        m_input->Consume(plain);
        if (plain == bytes.size()) continue;
        const int byte = m_input->ReadByte();
        if (byte == '\\') {
            if (const int meant = common::ReadEscape(*m_input); meant >= 0)
                m_text += static_cast<char>(meant);
        } else {
            depth += byte == '(' ? 1 : -1;
            // Tested before the bracket is added: "(a(b)c)" gives "a(b)c", with the inner pair but
            // not the outer.
            if (depth == 0) break;
            m_text += static_cast<char>(byte);
        }
    }
    CheckStringLength();
}

// Whether a string that is open `depth` times ends at all. Damaged files may ask this often: beyond what any
// of them needs the answer is no.
bool CScanner::IsClosedAhead(int depth) {
    const std::int64_t start = GetPos();
    while (depth > 0 && m_lookAhead > 0) {
        const int byte = m_input->ReadByte();
        if (byte < 0) break;
        --m_lookAhead;
        // An escaped bracket opens and closes nothing, so the byte behind the backslash is passed
        // over.
        if (byte == '\\')
            m_input->ReadByte();
        else if (byte == '(' || byte == ')')
            depth += byte == '(' ? 1 : -1;
    }
    // SetPos comes first, because the position must be put back whatever the answer is.
    return SetPos(start) && depth == 0;
}

void CScanner::ReadHexString() {
    m_type = TTokenType::String;
    m_text.clear();
    int high = -1;
    int byte;
    while ((byte = m_input->ReadByte()) >= 0 && byte != '>') {
        if (common::IsWhiteSpace(byte)) continue;
        const int digit = GetHexValue(byte);
        if (digit < 0) {
            // One odd byte spoils the whole string, but the bytes up to ">" are still taken, or
            // they would be read as tokens.
            m_type = TTokenType::Invalid;
            for (std::size_t length = 0; (byte = m_input->ReadByte()) >= 0 && byte != '>'; ++length)
                if (length == m_doubtedLength) return DoubtEarlier();
            return;
        }
        if (high < 0) {
            high = digit;
        } else {
            m_text += static_cast<char>(high << 4 | digit);
            high = -1;
        }
    }
    // A missing last digit counts as 0: "<901FA>" gives 90, 1F and A0.
    if (high >= 0) {
        m_text += static_cast<char>(high << 4);
        if (m_isPDFA) BSE::ReportError(m_context, PDF_W_HEXODD);
    }
    CheckStringLength();
}

void CScanner::CheckStringLength() {
    if (m_text.size() > m_maxStringLength) BSE::ReportError(m_context, PDF_W_STRINGLENGTH);
}

// The limit of 127 bytes is only reported. A name cut there could become another one.
void CScanner::ReadName() {
    m_type = TTokenType::Name;
    m_text.clear();
    m_input->ReadByte();
    bool hasEscapes = false;
    for (int byte; common::IsRegular(byte = m_input->PeekByte()); m_input->ReadByte()) {
        hasEscapes |= byte == '#';
        m_text += static_cast<char>(byte);
    }
    if (hasEscapes) m_text = ParseName(m_text);
    if (m_text.size() > 127) BSE::ReportError(m_context, PDF_W_NAMELENGTH);
}

void CScanner::ReadKeyword() {
    // The longest keywords have 9 bytes, so a longer word can be cut here without changing the
    // answer.
    char word[16];
    std::size_t length = 0;
    do {
        const int byte = m_input->ReadByte();
        if (length < sizeof word) word[length++] = static_cast<char>(byte);
    } while (common::IsRegular(m_input->PeekByte()));
    m_type = FindKeyword({word, length});
}

bool CScanner::IsReferenceAhead() {
    if (const auto answer = LooksLikeReference(m_input->PeekBuffer())) return *answer;
    // Reads the tokens for real and comes back: ParseObject still needs the integer as the current
    // token.
    const CScannerMark mark(*this);
    return GetToken() && m_type == TTokenType::Integer && GetToken() && m_type == TTokenType::Reference;
}

// Leaves the input at the match; without one, everything up to the end is consumed.
std::int64_t CScanner::FindLiteral(std::string_view text) {
    if (text.empty()) return -1;
    std::string border; // the end of what was searched: the text may lie across two buffers
    while (true) {
        const auto buffer = m_input->PeekBuffer();
        if (buffer.empty()) return -1;
        const std::string_view bytes(reinterpret_cast<const char*>(buffer.data()), buffer.size());
        const std::int64_t start = GetPos();
        const std::size_t behind = border.size();
        // One byte less than the text, so that a match found here begins in an earlier buffer and
        // comes before those that memmem finds.
        border += bytes.substr(0, text.size() - 1);
        if (const std::size_t found = border.find(text); found != border.npos) {
            // Searching "xref" with "axr" left over and a buffer at 100 that begins with "ef",
            // found is 1 and behind 3, which puts the match at 100 - 2 = 98.
            const std::int64_t position = start - static_cast<std::int64_t>(behind - found);
            return SetPos(position) ? position : -1;
        }
        if (const void* found = memmem(bytes.data(), bytes.size(), text.data(), text.size())) {
            m_input->Consume(static_cast<const char*>(found) - bytes.data());
            return GetPos();
        }
        // A buffer shorter than the text is already in the border as a whole; replacing the border
        // by it would lose a match across three buffers.
        if (bytes.size() >= text.size()) border = bytes;
        border.erase(0, border.size() - std::min(border.size(), text.size() - 1));
        m_input->Consume(bytes.size());
    }
}

std::int64_t CScanner::FindLiteralBackward(std::string_view text) {
    if (text.empty()) return -1;
    constexpr std::int64_t step = 8192;
    std::string block;
    for (std::int64_t end = GetPos(); end > 0;) {
        // Blocks go from back to front. From 10000, searching "startxref", the first starts at
        // 1808 and takes 8200 bytes, the last 8 to complete a match that begins before 10000.
        const std::int64_t start = std::max<std::int64_t>(end - step, 0);
        if (!SetPos(start)) return -1;
        // A match begins before `end` and may reach beyond.
        block.resize(static_cast<std::size_t>(end - start) + text.size() - 1);
        block.resize(m_input->ReadAll(reinterpret_cast<unsigned char*>(block.data()), block.size()));
        if (const std::size_t found = block.rfind(text); found != block.npos) {
            const std::int64_t position = start + static_cast<std::int64_t>(found);
            return SetPos(position) ? position : -1;
        }
        end = start;
    }
    return -1;
}

bool CScanner::ReadLine(std::string& line, std::size_t longest) {
    line.clear();
    if (m_input->PeekByte() < 0) return false;
    int byte;
    while ((byte = m_input->PeekByte()) >= 0 && !common::IsEndOfLine(byte)) {
        // A longer line is cut but still read to its end.
        if (line.size() < longest) line += static_cast<char>(byte);
        m_input->ReadByte();
    }
    while (common::IsEndOfLine(m_input->PeekByte())) m_input->ReadByte();
    return true;
}

// ISO 32000-1, 7.3.8.1, wants CR LF or LF; spaces before it and a lone CR occur all the same.
std::int64_t CScanner::SkipStreamEOL() {
    // Looked at before spaces are skipped: one in front of the line end makes it false.
    m_hasStreamEOL = m_isPDFA && common::IsEndOfLine(m_input->PeekByte());
    while (m_input->PeekByte() == ' ') m_input->ReadByte();
    if (m_input->PeekByte() == '\r') {
        m_input->ReadByte();
        // After a lone CR the data begin at once; the byte peeked at belongs to them.
        if (m_input->PeekByte() != '\n') {
            m_hasStreamEOL = false;
            return GetPos();
        }
    }
    if (m_input->PeekByte() == '\n') m_input->ReadByte();
    return GetPos();
}

// m_doubtedLength and m_lookAhead aren't saved: what a look-ahead learned or used up stays so.
void CScanner::SaveState(CScannerState& state) {
    state = {m_type, m_integer, m_real, m_text, m_tokenPosition, GetPos(), m_whiteSpace};
}

void CScanner::RestoreState(const CScannerState& state) {
    m_type = state.type;
    m_integer = state.integer;
    m_real = state.real;
    m_text = state.text;
    m_tokenPosition = state.tokenPosition;
    m_whiteSpace = state.whiteSpace;
    SetPos(state.position);
}

} // namespace PDF
