// Decoding of every kind of region, from the data printed in T.88 Annex H and from a slow encoder that
// follows the standard's text pixel by pixel.
#include <gtest/gtest.h>

#include <array>
#include <random>

#include "codecs/jbig2/contextdecoder.h"
#include "codecs/jbig2/file.h"
#include "codecs/jbig2/huffman.h"
#include "codecs/jbig2/mqencoder.h"
#include "tests/codecs/jbig2/streams.h"

namespace {

using namespace streams;
using namespace jbig2;

// Checks the decoder from two sides. Known byte strings are decoded and compared with rows of '.'
// and '#'; for generic, refinement and text regions the tests work out contexts or coordinates
// themselves, code them with JB2_MQ_Encoder and expect the decoder to give the same picture back.
// Codec holds what such a round trip needs. Its members are built in this order because host keeps
// pointers to caller and file is made from host. Finish turns an encoder into bytes, which are
// then wrapped in segments or handed straight to a decoder.
struct Codec {
    Host caller;
    JB2_Host host{{Host::Alloc, &caller, Host::Free, &caller}, {Host::Message, &caller}};
    JB2_File file{host};

    // The encoder writes its code into a segment, so a scratch one is added to file and read back.
    // Its type and number have no meaning here, since nothing but its data leave this method. Call
    // it after the last symbol is encoded.
    Bytes Finish(JB2_MQ_Encoder& encoder) {
        JB2_Segment& segment = file.New_Segment(JB2_SEGMENT_EXTENSION, 0);
        EXPECT_EQ(encoder.Finish(segment, 0), 0);
        Bytes bytes(segment.Data_Length());
        EXPECT_EQ(segment.Get_Data(0, segment.Data_Length(), bytes.data()), 0);
        return bytes;
    }
};

TEST(Jbig2Decoder, DecodesTheTestSequenceOfTheArithmeticCoder) {
    const Bytes code = Hex("84C73BFCE1A1430402200000410DBB86F4317FFF88FF37471ADB6ADFFFAC");
    const Bytes plain = Hex("00020051000000C0035287 2AAAAAAAAA82C02000FCD79EF6BF7FED904F46A3BF");
    JB2_MQ_Decoder decoder(code.data(), code.size());
    std::uint8_t context = 0;
    for (const std::uint8_t expected : plain) {
        unsigned byte = 0;
        // The coder yields one bit a call, the highest of the byte first. All 256 bits share one
        // context, so each bit depends on the state left by those before it, and a comparison
        // after the first wrong byte would tell nothing more.
        for (int i = 0; i < 8; ++i) byte = byte << 1 | decoder.Decode(context);
        ASSERT_EQ(byte, expected);
    }
}

TEST(Jbig2Decoder, DecodesThePrintedPages) {
    Host host;
    EXPECT_EQ(DecodeData(host, AnnexH()).rows, spelled);

    const auto decode = [&host](const Bytes& segments) {
        return DecodeData(host, Segment(0, 48, 1, PageInfo(64, 56)) + segments);
    };
    // A frame, with typical prediction and a length that has to be searched for.
    const Page frame = decode(Header(1, 39, 1, {}, unknownLength) +
                              Hex("00000036 0000002C 00000004 0000000B 00 08 03FFFDFF02FEFEFE"
                                  "04EEED87FBCB2BFFAC 0000002C"));
    ASSERT_EQ(frame.rows.size(), 56u);
    for (int y = 0; y < 56; ++y) {
        std::string row(64, '.');
        // The data give the region as 0x36 by 0x2C pixels at (4, 0x0B), so the frame covers
        // columns 4 to 57 and rows 11 to 54. Clearing 50 columns from 6 on in rows 13 to 52 leaves
        // lines two pixels thick.
        if (y >= 11 && y < 55) row.replace(4, 54, std::string(54, '#'));
        if (y >= 13 && y < 53) row.replace(6, 50, std::string(50, '.'));
        EXPECT_EQ(frame.rows[static_cast<std::size_t>(y)], row) << y;
    }
    // Without the dictionary that all pages share, the text would be another one.
    const Bytes all = AnnexH();
    // Drops the file header of 13 bytes (signature 8, flags 1, page count 4) and the first segment
    // with its header of 11 (number 4, flags 1, references 1, page 1, length 4). A bare run of
    // segments is an accepted form, so the missing file header isn't what the -19 is about.
    const Bytes withoutShared(all.begin() + 13 + 11 + static_cast<std::ptrdiff_t>(sharedDictionary.size()),
                              all.end());
    EXPECT_EQ(DecodeData(host, withoutShared).result, -19);

    // The same patterns, MMR and arithmetically coded, in the same halftone.
    const Bytes halftone =
        Hex("00000020 00000024 00000010 0000000F 00 01 00000008 00000009 00000000 00000000 0400 0000"
            "AAAAAAAA8008008036D5556B5AD40040042EE952D2D2D28AA54A00200223E09524B4928A4A925492D24A"
            "292A4940040040");
    const Page mmr = decode(Segment(1, 16, 1,
                                    Hex("01 04 04 0000000F 20D184611845F2F97C8F11C39E45F2F97D42850AAA84622F"
                                        "EEEC446222352A0A83B9DCEE7780")) +
                            Segment(2, 23, 1, halftone, {1}));
    const Page mq =
        decode(Segment(1, 16, 1, Hex("06 04 04 0000000F 90716B6D99A7AA497DF2E5481FDC68BC6E40BBFFAC")) +
               Segment(2, 23, 1, halftone, {1}));
    ASSERT_EQ(mmr.result, 0);
    // Comparing the two pages finds a fault in one way of coding patterns. The two literal rows,
    // the first and the last of the region (15 and 15 + 36 - 1 = 50), find one that both ways
    // share.
    EXPECT_EQ(mmr.rows, mq.rows);
    EXPECT_EQ(mmr.rows[15].substr(16, 32), "......................#...#...#.");
    EXPECT_EQ(mmr.rows[50].substr(16, 32), ".#...#...##..##..##..##..#######");
}

TEST(Jbig2Decoder, StandardHuffmanTablesAreComplete) {
    Codec codec;
    std::mt19937 random(1);
    for (unsigned index = 0; index < 15; ++index) {
        // The index counts from 0 and the printed tables from 1, so 0 to 14 are B.1 to B.15.
        JB2_Huffman_Table table(codec.host);
        ASSERT_EQ(table.Set_Standard(index), 0);
        // In a complete code every bit string starts with a code word.
        for (int i = 0; i < 2000; ++i) {
            Bytes bytes(16);
            for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random());
            // The first round is all ones, which random bytes would hardly give. Sixteen bytes
            // leave room for the longest prefix and the 32 bits that may follow it, so Invalid
            // can't come from running out of data.
            if (i == 0) bytes.assign(16, 0xFF);
            JB2_Read_Bit_Buffer bits(bytes.data(), bytes.size());
            ASSERT_NE(table.Decode(bits).kind, JB2_Huffman_Table::Value::Invalid) << "B." << index + 1;
        }
    }
    JB2_Huffman_Table table(codec.host);
    EXPECT_EQ(table.Set_Standard(15), -24);
}

TEST(Jbig2Decoder, ReadsUserTablesAndRefusesEndlessOnes) {
    Codec codec;
    // Here -13 stands for data that end too early. In the second case the bounds span the whole
    // range of 32-bit integers, so the reader has to stop at the end of the data instead of
    // walking to the upper bound. In the third, 0x70 makes range lengths 8 bits wide, and the ones
    // that follow give a length of 255.
    const struct {
        const char* data;
        std::int32_t result;
    } cases[] = {
        // One line of prefix length 1 from 5 on, and an upper range: 0 -> 5, 1 + 32 bits -> 6 and more.
        {"10 00000005 00000006 40 40", 0},
        {"00 80000000 7FFFFFFF 40", -13},       // lines without end, from one byte
        {"70 00000000 7FFFFFFF FFFFFFFF", -24}, // a range of more than 32 bits
        {"10 0000", -13},
    };
    for (const auto& test : cases) {
        const Bytes data = Hex(test.data);
        JB2_Segment& segment = codec.file.New_Segment(JB2_SEGMENT_TABLES, 0);
        ASSERT_EQ(segment.Put_Data(0, static_cast<std::uint32_t>(data.size()), data.data()), 0);
        JB2_Huffman_Table table(codec.host);
        EXPECT_EQ(table.Read_Segment(segment), test.result) << test.data;
    }
}

using Picture = std::vector<std::string>;

// Outside the picture is white, as the standard wants for context pixels beyond an edge. The
// coordinates are signed because callers ask for positions left of and above the picture. The row
// is tested first, so a picture without rows never gets to picture[0].
unsigned PixelOf(const Picture& picture, std::int64_t x, std::int64_t y) {
    if (y < 0 || y >= std::ssize(picture) || x < 0 || x >= std::ssize(picture[0])) return 0;
    return picture[static_cast<std::size_t>(y)][static_cast<std::size_t>(x)] == '#';
}

// Draws twelve blots that widen from 5 pixels in their first row to 11 in their seventh, cut at
// the right and bottom edges. About one pixel in nine is written white, which can also pierce an
// earlier blot, so that many different contexts occur. The C++ standard fixes the generator's
// sequence, so a seed gives the same picture anywhere. Width and height must be positive.
Picture Blots(int width, int height, unsigned seed) {
    std::mt19937 random(seed);
    Picture picture(static_cast<std::size_t>(height), std::string(static_cast<std::size_t>(width), '.'));
    for (int i = 0; i < 12; ++i) {
        const int x = static_cast<int>(random() % width), y = static_cast<int>(random() % height);
        for (int dy = 0; dy < 7 && y + dy < height; ++dy) {
            for (int dx = 0; dx < 5 + dy && x + dx < width; ++dx) {
                picture[static_cast<std::size_t>(y + dy)][static_cast<std::size_t>(x + dx)] =
                    random() % 9 ? '#' : '.';
            }
        }
    }
    return picture;
}

Picture ToPicture(const JB2_Bitmap& bitmap) {
    Page page;
    // Pages are delivered through TakeLine as well, so a bitmap and a decoded page end up in the
    // same notation.
    for (std::uint32_t y = 0; y < bitmap.Height(); ++y) TakeLine(bitmap.Row(y), y, bitmap.Width(), 1, &page);
    return page.rows;
}

void FromPicture(const Picture& picture, JB2_Bitmap& bitmap) {
    // The width comes from the first row, so the picture must have one and its rows must be
    // equally long. Just the black pixels are written below, which counts on a white bitmap after
    // Reset.
    bitmap.Reset(static_cast<std::uint32_t>(picture[0].size()), static_cast<std::uint32_t>(picture.size()));
    for (std::uint32_t y = 0; y < bitmap.Height(); ++y) {
        for (std::uint32_t x = 0; x < bitmap.Width(); ++x) {
            if (PixelOf(picture, x, y)) JB2_Line_Set_Bits(bitmap.Row(y), x, 1);
        }
    }
}

// The pixels of a context, lowest bit first (T.88 Figures 3 to 6).
std::vector<JB2_AT_Pixel> GenericTemplate(unsigned number, const JB2_Generic_AT& at) {
    using P = JB2_AT_Pixel;
    // The place in the list is the bit number in the context: 16 bits for template 0, 13 for
    // template 1, 10 for the others. The lists run backwards from the left neighbour through the
    // rows above. Another order would still code pixels consistently, but the fixed numbers in
    // typicalContexts would then stand for other pixels.
    switch (number) {
    case 0:
        return {P{-1, 0}, {-2, 0},  {-3, 0}, {-4, 0}, at[0],   {2, -1}, {1, -1},  {0, -1},
                {-1, -1}, {-2, -1}, at[1],   at[2],   {1, -2}, {0, -2}, {-1, -2}, at[3]};
    case 1:
        return {P{-1, 0}, {-2, 0},  {-3, 0}, at[0],   {2, -1}, {1, -1}, {0, -1},
                {-1, -1}, {-2, -1}, {2, -2}, {1, -2}, {0, -2}, {-1, -2}};
    case 2:
        return {P{-1, 0}, {-2, 0}, at[0], {1, -1}, {0, -1}, {-1, -1}, {-2, -1}, {1, -2}, {0, -2}, {-1, -2}};
    default:
        return {P{-1, 0}, {-2, 0}, {-3, 0}, {-4, 0}, at[0], {1, -1}, {0, -1}, {-1, -1}, {-2, -1}, {-3, -1}};
    }
}

TEST(Jbig2Decoder, DecodesGenericRegionsOfEveryTemplate) {
    // The flag for a repeated row has no context of its own; it shares the one with this number
    // with the pixels. For template 2, 0x00E5 has bits 0, 2, 5, 6 and 7 set, the context of a
    // pixel with black at (-1, 0), at[0], (-1, -1), (-2, -1) and (1, -2).
    constexpr std::uint32_t typicalContexts[4] = {0x9B25, 0x0795, 0x00E5, 0x0195};
    // The far placements reach the limits of a signed byte. In a picture of 150 x 140, pixels 127
    // to the right, 128 to the left or 128 rows up still fall inside for part of the area. at[0] =
    // (-1, 0) repeats a pixel that each template already has.
    const JB2_Generic_AT placements[] = {
        {{{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}}, // nominal for templates 0 and 1,
        {{{2, -1}, {-3, -1}, {2, -2}, {-2, -2}}}, // and for 2 and 3
        {{{-5, 0}, {127, -1}, {-128, -2}, {0, -128}}}, {{{-1, 0}, {-9, 0}, {5, -3}, {-2, -1}}},
        {{{0, -128}, {-3, -1}, {2, -2}, {-2, -2}}},
    };
    Picture picture = Blots(150, 140, 3);
    // Rows 60 to 69 repeat row 59, which gives typical prediction a run of rows to leave out.
    for (std::size_t y = 60; y < 70; ++y) picture[y] = picture[59];
    for (unsigned number = 0; number < 4; ++number) {
        for (const JB2_Generic_AT& at : placements) {
            for (const bool typical : {false, true}) {
                SCOPED_TRACE(testing::Message() << number << ' ' << int{at[0].x} << ' ' << typical);
                Codec codec;
                JB2_MQ_Encoder encoder(codec.host.memory);
                std::uint8_t* contexts = encoder.Contexts().Generic();
                const std::vector<JB2_AT_Pixel> pixels = GenericTemplate(number, at);
                unsigned same = 0;
                for (std::int64_t y = 0; y < std::ssize(picture); ++y) {
                    if (typical) {
                        const std::string above =
                            y > 0 ? picture[static_cast<std::size_t>(y - 1)] : std::string(150, '.');
                        const unsigned now = picture[static_cast<std::size_t>(y)] == above;
                        // The change of the flag is coded, not the flag itself: a run of equal
                        // rows costs a 1 at its first row, a 0 at each of the others and a 1 at
                        // the first row that differs. The row above the first counts as white, so
                        // a white first row is already a repetition.
                        encoder.Encode(contexts[typicalContexts[number]], now ^ same);
                        same = now;
                        // A repeated row has no pixel data; coding its pixels would put the
                        // decoder out of step.
                        if (same) continue;
                    }
                    for (std::int64_t x = 0; x < 150; ++x) {
                        std::uint32_t context = 0;
                        for (std::size_t i = 0; i < pixels.size(); ++i) {
                            // The templates and placements name pixels coded earlier, so the
                            // source picture and what the decoder has rebuilt agree on them.
                            context |= PixelOf(picture, x + pixels[i].x, y + pixels[i].y) << i;
                        }
                        encoder.Encode(contexts[context], PixelOf(picture, x, y));
                    }
                }
                Bytes data = RegionInfo(150, 140, 0, 0);
                // Bits 1 and 2 hold the template and bit 3 typical prediction: template 3 with
                // prediction gives 3 << 1 | 8 = 14. The adaptive offsets follow as signed bytes,
                // -128 as 0x80.
                data.push_back(static_cast<std::uint8_t>(number << 1 | (typical ? 8 : 0)));
                for (unsigned i = 0; i < JB2_AT_Count(number); ++i) {
                    data.push_back(static_cast<std::uint8_t>(at[i].x));
                    data.push_back(static_cast<std::uint8_t>(at[i].y));
                }
                const Page page =
                    DecodeData(codec.caller, Segment(0, 48, 1, PageInfo(150, 140)) +
                                                 Segment(1, 38, 1, data + codec.Finish(encoder)));
                EXPECT_EQ(page.result, 0);
                EXPECT_TRUE(page.rows == picture);
            }
        }
    }
}

TEST(Jbig2Decoder, DecodesRefinementsAtAnyOffset) {
    const JB2_Refinement_AT placements[] = {
        JB2_Nominal_Refinement_AT, {{{-3, -1}, {4, 2}}}, {{{2, -2}, {-128, 127}}}};
    const Picture picture = Blots(70, 30, 5), reference = Blots(400, 60, 6);
    // Pixel (x, y) of the picture lies on (x - dx, y - dy) of the reference. With (-200, -20)
    // these are columns 200 to 269 and rows 20 to 49, inside the 400 x 60 reference; with (300, 0)
    // they are columns -300 to -231, where everything is white.
    for (const auto& [dx, dy] : {std::pair{0, 0}, {-3, 2}, {9, -7}, {-200, -20}, {300, 0}}) {
        for (const unsigned number : {0, 1}) {
            // Template 1 has no adaptive pixels, so its code is the same in the three rounds and
            // the placement passed along must have no effect.
            for (const JB2_Refinement_AT& at : placements) {
                SCOPED_TRACE(testing::Message() << dx << ' ' << dy << ' ' << number << ' ' << int{at[0].x});
                Codec codec;
                JB2_MQ_Encoder encoder(codec.host.memory);
                std::uint8_t* contexts = encoder.Contexts().Refinement();
                for (std::int64_t y = 0; y < 30; ++y) {
                    for (std::int64_t x = 0; x < 70; ++x) {
                        const auto own = [&](int i, int j) { return PixelOf(picture, x + i, y + j); };
                        const auto other = [&, dx = dx, dy = dy](int i, int j) {
                            return PixelOf(reference, x - dx + i, y - dy + j);
                        };
                        // Bits 0 to 3 come from the picture being coded and the rest from the
                        // reference: nine more for template 0, which makes 13, and six more for
                        // template 1, which makes 10.
                        std::uint32_t context = own(-1, 0) | own(1, -1) << 1 | own(0, -1) << 2;
                        if (number == 0) {
                            context |= own(at[0].x, at[0].y) << 3 | other(1, 1) << 4 | other(0, 1) << 5 |
                                       other(-1, 1) << 6;
                            context |=
                                other(1, 0) << 7 | other(0, 0) << 8 | other(-1, 0) << 9 | other(1, -1) << 10;
                            context |= other(0, -1) << 11 | other(at[1].x, at[1].y) << 12;
                        } else {
                            context |=
                                own(-1, -1) << 3 | other(1, 1) << 4 | other(0, 1) << 5 | other(1, 0) << 6;
                            context |= other(0, 0) << 7 | other(-1, 0) << 8 | other(0, -1) << 9;
                        }
                        encoder.Encode(contexts[context], own(0, 0));
                    }
                }
                const Bytes code = codec.Finish(encoder);
                JB2_MQ_Decoder decoder(code.data(), code.size());
                // The decoder has to start from unused contexts, as the encoder did; the encoder's
                // own have adapted to the picture by now.
                JB2_MQ_Contexts fresh(codec.host.memory);
                JB2_Bitmap from(codec.host.memory), to(codec.host.memory, 70, 30);
                FromPicture(reference, from);
                JB2_Decode_Refinement(codec.host.memory, decoder, fresh, {number, at}, from, dx, dy, to);
                EXPECT_TRUE(ToPicture(to) == picture);
            }
        }
    }
}

TEST(Jbig2Decoder, PlacesSymbolsByEveryCorner) {
    // Two symbols of different size from the printed dictionary: a "c" of 6 x 6 and an "a" of 6 x 6, the
    // latter partly outside the region.
    const Page expected = [] {
        Host host;
        return DecodeData(host, AnnexH());
    }();
    // The shapes are cut from the decoded Annex H page, so this test relies on the decoding that
    // DecodesThePrintedPages checks.
    const auto glyph = [&](std::size_t x) {
        Picture picture;
        for (std::size_t y = 0; y < 6; ++y) picture.push_back(expected.rows[y].substr(x, 6));
        return picture;
    };
    const struct {
        int x, y;
        std::uint32_t symbol;
        Picture shape;
    } instances[] = {{3, 2, 0, glyph(0)}, {26, 5, 1, glyph(8)}, {-2, 20, 0, glyph(0)}};
    Picture whole(24, std::string(30, '.'));
    for (const auto& instance : instances) {
        for (int y = 0; y < 6; ++y) {
            for (int x = 0; x < 6; ++x) {
                const int column = instance.x + x, row = instance.y + y;
                // The second symbol covers columns 26 to 31 of a region 30 wide and loses two. The
                // third starts at column -2 and covers rows 20 to 25 of 24, so it loses two
                // columns and two rows. No instance starts above row 0, so that edge needs no
                // test.
                if (column < 0 || column >= 30 || row >= 24 || !PixelOf(instance.shape, x, y)) continue;
                whole[static_cast<std::size_t>(row)][static_cast<std::size_t>(column)] = '#';
            }
        }
    }

    for (unsigned corner = 0; corner < 4; ++corner) {
        for (const bool transposed : {false, true}) {
            SCOPED_TRACE(testing::Message() << corner << ' ' << transposed);
            Codec codec;
            JB2_MQ_Encoder encoder(codec.host.memory, 1);
            encoder.Encode_Integer(JB2_Integer::IADT, 50); // the strips start above the region
            std::int64_t strip = -50, first = 0;
            for (const auto& instance : instances) {
                const std::int64_t x = instance.x + (corner >= 2 ? 5 : 0),
                                   y = instance.y + (corner % 2 == 0 ? 5 : 0);
                // The side that S runs along is passed before the symbol is drawn when the corner is at its
                // end.
                const bool atEnd = transposed ? corner % 2 == 0 : corner >= 2;
                // Corner 2, not transposed, with the first instance at (3, 2): the corner is (8,
                // 7), so t = 7 is coded as 7 - (-50) = 57, and s = 8 - 5 = 3 as 3 - 0. The 5 is
                // the symbol's size less one, which the decoder adds before it draws.
                const std::int64_t t = transposed ? x : y, s = (transposed ? y : x) - (atEnd ? 5 : 0);
                encoder.Encode_Integer(JB2_Integer::IADT, t - strip);
                encoder.Encode_Integer(JB2_Integer::IAFS, s - first);
                encoder.Encode_Symbol_ID(instance.symbol);
                // The three instances differ in t, so each has a strip of its own, which the
                // out-of-band value closes. The next strip counts its start from the S coded here,
                // without the 5.
                encoder.Encode_Out_Of_Band(JB2_Integer::IADS);
                strip = t;
                first = s;
            }
            // The corner sits in bits 4 and 5 and transposition in bit 6: corner 2 transposed
            // gives 0x60.
            const unsigned flags = corner << 4 | (transposed ? 0x40 : 0);
            const Bytes text = RegionInfo(30, 24, 0, 0) + Bytes{0, static_cast<std::uint8_t>(flags)} +
                               Number(3) + codec.Finish(encoder);
            const Page page =
                DecodeData(codec.caller, Segment(0, 48, 1, PageInfo(30, 24)) +
                                             Segment(1, 0, 1, pageDictionary) + Segment(2, 6, 1, text, {1}));
            EXPECT_EQ(page.result, 0);
            EXPECT_EQ(page.rows, whole);
        }
    }
}

TEST(Jbig2Decoder, CutsSymbolsOutOfAnUncompressedHeightClass) {
    // Two symbols of 4 x 2 pixels, side by side in two plain bytes.
    const Bytes dictionary = Hex("0001 00000002 00000002 B8BF00 A53C 0080");
    Codec codec;
    JB2_MQ_Encoder encoder(codec.host.memory, 1);
    encoder.Encode_Integer(JB2_Integer::IADT, 0);
    encoder.Encode_Integer(JB2_Integer::IADT, 0);
    // Symbol 1 starts at column 1 and ends at column 4. The distance of 2 coded next counts from
    // that end, so symbol 0 starts at column 6. In the first row this blackens columns 2 and 4,
    // then 6 and 8.
    encoder.Encode_Integer(JB2_Integer::IAFS, 1);
    encoder.Encode_Symbol_ID(1);
    encoder.Encode_Integer(JB2_Integer::IADS, 2);
    encoder.Encode_Symbol_ID(0);
    encoder.Encode_Out_Of_Band(JB2_Integer::IADS);
    const Bytes text = RegionInfo(12, 2, 0, 0) + Hex("0010") + Number(2) + codec.Finish(encoder);
    const Page page =
        DecodeData(codec.caller, Segment(0, 48, 1, PageInfo(12, 2)) + Segment(1, 0, 1, dictionary) +
                                     Segment(2, 6, 1, text, {1}));
    EXPECT_EQ(page.rows, (Picture{"..#.#.#.#...", ".##.....##.."}));
}

// It ends with the size of its bitmap like any other.
TEST(Jbig2Decoder, StepsOverAnEmptyHeightClass) {
    const Bytes dictionary = Hex("0001 00000002 00000002 7E00 E3CDF80079E0841081F08210861079F00080");
    // The first 17 bytes of spelling, four numbers and a flag byte, are its region info. They are
    // replaced to put the text at the origin of a page of its own size.
    const Bytes text = RegionInfo(37, 8, 0, 0) + Bytes(spelling.begin() + 17, spelling.end());
    Host host;
    // The text refers to segments 0 and 2 and takes its symbols from both. If the size behind the
    // empty class were left unread, the bits after it would be taken for something else and the
    // letters would differ.
    const Page page =
        DecodeData(host, Segment(0, 0, 0, sharedDictionary) + Segment(1, 48, 1, PageInfo(37, 8, 0)) +
                             Segment(2, 0, 1, dictionary) + Segment(3, 7, 1, text, {0, 2}));
    EXPECT_EQ(page.rows, spelled);
}

TEST(Jbig2Decoder, GivesUpOnHostileSizesInNoTime) {
    const Bytes huge = Number(0xFFFFFFFF), plain = Hex("00 03FFFDFF02FEFEFE 00");
    const Bytes dictionary = Hex("0000 03FFFDFF02FEFEFE") + huge + huge + Hex("0000000000");
    const Bytes page = Segment(0, 48, 1, PageInfo(8, 8));
    // Bad dictionaries are followed by a region that refers to them, so that the page needs them.
    // 50000 x 50000 is 2,500,000,000 pixels, which still fits 32 bits: a check for overflow alone
    // would let this page of some 312 MB through. In the last case the highest pattern number is
    // 0xFFFFFFFF, so the count, one more, no longer fits 32 bits.
    const struct {
        const char* name;
        Bytes data;
    } cases[] = {
        {"page", Segment(0, 48, 1, PageInfo(0xFFFFFFFF, 0xFFFFFFF0)) + Segment(1, 38, 1, BlackBox(1, 0, 0))},
        {"page beyond any scan",
         Segment(0, 48, 1, PageInfo(50000, 50000)) + Segment(1, 38, 1, BlackBox(1, 0, 0))},
        {"generic region", page + Segment(1, 38, 1, huge + huge + Number(0) + Number(0) + Bytes{0} + plain)},
        {"dictionary",
         page + Segment(1, 0, 1, dictionary) +
             Segment(2, 6, 1, RegionInfo(8, 8, 0, 0) + Hex("0000") + Number(1) + Hex("0000"), {1})},
        {"empty height class", page + Segment(1, 0, 1, Hex("0001 00000001 00000001 FFFFFFFD9FE0")) +
                                   Segment(2, 6, 1, spelling, {1})},
        {"instances", page + Segment(1, 0, 1, pageDictionary) +
                          Segment(2, 6, 1, RegionInfo(8, 8, 0, 0) + Hex("0000") + huge + Hex("0000"), {1})},
        {"text region",
         page + Segment(1, 0, 1, pageDictionary) +
             Segment(2, 6, 1, huge + huge + Number(0) + Number(0) + Hex("00 0000") + Number(1) + Hex("0000"),
                     {1})},
        {"patterns",
         page + Segment(1, 16, 1, Hex("00 08 FF") + huge + Hex("0000")) +
             Segment(2, 22, 1, RegionInfo(8, 8, 0, 0) + Hex("00") + huge + huge + Bytes(13), {1})},
    };
    // There is no clock here: a decoder that works through the declared sizes shows by not coming
    // back. Blocks are counted after the failure, since giving up half way must still return the
    // memory.
    for (const auto& test : cases) {
        Host host;
        EXPECT_LT(DecodeData(host, test.data).result, 0) << test.name;
        EXPECT_EQ(host.blocks, 0) << test.name;
    }
}

} // namespace
