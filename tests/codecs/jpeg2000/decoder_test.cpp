// Streams of another encoder, with every option that changes how a codestream is cut and ordered.
#include "decoding.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory_resource>
#include <random>
#include <string>

namespace {

// A folder of its own for the files that programs exchange; gone afterwards.
class Scratch {
public:
    // mkdtemp writes the unique name over the six X in place, so it needs a string of its own that
    // it may change. Each object gets a different folder, and tests running side by side don't
    // meet.
    Scratch() {
        std::string name = (std::filesystem::temp_directory_path() / "jp2testXXXXXX").string();
        m_path = mkdtemp(name.data());
    }
    ~Scratch() { std::filesystem::remove_all(m_path); }
    // Returns a string because the paths are joined into shell commands. The operator binds
    // tighter than +, so no parentheses are needed there.
    std::string operator/(const char* name) const { return (m_path / name).string(); }

private:
    std::filesystem::path m_path;
};

// Soft shapes with some noise: every bit-plane has something to code.
std::vector<Plane> Picture(uint32_t width, uint32_t height, std::size_t channels, uint32_t maximum) {
    // The fixed seed gives the same picture in every run and for every encoder option.
    std::mt19937 random(1);
    std::vector<Plane> planes(channels, {width, height, {}});
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            for (std::size_t c = 0; c < channels; ++c) {
                // The slope differs from channel to channel, so mixed-up components show. With up
                // to three channels the weights stay below 5, which keeps the shape below the
                // maximum. At 123 by 87 and maximum 255, the last sample of channel 0 has (244 +
                // 258) * 255 / 1050 = 121, to which noise of 0 to 31 is added; the final modulo
                // wraps whatever goes beyond the maximum.
                const uint32_t shape = (x * (c + 2) + y * 3) * maximum / (5 * (width + height));
                planes[c].values.push_back(
                    static_cast<int32_t>((shape + random() % (maximum / 8 + 1)) % (maximum + 1)));
            }
    return planes;
}

// Writes binary PGM for one plane and PPM otherwise, which means three planes. The samples of all
// planes alternate, and above 255 each takes two bytes, the high one first, as the format demands.
void WritePicture(const std::string& name, const std::vector<Plane>& planes, uint32_t maximum) {
    std::ofstream out(name, std::ios::binary);
    out << (planes.size() == 1 ? "P5\n" : "P6\n") << planes[0].width << ' ' << planes[0].height << ' '
        << maximum << '\n';
    for (std::size_t i = 0; i < planes[0].values.size(); ++i)
        for (const Plane& plane : planes) {
            if (maximum > 255) out.put(static_cast<char>(plane.values[i] >> 8));
            out.put(static_cast<char>(plane.values[i]));
        }
}

Bytes ReadFile(const std::string& name) {
    std::ifstream in(name, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(in), {});
}

// Needs opj_compress of OpenJPEG on the path. Its output is discarded, so a failure shows only as
// the exit code together with the command. The result is a bare codestream without the boxes of a
// JP2 file, and it is read before the scratch folder disappears with the return.
Bytes Encode(const std::vector<Plane>& planes, uint32_t maximum, const std::string& options) {
    const Scratch scratch;
    WritePicture(scratch / "in.pnm", planes, maximum);
    const std::string command = "opj_compress -i " + scratch / "in.pnm" + " -o " + scratch / "out.j2k" + " " +
                                options + " > /dev/null 2>&1";
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    return ReadFile(scratch / "out.j2k");
}

// Reads up to four bytes. at() throws beyond the end, so a search for a marker that isn't there
// stops instead of running on.
uint32_t BigEndian(const Bytes& bytes, std::size_t position, int size) {
    uint32_t value = 0;
    for (int i = 0; i < size; ++i) value = value << 8 | bytes.at(position + i);
    return value;
}

// Writes the high byte first: 0x1234 in two bytes gives 0x12, 0x34. Bits above the given size are
// dropped.
void Append(Bytes& bytes, uint32_t value, int size) {
    while (size-- > 0) bytes.push_back(static_cast<uint8_t>(value >> 8 * size));
}

void Append(Bytes& bytes, const Bytes& more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

// The bytes cut into PPM or PPT segments, the later ones first.
Bytes PackedSegments(uint32_t marker, const Bytes& headers, std::size_t segmentSize) {
    Bytes out;
    for (std::size_t index = (headers.size() + segmentSize - 1) / segmentSize; index-- > 0;) {
        const auto first = headers.begin() + static_cast<std::ptrdiff_t>(index * segmentSize);
        const Bytes part(first, first + std::min<std::ptrdiff_t>(segmentSize, headers.end() - first));
        Append(out, marker, 2);
        Append(out, static_cast<uint32_t>(part.size() + 3), 2);
        Append(out, static_cast<uint32_t>(index), 1);
        Append(out, part);
    }
    return out;
}

// Moves the packet headers of a stream with SOP and EPH markers into PPM or PPT segments.
Bytes PackHeaders(const Bytes& stream, bool intoMainHeader, bool keepsMarkers = true) {
    std::size_t position = 2;
    while (BigEndian(stream, position, 2) != 0xFF90) position += 2 + BigEndian(stream, position + 2, 2);
    Bytes mainHeader(stream.begin(), stream.begin() + static_cast<std::ptrdiff_t>(position));
    // The start of a COD segment of length 12, which is one without precinct sizes. Setting the
    // next byte to 0 announces neither SOP nor EPH. Streams with explicit precincts have a longer
    // segment and wouldn't be found here.
    constexpr uint8_t style[] = {0xFF, 0x52, 0, 12};
    if (!keepsMarkers)
        std::search(mainHeader.begin(), mainHeader.end(), std::begin(style), std::end(style))[4] = 0;
    Bytes allHeaders, tileParts;
    while (BigEndian(stream, position, 2) == 0xFF90) {
        // The tile-part's length stands 6 bytes into its SOT segment and counts from the marker.
        // The segment takes 12 bytes in all, and other segments may follow before SOD.
        const std::size_t end = position + BigEndian(stream, position + 6, 4);
        std::size_t data = position + 12;
        while (BigEndian(stream, data, 2) != 0xFF93) data += 2 + BigEndian(stream, data + 2, 2);
        Bytes headers, bodies;
        bool inHeader = false;
        for (std::size_t i = data + 2; i < end;) {
            // Neither packet headers nor coded data can hold 0xFF followed by a byte above 0x8F,
            // so these two values are always real markers.
            const uint32_t marker = i + 1 < end ? BigEndian(stream, i, 2) : 0;
            const std::size_t size = marker == 0xFF91 ? 6 : marker == 0xFF92 ? 2 : 1;
            if (marker == 0xFF91) inHeader = false; // SOP stays with the body
            // EPH is still written to the headers, since inHeader changes only after the copy. The
            // next SOP then opens a new header.
            Bytes& to = inHeader ? headers : bodies;
            if (size == 1 || keepsMarkers)
                to.insert(to.end(), stream.begin() + static_cast<std::ptrdiff_t>(i),
                          stream.begin() + static_cast<std::ptrdiff_t>(i + size));
            if (size > 1) inHeader = marker == 0xFF91;
            i += size;
        }
        // PPM puts the length of each tile-part's headers in front of them; PPT has no such
        // length, because its segments already sit in their tile-part. The PPM data is later cut
        // every 77 bytes regardless of these borders, so even a length may be split between
        // segments.
        Append(allHeaders, static_cast<uint32_t>(headers.size()), 4);
        Append(allHeaders, headers);

        Bytes part(stream.begin() + static_cast<std::ptrdiff_t>(position),
                   stream.begin() + static_cast<std::ptrdiff_t>(data));
        if (!intoMainHeader) Append(part, PackedSegments(0xFF61, headers, 100));
        Append(part, 0xFF93, 2);
        Append(part, bodies);
        // The part has become shorter or longer by what was moved, so its length field has to be
        // written anew. Otherwise the decoder would look for the next tile-part in the wrong
        // place.
        for (int i = 0; i < 4; ++i) part[6 + i] = static_cast<uint8_t>(part.size() >> 8 * (3 - i));
        Append(tileParts, part);
        position = end;
    }
    Bytes out = mainHeader;
    if (intoMainHeader) Append(out, PackedSegments(0xFF60, allHeaders, 77));
    Append(out, tileParts);
    Append(out, 0xFFD9, 2);
    return out;
}

// A gray picture in tiles that go from top to bottom, of packets that hold nothing: a byte for each.
struct Blank {
    uint32_t width, height, rowStep = 1;
    uint32_t tileWidth = width;
    uint32_t progression = 0, layers = 1, levels = 0;
    uint32_t precinctSize = 15; // its exponent, in both directions
    uint32_t packets = 0;       // of each tile
    uint32_t changes = 0;       // of the progression, each through all packets
};

// Writes the segments by hand: SIZ, COD, QCD, POC if there are changes, then a single tile-part
// for each tile. A packet whose first bit is 0 is empty, so each zero byte behind SOD is one
// complete packet.
Bytes Spell(const Blank& blank) {
    Bytes out;
    Append(out, 0xFF4FFF51, 4);
    Append(out, 41, 2);
    Append(out, 0, 2);
    for (const uint32_t size : {blank.width, blank.height, 0u, 0u, blank.tileWidth, blank.height, 0u, 0u})
        Append(out, size, 4);
    Append(out, 1, 2);
    // The component has 8 bits without sign, stored as 7, a horizontal step of 1 and rowStep as
    // the vertical one.
    Append(out, 7 << 16 | 1 << 8 | blank.rowStep, 3);
    Append(out, 0xFF52, 2);
    // 12 bytes of fixed fields and one precinct size for each of the levels + 1 resolutions. The 1
    // in front of the progression announces these sizes.
    Append(out, 13 + blank.levels, 2);
    Append(out, 1 << 8 | blank.progression, 2);
    Append(out, blank.layers, 2);
    // Two fields at once: the high byte is the component transform, 0 for none, the low one the
    // number of levels.
    Append(out, blank.levels, 2);
    Append(out, 0x04040001, 4);
    // Times 17 puts the exponent into both halves of the byte: 3 becomes 0x33, precincts of 8 by
    // 8.
    for (uint32_t level = 0; level <= blank.levels; ++level) Append(out, blank.precinctSize * 17, 1);
    Append(out, 0xFF5C, 2);
    Append(out, 4 + 3 * blank.levels, 2);
    // The same byte serves twice: first as the style, no quantization with two guard bits, then as
    // exponent 8 for each of the 3 * levels + 1 subbands.
    Append(out, Bytes(2 + 3 * blank.levels, 0x40));
    if (blank.changes > 0) {
        Append(out, 0xFF5F, 2);
        Append(out, 2 + 7 * blank.changes, 2);
    }
    for (uint32_t change = 0; change < blank.changes; ++change) {
        Append(out, 0, 2);
        Append(out, blank.layers, 2);
        // Each change starts at resolution 0 and component 0 and runs to the end of layers,
        // resolutions and components, so all changes after the first meet packets already read.
        Append(out, (blank.levels + 1) << 16 | 1 << 8 | blank.progression, 3);
    }
    for (uint32_t tile = 0; tile * blank.tileWidth < blank.width; ++tile) {
        Append(out, 0xFF90000A, 4);
        Append(out, tile, 2);
        // 12 bytes for SOT and 2 for SOD precede the packets.
        Append(out, 14 + blank.packets, 4);
        Append(out, 0x0001FF93, 4);
        Append(out, Bytes(blank.packets));
    }
    return out;
}

struct Case {
    const char* name;
    const char* options;
    std::size_t channels = 3;
    uint32_t maximum = 255;
};

// GoogleTest finds this by the argument's type and prints the options instead of the raw bytes of
// the struct.
void PrintTo(const Case& c, std::ostream* out) {
    *out << c.options;
}

class LosslessStream : public testing::TestWithParam<Case> {};

// The odd size of 123 by 87 makes subbands, tiles and code-blocks end in uneven remainders.
// Wherever the options list rates, the last is 1, which makes the final layer lossless; without
// that the comparison couldn't be exact.
TEST_P(LosslessStream, ComesBackExact) {
    const Case& c = GetParam();
    const std::vector<Plane> picture = Picture(123, 87, c.channels, c.maximum);
    Decoder decoder(Encode(picture, c.maximum, c.options));
    ASSERT_EQ(decoder.result, JP2_Success);
    EXPECT_EQ(decoder.Image(), picture);
    EXPECT_EQ(decoder.result, JP2_Success);
    EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), 0u);
}

INSTANTIATE_TEST_SUITE_P(
    Options, LosslessStream,
    testing::Values(Case{"Plain", ""}, Case{"OneLevel", "-n 1", 1}, Case{"Bitonal", "", 1, 1},
                    Case{"Deep", "", 3, 65535}, Case{"TwelveBits", "-r 10,1", 1, 4095},
                    Case{"Tiles", "-t 50,33 -d 7,11 -T 3,5 -p RLCP"},
                    Case{"PrecinctsByPosition", "-c [32,16],[16,32] -t 64,64 -p RPCL -SOP"},
                    Case{"PositionFirst", "-c [16,16],[32,32] -d 13,9 -p PCRL -EPH"},
                    Case{"ComponentFirst", "-c [64,32] -p CPRL -r 9,3,1 -b 16,8"},
                    Case{"TilePartsByLayer", "-TP L -r 20,5,1 -PLT -TLM"},
                    Case{"TilePartsByResolution", "-TP R -p RLCP"},
                    Case{"ProgressionChanges", "-r 8,1 -POC T1=0,0,2,3,3,RLCP/T1=3,0,2,6,3,PCRL"},
                    Case{"RegionOfInterest", "-ROI c=0,U=7 -mct 0"}, Case{"TerminatedPasses", "-M 4 -r 6,1"},
                    Case{"Bypass", "-M 1 -b 32,32", 1, 65535}, Case{"BypassTerminated", "-M 5 -r 4,1"},
                    Case{"OtherCoderStyles", "-M 58"}),
    [](const auto& info) { return info.param.name; });

// The second set of options adds several tiles, tile-parts and precincts, so headers must be
// matched to the right tile-part and not just read in one run.
TEST(Decoder, ReadsPacketHeadersFromPackedSegments) {
    const std::vector<Plane> picture = Picture(123, 87, 3, 255);
    for (const char* options : {"-SOP -EPH -r 8,1", "-SOP -EPH -r 9,2,1 -t 64,50 -TP R -p RPCL -c [32,32]"}) {
        const Bytes stream = Encode(picture, 255, options);
        for (bool intoMainHeader : {false, true}) {
            Decoder decoder(PackHeaders(stream, intoMainHeader));
            EXPECT_EQ(decoder.Image(), picture) << options << (intoMainHeader ? " PPM" : " PPT");
            EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), 0u) << options;
        }
    }
}

// In an even picture nothing but the first packet has a body.
TEST(Decoder, EmptyPacketsBehindTheLastBodyAreThere) {
    const std::vector<Plane> even{{64, 64, std::vector<int32_t>(64 * 64, 77)}};
    for (const bool intoMainHeader : {false, true}) {
        // Without markers the later packets leave no byte behind SOD. Reaching the end of the tile
        // data must therefore not count as missing packets while packed headers remain. No -c
        // option may be added here, as PackHeaders looks for a COD segment without precinct sizes.
        Decoder decoder(PackHeaders(Encode(even, 255, "-SOP -EPH"), intoMainHeader, false));
        EXPECT_EQ(decoder.Image(), even);
        EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), 0u);
    }
}

// The reference is the decoder's own whole image, because -I -r 4 loses data. With tiles of 40 by
// 30, the region from 38, 29 to 83, 61 cuts through three columns and three rows of tiles; the
// last region is the single sample in the corner.
TEST(Decoder, DeliversRegionsThatFitTheWholeImage) {
    const std::vector<Plane> picture = Picture(123, 87, 3, 255);
    for (const char* options : {"-t 40,30 -n 4", "-I -r 4", "-t 50,33 -d 7,11 -T 3,5"}) {
        Decoder decoder(Encode(picture, 255, options));
        const std::vector<Plane> whole = decoder.Image();
        for (const JP2_Region& region : {JP2_Region{0, 123, 0, 30}, JP2_Region{0, 123, 30, 87},
                                         JP2_Region{38, 83, 29, 61}, JP2_Region{122, 123, 86, 87}}) {
            const std::vector<Plane> part = decoder.Region(region);
            for (std::size_t c = 0; c < part.size(); ++c)
                EXPECT_EQ(part[c], whole[c].Cut(region.x0, region.x1, region.y0, region.y1))
                    << options << region.y0;
        }
        decoder.Region({200, 210, 0, 10});
        EXPECT_EQ(decoder.result, JP2_Invalid_Region);
    }
}

// Bands of rows, as a reader of large pictures asks for them, neither miss nor repeat a row of a smaller
// component.
TEST(Decoder, BandsCoverSubsampledComponents) {
    const Scratch scratch;
    std::ofstream raw(scratch / "in.raw", std::ios::binary);
    for (int i = 0; i < 32 * 21 + 2 * 16 * 11; ++i) raw.put(static_cast<char>(i));
    // Flushes the file before the encoder opens it.
    raw.close();
    const std::string command = "opj_compress -i " + scratch / "in.raw" + " -o " + scratch / "out.j2k" +
                                " -F 32,21,3,8,u@1x1:2x2:2x2 -n 3 -mct 0 > /dev/null 2>&1";
    ASSERT_EQ(std::system(command.c_str()), 0);
    Decoder decoder(ReadFile(scratch / "out.j2k"));
    const std::vector<Plane> whole = decoder.Image();
    ASSERT_EQ(whole.at(1).height, 11u);
    std::vector<int32_t> chroma;
    for (const auto& [y0, y1] :
         {std::pair(0u, 5u), std::pair(5u, 6u), std::pair(6u, 7u), std::pair(7u, 21u)}) {
        const std::vector<Plane> band = decoder.Region({0, 32, y0, y1});
        // The samples are unsigned, so a negative value can only mark a place for which nothing
        // was delivered. Dropping these leaves the rows that did arrive, in order.
        std::copy_if(band[1].values.begin(), band[1].values.end(), std::back_inserter(chroma),
                     [](int32_t value) { return value >= 0; });
    }
    EXPECT_EQ(chroma, whole[1].values);
}

// Both shrunk to some 100 samples each way. Whoever asked each row of the grid for samples, in each tile,
// would be busy for an hour.
TEST(Decoder, PassesOverRowsWithoutSamples) {
    // The component has 6553600 by 16843009 samples in 100 tiles. Shrunk by 65536 and rounded up,
    // that is 100 by 258. With 16 levels each tile should have 17 packets but gets one: in
    // progression 1 the lowest resolution comes first, and no other is needed at this size. Empty
    // packets leave all coefficients at 0, which is the middle gray 128.
    Decoder decoder(Spell({.width = 100 << 16,
                           .height = UINT32_MAX,
                           .rowStep = 255,
                           .tileWidth = 1 << 16,
                           .progression = 1,
                           .levels = 16,
                           .packets = 1}));
    ASSERT_EQ(decoder.Set(JP2_PROP_REDUCE, 1 << 16), JP2_Success);
    EXPECT_EQ(decoder.Image(), (std::vector<Plane>{{100, 258, std::vector<int32_t>(25800, 128)}}));
    EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), 0u);
}

// Next to nothing in compressed data could ask for any number of them.
TEST(Decoder, ReadsNoMorePrecinctsAndPacketsThanSamplesExplain) {
    const struct {
        Blank blank;
        bool isRead;
    } cases[] = {
        {{.width = 250, .height = 250, .precinctSize = 0, .packets = 250 * 250}, true},
        {{.width = 300, .height = 300, .precinctSize = 0, .packets = 300 * 300}, false},
        {{.width = 2600, .height = 2600, .precinctSize = 3, .packets = 325 * 325}, true},
        {{.width = 3000, .height = 3000, .precinctSize = 3, .packets = 375 * 375}, false},
        {{.width = 16, .height = 16, .layers = 20000, .levels = 5, .packets = 6 * 20000}, true},
        {{.width = 16, .height = 16, .layers = 30000, .levels = 5, .packets = 6 * 30000}, false},
        {{.width = 16, .height = 16, .layers = 1000, .packets = 1000, .changes = 100}, true},
        {{.width = 16, .height = 16, .layers = 1000, .packets = 1000, .changes = 200}, false},
    };
    for (const auto& [blank, isRead] : cases) {
        Decoder decoder(Spell(blank));
        decoder.Image();
        EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), isRead ? 0u : 1u) << blank.width << ' ' << blank.levels;
    }
}

TEST(Decoder, ReducesAndEnlarges) {
    // A plane that rises evenly stays one at every size.
    std::vector<Plane> ramp{{64, 48, {}}};
    for (int y = 0; y < 48; ++y)
        for (int x = 0; x < 64; ++x) ramp[0].values.push_back(2 * x + 2 * y);
    Decoder decoder(Encode(ramp, 255, "-n 3"));
    // Three resolutions allow two halvings, so factor 16 needs two more. A reduced sample stands
    // for factor samples each way, so it may lie anywhere within the block's rise; hence the
    // tolerance of 2 * factor.
    for (uint32_t factor : {2, 4, 16}) { // two halvings by the wavelet, the rest by averaging
        ASSERT_EQ(decoder.Set(JP2_PROP_REDUCE, factor), JP2_Success);
        const Plane small = decoder.Image()[0];
        ASSERT_EQ(small.width, 64 / factor);
        ASSERT_EQ(small.height, 48 / factor);
        for (uint32_t y = 0; y < small.height; ++y)
            for (uint32_t x = 0; x < small.width; ++x)
                EXPECT_NEAR(small.values[y * small.width + x], 2 * (x + y) * factor, 2 * factor) << factor;
    }
    // Replaces the reduction by 16 set before: the width is 64 * 4, not a fraction of it.
    ASSERT_EQ(decoder.Set(JP2_PROP_ENLARGE, 4), JP2_Success);
    const Plane large = decoder.Image()[0];
    ASSERT_EQ(large.width, 256u);
    // The last source samples lie at 47 * 4 = 188 and 63 * 4 = 252. Beyond them there is no
    // neighbour towards which the ramp could go on rising, so these rows and columns are left out.
    for (uint32_t y = 0; y < 188; ++y)
        for (uint32_t x = 0; x < 252; ++x) EXPECT_NEAR(large.values[y * 256 + x], (x + y) / 2, 1);

    EXPECT_EQ(decoder.Set(JP2_PROP_REDUCE, 3), JP2_Invalid_Property_Value);
    EXPECT_EQ(decoder.Set(JP2_PROP_REDUCE, 0), JP2_Invalid_Property_Value);
    EXPECT_EQ(decoder.Set(JP2_PROP_ENLARGE, 0), JP2_Invalid_Property_Value);
    EXPECT_EQ(decoder.Set(JP2_PROP_ENLARGE, 64), JP2_Scale_Factor_Is_Too_Large);
}

// With one row there is no second one to interpolate with, and the added row must repeat it.
TEST(Decoder, EnlargesASingleRow) {
    std::vector<Plane> row{{16, 1, std::vector<int32_t>(16, 77)}};
    Decoder decoder(Encode(row, 255, "-n 1"));
    ASSERT_EQ(decoder.Set(JP2_PROP_ENLARGE, 2), JP2_Success);
    EXPECT_EQ(decoder.Image()[0], (Plane{32, 2, std::vector<int32_t>(64, 77)}));
}

// What is missing at the end only costs quality.
TEST(Decoder, MakesThePictureOfACutFile) {
    const std::vector<Plane> picture = Picture(123, 87, 1, 255);
    // Five quality layers, the last one lossless. A longer piece of the stream must give a
    // strictly smaller mean error, and the whole stream none at all.
    const Bytes stream = Encode(picture, 255, "-r 40,20,10,5,1");
    double errorBefore = 1e9;
    for (std::size_t percent : {10, 30, 60, 100}) {
        Decoder decoder(Bytes(stream.begin(),
                              stream.begin() + static_cast<std::ptrdiff_t>(stream.size() * percent / 100)));
        const Plane plane = decoder.Image().at(0);
        ASSERT_EQ(decoder.result, JP2_Success);
        EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), percent < 100 ? 1u : 0u);
        double error = 0;
        for (std::size_t i = 0; i < plane.values.size(); ++i)
            error +=
                std::abs(plane.values[i] - picture[0].values[i]) / static_cast<double>(plane.values.size());
        EXPECT_LT(error, errorBefore) << percent;
        errorBefore = error;
    }
    EXPECT_EQ(errorBefore, 0);
}

// Each tile has a part for each of its two resolutions.
TEST(Decoder, TellsWhereTilePartsAreMissing) {
    Bytes stream = Encode(Picture(64, 64, 1, 255), 255, "-t 64,32 -n 2 -TP R -p RLCP");
    std::vector<std::size_t> parts;
    // Finds SOT by marker and length, 0xFF90 and 10. Packet data can't contain 0xFF90, so there
    // are no false hits.
    for (std::size_t i = 0; i + 4 < stream.size(); ++i)
        if (BigEndian(stream, i, 4) == 0xFF90000A) parts.push_back(i);
    ASSERT_EQ(parts.size(), 4u);
    // The cuts must go from back to front, as the stream only gets shorter. Without parts[3] the
    // lower tile lacks its second resolution, without parts[2] it is gone entirely. The upper tile
    // stays complete, so only the region at 32 reports missing data: y / 32 is 0 or 1.
    for (const std::size_t last : {3, 2}) {
        stream.resize(parts[last]);
        Decoder decoder(stream);
        for (const uint32_t y : {0u, 32u}) {
            decoder.Region({0, 64, y, y + 32});
            EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), y / 32) << last;
        }
        decoder.Image();
        EXPECT_EQ(decoder.result, JP2_Success);
        EXPECT_EQ(decoder.Get(JP2_PROP_LACKS_DATA), 1u) << last;
    }
}

TEST(Decoder, TakesAllMemoryFromItsCaller) {
    const Bytes stream = Encode(Picture(123, 87, 3, 255), 255, "-t 64,64");
    // Any allocation from the default resource now throws, so a container that wasn't given the
    // handle's memory shows up. The setting holds for the whole process and has to be put back for
    // the tests that follow.
    std::pmr::memory_resource* usual = std::pmr::set_default_resource(std::pmr::null_memory_resource());
    Decoder decoder(stream);
    decoder.Image();
    std::pmr::set_default_resource(usual);
    EXPECT_EQ(decoder.result, JP2_Success);
}

TEST(Decoder, RefusesWhatItCannotDecode) {
    const Bytes stream = Encode(Picture(40, 40, 1, 255), 255, "");
    // Changes one byte in a fresh copy, so the cases don't add up. The offset counts from the
    // marker: 2 bytes of marker and 2 of length come before the first field. In COD, 4 is
    // therefore the style, 5 the progression and 9 the number of levels.
    const auto withByte = [&](uint32_t marker, std::size_t offset, uint8_t value) {
        Bytes changed = stream;
        std::size_t position = 2;
        while (BigEndian(stream, position, 2) != marker) position += 2 + BigEndian(stream, position + 2, 2);
        changed[position + offset] = value;
        return changed;
    };
    const auto start = [](Bytes bytes) { return Decoder(std::move(bytes)).result; };
    EXPECT_EQ(start(withByte(0xFF51, 41, 0)), JP2_Invalid_Marker);       // sub-sampling by 0
    EXPECT_EQ(start(withByte(0xFF51, 33, 1)), JP2_Invalid_Marker);       // image begins behind its tile
    EXPECT_EQ(start(withByte(0xFF52, 5, 9)), JP2_Invalid_Stream);        // unknown progression
    EXPECT_EQ(start(withByte(0xFF52, 9, 33)), JP2_Invalid_Stream);       // decomposition levels
    EXPECT_EQ(start(withByte(0xFF52, 10, 9)), JP2_Invalid_Stream);       // code-blocks too large
    EXPECT_EQ(start(withByte(0xFF52, 12, 0x40)), JP2_Not_Yet_Supported); // another block coder
    EXPECT_EQ(start(Bytes(stream.begin(), stream.begin() + 60)), JP2_Failure_Read);

    Bytes withoutTiles = stream;
    std::size_t position = 2;
    while (BigEndian(stream, position, 2) != 0xFF90) position += 2 + BigEndian(stream, position + 2, 2);
    // Keeps the SOT marker but nothing behind it. The main header is complete, so starting
    // succeeds, and the error comes only when the image is decoded.
    withoutTiles.resize(position + 2);
    Decoder decoder(withoutTiles);
    ASSERT_EQ(decoder.result, JP2_Success);
    decoder.Image();
    EXPECT_EQ(decoder.result, JP2_Invalid_Stream);
}

TEST(Decoder, AnswersWrongCallsWithTheirCodes) {
    JP2_Decompress_Handle* none = nullptr;
    // The failed start leaves the pointer null, which the next call must refuse.
    EXPECT_EQ(JP2_Decompress_Start(&none, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
              JP2_Read_Callback_Undefined);
    EXPECT_EQ(JP2_Decompress_End(none), JP2_Invalid_Handle);

    Decoder decoder(Encode(Picture(40, 40, 3, 255), 255, "-I -n 4 -b 32,16 -SOP -p RPCL -r 9,3"));
    // Gives back the value or, on failure, the error code, so one table can hold both kinds of
    // answer.
    const auto get = [&](int32_t id, int32_t tile, int16_t component) {
        uintptr_t value = 0;
        const int32_t result = JP2_Decompress_Get_Property(decoder.handle, id, &value, tile, component);
        return result == JP2_Success ? static_cast<int32_t>(value) : result;
    };
    // The expected values follow from the options: -n 4 means four resolutions and so 3 levels,
    // -SOP without -EPH gives 1, RPCL is progression 2, and two rates make two layers. Indices are
    // checked only where they matter: the color space ignores -9, and the width ignores tile 1 but
    // not component 3, while the layers refuse tile 1.
    const struct {
        int32_t id, tile;
        int16_t component;
        int32_t answer;
    } questions[] = {{JP2_PROP_COLOR_SPACE, -9, -9, JP2_COLOR_SRGB},
                     {JP2_PROP_LEVELS, 0, 2, 3},
                     {JP2_PROP_CODEBLOCK_WIDTH, 0, 0, 32},
                     {JP2_PROP_CODEBLOCK_HEIGHT, 0, 0, 16},
                     {JP2_PROP_REVERSIBLE, 0, 0, 0},
                     {JP2_PROP_QUANTIZATION_STYLE, 0, 0, 2},
                     {JP2_PROP_SOP_EPH, 0, 0, 1},
                     {JP2_PROP_PROGRESSION, 0, 0, 2},
                     {JP2_PROP_LAYERS, 0, 0, 2},
                     {JP2_PROP_LAYERS, 1, 0, JP2_Invalid_Tile_Index},
                     {JP2_PROP_WIDTH, 1, 0, 40},
                     {JP2_PROP_WIDTH, 0, 3, JP2_Invalid_Component_Index},
                     {JP2_PROP_QUALITY, 0, 0, JP2_Compression_Only_Property},
                     {JP2_PROP_TARGET_SIZE, -1, -1, JP2_Compression_Only_Property},
                     {JP2_PROP_WEIGHTING_MODE, 0, 0, JP2_Invalid_Property_Key}};
    for (const auto& q : questions) EXPECT_EQ(get(q.id, q.tile, q.component), q.answer) << q.id;

    EXPECT_EQ(decoder.Set(JP2_PROP_LEVELS, 3), JP2_Read_Only_Property);
    EXPECT_EQ(decoder.Set(JP2_PROP_TLM, 1), JP2_Compression_Only_Property);
    EXPECT_EQ(decoder.Set(JP2_PROP_TILE_COUNT, 1), JP2_Invalid_Property_Key);
    EXPECT_EQ(decoder.Set(JP2_PROP_COLOR_SPACE, JP2_COLOR_GRAY), JP2_Invalid_Colorspace);

    // Any answer but 0 asks the decoder to stop. The lambda has to become a plain function pointer
    // before it can be cast to an integer.
    const auto cancel = [](void*, void*, uint32_t, uint32_t) -> int32_t { return 1; };
    decoder.Set(JP2_PROP_PROGRESS_CALLBACK,
                reinterpret_cast<uintptr_t>(static_cast<JP2_Progress_Callback>(cancel)));
    decoder.Image();
    EXPECT_EQ(decoder.result, JP2_Decompression_Cancelled);
}

} // namespace
