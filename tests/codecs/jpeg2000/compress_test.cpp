// What a compression handle accepts, and what it makes of sizes and resolutions.
#include "codecs/jpeg2000/compressor.h"
#include "codecs/jpeg2000/distortion.h"
#include "codecs/jpeg2000/rateallocation.h"
#include "encoding.h"

#include <gtest/gtest.h>

namespace {

// Each test begins with a fresh handle for three components, and TearDown ends whichever handle is
// current. Apart from the number of components the handle gets only null arguments. That is enough
// here, because these tests set properties and read the handle's fields but never compress a
// picture.
class Jpeg2000Compress : public testing::Test {
protected:
    void SetUp() override { Start(3); }
    void TearDown() override { JP2_Compress_End(m_handle); }
    // Tests call this again when they need another number of components. The current handle must
    // be ended first, since the new one overwrites the only pointer to it. A failed ASSERT_EQ
    // returns from this method only, not from the test that called it.
    void Start(uint16_t components) {
        if (m_handle) JP2_Compress_End(m_handle);
        ASSERT_EQ(JP2_Compress_Start(&m_handle, nullptr, nullptr, nullptr, nullptr, components), JP2_Success);
    }
    // The default of -1 addresses all tiles and all components, an index from 0 just one. The
    // result is handed back unchecked, so a caller that ignores it sees a refusal only in later
    // values.
    int32_t Set(int32_t id, uintptr_t value, int32_t tile = -1, int16_t component = -1) {
        return JP2_Compress_Set_Property(m_handle, id, value, tile, component);
    }
    // Width and height are set one after the other and both must succeed, so the size in between,
    // new width with old height, has to be acceptable too.
    void Set_Size(uint32_t width, uint32_t height, int16_t component = -1) {
        EXPECT_EQ(Set(JP2_PROP_WIDTH, width, -1, component), JP2_Success);
        EXPECT_EQ(Set(JP2_PROP_HEIGHT, height, -1, component), JP2_Success);
    }

    JP2_Compress_Handle* m_handle = nullptr;
};

} // namespace

TEST(Jpeg2000CompressStart, ChecksItsArguments) {
    JP2_Compress_Handle* handle = nullptr;
    EXPECT_EQ(JP2_Compress_Start(nullptr, nullptr, nullptr, nullptr, nullptr, 1), JP2_Invalid_Pointer);
    // One below and one above the range of 1 to 16384 components. The pointer must stay null after
    // a refusal, because there is no handle to end.
    for (const uint16_t components : {0, 16385}) {
        EXPECT_EQ(JP2_Compress_Start(&handle, nullptr, nullptr, nullptr, nullptr, components),
                  JP2_Invalid_Number_Of_Components);
        EXPECT_EQ(handle, nullptr);
    }
    ASSERT_EQ(JP2_Compress_Start(&handle, nullptr, nullptr, nullptr, nullptr, 16384), JP2_Success);
    EXPECT_EQ(JP2_Compress_End(handle), JP2_Success);
    EXPECT_EQ(JP2_Compress_Image(nullptr), JP2_Invalid_Handle);
}

// One handle goes through all rows and keeps what each accepted row has set. The first two rows
// fail because no component has a size yet. A code-block width of 1024 is refused at first and
// accepted once the height is 4, since the standard allows at most 4096 samples in a block and
// 1024 * 4 just reaches that. Quantization style 2 is refused while the wavelet is reversible;
// after JP2_PROP_REVERSIBLE is 0, style 0 is refused and style 1 accepted.
TEST_F(Jpeg2000Compress, RefusesPropertiesOutsideTheirRange) {
    struct Case {
        int32_t id;
        uintptr_t value;
        int32_t tile;
        int16_t component;
        // The code tells two limits apart: 17 levels are within the 32 of the standard but not
        // supported yet, while 33 are invalid.
        int32_t expected;
    };
    // In this order, since some depend on those before.
    const Case cases[] = {
        {JP2_PROP_TILE_WIDTH, 10, -1, -1, JP2_Cannot_Find_Suitable_Grid},
        {JP2_PROP_IMAGE_X_OFFSET, 10, -1, -1, JP2_Cannot_Find_Suitable_Grid},
        {JP2_PROP_WIDTH, 0, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_WIDTH, 10, -1, 3, JP2_Invalid_Component_Index},
        {JP2_PROP_WIDTH, 10, 1, -1, JP2_Invalid_Tile_Index},
        {0, 0, -1, -1, JP2_Invalid_Property_Key},
        {17, 0, -1, -1, JP2_Invalid_Property_Key},
        {77, 0, -1, -1, JP2_Invalid_Property_Key},
        {JP2_PROP_COMPONENTS, 4, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_COMPONENTS, 3, -1, -1, JP2_Success},
        {JP2_PROP_BITS_PER_SAMPLE, 29, -1, -1, JP2_Bits_Per_Sample_Too_High},
        {JP2_PROP_TILE_COUNT, 1, -1, -1, JP2_Read_Only_Property},
        {JP2_PROP_REDUCE, 1, -1, -1, JP2_Decompression_Only_Property},
        {JP2_PROP_COLOR_SPACE, 21, -1, -1, JP2_Use_SetPalette},
        {JP2_PROP_COLOR_SPACE, 40, -1, -1, JP2_Use_SetICC_Function},
        {JP2_PROP_COLOR_SPACE, 60, -1, -1, JP2_Use_SetLAB_Function},
        {JP2_PROP_COLOR_SPACE, 25, -1, 0, JP2_Invalid_Property_Value},
        {JP2_PROP_COLOR_SPACE, 20, -1, 0, JP2_Single_Value_For_All_Components},
        {JP2_PROP_SOP_EPH, 4, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_LAYERS, 31, -1, -1, JP2_Success},
        {JP2_PROP_LAYERS, 32, -1, -1, JP2_Not_Yet_Supported},
        {JP2_PROP_LAYERS, 0, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_QUALITY, 101, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_VISUAL_WEIGHTING, 6, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_VISUAL_WEIGHTING, 8, 0, -1, JP2_Single_Value_For_All_Tiles},
        {JP2_PROP_LEVELS, 16, -1, -1, JP2_Success},
        {JP2_PROP_LEVELS, 17, -1, -1, JP2_Not_Yet_Supported},
        {JP2_PROP_LEVELS, 33, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_CODEBLOCK_WIDTH, 96, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_CODEBLOCK_WIDTH, 1024, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_CODEBLOCK_HEIGHT, 4, -1, -1, JP2_Success},
        {JP2_PROP_CODEBLOCK_WIDTH, 1024, -1, -1, JP2_Success},
        {JP2_PROP_CODEBLOCK_STYLE, 1, -1, -1, JP2_Invalid_Property_Value},
        {JP2_PROP_CODEBLOCK_STYLE, 62, -1, -1, JP2_Success},
        {JP2_PROP_QUANTIZATION_STYLE, 2, -1, -1, JP2_Invalid_Quantization_Filter_Pair},
        {JP2_PROP_REVERSIBLE, 0, -1, -1, JP2_Success},
        {JP2_PROP_QUANTIZATION_STYLE, 0, -1, -1, JP2_Invalid_Quantization_Filter_Pair},
        {JP2_PROP_QUANTIZATION_STYLE, 1, -1, -1, JP2_Success},
    };
    // EXPECT_EQ goes on after a mismatch, so one wrong answer can make later rows fail as well.
    // Look at the first one reported.
    for (const Case& test : cases)
        EXPECT_EQ(Set(test.id, test.value, test.tile, test.component), test.expected)
            << "property " << test.id << " = " << test.value;
    EXPECT_EQ(JP2_Compress_Set_Lab_Parameters(m_handle, nullptr), JP2_JPX_File_Format_Required);
}

// A component's width is ceil(xsiz / xrsiz) - ceil(offset / xrsiz). For widths 100 and 33, factors
// 1 and 3 on a grid of 100 would give 34, so a larger grid is needed: 897 / 9 rounds up to 100 and
// 897 / 28 to 33. With offset 6 the grid ends at 106, and factor 2 gives 53 - 3 = 50.
TEST_F(Jpeg2000Compress, FindsAGridForSubsampledComponents) {
    struct Case {
        uint32_t widths[2];
        uint32_t offset;
        uint32_t grid;
        uint32_t factors[2];
    };
    for (const Case& test : {Case{{100, 50}, 0, 100, {1, 2}}, Case{{100, 33}, 0, 897, {9, 28}},
                             Case{{100, 50}, 6, 106, {1, 2}}}) {
        // A new handle for each case, as the sizes of the case before would otherwise still be
        // set.
        Start(2);
        Set_Size(test.widths[0], 10, 0);
        Set_Size(test.widths[1], 10, 1);
        EXPECT_EQ(Set(JP2_PROP_IMAGE_X_OFFSET, test.offset), JP2_Success);
        const JP2_Image& image = m_handle->image;
        EXPECT_EQ(image.xsiz, test.grid);
        EXPECT_EQ(image.ysiz, 10u);
        for (std::size_t c = 0; c < 2; ++c) EXPECT_EQ(image.components[c].xrsiz, test.factors[c]);
    }
    Start(2);
    Set_Size(1, 1, 0);
    // Width 1 needs a grid no wider than its factor, which is one byte in the codestream and so at
    // most 255. Width 1000 needs a grid of at least 1000. No grid serves both.
    EXPECT_EQ(Set(JP2_PROP_WIDTH, 1000, -1, 1), JP2_Cannot_Find_Suitable_Grid);
}

// The order of the calls matters. A tile width of 50 makes two tiles, and only tile 1 gets 3
// levels. The tile height of 50 then adds tiles 2 and 3, which take over the 3 levels of tile 1,
// while tile 0 keeps its 5.
TEST_F(Jpeg2000Compress, NewTilesTakeTheSettingsOfTheLastOne) {
    Set_Size(100, 100);
    Set(JP2_PROP_TILE_WIDTH, 50);
    Set(JP2_PROP_LEVELS, 3, 1);
    Set(JP2_PROP_TILE_HEIGHT, 50);
    ASSERT_EQ(m_handle->image.Tile_Count(), 4u);
    const uint8_t levels[] = {5, 3, 3, 3};
    for (uint32_t tile = 0; tile < 4; ++tile) EXPECT_EQ(m_handle->Settings(tile, 2).levels, levels[tile]);

    // The tiles keep their place when the grid becomes finer.
    Set_Size(200, 100);
    // Doubling the width from 100 to 200 doubles the tile width from 50 to 100. There are still
    // two tiles across, so the settings stay with the same part of the picture.
    EXPECT_EQ(m_handle->image.xtsiz, 100u);

    EXPECT_EQ(Set(JP2_PROP_TILE_WIDTH, 1), JP2_Success);
    // Now there are 200 * 100 = 20000 tiles, below the 65535 that the standard allows.
    EXPECT_EQ(Set(JP2_PROP_TILE_HEIGHT, 1), JP2_Success);
    Set_Size(1000, 1000);
    // The tiles grew with the picture to 5 by 10, which kept their number. Width 1 would make 1000
    // * 100 = 100000 of them, too many.
    EXPECT_EQ(Set(JP2_PROP_TILE_WIDTH, 1), JP2_Invalid_Tile_Arrangement);
}

// The file stores samples per metre as numerator / denominator * 10^exponent, with 16 bits for
// each part of the fraction. Unit 0 counts per inch: 300 becomes 300 / 254 * 10^4, about 11811 per
// metre. 100000 doesn't fit, so a factor of ten moves into the exponent. 99998 isn't divisible by
// ten, so the fraction is halved to 49999 / 127 instead.
TEST_F(Jpeg2000Compress, BringsResolutionsIntoSixteenBits) {
    struct Case {
        uint32_t value, unit;
        uint16_t numerator, denominator;
        int8_t exponent;
    };
    for (const Case& test : {Case{300, 0, 300, 254, 4}, Case{200000, 2, 20000, 1, 0 + 1},
                             Case{100000, 0, 10000, 254, 5}, Case{99998, 0, 49999, 127, 4}}) {
        EXPECT_EQ(JP2_Compress_Set_Resolution(m_handle, test.value, test.value, nullptr, test.unit, 0),
                  JP2_Success);
        const JP2_Resolution_Values& values = m_handle->file.capture;
        EXPECT_EQ(values.verticalNumerator, test.numerator);
        EXPECT_EQ(values.horizontalDenominator, test.denominator);
        EXPECT_EQ(values.verticalExponent, test.exponent);
    }
    EXPECT_EQ(JP2_Compress_Set_Resolution(m_handle, 0, 1, nullptr, 0, 0), JP2_Invalid_Resolution);
    EXPECT_EQ(JP2_Compress_Set_Resolution(m_handle, 1, 1, nullptr, 3, 0), JP2_Invalid_Resolution_Unit);
    EXPECT_EQ(JP2_Compress_Set_Resolution(m_handle, 1, 1, nullptr, 0, 2), JP2_Invalid_Resolution_Type);
}

TEST(Jpeg2000CompressImage, ChecksThePictureBeforeItWrites) {
    const std::vector<Plane> gray(3, {8, 8, std::vector<int32_t>(64)});
    struct Case {
        std::vector<Encoder::Setting> settings;
        int32_t expected;
    };
    // Each row spoils one thing. CMYK needs four components where the picture has three, and a
    // tile offset of 1 puts the first tile behind the image's corner at 0.
    const Case cases[] = {
        {{{JP2_PROP_COLOR_SPACE, JP2_COLOR_CMYK}}, JP2_Invalid_Number_Of_Components},
        {{{JP2_PROP_INPUT_CALLBACK, 0}}, JP2_Input_Callback_Undefined},
        {{{JP2_PROP_WRITE_CALLBACK, 0}}, JP2_Write_Callback_Undefined},
        {{{JP2_PROP_BITS_PER_SAMPLE, 0}}, JP2_Invalid_Bits_Per_Sample},
        {{{JP2_PROP_TILE_X_OFFSET, 1}}, JP2_Invalid_Tile_Arrangement},
        {{{JP2_PROP_QUALITY, 50}}, JP2_Not_Yet_Supported},
    };
    for (const Case& test : cases) {
        Encoder encoder(gray, 8);
        // Besides the right code, no output may exist: the check has to come before the first byte
        // is written.
        EXPECT_TRUE(encoder.Image(test.settings).empty());
        EXPECT_EQ(encoder.result, test.expected);
    }
    Encoder mixed(gray, 8);
    // Component 1 alone becomes irreversible, so the three components no longer share one wavelet.
    mixed.Set(JP2_PROP_REVERSIBLE, 0, -1, 1);
    EXPECT_TRUE(mixed.Image().empty());
    EXPECT_EQ(mixed.result, JP2_Invalid_Wavelet_Filter_Combination);

    Encoder done(gray, 8);
    done.Image();
    // After the image is made, a width of 0 answers success, though a handle still in setup
    // refuses it.
    EXPECT_EQ(done.Set(JP2_PROP_WIDTH, 0), JP2_Success);
}

// Passes hold running totals of length and gain; a step's slope is gain per byte since the step
// before. In the first case pass 2 has slope 5 and pass 3 has 10, so pass 2 is no good place to
// cut, and both merge into (250 - 100) / (30 - 10) = 7.5. In the third, pass 2 adds gain without
// bytes: it joins the first step, whose slope stays 10, and the next slope counts from 110.
TEST(Jpeg2000Rate, CutsBlocksOnTheConvexHull) {
    struct Case {
        std::vector<JP2_Pass> passes;
        std::vector<JP2_Pass_Step> steps;
    };
    const Case cases[] = {
        {{{10, 100}, {20, 150}, {30, 250}}, {{10, 10, 1}, {7.5, 30, 3}}},
        {{{10, 100}, {20, 150}, {30, 170}}, {{10, 10, 1}, {5, 20, 2}, {2, 30, 3}}},
        {{{10, 100}, {10, 110}, {20, 160}}, {{10, 10, 2}, {5, 20, 3}}},
        {{{10, 0}, {20, 0}}, {{0, 20, 2}}},
    };
    // Used again for each case, so JP2_Pass_Hull has to replace the old content, not add to it.
    JP2_Vector<JP2_Pass_Step> steps;
    for (const Case& test : cases) {
        JP2_Pass_Hull(test.passes, steps);
        ASSERT_EQ(steps.size(), test.steps.size());
        for (std::size_t i = 0; i < steps.size(); ++i) {
            EXPECT_EQ(steps[i].slope, test.steps[i].slope);
            EXPECT_EQ(steps[i].length, test.steps[i].length);
            EXPECT_EQ(steps[i].passes, test.steps[i].passes);
        }
    }
    JP2_T1_Distortion_Tables tables;
    JP2_Distortion_Tables_Init(tables);
    EXPECT_EQ(tables.irreversibleSignificance[0], -18432);
    EXPECT_EQ(tables.irreversibleSignificance[64], 6144);
    EXPECT_EQ(tables.irreversibleRefinement[64], -2048);
    EXPECT_EQ(tables.reversibleSignificance[127], 32258);
    EXPECT_EQ(tables.reversibleRefinement[64], 0);
}

// Target 0 leaves the last layer unlimited, while the others still get 1010 and 2010: 1000 and its
// double, with 10 on top of each. With a target the three budgets add up to exactly 7032, so they
// are shares of each layer and not running totals.
TEST(Jpeg2000Rate, DoublesTheBudgetFromLayerToLayer) {
    JP2_Tile tile(std::pmr::new_delete_resource());
    tile.coding.layers = 3;
    JP2_Tile_Component& component = tile.components.emplace_back(std::pmr::new_delete_resource());
    component.component.depth = 8;
    component.bounds = {0, 0, 76, 185};
    component.coding.levels = 9;
    component.coding.xcb = component.coding.ycb = 10;
    component.Build(); // ten precincts with a block or three
    JP2_Vector<uint64_t> budgets;
    JP2_Rate_Layer_Budgets(tile, 0, budgets);
    EXPECT_EQ(budgets, (JP2_Vector<uint64_t>{1010, 2010, JP2_UNLIMITED}));
    JP2_Rate_Layer_Budgets(tile, 7032, budgets);
    EXPECT_EQ(budgets[0] + budgets[1] + budgets[2], 7032u);
}
