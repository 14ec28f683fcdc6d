#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace BSE {

// A list of words in one text, such as "bold italic". Made from nothing it builds a list; made from a text it
// reads one and stands on the first token.
class CTokenList {
public:
    struct Rules {
        char16_t separator = u' ';
        char16_t quote = 0;   // 0: no quoting; inside quotes it is written twice
        bool reverse = false; // from the last token to the first
        bool skipEmpty = false;
        bool quoteEmpty = false; // when building
    };

    explicit CTokenList(Rules rules) : m_rules(rules) {}
    CTokenList(std::u16string_view text, Rules rules) : m_rules(rules), m_text(text) { Next(); }

    void Add(std::u16string_view token);
    [[nodiscard]] const std::u16string& GetText() const { return m_text; }

    // Moves on; false when there is no further token. An unclosed quote makes no token.
    bool Next();
    [[nodiscard]] bool HasToken() const { return m_hasToken; }
    [[nodiscard]] const std::u16string& GetToken() const { return m_token; }

private:
    [[nodiscard]] bool ReadToken();

    Rules m_rules;
    std::u16string m_text;
    bool m_isFirst = true;
    std::u16string m_token;
    std::size_t m_position = 0;
    bool m_hasToken = false;
    bool m_passedSeparator = false;
};

} // namespace BSE
