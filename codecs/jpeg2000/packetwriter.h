// The coded blocks of the tile being encoded, and the packets they travel in (ISO/IEC 15444-1 B.9 and B.10).
#pragma once

#include "codecs/jpeg2000/distortion.h"
#include "codecs/jpeg2000/packetwalk.h"
#include "codecs/jpeg2000/tagtree.h"

#include <memory_resource>

// One code-block as the wavelet delivered it. Layers take it step by step.
struct JP2_Stored_Block {
    std::span<const uint8_t> bytes;
    std::span<const JP2_Pass_Step> steps;
    std::span<const uint32_t> passLengths; // up to each pass; only where every pass is terminated
    uint8_t* layerSteps = nullptr;         // for each layer, the steps taken up to its end
    uint8_t bitplanes = 0;
    uint8_t lengthBits = 3; // Lblock

    uint32_t Steps_Before(uint32_t layer) const { return layer == 0 ? 0 : layerSteps[layer - 1]; }
    uint32_t Passes(uint32_t step) const { return step == 0 ? 0 : steps[step - 1].passes; }
    uint32_t Length(uint32_t step) const { return step == 0 ? 0 : steps[step - 1].length; }
    // Bytes that the layer adds.
    std::span<const uint8_t> Contribution(uint32_t layer) const {
        const uint32_t begin = Length(Steps_Before(layer));
        return bytes.subspan(begin, Length(layerSteps[layer]) - begin);
    }
};

class JP2_Packet_Writer {
public:
    // The tile must be built and stay as it is. With `layered` the blocks keep the steps at which they can be
    // cut, and no layer holds anything yet; otherwise each block goes into the only layer as a whole.
    JP2_Packet_Writer(std::pmr::memory_resource* memory, const JP2_Tile& tile, bool layered);
    JP2_Packet_Writer(const JP2_Packet_Writer&) = delete;
    JP2_Packet_Writer& operator=(const JP2_Packet_Writer&) = delete;

    // Where the blocks of a component go.
    JP2_Codeblock_Sink& Blocks_Of(uint32_t component) { return m_sinks[component]; }
    JP2_Vector<JP2_Stored_Block>& Blocks() { return m_blocks; }

    // By how many bit-planes the component's blocks exceed what its quantisation announces.
    uint32_t Excess_Bitplanes(uint32_t component) const;

    // Appends the header of a packet. The layers of a precinct must come in order; layer 0 starts it over.
    // No block may exceed its announced bit-planes.
    void Form_Header(const JP2_Packet& packet, JP2_Vector<uint8_t>& out);
    uint64_t Body_Length(const JP2_Packet& packet) const;
    int32_t Write_Body(const JP2_Packet& packet, JP2_Write_Sink& sink) const;
    // SOP markers count the packets from here.
    void Restart_Numbering() { m_packetNumber = 0; }

private:
    class Component_Sink final : public JP2_Codeblock_Sink {
    public:
        Component_Sink(JP2_Packet_Writer& writer, uint32_t component)
            : m_writer(writer), m_component(component) {}
        int32_t Write_Codeblock(const JP2_Band& band, uint32_t column, uint32_t row,
                                const JP2_Coded_Block& block) override {
            m_writer.Store(m_component, band, column, row, block);
            return JP2_Success;
        }

    private:
        JP2_Packet_Writer& m_writer;
        uint32_t m_component;
    };
    // The code-blocks that one precinct holds of one band.
    struct Precinct_Band {
        explicit Precinct_Band(std::pmr::memory_resource* memory) : inclusion(memory), zeroPlanes(memory) {}

        JP2_Rect blocks;
        std::size_t firstBlock = 0;
        const JP2_Band* band = nullptr;
        JP2_Tag_Tree_Encoder inclusion, zeroPlanes;
    };

    void Store(uint32_t component, const JP2_Band& band, uint32_t column, uint32_t row,
               const JP2_Coded_Block& block);
    std::size_t First_Band(uint32_t component, uint32_t resolution, uint64_t precinct) const;
    // Those of one precinct, as their position in m_bands.
    std::pair<std::size_t, std::size_t> Bands_Of(const JP2_Packet& packet) const;
    template <typename Action>
    void For_Contributions(const JP2_Packet& packet, Action action) const;
    void Start_Band(Precinct_Band& band);
    void Put_Contribution(JP2_Bit_Writer& writer, JP2_Stored_Block& block, uint32_t layer,
                          uint8_t style) const;

    const JP2_Tile& m_tile;
    bool m_layered;
    uint16_t m_packetNumber = 0;
    std::pmr::monotonic_buffer_resource m_store; // the blocks' data, which goes all at once
    JP2_Vector<Component_Sink> m_sinks;
    JP2_Vector<std::size_t> m_firstBand; // by resolution within component
    JP2_Vector<std::size_t> m_firstResolution;
    JP2_Vector<Precinct_Band> m_bands; // by precinct within resolution
    JP2_Vector<JP2_Stored_Block> m_blocks;
    JP2_Vector<JP2_Pass_Step> m_steps;
    JP2_Vector<uint32_t> m_leaves;
};
