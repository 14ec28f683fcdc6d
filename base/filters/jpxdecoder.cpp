/*
 * Decodes JPEG 2000 data into packed rows of interleaved samples. Open starts the codec, reads the
 * image's properties and fixes the row size and the block height; the constructor then describes
 * the image to the caller if asked to. DecodeRow copies rows out of a block of decoded ones and
 * has DecodeBlock fill the next block when the row isn't held. The codec pulls its input through
 * Callbacks::Read and pushes samples, component by component, through TakeSamples into that block.
 * YCC blocks are converted to RGB before a row is handed out.
 */
#include "base/filters/jpx.h"
#include "base/filters/ycbcr.h"
#include "base/memorywatch.h"
#include "base/trace.h"
#include "codecs/jpeg2000/jp2.h"
#include "platform/memory.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <new>
#include <span>

namespace BSE {
namespace {

constexpr std::uint32_t kUnspecified = 65535;

void TraceFinding(std::string_view text) {
    Trace(TraceSeverity::Error, "JPX Filter", text);
}

// Samples come in the machine's byte order.
std::uint32_t LoadSample(const void* samples, std::uint64_t index, std::uint32_t depth) {
    // The codec's sample width follows the depth of the component itself, not that of the image:
    // at 12 bits, index 3 is found in bytes 6 and 7.
    if (depth <= 8) return static_cast<const std::uint8_t*>(samples)[index];
    if (depth <= 16) return static_cast<const std::uint16_t*>(samples)[index];
    return static_cast<const std::uint32_t*>(samples)[index];
}

// The sample as it stands in an unsigned component of `bits`, which is what consumers of rows expect.
std::uint32_t ToUnsigned(std::uint32_t sample, std::uint32_t depth, bool isSigned, std::uint32_t bits) {
    // Flipping the sign bit moves the range up to start at 0: with 8 bits, -128 becomes 0 and -1
    // becomes 127.
    if (isSigned) sample ^= std::uint32_t{1} << (depth - 1);
    // Removes the copies of the sign above the depth. With 4 bits, -3 arrives as 0xFD, the flip
    // makes it 0xF5, and 5 remains. A shift by 32 would be undefined, hence the condition.
    if (depth < 32) sample &= (std::uint32_t{1} << depth) - 1;
    // Depths are matched by shifting: 0xABC of 12 bits becomes 0xAB in 8 bits.
    return depth > bits ? sample >> (depth - bits) : sample << (bits - depth);
}

JPXColorSpace FromCodec(std::uint32_t colorSpace) {
    switch (colorSpace) {
    case JP2_COLOR_GRAY:
    case JP2_COLOR_GRAY + JP2_COLOR_PALETTE:
        return JPXColorSpace::Gray;
    case JP2_COLOR_SRGB:
    case JP2_COLOR_SRGB + JP2_COLOR_PALETTE:
    // Reported as RGB because DecodeBlock converts the rows of such images when they have three
    // components or more.
    case JP2_COLOR_SYCC:
    case JP2_COLOR_SYCC + JP2_COLOR_PALETTE:
        return JPXColorSpace::RGB;
    case JP2_COLOR_ICC:
    case JP2_COLOR_ICC + JP2_COLOR_PALETTE:
        return JPXColorSpace::ICC;
    case JP2_COLOR_CMYK:
    case JP2_COLOR_CMYK + JP2_COLOR_PALETTE:
        return JPXColorSpace::CMYK;
    case JP2_COLOR_LAB:
    case JP2_COLOR_LAB + JP2_COLOR_PALETTE:
        return JPXColorSpace::Lab;
    default:
        // No failure: the rows can still be decoded, and just the description falls back to Gray.
        TraceFinding("JPEG2000 data: Unsupported color space.");
        return JPXColorSpace::Gray;
    }
}

} // namespace

// Only the low 15 bits of the result are taken, so a negative one can't disturb the upper half of
// the code: -1 gives 0x8A057FFF.
CJPXError::CJPXError(std::int32_t result)
    : CError(0x8A050000u | (static_cast<std::uint32_t>(result) & 0x7FFF)) {}

struct CJPXDecodeFilter::Callbacks {
    // The codec names an offset with each read, so each call seeks first. No exception may pass
    // through the codec; it sees 0 bytes instead.
    static std::uint32_t Read(std::uint8_t* buffer, std::uint32_t offset, std::uint32_t size,
                              void* context) noexcept try {
        CBufferedInputStream& input = *static_cast<CJPXDecodeFilter*>(context)->m_input;
        return input.SetPos(offset) ? static_cast<std::uint32_t>(input.ReadAll(buffer, size)) : 0;
    } catch (...) {
        return 0;
    }

    static std::int32_t TakeSamples(const void* samples, std::uint16_t channel, std::uint32_t row,
                                    std::uint32_t column, std::uint32_t count, void* context) {
        static_cast<CJPXDecodeFilter*>(context)->TakeSamples(samples, channel, row, column, count);
        return JP2_Success;
    }
};

CJPXDecodeFilter::CJPXDecodeFilter(CByteStreamPtr source, IErrorContext* context)
    : CRowDecodeFilter(std::move(source), context) {}

CJPXDecodeFilter::CJPXDecodeFilter(CByteStreamPtr source, CJPXParameters* parameters, IErrorContext* context)
    : CJPXDecodeFilter(std::move(source), context) {
    // When Open fails, the caller's parameters keep the values they came with.
    if (m_input && Open() && parameters) Describe(*parameters);
}

CJPXDecodeFilter::~CJPXDecodeFilter() {
    if (m_codec) JP2_Decompress_End(m_codec);
}

// Without a component this asks for the first one, which stands for the image. A property that the
// codec refuses reads as 0, so callers must be able to cope with 0.
std::uint32_t CJPXDecodeFilter::GetProperty(std::int32_t key, std::size_t component) const {
    std::uintptr_t value = 0;
    const std::int32_t result =
        JP2_Decompress_Get_Property(m_codec, key, &value, 0, static_cast<std::int16_t>(component));
    return result == JP2_Success ? static_cast<std::uint32_t>(value) : 0;
}

bool CJPXDecodeFilter::Open() {
    std::int32_t result = JP2_Failure_Read; // the codec counts in 32 bits
    const CMemoryWatch memory;
    if (m_inner->GetLength() <= UINT32_MAX)
        result = JP2_Decompress_Start(&m_codec, nullptr, nullptr, nullptr, nullptr, Callbacks::Read, this);
    if (result != JP2_Success) {
        // Lack of memory is to surface as an exception, so this comes before the codec's result is
        // reported as an error of the data.
        memory.Check();
        ReportError(m_context, std::make_unique<CJPXError>(result));
        return false;
    }
    JP2_Decompress_Set_Property(m_codec, JP2_PROP_OUTPUT_CONTEXT, reinterpret_cast<std::uintptr_t>(this));
    JP2_Decompress_Set_Property(m_codec, JP2_PROP_OUTPUT_CALLBACK,
                                reinterpret_cast<std::uintptr_t>(&Callbacks::TakeSamples));
    // Width and height must be known before FindComponents, since FindAxis compares the components
    // with them.
    m_width = GetProperty(JP2_PROP_WIDTH);
    m_height = GetProperty(JP2_PROP_HEIGHT);
    m_bits = GetProperty(JP2_PROP_BITS_PER_SAMPLE);
    if (!FindComponents()) {
        ReportError(m_context, std::make_unique<CJPXError>(JP2_Invalid_Component_Dimensions));
        return false;
    }
    // Also keeps the division below from dividing by zero: the block height is at most the image
    // height, and at least 1 once that is positive.
    if (m_height == 0) return false;
    const std::uint64_t rowSize =
        ComputeRowSize(m_width, static_cast<std::int64_t>(m_components.size()), m_bits);
    // The limit depends on the length of the data, so a short stream can't claim a huge image.
    // Dividing the limit avoids the overflow that multiplying row size by block height could
    // bring.
    if (rowSize > ComputeMemoryLimit(m_inner->GetLength()) / static_cast<std::uint64_t>(m_blockHeight)) {
        ReportError(m_context, std::make_unique<CJPXError>(JP2_Failure_Malloc));
        return false;
    }
    m_rowSize = rowSize;
    return m_rowSize > 0;
}

// False when one is larger than the first, whose size is taken for the image's.
bool CJPXDecodeFilter::FindComponents() {
    bool areEqual = true;
    m_components.resize(GetProperty(JP2_PROP_COMPONENTS));
    for (std::size_t i = 0; i < m_components.size(); ++i) {
        const Axis x = FindAxis(i, false), y = FindAxis(i, true);
        m_components[i] = {GetProperty(JP2_PROP_BITS_PER_SAMPLE, i), GetProperty(JP2_PROP_SIGNED, i) != 0, x,
                           y};
        if (x.count > x.size || y.count > y.size) return false;
        areEqual = areEqual && x.count == x.size && y.count == y.size;
    }
    // Rows of smaller components reach across blocks, which then can't be decoded one by one.
    m_blockHeight = areEqual ? GetProperty(JP2_PROP_TILE_HEIGHT) : m_height;
    // Takes the whole image when the tile height is unknown or exceeds it. With 1000 rows and
    // tiles of 256 the blocks get 256, 256, 256 and 232 rows.
    if (m_blockHeight == 0 || m_blockHeight > m_height) m_blockHeight = m_height;
    const std::uint32_t colorSpace = GetProperty(JP2_PROP_COLOR_SPACE);
    // The conversion reads three samples for each pixel. Indexes into a palette have another
    // colour space value and so aren't converted.
    m_isYCC = colorSpace == JP2_COLOR_SYCC && m_components.size() >= 3;
    return true;
}

CJPXDecodeFilter::Axis CJPXDecodeFilter::FindAxis(std::size_t component, bool isVertical) const {
    const std::int32_t sampling = isVertical ? JP2_PROP_Y_SAMPLING : JP2_PROP_X_SAMPLING;
    const std::uint64_t offset = GetProperty(isVertical ? JP2_PROP_IMAGE_Y_OFFSET : JP2_PROP_IMAGE_X_OFFSET);
    // A sampling of 0, which is also what GetProperty returns on failure, would lead to a division
    // by zero below.
    const std::uint64_t step = std::max(GetProperty(sampling, component), 1u);
    const std::uint64_t imageStep = std::max(GetProperty(sampling), 1u);
    // Samples lie at multiples of the step, so the first is the offset divided by the step,
    // rounded up: with offset 5 and step 2 it is number 3, at position 6.
    return {step,
            imageStep,
            (offset + step - 1) / step,
            (offset + imageStep - 1) / imageStep,
            std::max(GetProperty(isVertical ? JP2_PROP_HEIGHT : JP2_PROP_WIDTH, component), 1u),
            isVertical ? static_cast<std::uint64_t>(m_height) : m_width};
}

// Pixels in front of the first sample and behind the last one take these.
std::uint64_t CJPXDecodeFilter::Axis::GetPixel(std::uint64_t sample) const {
    // Not limited to the image, unlike the results below; TakeSamples limits them itself.
    if (step == imageStep) return sample;
    if (sample == 0) return 0;
    if (sample >= count) return size;
    // The sample's position on the grid, in pixels, rounded up. With offset 1, step 2 and image
    // step 1 both start at 1; sample 1 lies at position 4, which is pixel 3, so sample 0 covers
    // pixels 0 to 2.
    const std::uint64_t pixel = ((start + sample) * step + imageStep - 1) / imageStep;
    // Raising the pixel to imageStart first keeps the unsigned subtraction from wrapping.
    return std::min(std::max(pixel, imageStart) - imageStart, size);
}

bool CJPXDecodeFilter::Rewind() {
    // The decoded block stays. If it holds row 0, as it does when one block is the whole image, a
    // second pass starts without decoding again.
    m_nextRow = 0;
    return CRowDecodeFilter::Rewind();
}

bool CJPXDecodeFilter::DecodeRow(unsigned char* to) {
    if (m_nextRow == m_height) {
        m_atEnd = true;
        return false;
    }
    // The range is empty while m_blockRows is 0, that is before the first block and after a failed
    // one.
    const bool isHeld = m_nextRow >= m_blockStart && m_nextRow < m_blockStart + m_blockRows;
    if (!isHeld && !DecodeBlock()) return false;
    std::memcpy(to, m_block.get() + static_cast<std::uint64_t>(m_nextRow - m_blockStart) * m_rowSize,
                m_rowSize);
    ++m_nextRow;
    return true;
}

// A block can be a whole image that the data merely claim to hold. From calloc it takes memory only where
// samples arrive. The codec makes a picture of whatever is there; with holes in it, it isn't the image.
bool CJPXDecodeFilter::DecodeBlock() {
    const std::int64_t rows = std::min(m_blockHeight, m_height - m_nextRow);
    // Until the new block is complete none of its rows may count as held, whichever way this
    // method is left.
    m_blockRows = 0;
    // Frees the old block before the new one is allocated, so that the two never need memory
    // together.
    m_block.reset();
    m_block.reset(static_cast<unsigned char*>(std::calloc(static_cast<std::size_t>(rows), m_rowSize)));
    if (!m_block) throw std::bad_alloc();
    platform::PrepareToFill(m_block.get(), static_cast<std::size_t>(rows) * m_rowSize);
    // Must be set before the codec runs, because TakeSamples computes from it how many rows the
    // block has.
    m_blockStart = m_nextRow;
    JP2_Region region{0, m_width, static_cast<std::uint32_t>(m_nextRow),
                      static_cast<std::uint32_t>(m_nextRow + rows)};
    const CMemoryWatch memory;
    std::int32_t result = JP2_Decompress_Region(m_codec, &region);
    if (result == JP2_Success && GetProperty(JP2_PROP_LACKS_DATA) != 0) result = JP2_More_Bytes_Required;
    if (result != JP2_Success) {
        // Comes before the check of the memory, which may throw: the filter then is marked as
        // failed all the same.
        SetFailed();
        memory.Check();
        ReportError(m_context, std::make_unique<CJPXError>(result));
        return false;
    }
    // Three components of 8 bits are converted in place and all at once; other depths and
    // additional channels go row by row through ConvertYCC.
    if (m_isYCC && m_components.size() == 3 && m_bits == 8) {
        const auto space = MakeObject<CColorSpaceYCC>();
        space->ToRGB(m_block.get(), m_block.get(), static_cast<std::uint64_t>(rows) * m_width);
    } else if (m_isYCC) {
        for (std::int64_t row = 0; row < rows; ++row)
            ConvertYCC(m_block.get() + static_cast<std::uint64_t>(row) * m_rowSize);
    }
    m_blockRows = rows;
    return true;
}

// Of any depth, with whatever channels follow the colours.
void CJPXDecodeFilter::ConvertYCC(unsigned char* row) const {
    const std::size_t step = m_components.size();
    std::vector<std::uint32_t> samples(step * m_width);
    // Unpacks the whole row, channels after the colours included, since the row is cleared and
    // packed anew at the end.
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = ReadSample(row, i, m_bits);
    const double largest = static_cast<double>((std::uint64_t{1} << m_bits) - 1);
    // The value at which a colour difference is zero: 128 with 8 bits, where the largest value is
    // 255.
    const double middle = static_cast<double>(std::uint64_t{1} << (m_bits - 1));
    const auto limit = [&](double value) {
        // Adding a half makes the cast round to the nearest. The clamp is needed because many YCC
        // triples lie outside of RGB.
        return static_cast<std::uint32_t>(std::clamp(value + 0.5, 0.0, largest));
    };
    for (std::size_t i = 0; i < samples.size(); i += step) {
        // With 8 bits, 100, 128 and 228 give a blue difference of 0 and a red one of 100, and so
        // the RGB values 240, 29 and 100.
        const double y = samples[i], blue = samples[i + 1] - middle, red = samples[i + 2] - middle;
        samples[i] = limit(y + 1.402 * red);
        samples[i + 1] = limit(y - 0.344136 * blue - 0.714136 * red);
        samples[i + 2] = limit(y + 1.772 * blue);
    }
    std::memset(row, 0, m_rowSize);
    for (std::size_t i = 0; i < samples.size(); ++i) WriteSample(row, i, m_bits, samples[i]);
}

void CJPXDecodeFilter::TakeSamples(const void* samples, std::uint32_t component, std::uint64_t row,
                                   std::uint64_t column, std::uint64_t count) {
    // The codec calls this during DecodeBlock with a run of samples from one row of one component.
    // Rows count from the start of the block.
    const auto& [depth, isSigned, horizontal, vertical] = m_components[component];
    const std::uint64_t step = m_components.size();
    const std::uint64_t lastRow =
        static_cast<std::uint64_t>(std::min(m_blockHeight, m_height - m_blockStart));
    // A row of a smaller component is written to several rows of the image: at half the height,
    // row 1 fills rows 2 and 3. The limit keeps the last one inside the block.
    const std::uint64_t end = std::min(vertical.GetPixel(row + 1), lastRow);
    for (std::uint64_t y = vertical.GetPixel(row); y < end; ++y) {
        unsigned char* to = m_block.get() + y * m_rowSize;
        // Bytes that need neither conversion nor repetition along the row are just spread out, one
        // every `step` bytes.
        if (depth == 8 && m_bits == 8 && !isSigned && horizontal.count == horizontal.size) {
            const auto* from = static_cast<const std::uint8_t*>(samples);
            to += column * step + component;
            for (std::uint64_t i = 0; i < count; ++i) to[i * step] = from[i];
            continue;
        }
        std::uint64_t x = horizontal.GetPixel(column);
        for (std::uint64_t i = 0; i < count; ++i) {
            const std::uint32_t sample = ToUnsigned(LoadSample(samples, i, depth), depth, isSigned, m_bits);
            // Each sample fills the pixels up to where the next one starts, so x carries on from
            // sample to sample without gaps. Components of another depth are brought to m_bits,
            // that of the first.
            const std::uint64_t stop = std::min<std::uint64_t>(horizontal.GetPixel(column + i + 1), m_width);
            for (; x < stop; ++x) WriteSample(to, x * step + component, m_bits, sample);
        }
    }
}

void CJPXDecodeFilter::Describe(CJPXParameters& parameters) const {
    parameters.Width = m_width;
    parameters.Height = static_cast<std::uint32_t>(m_height);
    parameters.BitsPerComponent = m_bits;
    parameters.Components = static_cast<std::uint32_t>(m_components.size());
    parameters.ColorSpace = FromCodec(GetProperty(JP2_PROP_COLOR_SPACE));
    std::uint32_t vertical = 0, horizontal = 0;
    JP2_Decompress_Get_Resolution(m_codec, &vertical, &horizontal, nullptr, 0, 0);
    parameters.XResolution = horizontal;
    parameters.YResolution = vertical;
    TakePalette(parameters);
    if (parameters.Checks & (kJPXBestColorSpecification | kJPXColorMethod | kJPXNoCIEJab))
        CheckColors(parameters);
    // Runs even when no check was asked for, since it also finds the opacity and counts the colour
    // channels.
    CheckChannels(parameters);
}

void CJPXDecodeFilter::TakePalette(CJPXParameters& parameters) const {
    // Cleared first, so that an image without a palette doesn't inherit one from reused
    // parameters.
    parameters.Palette.clear();
    parameters.PaletteEntries = parameters.PaletteChannels = 0;
    const JP2_Palette* palette = nullptr;
    if (JP2_Decompress_Get_Palette(m_codec, &palette) != JP2_Success || !palette) return;
    parameters.PaletteEntries = palette->entryCount;
    parameters.PaletteChannels = palette->channelCount;
    for (std::uint32_t entry = 0; entry < palette->entryCount; ++entry) {
        for (std::uint32_t channel = 0; channel < palette->channelCount; ++channel) {
            const std::uint32_t depth = palette->depths[channel];
            // The same depth goes in twice, so that the value is made unsigned but not shifted.
            const std::uint64_t value = ToUnsigned(palette->columns[channel][entry], depth,
                                                   palette->signedFlags[channel] != 0, depth);
            const std::uint64_t largest = (std::uint64_t{1} << depth) - 1;
            // Scales to the full range of a byte, rounding down: of 5 bits, 31 becomes 255 and 16
            // becomes 131. The codec has a column for each channel, while our palette runs entry
            // by entry.
            parameters.Palette.push_back(static_cast<unsigned char>(value * 255 / largest));
        }
    }
}

void CJPXDecodeFilter::CheckColors(CJPXParameters& parameters) const {
    std::uint32_t count = 0;
    const JP2_Color_Specification* list = nullptr;
    // With fewer than two specifications there is nothing to choose from, and the requested checks
    // stay as they are.
    if (JP2_Decompress_Get_Color_Specifications(m_codec, &count, &list) != JP2_Success || count < 2) return;
    const std::span specifications(list, count);
    const auto best = std::ranges::count(specifications, 1u, &JP2_Color_Specification::approximation);
    if (best != 1) parameters.Checks &= ~std::uint32_t{kJPXBestColorSpecification};
    for (const JP2_Color_Specification& one : specifications)
        if (one.colorSpace == JP2_COLOR_GRAY && one.precedence == -128 && one.approximation == 4)
            parameters.Checks |= kJPXDamaged;
}

void CJPXDecodeFilter::CheckChannels(CJPXParameters& parameters) const {
    std::uint32_t& checks = parameters.Checks;
    const auto fail = [&checks](JPXCheck check) {
        if (check == kJPXEqualDepths) TraceFinding("JPEG2000 feature not supported.");
        // Clearing a bit that wasn't asked for changes nothing, so callers needn't look at the
        // request.
        checks &= ~std::uint32_t{check};
    };
    const JP2_Channel_Role* roles = nullptr;
    std::uint32_t roleCount = 0;
    // Fewer roles than components would make the subtraction below wrap and the lookups run past
    // the end.
    if (JP2_Decompress_Get_Component_Mapping(m_codec, &roles, &roleCount) != JP2_Success ||
        roleCount < m_components.size()) {
        checks |= kJPXDamaged;
        return;
    }
    const JP2_Palette* palette = nullptr;
    if (JP2_Decompress_Get_Palette(m_codec, &palette) != JP2_Success) checks |= kJPXDamaged;
    // The roles of all channels that a palette makes of its index stand first.
    const std::size_t indexRoles = roleCount - m_components.size();
    std::uint32_t colors = 0, colorDepth = 0;
    for (std::size_t i = 0; i < m_components.size(); ++i) {
        const std::uint32_t depth = m_components[i].depth;
        if (depth < 1 || depth > 38) {
            fail(kJPXValidDepths);
            checks |= kJPXDamaged;
        }
        // An index with a palette of three channels, plus opacity, makes two components but four
        // roles: indexRoles is 2, and component 1 finds its role at 3.
        const auto [type, association] = roles[i == 0 ? 0 : i + indexRoles];
        if (type == 1 || type == 2) {
            TraceFinding("JPEG2000 opacity channels not supported.");
            // A second opacity channel fails the check, and so does one tied to a particular
            // colour; association 0 means the whole image.
            if (parameters.HasOpacity || association != 0) fail(kJPXOpacity);
            parameters.HasOpacity = true;
            parameters.IsOpacityPremultiplied = type == 2;
            continue;
        }
        if (type == kUnspecified)
            checks |= kJPXUnspecifiedChannel;
        else if (type != 0)
            checks |= kJPXDamaged;
        if (type != 0 && type != kUnspecified) continue;
        ++colors;
        if (palette) {
            if (colors > 1) checks |= kJPXDamaged;
            // With a palette the depths of its channels are compared, since the depth of the index
            // says nothing about the colours.
            const std::span depths(palette->depths, palette->channelCount);
            if (std::ranges::adjacent_find(depths, std::not_equal_to()) != depths.end())
                fail(kJPXEqualDepths);
        } else if (colors == 1) {
            colorDepth = depth;
        } else if (depth != colorDepth) {
            fail(kJPXEqualDepths);
        }
    }
    parameters.ColorChannels = colors;
}

} // namespace BSE
