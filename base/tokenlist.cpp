#include "base/tokenlist.h"

#include <algorithm>

namespace BSE {

void CTokenList::Add(std::u16string_view token) {
    if (m_rules.skipEmpty && token.empty()) return;
    std::u16string written;
    const bool quoted =
        m_rules.quote && (token.find(m_rules.separator) != token.npos ||
                          token.find(m_rules.quote) != token.npos || (token.empty() && m_rules.quoteEmpty));
    if (quoted) written += m_rules.quote;
    for (char16_t c : token) {
        written += c;
        if (quoted && c == m_rules.quote) written += c;
    }
    if (quoted) written += m_rules.quote;

    if (m_rules.reverse) {
        if (!m_text.empty()) written += m_rules.separator;
        m_text.insert(0, written);
    } else {
        // An empty first token still counts: the next one follows a separator.
        if (!m_isFirst) m_text += m_rules.separator;
        m_text += written;
    }
    m_isFirst = false;
}

bool CTokenList::Next() {
    m_token.clear();
    m_hasToken = ReadToken();
    if (m_rules.reverse) std::ranges::reverse(m_token);
    return m_hasToken;
}

bool CTokenList::ReadToken() {
    if (m_position == m_text.size() && m_passedSeparator) {
        m_passedSeparator = false; // what follows the last separator is one more, empty token
        return !m_rules.skipEmpty;
    }
    enum { Start, InToken, InQuotes, AfterQuote } state = Start;
    while (m_position < m_text.size()) {
        const char16_t c = m_rules.reverse ? m_text[m_text.size() - 1 - m_position] : m_text[m_position];
        ++m_position;
        const bool isQuote = m_rules.quote && c == m_rules.quote;
        m_passedSeparator = c == m_rules.separator && state != InQuotes;
        if (m_passedSeparator) {
            if (state != Start) return true;
            if (!m_rules.skipEmpty) return true;
        } else if (isQuote && state != InQuotes) {
            if (state == AfterQuote) m_token += c;
            state = InQuotes;
        } else if (isQuote) {
            state = AfterQuote;
        } else {
            m_token += c;
            if (state != InQuotes) state = InToken;
        }
    }
    return state == InToken || state == AfterQuote;
}

} // namespace BSE
