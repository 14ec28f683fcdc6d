/*
 * Turns what a caller set on the handle into settings that can be coded. Fit_Grid derives the
 * reference grid and sub-sampling factors from the wanted component sizes, one direction at a
 * time, and moves offsets and tile sizes along. Check_Parameters forces the settings that palettes
 * and bitonal images need, defines the channels, cuts the tiles and settles the colour transform
 * last. The order matters: Update_Tile_Grid copies the last tile's settings into new tiles, so
 * forced values must be in place before it.
 */
#include "codecs/jpeg2000/compressor.h"

#include "codecs/jpeg2000/channels.h"
#include "codecs/jpeg2000/distortion.h"
#include "codecs/jpeg2000/encoder.h"

namespace {

constexpr uint32_t maxTiles = 65535; // Isot has 16 bits
constexpr uint64_t maxSubsampling = 255;

uint64_t CeilDiv(uint64_t value, uint64_t divisor) {
    return (value + divisor - 1) / divisor;
}

// One direction of the reference grid.
struct Axis {
    // References into the image header, so fitting an axis changes the image itself. The two
    // member pointers pair width with xrsiz or height with yrsiz, which lets one routine serve
    // both directions.
    uint32_t& size;
    uint32_t& offset;
    uint32_t& tileSize;
    uint32_t& tileOffset;
    uint32_t JP2_Component_Size::*wanted;
    uint8_t JP2_Component::*factor;
};

// Ends of the grid that give a component `wanted` samples when every `factor`-th grid position has one.
struct Range {
    uint64_t low, high;

    // With offset 0, wanted 5 and factor 2, low is 9 and high is 10: either size, halved and
    // rounded up, gives 5 samples. wanted must be at least 1.
    Range(uint64_t offset, uint64_t wanted, uint64_t factor)
        : low((CeilDiv(offset, factor) + wanted) * factor - factor + 1), high(low + factor - 1) {}
};

// The smallest grid whose finest component is sampled at every s-th position, for the smallest s that works.
bool FitAxis(const JP2_Vector<JP2_Component_Size>& sizes, JP2_Vector<JP2_Component>& components,
             const Axis& axis) {
    uint64_t widest = 0;
    for (const JP2_Component_Size& size : sizes) widest = std::max<uint64_t>(widest, size.*axis.wanted);
    // With no size set yet, a grid of 0 counts as a fit and the factors stay as they are.
    // Check_Image refuses such a grid later.
    if (widest == 0) {
        axis.size = 0;
        return true;
    }
    // Sizes 10 and 7 at offset 0 show why s may have to grow. At s = 1 the grid must be 10, but
    // factor 2 gives 7 samples only on grids of 13 or 14. At s = 2 the range is 19 to 20, factor 3
    // allows 19 to 21, and the grid becomes 19.
    for (uint64_t s = 1; s <= maxSubsampling; ++s) {
        Range common(axis.offset, widest, s);
        bool fits = true;
        for (std::size_t c = 0; fits && c < sizes.size(); ++c) {
            const uint64_t wanted = sizes[c].*axis.wanted;
            if (wanted == 0) continue;
            // A lower bound for the factor, which spares the loop below counting up from 1. No
            // smaller factor could reach common.low.
            uint64_t factor = std::max<uint64_t>((wanted + 1 + common.low - axis.offset) / (wanted + 2), 1);
            while (factor <= maxSubsampling && Range(axis.offset, wanted, factor).high < common.low) ++factor;
            if (factor > maxSubsampling) {
                fits = false;
                break;
            }
            const Range range(axis.offset, wanted, factor);
            common.low = std::max(common.low, range.low);
            common.high = std::min(common.high, range.high);
            fits = common.low <= common.high && common.low <= UINT32_MAX;
            // Stored before the attempt is known to succeed; a later s that fits overwrites it.
            // Components without a size keep their old factor.
            components[c].*axis.factor = static_cast<uint8_t>(factor);
        }
        if (!fits) continue;
        axis.size = static_cast<uint32_t>(common.low);
        return true;
    }
    axis.size = 0;
    return false;
}

// Offsets and tiles keep their place in the picture when the grid becomes finer or coarser.
bool FitAxisAndRescale(const JP2_Vector<JP2_Component_Size>& sizes, JP2_Vector<JP2_Component>& components,
                       const Axis& axis) {
    // FitAxis overwrites axis.size, and the ratio of new to old moves the other values: from 10 to
    // 19, a tile size of 5 becomes ceil(5 * 19 / 10) = 10. An old size of 0 gives no ratio.
    const uint64_t before = axis.size;
    if (!FitAxis(sizes, components, axis)) return false;
    if (before == 0 || axis.size == before) return true;
    const auto rescale = [&](uint32_t& value) {
        value = static_cast<uint32_t>(
            std::min<uint64_t>(CeilDiv(uint64_t{value} * axis.size, before), UINT32_MAX));
    };
    const uint32_t offset = axis.offset;
    rescale(axis.offset);
    rescale(axis.tileOffset);
    rescale(axis.tileSize);
    // A moved offset changes which grid positions carry samples, so size and factors are fitted
    // once more for it.
    return axis.offset == offset || FitAxis(sizes, components, axis);
}

} // namespace

// Starts with the settings of one tile, which Update_Tile_Grid needs to copy from. memory is
// declared before the members that allocate through it and so outlives them.
JP2_Compress_Handle::JP2_Compress_Handle(const JP2_Memory& callbacks, uint16_t components)
    : memory(callbacks), image(&memory), sizes(components, &memory), tileSettings(1, &memory),
      componentSettings(components, &memory), file(&memory), sink(&memory) {
    image.components.resize(components);
    JP2_Distortion_Tables_Init(distortion);
}

JP2_Compress_Handle::~JP2_Compress_Handle() = default;

int32_t JP2_Compress_Handle::Fit_Grid() {
    const Axis horizontal{
        image.xsiz,           image.xosiz, image.xtsiz, image.xtosiz, &JP2_Component_Size::width,
        &JP2_Component::xrsiz};
    const Axis vertical{
        image.ysiz,           image.yosiz, image.ytsiz, image.ytosiz, &JP2_Component_Size::height,
        &JP2_Component::yrsiz};
    const bool fits = FitAxisAndRescale(sizes, image.components, horizontal) &&
                      FitAxisAndRescale(sizes, image.components, vertical);
    return fits ? JP2_Success : JP2_Cannot_Find_Suitable_Grid;
}

int32_t JP2_Compress_Handle::Update_Tile_Grid() {
    // A tile size of 0 means one tile over the whole grid. Size 1000, offset 0 and tile size 256
    // give ceil(1000 / 256) = 4 tiles.
    const auto tiles = [](uint32_t size, uint32_t offset, uint32_t tileSize) -> uint64_t {
        const uint32_t step = tileSize != 0 ? tileSize : size;
        return step == 0 || size <= offset ? 1 : CeilDiv(size - offset, step);
    };
    const uint64_t across = tiles(image.xsiz, image.xtosiz, image.xtsiz);
    const uint64_t down = tiles(image.ysiz, image.ytosiz, image.ytsiz);
    if (across > maxTiles || down > maxTiles || across * down > maxTiles) return JP2_Invalid_Tile_Arrangement;

    const std::size_t count = across * down, components = image.components.size();
    tileSettings.reserve(count);
    componentSettings.reserve(count * components); // from here on nothing fails halfway
    tileSettings.resize(count, JP2_Tile_Settings(tileSettings.back()));
    // Tiles that had settings before. Growing from 1 tile to 4 with 3 components copies entries 0
    // to 2 to 3, 6 and 9 onwards; when the grid shrinks, the loop doesn't run.
    const std::size_t known = componentSettings.size() / components;
    componentSettings.resize(count * components);
    for (std::size_t tile = known; tile < count; ++tile)
        std::copy_n(componentSettings.begin() + static_cast<std::ptrdiff_t>((known - 1) * components),
                    components, componentSettings.begin() + static_cast<std::ptrdiff_t>(tile * components));
    image.tilesAcross = static_cast<uint32_t>(across);
    image.tilesDown = static_cast<uint32_t>(down);
    return JP2_Success;
}

int32_t JP2_Compress_Handle::Check_Parameters() {
    if (rate.mode == 1)
        for (const JP2_Component_Settings& settings : componentSettings)
            if (settings.quantization != JP2_Quantization::Expounded) return JP2_Not_Yet_Supported;
    if (!file.palette.Empty()) {
        // Indexes have no neighbours to be predicted from, and none may change.
        for (JP2_Component_Settings& settings : componentSettings) {
            settings.reversible = true;
            settings.levels = 0;
            settings.quantization = JP2_Quantization::None;
        }
        rate.mode = 0;
    }
    const bool bitonal = std::any_of(image.components.begin(), image.components.end(),
                                     [](const JP2_Component& component) { return component.depth == 1; });
    if (bitonal)
        for (JP2_Tile_Settings& settings : tileSettings) settings.layers = 1;

    const uint32_t colors = JP2_Color_Channels(file.colorSpace);
    if (colors == 0) return JP2_Invalid_Colorspace;
    if (file.palette.Empty() && image.components.size() < colors) return JP2_Invalid_Number_Of_Components;
    if (const int32_t result = Define_Channels()) return result;
    return Check_Image();
}

int32_t JP2_Compress_Handle::Define_Channels() {
    constexpr uint32_t unspecified = 65535;
    const std::size_t colors = JP2_Color_Channels(file.colorSpace);
    const std::size_t palette = file.palette.depths.size();
    // The palette's columns replace one component: 1 component and 4 columns make 4 channels. With
    // 3 colours, the first three channels are numbered 1 to 3 and the fourth is marked
    // unspecified.
    const std::size_t channels = image.components.size() + (palette != 0 ? palette - 1 : 0);
    if (colors > channels) return JP2_Invalid_Colorspace;
    file.channels.clear();
    if (colors == channels) return JP2_Success;
    for (uint32_t i = 0; i < channels; ++i)
        file.channels.push_back(i < colors ? JP2_Channel_Role{0, i + 1}
                                           : JP2_Channel_Role{unspecified, unspecified});
    return JP2_Success;
}

int32_t JP2_Compress_Handle::Check_Image() {
    if (!input) return JP2_Input_Callback_Undefined;
    if (!sink.Has_Callback()) return JP2_Write_Callback_Undefined;
    if (image.xsiz == 0 || image.ysiz == 0) return JP2_Cannot_Find_Suitable_Grid;
    // Made explicit here because the check of the first tile below needs its real extent. The sums
    // there are taken in 64 bits so that they can't wrap.
    if (image.xtsiz == 0) image.xtsiz = image.xsiz;
    if (image.ytsiz == 0) image.ytsiz = image.ysiz;
    for (std::size_t c = 0; c < sizes.size(); ++c) {
        if (sizes[c].width == 0) return JP2_Invalid_Width;
        if (sizes[c].height == 0) return JP2_Invalid_Height;
        if (image.components[c].depth == 0) return JP2_Invalid_Bits_Per_Sample;
    }
    // The first tile must hold the image's first sample (ISO/IEC 15444-1 B.3).
    if (image.xosiz < image.xtosiz || image.yosiz < image.ytosiz ||
        image.xosiz >= uint64_t{image.xtosiz} + image.xtsiz ||
        image.yosiz >= uint64_t{image.ytosiz} + image.ytsiz)
        return JP2_Invalid_Tile_Arrangement;
    if (const int32_t result = Update_Tile_Grid()) return result;

    // These two progressions walk over positions of the reference grid, for which the standard
    // wants factors that are powers of two. One tile that uses them is enough to bind the
    // components.
    for (const JP2_Tile_Settings& tile : tileSettings)
        if (tile.progression == JP2_Progression::RPCL || tile.progression == JP2_Progression::PCRL)
            for (const JP2_Component& component : image.components)
                if (!std::has_single_bit(component.xrsiz) || !std::has_single_bit(component.yrsiz))
                    return JP2_Invalid_Sample_Rate;
    if (const int32_t result = Check_Palette()) return result;
    return Choose_Color_Transform();
}

// "pclr" can't hold more, and a cut number would pass for a good file.
int32_t JP2_Compress_Handle::Check_Palette() const {
    const JP2_Palette_Copy& palette = file.palette;
    if (palette.Empty()) return JP2_Success;
    const bool depthsFit = std::all_of(palette.depths.begin(), palette.depths.end(),
                                       [](uint8_t depth) { return depth >= 1 && depth <= 32; });
    const bool fits = palette.entryCount >= 1 && palette.entryCount <= 65535 && palette.depths.size() <= 255;
    return fits && depthsFit ? JP2_Success : JP2_Invalid_Palette;
}

int32_t JP2_Compress_Handle::Choose_Color_Transform() {
    colorTransform = false;
    if (file.colorSpace != JP2_COLOR_SRGB || !file.palette.Empty()) return JP2_Success;
    const JP2_Component& first = image.components[0];
    // Relies on at least three components: without a palette, Check_Parameters has already refused
    // fewer components than colours.
    colorTransform = std::all_of(image.components.begin() + 1, image.components.begin() + 3,
                                 [&first](const JP2_Component& component) { return component == first; });
    for (uint32_t tile = 0; tile < tileSettings.size(); ++tile)
        for (uint32_t c = 1; c < 3; ++c) {
            // Mixed filters are an error, while unequal guard bits only switch the transform off.
            // The flag covers the whole image, so one tile can clear it.
            if (Settings(tile, c).reversible != Settings(tile, 0).reversible)
                return JP2_Invalid_Wavelet_Filter_Combination;
            // The irreversible rows are scaled by their guard bits and can't be mixed otherwise.
            if (Settings(tile, c).guardBits != Settings(tile, 0).guardBits) colorTransform = false;
        }
    return JP2_Success;
}
