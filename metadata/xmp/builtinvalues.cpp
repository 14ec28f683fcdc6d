/*
 * Checks values of the built-in XMP types and rewrites those that are merely written badly.
 * IsProperValue only judges, while ToProperValue picks a ToProper function by type, which returns
 * the corrected text or nothing. Both rest on the same small parsers for numbers, locales and
 * schemes, so a change to one of these shifts what is accepted and what is corrected alike.
 * Nothing is kept between calls.
 */
#include "metadata/xmp/builtinvalues.h"

#include "base/date.h"
#include "base/uri.h"

#include <algorithm>

namespace XMP {
namespace {

constexpr std::string_view kBlanks = " \t\n\v\f\r";

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

bool IsLetter(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

std::string_view Trim(std::string_view text) {
    const std::size_t start = text.find_first_not_of(kBlanks);
    return start == text.npos ? std::string_view()
                              : text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

// Cuts the leading digits, perhaps none, off the text it is given, so that calls in a row read a
// number from left to right.
std::string_view TakeDigits(std::string_view& text) {
    const auto end = std::ranges::find_if_not(text, IsDigit);
    const std::string_view digits(text.begin(), end);
    text.remove_prefix(digits.size());
    return digits;
}

// A number without exponent, blanks around it left out.
struct Number {
    bool isNegative = false;
    std::string_view whole;
    bool hasPoint = false;
    std::string_view fraction;
};

// Reads " -12.50 " as negative, whole "12" and fraction "50". Either side of the point may lack
// digits but not both, so "5." and ".5" pass while "." and "-" fail. Whatever is left over, such
// as the "e5" of "1e5", makes it fail too. The parts point into the given text and mustn't outlive
// it.
std::optional<Number> ParseNumber(std::string_view text) {
    text = Trim(text);
    Number number;
    number.isNegative = text.starts_with('-');
    if (number.isNegative || text.starts_with('+')) text.remove_prefix(1);
    number.whole = TakeDigits(text);
    number.hasPoint = text.starts_with('.');
    if (number.hasPoint) text.remove_prefix(1);
    number.fraction = TakeDigits(text);
    if (!text.empty() || (number.whole.empty() && number.fraction.empty())) return std::nullopt;
    return number;
}

// A fraction of zeros is left out.
std::optional<std::string> ToProperNumber(std::string_view value, bool isInteger) {
    // "+12.00" becomes "12" for both types. "12.50" stays as it is for a real and gives nothing
    // for an integer, which is never rounded. Leading zeros are kept.
    const auto number = ParseNumber(value);
    if (!number || number->whole.empty()) return std::nullopt;
    std::string text = number->isNegative ? "-" : "";
    text += number->whole;
    if (number->fraction.find_first_not_of('0') == std::string_view::npos) return text;
    if (isInteger) return std::nullopt;
    return text + '.' + std::string(number->fraction);
}

// en, de-CH, x-default: subtags of 1 to 8 characters, the first one of letters only (RFC 3066).
bool IsLocale(std::string_view text) {
    for (bool isFirst = true;; isFirst = false) {
        // Without a further hyphen find returns npos, and min makes the rest the last subtag.
        // After "en-" that rest is empty, so a hyphen at the end is refused.
        const std::size_t length = std::min(text.find('-'), text.size());
        const auto fits = [&](char c) { return IsLetter(c) || (!isFirst && IsDigit(c)); };
        if (length < 1 || length > 8 || !std::ranges::all_of(text.substr(0, length), fits)) return false;
        if (length == text.size()) return true;
        text.remove_prefix(length + 1);
    }
}

bool HasScheme(std::string_view uri) {
    return BSE::CUriReference(uri).scheme.has_value();
}

std::optional<std::string> ToProperBoolean(std::string_view value) {
    std::string word(Trim(value));
    // Only the first word counts: "TRUE (yes)" is cut to "TRUE" and becomes "True".
    word.resize(std::min(word.find_first_of(kBlanks), word.size()));
    // Setting this bit makes ASCII capitals small. It alters some other characters as well, but
    // none of them into a letter of the two words.
    for (char& c : word) c = static_cast<char>(c | 0x20);
    if (word == "true") return "True";
    if (word == "false") return "False";
    return std::nullopt;
}

std::optional<std::string> ToProperDate(std::string_view value) {
    if (IsProperValue(BuiltinType::Date, value)) return std::string(value);
    // Some writers put a blank between date and time; read strictly, the time would be lost.
    BSE::CDate date;
    // A lenient reading counts only if this flag comes back set. Otherwise the date is parsed anew
    // in the XMP style, now without asking for the flag, so a value that isn't proper can still
    // yield what was read.
    bool isWhole = false;
    if ((date.Parse(value, BSE::DateStyle::Lenient, &isWhole) && isWhole) ||
        date.Parse(value, BSE::DateStyle::Xmp))
        return date.Format(BSE::DateStyle::Xmp);
    return std::nullopt;
}

std::optional<std::string> ToProperUrl(std::string_view value) {
    // An existing scheme wins, and the value is returned unchanged. The guesses below heed letter
    // case and leading blanks.
    if (HasScheme(value)) return std::string(value);
    if (value.starts_with("www.")) return "http://" + std::string(value);
    if (value.starts_with("ftp.")) return "ftp://" + std::string(value);
    return std::nullopt;
}

} // namespace

bool IsProperValue(BuiltinType type, std::string_view value) {
    switch (type) {
    case BuiltinType::Boolean:
        return value == "True" || value == "False";
    case BuiltinType::Date: {
        BSE::CDate date;
        bool isProper = false;
        return date.Parse(value, BSE::DateStyle::Xmp, &isProper) && isProper;
    }
    case BuiltinType::Integer: {
        // ParseNumber skips blanks and takes a plus sign, so " +7 " is proper here, while "7.0"
        // isn't because of its point.
        const auto number = ParseNumber(value);
        return number && !number->hasPoint;
    }
    case BuiltinType::Locale:
        return IsLocale(value);
    case BuiltinType::Real:
        return ParseNumber(value).has_value();
    case BuiltinType::URL:
        return HasScheme(value);
    default: // any text; a URI may be relative
        return true;
    }
}

std::optional<std::string> ToProperValue(BuiltinType type, std::string_view value) {
    switch (type) {
    case BuiltinType::Boolean:
        return ToProperBoolean(value);
    case BuiltinType::Date:
        return ToProperDate(value);
    case BuiltinType::Integer:
        return ToProperNumber(value, true);
    case BuiltinType::Real:
        return ToProperNumber(value, false);
    case BuiltinType::Locale: {
        const std::string_view locale = Trim(value);
        return IsLocale(locale) ? std::optional<std::string>(locale) : std::nullopt;
    }
    case BuiltinType::URL:
        return ToProperUrl(value);
    default:
        return std::string(value);
    }
}

} // namespace XMP
