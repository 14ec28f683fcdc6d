/*
 * Tests reading, writing and copying TIFF documents. For damaged or unusual input, MakeFile and
 * DescribeImage spell a file in memory, and ReadSamples gives what the opened document makes of
 * it, with an empty result for a refused image. For writing, a test fills the format and samples
 * of a page, calls Write on it and Finish on the document, and then opens the same memory for
 * reading. Copies go through a copier between two such documents.
 */
#include "base/streams/memory.h"
#include "common/byteorder.h"
#include "imaging/tiff/documentcopier.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <tuple>

namespace {

using namespace TIFF;
using Bytes = std::vector<unsigned char>;
using CMemoryPtr = BSE::CObjectPtr<BSE::CMemoryStream>;

TEST(Tiff, OtherProgramsAgree) {
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/judgetiff.py " KALVEX_BUILD_DIR "/imgtool"), 0);
}

struct CTag {
    std::uint16_t tag, type;
    std::uint32_t count, value;
};

// A file with one directory behind the header, then `rest`.
Bytes MakeFile(std::vector<CTag> tags, const Bytes& rest = {}, std::uint32_t next = 0) {
    Bytes file = {'I', 'I', 42, 0, 8, 0, 0, 0};
    const auto add = [&file]<typename T>(T value) {
        file.resize(file.size() + sizeof value);
        common::StoreLittleEndian(file.data() + file.size() - sizeof value, value);
    };
    add(static_cast<std::uint16_t>(tags.size()));
    // The offset at which `rest` begins: header, number of tags, 12 bytes for each tag and the
    // link to the next directory. The eight tags of DescribeImage give 8 + 2 + 96 + 4 = 110.
    const auto end = static_cast<std::uint32_t>(8 + 2 + tags.size() * 12 + 4);
    for (const CTag& tag : tags) {
        add(tag.tag);
        add(tag.type);
        add(tag.count);
        // Offsets of strips and fractions are given relative to `rest`, so a test needn't know the
        // size of the directory. Others, such as those of sub-images, are written as they stand.
        const bool isOffset = tag.tag == kStripOffsets || tag.type == 5; // fractions don't fit into a tag
        add(isOffset ? end + tag.value : tag.value);
    }
    add(next);
    file.insert(file.end(), rest.begin(), rest.end());
    return file;
}

// One strip, `length` bytes behind the directory, that claims more than it has where a test wants that.
std::vector<CTag> DescribeImage(std::uint32_t width, std::uint32_t height, std::uint32_t samples,
                                std::uint32_t photometric, std::uint32_t length) {
    // Compression has to stay the fourth entry, because a test changes tags[3]. The strip offset 0
    // means the first byte of `rest`.
    return {{kImageWidth, 4, 1, width},        {kImageLength, 4, 1, height},
            {kBitsPerSample, 3, 1, 8},         {kCompression, 3, 1, 1},
            {kStripOffsets, 4, 1, 0},          {kPhotometricInterpretation, 3, 1, photometric},
            {kSamplesPerPixel, 3, 1, samples}, {kStripByteCounts, 4, 1, length}};
}

BSE::CObjectPtr<CDocument> Open(const Bytes& file) {
    return BSE::MakeObject<CDocument>(BSE::MakeObject<BSE::CMemoryStream>(file), CDocument::Mode::Read,
                                      nullptr);
}

BSE::CObjectPtr<CDocument> Open(const CMemoryPtr& file) {
    return BSE::MakeObject<CDocument>(file, CDocument::Mode::Read, nullptr);
}

// Gives nothing for a null image, a missing stream or a read that fails on the way, so the first
// part of a broken picture doesn't pass for samples.
Bytes ReadSamples(CImage* image) {
    Bytes samples;
    const BSE::CByteStreamPtr stream = image ? image->GetSampleStream() : nullptr;
    if (!stream || !stream->ReadToEnd(samples)) return {};
    return samples;
}

// The height follows from the samples: 64 of them at a width of 8 make 8 rows. Tests that want
// another height or colour model have to set it after this call.
void FillGray(CImage& image, const Bytes& samples, std::uint32_t width) {
    image.SetColorModel(ColorModel::Gray);
    image.format.width = width;
    image.format.height = static_cast<std::uint32_t>(samples.size()) / width;
    image.SetSamples(BSE::MakeObject<BSE::CMemoryStream>(samples));
}

TEST(Tiff, ChainsOfPagesEndWhereTheyLeadNowhere) {
    const std::vector<CTag> tags = DescribeImage(1, 1, 1, 1, 1);
    const auto end = static_cast<std::uint32_t>(MakeFile(tags).size());
    // This directory has room for all of the 501 tags that it announces, so a lack of bytes can't
    // be what ends the chain. It becomes the `rest` of a file and thus stands at `end`.
    Bytes crowded(2 + 501 * 12 + 4);
    common::StoreLittleEndian(crowded.data(), std::uint16_t{501});
    const std::tuple<const char*, Bytes, std::uint32_t> cases[] = {
        {"one page", MakeFile(tags, {7}), 1},
        {"a page after itself", MakeFile(tags, {7}, 8), 1},
        {"a directory of 501 tags", MakeFile(tags, crowded, end), 1},
        {"a link behind the end", MakeFile(tags, {7}, 1'000'000), 1},
        {"BigTIFF",
         [&] {
             Bytes file = MakeFile(tags, {7});
             file[2] = 43;
             return file;
         }(),
         0},
        {"no directory", MakeFile({}), 0},
    };
    for (const auto& [name, file, count] : cases) {
        const auto document = Open(file);
        EXPECT_EQ(document->GetPageCount(), count) << name;
        EXPECT_EQ(document->IsValid(), count > 0) << name;
        EXPECT_EQ(document->GetPage(1).IsValid(), count > 0) << name;
        EXPECT_FALSE(document->GetPage(count + 1)) << name;
    }
}

// Whatever a small file claims, it costs little and isn't taken for a picture.
TEST(Tiff, ClaimsBeyondTheFileAreRefused) {
    // Replaces the tag of the same number, so that the directory doesn't have it twice, or else
    // adds it at the end.
    const auto with = [](std::vector<CTag> tags, CTag change) {
        for (CTag& tag : tags)
            if (tag.tag == change.tag) return tag = change, tags;
        tags.push_back(change);
        return tags;
    };
    const std::vector<CTag> tags = DescribeImage(4, 2, 1, 1, 8);
    // The unchanged image has to be readable, or the empty results below would prove nothing.
    ASSERT_EQ(ReadSamples(Open(MakeFile(tags, Bytes(8, 5)))->GetPage(1).Get()), Bytes(8, 5));
    // Each case changes one tag of an image that needs 4 * 2 = 8 bytes and has them. A strip
    // length of 7 is a single byte short.
    const std::pair<const char*, CTag> cases[] = {
        {"width", {kImageWidth, 4, 1, 0xFFFFFFFF}},
        {"height", {kImageLength, 4, 1, 0xFFFFFFFF}},
        {"samples", {kSamplesPerPixel, 3, 1, 65535}},
        {"depth", {kBitsPerSample, 4, 1, 0xFFFFFFFF}},
        {"strips", {kStripOffsets, 4, 0xFFFFFFFF, 0}},
        {"strip length", {kStripByteCounts, 4, 1, 7}},
        {"unknown compression", {kCompression, 3, 1, 99}},
        {"old JPEG without tables", {kCompression, 3, 1, 6}},
        {"floating point", {kSampleFormat, 3, 1, 3}},
        {"a transparency mask of 8 bits", {kPhotometricInterpretation, 3, 1, 7}},
    };
    for (const auto& [name, change] : cases)
        EXPECT_TRUE(ReadSamples(Open(MakeFile(with(tags, change), Bytes(8, 5)))->GetPage(1).Get()).empty())
            << name;
    // Both sides are multiples of 16, as TIFF wants them. Multiplied in 32 bits, they would wrap
    // around to an area of just 256.
    std::vector<CTag> tiled =
        with(with(tags, {kTileWidth, 4, 1, 0xFFFFFFF0}), {kTileLength, 4, 1, 0xFFFFFFF0});
    EXPECT_TRUE(ReadSamples(Open(MakeFile(tiled, Bytes(8, 5)))->GetPage(1).Get()).empty());
}

// Without JPEG, pixels share their chroma samples; the last units reach beyond the image.
TEST(Tiff, SubsampledColorsBecomeRGB) {
    std::vector<CTag> tags = DescribeImage(3, 1, 3, 6, 12);
    tags.push_back({kYCbCrSubSampling, 3, 2, 2 | 2 << 16});
    // A unit has 2 * 2 brightness samples, then Cb and Cr. Three pixels need two units, of which
    // the second row and the fourth column are padding.
    const Bytes units = {100, 110, 0, 0, 128, 128, 128, 0, 0, 0, 128, 255};
    // The third pixel has Y 128, Cb 128 and Cr 255: red is 128 + 1.402 * 127, cut to 255, green is
    // 128 - 0.714 * 127 = 37, and blue stays 128.
    const Bytes expected = {100, 100, 100, 110, 110, 110, 255, 37, 128};
    EXPECT_EQ(ReadSamples(Open(MakeFile(tags, units))->GetPage(1).Get()), expected);

    // In video, black is 16 and white 235.
    Bytes video = {16, 235, 0, 0, 128, 128, 126, 0, 0, 0, 128, 128};
    // Black and white for Y, Cb and Cr, as fractions with the denominator 1. They follow the 12
    // bytes of the units, which is the offset that the tag gets below.
    for (const unsigned char number : {16, 235, 128, 240, 128, 240}) {
        const unsigned char fraction[] = {number, 0, 0, 0, 1, 0, 0, 0};
        video.insert(video.end(), std::begin(fraction), std::end(fraction));
    }
    tags.push_back({kReferenceBlackWhite, 5, 6, 12});
    // A brightness of 126 becomes (126 - 16) * 255 / 219 = 128.
    const Bytes whole = {0, 0, 0, 255, 255, 255, 128, 128, 128};
    EXPECT_EQ(ReadSamples(Open(MakeFile(tags, video))->GetPage(1).Get()), whole);
}

// Writers forget tags that others can't do without.
TEST(Tiff, MissingTagsAreWorkedOut) {
    std::vector<CTag> tags = DescribeImage(4, 2, 1, 1, 8);
    std::erase_if(tags,
                  [](const CTag& tag) { return tag.tag == kStripByteCounts || tag.tag == kCompression; });
    EXPECT_EQ(ReadSamples(Open(MakeFile(tags, Bytes(8, 5)))->GetPage(1).Get()), Bytes(8, 5));
}

// In nine bits each, from the lowest on: 256, 'A', 258, 257.
TEST(Tiff, ReadsCodesThatOldWritersPackedTheOtherWay) {
    std::vector<CTag> tags = DescribeImage(3, 1, 1, 1, 5);
    tags[3].value = static_cast<std::uint32_t>(Compression::LZW);
    // 256 leaves the first byte 0 and sets the lowest bit of the second, where 'A' adds 65 << 1 =
    // 0x82 to make 0x83. 258 is used before its entry is complete, so it stands for the last
    // string and its first letter again: AA.
    const Bytes strip = {0x00, 0x83, 0x08, 0x0C, 0x08};
    EXPECT_EQ(ReadSamples(Open(MakeFile(tags, strip))->GetPage(1).Get()), Bytes(3, 'A'));
}

TEST(Tiff, MissingRowsMakeNoPage) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    CDocument output(memory, CDocument::Mode::Write, nullptr);
    for (const Compression compression : {Compression::None, Compression::LZW, Compression::JPEG}) {
        const auto page = output.CreatePage();
        FillGray(*page, Bytes(64, 1), 8);
        page->format.compression = compression;
        // The 64 samples fill 8 rows, so nothing is left for the ninth. FillGray sets the height
        // to 8, which is why this comes after it.
        page->format.height = 9;
        EXPECT_FALSE(page->Write());
    }
    const auto page = output.CreatePage();
    FillGray(*page, Bytes(64, 1), 8);
    EXPECT_TRUE(page->Write());
    EXPECT_TRUE(output.Finish());
    EXPECT_EQ(Open(memory)->GetPageCount(), 1u);
}

// Other readers want no strip that fills their memory.
TEST(Tiff, LargeImagesHaveManyStrips) {
    constexpr std::uint32_t width = 400'000, height = 50;
    Bytes samples(std::size_t{width} * height);
    // Runs of 1000 equal bytes suit PackBits. Each row begins 400 values further than the one
    // before, 144 modulo 256, so neighbouring rows differ and a wrong order would show.
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<unsigned char>(i / 1000);
    for (const Compression compression : {Compression::None, Compression::PackBits}) {
        const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
        CDocument output(memory, CDocument::Mode::Write, nullptr);
        const auto page = output.CreatePage();
        FillGray(*page, samples, width);
        page->format.compression = compression;
        ASSERT_TRUE(page->Write() && output.Finish());
        const auto document = Open(memory);
        const auto found = document->GetPage(1);
        EXPECT_GT(found->GetStorage().blocks.size(), 10u);
        EXPECT_TRUE(ReadSamples(found.Get()) == samples);
    }
}

// A page with three layers below it, chained, as splitting a scan makes them.
TEST(Tiff, LayersAndTagsSurviveWritingAndCopying) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    CDocument output(memory, CDocument::Mode::Write, nullptr);
    BSE::CObjectPtr<CImage> next;
    // Written from the last layer to the first, since an image is told its successor before it is
    // written. In the end `next` is layer 1, the head of the chain, which is all that the page has
    // to name.
    for (unsigned char layer = 3; layer > 0; --layer) {
        const auto image = BSE::MakeObject<CImage>(output);
        FillGray(*image, Bytes(6, layer), 3);
        image->format.newSubfileType = 16;
        image->format.imageLayer = {layer, 1};
        if (next) {
            ASSERT_TRUE(image->SetNextImage(*next));
        }
        ASSERT_TRUE(image->Write());
        next = image;
    }
    const auto page = output.CreatePage();
    FillGray(*page, Bytes(20, 9), 5);
    page->format.resolutionX = page->format.resolutionY = 300;
    page->format.pageNumber = 4;
    ASSERT_TRUE(page->AddSubImage(*next));
    const Bytes xmp = {'<', 'x', '/', '>', '\n'}, icc = {1, 2, 3};
    ASSERT_TRUE(page->SetXMP(BSE::MakeObject<BSE::CMemoryStream>(xmp)));
    ASSERT_TRUE(page->SetICCProfile(BSE::MakeObject<BSE::CMemoryStream>(icc)));
    ASSERT_TRUE(page->Write());
    ASSERT_TRUE(output.Finish());

    const auto copied = BSE::MakeObject<BSE::CMemoryStream>();
    const auto copy = BSE::MakeObject<CDocument>(copied, CDocument::Mode::Write, nullptr);
    CDocumentCopier copier(copy);
    ASSERT_TRUE(copier.Copy(*Open(memory), 1, -1));
    // The second copy stands elsewhere in the output than the first, so the links to its layers
    // have to be set anew.
    ASSERT_TRUE(copier.Copy(*Open(memory), 1, -1));
    ASSERT_TRUE(copy->Finish());

    const auto input = Open(copied);
    ASSERT_EQ(input->GetPageCount(), 2u);
    for (std::uint32_t number = 1; number <= 2; ++number) {
        const auto read = input->GetPage(number);
        EXPECT_EQ(ReadSamples(read.Get()), Bytes(20, 9));
        EXPECT_EQ(read->format.resolutionX, 300);
        EXPECT_EQ(read->format.pageNumber, static_cast<std::int32_t>(number - 1));
        Bytes tag;
        EXPECT_TRUE(read->GetXMP()->ReadToEnd(tag) && tag == xmp);
        tag.clear();
        EXPECT_TRUE(read->GetICCProfile()->ReadToEnd(tag) && tag == icc);
        unsigned char layer = 0;
        for (auto image = read->GetSubImage(0); image; image = image->GetNextImage()) {
            EXPECT_EQ(ReadSamples(image.Get()), Bytes(6, ++layer));
            EXPECT_EQ(image->format.imageLayer[0], layer);
        }
        // A chain that breaks off early just ends the loop, so the number of layers is checked,
        // too.
        EXPECT_EQ(layer, 3);
    }
}

// Pages can come from elsewhere, such as images of a PDF file.
class CDrawing final : public CDocument {
public:
    // The overridden methods supply what a page of a file would get from its directory: 4 * 4 = 16
    // samples and XMP as the one tag.
    class CDrawnPage final : public CPage {
    public:
        explicit CDrawnPage(CDocument& document) : CPage(document) {
            SetColorModel(ColorModel::Gray);
            format.width = format.height = 4;
        }
        BSE::CByteStreamPtr GetSampleStream() override {
            return BSE::MakeObject<BSE::CMemoryStream>(Bytes(16, 3));
        }
        BSE::CByteStreamPtr GetTag(std::uint16_t tag) override {
            return tag == kXMP ? BSE::MakeObject<BSE::CMemoryStream>(Bytes(9, 'x')) : nullptr;
        }
    };

    CDrawing() : CDocument(nullptr, Mode::Read, nullptr) {}
    std::uint32_t GetPageCount() override { return 1; }
    BSE::CObjectPtr<CPage> GetPage(std::uint32_t) override { return BSE::MakeObject<CDrawnPage>(*this); }
};

TEST(Tiff, PagesWithoutAFileCanBeCopied) {
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    const auto output = BSE::MakeObject<CDocument>(memory, CDocument::Mode::Write, nullptr);
    CDrawing drawing;
    ASSERT_TRUE(CDocumentCopier(output).Copy(drawing, 1, -1) && output->Finish());
    const auto input = Open(memory);
    const auto page = input->GetPage(1);
    EXPECT_EQ(ReadSamples(page.Get()), Bytes(16, 3));
    EXPECT_TRUE(page->GetXMP());
}

// Sub-images that contain themselves.
TEST(Tiff, LoopsOfSubImagesArentCopied) {
    std::vector<CTag> tags = DescribeImage(1, 1, 1, 1, 1);
    // MakeFile writes this offset unchanged, and 8 is the directory that holds the tag.
    tags.push_back({kSubIFDs, 4, 1, 8});
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    for (const std::uint32_t next : {0u, 8u}) {
        CDocumentCopier copier(BSE::MakeObject<CDocument>(memory, CDocument::Mode::Write, nullptr));
        EXPECT_FALSE(copier.Copy(*Open(MakeFile(tags, {7}, next)), 1, 1));
    }
}

// Old JPEG images that we write hold a whole stream; others leave the tables to the tags.
TEST(Tiff, OldJPEGIsPutTogetherFromItsTags) {
    Bytes pixels;
    // A row has 120 bytes, so a value depends on row and channel alone and reaches at most 29 * 5
    // + 60 = 205. Such smooth areas lose little in JPEG.
    for (int i = 0; i < 40 * 30 * 3; ++i)
        pixels.push_back(static_cast<unsigned char>(i / 120 * 5 + i % 3 * 30));
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    CDocument output(memory, CDocument::Mode::Write, nullptr);
    const auto page = output.CreatePage();
    FillGray(*page, pixels, 40);
    page->SetColorModel(ColorModel::RGB);
    page->format.height = 30;
    page->format.compression = Compression::OldJPEG;
    ASSERT_TRUE(page->Write() && output.Finish() && memory->Rewind());
    Bytes file;
    ASSERT_TRUE(memory->ReadToEnd(file));
    const Bytes whole = ReadSamples(Open(file)->GetPage(1).Get());
    ASSERT_EQ(whole.size(), pixels.size());
    for (std::size_t i = 0; i < whole.size(); ++i) ASSERT_NEAR(whole[i], pixels[i], 12);

    const std::uint32_t directory = page->GetOffset();
    // Entries follow the number of tags every 12 bytes, with the tag first and its value at byte
    // 8. Once the offset of the whole stream is 0, the image has to be put together from the other
    // tags.
    for (std::size_t i = directory + 2; i + 12 < file.size(); i += 12)
        if (common::LoadLittleEndian<std::uint16_t>(&file[i]) == kJPEGInterchangeFormat)
            common::StoreLittleEndian(&file[i + 8], std::uint32_t{0});
    // The coded data is the same both times, so the pixels have to agree exactly and not just
    // nearly.
    EXPECT_EQ(ReadSamples(Open(file)->GetPage(1).Get()), whole);
}

} // namespace
