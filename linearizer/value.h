// PDF values as plain data, close to their source text.
#pragma once

#include "common/budget.h"

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <span>
#include <string>
#include <string_view>

namespace PDL {

struct PDEntry;

enum class PDType : std::uint8_t { None, Token, Name, Integer, Reference, String, Array, Dictionary };

// One value. Texts, elements and entries lie elsewhere, in the file's bytes or its arena, and outlive it.
//
// Only what the linearizer works with is taken apart: real numbers, booleans and null stay the tokens they
// were, and strings keep their delimiters and escapes.
class PDValue {
public:
    constexpr PDValue() = default;
    [[nodiscard]] static PDValue Token(std::string_view text) { return {PDType::Token, text}; }
    [[nodiscard]] static PDValue Name(std::string_view text) { return {PDType::Name, text}; } // no solidus
    [[nodiscard]] static PDValue String(std::string_view source) { return {PDType::String, source}; }
    [[nodiscard]] static PDValue Integer(std::int64_t number) {
        PDValue value(PDType::Integer, 0);
        value.m_number = number;
        return value;
    }
    [[nodiscard]] static PDValue Reference(std::uint32_t number) {
        PDValue value = Integer(number);
        value.m_type = PDType::Reference;
        return value;
    }
    [[nodiscard]] static PDValue Array(std::span<const PDValue> elements) {
        PDValue value(PDType::Array, elements.size());
        value.m_elements = elements.data();
        return value;
    }
    [[nodiscard]] static PDValue Dictionary(std::span<const PDEntry> entries);

    [[nodiscard]] PDType GetType() const { return m_type; }
    [[nodiscard]] bool IsDictionary() const { return m_type == PDType::Dictionary; }
    [[nodiscard]] bool IsName(std::string_view name) const {
        return m_type == PDType::Name && GetText() == name;
    }
    explicit operator bool() const { return m_type != PDType::None; }

    [[nodiscard]] std::int64_t GetInteger(std::int64_t otherwise = 0) const {
        return m_type == PDType::Integer ? m_number : otherwise;
    }
    // The number of the object referred to, or 0.
    [[nodiscard]] std::uint32_t GetReference() const {
        return m_type == PDType::Reference ? static_cast<std::uint32_t>(m_number) : 0;
    }
    // Of tokens, names and strings.
    [[nodiscard]] std::string_view GetText() const {
        const bool hasText = m_type == PDType::Token || m_type == PDType::Name || m_type == PDType::String;
        return hasText ? std::string_view(m_text, m_size) : std::string_view();
    }
    [[nodiscard]] std::span<const PDValue> GetElements() const {
        if (m_type != PDType::Array) return {};
        return {m_elements, m_size};
    }
    [[nodiscard]] std::span<const PDEntry> GetEntries() const;
    [[nodiscard]] bool IsNull() const { return m_type == PDType::Token && GetText() == "null"; }
    // The value under that key; none when this isn't a dictionary or has no such entry. One that is null is
    // as good as none (ISO 32000-1, 7.3.7).
    [[nodiscard]] const PDValue& operator[](std::string_view key) const;

private:
    PDValue(PDType type, std::size_t size) : m_type(type), m_size(static_cast<std::uint32_t>(size)) {}
    PDValue(PDType type, std::string_view text) : PDValue(type, text.size()) { m_text = text.data(); }

    PDType m_type = PDType::None;
    std::uint32_t m_size = 0;
    union {
        std::int64_t m_number = 0;
        const char* m_text;
        const PDValue* m_elements;
        const PDEntry* m_entries;
    };
};

struct PDEntry {
    std::string_view key; // without its solidus
    PDValue value;
};

// Holds what values point to. Nothing is given back before the whole arena goes.
class PDArena {
public:
    // Of all parsers that share the arena: the bytes that they may look through for ends that never come.
    common::Budget lookAhead{std::uint64_t{1} << 30};

    [[nodiscard]] std::span<const PDValue> Keep(std::span<const PDValue> values) { return Copy(values); }
    [[nodiscard]] std::span<const PDEntry> Keep(std::span<const PDEntry> entries) { return Copy(entries); }
    [[nodiscard]] std::string_view Keep(std::string_view text) {
        const auto kept = Copy(std::span(text));
        return {kept.data(), kept.size()};
    }

private:
    template <typename T>
    std::span<const T> Copy(std::span<const T> items) {
        if (items.empty()) return {};
        T* to = std::pmr::polymorphic_allocator<T>(&m_memory).allocate(items.size());
        std::uninitialized_copy(items.begin(), items.end(), to);
        return {to, items.size()};
    }

    std::pmr::monotonic_buffer_resource m_memory{65536};
};

enum class StringForm { Literal, Hexadecimal };

// Between a string's source text and its bytes.
[[nodiscard]] StringForm GetStringForm(std::string_view source);
[[nodiscard]] std::string PDDecodeString(std::string_view source);
[[nodiscard]] std::string PDEncodeString(std::string_view bytes, StringForm form);

} // namespace PDL
