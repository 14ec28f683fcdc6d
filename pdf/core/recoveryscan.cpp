/*
 * Rebuilds a cross-reference table in one pass, going from one "obj", "stream" or "trailer" to the
 * nearest next one. Run drives it: EnterObject writes an object's header to the table and makes it
 * the current object, SkipStream uses the start of that object's value to tell a real stream from
 * the mere word and to jump over its data, and LeaveCutObject corrects the entry of an object
 * still open at the end. The lists are added to and not cleared at the start, so a scan is meant
 * for one Run.
 */
#include "pdf/core/recoveryscan.h"

#include "base/streams/memory.h"
#include "common/bytes.h"
#include "common/characters.h"
#include "pdf/core/scanner.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <optional>

namespace PDF {
namespace {

constexpr std::string_view kObject = "obj";
constexpr std::string_view kStream = "stream";
constexpr std::string_view kTrailer = "trailer";
constexpr std::string_view kTable = "xref";
constexpr std::int64_t kLongestDictionary = 1 << 20;

// Takes a number off the end of the text, and the white space behind it.
std::optional<std::uint32_t> TakeNumber(std::string_view& text) {
    // With nothing but white space left, npos + 1 is 0 and the empty digits fail in from_chars.
    const std::size_t end = text.find_last_not_of(common::kWhiteSpace) + 1;
    // White space must follow the number. From "12 0 " the first call takes 0 and leaves "12 ",
    // the second takes 12. A number too large for 32 bits gives nothing.
    if (end == text.size()) return {};
    text = text.substr(0, end);
    const std::size_t begin = text.find_last_not_of("0123456789") + 1;
    std::uint32_t value = 0;
    const std::string_view digits = text.substr(begin);
    if (std::from_chars(digits.data(), digits.data() + digits.size(), value).ec != std::errc()) return {};
    text = text.substr(0, begin);
    return value;
}

struct CStreamFacts {
    std::int64_t length = -1; // only when it stands in the dictionary itself
    std::string type;
    // Counts from the start of the text handed to ReadStreamFacts.
    std::int64_t dataOffset = 0;
};

// `text` begins with the dictionary of a stream; the keyword that ends it stands at `keyword`.
CStreamFacts ReadStreamFacts(std::string_view text, std::size_t keyword) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>(common::ToBytes(text));
    CScanner scanner(BSE::MakeObject<BSE::CMemoryInputStream>(memory), nullptr, CVersion());
    CStreamFacts facts;
    int depth = 0;
    while (scanner.GetToken() && scanner.GetTokenPosition() < static_cast<std::int64_t>(keyword)) {
        const TTokenType type = scanner.GetType();
        if (type == TTokenType::DictionaryBegin || type == TTokenType::ArrayBegin) ++depth;
        if (type == TTokenType::DictionaryEnd || type == TTokenType::ArrayEnd) --depth;
        // Only keys of the outermost dictionary count: in "<</DecodeParms <</Length 5>> /Length
        // 80>>" the length is 80.
        if (type != TTokenType::Name || depth != 1) continue;
        if (scanner.GetText() == "Type") {
            scanner.GetToken();
            if (scanner.GetType() == TTokenType::Name) facts.type = scanner.GetText();
        } else if (scanner.GetText() == "Length") {
            scanner.GetToken();
            if (scanner.GetType() == TTokenType::Integer && !scanner.IsReferenceAhead())
                facts.length = scanner.GetInteger();
        }
    }
    // Back to the keyword, however far the last token reached: an open string may have swallowed
    // it.
    scanner.SetPos(static_cast<std::int64_t>(keyword + kStream.size()));
    facts.dataOffset = scanner.SkipStreamEOL();
    return facts;
}

} // namespace

CRecoveryScan::CRecoveryScan(const BSE::CByteStreamPtr& input, std::int64_t headerOffset)
    : m_window(std::make_shared<BSE::CFileWindow>(input)), m_streamEnds(m_window),
      m_headerOffset(headerOffset) {}

void CRecoveryScan::Run(CXRefTable& found) {
    BSE::CLiteralSearch objects(m_window, kObject);
    BSE::CLiteralSearch streams(m_window, kStream);
    BSE::CLiteralSearch trailers(m_window, kTrailer);
    BSE::CLiteralSearch tables(m_window, kTable);
    std::int64_t position = 0;
    bool isTrailerOpen = false;
    while (true) {
        const std::int64_t object = objects.Find(position);
        const std::int64_t stream = streams.Find(position);
        const std::int64_t trailer = trailers.Find(position);
        // kNone has to be greater than real positions, or the minimum would miss what is left.
        const std::int64_t next = std::min({object, stream, trailer});
        // A trailer's range ends at the keyword after it, which is known one round later. This
        // stands before the way out of the loop, so that the last trailer gets its end, too.
        if (isTrailerOpen)
            m_trailers.back().end = std::min(next, m_trailers.back().begin + kLongestDictionary);
        isTrailerOpen = false;
        for (std::int64_t table = tables.Find(position); table < next;) {
            // At position 0 this looks at the "x" itself, which is no "t".
            const bool isStart = m_window->View(std::max<std::int64_t>(table - 1, 0), 1).starts_with('t');
            table += static_cast<std::int64_t>(kTable.size());
            if (!isStart) m_newestTables.push_back(table); // `startxref` ends in the same letters
            table = tables.Find(table);
        }
        if (next == BSE::CLiteralSearch::kNone) break;
        if (next == object) {
            position = object + static_cast<std::int64_t>(kObject.size());
            EnterObject(object, found);
        } else if (next == stream) {
            position = SkipStream(stream);
        } else {
            position = trailer + static_cast<std::int64_t>(kTrailer.size());
            m_trailers.push_back({position, position});
            isTrailerOpen = true;
        }
    }
    LeaveCutObject(found);
}

// "12 0 obj"; `endobj` ends the object instead.
void CRecoveryScan::EnterObject(std::int64_t keyword, CXRefTable& found) {
    constexpr std::int64_t longestHeader = 48;
    const std::int64_t begin = std::max<std::int64_t>(keyword - longestHeader, 0);
    const std::size_t length = static_cast<std::size_t>(keyword - begin);
    const std::string_view text = m_window->View(begin, length + kObject.size() + 1);
    std::string_view header = text.substr(0, length);
    if (header.ends_with("end")) {
        m_object.number = 0;
        return;
    }
    const std::string_view behind = text.substr(length + kObject.size());
    // Words such as "object" are no keyword; "obj<<" holds one.
    if (!behind.empty() && std::isalpha(static_cast<unsigned char>(behind[0]))) return;
    const auto generation = TakeNumber(header);
    const auto number = generation ? TakeNumber(header) : std::nullopt;
    if (!number || *number == 0 || *number > CXRefTable::kLargestNumber) return;
    // The header has been cut back to the start of the number. With "12 0 obj" at 100 the keyword
    // is at 105 and begin at 57, and 43 bytes are left: 57 + 43 = 100, less the offset of the
    // file's header.
    const std::int64_t position = begin + static_cast<std::int64_t>(header.size()) - m_headerOffset;
    if (position < 0) return;
    m_object = {*number, position};
    m_objectValue = keyword + static_cast<std::int64_t>(kObject.size());
    // Read before the entry is overwritten; LeaveCutObject may put it back.
    m_replaced = found.GetEntry(*number);
    found.SetEntry(*number, *generation, position);
}

// An object that the end of the file cuts off gives way to a whole one, wherever that stands. One that only
// lost its `endobj` has a trailer behind it.
void CRecoveryScan::LeaveCutObject(CXRefTable& found) const {
    // The range of a cross-reference stream begins at m_objectValue itself and so doesn't count as
    // a trailer behind the object.
    const bool hasTrailer = !m_trailers.empty() && m_trailers.back().begin > m_objectValue;
    if (m_object.number == 0 || hasTrailer) return;
    if (m_replaced.kind != CXRefTable::Kind::Unknown)
        found.SetEntry(m_object.number, m_replaced);
    else
        found.SetEntry(m_object.number, found.GetEntry(m_object.number).generation, m_object.position, 0);
}

// From the keyword to the end of the data; behind the keyword when it begins no stream.
std::int64_t CRecoveryScan::SkipStream(std::int64_t keyword) {
    const std::int64_t behind = keyword + static_cast<std::int64_t>(kStream.size());
    const std::int64_t length = keyword - m_objectValue;
    // The end of "endstream" comes here, too, after the object was closed.
    if (m_object.number == 0 || length > kLongestDictionary) return behind;
    // The word occurs in texts too. Most of them are told from few bytes.
    const std::int64_t before = std::min<std::int64_t>(length, 64);
    const std::string_view ending =
        m_window->View(keyword - before, before).substr(0, static_cast<std::size_t>(before));
    // The keyword of a stream follows the ">>" of its dictionary.
    if (const std::size_t last = ending.find_last_not_of(common::kWhiteSpace);
        last == ending.npos || ending[last] != '>')
        return behind;
    // Room for the line end behind the keyword, which SkipStreamEOL has to see.
    constexpr std::size_t lineEnd = 16;
    const auto size = static_cast<std::size_t>(length);
    const std::string text(m_window->View(m_objectValue, size + kStream.size() + lineEnd)
                               .substr(0, size + kStream.size() + lineEnd));

    const CStreamFacts facts = ReadStreamFacts(text, size);
    if (facts.type == "XRef") {
        m_trailers.push_back({m_objectValue, keyword});
        // Tables in front of this stream no longer lie behind the newest one.
        m_newestTables.clear();
    }
    if (facts.type == "ObjStm") m_objectStreams.push_back(m_object);
    const std::int64_t data = m_objectValue + facts.dataOffset;
    const std::int64_t end = data + m_streamEnds.FindLength(data, facts.length);
    // Data that reach the end of the input leave the object open, so that LeaveCutObject treats it
    // as cut off.
    if (end < m_window->GetLength()) m_object.number = 0;
    return end;
}

} // namespace PDF
