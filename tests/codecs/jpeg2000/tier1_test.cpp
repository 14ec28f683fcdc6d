/*
 * Checks the block encoder and decoder of JPEG 2000 against each other, and the arithmetic coder
 * beneath them by itself. Coefficients travel as 32-bit words with the sign in the top bit and the
 * magnitude below it. The fixture encodes them, rebuilds from the pass lengths the segment list
 * the decoder needs, and decodes all passes or just the first few. What comes back is compared
 * with the input or with the value an unfinished block must give; one test feeds the decoder
 * random input instead.
 */
#include "codecs/jpeg2000/blockdecoder.h"
#include "codecs/jpeg2000/blockencoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

namespace {

struct Size {
    uint32_t width, height;
};

// The quotient lies strictly between 0 and 1, so the logarithm is finite and the magnitudes fall
// off exponentially with a mean near scale. At 0.3 only about one word in 28 is not 0. The cap of
// 5e8 keeps magnitudes below 2^29, clear of the sign bit. A zero never gets a sign, because a
// negative zero could not come back from the decoder.
std::vector<uint32_t> Noise(std::size_t count, double scale, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<uint32_t> coefficients(count);
    for (uint32_t& coefficient : coefficients) {
        const double tail = -std::log((random() + 1.0) / 4294967297.0);
        const uint32_t magnitude = static_cast<uint32_t>(std::min(tail * scale, 5e8));
        coefficient = magnitude | (magnitude != 0 && random() % 2 != 0 ? 0x80000000 : 0);
    }
    return coefficients;
}

class Tier1 : public testing::Test {
protected:
    JP2_Coded_Block Encode(const std::vector<uint32_t>& coefficients, Size size, uint8_t style,
                           JP2_Orientation orientation = JP2_Orientation::LL,
                           const JP2_T1_Distortion_Tables* distortion = nullptr) {
        std::copy(coefficients.begin(), coefficients.end(), m_encoder->Coefficients());
        return m_encoder->Encode({size.width, size.height, orientation, style, true, 1, distortion});
    }

    const uint32_t* Decode(const JP2_Coded_Block& block, std::size_t passes, Size size, uint8_t style,
                           JP2_Orientation orientation = JP2_Orientation::LL) {
        // At least one pass is needed, as the length is taken from the last one wanted. Cutting
        // the bytes there shows that the decoder needs nothing from later passes.
        m_bytes.assign(block.bytes.begin(), block.bytes.begin() + block.passes[passes - 1].length);
        m_segments.clear();
        uint32_t begin = 0;
        // Pass lengths count from the start of the block, segment lengths from the end of the
        // previous segment. Lengths 5, 9 and 12 give segments of 5, 4 and 3 bytes with one pass
        // each if every pass is terminated, otherwise a single segment of 12 bytes with three
        // passes.
        for (const JP2_Pass& pass : block.passes.first(passes)) {
            m_segments.push_back({pass.length - begin, 1});
            begin = pass.length;
        }
        if (!(style & JP2_STYLE_TERMINATE)) m_segments = {{begin, static_cast<uint32_t>(passes)}};
        return m_decoder->Decode({m_bytes, m_segments, block.bitplanes}, size.width, size.height, orientation,
                                 style);
    }

    std::unique_ptr<JP2_Block_Encoder> m_encoder = std::make_unique<JP2_Block_Encoder>();
    std::unique_ptr<JP2_Block_Decoder> m_decoder = std::make_unique<JP2_Block_Decoder>();
    std::vector<uint8_t> m_bytes;
    std::vector<JP2_Segment> m_segments;
};

// Decoded magnitudes are in halves, the lowest bit marking the middle of the last interval. A
// fully decoded 5 arrives as 11 and becomes 5 again; the sign bit is carried over unshifted.
uint32_t Index(uint32_t decoded) {
    return (decoded & 0x7FFFFFFF) >> 1 | (decoded & 0x80000000);
}

TEST_F(Tier1, EveryStyleComesBackExactly) {
    constexpr Size sizes[] = {{64, 64}, {1, 1}, {5, 3}, {17, 9}, {1024, 4}, {4, 1024}, {3, 62}};
    // Bit 0 of the style is never set here; the other five bits run through all their
    // combinations, and the orientation changes with each step. Heights such as 3, 9 and 62 leave
    // the last stripe of four rows incomplete.
    for (uint32_t style = 0; style < 64; style += 2) {
        for (const Size size : sizes) {
            for (const double scale : {0.3, 5.0, 3000.0, 1e8}) {
                const auto orientation = static_cast<JP2_Orientation>(style / 2 % 4);
                const auto coefficients = Noise(size.width * size.height, scale, style + size.width);
                const JP2_Coded_Block block =
                    Encode(coefficients, size, static_cast<uint8_t>(style), orientation);
                // Sparse noise can be all zeros, above all in the 1 x 1 block. There are no passes
                // then, and Decode would look for a last one.
                if (block.passes.empty()) continue;
                ASSERT_EQ(block.passes.back().length, block.bytes.size());
                const uint32_t* decoded =
                    Decode(block, block.passes.size(), size, static_cast<uint8_t>(style), orientation);
                for (std::size_t i = 0; i < coefficients.size(); ++i)
                    ASSERT_EQ(Index(decoded[i]), coefficients[i])
                        << "style " << style << ", " << size.width << " x " << size.height << ", at " << i;
            }
        }
    }
}

// Runs of columns without anything in them are coded several at a time.
TEST(MQCoder, ListOfDecisionsCodesLikeOneByOne) {
    std::mt19937 random(1);
    std::vector<uint8_t> decisions;
    for (uint32_t longest : {1u, 20u, 500u}) {
        for (int run = 0; run < 2000; ++run) {
            // A decision is twice its context plus the bit, so this is a run of zeros in the
            // run-length context. With longest at 1 the runs are empty and only the random
            // decisions remain.
            decisions.insert(decisions.end(), random() % longest, 2 * JP2_MQ_RUN_LENGTH);
            decisions.push_back(static_cast<uint8_t>(random() % (2 * JP2_MQ_CONTEXTS)));
        }
        // Until a run is what surprises.
        decisions.insert(decisions.end(), longest, 2 * JP2_MQ_RUN_LENGTH + 1);
        // The ones before this have shifted the context's estimate, so these zeros start out as
        // the less expected symbol.
        decisions.insert(decisions.end(), 100, 2 * JP2_MQ_RUN_LENGTH);
    }
    const auto encode = [&](std::size_t atOnce) {
        std::vector<uint8_t> output(2 * decisions.size() + 8);
        JP2_MQ_Encoder coder;
        // One byte stays free in front of the coder's output, which is why the size kept is
        // Stored() + 1.
        coder.Init(output.data() + 1);
        for (std::size_t i = 0; i < decisions.size(); i += atOnce)
            coder.Encode(std::span(decisions).subspan(i, std::min(atOnce, decisions.size() - i)));
        coder.Flush();
        output.resize(coder.Stored() + 1);
        return output;
    };
    const std::vector<uint8_t> oneByOne = encode(1);
    EXPECT_GT(oneByOne.size(), 500u);
    EXPECT_EQ(encode(decisions.size()), oneByOne);
    // Pieces of 1001 decisions end at arbitrary places, also within runs, and the last piece is
    // shorter.
    EXPECT_EQ(encode(1001), oneByOne);
}

TEST_F(Tier1, EmptyBlockTakesNoBytes) {
    const JP2_Coded_Block block = Encode(std::vector<uint32_t>(64), {8, 8}, 0);
    EXPECT_EQ(block.bitplanes, 0u);
    EXPECT_TRUE(block.bytes.empty());
    EXPECT_TRUE(block.passes.empty());
}

// A layer may end after any pass: the bytes up to its length must decode all that was coded by then, and the
// values must lie in the middle of what is still open.
TEST_F(Tier1, EveryPassLengthSuffices) {
    constexpr Size size = {32, 32};
    for (const uint8_t style : {0, int{JP2_STYLE_TERMINATE}, JP2_STYLE_TERMINATE | JP2_STYLE_RESET}) {
        for (unsigned seed = 0; seed < 20; ++seed) {
            const auto coefficients = Noise(size.width * size.height, 40, seed);
            const JP2_Coded_Block block = Encode(coefficients, size, style);
            // The first bit-plane has one pass and each later one three, so planes are complete
            // after 1, 4, 7 and so on passes.
            for (std::size_t passes = 1; passes <= block.passes.size(); passes += 3) {
                // Whole bit-planes, so that every sample is known down to the same bit.
                const uint32_t open = block.bitplanes - 1 - static_cast<uint32_t>(passes / 3);
                const uint32_t* decoded = Decode(block, passes, size, style);
                for (std::size_t i = 0; i < coefficients.size(); ++i) {
                    // With 3 bit-planes and 4 passes, one bit is open: a 5 is known as 4, and the
                    // result is 2 * 4 + 2 = 10 halves, the middle of 4 to 6. What is still 0 has
                    // no sign yet.
                    const uint32_t known = (coefficients[i] & 0x7FFFFFFF) >> open << open;
                    const uint32_t sign = coefficients[i] & 0x80000000;
                    const uint32_t expected = known == 0 ? 0 : (2 * known + (1u << open)) | sign;
                    ASSERT_EQ(decoded[i], expected) << "seed " << seed << ", after " << passes << " passes";
                }
            }
        }
    }
}

// Distortions are sums over what each pass decoded; with the reversible tables they add up to the energy.
TEST_F(Tier1, DistortionsAddUpToTheEnergy) {
    JP2_T1_Distortion_Tables tables{};
    // An entry stands for a magnitude of i / 64 in units of the current bit-plane, with 8192 for
    // an error of 1. A 5 in the plane of 4 is 1.25, entry 80, worth 12800; times 4 * 4 that is 25
    // * 8192.
    for (std::size_t i = 0; i < 128; ++i) {
        const double x = static_cast<double>(i) / 64;
        tables.reversibleSignificance[i] = static_cast<int32_t>(std::floor(x * x * 8192 + 0.5));
        tables.reversibleRefinement[i] = static_cast<int32_t>(std::floor((x - 1) * (x - 1) * 8192 + 0.5));
    }
    std::vector<uint32_t> coefficients(256);
    coefficients[3] = 5;
    coefficients[100] = 0x80000000 | 4;
    const JP2_Coded_Block block = Encode(coefficients, {16, 16}, 0, JP2_Orientation::LL, &tables);
    // Three bit-planes make 1 + 3 + 3 passes. Both values have their top bit in the first plane,
    // so the first pass alone accounts for 25 + 16.
    ASSERT_EQ(block.passes.size(), 7u);
    EXPECT_FLOAT_EQ(block.passes[0].distortion, 8192 * (25 + 16));
}

// Whatever headers and data claim, decoding ends, and stays within its memory (the sanitizers watch).
TEST_F(Tier1, SenselessDataDecodesToSomething) {
    std::mt19937 random(7);
    for (int round = 0; round < 3000; ++round) {
        m_bytes.resize(random() % 200);
        // 0xFF is made frequent because the byte after it is treated specially in MQ-coded data.
        for (uint8_t& byte : m_bytes) byte = static_cast<uint8_t>(random() % 4 == 0 ? 0xFF : random());
        m_segments.resize(random() % 20);
        // Segments often claim more than the 199 bytes there can be, and one in eight has an
        // arbitrary 32-bit length. Nothing is asserted about the result: returning is enough.
        for (JP2_Segment& segment : m_segments)
            segment = {random() % 8 == 0 ? static_cast<uint32_t>(random())
                                         : static_cast<uint32_t>(random() % 60),
                       static_cast<uint32_t>(random() % 30)};
        const Size size = {1 + static_cast<uint32_t>(random() % 64),
                           1 + static_cast<uint32_t>(random() % 64)};
        m_decoder->Decode({m_bytes, m_segments, static_cast<uint32_t>(random() % 40)}, size.width,
                          size.height, JP2_Orientation::HH, static_cast<uint8_t>(random() % 64));
    }
}

} // namespace
