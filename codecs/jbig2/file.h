// A JBIG2 document in memory: its segments in the order of the data (T.88 Annex D).
#pragma once

#include <cstdint>
#include <functional>
#include <unordered_map>
#include <utility>

#include "codecs/jbig2/segment.h"

namespace jbig2 {

inline constexpr std::uint8_t JB2_File_ID[8] = {0x97, 0x4A, 0x42, 0x32, 0x0D, 0x0A, 0x1A, 0x0A};

enum class JB2_Organisation { Sequential = 0, RandomAccess = 1 };

class JB2_File {
public:
    explicit JB2_File(JB2_Host& host) : m_host(host), m_segments(host.memory), m_numbers(host.memory) {}

    // Reads the file header, if there is one, and all segment headers; `source` must outlive the file.
    [[nodiscard]] std::int32_t Open(const JB2_Read_Data& source);

    // Makes a segment, numbered by the count of segments so far, and appends it.
    JB2_Segment& New_Segment(std::uint8_t type, std::uint32_t pageAssociation);
    void Add_Segment(JB2_Ptr<JB2_Segment> segment);

    [[nodiscard]] JB2_Host& Host() const { return m_host; }
    [[nodiscard]] const JB2_Vector<JB2_Ptr<JB2_Segment>>& Segments() const { return m_segments; }
    [[nodiscard]] std::uint32_t Page_Count() const { return m_pageCount; }
    [[nodiscard]] JB2_Organisation Organisation() const { return m_organisation; }
    [[nodiscard]] bool Has_Globals() const;
    // The source ended within a segment.
    [[nodiscard]] bool Is_Cut() const { return m_cut; }

    // Both warn and return null when there is none.
    [[nodiscard]] JB2_Segment* Find_Number(std::uint32_t number) const;
    [[nodiscard]] JB2_Segment* Find_Type(std::uint8_t type, std::uint32_t pageAssociation) const;

    [[nodiscard]] std::int32_t Insert_Page(std::uint32_t index, const JB2_File& source,
                                           std::uint32_t sourceIndex);

private:
    std::int32_t Read_Header(const JB2_Read_Data& source, std::uint64_t& length);
    std::int32_t Read_Sequential(const JB2_Read_Data& source, std::uint64_t position);
    std::int32_t Read_Random_Access(const JB2_Read_Data& source, std::uint64_t position);
    std::int32_t Read_Segment(const JB2_Read_Data& source, std::uint64_t& position);
    void Drop_Last_Segment();
    std::int32_t Locate_Data(const JB2_Read_Data& source, JB2_Segment& segment, std::uint64_t& position);
    // Copies a page of `source`, with all that it refers to, into this empty file as its page 1.
    std::int32_t Copy_Page(const JB2_File& source, std::uint32_t sourceIndex);

    JB2_Host& m_host;
    JB2_Organisation m_organisation = JB2_Organisation::Sequential;
    std::uint32_t m_pageCount = 0;
    bool m_cut = false;
    JB2_Vector<JB2_Ptr<JB2_Segment>> m_segments;
    // The first segment of each number.
    std::unordered_map<std::uint32_t, JB2_Segment*, std::hash<std::uint32_t>, std::equal_to<>,
                       JB2_Allocator<std::pair<const std::uint32_t, JB2_Segment*>>>
        m_numbers;
};

} // namespace jbig2
