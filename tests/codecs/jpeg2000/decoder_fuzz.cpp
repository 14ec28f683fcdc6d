// Feeds damaged files to the decoder. The last byte chooses among the ways to decode. Memory and time are
// bounded as a careful caller would do it: by the allocation and the progress callback.
#include "codecs/jpeg2000/jp2.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory_resource>
#include <span>

namespace {

constexpr std::size_t maxMemory = std::size_t{256} << 20;
constexpr uint32_t maxRows = 4000;
constexpr uint64_t maxPixels = 1 << 18;

struct Input {
    std::span<const uint8_t> bytes;
    std::size_t allocated = 0;
    uint32_t rows = 0;
};

// The size stands in front of each block, so that the blocks freed can be taken off again.
void* Allocate(uint32_t size, void* context) {
    Input& input = *static_cast<Input*>(context);
    if (input.allocated + size > maxMemory) return nullptr;
    input.allocated += size;
    auto* block = static_cast<std::size_t*>(std::malloc(size + 2 * sizeof(std::size_t)));
    *block = size;
    return block + 2;
}

int32_t Free(void* block, void* context) {
    std::size_t* start = static_cast<std::size_t*>(block) - 2;
    static_cast<Input*>(context)->allocated -= *start;
    std::free(start);
    return 0;
}

uint32_t Read(uint8_t* buffer, uint32_t offset, uint32_t size, void* context) {
    const std::span<const uint8_t> bytes = static_cast<const Input*>(context)->bytes;
    if (offset >= bytes.size()) return 0;
    const uint32_t count = static_cast<uint32_t>(std::min<std::size_t>(size, bytes.size() - offset));
    std::memcpy(buffer, bytes.data() + offset, count);
    return count;
}

// Reads what is delivered, so that the sanitizers see it.
int32_t Take(const void* samples, uint16_t, uint32_t, uint32_t, uint32_t count, void*) {
    static volatile uint8_t sink;
    for (uint32_t i = 0; i < count; ++i) sink = sink ^ static_cast<const uint8_t*>(samples)[i];
    return 0;
}

int32_t CountRow(void* context, void*, uint32_t, uint32_t) {
    return ++static_cast<Input*>(context)->rows > maxRows;
}

} // namespace

// Whatever doesn't ask for the handle's memory fails at once.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    std::pmr::set_default_resource(std::pmr::null_memory_resource());
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    Input input{{data, size}};
    JP2_Decompress_Handle* handle = nullptr;
    if (JP2_Decompress_Start(&handle, Allocate, &input, Free, &input, Read, &input) != JP2_Success) return 0;
    const auto set = [handle](int32_t id, auto value) {
        JP2_Decompress_Set_Property(handle, id, (uintptr_t)value);
    };
    set(JP2_PROP_OUTPUT_CALLBACK, Take);
    set(JP2_PROP_PROGRESS_CALLBACK, CountRow);
    set(JP2_PROP_PROGRESS_CONTEXT, &input);

    const auto get = [handle](int32_t id) {
        uintptr_t value = 0;
        JP2_Decompress_Get_Property(handle, id, &value, 0, 0);
        return static_cast<uint32_t>(value);
    };
    const uint64_t pixels = uint64_t{get(JP2_PROP_GRID_WIDTH) - get(JP2_PROP_IMAGE_X_OFFSET)} *
                            (get(JP2_PROP_GRID_HEIGHT) - get(JP2_PROP_IMAGE_Y_OFFSET));
    if (pixels > maxPixels) {
        JP2_Decompress_End(handle);
        return 0;
    }

    const uint8_t choice = data[size - 1];
    set(JP2_PROP_WIDE_SAMPLES, choice & 1);
    set(JP2_PROP_READ_CACHE, (choice & 2) == 0);
    set(JP2_PROP_BITONAL_AS_GRAY, choice & 4);
    if (choice & 8) set(choice & 16 ? JP2_PROP_REDUCE : JP2_PROP_ENLARGE, 1 << (choice >> 6));
    if (choice & 32) {
        const uint32_t width = get(JP2_PROP_WIDTH), height = get(JP2_PROP_HEIGHT);
        JP2_Region region{width / 3, width / 2 + 1, height / 3, height / 2 + 1};
        JP2_Decompress_Region(handle, &region);
    }
    JP2_Decompress_Image(handle);
    JP2_Decompress_End(handle);
    if (input.allocated != 0) std::abort();
    return 0;
}
