// JPEG 2000 from the command line, through the public interface alone:
//
//     jp2tool encode IN.pnm OUT.jp2 [NAME=VALUE ...]    (.j2k or .j2c: a bare codestream, .jpx: a JPX file)
//     jp2tool decode IN OUT.pnm [NAME=VALUE ...]
//
// NAME is a property of jp2.h in lower case without its prefix (quality=75, tile_width=512). Beyond these,
// `palette=1` encodes a picture of few colours by index, `component=N` decodes one component of the
// codestream as it is, and `reduce=N` halves the size N times. Pictures with more than three channels or with
// opacity are PAM files; signed samples are raised by half their range. Exits with 0 for success and 1 for a
// failure.
#include "codecs/jpeg2000/jp2.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;
using Options = std::map<std::string, uint32_t>;

// The names accepted on the command line, for encoding and decoding alike. A name missing here is
// reported as unknown; whether a known one suits the direction is left to the library, whose
// answer goes through Check.
const std::map<std::string, int32_t> properties = {{"width", JP2_PROP_WIDTH},
                                                   {"height", JP2_PROP_HEIGHT},
                                                   {"components", JP2_PROP_COMPONENTS},
                                                   {"bits_per_sample", JP2_PROP_BITS_PER_SAMPLE},
                                                   {"signed", JP2_PROP_SIGNED},
                                                   {"tile_width", JP2_PROP_TILE_WIDTH},
                                                   {"tile_height", JP2_PROP_TILE_HEIGHT},
                                                   {"tile_count", JP2_PROP_TILE_COUNT},
                                                   {"file_format", JP2_PROP_FILE_FORMAT},
                                                   {"grid_width", JP2_PROP_GRID_WIDTH},
                                                   {"grid_height", JP2_PROP_GRID_HEIGHT},
                                                   {"image_x_offset", JP2_PROP_IMAGE_X_OFFSET},
                                                   {"image_y_offset", JP2_PROP_IMAGE_Y_OFFSET},
                                                   {"tile_x_offset", JP2_PROP_TILE_X_OFFSET},
                                                   {"tile_y_offset", JP2_PROP_TILE_Y_OFFSET},
                                                   {"wide_samples", JP2_PROP_WIDE_SAMPLES},
                                                   {"color_space", JP2_PROP_COLOR_SPACE},
                                                   {"big_endian", JP2_PROP_BIG_ENDIAN},
                                                   {"reduce", JP2_PROP_REDUCE},
                                                   {"enlarge", JP2_PROP_ENLARGE},
                                                   {"read_cache", JP2_PROP_READ_CACHE},
                                                   {"bitonal_as_gray", JP2_PROP_BITONAL_AS_GRAY},
                                                   {"sop_eph", JP2_PROP_SOP_EPH},
                                                   {"progression", JP2_PROP_PROGRESSION},
                                                   {"layers", JP2_PROP_LAYERS},
                                                   {"target_size", JP2_PROP_TARGET_SIZE},
                                                   {"quality", JP2_PROP_QUALITY},
                                                   {"visual_weighting", JP2_PROP_VISUAL_WEIGHTING},
                                                   {"weighting_mode", JP2_PROP_WEIGHTING_MODE},
                                                   {"tlm", JP2_PROP_TLM},
                                                   {"guard_bits", JP2_PROP_GUARD_BITS},
                                                   {"reversible", JP2_PROP_REVERSIBLE},
                                                   {"levels", JP2_PROP_LEVELS},
                                                   {"codeblock_width", JP2_PROP_CODEBLOCK_WIDTH},
                                                   {"codeblock_height", JP2_PROP_CODEBLOCK_HEIGHT},
                                                   {"codeblock_style", JP2_PROP_CODEBLOCK_STYLE},
                                                   {"quantization_style", JP2_PROP_QUANTIZATION_STYLE}};

// Turns a result code into an exception, which main prints before it returns 1. `what` names the
// step or property that failed.
void Check(int32_t result, const std::string& what) {
    if (result != JP2_Success) throw std::runtime_error(what + ": JPEG 2000 error " + std::to_string(result));
}

// Samples aren't packed in the callbacks: 12 bits take two bytes, and anything above 16 takes
// four.
uint32_t SampleBytes(uint32_t depth) {
    return depth <= 8 ? 1 : depth <= 16 ? 2 : 4;
}

// One channel; values are unsigned.
struct Plane {
    // The depth counts the bits in use, not those of the container. `isSigned` describes the
    // samples of the codestream; TakeSamples has already raised them when they land in `values`.
    uint32_t width = 0, height = 0, depth = 8;
    bool isSigned = false;
    std::vector<uint32_t> values;
};

// The planes are in channel order, and their sizes and depths may differ after decoding. With
// `hasAlpha` the picture is written as PAM.
struct Picture {
    std::vector<Plane> planes;
    bool hasAlpha = false;
};

Bytes ReadFile(const std::string& name) {
    // Opened at its end, so that the position gives the size before going back to the start.
    std::ifstream in(name, std::ios::binary | std::ios::ate);
    if (!in) throw std::runtime_error("can't read " + name);
    Bytes bytes(static_cast<std::size_t>(in.tellg()));
    in.seekg(0);
    in.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    return bytes;
}

void WriteFile(const std::string& name, const Bytes& bytes) {
    std::ofstream out(name, std::ios::binary);
    out.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    // Flushing here brings errors to light that would otherwise pass unnoticed in the destructor.
    // A file that couldn't be opened ends up here too.
    if (!out.flush()) throw std::runtime_error("can't write " + name);
}

// The bits needed for the largest value: 255 gives 8, 256 gives 9, and 0 still gives 1.
uint32_t DepthOf(uint32_t maximum) {
    uint32_t depth = 1;
    while (maximum >> depth != 0) ++depth;
    return depth;
}

// P4 to P7 with binary samples.
Picture ReadPicture(const std::string& name) {
    const Bytes bytes = ReadFile(name);
    std::size_t position = 0;
    // Returns the next word of the header and skips space and comments before it. With "P5\n#
    // note\n4 2\n255\n" the calls give P5, 4, 2 and 255. At the end of the data the word is empty.
    const auto word = [&] {
        std::string text;
        for (; position < bytes.size(); ++position) {
            const char c = static_cast<char>(bytes[position]);
            if (c == '#')
                while (position < bytes.size() && bytes[position] != '\n') ++position;
            else if (!std::isspace(static_cast<unsigned char>(c)))
                text += c;
            else if (!text.empty())
                break;
        }
        // Exactly one, because a byte behind it may be a sample that happens to look like a space.
        ++position; // the one space behind the last word
        return text;
    };
    const auto number = [&] { return static_cast<uint32_t>(std::stoul(word())); };

    const std::string kind = word();
    // P4 has no maximum in its header, so the 1 set here remains and gives a depth of one bit.
    uint32_t width = 0, height = 0, channels = kind == "P6" ? 3 : 1, maximum = 1;
    Picture picture;
    if (kind == "P7") {
        // The keys of a PAM header may come in any order. At the end of the data word() returns
        // nothing, which the last check turns into an error, or the loop wouldn't end.
        for (std::string key = word(); key != "ENDHDR"; key = word()) {
            if (key == "WIDTH") width = number();
            if (key == "HEIGHT") height = number();
            if (key == "DEPTH") channels = number();
            if (key == "MAXVAL") maximum = number();
            if (key == "TUPLTYPE") picture.hasAlpha = word().find("ALPHA") != std::string::npos;
            if (key.empty()) throw std::runtime_error("unfinished PAM header");
        }
    } else if (kind == "P4" || kind == "P5" || kind == "P6") {
        width = number();
        height = number();
        if (kind != "P4") maximum = number();
    } else {
        throw std::runtime_error("not a PNM picture");
    }

    // The planes share one size and depth, which MakePalette and Encode rely on.
    picture.planes.assign(channels, {width, height, DepthOf(maximum), false, {}});
    for (Plane& plane : picture.planes) plane.values.reserve(std::size_t{width} * height);
    // A file that ends early is filled up with zeros, except for P4, where at() throws.
    const auto next = [&] { return position < bytes.size() ? bytes[position++] : uint8_t{0}; };
    const bool packed = kind == "P4";
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            for (Plane& plane : picture.planes) {
                if (packed) {
                    // A new byte starts every eight columns and at the start of each row. A row of
                    // 10 samples therefore takes two bytes, and the six bits left over are
                    // skipped.
                    if (x % 8 == 0) ++position;
                    // P4 stores 1 for black, so the bits are turned round to make 1 the brightest
                    // value. The leftmost sample is the highest bit: 0x80 gives 0 for column 0 and
                    // 1 for the next seven.
                    plane.values.push_back(~bytes.at(position - 1) >> (7 - x % 8) & 1);
                } else {
                    // Above 255 a sample has two bytes, the high one first. It is read in a
                    // statement of its own, as the order of two calls within one expression isn't
                    // fixed.
                    const uint32_t high = maximum > 255 ? next() << 8 : 0;
                    plane.values.push_back(high | next());
                }
            }
    return picture;
}

// Channels of other sizes or depths are stretched to those of the first.
void WritePicture(const std::string& name, const Picture& picture) {
    const Plane& first = picture.planes.front();
    const std::size_t channels = picture.planes.size();
    // PNM and PAM go up to 16 bits, so deeper samples are scaled down to that.
    const uint32_t depth = std::min(16u, first.depth), maximum = (1u << depth) - 1;
    std::ostringstream header;
    // P5 and P6 hold one and three channels without opacity; everything else needs the longer
    // header of PAM.
    if ((channels == 1 || channels == 3) && !picture.hasAlpha)
        header << (channels == 1 ? "P5\n" : "P6\n") << first.width << ' ' << first.height << '\n'
               << maximum << '\n';
    else
        header << "P7\nWIDTH " << first.width << "\nHEIGHT " << first.height << "\nDEPTH " << channels
               << "\nMAXVAL " << maximum << "\nTUPLTYPE "
               << (picture.hasAlpha ? channels == 2 ? "GRAYSCALE_ALPHA" : "RGB_ALPHA" : "CMYK")
               << "\nENDHDR\n";
    const std::string text = header.str();
    Bytes bytes(text.begin(), text.end());
    const std::size_t sampleBytes = SampleBytes(depth), pixelBytes = channels * sampleBytes;
    // Resizing fills the samples with zeros, and a channel without values stays that way.
    bytes.resize(text.size() + std::size_t{first.width} * first.height * pixelBytes);
    for (uint64_t y = 0; y < first.height; ++y)
        for (std::size_t c = 0; c < channels; ++c) {
            const Plane& plane = picture.planes[c];
            if (plane.values.empty()) continue;
            // Picks the nearest row above: with 2 rows stretched to 4, rows 0 and 1 read row 0,
            // and rows 2 and 3 read row 1. The division must come before the multiplication by the
            // width, or the result wouldn't be the start of a row.
            const uint32_t* row = plane.values.data() + y * plane.height / first.height * plane.width;
            uint8_t* to = bytes.data() + text.size() + y * first.width * pixelBytes + c * sampleBytes;
            for (uint64_t x = 0; x < first.width; ++x, to += pixelBytes) {
                uint32_t value = row[plane.width == first.width ? x : x * plane.width / first.width];
                // Maps the full range of one depth onto the other: a 1 of one bit becomes 1 * 255
                // / 1 = 255 at 8 bits. The product is taken in 64 bits, as 32 could overflow.
                if (plane.depth != depth)
                    value =
                        static_cast<uint32_t>(uint64_t{value} * maximum / ((uint64_t{1} << plane.depth) - 1));
                // The high byte goes first, as the format asks. With one byte per sample,
                // sampleBytes - 1 is 0 and the line below writes the only byte.
                if (sampleBytes > 1) to[0] = static_cast<uint8_t>(value >> 8);
                to[sampleBytes - 1] = static_cast<uint8_t>(value);
            }
        }
    WriteFile(name, bytes);
}

// Read callback of the decoder. It may deliver fewer bytes than asked for; the first check also
// keeps the subtraction below from wrapping around.
uint32_t ReadBytes(uint8_t* buffer, uint32_t offset, uint32_t size, void* context) {
    const Bytes& bytes = *static_cast<const Bytes*>(context);
    if (offset >= bytes.size()) return 0;
    const uint32_t count = static_cast<uint32_t>(std::min<std::size_t>(size, bytes.size() - offset));
    std::memcpy(buffer, bytes.data() + offset, count);
    return count;
}

// Write callback of the encoder. The buffer grows as needed but isn't cut, so an earlier offset
// can be written again without losing what follows.
int32_t WriteBytes(const uint8_t* bytes, uint32_t offset, uint32_t size, void* context) {
    Bytes& out = *static_cast<Bytes*>(context);
    if (out.size() < std::size_t{offset} + size) out.resize(std::size_t{offset} + size);
    std::memcpy(out.data() + offset, bytes, size);
    return 0;
}

// Output callback of the decoder. Decode has given the planes their sizes and depths beforehand,
// and runs must lie within them.
int32_t TakeSamples(const void* samples, uint16_t channel, uint32_t row, uint32_t column, uint32_t count,
                    void* context) {
    Plane& plane = (*static_cast<std::vector<Plane>*>(context))[channel];
    uint32_t* out = plane.values.data() + std::size_t{row} * plane.width + column;
    // Adding half the range and masking moves signed samples up: at depth 8, -1 arrives as 255,
    // and 255 + 128 = 383, masked to 127. Unsigned samples just pass through the mask.
    const uint64_t raise = plane.isSigned ? uint64_t{1} << (plane.depth - 1) : 0;
    const uint32_t mask = static_cast<uint32_t>((uint64_t{1} << plane.depth) - 1);
    const auto copy = [&](const auto* from) {
        for (uint32_t i = 0; i < count; ++i) out[i] = static_cast<uint32_t>(from[i] + raise) & mask;
    };
    switch (SampleBytes(plane.depth)) {
    case 1:
        copy(static_cast<const uint8_t*>(samples));
        break;
    case 2:
        copy(static_cast<const uint16_t*>(samples));
        break;
    default:
        copy(static_cast<const uint32_t*>(samples));
        break;
    }
    return 0;
}

// Input callback of the encoder, the counterpart of TakeSamples. Pictures read by ReadPicture are
// unsigned, so nothing is shifted here.
int32_t GiveSamples(void* samples, uint16_t component, uint32_t row, uint32_t column, uint32_t count,
                    void* context) {
    const Plane& plane = (*static_cast<const std::vector<Plane>*>(context))[component];
    const uint32_t* from = plane.values.data() + std::size_t{row} * plane.width + column;
    const uint32_t size = SampleBytes(plane.depth);
    for (uint32_t i = 0; i < count; ++i) {
        if (size == 1)
            static_cast<uint8_t*>(samples)[i] = static_cast<uint8_t>(from[i]);
        else
            static_cast<uint16_t*>(samples)[i] = static_cast<uint16_t>(from[i]);
    }
    return 0;
}

// Replaces the picture's channels by one of indexes; returns the colours.
std::vector<std::vector<uint32_t>> MakePalette(Picture& picture) {
    std::map<std::vector<uint32_t>, uint32_t> colors;
    std::vector<std::vector<uint32_t>> columns(picture.planes.size());
    Plane index = picture.planes.front();
    // An index fits 8 bits because of the limit of 256 colours, whatever the depth of the colours
    // is.
    index.depth = 8;
    for (std::size_t i = 0; i < index.values.size(); ++i) {
        std::vector<uint32_t> color;
        for (const Plane& plane : picture.planes) color.push_back(plane.values[i]);
        // A new colour gets the number of colours found before it, so indexes follow the first
        // appearance: the colours A, B, A become 0, 1, 0. For a known colour the entry stays as it
        // was.
        const auto [entry, added] = colors.emplace(color, static_cast<uint32_t>(colors.size()));
        if (added)
            for (std::size_t c = 0; c < color.size(); ++c) columns[c].push_back(color[c]);
        // Changes the copy alone; the planes of the picture must keep their values until their
        // colours have been gathered.
        index.values[i] = entry->second;
    }
    if (colors.size() > 256) throw std::runtime_error("too many colours for a palette");
    picture.planes = {index};
    return columns;
}

// Expects the number of channels without opacity. Two channels count as gray, and more than four
// as CMYK.
uint32_t ColorSpaceOf(std::size_t colors) {
    return colors >= 4 ? JP2_COLOR_CMYK : colors == 3 ? JP2_COLOR_SRGB : JP2_COLOR_GRAY;
}

void Encode(const std::string& in, const std::string& out, Options options) {
    Picture picture = ReadPicture(in);
    // Without a dot find_last_of returns npos, and npos + 1 is 0, so the whole name is taken as
    // the ending and the file becomes a JP2.
    const std::string ending = out.substr(out.find_last_of('.') + 1);
    const bool bare = ending == "j2k" || ending == "j2c";
    const uint32_t depth = picture.planes.front().depth;
    // try_emplace leaves a value from the command line alone. `hasAlpha` counts as 1 in the
    // subtraction: RGB with opacity has 4 - 1 = 3 colours and isn't taken for CMYK. This has to
    // come before MakePalette, which leaves a single plane.
    options.try_emplace("color_space", ColorSpaceOf(picture.planes.size() - picture.hasAlpha));
    options.try_emplace("file_format", bare              ? JP2_FORMAT_CODESTREAM
                                       : ending == "jpx" ? JP2_FORMAT_JPX
                                                         : JP2_FORMAT_JP2);
    options.try_emplace("bits_per_sample", depth);

    std::vector<std::vector<uint32_t>> columns;
    if (options["palette"] != 0) {
        columns = MakePalette(picture);
        // The component now holds indexes. The depth of the colours themselves is still in `depth`
        // and goes into the palette below.
        options["bits_per_sample"] = 8;
    }
    // The lookup above creates the entry if it was missing, and the name isn't a property, so the
    // loop below would reject it.
    options.erase("palette");

    JP2_Compress_Handle* handle = nullptr;
    Check(JP2_Compress_Start(&handle, nullptr, nullptr, nullptr, nullptr,
                             static_cast<uint16_t>(picture.planes.size())),
          "start");
    const auto set = [&](int32_t id, uintptr_t value, const std::string& name) {
        Check(JP2_Compress_Set_Property(handle, id, value, -1, -1), name);
    };
    Bytes bytes;
    set(JP2_PROP_INPUT_CALLBACK, reinterpret_cast<uintptr_t>(GiveSamples), "input");
    set(JP2_PROP_INPUT_CONTEXT, reinterpret_cast<uintptr_t>(&picture.planes), "input");
    set(JP2_PROP_WRITE_CALLBACK, reinterpret_cast<uintptr_t>(WriteBytes), "write");
    set(JP2_PROP_WRITE_CONTEXT, reinterpret_cast<uintptr_t>(&bytes), "write");
    set(JP2_PROP_WIDTH, picture.planes.front().width, "width");
    set(JP2_PROP_HEIGHT, picture.planes.front().height, "height");
    // The wavelet path decides which quantisation styles and qualities are allowed.
    if (options.count("quality") && options["quality"] < 100) options.try_emplace("reversible", 0);
    // The best quality is no loss at all, which isn't a matter of step sizes.
    if (options.count("quality") && options["quality"] == 100 && !options.count("reversible"))
        options.erase("quality");
    // Set ahead of the others, since the map is sorted by name and would bring quality and
    // quantization_style first. The loop then sets it once more to the same value.
    if (options.count("reversible")) set(JP2_PROP_REVERSIBLE, options["reversible"], "reversible");
    for (const auto& [name, value] : options) {
        const auto property = properties.find(name);
        if (property == properties.end()) throw std::runtime_error("unknown property " + name);
        set(property->second, value, name);
    }
    if (!columns.empty()) {
        // The palette keeps the original depth of the channels, and its values are unsigned.
        const Bytes depths(columns.size(), static_cast<uint8_t>(depth)), signs(columns.size(), 0);
        std::vector<const uint32_t*> pointers;
        for (const auto& column : columns) pointers.push_back(column.data());
        const JP2_Palette palette{static_cast<uint32_t>(columns.front().size()),
                                  static_cast<uint32_t>(columns.size()), depths.data(), signs.data(),
                                  pointers.data()};
        Check(JP2_Compress_Set_Palette(handle, &palette), "palette");
    }
    const int32_t result = JP2_Compress_Image(handle);
    // The handle is ended before the result is checked, because Check may throw.
    JP2_Compress_End(handle);
    Check(result, "compress");
    WriteFile(out, bytes);
}

// The codestream without the file around it, whose components are then the channels.
Bytes BareCodestream(const Bytes& file) {
    // The start marker followed at once by the SIZ marker; four bytes are less likely than two to
    // turn up in the boxes before it. If they aren't found, the result is empty. Whatever follows
    // the codestream in the file is kept.
    constexpr uint8_t start[] = {0xFF, 0x4F, 0xFF, 0x51};
    return Bytes(std::search(file.begin(), file.end(), std::begin(start), std::end(start)), file.end());
}

// Index components are looked up in the palette.
void ApplyPalette(Picture& picture, const JP2_Palette& palette) {
    const Plane index = picture.planes.front();
    std::vector<Plane> colors;
    for (uint32_t c = 0; c < palette.channelCount; ++c) {
        // Copies the index plane for its size and its indexes, which are then replaced by the
        // colours of one palette column.
        Plane& plane = colors.emplace_back(index);
        plane.depth = palette.depths[c];
        for (uint32_t& value : plane.values)
            value = palette.columns[c][std::min(value, palette.entryCount - 1)];
    }
    // The colour channels take the place of the index at the front; further planes, such as
    // opacity, keep their order behind them.
    picture.planes.erase(picture.planes.begin());
    picture.planes.insert(picture.planes.begin(), colors.begin(), colors.end());
}

void Decode(const std::string& in, const std::string& out, Options options) {
    Bytes bytes = ReadFile(in);
    // Noted before the next line, where the lookup creates the entry. The entry is then erased, as
    // it isn't a property of the library.
    const bool oneComponent = options.count("component") != 0;
    const uint32_t component = options["component"];
    options.erase("component");
    if (oneComponent) bytes = BareCodestream(bytes);
    // The option counts halvings, while the property takes the divisor: 3 becomes 8. The limit of
    // 31 keeps the shift within 32 bits.
    if (options.count("reduce")) options["reduce"] = 1u << std::min(options["reduce"], 31u);

    JP2_Decompress_Handle* handle = nullptr;
    Check(JP2_Decompress_Start(&handle, nullptr, nullptr, nullptr, nullptr, ReadBytes, &bytes), "start");
    for (const auto& [name, value] : options) {
        const auto property = properties.find(name);
        if (property == properties.end()) throw std::runtime_error("unknown property " + name);
        Check(JP2_Decompress_Set_Property(handle, property->second, value), name);
    }

    // Asked after the options have been set, so that the sizes reflect them; the planes are
    // allocated from these answers.
    const auto get = [&](int32_t id, std::size_t c) {
        uintptr_t value = 0;
        Check(JP2_Decompress_Get_Property(handle, id, &value, 0, static_cast<int16_t>(c)), "property");
        return static_cast<uint32_t>(value);
    };
    Picture picture;
    picture.planes.resize(get(JP2_PROP_COMPONENTS, 0));
    // Without the option the number is 0, so this also rejects a file that reports no components.
    if (component >= picture.planes.size()) throw std::runtime_error("no such component");
    for (std::size_t c = 0; c < picture.planes.size(); ++c) {
        Plane& plane = picture.planes[c];
        plane = {get(JP2_PROP_WIDTH, c),
                 get(JP2_PROP_HEIGHT, c),
                 get(JP2_PROP_BITS_PER_SAMPLE, c),
                 get(JP2_PROP_SIGNED, c) != 0,
                 {}};
        // Bilevel samples then arrive as gray values, and a depth of 1 would make TakeSamples mask
        // 255 down to 1. The lookup may add an entry, which no longer matters as the options have
        // been passed on.
        if (plane.depth == 1 && options["bitonal_as_gray"] != 0) plane.depth = 8;
        plane.values.resize(std::size_t{plane.width} * plane.height);
    }
    const JP2_Channel_Role* roles = nullptr;
    uint32_t roleCount = 0;
    Check(JP2_Decompress_Get_Component_Mapping(handle, &roles, &roleCount), "channels");
    // The roles of the channels tell whether one of them is opacity, which decides the kind of
    // file that WritePicture chooses.
    picture.hasAlpha = std::any_of(roles, roles + roleCount,
                                   [](const auto& role) { return role.type == 1 || role.type == 2; });

    Check(JP2_Decompress_Set_Property(handle, JP2_PROP_OUTPUT_CALLBACK,
                                      reinterpret_cast<uintptr_t>(TakeSamples)),
          "output");
    // The address of the vector is handed over, so the planes mustn't be replaced or resized until
    // decompression is done.
    Check(JP2_Decompress_Set_Property(handle, JP2_PROP_OUTPUT_CONTEXT,
                                      reinterpret_cast<uintptr_t>(&picture.planes)),
          "output");
    Check(JP2_Decompress_Image(handle), "decompress");
    const JP2_Palette* palette = nullptr;
    Check(JP2_Decompress_Get_Palette(handle, &palette), "palette");
    // Replaces indexes by colours while the handle that supplied the palette still exists; the
    // picture holds copies afterwards.
    if (palette) ApplyPalette(picture, *palette);
    JP2_Decompress_End(handle);

    // Picked out at the end, after the complete codestream was decoded. The flag is cleared
    // because a single component is written as plain gray.
    if (oneComponent) picture = {{picture.planes[component]}, false};
    WritePicture(out, picture);
}

} // namespace

// The try block spans the whole function, so errors from options, files and the library end in one
// place, with one message and the exit code 1.
int main(int argc, char** argv) try {
    const std::string command = argc > 1 ? argv[1] : "";
    if (argc < 4 || (command != "encode" && command != "decode")) {
        std::fprintf(stderr, "usage: jp2tool encode|decode IN OUT [NAME=VALUE ...]\n");
        return 1;
    }
    Options options;
    for (int i = 4; i < argc; ++i) {
        const std::string option = argv[i];
        const std::size_t equals = option.find('=');
        if (equals == std::string::npos) throw std::runtime_error("not NAME=VALUE: " + option);
        // Splits at the first equals sign. A name given twice keeps its last value, and a value
        // that isn't a number makes stoul throw.
        options[option.substr(0, equals)] = static_cast<uint32_t>(std::stoul(option.substr(equals + 1)));
    }
    command == "encode" ? Encode(argv[2], argv[3], options) : Decode(argv[2], argv[3], options);
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "jp2tool: %s\n", error.what());
    return 1;
}
