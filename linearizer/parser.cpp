/*
 * Turns PDF text into values by recursive descent over one position in memory. ParseValue looks at
 * the next byte and hands over to the method for that syntax; arrays and dictionaries call it
 * again for what they hold. Their unfinished contents share two stacks and move to the arena once
 * complete. A method that finds no value returns an empty one, and the caller decides how to move
 * on. Excessive depth or an exhausted look-ahead budget sets a failure flag that is never cleared
 * here, so callers have to ask for it after parsing.
 */
#include "linearizer/parser.h"

#include "common/characters.h"
#include "common/depthguard.h"
#include "common/hexdigit.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

namespace PDL {
namespace {

// Arrays and dictionaries count together, as each level is a recursive call that takes space on
// the call stack.
constexpr int kDeepest = 500;
// Up to this size a dictionary is searched linearly for repeated keys; beyond it a hash map avoids
// quadratic time.
constexpr std::size_t kFewEntries = 16;

// So that equal names have equal texts: "/T#79pe" is "/Type". Other bytes keep their number sign, and names
// with one that begins no escape their spelling, as some readers decode any two bytes behind it.
std::string UnescapeName(std::string_view name) {
    std::string text;
    for (std::size_t i = 0; i < name.size(); ++i) {
        text += name[i];
        // A number sign with fewer than two bytes behind it stays as it is.
        if (name[i] != '#' || i + 2 >= name.size()) continue;
        const int high = common::GetHexValue(static_cast<unsigned char>(name[i + 1]));
        const int low = common::GetHexValue(static_cast<unsigned char>(name[i + 2]));
        // Also gives up the escapes decoded so far: "A#42#zz" comes back whole, not as "AB#zz".
        if (high < 0 || low < 0) return std::string(name);
        if (!common::IsPlainInName(high << 4 | low)) continue;
        text.back() = static_cast<char>(high << 4 | low);
        i += 2;
    }
    return text;
}

} // namespace

void PDParser::SkipWhiteSpace() {
    while (true) {
        while (common::IsWhiteSpace(Peek())) ++m_position;
        if (Peek() != '%') return;
        while (m_position < m_bytes.size() && !common::IsEndOfLine(Peek())) ++m_position;
    }
}

std::string_view PDParser::ReadRegular() {
    const std::size_t start = m_position;
    while (m_position < m_bytes.size() && common::IsRegular(static_cast<unsigned char>(m_bytes[m_position])))
        ++m_position;
    return m_bytes.substr(start, m_position - start);
}

// Some writers leave nothing between the last token of an object and the keyword that ends it.
std::string_view PDParser::ReadWord() {
    const std::string_view word = ReadRegular();
    // The search begins at 1, so a word that is itself the keyword isn't cut to nothing.
    // "nullendobj" is cut at 4: the position goes back by 6 and "null" is returned.
    const std::size_t end = word.find("endobj", 1);
    if (end == word.npos) return word;
    m_position -= word.size() - end;
    return word.substr(0, end);
}

std::optional<std::uint64_t> PDParser::ParseNumber() {
    SkipWhiteSpace();
    const char* const start = m_bytes.data() + m_position;
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(start, m_bytes.data() + m_bytes.size(), number);
    // The position has moved past white space only, not past digits that overflow.
    if (error != std::errc()) return std::nullopt;
    m_position += static_cast<std::size_t>(end - start);
    return number;
}

bool PDParser::SkipWord(std::string_view word) {
    SkipWhiteSpace();
    // Compares just the beginning of what follows, so "obj<<" matches "obj" without white space
    // between them.
    if (m_bytes.substr(m_position, word.size()) != word) return false;
    m_position += word.size();
    return true;
}

std::optional<PDParser::Header> PDParser::ParseHeader() {
    const auto number = ParseNumber();
    const auto generation = number ? ParseNumber() : std::nullopt;
    // On failure the position isn't restored; a caller that wants to try something else has to
    // remember where it began.
    if (!generation || *number > UINT32_MAX || !SkipWord("obj")) return std::nullopt;
    return Header{static_cast<std::uint32_t>(*number), static_cast<std::uint32_t>(*generation)};
}

// These words end an object whose brackets don't.
bool PDParser::IsObjectOver() {
    // The loops of arrays and dictionaries rely on this: after the call the next byte belongs to a
    // token, not to white space or a comment.
    SkipWhiteSpace();
    if (Peek() < 0) return true;
    if (Peek() != 'e' && Peek() != 's') return false;
    const std::string_view rest = m_bytes.substr(m_position);
    return rest.starts_with("endobj") || rest.starts_with("stream");
}

PDValue PDParser::ParseValue() {
    if (IsObjectOver()) return {};
    const int byte = Peek();
    if (common::IsDigit(byte) || byte == '+' || byte == '-' || byte == '.') return ParseNumberOrReference();
    switch (byte) {
    case '/':
        return PDValue::Name(ParseName());
    case '(':
        return ParseLiteralString();
    case '[':
        return ParseArray();
    case '<':
        return Peek(1) == '<' ? ParseDictionary() : ParseHexadecimalString();
    default:
        break;
    }
    const std::string_view word = ReadWord();
    // Empty at a delimiter that begins no value, such as a stray bracket. The position hasn't
    // moved past it, so a loop has to skip the byte itself or it would never end.
    return word.empty() ? PDValue() : PDValue::Token(word);
}

PDValue PDParser::ParseArray() {
    const common::DepthGuard level(m_depth, kDeepest);
    m_hasFailed |= !level.Ok();
    if (m_hasFailed) return {};
    ++m_position;
    // Elements of the arrays around this one lie below this index. In "[1 [2 3] 4]" the inner
    // array begins at 1, keeps 2 and 3, and cuts the stack back to 1 before the outer one goes on.
    const std::size_t first = m_elements.size();
    while (!IsObjectOver() && !m_hasFailed) {
        if (Peek() == ']') {
            ++m_position;
            break;
        }
        // Left unread, so that in "<</A [1 2>>" the dictionary still finds its end.
        if (Peek() == '>') break; // of a dictionary around it
        if (const PDValue element = ParseValue())
            m_elements.push_back(element);
        else
            SkipByte();
    }
    const auto elements = m_arena.Keep(std::span<const PDValue>(m_elements).subspan(first));
    m_elements.resize(first);
    return PDValue::Array(elements);
}

PDValue PDParser::ParseDictionary() {
    const common::DepthGuard level(m_depth, kDeepest);
    m_hasFailed |= !level.Ok();
    if (m_hasFailed) return {};
    m_position += 2;
    const std::size_t first = m_entries.size();
    while (!IsObjectOver() && !m_hasFailed) {
        if (Peek() == '>') {
            m_position += Peek(1) == '>' ? 2 : 1;
            break;
        }
        // Read as a whole, so that names inside it aren't taken for keys. "<</A 1 2 /B 3>>" loses
        // only the 2.
        if (Peek() != '/') { // a value without a key
            if (!ParseValue()) SkipByte();
            continue;
        }
        const std::string_view key = ParseName();
        SkipWhiteSpace();
        if (const PDValue value = Peek() == '>' ? PDValue() : ParseValue()) m_entries.push_back({key, value});
    }
    // Must come before the entries are kept, since it shortens the stack.
    RemoveRepeatedKeys(first);
    const auto entries = m_arena.Keep(std::span<const PDEntry>(m_entries).subspan(first));
    m_entries.resize(first);
    return PDValue::Dictionary(entries);
}

// The last value of a key counts, in the place of the first.
void PDParser::RemoveRepeatedKeys(std::size_t first) {
    // Compacts in place: A=1, B=2, A=3 becomes A=3, B=2. The place written to is never behind the
    // entry being read, so no unread entry is lost.
    const std::span<PDEntry> entries = std::span(m_entries).subspan(first);
    std::size_t count = 0;
    const auto store = [&](std::size_t place, const PDEntry& entry) {
        entries[place] = entry;
        if (place == count) ++count;
    };
    if (entries.size() <= kFewEntries) {
        for (const PDEntry& entry : entries) {
            const auto kept = entries.first(count);
            const auto found = std::ranges::find(kept, entry.key, &PDEntry::key);
            store(static_cast<std::size_t>(found - kept.begin()), entry);
        }
    } else {
        std::unordered_map<std::string_view, std::size_t> places;
        // A new key gets the current count as its place, which makes the store append; a known key
        // returns its earlier place.
        for (const PDEntry& entry : entries) store(places.try_emplace(entry.key, count).first->second, entry);
    }
    m_entries.resize(first + count);
}

std::string_view PDParser::ParseName() {
    ++m_position;
    const std::string_view name = ReadRegular();
    // Without a number sign the name is a view of the input, which must outlive it. Decoded text
    // is a temporary and needs the arena.
    return name.find('#') == name.npos ? name : m_arena.Keep(UnescapeName(name));
}

PDValue PDParser::ParseLiteralString() {
    const std::size_t start = m_position;
    // The list is sorted, because FindUnclosed adds positions in ascending order.
    if (std::ranges::binary_search(m_unclosed, start)) {
        ++m_position;
        return {};
    }
    int depth = 0;
    bool isNested = false;
    for (; m_position < m_bytes.size(); ++m_position) {
        const char character = m_bytes[m_position];
        // The byte after a backslash never counts as a parenthesis.
        if (character == '\\') {
            ++m_position;
        } else if (character == '(') {
            isNested |= ++depth > 1;
        } else if (character == ')' && --depth == 0) {
            ++m_position;
            const std::string_view source = m_bytes.substr(start, m_position - start);
            // One parenthesis too many finds its partner only in some later object.
            const std::size_t objectEnd = isNested ? source.find("endobj") : source.npos;
            if (objectEnd == source.npos) return PDValue::String(source);
            // The bytes behind the keyword will be read again, so they count against the budget.
            CountLookAhead(source.size() - objectEnd);
            m_position = start + objectEnd;
            return {};
        }
    }
    FindUnclosed(start);
    m_position = start + 1; // without an end it would swallow the rest of the file
    return {};
}

// None of the parentheses that are still open at the end needs to be looked at again: a damaged file may have
// a million of them.
void PDParser::FindUnclosed(std::size_t start) {
    CountLookAhead(m_bytes.size() - start);
    m_unclosed.clear();
    // The parenthesis at the start has no partner, so the list is never empty when one is removed.
    // For "(a (b) (c" the positions 0 and 7 remain.
    for (std::size_t i = start; i < m_bytes.size(); ++i) {
        if (m_bytes[i] == '\\')
            ++i;
        else if (m_bytes[i] == '(')
            m_unclosed.push_back(i);
        else if (m_bytes[i] == ')')
            m_unclosed.pop_back();
    }
}

PDValue PDParser::ParseHexadecimalString() {
    const std::size_t start = m_position;
    const std::size_t end = m_bytes.find('>', start);
    // Without an end the search ran through all the remaining data, and could do so again for each
    // further bracket.
    if (end == m_bytes.npos) CountLookAhead(m_bytes.size() - start);
    m_position = end == m_bytes.npos ? start + 1 : end + 1;
    return end == m_bytes.npos ? PDValue() : PDValue::String(m_bytes.substr(start, m_position - start));
}

PDValue PDParser::ParseNumberOrReference() {
    const std::string_view word = ReadWord();
    std::int64_t number = 0;
    const char* const end = word.data() + word.size();
    // from_chars accepts a minus but no plus.
    const auto [stop, error] = std::from_chars(word.data() + word.starts_with('+'), end, number);
    // Reals such as "1.5" and integers too large for 64 bits keep their text as tokens.
    if (error != std::errc() || stop != end) return PDValue::Token(word);
    if (!common::IsDigit(static_cast<unsigned char>(word.front())) || !SkipReferenceEnd())
        return PDValue::Integer(number);
    // Some writers name an object by the number that another one holds: "5 0 R 0 R".
    if (m_readInteger && SkipReferenceEnd())
        number = m_readInteger(static_cast<std::uint32_t>(number)).value_or(0);
    // Numbers out of range become 0, as does an indirect number that can't be read.
    return PDValue::Reference(number < 0 || number > UINT32_MAX ? 0 : static_cast<std::uint32_t>(number));
}

// A generation and the letter R.
bool PDParser::SkipReferenceEnd() {
    const std::size_t start = m_position;
    SkipWhiteSpace();
    if (common::IsDigit(Peek())) {
        while (common::IsDigit(Peek())) ++m_position;
        const std::size_t digitsEnd = m_position;
        SkipWhiteSpace();
        if (m_position > digitsEnd && Peek() == 'R' && !common::IsRegular(Peek(1))) {
            ++m_position;
            return true;
        }
    }
    // Going back leaves the digits to be read as values of their own: "[1 2 3]" holds three
    // integers.
    m_position = start;
    return false;
}

} // namespace PDL
