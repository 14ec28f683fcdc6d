// Writes PDF syntax: one space between tokens, lines of some 75 characters that end in CR LF.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace PDL {

class PDWriter {
public:
    [[nodiscard]] const std::string& GetText() const { return m_text; }
    void Clear() {
        m_text.clear();
        m_column = 0;
    }

    // A token goes to the next line when it doesn't fit this one.
    void Token(std::string_view text) {
        Separate(text.size());
        m_text += text;
    }
    void Name(std::string_view name) {
        Separate(name.size() + 1);
        m_text += '/';
        m_text += name;
    }
    void Integer(std::int64_t number);
    void Reference(std::uint32_t number);
    void NewLine() {
        m_text += "\r\n";
        m_column = 0;
    }
    void EndLine() {
        if (m_column > 0) NewLine();
    }
    [[nodiscard]] bool IsAtLineStart() const { return m_column == 0; }
    // As they are, with their own line ends.
    void Lines(std::string_view text) {
        m_text += text;
        m_column = 0;
    }

private:
    void Separate(std::size_t length) {
        if (m_column > 0 && m_column + length > kLineLength) NewLine();
        if (m_column > 0) {
            m_text += ' ';
            ++m_column;
        }
        m_column += length;
    }

    static constexpr std::size_t kLineLength = 75;

    std::string m_text;
    std::size_t m_column = 0;
};

} // namespace PDL
