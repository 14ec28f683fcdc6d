// URIs that are compared by address: every text exists once in its pool.
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>

namespace XML {

// Owned by its pool. Texts that differ in letter case or escaping are different URIs.
class CUri {
public:
    explicit CUri(std::string_view text) : m_text(text) {}

    [[nodiscard]] const std::string& GetText() const { return m_text; }
    operator std::string_view() const { return m_text; }
    // Has no scheme.
    [[nodiscard]] bool IsRelative() const;

private:
    std::string m_text;
};

// Its URIs live as long as it does, wherever it is moved to.
class CUriPool {
public:
    [[nodiscard]] const CUri& Intern(std::string_view text);

private:
    struct ByText {
        using is_transparent = void;
        std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>{}(text); }
        bool operator()(std::string_view a, std::string_view b) const { return a == b; }
    };
    std::unordered_set<CUri, ByText, ByText> m_uris;
};

// Makes a reference absolute. Without a base it stays as it is.
[[nodiscard]] std::string Resolve(std::string_view base, std::string_view reference);

} // namespace XML
