/*
 * Builds the boxes in front of the codestream in a byte vector and gives them to the sink in a
 * single Append. A box is opened with Begin, filled with Put and closed with End, which stores the
 * size once it is known; a box inside another has to be closed before the outer one. The signature
 * and file type come first, then the reader requirements of a JPX file, the header box with its
 * children, and last the opening of the codestream box. The palette copy, which keeps its own
 * arrays and lends out pointers to them, is implemented here too.
 */
#include "codecs/jpeg2000/boxes.h"
#include "codecs/jpeg2000/boxtypes.h"

#include "common/byteorder.h"

namespace {

// Holds nothing but a reference to the caller's vector. A box is remembered by its index and not
// by a pointer, because the vector may move its bytes while it grows.
class BoxWriter {
public:
    explicit BoxWriter(JP2_Vector<uint8_t>& out) : m_out(out) {}

    template <std::unsigned_integral T>
    void Put(T value) {
        JP2_Put(m_out, value);
    }
    // The low bytes of the value, most significant first.
    void Put_Bytes(uint32_t value, uint32_t count) {
        while (count-- > 0) Put(static_cast<uint8_t>(value >> 8 * count));
    }
    // Returns the box's start, to be given to End.
    std::size_t Begin(uint32_t type) {
        const std::size_t start = m_out.size();
        // Keeps the place of the size, which End overwrites.
        Put(uint32_t{0});
        Put(type);
        return start;
    }
    void End(std::size_t start) {
        // The size includes the eight bytes of size and type, so the signature box with its four
        // bytes of content gets 12.
        common::StoreBigEndian(m_out.data() + start, static_cast<uint32_t>(m_out.size() - start));
    }

private:
    JP2_Vector<uint8_t>& m_out;
};

uint8_t DepthByte(uint32_t depth, bool isSigned) {
    // The depth is stored less one with the sign in the top bit: 8 unsigned bits give 7, 12 signed
    // bits give 0x8B. The depth must be at least 1, since 0 would wrap to 255, which the image
    // header uses for differing depths.
    return static_cast<uint8_t>((depth - 1) | (isSigned ? 0x80 : 0));
}

bool DepthsDiffer(const JP2_Image& image) {
    // The image must have at least one component, as front() of an empty vector is undefined.
    const JP2_Component& first = image.components.front();
    return std::any_of(image.components.begin(), image.components.end(), [&](const JP2_Component& c) {
        return c.depth != first.depth || c.isSigned != first.isSigned;
    });
}

bool HasBaselineColor(uint32_t colorSpace) {
    return colorSpace == JP2_COLOR_GRAY || colorSpace == JP2_COLOR_SRGB || colorSpace == JP2_COLOR_SYCC;
}

void WriteFileType(BoxWriter& out, const JP2_Image& image, const JP2_File_Settings& settings) {
    const bool jpx = image.fileFormat == JP2_FORMAT_JPX;
    const std::size_t box = out.Begin(JP2_BOX_FTYP);
    out.Put(jpx ? JP2_BRAND_JPX : JP2_BRAND_JP2);
    out.Put(uint32_t{0});
    if (jpx) out.Put(JP2_BRAND_JPX);
    // A JPX file also names JP2 as compatible if its colour space is one that plain JP2 has, so
    // that simpler readers may open it too.
    if (!jpx || HasBaselineColor(settings.colorSpace)) out.Put(JP2_BRAND_JP2);
    out.End(box);
}

// Standard feature numbers of ISO/IEC 15444-2 Table M.14.
uint16_t ColorFeature(const JP2_File_Settings& settings) {
    switch (settings.colorSpace) {
    case JP2_COLOR_SRGB:
        return 45;
    case JP2_COLOR_SYCC:
        return 49;
    case JP2_COLOR_CMYK:
        return 55;
    case JP2_COLOR_LAB:
        return settings.defaultLab ? 56 : 57;
    default:
        return 46;
    }
}

void WriteReaderRequirements(BoxWriter& out, const JP2_File_Settings& settings) {
    constexpr uint16_t paletteFeature = 42;
    std::array<uint16_t, 2> features{paletteFeature, ColorFeature(settings)};
    // The palette feature stands first so that leaving out one element drops it when there is no
    // palette.
    const std::span<const uint16_t> used = std::span(features).subspan(settings.palette.Empty() ? 1 : 0);

    const std::size_t box = out.Begin(JP2_BOX_RREQ);
    // Sets one bit for each feature from the top: one feature gives 0x7F80, cut to 0x80, and two
    // give 0x3FC0, cut to 0xC0. These are the same bits that the loop below hands out one by one.
    const uint8_t all = static_cast<uint8_t>(0xFF00 >> used.size());
    out.Put(uint8_t{1}); // bytes per mask
    out.Put(all);        // needed to understand everything
    out.Put(all);        // needed to show the picture
    out.Put(static_cast<uint16_t>(used.size()));
    for (std::size_t i = 0; i < used.size(); ++i) {
        out.Put(used[i]);
        out.Put(static_cast<uint8_t>(0x80 >> i));
    }
    out.Put(uint16_t{0}); // vendor features
    out.End(box);
}

void WriteImageHeader(BoxWriter& out, const JP2_Image& image) {
    const JP2_Component& first = image.components.front();
    const std::size_t box = out.Begin(JP2_BOX_IHDR);
    // The box wants the height before the width. Both are measured from the image's offset, not
    // from the origin of the grid.
    out.Put(image.ysiz - image.yosiz);
    out.Put(image.xsiz - image.xosiz);
    out.Put(static_cast<uint16_t>(image.components.size()));
    out.Put(DepthsDiffer(image) ? uint8_t{255} : DepthByte(first.depth, first.isSigned));
    out.Put(uint8_t{7}); // the compression type: JPEG 2000
    out.Put(uint8_t{0}); // colour space known
    out.Put(uint8_t{0}); // no intellectual property box
    out.End(box);
}

void WritePalette(BoxWriter& out, const JP2_Image& image, const JP2_Palette_Copy& palette) {
    const std::size_t channels = palette.depths.size();
    const std::size_t pclr = out.Begin(JP2_BOX_PCLR);
    out.Put(static_cast<uint16_t>(palette.entryCount));
    out.Put(static_cast<uint8_t>(channels));
    for (std::size_t c = 0; c < channels; ++c)
        out.Put(DepthByte(palette.depths[c], palette.signedFlags[c] != 0));
    // The values are stored column after column, but the box takes them entry by entry. With 256
    // entries, entry 5 of column 2 is read from 2 * 256 + 5 = 517. Each value takes whole bytes by
    // the depth of its column: 8 bits take one, 10 bits take two.
    for (std::size_t entry = 0; entry < palette.entryCount; ++entry)
        for (std::size_t c = 0; c < channels; ++c)
            out.Put_Bytes(palette.values[c * palette.entryCount + entry], (palette.depths[c] + 7) / 8);
    out.End(pclr);

    const std::size_t cmap = out.Begin(JP2_BOX_CMAP);
    const auto record = [&out](std::size_t component, uint8_t throughPalette, std::size_t column) {
        out.Put(static_cast<uint16_t>(component));
        out.Put(throughPalette);
        out.Put(static_cast<uint8_t>(column));
    };
    // Component 0 is the palette index and gives one channel for each column; the other components
    // follow as direct channels. The roles in the channel definitions count channels in this
    // order.
    for (std::size_t c = 0; c < channels; ++c) record(0, 1, c);
    for (std::size_t c = 1; c < image.components.size(); ++c) record(c, 0, 0);
    out.End(cmap);
}

void WriteChannelDefinitions(BoxWriter& out, const JP2_Vector<JP2_Channel_Role>& channels) {
    const std::size_t box = out.Begin(JP2_BOX_CDEF);
    out.Put(static_cast<uint16_t>(channels.size()));
    for (std::size_t i = 0; i < channels.size(); ++i) {
        out.Put(static_cast<uint16_t>(i));
        out.Put(static_cast<uint16_t>(channels[i].type));
        out.Put(static_cast<uint16_t>(channels[i].association));
    }
    out.End(box);
}

void WriteDepths(BoxWriter& out, const JP2_Image& image) {
    const std::size_t box = out.Begin(JP2_BOX_BPCC);
    for (const JP2_Component& c : image.components) out.Put(DepthByte(c.depth, c.isSigned));
    out.End(box);
}

uint32_t EnumeratedColor(uint32_t colorSpace) {
    switch (colorSpace) {
    case JP2_COLOR_SRGB:
        return JP2_ENUMCS_SRGB;
    case JP2_COLOR_SYCC:
        return JP2_ENUMCS_SYCC;
    case JP2_COLOR_CMYK:
        return JP2_ENUMCS_CMYK;
    case JP2_COLOR_LAB:
        return JP2_ENUMCS_LAB;
    // Grey is the fallback here as in ColorFeature; the two have to agree, or the reader
    // requirements would name another colour space than this box.
    default:
        return JP2_ENUMCS_GRAY;
    }
}

void WriteColor(BoxWriter& out, const JP2_Image& image, const JP2_File_Settings& settings) {
    const std::size_t box = out.Begin(JP2_BOX_COLR);
    out.Put(uint8_t{1});                                               // enumerated
    out.Put(uint8_t{0});                                               // precedence
    out.Put(static_cast<uint8_t>(image.fileFormat == JP2_FORMAT_JPX)); // exact, in JPX terms
    out.Put(EnumeratedColor(settings.colorSpace));
    // The ranges and offsets are written only when they differ from the defaults; otherwise the
    // box ends after the colour space number.
    if (settings.colorSpace == JP2_COLOR_LAB && !settings.defaultLab) {
        const JP2_Lab_Parameters& lab = settings.lab;
        for (uint32_t value : {lab.rl, lab.ol, lab.ra, lab.oa, lab.rb, lab.ob, lab.il}) out.Put(value);
    }
    out.End(box);
}

bool IsSet(const JP2_Resolution_Values& values) {
    // Both numerators being 0 stands for a resolution that wasn't given.
    return values.verticalNumerator != 0 || values.horizontalNumerator != 0;
}

void WriteResolutionValues(BoxWriter& out, uint32_t type, const JP2_Resolution_Values& values) {
    if (!IsSet(values)) return;
    const std::size_t box = out.Begin(type);
    out.Put(values.verticalNumerator);
    out.Put(values.verticalDenominator);
    out.Put(values.horizontalNumerator);
    out.Put(values.horizontalDenominator);
    // A negative exponent is stored as a two's complement byte, so -2 becomes 0xFE.
    out.Put(static_cast<uint8_t>(values.verticalExponent));
    out.Put(static_cast<uint8_t>(values.horizontalExponent));
    out.End(box);
}

} // namespace

void JP2_Palette_Copy::Assign(const JP2_Palette& palette) {
    entryCount = palette.entryCount;
    depths.assign(palette.depths, palette.depths + palette.channelCount);
    signedFlags.assign(palette.signedFlags, palette.signedFlags + palette.channelCount);
    // Without this, a second Assign would append its columns behind the old ones, and the index c
    // * entryCount would find the old values.
    values.clear();
    for (uint32_t c = 0; c < palette.channelCount; ++c)
        values.insert(values.end(), palette.columns[c], palette.columns[c] + entryCount);
}

const JP2_Palette* JP2_Palette_Copy::Get() {
    if (Empty()) return nullptr;
    // The pointers are made anew on each call because the arrays may have moved or changed since
    // the last one. The result points into this object, so it must not be used after the object is
    // changed or destroyed.
    columns.clear();
    for (std::size_t c = 0; c < depths.size(); ++c) columns.push_back(values.data() + c * entryCount);
    m_palette = {entryCount, static_cast<uint32_t>(depths.size()), depths.data(), signedFlags.data(),
                 columns.data()};
    return &m_palette;
}

int32_t JP2_Write_File_Header(JP2_Write_Sink& sink, const JP2_Image& image,
                              const JP2_File_Settings& settings) {
    // A bare codestream has no boxes, so nothing reaches the sink and that counts as success.
    if (image.fileFormat == JP2_FORMAT_CODESTREAM) return JP2_Success;
    JP2_Vector<uint8_t> bytes(image.components.get_allocator().resource());
    BoxWriter out(bytes);

    const std::size_t signature = out.Begin(JP2_BOX_SIGNATURE);
    out.Put(JP2_SIGNATURE_CONTENT);
    out.End(signature);
    WriteFileType(out, image, settings);
    if (image.fileFormat == JP2_FORMAT_JPX) WriteReaderRequirements(out, settings);

    const std::size_t header = out.Begin(JP2_BOX_JP2H);
    WriteImageHeader(out, image);
    if (!settings.palette.Empty()) WritePalette(out, image, settings.palette);
    if (!settings.channels.empty()) WriteChannelDefinitions(out, settings.channels);
    // This must be the same test as in WriteImageHeader, where 255 instead of a depth tells the
    // reader to look for this box.
    if (DepthsDiffer(image)) WriteDepths(out, image);
    WriteColor(out, image, settings);
    // Each of the two inner boxes leaves itself out when unset, so this check keeps an empty outer
    // box from being written.
    if (IsSet(settings.capture) || IsSet(settings.display)) {
        const std::size_t resolution = out.Begin(JP2_BOX_RES);
        WriteResolutionValues(out, JP2_BOX_RESC, settings.capture);
        WriteResolutionValues(out, JP2_BOX_RESD, settings.display);
        out.End(resolution);
    }
    out.End(header);

    // Written by hand and not with Begin and End, because the size has to stay 0. The codestream
    // must be the next thing that goes to the sink.
    out.Put(uint32_t{0}); // the codestream runs to the end of the file
    out.Put(JP2_BOX_JP2C);
    return sink.Append(bytes);
}
