// Opens, decodes, copies and exports whatever it is given. Start it with some JBIG2 files as seeds.
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <initializer_list>

#include "codecs/jbig2/jb2.h"

namespace {

// Runs one input through the library, with callbacks in the host's part: Read serves the bytes
// from memory, Alloc and Free keep account in a Budget, Write and Line take the output. Most
// results are ignored, because the input may be refused at any step. A finding is a crash, a
// sanitizer report or one of the two aborts, for a message that is too long and for memory not
// returned at the end.
struct Source {
    const std::uint8_t* data;
    std::size_t size;
};

// A host that has only so much memory to give. The size of a block is kept in front of it.
struct Budget {
    std::size_t left = std::size_t{256} << 20;
};

void* Alloc(std::uint32_t size, void* context) {
    Budget& budget = *static_cast<Budget*>(context);
    // The limit is tested before malloc, so a huge size fails alike on any machine. The 16 bytes
    // in front of the block aren't charged to the budget.
    if (size > budget.left) return nullptr;
    auto* block = static_cast<std::uint64_t*>(std::malloc(size + std::size_t{16}));
    if (block == nullptr) return nullptr;
    budget.left -= size;
    block[0] = size;
    return block + 2;
}

std::int32_t Free(void* block, void* context) {
    auto* start = static_cast<std::uint64_t*>(block) - 2;
    static_cast<Budget*>(context)->left += start[0];
    std::free(start);
    return 0;
}

std::uint32_t Read(void* buffer, std::uint32_t offset, std::uint32_t count, void* context) {
    const Source& source = *static_cast<const Source*>(context);
    if (offset >= source.size) return 0;
    // The offset is below the size here, so the difference can't wrap. With 10 bytes of data,
    // offset 8 and count 5 give 2.
    if (count > source.size - offset) count = static_cast<std::uint32_t>(source.size - offset);
    std::memcpy(buffer, source.data + offset, count);
    return count;
}

std::uint32_t Write(const void*, std::uint32_t, std::uint32_t count, void*) {
    return count;
}

void Message(const char* text, std::int32_t, void*) {
    if (std::strlen(text) > 67) std::abort();
}

std::int32_t Line(const std::uint8_t* line, std::uint32_t, std::uint32_t width, std::uint32_t,
                  void* context) {
    // Touches every byte, so that the sanitizer sees a row that is too short.
    for (std::uint32_t i = 0; i < (std::uint64_t{width} + 7) / 8; ++i)
        *static_cast<std::uint8_t*>(context) ^= line[i];
    return 0;
}

void DecodePage(JB2_Document_Handle* document, std::uint32_t page) {
    std::uint32_t width = 0, height = 0;
    if (JB2_Document_Set_Page(document, page) != JB2_SUCCESS) return;
    if (JB2_Document_Get_Property(document, JB2_PROP_WIDTH, &width) != JB2_SUCCESS) return;
    if (JB2_Document_Get_Property(document, JB2_PROP_HEIGHT, &height) != JB2_SUCCESS) return;
    // Large pages may take their time.
    if (std::uint64_t{width} * height > 1 << 18) return;
    std::uint8_t sum = 0;
    JB2_Document_Decompress_Page(document, {1, 1}, {0, 0, 0, 0}, Line, &sum);
    // Starting at column 3 makes the delivered rows begin inside a byte. The condition keeps the
    // area from being empty.
    if (width > 3 && height > 1)
        JB2_Document_Decompress_Page(document, {1, 1}, {3, width, 1, height}, Line, &sum);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    Source source{data, size};
    Budget budget;
    const std::size_t all = budget.left;
    JB2_Document_Handle* document = nullptr;
    // When Start fails it has to clean up by itself: End isn't called then, but the budget is
    // still compared below.
    if (JB2_Document_Start(&document, Alloc, &budget, Free, &budget, Read, &source, Message, nullptr) ==
        JB2_SUCCESS) {
        std::uint32_t value = 0;
        JB2_Document_Get_Property(document, JB2_PROP_DECODABLE, &value);
        for (std::uint32_t page = 0; page < 3; ++page) DecodePage(document, page);
        // The document is source and target at once, so the page is copied while the list it comes
        // from changes.
        if (JB2_Document_Insert_Page(document, 0, document, 0) == JB2_SUCCESS) DecodePage(document, 0);
        for (const std::uint32_t format : {10, 20, 100}) {
            JB2_Document_Export_Document(document, Write, nullptr, format);
        }
        JB2_Document_End(&document);
    }
    if (budget.left != all) std::abort();
    return 0;
}
