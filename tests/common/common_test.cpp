// The shared helpers guard every number that a file brings, so their edges are tested once, here.
#include "common/byteorder.h"
#include "common/checked.h"

#include <cmath>
#include <gtest/gtest.h>

namespace {

using namespace common;

TEST(Checked, RefusesWhatDoesNotFit) {
    // The sum would wrap round to 0 in 32 bits.
    EXPECT_EQ(CheckedAdd<std::uint32_t>(0xFFFFFFFF, 1), std::nullopt);
    EXPECT_EQ(CheckedMultiply<std::int64_t>(1LL << 40, 1 << 20), 1LL << 60);
    // 2^40 times 2^24 is 2^64, which would leave 0 in 64 bits, while the 2^60 above still fits.
    EXPECT_EQ(CheckedMultiply<std::int64_t>(1LL << 40, 1 << 24), std::nullopt);
    EXPECT_EQ(BoundedProduct(1000, std::uint64_t{10}, std::uint64_t{100}), 1000u);
    // The first argument is the limit and is itself allowed: 10 times 100 passes at 1000 and fails
    // at 999.
    EXPECT_EQ(BoundedProduct(999, std::uint64_t{10}, std::uint64_t{100}), std::nullopt);
    // The product is 2^66, whose low 64 bits are 0, so comparing a wrapped result with the limit
    // wouldn't catch it.
    EXPECT_EQ(BoundedProduct(~0ull, std::uint64_t{1} << 33, std::uint64_t{1} << 33), std::nullopt);
    EXPECT_EQ((CheckedCast<std::uint8_t>(-1)), std::nullopt);
    EXPECT_EQ((CheckedCast<std::uint8_t>(255)), 255);
}

TEST(Checked, DoublesOutsideTheRangeBecomeTheSmallestInteger) {
    constexpr auto out = std::numeric_limits<std::int32_t>::min();
    for (double value : {2147483648.0, -3e9, 1e300, static_cast<double>(NAN)}) EXPECT_EQ(ToInt32(value), out);
    // Without its fraction this is -2147483648, a value in range that equals the one for failure,
    // so the result alone can't tell them apart.
    EXPECT_EQ(ToInt32(-2147483648.9), out);
    EXPECT_EQ(ToInt32(2147483647.9), 2147483647);
    EXPECT_EQ(ToInt32(-1.9), -1);
}

TEST(ByteOrder, LoadsAndStoresBothWays) {
    std::uint8_t bytes[8]{};
    StoreBigEndian<std::uint32_t>(bytes, 0x01020304);
    EXPECT_EQ(bytes[0], 1);
    EXPECT_EQ(LoadBigEndian<std::uint32_t>(bytes), 0x01020304u);
    EXPECT_EQ(LoadLittleEndian<std::uint32_t>(bytes), 0x04030201u);
    StoreLittleEndian<std::uint64_t>(bytes, 0x0102030405060708);
    EXPECT_EQ(bytes[0], 8);
    EXPECT_EQ(LoadLittleEndian<std::uint64_t>(bytes), 0x0102030405060708u);
    // A single byte reads the same in both orders.
    EXPECT_EQ(LoadBigEndian<std::uint8_t>(bytes), 8);
}

} // namespace
