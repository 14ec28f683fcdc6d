/*
 * Handles immediate generic regions in two stages. While a file is read, JB2_Generic_Find_Length
 * settles a length that the header leaves open, by searching for the end marker of the coding, and
 * notes the row count in the segment. On rendering, JB2_Generic_Render_Region uses that note to
 * cut the row count off the data, then decodes line by line and combines the visible part of each
 * line with the page.
 */
#include "codecs/jbig2/genericregion.h"

#include <algorithm>
#include <optional>

#include "codecs/jbig2/contextdecoder.h"
#include "codecs/jbig2/mmrdecoder.h"
#include "codecs/jbig2/region.h"

namespace jbig2 {

namespace {

// The position behind the first occurrence of two bytes from `position` on.
std::optional<std::uint64_t> FindMarker(const JB2_Read_Data& source, std::uint64_t position,
                                        const std::uint8_t* marker) {
    std::uint8_t block[4096];
    // Lives across blocks, so a marker split between two reads is found too: with its bytes at
    // offsets 4095 and 4096 the result is offset 4097. The value -1 equals no byte.
    int previous = -1;
    while (const std::uint32_t count = source.Read(block, position, sizeof block)) {
        for (std::uint32_t i = 0; i < count; ++i) {
            if (previous == marker[0] && block[i] == marker[1]) return position + i + 1;
            previous = block[i];
        }
        position += count;
    }
    return std::nullopt;
}

} // namespace

std::int32_t JB2_Generic_Find_Length(JB2_Segment& segment, const JB2_Read_Data& source,
                                     std::uint64_t position, std::uint32_t& length) {
    JB2_Message& message = segment.Host().message;
    std::uint8_t header[18];
    if (source.Read(header, position, sizeof header) != sizeof header) {
        return message.Fail(JB2_ERROR_READ, " Invalid generic region - can't read height");
    }
    const std::uint32_t height = common::LoadBigEndian<std::uint32_t>(header + 4);
    const bool mmr = header[17] & 1;
    // The search starts behind the 17 bytes of region information, the flags and, without MMR, two
    // bytes for each adaptive pixel, because any of these could look like a marker. With four such
    // pixels that is `position` + 26.
    const std::uint64_t start = position + 18 + (mmr ? 0 : 2 * JB2_AT_Count(header[17] >> 1 & 3));
    constexpr std::uint8_t mmrEnd[2] = {0x00, 0x00}, mqEnd[2] = {0xFF, 0xAC};
    const auto end = FindMarker(source, start, mmr ? mmrEnd : mqEnd);
    if (!end) return message.Fail(JB2_ERROR_READ, " Can't find segment end marker");
    std::uint8_t count[4];
    if (source.Read(count, *end, sizeof count) != sizeof count) {
        return message.Fail(JB2_ERROR_READ, " Invalid generic region segment - can't read row count");
    }
    const std::uint32_t rows = common::LoadBigEndian<std::uint32_t>(count);
    if (rows < height) {
        return message.Fail(JB2_ERROR_UNSUPPORTED,
                            " Decoding of incomplete generic regions is currently not supported");
    }
    if (rows > height) {
        return message.Fail(JB2_ERROR_INVALID_DATA, " Invalid row count for generic region segment");
    }
    // Counts from the start of the region information to the end of the row count. With 0xFF 0xAC
    // at offsets 100 and 101, `*end` is at 102 and the length is 106.
    length = static_cast<std::uint32_t>(*end + sizeof count - position);
    segment.rowCount = rows;
    return JB2_SUCCESS;
}

std::int32_t JB2_Generic_Render_Region(JB2_Segment& segment, JB2_Operator op, JB2_Work_Limit& work,
                                       JB2_Bitmap& page) {
    JB2_Host& host = segment.Host();
    JB2_Generic_Header header;
    if (const std::int32_t result = header.Read(segment); result != JB2_SUCCESS) {
        return host.message.Fail(result, "Error getting generic region segment flags!");
    }
    if (segment.Data_Length() <= header.Length()) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA, "Invalid segment data length!");
    }
    JB2_Vector<std::uint8_t> data(host.memory);
    if (const std::int32_t result = segment.Get_Rest(header.Length(), data); result != JB2_SUCCESS) {
        return host.message.Fail(result, "Unable to read generic region segment data!");
    }
    work.Earn(data.size());
    // A length that was searched for covers the row count, which is no code.
    if (segment.rowCount && data.size() >= 4) data.resize(data.size() - 4);

    const JB2_Region_Info& region = header.region;
    // A region that lies wholly off the page is no error. The test also keeps the subtractions
    // below from wrapping around.
    if (region.x >= page.Width() || region.y >= page.Height() || region.width == 0) return JB2_SUCCESS;
    const std::uint32_t width = std::min(region.width, page.Width() - region.x);
    const std::uint32_t height = std::min(region.height, page.Height() - region.y);
    // Each line must be decoded in its full coded width, even where the page shows less of it, but
    // the rows below the page can be left out. A region 50 wide at x = 90 of a page 100 wide
    // decodes 50 pixels a line and draws 10.
    if (!work.Spend(region.width, height)) {
        return host.message.Fail(JB2_ERROR_INVALID_DATA, "Invalid generic region size!");
    }
    const auto draw = [&](std::uint32_t y, const std::uint8_t* line) {
        JB2_Line_Combine(page.Row(region.y + y), line, width, region.x, op);
    };

    if (header.mmr) {
        // One line is enough here, as each is drawn before the next is decoded.
        JB2_Bitmap line(host.memory, region.width, 1);
        JB2_MMR_Decoder decoder(host.memory, region.width, data.data(), data.size());
        for (std::uint32_t y = 0; y < height; ++y) {
            if (const std::int32_t result = decoder.Decode_Line(line.Row(0)); result != JB2_SUCCESS)
                return result;
            draw(y, line.Row(0));
        }
        return JB2_SUCCESS;
    }
    if (data.size() < 2 || data[data.size() - 2] != 0xFF || data.back() != 0xAC) {
        host.message.Send(JB2_SEVERITY_WARNING, "MQ stream should end with 0xff 0xac!");
        host.message.Warn("Attempting to decode anyway!");
    }
    JB2_MQ_Contexts contexts(host.memory);
    JB2_MQ_Decoder mq(data.data(), data.size());
    // Holds only as many rows as the contexts reach back to, not the region; so each line has to
    // be drawn before the next call.
    JB2_Bitmap rows(host.memory, region.width, JB2_MQ_Context_Decoder::Rows_Needed(header.at));
    const JB2_Generic_Coding coding{.genericTemplate = header.genericTemplate,
                                    .at = header.at,
                                    .typicalPrediction = header.typicalPrediction};
    JB2_MQ_Context_Decoder decoder(mq, contexts, coding, rows);
    for (std::uint32_t y = 0; y < height; ++y) draw(y, decoder.Decode_Line());
    return JB2_SUCCESS;
}

} // namespace jbig2
