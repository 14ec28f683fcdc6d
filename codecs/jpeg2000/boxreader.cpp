/*
 * Reads the boxes in front of a JPEG 2000 codestream and finds where the codestream starts.
 * JP2_Read_File_Header first recognises a bare codestream, else checks the signature and file type
 * and then steps from box to box until it meets "jp2c". ReadBoxHeader supplies the bounds of each
 * box, on which all other readers rely. The header box is passed to ReadHeaderBox, which sends its
 * inner boxes to their readers, and these fill the caller's JP2_File_Info. An error ends the
 * reading at once and may leave that structure partly filled.
 */
#include "codecs/jpeg2000/boxes.h"
#include "codecs/jpeg2000/boxtypes.h"

#include "common/byteorder.h"

namespace {

// Positions are absolute offsets in the stream, so content and end can be passed straight to
// JP2_Fields.
struct Box {
    uint32_t type = 0;
    uint32_t content = 0; // where it starts
    uint32_t end = 0;     // equals the box's own start when it runs to the end of the file
    bool toEndOfFile = false;

    // Has no meaning when toEndOfFile is set: end then lies before content and the difference
    // wraps. Check that flag first.
    uint32_t Length() const { return end - content; }
};

int32_t ReadBoxHeader(JP2_Stream& stream, uint32_t position, Box& box) {
    uint32_t length = 0;
    if (int32_t result = stream.Read_U32(position, length)) return result;
    if (int32_t result = stream.Read_U32(position + 4, box.type)) return result;
    uint32_t headerLength = 8;
    // A length of 1 announces a 64-bit length behind the type, which makes the header 16 bytes
    // long. Positions here have 32 bits, so a high half other than 0 is refused.
    if (length == 1) {
        uint32_t high = 0;
        if (int32_t result = stream.Read_U32(position + 8, high)) return result;
        if (int32_t result = stream.Read_U32(position + 12, length)) return result;
        if (high != 0) return JP2_Not_Yet_Supported;
        headerLength = 16;
    }
    box.toEndOfFile = length == 0;
    box.content = position + headerLength;
    box.end = box.toEndOfFile ? position : position + length;
    // The second test catches a sum that wraps past 32 bits. It also gives the callers' loops
    // their progress, as an accepted end lies behind the start unless the box runs to the end of
    // the file or is "jp2c".
    const bool fits = length >= headerLength && box.end > position;
    // A codestream ends where it says itself, and nothing behind it is read.
    return fits || box.toEndOfFile || box.type == JP2_BOX_JP2C ? JP2_Success : JP2_Invalid_Stream;
}

int32_t ReadPalette(JP2_Stream& stream, const Box& box, JP2_Palette_Copy& palette) {
    JP2_Fields fields(stream, box.content, box.end);
    const auto entries = fields.Next(2), channels = fields.Next(1);
    if (!entries || !channels) return JP2_More_Bytes_Required;
    if (*entries == 0 || *channels == 0) return JP2_Invalid_Stream;

    palette.entryCount = *entries;
    uint64_t entrySize = 0;
    for (uint32_t c = 0; c < *channels; ++c) {
        const auto depth = fields.Next(1);
        if (!depth) return JP2_More_Bytes_Required;
        // Bit 7 is the sign flag and the rest is the depth less one, so 0x87 means signed with 8
        // bits.
        palette.signedFlags.push_back(static_cast<uint8_t>(*depth >> 7));
        palette.depths.push_back(static_cast<uint8_t>((*depth & 0x7F) + 1));
        if (palette.depths.back() > 32) return JP2_Not_Yet_Supported;
        // Values take whole bytes in the file: 12 bits need 2.
        entrySize += (palette.depths.back() + 7) / 8;
    }
    // Checked before the array is sized, so that an entry count beyond the box's content does not
    // lead to a large allocation.
    if (!fields.Holds(entrySize * *entries)) return JP2_More_Bytes_Required;
    palette.values.resize(std::size_t{*channels} * *entries);
    // The file stores entry after entry, while the array is ordered by channel. With 256 entries,
    // entry 5 of channel 2 goes to index 2 * 256 + 5 = 517.
    for (uint32_t entry = 0; entry < *entries; ++entry)
        for (uint32_t c = 0; c < *channels; ++c)
            palette.values[std::size_t{c} * *entries + entry] =
                fields.Next((palette.depths[c] + 7) / 8).value_or(0);
    return JP2_Success;
}

int32_t ReadComponentMapping(JP2_Stream& stream, const Box& box, JP2_Vector<JP2_Channel_Source>& mapping) {
    JP2_Fields fields(stream, box.content, box.end);
    // Records have 4 bytes and no count of their own; a remainder is ignored, so 14 bytes give 3
    // records.
    for (uint32_t left = box.Length() / 4; left > 0; --left) {
        const auto component = fields.Next(2), type = fields.Next(1), column = fields.Next(1);
        if (!component || !type || !column) return JP2_More_Bytes_Required;
        mapping.push_back({*component, *type != 0, *column});
    }
    return JP2_Success;
}

int32_t ReadChannelDefinitions(JP2_Stream& stream, const Box& box,
                               JP2_Vector<JP2_Channel_Definition>& definitions) {
    JP2_Fields fields(stream, box.content, box.end);
    const auto count = fields.Next(2);
    if (!count) return JP2_More_Bytes_Required;
    // Here the box states its count. If it promises more records than can be read, the whole file
    // header is refused.
    for (uint32_t i = 0; i < *count; ++i) {
        const auto channel = fields.Next(2), type = fields.Next(2), association = fields.Next(2);
        if (!channel || !type || !association) return JP2_More_Bytes_Required;
        definitions.push_back({*channel, {*type, *association}});
    }
    return JP2_Success;
}

uint32_t ColorOfEnumeration(uint32_t value) {
    switch (value) {
    case JP2_ENUMCS_CMYK:
        return JP2_COLOR_CMYK;
    case JP2_ENUMCS_LAB:
        return JP2_COLOR_LAB;
    case JP2_ENUMCS_SRGB:
        return JP2_COLOR_SRGB;
    case JP2_ENUMCS_GRAY:
        return JP2_COLOR_GRAY;
    case JP2_ENUMCS_SYCC:
        return JP2_COLOR_SYCC;
    default:
        // 0 stands for a colour space without a counterpart here; ReadColor replaces it.
        return 0;
    }
}

int32_t ReadColor(JP2_Stream& stream, const Box& box, JP2_File_Info& info) {
    JP2_Fields fields(stream, box.content, box.end);
    const auto method = fields.Next(1), precedence = fields.Next(1), approximation = fields.Next(1);
    if (!method || !precedence || !approximation) return JP2_More_Bytes_Required;

    // Precedence is a signed byte, so 0xFF counts as -1. The gray set here remains for methods
    // that are not handled below.
    JP2_Color_Specification color{JP2_COLOR_GRAY, static_cast<int8_t>(*precedence), *approximation};
    int32_t profileResult = JP2_Success;
    uint32_t profileChannels = 0;
    if (*method == 1) {
        const auto value = fields.Next(4);
        if (!value) return JP2_More_Bytes_Required;
        // Callers take this combination for a colour space that they can't show.
        if (ColorOfEnumeration(*value) == 0)
            color = {JP2_COLOR_GRAY, -128, 4};
        else
            color.colorSpace = ColorOfEnumeration(*value);
    } else if (*method == 2 || *method == 3) {
        color.colorSpace = JP2_COLOR_ICC;
        // The profile has no length field of its own and fills the rest of the box.
        const uint32_t length = fields.Left();
        if (!fields.Holds(length)) return JP2_More_Bytes_Required;
        std::array<uint8_t, 128> header{};
        // At most 128 bytes are read. The array starts as zeros, and a shorter profile is turned
        // down by the length check in JP2_ICC_Read_Header.
        stream.Read(fields.Position(), std::span(header).first(std::min<std::size_t>(length, header.size())));
        profileResult = JP2_ICC_Read_Header(header, length, profileChannels);
    }

    const auto preferred = [&](const JP2_Color_Specification& other) {
        // Being strict, this keeps the earlier one of two equal precedences.
        return color.precedence > other.precedence;
    };
    // Has to be evaluated before the new entry is added, which would otherwise be compared with
    // itself and never win. The first specification is always selected, as the list is still
    // empty.
    const bool selected = std::all_of(info.colors.begin(), info.colors.end(), preferred);
    info.colors.push_back(color);
    if (!selected) return JP2_Success;
    info.colorSpace = color.colorSpace;
    info.profileChannels = profileChannels;
    // A bad profile is an error only if its specification was selected; otherwise it is just
    // listed.
    return profileResult;
}

int32_t ReadResolution(JP2_Stream& stream, const Box& box, JP2_File_Info& info) {
    constexpr int32_t malformed = -999;
    // An inner box has 8 bytes of header and 10 of content; any other size is rejected.
    constexpr uint32_t size = 18;
    for (uint32_t position = box.content; position < box.end; position += size) {
        Box inner;
        if (int32_t result = ReadBoxHeader(stream, position, inner)) return result;
        if (inner.end != position + size || (inner.type != JP2_BOX_RESC && inner.type != JP2_BOX_RESD))
            return malformed;
        uint8_t bytes[10];
        if (stream.Read(inner.content, bytes) != sizeof(bytes)) return JP2_More_Bytes_Required;
        auto& resolution = inner.type == JP2_BOX_RESC ? info.capture : info.display;
        // The file has both fractions first and both exponents last: bytes 0 to 3 go with the
        // exponent in byte 8, bytes 4 to 7 with that in byte 9. Exponents are signed, so 0xFE is
        // -2. A repeated box replaces the earlier values.
        resolution = {common::LoadBigEndian<uint16_t>(bytes),
                      common::LoadBigEndian<uint16_t>(bytes + 2),
                      static_cast<int8_t>(bytes[8]),
                      common::LoadBigEndian<uint16_t>(bytes + 4),
                      common::LoadBigEndian<uint16_t>(bytes + 6),
                      static_cast<int8_t>(bytes[9])};
    }
    return JP2_Success;
}

// The image's size and depths are taken from the codestream, so "ihdr" and "bpcc" are passed over.
// Of palettes, mappings and definitions the first one counts, also when damage repeats the whole header box.
int32_t ReadHeaderBox(JP2_Stream& stream, const Box& header, JP2_File_Info& info) {
    for (uint32_t position = header.content; position < header.end;) {
        Box box;
        if (int32_t result = ReadBoxHeader(stream, position, box)) return result;
        // The end of such a box equals its start, so going on from there would read the same box
        // forever.
        if (box.toEndOfFile) break;
        int32_t result = JP2_Success;
        if (box.type == JP2_BOX_COLR)
            result = ReadColor(stream, box, info);
        else if (box.type == JP2_BOX_RES)
            result = ReadResolution(stream, box, info);
        else if (box.type == JP2_BOX_PCLR && info.palette.Empty())
            result = ReadPalette(stream, box, info.palette);
        else if (box.type == JP2_BOX_CMAP && info.mapping.empty())
            result = ReadComponentMapping(stream, box, info.mapping);
        else if (box.type == JP2_BOX_CDEF && info.definitions.empty())
            result = ReadChannelDefinitions(stream, box, info.definitions);
        if (result != JP2_Success) return result;
        // Types that no branch takes are skipped by this step as well.
        position = box.end;
    }
    return JP2_Success;
}

// Signature and "ftyp". Readers may take any file that names a brand they know among the compatible ones.
int32_t ReadSignature(JP2_Stream& stream, uint32_t& fileFormat, uint32_t& end) {
    // An 8-byte header and 4 bytes of content; "ftyp" must follow directly at offset 12.
    constexpr uint32_t signatureSize = 12;
    Box signature, type;
    uint32_t content = 0, brand = 0;
    if (ReadBoxHeader(stream, 0, signature) != JP2_Success || signature.type != JP2_BOX_SIGNATURE ||
        signature.end != signatureSize || stream.Read_U32(signature.content, content) != JP2_Success ||
        content != JP2_SIGNATURE_CONTENT)
        return JP2_Invalid_Header;
    // 12 bytes are the least that hold the brand, the version and one compatible brand. The flag
    // is tested before Length(), which depends on it.
    if (ReadBoxHeader(stream, signatureSize, type) != JP2_Success || type.type != JP2_BOX_FTYP ||
        type.toEndOfFile || type.Length() < 12 || stream.Read_U32(type.content, brand) != JP2_Success)
        return JP2_Invalid_Header;

    const auto formatOf = [](uint32_t name) -> uint32_t {
        return name == JP2_BRAND_JP2 ? JP2_FORMAT_JP2 : name == JP2_BRAND_JPX ? JP2_FORMAT_JPX : 0;
    };
    fileFormat = formatOf(brand);
    // The list of compatible brands starts behind brand and version, hence the 8. It is consulted
    // only if the main brand is unknown, and of several known ones the larger format constant
    // wins. The 64-bit position can't wrap near the end of the range.
    if (fileFormat == 0)
        for (uint64_t position = uint64_t{type.content} + 8; position + 4 <= type.end; position += 4) {
            if (stream.Read_U32(static_cast<uint32_t>(position), brand) != JP2_Success) break;
            fileFormat = std::max(fileFormat, formatOf(brand));
        }
    end = type.end;
    return fileFormat == 0 ? JP2_Incompatible_Format : JP2_Success;
}

uint32_t ChannelsOfProfile(uint32_t colorSpace) {
    for (uint32_t tag : {JP2_Tag("XYZ "), JP2_Tag("Lab "), JP2_Tag("Luv "), JP2_Tag("YCbr"), JP2_Tag("Yxy "),
                         JP2_Tag("RGB "), JP2_Tag("HSV "), JP2_Tag("HLS "), JP2_Tag("CMY ")})
        if (colorSpace == tag) return 3;
    if (colorSpace == JP2_Tag("GRAY")) return 1;
    if (colorSpace == JP2_Tag("CMYK")) return 4;
    // "2CLR" to "FCLR": the first character is a hexadecimal digit.
    if ((colorSpace & 0xFFFFFF) != (JP2_Tag("2CLR") & 0xFFFFFF)) return 0;
    // The first character is in the top byte: "ACLR" gives 10 channels, while "1CLR" gives 0 and
    // so counts as unknown.
    const uint32_t digit = colorSpace >> 24;
    if (digit >= '2' && digit <= '9') return digit - '0';
    return digit >= 'A' && digit <= 'F' ? digit - 'A' + 10 : 0;
}

} // namespace

int32_t JP2_Read_File_Header(JP2_Stream& stream, JP2_File_Info& info, uint32_t& codestream) {
    constexpr uint16_t startOfCodestream = 0xFF4F;
    uint16_t start = 0;
    codestream = 0;
    if (stream.Read_U16(0, start) != JP2_Success) return JP2_Invalid_Header;
    // For a bare codestream the offset stays 0 and info keeps its defaults.
    if (start == startOfCodestream) return JP2_Success;

    uint32_t position = 0;
    if (int32_t result = ReadSignature(stream, info.fileFormat, position)) return result;
    while (true) {
        Box box;
        if (int32_t result = ReadBoxHeader(stream, position, box)) return result;
        // Tested before toEndOfFile, because the codestream box may itself run to the end of the
        // file. Any other box that does so leaves no place for a codestream.
        if (box.type == JP2_BOX_JP2C) {
            codestream = box.content;
            return JP2_Success;
        }
        if (box.toEndOfFile) return JP2_Fatal;
        if (box.type == JP2_BOX_JP2H)
            if (int32_t result = ReadHeaderBox(stream, box, info)) return result;
        position = box.end;
    }
}

int32_t JP2_ICC_Read_Header(std::span<const uint8_t, 128> header, uint32_t length, uint32_t& channels) {
    const auto field = [&](std::size_t position) {
        return common::LoadBigEndian<uint32_t>(header.data() + position);
    };
    const uint32_t connectionSpace = field(20);
    // Set even if the header turns out to be invalid, so callers should look at the result first.
    channels = ChannelsOfProfile(field(16));
    // The size stated in the profile may be smaller than the space it was given, but not larger. A
    // colour space that ChannelsOfProfile doesn't know has 0 channels and fails here.
    const bool valid = length >= header.size() && field(0) <= length && field(36) == JP2_Tag("acsp") &&
                       (connectionSpace == JP2_Tag("XYZ ") || connectionSpace == JP2_Tag("Lab ")) &&
                       channels > 0;
    return valid ? JP2_Success : JP2_Invalid_ICC_Profile;
}
