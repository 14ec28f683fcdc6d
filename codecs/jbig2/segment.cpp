/*
 * Implements a segment: its header, its references to other segments and its data, which are
 * either bytes in memory or a range of a source. For reading, Read_Header parses the header,
 * Resolve_Referred turns segment numbers into pointers, and Attach_Source makes the range given by
 * Set_Location readable through JB2_Cache. For building, Add_Referred and Put_Data fill the
 * segment, and Write_Header and Write_Data store it. Once a source is attached, the data can no
 * longer be changed.
 */
#include "codecs/jbig2/segment.h"

#include <algorithm>
#include <cstring>

#include "codecs/jbig2/file.h"
#include "codecs/jbig2/patterndictionary.h"
#include "codecs/jbig2/symboldictionary.h"

namespace jbig2 {

// The text "Unknown" is also a signal: JB2_Segment_Type_Is_Known compares with it, so a listed
// type must not use it, and a new type needs a case here to count as known.
const char* JB2_Segment_Type_Name(std::uint8_t type) {
    switch (type) {
    case JB2_SEGMENT_SYMBOL_DICTIONARY:
        return "Symbol dictionary";
    case JB2_SEGMENT_INTERMEDIATE_TEXT:
        return "Intermediate text region";
    case JB2_SEGMENT_IMMEDIATE_TEXT:
        return "Immediate text region";
    case JB2_SEGMENT_LOSSLESS_TEXT:
        return "Immediate lossless text region";
    case JB2_SEGMENT_PATTERN_DICTIONARY:
        return "Pattern dictionary";
    case JB2_SEGMENT_INTERMEDIATE_HALFTONE:
        return "Intermediate halftone region";
    case JB2_SEGMENT_IMMEDIATE_HALFTONE:
        return "Immediate halftone region";
    case JB2_SEGMENT_LOSSLESS_HALFTONE:
        return "Immediate lossless halftone region";
    case JB2_SEGMENT_INTERMEDIATE_GENERIC:
        return "Intermediate generic region";
    case JB2_SEGMENT_IMMEDIATE_GENERIC:
        return "Immediate generic region";
    case JB2_SEGMENT_LOSSLESS_GENERIC:
        return "Immediate lossless generic region";
    case JB2_SEGMENT_INTERMEDIATE_REFINEMENT:
        return "Intermediate generic refinement region";
    case JB2_SEGMENT_IMMEDIATE_REFINEMENT:
        return "Immediate generic refinement region";
    case JB2_SEGMENT_LOSSLESS_REFINEMENT:
        return "Immediate lossless generic refinement region";
    case JB2_SEGMENT_PAGE_INFORMATION:
        return "Page information";
    case JB2_SEGMENT_END_OF_PAGE:
        return "End of page";
    case JB2_SEGMENT_END_OF_STRIPE:
        return "End of stripe";
    case JB2_SEGMENT_END_OF_FILE:
        return "End of file";
    case JB2_SEGMENT_PROFILES:
        return "Profiles";
    case JB2_SEGMENT_TABLES:
        return "Tables";
    case JB2_SEGMENT_EXTENSION:
        return "Extension";
    default:
        return "Unknown";
    }
}

bool JB2_Segment_Type_Is_Known(std::uint8_t type) {
    return std::strcmp(JB2_Segment_Type_Name(type), "Unknown") != 0;
}

bool JB2_Segment_Type_Is_Region(std::uint8_t type) {
    return JB2_Segment_Type_Is_Text(type) || JB2_Segment_Type_Is_Halftone(type) ||
           JB2_Segment_Type_Is_Generic(type);
}

bool JB2_Segment_Type_Is_Generic(std::uint8_t type) {
    return type == JB2_SEGMENT_INTERMEDIATE_GENERIC || type == JB2_SEGMENT_IMMEDIATE_GENERIC ||
           type == JB2_SEGMENT_LOSSLESS_GENERIC || type == JB2_SEGMENT_INTERMEDIATE_REFINEMENT ||
           type == JB2_SEGMENT_IMMEDIATE_REFINEMENT || type == JB2_SEGMENT_LOSSLESS_REFINEMENT;
}

bool JB2_Segment_Type_Is_Halftone(std::uint8_t type) {
    return type == JB2_SEGMENT_INTERMEDIATE_HALFTONE || type == JB2_SEGMENT_IMMEDIATE_HALFTONE ||
           type == JB2_SEGMENT_LOSSLESS_HALFTONE;
}

bool JB2_Segment_Type_Is_Text(std::uint8_t type) {
    return type == JB2_SEGMENT_INTERMEDIATE_TEXT || type == JB2_SEGMENT_IMMEDIATE_TEXT ||
           type == JB2_SEGMENT_LOSSLESS_TEXT;
}

// Keeps a pointer, so the source must live as long as it is read through here. Bytes written
// earlier are dropped; from now on m_bytes is only a copy of the start of the range.
void JB2_Cache::Attach(const JB2_Read_Data& source, std::uint64_t offset, std::uint32_t length) {
    m_bytes.clear();
    m_source = &source;
    m_offset = offset;
    m_length = length;
}

std::uint32_t JB2_Cache::Length() const {
    return m_source != nullptr ? m_length : static_cast<std::uint32_t>(m_bytes.size());
}

// Returns the number of bytes delivered. That can be less than asked for, because the request is
// cut at the length and the source may end even sooner.
std::uint32_t JB2_Cache::Read(std::uint64_t offset, std::uint32_t count, void* buffer) {
    const std::uint32_t length = Length();
    if (offset >= length) return 0;
    count = static_cast<std::uint32_t>(std::min<std::uint64_t>(count, length - offset));

    // Headers are read field by field: they come from one block at the start of the data.
    constexpr std::uint32_t headBytes = 64;
    // With 1000 bytes in the source, reading 4 bytes at 0 loads the first 64. A read at 17 is then
    // served from memory, while 4 bytes at 62 end at 66 and come straight from the source. A first
    // read beyond the block leaves m_bytes empty, so a later one can still load it.
    if (m_source != nullptr && offset + count > m_bytes.size()) {
        if (!m_bytes.empty() || offset + count > headBytes)
            return m_source->Read(buffer, m_offset + offset, count);
        m_bytes.resize(std::min(headBytes, length));
        // Shrinks the block to what the source really gave; the checks below then cut the request
        // to that.
        m_bytes.resize(m_source->Read(m_bytes.data(), m_offset, static_cast<std::uint32_t>(m_bytes.size())));
    }
    if (offset >= m_bytes.size()) return 0;
    count = static_cast<std::uint32_t>(std::min<std::uint64_t>(count, m_bytes.size() - offset));
    std::memcpy(buffer, m_bytes.data() + offset, count);
    return count;
}

std::int32_t JB2_Cache::Write(std::uint64_t offset, std::uint32_t count, const void* buffer) {
    if (m_source != nullptr) return JB2_ERROR_NOT_WRITABLE;
    if (count == 0) return JB2_SUCCESS;
    const std::uint64_t end = offset + count;
    // The length must stay below 0xFFFFFFFF, which in a segment header stands for an unknown
    // length.
    if (end >= UINT32_MAX) return JB2_ERROR_WRITE;
    if (end > m_bytes.size()) m_bytes.resize(end);
    std::memcpy(m_bytes.data() + offset, buffer, count);
    return JB2_SUCCESS;
}

JB2_Segment::JB2_Segment(JB2_Host& host, std::uint32_t number, std::uint8_t type)
    : m_host(host), m_number(number), m_type(type), m_referred(host.memory), m_data(host.memory) {
    Make_Type_Object();
}

JB2_Segment::~JB2_Segment() = default;

// Goes by m_type, so it runs in the constructor and again at the end of Read_Header, which
// replaces the type. Other types get no object.
void JB2_Segment::Make_Type_Object() {
    if (m_type == JB2_SEGMENT_SYMBOL_DICTIONARY) {
        m_symbolDictionary = JB2_New<JB2_Symbol_Dictionary>(m_host.memory, *this);
    } else if (m_type == JB2_SEGMENT_PATTERN_DICTIONARY) {
        m_patternDict = JB2_New<JB2_Pattern_Dict>(m_host.memory, *this);
    }
}

// Sets the flag but doesn't clear it: page 256 widens the field to four bytes, and a later change
// to page 3 leaves it that wide.
void JB2_Segment::Set_Page_Association(std::uint32_t page) {
    m_page = page;
    if (page > 255) m_longPageAssociation = true;
}

// A segment may refer only to lower numbers, and ReferredNumberSize builds on that. The target is
// marked as retained, which Resolve_Referred expects of it. The pointer is kept, so the target
// must stay in place.
std::int32_t JB2_Segment::Add_Referred(JB2_Segment& segment) {
    if (segment.m_number >= m_number) return JB2_ERROR_INTERNAL;
    m_referred.push_back({segment.m_number, true, &segment});
    segment.m_retain = true;
    return JB2_SUCCESS;
}

// Refreshes the references this segment holds, not those that others hold to it. The segments it
// refers to must therefore have their new numbers first, as when going through them in ascending
// order. Unresolved references keep their old number.
void JB2_Segment::Renumber(std::uint32_t number) {
    m_number = number;
    for (Referred& referred : m_referred) {
        if (referred.segment != nullptr) referred.number = referred.segment->m_number;
    }
}

// A short read is an error, although the buffer may already hold part of the data.
std::int32_t JB2_Segment::Get_Data(std::uint64_t offset, std::uint32_t count, void* buffer) {
    return m_data.Read(offset, count, buffer) == count ? JB2_SUCCESS : JB2_ERROR_READ;
}

std::int32_t JB2_Segment::Put_Data(std::uint64_t offset, std::uint32_t count, const void* buffer) {
    return m_data.Write(offset, count, buffer);
}

// Until a source is attached, the length from the header counts even though m_data is still empty;
// for bytes stored by Put_Data beyond that length, their own size counts.
std::uint32_t JB2_Segment::Data_Length() const {
    return std::max(m_locationLength, m_data.Length());
}

// Replaces the contents of the vector. An offset at or past the end gives an empty vector and
// success; after a failure the last chunk isn't valid.
std::int32_t JB2_Segment::Get_Rest(std::uint64_t offset, JB2_Vector<std::uint8_t>& data) {
    // The length is only what the header claims, so memory grows with the bytes that really come.
    constexpr std::uint32_t chunk = 1 << 20;
    data.clear();
    for (const std::uint32_t length = Data_Length(); offset < length;) {
        const std::uint32_t count =
            static_cast<std::uint32_t>(std::min<std::uint64_t>(chunk, length - offset));
        const std::size_t at = data.size();
        data.resize(at + count);
        if (const std::int32_t result = Get_Data(offset, count, data.data() + at); result != JB2_SUCCESS)
            return result;
        offset += count;
    }
    return JB2_SUCCESS;
}

// Has to run before Attach_Source, which passes both values on. The length replaces the one
// Read_Header found.
void JB2_Segment::Set_Location(std::uint64_t offset, std::uint32_t length) {
    m_locationOffset = offset;
    m_locationLength = length;
}

// The source is attached first because a symbol dictionary reads its own header at once, and a
// failure there becomes the result.
std::int32_t JB2_Segment::Attach_Source(const JB2_Read_Data& source) {
    m_data.Attach(source, m_locationOffset, m_locationLength);
    return m_symbolDictionary != nullptr ? m_symbolDictionary->Read_Header() : JB2_SUCCESS;
}

namespace {

// Reads the fields of a header through one small block instead of one call each.
class HeaderReader {
public:
    HeaderReader(const JB2_Read_Data& source, std::uint64_t position)
        : m_source(source), m_position(position) {}

    template <class T>
    bool Read(T& value) {
        // Too few bytes are left for the value, so the block is loaded again from the first unread
        // byte. With 62 of 64 bytes used, a 4-byte field moves the position on by 62 and the last
        // two bytes are read a second time.
        if (m_count - m_at < sizeof(T)) {
            m_position += m_at;
            m_count = m_source.Read(m_block, m_position, sizeof m_block);
            m_at = 0;
            if (m_count < sizeof(T)) return false;
        }
        value = common::LoadBigEndian<T>(m_block + m_at);
        m_at += sizeof(T);
        return true;
    }

    // The place behind the last value read, however far the block reaches beyond it.
    [[nodiscard]] std::uint64_t Position() const { return m_position + m_at; }

private:
    const JB2_Read_Data& m_source;
    std::uint64_t m_position;
    std::uint8_t m_block[64];
    std::uint32_t m_count = 0;
    std::uint32_t m_at = 0;
};

// Bytes of a referred-to segment number in the header of segment `number`.
unsigned ReferredNumberSize(std::uint32_t number) {
    // References go to lower numbers only, so segment 256 can refer to 255 at most, which fits in
    // one byte, and segment 65536 to 65535, which fits in two.
    return number <= 256 ? 1 : number <= 65536 ? 2 : 4;
}

} // namespace

// Moves the position behind the header only on success. The members are filled along the way, so
// after a failure they are a mix of old and new values.
std::int32_t JB2_Segment::Read_Header(const JB2_Read_Data& source, std::uint64_t& position) {
    JB2_Message& message = m_host.message;
    HeaderReader reader(source, position);

    if (!reader.Read(m_number)) return JB2_ERROR_READ;
    message.Info("Segment number           :  %ld", JB2_Long(m_number));

    std::uint8_t flags = 0;
    if (!reader.Read(flags)) {
        return message.Fail(JB2_ERROR_READ, "Invalid segment header - unable to read segment header flags!");
    }
    m_deferredNonRetain = flags & 0x80;
    m_longPageAssociation = flags & 0x40;
    m_type = flags & 0x3F;
    // An unknown type is no failure: the rest of the header is still read, so that the length is
    // known and the segment can be stepped over.
    if (!JB2_Segment_Type_Is_Known(m_type)) {
        message.Send(JB2_SEVERITY_WARNING, "Skipping segment         :  %ld", JB2_Long(m_number));
        message.Warn("Unknown segment type     :  %ld", JB2_Long(m_type));
    }
    message.Info("Segment type             :  %ld (%s)", JB2_Long(m_type), JB2_Segment_Type_Name(m_type));

    constexpr const char* badRetention = "Invalid segment header - unable to read count and retention flags!";
    std::uint8_t first = 0;
    if (!reader.Read(first)) return message.Fail(JB2_ERROR_READ, badRetention);
    // The top three bits hold a count of 0 to 4, or 7 for the long format. In the short format the
    // other five bits are the retention flags.
    std::uint32_t count = first >> 5;
    JB2_Vector<std::uint8_t> retention(m_host.memory);
    std::uint32_t retentionBits = 5;
    if (count == 5 || count == 6) {
        return message.Fail(JB2_ERROR_INVALID_HEADER,
                            "Invalid segment header - invalid read count and retention flags!");
    }
    if (count == 7) {
        message.Info("(Long format for referred-to segment count and retention flags)");
        std::uint8_t high = 0;
        std::uint16_t low = 0;
        if (!reader.Read(high) || !reader.Read(low))
            return message.Fail(JB2_ERROR_INVALID_HEADER, badRetention);
        count = (first & 0x1Fu) << 24 | std::uint32_t{high} << 16 | low;
        // One bit for this segment and one for each reference, rounded up to whole bytes: a count
        // of 7 needs 8 bits, a count of 8 needs 9 and so takes 16.
        retentionBits = (count / 8 + 1) * 8;
        // Growing byte by byte means that a huge count in a short source fails before much memory
        // is used.
        for (std::uint32_t bit = 0; bit < retentionBits; bit += 8) {
            std::uint8_t byte = 0;
            if (!reader.Read(byte)) return message.Fail(JB2_ERROR_READ, badRetention);
            retention.push_back(byte);
        }
    } else {
        retention.push_back(first & 0x1F);
    }
    // Bit 0 belongs to this segment and bit i + 1 to reference i.
    const auto retained = [&](std::uint32_t bit) { return (retention[bit / 8] >> (bit % 8) & 1) != 0; };
    m_retain = retained(0);
    for (std::uint32_t bit = count + 1; bit < retentionBits; ++bit) {
        if (!retained(bit)) continue;
        message.Warn("Bit %d of segment header retention flags non-zero (segment %ld) !",
                     static_cast<int>(bit), JB2_Long(m_number));
    }
    message.Info("Referred to segments     :  %ld", JB2_Long(count));

    m_referred.clear();
    for (std::uint32_t i = 0; i < count; ++i) {
        std::uint8_t small = 0;
        std::uint16_t middle = 0;
        std::uint32_t number = 0;
        bool read = false;
        switch (ReferredNumberSize(m_number)) {
        case 1:
            read = reader.Read(small), number = small;
            break;
        case 2:
            read = reader.Read(middle), number = middle;
            break;
        default:
            read = reader.Read(number);
            break;
        }
        if (!read) {
            return message.Fail(JB2_ERROR_READ,
                                "Invalid segment header - unable to read referred-to segment number!");
        }
        // The pointer stays null until Resolve_Referred looks up the number.
        m_referred.push_back({number, retained(i + 1), nullptr});
    }

    std::uint8_t shortPage = 0;
    const bool pageRead = m_longPageAssociation ? reader.Read(m_page) : reader.Read(shortPage);
    if (!pageRead) {
        return message.Fail(JB2_ERROR_READ,
                            "Invalid segment header - unable to read segment page association field!");
    }
    if (!m_longPageAssociation) m_page = shortPage;
    message.Info("Page association         :  %ld", JB2_Long(m_page));

    if (!reader.Read(m_locationLength)) {
        return message.Fail(JB2_ERROR_READ, "Invalid segment header - unable to read segment data length!");
    }
    // The unknown length is only reported here and stays in m_locationLength, where Set_Location
    // can replace it once the end is found.
    if (m_locationLength == UINT32_MAX) {
        message.Send(JB2_SEVERITY_WARNING, "Segment data length is 0xffffffff");
        if (m_type == JB2_SEGMENT_IMMEDIATE_GENERIC || m_type == JB2_SEGMENT_LOSSLESS_GENERIC) {
            message.Send(JB2_SEVERITY_WARNING, "Generic region length is unknown, search end marker...");
        }
        message.End(JB2_SEVERITY_WARNING);
    }
    position = reader.Position();
    Make_Type_Object();
    return JB2_SUCCESS;
}

// Needs the referred-to segments to be in the file already. A missing one isn't an error: it gets
// both warnings and its pointer stays null, which users of m_referred must allow for.
void JB2_Segment::Resolve_Referred(const JB2_File& file) {
    JB2_Message& message = m_host.message;
    for (Referred& referred : m_referred) {
        referred.segment = file.Find_Number(referred.number);
        if (referred.segment == nullptr) {
            message.Send(JB2_SEVERITY_WARNING, "Unable to find referred-to segment (%ld)!",
                         JB2_Long(referred.number));
            message.Warn("Attempting to continue decoding!");
        }
        if (referred.segment == nullptr || !referred.segment->m_retain) {
            message.Send(JB2_SEVERITY_WARNING, "Retain bit should be 1 for referred to segment (%ld)!",
                         JB2_Long(referred.number));
            message.Warn("Attempting to continue decoding!");
        }
    }
}

// Must agree with what Write_Header stores. Segment 300 with five references and a short page
// number takes 4 + 1 + 5 + 5 * 2 + 1 + 4 = 25 bytes. A header read in the long format with four
// references or fewer comes out shorter.
std::uint32_t JB2_Segment::Header_Length() const {
    const std::uint32_t count = static_cast<std::uint32_t>(m_referred.size());
    return 4 + 1 + (count > 4 ? 4 + count / 8 + 1 : 1) + count * ReferredNumberSize(m_number) +
           (m_longPageAssociation ? 4 : 1) + 4;
}

std::int32_t JB2_Segment::Write_Header(const JB2_Write_Data& target, std::uint64_t position) const {
    JB2_Message& message = m_host.message;
    // Stores the low bytes of the value: 0x0102 with size 2 becomes 00 00 01 02, of which the last
    // two are written. The position is a local copy, so callers get the end from Header_Length.
    const auto put = [&](std::uint32_t value, std::uint32_t size) {
        std::uint8_t bytes[4];
        common::StoreBigEndian<std::uint32_t>(bytes, value);
        if (target.Write(bytes + 4 - size, position, size) != size) return false;
        position += size;
        return true;
    };

    if (!put(m_number, 4)) return message.Fail(JB2_ERROR_READ, "Unable to write segment number!");
    message.Info("Segment number           :  %ld", JB2_Long(m_number));

    const unsigned flags =
        (m_deferredNonRetain ? 0x80 : 0) | (m_longPageAssociation ? 0x40 : 0) | (m_type & 0x3F);
    if (!put(flags, 1)) return message.Fail(JB2_ERROR_READ, "Unable to write segment header flags!");
    if (!JB2_Segment_Type_Is_Known(m_type)) message.Warn("Unknown segment type     :  %ld", JB2_Long(m_type));
    message.Info("Segment type             :  %ld (%s)", JB2_Long(m_type), JB2_Segment_Type_Name(m_type));

    const std::uint32_t count = static_cast<std::uint32_t>(m_referred.size());
    // In the short format the count shares its byte with the flags: two references with all three
    // bits set give 0x47. In the long format the count goes out first, under three set bits, and
    // the flags start from 0.
    std::uint32_t retention = 0;
    if (count > 4) {
        if (!put(count | 0xE0000000, 4)) {
            return message.Fail(JB2_ERROR_WRITE, "Unable to write number of referred to segments!");
        }
    } else {
        retention = count << 5;
    }
    for (std::uint32_t bit = 0; bit <= count; ++bit) {
        const bool retained = bit == 0 ? m_retain : m_referred[bit - 1].retain;
        retention |= (retained ? 1u : 0u) << (bit % 8);
        // A byte goes out when it is full or when the last flag is in it. A count of 8 has nine
        // flags and writes two bytes, as Header_Length expects.
        if (bit % 8 != 7 && bit != count) continue;
        if (!put(retention, 1)) {
            return message.Fail(JB2_ERROR_WRITE, "Unable to write count and retention flags!");
        }
        retention = 0;
    }
    message.Info("Referred to segments     :  %ld", JB2_Long(count));

    for (const Referred& referred : m_referred) {
        if (!put(referred.number, ReferredNumberSize(m_number))) {
            return message.Fail(JB2_ERROR_WRITE, "Unable to write referred-to segment number!");
        }
    }
    // The short form keeps only the low byte, so a page above 255 needs the long flag that
    // Set_Page_Association sets.
    if (!put(m_page, m_longPageAssociation ? 4 : 1)) {
        return message.Fail(JB2_ERROR_WRITE, "Unable to write segment page association field!");
    }
    message.Info("Page association         :  %ld", JB2_Long(m_page));
    if (!put(Data_Length(), 4)) {
        return message.Fail(JB2_ERROR_WRITE, "Unable to write segment data length!");
    }
    message.Info("Segment data length      :  %ld bytes", JB2_Long(Data_Length()));
    message.End(JB2_SEVERITY_INFO);
    return JB2_SUCCESS;
}

// Copies as many bytes as Write_Header announced, in blocks: 10000 bytes go as 4096, 4096 and
// 1808. If the source holds fewer than the length claims, the copy fails after the earlier blocks
// are written.
std::int32_t JB2_Segment::Write_Data(const JB2_Write_Data& target, std::uint64_t position) {
    JB2_Message& message = m_host.message;
    std::uint8_t chunk[4096];
    const std::uint32_t length = Data_Length();
    for (std::uint32_t at = 0; at < length;) {
        const std::uint32_t count = std::min<std::uint32_t>(sizeof chunk, length - at);
        if (Get_Data(at, count, chunk) != JB2_SUCCESS) {
            return message.Fail(JB2_ERROR_READ, "Unable to access all segment data!");
        }
        if (target.Write(chunk, position + at, count) != count) {
            return message.Fail(JB2_ERROR_WRITE, "Unable to write segment data!");
        }
        at += count;
    }
    return JB2_SUCCESS;
}

} // namespace jbig2
