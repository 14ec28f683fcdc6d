/*
 * Turns image and tile settings into the marker segments that frame JPEG 2000 packet data,
 * appending them to the caller's vector. A scoped Segment writes a marker, reserves its length and
 * fills that in when it goes out of scope. The main header takes component 0 of the first tile as
 * the general setting and adds a segment for another component only where that one differs. A tile
 * header then compares with what the main header put in force. Tile lengths go out as 0, to be
 * patched once the packets are known.
 */
#include "codecs/jpeg2000/codestreamwriter.h"

#include "codecs/jpeg2000/markers.h"

#include <string_view>

namespace {

constexpr std::string_view comment = "QMZ_JP2_212";

// One marker segment; its length is filled in when it ends.
class Segment {
public:
    Segment(JP2_Vector<uint8_t>& out, JP2_Marker marker) : m_out(out) {
        JP2_Put(out, static_cast<uint16_t>(marker));
        // Kept as an offset and not as a pointer, since the vector may move its bytes while the
        // segment grows.
        m_start = out.size();
        Put_U16(0);
    }
    ~Segment() {
        // The length counts its own two bytes but not the marker: the 8 bytes of content in SOT
        // give 10. Everything appended while the object lives is counted, so one segment must end
        // before the next begins.
        common::StoreBigEndian(m_out.data() + m_start, static_cast<uint16_t>(m_out.size() - m_start));
    }
    Segment(const Segment&) = delete;
    Segment& operator=(const Segment&) = delete;

    void Put_U8(std::size_t value) { JP2_Put(m_out, static_cast<uint8_t>(value)); }
    void Put_U16(std::size_t value) { JP2_Put(m_out, static_cast<uint16_t>(value)); }
    void Put_U32(uint32_t value) { JP2_Put(m_out, value); }
    // One byte in images of up to 256 components, else two.
    void Put_Component(std::size_t component, std::size_t count) {
        // Indexes start at 0, so with 256 components the last is 255 and still fits one byte.
        count < 257 ? Put_U8(component) : Put_U16(component);
    }

private:
    JP2_Vector<uint8_t>& m_out;
    std::size_t m_start = 0;
};

bool SameStyle(const JP2_Component_Coding& a, const JP2_Component_Coding& b) {
    return a.levels == b.levels && a.xcb == b.xcb && a.ycb == b.ycb && a.style == b.style &&
           a.reversible == b.reversible && a.precincts == b.precincts;
}

bool SameQuantization(const JP2_Component_Coding& a, const JP2_Component_Coding& b) {
    if (a.quantization != b.quantization || a.guardBits != b.guardBits || a.levels != b.levels) return false;
    // Derived quantization stores one step, for the lowest band, and the others follow from it.
    // Otherwise there are three bands for each level and one more, so 5 levels compare 16 entries.
    // Entries beyond that are not written and must not count as a difference.
    const std::size_t bands = a.quantization == JP2_Quantization::Derived ? 1 : 3 * a.levels + 1;
    return std::equal(a.exponents.begin(), a.exponents.begin() + bands, b.exponents.begin()) &&
           std::equal(a.mantissas.begin(), a.mantissas.begin() + bands, b.mantissas.begin());
}

// COD carries the tile's own coding together with the style of component 0, so a difference in
// either calls for a new segment.
bool SameTileCoding(const JP2_Tile& a, const JP2_Tile& b) {
    return a.coding == b.coding && SameStyle(a.components[0].coding, b.components[0].coding);
}

void PutQuantization(Segment& segment, const JP2_Component_Coding& coding) {
    // Guard bits take the upper three bits and the style the lower five; 2 guard bits contribute
    // 0x40.
    segment.Put_U8(coding.guardBits << 5 | static_cast<uint8_t>(coding.quantization));
    const std::size_t bands = coding.quantization == JP2_Quantization::Derived ? 1 : 3 * coding.levels + 1;
    for (std::size_t b = 0; b < bands; ++b) {
        // Without quantization a band has only an exponent, in the upper five bits of a byte.
        // Otherwise exponent and mantissa share 16 bits, the mantissa in the lower 11.
        if (coding.quantization == JP2_Quantization::None)
            segment.Put_U8(coding.exponents[b] << 3);
        else
            segment.Put_U16(coding.exponents[b] << 11 | coding.mantissas[b]);
    }
}

// Precincts always have their largest size, so none are listed.
void PutStyle(Segment& segment, const JP2_Component_Coding& coding) {
    segment.Put_U8(coding.levels);
    // Block sides are stored as exponents less 2, so 64 samples (xcb 6) become 4.
    segment.Put_U8(coding.xcb - 2);
    segment.Put_U8(coding.ycb - 2);
    segment.Put_U8(coding.style);
    segment.Put_U8(coding.reversible);
}

void WriteSIZ(JP2_Vector<uint8_t>& out, const JP2_Image& image) {
    Segment segment(out, SIZ);
    segment.Put_U16(0); // no restrictions on the decoder
    for (const uint32_t value : {image.xsiz, image.ysiz, image.xosiz, image.yosiz, image.xtsiz, image.ytsiz,
                                 image.xtosiz, image.ytosiz})
        segment.Put_U32(value);
    segment.Put_U16(image.components.size());
    for (const JP2_Component& component : image.components) {
        // The depth is stored less one, with the top bit for signed samples: signed 12 bits give
        // 0x8B.
        segment.Put_U8((component.depth - 1) | (component.isSigned ? 0x80 : 0));
        segment.Put_U8(component.xrsiz);
        segment.Put_U8(component.yrsiz);
    }
}

void WriteQCD(JP2_Vector<uint8_t>& out, const JP2_Component_Coding& coding) {
    Segment segment(out, QCD);
    PutQuantization(segment, coding);
}

void WriteQCC(JP2_Vector<uint8_t>& out, const JP2_Tile& tile, std::size_t component) {
    Segment segment(out, QCC);
    segment.Put_Component(component, tile.components.size());
    PutQuantization(segment, tile.components[component].coding);
}

void WriteCOD(JP2_Vector<uint8_t>& out, const JP2_Tile& tile) {
    Segment segment(out, COD);
    // Bit 0 would announce a list of precinct sizes and stays clear, matching PutStyle.
    segment.Put_U8((tile.coding.sop ? 2 : 0) | (tile.coding.eph ? 4 : 0));
    segment.Put_U8(static_cast<uint8_t>(tile.coding.progression));
    segment.Put_U16(tile.coding.layers);
    segment.Put_U8(tile.coding.colorTransform);
    PutStyle(segment, tile.components[0].coding);
}

void WriteCOC(JP2_Vector<uint8_t>& out, const JP2_Tile& tile, std::size_t component) {
    Segment segment(out, COC);
    segment.Put_Component(component, tile.components.size());
    segment.Put_U8(0);
    PutStyle(segment, tile.components[component].coding);
}

} // namespace

void JP2_Codestream_Write_Main_Header(JP2_Vector<uint8_t>& out, const JP2_Image& image,
                                      const JP2_Tile& first) {
    const JP2_Vector<JP2_Tile_Component>& components = first.components;
    JP2_Put(out, static_cast<uint16_t>(SOC));
    WriteSIZ(out, image);
    WriteQCD(out, components[0].coding);
    // Component 0 is what QCD already says, so the comparison starts at 1.
    for (std::size_t c = 1; c < components.size(); ++c)
        if (!SameQuantization(components[c].coding, components[0].coding)) WriteQCC(out, first, c);
    WriteCOD(out, first);
    for (std::size_t c = 1; c < components.size(); ++c)
        if (!SameStyle(components[c].coding, components[0].coding)) WriteCOC(out, first, c);

    Segment segment(out, COM);
    segment.Put_U16(1); // Latin text
    for (const char c : comment) segment.Put_U8(static_cast<uint8_t>(c));
}

void JP2_Codestream_Write_TLM(JP2_Vector<uint8_t>& out, uint32_t tiles) {
    Segment segment(out, TLM);
    segment.Put_U8(0);
    // The lengths start behind this byte, at JP2_TLM_ENTRIES_OFFSET.
    segment.Put_U8(0x40); // one tile-part for each tile in order, lengths of 32 bits
    for (uint32_t i = 0; i < tiles; ++i) segment.Put_U32(0);
}

void JP2_Codestream_Write_Tile_Header(JP2_Vector<uint8_t>& out, const JP2_Tile& first, const JP2_Tile& tile) {
    {
        // The inner block ends SOT before any other segment starts; otherwise its length would
        // include them.
        Segment segment(out, SOT);
        segment.Put_U16(tile.index);
        segment.Put_U32(0);
        segment.Put_U8(0); // the first of one tile-part
        segment.Put_U8(1);
    }
    // A general segment in a tile-part also replaces what the main header says about single components.
    const bool general = !SameQuantization(tile.components[0].coding, first.components[0].coding);
    if (general) WriteQCD(out, tile.components[0].coding);
    for (std::size_t c = 1; c < tile.components.size(); ++c) {
        // Once this tile has its own QCD, the main header's QCC no longer counts. If component 0
        // goes from 2 to 3 guard bits and component 1 stays at 2, component 1 needs a QCC although
        // it equals the first tile.
        const JP2_Tile_Component& inForce = general ? tile.components[0] : first.components[c];
        if (!SameQuantization(tile.components[c].coding, inForce.coding)) WriteQCC(out, tile, c);
    }
    const bool generalStyle = !SameTileCoding(tile, first);
    if (generalStyle) WriteCOD(out, tile);
    for (std::size_t c = 1; c < tile.components.size(); ++c) {
        const JP2_Tile_Component& inForce = generalStyle ? tile.components[0] : first.components[c];
        if (!SameStyle(tile.components[c].coding, inForce.coding)) WriteCOC(out, tile, c);
    }
    // SOD has no length field, so it is put directly and not through a Segment.
    JP2_Put(out, static_cast<uint16_t>(SOD));
}

void JP2_Codestream_Write_EOC(JP2_Vector<uint8_t>& out) {
    JP2_Put(out, static_cast<uint16_t>(EOC));
}
