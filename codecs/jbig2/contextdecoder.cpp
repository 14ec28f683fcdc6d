/*
 * Rebuilds bitmaps by forming a context from known pixels and letting the MQ decoder give the next
 * one. In generic coding, Decode_Line picks the template and Decode_Row either repeats the row
 * above, takes the quick path for nominal adaptive pixels, or goes to Decode_Free_Row. Refinement
 * also draws on the pixels of a moved reference. The decoder and the context states carry over
 * from row to row, so rows must be decoded in order, and a path that works on a copy of the
 * decoder has to store it back.
 */
#include "codecs/jbig2/contextdecoder.h"

#include <algorithm>
#include <cstring>

#include "codecs/jbig2/templates.h"

namespace jbig2 {

namespace {

// The context bit of each adaptive pixel.
constexpr unsigned kAdaptiveBits[4][4] = {{4, 10, 11, 15}, {3}, {2}, {4}};

struct PlainDecoder {
    // A copy of the decoder, not a reference: Decode_Row has to write it back after the row.
    JB2_MQ_Decoder mq;
    std::uint8_t* contexts;

    [[gnu::always_inline]] unsigned operator()(std::uint32_t context, std::uint32_t) {
        return mq.Decode(contexts[context]);
    }

    // Decodes up to `bytes` bytes of a row at once, as long as the rows above are white and the row is sure
    // to be.
    std::uint32_t Skip_White(std::uint8_t* row, const std::uint8_t* above, const std::uint8_t* top,
                             std::uint32_t bytes) {
        // The lowest bit is the likelier pixel value. If that is black, no white run can be
        // foretold.
        const std::uint8_t white = contexts[0];
        if (white & 1) return 0;
        // Whole bytes only: 29 sure decisions allow 3 bytes, and the other 5 are decoded one by
        // one.
        bytes = std::min(bytes, mq.Sure_Decisions(white) / 8);
        // Contexts look into the next byte, so that must be white as well.
        std::uint32_t count = 0;
        while (count < bytes && (above[count + 1] | top[count + 1]) == 0) ++count;
        std::memset(row, 0, count);
        // The decoder must move on by exactly the pixels written, or all later ones would be
        // wrong. The state in contexts[0] stays as it is.
        mq.Take_Sure_Decisions(white, 8 * count);
        return count;
    }
};

} // namespace

JB2_MQ_Context_Decoder::JB2_MQ_Context_Decoder(JB2_MQ_Decoder& mq, JB2_MQ_Contexts& contexts,
                                               const JB2_Generic_Coding& coding, JB2_Bitmap& rows)
    : m_mq(mq), m_contexts(contexts.Generic()), m_coding(coding), m_rows(rows),
      m_white(rows.Stride(), 0, rows.Memory()) {
    const JB2_Generic_AT nominal = JB2_Nominal_AT(coding.genericTemplate);
    // Compares just the adaptive pixels that the template has, four for template 0 and one for the
    // others; further entries don't matter.
    m_plain = coding.skip == nullptr &&
              std::equal(nominal.begin(), nominal.begin() + JB2_AT_Count(coding.genericTemplate),
                         coding.at.begin());
}

std::uint32_t JB2_MQ_Context_Decoder::Rows_Needed(const JB2_Generic_AT& at) {
    // The templates themselves reach two rows up, so the result is at least 3. An adaptive pixel
    // at y = -5 makes it 6.
    int highest = -2;
    for (const JB2_AT_Pixel& pixel : at) highest = std::min<int>(highest, pixel.y);
    return static_cast<std::uint32_t>(1 - highest);
}

// Rows above the bitmap are white. The others are found in turn: with 3 rows kept, row 7 lies in
// place 1, where row 4 was, so a caller may go back no further than the rows kept.
const std::uint8_t* JB2_MQ_Context_Decoder::Row(std::int64_t y) const {
    if (y < 0) return m_white.data();
    return m_rows.Row(static_cast<std::uint32_t>(y % m_rows.Height()));
}

const std::uint8_t* JB2_MQ_Context_Decoder::Decode_Line() {
    std::uint8_t* row = m_rows.Row(m_y % m_rows.Height());
    switch (m_coding.genericTemplate) {
    case 0:
        Decode_Row<0>(row);
        break;
    case 1:
        Decode_Row<1>(row);
        break;
    case 2:
        Decode_Row<2>(row);
        break;
    default:
        Decode_Row<3>(row);
        break;
    }
    ++m_y;
    return row;
}

template <unsigned Template>
void JB2_MQ_Context_Decoder::Decode_Row(std::uint8_t* row) {
    if (m_coding.typicalPrediction) {
        // The decoded bit says whether the mode changes, not what it is, so m_typical has to last
        // from row to row.
        m_typical ^= m_mq.Decode(m_contexts[JB2_Generic_Template<Template>::typicalContext]) != 0;
        if (m_typical) {
            // A typical row equals the one above and has no pixels coded. For the first row that
            // means white.
            std::memcpy(row, Row(std::int64_t{m_y} - 1), m_rows.RowBytes());
            return;
        }
    }
    if (!m_plain) return Decode_Free_Row<Template>(row);
    // Copied after the prediction bit was decoded, so that the copy starts behind it.
    PlainDecoder decoder{m_mq, m_contexts};
    JB2_Generic_Row<Template>(m_rows.Width(), row, Row(std::int64_t{m_y} - 1), Row(std::int64_t{m_y} - 2),
                              decoder);
    m_mq = decoder.mq;
}

// The slower path for moved adaptive pixels or a skip bitmap. It lets JB2_Generic_Row build the
// nominal context, then replaces the bits of the pixels that were moved.
template <unsigned Template>
void JB2_MQ_Context_Decoder::Decode_Free_Row(std::uint8_t* row) {
    struct Adaptive {
        const std::uint8_t* row;
        std::int64_t x;
        unsigned bit;
    } adaptive[4];
    const JB2_Generic_AT nominal = JB2_Nominal_AT(Template);
    unsigned count = 0;
    // Clears the context bits that are filled in by hand. If the second pixel of template 0 is
    // moved, bit 10 goes.
    std::uint32_t kept = ~std::uint32_t{0};
    for (unsigned i = 0; i < JB2_AT_Count(Template); ++i) {
        const JB2_AT_Pixel at = m_coding.at[i];
        if (at == nominal[i]) continue;
        // A pixel that isn't coded yet reads as white.
        const bool coded = at.y < 0 || (at.y == 0 && at.x < 0);
        adaptive[count++] = {coded ? Row(std::int64_t{m_y} + at.y) : m_white.data(), at.x,
                             kAdaptiveBits[Template][i]};
        kept &= ~(1u << kAdaptiveBits[Template][i]);
    }
    const std::uint32_t width = m_rows.Width();
    // Indexed by the true row number, not in turn, so the skip bitmap needs the full height even
    // if few rows are kept.
    const std::uint8_t* skip = m_coding.skip != nullptr ? m_coding.skip->Row(m_y) : nullptr;
    // The place may still hold an older row, and pixels are added below by OR.
    std::memset(row, 0, m_rows.RowBytes());
    JB2_Generic_Row<Template>(width, row, Row(std::int64_t{m_y} - 1), Row(std::int64_t{m_y} - 2),
                              [&](std::uint32_t context, std::uint32_t x) -> unsigned {
                                  // Takes no decision from the decoder, as none was coded for a
                                  // skipped pixel.
                                  if (skip != nullptr && JB2_Line_Pixel(skip, x)) return 0;
                                  context &= kept;
                                  for (unsigned i = 0; i < count; ++i) {
                                      const std::int64_t at = x + adaptive[i].x;
                                      // Beside the bitmap everything is white, so the bit stays 0.
                                      if (at < 0 || at >= width) continue;
                                      context |=
                                          JB2_Line_Pixel(adaptive[i].row, static_cast<std::uint32_t>(at))
                                          << adaptive[i].bit;
                                  }
                                  const unsigned pixel = m_mq.Decode(m_contexts[context]);
                                  // An adaptive pixel may look at this row before its byte is complete.
                                  row[x >> 3] |= static_cast<std::uint8_t>(pixel << (7 - (x & 7)));
                                  return pixel;
                              });
}

void JB2_Decode_Generic(JB2_MQ_Decoder& mq, JB2_MQ_Contexts& contexts, const JB2_Generic_Coding& coding,
                        JB2_Bitmap& bitmap) {
    JB2_MQ_Context_Decoder decoder(mq, contexts, coding, bitmap);
    // The bitmap is its own row store here. As it has every row, none is overwritten.
    for (std::uint32_t y = 0; y < bitmap.Height(); ++y) decoder.Decode_Line();
}

void JB2_Decode_Refinement(JB2_Memory& memory, JB2_MQ_Decoder& mq, JB2_MQ_Contexts& contexts,
                           const JB2_Refinement_Coding& coding, const JB2_Bitmap& reference, std::int64_t dx,
                           std::int64_t dy, JB2_Bitmap& bitmap) {
    const std::uint32_t width = bitmap.Width(), height = bitmap.Height();
    const JB2_Refinement_Reference moved(memory, reference, dx, dy, width, height);
    const JB2_Vector<std::uint8_t> white(bitmap.Stride(), 0, memory);
    std::uint8_t* states = contexts.Refinement();
    // Template 1 has no adaptive pixels, so coding.at counts for template 0 alone.
    const bool nominal = coding.refinementTemplate != 0 || coding.at == JB2_Nominal_Refinement_AT;

    // Reads any position, with white outside the bitmap, since adaptive pixels may point past the
    // edges.
    const auto pixelOf = [](const JB2_Bitmap& from, std::int64_t x, std::int64_t y) -> unsigned {
        if (x < 0 || y < 0 || x >= from.Width() || y >= from.Height()) return 0;
        return JB2_Line_Pixel(from.Row(static_cast<std::uint32_t>(y)), static_cast<std::uint32_t>(x));
    };
    for (std::uint32_t y = 0; y < height; ++y) {
        std::uint8_t* row = bitmap.Row(y);
        const std::uint8_t* above = y > 0 ? bitmap.Row(y - 1) : white.data();
        // The lambdas below decode with this copy; it is stored back after each row, so that the
        // next one goes on from there.
        JB2_MQ_Decoder local = mq;
        const auto decode = [&](std::uint32_t context, std::uint32_t) {
            return local.Decode(states[context]);
        };
        if (coding.refinementTemplate != 0) {
            JB2_Refinement_Row<1>(width, row, above, moved, y, decode);
        } else if (nominal) {
            JB2_Refinement_Row<0>(width, row, above, moved, y, decode);
        } else {
            JB2_Refinement_Row<0>(width, row, above, moved, y, [&](std::uint32_t context, std::uint32_t x) {
                // Bits 3 and 12 belong to the two adaptive pixels, one in the bitmap and one in
                // the reference.
                context &= ~(1u << 3 | 1u << 12);
                context |= pixelOf(bitmap, std::int64_t{x} + coding.at[0].x, std::int64_t{y} + coding.at[0].y)
                           << 3;
                // This reads the reference itself, not the moved one, so the offset is taken off:
                // with dx = 3 and an adaptive x of -1, pixel 10 looks at column 6.
                context |= pixelOf(reference, x - dx + coding.at[1].x, y - dy + coding.at[1].y) << 12;
                return local.Decode(states[context]);
            });
        }
        mq = local;
    }
}

} // namespace jbig2
