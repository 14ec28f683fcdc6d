/*
 * Scores a candidate against the reference given to Reset, in stages that stop at the first
 * failure. Xor fills m_xor with the differing pixels and counts them, then Weighted reads the same
 * buffer to see how closely they lie together. Reset must therefore come first, and Weighted needs
 * an Xor that returned true, since one that gives up early leaves rows of an older comparison
 * behind.
 */
#include "codecs/jbig2/componentmatch.h"

#include <algorithm>

#include "common/byteorder.h"

namespace jbig2 {

namespace {

// std::popcount is a call on processors that need not have an instruction for it, and this is where encoding
// a page of similar shapes spends its time.
std::uint32_t CountBits(std::uint64_t word) {
    // Counts per pair of bits, then per four, then per byte; the multiplication adds the eight
    // byte counts up in the top byte.
    word -= word >> 1 & 0x5555555555555555;
    word = (word & 0x3333333333333333) + (word >> 2 & 0x3333333333333333);
    word = (word + (word >> 4)) & 0x0F0F0F0F0F0F0F0F;
    return static_cast<std::uint32_t>(word * 0x0101010101010101 >> 56);
}

// How many pixels may differ, rounded up: 49 black pixels allow 8 (7.35), 50 allow 10, 75 allow
// 30, and 0 allow none.
std::uint32_t XorLimit(std::uint32_t count) {
    const std::uint64_t percent = count < 50 ? 15 : count < 75 ? 20 : 40;
    return static_cast<std::uint32_t>((percent * count + 99) / 100);
}

std::uint32_t CountDifference(const JB2_Component& a, const JB2_Component& b) {
    return std::max(a.count, b.count) - std::min(a.count, b.count);
}

// Differences that are too clustered for shapes of this size to pass as one.
bool IsClustered(std::uint32_t weighted, std::uint32_t differing, std::uint32_t blackCount) {
    // A differing pixel counts itself, so the mean is 1 if none touch and 2 for a pair of
    // neighbours. Neither divisor is 0 here: Score has returned if nothing differs, and with no
    // black pixels Xor lets no difference pass.
    const double mean = static_cast<double>(weighted) / differing;
    const double spread = mean * weighted / blackCount;
    if (blackCount < 100) return mean > 2.3 && spread > 0.4;
    const double scale = blackCount == 100 ? 1.0 : 60.0 / blackCount + 0.4;
    return mean > 2.6 && scale * spread > 0.55;
}

} // namespace

void JB2_Component_Match::Reset(const JB2_Component& reference) {
    m_reference = &reference;
    // One column more than the reference has, for candidates that are wider by one.
    const std::size_t bytes = std::size_t{reference.width} / 8 + 1;
    m_wordsPerRow = (bytes + 7) / 8;
    // Keeps the bytes of the row in its last word: a width of 20 takes 3 bytes, so the shift is 40
    // and the top 24 bits stay.
    m_lastWordMask = ~std::uint64_t{0} << (m_wordsPerRow * 8 - bytes) * 8;
    m_xor.assign(m_wordsPerRow * (std::size_t{reference.height} + 2), 0);
}

std::uint32_t JB2_Component_Match::Score(const JB2_Component& candidate, std::uint32_t shift, bool strict) {
    const std::uint32_t blackCount = std::min(m_reference->count, candidate.count);
    if (strict) {
        const double difference = CountDifference(*m_reference, candidate);
        const double count = blackCount;
        if (blackCount > 75 && difference > count / 6)
            return difference > count / 3 && difference < count / 2 ? JB2_SCORE_COUNTS : JB2_SCORE_NONE;
        // With 40 black pixels, differences of 11 to 19 end here. Larger ones fail in Xor, which
        // allows 6.
        if (blackCount > 20 && blackCount <= 75 && difference > count / 4 && difference < count / 2)
            return JB2_SCORE_COUNTS;
    }

    std::uint32_t differing = 0;
    if (!Xor(candidate, shift, XorLimit(blackCount), differing)) return JB2_SCORE_NONE;
    if (differing == 0) return 0;
    if (m_reference->White_Regions(m_memory) != candidate.White_Regions(m_memory)) return JB2_SCORE_NONE;
    std::uint32_t weighted = 0;
    if (!Weighted(std::max(blackCount, std::uint32_t{40}), weighted)) return JB2_SCORE_NONE;
    if (!strict) return weighted;

    // Equal sums mean that no two differing pixels touch, so there is no cluster to judge.
    if (weighted != differing && IsClustered(weighted, differing, blackCount)) return JB2_SCORE_NONE;
    if (blackCount > 30 && weighted <= blackCount / 16 &&
        !JB2_Component_Same_Topology(m_memory, *m_reference, candidate))
        return JB2_SCORE_TOPOLOGY;
    return weighted;
}

std::uint32_t JB2_Component_Match::Same_Width(const JB2_Component& candidate, std::uint32_t limit) {
    std::uint32_t differing = 0;
    if (candidate.width != m_reference->width || !Xor(candidate, 0, limit, differing)) return JB2_SCORE_NONE;
    return differing;
}

bool JB2_Component_Match::Xor(const JB2_Component& candidate, std::uint32_t shift, std::uint32_t limit,
                              std::uint32_t& count) {
    count = 0;
    // The counts alone force at least this many pixels to differ, so the rows needn't be read.
    if (CountDifference(*m_reference, candidate) > limit) return false;
    std::uint64_t* words = &m_xor[m_wordsPerRow];
    for (std::uint32_t y = 0; y < m_reference->height; ++y) {
        const std::uint8_t* row = m_reference->Row(y);
        // With a shift of 1, row 0 of the reference has no counterpart and is compared with white.
        const bool hasOther = y >= shift && y - shift < candidate.height;
        const std::uint8_t* other = hasOther ? candidate.Row(y - shift) : nullptr;
        for (std::size_t i = 0; i < m_wordsPerRow; ++i) {
            std::uint64_t word = common::LoadBigEndian<std::uint64_t>(row + i * 8);
            if (hasOther) word ^= common::LoadBigEndian<std::uint64_t>(other + i * 8);
            // The load takes eight bytes even where the row has fewer; what lies beyond must not
            // count.
            if (i + 1 == m_wordsPerRow) word &= m_lastWordMask;
            *words++ = word;
            count += CountBits(word);
        }
        if (count > limit) return false;
    }
    return true;
}

// Adds up, over all differing pixels, how many of the nine pixels around each differ.
bool JB2_Component_Match::Weighted(std::uint32_t limit, std::uint32_t& sum) const {
    sum = 0;
    for (std::size_t y = 1; y <= m_reference->height; ++y) {
        for (std::size_t i = 0; i < m_wordsPerRow; ++i) {
            const std::uint64_t pixels = m_xor[y * m_wordsPerRow + i];
            if (pixels == 0) continue;
            for (std::size_t near = y - 1; near <= y + 1; ++near) {
                const std::uint64_t* word = &m_xor[near * m_wordsPerRow + i];
                // Brings the left neighbour of each pixel to its place. The highest bit is the
                // leftmost pixel, so the one missing at the edge is the lowest bit of the word
                // before.
                const std::uint64_t left = *word >> 1 | (i > 0 ? word[-1] << 63 : 0);
                const std::uint64_t right = *word << 1 | (i + 1 < m_wordsPerRow ? word[1] >> 63 : 0);
                sum += CountBits(pixels & *word) + CountBits(pixels & left) + CountBits(pixels & right);
            }
        }
        if (sum > limit) return false;
    }
    return true;
}

} // namespace jbig2
