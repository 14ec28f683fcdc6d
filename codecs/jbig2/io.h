// The caller's data as the codec reads and writes it. Positions are absolute, from 0.
#pragma once

#include <cstdint>

#include "codecs/jbig2/jb2.h"

namespace jbig2 {

class JB2_Read_Data {
public:
    JB2_Read_Data(JB2_Read_Callback callback, void* context) : m_callback(callback), m_context(context) {}

    // The number of bytes delivered; never asks for bytes at or past position 2^32.
    std::uint32_t Read(void* buffer, std::uint64_t offset, std::uint32_t count) const;

private:
    JB2_Read_Callback m_callback;
    void* m_context;
};

// Where coded bytes go: the caller's output, or the data of a segment (the encoder half writes to segments
// through a callback of its own).
class JB2_Write_Data {
public:
    JB2_Write_Data(JB2_Write_Callback callback, void* context) : m_callback(callback), m_context(context) {}

    // The number of bytes written; fewer than `count` is a failure.
    std::uint32_t Write(const void* buffer, std::uint64_t offset, std::uint32_t count) const;

private:
    JB2_Write_Callback m_callback;
    void* m_context;
};

} // namespace jbig2
