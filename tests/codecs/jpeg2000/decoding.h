// Pictures, and what the decoder makes of a file, for tests.
#pragma once

#include "codecs/jpeg2000/jp2.h"

#include <algorithm>
#include <cstring>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Samples lie row after row without gaps, so (x, y) is at y * width + x. Equality needs the same
// size as well as the same samples.
struct Plane {
    uint32_t width = 0, height = 0;
    std::vector<int32_t> values;

    bool operator==(const Plane&) const = default;
    // The ends are exclusive: Cut(2, 5, 1, 3) takes columns 2 to 4 of rows 1 and 2, a part 3 wide
    // and 2 high. The rectangle must lie within the plane.
    Plane Cut(uint32_t x0, uint32_t x1, uint32_t y0, uint32_t y1) const {
        Plane part{x1 - x0, y1 - y0, {}};
        for (uint32_t y = y0; y < y1; ++y)
            part.values.insert(part.values.end(), values.begin() + y * width + x0,
                               values.begin() + y * width + x1);
        return part;
    }
};

// A decompression handle over bytes in memory.
class Decoder {
public:
    // The library is given the addresses of `m_bytes` and of this object, so both must stay where
    // they are until the handle ends. If the start fails, `handle` stays null and `result` holds
    // the code.
    explicit Decoder(Bytes bytes) : m_bytes(std::move(bytes)) {
        result = JP2_Decompress_Start(&handle, nullptr, nullptr, nullptr, nullptr, Read, &m_bytes);
        if (!handle) return;
        Set(JP2_PROP_OUTPUT_CALLBACK, reinterpret_cast<uintptr_t>(Take));
        Set(JP2_PROP_OUTPUT_CONTEXT, reinterpret_cast<uintptr_t>(this));
    }
    ~Decoder() {
        if (handle) JP2_Decompress_End(handle);
    }
    // A copy would end the same handle twice, and the callbacks would still point at the first
    // object.
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    int32_t Set(int32_t id, uintptr_t value) { return JP2_Decompress_Set_Property(handle, id, value); }
    uint32_t Get(int32_t id, int16_t component = 0) {
        uintptr_t value = 0;
        JP2_Decompress_Get_Property(handle, id, &value, 0, component);
        return static_cast<uint32_t>(value);
    }

    // Samples that never arrive stay at -1000000.
    std::vector<Plane> Region(JP2_Region region) {
        planes.assign(Get(JP2_PROP_COMPONENTS), {});
        for (std::size_t c = 0; c < planes.size(); ++c) {
            // An empty range of columns, as in Image(), stands for the whole picture; each
            // component then gets its own size, which may differ from that of the first.
            const bool whole = region.x0 == region.x1;
            Plane& plane = planes[c];
            plane.width = whole ? Get(JP2_PROP_WIDTH, static_cast<int16_t>(c)) : region.x1 - region.x0;
            plane.height = whole ? Get(JP2_PROP_HEIGHT, static_cast<int16_t>(c)) : region.y1 - region.y0;
            plane.values.assign(std::size_t{plane.width} * plane.height, -1000000);
        }
        // The planes must have their sizes before this call, because Take checks against them and
        // writes into them while it runs.
        result = JP2_Decompress_Region(handle, &region);
        return planes;
    }
    std::vector<Plane> Image() { return Region({}); }

    JP2_Decompress_Handle* handle = nullptr;
    int32_t result = 0;
    std::vector<Plane> planes;

private:
    static uint32_t Read(uint8_t* buffer, uint32_t offset, uint32_t size, void* context) {
        const Bytes& bytes = *static_cast<const Bytes*>(context);
        // Past the end the subtraction below would wrap around, so this answers with no bytes.
        if (offset >= bytes.size()) return 0;
        const uint32_t count = static_cast<uint32_t>(std::min<std::size_t>(size, bytes.size() - offset));
        std::memcpy(buffer, bytes.data() + offset, count);
        return count;
    }

    static int32_t Take(const void* samples, uint16_t channel, uint32_t row, uint32_t column, uint32_t count,
                        void* context) {
        Decoder& decoder = *static_cast<Decoder*>(context);
        Plane& plane = decoder.planes.at(channel);
        // Rows and columns count from the corner of the region. A run that leaves the plane is
        // refused with a code that a test can recognise in `result`.
        if (row >= plane.height || column + count > plane.width) return -12345;
        // The depth decides the type behind `samples`: 8 bits come as bytes, 12 bits as 16-bit
        // words, 28 bits as 32-bit words.
        const uint32_t depth = decoder.Get(JP2_PROP_BITS_PER_SAMPLE, static_cast<int16_t>(channel));
        for (uint32_t i = 0; i < count; ++i)
            plane.values[std::size_t{row} * plane.width + column + i] =
                depth <= 8    ? static_cast<const uint8_t*>(samples)[i]
                : depth <= 16 ? static_cast<const uint16_t*>(samples)[i]
                              : static_cast<const int32_t*>(samples)[i];
        return 0;
    }

    Bytes m_bytes;
};
