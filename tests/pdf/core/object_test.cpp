/*
 * Checks values that belong to no file: conversion between numbers, questions put to the wrong
 * type or to a null pointer, array bounds and the order of dictionary keys. Everything goes
 * through CObjectPtr, which answers with a default where the object doesn't fit.
 */
#include "pdf/core/object.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// Joins the keys in the order of iteration, so one comparison covers both order and presence.
// Entries passes over keys whose value is null.
std::string ListKeys(const CObjectPtr& dictionary) {
    std::string keys;
    for (const auto& [key, value] : Entries(dictionary)) keys += key;
    return keys;
}

} // namespace

TEST(Objects, NumbersConvertIntoEachOther) {
    // The 32-bit getter keeps the low half: 2^32 + 5 gives 5.
    const CObjectPtr large = Make<CIntegerObject>((std::int64_t{1} << 32) + 5);
    EXPECT_EQ(large.GetInteger(), 5);
    EXPECT_EQ(large.GetInteger64(), (std::int64_t{1} << 32) + 5);
    // Reals are cut towards zero, so -2.7 gives -2, not -3; those out of range give the smallest
    // integer.
    const CObjectPtr real = Make<CRealObject>(-2.7);
    EXPECT_EQ(real.GetInteger(), -2);
    EXPECT_EQ(real.GetInteger64(), -2);
    EXPECT_EQ(Make<CRealObject>(1e300).GetInteger(), INT32_MIN);
    EXPECT_EQ(Make<CRealObject>(1e300).GetInteger64(), INT64_MIN);
    EXPECT_EQ(Make<CIntegerObject>(3).GetReal(), 3.0);
}

TEST(Objects, AnswerQuestionsThatDontSuitThem) {
    const CObjectPtr name = Make<CNameObject>("Type");
    const CObjectPtr nothing;
    EXPECT_TRUE(name.IsName("Type"));
    for (const CObjectPtr& object : {nothing, Make<CStringObject>(std::string_view("Type"))}) {
        EXPECT_FALSE(object.IsName("Type"));
        EXPECT_FALSE(object["Key"]);
        EXPECT_FALSE(object[0]);
        EXPECT_EQ(object.GetInteger(7), 7);
        EXPECT_EQ(object.GetSize(), 0);
    }
}

TEST(Arrays, StayWholeOutsideTheirBounds) {
    const CObjectPtr array = Make<CArrayObject>();
    array.Add(Make<CIntegerObject>(1));
    array.Add(Make<CIntegerObject>(2));
    // Without a value, Insert puts in a null: the array is now [null 1 2].
    array.Insert(0);
    EXPECT_EQ(array.GetSize(), 3);
    EXPECT_FALSE(array[0]);
    // Index 3 equals the size, so SetAt doesn't append either.
    for (const int index : {-1, 3, 100}) {
        EXPECT_FALSE(array[index]);
        array.SetAt(index, array[1]);
        array.Delete(index);
    }
    array.Insert(4);
    array.SetSize(-1);
    EXPECT_EQ(array.GetSize(), 3);
    array.Delete(0);
    EXPECT_EQ(array[0].GetInteger(), 1);
}

// Small dictionaries are searched in order, large ones through an index.
TEST(Dictionaries, KeepTheOrderInWhichKeysCame) {
    for (const int extra : {0, 100}) {
        const CObjectPtr dictionary = Make<CDictionaryObject>();
        const CObjectPtr value = Make<CIntegerObject>(1);
        for (const char* key : {"B", "A", "C"}) dictionary.AddEntry(key, value);
        for (int i = 0; i < extra; ++i) dictionary.AddEntry("key" + std::to_string(i), {});
        // Deleting gives up the place, so A returns at the end: B A C becomes B C A.
        dictionary.DeleteEntry("A");
        EXPECT_FALSE(dictionary["A"]);
        dictionary.AddEntry("A", Make<CIntegerObject>(2));
        EXPECT_EQ(ListKeys(dictionary), "BCA");
        EXPECT_EQ(dictionary["A"].GetInteger(), 2);
        // A null value hides the key but keeps its place. GetSize still counts it, hence 3 +
        // extra, and B comes back in front.
        dictionary.AddEntry("B", {});
        EXPECT_EQ(ListKeys(dictionary), "CA");
        EXPECT_EQ(dictionary.GetSize(), 3 + extra);
        dictionary.AddEntry("B", value);
        EXPECT_EQ(ListKeys(dictionary), "BCA");
    }
}
