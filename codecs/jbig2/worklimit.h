// Bounds the work that one page may cause. A few bytes of JBIG2 can ask for any number of pixels, so every
// decoder announces what it is about to do, in units of about one pixel, and stops when the page has had its
// share.
#pragma once

#include <cstdint>

#include "common/checked.h"

namespace jbig2 {

class JB2_Work_Limit {
public:
    // Generous for real pages: their regions draw each pixel once or twice.
    explicit JB2_Work_Limit(std::uint64_t pagePixels) : m_left((std::uint64_t{1} << 24) + 8 * pagePixels) {}

    // Data that are really there allow for more; symbols rarely take less than one byte for 100 pixels.
    void Earn(std::uint64_t dataBytes) { m_left += dataBytes << 10; }

    [[nodiscard]] bool Spend(std::uint64_t amount) {
        if (amount > m_left) return false;
        m_left -= amount;
        m_spent += amount;
        return true;
    }
    // A bitmap, with what its rows cost besides their pixels.
    [[nodiscard]] bool Spend(std::uint64_t width, std::uint64_t height) {
        const auto area = common::CheckedMultiply(width + 16, height);
        return area && Spend(*area);
    }

    [[nodiscard]] std::uint64_t Spent() const { return m_spent; }

private:
    std::uint64_t m_left;
    std::uint64_t m_spent = 0;
};

} // namespace jbig2
