// The hint tables of a linearized file (ISO 32000-1, annex F.3): where a reader finds each page.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace PDL {

// Numbers in as few bits as the largest needs, one behind the other.
class PDBitStream {
public:
    enum class Base { Zero, Least };
    explicit PDBitStream(std::vector<std::uint32_t> values, Base base = Base::Zero);

    [[nodiscard]] std::uint32_t GetLeast() const { return m_least; }
    [[nodiscard]] std::uint16_t GetWidth() const { return m_width; }
    [[nodiscard]] std::string Pack() const;

private:
    std::vector<std::uint32_t> m_values;
    std::uint32_t m_least = 0;
    std::uint16_t m_width = 0;
};

// What the tables tell. All positions are those that objects would have without the hint stream itself.
struct PDHints {
    struct Page {
        std::uint32_t objectCount = 0; // without shared objects, except on the first page
        std::uint32_t length = 0;      // of these objects, in bytes
        // Which entries of the shared object table the page needs.
        std::vector<std::uint32_t> sharedObjects;
    };
    struct Group {
        std::uint32_t firstNumber = 0;
        std::uint32_t position = 0;
        std::uint32_t objectCount = 0;
        std::uint32_t length = 0;
    };

    std::vector<Page> pages;
    std::uint32_t firstPagePosition = 0;
    // The first page's objects, then those that other pages share.
    std::vector<std::uint32_t> sharedLengths;
    std::uint32_t firstPageCount = 0; // how many of them are the first page's
    Group shared;                     // the others
    Group outlines;
};

// The data of the hint stream, and where the tables begin in it that its dictionary names.
struct PDHintStream {
    std::string data;
    std::size_t sharedObjectTable = 0;
    std::size_t outlineTable = 0; // 0 for none
};
[[nodiscard]] PDHintStream MakeHintStream(const PDHints& hints);

} // namespace PDL
