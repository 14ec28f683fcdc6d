/*
 * Decodes a region of a picture, tile by tile and row by row. Open reads the headers and maps
 * components to channels; JP2_Decode_Region then clips the region and hands it to a RegionDecoder.
 * For a tile, the tile-part headers are read first, the first readable one fixes the tile's
 * structure, and the packet reader takes in the data. Rows are then pulled through the inverse
 * wavelet, which fetches code-blocks through ComponentDecoder, pass the colour transform and go to
 * the output. Missing data is gathered in the handle's lacksData flag and needn't stop decoding.
 */
#include "codecs/jpeg2000/decoder.h"

#include "codecs/jpeg2000/packets.h"
#include "codecs/jpeg2000/quantise.h"
#include "codecs/jpeg2000/samples.h"
#include "codecs/jpeg2000/wavelet.h"

#include <bit>
#include <limits>

namespace {

// Above these magnitudes 16-bit rows would overflow.
constexpr uint32_t maxNarrowBits53 = 13;
constexpr uint32_t maxNarrowBits97 = 16;
// 16-bit rows of the 9/7 wavelet keep 11 - guard bits - depth bits below the point. With fewer than two of
// them the rounding of each level shows: with one, a picture of 56 dB comes out at 51 dB.
constexpr uint32_t maxNarrowDepth97 = 8;

// Stops at UINT32_MAX instead of wrapping, so a scaled edge can't land before its start.
JP2_Rect Multiply(const JP2_Rect& area, uint32_t factor) {
    const auto scale = [factor](uint32_t value) {
        return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{value} * factor, UINT32_MAX));
    };
    return {scale(area.x0), scale(area.y0), scale(area.x1), scale(area.y1)};
}

// One component of the tile being decoded.
class ComponentDecoder final : public JP2_Codeblock_Source {
public:
    // Dropped levels are left out of the wavelet, and the output does the rest of the reduction:
    // with reduce 8 and 2 levels dropped, it still averages by 8 >> 2 = 2. The row step grows to
    // match, so yrsiz 2 with 2 dropped levels has a row at every 8th grid row. The wavelet and the
    // output keep using the tile and this object, so neither may move or go away first.
    ComponentDecoder(JP2_Decompress_Handle& handle, JP2_Packet_Reader& packets, const JP2_Tile& tile,
                     uint32_t index, uint32_t droppedLevels, const JP2_Rect& region, uint16_t channel)
        : m_packets(packets), m_index(index), m_component(tile.components[index]),
          m_resolution(m_component.coding.levels - droppedLevels),
          m_rowStep(uint64_t{m_component.component.yrsiz} << droppedLevels),
          m_wavelet(&handle.memory, m_component, m_resolution, *this),
          m_output(&handle.memory, handle.output, m_component, m_component.resolutions[m_resolution].bounds,
                   handle.Scale(m_component.bounds), region, handle.reduce >> droppedLevels, channel) {}

    bool Has_Row_At(uint64_t gridRow) const { return gridRow % m_rowStep == 0; }
    // The first row of the grid from this one on that has one of the component.
    uint64_t Next_Row(uint64_t gridRow) const { return (gridRow + m_rowStep - 1) / m_rowStep * m_rowStep; }
    // Keeps the row for Deliver, which must follow for the same grid row. In between, the colour
    // transform may change the samples through Row().
    int32_t Pull() { return m_wavelet.Pull_Line(m_row); }
    int32_t Deliver() { return m_output.Push_Row(m_row); }
    void* Row() const { return m_row; }
    const JP2_Tile_Component& Component() const { return m_component; }
    uint32_t Width() const { return m_component.resolutions[m_resolution].bounds.Width(); }

    bool Read_Codeblock(const JP2_Band& band, uint32_t column, uint32_t row,
                        JP2_Codeblock_Data& data) override {
        return m_packets.Read_Codeblock(m_index, band, column, row, data);
    }

private:
    JP2_Packet_Reader& m_packets;
    uint32_t m_index;
    const JP2_Tile_Component& m_component;
    uint32_t m_resolution;
    uint64_t m_rowStep; // rows of the reference grid from one row to the next
    JP2_Inverse_Wavelet m_wavelet;
    JP2_Component_Output m_output;
    void* m_row = nullptr;
};

class RegionDecoder {
public:
    RegionDecoder(JP2_Decompress_Handle& handle, const JP2_Region& region)
        : m_handle(handle), m_image(handle.codestream.image), m_regions(&handle.memory),
          m_channels(m_image.components.size(), &handle.memory) {
        for (uint32_t c = 0; c < m_image.components.size(); ++c)
            m_regions.push_back(Component_Region(region, c));
        // Turns the list round, from component of a channel to channel of a component: {1, 2, 0}
        // becomes {2, 0, 1}. A component that isn't listed keeps 0.
        const auto& order = handle.channels.components;
        for (std::size_t channel = 0; channel < order.size(); ++channel)
            m_channels[order[channel]] = static_cast<uint16_t>(channel);
    }

    int32_t Decode() {
        bool found = false, missing = false;
        // Belongs to one call, so what an earlier region lacked must not carry over.
        m_handle.lacksData = false;
        const JP2_Rect tiles = Tiles_Of_Region();
        for (uint32_t row = tiles.y0; row < tiles.y1; ++row)
            for (uint32_t column = tiles.x0; column < tiles.x1; ++column) {
                const uint32_t tile = row * m_image.tilesAcross + column;
                if (!Is_Needed(tile)) continue;
                bool hasData = false;
                if (int32_t result = Decode_Tile(tile, hasData)) return result;
                (hasData ? found : missing) = true;
            }
        m_handle.lacksData = m_handle.lacksData || missing;
        // Some tiles without data are tolerated and only reported through lacksData. It is an
        // error when not one of the needed tiles had a readable part.
        return missing && !found ? JP2_Invalid_Stream : JP2_Success;
    }

private:
    // The region is given in samples of component 0. Whatever lies on its first or last sample there belongs
    // to it in the others too.
    JP2_Rect Component_Region(const JP2_Region& region, uint32_t component) const {
        const JP2_Rect first = m_handle.Output_Bounds(0), own = m_handle.Output_Bounds(component);
        const JP2_Component& a = m_image.components[0];
        const JP2_Component& b = m_image.components[component];
        // Start and stop are rounded up by the same rule, so regions that meet in component 0 meet
        // in the others too. With factors 1 and 2 and origins at 0, samples 5 to 8 of component 0
        // (start 5, stop 9) give 3 to 5, the samples at grid positions 6 and 8. The outer edges
        // take the component's own bounds, so rounding loses nothing there.
        const auto from = [](uint32_t start, uint32_t origin, uint32_t ownOrigin, uint32_t factor,
                             uint32_t divisor) {
            return start == 0 ? ownOrigin : JP2_Ceil_Div((uint64_t{origin} + start) * factor, divisor);
        };
        const auto to = [](uint32_t stop, uint32_t origin, uint32_t end, uint32_t ownEnd, uint32_t factor,
                           uint32_t divisor) {
            const uint64_t edge = uint64_t{origin} + stop;
            return edge >= end ? ownEnd : JP2_Ceil_Div(edge * factor, divisor);
        };
        return JP2_Intersect(own, {from(region.x0, first.x0, own.x0, a.xrsiz, b.xrsiz),
                                   from(region.y0, first.y0, own.y0, a.yrsiz, b.yrsiz),
                                   to(region.x1, first.x0, first.x1, own.x1, a.xrsiz, b.xrsiz),
                                   to(region.y1, first.y0, first.y1, own.y1, a.yrsiz, b.yrsiz)});
    }

    // Columns and rows of the tiles that the region's samples lie in. Callers may ask for a picture in as
    // many regions as it has tiles, so not every region can look at every tile.
    JP2_Rect Tiles_Of_Region() const {
        // Starts inverted so that min and max can widen it. If no component has samples in the
        // region, it stays that way and Decode visits no tile.
        JP2_Rect tiles{UINT32_MAX, UINT32_MAX, 0, 0};
        // A sample belongs to the tile that holds its point on the reference grid.
        const auto tileOf = [this](uint64_t sample, uint32_t step, uint32_t origin, uint32_t size) {
            return static_cast<uint32_t>(
                (sample / m_handle.output.enlarge * m_handle.reduce * step - origin) / size);
        };
        for (uint32_t c = 0; c < m_regions.size(); ++c) {
            const JP2_Rect& region = m_regions[c];
            const uint32_t across = m_image.components[c].xrsiz, down = m_image.components[c].yrsiz;
            if (region.Empty()) continue;
            tiles.x0 = std::min(tiles.x0, tileOf(region.x0, across, m_image.xtosiz, m_image.xtsiz));
            tiles.y0 = std::min(tiles.y0, tileOf(region.y0, down, m_image.ytosiz, m_image.ytsiz));
            tiles.x1 = std::max(tiles.x1, tileOf(region.x1 - 1, across, m_image.xtosiz, m_image.xtsiz) + 1);
            tiles.y1 = std::max(tiles.y1, tileOf(region.y1 - 1, down, m_image.ytosiz, m_image.ytsiz) + 1);
        }
        return tiles;
    }

    // The rectangle of tiles spans what the components need together, and after reduction a small
    // tile may hold no output sample, so each tile is tested on its own.
    bool Is_Needed(uint32_t tile) const {
        const JP2_Rect bounds = m_image.Tile_Bounds(tile);
        for (uint32_t c = 0; c < m_regions.size(); ++c)
            if (!JP2_Intersect(m_handle.Scale(m_image.Component_Area(bounds, c)), m_regions[c]).Empty())
                return true;
        return false;
    }

    int32_t Decode_Tile(uint32_t index, bool& hasData) {
        std::pmr::memory_resource* memory = &m_handle.memory;
        // A copy of the main headers, so that what this tile's parts override doesn't reach other
        // tiles.
        JP2_Coding_Headers headers(m_handle.codestream.headers, memory);
        JP2_Vector<uint8_t> packed(memory);
        JP2_Tile tile(memory);
        JP2_Owned<JP2_Packet_Reader> packets;
        for (const JP2_Tile_Part& part : m_handle.codestream.Parts_Of_Tile(index)) {
            uint32_t data = 0;
            // A part whose header can't be read is skipped. As long as none has been read, the
            // next part is still passed as the first one.
            if (m_handle.codestream.Read_Tile_Part_Header(m_handle.stream, part, !packets, headers, packed,
                                                          data) != JP2_Success)
                continue;
            // The tile's structure is settled by the first readable part and not rebuilt for later
            // ones. The packet reader refers to the tile, which is declared earlier and so is
            // destroyed after it.
            if (!packets) {
                Build_Tile(tile, index, headers);
                packets = JP2_New<JP2_Packet_Reader>(memory, memory, m_handle.stream, tile,
                                                     Needed_Resolution(tile), m_handle.Packet_Budget(index));
            }
            packets->Read_Tile_Part(data, part.end, headers, packed);
        }
        hasData = packets != nullptr;
        if (!hasData) return JP2_Success;
        const int32_t result = Decode_Rows(tile, *packets);
        // Asked only after the rows, since code-blocks are read while the rows are decoded.
        m_handle.lacksData = m_handle.lacksData || packets->Lacks_Data(headers);
        return result;
    }

    void Build_Tile(JP2_Tile& tile, uint32_t index, const JP2_Coding_Headers& headers) const {
        tile.index = index;
        tile.bounds = m_image.Tile_Bounds(index);
        tile.coding = headers.tile;
        tile.components.reserve(m_image.components.size());
        for (uint32_t c = 0; c < m_image.components.size(); ++c) {
            JP2_Tile_Component& component = tile.components.emplace_back(&m_handle.memory);
            component.component = m_image.components[c];
            component.coding = headers.components[c].coding;
            component.bounds = m_image.Component_Area(tile.bounds, c);
            component.Build();
            JP2_Dequantise_Setup(component);
            // Limits the work to what the region needs from this component.
            component.Set_Window(Needed_Area(component, c));
            component.wide = m_image.wideSamples || Needs_Wide_Rows(component);
        }
        // The transform combines three rows sample by sample, so they need the same sample width;
        // one wide row makes the others wide. The count is checked because a tile's own header can
        // ask for the transform too.
        if (tile.coding.colorTransform && tile.components.size() >= 3) {
            auto& c = tile.components;
            c[0].wide = c[1].wide = c[2].wide = c[0].wide || c[1].wide || c[2].wide;
        }
    }

    static bool Needs_Wide_Rows(const JP2_Tile_Component& component) {
        const uint32_t bits = component.Max_Magnitude_Bits();
        // For the 5/3 wavelet 13 magnitude bits stay narrow and 14 don't. The 9/7 also counts
        // depth and guard bits: 6 + 2 = 8 may stay narrow, 7 + 2 = 9 may not.
        if (component.coding.reversible) return bits > maxNarrowBits53;
        return bits > maxNarrowBits97 ||
               uint32_t{component.component.depth} + component.coding.guardBits > maxNarrowDepth97;
    }

    // How many halvings the wavelet spares. Averaging does the rest, and all of it for palette indexes, which
    // mean nothing once filtered, and for the last steps of bitonal images that shall turn gray.
    uint32_t Dropped_Levels(const JP2_Tile_Component& component) const {
        const uint32_t levels = component.coding.levels;
        // reduce is a power of two, so its trailing zeros count the halvings: 8 gives 3. With 2
        // levels, both are dropped and averaging by 2 remains.
        const uint32_t halvings = static_cast<uint32_t>(std::countr_zero(m_handle.reduce));
        // Must come before the bitonal case, where levels - 1 would wrap for 0 levels.
        if (levels == 0 || m_handle.output.hasPalette) return 0;
        // Leaves the last two halvings to averaging, which makes gray from 4 by 4 samples, and
        // keeps at least one level. Reduce 8 with 5 levels drops min(3 - 2, 4) = 1.
        if (m_handle.output.bitonalAsGray && m_image.components.size() == 1 && component.component.depth == 1)
            return halvings < 2 ? 0 : std::min(halvings - 2, levels - 1);
        return std::min(halvings, levels);
    }

    // The packet reader takes one limit for the whole tile, so the component that needs the
    // highest resolution decides.
    uint32_t Needed_Resolution(const JP2_Tile& tile) const {
        uint32_t needed = 0;
        for (const JP2_Tile_Component& component : tile.components)
            needed = std::max(needed, component.coding.levels - Dropped_Levels(component));
        return needed;
    }

    // The part of a tile-component from which its part of the region is made.
    JP2_Rect Needed_Area(const JP2_Tile_Component& component, uint32_t index) const {
        const JP2_Rect region = JP2_Intersect(m_regions[index], m_handle.Scale(component.bounds));
        if (region.Empty()) return {};
        const uint32_t enlarge = m_handle.output.enlarge;
        // Output columns 10 to 20 at enlarge 4 need samples 1 to 7, the end being exclusive. The
        // end takes 2 more because the division rounds down: one for the sample that holds the
        // last column, one for its neighbour. The start must not fall below 0.
        if (enlarge > 1) // one more on each side to blend with
            return {region.x0 / enlarge - std::min(region.x0 / enlarge, 1u),
                    region.y0 / enlarge - std::min(region.y0 / enlarge, 1u), region.x1 / enlarge + 2,
                    region.y1 / enlarge + 2};
        // Where averaging remains, the window isn't narrowed and the whole tile-component is
        // decoded.
        if (m_handle.reduce >> Dropped_Levels(component) > 1) return component.bounds;
        return JP2_Intersect(component.bounds, Multiply(region, m_handle.reduce));
    }

    int32_t Decode_Rows(const JP2_Tile& tile, JP2_Packet_Reader& packets) {
        JP2_Vector<JP2_Owned<ComponentDecoder>> components(&m_handle.memory);
        uint64_t end = 0; // of the grid rows that matter
        for (uint32_t c = 0; c < tile.components.size(); ++c) {
            const JP2_Tile_Component& component = tile.components[c];
            components.push_back(JP2_New<ComponentDecoder>(&m_handle.memory, m_handle, packets, tile, c,
                                                           Dropped_Levels(component), m_regions[c],
                                                           m_channels[c]));
            // Component rows are turned into grid rows, as components may have different factors.
            // A component with nothing to give has an empty area and adds 0.
            end = std::max(end, uint64_t{Needed_Area(component, c).y1} * component.component.yrsiz);
        }
        end = std::min<uint64_t>(end, tile.bounds.y1);

        const auto& order = m_handle.channels.components;
        // The grid may be far larger than all that lies on it.
        const auto nextRow = [&](uint64_t from) {
            uint64_t next = end;
            for (const auto& component : components) next = std::min(next, component->Next_Row(from));
            return next;
        };
        for (uint64_t y = nextRow(tile.bounds.y0); y < end; y = nextRow(y + 1)) {
            // The rows are pulled first and delivered last, because the colour transform between
            // needs three of them at once and changes them in place. Rows above the region are
            // pulled too, from the top of the tile. A progress callback that returns non-zero
            // stops before the next row is decoded.
            for (uint32_t c = 0; c < components.size(); ++c) {
                if (!components[c]->Has_Row_At(y)) continue;
                if (m_handle.progress &&
                    m_handle.progress(m_handle.progressContext, &m_handle, tile.index, c) != 0)
                    return JP2_Decompression_Cancelled;
                if (int32_t result = components[c]->Pull()) return result;
            }
            if (tile.coding.colorTransform) Transform_Colors(components, y);
            for (uint16_t c : order)
                if (components[c]->Has_Row_At(y))
                    if (int32_t result = components[c]->Deliver()) return result;
        }
        return JP2_Success;
    }

    // Headers may ask for the transform where the components don't allow it; it is left out then.
    static void Transform_Colors(const JP2_Vector<JP2_Owned<ComponentDecoder>>& components, uint64_t y) {
        if (components.size() < 3) return;
        const ComponentDecoder& first = *components[0];
        // The three must have a row here, equally wide and made by the same filter. Otherwise the
        // rows go out untransformed and decoding goes on.
        for (std::size_t c = 0; c < 3; ++c) {
            const ComponentDecoder& other = *components[c];
            if (!other.Has_Row_At(y) || !other.Row() || other.Width() != first.Width() ||
                other.Component().coding.reversible != first.Component().coding.reversible)
                return;
        }
        JP2_Inverse_Color_Transform(first.Component(),
                                    {first.Row(), components[1]->Row(), components[2]->Row()}, first.Width());
    }

    JP2_Decompress_Handle& m_handle;
    const JP2_Image& m_image;
    JP2_Vector<JP2_Rect> m_regions;  // of each component, in output coordinates
    JP2_Vector<uint16_t> m_channels; // of each component
};

} // namespace

int32_t JP2_Decompress_Handle::Open() {
    uint32_t start = 0;
    if (int32_t result = JP2_Read_File_Header(stream, file, start)) return result;
    if (int32_t result = codestream.Read_Main_Header(stream, start)) return result;

    JP2_Image& image = codestream.image;
    image.fileFormat = file.fileFormat;
    const bool colorTransform = codestream.headers.tile.colorTransform;
    // A bare codestream names no colour space, so it is inferred from the colour transform, which
    // is made for red, green and blue. This must precede the channel mapping, which reads the file
    // settings.
    if (file.fileFormat == JP2_FORMAT_CODESTREAM)
        file.colorSpace = colorTransform ? JP2_COLOR_SRGB : JP2_COLOR_GRAY;
    if (int32_t result =
            JP2_Channel_Mapping_Build(file, static_cast<uint32_t>(image.components.size()), channels))
        return result;
    output.hasPalette = !file.palette.Empty();
    if (output.hasPalette)
        for (JP2_Color_Specification& color : file.colors) color.colorSpace += JP2_COLOR_PALETTE;

    if (!colorTransform) return JP2_Success;
    if (image.components.size() < 3) return JP2_Invalid_Number_Of_Components;
    // The transform needs three components of equal depth and sampling. This covers what the main
    // header asks for; Transform_Colors checks again while decoding.
    for (std::size_t c = 1; c < 3; ++c) {
        const JP2_Component &a = image.components[0], &b = image.components[c];
        if (a.depth != b.depth) return JP2_Invalid_Bits_Per_Sample;
        if (a.xrsiz != b.xrsiz || a.yrsiz != b.yrsiz) return JP2_Invalid_Component_Dimensions;
    }
    return JP2_Success;
}

JP2_Rect JP2_Decompress_Handle::Scale(const JP2_Rect& area) const {
    if (output.enlarge > 1) return Multiply(area, output.enlarge);
    // Rounding up at both ends keeps neighbouring areas adjacent: at reduce 4, 5 to 13 becomes 2
    // to 4, and an area starting at 13 starts at 4.
    const uint32_t shift = static_cast<uint32_t>(std::countr_zero(reduce));
    return {JP2_Ceil_Shift(area.x0, shift), JP2_Ceil_Shift(area.y0, shift), JP2_Ceil_Shift(area.x1, shift),
            JP2_Ceil_Shift(area.y1, shift)};
}

JP2_Rect JP2_Decompress_Handle::Output_Bounds(uint32_t component) const {
    const JP2_Image& image = codestream.image;
    return Scale(image.Component_Area({image.xosiz, image.yosiz, image.xsiz, image.ysiz}, component));
}

common::Budget& JP2_Decompress_Handle::Packet_Budget(uint32_t tile) {
    // Empty packets take a byte each, and next to nothing in compressed data. Encoders that make dozens of
    // layers, or tiles of a few samples, stay far below.
    constexpr uint64_t fewPackets = 1 << 17;
    constexpr uint64_t samplesPerPacket = 8;
    // Tiles are decoded in rising order within a call, so an index that isn't above the last one
    // means the picture is being decoded again and gets a new budget. Regions that move on through
    // later tiles keep sharing the old one.
    if (tile < nextTile) {
        const JP2_Image& image = codestream.image;
        uint64_t samples = 0;
        for (uint32_t c = 0; c < image.components.size(); ++c)
            samples += image.Component_Area({image.xosiz, image.yosiz, image.xsiz, image.ysiz}, c).Area();
        // A picture of 4096 by 4096 samples in 3 components may have 131072 + 50331648 / 8 =
        // 6422528 packets.
        packetBudget = common::Budget(fewPackets + samples / samplesPerPacket);
    }
    nextTile = tile + 1;
    return packetBudget;
}

int32_t JP2_Decode_Region(JP2_Decompress_Handle& handle, JP2_Region& region) {
    if (!handle.output.callback) return JP2_Invalid_Pointer;
    const JP2_Rect whole = handle.Output_Bounds(0);
    // An empty region asks for the whole picture, and the caller gets the extent back through the
    // reference. The order here is x0, x1, y0, y1, unlike in JP2_Rect.
    if (region.x0 == region.x1 && region.y0 == region.y1) region = {0, whole.Width(), 0, whole.Height()};
    // Only this copy is clipped, and only at its ends; a start beyond the picture leaves it empty
    // and is refused.
    const JP2_Region inside{region.x0, std::min(region.x1, whole.Width()), region.y0,
                            std::min(region.y1, whole.Height())};
    if (inside.x0 >= inside.x1 || inside.y0 >= inside.y1) return JP2_Invalid_Region;
    // The search is made on first use, and the list is kept for later regions.
    if (handle.codestream.tileParts.empty()) handle.codestream.Find_Tile_Parts(handle.stream);
    return RegionDecoder(handle, inside).Decode();
}
