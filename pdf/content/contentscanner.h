// Tokens of content streams.
#pragma once

#include "pdf/content/operand.h"

#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace PDF {

// Beside CScanner because content is read by other rules and in other amounts: an operator may follow a
// number without a space ("0 0 10 10re"), a word counts only as a whole ("Qq" is no Q), there are no
// references, and everything lies in memory already, so that plain strings and names need no copy.
class CContentScanner {
public:
    // The data must outlive the scanner and all texts that it hands out. `ends` are the places of the white
    // space between the streams that they came from.
    void SetData(std::span<const unsigned char> data, std::vector<std::int64_t> ends = {});

    // Fills the operand and returns its type; for a word, which may be an operator, Unlisted with the word as
    // text. Invalid stands for bytes that begin nothing, End for the end of the data.
    TTokenType GetToken(COperand& token);
    // Since the last call a string or number was spread over two streams; a number was glued to the next
    // token or spelt like "--5"; a name ended within an escape; or a byte began nothing: each reader makes
    // something else of these.
    [[nodiscard]] bool TakeMistake() { return std::exchange(m_hasMistake, false); }
    // A string of which one stream ended with a backslash: readers that put nothing between the streams may
    // see its end in another place, and operators within it.
    [[nodiscard]] bool HasPartedEscape() const { return m_hasPartedEscape; }
    // Forgets the texts that needed a copy.
    void ReleaseTexts() { m_copies.clear(); }

    [[nodiscard]] std::size_t GetPos() const { return static_cast<std::size_t>(m_next - m_begin); }
    void SetPos(std::size_t position) { m_next = m_begin + position; }

private:
    bool SkipWhiteSpace();
    TTokenType ReadNumber(COperand& token);
    void ReadName(COperand& token);
    void ReadLiteralString(COperand& token);
    void ReadHexString(COperand& token);
    void EndString(const unsigned char* begin);
    [[nodiscard]] std::string_view Keep(std::string text);

    const unsigned char* m_begin = nullptr;
    const unsigned char* m_end = nullptr;
    const unsigned char* m_next = nullptr;
    std::deque<std::string> m_copies;
    // Some readers put white space between the streams of a page, and others don't.
    std::vector<std::int64_t> m_ends;
    bool m_hasMistake = false;
    bool m_hasPartedEscape = false;
};

} // namespace PDF
