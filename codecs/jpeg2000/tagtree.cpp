/*
 * Codes a grid of numbers through a tree whose nodes hold the smallest value below them, so that
 * neighbours share bits. Encoder and decoder both walk from the root to a leaf and carry the bound
 * reached at one level down to the next. A 0 bit raises a node's bound by one, a 1 bit settles it.
 * Nodes are kept between calls, so a later call writes or reads only what is new, and leaves must
 * be decoded in the order they were encoded.
 */
#include "codecs/jpeg2000/tagtree.h"

// Halves the grid, rounding up, until one node is left: 5 by 3 gives levels of 15, 6, 2 and 1
// nodes that start at 0, 15, 21 and 23. An empty grid has no levels and no nodes.
JP2_Tag_Tree_Shape::JP2_Tag_Tree_Shape(uint32_t across, uint32_t down) {
    m_first[0] = 0;
    if (across == 0 || down == 0) return;
    while (true) {
        m_across[m_levels] = across;
        m_first[m_levels + 1] = m_first[m_levels] + across * down;
        ++m_levels;
        if (across == 1 && down == 1) return;
        across = (across + 1) / 2;
        down = (down + 1) / 2;
    }
}

void JP2_Tag_Tree_Encoder::Init(std::span<const uint32_t> leaves, uint32_t across, uint32_t down) {
    m_shape = JP2_Tag_Tree_Shape(across, down);
    m_nodes.assign(m_shape.Nodes(), Node{UINT32_MAX, 0, false});
    for (uint32_t y = 0; y < down; ++y)
        for (uint32_t x = 0; x < across; ++x)
            for (uint32_t level = 0; level < m_shape.Levels(); ++level) {
                Node& node = m_nodes[m_shape.Node(level, x, y)];
                node.value = std::min(node.value, leaves[std::size_t{y} * across + x]);
            }
}

bool JP2_Tag_Tree_Encoder::Encode(JP2_Bit_Writer& writer, uint32_t x, uint32_t y, uint32_t threshold) {
    uint32_t known = 0;
    for (uint32_t level = m_shape.Levels(); level-- > 0;) {
        Node& node = m_nodes[m_shape.Node(level, x, y)];
        // No node's value is below its parent's, so what was learnt there costs no bits here.
        node.known = std::max(node.known, known);
        // A value of 2 with threshold 2 writes 0, 0; asked again with threshold 3, it adds only
        // the 1.
        while (!node.done && node.known < threshold) {
            node.done = node.known == node.value;
            writer.Put_Bit(node.done);
            if (!node.done) ++node.known;
        }
        known = node.known;
    }
    return m_nodes[m_shape.Node(0, x, y)].value < threshold;
}

void JP2_Tag_Tree_Encoder::Encode_Value(JP2_Bit_Writer& writer, uint32_t x, uint32_t y) {
    // One above the value is the lowest threshold that also brings out the closing 1 bit.
    Encode(writer, x, y, m_nodes[m_shape.Node(0, x, y)].value + 1);
}

void JP2_Tag_Tree_Decoder::Init(const JP2_Tag_Tree_Shape& shape) {
    m_nodes.assign(shape.Nodes(), Node{});
}

void JP2_Tag_Tree_Decoder::Free() {
    m_nodes.clear();
    m_nodes.shrink_to_fit();
}

int32_t JP2_Tag_Tree_Decoder::Decode(const JP2_Tag_Tree_Shape& shape, JP2_Bit_Reader& reader, uint32_t x,
                                     uint32_t y, uint32_t threshold, bool& below) {
    const Node& leaf = Descend(shape, reader, x, y, threshold);
    below = leaf.done && leaf.value < threshold;
    // Even an undecided leaf gives an answer once its bound reaches the threshold.
    return leaf.done || leaf.value >= threshold ? JP2_Success : JP2_More_Bytes_Required;
}

int32_t JP2_Tag_Tree_Decoder::Decode_Value(const JP2_Tag_Tree_Shape& shape, JP2_Bit_Reader& reader,
                                           uint32_t x, uint32_t y, uint32_t& value) {
    // The largest number the 31-bit field holds, so counting stops before it wraps.
    constexpr uint32_t never = INT32_MAX;
    const Node& leaf = Descend(shape, reader, x, y, never);
    value = leaf.value;
    return leaf.done ? JP2_Success : JP2_More_Bytes_Required;
}

// Returns the leaf. Where the data ends, it is left undecided and below the threshold.
const JP2_Tag_Tree_Decoder::Node& JP2_Tag_Tree_Decoder::Descend(const JP2_Tag_Tree_Shape& shape,
                                                                JP2_Bit_Reader& reader, uint32_t x,
                                                                uint32_t y, uint32_t threshold) {
    uint32_t bound = 0;
    bool ended = false;
    for (uint32_t level = shape.Levels(); level-- > 0;) {
        Node& node = m_nodes[shape.Node(level, x, y)];
        if (!node.done && node.value < bound) node.value = bound;
        while (!ended && !node.done && node.value < threshold) {
            const uint32_t bit = reader.Read();
            if (bit == 0)
                node.value = node.value + 1;
            else if (bit == 1)
                node.done = 1;
            else
                ended = true;
        }
        bound = node.value;
    }
    return m_nodes[shape.Node(0, x, y)];
}
