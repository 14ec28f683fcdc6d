/*
 * Produces the packets of a tile one by one in the order that a progression names. Start lists the
 * resolutions that have precincts as parts, placed so that those belonging to one step of the
 * outermost loop are neighbours, and resets the counters. Next works through one group of
 * neighbours after another, with nested counters where layers come before precincts, and otherwise
 * with a heap ordered by position. A new Start drops whatever is left of the previous walk.
 */
#include "codecs/jpeg2000/packetwalk.h"

#include <tuple>

void JP2_Packet_Walk::Start(const JP2_Tile& tile, const JP2_Progression_Change& limits) {
    m_tile = &tile;
    m_limits = limits;
    m_layers = std::min<uint32_t>(limits.endLayer, tile.coding.layers);
    m_layer = 0;
    m_precinct = 0;
    m_groupStart = m_groupEnd = m_part = 0;
    m_parts.clear();
    m_queue.clear();
    // The layer is compared after it was counted up, so 0 layers would be missed there. Without
    // parts, Next returns false at once.
    if (m_layers == 0) return;

    const uint32_t endComponent =
        std::min<uint32_t>(limits.endComponent, static_cast<uint32_t>(tile.components.size()));
    const auto add = [&](uint32_t c, uint32_t r) {
        const JP2_Vector<JP2_Resolution>& resolutions = tile.components[c].resolutions;
        // A part without precincts must stay out for the same reason: the precinct number is
        // counted up before it is compared. Components may also differ in their number of
        // resolutions.
        if (r >= resolutions.size() || resolutions[r].Precincts() == 0) return;
        m_parts.push_back({c, r, &resolutions[r], 0, 0, 0});
    };
    if (limits.order == JP2_Progression::CPRL) {
        for (uint32_t c = limits.firstComponent; c < endComponent; ++c)
            for (uint32_t r = limits.firstResolution; r < limits.endResolution; ++r) add(c, r);
    } else {
        for (uint32_t r = limits.firstResolution; r < limits.endResolution; ++r)
            for (uint32_t c = limits.firstComponent; c < endComponent; ++c) add(c, r);
    }
}

bool JP2_Packet_Walk::Next(JP2_Packet& packet) {
    return m_limits.order <= JP2_Progression::RLCP ? Next_By_Layer(packet) : Next_By_Position(packet);
}

// The outermost loop of an order runs over groups of parts that share what it names: all parts for LRCP and
// PCRL, one resolution for RLCP and RPCL, one component for CPRL.
bool JP2_Packet_Walk::Next_Group() {
    m_groupStart = m_groupEnd;
    if (m_groupStart == m_parts.size()) return false;
    const Part& first = m_parts[m_groupStart];
    const auto together = [&](const Part& part) {
        switch (m_limits.order) {
        case JP2_Progression::RLCP:
        case JP2_Progression::RPCL:
            return part.resolution == first.resolution;
        case JP2_Progression::CPRL:
            return part.component == first.component;
        default:
            return true;
        }
    };
    while (m_groupEnd < m_parts.size() && together(m_parts[m_groupEnd])) ++m_groupEnd;
    return true;
}

// For RLCP with 2 layers and one component whose resolutions have 1 and 4 precincts, this gives
// both layers of the first resolution, then precincts 0 to 3 in layer 0 and again in layer 1.
bool JP2_Packet_Walk::Next_By_Layer(JP2_Packet& packet) {
    if (m_part == m_groupEnd) {
        if (m_groupStart == m_groupEnd || ++m_layer == m_layers) {
            if (!Next_Group()) return false;
            m_layer = 0;
        }
        m_part = m_groupStart;
    }
    const Part& part = m_parts[m_part];
    packet = {part.component, part.resolution, m_precinct, m_layer};
    if (++m_precinct == part.geometry->Precincts()) {
        m_precinct = 0;
        ++m_part;
    }
    return true;
}

bool JP2_Packet_Walk::Next_By_Position(JP2_Packet& packet) {
    const auto later = [this](uint32_t a, uint32_t b) { return Later(a, b); };
    if (m_queue.empty()) {
        if (!Next_Group()) return false;
        for (std::size_t i = m_groupStart; i < m_groupEnd; ++i) {
            Locate(m_parts[i]);
            m_queue.push_back(static_cast<uint32_t>(i));
        }
        std::make_heap(m_queue.begin(), m_queue.end(), later);
    }
    Part& part = m_parts[m_queue.front()];
    packet = {part.component, part.resolution, part.precinct, m_layer};
    if (++m_layer < m_layers) return true;

    m_layer = 0;
    // The part must leave the heap before Locate changes its position, since the heap is ordered
    // by the values in m_parts.
    std::pop_heap(m_queue.begin(), m_queue.end(), later);
    if (++part.precinct == part.geometry->Precincts()) {
        m_queue.pop_back();
    } else {
        Locate(part);
        std::push_heap(m_queue.begin(), m_queue.end(), later);
    }
    return true;
}

// The first precinct of a row or column may begin before the tile: it then takes its turn at the tile's edge.
void JP2_Packet_Walk::Locate(Part& part) const {
    const JP2_Resolution& resolution = *part.geometry;
    const JP2_Tile_Component& component = m_tile->components[part.component];
    const uint32_t shift = component.coding.levels - part.resolution;
    const auto start = [shift](uint32_t edge, uint32_t tileEdge, uint32_t exponent, uint64_t index,
                               uint64_t factor) {
        // With an edge of 300 and an exponent of 7, index 0 is cell 2, which starts at 256 and is
        // cut, so the tile's edge counts. Index 1 is cell 3: its start of 384, shifted by 2 and
        // with a factor of 1, gives 1536.
        const uint64_t cell = (edge >> exponent) + index;
        const bool cut = index == 0 && (cell << exponent) != edge;
        return cut ? tileEdge : (cell << exponent << shift) * factor;
    };
    part.x = start(resolution.bounds.x0, m_tile->bounds.x0, resolution.ppx,
                   part.precinct % resolution.precinctsAcross, component.component.xrsiz);
    part.y = start(resolution.bounds.y0, m_tile->bounds.y0, resolution.ppy,
                   part.precinct / resolution.precinctsAcross, component.component.yrsiz);
}

bool JP2_Packet_Walk::Later(uint32_t a, uint32_t b) const {
    const auto key = [](const Part& part) {
        return std::tie(part.y, part.x, part.component, part.resolution);
    };
    // Greater-than puts the smallest key on top of the heap. Component and then resolution decide
    // between equal positions, and whichever of them a group shares has no effect.
    return key(m_parts[a]) > key(m_parts[b]);
}
