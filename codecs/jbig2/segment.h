// One JBIG2 segment in memory (T.88 7.2): its header, the segments it refers to, and its data.
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>

#include "codecs/jbig2/host.h"
#include "codecs/jbig2/io.h"
#include "common/byteorder.h"

namespace jbig2 {

class JB2_File;
class JB2_Symbol_Dictionary;
class JB2_Pattern_Dict;

enum JB2_Segment_Type : std::uint8_t {
    JB2_SEGMENT_SYMBOL_DICTIONARY = 0,
    JB2_SEGMENT_INTERMEDIATE_TEXT = 4,
    JB2_SEGMENT_IMMEDIATE_TEXT = 6,
    JB2_SEGMENT_LOSSLESS_TEXT = 7,
    JB2_SEGMENT_PATTERN_DICTIONARY = 16,
    JB2_SEGMENT_INTERMEDIATE_HALFTONE = 20,
    JB2_SEGMENT_IMMEDIATE_HALFTONE = 22,
    JB2_SEGMENT_LOSSLESS_HALFTONE = 23,
    JB2_SEGMENT_INTERMEDIATE_GENERIC = 36,
    JB2_SEGMENT_IMMEDIATE_GENERIC = 38,
    JB2_SEGMENT_LOSSLESS_GENERIC = 39,
    JB2_SEGMENT_INTERMEDIATE_REFINEMENT = 40,
    JB2_SEGMENT_IMMEDIATE_REFINEMENT = 42,
    JB2_SEGMENT_LOSSLESS_REFINEMENT = 43,
    JB2_SEGMENT_PAGE_INFORMATION = 48,
    JB2_SEGMENT_END_OF_PAGE = 49,
    JB2_SEGMENT_END_OF_STRIPE = 50,
    JB2_SEGMENT_END_OF_FILE = 51,
    JB2_SEGMENT_PROFILES = 52,
    JB2_SEGMENT_TABLES = 53,
    JB2_SEGMENT_EXTENSION = 62
};

const char* JB2_Segment_Type_Name(std::uint8_t type); // "Unknown" for a type outside the list above
bool JB2_Segment_Type_Is_Known(std::uint8_t type);
bool JB2_Segment_Type_Is_Region(std::uint8_t type);
bool JB2_Segment_Type_Is_Generic(std::uint8_t type); // refinement regions count as generic ones
bool JB2_Segment_Type_Is_Halftone(std::uint8_t type);
bool JB2_Segment_Type_Is_Text(std::uint8_t type);

// The bytes of a segment's data: read from the document's source when asked for, or written by the module.
class JB2_Cache {
public:
    explicit JB2_Cache(JB2_Memory& memory) : m_bytes(memory) {}

    // From now on the data are `length` bytes of the source from `offset` on, and can't be written.
    void Attach(const JB2_Read_Data& source, std::uint64_t offset, std::uint32_t length);

    [[nodiscard]] std::uint32_t Length() const;
    // The number of bytes delivered, fewer at the end of the data.
    std::uint32_t Read(std::uint64_t offset, std::uint32_t count, void* buffer);
    // The data grow as needed; -17 when they come from a source.
    [[nodiscard]] std::int32_t Write(std::uint64_t offset, std::uint32_t count, const void* buffer);

private:
    JB2_Vector<std::uint8_t> m_bytes; // all data, or the first bytes of the source's
    const JB2_Read_Data* m_source = nullptr;
    std::uint64_t m_offset = 0;
    std::uint32_t m_length = 0;
};

// Owned by its JB2_File. The segments that it refers to belong to the same file, before it.
class JB2_Segment {
public:
    struct Referred {
        std::uint32_t number = 0;
        bool retain = false;
        JB2_Segment* segment = nullptr; // null when the file has none of that number
    };

    // An empty segment for Read; use JB2_File::New_Segment to make one with data of its own.
    explicit JB2_Segment(JB2_Host& host, std::uint32_t number = 0, std::uint8_t type = 255);
    ~JB2_Segment();
    JB2_Segment(const JB2_Segment&) = delete;
    JB2_Segment& operator=(const JB2_Segment&) = delete;

    [[nodiscard]] JB2_Host& Host() const { return m_host; }
    [[nodiscard]] std::uint32_t Number() const { return m_number; }
    [[nodiscard]] std::uint8_t Type() const { return m_type; }
    [[nodiscard]] std::uint32_t Page_Association() const { return m_page; }
    void Set_Page_Association(std::uint32_t page);
    [[nodiscard]] const JB2_Vector<Referred>& Referred_Segments() const { return m_referred; }

    // Appends a segment to the ones referred to and sets its retain flag. -500 unless it is numbered lower.
    [[nodiscard]] std::int32_t Add_Referred(JB2_Segment& segment);
    // Gives the segment another number and takes over the present numbers of the segments it refers to.
    void Renumber(std::uint32_t number);

    // Offsets count from the start of the segment's data; values are big-endian. -13 when the data end early,
    // -12 or -17 when they can't be stored.
    [[nodiscard]] std::int32_t Get_Data(std::uint64_t offset, std::uint32_t count, void* buffer);
    [[nodiscard]] std::int32_t Put_Data(std::uint64_t offset, std::uint32_t count, const void* buffer);
    template <std::unsigned_integral T>
    [[nodiscard]] std::int32_t Get(std::uint64_t offset, T& value) {
        std::uint8_t bytes[sizeof(T)];
        const std::int32_t result = Get_Data(offset, sizeof(T), bytes);
        value = result == JB2_SUCCESS ? common::LoadBigEndian<T>(bytes) : T{0};
        return result;
    }
    template <std::unsigned_integral T>
    [[nodiscard]] std::int32_t Put(std::uint64_t offset, T value) {
        std::uint8_t bytes[sizeof(T)];
        common::StoreBigEndian<T>(bytes, value);
        return Put_Data(offset, sizeof(T), bytes);
    }
    [[nodiscard]] std::uint32_t Data_Length() const;
    // All data from `offset` on; -13 when they end before the segment's length.
    [[nodiscard]] std::int32_t Get_Rest(std::uint64_t offset, JB2_Vector<std::uint8_t>& data);

    // Null for segments of other types.
    [[nodiscard]] JB2_Symbol_Dictionary* Symbol_Dictionary() const { return m_symbolDictionary.get(); }
    [[nodiscard]] JB2_Pattern_Dict* Pattern_Dict() const { return m_patternDict.get(); }

    // Reads the header at `position` and moves `position` past it.
    [[nodiscard]] std::int32_t Read_Header(const JB2_Read_Data& source, std::uint64_t& position);
    // Finds the referred-to segments among those of the file; missing ones only warn.
    void Resolve_Referred(const JB2_File& file);
    [[nodiscard]] std::uint32_t Header_Length() const;
    [[nodiscard]] std::int32_t Write_Header(const JB2_Write_Data& target, std::uint64_t position) const;
    [[nodiscard]] std::int32_t Write_Data(const JB2_Write_Data& target, std::uint64_t position);

    // The length given by the header (0xFFFFFFFF: not given) and where the data lie, for the file's reader.
    [[nodiscard]] std::uint32_t Location_Length() const { return m_locationLength; }
    void Set_Location(std::uint64_t offset, std::uint32_t length);
    [[nodiscard]] std::int32_t Attach_Source(const JB2_Read_Data& source);

    // The row count behind the end marker of a generic region whose length was not given.
    std::optional<std::uint32_t> rowCount;

private:
    void Make_Type_Object();

    JB2_Host& m_host;
    std::uint32_t m_number;
    std::uint8_t m_type;
    std::uint32_t m_page = 0;
    bool m_longPageAssociation = false;
    bool m_deferredNonRetain = false;
    bool m_retain = false;
    JB2_Vector<Referred> m_referred;
    std::uint64_t m_locationOffset = 0;
    std::uint32_t m_locationLength = 0;
    JB2_Cache m_data;
    JB2_Ptr<JB2_Symbol_Dictionary> m_symbolDictionary;
    JB2_Ptr<JB2_Pattern_Dict> m_patternDict;
};

} // namespace jbig2
