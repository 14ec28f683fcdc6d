/*
 * Checks how rectangles, matrices and dates are read from PDF objects, damaged ones included, and
 * written back, and that the digests of CObjectHasher tell direct objects apart. The value tests
 * build their arrays in memory; the hasher test opens a whole file, as its samples refer to other
 * objects.
 */
#include "pdf/core/values.h"

#include "pdf/core/file.h"
#include "pdf/core/objecthasher.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

CObjectPtr MakeArray(std::initializer_list<int> numbers) {
    const CObjectPtr array = Make<CArrayObject>();
    for (const int number : numbers) array.Add(Make<CIntegerObject>(number));
    return array;
}

} // namespace

TEST(Values, ReadWhatDamagedArraysLeave) {
    EXPECT_EQ(CRect(MakeArray({10, 20, 0, 0})), CRect(0, 0, 10, 20));
    // The missing fourth number counts as 0, which gives the corners (1, 2) and (3, 0); sorting
    // them on each axis gives 1, 0, 3, 2.
    EXPECT_EQ(CRect(MakeArray({1, 2, 3})), CRect(1, 0, 3, 2));
    EXPECT_EQ(CRect(CObjectPtr()), CRect());
    // Five numbers are not read in part: the whole matrix falls back to the identity.
    EXPECT_TRUE(CMatrix(MakeArray({2, 0, 0, 2, 0})).IsIdentity());
    EXPECT_TRUE(CMatrix(Make<CNameObject>("Identity")).IsIdentity());
    const CMatrix matrix(MakeArray({1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(matrix.f, 6);
    EXPECT_EQ(CMatrix(matrix.ToObject()), matrix);
    EXPECT_TRUE(CRect(0, 0, 1, 1).ToObject()[0].IsReal());
}

TEST(Values, ReadDates) {
    const CDate date(CString("D:20240305140509+01'00'"));
    EXPECT_EQ(date.minute, 5);
    EXPECT_EQ(date.ToString().GetBytes(), "D:20240305140509+01'00'");
    EXPECT_FALSE(CDate(CString("yesterday")).IsSet());
    EXPECT_FALSE(CDate(Make<CIntegerObject>(2024)).IsSet());
}

TEST(ObjectHasher, TellsDirectObjectsApart) {
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile({
        "<</Type/Catalog/Values["
        "<</A 1/B 2 0 R>> <</A 1/B 2 0 R>>" // equal
        "<</A 1/C 2 0 R>>"                  // another key
        "<</A 1/B 3 0 R>>"                  // another object with the same value
        "<</A 1.0/B 2 0 R>>"
        "[/A 1 2 0 R] [(A) 1 2 0 R] [[/A] 1 2 0 R] [/A1 2 0 R]"
        "]>>",
        "(x)",
        "(x)",
    }))));
    const CObjectPtr values = file.GetRoot()["Values"];
    const std::string first = CObjectHasher().GetDigest(values[0]);
    EXPECT_EQ(first.size(), 32u);
    EXPECT_EQ(first.find_first_not_of("0123456789ABCDEF"), first.npos);
    EXPECT_EQ(CObjectHasher().GetDigest(values[1]), first);
    // Starts at 1 because values 0 and 1 are equal; from there on no two may share a digest.
    for (int i = 1; i < values.GetSize(); ++i)
        for (int k = i + 1; k < values.GetSize(); ++k)
            EXPECT_NE(CObjectHasher().GetDigest(values[i]), CObjectHasher().GetDigest(values[k])) << i << k;
}
