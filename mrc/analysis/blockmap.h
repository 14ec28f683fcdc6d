#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

namespace TIFF {

// One byte for each block of a page.
class CByteImage {
public:
    CByteImage(int width, int height)
        : m_width(width), m_height(height), m_bytes(static_cast<std::size_t>(width) * height) {}

    [[nodiscard]] int GetWidth() const { return m_width; }
    [[nodiscard]] int GetHeight() const { return m_height; }
    [[nodiscard]] std::span<std::uint8_t> GetRow(int y) {
        return {m_bytes.data() + static_cast<std::size_t>(y) * m_width, static_cast<std::size_t>(m_width)};
    }
    [[nodiscard]] std::span<const std::uint8_t> GetRow(int y) const {
        return {m_bytes.data() + static_cast<std::size_t>(y) * m_width, static_cast<std::size_t>(m_width)};
    }
    [[nodiscard]] std::uint8_t& At(int x, int y) { return GetRow(y)[static_cast<std::size_t>(x)]; }
    [[nodiscard]] std::uint8_t At(int x, int y) const { return GetRow(y)[static_cast<std::size_t>(x)]; }
    [[nodiscard]] std::span<std::uint8_t> GetBytes() { return m_bytes; }

private:
    int m_width, m_height;
    std::vector<std::uint8_t> m_bytes;
};

// The cell itself is one of them.
void VisitNeighbours(const CByteImage& map, int x, int y, const auto& visit) {
    for (int nextY = std::max(y - 1, 0); nextY < std::min(y + 2, map.GetHeight()); ++nextY)
        for (int nextX = std::max(x - 1, 0); nextX < std::min(x + 2, map.GetWidth()); ++nextX)
            visit(nextX, nextY);
}

// For each cell the sum of its neighbours, weighted by how far they are: `radius` cells in each direction,
// all weights together making 255. Cells nearer to the border than that have 0.
[[nodiscard]] std::vector<std::uint16_t> SumNeighbours(const CByteImage& image, int radius);

} // namespace TIFF
