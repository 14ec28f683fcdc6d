/*
 * Composes one page of a document from its region segments and answers queries about it.
 * Decode_Page reads the page information, checks the request, has the regions drawn in file order
 * into m_page and passes the wanted rows to the callback. The bitmap is kept, so later requests
 * for the same page go straight to the output. Page indices count from 0 here but page numbers in
 * segments from 1, hence the + 1 where they meet.
 */
#include "codecs/jbig2/page.h"

#include <algorithm>

#include "codecs/jbig2/genericregion.h"
#include "codecs/jbig2/halftoneregion.h"
#include "codecs/jbig2/symboldictionary.h"
#include "codecs/jbig2/textdecoder.h"

namespace jbig2 {

// A height of UINT32_MAX means that it isn't known in advance. It then comes from the page's
// end-of-stripe segments: last rows 99 and 199 give a height of 200.
std::int32_t JB2_File_Get_Page_Info(const JB2_File& file, std::uint32_t pageIndex, JB2_Page_Info& info) {
    if (pageIndex >= file.Page_Count()) return JB2_ERROR_INTERNAL;
    JB2_Segment* segment = file.Find_Type(JB2_SEGMENT_PAGE_INFORMATION, pageIndex + 1);
    if (segment == nullptr) return JB2_ERROR_INTERNAL;
    if (const std::int32_t result = info.Read(*segment); result != JB2_SUCCESS) return result;
    if (info.height != UINT32_MAX) return JB2_SUCCESS;

    std::uint32_t lastRow = 0;
    for (const auto& stripe : file.Segments()) {
        if (stripe->Type() != JB2_SEGMENT_END_OF_STRIPE || stripe->Page_Association() != pageIndex + 1)
            continue;
        std::uint32_t row = 0;
        // UINT32_MAX is refused because the + 1 below would wrap to 0. One bad stripe discards
        // what the others gave, and the height becomes 1, as for a page without stripes.
        if (stripe->Get(0, row) != JB2_SUCCESS || row == UINT32_MAX) {
            lastRow = 0;
            break;
        }
        lastRow = std::max(lastRow, row);
    }
    info.height = lastRow + 1;
    info.fromStripes = true;
    return JB2_SUCCESS;
}

// A failure ends the caller's work, whereas success with `supported` false lets Render_Segment
// leave out the region and carry on.
std::int32_t JB2_Region_Is_Supported(JB2_Segment& segment, bool& supported) {
    JB2_Message& message = segment.Host().message;
    supported = false;
    if (!JB2_Segment_Type_Is_Region(segment.Type())) return JB2_SUCCESS;
    JB2_Region_Info region;
    if (const std::int32_t result = region.Read(segment); result != JB2_SUCCESS) {
        return message.Fail(result, "Error getting region segment flags!");
    }
    // Render_Segment casts these three bits to JB2_Operator, so a number past the last operator
    // has to stop here.
    if ((region.flags & 7) > static_cast<unsigned>(JB2_Operator::Replace)) {
        return message.Fail(JB2_ERROR_INVALID_DATA, "Invalid region segment flags!");
    }

    switch (segment.Type()) {
    case JB2_SEGMENT_IMMEDIATE_HALFTONE:
    case JB2_SEGMENT_LOSSLESS_HALFTONE:
        supported = true;
        return JB2_SUCCESS;
    case JB2_SEGMENT_IMMEDIATE_GENERIC:
    case JB2_SEGMENT_LOSSLESS_GENERIC: {
        // Later editions of the standard have a template of twelve adaptive pixels, flag 0x10, for template 0
        // of arithmetic coding. Read as the ordinary one, it would give noise.
        std::uint8_t flags = 0;
        if (const std::int32_t result = segment.Get(JB2_Region_Info::length, flags); result != JB2_SUCCESS) {
            return message.Fail(result, "Error getting generic region segment flags!");
        }
        // The mask joins the MMR bit, the two template bits and the flag: 0x10 is refused, while
        // 0x11 (MMR) and 0x12 (template 1) pass.
        supported = (flags & 0x17) != 0x10;
        if (!supported) message.Warn("Unsupported generic region segment!");
        return JB2_SUCCESS;
    }
    case JB2_SEGMENT_INTERMEDIATE_HALFTONE:
        message.Warn("Unsupported halftone region segment!");
        return JB2_SUCCESS;
    case JB2_SEGMENT_INTERMEDIATE_TEXT:
        message.Warn("Unsupported text region segment!");
        return JB2_SUCCESS;
    case JB2_SEGMENT_IMMEDIATE_TEXT:
    case JB2_SEGMENT_LOSSLESS_TEXT:
        break;
    default:
        message.Warn("Unsupported generic region segment!");
        return JB2_SUCCESS;
    }

    // One unsupported dictionary rules out the text region. The result of Fail is dropped, so that
    // the page goes on without the region.
    for (const JB2_Segment::Referred& referred : segment.Referred_Segments()) {
        const JB2_Symbol_Dictionary* dictionary =
            referred.segment != nullptr ? referred.segment->Symbol_Dictionary() : nullptr;
        const char* unsupported = dictionary != nullptr ? dictionary->Unsupported_Feature() : nullptr;
        if (unsupported == nullptr) continue;
        message.Warn("%s", unsupported);
        message.Fail(JB2_ERROR_UNSUPPORTED, "Symbol dictionary used by text regions not yet supported!");
        return JB2_SUCCESS;
    }
    supported = true;
    return JB2_SUCCESS;
}

std::int32_t JB2_Decompress_Properties::Set_Page(std::uint32_t index) {
    if (index >= m_file.Page_Count()) return JB2_ERROR_PAGE_INDEX;
    if (index == m_pageIndex) return JB2_SUCCESS;
    m_pageIndex = index;
    m_decoded = false;
    m_page = JB2_Bitmap(m_file.Host().memory);
    return JB2_SUCCESS;
}

// To be called after the insertion, since Page_Count must include the new page. With page 2
// current, an insertion at 1 or 2 makes it 3; m_page stays valid, being the same page under a new
// index.
std::int32_t JB2_Decompress_Properties::Page_Inserted(std::uint32_t index) {
    if (index >= m_file.Page_Count()) return JB2_ERROR_PAGE_INDEX;
    // The first page of a document that had none becomes the current one.
    if (index <= m_pageIndex && m_file.Page_Count() > 1) ++m_pageIndex;
    return JB2_SUCCESS;
}

// Each failure leaves `value` at 0. The page test comes before the key, so a file without pages
// fails even for the page count.
std::int32_t JB2_Decompress_Properties::Get_Property(std::uint32_t key, std::uint32_t& value) const {
    value = 0;
    if (m_pageIndex >= m_file.Page_Count()) return JB2_ERROR_INTERNAL;
    switch (key) {
    case JB2_PROP_PAGE_COUNT:
        value = m_file.Page_Count();
        return JB2_SUCCESS;
    case JB2_PROP_DECODABLE:
        return Get_Decodable(value);
    case JB2_PROP_WORK: {
        constexpr std::uint64_t perSegment = 128; // pixels are drawn while a header is read
        // The result is in units of 1024 and counts the segments of the whole file: 1,000,000
        // spent and ten segments make 1,001,280, which gives 977. The cap keeps a large sum from
        // wrapping.
        const std::uint64_t work = m_work.Spent() + perSegment * m_file.Segments().size();
        value = static_cast<std::uint32_t>(std::min<std::uint64_t>(work >> 10, UINT32_MAX));
        return JB2_SUCCESS;
    }
    case JB2_PROP_TEXT_REGION_OPTION:
        return JB2_SUCCESS;
    case JB2_PROP_WIDTH:
    case JB2_PROP_HEIGHT:
    case JB2_PROP_X_RESOLUTION:
    case JB2_PROP_Y_RESOLUTION:
        break;
    default:
        return JB2_ERROR_INVALID_KEY;
    }
    JB2_Page_Info info;
    if (const std::int32_t result = JB2_File_Get_Page_Info(m_file, m_pageIndex, info);
        result != JB2_SUCCESS) {
        return result;
    }
    value = key == JB2_PROP_WIDTH          ? info.width
            : key == JB2_PROP_HEIGHT       ? info.height
            : key == JB2_PROP_X_RESOLUTION ? info.xResolution
                                           : info.yResolution;
    return JB2_SUCCESS;
}

// `value` comes in as 0, so each early success means no. The walk covers the segments of all
// pages, so an unsupported region on another page counts too.
std::int32_t JB2_Decompress_Properties::Get_Decodable(std::uint32_t& value) const {
    if (m_file.Is_Cut()) return JB2_SUCCESS;
    JB2_Page_Info page;
    const std::int32_t found = JB2_File_Get_Page_Info(m_file, m_pageIndex, page);
    for (const auto& segment : m_file.Segments()) {
        // Unknown segments with page association 0, which belong to no single page, don't count.
        if (!JB2_Segment_Type_Is_Known(segment->Type()) && segment->Page_Association() != 0)
            return JB2_SUCCESS;
        if (!JB2_Segment_Type_Is_Region(segment->Type())) continue;
        bool supported = false;
        if (const std::int32_t result = JB2_Region_Is_Supported(*segment, supported); result != JB2_SUCCESS) {
            return result;
        }
        if (!supported) return JB2_SUCCESS;
        // The end of the last stripe is missing, and with it the height of the page.
        if (found != JB2_SUCCESS || !page.fromStripes || segment->Page_Association() != m_pageIndex + 1)
            continue;
        JB2_Region_Info region;
        if (const std::int32_t result = region.Read(*segment); result != JB2_SUCCESS) return result;
        // If the stripes give a height of 200, a region of 100 rows from row 150 ends at 250, so
        // the answer is no. The 64-bit sum can't wrap.
        if (std::uint64_t{region.y} + region.height > page.height) return JB2_SUCCESS;
    }
    value = 1;
    return JB2_SUCCESS;
}

std::int32_t JB2_Decompress_Properties::Decode_Page(JB2_Scale scale, JB2_Region region,
                                                    JB2_Line_Callback line, void* context) {
    JB2_Page_Info info;
    if (const std::int32_t result = JB2_File_Get_Page_Info(m_file, m_pageIndex, info);
        result != JB2_SUCCESS) {
        return result;
    }
    // Checked before any drawing, so a bad request costs no decoding; `region` is a copy that the
    // check may fill in. m_decoded is set after full success, so a failed page is drawn from the
    // start next time.
    if (const std::int32_t result = Check_Output(info, scale, region); result != JB2_SUCCESS) return result;
    if (!m_decoded) {
        if (const std::int32_t result = Render_Page(info); result != JB2_SUCCESS) return result;
        m_decoded = true;
    }
    return Emit_Page(region, line, context);
}

std::int32_t JB2_Decompress_Properties::Check_Output(const JB2_Page_Info& info, JB2_Scale scale,
                                                     JB2_Region& region) const {
    JB2_Message& message = m_file.Host().message;
    if (scale.down == 0)
        return message.Fail(JB2_ERROR_UNSUPPORTED, "Scaling down factor may not be set to 0!");
    if (scale.up == 0) return message.Fail(JB2_ERROR_UNSUPPORTED, "Scaling up factor may not be set to 0!");
    if (scale.up != scale.down) {
        return message.Fail(JB2_ERROR_UNSUPPORTED,
                            "Scaling is not currently supported during decompression!");
    }
    // Four zeros ask for the whole page. Otherwise right and bottom are exclusive and must lie
    // within the page, since Emit_Page reads its rows without another check.
    if (region.left == 0 && region.right == 0 && region.top == 0 && region.bottom == 0) {
        region.right = info.width;
        region.bottom = info.height;
    } else if (region.left >= region.right || region.top >= region.bottom || region.right > info.width ||
               region.bottom > info.height) {
        return message.Fail(JB2_ERROR_UNSUPPORTED, "Invalid decompress region!");
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_Decompress_Properties::Render_Page(const JB2_Page_Info& info) {
    JB2_Host& host = m_file.Host();
    if (info.width == 0 || info.height == 0) return JB2_ERROR_INTERNAL;
    const std::int32_t allocated = JB2_Try_Alloc(host, "Unable to allocate decompression buffer!",
                                                 [&] { m_page.Reset(info.width, info.height); });
    if (allocated != JB2_SUCCESS) return allocated;
    // Has to precede the first region, since operators such as AND and XOR combine with what is
    // there.
    if (info.Default_Pixel()) m_page.Blacken();

    m_work = JB2_Work_Limit(std::uint64_t{info.width} * info.height);
    // File order matters, because each region is combined with what the earlier ones left.
    // Segments of page 0 are passed over here; regions reach them by reference.
    for (const auto& segment : m_file.Segments()) {
        if (segment->Page_Association() != m_pageIndex + 1) continue;
        if (segment->Type() == JB2_SEGMENT_END_OF_PAGE) break;
        if (const std::int32_t result = Render_Segment(*segment, info, m_work); result != JB2_SUCCESS)
            return result;
    }
    return JB2_SUCCESS;
}

std::int32_t JB2_Decompress_Properties::Render_Segment(JB2_Segment& segment, const JB2_Page_Info& info,
                                                       JB2_Work_Limit& work) {
    JB2_Host& host = m_file.Host();
    if (!JB2_Segment_Type_Is_Known(segment.Type())) {
        host.message.Warn("Ignoring unknown segment type (%ld)!", long{segment.Type()});
        return JB2_SUCCESS;
    }
    if (segment.Type() == JB2_SEGMENT_END_OF_FILE) {
        host.message.Warn("End of file segment found before end of page for page %ld!",
                          JB2_Long(m_pageIndex));
        return JB2_SUCCESS;
    }
    if (!JB2_Segment_Type_Is_Region(segment.Type())) return JB2_SUCCESS;
    bool supported = false;
    if (const std::int32_t result = JB2_Region_Is_Supported(segment, supported); result != JB2_SUCCESS)
        return result;
    if (!supported) return JB2_SUCCESS;

    JB2_Region_Info region;
    if (const std::int32_t result = region.Read(segment); result != JB2_SUCCESS) return result;
    // Regions have operators of their own only where the page says so.
    const bool overridden = info.flags & 0x40;
    // The page holds its operator in bits 3 and 4: flags 0x10 give 2 whatever the region says,
    // while 0x50 leaves the choice to the region, whose bits JB2_Region_Is_Supported has checked.
    const auto op = static_cast<JB2_Operator>(overridden ? region.flags & 7 : info.flags >> 3 & 3);

    if (JB2_Segment_Type_Is_Generic(segment.Type()))
        return JB2_Generic_Render_Region(segment, op, work, m_page);

    JB2_Bitmap bitmap(host.memory);
    std::int32_t result = JB2_SUCCESS;
    if (JB2_Segment_Type_Is_Halftone(segment.Type())) {
        result = JB2_Halftone_Decode(segment, work, bitmap);
    } else {
        JB2_Text_Region_Header header;
        if (result = header.Read(segment); result != JB2_SUCCESS) {
            return host.message.Fail(result, "Unable to get text region flags for decoder object!");
        }
        // Comes before the size checks, so a text region without instances passes even with a
        // width or height of 0.
        if (header.instances == 0) return JB2_SUCCESS;
        if (region.width == 0) {
            return host.message.Fail(JB2_ERROR_INVALID_DATA,
                                     "Invalid text region width of 0 for decoder object!");
        }
        if (region.height == 0) {
            return host.message.Fail(JB2_ERROR_INVALID_DATA,
                                     "Invalid text region height of 0 for decoder object!");
        }
        // Spent before Reset, so that a huge size in the header is refused before memory is taken
        // for it.
        if (!work.Spend(region.width, region.height)) {
            return host.message.Fail(JB2_ERROR_INVALID_DATA,
                                     "Unable to allocate text region decoder bitmap buffer object!");
        }
        bitmap.Reset(region.width, region.height);
        if (header.defaultPixel) bitmap.Blacken();
        result = JB2_Decode_Text_Region(segment, header, work, bitmap);
    }
    // Halftone and text regions are built in a bitmap of their own, so one that fails leaves no
    // half-drawn pixels in the page.
    if (result == JB2_SUCCESS) JB2_Bitmap_Combine(m_page, bitmap, region.x, region.y, op);
    return result;
}

std::int32_t JB2_Decompress_Properties::Emit_Page(const JB2_Region& region, JB2_Line_Callback line,
                                                  void* context) {
    JB2_Host& host = m_file.Host();
    const std::uint32_t width = region.right - region.left;
    // A region of full width has left 0, as right can't exceed the page, so rows can be passed on
    // without a copy.
    const bool wholeRows = width == m_page.Width();
    JB2_Bitmap part(host.memory, wholeRows ? 0 : width, 1);
    for (std::uint32_t row = region.top; row < region.bottom; ++row) {
        const std::uint8_t* pixels = m_page.Row(row);
        if (!wholeRows) {
            // For columns 10 to 50, page pixel 10 lands on pixel 0. The same one-row bitmap serves
            // all rows, so the callback has to use the pixels before it returns.
            JB2_Line_Combine(part.Row(0), pixels, width, -std::int64_t{region.left}, JB2_Operator::Replace);
            pixels = part.Row(0);
        }
        const std::int32_t result = line(pixels, row - region.top, width, 1, context);
        if (result != JB2_SUCCESS) {
            return host.message.Fail(result, "Error code %ld returned by output callback function!",
                                     long{result});
        }
    }
    return JB2_SUCCESS;
}

} // namespace jbig2
