/*
 * Checks the image codecs through their common interface, mostly by writing made-up pixels to a
 * stream in memory, reading the file back and comparing bytes. MakeImage and MakeRows supply the
 * picture, WriteFile and ReadFile carry it through a codec, and both give an empty vector on
 * failure, so a refusal shows as a plain mismatch or as the expected {}. Odd forms of a format are
 * tested with files put together byte by byte. A codec is opened first, then an image is started
 * or read, and only then do rows pass; writing ends with EndImage and Close.
 */
#include "base/filters/rows.h"
#include "base/streams/memory.h"
#include "imaging/codec.h"
#include "imaging/gif/lzw.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>

namespace {

using namespace PDF;
using Bytes = std::vector<unsigned char>;
using CMemoryPtr = BSE::CObjectPtr<BSE::CMemoryStream>;

CMemoryPtr MakeFile(const Bytes& bytes) {
    return BSE::MakeObject<BSE::CMemoryStream>(bytes);
}

Bytes MakeText(std::string_view text) {
    return {text.begin(), text.end()};
}

// The stream has just been written, so it is rewound before the bytes are read. A failure is
// reported, but the test goes on with whatever was read.
Bytes GetBytes(const CMemoryPtr& file) {
    Bytes bytes;
    EXPECT_TRUE(file->Rewind() && file->ReadToEnd(bytes));
    return bytes;
}

CCodecImage MakeImage(TCodecColorModel model, std::uint32_t bits) {
    CCodecImage image;
    image.width = 40; // no bits behind the last pixel
    image.height = 11;
    image.bitsPerComponent = bits;
    image.colorModel = model;
    image.components = GetComponentCount(model);
    image.compression = eComprDefault;
    image.resolutionX = image.resolutionY = 300;
    // A full palette has 3 bytes for each of its 2^bits colours, so 12 bytes for 2 bits. Steps of
    // 79 cut to a byte give 0, 79, 158, 237, 60 and so on; as 79 is odd, no value returns within
    // 256 bytes, which makes shifted or swapped entries visible.
    if (model == eCodecPalette)
        for (unsigned i = 0; i < 3u << bits; ++i) image.palette.push_back(static_cast<unsigned char>(i * 79));
    return image;
}

// The seed is fixed, so each run sees the same picture. Samples are drawn column by column: of two
// images with equal height, depth and components, the wider one begins its rows with the samples
// of the narrower. The mask keeps the bits a sample has room for, such as 0x0F for 4 bits.
Bytes MakeRows(const CCodecImage& image) {
    std::mt19937 chance(1);
    const std::uint64_t rowSize = BSE::ComputeRowSize(image.width, image.components, image.bitsPerComponent);
    Bytes rows(rowSize * image.height);
    for (std::uint64_t i = 0; i < std::uint64_t{image.width} * image.components; ++i)
        for (std::uint64_t y = 0; y < image.height; ++y)
            BSE::WriteSample(&rows[y * rowSize], i, image.bitsPerComponent,
                             chance() & ((1u << image.bitsPerComponent) - 1));
    return rows;
}

// The description has to be in codec.image before StartImage is called. The step from row to row
// is the total size divided by the height: 55 bytes over 11 rows make 5 for 40 pixels of 1 bit.
bool WriteImage(CCodec& codec, const CCodecImage& image, const Bytes& rows) {
    codec.image = image;
    if (!codec.StartImage()) return false;
    for (std::size_t i = 0; i < rows.size(); i += rows.size() / image.height)
        if (!codec.WriteRow(&rows[i])) return false;
    return codec.EndImage();
}

Bytes WriteFile(std::u16string_view name, const CCodecImage& image, const Bytes& rows) {
    const auto file = BSE::MakeObject<BSE::CMemoryStream>();
    const auto codec = CCodec::Create(nullptr, name);
    // The bytes are fetched only after Close has succeeded, since the codec may still have to
    // complete the file there.
    return codec->OpenWrite(file) && WriteImage(*codec, image, rows) && codec->Close() ? GetBytes(file)
                                                                                       : Bytes();
}

// Needs a successful ReadImage before it, because height and row size belong to the current image.
// One bad row empties the whole result, so a file that breaks off can't pass as part of a picture.
Bytes ReadRows(CCodec& codec) {
    Bytes rows(codec.GetRowSize() * codec.image.height);
    for (std::size_t i = 0; i < rows.size(); i += codec.GetRowSize())
        if (!codec.ReadRow(&rows[i])) return {};
    return rows;
}

// The first image, or nothing for a file that is refused.
Bytes ReadFile(std::u16string_view name, const Bytes& file, CCodecImage* image = nullptr) {
    const auto codec = CCodec::Create(nullptr, name);
    if (!codec->OpenRead(MakeFile(file)) || !codec->ReadImage(1)) return {};
    // Copied before the rows are read, so the caller gets the description even if a row fails.
    // When opening or ReadImage fails, the caller's image stays as it was.
    if (image) *image = codec->image;
    return ReadRows(*codec);
}

TEST(Codecs, OtherProgramsAgree) {
    // The script is given the path of the built imgtool, which therefore has to exist before this
    // test runs. Any exit status other than 0 fails the test.
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/judgecodecs.py " KALVEX_BUILD_DIR "/imgtool"), 0);
}

TEST(Codecs, TheNameTellsTheFormat) {
    // Case doesn't matter, only the last ending counts (a.gif.dib is a DIB), and a dot in a
    // folder's name is no ending. An unknown or absent ending gives no codec at all, which callers
    // must check.
    const std::pair<std::u16string_view, std::string_view> cases[] = {
        {u"SCAN.TIFF", "TIFF"},       {u"photo.jpeg", "JPEG"}, {u"picture.jif", "GIF"}, {u"a.pgm", "PBM"},
        {u"/scans.bmp/y.png", "PNG"}, {u"a.gif.dib", "DIB"},   {u"a.webp", ""},         {u"", ""}};
    for (const auto& [name, format] : cases) {
        const auto codec = CCodec::Create(nullptr, name);
        EXPECT_EQ(codec ? codec->GetName() : "", format);
    }
}

TEST(Codecs, ImagesComeBackAsTheyWere) {
    struct CCase {
        std::u16string_view name;
        TCodecColorModel model;
        std::vector<std::uint32_t> depths;
    };
    // Only pairs that survive bit for bit belong here, which is why JPEG is not in the list.
    const CCase cases[] = {{u".tif", eCodecGray, {1, 2, 4, 8, 16}},
                           {u".tif", eCodecPalette, {2, 4, 8}},
                           {u".tif", eCodecGrayAlpha, {8, 16}},
                           {u".tif", eCodecRGBAlpha, {8}},
                           {u".tif", eCodecCMYK, {8}},
                           {u".png", eCodecGray, {1, 2, 4, 8}},
                           {u".png", eCodecPalette, {1, 2, 4, 8}},
                           {u".png", eCodecRGBAlpha, {8}},
                           {u".bmp", eCodecPalette, {1, 4, 8}},
                           {u".bmp", eCodecRGB, {8}},
                           {u".dib", eCodecRGB, {8}},
                           {u".gif", eCodecPalette, {8}},
                           {u".jb2", eCodecGray, {1}},
                           {u".jpx", eCodecGray, {1, 4}},
                           {u".jpx", eCodecPalette, {8}},
                           {u".pnm", eCodecGray, {1, 8}},
                           {u".pnm", eCodecRGB, {8}}};
    for (const CCase& one : cases) {
        for (const std::uint32_t bits : one.depths) {
            CCodecImage image = MakeImage(one.model, bits), found;
            // The samples are compared exactly, so a codec that could trade detail for size must
            // not do so here.
            image.quality = 100;
            const Bytes rows = MakeRows(image);
            EXPECT_EQ(ReadFile(one.name, WriteFile(one.name, image, rows), &found), rows)
                << CCodec::Create(nullptr, one.name)->GetName() << " " << one.model << " " << bits;
            EXPECT_EQ(found.colorModel, image.colorModel);
            EXPECT_EQ(found.palette, image.palette);
        }
    }
}

// Close has to report failure both for a file with no image and for one whose image broke off.
// Here 1 of 11 rows is written, so EndImage fails and Close must fail after it.
TEST(Codecs, NoFileIsCompleteWithoutItsImages) {
    const CCodecImage image = MakeImage(eCodecGray, 1);
    const Bytes rows = MakeRows(image);
    for (const auto* name :
         {u".tif", u".png", u".bmp", u".gif", u".jb2", u".jpx", u".pnm", u".eps", u".jpg"}) {
        const auto codec = CCodec::Create(nullptr, name);
        ASSERT_TRUE(codec->OpenWrite(BSE::MakeObject<BSE::CMemoryStream>()));
        EXPECT_FALSE(codec->Close());
        // The same codec is opened again after the failed Close, so an earlier failure must not
        // stick to it.
        codec->OpenWrite(BSE::MakeObject<BSE::CMemoryStream>());
        codec->image = image;
        ASSERT_TRUE(codec->StartImage());
        EXPECT_TRUE(codec->WriteRow(rows.data()));
        EXPECT_FALSE(codec->EndImage());
        EXPECT_FALSE(codec->Close());
    }
}

TEST(Codecs, SeveralImagesMakePages) {
    for (const auto* name : {u".tif", u".jb2", u".png"}) {
        const auto file = BSE::MakeObject<BSE::CMemoryStream>();
        const auto codec = CCodec::Create(nullptr, name);
        CCodecImage image = MakeImage(eCodecGray, 1);
        ASSERT_TRUE(codec->OpenWrite(file));
        std::vector<Bytes> pages;
        // The widths are 40, 48 and 56, so a page that is read with the description of another one
        // gets the wrong row size.
        for (; pages.size() < 3; image.width += 8) {
            const Bytes rows = MakeRows(image);
            if (!WriteImage(*codec, image, rows)) break;
            pages.push_back(rows);
        }
        // A PNG file holds one image, so the second WriteImage is refused and the loop ends with
        // one page. That refusal must leave the first image intact, for Close still has to
        // succeed.
        EXPECT_EQ(pages.size(), codec->GetName() == "PNG" ? 1u : 3u);
        EXPECT_TRUE(codec->Close());
        ASSERT_TRUE(codec->OpenRead(file));
        ASSERT_EQ(codec->GetImageCount(), pages.size());
        // Read from the last to the first: ReadImage must reach any page, not just the next one.
        // Images count from 1, the vector from 0.
        for (std::uint32_t i = codec->GetImageCount(); i > 0; --i) {
            ASSERT_TRUE(codec->ReadImage(i));
            EXPECT_EQ(ReadRows(*codec), pages[i - 1]);
        }
    }
}

// Readers take the samples behind an Adobe marker for complements.
TEST(Codecs, InksOfJPEGFilesAreNoNegative) {
    CCodecImage image = MakeImage(eCodecCMYK, 8), found;
    const Bytes rows(std::size_t{image.width} * 4 * image.height, 10);
    const Bytes file = WriteFile(u".jpg", image, rows);
    const Bytes marker = MakeText("Adobe");
    EXPECT_NE(std::search(file.begin(), file.end(), marker.begin(), marker.end()), file.end());
    const Bytes back = ReadFile(u".jpg", file, &found);
    ASSERT_EQ(back.size(), rows.size());
    // JPEG loses a little, hence the tolerance of 2. Samples left as complements would come back
    // near 245, that is 255 - 10. The flag is set although the samples themselves come back as
    // they were given.
    EXPECT_NEAR(back[0], 10, 2);
    EXPECT_TRUE(found.isCMYKInverted);
}

TEST(Codecs, TransparencyLiesOnWhiteInJPEGFiles) {
    for (const auto* name : {u".jpg", u".tif"}) {
        CCodecImage image = MakeImage(eCodecRGBAlpha, 8), found;
        image.compression = eComprJPEG;
        Bytes rows(std::size_t{image.width} * 4 * image.height, 0); // invisible black
        // With alpha 0 the black must vanish, leaving white at 255 or, after JPEG's losses, just
        // below. If the file can't be read, at(0) throws instead of reaching into an empty vector.
        EXPECT_GT(ReadFile(name, WriteFile(name, image, rows), &found).at(0), 252);
        EXPECT_EQ(found.components, 3u);
    }
}

TEST(Codecs, AnymapsMayBeText) {
    // Samples are expected as gray values. In P1 a 1 is black, so 011 turns into 100, or 0x80, and
    // 100 into 0x60. A maximum of 15 gives 4 bits a sample, so 3 and 15 make 0x3F; a maximum of
    // 100 is scaled to 8 bits, so 50 becomes 127.5, rounded to 128. Samples above the maximum,
    // missing samples and numbers too large for 32 bits are refused. The image of 2000000000 x
    // 2000000000 must be refused before ReadRows tries to allocate its rows.
    const struct {
        std::string_view file;
        Bytes rows;
    } cases[] = {{"P1 3 2 011\n100", {0x80, 0x60}}, // the digits needn't stand apart
                 {"P2\n# a comment\n2 1 15\n3 15", {0x3F}},
                 {"P2 3 1 100 0 50 100", {0, 128, 255}},
                 {"P5 1 1 65535\n\x12\x34", {0x12, 0x34}},
                 {"P5 2 1 1\n\1\2", {}},
                 {"P2 2 1 1 0 1", {0x40}}, // unlike in bitmaps, 1 is white
                 {"P3 1 1 255 1 2", {}},
                 {"P2 1 1 15 16", {}},
                 {"P5 2000000000 2000000000 255 1", {}},
                 {"P2 2 2 99999999999 1", {}},
                 {"P7 1 1 255 1", {}}};
    for (const auto& one : cases) EXPECT_EQ(ReadFile(u".pnm", MakeText(one.file)), one.rows) << one.file;
}

// The header of a bitmap of 3 x 2 pixels and what a test changes there.
Bytes MakeBitmap(std::uint32_t bits, std::uint32_t compression, const Bytes& data, std::uint32_t height = 2,
                 std::uint32_t colors = 0) {
    // A DIB has no file header, so the data start with the 40 bytes of the information header: its
    // own size, then the width 3. Numbers are stored with the low byte first.
    Bytes file = {40, 0, 0, 0, 3, 0, 0, 0};
    const auto add = [&file](std::uint32_t value, int size) {
        for (; size > 0; --size, value >>= 8) file.push_back(static_cast<unsigned char>(value));
    };
    add(height, 4), add(1, 2), add(bits, 2), add(compression, 4);
    add(0, 12), add(colors, 4), add(0, 4);
    // No colour count means a full palette of 4 bytes a colour, so 64 bytes for 4 bits and 1024
    // for 8. Without it the reader would take the pixels for colours.
    if (bits <= 8) add(0, 4 << bits > 64 ? 1024 : 4 << bits);
    file.insert(file.end(), data.begin(), data.end());
    return file;
}

TEST(Codecs, BitmapsHaveManyForms) {
    // Rows are stored from the bottom up and filled to a multiple of 4 bytes, so 1 2 3 over 4 5 6
    // is stored as 4 5 6 0 1 2 3 0. A negative height turns the order round; 0x80000000 is
    // refused, since its positive counterpart doesn't fit in 32 signed bits. In the first case
    // with runs, 0 3 announces three literal pixels and a filling byte, 0 0 ends the row, 9 7 asks
    // for nine pixels but is cut at the third, and 0 1 ends the image.
    const Bytes rows = {1, 2, 3, 4, 5, 6}, stored = {4, 5, 6, 0, 1, 2, 3, 0};
    const struct {
        const char* what;
        Bytes file;
        Bytes rows;
    } cases[] = {
        {"from the bottom", MakeBitmap(8, 0, stored), rows},
        {"from the top", MakeBitmap(8, 0, {1, 2, 3, 0, 4, 5, 6, 0}, static_cast<std::uint32_t>(-2)), rows},
        {"runs, one of them too long",
         MakeBitmap(8, 1, {0, 3, 4, 5, 6, 0, 0, 0, 9, 7, 0, 1}),
         {7, 7, 7, 4, 5, 6}},
        {"runs of two colours",
         MakeBitmap(4, 2, {3, 0x12, 0, 0, 0, 3, 0x45, 0x60, 0, 1}),
         {0x45, 0x60, 0x12, 0x10}},
        {"5 bits a colour",
         MakeBitmap(16, 0, {0, 0x7C, 0xE0, 3, 31, 0, 0, 0}, 1),
         {255, 0, 0, 0, 255, 0, 0, 0, 255}},
        {"rows are missing", MakeBitmap(8, 0, {1, 2, 3, 0}), {}},
        {"the least height there is", MakeBitmap(8, 0, stored, 0x80000000), {}},
        {"colours without number", MakeBitmap(24, 0, stored, 2, 0xFFFFFFFF), {}},
        {"masks are missing", MakeBitmap(32, 3, {}), {}},
    };
    for (const auto& one : cases) EXPECT_EQ(ReadFile(u".dib", one.file), one.rows) << one.what;
}

// An image of one colour in a GIF file.
void AddFrame(Bytes& file, std::uint8_t left, std::uint8_t top, std::uint8_t side, std::uint8_t color) {
    // Position and size are 16 bits each, low byte first, and the last 0 means no palette of its
    // own. What the encoder writes follows directly, so it has to supply the code size and the
    // blocks too.
    file.insert(file.end(), {0x2C, left, 0, top, 0, side, 0, side, 0, 0});
    const auto data = BSE::MakeObject<BSE::CMemoryStream>();
    const auto output = BSE::MakeObject<BSE::CBufferedOutputStream>(data);
    GIF::CLZWEncoder encoder(*output, 8);
    for (int i = 0; i < side * side; ++i) encoder.Write(color);
    // The encoder is finished first, because its last codes still go into the buffered output,
    // which then passes them to the memory stream.
    EXPECT_TRUE(encoder.Finish() && output->Finish());
    const Bytes coded = GetBytes(data);
    file.insert(file.end(), coded.begin(), coded.end());
}

TEST(Codecs, GIFImagesAreDrawnOverEachOther) {
    Bytes file = MakeText("GIF89a");
    // The screen is 2 x 2 pixels and has no global palette.
    file.insert(file.end(), {2, 0, 2, 0, 0, 0, 0});
    AddFrame(file, 0, 0, 2, 5);
    file.insert(file.end(), {0x21, 0xF9, 4, 1, 0, 0, 9, 0}); // 9 is transparent
    AddFrame(file, 0, 0, 2, 9);
    AddFrame(file, 1, 1, 2, 7); // reaches beyond the screen
    const auto codec = CCodec::Create(nullptr, u".gif");
    ASSERT_TRUE(codec->OpenRead(MakeFile(file)));
    ASSERT_EQ(codec->GetImageCount(), 3u);
    ASSERT_TRUE(codec->ReadImage(3));
    // All images share a canvas of 3 x 3, large enough for the frame at 1,1 that leaves the
    // screen; pixels no frame touches are 0. The transparent frame keeps the 5s beneath it. Image
    // 2 is asked for after image 3, so going back must not leave the 7s on the canvas.
    EXPECT_EQ(ReadRows(*codec), Bytes({5, 5, 0, 5, 7, 7, 0, 7, 7}));
    ASSERT_TRUE(codec->ReadImage(2));
    EXPECT_EQ(codec->image.transparentIndex, 9);
    EXPECT_EQ(ReadRows(*codec), Bytes({5, 5, 0, 5, 5, 0, 0, 0, 0}));
    // The cut falls into the data of the last frame. The file still opens, and only reading that
    // frame fails.
    file.resize(file.size() - 4);
    ASSERT_TRUE(codec->OpenRead(MakeFile(file)));
    EXPECT_FALSE(codec->ReadImage(3));
}

// IOCA: an image of 8 x 2 pixels in plain bits, the second one coded in an unknown way.
TEST(Codecs, ImagesOfPrintStreamsArePagesOfTIFFFiles) {
    Bytes segment = {0x70, 0};
    for (const unsigned char compression : {0x03, 0x83})
        segment.insert(segment.end(),
                       {0x91, 0, 0x94,        9, 0,    0x07, 0xD0, 0x07, 0xD0, 0,    8,    0, 2,
                        0x95, 2, compression, 1, 0xFE, 0x92, 0,    2,    0xF0, 0x01, 0x93, 0});
    // The length of a record counts its 8 bytes of header but not the leading 0x5A, hence size + 8
    // below.
    Bytes document = {0x5A, 0, 8, 0xD3, 0xA8, 0xA8, 0, 0, 0};
    // The segment has 2 + 2 * 25 = 52 bytes, so the cut at 26 parts the 0x93 of the first image
    // from the 0 behind it. The reader must join the data of both records before it looks for the
    // parts of an image.
    const std::size_t half = segment.size() / 2;
    for (const std::size_t start : {std::size_t{0}, half}) {
        const std::size_t size = start == 0 ? half : segment.size() - half;
        document.insert(document.end(),
                        {0x5A, 0, static_cast<unsigned char>(size + 8), 0xD3, 0xEE, 0xFB, 0, 0, 0});
        document.insert(document.end(), &segment[start], &segment[start] + size);
    }
    for (const Bytes& file : {segment, document}) {
        CCodecImage image;
        // A 1 is black in these images and white in gray samples, so F0 01 comes back as 0F FE.
        // The resolution 0x07D0 is 2000 for ten inches, that is 200 dpi.
        EXPECT_EQ(ReadFile(u".tif", file, &image), Bytes({0x0F, 0xFE}));
        EXPECT_EQ(image.resolutionX, 200);
    }
}

TEST(Codecs, RadiographsAreKnownByTheirBrightness) {
    // Roughly what hospitals have: few dark pixels, most of them a little below the middle.
    const double usual[][2] = {{10, 139},  {50, 273}, {107, 426}, {150, 270},
                               {200, 120}, {243, 68}, {254, 95}};
    Bytes rows(8 * 1000, 0);
    // Between two points the count is interpolated: brightness 30 lies halfway from 139 to 273 and
    // gets 206 pixels. The end of each stretch is left out, so a corner such as 50 is counted
    // once, by the next stretch.
    for (std::size_t i = 1; i < std::size(usual); ++i)
        for (double x = usual[i - 1][0]; x < usual[i][0]; ++x) {
            const double part = (x - usual[i - 1][0]) / (usual[i][0] - usual[i - 1][0]);
            const double count = usual[i - 1][1] + part * (usual[i][1] - usual[i - 1][1]);
            rows.insert(rows.end(), static_cast<std::size_t>(count), static_cast<unsigned char>(x));
        }
    CCodecImage image = MakeImage(eCodecGray, 8);
    image.width = 100;
    image.height = static_cast<std::uint32_t>(rows.size() / 100);
    // Drops the pixels that don't fill a last row of 100.
    rows.resize(std::size_t{image.height} * 100);
    // IsXRayImage is asked before the rows are read, and afterwards all of them must still arrive
    // unchanged.
    const auto isXRay = [&image](const Bytes& samples) {
        const auto codec = CCodec::Create(nullptr, u".png");
        return codec->OpenRead(MakeFile(WriteFile(u".png", image, samples))) && codec->ReadImage(1) &&
               codec->IsXRayImage() && ReadRows(*codec) == samples;
    };
    EXPECT_TRUE(isXRay(rows));
    EXPECT_FALSE(isXRay(Bytes(rows.size(), 128)));
}

} // namespace
