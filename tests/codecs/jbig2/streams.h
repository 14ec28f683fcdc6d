// JBIG2 data as the tests write them down, and documents opened over them.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <string>
#include <vector>

#include "codecs/jbig2/jb2.h"

namespace streams {

using Bytes = std::vector<std::uint8_t>;

// Reads two digits per byte and skips spaces between bytes: "01 0A" gives 1 and 10. The digits of
// a byte must stand together and come in pairs, since the loop steps over both at once.
inline Bytes Hex(const char* text) {
    Bytes bytes;
    for (; *text != 0; ++text) {
        if (*text == ' ') continue;
        // strtoul would run on into the digits that follow, so the pair is copied and terminated.
        const char digits[3] = {text[0], text[1], 0};
        bytes.push_back(static_cast<std::uint8_t>(std::strtoul(digits, nullptr, 16)));
        ++text;
    }
    return bytes;
}

// Appends to its own copy of `first`. Bytes is a standard vector, so argument lookup doesn't
// search this namespace: code outside it needs a using declaration or directive to join with +.
inline Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Four bytes, the highest first: 37 becomes 00 00 00 25.
inline Bytes Number(std::uint32_t value) {
    return {static_cast<std::uint8_t>(value >> 24), static_cast<std::uint8_t>(value >> 16),
            static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)};
}

// The JBIG2 mark for a data length not known in advance. Segment fills in the real size, so a
// segment with this length has to be put together with Header.
constexpr std::uint32_t unknownLength = 0xFFFFFFFF;

// A segment header with at most four one-byte references; the length is that of the data unless given.
inline Bytes Header(std::uint32_t number, std::uint8_t type, std::uint8_t page, const Bytes& references,
                    std::uint32_t length) {
    // The upper three bits of the second byte count the references: two of them give 2 << 5 | 1 =
    // 0x41.
    const Bytes flags = {type, static_cast<std::uint8_t>(references.size() << 5 | 1)};
    return Number(number) + flags + references + Bytes{page} + Number(length);
}
inline Bytes Segment(std::uint32_t number, std::uint8_t type, std::uint8_t page, const Bytes& data,
                     const Bytes& references = {}) {
    return Header(number, type, page, references, static_cast<std::uint32_t>(data.size())) + data;
}

// Size, two resolutions left at 0, the flags and two bytes of striping information, also 0: 19
// bytes in total.
inline Bytes PageInfo(std::uint32_t width, std::uint32_t height, std::uint8_t flags = 0x40) {
    return Number(width) + Number(height) + Number(0) + Number(0) + Bytes{flags, 0, 0};
}
// The 17 bytes that open the data of a region segment: size, position and combination operator.
inline Bytes RegionInfo(std::uint32_t width, std::uint32_t height, std::uint32_t x, std::uint32_t y,
                        std::uint8_t op = 0) {
    return Number(width) + Number(height) + Number(x) + Number(y) + Bytes{op};
}

// A wholly black region of 8 columns: in MMR a white run of 0 and a black one of 8, then rows like it.
inline Bytes BlackBox(std::uint32_t height, std::uint32_t x, std::uint32_t y, std::uint8_t op = 0) {
    // The first row in horizontal mode: the mode's code, then the code for 0 white pixels and the
    // one for 8 black ones.
    std::string bits = "001"
                       "00110101"
                       "000101";
    for (std::uint32_t row = 1; row < height; ++row) bits += "11"; // both changes where they were
    // Rounds up to whole bytes and starts them at zero, so unused bits at the end stay 0. A height
    // of 3 makes 17 + 2 * 2 = 21 bits, thus 3 bytes.
    Bytes code((bits.size() + 7) / 8);
    // The first bit goes to the top of its byte, and ORing relies on the zeros above.
    for (std::size_t i = 0; i < bits.size(); ++i) code[i / 8] |= (bits[i] - '0') << (7 - i % 8);
    return RegionInfo(8, height, x, y, op) + Bytes{1} + code;
}

// The caller's side: data, memory that is counted and can run out, and the messages.
struct Host {
    Bytes data;
    // Raised by Alloc and lowered by Free, so 0 after closing means that every block came back.
    std::int64_t blocks = 0;
    // Set it to 2 and two allocations succeed, while the third and later ones return null. A
    // refused request doesn't count in `blocks`.
    std::int64_t allocationsLeft = INT64_MAX;
    std::vector<std::pair<std::int32_t, std::string>> messages;

    static void* Alloc(std::uint32_t size, void* context) {
        Host& host = *static_cast<Host*>(context);
        if (host.allocationsLeft-- <= 0) return nullptr;
        ++host.blocks;
        return std::malloc(size);
    }
    static std::int32_t Free(void* block, void* context) {
        --static_cast<Host*>(context)->blocks;
        std::free(block);
        return 0;
    }
    static std::uint32_t Read(void* buffer, std::uint32_t offset, std::uint32_t count, void* context) {
        const Bytes& data = static_cast<Host*>(context)->data;
        if (offset >= data.size()) return 0;
        // `offset` is below the size here, so the subtraction can't wrap; a read across the end is
        // cut short.
        count = std::min<std::uint32_t>(count, static_cast<std::uint32_t>(data.size()) - offset);
        std::memcpy(buffer, data.data() + offset, count);
        return count;
    }
    static void Message(const char* text, std::int32_t severity, void* context) {
        static_cast<Host*>(context)->messages.emplace_back(severity, text);
    }

    // Hands `this` to each callback as its context, so the host must neither move nor go away
    // while the document is open.
    std::int32_t Start(JB2_Document_Handle*& document) {
        return JB2_Document_Start(&document, Alloc, this, Free, this, Read, this, Message, this);
    }
    // Compares the whole text and ignores the severity.
    [[nodiscard]] bool Said(const std::string& text) const {
        for (const auto& message : messages) {
            if (message.second == text) return true;
        }
        return false;
    }
};

// What a decoding gave. After a failure `rows` can still hold the lines that were delivered before
// it.
struct Page {
    std::int32_t result = 0;
    std::vector<std::string> rows; // '#' for black
};

// The top bit of a byte is the leftmost pixel: 0xA0 at width 4 becomes "#.#.".
inline std::int32_t TakeLine(const std::uint8_t* line, std::uint32_t, std::uint32_t width, std::uint32_t,
                             void* context) {
    std::string row;
    for (std::uint32_t x = 0; x < width; ++x) row += line[x / 8] >> (7 - x % 8) & 1 ? '#' : '.';
    static_cast<Page*>(context)->rows.push_back(row);
    return 0;
}

// If the page can't be set, nothing is decompressed and `rows` stays empty. The default region,
// all zeros, stands for the whole page.
inline Page Decode(JB2_Document_Handle* document, std::uint32_t index = 0, JB2_Region region = {}) {
    Page page;
    page.result = JB2_Document_Set_Page(document, index);
    if (page.result == 0)
        page.result = JB2_Document_Decompress_Page(document, {1, 1}, region, TakeLine, &page);
    return page;
}

// Opens, decodes and closes; a failure to open is the page's result.
inline Page DecodeData(Host& host, const Bytes& data, std::uint32_t index = 0) {
    // Must be in place before Start, because Read serves the document from here.
    host.data = data;
    JB2_Document_Handle* document = nullptr;
    Page page;
    page.result = host.Start(document);
    if (page.result == 0) {
        page = Decode(document, index);
        JB2_Document_End(&document);
    }
    return page;
}

// A failed export returns no bytes, even if some had already been appended.
inline Bytes Export(JB2_Document_Handle* document, std::uint32_t format) {
    Bytes bytes;
    const auto append = [](const void* buffer, std::uint32_t offset, std::uint32_t count, void* context) {
        Bytes& to = *static_cast<Bytes*>(context);
        // The braces give this return the type of `count`; a plain 0 would leave the lambda with
        // two different return types.
        if (offset != to.size()) return std::uint32_t{0};
        const auto* from = static_cast<const std::uint8_t*>(buffer);
        to.insert(to.end(), from, from + count);
        return count;
    };
    if (JB2_Document_Export_Document(document, append, &bytes, format) != 0) bytes.clear();
    return bytes;
}

// The first page printed in T.88 Annex H up to its text region: a Huffman-coded dictionary shared by all
// pages, one of the page, and a text region that spells with them.
inline const Bytes fileHeader = Hex("974A42320D0A1A0A 01 00000001");
inline const Bytes sharedDictionary = Hex("0001 00000001 00000001 E9CBF40026AF04BFF0782FE00040");
inline const Bytes pageDictionary = Hex("0001 00000002 00000002 E5CDF80079E0841081F08210861079F00080");
// Begins with a 17-byte region information of its own, which AnnexH cuts off and replaces.
inline const Bytes spelling = Hex("00000025 00000008 00000004 00000001 00 0C09 0010 00000005 0110 "
                                  "000000000000000000000000000000 0C4007087041D0");
// The rows expected from AnnexH's page, 37 columns by 8, in TakeLine's notation.
inline const std::vector<std::string> spelled = {
    ".####....####...####....####....####.", "#....#.......#..#...#.......#..#....#",
    "#........#####..#...#...#####..#.....", "#.......#....#..#...#..#....#..#.....",
    "#....#..#....#..####...#....#..#....#", ".####....#####..#.......#####...####.",
    "................#....................", "................#....................",
};
// The page is made as large as the text region, which moves to 0, 0 and so fills it. Segment 3
// refers to both dictionaries: 0, which belongs to page 0 and thus to the whole file, and 2, which
// is the page's own.
inline Bytes AnnexH() {
    return fileHeader + Segment(0, 0, 0, sharedDictionary) + Segment(1, 48, 1, PageInfo(37, 8, 0)) +
           Segment(2, 0, 1, pageDictionary) +
           Segment(3, 7, 1, RegionInfo(37, 8, 0, 0) + Bytes(spelling.begin() + 17, spelling.end()), {0, 2}) +
           Segment(4, 49, 1, {}) + Segment(5, 51, 0, {});
}

} // namespace streams
