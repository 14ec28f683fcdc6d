// Compresses PBM pictures to JBIG2 and back, through the public header alone.
//
//     jb2tool encode IN.pbm OUT [NAME=VALUE ...]
//         x_resolution, y_resolution (dots per metre), bitmap_coder, generic_template, text_template,
//         symbol_matching, matching_quality, encoding_mode, width, height: the properties of a compression
//         format: 10 = JBIG2 file (default), 20 = PDF, 100 = the stream that PDF embeds
//     jb2tool decode IN.jbig2 OUT.pbm [NAME=VALUE ...]
//         page (from 0), left, right, top, bottom (all 0: the whole page)
//     jb2tool export IN.jbig2 OUT [NAME=VALUE ...]
//         format: as above
//
// Exits with 0 for a whole picture, 2 for a page that can't be decoded whole, 1 for any other failure.
#include <cctype>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "codecs/jbig2/jb2.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Options = std::map<std::string, std::uint32_t>;

// Names that `encode` accepts as properties. Encode looks its remaining options up here with at(),
// so an unknown name throws and main turns that into exit code 1. "format" has no entry because it
// is not a property of the compression.
const std::map<std::string, std::uint32_t> kProperties = {
    {"width", JB2_PROP_WIDTH},
    {"height", JB2_PROP_HEIGHT},
    {"x_resolution", JB2_PROP_X_RESOLUTION},
    {"y_resolution", JB2_PROP_Y_RESOLUTION},
    {"bitmap_coder", JB2_PROP_BITMAP_CODER},
    {"generic_template", JB2_PROP_GENERIC_TEMPLATE},
    {"text_template", JB2_PROP_TEXT_TEMPLATE},
    {"symbol_matching", JB2_PROP_SYMBOL_MATCHING},
    {"matching_quality", JB2_PROP_MATCHING_QUALITY},
    {"encoding_mode", JB2_PROP_ENCODING_MODE},
};

void* Alloc(std::uint32_t size, void*) {
    return std::malloc(size);
}

std::int32_t Free(void* block, void*) {
    std::free(block);
    return 0;
}

// Goes to stderr, severity first and padded to two columns; empty texts are dropped.
void Print(const char* text, std::int32_t severity, void*) {
    if (*text != 0) std::fprintf(stderr, "%2d %s\n", severity, text);
}

// Serves a read at an arbitrary offset from the vector behind `context`. A read that crosses the
// end is cut short: with 10 bytes held, offset 8 and count 4 copy 2 bytes and return 2. From the
// end onwards the answer is 0.
std::uint32_t ReadBytes(void* buffer, std::uint32_t offset, std::uint32_t count, void* context) {
    const Bytes& data = *static_cast<const Bytes*>(context);
    if (offset >= data.size()) return 0;
    // Subtracting keeps this clear of overflow, which offset + count could run into. The check
    // above ensures that offset lies below the size, so the difference is at least 1.
    if (count > data.size() - offset) count = static_cast<std::uint32_t>(data.size() - offset);
    std::memcpy(buffer, data.data() + offset, count);
    return count;
}

// Accepts just the write that continues where the last one ended. Anything that would leave a gap
// or go back gets 0 and leaves the data as they were.
std::uint32_t AppendBytes(const void* buffer, std::uint32_t offset, std::uint32_t count, void* context) {
    Bytes& data = *static_cast<Bytes*>(context);
    if (offset != data.size()) return 0;
    const auto* bytes = static_cast<const std::uint8_t*>(buffer);
    data.insert(data.end(), bytes, bytes + count);
    return count;
}

// Rows arrive packed eight pixels to a byte, as the body of a binary PBM has them, so they can
// simply be strung together. A row of 37 pixels takes (37 + 7) / 8 = 5 bytes.
std::int32_t AppendLine(const std::uint8_t* line, std::uint32_t, std::uint32_t width, std::uint32_t,
                        void* context) {
    Bytes& data = *static_cast<Bytes*>(context);
    data.insert(data.end(), line, line + (width + 7) / 8);
    return 0;
}

Bytes LoadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) throw std::runtime_error("can't read " + path);
    // The empty braces make the end-of-stream iterator, so an empty file gives an empty vector.
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

void SaveFile(const std::string& path, const std::string& header, const Bytes& data) {
    std::ofstream file(path, std::ios::binary);
    file << header;
    file.write(reinterpret_cast<const char*>(data.data()), static_cast<std::streamsize>(data.size()));
    // Closing flushes what is still buffered, so the test below also catches a write that fails
    // this late.
    file.close();
    if (!file) throw std::runtime_error("can't write " + path);
}

// Turns a result code into an exception that main reports, with `step` saying which call or
// property it came from.
void Check(std::int32_t result, const char* step) {
    if (result != JB2_SUCCESS)
        throw std::runtime_error(std::string(step) + " failed with " + std::to_string(result));
}

struct Picture {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    Bytes rows;
};

// Reads the header with a cursor that starts behind the two magic bytes, then copies the raster.
// Bytes after the raster are ignored.
Picture ParsePbm(const Bytes& data) {
    std::size_t at = 2;
    // Skips whitespace and comments, then reads decimal digits and leaves the cursor on the first
    // byte after them. Without digits the result is 0, which the size check below rejects.
    const auto number = [&] {
        while (at < data.size() && (std::isspace(data[at]) || data[at] == '#')) {
            // The cursor is already past the '#'. The inner loop stops at the newline, which the
            // outer one then skips as whitespace.
            if (data[at++] != '#') continue;
            while (at < data.size() && data[at] != '\n') ++at;
        }
        std::uint32_t value = 0;
        while (at < data.size() && std::isdigit(data[at])) value = value * 10 + (data[at++] - '0');
        return value;
    };
    if (data.size() < 2 || data[0] != 'P' || data[1] != '4')
        throw std::runtime_error("not a binary PBM picture");
    Picture picture;
    picture.width = number();
    picture.height = number();
    // A single whitespace byte parts the height from the raster. Skipping more would swallow
    // pixels whose bytes happen to look like whitespace, such as 0x20.
    ++at;
    // Computed in 64 bits, where the largest width and height still fit. A picture of 37 by 8
    // needs 5 * 8 = 40 bytes.
    const std::uint64_t size = (std::uint64_t{picture.width} + 7) / 8 * picture.height;
    // The cursor is compared first because data.size() - at would wrap if it had run past the end.
    // A width or height of 0 ends here too.
    if (size == 0 || at > data.size() || data.size() - at < size)
        throw std::runtime_error("broken PBM picture");
    picture.rows.assign(data.begin() + static_cast<std::ptrdiff_t>(at),
                        data.begin() + static_cast<std::ptrdiff_t>(at + size));
    return picture;
}

// Removes the option it returns, so what stays in the map is what nobody has asked for yet. The
// callers work on copies of main's options.
std::uint32_t Take(Options& options, const char* name, std::uint32_t standard) {
    const auto found = options.find(name);
    if (found == options.end()) return standard;
    const std::uint32_t value = found->second;
    options.erase(found);
    return value;
}

void Encode(const std::string& in, const std::string& out, Options options) {
    const Picture picture = ParsePbm(LoadFile(in));
    // Has to be taken before the loop below, which treats whatever is left as a property.
    const std::uint32_t format = Take(options, "format", cJB2_Export_Format_File);
    // try_emplace leaves an existing entry alone, so a size from the command line wins over the
    // picture's.
    options.try_emplace("width", picture.width);
    options.try_emplace("height", picture.height);

    JB2_Compress_Handle* compression = nullptr;
    Check(JB2_Compress_Start(&compression, Alloc, nullptr, Free, nullptr, Print, nullptr),
          "JB2_Compress_Start");
    // The map hands the properties over sorted by name, not in the order of the command line.
    for (const auto& [name, value] : options) {
        Check(JB2_Compress_Set_Property(compression, kProperties.at(name), value), name.c_str());
    }
    const std::size_t stride = (picture.width + 7) / 8;
    for (std::uint32_t row = 0; row < picture.height; ++row) {
        Check(JB2_Compress_Line(compression, picture.rows.data() + row * stride), "JB2_Compress_Line");
    }
    JB2_Document_Handle* document = nullptr;
    // Ending the compression is what yields the document that gets exported.
    Check(JB2_Compress_End(&compression, &document), "JB2_Compress_End");
    Bytes data;
    Check(JB2_Document_Export_Document(document, AppendBytes, &data, format), "JB2_Document_Export_Document");
    // The output file is written after this check, so a failure up to here leaves it untouched.
    Check(JB2_Document_End(&document), "JB2_Document_End");
    SaveFile(out, "", data);
}

// Lets unique_ptr close a document. JB2_Document_End wants the address of a handle, for which the
// parameter, a local copy, serves.
struct EndDocument {
    void operator()(JB2_Document_Handle* document) const { JB2_Document_End(&document); }
};
using Document = std::unique_ptr<JB2_Document_Handle, EndDocument>;

// The address of `data` becomes the context of ReadBytes, so the vector must stay in place as long
// as the document is open. Callers declare it before the document, which is therefore destroyed
// first.
Document Open(Bytes& data) {
    JB2_Document_Handle* document = nullptr;
    Check(JB2_Document_Start(&document, Alloc, nullptr, Free, nullptr, ReadBytes, &data, Print, nullptr),
          "JB2_Document_Start");
    return Document(document);
}

// Returns the exit code: 0 once the picture is written, 2 if the page can't be decoded whole.
// Other failures leave as exceptions.
int Decode(const std::string& in, const std::string& out, Options options) {
    Bytes data = LoadFile(in);
    const Document document = Open(data);
    Check(JB2_Document_Set_Page(document.get(), Take(options, "page", 0)), "JB2_Document_Set_Page");
    std::uint32_t whole = 0, width = 0, height = 0;
    Check(JB2_Document_Get_Property(document.get(), JB2_PROP_DECODABLE, &whole), "decodable");
    Check(JB2_Document_Get_Property(document.get(), JB2_PROP_WIDTH, &width), "width");
    Check(JB2_Document_Get_Property(document.get(), JB2_PROP_HEIGHT, &height), "height");
    // Comes before SaveFile, so no picture is written for such a page.
    if (whole == 0) return 2;

    const JB2_Region region = {Take(options, "left", 0), Take(options, "right", 0), Take(options, "top", 0),
                               Take(options, "bottom", 0)};
    // A right edge other than 0 marks a region, whose size must replace the page's in the PBM
    // header: left 8 and right 24 give a width of 16.
    if (region.right != 0) {
        width = region.right - region.left;
        height = region.bottom - region.top;
    }
    Bytes rows;
    Check(JB2_Document_Decompress_Page(document.get(), {1, 1}, region, AppendLine, &rows),
          "JB2_Document_Decompress_Page");
    SaveFile(out, "P4\n" + std::to_string(width) + " " + std::to_string(height) + "\n", rows);
    return 0;
}

// Opens the document and exports it at once, without choosing a page or asking for pixels here.
void Export(const std::string& in, const std::string& out, Options options) {
    Bytes data = LoadFile(in), exported;
    const Document document = Open(data);
    Check(JB2_Document_Export_Document(document.get(), AppendBytes, &exported,
                                       Take(options, "format", cJB2_Export_Format_File)),
          "JB2_Document_Export_Document");
    SaveFile(out, "", exported);
}

} // namespace

int main(int count, char** arguments) {
    try {
        Options options;
        // Options start behind the program, the command and the two paths. If a name is repeated,
        // the last value counts; a value that doesn't start with a number makes stoul throw.
        for (int i = 4; i < count; ++i) {
            const std::string option = arguments[i];
            const std::size_t equals = option.find('=');
            if (equals == std::string::npos) throw std::runtime_error("not NAME=VALUE: " + option);
            options[option.substr(0, equals)] =
                static_cast<std::uint32_t>(std::stoul(option.substr(equals + 1)));
        }
        // With fewer than four arguments no command matches, so the paths aren't touched and the
        // usage message is thrown.
        const std::string command = count < 4 ? "" : arguments[1];
        // The comma turns a call that returns nothing into exit code 0; Decode brings its own
        // code.
        if (command == "encode") return Encode(arguments[2], arguments[3], options), 0;
        if (command == "decode") return Decode(arguments[2], arguments[3], options);
        if (command == "export") return Export(arguments[2], arguments[3], options), 0;
        throw std::runtime_error("usage: jb2tool encode|decode|export IN OUT [NAME=VALUE ...]");
    } catch (const std::exception& error) {
        std::fprintf(stderr, "jb2tool: %s\n", error.what());
        return 1;
    }
}
