#include "mrc/analysis/grounds.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <deque>
#include <utility>

namespace TIFF {
namespace {

// Levels by which neighbouring blocks of one ground differ at most. With fewer, grain and shading break a
// ground into pieces; with more, a pale field and the paper become one.
constexpr int kSameTone = 8;
// Levels between text and its ground. With fewer, grain counts as text; with more, dark text on a dark bar is
// lost in it.
constexpr int kLeastContrast = 24;
// Levels between two grounds from which an empty one stays in the mask, for the coarse background would blur
// its edge. A higher one blurs black bars; a lower one gives tinted fields ragged edges.
constexpr int kStrongContrast = 100;
// Blocks of text that must border on a plain area to make it a ground. With fewer, the insides of thick
// letters become grounds; with more, a field with a short word is missed.
constexpr int kLeastText = 4;
// Blocks from which a tinted field is a ground even without text. With fewer, large gray letters are blurred
// in the background; with more, empty cells of tables get into the mask.
constexpr std::size_t kLeastField = 200;
// Blocks up and down within which a ground must show again behind letters. With fewer, headings count as
// edges of fields; with more, the stripes of a table count as letters.
constexpr int kHighestText = 10;
// Blocks over which a ground is handed on through dense text. With fewer, the middle of a long word gets the
// wrong threshold; more take longer.
constexpr int kTextPasses = 16;

// Finds the plain blocks that are the ground of something dark, not those inside thick letters or around
// white text, which belong to the dark side themselves. Blocks of like tones that hang together are one
// ground.
class CGroundFinder {
public:
    CGroundFinder(const CPageBlocks& blocks, const CByteImage& measured)
        : m_blocks(blocks), m_measured(measured), m_seen(measured.GetWidth(), measured.GetHeight()),
          m_tones(m_seen) {}

    // The tone of each, or 0.
    CByteImage Find() && {
        for (int y = 0; y < m_seen.GetHeight(); ++y)
            for (int x = 0; x < m_seen.GetWidth(); ++x)
                if (IsPlain(x, y) && !m_seen.At(x, y)) Take(x, y);
        return std::move(m_tones);
    }

private:
    [[nodiscard]] bool IsPlain(int x, int y) const { return m_measured.At(x, y) == 0; }

    // Whether there is ground both above and below, as around letters, but not at the edge of a field.
    [[nodiscard]] bool GoesOnBehind(int x, int y, int tone) const {
        const auto isReached = [&](int step) {
            for (int i = 1, nextY = y + step; i <= kHighestText; ++i, nextY += step) {
                if (nextY < 0 || nextY >= m_seen.GetHeight()) return false;
                if (std::abs(m_blocks.lightTones.At(x, nextY) - tone) <= 2 * kSameTone) return true;
                if (IsPlain(x, nextY)) return false;
            }
            return false;
        };
        return isReached(-1) && isReached(1);
    }

    void Take(int startX, int startY) {
        std::deque<std::pair<int, int>> area = {{startX, startY}}; // may be most of the page
        m_seen.At(startX, startY) = 1;
        int text = 0, strongEdges = 0, darkerText = 0; // than the ground, less what is lighter
        for (std::size_t i = 0; i < area.size(); ++i) {
            const auto [x, y] = area[i];
            const int tone = m_blocks.lightTones.At(x, y);
            VisitNeighbours(m_seen, x, y, [&](int nextX, int nextY) {
                const int dark = m_blocks.darkTones.At(nextX, nextY);
                const int light = m_blocks.lightTones.At(nextX, nextY);
                if (IsPlain(nextX, nextY)) {
                    if (std::abs(light - tone) > kSameTone || std::exchange(m_seen.At(nextX, nextY), 1))
                        return;
                    area.emplace_back(nextX, nextY);
                    return;
                }
                const int contrast = light - dark;
                const bool isDarker = std::abs(light - tone) < std::abs(dark - tone);
                text += isDarker && contrast >= kLeastContrast;
                strongEdges += !isDarker && contrast >= kStrongContrast;
                if (contrast >= kLeastContrast && GoesOnBehind(nextX, nextY, tone))
                    darkerText += isDarker ? 1 : -1;
            });
        }
        if (darkerText < 0) return;
        if (text < kLeastText && (strongEdges > 0 || area.size() < kLeastField)) return;
        for (const auto& [x, y] : area)
            m_tones.At(x, y) = std::max<std::uint8_t>(m_blocks.lightTones.At(x, y), 1);
    }

    const CPageBlocks& m_blocks;
    const CByteImage& m_measured;
    CByteImage m_seen, m_tones;
};

// Each block with text takes on the darkest ground beside it, and hands it on to those that show it as well.
// On shaded paper it doesn't get darker on the way.
void SpreadIntoText(CByteImage& grounds, const CPageBlocks& blocks, const CByteImage& measured) {
    bool isDone = false;
    for (int pass = 0; pass < kTextPasses && !isDone; ++pass) {
        isDone = true;
        const CByteImage old = grounds;
        for (int y = 0; y < old.GetHeight(); ++y)
            for (int x = 0; x < old.GetWidth(); ++x) {
                if (measured.At(x, y) == 0) continue;
                const int dark = blocks.darkTones.At(x, y), light = blocks.lightTones.At(x, y);
                std::uint8_t& ground = grounds.At(x, y);
                VisitNeighbours(old, x, y, [&](int nextX, int nextY) {
                    const std::uint8_t next = old.At(nextX, nextY);
                    const int step = pass > 0 ? 2 * kSameTone : 0;
                    if (next == 0 || (ground != 0 && ground <= next + step)) return;
                    const bool isShown =
                        std::abs(light - next) <= 2 * kSameTone || std::abs(dark - next) <= 2 * kSameTone;
                    if (pass > 0 && !isShown) return;
                    ground = next;
                    isDone = false;
                });
            }
    }
}

} // namespace

void SeparateTextFromGrounds(CPageBlocks& blocks, const CByteImage& measured) {
    CByteImage grounds = CGroundFinder(blocks, measured).Find();
    SpreadIntoText(grounds, blocks, measured);
    for (int y = 0; y < measured.GetHeight(); ++y)
        for (int x = 0; x < measured.GetWidth(); ++x) {
            std::uint8_t& threshold = blocks.thresholds.At(x, y);
            const int darkest = blocks.darkest.At(x, y), ground = grounds.At(x, y);
            const int contrast = ground - darkest;
            if (ground == 0 || threshold <= ground - std::max(contrast / 4, kSameTone)) continue;
            const bool isOnEdge = blocks.lightTones.At(x, y) > ground + 2 * kSameTone;
            if (contrast >= kLeastContrast && measured.At(x, y) != 0)
                threshold = static_cast<std::uint8_t>(darkest + contrast / 2);
            else if (isOnEdge || measured.At(x, y) == 0)
                threshold = std::min(threshold, blocks.darkest.At(x, y));
        }
}

} // namespace TIFF
