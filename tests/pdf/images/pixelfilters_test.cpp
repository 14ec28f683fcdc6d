/*
 * Feeds a few packed samples through the two conversion filters and compares the bytes that come
 * out. A case without a target goes through the filter that only widens samples to 8 bits, the
 * others through the one that also converts colours. Each filter is read twice with a rewind
 * between, and both passes have to give the same bytes and the same failure flag.
 */
#include "pdf/images/pixelfilters.h"
#include "tests/pdf/color/spaces.h"

#include <gtest/gtest.h>

using namespace PDF;

TEST(PixelFilters, ConvertEachDepthAndFailWhereRowsAreMissing) {
    SelectEngine("none");
    struct Case {
        std::string_view space;
        int bits, width, height;
        CBytes data;
        TPixelFormat target; // None: only to 8 bits
        CBytes expected;
        bool hasFailed;
    };
    using enum TPixelFormat;
    // Samples are scaled to the full range: 0x1B holds 0, 1, 2, 3 and gives steps of 85. Index 9
    // lies past a palette of two and takes the last entry, blue. Rows start at a new byte, so 0xA0
    // and 0x5F give three pixels each. The last case has half of its second row, of which nothing
    // may come out.
    const Case cases[] = {
        {"/DeviceGray", 1, 3, 2, {0xA0, 0x5F}, None, {255, 0, 255, 0, 255, 0}, false},
        {"/DeviceGray", 2, 4, 1, {0x1B}, None, {0, 85, 170, 255}, false},
        {"/DeviceGray", 16, 2, 1, {1, 99, 2, 99}, None, {1, 2}, false},
        {"/DeviceRGB", 4, 1, 1, {0xF0, 0x1F}, RGB, {255, 0, 17}, false},
        {"[/Indexed/DeviceRGB 1<FF00000000FF>]", 4, 2, 1, {0x19}, RGB, {0, 0, 255, 0, 0, 255}, false},
        {"/DeviceGray", 8, 2, 2, {1, 2, 3}, None, {1, 2}, true},
    };
    for (const Case& item : cases) {
        CColorSpaceCache cache;
        const CImageFormat format{cache.Get(Read(item.space)), item.bits, item.width, item.height};
        const auto source = BSE::MakeObject<BSE::CMemoryStream>(std::span<const unsigned char>(item.data));
        BSE::CByteStreamPtr filter;
        if (item.target == None)
            filter = BSE::MakeObject<CConvertTo8BPCFilter>(source, format);
        else
            filter = BSE::MakeObject<CConvertColorFilter>(source, format, item.target);
        ASSERT_TRUE(filter.IsValid()) << item.space;
        for (int pass = 0; pass < 2; ++pass, filter->Rewind()) {
            CBytes converted;
            filter->ReadToEnd(converted);
            EXPECT_EQ(converted, item.expected) << item.space << item.bits;
            EXPECT_EQ(filter->HasFailed(), item.hasFailed) << item.space << item.bits;
        }
    }
}
