// The decompression half of jp2.h.
#include "codecs/jpeg2000/decoder.h"

#include <bit>
#include <optional>

namespace {

// Ids from 1 to this bound get a specific answer from JP2_Decompress_Set_Property; others are
// invalid keys at once.
constexpr int32_t lastProperty = 76;
constexpr uint32_t maxEnlargement = 32;

// A palette shows as JP2_COLOR_PALETTE added to the colour space, but a colour space of 0 stays 0
// even with one. ConfirmColor compares with the plain value, without this addition.
uint32_t ReportedColor(const JP2_Decompress_Handle& handle) {
    const uint32_t colorSpace = handle.file.colorSpace;
    return colorSpace != 0 && handle.output.hasPalette ? colorSpace + JP2_COLOR_PALETTE : colorSpace;
}

template <typename Callback>
Callback AsCallback(uintptr_t value) {
    return reinterpret_cast<Callback>(value);
}

template <typename Pointer>
uintptr_t AsValue(Pointer pointer) {
    return reinterpret_cast<uintptr_t>(pointer);
}

// Tries the factor out: Output_Bounds takes only a component number, so the factor must stand in
// the handle before sizes can be asked for. If a component would come out empty, both old factors
// go back.
int32_t SetReduction(JP2_Decompress_Handle& handle, uint32_t factor) {
    // Zero has no bit set and is refused here as well; 4 passes, 6 does not.
    if (!std::has_single_bit(factor)) return JP2_Invalid_Property_Value;
    const uint32_t oldReduce = std::exchange(handle.reduce, factor);
    const uint32_t oldEnlarge = std::exchange(handle.output.enlarge, 1);
    for (uint32_t c = 0; c < handle.codestream.image.components.size(); ++c) {
        if (!handle.Output_Bounds(c).Empty()) continue;
        handle.reduce = oldReduce;
        handle.output.enlarge = oldEnlarge;
        return JP2_Scale_Factor_Is_Too_Large;
    }
    return JP2_Success;
}

// Unlike SetReduction, this checks everything first and touches the handle last, so a refused
// factor leaves nothing to restore. Either function resets the other's factor to 1.
int32_t SetEnlargement(JP2_Decompress_Handle& handle, uint32_t factor) {
    const JP2_Image& image = handle.codestream.image;
    // The order decides the error: 64 is too large, while 0 and 3 are invalid values.
    if (factor > maxEnlargement) return JP2_Scale_Factor_Is_Too_Large;
    if (!std::has_single_bit(factor)) return JP2_Invalid_Property_Value;
    // The product is formed in 64 bits so that it cannot wrap. At a factor of 32, a side of
    // 134217727 passes with 4294967264, and one more gives 2^32 and fails.
    if (uint64_t{std::max(image.xsiz, image.ysiz)} * factor > UINT32_MAX)
        return JP2_Scale_Factor_Is_Too_Large;
    handle.reduce = 1;
    handle.output.enlarge = factor;
    return JP2_Success;
}

// Sets nothing: a caller can only confirm the colour space that the file has. A known one that
// differs and an unknown number get different errors.
int32_t ConfirmColor(const JP2_Decompress_Handle& handle, uint32_t colorSpace) {
    const bool known = colorSpace >= JP2_COLOR_GRAY && colorSpace <= JP2_COLOR_LAB && colorSpace % 10 == 0;
    if (!known) return JP2_Invalid_Property_Value;
    return colorSpace == handle.file.colorSpace ? JP2_Success : JP2_Invalid_Colorspace;
}

// What holds for the whole image, whatever tile and component are asked for.
std::optional<uintptr_t> ImageProperty(const JP2_Decompress_Handle& handle, int32_t id) {
    const JP2_Image& image = handle.codestream.image;
    switch (id) {
    case JP2_PROP_COMPONENTS:
        return image.components.size();
    case JP2_PROP_TILE_WIDTH:
        return image.xtsiz;
    case JP2_PROP_TILE_HEIGHT:
        return image.ytsiz;
    case JP2_PROP_TILE_COUNT:
        return image.Tile_Count();
    case JP2_PROP_FILE_FORMAT:
        return image.fileFormat;
    case JP2_PROP_GRID_WIDTH:
        return image.xsiz;
    case JP2_PROP_GRID_HEIGHT:
        return image.ysiz;
    case JP2_PROP_IMAGE_X_OFFSET:
        return image.xosiz;
    case JP2_PROP_IMAGE_Y_OFFSET:
        return image.yosiz;
    case JP2_PROP_TILE_X_OFFSET:
        return image.xtosiz;
    case JP2_PROP_TILE_Y_OFFSET:
        return image.ytosiz;
    case JP2_PROP_WIDE_SAMPLES:
        return image.wideSamples;
    case JP2_PROP_COLOR_SPACE:
        return ReportedColor(handle);
    case JP2_PROP_BIG_ENDIAN:
        return handle.output.bigEndian;
    case JP2_PROP_BITONAL_AS_GRAY:
        return handle.output.bitonalAsGray;
    case JP2_PROP_LACKS_DATA:
        return handle.lacksData;
    case JP2_PROP_OUTPUT_CALLBACK:
        return AsValue(handle.output.callback);
    case JP2_PROP_OUTPUT_CONTEXT:
        return AsValue(handle.output.context);
    case JP2_PROP_PROGRESS_CALLBACK:
        return AsValue(handle.progress);
    case JP2_PROP_PROGRESS_CONTEXT:
        return AsValue(handle.progressContext);
    default:
        // An empty optional, unlike a value of 0, sends the caller on to the checks of tile and
        // component.
        return std::nullopt;
    }
}

// The index counts components of the codestream and is not checked here. No tile number comes in,
// so the coding values are those of the codestream's headers.
std::optional<uintptr_t> ComponentProperty(const JP2_Decompress_Handle& handle, int32_t id, uint32_t index) {
    const JP2_Component& component = handle.codestream.image.components[index];
    const JP2_Component_Coding& coding = handle.codestream.headers.components[index].coding;
    const JP2_Tile_Coding& tile = handle.codestream.headers.tile;
    switch (id) {
    case JP2_PROP_WIDTH:
        return handle.Output_Bounds(index).Width();
    case JP2_PROP_HEIGHT:
        return handle.Output_Bounds(index).Height();
    case JP2_PROP_BITS_PER_SAMPLE:
        return component.depth;
    case JP2_PROP_SIGNED:
        return component.isSigned;
    case JP2_PROP_X_SAMPLING:
        return component.xrsiz;
    case JP2_PROP_Y_SAMPLING:
        return component.yrsiz;
    case JP2_PROP_SOP_EPH:
        // Two flags in one number: sop alone gives 1, eph alone 2, both 3.
        return (tile.sop ? 1 : 0) + (tile.eph ? 2 : 0);
    case JP2_PROP_PROGRESSION:
        return static_cast<uintptr_t>(tile.progression);
    case JP2_PROP_LAYERS:
        return tile.layers;
    case JP2_PROP_GUARD_BITS:
        return coding.guardBits;
    case JP2_PROP_REVERSIBLE:
        return coding.reversible;
    case JP2_PROP_LEVELS:
        return coding.levels;
    case JP2_PROP_CODEBLOCK_WIDTH:
        // The headers hold exponents, so an xcb of 6 means blocks 64 samples wide.
        return 1u << coding.xcb;
    case JP2_PROP_CODEBLOCK_HEIGHT:
        return 1u << coding.ycb;
    case JP2_PROP_CODEBLOCK_STYLE:
        return coding.style;
    case JP2_PROP_QUANTIZATION_STYLE:
        return static_cast<uintptr_t>(coding.quantization);
    default:
        return std::nullopt;
    }
}

// The range relies on the numbering of the ids: whatever is numbered between its two ends counts
// as compression only, for the getter and the setter alike.
bool IsForCompressionOnly(int32_t id) {
    return (id >= JP2_PROP_INPUT_CALLBACK && id <= JP2_PROP_WRITE_CONTEXT) ||
           id == JP2_PROP_VISUAL_WEIGHTING || id == JP2_PROP_TLM;
}

// N * 10^exponent / D, halves rounded up.
uint32_t ResolutionValue(uint64_t numerator, uint64_t denominator, int32_t exponent) {
    // The exponent is worked off in tens on one side of the fraction. Stopping above about 2^48
    // keeps each product within 64 bits, and a numerator that large over a denominator of up to
    // 65536 gives the maximum anyway. Zero needs no loop.
    for (; exponent > 0 && numerator != 0 && numerator <= UINT32_MAX * uint64_t{65536}; --exponent)
        numerator *= 10;
    // A denominator past the limit is more than twice a 32-bit value times 254, the largest
    // numerator passed in, so the result is 0 whatever powers of ten remain.
    for (; exponent < 0 && denominator <= UINT32_MAX * uint64_t{65536}; ++exponent) denominator *= 10;
    // For example, 2999994 with exponent -4 has the denominator 10000 by now, and (2999994 + 5000)
    // / 10000 gives 300. Larger quotients than 32 bits can hold are clamped.
    return static_cast<uint32_t>(std::min<uint64_t>((numerator + denominator / 2) / denominator, UINT32_MAX));
}

} // namespace

// The handle lives in memory from the caller's allocator and is handed out only once Open has
// succeeded; after a failure *handle is null.
int32_t JP2_Decompress_Start(JP2_Decompress_Handle** handle, JP2_Alloc_Callback alloc, void* allocContext,
                             JP2_Free_Callback free, void* freeContext, JP2_Read_Callback read,
                             void* readContext) try {
    if (!handle) return JP2_Invalid_Pointer;
    *handle = nullptr;
    if (!read) return JP2_Read_Callback_Undefined;
    JP2_Memory memory(alloc, allocContext, free, freeContext);
    void* block = memory.allocate(sizeof(JP2_Decompress_Handle));
    // The handle copies the memory callbacks and its members point to that copy, so the local one
    // may go out of scope.
    JP2_Decompress_Handle* opened = new (block) JP2_Decompress_Handle(memory, read, readContext);
    // This value stands if Open throws bad_alloc. The inner catch is needed because the outer one
    // cannot reach the opened handle, which still has to be destroyed.
    int32_t result = JP2_Failure_Malloc;
    try {
        result = opened->Open();
    } catch (const std::bad_alloc&) {
    }
    if (result == JP2_Success)
        *handle = opened;
    else
        JP2_Destroy(opened);
    return result;
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

int32_t JP2_Decompress_Get_Property(JP2_Decompress_Handle* handle, int32_t id, uintptr_t* value, int32_t tile,
                                    int16_t component) {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (!value) return JP2_Invalid_Pointer;
    *value = 0;
    // Properties of the whole image are answered before tile and component are looked at, so these
    // may hold anything.
    if (const auto property = ImageProperty(*handle, id)) {
        *value = *property;
        return JP2_Success;
    }

    if (id == JP2_PROP_TARGET_SIZE) return JP2_Compression_Only_Property;

    const JP2_Image& image = handle->codestream.image;
    if (component < 0 || static_cast<std::size_t>(component) >= image.components.size())
        return JP2_Invalid_Component_Index;
    // These four do not depend on the tile, so its number is not checked for them.
    const bool sameForAllTiles = id == JP2_PROP_WIDTH || id == JP2_PROP_HEIGHT ||
                                 id == JP2_PROP_BITS_PER_SAMPLE || id == JP2_PROP_SIGNED;
    if (!sameForAllTiles && (tile < 0 || static_cast<uint32_t>(tile) >= image.Tile_Count()))
        return JP2_Invalid_Tile_Index;
    // Comes after the index checks, so a bad component or tile is reported first.
    if (IsForCompressionOnly(id) || id == JP2_PROP_QUALITY) return JP2_Compression_Only_Property;

    // The caller's number goes through the channels to a component of the codestream. For an
    // unknown id the value stays 0.
    const auto property = ComponentProperty(*handle, id, handle->channels.components[component]);
    *value = property.value_or(0);
    return property ? JP2_Success : JP2_Invalid_Property_Key;
}

int32_t JP2_Decompress_Set_Property(JP2_Decompress_Handle* handle, int32_t id, uintptr_t value) try {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (id < 1 || id > lastProperty) return JP2_Invalid_Property_Key;
    // Numeric settings use the low 32 bits; callbacks and contexts take the whole value below,
    // since pointers may be wider.
    const uint32_t number = static_cast<uint32_t>(value);
    JP2_Output_Settings& output = handle->output;
    switch (id) {
    case JP2_PROP_WIDE_SAMPLES:
        handle->codestream.image.wideSamples = number != 0;
        return JP2_Success;
    case JP2_PROP_COLOR_SPACE:
        return ConfirmColor(*handle, number);
    case JP2_PROP_BIG_ENDIAN:
        if (number > 1) return JP2_Invalid_Property_Value;
        output.bigEndian = number == 1;
        return JP2_Success;
    case JP2_PROP_REDUCE:
        return SetReduction(*handle, number);
    case JP2_PROP_ENLARGE:
        return SetEnlargement(*handle, number);
    case JP2_PROP_READ_CACHE:
        handle->stream.Set_Cached(number != 0);
        return JP2_Success;
    case JP2_PROP_BITONAL_AS_GRAY:
        output.bitonalAsGray = number != 0;
        return JP2_Success;
    case JP2_PROP_OUTPUT_CALLBACK:
        output.callback = AsCallback<JP2_Output_Callback>(value);
        return JP2_Success;
    case JP2_PROP_OUTPUT_CONTEXT:
        output.context = AsCallback<void*>(value);
        return JP2_Success;
    case JP2_PROP_PROGRESS_CALLBACK:
        handle->progress = AsCallback<JP2_Progress_Callback>(value);
        return JP2_Success;
    case JP2_PROP_PROGRESS_CONTEXT:
        handle->progressContext = AsCallback<void*>(value);
        return JP2_Success;
    default:
        break;
    }
    if (IsForCompressionOnly(id)) return JP2_Compression_Only_Property;
    // These ranges rest on the numeric order of the ids. Settable ids have returned from the
    // switch by now, so a range may include them.
    const bool describesImage = (id <= JP2_PROP_TILE_Y_OFFSET && id != JP2_PROP_TILE_COUNT) ||
                                (id >= JP2_PROP_SOP_EPH && id <= JP2_PROP_LAYERS) ||
                                id == JP2_PROP_LACKS_DATA || id >= JP2_PROP_GUARD_BITS;
    return describesImage ? JP2_Read_Only_Property : JP2_Invalid_Property_Key;
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

int32_t JP2_Decompress_Get_Resolution(JP2_Decompress_Handle* handle, uint32_t* vertical, uint32_t* horizontal,
                                      JP2_Resolution_Values* values, uint32_t unit, uint32_t kind) {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (!vertical || !horizontal) return JP2_Invalid_Pointer;
    if (kind > 1) return JP2_Invalid_Resolution_Type;
    const JP2_Resolution_Values& stored = kind == 0 ? handle->file.capture : handle->file.display;
    // The raw fractions go out before the unit is checked, so a caller gets them even with a unit
    // that is then refused.
    if (values) *values = stored;
    *vertical = stored.verticalNumerator;
    *horizontal = stored.horizontalNumerator;
    // Without a denominator there is nothing to divide by: both results are 0 with success, and
    // the unit is not checked.
    if (stored.verticalDenominator == 0 || stored.horizontalDenominator == 0) {
        *vertical = *horizontal = 0;
        return JP2_Success;
    }
    if (unit > 2) return JP2_Invalid_Resolution_Unit;
    constexpr uint32_t factors[] = {254, 1, 1}; // an inch is 254 * 10^-4 metres
    // Units 0, 1 and 2 are inch, centimetre and metre, and the stored values count per metre.
    // 11811 per metre becomes 2999994 with exponent -4 for the inch, which is 300.
    constexpr int32_t exponents[] = {-4, -2, 0};
    *vertical = ResolutionValue(uint64_t{*vertical} * factors[unit], stored.verticalDenominator,
                                stored.verticalExponent + exponents[unit]);
    *horizontal = ResolutionValue(uint64_t{*horizontal} * factors[unit], stored.horizontalDenominator,
                                  stored.horizontalExponent + exponents[unit]);
    return JP2_Success;
}

int32_t JP2_Decompress_Get_Palette(JP2_Decompress_Handle* handle, const JP2_Palette** palette) try {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (!palette) return JP2_Invalid_Pointer;
    *palette = handle->file.palette.Get();
    return JP2_Success;
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

// Hands out a pointer into the handle's own list, not a copy: it is not the caller's to free and
// ends with the handle.
int32_t JP2_Decompress_Get_Component_Mapping(JP2_Decompress_Handle* handle, const JP2_Channel_Role** roles,
                                             uint32_t* count) {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (!roles || !count) return JP2_Invalid_Pointer;
    *roles = handle->channels.roles.data();
    *count = static_cast<uint32_t>(handle->channels.roles.size());
    return JP2_Success;
}

int32_t JP2_Decompress_Get_Color_Specifications(JP2_Decompress_Handle* handle, uint32_t* count,
                                                const JP2_Color_Specification** list) {
    // Checked before the handle, so that even an invalid handle leaves an empty list behind.
    if (!count || !list) return JP2_Invalid_Pointer;
    *count = 0;
    *list = nullptr;
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    *count = static_cast<uint32_t>(handle->file.colors.size());
    *list = handle->file.colors.data();
    return JP2_Success;
}

int32_t JP2_Decompress_Region(JP2_Decompress_Handle* handle, JP2_Region* region) try {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (!region) return JP2_Invalid_Pointer;
    return JP2_Decode_Region(*handle, *region);
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

int32_t JP2_Decompress_Image(JP2_Decompress_Handle* handle) {
    // A value-initialised region takes the ordinary path, which also checks the handle and turns
    // bad_alloc into an error code.
    JP2_Region whole{};
    return JP2_Decompress_Region(handle, &whole);
}

// The lists handed out by JP2_Decompress_Get_Component_Mapping and
// JP2_Decompress_Get_Color_Specifications must not be used afterwards.
int32_t JP2_Decompress_End(JP2_Decompress_Handle* handle) {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    JP2_Destroy(handle);
    return JP2_Success;
}
