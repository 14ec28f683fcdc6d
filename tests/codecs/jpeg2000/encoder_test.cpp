// Whole pictures through the encoder, and what its codestreams say about themselves.
#include "encoding.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

namespace {

using Settings = std::vector<Encoder::Setting>;

// The fixed seed gives the same picture on each run. The mask keeps the low bits, so depth 5 gives
// values from 0 to 31; noise leaves a coder next to nothing to predict.
std::vector<Plane> Noise(uint32_t width, uint32_t height, std::size_t channels, uint32_t depth) {
    std::mt19937 random(7);
    std::vector<Plane> planes(channels, {width, height, {}});
    for (Plane& plane : planes)
        for (std::size_t i = 0; i < std::size_t{width} * height; ++i)
            plane.values.push_back(static_cast<int32_t>(random() & ((1u << depth) - 1)));
    return planes;
}

// Waves of different lengths with an edge and a little grain, as photographs have them.
std::vector<Plane> Photograph(uint32_t width, uint32_t height, std::size_t channels) {
    // Another fixed seed, so that the limits on size and error in the tests meet the same picture
    // on each run.
    std::mt19937 random(3);
    std::vector<Plane> planes(channels, {width, height, {}});
    for (std::size_t c = 0; c < channels; ++c)
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x) {
                // The channel number shifts the phase of the first wave, which makes channels
                // alike but not equal. The last term is an edge along the diagonal, 0.4 * 55 = 22
                // levels high.
                const double wave = std::sin(x * 0.05 + static_cast<double>(c)) * std::cos(y * 0.03) +
                                    0.5 * std::sin((x * y) * 0.0007) + (x > y ? 0.4 : 0);
                // The wave lies between -1.5 and 1.9, which gives 37 to 224, and the grain adds 0
                // to 8. The values thus fit 8 bits.
                planes[c].values.push_back(std::clamp(
                    static_cast<int32_t>(120 + 55 * wave) + static_cast<int32_t>(random() % 9), 0, 255));
            }
    return planes;
}

// The mean runs over the samples of all channels together. A sample that the decoder didn't
// deliver is still -1000000 and pushes the result far beyond the limits used here. Without any
// samples the quotient is not a number, which EXPECT_LT doesn't accept.
double MeanSquareError(const std::vector<Plane>& a, const std::vector<Plane>& b) {
    double sum = 0, count = 0;
    for (std::size_t c = 0; c < a.size(); ++c)
        for (std::size_t i = 0; i < a[c].values.size(); ++i, ++count)
            sum += std::pow(a[c].values[i] - b[c].values[i], 2);
    return sum / count;
}

// Reads up to four bytes, the highest first: 0xFF, 0x4F gives 0xFF4F. A position behind the end
// throws from at(), so a stream cut short fails the test instead of being read past its end.
uint32_t BigEndian(const Bytes& bytes, std::size_t position, int size) {
    uint32_t value = 0;
    for (int i = 0; i < size; ++i) value = value << 8 | bytes.at(position + static_cast<std::size_t>(i));
    return value;
}

// Where a marker stands in the stream, so that tests can read the fields behind it.
struct Segment {
    uint32_t marker;
    std::size_t position; // of the marker
};

// All marker segments; the packets are passed over.
std::vector<Segment> Segments(const Bytes& stream) {
    // The first marker has no length field, so it is entered by hand and the walk starts at byte
    // 2.
    std::vector<Segment> segments{{BigEndian(stream, 0, 2), 0}};
    std::size_t position = 2, tileEnd = 0;
    for (;;) {
        const uint32_t marker = BigEndian(stream, position, 2);
        segments.push_back({marker, position});
        if (marker == 0xFFD9) break;
        // The tile-part length stands 6 bytes behind the marker and counts from the marker itself.
        // A tile-part at 100 with length 500 ends at 600.
        if (marker == 0xFF90) tileEnd = position + BigEndian(stream, position + 6, 4);
        // Packets follow SOD without a length, so the walk jumps to the end noted at SOT. Other
        // segments have a length that counts its own two bytes but not the marker: SOT with length
        // 10 is followed by the next marker 12 bytes on.
        position = marker == 0xFF93 ? tileEnd : position + 2 + BigEndian(stream, position + 2, 2);
    }
    return segments;
}

// Turns the walk of Segments into one line of names, so a test can compare the presence and the
// order of segments at once. A marker without a name here shows up as "?" and breaks the
// comparison.
std::string Markers(const Bytes& stream) {
    std::string names;
    for (const Segment& segment : Segments(stream)) {
        const char* name = "?";
        switch (segment.marker) {
        case 0xFF4F:
            name = "SOC";
            break;
        case 0xFF51:
            name = "SIZ";
            break;
        case 0xFF52:
            name = "COD";
            break;
        case 0xFF53:
            name = "COC";
            break;
        case 0xFF55:
            name = "TLM";
            break;
        case 0xFF5C:
            name = "QCD";
            break;
        case 0xFF5D:
            name = "QCC";
            break;
        case 0xFF64:
            name = "COM";
            break;
        case 0xFF90:
            name = "SOT";
            break;
        case 0xFF93:
            name = "SOD";
            break;
        case 0xFFD9:
            name = "EOC";
            break;
        }
        names += (names.empty() ? "" : " ") + std::string(name);
    }
    return names;
}

} // namespace

// Noise goes through the encoder and the decoder and has to return bit for bit. No case sets
// JP2_PROP_REVERSIBLE, so this also holds the encoder to being lossless by default.
TEST(Jpeg2000Encoder, LosslessPicturesComeBackExactly) {
    struct Case {
        uint32_t width, height, depth;
        std::size_t channels;
        Settings settings;
    };
    // The depths reach from 1 to 28 bits and so use the three sample types of the callbacks. The
    // sizes include a single sample and a column one sample wide, the latter with more levels than
    // it could be halved.
    const Case cases[] = {
        {1, 1, 1, 1, {}},
        {1, 7, 5, 3, {{JP2_PROP_LEVELS, 7}}},
        {65, 33, 8, 4, {{JP2_PROP_LEVELS, 0}}},
        {130, 71, 12, 1, {{JP2_PROP_BIG_ENDIAN, 0}, {JP2_PROP_LAYERS, 31}}},
        {40, 40, 16, 3, {{JP2_PROP_WIDE_SAMPLES, 1}}},
        {30, 20, 28, 1, {}},
        // Saturated noise behind the colour transform needs more than the usual guard bits.
        {200, 131, 1, 3, {{JP2_PROP_CODEBLOCK_HEIGHT, 8}, {JP2_PROP_CODEBLOCK_WIDTH, 16}}},
        {90,
         81,
         8,
         3,
         {{JP2_PROP_IMAGE_X_OFFSET, 5},
          {JP2_PROP_IMAGE_Y_OFFSET, 3},
          {JP2_PROP_TILE_WIDTH, 37},
          {JP2_PROP_TILE_HEIGHT, 64},
          {JP2_PROP_PROGRESSION, 3},
          {JP2_PROP_SOP_EPH, 3}}},
        {90, 81, 8, 3, {{JP2_PROP_PROGRESSION, 1}, {JP2_PROP_LAYERS, 4}, {JP2_PROP_CODEBLOCK_STYLE, 62}}},
        {90, 81, 8, 1, {{JP2_PROP_PROGRESSION, 2}, {JP2_PROP_LAYERS, 3}, {JP2_PROP_CODEBLOCK_STYLE, 4}}},
        {90, 81, 8, 2, {{JP2_PROP_PROGRESSION, 4}, {JP2_PROP_CODEBLOCK_STYLE, 42}}},
    };
    for (const Case& test : cases) {
        // The distance from the start of the array is the index of the case, which a failure then
        // reports.
        SCOPED_TRACE(&test - cases);
        const std::vector<Plane> planes = Noise(test.width, test.height, test.channels, test.depth);
        Encoder encoder(planes, test.depth);
        const Bytes& stream = encoder.Image(test.settings);
        // Stops here if encoding failed, as decoding an incomplete stream would only add
        // misleading failures.
        ASSERT_EQ(encoder.result, JP2_Success);
        Decoder decoder(stream);
        EXPECT_EQ(decoder.Image(), planes);
        EXPECT_EQ(decoder.result, JP2_Success);
    }
}

// The second and third components have half the size of the first, rounded up: 101 by 81 becomes
// 51 by 41. The Encoder passes on width and height for each component, and the decoder must report
// them again.
TEST(Jpeg2000Encoder, ComponentsKeepTheirOwnSizes) {
    std::vector<Plane> planes = Noise(101, 81, 3, 8);
    planes[1] = planes[2] = Noise(51, 41, 1, 8)[0];
    Encoder encoder(planes, 8);
    Decoder decoder(encoder.Image({{JP2_PROP_COLOR_SPACE, JP2_COLOR_SYCC}, {JP2_PROP_TILE_WIDTH, 33}}));
    ASSERT_EQ(encoder.result, JP2_Success);
    const std::vector<Plane> decoded = decoder.Image();
    // Compared one by one, so that a failure names the component.
    for (std::size_t c = 0; c < planes.size(); ++c) EXPECT_EQ(decoded[c], planes[c]) << c;
}

// Our own decoder could share a mistake with the encoder. This test therefore needs
// `opj_decompress` of OpenJPEG on the path, and combines several options in one file to see that
// they are written as others read them.
TEST(Jpeg2000Encoder, AnotherDecoderAgrees) {
    const std::vector<Plane> planes = Photograph(150, 101, 3);
    Encoder encoder(planes, 8);
    const Bytes& file = encoder.Image({{JP2_PROP_FILE_FORMAT, JP2_FORMAT_JP2},
                                       {JP2_PROP_LAYERS, 3},
                                       {JP2_PROP_SOP_EPH, 3},
                                       {JP2_PROP_CODEBLOCK_STYLE, 46},
                                       {JP2_PROP_TILE_WIDTH, 64},
                                       {JP2_PROP_TLM, 1}});
    ASSERT_EQ(encoder.result, JP2_Success);
    std::string folder = (std::filesystem::temp_directory_path() / "jp2testXXXXXX").string();
    // mkdtemp writes the final name over the six X in place, hence the string that can be changed.
    ASSERT_TRUE(mkdtemp(folder.data()));
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // the command reads it.
    std::ofstream(folder + "/in.jp2", std::ios::binary)
        .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));
    const std::string command =
        "opj_decompress -i " + folder + "/in.jp2 -o " + folder + "/out.rawl > /dev/null 2>&1";
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::ifstream in(folder + "/out.rawl", std::ios::binary);
    const Bytes samples(std::istreambuf_iterator<char>(in), {});
    // Removed before the comparison, so that a mismatch leaves nothing behind. If the command
    // wrote no file, `samples` is empty and the comparison fails.
    std::filesystem::remove_all(folder);

    Bytes expected; // plane after plane
    for (const Plane& plane : planes)
        expected.insert(expected.end(), plane.values.begin(), plane.values.end());
    EXPECT_EQ(samples, expected);
}

TEST(Jpeg2000Encoder, WritesOnlyTheSegmentsThatAreNeeded) {
    Encoder plain(Noise(20, 20, 1, 8), 8);
    const Bytes& stream = plain.Image();
    EXPECT_EQ(Markers(stream), "SOC SIZ QCD COD COM SOT SOD EOC");
    // SOC takes bytes 0 and 1, the SIZ marker 2 and 3, and its length follows at 4. The length is
    // 38 bytes and 3 for each component: 38 + 3 * 1 = 41.
    EXPECT_EQ(BigEndian(stream, 4, 2), 41u);
    // SIZ ends at 4 + 41 = 45, where QCD begins. Its length 0x13 = 19 is made of 2 bytes for the
    // length, 1 for the style and 1 for each of the 3 * 5 + 1 = 16 subbands of five levels.
    EXPECT_EQ(BigEndian(stream, 45, 4), 0xFF5C0013u);

    // One component codes otherwise, and so does the second of three tiles.
    Encoder varied(Noise(90, 20, 4, 8), 8);
    // A width of 90 in tiles of 30 gives three tiles. The tile or component left at -1 means that
    // a setting isn't limited to one.
    varied.Set(JP2_PROP_TILE_WIDTH, 30);
    varied.Set(JP2_PROP_TLM, 1);
    // Component 2 gets a COC for its code-blocks, and component 1 a QCC for its guard bits. Tile 1
    // gets a COD for its progression.
    varied.Set(JP2_PROP_CODEBLOCK_WIDTH, 32, -1, 2);
    varied.Set(JP2_PROP_GUARD_BITS, 3, -1, 1);
    varied.Set(JP2_PROP_PROGRESSION, 1, 1);
    const Bytes& tiled = varied.Image();
    // The COC appears again in the second tile: a COD in a tile header outranks the COC of the
    // main header, so component 2 would lose its code-block width without it.
    EXPECT_EQ(Markers(tiled), "SOC SIZ QCD QCC COD COC COM TLM SOT SOD SOT COD COC SOD SOT SOD EOC");
    std::size_t lengths = 0;
    for (const Segment& segment : Segments(tiled)) {
        // The entries begin 6 bytes behind the TLM marker, after the length and two single bytes.
        // TLM precedes the tile-parts, so `lengths` is set before the first SOT needs it.
        if (segment.marker == 0xFF55) lengths = segment.position + 6;
        if (segment.marker != 0xFF90) continue;
        // Entries of 4 bytes hold a length and no tile number, so they must follow the order of
        // the tile-parts. Each is compared with the length in its SOT.
        EXPECT_EQ(BigEndian(tiled, lengths, 4), BigEndian(tiled, segment.position + 6, 4));
        lengths += 4;
    }
}

// Runs through the five progressions; whatever the order of the packets, their numbers have to
// count up from 0 in the order of writing.
TEST(Jpeg2000Encoder, NumbersPacketsInTheOrderTheyAreWritten) {
    for (uintptr_t progression = 0; progression < 5; ++progression) {
        Encoder encoder(Photograph(64, 64, 3), 8);
        const Bytes& stream = encoder.Image({{JP2_PROP_SOP_EPH, 1},
                                             {JP2_PROP_PROGRESSION, progression},
                                             {JP2_PROP_LAYERS, 2},
                                             {JP2_PROP_LEVELS, 2}});
        uint32_t number = 0;
        // Looks for the SOP marker 0xFF91 with its length 4, followed by the packet number.
        // Packets can't contain a code above 0xFF8F by chance, so a search byte by byte is enough.
        // The bound leaves room for the six bytes read.
        for (std::size_t i = 0; i + 6 <= stream.size(); ++i) {
            if (BigEndian(stream, i, 4) != 0xFF910004) continue;
            EXPECT_EQ(BigEndian(stream, i + 4, 2), number++);
        }
        // Three components, three resolutions from two levels, and two layers make 18 packets,
        // with one precinct per resolution.
        EXPECT_EQ(number, 3u * 3 * 2);
    }
}

TEST(Jpeg2000Encoder, QualityTradesErrorForSize) {
    const std::vector<Plane> planes = Photograph(256, 200, 3);
    // The start values let the first quality pass in any case; from then on each quality is
    // compared with the one before it.
    double lastError = 1e9;
    std::size_t lastSize = 0;
    for (const uintptr_t quality : {10, 50, 75, 95}) {
        Encoder encoder(planes, 8);
        // Settings are applied in the order given. The wavelet path comes first because it decides
        // which qualities are allowed.
        const Bytes& stream = encoder.Image({{JP2_PROP_REVERSIBLE, 0}, {JP2_PROP_QUALITY, quality}});
        ASSERT_EQ(encoder.result, JP2_Success);
        const double error = MeanSquareError(Decoder(stream).Image(), planes);
        EXPECT_LT(error, lastError);
        EXPECT_GT(stream.size(), lastSize);
        lastError = error;
        lastSize = stream.size();
    }
    // These are the figures of quality 95. The picture has 256 * 200 * 3 = 153600 bytes, so the
    // file must stay below 51200.
    EXPECT_LT(lastError, 8);
    EXPECT_LT(lastSize, 256u * 200 * 3 / 3);
}

// The same samples are encoded twice at the same quality, once declared as a colour space and once
// as gray. Only the declaration differs, so a smaller file shows that the encoder spends less on
// the colour channels.
TEST(Jpeg2000Encoder, ColoursTakeLessThanGrayOfTheSameQuality) {
    const std::pair<uint32_t, std::size_t> cases[] = {
        {JP2_COLOR_SYCC, 3}, {JP2_COLOR_LAB, 3}, {JP2_COLOR_CMYK, 4}};
    for (const auto& [colors, components] : cases) {
        const std::vector<Plane> planes = Photograph(256, 200, components);
        // Returns the size of the file and checks on the way that the saving didn't ruin the
        // picture. Lab has a call of its own for its parameters, while the other spaces are a
        // plain property.
        const auto code = [&](uint32_t space) {
            Encoder encoder(planes, 8);
            encoder.Set(JP2_PROP_FILE_FORMAT, JP2_FORMAT_JPX);
            if (space == JP2_COLOR_LAB)
                JP2_Compress_Set_Lab_Parameters(encoder.handle, nullptr);
            else
                encoder.Set(JP2_PROP_COLOR_SPACE, space);
            encoder.Image({{JP2_PROP_REVERSIBLE, 0}, {JP2_PROP_QUALITY, 75}});
            EXPECT_EQ(encoder.result, JP2_Success);
            EXPECT_LT(MeanSquareError(Decoder(encoder.bytes).Image(), planes), 20) << space;
            return encoder.bytes.size();
        };
        // At least a tenth must be saved: if gray takes 50000 bytes, the colours must take less
        // than 45000.
        EXPECT_LT(code(colors), code(JP2_COLOR_GRAY) * 9 / 10) << colors;
    }
}

TEST(Jpeg2000Encoder, ShallowSamplesSurviveEitherQuantisation) {
    for (const uintptr_t style : {1, 2}) {
        std::vector<Plane> planes = Photograph(64, 50, 1);
        // Brings 8 bits down to 4, as the encoder is told: 200 becomes 12.
        for (int32_t& value : planes[0].values) value >>= 4;
        Encoder encoder(planes, 4);
        const Bytes& stream = encoder.Image({{JP2_PROP_REVERSIBLE, 0}, {JP2_PROP_QUANTIZATION_STYLE, style}});
        ASSERT_EQ(encoder.result, JP2_Success);
        // Errors are whole numbers, so a mean below 0.1 means that fewer than one sample in ten is
        // off, even if only by one.
        EXPECT_LT(MeanSquareError(Decoder(stream).Image(), planes), 0.1) << style;
    }
}

// Tries 16 combinations of path, layers, tiles and size. The target is a hard upper limit, and the
// encoder must also make use of at least 95 percent of it: 4750 to 5000 bytes, or 19000 to 20000.
TEST(Jpeg2000Encoder, MeetsTheTargetSizeFromBelow) {
    const std::vector<Plane> planes = Photograph(256, 200, 3);
    for (const uintptr_t reversible : {0, 1})
        for (const uintptr_t layers : {1, 31})
            for (const uintptr_t tileWidth : {0, 100})
                for (const std::size_t target : {5000, 20000}) {
                    SCOPED_TRACE(testing::Message()
                                 << reversible << ' ' << layers << ' ' << tileWidth << ' ' << target);
                    Encoder encoder(planes, 8);
                    const std::size_t size = encoder
                                                 .Image({{JP2_PROP_REVERSIBLE, reversible},
                                                         {JP2_PROP_LAYERS, layers},
                                                         {JP2_PROP_TILE_WIDTH, tileWidth},
                                                         {JP2_PROP_TARGET_SIZE, target}})
                                                 .size();
                    ASSERT_EQ(encoder.result, JP2_Success);
                    EXPECT_LE(size, target);
                    EXPECT_GE(size, target * 95 / 100);
                    EXPECT_LT(MeanSquareError(Decoder(encoder.bytes).Image(), planes),
                              target == 5000 ? 400 : 60);
                }
    // When the target can't be met, the encoder has to say so instead of writing a larger file.
    Encoder tooSmall(planes, 8);
    tooSmall.Image({{JP2_PROP_TARGET_SIZE, 100}});
    EXPECT_EQ(tooSmall.result, JP2_Requested_File_Size_Too_Small);
}

// Codes returned by the callbacks must reach the caller unchanged, for input as well as for
// output.
TEST(Jpeg2000Encoder, PassesOnFailures) {
    const std::vector<Plane> planes = Noise(20, 20, 1, 8);
    Encoder input(planes, 8);
    input.inputResult = 7;
    input.Image();
    EXPECT_EQ(input.result, 7);
    input.inputResult = 0;
    // Calls the library directly, because Encoder::Image() does nothing more once `result` holds a
    // failure.
    EXPECT_EQ(JP2_Compress_Image(input.handle), JP2_Fatal); // half a picture can't be continued
    Encoder output(planes, 8);
    output.writeResult = JP2_Failure_Write;
    output.Image();
    EXPECT_EQ(output.result, JP2_Failure_Write);
}

// Rows handed over in pieces must give the same bytes as the picture at once. The cases include
// tile heights that don't divide 100 and a target size.
TEST(Jpeg2000Encoder, CodesRowsAsTheyCome) {
    const std::vector<Plane> planes = Noise(70, 100, 3, 8);
    const std::vector<std::vector<Encoder::Setting>> cases = {
        {},
        {{JP2_PROP_TILE_HEIGHT, 30}, {JP2_PROP_TLM, 1}},
        {{JP2_PROP_TILE_HEIGHT, 33}, {JP2_PROP_TILE_WIDTH, 40}},
        {{JP2_PROP_REVERSIBLE, 0}, {JP2_PROP_TARGET_SIZE, 3000}},
    };
    for (const std::vector<Encoder::Setting>& settings : cases) {
        Encoder atOnce(planes, 8), byRows(planes, 8);
        for (const Encoder::Setting& setting : settings) byRows.Set(setting.id, setting.value);
        // The counts are totals, not additions. Zero rows and the repeated 2 bring nothing new and
        // must still succeed.
        for (const uint32_t rows : {0u, 1u, 2u, 2u, 31u, 64u, 99u, 100u}) {
            // Set before the call, so that the input callback refuses rows that haven't been
            // announced yet.
            byRows.rowsThere = rows;
            EXPECT_EQ(JP2_Compress_Rows(byRows.handle, rows), JP2_Success) << rows;
        }
        // The settings went to `byRows` beforehand, so its Image() call just finishes the picture.
        EXPECT_EQ(byRows.Image(), atOnce.Image(settings));
        EXPECT_EQ(byRows.result, JP2_Success);
    }
}

// Refuses the first allocation, then the second, and so on, until a run needs fewer than that and
// succeeds. Any other result also ends the loop and fails below.
TEST(Jpeg2000Encoder, SurvivesEveryRefusedAllocation) {
    const std::vector<Plane> planes = Noise(40, 20, 3, 8);
    CountingMemory memory;
    int32_t result = JP2_Failure_Malloc;
    for (memory.refuse = 0; result == JP2_Failure_Malloc; ++memory.refuse) {
        memory.allocations = 0;
        {
            // Lives in its own block, so that the handle has ended before the memory still held is
            // checked.
            Encoder encoder(planes, 8, &memory);
            if (encoder.result == JP2_Success)
                encoder.Image({{JP2_PROP_TILE_WIDTH, 30},
                               {JP2_PROP_LAYERS, 2},
                               {JP2_PROP_FILE_FORMAT, JP2_FORMAT_JP2}});
            result = encoder.result;
        }
        ASSERT_EQ(memory.held, 0u);
    }
    EXPECT_EQ(result, JP2_Success);
    // The loop counts up once more after the successful run, so a value above 50 means that at
    // least 50 different allocations were refused.
    EXPECT_GT(memory.refuse, 50u);
}

TEST(Jpeg2000Encoder, HoldsOnlyCodedDataOfATallPicture) {
    const auto highest = [](uint32_t height) {
        CountingMemory memory;
        // The samples belong to the test and aren't counted; only what the library allocates is.
        Encoder encoder({{500, height, std::vector<int32_t>(std::size_t{500} * height, 9)}}, 8, &memory);
        encoder.Image();
        EXPECT_EQ(encoder.result, JP2_Success);
        return memory.highest;
    };
    // The extra height may cost 8000 * 500 / 20 = 200000 bytes, a twentieth of the 4000000
    // samples. An encoder that kept the rows themselves would exceed this.
    EXPECT_LT(highest(8000), highest(500) + 8000 * 500 / 20);
}
