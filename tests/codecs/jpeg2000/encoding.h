// A compression handle over planes and bytes in memory, for tests.
#pragma once

#include "decoding.h"

#include <cstddef>
#include <cstdlib>

// Counts what a handle holds, and refuses the allocation that the test names.
struct CountingMemory {
    // The count of allocations doesn't reach this value, so nothing is refused.
    static constexpr std::size_t never = SIZE_MAX;
    // Counted from zero: 0 refuses the first allocation. `allocations` includes the refused one,
    // and `highest` is the peak of `held`.
    std::size_t refuse = never;
    std::size_t allocations = 0, held = 0, highest = 0;

    static void* Alloc(uint32_t size, void* context) {
        CountingMemory& memory = *static_cast<CountingMemory*>(context);
        if (memory.allocations++ == memory.refuse) return nullptr;
        // Free isn't told the size, so it is kept in front of the block. A prefix as long as the
        // strictest alignment keeps the returned address aligned for any ordinary type.
        constexpr std::size_t prefix = alignof(std::max_align_t);
        uint8_t* block = static_cast<uint8_t*>(std::malloc(size + prefix));
        std::memcpy(block, &size, sizeof(size));
        memory.held += size;
        memory.highest = std::max(memory.highest, memory.held);
        return block + prefix;
    }
    static int32_t Free(void* block, void* context) {
        // Steps back to the address that malloc returned, which is also where Alloc put the size.
        uint8_t* start = static_cast<uint8_t*>(block) - alignof(std::max_align_t);
        uint32_t size = 0;
        std::memcpy(&size, start, sizeof(size));
        static_cast<CountingMemory*>(context)->held -= size;
        std::free(start);
        return 0;
    }
};

// Owns the planes and the output, and lends itself to the callbacks as their context. Errors are
// gathered in `result`, so a test can make several calls and check once.
class Encoder {
public:
    struct Setting {
        int32_t id;
        uintptr_t value;
    };

    Encoder(std::vector<Plane> planes, uint32_t depth, CountingMemory* memory = nullptr)
        : m_planes(std::move(planes)), m_depth(depth) {
        // Without `memory` the library gets null for the allocation callbacks. If the start fails,
        // `handle` may be null, and setting properties is skipped. A CountingMemory must outlive
        // this object, since ending the handle still frees through it.
        result = JP2_Compress_Start(&handle, memory ? CountingMemory::Alloc : nullptr, memory,
                                    memory ? CountingMemory::Free : nullptr, memory,
                                    static_cast<uint16_t>(m_planes.size()));
        if (!handle) return;
        Set(JP2_PROP_INPUT_CALLBACK, reinterpret_cast<uintptr_t>(Give));
        Set(JP2_PROP_INPUT_CONTEXT, reinterpret_cast<uintptr_t>(this));
        Set(JP2_PROP_WRITE_CALLBACK, reinterpret_cast<uintptr_t>(Write));
        Set(JP2_PROP_WRITE_CONTEXT, reinterpret_cast<uintptr_t>(this));
        Set(JP2_PROP_BITS_PER_SAMPLE, depth);
        Set(JP2_PROP_FILE_FORMAT, JP2_FORMAT_CODESTREAM);
        // Chosen by the number of planes: one or two are gray, three are sRGB, four or more CMYK.
        // For three, min(3, 4) - 1 = 2 picks the third entry. A test can set another space
        // afterwards.
        const uint32_t colors[] = {JP2_COLOR_GRAY, JP2_COLOR_GRAY, JP2_COLOR_SRGB, JP2_COLOR_CMYK};
        Set(JP2_PROP_COLOR_SPACE, colors[std::min<std::size_t>(m_planes.size(), 4) - 1]);
        for (std::size_t c = 0; c < m_planes.size(); ++c) {
            Set(JP2_PROP_WIDTH, m_planes[c].width, -1, static_cast<int16_t>(c));
            Set(JP2_PROP_HEIGHT, m_planes[c].height, -1, static_cast<int16_t>(c));
        }
    }
    ~Encoder() {
        if (handle) JP2_Compress_End(handle);
    }
    // The handle holds the address of this object, and a copy would end it a second time.
    Encoder(const Encoder&) = delete;
    Encoder& operator=(const Encoder&) = delete;

    // The first failure stays in `result`.
    int32_t Set(int32_t id, uintptr_t value, int32_t tile = -1, int16_t component = -1) {
        const int32_t set = JP2_Compress_Set_Property(handle, id, value, tile, component);
        if (result == 0) result = set;
        return set;
    }
    // Compresses only if no earlier step failed. The returned reference points to `bytes` and is
    // valid as long as the encoder.
    const Bytes& Image(const std::vector<Setting>& settings = {}) {
        for (const Setting& setting : settings) Set(setting.id, setting.value);
        if (result == 0) result = JP2_Compress_Image(handle);
        return bytes;
    }

    JP2_Compress_Handle* handle = nullptr;
    int32_t result = 0;
    uint32_t rowsThere = UINT32_MAX; // others must not be asked for
    Bytes bytes;
    int32_t inputResult = 0, writeResult = 0; // what the callbacks answer

private:
    static int32_t Give(void* samples, uint16_t component, uint32_t row, uint32_t column, uint32_t count,
                        void* context) {
        const Encoder& encoder = *static_cast<Encoder*>(context);
        const Plane& plane = encoder.m_planes.at(component);
        // Rows that the test hasn't announced yet are refused like those outside the plane, so an
        // encoder that reads ahead fails with this code.
        if (row >= std::min(plane.height, encoder.rowsThere) || column + count > plane.width) return -12345;
        const int32_t* from = plane.values.data() + std::size_t{row} * plane.width + column;
        for (uint32_t i = 0; i < count; ++i) {
            // The sample type follows the depth, as in Decoder::Take: one byte up to 8 bits, two
            // up to 16, four beyond.
            if (encoder.m_depth <= 8)
                static_cast<uint8_t*>(samples)[i] = static_cast<uint8_t>(from[i]);
            else if (encoder.m_depth <= 16)
                static_cast<uint16_t*>(samples)[i] = static_cast<uint16_t>(from[i]);
            else
                static_cast<int32_t*>(samples)[i] = from[i];
        }
        // A failure is returned after the samples were filled in, so only the code can tell the
        // library of it.
        return encoder.inputResult;
    }
    static int32_t Write(const uint8_t* bytes, uint32_t offset, uint32_t size, void* context) {
        Encoder& encoder = *static_cast<Encoder*>(context);
        if (encoder.writeResult != 0) return encoder.writeResult;
        // Grows but doesn't shrink: the library may return to an earlier offset to fill in a
        // value, and what lies behind must remain.
        encoder.bytes.resize(std::max<std::size_t>(encoder.bytes.size(), std::size_t{offset} + size));
        std::copy_n(bytes, size, encoder.bytes.begin() + offset);
        return 0;
    }

    std::vector<Plane> m_planes;
    uint32_t m_depth;
};
