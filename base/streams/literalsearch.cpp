/*
 * Searches a file for keywords to settle where stream data end, and reads object tables to tell
 * which table lists an object. All bytes come through a window that shows either a part of a file
 * in memory or a buffer refilled from a stream; in the second case a view lasts only until the
 * next call. Literal searches remember the stretches they have covered, so that repeated questions
 * don't read the file again. The length search tries the declared length first and looks for
 * keywords only when the bytes there don't confirm it.
 */
#include "base/streams/literalsearch.h"

#include "common/characters.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

namespace BSE {
namespace {

constexpr std::size_t kBlock = 65536;
constexpr std::int64_t kLookBack = 64; // callers look at what stands before a keyword
constexpr std::size_t kMostRanges = 4096;

// A table ends where the next one begins, or many would take forever.
void EnterPlainObjects(CFileWindow& window, std::int64_t table, std::int64_t end,
                       std::vector<std::int64_t>& plain) {
    // Each round looks at up to three words. After a heading "3 2", the third word already begins
    // the next row, so reading resumes there with number 3. A row ending in "n" then enters object
    // 3, and one ending in "f" passes over 4. The count in the heading isn't used.
    constexpr std::size_t longestRow = 64;
    std::int64_t rows = table;
    std::uint64_t number = 0;
    while (rows < end) {
        const std::string_view text = window.View(rows, longestRow).substr(0, longestRow);
        std::array<std::string_view, 3> words;
        std::size_t behind = 0;
        for (std::string_view& word : words) {
            const std::size_t begin =
                std::min(text.find_first_not_of(common::kWhiteSpace, behind), text.size());
            behind = std::min(text.find_first_of(common::kWhiteSpace, begin), text.size());
            word = text.substr(begin, behind - begin);
        }
        const auto& [first, second, kind] = words;
        // A single digit in third place is the start of a row, not its kind.
        if (kind.size() == 1 && !common::IsDigit(static_cast<unsigned char>(kind[0]))) {
            // A number beyond the vector is counted but not entered. An "f" leaves what an earlier
            // table entered.
            if (kind != "f" && number < plain.size()) plain[number] = table;
            ++number;
            rows += static_cast<std::int64_t>(behind);
        } else if (std::from_chars(first.data(), first.data() + first.size(), number).ec == std::errc()) {
            rows += kind.data() - text.data(); // the first number of those that follow
        } else {
            // A first word that is no number ends the table, as does the end of the file.
            return;
        }
    }
}

} // namespace

// May return more than was asked for, or less near the end of the file, so callers check the size
// or cut the view.
std::string_view CFileWindow::View(std::int64_t position, std::size_t needed) {
    if (!m_input) {
        const std::size_t start = std::min(static_cast<std::size_t>(position), m_file.size());
        return m_file.substr(start, std::max(kBlock, needed));
    }
    // A function, not a value, because refilling changes both parts of the sum.
    const auto end = [&] { return m_start + static_cast<std::int64_t>(m_filled); };
    if (position < m_start || position + static_cast<std::int64_t>(needed) > end()) {
        // A view at 100000 fills the buffer from 99936, so a look at the bytes just before it
        // needs no second read. The buffer is sized to hold `needed` bytes behind that margin.
        m_start = std::max<std::int64_t>(position - kLookBack, 0);
        m_buffer.resize(std::max(m_buffer.size(), std::max(kBlock, needed + kLookBack)));
        m_filled = m_input->SetPos(m_start) ? m_input->ReadAll(m_buffer.data(), m_buffer.size()) : 0;
    }
    if (position >= end()) return {};
    const auto* bytes = reinterpret_cast<const char*>(m_buffer.data());
    return std::string_view(bytes, m_filled).substr(static_cast<std::size_t>(position - m_start));
}

std::int64_t CLiteralSearch::Find(std::int64_t position) {
    // Each entry maps where a search began to the first hit from there on. With 100 leading to
    // 500, a question for 300 is answered at once, while 600 needs a search.
    const auto next = m_searched.upper_bound(position);
    if (next != m_searched.begin())
        if (const std::int64_t found = std::prev(next)->second; found >= position) return found;
    // Stops where the next known stretch begins. A question for 50 searches only up to 100; if
    // nothing is there, the answer is 500, and one entry from 50 replaces the one from 100.
    std::int64_t found = Search(position, next == m_searched.end() ? kNone : next->first);
    if (found == kNone && next != m_searched.end()) {
        found = next->second;
        m_searched.erase(next);
    }
    // Forgetting an entry costs only a repeated search.
    if (m_searched.size() >= kMostRanges) m_searched.erase(m_searched.begin());
    m_searched.emplace(position, found);
    return found;
}

// Only for occurrences that begin in front of `to`.
std::int64_t CLiteralSearch::Search(std::int64_t from, std::int64_t to) {
    while (from < to) {
        const std::string_view bytes = m_window->View(from, m_text.size());
        if (bytes.size() < m_text.size()) break;
        if (const std::size_t hit = bytes.find(m_text); hit != bytes.npos) {
            const std::int64_t position = from + static_cast<std::int64_t>(hit);
            return position < to ? position : kNone;
        }
        // Steps back over one byte less than the text, or a hit across two views would be lost:
        // with 65536 bytes and 9 letters, it advances by 65528.
        from += static_cast<std::int64_t>(bytes.size() - m_text.size() + 1);
    }
    return kNone;
}

std::int64_t CStreamEndSearch::FindLength(std::int64_t start, std::int64_t declared) {
    const std::int64_t left = std::max<std::int64_t>(m_window->GetLength() - start, 0);
    const bool isSensible = declared >= 0 && declared <= left;
    // A keyword at or before the start can't confirm the declared length, though the look back may
    // reach one when the data are short.
    if (const std::int64_t keyword = isSensible ? FindKeywordAround(start + declared) : -1; keyword > start)
        return GetLengthUpTo(start, keyword);
    if (isSensible && EndsObject(start + declared)) return declared;

    // With hits at 300 for the object's end and 900 for the stream's, the data end at 300 if
    // another stream begins between them. Otherwise the hit at 300 counts as data and 900 is the
    // end.
    const std::int64_t end = m_endStreams.Find(start);
    const std::int64_t endOfObject = m_endObjects.Find(start);
    // Another stream that begins before the keyword owns it; ours has lost its own.
    if (endOfObject < end && m_streams.Find(endOfObject) < end) return GetLengthUpTo(start, endOfObject);
    if (end != CLiteralSearch::kNone) return GetLengthUpTo(start, end);
    return isSensible ? declared : left;
}

// A length that is a little too large reaches into the keyword, or just over it. -1 when it doesn't.
std::int64_t CStreamEndSearch::FindKeywordAround(std::int64_t position) {
    constexpr std::string_view keyword = "endstream";
    const std::int64_t from = std::max<std::int64_t>(position - 12, 0);
    // For position 1000 this covers 988 to 1007, so the keyword can begin from 988 to 999. One
    // that begins at 1000 or later is left to EndsObject.
    const auto length = static_cast<std::size_t>(position - from) + keyword.size() - 1;
    const std::size_t found = m_window->View(from, length).substr(0, length).find(keyword);
    return found == keyword.npos ? -1 : from + static_cast<std::int64_t>(found);
}

// Whether `endobj` comes soon, with nothing but `endstream` before it, or what damage has made of that.
bool CStreamEndSearch::EndsObject(std::int64_t position) {
    constexpr std::size_t longest = 24;
    const std::string_view bytes = m_window->View(position, longest).substr(0, longest);
    const std::size_t endOfObject = bytes.find("endobj");
    if (endOfObject == bytes.npos) return false;
    const std::size_t end = bytes.substr(0, endOfObject).find("endstream");
    // "abc" in front of an intact `endstream` means the data go on, so the length is wrong.
    // Without an intact one, whatever stands before `endobj` is accepted.
    return end == bytes.npos || bytes.substr(0, end).find_first_not_of("\r\n ") == bytes.npos;
}

// One end of line before the keyword is not part of the data. Encrypted data would be damaged by it.
std::int64_t CStreamEndSearch::GetLengthUpTo(std::int64_t start, std::int64_t keyword) {
    const std::int64_t length = keyword - start;
    // Never looks in front of the start. For 50 bytes, "\r\n" at the end leaves 48, and "\n\n"
    // leaves 49.
    const std::int64_t tail = std::min<std::int64_t>(length, 2);
    const std::string_view bytes =
        m_window->View(keyword - tail, 2).substr(0, static_cast<std::size_t>(tail));
    if (bytes.ends_with("\r\n")) return length - 2;
    return bytes.ends_with('\n') || bytes.ends_with('\r') ? length - 1 : length;
}

// Gives for each object number the position of the last table in the list that has it in use, or
// 0. Tables must come in ascending order, since each is read only up to the next; one with a lower
// successor would enter nothing.
std::vector<std::int64_t> FindPlainObjects(CFileWindow& window, const std::vector<std::int64_t>& tables,
                                           std::size_t count) {
    std::vector<std::int64_t> plain(count);
    for (std::size_t i = 0; i < tables.size(); ++i)
        EnterPlainObjects(window, tables[i],
                          i + 1 < tables.size() ? tables[i + 1] : std::numeric_limits<std::int64_t>::max(),
                          plain);
    return plain;
}

} // namespace BSE
