#include "base/numbertext.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <random>

using namespace BSE;

TEST(NumberText, Doubles) {
    const double infinity = std::numeric_limits<double>::infinity();
    const struct {
        double value;
        std::size_t size;
        std::string_view text;
    } cases[] = {
        {1.5, 80, "1.5"},
        {100, 80, "100"},
        {-0.0, 80, "0"},
        {123456, 80, "123456."},
        {99999.96, 80, "100000."},
        {999999.4, 80, "999999."},
        {1234567, 80, "1234570"},
        {0.001234, 80, "0.001234"},
        {9.999996, 80, "10"},
        {0.333333333, 80, "0.333333"},
        {-0.5, 80, "-0.5"},
        {12.3456789, 80, "12.3457"},
        {1e20, 80, "100000000000000000000"},
        {1e20, 20, "1000000000000000000"},
        {1e-10, 80, "0.0000000001"},
        {-5, 2, "-"},
        {-5, 1, ""},
        {1.5, 4, "1.5"},
        {infinity, 80, "0"},
        {-infinity, 80, "0"},
        {std::nan(""), 80, "0"},
    };
    for (const auto& c : cases) {
        char buffer[80];
        EXPECT_EQ(DoubleToText(c.value, buffer, c.size), c.text) << c.value;
        EXPECT_STREQ(buffer, std::string(c.text).c_str());
    }
    for (double value : {std::numeric_limits<double>::max(), std::numeric_limits<double>::denorm_min()}) {
        char buffer[400];
        EXPECT_NEAR(std::strtod(DoubleToText(-value, buffer, sizeof buffer).data(), nullptr) / -value, 1,
                    1e-5);
    }
    EXPECT_EQ(DoubleToText(1, nullptr, 9).data(), nullptr);
}

TEST(NumberText, TheFastDigitsAreTheDefinedOnes) {
    const auto expectSame = [](double value) {
        const SixDigits plain = PlainSixDigits(value), fast = FastSixDigits(value);
        ASSERT_EQ(plain.digits, fast.digits) << value;
        ASSERT_EQ(plain.exponent, fast.exponent) << value;
        ASSERT_GE(plain.digits, 100000u) << value;
        ASSERT_LE(plain.digits, 999999u) << value;
    };
    std::mt19937_64 random(1);
    for (int i = 0; i < 1'000'000; ++i) {
        const double any = std::fabs(std::bit_cast<double>(random()));
        if (std::isfinite(any) && any > 0) expectSame(any);
        expectSame(std::ldexp(static_cast<double>(random() | 1), -static_cast<int>(random() % 96)));
        // Up to seven decimals: numbers as documents hold them, often on the border between two digits.
        expectSame(static_cast<double>(1 + random() % 20'000'000) / std::pow(10, random() % 8));
    }
    for (double power = 1e-12; power < 1e17; power *= 10)
        for (double value : {std::nextafter(power, 0), power, std::nextafter(power, 1e300)})
            expectSame(value);
}

TEST(NumberText, IntegersFillTheirBufferFromTheRight) {
    char buffer[32];
    EXPECT_EQ(UIntToHex(0x1F, buffer, 9, true), "0000001F");
    EXPECT_EQ(UIntToHex(0x1F, buffer, 9), "1F");
    EXPECT_EQ(UIntToHex(0, buffer, 9), "0");
    EXPECT_EQ(UIntToDec(1234, buffer, 3), "34");
    EXPECT_EQ(IntToDec(-42, buffer, 12), "-42");
    EXPECT_EQ(IntToDec(-12, buffer, 6, true), "-0012");
    EXPECT_EQ(IntToDec(74, buffer, 11, true), "0000000074");
    EXPECT_EQ(IntToDec(std::numeric_limits<std::int32_t>::min(), buffer, 12), "-2147483648");
    EXPECT_EQ(IntToDec(std::numeric_limits<std::int64_t>::min(), buffer, 21), "-9223372036854775808");
    EXPECT_EQ(IntToDec(5, buffer, 1), "");
}
