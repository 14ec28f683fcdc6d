// Tag trees (ISO/IEC 15444-1 B.10.2) over the code-blocks that one precinct holds of one band.
#pragma once

#include "codecs/jpeg2000/stream.h"

// Where each level of a tree starts in one flat node array; the leaves come first, in raster order.
class JP2_Tag_Tree_Shape {
public:
    JP2_Tag_Tree_Shape(uint32_t across, uint32_t down);

    static constexpr uint32_t maxLevels = 33;
    uint32_t Levels() const { return m_levels; }
    uint32_t Nodes() const { return m_first[m_levels]; }
    // The node above leaf (x, y) at a level; level 0 is the leaf itself.
    uint32_t Node(uint32_t level, uint32_t x, uint32_t y) const {
        return m_first[level] + (y >> level) * m_across[level] + (x >> level);
    }

private:
    uint32_t m_levels = 0;
    uint32_t m_across[maxLevels];
    uint32_t m_first[maxLevels + 1];
};

class JP2_Tag_Tree_Encoder {
public:
    explicit JP2_Tag_Tree_Encoder(std::pmr::memory_resource* memory) : m_nodes(memory) {}

    // Starts over with these leaf values, in raster order.
    void Init(std::span<const uint32_t> leaves, uint32_t across, uint32_t down);
    // Writes what is needed to tell whether the leaf's value is below the threshold; true when it is.
    bool Encode(JP2_Bit_Writer& writer, uint32_t x, uint32_t y, uint32_t threshold);
    // Writes the leaf's whole value.
    void Encode_Value(JP2_Bit_Writer& writer, uint32_t x, uint32_t y);

private:
    struct Node {
        uint32_t value;
        uint32_t known; // a lower bound that the reader knows already
        bool done;      // the reader knows the value itself
    };
    JP2_Tag_Tree_Shape m_shape{0, 0};
    JP2_Vector<Node> m_nodes;
};

// Holds no more than the nodes, since a tile may have very many small trees: the shape comes with every call.
class JP2_Tag_Tree_Decoder {
public:
    explicit JP2_Tag_Tree_Decoder(std::pmr::memory_resource* memory) : m_nodes(memory) {}

    void Init(const JP2_Tag_Tree_Shape& shape);
    void Free();
    // Reads until it is known whether the leaf's value is below the threshold; JP2_More_Bytes_Required at the
    // end of the data.
    int32_t Decode(const JP2_Tag_Tree_Shape& shape, JP2_Bit_Reader& reader, uint32_t x, uint32_t y,
                   uint32_t threshold, bool& below);
    int32_t Decode_Value(const JP2_Tag_Tree_Shape& shape, JP2_Bit_Reader& reader, uint32_t x, uint32_t y,
                         uint32_t& value);

private:
    struct Node {
        uint32_t value : 31 = 0; // a lower bound until done
        uint32_t done : 1 = 0;
    };
    const Node& Descend(const JP2_Tag_Tree_Shape& shape, JP2_Bit_Reader& reader, uint32_t x, uint32_t y,
                        uint32_t threshold);

    JP2_Vector<Node> m_nodes;
};
