/*
 * Decodes a halftone region into a bitmap of its own. The segment gives a grid of gray values, and
 * each value selects a pattern from the dictionary that the segment refers to. The values come as
 * bit planes, which DecodePlanes reads from the highest to the lowest; then the patterns are
 * combined with the bitmap cell by cell. The pattern dictionary must be decoded before its sizes
 * and highest gray value are used, and the work is charged before the bitmaps are made.
 */
#include "codecs/jbig2/halftoneregion.h"

#include <algorithm>
#include <bit>

#include "codecs/jbig2/contextdecoder.h"
#include "codecs/jbig2/mmrdecoder.h"
#include "codecs/jbig2/patterndictionary.h"
#include "codecs/jbig2/region.h"

namespace jbig2 {

namespace {

struct Halftone {
    // Region information of 17 bytes, 1 of flags, four grid fields of 4 bytes and two vector
    // fields of 2; the coded data start behind them.
    static constexpr std::uint32_t headerLength = 38;

    JB2_Region_Info region;
    std::uint8_t flags = 0;
    std::uint32_t gridWidth = 0, gridHeight = 0;
    std::int64_t gridX = 0, gridY = 0; // in 1/256 pixel
    std::int64_t vectorX = 0, vectorY = 0;

    [[nodiscard]] bool Mmr() const { return flags & 1; }
    [[nodiscard]] unsigned Template() const { return flags >> 1 & 3; }
    // Skipping belongs to arithmetic coding, so the flag has no effect with MMR.
    [[nodiscard]] bool Skip() const { return (flags & 8) && !Mmr(); }
    [[nodiscard]] JB2_Operator Operator() const { return static_cast<JB2_Operator>(flags >> 4 & 7); }
    [[nodiscard]] bool Default_Pixel() const { return flags & 0x80; }

    std::int32_t Read(JB2_Segment& segment) {
        std::int32_t result = region.Read(segment);
        std::uint32_t x = 0, y = 0;
        std::uint16_t vx = 0, vy = 0;
        // After the first failure the later fields aren't read, and that failure is what Read
        // returns.
        const auto read = [&](std::uint64_t offset, auto& field) {
            if (result == JB2_SUCCESS) result = segment.Get(offset, field);
        };
        read(17, flags);
        read(18, gridWidth);
        read(22, gridHeight);
        read(26, x);
        read(30, y);
        read(34, vx);
        read(36, vy);
        // The grid's origin is signed and may lie left of or above the region, so the 32 bits are
        // reinterpreted before they are widened.
        gridX = static_cast<std::int32_t>(x);
        gridY = static_cast<std::int32_t>(y);
        vectorX = vx;
        vectorY = vy;
        return result;
    }

    // The top left pixel of the pattern in a grid cell.
    struct Place {
        std::int64_t x, y;
    };
    // In 64 bits the products of a 32-bit index and a 16-bit vector can't overflow. The shift
    // rounds down for negative values too: -1 becomes pixel -1, not 0. With the origin at 0,
    // vectorX 1024 and vectorY 0, row 2 and column 3 give x = 3072 >> 8 = 12 and y = 2048 >> 8 =
    // 8.
    [[nodiscard]] Place Cell(std::int64_t row, std::int64_t column) const {
        return {(gridX + row * vectorY + column * vectorX) >> 8,
                (gridY + row * vectorX - column * vectorY) >> 8};
    }
};

// Decodes the bits of the gray values, the highest plane first, and undoes their Gray coding (T.88 Annex
// C.5).
std::int32_t DecodePlanes(JB2_Host& host, const Halftone& halftone, const JB2_Bitmap* skip,
                          const JB2_Vector<std::uint8_t>& data, JB2_Vector<JB2_Bitmap>& planes) {
    // The contexts and the decoders serve all planes in turn, as the planes form one run of coded
    // data; a fresh state for each plane would lose the place.
    JB2_MQ_Contexts contexts(host.memory);
    JB2_MQ_Decoder mq(data.data(), data.size());
    JB2_MMR_Decoder mmr(host.memory, halftone.gridWidth, data.data(), data.size());
    JB2_Generic_Coding coding{.genericTemplate = halftone.Template(), .skip = skip};
    // The segment header has no fields for adaptive pixels, so the nominal ones apply.
    coding.at = JB2_Nominal_AT(coding.genericTemplate);
    for (std::size_t j = planes.size(); j-- > 0;) {
        JB2_Bitmap& plane = planes[j];
        plane.Reset(halftone.gridWidth, halftone.gridHeight);
        if (halftone.Mmr()) {
            for (std::uint32_t y = 0; y < plane.Height(); ++y) {
                if (const std::int32_t result = mmr.Decode_Line(plane.Row(y)); result != JB2_SUCCESS)
                    return result;
            }
            mmr.Next_Bitmap();
        } else {
            JB2_Decode_Generic(mq, contexts, coding, plane);
        }
        // Plane j + 1 has already been undone at this point, so one Xor is enough. Coded bits 1,
        // 1, 0 from the highest plane down become 1, 0, 0, which is gray value 4. The highest
        // plane is stored as it is.
        if (j + 1 < planes.size()) JB2_Bitmap_Combine(plane, planes[j + 1], 0, 0, JB2_Operator::Xor);
    }
    return JB2_SUCCESS;
}

} // namespace

std::int32_t JB2_Halftone_Decode(JB2_Segment& segment, JB2_Work_Limit& work, JB2_Bitmap& bitmap) {
    JB2_Host& host = segment.Host();
    const auto fail = [&](std::int32_t code, const char* text) {
        return host.message.Fail(code, "%s", text);
    };

    JB2_Pattern_Dict* patterns = nullptr;
    // The first referred segment with a pattern dictionary counts; others are passed over.
    for (const JB2_Segment::Referred& referred : segment.Referred_Segments()) {
        if (referred.segment == nullptr || referred.segment->Pattern_Dict() == nullptr) continue;
        patterns = referred.segment->Pattern_Dict();
        break;
    }
    if (patterns == nullptr) {
        return fail(JB2_ERROR_INVALID_DATA, "Unable to find pattern dictionary for halftone region!");
    }
    Halftone halftone;
    if (const std::int32_t result = halftone.Read(segment); result != JB2_SUCCESS) {
        return fail(result, "Unable to get halftone region flags for decoder object!");
    }
    const JB2_Region_Info& region = halftone.region;
    if (region.width == 0)
        return fail(JB2_ERROR_INVALID_DATA, "Invalid halftone region width of 0 for decoder object!");
    if (region.height == 0)
        return fail(JB2_ERROR_INVALID_DATA, "Invalid halftone region height of 0 for decoder object!");
    if (halftone.gridWidth == 0)
        return fail(JB2_ERROR_INVALID_DATA, "Invalid halftone gray width of 0 for decoder object!");
    if (halftone.gridHeight == 0)
        return fail(JB2_ERROR_INVALID_DATA, "Invalid halftone gray height of 0 for decoder object!");
    if (segment.Data_Length() <= Halftone::headerLength)
        return fail(JB2_ERROR_INVALID_DATA, "Invalid segment data length!");
    if (const std::int32_t result = patterns->Decode(work); result != JB2_SUCCESS) {
        return fail(result, "Failure getting pattern dictionary used by halftone region!");
    }
    JB2_Vector<std::uint8_t> data(host.memory);
    if (const std::int32_t result = segment.Get_Rest(Halftone::headerLength, data); result != JB2_SUCCESS) {
        return fail(result, "Unable to read halftone region segment data!");
    }
    work.Earn(data.size());

    const std::uint32_t gridWidth = halftone.gridWidth, gridHeight = halftone.gridHeight;
    // A highest gray value of 15 takes 4 planes, and 16 takes 5. With a single pattern the highest
    // value is 0: there are no planes, and each cell shows pattern 0.
    const unsigned planeCount = static_cast<unsigned>(std::bit_width(patterns->Gray_Max()));
    bool affordable = work.Spend(region.width, region.height);
    // Charges the grid once for each plane and some more for drawing, which grows with the pattern
    // height: 4 planes and patterns 8 high make 4 + 2 + 1 = 7 times. After the first refusal
    // nothing more is spent.
    for (unsigned i = 0; i < planeCount + patterns->Height() / 4 + 1; ++i) {
        affordable = affordable && work.Spend(gridWidth, gridHeight);
    }
    if (!affordable)
        return fail(JB2_ERROR_INVALID_DATA, "Unable to allocate halftone region decoder bitmap buffer!");

    bitmap.Reset(region.width, region.height);
    if (halftone.Default_Pixel()) bitmap.Blacken();

    const std::int64_t patternWidth = patterns->Width(), patternHeight = patterns->Height();
    JB2_Bitmap skip(host.memory);
    if (halftone.Skip()) {
        skip.Reset(gridWidth, gridHeight);
        for (std::uint32_t row = 0; row < gridHeight; ++row) {
            for (std::uint32_t column = 0; column < gridWidth; ++column) {
                const auto [x, y] = halftone.Cell(row, column);
                // Marks the cells whose pattern lies wholly outside the region. No pixel is coded
                // for them, so this test must agree exactly with the encoder's, or all later
                // pixels would be decoded wrongly.
                if (x + patternWidth <= 0 || x >= region.width || y + patternHeight <= 0 ||
                    y >= region.height) {
                    JB2_Line_Set_Bits(skip.Row(row), column, 1);
                }
            }
        }
    }
    // The planes start out empty; DecodePlanes gives them the size of the grid.
    JB2_Vector<JB2_Bitmap> planes(planeCount, JB2_Bitmap(host.memory), host.memory);
    if (const std::int32_t result =
            DecodePlanes(host, halftone, halftone.Skip() ? &skip : nullptr, data, planes);
        result != JB2_SUCCESS) {
        return fail(result, "Failure decoding gray image for halftone region!");
    }

    for (std::uint32_t row = 0; row < gridHeight; ++row) {
        for (std::uint32_t column = 0; column < gridWidth; ++column) {
            std::uint32_t gray = 0;
            // Puts the value together from the highest plane down, so bits 1, 0, 1 give 5.
            for (std::size_t j = planes.size(); j-- > 0;)
                gray = gray << 1 | JB2_Line_Pixel(planes[j].Row(row), column);
            // The planes can hold more values than there are patterns: a highest value of 5 takes
            // 3 planes, which can also yield 6 and 7.
            if (gray > patterns->Gray_Max())
                return fail(JB2_ERROR_INTERNAL, "Failure rendering halftone region!");
            const auto [x, y] = halftone.Cell(row, column);
            const std::int64_t left = std::max<std::int64_t>(x, 0);
            const std::int64_t right = std::min<std::int64_t>(x + patternWidth, region.width);
            // The pattern lies wholly to the left or right of the region, or the part left over is
            // empty.
            if (left >= right) continue;
            const std::int64_t bottom = std::min<std::int64_t>(y + patternHeight, region.height);
            // Only rows inside the region are drawn. With y = -3 and a pattern 8 high, its rows 3
            // to 7 land on rows 0 to 4, provided that the region is at least 5 high.
            for (std::int64_t at = std::max<std::int64_t>(y, 0); at < bottom; ++at) {
                JB2_Line_Combine(bitmap.Row(static_cast<std::uint32_t>(at)),
                                 patterns->Row(gray, static_cast<std::uint32_t>(at - y)),
                                 static_cast<std::uint32_t>(right - left), x, halftone.Operator());
            }
        }
    }
    return JB2_SUCCESS;
}

} // namespace jbig2
