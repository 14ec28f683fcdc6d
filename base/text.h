// The string class for text that is built up piece by piece. Everything that only reads text takes a view;
// both convert into each other.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

namespace BSE {

// T is char (UTF-8 or plain bytes) or char16_t. A null text counts as empty; a length of npos means up to the
// terminating NUL. Positions past the end are taken as the end.
template <typename T>
class CBasicString {
public:
    using View = std::basic_string_view<T>;
    static constexpr std::size_t npos = View::npos;

    CBasicString() = default;
    CBasicString(const T* text, std::size_t count = npos) { Assign(text, count); }
    CBasicString(View text) : m_text(text) {}
    CBasicString(std::basic_string<T> text) : m_text(std::move(text)) {}

    CBasicString& operator+=(View text) {
        m_text += text;
        return *this;
    }
    CBasicString& operator+=(const T* text) { return Append(text); }
    CBasicString& operator+=(T character) {
        m_text += character;
        return *this;
    }

    void Assign(const T* text, std::size_t count = npos) { m_text = ViewOf(text, count); }
    CBasicString& Append(const T* text, std::size_t count = npos) { return *this += ViewOf(text, count); }
    void Insert(std::size_t position, View text) { m_text.insert(std::min(position, GetLength()), text); }
    void Prepend(View text) { m_text.insert(0, text); }
    void Prepend(T character) { m_text.insert(m_text.begin(), character); }
    void Delete(std::size_t position, std::size_t count) {
        m_text.erase(std::min(position, GetLength()), count);
    }
    // Keeps `count` characters from `position` on.
    void Mid(std::size_t position, std::size_t count = npos) {
        Delete(0, position);
        if (count < GetLength()) m_text.resize(count);
    }
    void Empty() { m_text.clear(); }

    [[nodiscard]] std::size_t GetLength() const { return m_text.size(); }
    [[nodiscard]] bool IsEmpty() const { return m_text.empty(); }
    // Ends with a NUL.
    [[nodiscard]] const T* GetText() const { return m_text.c_str(); }
    operator View() const { return m_text; }

    template <std::convertible_to<View> Other>
    bool operator==(const Other& other) const {
        return View(m_text) == View(other);
    }

private:
    static View ViewOf(const T* text, std::size_t count) {
        if (!text) return {};
        return count == npos ? View(text) : View(text, count);
    }

    std::basic_string<T> m_text;
};

} // namespace BSE
