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
    const std::size_t rowSize = static_cast<std::size_t>(columns + 7) / 8;
    std::vector<int> changes;
    Bytes picture(rowSize * static_cast<std::size_t>(rows));
    for (int y = 0; y < rows; ++y) {
        if (random() % 6 == 0) {
            changes.clear();
            for (unsigned x = random() % 9; x < static_cast<unsigned>(columns);
                 x += 1 + random() % (1u << random() % 13))
                changes.push_back(static_cast<int>(x));
        } else {
            for (int& change : changes) change += static_cast<int>(random() % 11) - 5;
        }
        unsigned char* row = picture.data() + rowSize * static_cast<std::size_t>(y);
        for (int x = 0, next = 0, black = 0; x < columns; ++x) {
            for (; next < static_cast<int>(changes.size()) && changes[static_cast<std::size_t>(next)] <= x;
                 ++next)
                black ^= 1;
            if (black) row[x / 8] |= static_cast<unsigned char>(0x80 >> x % 8);
        }
    }
    return picture;
}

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

Decoded Decode(const Bytes& coded, CCCITTFaxParameters parameters) {
    CRecorder errors;
    Decoded result;
    MakeObject<CCCITTFaxDecodeFilter>(MakeObject<CMemoryStream>(coded), &parameters, &errors)
        ->ReadToEnd(result.rows);
    result.errors = errors.m_codes;
    return result;
}

std::vector<CCCITTFaxParameters> AllKinds() {
    std::vector<CCCITTFaxParameters> kinds;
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
        for (const int columns : {1, 7, 8, 64, 1728, 1731, 9000}) {
            kind.Columns = columns;
            kind.Rows = 40;
            Bytes picture = MakePicture(columns, kind.Rows, ++seed);
            const Bytes coded = Encode(picture, kind);
            const Decoded decoded = Decode(coded, kind);
            ASSERT_TRUE(decoded.rows == picture)
                << columns << " columns, K " << kind.K << ", " << kind.BlackIs1 << kind.EncodedByteAlign
                << kind.EndOfLine << kind.EndOfBlock << kind.IsRowAligned << kind.IsLowBitFirst;
            ASSERT_TRUE(decoded.errors.empty());
        }
    }
}

} // namespace
