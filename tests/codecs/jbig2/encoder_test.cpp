// Pages through the encoder: they must come back, take little room, and be made of the parts that they
// should.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "codecs/jbig2/compress.h"
#include "codecs/jbig2/jb2.h"
#include "codecs/jbig2/mqencoder.h"
#include "codecs/jbig2/region.h"
#include "codecs/jbig2/symboldictionary.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Settings = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

// The highest quality the encoder takes, since 11 is refused in ChecksProperties. Encode uses
// these settings when a test gives none.
const Settings kProduct = {{JB2_PROP_MATCHING_QUALITY, 10}};

struct Picture {
    // One bit per pixel, leftmost pixel in the highest bit, 1 for black. Rows are padded to whole
    // bytes, so a width of 9 takes 2 bytes per row. The vector starts zeroed, which makes a new
    // picture all white.
    Picture(std::uint32_t w, std::uint32_t h) : width(w), height(h), rows(std::size_t{h} * ((w + 7) / 8)) {}

    std::size_t Stride() const { return (width + 7) / 8; }
    void Set(std::uint32_t x, std::uint32_t y) {
        // Pixels outside the picture are dropped, so that Draw and Text may run over the edges.
        // For x = 10 the byte is 1 and the mask 0x80 >> 2 = 0x20.
        if (x < width && y < height) rows[y * Stride() + x / 8] |= 0x80 >> x % 8;
    }
    // Rows of text, '#' for black.
    void Draw(std::uint32_t x, std::uint32_t y, const std::vector<std::string>& shape) {
        for (std::size_t row = 0; row < shape.size(); ++row)
            for (std::size_t column = 0; column < shape[row].size(); ++column)
                if (shape[row][column] == '#')
                    Set(x + static_cast<std::uint32_t>(column), y + static_cast<std::uint32_t>(row));
    }
    // Compares the raw bytes, so the padding bits behind the last column count too. Two pictures
    // with the same pixels but different padding are unequal.
    bool operator==(const Picture&) const = default;

    std::uint32_t width;
    std::uint32_t height;
    Bytes rows;
};

Picture Noise(std::uint32_t width, std::uint32_t height, unsigned percent) {
    Picture picture(width, height);
    // The seed is fixed by the percentage, so equal arguments give equal pages. The plain
    // remainder below is the same with every standard library, which a standard distribution would
    // not promise.
    std::mt19937 random(percent);
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x)
            if (random() % 100 < percent) picture.Set(x, y);
    return picture;
}

Picture Dither(std::uint32_t width, std::uint32_t height) {
    constexpr unsigned thresholds[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
    Picture picture(width, height);
    // The brightness step runs from 0 at the top left to 15 at the bottom right, since x + y stays
    // below width + height. On 400 by 300 pixels, x + y = 350 gives 350 * 16 / 700 = 8, which
    // blackens the eight cells of each 4 by 4 tile with thresholds 0 to 7. The cell with threshold
    // 15 stays white everywhere.
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x)
            if ((x + y) * 16 / (width + height) > thresholds[y % 4][x % 4]) picture.Set(x, y);
    return picture;
}

// Lines of "letters" made of strokes. With `wear` some pixels of their edges differ from copy to copy, as in
// scans.
Picture Text(std::uint32_t width, std::uint32_t height, unsigned wear = 0) {
    struct Stroke {
        unsigned x, y, w, h;
    };
    // A fixed seed makes letters and page the same in every run. All draws below come from this
    // one sequence, so adding, removing or reordering a draw changes every page made here and may
    // upset the limits that tests set on sizes and counts.
    std::mt19937 random(7);
    const auto pick = [&random](unsigned count) { return static_cast<unsigned>(random() % count); };
    std::vector<std::vector<Stroke>> letters(24);
    for (auto& letter : letters) {
        const unsigned tall = 16 + pick(12);
        // The stem, 4 pixels wide and 16 to 27 high. The bars that follow start at the same column
        // and within its height, so each letter is one connected component.
        letter.push_back({0, 0, 4, tall});
        // Bars are 8 to 15 wide. Braced lists are evaluated from left to right, so the two draws
        // keep their order with every compiler.
        for (int i = 0; i < 3; ++i) letter.push_back({0, pick(tall - 3), 8 + pick(8), 3});
    }
    Picture picture(width, height);
    // The steps keep letters apart: the tallest has 27 rows of 36 and the widest 15 columns of 20,
    // which leaves at least 9 white rows and 5 white columns between neighbours.
    for (std::uint32_t y = 4; y < height; y += 36) {
        for (std::uint32_t x = 4; x < width; x += 20) {
            for (const Stroke& stroke : letters[pick(24)]) {
                for (unsigned row = 0; row < stroke.h; ++row) {
                    // A worn row of a stroke loses its last pixel. The draw is made even when wear
                    // is 0, so pages of one size show the same letters in the same places whatever
                    // their wear.
                    const unsigned worn = pick(100) < wear ? 1 : 0;
                    for (unsigned column = 0; column + worn < stroke.w; ++column)
                        picture.Set(x + stroke.x + column, y + stroke.y + row);
                }
            }
        }
    }
    return picture;
}

// Memory that counts its blocks and can run out.
struct Heap {
    // Blocks handed out and not yet given back. Anything but 0 at the end of a test means that
    // allocations and releases did not pair up.
    std::int64_t blocks = 0;
    // Number of allocations that will still succeed. The default is as good as endless.
    std::int64_t left = INT64_MAX;

    static void* Alloc(std::uint32_t size, void* context) {
        auto& heap = *static_cast<Heap*>(context);
        // With left = 2 two requests succeed and the third fails. The counter keeps falling below
        // zero, so every later request fails as well.
        if (heap.left-- <= 0) return nullptr;
        ++heap.blocks;
        return std::malloc(size);
    }
    static std::int32_t Free(void* block, void* context) {
        --static_cast<Heap*>(context)->blocks;
        std::free(block);
        return 0;
    }
};

// Takes the exported bytes for a given offset. Cutting or zero-filling to that offset first means
// that the vector ends where the latest write ends: with 10 bytes held, 4 bytes at offset 2 leave
// 6.
std::uint32_t Append(const void* buffer, std::uint32_t offset, std::uint32_t count, void* context) {
    auto& bytes = *static_cast<Bytes*>(context);
    bytes.resize(offset);
    const auto* from = static_cast<const std::uint8_t*>(buffer);
    bytes.insert(bytes.end(), from, from + count);
    return count;
}

// Runs a whole page through the C interface and returns the first error. On success the caller
// owns the document and must end it while the heap still exists.
std::int32_t Compress(const Picture& picture, const Settings& settings, Heap& heap,
                      JB2_Document_Handle** document) {
    JB2_Compress_Handle* handle = nullptr;
    std::int32_t code = JB2_Compress_Start(&handle, Heap::Alloc, &heap, Heap::Free, &heap, nullptr, nullptr);
    if (code != 0) return code;
    // Width and height come first, so the size is known before any other property is set.
    Settings all = {{JB2_PROP_WIDTH, picture.width}, {JB2_PROP_HEIGHT, picture.height}};
    all.insert(all.end(), settings.begin(), settings.end());
    // Expected to succeed in the out-of-memory test too, whatever number of allocations the heap
    // still grants.
    for (const auto& [key, value] : all) EXPECT_EQ(JB2_Compress_Set_Property(handle, key, value), 0) << key;
    for (std::uint32_t y = 0; y < picture.height && code == 0; ++y)
        code = JB2_Compress_Line(handle, picture.rows.data() + y * picture.Stride());
    // Called even after a failed line, because the handle still has memory to give back. The code
    // of the failed line then wins over this one, as it tells the cause.
    const std::int32_t end = JB2_Compress_End(&handle, document);
    return code != 0 ? code : end;
}

// Every call has a heap of its own and checks that it is empty again, so each test that encodes
// also tests for leaks. The document has to be ended before that count is read.
Bytes Encode(const Picture& picture, const Settings& settings = kProduct,
             std::uint32_t format = cJB2_Export_Format_File) {
    Heap heap;
    JB2_Document_Handle* document = nullptr;
    EXPECT_EQ(Compress(picture, settings, heap, &document), 0);
    Bytes bytes;
    EXPECT_EQ(JB2_Document_Export_Document(document, Append, &bytes, format), 0);
    EXPECT_EQ(JB2_Document_End(&document), 0);
    EXPECT_EQ(heap.blocks, 0);
    return bytes;
}

Picture Decode(const Bytes& bytes) {
    // Gives as many bytes as there are: from 12 bytes, a request for 10 at offset 8 yields 4, and
    // one at or behind the end yields 0. The offset is clamped before it moves the iterator, which
    // must not pass the end.
    const auto read = [](void* buffer, std::uint32_t offset, std::uint32_t count, void* context) {
        const auto& from = *static_cast<const Bytes*>(context);
        const std::size_t given =
            std::min<std::size_t>(count, from.size() - std::min<std::size_t>(offset, from.size()));
        std::copy_n(from.begin() + std::min<std::ptrdiff_t>(offset, std::ssize(from)), given,
                    static_cast<std::uint8_t*>(buffer));
        return static_cast<std::uint32_t>(given);
    };
    // Copies one decoded row, padding included, to its place by row number. The picture must have
    // its final size before decompression starts, hence the property queries below.
    const auto line = [](const std::uint8_t* pixels, std::uint32_t row, std::uint32_t, std::uint32_t,
                         void* context) {
        auto& picture = *static_cast<Picture*>(context);
        std::copy_n(pixels, picture.Stride(),
                    picture.rows.begin() + static_cast<std::ptrdiff_t>(row * picture.Stride()));
        return std::int32_t{0};
    };
    Heap heap;
    JB2_Document_Handle* document = nullptr;
    EXPECT_EQ(JB2_Document_Start(&document, Heap::Alloc, &heap, Heap::Free, &heap, read,
                                 const_cast<Bytes*>(&bytes), nullptr, nullptr),
              0);
    std::uint32_t width = 0, height = 0, decodable = 0;
    EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_WIDTH, &width), 0);
    EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_HEIGHT, &height), 0);
    EXPECT_EQ(JB2_Document_Get_Property(document, JB2_PROP_DECODABLE, &decodable), 0);
    EXPECT_EQ(decodable, 1u);
    Picture picture(width, height);
    EXPECT_EQ(JB2_Document_Decompress_Page(document, {1, 1}, {0, 0, 0, 0}, line, &picture), 0);
    EXPECT_EQ(JB2_Document_End(&document), 0);
    return picture;
}

// Files for other programs, gone with the object.
class Folder {
public:
    Folder() {
        std::string name = (std::filesystem::temp_directory_path() / "jbig2-XXXXXX").string();
        // mkdtemp replaces the X's inside the string, which therefore has to be writable, and
        // creates the directory under a unique name, so that tests running side by side do not
        // share files.
        m_path = mkdtemp(name.data());
    }
    // Results have to be read before the object leaves its scope.
    ~Folder() { std::filesystem::remove_all(m_path); }

    // In the command lines below this operator binds tighter than +, so the paths are complete
    // before the text is joined.
    std::string operator/(const char* name) const { return (m_path / name).string(); }
    void Write(const char* name, const Bytes& bytes) const {
        // The stream is a temporary, closed at the end of the statement. The file is thus written
        // out before another program opens it.
        std::ofstream(*this / name, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
    }

private:
    std::filesystem::path m_path;
};

// A program that is not installed also ends with a nonzero status and fails the test. The
// assertion leaves only this function, so callers go on and may report a missing picture next.
void Judge(const std::string& command) {
    ASSERT_EQ(std::system((command + " >/dev/null 2>&1").c_str()), 0) << command;
}

Picture ReadPBM(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::string type, token;
    std::vector<std::uint32_t> size;
    file >> type;
    // Reads width and height. A token starting with '#' opens a comment, and the rest of its line
    // is skipped.
    while (size.size() < 2 && file >> token) {
        if (token[0] == '#')
            std::getline(file, token);
        else
            size.push_back(static_cast<std::uint32_t>(std::stoul(token)));
    }
    // Exactly one whitespace byte separates header and pixels. Skipping more could swallow pixel
    // bytes that happen to look like whitespace.
    file.get();
    if (type != "P4" || size.size() != 2) {
        // Fatal assertions do not work in a function that returns a value, so the failure is
        // recorded and a tiny white picture returned.
        ADD_FAILURE() << "no bitonal picture in " << path;
        return Picture(1, 1);
    }
    Picture picture(size[0], size[1]);
    // Binary PBM packs its rows just as Picture does, highest bit first, 1 for black and padded to
    // bytes, so nothing needs converting.
    file.read(reinterpret_cast<char*>(picture.rows.data()), std::ssize(picture.rows));
    return picture;
}

// Decodes with jbig2dec, which finds mistakes that the encoder and Decode have in common and would
// otherwise hide from each other.
Picture DecodeElsewhere(const Bytes& bytes) {
    const Folder folder;
    folder.Write("page.jbig2", bytes);
    Judge("jbig2dec -t pbm -o " + folder / "page.pbm" + " " + folder / "page.jbig2");
    return ReadPBM(folder / "page.pbm");
}

// Counts differing pixels by the set bits of the XOR. Both pictures must have the same size,
// because the loop is bounded by the first one alone. Against a blank picture it counts the black
// pixels.
std::uint64_t Difference(const Picture& a, const Picture& b) {
    std::uint64_t count = 0;
    for (std::size_t i = 0; i < a.rows.size(); ++i)
        count += static_cast<unsigned>(std::popcount(static_cast<std::uint8_t>(a.rows[i] ^ b.rows[i])));
    return count;
}

TEST(Encoder, BringsEveryPageBackWithoutLoss) {
    Picture pixel(1, 1);
    pixel.Set(0, 0);
    Picture black(600, 3);
    // Walks all 600 * 3 pixels: i = 1250 is column 50 of row 2.
    for (std::uint32_t i = 0; i < 1800; ++i) black.Set(i % 600, i / 600);
    const std::pair<const char*, Picture> pages[] = {
        {"text", Text(700, 400)},     {"scan", Text(700, 400, 20)},
        {"dither", Dither(400, 300)}, {"noise", Noise(500, 400, 7)},
        {"blank", Picture(90, 50)},   {"one white pixel", Picture(1, 1)},
        {"one black pixel", pixel},   {"black", black},
    };
    // Each entry names only what it changes, and the encoder keeps its defaults for the rest.
    // Every page below is tried with every entry.
    const Settings settings[] = {
        kProduct,
        {{JB2_PROP_GENERIC_TEMPLATE, 1}, {JB2_PROP_TEXT_TEMPLATE, 1}},
        {{JB2_PROP_GENERIC_TEMPLATE, 2}, {JB2_PROP_TEXT_TEMPLATE, 2}},
        {{JB2_PROP_GENERIC_TEMPLATE, 3}, {JB2_PROP_TEXT_TEMPLATE, 3}},
        {{JB2_PROP_BITMAP_CODER, 10}},
        {{JB2_PROP_SYMBOL_MATCHING, 0}},
        {{JB2_PROP_SYMBOL_MATCHING, 0}, {JB2_PROP_BITMAP_CODER, 10}},
        {{JB2_PROP_SYMBOL_MATCHING, 2}},
    };
    for (const auto& [name, page] : pages) {
        for (std::size_t i = 0; i < std::size(settings); ++i) {
            SCOPED_TRACE(std::string(name) + ", settings " + std::to_string(i));
            const Bytes bytes = Encode(page, settings[i]);
            EXPECT_TRUE(Decode(bytes) == page);
            EXPECT_TRUE(DecodeElsewhere(bytes) == page);
            // Encoding again must give the same bytes, which would fail if the output depended on
            // addresses or on memory left unset.
            EXPECT_TRUE(Encode(page, settings[i]) == bytes) << "differs from run to run";
        }
    }
}

TEST(Encoder, ServesEveryWidth) {
    // Widths 1 to 64 already cover every remainder of 8, 32 and 64, so each fill of a last byte or
    // machine word occurs. The others go beyond one 64-bit word.
    for (std::uint32_t width = 1; width <= 70; ++width) {
        SCOPED_TRACE(width);
        Picture page = Text(width, 80, 10);
        const Bytes bytes = Encode(page);
        EXPECT_TRUE(Decode(bytes) == page);
        EXPECT_TRUE(DecodeElsewhere(bytes) == page);
        // Callers that invert whole bytes leave black pixels behind the last column.
        if (width % 8 != 0)
            for (std::uint32_t y = 0; y < page.height; ++y)
                page.rows[y * page.Stride() + width / 8] |= 0xFF >> width % 8;
        // With width 13 the loop above set the mask 0xFF >> 5 = 0x07, the three unused bits of
        // each second byte. The encoder has to ignore them to give the same stream. This comes
        // last because the comparisons above would see the changed padding.
        EXPECT_TRUE(Encode(page) == bytes);
    }
}

TEST(Encoder, MakesStreamsThatPDFReadersShow) {
    const Picture page = Text(401, 300, 20);
    const Bytes stream = Encode(page, kProduct, cJB2_Export_Format_Stream_For_PDF);
    std::string pdf = "%PDF-1.4\n";
    std::vector<std::size_t> offsets;
    // Notes where the object starts before appending it and numbers it by its place in the list.
    // The calls below must keep their order, as references such as 5 0 R rely on those numbers.
    const auto add = [&](const std::string& object) {
        offsets.push_back(pdf.size());
        pdf += std::to_string(offsets.size()) + " 0 obj\n" + object + "\nendobj\n";
    };
    // Length counts exactly the bytes between the line break after "stream" and the one before
    // "endstream". Strings carry the image data because they may hold zero bytes.
    const auto data = [](const std::string& dictionary, const std::string& bytes) {
        return "<<" + dictionary + "/Length " + std::to_string(bytes.size()) + ">>stream\n" + bytes +
               "\nendstream";
    };
    add("<</Type/Catalog/Pages 2 0 R>>");
    add("<</Type/Pages/Kids[3 0 R]/Count 1>>");
    // The page measures 401 by 300 points and the matrix in the next object stretches the image
    // over all of it, so at 72 dpi one pixel of the image is one pixel of the drawn page.
    add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 401 300]/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>>>>>");
    add(data("", "401 0 0 300 0 0 cm /I Do"));
    add(data("/Type/XObject/Subtype/Image/Width 401/Height 300/BitsPerComponent 1/ColorSpace/DeviceGray"
             "/Filter/JBIG2Decode",
             std::string(stream.begin(), stream.end())));
    // Taken before the table is appended, since startxref has to point at the word xref.
    const std::size_t table = pdf.size();
    pdf += "xref\n0 6\n0000000000 65535 f \n";
    for (const std::size_t offset : offsets) {
        // Each table entry must be 20 bytes long: ten digits, a space, five digits, a space, a
        // letter and a two-byte line end. The first object follows the 9 bytes of the header line
        // and gets 0000000009.
        const std::string digits = std::to_string(offset);
        pdf += std::string(10 - digits.size(), '0') + digits + " 00000 n \n";
    }
    pdf += "trailer<</Size 6/Root 1 0 R>>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";

    const Folder folder;
    folder.Write("page.pdf", Bytes(pdf.begin(), pdf.end()));
    // This takes the image out of the file by itself, whereas mutool below paints the whole page.
    // Both must match pixel for pixel.
    Judge("pdfimages " + folder / "page.pdf" + " " + folder / "image");
    EXPECT_TRUE(ReadPBM(folder / "image-000.pbm") == page);
    Judge("mutool draw -r 72 -o " + folder / "drawn.pbm" + " " + folder / "page.pdf");
    EXPECT_TRUE(ReadPBM(folder / "drawn.pbm") == page);
}

TEST(Encoder, SavesRoomWherePagesRepeatThemselves) {
    const Settings generic = {{JB2_PROP_SYMBOL_MATCHING, 0}};
    struct Case {
        const char* name;
        Picture page;
        // Upper limit for the size with symbols divided by the size without. At 0.85, a page of
        // 20000 bytes without symbols must take fewer than 17000 with them. Noise repeats little
        // and may cost up to 15 percent more.
        double most; // share of one generic region
    };
    const Case cases[] = {{"text", Text(1600, 1200), 0.5},
                          {"scan", Text(1600, 1200, 5), 0.85},
                          {"noise", Noise(1600, 1200, 5), 1.15}};
    for (const Case& item : cases) {
        const double share = static_cast<double>(Encode(item.page).size()) /
                             static_cast<double>(Encode(item.page, generic).size());
        EXPECT_LT(share, item.most) << item.name;
    }
}

// What the encoder made of a page, by the objects behind its segments.
struct Parts {
    // Segment type numbers in file order, each followed by a space: 48 page information, 0 symbol
    // dictionary, 6 text region, 38 generic region, 49 end of page, 51 end of file.
    std::string types;
    std::size_t plainSymbols = 0;
    std::size_t derivedSymbols = 0; // refined ones or aggregates
    // Taken from the text region's header. With several text regions the last one would count, as
    // the value is set and not added up.
    std::uint32_t instances = 0;
};

Parts Analyse(const Picture& picture, const Settings& settings) {
    Heap heap;
    // Uses the classes behind the C interface, since only they show segments and symbols. The heap
    // is declared first and so destroyed last, after the objects that give their blocks back to
    // it.
    jbig2::JB2_Host host{{Heap::Alloc, &heap, Heap::Free, &heap}, {nullptr, nullptr}};
    jbig2::JB2_Compress_Properties compression(host);
    EXPECT_EQ(compression.Set_Property(JB2_PROP_WIDTH, picture.width), 0);
    EXPECT_EQ(compression.Set_Property(JB2_PROP_HEIGHT, picture.height), 0);
    for (const auto& [key, value] : settings) EXPECT_EQ(compression.Set_Property(key, value), 0);
    for (std::uint32_t y = 0; y < picture.height; ++y)
        EXPECT_EQ(compression.Add_Line(picture.rows.data() + y * picture.Stride()), 0);
    const auto file = compression.Take_File();
    Parts parts;
    for (const auto& segment : file->Segments()) {
        parts.types += std::to_string(segment->Type()) + " ";
        // A symbol without parts was coded by itself. One with parts was built from other symbols.
        if (const jbig2::JB2_Symbol_Dictionary* dictionary = segment->Symbol_Dictionary())
            for (const auto& symbol : dictionary->New_Symbols())
                ++(symbol->parts.empty() ? parts.plainSymbols : parts.derivedSymbols);
        if (segment->Type() == jbig2::JB2_SEGMENT_IMMEDIATE_TEXT) {
            jbig2::JB2_Text_Region_Header header;
            EXPECT_EQ(header.Read(*segment), 0);
            parts.instances = header.instances;
        }
    }
    return parts;
}

// A frame of 14 by 12 pixels; every missing pixel sets it two pixels apart from its neighbour in the list.
std::vector<std::string> Frame(std::size_t missing) {
    std::vector<std::string> shape(12, "###........###");
    for (const std::size_t edge : {0, 1, 10, 11}) shape[edge] = "##############";
    // Removes pixels from the inner edge of the left side, at column 2 of rows 3, 5, 7 and 9. More
    // than four would reach the bottom bar and then leave the shape.
    for (std::size_t i = 0; i < missing; ++i) shape[3 + i * 2][2] = '.';
    return shape;
}

TEST(Encoder, ChoosesHowEachComponentIsCoded) {
    struct Case {
        const char* name;
        std::vector<std::vector<std::string>> shapes;
        Settings settings;
        const char* types;
        std::size_t plainSymbols, derivedSymbols;
        std::uint32_t instances;
    };
    const Settings lossy = {{JB2_PROP_ENCODING_MODE, 1}};
    const Settings byDictionary = {{JB2_PROP_SYMBOL_MATCHING, 2}};
    const auto frame = Frame(0);
    const std::vector<std::string> dot = {"##"};
    const std::vector<std::string> bar = {"#################", "#################"};
    // The blank page still has two dictionaries, both without symbols. For two alike frames, one
    // plain symbol, no derived one and two instances show that the refinement sits in the text
    // region and not in a dictionary.
    const Case cases[] = {
        {"blank", {}, kProduct, "48 0 0 49 51 ", 0, 0, 0},
        {"copies share a symbol", {frame, frame, frame}, kProduct, "48 0 0 6 49 51 ", 1, 0, 3},
        {"two alike: one is refined in place", {frame, Frame(1)}, kProduct, "48 0 0 6 49 51 ", 1, 0, 2},
        {"a lone component stays in the page", {frame, frame, bar}, kProduct, "48 0 0 6 38 49 51 ", 1, 0, 2},
        {"specks stay in the page", {dot, dot, dot}, kProduct, "48 0 0 38 49 51 ", 0, 0, 0},
        {"lossy: every component is a symbol", {frame, frame, bar}, lossy, "48 0 0 6 49 51 ", 2, 0, 3},
        {"lossy: alike ones share", {frame, Frame(1), frame}, lossy, "48 0 0 6 49 51 ", 1, 0, 3},
        {"by dictionary: lone ones stay", {frame, frame, bar}, byDictionary, "48 0 6 38 49 51 ", 1, 0, 2},
    };
    for (const Case& item : cases) {
        Picture page(400, 40);
        // Shapes start 100 columns apart and are at most 17 wide, so each is a component of its
        // own.
        for (std::size_t i = 0; i < item.shapes.size(); ++i)
            page.Draw(static_cast<std::uint32_t>(10 + 100 * i), 10, item.shapes[i]);
        const Parts parts = Analyse(page, item.settings);
        EXPECT_EQ(parts.types, item.types) << item.name;
        EXPECT_EQ(parts.plainSymbols, item.plainSymbols) << item.name;
        EXPECT_EQ(parts.derivedSymbols, item.derivedSymbols) << item.name;
        EXPECT_EQ(parts.instances, item.instances) << item.name;
    }
}

// Worn letters form chains whose inner members must be symbols themselves for the next ones to refine.
TEST(Encoder, RefinesSymbolsFromSymbols) {
    const Parts parts = Analyse(Text(1000, 800, 20), kProduct);
    EXPECT_GT(parts.derivedSymbols, 20u);
    // Symbols must be used more than once on average.
    EXPECT_GT(parts.instances, parts.plainSymbols + parts.derivedSymbols);
}

TEST(Encoder, JoinsPairsThatRecurFiveTimes) {
    // Four pairs stay eight single instances. The fifth turns the pair into one derived symbol
    // with five instances.
    for (const std::uint32_t pairs : {4u, 5u}) {
        Picture page(200, 400);
        for (std::uint32_t i = 0; i < pairs; ++i) {
            // Frame and bar are 4 white columns apart, so they are separate components. Their
            // distance, 18 across and 3 down, is the same in every pair, while the pairs
            // themselves move 3 columns and 50 rows each time.
            page.Draw(10 + 3 * i, 10 + 50 * i, Frame(0));
            page.Draw(28 + 3 * i, 13 + 50 * i, std::vector<std::string>(20, "#####"));
        }
        const Settings lossy = {{JB2_PROP_ENCODING_MODE, 1}};
        const Parts parts = Analyse(page, lossy);
        EXPECT_EQ(parts.derivedSymbols, pairs == 5 ? 1u : 0u);
        EXPECT_EQ(parts.instances, pairs == 5 ? 5u : 8u);
        const Bytes bytes = Encode(page, lossy);
        // Lossy mode still returns this page exactly, because all copies of a shape are identical.
        EXPECT_TRUE(Decode(bytes) == page);
        EXPECT_TRUE(DecodeElsewhere(bytes) == page);
    }
}

TEST(Encoder, LosesLessWithMoreQuality) {
    const Picture page = Text(1200, 900, 15);
    const std::uint64_t black = Difference(page, Picture(page.width, page.height));
    // The lowest quality may change at most a twentieth of the black pixels: 2000 out of 40000.
    // Each higher quality may then change no more than the one before it.
    std::uint64_t previous = black / 20;
    for (const std::uint32_t quality : {0u, 5u, 8u, 10u}) {
        const Bytes bytes = Encode(page, {{JB2_PROP_ENCODING_MODE, 1}, {JB2_PROP_MATCHING_QUALITY, quality}});
        const Picture decoded = Decode(bytes);
        EXPECT_TRUE(DecodeElsewhere(bytes) == decoded);
        const std::uint64_t difference = Difference(page, decoded);
        EXPECT_LE(difference, previous) << quality;
        // Even the highest quality has to lose something here, or the comparison of qualities
        // would prove nothing.
        EXPECT_GT(difference, 0u) << quality;
        EXPECT_LT(bytes.size(), Encode(page).size());
        previous = difference;
    }
    const Bytes matched = Encode(page, {{JB2_PROP_ENCODING_MODE, 1}, {JB2_PROP_SYMBOL_MATCHING, 2}});
    EXPECT_LE(Difference(page, Decode(matched)), black / 20);
    EXPECT_TRUE(DecodeElsewhere(matched) == Decode(matched));
}

TEST(Encoder, ReportsEveryLackOfMemory) {
    const Picture page = Text(200, 120, 10);
    std::int64_t succeeded = 0;
    // Each round grants one allocation more than the last, so every allocation of the run is the
    // first to fail once. The small page matters, as the work grows with the square of their
    // number.
    for (std::int64_t left = 0; succeeded == 0; ++left) {
        Heap heap{.left = left};
        JB2_Document_Handle* document = nullptr;
        const std::int32_t code = Compress(page, {}, heap, &document);
        if (code == 0) {
            succeeded = left;
            EXPECT_EQ(JB2_Document_End(&document), 0);
        } else {
            // Fatal, because a wrong code would otherwise let the loop go on without end.
            ASSERT_EQ(code, JB2_ERROR_OUT_OF_MEMORY) << left;
            ASSERT_EQ(document, nullptr) << left;
        }
        // Holds after failures too: whatever was allocated before the failing request must have
        // been given back.
        ASSERT_EQ(heap.blocks, 0) << left;
    }
    // The number of allocations that a full run needs. A low one would mean that hardly any
    // failure had been tried.
    EXPECT_GT(succeeded, 100);
}

TEST(Encoder, ChecksProperties) {
    struct Case {
        std::uint32_t key, value;
        std::int32_t code;
        const char* text;
    };
    // Code -11 stands for a refused value and -8 for an unknown key. The key 0xFFFFFFFF appears as
    // -1 because the message prints it signed.
    const Case cases[] = {
        {JB2_PROP_WIDTH, 0, -11, "Width must be larger than 0!"},
        {JB2_PROP_HEIGHT, 0, -11, "Height must be larger than 0!"},
        {JB2_PROP_X_RESOLUTION, 0, -11, "X Resolution must be larger than 0!"},
        {JB2_PROP_Y_RESOLUTION, 0, -11, "Y Resolution must be larger than 0!"},
        {JB2_PROP_BITMAP_CODER, 15, -11, "Only MMR and Arithmetic bitmap coders supported!"},
        {JB2_PROP_GENERIC_TEMPLATE, 4, -11, "Generic template must be less than 4!"},
        {JB2_PROP_TEXT_TEMPLATE, 4, -11, "Text template must be less than 4!"},
        {JB2_PROP_SYMBOL_MATCHING, 3, -11, "Invalid symbol matching mode!"},
        {JB2_PROP_MATCHING_QUALITY, 11, -11, "Symbol matching quality must be less than or equal to 10!"},
        {JB2_PROP_ENCODING_MODE, 2, -11, "Encoding mode must be set to 0 or 1!"},
        {7, 1, -8, "Invalid property key (7)!"},
        {15, 1, -8, "Invalid property key (15)!"},
        {0xFFFFFFFF, 1, -8, "Invalid property key (-1)!"},
    };
    std::string texts;
    const auto collect = [](const char* text, std::int32_t, void* context) {
        *static_cast<std::string*>(context) += text;
    };
    Heap heap;
    JB2_Compress_Handle* handle = nullptr;
    ASSERT_EQ(JB2_Compress_Start(&handle, Heap::Alloc, &heap, Heap::Free, &heap, collect, &texts), 0);
    const std::uint8_t line[1] = {0x55};
    EXPECT_EQ(JB2_Compress_Line(handle, line), -11); // no size yet
    // These sizes must outlive the refused zeros below: later exactly two lines of one byte are
    // accepted and the third is not.
    EXPECT_EQ(JB2_Compress_Set_Property(handle, JB2_PROP_WIDTH, 8), 0);
    EXPECT_EQ(JB2_Compress_Set_Property(handle, JB2_PROP_HEIGHT, 2), 0);
    for (const Case& item : cases) {
        texts.clear();
        EXPECT_EQ(JB2_Compress_Set_Property(handle, item.key, item.value), item.code) << item.text;
        EXPECT_EQ(texts, item.text);
    }

    EXPECT_EQ(JB2_Compress_Set_Property(handle, JB2_PROP_ENCODING_MODE, 1), 0);
    EXPECT_EQ(JB2_Compress_Set_Property(handle, JB2_PROP_SYMBOL_MATCHING, 0), 0);
    EXPECT_EQ(JB2_Compress_Line(handle, line), -11); // nothing to lose without symbols
    EXPECT_EQ(JB2_Compress_Set_Property(handle, JB2_PROP_ENCODING_MODE, 0), 0);
    // Leaves only the messages of the first accepted line. Both resolutions were refused above and
    // never set, so each is reported.
    texts.clear();
    EXPECT_EQ(JB2_Compress_Line(handle, line), 0);
    EXPECT_EQ(texts, "X Resolution is set to 0 dpm!Y Resolution is set to 0 dpm!");
    // Once a line has been taken, properties can no longer change, not even to the value they
    // already have.
    EXPECT_EQ(JB2_Compress_Set_Property(handle, JB2_PROP_WIDTH, 8), -20);
    EXPECT_EQ(JB2_Compress_Line(handle, line), 0);
    EXPECT_EQ(JB2_Compress_Line(handle, line), -500); // one row too many
    JB2_Document_Handle* document = nullptr;
    EXPECT_EQ(JB2_Compress_End(&handle, &document), 0);
    EXPECT_EQ(JB2_Document_End(&document), 0);
}

// The test sequence of T.88 H.2.
TEST(Encoder, CodesAsTheStandardShows) {
    const Bytes input = {0x00, 0x02, 0x00, 0x51, 0x00, 0x00, 0x00, 0xC0, 0x03, 0x52, 0x87,
                         0x2A, 0xAA, 0xAA, 0xAA, 0xAA, 0x82, 0xC0, 0x20, 0x00, 0xFC, 0xD7,
                         0x9E, 0xF6, 0xBF, 0x7F, 0xED, 0x90, 0x4F, 0x46, 0xA3, 0xBF};
    const Bytes expected = {0x84, 0xC7, 0x3B, 0xFC, 0xE1, 0xA1, 0x43, 0x04, 0x02, 0x20,
                            0x00, 0x00, 0x41, 0x0D, 0xBB, 0x86, 0xF4, 0x31, 0x7F, 0xFF,
                            0x88, 0xFF, 0x37, 0x47, 0x1A, 0xDB, 0x6A, 0xDF, 0xFF, 0xAC};
    Heap heap;
    jbig2::JB2_Host host{{Heap::Alloc, &heap, Heap::Free, &heap}, {nullptr, nullptr}};
    // The same bits go in one at a time and then as runs, and both ways must give identical bytes.
    for (const bool inRuns : {false, true}) {
        jbig2::JB2_Segment segment(host, 0, jbig2::JB2_SEGMENT_EXTENSION);
        jbig2::JB2_MQ_Encoder encoder(host.memory);
        // The adaptive state of the only context. It starts at 0 for each pass, since a state left
        // over from the first would change the code.
        std::uint8_t context = 0;
        const auto bit = [&input](std::size_t i) { return input[i / 8] >> (7 - i % 8) & 1u; };
        for (std::size_t i = 0; i < input.size() * 8;) {
            // Counts equal bits from here on. The input begins with runs of 14 zeros, a single one
            // and 10 zeros. Without runs the length stays 1.
            std::uint32_t run = 1;
            while (inRuns && i + run < input.size() * 8 && bit(i + run) == bit(i)) ++run;
            if (inRuns)
                encoder.Encode_Run(context, bit(i), run);
            else
                encoder.Encode(context, bit(i));
            i += run;
        }
        // The data is complete only after this call, so the length is read afterwards. The
        // comparison thus covers the closing bytes 0xFF 0xAC as well.
        ASSERT_EQ(encoder.Finish(segment, 0), 0);
        Bytes coded(segment.Data_Length());
        ASSERT_EQ(segment.Get_Data(0, static_cast<std::uint32_t>(coded.size()), coded.data()), 0);
        EXPECT_EQ(coded, expected);
    }
}

} // namespace
