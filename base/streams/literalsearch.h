// Finds keywords in files whose structure can't be trusted.
#pragma once

#include "base/streams/stream.h"

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace BSE {

// A block of a file that searches nearby share. The stream must be seekable; others may use it in between.
class CFileWindow {
public:
    explicit CFileWindow(CByteStreamPtr input) : m_input(std::move(input)) {}
    // A file in memory, which must outlive the window.
    explicit CFileWindow(std::string_view file) : m_file(file) {}

    // The bytes from `position` on: `needed` or more, fewer only at the end of the file. Valid until the next
    // call.
    [[nodiscard]] std::string_view View(std::int64_t position, std::size_t needed);
    [[nodiscard]] std::int64_t GetLength() const {
        return m_input ? m_input->GetLength() : static_cast<std::int64_t>(m_file.size());
    }

private:
    std::string_view m_file;
    CByteStreamPtr m_input; // null for a file in memory
    std::vector<unsigned char> m_buffer;
    std::int64_t m_start = 0;
    std::size_t m_filled = 0;
};

// Searches a file for one text. What has been searched is remembered, so that a damaged file in which every
// object asks for the next `endstream` is still read about once.
class CLiteralSearch {
public:
    static constexpr std::int64_t kNone = std::numeric_limits<std::int64_t>::max();

    CLiteralSearch(std::shared_ptr<CFileWindow> window, std::string_view text)
        : m_window(std::move(window)), m_text(text) {}

    // Where the next occurrence at `position` or behind begins.
    [[nodiscard]] std::int64_t Find(std::int64_t position);

private:
    [[nodiscard]] std::int64_t Search(std::int64_t from, std::int64_t to);

    std::shared_ptr<CFileWindow> m_window;
    std::string m_text;
    // From each key to its value there is no occurrence but the one that begins at the value.
    std::map<std::int64_t, std::int64_t> m_searched;
};

// Where the data of a stream end when its Length is wrong or can't be known.
class CStreamEndSearch {
public:
    explicit CStreamEndSearch(std::shared_ptr<CFileWindow> window)
        : m_window(window), m_endStreams(window, "endstream"), m_endObjects(window, "endobj"),
          m_streams(window, "stream") {}

    // The length of the data that begin at `start`. `declared` holds when the object ends there, or when no
    // keyword ends the data.
    [[nodiscard]] std::int64_t FindLength(std::int64_t start, std::int64_t declared);

private:
    [[nodiscard]] std::int64_t FindKeywordAround(std::int64_t position);
    [[nodiscard]] bool EndsObject(std::int64_t position);
    [[nodiscard]] std::int64_t GetLengthUpTo(std::int64_t start, std::int64_t keyword);

    std::shared_ptr<CFileWindow> m_window;
    CLiteralSearch m_endStreams;
    CLiteralSearch m_endObjects;
    CLiteralSearch m_streams;
};

// For each of so many objects, the last table that lists it as in use, and thus as written plainly, or 0.
// Tables are told by where their rows begin, in the order of the file. Where rows lead, and how many are
// announced, may be wrong.
//
// Some programs write all objects plainly when they save a file again, and leave its object streams behind
// them. Nothing else tells that these are out of date.
[[nodiscard]] std::vector<std::int64_t>
FindPlainObjects(CFileWindow& window, const std::vector<std::int64_t>& tables, std::size_t count);

} // namespace BSE
