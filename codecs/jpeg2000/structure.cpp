/*
 * Cuts an image into tiles, bands, precincts and code-blocks by coordinate arithmetic alone. Build
 * comes first for a component: it derives resolutions and bands from bounds and coding, and the
 * block and precinct functions answer from those. Set_Window then narrows what the decoder needs
 * of each band and leaves the bounds alone. Far edges that may pass 32 bits are formed in 64 and
 * then clipped.
 */
#include "codecs/jpeg2000/structure.h"

namespace {

// Where a band begins or ends on its own grid (equation B-15); nb is its decomposition level.
uint32_t BandEdge(uint32_t edge, uint32_t nb, bool high) {
    // High bands start half a step later on their level. With nb = 1, edge 13 gives 7 in a low
    // band and 6 in a high one, together 13. A high band needs nb of at least 1.
    const uint64_t offset = high ? uint64_t{1} << (nb - 1) : 0;
    return edge <= offset ? 0 : JP2_Ceil_Shift(edge - offset, nb);
}

} // namespace

JP2_Rect JP2_Intersect(const JP2_Rect& a, const JP2_Rect& b) {
    // Areas that do not meet give x1 <= x0 or y1 <= y0, which Empty recognises.
    return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

JP2_Rect JP2_Image::Tile_Bounds(uint32_t tile) const {
    const uint64_t x = xtosiz + uint64_t{tile % tilesAcross} * xtsiz;
    const uint64_t y = ytosiz + uint64_t{tile / tilesAcross} * ytsiz;
    return {static_cast<uint32_t>(std::max<uint64_t>(x, xosiz)),
            static_cast<uint32_t>(std::max<uint64_t>(y, yosiz)),
            static_cast<uint32_t>(std::min<uint64_t>(x + xtsiz, xsiz)),
            static_cast<uint32_t>(std::min<uint64_t>(y + ytsiz, ysiz))};
}

JP2_Rect JP2_Image::Component_Area(const JP2_Rect& area, uint32_t component) const {
    const JP2_Component& c = components[component];
    // Rounding both edges up lets neighbours share an edge: with xrsiz = 2, 0 to 5 and 5 to 10
    // become 0 to 3 and 3 to 5.
    return {JP2_Ceil_Div(area.x0, c.xrsiz), JP2_Ceil_Div(area.y0, c.yrsiz), JP2_Ceil_Div(area.x1, c.xrsiz),
            JP2_Ceil_Div(area.y1, c.yrsiz)};
}

JP2_Rect JP2_Band::Blocks(const JP2_Rect& area) const {
    // Without this, an empty area from 10 to 10 would round out to a whole block.
    if (area.Empty()) return {};
    return {area.x0 >> xcb, area.y0 >> ycb, JP2_Ceil_Shift(area.x1, xcb), JP2_Ceil_Shift(area.y1, ycb)};
}

JP2_Rect JP2_Band::Block_Bounds(uint32_t column, uint32_t row) const {
    const uint64_t x1 = (uint64_t{column} + 1) << xcb, y1 = (uint64_t{row} + 1) << ycb;
    return {std::max(column << xcb, bounds.x0), std::max(row << ycb, bounds.y0),
            static_cast<uint32_t>(std::min<uint64_t>(x1, bounds.x1)),
            static_cast<uint32_t>(std::min<uint64_t>(y1, bounds.y1))};
}

JP2_Rect JP2_Resolution::Precinct_Blocks(uint64_t precinct, uint32_t band) const {
    const uint32_t halved = bandCount > 1;
    const JP2_Rect& limits = bands[band].bounds;
    // Precincts count from the first one that touches the resolution, but lie on a grid starting
    // at 0. Detail bands have half the resolution's scale: with ppx = 7 and bounds.x0 = 0,
    // precinct 1 covers 64 to 128 there. The resolution must not be empty, as precinctsAcross is a
    // divisor.
    const uint64_t x0 = ((bounds.x0 >> ppx) + precinct % precinctsAcross) << ppx >> halved;
    const uint64_t y0 = ((bounds.y0 >> ppy) + precinct / precinctsAcross) << ppy >> halved;
    const uint64_t x1 = x0 + (uint64_t{1} << ppx >> halved), y1 = y0 + (uint64_t{1} << ppy >> halved);
    return bands[band].Blocks({static_cast<uint32_t>(std::max<uint64_t>(x0, limits.x0)),
                               static_cast<uint32_t>(std::max<uint64_t>(y0, limits.y0)),
                               static_cast<uint32_t>(std::min<uint64_t>(x1, limits.x1)),
                               static_cast<uint32_t>(std::min<uint64_t>(y1, limits.y1))});
}

uint64_t JP2_Resolution::Precinct_Of_Block(uint32_t band, uint32_t column, uint32_t row) const {
    const uint32_t halved = bandCount > 1;
    // The block's unclipped corner, brought to the resolution's scale, decides: column 3 with xcb
    // = 6 in a detail band starts at 384, so at ppx = 8 it lies in precinct column 1. This works
    // because Build limits blocks to the precinct's size in the band.
    const uint32_t x = static_cast<uint32_t>((uint64_t{column} << bands[band].xcb << halved) >> ppx);
    const uint32_t y = static_cast<uint32_t>((uint64_t{row} << bands[band].ycb << halved) >> ppy);
    return uint64_t{y - (bounds.y0 >> ppy)} * precinctsAcross + (x - (bounds.x0 >> ppx));
}

void JP2_Tile_Component::Build() {
    const uint32_t levels = coding.levels;
    // Rebuilding discards what the old bands held, magnitudeBits included.
    resolutions.assign(levels + 1, JP2_Resolution{});
    window = bounds;
    for (uint32_t r = 0; r <= levels; ++r) {
        JP2_Resolution& resolution = resolutions[r];
        const uint32_t shift = levels - r;
        resolution.bounds = {JP2_Ceil_Shift(bounds.x0, shift), JP2_Ceil_Shift(bounds.y0, shift),
                             JP2_Ceil_Shift(bounds.x1, shift), JP2_Ceil_Shift(bounds.y1, shift)};
        resolution.ppx = coding.precincts[r] & 15;
        resolution.ppy = coding.precincts[r] >> 4;
        if (!resolution.bounds.Empty()) {
            resolution.precinctsAcross = JP2_Ceil_Shift(resolution.bounds.x1, resolution.ppx) -
                                         (resolution.bounds.x0 >> resolution.ppx);
            resolution.precinctsDown = JP2_Ceil_Shift(resolution.bounds.y1, resolution.ppy) -
                                       (resolution.bounds.y0 >> resolution.ppy);
        }

        const uint32_t halved = r > 0;
        resolution.bandCount = halved ? 3 : 1;
        for (uint32_t b = 0; b < resolution.bandCount; ++b) {
            JP2_Band& band = resolution.bands[b];
            band.orientation = static_cast<JP2_Orientation>(b + halved);
            band.resolution = static_cast<uint8_t>(r);
            // With 5 levels, resolutions 0 and 1 both get level 5, and resolution 5 gets level 1.
            band.level = static_cast<uint8_t>(shift + halved);
            // Above resolution 0 a precinct spans half as many band samples, hence one less; ppx
            // and ppy must be at least 1 there.
            band.xcb = static_cast<uint8_t>(std::min<uint32_t>(coding.xcb, resolution.ppx - halved));
            band.ycb = static_cast<uint8_t>(std::min<uint32_t>(coding.ycb, resolution.ppy - halved));
            band.index = static_cast<uint16_t>(r == 0 ? 0 : 3 * (r - 1) + 1 + b);
            const bool highX =
                band.orientation == JP2_Orientation::HL || band.orientation == JP2_Orientation::HH;
            const bool highY =
                band.orientation == JP2_Orientation::LH || band.orientation == JP2_Orientation::HH;
            band.bounds = {BandEdge(bounds.x0, band.level, highX), BandEdge(bounds.y0, band.level, highY),
                           BandEdge(bounds.x1, band.level, highX), BandEdge(bounds.y1, band.level, highY)};
            band.window = band.bounds;
        }
    }
}

uint32_t JP2_Tile_Component::Max_Magnitude_Bits() const {
    // The result is 0 until magnitudeBits has been set, since Build leaves it at 0.
    uint32_t bits = 0;
    for (const JP2_Resolution& resolution : resolutions)
        for (uint32_t b = 0; b < resolution.bandCount; ++b)
            bits = std::max(bits, resolution.bands[b].magnitudeBits);
    return bits;
}

void JP2_Tile_Component::Set_Window(const JP2_Rect& area) {
    // The longest synthesis filter reaches at most this far on each band's own grid, however many levels
    // follow.
    constexpr uint32_t margin = 5;
    window = JP2_Intersect(bounds, area);
    for (JP2_Resolution& resolution : resolutions)
        for (uint32_t b = 0; b < resolution.bandCount; ++b) {
            JP2_Band& band = resolution.bands[b];
            // Near edges round down and far ones up before the margin widens them, held within 32
            // bits. At level 3, 100 to 200 becomes 12 to 25, then 7 to 30.
            const auto from = [&](uint32_t edge) {
                const uint32_t scaled = static_cast<uint32_t>(uint64_t{edge} >> band.level);
                return scaled - std::min(scaled, margin);
            };
            const auto to = [&](uint32_t edge) {
                const uint32_t scaled = JP2_Ceil_Shift(edge, band.level);
                return scaled + std::min(margin, UINT32_MAX - scaled);
            };
            band.window =
                JP2_Intersect(band.bounds, {from(area.x0), from(area.y0), to(area.x1), to(area.y1)});
        }
}
