/*
 * Checks how a buffer with built-in room picks its capacity and keeps its contents when it grows,
 * shrinks, is copied or is moved. Sizes up to the template argument get exactly that; larger ones
 * get a power of two, from 32 upwards.
 */
#include "base/buffer.h"

#include <gtest/gtest.h>

#include <algorithm>

using BSE::CBuffer;

TEST(Buffer, Capacities) {
    const std::pair<std::size_t, std::size_t> of8[] = {
        {0, 8}, {8, 8}, {9, 32}, {32, 32}, {33, 64}, {65, 128}, {2049, 4096}, {4096, 4096}, {4097, 8192}};
    for (const auto& [size, capacity] : of8) EXPECT_EQ(CBuffer<8>::GetAllocSize(size), capacity) << size;
    EXPECT_EQ(CBuffer<20>::GetAllocSize(21), 32u);
    EXPECT_EQ(CBuffer<256>::GetAllocSize(257), 512u);
    EXPECT_EQ(CBuffer<512>::GetAllocSize(513), 1024u);
}

TEST(Buffer, KeepsItsBytesOnEveryMove) {
    CBuffer<8> buffer(3);
    std::fill_n(buffer.GetData(), 8, 'a');
    // 100 bytes need 128: the first 8 are kept and the other 120 are zeroed.
    buffer.ReallocateZeroed(100);
    EXPECT_EQ(buffer.GetCapacity(), 128u);
    EXPECT_EQ(std::count(buffer.GetData(), buffer.GetData() + 128, 'a'), 8);
    EXPECT_EQ(std::count(buffer.GetData(), buffer.GetData() + 128, 0), 120);

    CBuffer<8> copy = buffer;
    buffer.Reallocate(8);
    EXPECT_EQ(buffer.GetCapacity(), 8u);
    EXPECT_EQ(std::count(buffer.GetData(), buffer.GetData() + 8, 'a'), 8);
    buffer = std::move(copy);
    EXPECT_EQ(buffer.GetCapacity(), 128u);
    // The buffer moved from falls back to its smallest capacity.
    EXPECT_EQ(copy.GetCapacity(), 8u);
    buffer.Clear();
    EXPECT_EQ(std::count(buffer.GetData(), buffer.GetData() + 8, 0), 8);
}
