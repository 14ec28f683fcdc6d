/*
 * Sends pictures line by line through the forward wavelet and the block encoder into a BlockStore,
 * then pulls them back out through the inverse. The reversible path must return every sample, the
 * irreversible one must stay within a tolerance both of a plain 9/7 transform and of the input.
 * Samples are held as doubles and converted to the type the component works in at the edge of each
 * transform. A component has to be built before use, and one store carries the coded blocks from
 * the forward to the inverse run. The last test restricts the inverse to a window and counts the
 * blocks it reads.
 */
#include "blockstore.h"
#include "codecs/jpeg2000/blockdecoder.h"
#include "codecs/jpeg2000/blockencoder.h"
#include "codecs/jpeg2000/quantise.h"
#include "codecs/jpeg2000/wavelet.h"

#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <vector>

namespace {

// The flags together select the sample type: int16_t if not wide, otherwise int32_t for the
// reversible and float for the irreversible transform.
struct Setting {
    bool reversible;
    bool wide;
    uint8_t levels;
};

JP2_Tile_Component MakeComponent(const JP2_Rect& bounds, const Setting& setting) {
    JP2_Tile_Component component(std::pmr::new_delete_resource());
    component.component.depth = 8;
    component.bounds = bounds;
    component.coding.levels = setting.levels;
    component.coding.reversible = setting.reversible;
    component.coding.quantization = setting.reversible ? JP2_Quantization::None : JP2_Quantization::Expounded;
    component.coding.xcb = component.coding.ycb = 3;
    component.wide = setting.wide;
    // Goes last, since the resolutions and bands used by the tests depend on the bounds and coding
    // parameters set above.
    component.Build();
    return component;
}

// Samples as the transforms see them, whatever their type.
using Samples = std::vector<double>;

template <typename T>
void Push(const JP2_Tile_Component& component, const Samples& samples, BlockStore& store) {
    // Declared ahead of the wavelet, which holds on to it by reference, so that it is destroyed
    // after it.
    const auto coder = std::make_unique<JP2_Block_Encoder>();
    JP2_Forward_Wavelet wavelet(std::pmr::new_delete_resource(), component, nullptr, *coder, store);
    const std::size_t width = component.bounds.Width();
    for (std::size_t y = 0; y < component.bounds.Height(); ++y) {
        // The row comes as void*, so T must be the type that belongs to the component's flags.
        // Each row is fetched, filled and then reported with Line_Written before the next one is
        // asked for.
        T* row = static_cast<T*>(wavelet.Next_Line());
        for (std::size_t x = 0; x < width; ++x) row[x] = static_cast<T>(samples[y * width + x]);
        ASSERT_EQ(wavelet.Line_Written(), JP2_Success);
    }
}

// Rows outside the window stay 0.
template <typename T>
void Pull(const JP2_Tile_Component& component, uint32_t resolution, BlockStore& store, Samples& samples) {
    // The result goes through a reference because the ASSERT macros of GoogleTest need a function
    // returning void. They leave only that function, so a caller goes on with however many samples
    // were collected.
    JP2_Inverse_Wavelet wavelet(std::pmr::new_delete_resource(), component, resolution, store);
    const JP2_Rect& bounds = component.resolutions[resolution].bounds;
    samples.clear();
    for (uint32_t y = 0; y < bounds.Height(); ++y) {
        void* row = nullptr;
        ASSERT_EQ(wavelet.Pull_Line(row), JP2_Success);
        const T* from = static_cast<const T*>(row);
        for (uint32_t x = 0; x < bounds.Width(); ++x)
            samples.push_back(from ? static_cast<double>(from[x]) : 0);
        // The caller may use the row as it likes.
        if (row) std::fill_n(static_cast<T*>(row), bounds.Width(), T{77});
    }
    // Starts out as something other than null, to prove that the call past the last line really
    // sets the row to null.
    void* row = &samples;
    ASSERT_EQ(wavelet.Pull_Line(row), JP2_Success);
    EXPECT_EQ(row, nullptr);
}

// Must select the same types as Inverse, because the rows are untyped and a mismatch would not be
// noticed by the compiler.
void Forward(const JP2_Tile_Component& component, const Samples& samples, BlockStore& store) {
    if (!component.wide)
        Push<int16_t>(component, samples, store);
    else if (component.coding.reversible)
        Push<int32_t>(component, samples, store);
    else
        Push<float>(component, samples, store);
}

// Resolution 0 is the smallest picture, and the number of levels gives the full size. The samples
// are packed row by row in the bounds of that resolution.
Samples Inverse(const JP2_Tile_Component& component, uint32_t resolution, BlockStore& store) {
    Samples samples;
    if (!component.wide)
        Pull<int16_t>(component, resolution, store, samples);
    else if (component.coding.reversible)
        Pull<int32_t>(component, resolution, store, samples);
    else
        Pull<float>(component, resolution, store, samples);
    return samples;
}

// The count is also the seed, so pictures with equally many samples get the same noise. An
// amplitude of 256 gives whole numbers from -128 to 127, which every sample type holds exactly.
Samples Noise(std::size_t count, double amplitude) {
    std::mt19937 random(static_cast<unsigned>(count));
    Samples samples(count);
    for (double& sample : samples) sample = std::floor((random() / 4294967296.0 - 0.5) * amplitude);
    return samples;
}

JP2_Rect At(uint32_t x, uint32_t y, uint32_t width, uint32_t height) {
    return {x, y, x + width, y + height};
}

TEST(Wavelet, ReversibleTransformReturnsEverySampleExactly) {
    // One counter covers all widths and heights from 1 to 17: 20 stands for 4 x 2. The origins
    // combine even and odd starts in both directions, since the parity of a coordinate decides
    // whether its sample ends up in the low or the high band.
    for (uint32_t size = 0; size < 17 * 17; ++size) {
        for (uint32_t origin = 0; origin < 4; ++origin) {
            for (const Setting setting : {Setting{true, false, 1}, {true, true, 3}, {true, false, 0}}) {
                const JP2_Rect bounds = At(origin % 2, 6 + origin / 2, size % 17 + 1, size / 17 + 1);
                const JP2_Tile_Component component = MakeComponent(bounds, setting);
                const Samples samples = Noise(std::size_t{bounds.Width()} * bounds.Height(), 256);
                BlockStore store;
                Forward(component, samples, store);
                ASSERT_EQ(Inverse(component, setting.levels, store), samples)
                    << bounds.Width() << " x " << bounds.Height() << " from " << bounds.x0 << ", "
                    << bounds.y0 << ", levels " << int{setting.levels};
            }
        }
    }
}

TEST(Wavelet, ConstantPictureHasNoDetail) {
    const JP2_Tile_Component component = MakeComponent(At(3, 5, 40, 33), {true, false, 2});
    BlockStore store;
    Forward(component, Samples(40 * 33, 99), store);
    for (std::size_t r = 1; r <= 2; ++r)
        for (const JP2_Band& band : component.resolutions[r].bands) {
            JP2_Codeblock_Data data;
            // Nothing may be stored for a block of zeros, so reading it has to fail. The first
            // block of each band is taken as a sample.
            EXPECT_FALSE(store.Read_Codeblock(band, band.Blocks().x0, band.Blocks().y0, data));
        }
    // The low band keeps the level of the picture, so the smallest resolution is 99 throughout as
    // well.
    EXPECT_EQ(
        Inverse(component, 0, store),
        Samples(component.resolutions[0].bounds.Width() * component.resolutions[0].bounds.Height(), 99));
}

// The 9/7 transform of a whole picture as ISO/IEC 15444-1 F.4 writes it down, scaling included.
class PlainTransform {
public:
    PlainTransform(const JP2_Rect& bounds, Samples samples)
        : m_bounds(bounds), m_samples(std::move(samples)) {}

    // One level: interleaved coefficients in place.
    void Run() {
        // Columns go first, then rows. Coefficients stay where their samples were: even
        // coordinates hold low-pass values, odd ones high-pass values.
        for (uint32_t x = m_bounds.x0; x < m_bounds.x1; ++x)
            Filter(m_bounds.y0, m_bounds.y1, [&](int64_t y) -> double& { return At(x, y); });
        for (uint32_t y = m_bounds.y0; y < m_bounds.y1; ++y)
            Filter(m_bounds.x0, m_bounds.x1, [&](int64_t x) -> double& { return At(x, y); });
    }
    // Takes coordinates of the picture's own grid, not offsets from its corner, so that their
    // parity keeps its meaning.
    double& At(int64_t x, int64_t y) {
        return m_samples[static_cast<std::size_t>((y - m_bounds.y0) * m_bounds.Width() + x - m_bounds.x0)];
    }

private:
    template <typename Access>
    static void Filter(int64_t begin, int64_t end, Access at) {
        constexpr double steps[] = {-1.586134342059924, -0.052980118572961, 0.882911075530934,
                                    0.443506852043971};
        constexpr double k = 1.230174104914001;
        // A lone sample has no neighbours to filter with: it stays as it is at an even position
        // and doubles at an odd one. Returning here also keeps the mirroring below within range,
        // as that needs two samples.
        if (end - begin == 1) {
            if (begin % 2 != 0) at(begin) *= 2;
            return;
        }
        // Reflects about the outermost sample without repeating it. For samples 5 to 7, position 4
        // becomes 6 and so does position 8.
        const auto mirrored = [&](int64_t i) {
            return i < begin ? 2 * begin - i : i >= end ? 2 * end - 2 - i : i;
        };
        // Steps 0 and 2 change the odd positions, 1 and 3 the even ones. Each reads only
        // neighbours of the other parity, which it leaves alone, so working in place gives the
        // same result in any order of i.
        for (int step = 0; step < 4; ++step)
            for (int64_t i = begin; i < end; ++i)
                if ((i + step) % 2 != 0) at(i) += steps[step] * (at(mirrored(i - 1)) + at(mirrored(i + 1)));
        for (int64_t i = begin; i < end; ++i) at(i) *= i % 2 != 0 ? k : 1 / k;
    }

    JP2_Rect m_bounds;
    Samples m_samples;
};

// One path through TestIrreversible. The tolerance applies to the coefficients as well as to the
// samples that come back; it is larger for 16-bit samples, where a unit of 2 leaves just one bit
// for fractions.
struct Irreversible {
    bool wide;
    double unit;      // of one sample: 8 bits deep, 2 guard bits
    double tolerance; // in samples
};

// Quantises finely, so that what comes out of the coder is the transform's own output.
void TestIrreversible(const JP2_Rect& bounds, const Irreversible& path) {
    JP2_Tile tile(std::pmr::new_delete_resource());
    tile.components.push_back(MakeComponent(bounds, {false, path.wide, 1}));
    JP2_Quantise_Setup(tile, {}, JP2_COLOR_GRAY, path.wide ? 0x1p-6f : 0.5f);
    // Taken once the component is in its final place in the vector, and used for both directions
    // from here on.
    JP2_Tile_Component& component = tile.components[0];
    const Samples samples = Noise(std::size_t{bounds.Width()} * bounds.Height(), 256);
    Samples scaled = samples;
    for (double& sample : scaled) sample *= path.unit;
    BlockStore store;
    Forward(component, scaled, store);

    // Goes ahead of the loop, which reads dequantStep, and of the inverse transform at the end.
    JP2_Dequantise_Setup(component);
    // Works on the samples before scaling, so the coefficients are compared in units of a sample.
    PlainTransform plain(bounds, samples);
    plain.Run();
    const auto decoder = std::make_unique<JP2_Block_Decoder>();
    for (const JP2_Resolution& resolution : component.resolutions) {
        for (uint32_t b = 0; b < resolution.bandCount; ++b) {
            const JP2_Band& band = resolution.bands[b];
            // The plain transform leaves its bands interleaved, while the component keeps them
            // apart. Sample (3, 2) of the HL band is therefore found at (7, 4). With a single
            // level this one mapping holds for all four bands.
            const uint32_t oddX =
                band.orientation == JP2_Orientation::HL || band.orientation == JP2_Orientation::HH;
            const uint32_t oddY =
                band.orientation == JP2_Orientation::LH || band.orientation == JP2_Orientation::HH;
            const JP2_Rect blocks = band.Blocks();
            for (uint32_t row = blocks.y0; row < blocks.y1; ++row) {
                for (uint32_t column = blocks.x0; column < blocks.x1; ++column) {
                    const JP2_Rect block = band.Block_Bounds(column, row);
                    JP2_Codeblock_Data data;
                    // The return value is not needed: a block with nothing stored takes part in
                    // the comparison too, so detail that was dropped wrongly would show.
                    store.Read_Codeblock(band, column, row, data);
                    const uint32_t* words =
                        decoder->Decode(data, block.Width(), block.Height(), band.orientation, 0);
                    for (uint32_t y = block.y0; y < block.y1; ++y) {
                        // The decoded words follow each other row by row without padding, so the
                        // pointer simply moves along with x.
                        for (uint32_t x = block.x0; x < block.x1; ++x, ++words) {
                            // Halving removes the extra low bit that decoded magnitudes carry and
                            // keeps the half step it may stand for.
                            const double magnitude = (*words & 0x7FFFFFFF) / 2.0 * band.dequantStep * 0x1p10;
                            const double value = *words >> 31 ? -magnitude : magnitude;
                            ASSERT_NEAR(value, plain.At(2 * x + oddX, 2 * y + oddY), path.tolerance)
                                << "band " << b << " at " << x << ", " << y << " of " << bounds.Width()
                                << " x " << bounds.Height();
                        }
                    }
                }
            }
        }
    }

    const Samples decoded = Inverse(component, 1, store);
    // The inverse returns scaled samples, so the unit is divided out before comparing.
    for (std::size_t i = 0; i < samples.size(); ++i)
        ASSERT_NEAR(decoded[i] / path.unit, samples[i], path.tolerance)
            << i << " of " << bounds.Width() << " x " << bounds.Height();
}

TEST(Wavelet, IrreversibleTransformAgreesWithAPlainOne) {
    for (const Irreversible path : {Irreversible{true, 0x1p22, 0.1}, {false, 2, 3}})
        for (const JP2_Rect bounds :
             {At(0, 0, 30, 21), At(1, 0, 17, 40), At(0, 3, 2, 2), At(5, 7, 9, 3), At(1, 1, 2, 7),
              At(1, 0, 1, 12), At(0, 1, 12, 1), At(3, 3, 1, 1), At(0, 0, 64, 5)})
            TestIrreversible(bounds, path);
}

TEST(Wavelet, WindowGivesTheSameSamplesFromFewerBlocks) {
    const JP2_Rect bounds = At(5, 3, 150, 140);
    JP2_Tile_Component component = MakeComponent(bounds, {true, false, 3});
    BlockStore store;
    Forward(component, Noise(150 * 140, 256), store);
    for (const uint32_t resolution : {3u, 1u}) {
        const uint32_t shift = 3 - resolution;
        const JP2_Rect whole = component.resolutions[resolution].bounds;
        // The window is given in coordinates of the full picture whatever the resolution. It has
        // to be reset here, as the previous round left the small one in place.
        component.Set_Window(bounds);
        store.reads = 0;
        const Samples all = Inverse(component, resolution, store);
        const std::size_t allReads = store.reads;
        const JP2_Rect area = {60, 71, 80, 90};
        component.Set_Window(area);
        store.reads = 0;
        const Samples part = Inverse(component, resolution, store);
        EXPECT_LT(store.reads, allReads);
        // At resolution 1 the shift is 2, so the area covers columns 15 to 19 and rows 17 to 21.
        for (uint32_t y = area.y0 >> shift; y < area.y1 >> shift; ++y)
            for (uint32_t x = area.x0 >> shift; x < area.x1 >> shift; ++x) {
                // Both results have the size of the whole resolution, because Pull fills rows
                // outside the window with zeros. One index therefore serves both, counted from the
                // corner of the resolution.
                const std::size_t i = std::size_t{y - whole.y0} * whole.Width() + x - whole.x0;
                ASSERT_EQ(part[i], all[i]) << x << ", " << y;
            }
    }
}

} // namespace
