// The compression half of jp2.h.
#include "codecs/jpeg2000/compressor.h"
#include "codecs/jpeg2000/encoder.h"

#include <bit>

namespace {

constexpr uint16_t maxComponents = 16384;
constexpr int32_t lastProperty = 76;
constexpr uint32_t maxDepth = 28;
// Layers and levels above these limits, but within what the format allows, are answered with
// JP2_Not_Yet_Supported and not as invalid values.
constexpr uint32_t maxLayers = 31;
constexpr uint32_t maxLevels = 16;

// What a call addresses: one tile or component, or all of them for -1.
struct Scope {
    // The indexes are checked by JP2_Compress_Set_Property before a Scope is built. The loops
    // below do not report an index past the end; they would run no action and return success.
    int32_t tile;
    int32_t component;

    // Starts at the addressed tile, or at 0 for -1, and leaves after one round if a single tile
    // was meant. With four tiles, -1 visits 0 to 3 and 2 visits only tile 2. The first nonzero
    // result ends the walk and is returned; tiles visited before it keep their changes.
    template <typename Action>
    int32_t For_Tiles(JP2_Compress_Handle& handle, Action action) const {
        const uint32_t count = handle.image.Tile_Count();
        for (uint32_t t = tile < 0 ? 0 : static_cast<uint32_t>(tile); t < count; ++t) {
            if (const int32_t result = action(t)) return result;
            if (tile >= 0) break;
        }
        return JP2_Success;
    }
    template <typename Action>
    int32_t For_Components(JP2_Compress_Handle& handle, Action action) const {
        const std::size_t count = handle.image.components.size();
        for (std::size_t c = component < 0 ? 0 : static_cast<std::size_t>(component); c < count; ++c) {
            if (const int32_t result = action(c)) return result;
            if (component >= 0) break;
        }
        return JP2_Success;
    }
    template <typename Action>
    int32_t For_Settings(JP2_Compress_Handle& handle, Action action) const {
        return For_Tiles(handle, [&](uint32_t t) {
            return For_Components(
                handle, [&](std::size_t c) { return action(handle.Settings(t, static_cast<uint32_t>(c))); });
        });
    }
};

// The range is checked before the cast, so a value too large for the target is refused and not cut
// off. Without `highest` nothing is checked, and the caller must have limited the value to what
// the target's type can hold.
template <typename T>
int32_t Assign(T& target, uint32_t value, uint32_t highest = UINT32_MAX) {
    if (value > highest) return JP2_Invalid_Property_Value;
    target = static_cast<T>(value);
    return JP2_Success;
}

// `side` selects width or height. The result of the loop can be ignored because Assign has no
// upper limit here and cannot fail. The reference grid is fitted to the new sizes first, and the
// tile grid is updated only if that succeeds.
int32_t SetComponentSize(JP2_Compress_Handle& handle, uint32_t JP2_Component_Size::*side, uint32_t value,
                         const Scope& scope) {
    if (value == 0) return JP2_Invalid_Property_Value;
    scope.For_Components(handle, [&](std::size_t c) { return Assign(handle.sizes[c].*side, value); });
    if (const int32_t result = handle.Fit_Grid()) return result;
    return handle.Update_Tile_Grid();
}

// `size` is the far edge of the image on the grid, not its extent, so it moves along with the
// offset. With an edge of 1000 and an offset of 100, a new offset of 300 moves the edge to 1200
// and the extent stays 900. An edge of 0 means there is no image size yet, and a sum beyond 32
// bits is refused.
int32_t SetImageOffset(JP2_Compress_Handle& handle, uint32_t& offset, uint32_t& size, uint32_t value) {
    if (size == 0 || value > UINT32_MAX - (size - offset)) return JP2_Cannot_Find_Suitable_Grid;
    // Must come before the offset is overwritten, as the extent is taken from the old one.
    size = size - offset + value;
    offset = value;
    if (const int32_t result = handle.Fit_Grid()) return result;
    return handle.Update_Tile_Grid();
}

// Serves tile sizes and tile offsets alike. `edge` refers into the handle's image, so
// Update_Tile_Grid already sees the new value; if it refuses the result, the old value is put
// back. The image size must be set first, or there is no grid to divide.
int32_t SetTileEdge(JP2_Compress_Handle& handle, uint32_t& edge, uint32_t gridSize, uint32_t value) {
    if (gridSize == 0) return JP2_Cannot_Find_Suitable_Grid;
    const uint32_t before = std::exchange(edge, value);
    const int32_t result = handle.Update_Tile_Grid();
    if (result != JP2_Success) edge = before;
    return result;
}

int32_t SetColorSpace(JP2_Compress_Handle& handle, uint32_t value, const Scope& scope) {
    switch (value) {
    case JP2_COLOR_GRAY:
    case JP2_COLOR_SRGB:
    case JP2_COLOR_SYCC:
    case JP2_COLOR_CMYK:
        break;
    // ICC, Lab and palette colors need data besides this number, so each is sent to the function
    // that takes it.
    case JP2_COLOR_ICC:
        return JP2_Use_SetICC_Function;
    case JP2_COLOR_LAB:
        return JP2_Use_SetLAB_Function;
    case JP2_COLOR_GRAY + JP2_COLOR_PALETTE:
    case JP2_COLOR_SRGB + JP2_COLOR_PALETTE:
    case JP2_COLOR_SYCC + JP2_COLOR_PALETTE:
    case JP2_COLOR_ICC + JP2_COLOR_PALETTE:
    case JP2_COLOR_CMYK + JP2_COLOR_PALETTE:
    case JP2_COLOR_LAB + JP2_COLOR_PALETTE:
        return JP2_Use_SetPalette;
    default:
        return JP2_Invalid_Property_Value;
    }
    // The color space belongs to the file, so it cannot be set for a single component.
    if (scope.component >= 0) return JP2_Single_Value_For_All_Components;
    handle.file.colorSpace = value;
    return JP2_Success;
}

bool IsImageProperty(int32_t id) {
    // This list and the switch in SetImageProperty must agree. An id added here without a case
    // there would end in its default branch and change the weighting mode.
    constexpr int32_t ids[] = {
        JP2_PROP_TILE_WIDTH,     JP2_PROP_TILE_HEIGHT,   JP2_PROP_FILE_FORMAT,      JP2_PROP_IMAGE_X_OFFSET,
        JP2_PROP_IMAGE_Y_OFFSET, JP2_PROP_TILE_X_OFFSET, JP2_PROP_TILE_Y_OFFSET,    JP2_PROP_BIG_ENDIAN,
        JP2_PROP_INPUT_CALLBACK, JP2_PROP_INPUT_CONTEXT, JP2_PROP_WRITE_CALLBACK,   JP2_PROP_WRITE_CONTEXT,
        JP2_PROP_TARGET_SIZE,    JP2_PROP_QUALITY,       JP2_PROP_VISUAL_WEIGHTING, JP2_PROP_WEIGHTING_MODE};
    return std::find(std::begin(ids), std::end(ids), id) != std::end(ids);
}

int32_t SetImageProperty(JP2_Compress_Handle& handle, int32_t id, uintptr_t pointer, const Scope& scope) {
    if (scope.component >= 0) return JP2_Single_Value_For_All_Components;
    JP2_Image& image = handle.image;
    // Callbacks and contexts need the full width of `pointer`; the other properties use its lower
    // 32 bits.
    const uint32_t value = static_cast<uint32_t>(pointer);
    switch (id) {
    case JP2_PROP_TILE_WIDTH:
        return SetTileEdge(handle, image.xtsiz, image.xsiz, value);
    case JP2_PROP_TILE_HEIGHT:
        return SetTileEdge(handle, image.ytsiz, image.ysiz, value);
    case JP2_PROP_TILE_X_OFFSET:
        return SetTileEdge(handle, image.xtosiz, image.xsiz, value);
    case JP2_PROP_TILE_Y_OFFSET:
        return SetTileEdge(handle, image.ytosiz, image.ysiz, value);
    case JP2_PROP_IMAGE_X_OFFSET:
        return SetImageOffset(handle, image.xosiz, image.xsiz, value);
    case JP2_PROP_IMAGE_Y_OFFSET:
        return SetImageOffset(handle, image.yosiz, image.ysiz, value);
    case JP2_PROP_FILE_FORMAT:
        return Assign(image.fileFormat, value, JP2_FORMAT_JPX);
    case JP2_PROP_BIG_ENDIAN:
        return Assign(handle.bigEndian, value, 1);
    case JP2_PROP_INPUT_CALLBACK:
        handle.input = reinterpret_cast<JP2_Input_Callback>(pointer);
        return JP2_Success;
    case JP2_PROP_INPUT_CONTEXT:
        handle.inputContext = reinterpret_cast<void*>(pointer);
        return JP2_Success;
    case JP2_PROP_WRITE_CALLBACK:
        handle.sink.Set_Callback(reinterpret_cast<JP2_Write_Callback>(pointer));
        return JP2_Success;
    case JP2_PROP_WRITE_CONTEXT:
        handle.sink.Set_Context(reinterpret_cast<void*>(pointer));
        return JP2_Success;
    // Target size and quality share one mode, so whichever is set last decides. A target size of 0
    // sets the mode to 0 and thereby also ends an earlier quality setting.
    case JP2_PROP_TARGET_SIZE:
        handle.rate.targetSize = value;
        handle.rate.mode = value != 0 ? 2 : 0;
        return JP2_Success;
    case JP2_PROP_QUALITY:
        if (value == 0 || value > 100) return JP2_Invalid_Property_Value;
        handle.rate.quality = value;
        handle.rate.mode = 1;
        return JP2_Success;
    case JP2_PROP_VISUAL_WEIGHTING:
        // Leaves 0 to 5, 8 and 9.
        if (value == 6 || value == 7 || value > 9) return JP2_Invalid_Property_Value;
        if (scope.tile >= 0) return JP2_Single_Value_For_All_Tiles;
        handle.rate.visualWeighting = value;
        return JP2_Success;
    default: // JP2_PROP_WEIGHTING_MODE
        if (value > 1) return JP2_Invalid_Property_Value;
        if (scope.tile >= 0) return JP2_Single_Value_For_All_Tiles;
        handle.rate.weightingMode = value;
        return JP2_Success;
    }
}

int32_t SetTileProperty(JP2_Compress_Handle& handle, int32_t id, uint32_t value, const Scope& scope) {
    if (id == JP2_PROP_LAYERS) {
        if (value == 0 || value > UINT16_MAX) return JP2_Invalid_Property_Value;
        // 1 to 31 layers are accepted, 32 to 65535 are valid but unsupported, and 0 or more than
        // 65535 is invalid. This also makes the unchecked Assign below fit its target.
        if (value > maxLayers) return JP2_Not_Yet_Supported;
    } else if (scope.component >= 0) {
        return JP2_Single_Value_For_All_Components;
    }
    return scope.For_Tiles(handle, [&](uint32_t t) {
        JP2_Tile_Settings& settings = handle.tileSettings[t];
        if (id == JP2_PROP_LAYERS) return Assign(settings.layers, value);
        if (id == JP2_PROP_SOP_EPH) return Assign(settings.sopEph, value, 3);
        return Assign(settings.progression, value, static_cast<uint32_t>(JP2_Progression::CPRL));
    });
}

// Takes a side in samples and stores its exponent. The side must be a power of two from 4 to 1024,
// and both exponents together may not exceed 12, which is 4096 samples in a block. The order of
// calls therefore matters: from 64 by 64, a width of 128 fails with 7 + 6 = 13, but passes once
// the height is 32, with 7 + 5 = 12.
int32_t SetBlockSide(JP2_Component_Settings& settings, uint8_t JP2_Component_Settings::*side,
                     uint32_t value) {
    constexpr uint32_t maxExponentSum = 12; // ISO/IEC 15444-1 Table A.18
    if (!std::has_single_bit(value) || value < 4 || value > 1024) return JP2_Invalid_Property_Value;
    const uint32_t exponent = static_cast<uint32_t>(std::countr_zero(value));
    // Taking the side being set out of the sum leaves the exponent of the opposite side, whichever
    // `side` points to.
    const uint32_t other = settings.xcb + settings.ycb - settings.*side;
    return exponent + other > maxExponentSum ? JP2_Invalid_Property_Value : Assign(settings.*side, exponent);
}

int32_t SetCodingProperty(JP2_Component_Settings& settings, int32_t id, uint32_t value) {
    switch (id) {
    case JP2_PROP_GUARD_BITS:
        return Assign(settings.guardBits, value, 7);
    case JP2_PROP_REVERSIBLE:
        if (value > 1) return JP2_Invalid_Property_Value;
        settings.reversible = value != 0;
        // Keeps filter and quantization a valid pair: reversible always goes with None,
        // irreversible never does. Going irreversible replaces None by Expounded but leaves a
        // Derived already chosen. SetQuantization relies on this pairing.
        if (settings.reversible)
            settings.quantization = JP2_Quantization::None;
        else if (settings.quantization == JP2_Quantization::None)
            settings.quantization = JP2_Quantization::Expounded;
        return JP2_Success;
    case JP2_PROP_LEVELS:
        // Separates levels that are valid but unsupported, from 17 up to JP2_MAX_LEVELS, from
        // invalid ones, which Assign refuses.
        if (value > maxLevels && value <= JP2_MAX_LEVELS) return JP2_Not_Yet_Supported;
        return Assign(settings.levels, value, maxLevels);
    case JP2_PROP_CODEBLOCK_WIDTH:
        return SetBlockSide(settings, &JP2_Component_Settings::xcb, value);
    case JP2_PROP_CODEBLOCK_HEIGHT:
        return SetBlockSide(settings, &JP2_Component_Settings::ycb, value);
    default: // JP2_PROP_CODEBLOCK_STYLE
        if (value & JP2_STYLE_BYPASS) return JP2_Invalid_Property_Value;
        return Assign(settings.style, value, 63);
    }
}

int32_t SetQuantization(JP2_Compress_Handle& handle, uint32_t value, const Scope& scope) {
    if (value > static_cast<uint32_t>(JP2_Quantization::Expounded)) return JP2_Invalid_Property_Value;
    const JP2_Quantization style = static_cast<JP2_Quantization>(value);
    // The first pass only checks that the style suits the filter of each addressed component, and
    // the second writes. Done in one pass, a mismatch in a later component would leave the earlier
    // ones changed.
    const int32_t result = scope.For_Settings(handle, [style](const JP2_Component_Settings& settings) {
        return settings.reversible == (style == JP2_Quantization::None)
                   ? JP2_Success
                   : JP2_Invalid_Quantization_Filter_Pair;
    });
    if (result != JP2_Success) return result;
    return scope.For_Settings(handle, [style](JP2_Component_Settings& settings) {
        settings.quantization = style;
        return JP2_Success;
    });
}

// Brings a resolution's numerator into 16 bits, exactly where that is possible.
void ReduceNumerator(uint32_t& numerator, uint16_t& denominator, int8_t& exponent) {
    // The value is numerator / denominator * 10^exponent. Each round divides the numerator by at
    // least 2, so the loop ends, and numerators that already fit are left alone.
    while (numerator > UINT16_MAX) {
        // A factor of ten moves into the exponent without loss: 100000 becomes 10000 with the
        // exponent raised by one.
        if (numerator % 10 == 0) {
            numerator /= 10;
            ++exponent;
            continue;
        }
        // Looks for a common divisor from 9 down, or takes 2 at once if both are even: 65538 / 254
        // becomes 32769 / 127. A result of 1 means there is none.
        uint32_t divisor = denominator > 1 && denominator % 2 == 0 && numerator % 2 == 0 ? 2 : 9;
        while (divisor > 1 && (numerator % divisor != 0 || denominator % divisor != 0)) --divisor;
        // With a denominator of 1 nothing is left to cancel, so the last digit is dropped: 70001
        // becomes 7000 with the exponent raised by one.
        if (divisor == 1 && denominator == 1) {
            numerator /= 10;
            ++exponent;
            continue;
        }
        // Without a common divisor both are halved and rounded down: 65537 / 254 becomes 32768 /
        // 127. The denominator is above 1 here, so it cannot reach 0.
        divisor = std::max(divisor, 2u);
        numerator /= divisor;
        denominator = static_cast<uint16_t>(denominator / divisor);
    }
}

} // namespace

int32_t JP2_Compress_Start(JP2_Compress_Handle** handle, JP2_Alloc_Callback alloc, void* allocContext,
                           JP2_Free_Callback free, void* freeContext, uint16_t components) try {
    if (!handle) return JP2_Invalid_Pointer;
    *handle = nullptr;
    if (components == 0 || components > maxComponents) return JP2_Invalid_Number_Of_Components;
    // The handle itself is allocated through the caller's callbacks too, not only what it holds
    // later.
    JP2_Memory memory(alloc, allocContext, free, freeContext);
    void* block = memory.allocate(sizeof(JP2_Compress_Handle));
    try {
        *handle = new (block) JP2_Compress_Handle(memory, components);
    } catch (...) {
        // If the constructor throws, the block has no owner yet and goes back to the memory it
        // came from. The caller's pointer is still null then, and the outer handler turns a failed
        // allocation into a result code.
        memory.deallocate(block, sizeof(JP2_Compress_Handle));
        throw;
    }
    return JP2_Success;
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

int32_t JP2_Compress_Set_Property(JP2_Compress_Handle* handle, int32_t id, uintptr_t value, int32_t tile,
                                  int16_t component) try {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    // Once encoding has begun or ended, properties are ignored but still answered with success,
    // before index, id or value are looked at.
    if (handle->compressed || handle->encoder) return JP2_Success;
    // The count is made signed for the comparison; as an unsigned number, -1 would be larger than
    // any count.
    if (component < -1 || component >= static_cast<int64_t>(handle->image.components.size()))
        return JP2_Invalid_Component_Index;
    if (tile < -1 || tile >= static_cast<int64_t>(handle->image.Tile_Count())) return JP2_Invalid_Tile_Index;
    if (id < 1 || id > lastProperty) return JP2_Invalid_Property_Key;

    const Scope scope{tile, component};
    const uint32_t number = static_cast<uint32_t>(value);
    switch (id) {
    case JP2_PROP_WIDTH:
        return SetComponentSize(*handle, &JP2_Component_Size::width, number, scope);
    case JP2_PROP_HEIGHT:
        return SetComponentSize(*handle, &JP2_Component_Size::height, number, scope);
    case JP2_PROP_COMPONENTS:
        // The number of components is fixed by JP2_Compress_Start; setting the same number again
        // is accepted.
        return number == handle->image.components.size() ? JP2_Success : JP2_Invalid_Property_Value;
    case JP2_PROP_BITS_PER_SAMPLE:
        if (number > maxDepth) return JP2_Bits_Per_Sample_Too_High;
        return scope.For_Components(
            *handle, [&](std::size_t c) { return Assign(handle->image.components[c].depth, number); });
    case JP2_PROP_SIGNED:
        return scope.For_Components(
            *handle, [&](std::size_t c) { return Assign(handle->image.components[c].isSigned, number, 1); });
    case JP2_PROP_TILE_COUNT:
    case JP2_PROP_GRID_WIDTH:
    case JP2_PROP_GRID_HEIGHT:
        return JP2_Read_Only_Property;
    case JP2_PROP_WIDE_SAMPLES:
        handle->image.wideSamples = number != 0;
        return JP2_Success;
    case JP2_PROP_COLOR_SPACE:
        return SetColorSpace(*handle, number, scope);
    case JP2_PROP_REDUCE:
    case JP2_PROP_ENLARGE:
    case JP2_PROP_READ_CACHE:
    case JP2_PROP_OUTPUT_CALLBACK:
    case JP2_PROP_OUTPUT_CONTEXT:
    case JP2_PROP_PROGRESS_CALLBACK:
    case JP2_PROP_PROGRESS_CONTEXT:
        return JP2_Decompression_Only_Property;
    case JP2_PROP_TLM:
        handle->tileLengths = number != 0;
        return JP2_Success;
    case JP2_PROP_SOP_EPH:
    case JP2_PROP_PROGRESSION:
    case JP2_PROP_LAYERS:
        return SetTileProperty(*handle, id, number, scope);
    case JP2_PROP_QUANTIZATION_STYLE:
        return SetQuantization(*handle, number, scope);
    case JP2_PROP_GUARD_BITS:
    case JP2_PROP_REVERSIBLE:
    case JP2_PROP_LEVELS:
    case JP2_PROP_CODEBLOCK_WIDTH:
    case JP2_PROP_CODEBLOCK_HEIGHT:
    case JP2_PROP_CODEBLOCK_STYLE:
        return scope.For_Settings(*handle, [&](JP2_Component_Settings& settings) {
            return SetCodingProperty(settings, id, number);
        });
    default:
        // Passes the full `value` and not `number`, since callbacks and contexts are among these
        // properties and would lose their upper half on 64-bit platforms.
        return IsImageProperty(id) ? SetImageProperty(*handle, id, value, scope) : JP2_Invalid_Property_Key;
    }
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

int32_t JP2_Compress_Set_Palette(JP2_Compress_Handle* handle, const JP2_Palette* palette) try {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (!palette) return JP2_Invalid_Pointer;
    try {
        handle->file.palette.Assign(*palette);
    } catch (const std::bad_alloc&) {
        // Assign may fail partway, so the palette is replaced by a new one on the handle's memory
        // and no half-copied one remains.
        handle->file.palette = JP2_Palette_Copy(&handle->memory);
        throw;
    }
    return JP2_Success;
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

// The file format must be set to JPX before this call. Null parameters select the default Lab
// encoding through a flag and leave stored values untouched. The color space is set here because
// SetColorSpace refuses Lab.
int32_t JP2_Compress_Set_Lab_Parameters(JP2_Compress_Handle* handle, const JP2_Lab_Parameters* parameters) {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    if (handle->image.fileFormat != JP2_FORMAT_JPX) return JP2_JPX_File_Format_Required;
    handle->file.defaultLab = parameters == nullptr;
    if (parameters) handle->file.lab = *parameters;
    handle->file.colorSpace = JP2_COLOR_LAB;
    return JP2_Success;
}

int32_t JP2_Compress_Set_Resolution(JP2_Compress_Handle* handle, uint32_t vertical, uint32_t horizontal,
                                    const JP2_Resolution_Values* values, uint32_t unit, uint32_t kind) {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    // Collected here first, so that the handle changes only after every check has passed.
    JP2_Resolution_Values stored{};
    // Ready-made values take precedence; `vertical`, `horizontal` and `unit` are then not looked
    // at.
    if (values) {
        stored = *values;
    } else {
        if (vertical == 0 || horizontal == 0) return JP2_Invalid_Resolution;
        if (unit > 2) return JP2_Invalid_Resolution_Unit;
        // An inch is 254 / 10^4 metres.
        constexpr uint16_t denominators[] = {254, 1, 1};
        // Indexed by unit: per inch, per centimetre, per metre. The result is per metre, so 300
        // per inch is stored as 300 / 254 * 10^4, about 11811.
        constexpr int8_t exponents[] = {4, 2, 0};
        stored.verticalDenominator = stored.horizontalDenominator = denominators[unit];
        stored.verticalExponent = stored.horizontalExponent = exponents[unit];
        ReduceNumerator(vertical, stored.verticalDenominator, stored.verticalExponent);
        ReduceNumerator(horizontal, stored.horizontalDenominator, stored.horizontalExponent);
        stored.verticalNumerator = static_cast<uint16_t>(vertical);
        stored.horizontalNumerator = static_cast<uint16_t>(horizontal);
    }
    // Checked for both ways of giving the values; 0 stores the capture resolution and 1 the
    // display resolution.
    if (kind > 1) return JP2_Invalid_Resolution_Type;
    (kind == 0 ? handle->file.capture : handle->file.display) = stored;
    return JP2_Success;
}

int32_t JP2_Compress_Rows(JP2_Compress_Handle* handle, uint32_t rows) try {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    // Allocation failures inside the encoder arrive as exceptions and are turned into a result
    // code here, so they do not reach the caller of the interface.
    return JP2_Encode_Rows(*handle, rows);
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

int32_t JP2_Compress_Image(JP2_Compress_Handle* handle) try {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    return JP2_Encode_Image(*handle);
} catch (const std::bad_alloc&) {
    return JP2_Failure_Malloc;
}

int32_t JP2_Compress_End(JP2_Compress_Handle* handle) {
    if (!JP2_Is_Valid(handle)) return JP2_Invalid_Handle;
    // The handle is gone after this, so the caller must not use its pointer again.
    JP2_Destroy(handle);
    return JP2_Success;
}
