/*
 * Codes each pixel of a bitmap in the context of its neighbours, with the states that the encoder
 * holds. For generic coding, EncodeRow uses Window to find stretches where the row and the two
 * above are white; these go out as runs in context 0, and the rest pixel by pixel. Refinement has
 * no such shortcut. Rows go from top to bottom, because the states adapt and a decoder must meet
 * the pixels in the same order.
 */
#include "codecs/jbig2/contextencoder.h"

#include <algorithm>
#include <array>
#include <bit>

#include "codecs/jbig2/linescan.h"
#include "codecs/jbig2/templates.h"

namespace jbig2 {

namespace {

// The three rows that contexts are made of, as one: what is white in all of them codes in context 0.
struct Window {
    std::uint8_t* row;
    const std::uint8_t* above;
    const std::uint8_t* top;
    std::size_t bytes;

    std::uint64_t Word(std::size_t at) const {
        return LoadPixels(row + at, row + bytes) | LoadPixels(above + at, above + bytes) |
               LoadPixels(top + at, top + bytes);
    }
    // The first byte from `at` on that isn't white.
    std::size_t Next_Ink(std::size_t at) const {
        // The leading zeros of a word give the byte: 17 of them mean that ink starts in byte 2 of
        // the eight.
        for (; at < bytes; at += 8)
            if (const std::uint64_t word = Word(at); word != 0)
                return at + static_cast<unsigned>(std::countl_zero(word)) / 8;
        return bytes;
    }
    // The first byte from `at` on that begins a white word.
    std::size_t Next_Blank(std::size_t at) const {
        while (at < bytes) {
            const std::uint64_t word = Word(at);
            if (word == 0) return at;
            // Moves just past the last byte with ink. If that is byte 2 of the word, 40 to 47
            // zeros trail, so the step is 8 - 5 = 3. Blank means eight white bytes; shorter gaps
            // are coded with the ink around them.
            at += 8 - static_cast<unsigned>(std::countr_zero(word)) / 8;
        }
        return bytes;
    }
};

// Alternates between a white run and a stretch with ink. In a row of 20 bytes with ink in byte 5
// alone, bytes 0 to 3 are a run of 32 pixels, bytes 4 to 6 are coded singly, and the other 13
// bytes are a run again.
template <unsigned Template>
void EncodeRow(JB2_MQ_Encoder& encoder, const Window& window, std::uint32_t width) {
    std::uint8_t* contexts = encoder.Contexts().Generic();
    for (std::size_t at = 0; at < window.bytes;) {
        // Contexts see at most four pixels to the left and three to the right: one byte on either side.
        const std::size_t ink = window.Next_Ink(at);
        // Starts a byte before the ink, as those pixels already see it to their right, but not
        // before what is coded. The inner min keeps ink 0 from wrapping around.
        const std::size_t begin =
            ink == window.bytes ? ink : std::max(at, ink - std::min<std::size_t>(ink, 1));
        // One white byte more, whose pixels still see the ink to their left. If no ink is left,
        // begin and end are both the row's end, and the run takes the rest.
        const std::size_t end = std::min(window.Next_Blank(ink) + 1, window.bytes);
        const auto column = [width](std::size_t byte) {
            // The last byte may be partly unused: with a width of 20, byte 3 gives column 20, not
            // 24.
            return static_cast<std::uint32_t>(std::min<std::uint64_t>(byte * 8, width));
        };
        encoder.Encode_Run(contexts[0], 0, column(begin) - column(at));

        std::uint8_t* row = window.row + begin;
        const auto code = [&](std::uint32_t context, std::uint32_t x) {
            // Here x counts from the start of the stretch, as row does.
            const unsigned pixel = JB2_Line_Pixel(row, x);
            encoder.Encode(contexts[context], pixel);
            return pixel;
        };
        JB2_Generic_Row<Template>(column(end) - column(begin), row, window.above + begin, window.top + begin,
                                  code);
        at = end;
    }
}

} // namespace

void JB2_Encode_Generic(JB2_MQ_Encoder& encoder, unsigned genericTemplate, JB2_Bitmap& bitmap) {
    // Indexed directly by the template, which must therefore be below 4.
    constexpr std::array encodeRow{EncodeRow<0>, EncodeRow<1>, EncodeRow<2>, EncodeRow<3>};
    // Stands in for the rows above the first one.
    JB2_Bitmap white(encoder.Memory(), bitmap.Width(), 1);
    for (std::uint32_t y = 0; y < bitmap.Height(); ++y) {
        const Window window{bitmap.Row(y), y > 0 ? bitmap.Row(y - 1) : white.Row(0),
                            y > 1 ? bitmap.Row(y - 2) : white.Row(0), bitmap.RowBytes()};
        encodeRow[genericTemplate](encoder, window, bitmap.Width());
    }
}

void JB2_Encode_Refinement(JB2_MQ_Encoder& encoder, JB2_Bitmap& bitmap, const JB2_Bitmap& reference,
                           std::int32_t dx, std::int32_t dy) {
    // Lays the reference at (dx, dy) in an area of the bitmap's size, so that both are read with
    // the same x and y.
    const JB2_Refinement_Reference moved(encoder.Memory(), reference, dx, dy, bitmap.Width(),
                                         bitmap.Height());
    const JB2_Bitmap white(encoder.Memory(), bitmap.Width(), 1);
    std::uint8_t* contexts = encoder.Contexts().Refinement();
    for (std::uint32_t y = 0; y < bitmap.Height(); ++y) {
        std::uint8_t* row = bitmap.Row(y);
        JB2_Refinement_Row<0>(bitmap.Width(), row, y > 0 ? bitmap.Row(y - 1) : white.Row(0), moved, y,
                              [&](std::uint32_t context, std::uint32_t x) {
                                  const unsigned pixel = JB2_Line_Pixel(row, x);
                                  encoder.Encode(contexts[context], pixel);
                                  return pixel;
                              });
    }
}

} // namespace jbig2
