// One argument of a formatted text. Trace lines, messages and written PDF content all take printf-like
// formats; typed arguments make a wrong letter in a format harmless.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>

namespace BSE {

// Integers remember their own width, so that %x of a negative 32-bit value has eight digits. A null text
// stays distinguishable from an empty one. Texts are views: the caller's strings must outlive the call.
class CFormatArgument {
public:
    struct Integer {
        std::int64_t value;
        int bytes;
        bool isSigned;
    };
    struct NarrowText {
        std::string_view text;
        bool isNull;
    };
    struct WideText {
        std::u16string_view text;
        bool isNull;
    };
    using Value = std::variant<Integer, double, NarrowText, WideText, const void*>;

    template <std::integral T>
    CFormatArgument(T value)
        : m_value(Integer{static_cast<std::int64_t>(value), sizeof(T), std::is_signed_v<T>}) {}
    template <typename T>
    requires std::is_enum_v<T> CFormatArgument(T value)
        : CFormatArgument(static_cast<std::underlying_type_t<T>>(value)) {}
    CFormatArgument(double value) : m_value(value) {}
    CFormatArgument(const char* text) : m_value(NarrowText{text ? text : "", !text}) {}
    CFormatArgument(std::string_view text) : m_value(NarrowText{text, false}) {}
    CFormatArgument(const std::string& text) : m_value(NarrowText{text, false}) {}
    CFormatArgument(const char16_t* text) : m_value(WideText{text ? text : u"", !text}) {}
    CFormatArgument(std::u16string_view text) : m_value(WideText{text, false}) {}
    CFormatArgument(const std::u16string& text) : m_value(WideText{text, false}) {}
    CFormatArgument(const void* pointer) : m_value(pointer) {}

    [[nodiscard]] const Value& Get() const { return m_value; }

private:
    Value m_value;
};

using FormatArguments = std::span<const CFormatArgument>;

} // namespace BSE
