/*
 * Expands printf-like formats into narrow or UTF-16 text. AppendFormat builds a Formatter for one
 * call; Run walks the format once and hands each piece to Literal, Escape or Conversion, which
 * move m_next on. Conversion keeps width and fill in members, then the type of the front argument
 * selects the Append overload that writes it. The dialect decides on letters, escapes, null texts
 * and the way from wide to narrow text.
 */
#include "base/format.h"

#include "base/numbertext.h"
#include "base/unicode.h"

#include <algorithm>
#include <type_traits>

namespace BSE {

namespace {

// Text that doesn't convert is left out as a whole, not written in part.
std::string WholeTextOrNone(std::u16string_view text) {
    return Utf16ToUtf8(text).value_or(std::string());
}

// Bounds the width so that the digits and one more character fit the buffer in AppendNumber.
constexpr int kWidest = 79;

template <typename Char>
class Formatter {
public:
    using Text = std::basic_string_view<Char>;

    Formatter(std::basic_string<Char>& to, const FormatDialect& dialect, Text format,
              FormatArguments arguments)
        : m_to(to), m_dialect(dialect), m_format(format), m_arguments(arguments) {}

    // Each branch consumes at least one character, which is what brings the loop to its end.
    void Run() {
        while (m_next < m_format.size()) {
            const Char c = m_format[m_next];
            if (c == '%')
                Conversion();
            else if (c == '\\' && m_dialect.escapes)
                Escape();
            else
                Literal();
        }
    }

private:
    // Gives a zero character at the end of the format, so the parsing steps need no bounds check
    // of their own.
    [[nodiscard]] Char Peek() const { return m_next < m_format.size() ? m_format[m_next] : Char{}; }
    [[nodiscard]] bool AtDigit() const { return Peek() >= '0' && Peek() <= '9'; }
    // The range is tested before the cast to char: U+0164 would otherwise shrink to 0x64 and pass
    // for the letter d.
    [[nodiscard]] bool AtOneOf(std::string_view characters) const {
        const Char c = Peek();
        return c > 0 && c < 0x80 && characters.find(static_cast<char>(c)) != characters.npos;
    }

    // Takes its first character without looking at it, because a backslash arrives here when the
    // dialect has no escapes.
    void Literal() {
        const std::size_t start = m_next++;
        while (m_next < m_format.size() && Peek() != '%' && Peek() != '\\') ++m_next;
        m_to += m_format.substr(start, m_next - start);
    }

    void Escape() {
        if (++m_next == m_format.size()) return;
        if (AtDigit()) {
            unsigned code = 0;
            // \101 gives (1 * 8 + 0) * 8 + 1 = 65, the letter A.
            for (; AtDigit(); ++m_next) code = code * 8 + static_cast<unsigned>(Peek() - '0');
            m_to += static_cast<Char>(code);
            return;
        }
        const Char c = m_format[m_next++];
        // Any other character stands for itself, so a doubled backslash gives a single one.
        m_to += c == 'b'   ? Char{'\b'}
                : c == 'f' ? Char{'\f'}
                : c == 'n' ? Char{'\n'}
                : c == 'r' ? Char{'\r'}
                : c == 't' ? Char{'\t'}
                           : c;
    }

    // Each letter uses up one argument, known or not; %% and a format that ends too early use
    // none. Once the arguments have run out, the conversion is copied as it stands.
    void Conversion() {
        const std::size_t start = m_next++;
        if (Peek() == '%') {
            m_to += m_format[m_next++];
            return;
        }
        m_zeroFill = Peek() == '0';
        if (AtOneOf(" #+-0")) ++m_next;
        m_width = 0;
        // Limiting the value at every digit keeps a long row of digits from overflowing the int.
        for (; AtDigit(); ++m_next) m_width = std::min(m_width * 10 + (Peek() - '0'), kWidest);
        // Precision and size letter are only skipped: real numbers have a single form, and
        // integers bring their own size.
        if (Peek() == '.') do
                ++m_next;
            while (AtDigit());
        if (AtOneOf("hlL")) ++m_next;
        if (m_next == m_format.size()) {
            m_to += Char{'%'};
            return;
        }
        // Has to come before m_next moves on, as AtOneOf looks at the current character.
        const bool known = AtOneOf(m_dialect.letters);
        const Char letter = m_format[m_next++];
        if (m_arguments.empty()) {
            m_to += m_format.substr(start, m_next - start);
            return;
        }
        if (known) {
            std::visit([&](const auto& value) { Append(value, static_cast<char>(letter)); },
                       m_arguments.front().Get());
        } else {
            m_to += Char{'%'};
            m_to += letter;
        }
        m_arguments = m_arguments.subspan(1);
    }

    void Append(const CFormatArgument::Integer& integer, char letter) {
        // Narrow types are widened on their way into a format, as everywhere in C.
        const bool isWide = integer.bytes > 4;
        const auto bits = static_cast<std::uint64_t>(integer.value);
        // Removes the sign extension of values of up to 32 bits: -1 in an int becomes eight
        // hexadecimal digits F, not sixteen.
        const std::uint64_t asUnsigned = isWide ? bits : static_cast<std::uint32_t>(bits);
        switch (letter) {
        case 'c':
        case 'C':
            return AppendCharacter(integer);
        case 'x':
        case 'X':
        case 'p':
            return AppendNumber(asUnsigned, false, isWide ? 16 : 8, &UIntToHex);
        case 'u':
            return AppendNumber(asUnsigned, false, isWide ? 20 : 11, &UIntToDec);
        case 'e':
        case 'E':
        case 'f':
        case 'g':
        case 'G':
            return Append(static_cast<double>(integer.value), letter);
        default:
            const bool negative = integer.isSigned && integer.value < 0;
            // Subtracting in unsigned arithmetic also works for the smallest 64-bit value, which
            // has no positive counterpart.
            return AppendNumber(negative ? 0 - bits : bits, negative, isWide ? 20 : 11, &UIntToDec);
        }
    }

    // A sign is never cut off, even where the digits alone fill the width.
    void AppendNumber(std::uint64_t magnitude, bool negative, int usualWidth,
                      std::string_view (*write)(std::uint64_t, char*, std::size_t, bool)) {
        // Without a width in the format, usualWidth is both the limit and the length that zeros
        // fill.
        const std::size_t width = m_width ? m_width : usualWidth;
        char buffer[kWidest + 1];
        const std::string_view digits = write(magnitude, buffer, width + 1, false);
        if (negative) m_to += Char{'-'};
        // %05d of -42 has two digits and a sign, 3 < 5, so 5 - 1 - 2 = 2 zeros follow the sign:
        // -0042. The test also keeps the subtraction from wrapping below zero.
        if (m_zeroFill && digits.size() + negative < width)
            m_to.append(width - negative - digits.size(), Char{'0'});
        AppendAscii(digits);
    }

    void AppendCharacter(const CFormatArgument::Integer& integer) {
        if constexpr (std::is_same_v<Char, char>) {
            // In narrow output a 2-byte integer counts as a UTF-16 unit. It goes through the
            // dialect, since one unit can need several bytes.
            if (integer.bytes == sizeof(char16_t)) {
                const auto unit = static_cast<char16_t>(integer.value);
                m_to += m_dialect.fromWide({&unit, 1});
                return;
            }
        }
        // The step through unsigned char stops the sign extension of a negative char: 0xE9 becomes
        // U+00E9 in wide output, not U+FFE9.
        m_to +=
            static_cast<Char>(integer.bytes == 1 ? static_cast<unsigned char>(integer.value) : integer.value);
    }

    void Append(double value, char) {
        char buffer[kNumberTextSize];
        AppendAscii(DoubleToText(value, buffer));
    }

    void Append(const void* pointer, char) {
        // Two digits for each byte of the pointer, and one place more.
        char buffer[2 * sizeof pointer + 1];
        AppendAscii(UIntToHex(reinterpret_cast<std::uintptr_t>(pointer), buffer, sizeof buffer));
    }

    void Append(const CFormatArgument::NarrowText& text, char) {
        if (text.isNull)
            AppendAscii(m_dialect.nullText);
        else if constexpr (std::is_same_v<Char, char>)
            m_to += text.text;
        else
            m_to += ToUtf16(text.text);
    }

    void Append(const CFormatArgument::WideText& text, char) {
        if (text.isNull)
            AppendAscii(m_dialect.nullText);
        else if constexpr (std::is_same_v<Char, char>)
            m_to += m_dialect.fromWide(text.text);
        else
            m_to += text.text;
    }

    void AppendAscii(std::string_view text) { m_to.append(text.begin(), text.end()); }

    std::basic_string<Char>& m_to;
    const FormatDialect& m_dialect;
    Text m_format;
    // Shrinks from the front as conversions use arguments up.
    FormatArguments m_arguments;
    std::size_t m_next = 0;
    // Set afresh by each conversion, as is m_width, where 0 means that the format gave none.
    bool m_zeroFill = false;
    int m_width = 0;
};

} // namespace

constinit const FormatDialect kTraceFormat{"cCdiuxXeEfgGsS", true, "", &WholeTextOrNone};
constinit const FormatDialect kWideFormat{"cCdiuxXeEfgGsS", true, "", &ToUtf8};
// Has neither u nor S, so %u comes out as those two characters.
constinit const FormatDialect kStreamFormat{"cCdixXeEfgGs", true, "(null)", &ToUtf8};
constinit const FormatDialect kTextFormat{"cCdiuxXpeEfgGsS", false, "", &ToUtf8};

void AppendFormat(std::string& to, const FormatDialect& dialect, std::string_view format,
                  FormatArguments arguments) {
    Formatter<char>(to, dialect, format, arguments).Run();
}

void AppendFormat(std::u16string& to, const FormatDialect& dialect, std::u16string_view format,
                  FormatArguments arguments) {
    Formatter<char16_t>(to, dialect, format, arguments).Run();
}

} // namespace BSE
