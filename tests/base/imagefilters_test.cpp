// JPEG, JBIG2 and JPEG 2000 images: what headers say and callers know, cut and hostile data, and failures
// that must reach the caller.
#include "base/errorcodes.h"
#include "base/filters/dct.h"
#include "base/filters/exif.h"
#include "base/filters/jbig2.h"
#include "base/filters/jpx.h"
#include "base/streams/memory.h"
#include "tests/base/filterdoubles.h"
#include "tests/codecs/jbig2/streams.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace {

using namespace BSE;

TEST(ImageFilters, OtherProgramsAgree) {
    // Both macros have to be string literals, since they are joined with their neighbours at
    // compile time. The script gets the path of imagetool as its argument and reports agreement by
    // exit status 0.
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/judgeimages.py " KALVEX_BUILD_DIR "/imagetool"), 0);
}

// Smooth, so that lossy coding stays close.
Bytes MakePixels(std::uint32_t width, std::uint32_t height, std::uint32_t components) {
    // Samples are interleaved, one byte each. At 60 by 40 with four components the greatest is 20
    // + 59 * 4 / 2 + 39 = 177, so nothing wraps; in wider images the cast wraps at 256 and leaves
    // hard edges, so those tests don't compare with the original pixels.
    Bytes pixels;
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t x = 0; x < width; ++x)
            for (std::uint32_t c = 0; c < components; ++c)
                pixels.push_back(static_cast<unsigned char>(20 + x * (c + 1) / 2 + y));
    return pixels;
}

CDCTParameters DctParameters(std::uint32_t width, std::uint32_t height, std::uint32_t components) {
    CDCTParameters parameters;
    parameters.Width = width;
    parameters.Height = height;
    parameters.Components = components;
    parameters.ColorSpace = components == 1   ? DCTColorSpace::Gray
                            : components == 3 ? DCTColorSpace::RGB
                                              : DCTColorSpace::CMYK;
    // The limits on differences in the tests below count on this high quality; a lower one would
    // need wider limits.
    parameters.Quality = 95;
    return parameters;
}

Bytes EncodeJpeg(const Bytes& pixels, const CDCTParameters& parameters) {
    const auto target = MakeObject<CBufferStream>();
    const auto encoder = MakeObject<CDCTEncodeFilter>(target, parameters, nullptr);
    EXPECT_TRUE(encoder->WriteAll(pixels.data(), pixels.size()));
    // Finish has to come before the buffer is taken, because the encoder may hold back data until
    // then.
    EXPECT_TRUE(encoder->Finish());
    return target->GetBuffer();
}

struct Decoded {
    Bytes rows;
    std::vector<std::uint32_t> errors;
};

template <typename Filter, typename Parameters>
Decoded Decode(const Bytes& coded, Parameters* parameters) {
    // Declared before the decoder, so that it is destroyed after it: the decoder holds a pointer
    // to it.
    CErrorRecorder errors;
    Decoded result;
    const auto decoder = MakeObject<Filter>(MakeObject<CMemoryStream>(coded), parameters, &errors);
    // The result is not checked here, because many callers pass damaged data on purpose. They
    // judge by the rows that came and the codes that were recorded.
    decoder->ReadToEnd(result.rows);
    result.errors = errors.codes;
    return result;
}

int GreatestDifference(const Bytes& a, const Bytes& b) {
    // Bytes differ by 255 at most, so 256 exceeds every upper limit used here and a wrong size
    // fails those checks too.
    if (a.size() != b.size()) return 256;
    int greatest = 0;
    for (std::size_t i = 0; i < a.size(); ++i) greatest = std::max(greatest, std::abs(a[i] - b[i]));
    return greatest;
}

// The position of a frame header's height; the width follows.
std::size_t FindHeight(const Bytes& jpeg, unsigned char frame) {
    // The zero is the high byte of the segment's length and makes a chance match less likely.
    // Marker, length and precision take 2 + 2 + 1 bytes, hence the 5. If there is no such marker,
    // the result is the size of the data plus 5, which is no valid index.
    const Bytes marker = {0xFF, frame, 0};
    return static_cast<std::size_t>(std::search(jpeg.begin(), jpeg.end(), marker.begin(), marker.end()) -
                                    jpeg.begin()) +
           5;
}

TEST(Dct, ColorsComeBackWhateverTheTransform) {
    for (const std::uint32_t components : {1u, 3u, 4u}) {
        for (const int transform : {-1, 0, 1, 2}) {
            CDCTParameters parameters = DctParameters(60, 40, components);
            parameters.ColorTransform = transform;
            const Bytes pixels = MakePixels(60, 40, components);
            const Bytes coded = EncodeJpeg(pixels, parameters);
            CDCTParameters found;
            // The Adobe marker of YCCK data overrules what the caller says.
            if (components == 4 && transform > 0) found.ColorTransform = 0;
            EXPECT_LE(GreatestDifference(Decode<CDCTDecodeFilter>(coded, &found).rows, pixels), 12)
                << components << " components, transform " << transform;
            EXPECT_EQ(found.Components, components);
            // Three components are stored as YCbCr unless the transform is 0, so -1 gives 1. Four
            // become YCCK, reported as 2, only for a transform above 0. Gray is 0 whatever was
            // asked.
            EXPECT_EQ(found.ColorTransform, components == 3                    ? transform != 0
                                            : components == 4 && transform > 0 ? 2
                                                                               : 0);
        }
    }
}

// Some printers show only the first of several scans. For codes of its own, an image has to be kept whole.
TEST(Dct, CmykIsBaselineAndLargeImagesArentKept) {
    constexpr std::uint32_t rows = 16;
    // The width is the greatest that libjpeg takes, which makes few rows a lot of data: 65500 * 16
    // * 4 = 4192000 bytes.
    const Bytes pixels = MakePixels(65500, rows, 4);
    for (const std::uint32_t height : {rows, 300u}) {
        CDCTParameters parameters = DctParameters(65500, height, 4);
        parameters.ColorTransform = 1;
        const auto target = MakeObject<CBufferStream>();
        const auto encoder = MakeObject<CDCTEncodeFilter>(target, parameters, nullptr);
        EXPECT_TRUE(encoder->WriteAll(pixels.data(), pixels.size()));
        // Asked before Finish. The image of 16 rows is still held back for codes of its own, so
        // less than 41920 bytes have come out; the one of 300 rows is written as it goes and has
        // passed that mark.
        EXPECT_EQ(target->GetBuffer().size() > pixels.size() / 100, height > rows);
        // Only 16 rows were written, which is all of the first image but not of the second.
        EXPECT_EQ(encoder->Finish(), height == rows);
        // The marker 0xC0 stands for a baseline frame. If the encoder chose a progressive one, the
        // search would miss it and end behind the data or at some chance match.
        EXPECT_LT(FindHeight(target->GetBuffer(), 0xC0), 1000);
    }
}

TEST(Dct, TheCallerSaysWhatDataWithoutAnAdobeMarkerMean) {
    const Bytes pixels = MakePixels(60, 40, 3);
    const Bytes coded = EncodeJpeg(pixels, DctParameters(60, 40, 3));
    CDCTParameters parameters;
    // The data were coded as YCbCr, but no marker says so. With 0 the caller claims that they are
    // RGB, and the decoder has to believe it.
    parameters.ColorTransform = 0;
    const auto decoder = MakeObject<CDCTDecodeFilter>(MakeObject<CMemoryStream>(coded), &parameters, nullptr);
    EXPECT_EQ(parameters.ColorTransform, 0);
    Bytes first, second;
    decoder->ReadToEnd(first);
    EXPECT_GT(GreatestDifference(first, pixels), 50); // YCbCr taken for RGB
    // Reading the header again must not lose what the caller said, or the second pass would
    // convert the colors and differ from the first.
    EXPECT_TRUE(decoder->Rewind());
    decoder->ReadToEnd(second);
    EXPECT_EQ(first, second);
}

TEST(Dct, TheCallerKnowsSizesThatTheHeaderCannotHold) {
    const Bytes pixels = MakePixels(60, 40, 1);
    Bytes coded = EncodeJpeg(pixels, DctParameters(60, 40, 1));
    const std::size_t height = FindHeight(coded, 0xC0);
    ASSERT_EQ(coded[height + 1], 40);
    // 0xFFFF is 65535 rows, above the 65500 that libjpeg accepts. This has to happen before the
    // insertion below, which moves the height by three bytes.
    coded[height] = coded[height + 1] = 0xFF;
    coded.insert(coded.begin(), {'\r', '\n', 0}); // before the first marker anything may stand

    CDCTParameters parameters;
    parameters.Height = 40;
    const auto decoder = MakeObject<CDCTDecodeFilter>(MakeObject<CMemoryStream>(coded), &parameters, nullptr);
    // The second round shows that Rewind puts the caller's height in place again, and that it
    // finds the image behind the leading bytes once more.
    for (int round = 0; round < 2; ++round) {
        Bytes rows;
        decoder->ReadToEnd(rows);
        EXPECT_LE(GreatestDifference(rows, pixels), 4);
        EXPECT_TRUE(decoder->Rewind());
    }

    // Without a height from the caller the one in the header counts, and it is refused.
    CDCTParameters unknown;
    EXPECT_EQ(Decode<CDCTDecodeFilter>(coded, &unknown).errors,
              (std::vector<std::uint32_t>{JPEG_E_JERR_IMAGE_TOO_BIG}));
}

// All scans of a progressive image are kept in memory: no more than the data can justify.
TEST(Dct, RefusesSizesBeyondWhatTheDataCanHold) {
    Bytes coded = EncodeJpeg(MakePixels(60, 40, 3), DctParameters(60, 40, 3));
    const std::size_t height = FindHeight(coded, 0xC0);
    // The height lies five bytes behind the start of the marker, so four bytes before it is the
    // marker's second byte: 0xC0 becomes 0xC2, a progressive frame.
    coded[height - 4] = 0xC2;
    // Only the high bytes change: 40 rows become 65320 and 60 columns 65340. Both stay below
    // 65500, so the image isn't refused for its sides but for the memory it would take.
    coded[height] = coded[height + 2] = 0xFF;
    EXPECT_EQ(Decode<CDCTDecodeFilter>(coded, static_cast<CDCTParameters*>(nullptr)).errors,
              (std::vector<std::uint32_t>{JPEG_E_JERR_NO_BACKING_STORE}));
}

TEST(Dct, ErrorsAreKnownByNameAndSayTheirValues) {
    const Bytes noImage = {0xFF, 0x11, 0, 0};
    CErrorRecorder errors;
    const auto decoder = MakeObject<CDCTDecodeFilter>(MakeObject<CMemoryStream>(noImage), nullptr, &errors);
    // The constructor reads the header already, so the failure shows before anything is read, and
    // Rewind can't repair it.
    EXPECT_FALSE(decoder->IsValid());
    EXPECT_FALSE(decoder->Rewind());
    EXPECT_EQ(errors.GetLastCode(), JPEG_E_JERR_NO_SOI);
    // The values of the two bytes must survive in a clone of the error, not just in the one that
    // was reported.
    EXPECT_EQ(errors.errors.back()->Clone()->GetMessage(),
              u"Error in DCT stream: Not a JPEG file: starts with 0xFF 0x11.");
    // Empty data are told apart from data that start with the wrong bytes.
    EXPECT_EQ(Decode<CDCTDecodeFilter>({}, static_cast<CDCTParameters*>(nullptr)).errors,
              (std::vector<std::uint32_t>{JPEG_E_JERR_INPUT_EOF}));
}

TEST(Dct, CutDataGiveTheRowsTheyHold) {
    Bytes coded = EncodeJpeg(MakePixels(300, 200, 3), DctParameters(300, 200, 3));
    const Bytes whole = Decode<CDCTDecodeFilter>(coded, static_cast<CDCTParameters*>(nullptr)).rows;
    coded.resize(coded.size() * 2 / 3);
    const Decoded cut = Decode<CDCTDecodeFilter>(coded, static_cast<CDCTParameters*>(nullptr));
    // Data that just stop are no error: the reader gets fewer rows instead.
    EXPECT_TRUE(cut.errors.empty());
    ASSERT_GT(cut.rows.size(), whole.size() / 3);
    ASSERT_LT(cut.rows.size(), whole.size());
    // A row takes 300 * 3 = 900 bytes, and only whole rows may come out.
    EXPECT_EQ(cut.rows.size() % 900, 0u);
    // Equal byte for byte, so none of the rows was filled up with made-up samples where the data
    // ended.
    EXPECT_TRUE(std::equal(cut.rows.begin(), cut.rows.end(), whole.begin()));
}

TEST(Dct, SamplesMadeUpForDamagedDataCountAsFailed) {
    Bytes coded = EncodeJpeg(MakePixels(300, 200, 3), DctParameters(300, 200, 3));
    // The undamaged round has to come first, because the damage stays in the coded data.
    for (const bool isDamaged : {false, true}) {
        if (isDamaged) coded[coded.size() / 2] = 0xFF, coded[coded.size() / 2 + 1] = 0xD9; // ends early
        const auto decoder = MakeObject<CDCTDecodeFilter>(MakeObject<CMemoryStream>(std::span(coded)),
                                                          static_cast<CDCTParameters*>(nullptr), nullptr);
        Bytes rows(300 * 190 * 3);
        // The first 190 of 200 rows. An end marker in the middle doesn't shorten the result as
        // missing data do: the rest is filled up, so the count looks right and only HasFailed
        // tells the difference.
        EXPECT_EQ(decoder->Read(rows.data(), rows.size()), rows.size());
        EXPECT_EQ(decoder->HasFailed(), isDamaged); // whoever stops here is told, too
        EXPECT_EQ(decoder->Read(rows.data(), 300 * 10 * 3), 300u * 10 * 3);
        EXPECT_EQ(decoder->HasFailed(), isDamaged);
    }
}

TEST(Dct, FinishTellsOfMissingRowsButTheDataAreComplete) {
    const Bytes pixels = MakePixels(60, 16, 1);
    const auto target = MakeObject<CBufferStream>();
    const auto encoder = MakeObject<CDCTEncodeFilter>(target, DctParameters(60, 40, 1), nullptr);
    EXPECT_TRUE(encoder->WriteAll(pixels.data(), pixels.size()));
    EXPECT_FALSE(encoder->Finish());
    const Bytes& coded = target->GetBuffer();
    // The end marker must be there although 24 of the 40 rows are missing, so that readers find
    // properly closed data.
    EXPECT_EQ(Bytes(coded.end() - 2, coded.end()), (Bytes{0xFF, 0xD9}));
}

TEST(Dct, ResolutionComesFromTheJfifMarkerOrTheExifBlock) {
    CDCTParameters parameters = DctParameters(8, 8, 1);
    const Bytes plain = EncodeJpeg(MakePixels(8, 8, 1), parameters);
    // The first two bytes are the start marker, so the next marker's second byte is at 3. 0xDB
    // begins a quantization table, which means that nothing stands between.
    EXPECT_EQ(plain[3], 0xDB) << "no JFIF marker without a resolution";
    parameters.XResolution = 118;
    // JFIF stores whole numbers, so 59.6 has to come back as 60.
    parameters.YResolution = 59.6;
    Bytes coded = EncodeJpeg(MakePixels(8, 8, 1), parameters);
    CDCTParameters found;
    Decode<CDCTDecodeFilter>(coded, &found);
    EXPECT_EQ(found.XResolution, 118);
    EXPECT_EQ(found.YResolution, 60);
    // The unit follows 2 bytes of start marker, 2 of marker, 2 of length, 5 of name and 2 of
    // version, which makes 13. Then 118 per centimetre are 118 * 2.54 = 299.72 per inch.
    coded[13] = 2; // per centimetre
    Decode<CDCTDecodeFilter>(coded, &found);
    EXPECT_NEAR(found.XResolution, 299.72, 1e-9);
    coded[13] = 0; // a mere ratio
    Decode<CDCTDecodeFilter>(coded, &found);
    // The same parameters were filled by the decoding before, so the decoder has to overwrite the
    // old value with 0 rather than leave it.
    EXPECT_EQ(found.XResolution, 0);

    const Bytes exif = {0xFF, 0xE1, 0, 62, 'E', 'x', 'i', 'f', 0, 0, 'M', 'M', 0, 42, 0, 0,
                        0,    8,    0, 2,  1,   26,  0,   5,   0, 0, 0,   1,   0, 0,  0, 38,
                        1,    27,   0, 5,  0,   0,   0,   1,   0, 0, 0,   46,  0, 0,  0, 0,
                        0,    0,    1, 44, 0,   0,   0,   1,   0, 0, 1,   44,  0, 0,  0, 1};
    coded = plain;
    // Right behind the two bytes of the start marker. It goes into the image without a JFIF
    // marker, so the values can come from the Exif block alone.
    coded.insert(coded.begin() + 2, exif.begin(), exif.end());
    Decode<CDCTDecodeFilter>(coded, &found);
    EXPECT_EQ(found.XResolution, 300);
    EXPECT_EQ(found.YResolution, 300);
    // Whatever is cut or changed, the reader stays within the block.
    const std::span<const unsigned char> tiff(exif.data() + 10, exif.size() - 10);
    // The full size is left out, as it gives 300. Even a block that lacks just its last byte must
    // give 0, so the reader returns a whole resolution or none.
    for (std::size_t size = 0; size < tiff.size(); ++size) {
        const Bytes part(tiff.begin(), tiff.begin() + static_cast<std::ptrdiff_t>(size));
        EXPECT_EQ(ReadExifResolution(part).x, 0);
    }
    Bytes hostile(tiff.begin(), tiff.end());
    // These four bytes say where the first directory begins. With all bits set, a check that adds
    // to the offset in 32 bits would wrap to a small number and let it pass.
    std::fill(hostile.begin() + 4, hostile.begin() + 8, 0xFF);
    EXPECT_EQ(ReadExifResolution(hostile).x, 0);
}

TEST(Dct, TablesMayComeApart) {
    const Bytes pixels = MakePixels(60, 40, 1);
    const Bytes coded = EncodeJpeg(pixels, DctParameters(60, 40, 1));
    const std::size_t frame = FindHeight(coded, 0xC0) - 5, scan = FindHeight(coded, 0xDA) - 5;
    const auto part = [&](std::size_t from, std::size_t to) {
        return Bytes(coded.begin() + static_cast<std::ptrdiff_t>(from),
                     coded.begin() + static_cast<std::ptrdiff_t>(to));
    };
    // The marker takes 2 bytes and the segment 8 + 3 for each component, here 11, so 13 in all.
    // This holds for gray images only; three components would make it 19.
    const std::size_t codes = frame + 13; // Huffman tables lie between the frame header and the scan
    // Each part needs its own start marker. The tables get all that stands before the frame, then
    // the Huffman tables and an end marker; the image keeps just the frame header and the scan.
    Bytes tables = part(0, frame), image = {0xFF, 0xD8};
    for (const unsigned char byte : part(codes, scan)) tables.push_back(byte);
    tables.insert(tables.end(), {0xFF, 0xD9});
    for (const unsigned char byte : part(frame, codes)) image.push_back(byte);
    for (const unsigned char byte : part(scan, coded.size())) image.push_back(byte);

    const auto source = MakeObject<CMemoryStream>(image);
    Bytes rows;
    // Without the tables there may be no rows that pass for a success.
    EXPECT_FALSE(MakeObject<CDCTDecodeFilter>(source, nullptr, nullptr)->ReadToEnd(rows) && !rows.empty());
    const auto decoder =
        MakeObject<CDCTDecodeFilter>(source, nullptr, nullptr, MakeObject<CMemoryStream>(tables));
    for (int round = 0; round < 2; ++round) {
        // The vector isn't cleared between the rounds, so ReadToEnd has to replace what it holds.
        // The second round also shows that the tables are still known after Rewind.
        decoder->ReadToEnd(rows);
        EXPECT_LE(GreatestDifference(rows, pixels), 4);
        EXPECT_TRUE(decoder->Rewind());
    }
}

TEST(Dct, SkipToEndStopsRightBehindTheData) {
    Bytes coded = EncodeJpeg(MakePixels(60, 40, 3), DctParameters(60, 40, 3));
    const auto end = static_cast<std::int64_t>(coded.size());
    coded.insert(coded.end(), {'\n', 'E', 'I', ' '});
    // Nothing, a place within the sixth row (1000 / 180 = 5.6), and the whole image of 60 * 40 * 3
    // = 7200 bytes. In the last case only what follows the rows is left to skip.
    for (const std::uint64_t readBefore : {0, 1000, 7200}) {
        const auto source = MakeObject<CStrictSource>(coded);
        const auto decoder = MakeObject<CDCTDecodeFilter>(source, nullptr, nullptr);
        Bytes some(readBefore);
        ASSERT_EQ(decoder->ReadAll(some.data(), readBefore), readBefore);
        EXPECT_TRUE(decoder->Skip(kToEnd));
        // What follows the image belongs to somebody else, so the decoder may neither read beyond
        // the end marker nor stop in front of it.
        EXPECT_EQ(source->GetPos(), end);
    }
}

TEST(Jbig2, KeepsTheImageAndTellsItsSize) {
    CJBIG2Parameters parameters;
    parameters.Width = 2549;
    parameters.Height = 450; // more than one block of rows
    // 2549 pixels need 318.6 bytes, so 319, of which the last three bits are unused.
    const std::uint64_t rowSize = 319;
    Bytes rows(rowSize * parameters.Height, 0xFF);
    for (std::size_t i = 0; i < rows.size(); i += 17) rows[i] = static_cast<unsigned char>(i);
    // Sets the three unused bits, which come back as ones. This has to follow the loop above,
    // which may have cleared them.
    for (std::size_t i = rowSize - 1; i < rows.size(); i += rowSize) rows[i] |= 7;
    const auto target = MakeObject<CBufferStream>();
    const auto encoder = MakeObject<CJBIG2EncodeFilter>(target, parameters, nullptr);
    EXPECT_EQ(encoder->GetBufferSize(), 25 * rowSize);
    EXPECT_TRUE(encoder->WriteAll(rows.data(), rows.size()));
    ASSERT_TRUE(encoder->Finish());

    // The data once more, as two parts.
    const Bytes& coded = target->GetBuffer();
    // With 0 the globals are there but empty; with 19 the first bytes of the data move into them.
    // Either way the decoder has to join both parts and give the same image.
    for (const std::ptrdiff_t shared : {std::ptrdiff_t{0}, std::ptrdiff_t{19}}) {
        CJBIG2Parameters found;
        found.Globals = MakeObject<CMemoryStream>(Bytes(coded.begin(), coded.begin() + shared));
        found.GlobalsLength = static_cast<std::uint64_t>(shared);
        const Decoded decoded =
            Decode<CJBIG2DecodeFilter>(Bytes(coded.begin() + shared, coded.end()), &found);
        EXPECT_TRUE(decoded.errors.empty());
        EXPECT_EQ(found.Width, parameters.Width);
        EXPECT_EQ(found.Height, parameters.Height);
        // No resolution was set above, so this is the encoder's default. The format counts pixels
        // per metre in whole numbers, and 11811 of them are 299.9994 per inch, hence the
        // tolerance.
        EXPECT_NEAR(found.XResolution, 300, 0.01);
        EXPECT_TRUE(decoded.rows == rows);
    }
}

// Huffman-coded symbols need no data for their pixels before all of them are there: here one more bit each.
TEST(Jbig2, AFewBytesGetNoGigabytes) {
    using namespace streams;
    // One symbol of this size takes 1250 * 10000 = 12.5 million bytes, and 30 of them take 375
    // million, claimed by a few dozen bytes of data.
    const streams::Bytes symbols = Hex("0001") + Number(1) + Number(30) + // exported, new
                                   Hex("F800013627C00004D8A0000001F8");   // 10000 by 10000 each
    const streams::Bytes data =
        Segment(0, 48, 1, PageInfo(12000, 12000)) + Segment(1, 0, 1, symbols) +
        Segment(2, 6, 1, RegionInfo(8, 8, 0, 0) + Hex("0001 0000") + Number(1) + Hex("00000000"), {1});
    const Decoded decoded = Decode<CJBIG2DecodeFilter>(data, static_cast<CJBIG2Parameters*>(nullptr));
    EXPECT_TRUE(decoded.rows.empty());
    EXPECT_EQ(decoded.errors, (std::vector<std::uint32_t>{kErrorOutOfMemory}));
}

// An image pass takes the smallest result: an empty one that passed for a success would win.
TEST(ImageFilters, EncodersThatFailLeaveNoResult) {
    const Bytes rows(100, 0xFF);
    // The failure has to reach the target: whoever only looks at the buffer must not take half an
    // image for a small one.
    const auto check = [&](auto encoder, const auto& target, const char* name) {
        encoder->WriteAll(rows.data(), rows.size());
        EXPECT_FALSE(encoder->Finish()) << name;
        EXPECT_TRUE(target->HasFailed()) << name;
        EXPECT_TRUE(target->GetBuffer().empty()) << name;
    };
    CJBIG2Parameters bitonal;
    // 80 pixels are 10 bytes a row, so the 100 bytes make 10 of the 20 rows.
    bitonal.Width = 80;
    bitonal.Height = 20;
    auto target = MakeObject<CBufferStream>();
    check(MakeObject<CJBIG2EncodeFilter>(target, bitonal, nullptr), target, "JBIG2 without all rows");
    bitonal.Height = 0;
    // Each case needs a new target, since the old one stays marked as failed.
    target = MakeObject<CBufferStream>();
    check(MakeObject<CJBIG2EncodeFilter>(target, bitonal, nullptr), target, "JBIG2 without a height");

    CJPXParameters gray;
    gray.Width = 10;
    gray.Height = 20;
    gray.BitsPerComponent = 8;
    gray.Components = 1;
    target = MakeObject<CBufferStream>();
    check(MakeObject<CJPXEncodeFilter>(target, gray, nullptr), target, "JPX without all rows");
    // Now the 100 bytes are all the rows, so that only the palette can be the reason for the
    // failure.
    gray.Height = 10;
    gray.PaletteEntries = 3; // but no palette
    target = MakeObject<CBufferStream>();
    CErrorRecorder errors;
    check(MakeObject<CJPXEncodeFilter>(target, gray, &errors), target, "JPX with half a palette");
    EXPECT_EQ(errors.codes, (std::vector<std::uint32_t>{0x8A057FC4}));
}

Bytes EncodeJpx(const Bytes& rows, const CJPXParameters& parameters) {
    const auto target = MakeObject<CBufferStream>();
    CErrorRecorder errors;
    const auto encoder = MakeObject<CJPXEncodeFilter>(target, parameters, &errors);
    EXPECT_TRUE(encoder->WriteAll(rows.data(), rows.size()));
    // The first recorded code is printed in hexadecimal if this fails, and 0 if there was none.
    EXPECT_TRUE(encoder->Finish()) << std::hex << (errors.codes.empty() ? 0 : errors.codes[0]);
    return target->GetBuffer();
}

TEST(Jpx, SamplesOfEveryDepthComeBack) {
    for (const std::uint32_t bits : {1u, 2u, 4u, 8u, 12u, 16u}) {
        for (const std::uint32_t components : {1u, 3u}) {
            CJPXParameters parameters;
            parameters.Width = 40;
            parameters.Height = 30;
            parameters.BitsPerComponent = bits;
            parameters.Components = components;
            parameters.ColorSpace = components == 3 ? JPXColorSpace::RGB : JPXColorSpace::Gray;
            // The width is given in bytes. 40 samples fill whole bytes at each depth, 5 for one
            // bit and 180 for three components of 12 bits, so no padding bits get in the way of an
            // exact comparison.
            const Bytes rows = MakePixels(40 * components * bits / 8, 30, 1);
            CJPXParameters found;
            found.Checks = kJPXAllChecks;
            const Decoded decoded = Decode<CJPXDecodeFilter>(EncodeJpx(rows, parameters), &found);
            EXPECT_TRUE(decoded.rows == rows) << components << " components of " << bits << " bits";
            EXPECT_EQ(found.ColorSpace, parameters.ColorSpace);
            EXPECT_EQ(found.BitsPerComponent, bits);
            EXPECT_EQ(found.ColorChannels, components);
            // All bits were set before the decoding, and for these images the decoder has to leave
            // them all set.
            EXPECT_EQ(found.Checks, kJPXAllChecks);
        }
    }
}

TEST(Jpx, APaletteKeepsItsColors) {
    CJPXParameters parameters;
    parameters.Width = 20;
    parameters.Height = 10;
    parameters.BitsPerComponent = 8;
    parameters.Components = 1;
    parameters.ColorSpace = JPXColorSpace::RGB;
    // Four entries of three channels, so 12 values; the entries and channels below have to agree
    // with that.
    parameters.Palette = {255, 0, 0, 0, 255, 0, 0, 0, 255, 1, 2, 3};
    parameters.PaletteEntries = 4;
    parameters.PaletteChannels = 3;
    Bytes indexes(200);
    // Runs of seven equal indexes from 0 to 3, so none points beyond the four entries.
    for (std::size_t i = 0; i < indexes.size(); ++i) indexes[i] = static_cast<unsigned char>(i / 7 % 4);
    CJPXParameters found;
    found.Checks = kJPXAllChecks;
    // The rows come back as indexes, not as colors. The color space that is reported is that of
    // the palette, although the image has one component.
    EXPECT_EQ(Decode<CJPXDecodeFilter>(EncodeJpx(indexes, parameters), &found).rows, indexes);
    EXPECT_EQ(found.ColorSpace, JPXColorSpace::RGB);
    EXPECT_EQ(found.Palette, parameters.Palette);
    EXPECT_EQ(found.PaletteEntries, 4u);
    EXPECT_EQ(found.PaletteChannels, 3u);
    EXPECT_EQ(found.Checks, kJPXAllChecks);
}

// The codec would make a picture of it, with less detail in places.
TEST(Jpx, CutDataAreNoImage) {
    CJPXParameters parameters;
    parameters.Width = parameters.Height = 64;
    parameters.BitsPerComponent = 8;
    parameters.Components = 1;
    Bytes coded = EncodeJpx(MakePixels(64, 64, 1), parameters);
    coded.resize(coded.size() * 9 / 10);
    const Decoded decoded = Decode<CJPXDecodeFilter>(coded, static_cast<CJPXParameters*>(nullptr));
    // No rows at all, unlike a JPEG that is cut, which gives the rows it holds.
    EXPECT_TRUE(decoded.rows.empty());
    EXPECT_EQ(decoded.errors, (std::vector<std::uint32_t>{0x8A057FCE}));
}

// An image of 16 pixels that says it has 400 million.
TEST(Jpx, AClaimedSizeNeedsData) {
    CJPXParameters parameters;
    parameters.Width = parameters.Height = 4;
    parameters.BitsPerComponent = 8;
    parameters.Components = 1;
    Bytes coded = EncodeJpx(Bytes(16), parameters);
    const auto claim = [&](const Bytes& marker, std::initializer_list<std::ptrdiff_t> offsets) {
        const auto found = std::search(coded.begin(), coded.end(), marker.begin(), marker.end());
        // This leaves only the lambda, not the test.
        ASSERT_NE(found, coded.end());
        for (const std::ptrdiff_t offset : offsets)
            std::ranges::copy(Bytes{0, 0, 0x4E, 0x20}, found + offset);
    };
    claim({'i', 'h', 'd', 'r'}, {4, 8});
    claim({0xFF, 0x51}, {6, 10, 22, 26}); // the size of the image and that of its tiles
    const Decoded decoded = Decode<CJPXDecodeFilter>(coded, static_cast<CJPXParameters*>(nullptr));
    EXPECT_TRUE(decoded.rows.empty());
    EXPECT_EQ(decoded.errors, (std::vector<std::uint32_t>{0x8A057FFF}));
}

TEST(Jpx, YccImagesComeAsRgb) {
    CJPXParameters parameters;
    parameters.Width = parameters.Height = 1;
    parameters.BitsPerComponent = 8;
    parameters.Components = 3;
    parameters.ColorSpace = JPXColorSpace::YCC;
    CJPXParameters found;
    // Red is 76 + 1.402 * (255 - 128) = 254. Green comes to about 0.1 and blue to -0.2, which has
    // to be cut off at 0 and not wrap to 255.
    EXPECT_EQ(Decode<CJPXDecodeFilter>(EncodeJpx({76, 85, 255}, parameters), &found).rows,
              (Bytes{254, 0, 0}));
    EXPECT_EQ(found.ColorSpace, JPXColorSpace::RGB);
    parameters.BitsPerComponent = 12; // 7D0, 800, 800 is a gray
    // Three samples of 12 bits are 36 bits, so four bits of padding end the row. 0x800 is the
    // middle of the range and means no color, so all three samples become 0x7D0.
    EXPECT_EQ(Decode<CJPXDecodeFilter>(EncodeJpx({0x7D, 0x08, 0x00, 0x80, 0x00}, parameters), &found).rows,
              (Bytes{0x7D, 0x07, 0xD0, 0x7D, 0x00}));
}

TEST(Jpx, LossyLabImagesStayClose) {
    CJPXParameters parameters;
    parameters.Width = parameters.Height = 64;
    parameters.BitsPerComponent = 8;
    parameters.Components = 3;
    parameters.ColorSpace = JPXColorSpace::Lab;
    parameters.Quality = 90;
    parameters.XResolution = parameters.YResolution = 300;
    const Bytes pixels = MakePixels(64, 64, 3);
    CJPXParameters found;
    EXPECT_LE(
        GreatestDifference(Decode<CJPXDecodeFilter>(EncodeJpx(pixels, parameters), &found).rows, pixels), 10);
    // Lab is handed on as it is, while YCC is converted to RGB.
    EXPECT_EQ(found.ColorSpace, JPXColorSpace::Lab);
}

} // namespace
