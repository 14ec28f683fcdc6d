/*
 * Shares out a byte budget among quality layers and decides which steps of which blocks each layer
 * holds. JP2_Rate_Layer_Budgets makes the budgets; Allocation then sorts the steps of all blocks
 * by slope and hands them to the layers from the steepest down. A layer is first filled by
 * estimate, then measured by forming its real packet headers, and corrected. The result is left in
 * the blocks' layerSteps, where the packet writer reads it.
 */
#include "codecs/jpeg2000/rateallocation.h"

#include <tuple>

namespace {

template <typename Action>
void ForPrecincts(const JP2_Tile& tile, Action action) {
    for (uint32_t c = 0; c < tile.components.size(); ++c)
        for (uint32_t r = 0; r < tile.components[c].resolutions.size(); ++r) {
            const JP2_Resolution& resolution = tile.components[c].resolutions[r];
            for (uint64_t p = 0; p < resolution.Precincts(); ++p) action(JP2_Packet{c, r, p, 0}, resolution);
        }
}

class Allocation {
public:
    Allocation(const JP2_Tile& tile, std::span<uint64_t> budgets, JP2_Packet_Writer& packets)
        : m_tile(tile), m_budgets(budgets), m_packets(packets), m_blocks(packets.Blocks()),
          m_order(m_blocks.get_allocator()), m_taken(m_blocks.get_allocator()),
          m_closed(m_blocks.size(), false, m_blocks.get_allocator()), m_header(m_blocks.get_allocator()) {}

    void Run() {
        // Slopes fall from step to step, so a block's steps stay in order among those of all others.
        for (uint32_t b = 0; b < m_blocks.size(); ++b)
            for (uint32_t s = 0; s < m_blocks[b].steps.size(); ++s)
                m_order.push_back({m_blocks[b].steps[s].slope, b, s});
        std::sort(m_order.begin(), m_order.end(), [](const Candidate& a, const Candidate& b) {
            // Equal slopes fall back to block and step, which keeps a block's own steps in order
            // and the result repeatable.
            return a.slope != b.slope ? a.slope > b.slope
                                      : std::tie(a.block, a.step) < std::tie(b.block, b.step);
        });

        for (m_layer = 0; m_layer < m_budgets.size(); ++m_layer) {
            // The steps are running totals, so a layer starts from what the one before reached.
            // Otherwise a block that gains nothing would seem to shrink.
            if (m_layer > 0)
                for (JP2_Stored_Block& block : m_blocks)
                    block.layerSteps[m_layer] = block.layerSteps[m_layer - 1];
            m_taken.clear();
            Fill_Estimated();
            // An unlimited layer needs no measuring. It has to be the last, since later ones would
            // get no steps.
            if (Budget() == JP2_UNLIMITED) return;
            Take_Back();
            // If the headers alone exceed the budget, Budget() - m_used would wrap around in
            // Fill_Exact. The second Take_Back replaces its charges by a measured size, which
            // Hand_On relies on.
            if (m_used <= Budget()) Fill_Exact();
            Take_Back();
            if (!Last_Layer()) Hand_On();
        }
    }

private:
    struct Candidate {
        float slope;
        uint32_t block;
        uint32_t step;
    };

    uint64_t& Budget() { return m_budgets[m_layer]; }
    bool Last_Layer() const { return m_layer + 1 == m_budgets.size(); }
    uint32_t Cost(const Candidate& candidate) const {
        const JP2_Stored_Block& block = m_blocks[candidate.block];
        return block.Length(candidate.step + 1) - block.Length(candidate.step);
    }
    void Include_Next() {
        const Candidate& candidate = m_order[m_next];
        m_blocks[candidate.block].layerSteps[m_layer] = static_cast<uint8_t>(candidate.step + 1);
        m_taken.push_back(m_next++);
    }

    // Places most of the layer without forming a packet header.
    void Fill_Estimated() {
        uint64_t used = 0;
        ForPrecincts(m_tile, [&used](const JP2_Packet& packet, const JP2_Resolution& resolution) {
            const JP2_Rect blocks = resolution.Precinct_Blocks(packet.precinct, 0);
            // Headers are guessed at two bytes per block of the precinct's first band and at least
            // 10: 4 by 4 blocks count 32, 2 by 2 count 10.
            used += std::max<uint64_t>(2 * uint64_t{blocks.Width()} * blocks.Height(), 10);
        });
        if (used > Budget()) return;
        for (; m_next < m_order.size() && Cost(m_order[m_next]) <= Budget() - used; Include_Next())
            used += Cost(m_order[m_next]);
    }

    // What was placed by estimate may be too much. The last steps then leave the layer again.
    void Take_Back() {
        Measure();
        while (m_used > Budget() && !m_taken.empty()) {
            uint64_t freed = 0;
            // Just the body bytes freed are known here, not what the headers save, so the outer
            // loop measures again. Steps leave in reverse order, and m_next returns to the last
            // one removed so that it is the first to be offered again.
            while (m_used - freed > Budget() && !m_taken.empty()) {
                m_next = m_taken.back();
                m_taken.pop_back();
                const Candidate& candidate = m_order[m_next];
                m_blocks[candidate.block].layerSteps[m_layer] = static_cast<uint8_t>(candidate.step);
                freed += Cost(candidate);
            }
            Measure();
        }
    }

    void Hand_On() {
        uint64_t& next = m_budgets[m_layer + 1];
        if (next == JP2_UNLIMITED) return;
        // With a budget of 1000, 940 used and 2000 for the next layer, that layer gets 2060.
        // Overspending is deducted in the same way, down to zero.
        next += Budget();
        next -= std::min(next, m_used);
    }

    // Fills the rest step by step. Each is charged a byte for what it adds to the packet header; what that
    // was too much is found by measuring again where it matters.
    void Fill_Exact() {
        // Counts the header bytes charged since the last measurement, as an allowance for what
        // they may have overstated.
        uint64_t slack = 0;
        while (m_next < m_order.size()) {
            const Candidate& candidate = m_order[m_next];
            const uint64_t cost = uint64_t{Cost(candidate)} + 1;
            if (m_closed[candidate.block]) {
                ++m_next;
                continue;
            }
            if (cost > Budget() - m_used) {
                // An earlier layer stops here and leaves the step to the next one. The last layer
                // goes on, as smaller steps of other blocks may still fit.
                if (!Last_Layer()) return;
                // With 5 bytes left and a slack of 4, a cost of 8 is worth measuring for; a cost
                // of 12 closes the block at once.
                if (cost <= slack + Budget() - m_used) {
                    Measure();
                    slack = 0;
                    if (m_used > Budget()) return;
                }
                if (cost > Budget() - m_used) {
                    m_closed[candidate.block] = true;
                    ++m_next;
                    continue;
                }
            }
            Include_Next();
            m_used += cost;
            ++slack;
        }
    }

    // The exact size of the layer's packets. Their headers depend on those of the layers before.
    void Measure() {
        m_used = 0;
        ForPrecincts(m_tile, [&](JP2_Packet packet, const JP2_Resolution&) {
            // Layer 0 resets the precinct's coding state, and the layers up to the current one
            // rebuild it. The buffer is cleared each time, so the last header alone is counted.
            for (packet.layer = 0; packet.layer <= m_layer; ++packet.layer) {
                m_header.clear();
                m_packets.Form_Header(packet, m_header);
            }
            packet.layer = m_layer;
            m_used += m_header.size() + m_packets.Body_Length(packet);
        });
    }

    const JP2_Tile& m_tile;
    std::span<uint64_t> m_budgets;
    JP2_Packet_Writer& m_packets;
    JP2_Vector<JP2_Stored_Block>& m_blocks;
    JP2_Vector<Candidate> m_order; // the steepest first
    std::size_t m_next = 0;
    JP2_Vector<std::size_t> m_taken; // by the current layer, as positions in m_order
    JP2_Vector<bool> m_closed;       // one step didn't fit, so the later ones can't follow
    JP2_Vector<uint8_t> m_header;
    uint32_t m_layer = 0;
    uint64_t m_used = 0;
};

} // namespace

uint64_t JP2_Empty_Layer_Length(const JP2_Tile& tile) {
    const uint64_t markers = (tile.coding.sop ? 6 : 0) + (tile.coding.eph ? 2 : 0);
    uint64_t length = 0;
    ForPrecincts(tile, [&](const JP2_Packet& packet, const JP2_Resolution& resolution) {
        uint64_t blocks = 0;
        for (uint32_t b = 0; b < resolution.bandCount; ++b) {
            const JP2_Rect area = resolution.Precinct_Blocks(packet.precinct, b);
            blocks += uint64_t{area.Width()} * area.Height();
        }
        // One bit for the packet, and up to 4/3 for each block and its share of the tag tree.
        length += markers + 1 + blocks / 6;
    });
    return length;
}

void JP2_Rate_Layer_Budgets(const JP2_Tile& tile, uint64_t target, JP2_Vector<uint64_t>& budgets) {
    const uint32_t layers = tile.coding.layers;
    budgets.assign(layers, target);
    if (layers < 2) return;

    uint64_t left = target;
    // Without a target, half the raw size serves to spread the earlier layers, and the last one is
    // left unlimited.
    if (target == 0) {
        double size = 0;
        for (const JP2_Tile_Component& component : tile.components)
            size += static_cast<double>(component.bounds.Width()) * component.bounds.Height() *
                    component.component.depth / 8;
        left = static_cast<uint64_t>(size / 2);
    }
    const uint64_t empty = JP2_Empty_Layer_Length(tile);
    left -= std::min(left, layers * empty);
    for (uint32_t i = 0; i < layers; ++i) {
        // Each layer gets about twice the share of the one before: 7000 bytes over three layers
        // split into 1000, 2000 and 4000. The last divisor is 1, so nothing is left over. Small
        // shares are raised to a minimum as far as bytes remain.
        const uint64_t share = std::max<uint64_t>(left / ((uint64_t{1} << (layers - i)) - 1), 100 + 30 * i);
        const uint64_t budget = std::min(share, left);
        left -= budget;
        budgets[i] = budget + empty;
    }
    if (target == 0) budgets.back() = JP2_UNLIMITED;
}

// The blocks must already be stored, with their steps kept. The budgets are changed on the way, as
// unused bytes move on to the next layer.
void JP2_Rate_Allocate_Tile(const JP2_Tile& tile, std::span<uint64_t> budgets, JP2_Packet_Writer& packets) {
    Allocation(tile, budgets, packets).Run();
}
