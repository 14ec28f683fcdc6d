// Keeps the coded blocks of one tile-component between the two directions.
#pragma once

#include "codecs/jpeg2000/tier1.h"

#include <map>
#include <tuple>
#include <vector>

// Stores the blocks an encoder writes and hands them to a decoder that asks for the same band
// index, column and row. Writing to a place again replaces the earlier block. The style given at
// construction must match the coding of the blocks, because it decides how their bytes are cut
// into segments.
class BlockStore final : public JP2_Codeblock_Sink, public JP2_Codeblock_Source {
public:
    // `style` tells how passes make up segments.
    explicit BlockStore(uint8_t style = 0) : m_style(style) {}

    int32_t Write_Codeblock(const JP2_Band& band, uint32_t column, uint32_t row,
                            const JP2_Coded_Block& block) override {
        Stored& stored = m_blocks[{band.index, column, row}];
        stored.bytes.assign(block.bytes.begin(), block.bytes.end());
        stored.bitplanes = block.bitplanes;
        stored.segments.clear();
        if (m_style & JP2_STYLE_TERMINATE) {
            uint32_t begin = 0;
            for (const JP2_Pass& pass : block.passes) {
                // Pass lengths are counted from the start of the block: 5 and 9 make segments of 5
                // and 4 bytes, with one pass each.
                stored.segments.push_back({pass.length - begin, 1});
                begin = pass.length;
            }
        } else {
            stored.segments.push_back(
                {static_cast<uint32_t>(stored.bytes.size()), static_cast<uint32_t>(block.passes.size())});
        }
        return JP2_Success;
    }

    bool Read_Codeblock(const JP2_Band& band, uint32_t column, uint32_t row,
                        JP2_Codeblock_Data& data) override {
        const auto found = m_blocks.find({band.index, column, row});
        // A block stored without bytes counts as absent, just like one never written.
        if (found == m_blocks.end() || found->second.bytes.empty()) return false;
        ++reads;
        data = {found->second.bytes, found->second.segments, found->second.bitplanes};
        return true;
    }

    // Successful reads, so a test can tell how many blocks were fetched.
    std::size_t reads = 0;

private:
    struct Stored {
        std::vector<uint8_t> bytes;
        std::vector<JP2_Segment> segments;
        uint32_t bitplanes = 0;
    };
    std::map<std::tuple<uint16_t, uint32_t, uint32_t>, Stored> m_blocks;
    uint8_t m_style;
};
