/*
 * Keeps a document as a list of segments, filled either from a source or by inserting pages. Open
 * reads the file header, then the segment headers with the places of their data, and last attaches
 * the source to the segments. Segments enter through Add_Segment, which keeps the list, the index
 * by number and the page count in step. Insert_Page copies a page with all that it refers to into
 * a temporary file, then renumbers the copies and moves them over. A source that breaks off in a
 * segment header is no error: the segments found before it are kept.
 */
#include "codecs/jbig2/file.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "codecs/jbig2/genericregion.h"
#include "codecs/jbig2/symboldictionary.h"

namespace jbig2 {

namespace {

// A segment that refers to no other has 4 bytes of number, 1 of flags, 1 for the referred count, 1
// of page association and 4 of data length.
constexpr std::uint32_t leastHeaderSize = 11;

// Gives the position of the first byte that isn't in `padding`, or the end of the source if
// nothing else is left. Moving on by the count actually read keeps this right for a short last
// block.
std::uint64_t Skip(std::string_view padding, const JB2_Read_Data& source, std::uint64_t position) {
    char block[64];
    while (const std::uint32_t count = source.Read(block, position, sizeof block)) {
        const std::size_t length = std::string_view(block, count).find_first_not_of(padding);
        if (length != std::string_view::npos) return position + length;
        position += count;
    }
    return position;
}

// Blanks and ends of line may follow the data.
bool Is_At_End(const JB2_Read_Data& source, std::uint64_t position) {
    char next = 0;
    return source.Read(&next, Skip(" \r\n", source, position), 1) == 0;
}

} // namespace

std::int32_t JB2_File::Open(const JB2_Read_Data& source) {
    std::uint64_t position = 0;
    if (const std::int32_t result = Read_Header(source, position); result != JB2_SUCCESS) return result;
    // The header's count is set aside because Add_Segment raises m_pageCount to the highest page
    // association it meets. The larger of the two is kept: 3 given and 5 found make 5, with a
    // warning, while 3 given and 2 found stay 3.
    const std::uint32_t givenCount = std::exchange(m_pageCount, 0);

    const std::int32_t result = m_organisation == JB2_Organisation::Sequential
                                    ? Read_Sequential(source, position)
                                    : Read_Random_Access(source, position);
    if (result != JB2_SUCCESS) return result;

    if (givenCount != 0 && m_pageCount > givenCount)
        m_host.message.Warn("Incorrect number of pages indicated!");
    m_pageCount = std::max(m_pageCount, givenCount);

    for (const auto& segment : m_segments) {
        const std::int32_t attached = segment->Attach_Source(source);
        // In a source known to be cut, a segment that can't be attached doesn't spoil the others.
        if (attached != JB2_SUCCESS && !m_cut) return attached;
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_File::Read_Header(const JB2_Read_Data& source, std::uint64_t& length) {
    JB2_Message& message = m_host.message;
    // Room for the longest header: 8 bytes of ID, 1 of flags and 4 of page count. A shorter read
    // fails only where a missing byte is needed.
    std::uint8_t header[13];
    const std::uint32_t count = source.Read(header, 0, sizeof header);
    if (count < 8) {
        return message.Fail(JB2_ERROR_INVALID_HEADER, "Invalid file -- can't read first 8 bytes of file!");
    }
    // Without the ID the data are taken as bare segments: `length` keeps the caller's 0, so
    // reading starts at the first byte, and the organisation stays sequential.
    if (std::memcmp(header, JB2_File_ID, sizeof JB2_File_ID) != 0) {
        message.Info("Unknown or embedded file format organisation");
        return JB2_SUCCESS;
    }
    if (count < 9) {
        return message.Fail(JB2_ERROR_INVALID_HEADER,
                            "Invalid file -- unable to read JBIG2 file header flags!");
    }
    const std::uint8_t flags = header[8];
    m_organisation = flags & 1 ? JB2_Organisation::Sequential : JB2_Organisation::RandomAccess;
    message.Info(flags & 1 ? "Sequential file format organisation"
                           : "Random-access file format organisation");
    if (flags & 2) {
        length = 9;
        message.Info("Number of pages in file  :  unknown");
    } else {
        if (count < 13) {
            return message.Fail(JB2_ERROR_INVALID_HEADER,
                                "Invalid file -- unable to read JBIG2 file header number of pages!");
        }
        length = 13;
        m_pageCount = common::LoadBigEndian<std::uint32_t>(header + 9);
        if (m_pageCount == 0) {
            message.Send(JB2_SEVERITY_WARNING,
                         "Invalid file -- JBIG2 file header number of pages field is 0!");
            message.Warn("Assuming single page and attempting to decompress!");
        }
        message.Info("Number of pages in file  :  %ld", JB2_Long(m_pageCount));
        message.End(JB2_SEVERITY_INFO);
    }
    if (flags & 0xFC) message.Warn("Bits 2-7 of JBIG2 file header flags non-zero!");
    return JB2_SUCCESS;
}

std::int32_t JB2_File::Read_Segment(const JB2_Read_Data& source, std::uint64_t& position) {
    auto segment = JB2_New<JB2_Segment>(m_host.memory, m_host);
    if (const std::int32_t result = segment->Read_Header(source, position); result != JB2_SUCCESS)
        return result;
    // Done before the segment is added, so that its references are looked up among the earlier
    // segments only.
    segment->Resolve_Referred(*this);
    Add_Segment(std::move(segment));
    return JB2_SUCCESS;
}

std::int32_t JB2_File::Read_Sequential(const JB2_Read_Data& source, std::uint64_t position) {
    // A position past 32 bits can't be read: it comes from a length that nobody knew.
    while (position <= UINT32_MAX) {
        // Zeros that fill up the data would make the header of a dictionary without any.
        const std::uint64_t start = Skip(std::string_view("\0", 1), source, position);
        const bool isAtEnd = Is_At_End(source, start);
        // Fewer than 11 zeros may belong to a real header, as segment number 0 alone begins with
        // four. That is why reading goes on at `position` and not at `start`. With 11 zeros or
        // more and something else behind them, the list ends here and the file counts as cut.
        if (isAtEnd || start - position >= leastHeaderSize) {
            m_cut = m_cut || !isAtEnd;
            return JB2_SUCCESS;
        }
        const std::int32_t result = Read_Segment(source, position);
        // A header that breaks off ends the list with success, so m_cut is the only sign of it
        // that the caller gets.
        m_cut = m_cut || result == JB2_ERROR_READ;
        if (result == JB2_ERROR_READ) return JB2_SUCCESS;
        if (result != JB2_SUCCESS) return result;
        JB2_Segment& segment = *m_segments.back();
        if (const std::int32_t located = Locate_Data(source, segment, position); located != JB2_SUCCESS)
            return located;
        if (segment.Type() == JB2_SEGMENT_END_OF_FILE) break;
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_File::Read_Random_Access(const JB2_Read_Data& source, std::uint64_t position) {
    JB2_Message& message = m_host.message;
    // Each round that reaches the condition has appended a segment, so back() is valid there; both
    // error branches leave the loop before it.
    do {
        const std::int32_t result = Read_Segment(source, position);
        if (result == JB2_ERROR_READ) {
            message.Send(JB2_SEVERITY_WARNING, "Read failure and no end of file segment found!");
            message.Warn("Trying to decode with available segments!");
            break;
        }
        if (result != JB2_SUCCESS) return result;
        message.End(JB2_SEVERITY_INFO);
    } while (m_segments.back()->Type() != JB2_SEGMENT_END_OF_FILE);

    // The data lie behind the last header in the order of the headers, so a segment's place
    // follows from the lengths of those before it.
    for (const auto& segment : m_segments) {
        if (const std::int32_t result = Locate_Data(source, *segment, position); result != JB2_SUCCESS)
            return result;
    }
    message.End(JB2_SEVERITY_INFO);
    return JB2_SUCCESS;
}

std::int32_t JB2_File::Locate_Data(const JB2_Read_Data& source, JB2_Segment& segment,
                                   std::uint64_t& position) {
    JB2_Message& message = m_host.message;
    message.Info("Segment data position    :  %ld (%ld)", JB2_Long(static_cast<std::uint32_t>(position)),
                 JB2_Long(segment.Number()));
    std::uint32_t length = segment.Location_Length();
    // UINT32_MAX stands for an unknown length. The two immediate generic types have an end marker
    // to search for. With other types the value stays, which carries the position past 32 bits and
    // so ends the sequential reading.
    if (length == UINT32_MAX &&
        (segment.Type() == JB2_SEGMENT_IMMEDIATE_GENERIC || segment.Type() == JB2_SEGMENT_LOSSLESS_GENERIC)) {
        const std::int32_t result = JB2_Generic_Find_Length(segment, source, position, length);
        if (result != JB2_SUCCESS) return result;
    }
    segment.Set_Location(position, length);
    std::uint8_t last = 0;
    // Probing the last byte tells whether the data are complete: for 100 bytes at position 50 that
    // is byte 149. Empty data have no last byte and are skipped.
    if (length > 0 && source.Read(&last, position + length - 1, 1) == 0) m_cut = true;
    message.Info("Segment data length      :  %ld bytes", JB2_Long(length));
    message.End(JB2_SEVERITY_INFO);
    position += length;
    return JB2_SUCCESS;
}

JB2_Segment& JB2_File::New_Segment(std::uint8_t type, std::uint32_t pageAssociation) {
    auto segment =
        JB2_New<JB2_Segment>(m_host.memory, m_host, static_cast<std::uint32_t>(m_segments.size()), type);
    segment->Set_Page_Association(pageAssociation);
    Add_Segment(std::move(segment));
    // The list owns its segments through pointers, so this reference stays valid while the list
    // grows.
    return *m_segments.back();
}

void JB2_File::Add_Segment(JB2_Ptr<JB2_Segment> segment) {
    if (!m_segments.empty() && m_segments.back()->Number() >= segment->Number()) {
        m_host.message.Warn("Invalid segment numbering -- segment numbers must be ascending!");
    }
    m_pageCount = std::max(m_pageCount, segment->Page_Association());
    // With a repeated number the first segment keeps the entry. The raw pointer has to be taken
    // before the move below empties `segment`.
    m_numbers.try_emplace(segment->Number(), segment.get());
    m_segments.push_back(std::move(segment));
}

void JB2_File::Drop_Last_Segment() {
    const auto found = m_numbers.find(m_segments.back()->Number());
    // With repeated numbers the entry may belong to an earlier segment and must then stay. It is
    // erased before pop_back destroys the segment, as it would dangle otherwise.
    if (found != m_numbers.end() && found->second == m_segments.back().get()) m_numbers.erase(found);
    m_segments.pop_back();
}

bool JB2_File::Has_Globals() const {
    return std::any_of(m_segments.begin(), m_segments.end(),
                       [](const auto& segment) { return segment->Page_Association() == 0; });
}

JB2_Segment* JB2_File::Find_Number(std::uint32_t number) const {
    const auto found = m_numbers.find(number);
    if (found != m_numbers.end()) return found->second;
    m_host.message.Warn("Unable to find requested segment!");
    return nullptr;
}

JB2_Segment* JB2_File::Find_Type(std::uint8_t type, std::uint32_t pageAssociation) const {
    for (const auto& segment : m_segments) {
        if (segment->Type() == type && segment->Page_Association() == pageAssociation) return segment.get();
    }
    m_host.message.Warn("Unable to find requested segment!");
    return nullptr;
}

std::int32_t JB2_File::Insert_Page(std::uint32_t index, const JB2_File& source, std::uint32_t sourceIndex) {
    JB2_Message& message = m_host.message;
    if (sourceIndex >= source.Page_Count())
        return message.Fail(JB2_ERROR_PAGE_INDEX, "Invalid source page index!");
    // `index` is the number of pages in front of the new one, so the page count itself is valid
    // and appends.
    if (index > m_pageCount) return message.Fail(JB2_ERROR_PAGE_INDEX, "Invalid destination page index!");

    // Copying into a separate file first leaves this one unchanged on failure, and lets `source`
    // be this same file.
    JB2_File page(m_host);
    if (const std::int32_t result = page.Copy_Page(source, sourceIndex); result != JB2_SUCCESS) {
        return message.Fail(result, "Failure getting page %ld from source file!", JB2_Long(sourceIndex));
    }

    // Numbers must ascend, and the highest one isn't the last one in every file.
    std::uint64_t number = 0;
    // The copied page brings an end-of-file segment of its own, so the present one goes, and its
    // number doesn't count for the highest.
    const bool dropEnd = !m_segments.empty() && m_segments.back()->Type() == JB2_SEGMENT_END_OF_FILE;
    const std::size_t kept = m_segments.size() - (dropEnd ? 1 : 0);
    for (std::size_t i = 0; i < kept; ++i) number = std::max<std::uint64_t>(number, m_segments[i]->Number());
    // The new numbers run from `number` + 1 to `number` + the count of copies, and the last one
    // must fit 32 bits. This is checked while the file is still untouched.
    if (number + page.m_segments.size() > UINT32_MAX || m_pageCount == UINT32_MAX) {
        return message.Fail(JB2_ERROR_INVALID_DATA,
                            "Failure inserting new page segments into existing document!");
    }
    m_segments.reserve(kept + page.m_segments.size());

    if (dropEnd) Drop_Last_Segment();
    // Makes room for the page: at index 1 of three pages, pages 2 and 3 become 3 and 4, and the
    // new one becomes 2. Global segments have association 0, which is never above the index.
    for (const auto& segment : m_segments) {
        const std::uint32_t association = segment->Page_Association();
        if (association > index) segment->Set_Page_Association(association + 1);
    }
    ++m_pageCount;
    for (auto& segment : page.m_segments) {
        if (segment->Page_Association() != 0) segment->Set_Page_Association(index + 1);
        segment->Renumber(static_cast<std::uint32_t>(++number));
        // The copies go to the end of the list whatever the index is; a page's place shows in the
        // association, not in the list.
        Add_Segment(std::move(segment));
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_File::Copy_Page(const JB2_File& source, std::uint32_t sourceIndex) {
    const auto& segments = source.m_segments;
    std::unordered_map<const JB2_Segment*, JB2_Segment*, std::hash<const JB2_Segment*>, std::equal_to<>,
                       JB2_Allocator<std::pair<const JB2_Segment* const, JB2_Segment*>>>
        copies(m_host.memory);

    // Segments refer to earlier ones only, so one pass from the end finds all that the page needs.
    for (std::size_t i = segments.size(); i-- > 0;) {
        const JB2_Segment& segment = *segments[i];
        const bool ofPage = segment.Page_Association() == sourceIndex + 1 &&
                            segment.Type() != JB2_SEGMENT_END_OF_PAGE &&
                            segment.Type() != JB2_SEGMENT_END_OF_FILE;
        if (!ofPage && !copies.contains(&segment)) continue;
        // In this pass the map is just the set of wanted segments, with null for each copy. A
        // referred segment enters the set before the loop gets to it, so chains of references are
        // followed to their start. One unresolved reference makes the whole page fail.
        copies.try_emplace(&segment, nullptr);
        for (const JB2_Segment::Referred& referred : segment.Referred_Segments()) {
            if (referred.segment == nullptr) return JB2_ERROR_INVALID_DATA;
            copies.try_emplace(referred.segment, nullptr);
        }
    }

    for (const auto& segment : segments) {
        const auto wanted = copies.find(segment.get());
        if (wanted == copies.end()) continue;
        // A segment that the page borrows from another page becomes part of page 1 as well; global
        // ones stay global.
        JB2_Segment& copy = New_Segment(segment->Type(), segment->Page_Association() != 0 ? 1 : 0);
        wanted->second = &copy;
        copy.rowCount = segment->rowCount;
        const std::uint32_t length = segment->Data_Length();
        std::uint8_t chunk[4096];
        for (std::uint32_t at = 0; at < length;) {
            // Data of 10000 bytes go over as chunks of 4096, 4096 and 1808 bytes.
            const std::uint32_t count = std::min<std::uint32_t>(sizeof chunk, length - at);
            std::int32_t result = segment->Get_Data(at, count, chunk);
            if (result == JB2_SUCCESS) result = copy.Put_Data(at, count, chunk);
            if (result != JB2_SUCCESS) return result;
            at += count;
        }
        for (const JB2_Segment::Referred& referred : segment->Referred_Segments()) {
            // What a segment refers to comes earlier in the source, so its copy has been made by
            // now and the entry is no longer null.
            const std::int32_t result = copy.Add_Referred(*copies.at(referred.segment));
            if (result != JB2_SUCCESS) return result;
        }
        if (JB2_Symbol_Dictionary* dictionary = copy.Symbol_Dictionary()) {
            if (const std::int32_t result = dictionary->Read_Header(); result != JB2_SUCCESS) return result;
        }
    }
    // The first pass passes over the end segments of the page, so the copy gets new ones.
    // Insert_Page counts on the end-of-file segment being the last.
    New_Segment(JB2_SEGMENT_END_OF_PAGE, 1);
    New_Segment(JB2_SEGMENT_END_OF_FILE, 0);
    return JB2_SUCCESS;
}

} // namespace jbig2
