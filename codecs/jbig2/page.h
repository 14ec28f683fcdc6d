// The current page of a document: its properties, and its composition from the regions (T.88 8.2).
#pragma once

#include <cstdint>

#include "codecs/jbig2/bitmap.h"
#include "codecs/jbig2/file.h"
#include "codecs/jbig2/region.h"
#include "codecs/jbig2/worklimit.h"

namespace jbig2 {

// Reads the page information of a page; the height of a striped page of unknown height comes from its
// stripes.
[[nodiscard]] std::int32_t JB2_File_Get_Page_Info(const JB2_File& file, std::uint32_t pageIndex,
                                                  JB2_Page_Info& info);

// Whether the decoder can draw a region segment. Warns when it can't; fails for flags that can't be read.
[[nodiscard]] std::int32_t JB2_Region_Is_Supported(JB2_Segment& segment, bool& supported);

// A page is composed once, on the first request for its rows, and kept until another page is chosen.
class JB2_Decompress_Properties {
public:
    explicit JB2_Decompress_Properties(const JB2_File& file) : m_file(file), m_page(file.Host().memory) {}

    [[nodiscard]] std::int32_t Set_Page(std::uint32_t index);
    [[nodiscard]] std::int32_t Get_Property(std::uint32_t key, std::uint32_t& value) const;
    [[nodiscard]] std::int32_t Decode_Page(JB2_Scale scale, JB2_Region region, JB2_Line_Callback line,
                                           void* context);
    // A page was inserted into the file at `index`: the current page moves behind it.
    [[nodiscard]] std::int32_t Page_Inserted(std::uint32_t index);

private:
    std::int32_t Get_Decodable(std::uint32_t& value) const;
    std::int32_t Check_Output(const JB2_Page_Info& info, JB2_Scale scale, JB2_Region& region) const;
    std::int32_t Render_Page(const JB2_Page_Info& info);
    std::int32_t Render_Segment(JB2_Segment& segment, const JB2_Page_Info& info, JB2_Work_Limit& work);
    std::int32_t Emit_Page(const JB2_Region& region, JB2_Line_Callback line, void* context);

    const JB2_File& m_file;
    std::uint32_t m_pageIndex = 0;
    JB2_Bitmap m_page;
    JB2_Work_Limit m_work{0}; // outlasts a failure: what was done until then counts too
    bool m_decoded = false;
};

} // namespace jbig2
