/*
 * Formats a field's value without running its script. The script's text is matched against one
 * known call, whose arguments are read from front to back into a structure. The value is then
 * parsed, scaled to a whole number of its smallest decimal unit, rounded, and spelled out again
 * with separators, currency and sign. The reader shortens its own view of the script as it goes,
 * so its steps must run in the order of the arguments. An unreadable script or value, or a number
 * too large, gives an empty result instead of a wrong text.
 */
#include "pdf/annotations/numberformat.h"

#include "common/hexdigit.h"

#include <charconv>
#include <cmath>

namespace PDF {
namespace {

// The arguments, as the scripting reference of form fields numbers them.
struct CNumberFormat {
    int decimals = 0;
    int separators = 0; // 0 1,234.56; 1 1234.56; 2 1.234,56; 3 1234,56
    int negatives = 0;  // 0 minus; 1 red; 2 in parentheses; 3 both
    std::u16string currency;
    bool isCurrencyFirst = false;

    [[nodiscard]] bool HasThousands() const { return separators == 0 || separators == 2; }
    [[nodiscard]] char16_t GetDecimalMark() const { return separators < 2 ? u'.' : u','; }
    [[nodiscard]] bool IsColored() const { return negatives == 1 || negatives == 3; }
    [[nodiscard]] bool HasParentheses() const { return negatives >= 2; }
};

class CCallReader {
public:
    explicit CCallReader(std::u16string_view script) : m_rest(script) {}

    // The name must stand at the very start, without blanks before it. The chain stops at the
    // first argument that doesn't fit, and nothing after the last flag is looked at, so further
    // code behind the call doesn't matter.
    [[nodiscard]] std::optional<CNumberFormat> Read() {
        constexpr std::u16string_view kName = u"AFNumber_Format";
        if (!m_rest.starts_with(kName)) return std::nullopt;
        m_rest.remove_prefix(kName.size());
        CNumberFormat format;
        // The fourth argument must be there and be 0 to 3 for the call to be recognized, but it
        // has no effect on the text.
        int unused = 0;
        const bool isRead =
            Skip(u'(') && ReadNumber(format.decimals, 99) && Skip(u',') && ReadNumber(format.separators, 3) &&
            Skip(u',') && ReadNumber(format.negatives, 3) && Skip(u',') && ReadNumber(unused, 3) &&
            Skip(u',') && ReadText(format.currency) && Skip(u',') && ReadFlag(format.isCurrencyFirst);
        return isRead ? std::optional(format) : std::nullopt;
    }

private:
    // If nothing but blanks is left the search yields npos, which the minimum turns into the size
    // of the rest, so the view becomes empty.
    void SkipBlanks() { m_rest.remove_prefix(std::min(m_rest.find_first_not_of(u' '), m_rest.size())); }
    [[nodiscard]] bool Skip(char16_t character) {
        SkipBlanks();
        if (!m_rest.starts_with(character)) return false;
        m_rest.remove_prefix(1);
        return true;
    }
    // Adds digits to what the number holds already, so callers pass in 0. Without any digit, as
    // before a minus sign, it fails.
    [[nodiscard]] bool ReadNumber(int& number, int largest) {
        SkipBlanks();
        const std::size_t length = std::min(m_rest.find_first_not_of(u"0123456789"), m_rest.size());
        for (const char16_t digit : m_rest.substr(0, length)) {
            number = number * 10 + (digit - u'0');
            // Tested after every digit, which also rules out an overflow: with 99 as the largest,
            // 100 is refused at its third digit.
            if (number > largest) return false;
        }
        m_rest.remove_prefix(length);
        return length > 0;
    }
    // Takes just the first letter and leaves the "rue" of "true" unread. That works because the
    // flag is the last argument.
    [[nodiscard]] bool ReadFlag(bool& flag) {
        flag = Skip(u't');
        return flag || Skip(u'f');
    }
    [[nodiscard]] bool ReadText(std::u16string& text) {
        if (!Skip(u'"')) return false;
        // The first quote ends the text, even behind a backslash. The backslash is then left
        // without digits, and ReadEscape refuses the call.
        const std::size_t length = m_rest.find(u'"');
        if (length == m_rest.npos) return false;
        std::u16string_view raw = m_rest.substr(0, length);
        m_rest.remove_prefix(length + 1);
        while (!raw.empty()) {
            if (raw.front() == u'\\') {
                if (!ReadEscape(raw, text)) return false;
            } else {
                text += raw.front();
                raw.remove_prefix(1);
            }
        }
        return true;
    }
    // \u20AC or \244
    [[nodiscard]] static bool ReadEscape(std::u16string_view& raw, std::u16string& text) {
        const bool isHex = raw.starts_with(u"\\u");
        const std::u16string_view digits = isHex ? raw.substr(2, 4) : raw.substr(1, 3);
        const int base = isHex ? 16 : 8;
        // Near the end of the text substr returns fewer digits without complaint, so their count
        // is checked here.
        if (digits.size() < (isHex ? 4U : 3U)) return false;
        int value = 0;
        for (const char16_t digit : digits) {
            const int digitValue = digit < 0x80 ? common::GetHexValue(digit) : -1;
            if (digitValue < 0 || digitValue >= base) return false;
            value = value * base + digitValue;
        }
        text += static_cast<char16_t>(value);
        raw.remove_prefix(digits.size() + (isHex ? 2 : 1));
        return true;
    }

    std::u16string_view m_rest;
};

// Anything may stand around the digits, but between them only what groups them: 7/4/2021 is no number.
bool IsNumber(std::u16string_view value) {
    constexpr std::u16string_view kDigits = u"0123456789";
    const std::size_t first = value.find_first_of(kDigits);
    if (first == value.npos) return false;
    // The last digit is left out of the piece, which does no harm as it is known to be one.
    value = value.substr(first, value.find_last_of(kDigits) - first);
    return value.find_first_not_of(u"0123456789.,' \u00A0\u2019") == value.npos;
}

// Values that people typed have the mark of the format, those that a script computed always a point.
double ReadValue(std::u16string_view value, const CNumberFormat& format) {
    // With a decimal comma, both "1.234,56" and "1234.56" give 1234.56: the second has no comma,
    // so its point is the mark.
    const char16_t mark = value.find(format.GetDecimalMark()) != value.npos ? format.GetDecimalMark() : u'.';
    std::string number;
    for (const char16_t character : value) {
        if (character >= u'0' && character <= u'9') number += static_cast<char>(character);
        if (character == mark) number += '.';
    }
    double result = 0;
    std::from_chars(number.data(), number.data() + number.size(), result);
    // The loop has dropped the sign, so it is taken from the first character.
    return value.starts_with(u'-') ? -result : result;
}

std::u16string SpellNumber(std::int64_t scaled, const CNumberFormat& format) {
    const std::string digits = std::to_string(std::abs(scaled));
    const auto decimals = static_cast<std::size_t>(format.decimals);
    // Zeros in front make sure that a digit stands before the mark: 5 with two decimals becomes
    // "005" and then "0.05".
    std::u16string text(digits.size() > decimals ? 0 : decimals + 1 - digits.size(), u'0');
    text.append(digits.begin(), digits.end());

    const std::size_t whole = text.size() - decimals;
    if (decimals > 0) text.insert(whole, 1, format.GetDecimalMark());
    if (format.HasThousands()) {
        const char16_t separator = format.GetDecimalMark() == u'.' ? u',' : u'.';
        // From right to left, so that the places still to come don't shift: 1234567 gets
        // separators at 4 and then at 1.
        for (std::size_t i = whole; i > 3; i -= 3) text.insert(i - 3, 1, separator);
    }
    return text;
}

} // namespace

std::optional<CFormattedNumber> FormatNumber(std::u16string_view value, std::u16string_view script) {
    const std::optional<CNumberFormat> format = CCallReader(script).Read();
    if (!format || !IsNumber(value)) return std::nullopt;

    constexpr double kLargest = 9007199254740992; // 2^53: every smaller integer has a double of its own
    // 1234.567 with two decimals gives 123456.7, plus 0.5 and rounded down 123457, which is
    // spelled 1234.57.
    const double scaled = std::floor(ReadValue(value, *format) * std::pow(10.0, format->decimals) + 0.5);
    // The negated comparison also turns away infinity and NaN, for which the cast below would be
    // undefined.
    if (!(std::abs(scaled) < kLargest)) return std::nullopt;

    std::u16string text = SpellNumber(static_cast<std::int64_t>(scaled), *format);
    // The currency is added before the sign, so it ends up inside the parentheses or behind the
    // minus: ($5.00) or -$5.00.
    text = format->isCurrencyFirst ? format->currency + text : text + format->currency;
    // Taken from the rounded number: -0.004 with two decimals becomes 0.00 and has no minus.
    const bool isNegative = scaled < 0;
    if (isNegative && format->HasParentheses())
        text = u'(' + text + u')';
    else if (isNegative && format->negatives == 0)
        text.insert(0, 1, u'-');

    CFormattedNumber result{std::move(text), std::nullopt};
    // Numbers that aren't negative get a color too, so a colored format replaces the field's own
    // in either case.
    if (format->IsColored()) result.color = isNegative ? CColorValue{1, 0, 0} : CColorValue{0};
    return result;
}

} // namespace PDF
