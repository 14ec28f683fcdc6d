// Files built box by box around a codestream of this codec's own.
#include "decoding.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

namespace {

// The low `size` bytes of the value, the highest first: Number(2835, 2) gives 0x0B 0x13.
Bytes Number(uint32_t value, int size) {
    Bytes bytes;
    while (size-- > 0) bytes.push_back(static_cast<uint8_t>(value >> 8 * size));
    return bytes;
}

Bytes Join(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

// The length covers the 8 bytes of the box header as well, so 4 bytes of content give 12. `type`
// must have four characters for this to hold.
Bytes Box(const std::string& type, const Bytes& content) {
    return Join(
        {Number(static_cast<uint32_t>(content.size() + 8), 4), Bytes(type.begin(), type.end()), content});
}

// Stripes: the columns of component c alternate between 10 * (c + 1) and 100 more.
Bytes Codestream(uint16_t components) {
    struct Output {
        Bytes bytes;
        static int32_t Write(const uint8_t* bytes, uint32_t offset, uint32_t size, void* context) {
            Bytes& out = static_cast<Output*>(context)->bytes;
            // Grows just as far as a write reaches, so one that goes back to an earlier offset
            // overwrites bytes without cutting off the rest.
            out.resize(std::max<std::size_t>(out.size(), std::size_t{offset} + size));
            std::copy_n(bytes, size, out.begin() + offset);
            return 0;
        }
        static int32_t Give(void* samples, uint16_t component, uint32_t, uint32_t, uint32_t count, void*) {
            // Component 0 gets 10, 110, 10, 110 and component 3 gets 40, 140, 40, 140, so a first
            // sample tells which component it came from.
            for (uint32_t x = 0; x < count; ++x)
                static_cast<uint8_t*>(samples)[x] = static_cast<uint8_t>(10 * (component + 1) + x % 2 * 100);
            return 0;
        }
    } output;
    JP2_Compress_Handle* handle = nullptr;
    JP2_Compress_Start(&handle, nullptr, nullptr, nullptr, nullptr, components);
    const auto set = [handle](int32_t id, uintptr_t value) {
        JP2_Compress_Set_Property(handle, id, value, -1, -1);
    };
    set(JP2_PROP_WIDTH, 4);
    set(JP2_PROP_HEIGHT, 3);
    set(JP2_PROP_BITS_PER_SAMPLE, 8);
    set(JP2_PROP_FILE_FORMAT, JP2_FORMAT_CODESTREAM);
    set(JP2_PROP_INPUT_CALLBACK, reinterpret_cast<uintptr_t>(Output::Give));
    set(JP2_PROP_WRITE_CALLBACK, reinterpret_cast<uintptr_t>(Output::Write));
    set(JP2_PROP_WRITE_CONTEXT, reinterpret_cast<uintptr_t>(&output));
    // An ASSERT would not compile here, because it returns without a value.
    EXPECT_EQ(JP2_Compress_Image(handle), JP2_Success);
    JP2_Compress_End(handle);
    return output.bytes;
}

// Puts `before` between the file type and the header. The tests rely on this layout: the first two
// boxes take 12 and 20 bytes, and the codestream is the last box.
Bytes File(const Bytes& headerBoxes, uint16_t components, const Bytes& before = {}) {
    return Join({Box("jP  ", {0x0D, 0x0A, 0x87, 0x0A}),
                 Box("ftyp", {'j', 'p', '2', ' ', 0, 0, 0, 0, 'j', 'p', '2', ' '}), before,
                 Box("jp2h", headerBoxes), Box("jp2c", Codestream(components))});
}

// A colour box with an enumerated colour space. The precedence is a signed byte, so -2 is stored
// as 0xFE.
Bytes Color(uint32_t enumerated, int precedence = 0) {
    return Box("colr", Join({{1, static_cast<uint8_t>(precedence), 0}, Number(enumerated, 4)}));
}

// The number of records in two bytes, then six bytes for each: channel, type and association.
Bytes Definitions(const std::vector<std::array<uint32_t, 3>>& records) {
    Bytes content = Number(static_cast<uint32_t>(records.size()), 2);
    for (const auto& [channel, type, association] : records)
        content = Join({content, Number(channel, 2), Number(type, 2), Number(association, 2)});
    return Box("cdef", content);
}

// The type and association of each output channel, in output order.
std::vector<std::pair<uint32_t, uint32_t>> Roles(Decoder& decoder) {
    const JP2_Channel_Role* roles = nullptr;
    uint32_t count = 0;
    JP2_Decompress_Get_Component_Mapping(decoder.handle, &roles, &count);
    std::vector<std::pair<uint32_t, uint32_t>> list;
    for (uint32_t i = 0; i < count; ++i) list.emplace_back(roles[i].type, roles[i].association);
    return list;
}

// The first sample of every output channel.
std::vector<int32_t> Levels(Decoder& decoder) {
    std::vector<int32_t> levels;
    for (const Plane& plane : decoder.Image()) levels.push_back(plane.values[0]);
    return levels;
}

using RoleList = std::vector<std::pair<uint32_t, uint32_t>>;

// The cases cover a later box with a higher precedence, a tie that the first box wins, negative
// precedences, where -2 beats -3, and a header without a colour box, which reports 0. An unknown
// colour space loses even with the higher precedence.
TEST(Boxes, TheHighestPrecedenceDecidesTheColour) {
    const struct {
        Bytes boxes;
        uint32_t color;
    } cases[] = {{Color(17), JP2_COLOR_GRAY},
                 {Join({Color(16), Color(18, 1)}), JP2_COLOR_SYCC},
                 {Join({Color(16, 1), Color(18, 1)}), JP2_COLOR_SRGB},
                 {Join({Color(14, -2), Color(16, -3)}), JP2_COLOR_LAB},
                 {Join({Color(99), Color(12, -1)}), JP2_COLOR_CMYK}, // an unknown colour space comes last
                 {{}, 0}};
    for (const auto& c : cases) {
        Decoder decoder(File(c.boxes, 4));
        ASSERT_EQ(decoder.result, JP2_Success);
        EXPECT_EQ(decoder.Get(JP2_PROP_COLOR_SPACE), c.color);
        // The value 25 is refused whatever the file says.
        EXPECT_EQ(decoder.Set(JP2_PROP_COLOR_SPACE, 25), JP2_Invalid_Property_Value);
    }
}

TEST(Boxes, ChannelDefinitionsOrderTheChannels) {
    // Stored as alpha, blue, green, red.
    Decoder decoder(File(Join({Color(16), Definitions({{0, 1, 0}, {1, 0, 3}, {2, 0, 2}, {3, 0, 1}})}), 4));
    ASSERT_EQ(decoder.result, JP2_Success);
    EXPECT_EQ(Roles(decoder), (RoleList{{0, 1}, {0, 2}, {0, 3}, {1, 0}}));
    // Output runs red, green, blue, alpha, which are the components 3, 2, 1 and 0, and component c
    // starts with 10 * (c + 1).
    EXPECT_EQ(Levels(decoder), (std::vector<int32_t>{40, 30, 20, 10}));

    // Without definitions the first three channels become the colours in stored order, and the
    // fourth is left with type 65535, neither colour nor opacity.
    Decoder undefined(File(Color(16), 4));
    EXPECT_EQ(Roles(undefined), (RoleList{{0, 1}, {0, 2}, {0, 3}, {65535, 0}}));
}

TEST(Boxes, PaletteColumnsFollowTheirRoles) {
    // Two entries of 8, 12 and 8 bits, stored as blue, green, red; the second component is opacity.
    const Bytes palette = Box("pclr", {0, 2, 3, 7, 11, 7, /**/ 1, 0x0F, 0xFF, 2, /**/ 3, 0x01, 0x02, 4});
    // Four bytes per channel: the component in two, whether it goes through the palette, and the
    // column. Channels 0 to 2 take component 0 through the three columns, while channel 3 is
    // component 1 as it stands.
    const Bytes mapping = Box("cmap", {0, 0, 1, 0, 0, 0, 1, 1, 0, 0, 1, 2, 0, 1, 0, 0});
    const Bytes definitions = Definitions({{0, 0, 3}, {1, 0, 2}, {2, 0, 1}, {3, 1, 0}});
    Decoder decoder(File(Join({Color(16), palette, mapping, definitions}), 2));
    ASSERT_EQ(decoder.result, JP2_Success);
    EXPECT_EQ(decoder.Get(JP2_PROP_COLOR_SPACE), 21u);
    EXPECT_EQ(Roles(decoder), (RoleList{{0, 1}, {0, 2}, {0, 3}, {1, 0}}));
    EXPECT_EQ(Levels(decoder), (std::vector<int32_t>{10, 20})); // the index itself, then the opacity

    const JP2_Palette* colors = nullptr;
    ASSERT_EQ(JP2_Decompress_Get_Palette(decoder.handle, &colors), JP2_Success);
    ASSERT_TRUE(colors && colors->entryCount == 2 && colors->channelCount == 3);
    // The columns come back as red, green, blue, the reverse of the file. Entry 1 is stored as 3,
    // 0x102, 4, so its red is 4 and its blue is 3.
    EXPECT_EQ(colors->columns[0][1], 4u);
    EXPECT_EQ(colors->columns[1][0], 0xFFFu);
    EXPECT_EQ(colors->columns[2][1], 3u);
    // The box stores depths less one, so its 11 means 12 bits.
    EXPECT_EQ(colors->depths[1], 12);

    // An index between two others would be another colour.
    decoder.Set(JP2_PROP_ENLARGE, 2);
    // Enlarging repeats the indices 10 and 110 without blending them.
    EXPECT_EQ(decoder.Image()[0].Cut(0, 8, 0, 1).values,
              (std::vector<int32_t>{10, 10, 110, 110, 10, 10, 110, 110}));
    decoder.Set(JP2_PROP_REDUCE, 2);
    // Reducing has to pick stored indices too: the mean of 10 and 110 would be 60, a different
    // entry.
    EXPECT_EQ(decoder.Image()[0].values, (std::vector<int32_t>{110, 110, 110, 110}));

    // Three headers that must fail: a mapping without a palette, a definition of a single channel
    // beside three palette columns, and a palette that announces 65535 entries in 255 columns but
    // ends after one more byte.
    EXPECT_EQ(Decoder(File(Join({Color(16), mapping}), 2)).result, JP2_Missing_Palette);
    EXPECT_EQ(Decoder(File(Join({Color(16), palette, Definitions({{0, 0, 1}})}), 1)).result,
              JP2_Invalid_Channel_Definition);
    EXPECT_EQ(Decoder(File(Join({Color(16), Box("pclr", {0xFF, 0xFF, 0xFF, 7})}), 1)).result,
              JP2_More_Bytes_Required);
}

TEST(Boxes, ARepeatedHeaderAddsNothingToThePalette) {
    // The same header goes in twice, the first time through `before`. The palette must still have
    // one entry and three columns, and red is the third stored column, hence the 3.
    const Bytes header = Join({Color(16), Box("pclr", {0, 1, 3, 7, 7, 7, 1, 2, 3}),
                               Definitions({{0, 0, 3}, {1, 0, 2}, {2, 0, 1}}),
                               Box("cmap", {0, 0, 1, 0, 0, 0, 1, 1, 0, 0, 1, 2})});
    Decoder decoder(File(header, 1, Box("jp2h", header)));
    ASSERT_EQ(decoder.result, JP2_Success);
    const JP2_Palette* colors = nullptr;
    ASSERT_EQ(JP2_Decompress_Get_Palette(decoder.handle, &colors), JP2_Success);
    ASSERT_TRUE(colors && colors->entryCount == 1 && colors->channelCount == 3);
    EXPECT_EQ(colors->columns[0][0], 3u);
}

TEST(Boxes, ResolutionComesInEveryUnit) {
    // Numerator and denominator, vertical before horizontal, then the two decimal exponents. That
    // is 2835 / 1 and 5906 / 100 * 10^2 = 5906 dots per metre.
    const Bytes values = Join({Number(2835, 2), Number(1, 2), Number(5906, 2), Number(100, 2), {0, 2}});
    Decoder decoder(File(Join({Color(17), Box("res ", Box("resc", values))}), 1));
    const auto read = [&](uint32_t unit, uint32_t kind) {
        // Starting from 1 shows that the zeros expected for the other kind below were really
        // written.
        uint32_t vertical = 1, horizontal = 1;
        EXPECT_EQ(JP2_Decompress_Get_Resolution(decoder.handle, &vertical, &horizontal, nullptr, unit, kind),
                  0);
        return std::pair(vertical, horizontal);
    };
    // Per inch, 2835 * 0.0254 is about 72 and 5906 * 0.0254 about 150. Per centimetre, 28.35 and
    // 59.06 come out as 28 and 59.
    EXPECT_EQ(read(0, 0), std::pair(72u, 150u));
    EXPECT_EQ(read(1, 0), std::pair(28u, 59u));
    EXPECT_EQ(read(2, 0), std::pair(2835u, 5906u));
    EXPECT_EQ(read(0, 1), std::pair(0u, 0u));
    // `values` is complete already, so the two extra bytes make the box too long, 12 bytes instead
    // of 10.
    EXPECT_EQ(Decoder(File(Box("res ", Box("resc", Join({values, {0, 0}}))), 1)).result, -999);
}

TEST(Boxes, OnlyTheCodestreamMayBeOpenEnded) {
    // A box of a type the decoder has no use for is skipped.
    const Bytes unknown = Box("xml ", {'<', 'a', '/', '>'});
    EXPECT_EQ(Decoder(File(Color(17), 1, unknown)).result, JP2_Success);
    // Ahead of the header, a length of 0, meaning up to the end of the file, is fatal. A length of
    // 4 is less than the box header itself, and 1 announces a 64-bit length, here 2^32 + 16, which
    // isn't supported.
    EXPECT_EQ(Decoder(File(Color(17), 1, {0, 0, 0, 0, 'x', 'm', 'l', ' '})).result, JP2_Fatal);
    EXPECT_EQ(Decoder(File(Color(17), 1, {0, 0, 0, 4, 'x', 'm', 'l', ' '})).result, JP2_Invalid_Stream);
    EXPECT_EQ(Decoder(File(Color(17), 1, {0, 0, 0, 1, 'x', 'm', 'l', ' ', 0, 0, 0, 1, 0, 0, 0, 16})).result,
              JP2_Not_Yet_Supported);

    Bytes open = File(Color(17), 1);
    // Where the length of the codestream's box starts: the box comes last, with 8 bytes of header
    // before its content.
    const std::size_t length = open.size() - Codestream(1).size() - 8;
    // Too short for the header, too short for the content, far too long, and open-ended: the
    // codestream must decode regardless. The 0 comes last and stays in `open` for the checks that
    // follow.
    for (const uint32_t wrong : {4u, 9u, 0xFFFFFFFFu, 0u}) {
        std::ranges::copy(Number(wrong, 4), open.begin() + static_cast<std::ptrdiff_t>(length));
        Decoder decoder(open);
        ASSERT_EQ(decoder.result, JP2_Success) << wrong;
        EXPECT_EQ(Levels(decoder), std::vector<int32_t>{10}) << wrong;
    }
    // 12 bytes of signature box and 8 of box header come before the brand. The compatible brand
    // follows at 28, after the brand and a four-byte version; once that is changed as well, the
    // file is rejected.
    open[20] = 'x'; // the brand; "jp2 " is still among the compatible ones
    EXPECT_EQ(Decoder(open).Get(JP2_PROP_FILE_FORMAT), uint32_t{JP2_FORMAT_JP2});
    open[28] = 'x';
    EXPECT_EQ(Decoder(open).result, JP2_Incompatible_Format);
    EXPECT_EQ(Decoder({'%', 'P', 'D', 'F', '-', '1', '.', '4'}).result, JP2_Invalid_Header);
}

} // namespace
