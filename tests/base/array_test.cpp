/*
 * Checks that an array of numbers ignores indexes out of range, reads them as 0, and fills new
 * places with 0.
 */
#include "base/array.h"

#include <gtest/gtest.h>

using namespace BSE;

TEST(BasicArray, AnswersAnyIndex) {
    CBasicArray<int> array;
    EXPECT_EQ(array.Add(7), 0);
    EXPECT_EQ(array.Add(8), 1);
    EXPECT_EQ(array.Add(9), 2);
    EXPECT_EQ(array.GetAt(-1), 0);
    EXPECT_EQ(array.GetAt(3), 0);
    array.SetAt(3, 1);
    array.RemoveAt(3);
    array.RemoveAt(-1);
    array.InsertAt(5);
    EXPECT_EQ(array.GetCount(), 3);

    array.RemoveAt(0);
    // 8, 9 becomes 8, 0, 9. Inserting at the count, 3, appends.
    array.InsertAt(1);
    array.InsertAt(3);
    EXPECT_EQ(std::vector<int>(array.begin(), array.end()), (std::vector<int>{8, 0, 9, 0}));
    EXPECT_EQ(array.Find(9), 2);
    // Not found is the count.
    EXPECT_EQ(array.Find(5), 4);
    array.SetSize(1);
    array.SetSize(2);
    EXPECT_EQ(std::vector<int>(array.begin(), array.end()), (std::vector<int>{8, 0}));
}
