// CCITT fax images both ways: what was written comes back, damage costs no more than the rest of a row, and
// nothing behind the data is taken.
#include "base/errorcodes.h"
#include "base/filters/fax.h"
#include "base/streams/memory.h"
#include "tests/base/filterdoubles.h"

#include <gtest/gtest.h>
#include <random>

namespace {

using namespace BSE;

// Rows that resemble the one above, as in scanned pages, with runs of every length; now and then an empty
// one.
Bytes MakePicture(int columns, int rows, unsigned seed) {
    std::mt19937 random(seed);
    // Rows fill whole bytes: 1731 columns take 217.
    const std::size_t rowSize = static_cast<std::size_t>(columns + 7) / 8;
    std::vector<int> changes;
    Bytes picture(rowSize * static_cast<std::size_t>(rows));
    for (int y = 0; y < rows; ++y) {
        // About one row in six starts afresh with steps of 1 to 4096 columns, as the shift is at
        // most 12. A first change at or beyond the width leaves the list empty and the row white.
        if (random() % 6 == 0) {
            changes.clear();
            for (unsigned x = random() % 9; x < static_cast<unsigned>(columns);
                 x += 1 + random() % (1u << random() % 13))
                changes.push_back(static_cast<int>(x));
        } else {
            // Each change moves by -5 to 5 columns, which keeps the row close to the one above.
            // Changes may leave the row or swap order; the loop below copes, because it takes them
            // in list order as soon as x has reached them, and two taken at once cancel out.
            for (int& change : changes) change += static_cast<int>(random() % 11) - 5;
        }
        unsigned char* row = picture.data() + rowSize * static_cast<std::size_t>(y);
        for (int x = 0, next = 0, black = 0; x < columns; ++x) {
            for (; next < static_cast<int>(changes.size()) && changes[static_cast<std::size_t>(next)] <= x;
                 ++next)
                black ^= 1;
            // The leftmost pixel is the highest bit. Bits behind the last column stay 0, and the
            // bytewise comparison after decoding relies on that.
            if (black) row[x / 8] |= static_cast<unsigned char>(0x80 >> x % 8);
        }
    }
    return picture;
}

// Finish has to come before the buffer is fetched, or the end of the coded data could be missing.
// The checks are EXPECT because ASSERT cannot be used in a function that returns a value.
Bytes Encode(const Bytes& picture, const CCCITTFaxParameters& parameters) {
    const auto target = MakeObject<CBufferStream>();
    const auto encoder = MakeObject<CCCITTFaxEncodeFilter>(target, parameters, nullptr);
    EXPECT_TRUE(encoder->WriteAll(picture.data(), picture.size()));
    EXPECT_TRUE(encoder->Finish());
    return target->GetBuffer();
}

struct Decoded {
    Bytes rows;
    std::vector<std::uint32_t> errors;
};

// The parameters come by value because the decoder gets a pointer to them and may write the width
// back. The decoder is a temporary that is gone before the recorder it reports to.
Decoded Decode(const Bytes& coded, CCCITTFaxParameters parameters) {
    CErrorRecorder errors;
    Decoded result;
    MakeObject<CCCITTFaxDecodeFilter>(MakeObject<CMemoryStream>(coded), &parameters, &errors)
        ->ReadToEnd(result.rows);
    result.errors = errors.codes;
    return result;
}

std::vector<CCCITTFaxParameters> AllKinds() {
    std::vector<CCCITTFaxParameters> kinds;
    // K selects the coding: below 0 is purely two-dimensional, 0 one-dimensional, above 0 a mix of
    // both. With the 64 flag combinations that makes 256 kinds; columns and rows are left to the
    // caller.
    for (const int k : {-1, 0, 1, 4}) {
        for (int flags = 0; flags < 64; ++flags) {
            CCCITTFaxParameters kind;
            kind.K = k;
            kind.BlackIs1 = flags & 1;
            kind.EncodedByteAlign = flags & 2;
            kind.EndOfLine = flags & 4;
            kind.EndOfBlock = flags & 8;
            kind.IsRowAligned = flags & 16;
            kind.IsLowBitFirst = flags & 32;
            kinds.push_back(kind);
        }
    }
    return kinds;
}

TEST(Fax, WhatWasWrittenComesBackInEveryKind) {
    unsigned seed = 0;
    for (CCCITTFaxParameters kind : AllKinds()) {
        // The widths lie around byte borders, and 9000 has room for runs beyond 2560, the longest
        // that a single make-up code can express.
        for (const int columns : {1, 7, 8, 64, 1728, 1731, 9000}) {
            kind.Columns = columns;
            // The number of rows is given because kinds without EndOfBlock have no other end.
            kind.Rows = 40;
            Bytes picture = MakePicture(columns, kind.Rows, ++seed);
            const Bytes coded = Encode(picture, kind);
            const Decoded decoded = Decode(coded, kind);
            // Compared inside ASSERT_TRUE, so that a failure prints the kind and not two whole
            // pictures.
            ASSERT_TRUE(decoded.rows == picture)
                << columns << " columns, K " << kind.K << ", " << kind.BlackIs1 << kind.EncodedByteAlign
                << kind.EndOfLine << kind.EndOfBlock << kind.IsRowAligned << kind.IsLowBitFirst;
            ASSERT_TRUE(decoded.errors.empty());
        }
    }
}

// Bits as the standards print them; blanks are for the reader.
Bytes FromBits(std::string_view bits) {
    Bytes bytes;
    std::size_t count = 0;
    for (const char bit : bits) {
        if (bit == ' ') continue;
        // A new byte starts as 0, so the last one is padded with zeros: "0111 11 1011" becomes
        // 0x7E 0xC0.
        if (count % 8 == 0) bytes.push_back(0);
        if (bit == '1') bytes.back() |= static_cast<unsigned char>(0x80 >> count % 8);
        ++count;
    }
    return bytes;
}

// Without a row count the end mark has to end the data, so EndOfBlock is set exactly when rows is
// 0. BlackIs1 lets the expected bytes show black pixels as 1 bits.
CCCITTFaxParameters Parameters(int k, int columns, int rows = 0) {
    CCCITTFaxParameters parameters;
    parameters.K = k;
    parameters.Columns = columns;
    parameters.Rows = rows;
    parameters.BlackIs1 = true;
    parameters.EndOfBlock = rows == 0;
    return parameters;
}

constexpr std::uint32_t kLine = BSE_ERROR_CCITT_LINE, kExtension1 = BSE_ERROR_CCITT_1DEXT,
                        kCode1 = BSE_ERROR_CCITT_HUF1D, kExtension2 = BSE_ERROR_CCITT_2DEXT,
                        kCode2 = BSE_ERROR_CCITT_HUF2D;

TEST(Fax, DamagedRowsEndWhite) {
    const std::string eol = "000000000001 ", invalid = "000000001000 ", white2 = "0111 ", black2 = "11 ",
                      white4 = "1011 ", black4 = "011 ";
    // Two white, two black and four white pixels fill the eight columns: 00110000, or 0x30.
    const std::string row = white2 + black2 + white4;
    struct Case {
        const char* name;
        std::string bits;
        CCCITTFaxParameters parameters;
        Bytes rows;
        std::vector<std::uint32_t> errors;
    };
    CCCITTFaxParameters lenient = Parameters(0, 8);
    lenient.EndOfLine = true;
    lenient.DamagedRowsBeforeError = 1;
    // Broken off after four pixels and filled up with white, this row is 0x30 too, so only the
    // error list tells it from a good one.
    const std::string damaged = white2 + black2 + invalid;
    // Two line ends in a row close the data. In "run too long" 4 white and 8 black pixels meet 8
    // columns, so the black run is cut to 4, giving 0x0F. In "mode that goes back" the row has 5
    // white and 2 black pixels and stands at column 7; the next mode means 3 left of the change
    // above, which over a white row is 8 - 3 = 5, behind the current place. The row keeps its
    // 0x06.
    const Case cases[] = {
        {"invalid code, next row good",
         damaged + eol + row + eol + eol,
         Parameters(0, 8),
         {0x30, 0x30},
         {kExtension1}},
        {"invalid first code",
         invalid + eol + row + eol + eol,
         Parameters(0, 8),
         {0x00, 0x30},
         {kExtension1}},
        {"no such code",
         white2 + "000000000101 " + eol + row + eol + eol,
         Parameters(0, 8),
         {0, 0x30},
         {kCode1}},
        {"only one damaged row is reported",
         eol + damaged + eol + damaged + eol + damaged + eol + eol,
         lenient,
         {0x30, 0x30, 0x30},
         {kExtension1}},
        {"row ends early", eol + white2 + black2 + eol + row + eol + eol, lenient, {0x30, 0x30}, {}},
        {"run too long", white4 + "000101 " + eol + eol, Parameters(0, 8), {0x0F}, {kLine}}, // 8 black
        {"cut data", row + white2 + black2, Parameters(0, 8), {0x30, 0x30}, {}},
        {"mode that goes back",
         "001 1100 " + black2 + "0000010 000000 " + eol + eol,
         Parameters(-1, 8),
         {0x06},
         {kCode2}},
        {"no such mode",
         "001 " + white2 + black2 + "0000000100000 " + eol + eol,
         Parameters(-1, 8),
         {0x30},
         {kCode2}},
        {"extension",
         "001 " + white2 + black2 + "0000001111 " + eol + eol,
         Parameters(-1, 8),
         {0x30},
         {kExtension2}},
        // White, black, black, then the end of the mode with black next.
        {"uncompressed mode",
         white2 + black2 + "000000001111 01 1 00000011 " + black4 + eol + eol,
         Parameters(0, 11),
         {0x37, 0xE0},
         {}},
    };
    for (const Case& test : cases) {
        const Decoded decoded = Decode(FromBits(test.bits), test.parameters);
        EXPECT_EQ(decoded.rows, test.rows) << test.name;
        EXPECT_EQ(decoded.errors, test.errors) << test.name;
    }
}

TEST(Fax, TheFirstRowMayTellTheWidth) {
    const Bytes picture = MakePicture(500, 6, 3);
    CCCITTFaxParameters parameters = Parameters(1, 500);
    // One row of 500 columns is 63 bytes, so only the first row is encoded.
    Bytes coded = Encode(Bytes(picture.begin(), picture.begin() + 63), parameters);
    // With this K a width of 0 makes the decoder measure the first row. With K -1 the same width
    // leaves the decoder invalid, as the last test expects.
    parameters = Parameters(1100, 0, 1);
    const auto decoder =
        MakeObject<CCCITTFaxDecodeFilter>(MakeObject<CMemoryStream>(coded), &parameters, nullptr);
    // The width is written back by the constructor, before anything is read.
    EXPECT_EQ(parameters.Columns, 500);
    Bytes rows;
    decoder->ReadToEnd(rows);
    EXPECT_TRUE(std::equal(rows.begin(), rows.end(), picture.begin()));
    // The comparison above would also pass for too few bytes, even none, so the size needs its own
    // check.
    EXPECT_EQ(rows.size(), 63u);
}

TEST(Fax, HandsOutWholeRowsWhereTheyFit) {
    const Bytes picture = MakePicture(800, 10, 5);
    CCCITTFaxParameters parameters = Parameters(-1, 800);
    const auto decoder = MakeObject<CCCITTFaxDecodeFilter>(
        MakeObject<CMemoryStream>(Encode(picture, parameters)), &parameters, nullptr);
    Bytes rows(1000);
    // A row is 100 bytes. Of the 250 asked for, only the two whole rows that fit are handed out;
    // callers must expect short reads before the end.
    EXPECT_EQ(decoder->Read(rows.data(), 250), 200u);
    // Less than a row is served too, and the rest of that row is kept for the next call.
    EXPECT_EQ(decoder->Read(rows.data() + 200, 30), 30u);
    // The 70 bytes left of the third row and four whole rows make 470; the last 30 would not hold
    // another row.
    EXPECT_EQ(decoder->Read(rows.data() + 230, 500), 470u);
    EXPECT_EQ(decoder->ReadAll(rows.data() + 700, 400), 300u);
    EXPECT_EQ(rows, picture);
    // Going back must work even into the middle of a row; the next 50 bytes are the second half of
    // row two.
    EXPECT_TRUE(decoder->SetPos(150));
    EXPECT_EQ(decoder->Read(rows.data(), 50), 50u);
    EXPECT_TRUE(std::equal(rows.begin(), rows.begin() + 50, picture.begin() + 150));
}

TEST(Fax, SkipToEndStopsRightBehindTheData) {
    const Bytes picture = MakePicture(800, 30, 7);
    for (const int k : {-1, 0, 4}) {
        for (const bool hasEnd : {true, false}) {
            // The data ends either with an end mark or, without one, after 30 rows.
            CCCITTFaxParameters parameters = Parameters(k, 800, hasEnd ? 0 : 30);
            Bytes coded = Encode(picture, parameters);
            const auto length = static_cast<std::int64_t>(coded.size());
            // What follows an inline image in a page; none of it may be consumed.
            coded.insert(coded.end(), {'\n', 'E', 'I', ' '});
            // Skipping must work from the start and also after the last row, when at most an end
            // mark is left to take.
            for (const std::size_t readBefore : {std::size_t{0}, picture.size()}) {
                // This source reports a buffer size of 1 and counts what is taken, so reading
                // ahead would show in its position.
                const auto source = MakeObject<CStrictSource>(coded);
                const auto decoder = MakeObject<CCCITTFaxDecodeFilter>(source, &parameters, nullptr);
                Bytes some(readBefore);
                ASSERT_EQ(decoder->ReadAll(some.data(), readBefore), readBefore);
                EXPECT_TRUE(decoder->Skip(kToEnd));
                EXPECT_EQ(source->GetPos(), length) << "K " << k << ", " << hasEnd << ", " << readBefore;
            }
        }
    }
}

// Noise meets every branch; the sanitizers watch. Sizes may claim anything.
TEST(Fax, SurvivesNoiseAndHostileSizes) {
    std::mt19937 random(1);
    for (const CCCITTFaxParameters& kind : AllKinds()) {
        for (int round = 0; round < 20; ++round) {
            Bytes noise(300);
            // Joining two random values leaves each bit set with a chance of one in four. Line
            // ends and extensions begin with many zeros and so turn up more often than in even
            // noise.
            for (unsigned char& byte : noise) byte = static_cast<unsigned char>(random() & random());
            CCCITTFaxParameters parameters = kind;
            parameters.Columns = 1 + static_cast<int>(random() % 70);
            parameters.Rows = 50;
            // The result does not matter; the test is that decoding ends without a crash.
            Decode(noise, parameters);
        }
    }
    // Widths that are negative, zero or too large to work with; rounding INT32_MAX up to bytes
    // would already overflow an int. The data is all 1 bits, valid codes in this kind, so the
    // refusal comes from the width alone.
    for (const int columns : {-1, 0, 1 << 30, INT32_MAX}) {
        CCCITTFaxParameters parameters = Parameters(-1, columns);
        const auto decoder = MakeObject<CCCITTFaxDecodeFilter>(MakeObject<CMemoryStream>(Bytes(10, 0xFF)),
                                                               &parameters, nullptr);
        EXPECT_FALSE(decoder->IsValid());
        unsigned char byte;
        EXPECT_EQ(decoder->Read(&byte, 1), 0u);
    }
}

} // namespace
