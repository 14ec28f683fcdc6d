// Colours between known ones, for transforms that are exact but slow.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace PDF {

// Cuts the cube of three-channel colours into cells. Where a transform hardly bends inside a cell, its
// colours are mixed from those of the corners; they are off by 1 of 255 at most, but for one in two hundred.
// Where it bends there is no answer: the transform itself must be asked.
//
// Knows one transform at a time, and learns what it is asked for.
class CColorCells {
public:
    using CPixel = std::array<unsigned char, 3>;
    using CWideColor = std::array<std::uint16_t, 4>; // channels that the transform doesn't write are 0
    using CCompute = std::function<CWideColor(const CPixel&)>;

    // `owner` is the transform's number, from 1 on.
    void Select(std::uint32_t owner);
    // The channels of the result, the first in the lowest byte.
    [[nodiscard]] std::optional<std::uint32_t> Find(const unsigned char* pixel, const CCompute& compute) {
        const CPlace place = Locate(pixel);
        State& state = m_states[place.corners[0]];
        if (state == State::Unknown) state = Judge(pixel, compute);
        if (state == State::Bent) return std::nullopt;
        return Round(Mix(place));
    }

private:
    enum class State : unsigned char { Unknown, Flat, Bent };
    // Four channels of 16 bits each, which are added and multiplied at once. 255 * 51 is full: five of them
    // fit.
    using CLanes = std::uint64_t;
    static constexpr CLanes kOnes = 0x0001000100010001;
    static constexpr std::uint32_t kFull = 255 * 51;

    static constexpr std::uint32_t kStep = 5; // divides 255: black and white are corners
    static constexpr std::uint32_t kCorners = 255 / kStep + 1;
    static constexpr std::uint32_t kStrides[] = {kCorners * kCorners, kCorners, 1};

    // Where a colour lies in its cell: the way from the first corner to the last one, leading first along the
    // side on which the colour has come farthest.
    struct CPlace {
        std::array<std::uint32_t, 4> corners;
        std::array<std::uint32_t, 4> weights; // kStep together
    };

    // The cell of a channel's value. The last corner begins none.
    [[nodiscard]] static std::uint32_t GetCell(std::uint32_t value) { return value / kStep - value / 255; }
    [[nodiscard]] static CPlace Locate(const unsigned char* pixel) {
        // The way in the upper bits, so that comparing needs no branch.
        std::array<std::uint32_t, 3> sides;
        std::uint32_t corner = 0;
        for (std::size_t i = 0; i < 3; ++i) {
            const std::uint32_t cell = GetCell(pixel[i]);
            corner += cell * kStrides[i];
            sides[i] = (pixel[i] - cell * kStep) << 16 | kStrides[i];
        }
        const std::uint32_t high = std::max(sides[0], sides[1]);
        const std::uint32_t low = std::min(sides[0], sides[1]);
        const std::uint32_t first = std::max(high, sides[2]);
        const std::uint32_t rest = std::min(high, sides[2]);
        const std::uint32_t second = std::max(low, rest);
        const std::uint32_t third = std::min(low, rest);
        const std::uint32_t secondCorner = corner + (first & 0xFFFF);
        const std::uint32_t thirdCorner = secondCorner + (second & 0xFFFF);
        return {{corner, secondCorner, thirdCorner, thirdCorner + (third & 0xFFFF)},
                {kStep - (first >> 16), (first >> 16) - (second >> 16), (second >> 16) - (third >> 16),
                 third >> 16}};
    }
    // Times kStep.
    [[nodiscard]] CLanes Mix(const CPlace& place) const {
        CLanes sum = 0;
        for (std::size_t i = 0; i < 4; ++i) sum += place.weights[i] * m_corners[place.corners[i]];
        return sum;
    }
    // Divides each channel by 255.
    [[nodiscard]] static std::uint32_t Round(CLanes sum) {
        sum += 127 * kOnes;
        sum = (sum + kOnes + (sum >> 8 & 255 * kOnes)) >> 8 & 255 * kOnes;
        sum |= sum >> 8;
        return static_cast<std::uint32_t>((sum & 0xFFFF) | (sum >> 16 & 0xFFFF0000));
    }

    [[nodiscard]] State Judge(const unsigned char* pixel, const CCompute& compute);
    [[nodiscard]] bool IsFlatAt(const CPixel& pixel, const CCompute& compute) const;

    std::uint32_t m_owner = 0;
    std::vector<State> m_states; // of the cells, by their first corner
    std::vector<bool> m_areKnown;
    std::vector<CLanes> m_corners;
};

} // namespace PDF
