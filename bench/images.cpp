// Runs the fax filters beside libtiff and the DCT filters beside plain libjpeg, on a page of text and on a
// photo made up here:
//     bench_images FOLDER
// where a small TIFF file is written and taken away again.
#include "base/filters/dct.h"
#include "base/filters/fax.h"
#include "base/streams/memory.h"
#include "bench/compare.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <jpeglib.h>
#include <random>
#include <string>
#include <tiffio.h>
#include <vector>

namespace {

using namespace BSE;
using Bytes = std::vector<unsigned char>;

// The width is a multiple of 8, so a row is 310 full bytes without padding bits.
constexpr int kWidth = 2480, kHeight = 3508, kRowSize = kWidth / 8; // A4 at 300 dots per inch

// Lines of letters, each a few strokes out of a small alphabet.
Bytes MakeText() {
    // The fixed seed gives the same page in each run, so that timings can be compared between
    // runs.
    std::mt19937 random(1);
    Bytes page(static_cast<std::size_t>(kRowSize) * kHeight);
    const auto blacken = [&](int x, int y) {
        // The highest bit is the leftmost pixel: x = 10 falls into byte 1 with the mask 0x80 >> 2
        // = 0x20.
        page[static_cast<std::size_t>(y * kRowSize + x / 8)] |= static_cast<unsigned char>(0x80 >> x % 8);
    };
    // The last letter starts at x = 2228 and y = 3200. With its 20 by 34 pixels it still ends
    // inside the page, which matters as blacken checks no bounds.
    for (int top = 200; top < kHeight - 250; top += 60) {
        for (int left = 200; left < kWidth - 250; left += 26) {
            // Each bit of the number is a stroke: 1 and 2 are the left and right stems, 4 and 8
            // the top and bottom bars, 16 the slope. Letter 5 has a left stem and a top bar; 0
            // leaves a gap.
            const unsigned letter = random() % 30;
            if (letter == 0) continue;
            for (int y = 0; y < 34; ++y) {
                for (int x = 0; x < 20; ++x) {
                    const bool isStem = (letter & 1 && x < 4) || (letter & 2 && x > 15);
                    const bool isBar = (letter & 4 && y < 4) || (letter & 8 && y > 29);
                    const bool isSlope = letter & 16 && std::abs(x * 34 / 20 - y) < 4;
                    if (isStem || isBar || isSlope) blacken(left + x, top + y);
                }
            }
        }
    }
    return page;
}

// Our encoder codes the page once, and both decoders are timed on those same bytes. Encoding is
// timed afterwards, which overwrites the TIFF file, so the file opened for reading has to be
// closed by then.
void CompareFax(const std::string& folder) {
    const Bytes page = MakeText();
    CCCITTFaxParameters parameters;
    // A negative K selects Group 4, the scheme that COMPRESSION_CCITTFAX4 names on the other side.
    parameters.K = -1;
    parameters.Columns = kWidth;
    // A set bit is black in the page; PHOTOMETRIC_MINISWHITE tells libtiff the same.
    parameters.BlackIs1 = true;
    const auto coded = MakeObject<CBufferStream>();
    const auto encoder = MakeObject<CCCITTFaxEncodeFilter>(coded, parameters, nullptr);
    Check(encoder->WriteAll(page.data(), page.size()) && encoder->Finish());

    const std::string path = folder + "/bench.tif";
    const auto setUp = [](TIFF* tiff) {
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
        // The whole page is a single strip, so strip 0 is all there is to read or write.
        TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, kHeight);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
        TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    };
    TIFF* tiff = TIFFOpen(path.c_str(), "w");
    Check(tiff);
    setUp(tiff);
    Bytes& strip = coded->GetBuffer();
    // The raw call stores the bytes without coding them again, so libtiff later decodes exactly
    // what our encoder made.
    Check(TIFFWriteRawStrip(tiff, 0, strip.data(), static_cast<tmsize_t>(strip.size())) > 0);
    TIFFClose(tiff);

    Bytes rows(page.size());
    tiff = TIFFOpen(path.c_str(), "r");
    Check(tiff);
    Compare(
        "G4 decoding", "libtiff", 40,
        [&] {
            const auto decoder = MakeObject<CCCITTFaxDecodeFilter>(coded, &parameters, nullptr);
            Check(decoder->ReadAll(rows.data(), rows.size()) == rows.size());
        },
        [&] { Check(TIFFReadEncodedStrip(tiff, 0, rows.data(), static_cast<tmsize_t>(rows.size())) > 0); });
    // Compare runs libtiff second in each round, so `rows` holds its output here. A match shows
    // that libtiff reads our coding back to the same page.
    Check(rows == page);
    TIFFClose(tiff);
    Compare(
        "G4 encoding", "libtiff", 40,
        [&] {
            const auto filter =
                MakeObject<CCCITTFaxEncodeFilter>(MakeObject<CBufferStream>(), parameters, nullptr);
            Check(filter->WriteAll(page.data(), page.size()) && filter->Finish());
        },
        [&] {
            TIFF* written = TIFFOpen(path.c_str(), "w");
            setUp(written);
            Bytes copy = page; // libtiff may change what it writes
            Check(TIFFWriteEncodedStrip(written, 0, copy.data(), static_cast<tmsize_t>(copy.size())) > 0);
            TIFFClose(written);
        });
    std::filesystem::remove(path);
}

// Three slopes, a different one for each channel, with noise of 0 to 11 on top. Sums above 255
// wrap round: red reaches 13000 / 40 = 325 in the last corner, which is stored as 69 before noise.
// That puts some hard edges into the smooth picture.
Bytes MakePhoto() {
    std::mt19937 random(1);
    Bytes photo;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            for (int c = 0; c < 3; ++c)
                photo.push_back(static_cast<unsigned char>((x * (c + 1) + y * (3 - c)) / 40 + random() % 12));
    return photo;
}

void DecodeDirectly(const Bytes& coded, Bytes& rows) {
    jpeg_decompress_struct jpeg;
    jpeg_error_mgr errors;
    // The error handler has to be in place before the create call, which already reports through
    // it. The standard one ends the program on a fatal error, so the calls below need no checks.
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, coded.data(), coded.size());
    jpeg_read_header(&jpeg, true);
    jpeg_start_decompress(&jpeg);
    while (jpeg.output_scanline < jpeg.output_height) {
        // jpeg_read_scanlines moves output_scanline on, so the row pointer is worked out anew each
        // time. `rows` must have room for the full photo at three bytes a pixel.
        JSAMPROW row = rows.data() + std::size_t{jpeg.output_scanline} * 3 * kWidth;
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_decompress(&jpeg);
    jpeg_destroy_decompress(&jpeg);
}

void EncodeDirectly(const Bytes& photo) {
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    // With a null buffer and size 0 libjpeg allocates the memory itself and grows it as needed. It
    // belongs to the caller afterwards, hence the free at the end.
    unsigned char* coded = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&jpeg, &coded, &size);
    jpeg.image_width = kWidth;
    jpeg.image_height = kHeight;
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    // The defaults depend on in_color_space, so that has to be set first.
    jpeg_set_defaults(&jpeg);
    jpeg_start_compress(&jpeg, true);
    while (jpeg.next_scanline < jpeg.image_height) {
        auto row = const_cast<JSAMPROW>(photo.data() + std::size_t{jpeg.next_scanline} * 3 * kWidth);
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    std::free(coded);
}

void CompareJpeg() {
    const Bytes photo = MakePhoto();
    CDCTParameters parameters;
    parameters.Width = kWidth;
    parameters.Height = kHeight;
    parameters.Components = 3;
    parameters.ColorSpace = DCTColorSpace::RGB;
    const auto encode = [&](const CByteStreamPtr& target) {
        const auto encoder = MakeObject<CDCTEncodeFilter>(target, parameters, nullptr);
        Check(encoder->WriteAll(photo.data(), photo.size()) && encoder->Finish());
    };
    const auto coded = MakeObject<CBufferStream>();
    encode(coded);
    Bytes ours(photo.size()), theirs(photo.size());
    Compare(
        "JPEG decoding", "libjpeg", 40,
        [&] {
            const auto decoder = MakeObject<CDCTDecodeFilter>(coded, nullptr, nullptr);
            Check(decoder->ReadAll(ours.data(), ours.size()) == ours.size());
        },
        [&] { DecodeDirectly(coded->GetBuffer(), theirs); });
    // JPEG loses detail, so the photo itself can't be expected back. The two decoders are held
    // against each other instead, byte for byte.
    Check(ours == theirs);
    Compare(
        "JPEG encoding", "libjpeg", 40, [&] { encode(MakeObject<CBufferStream>()); },
        [&] { EncodeDirectly(photo); });
}

} // namespace

int main(int count, char** arguments) {
    // Wrong usage exits with 2, a failed Check with 1.
    if (count != 2) return 2;
    CompareFax(arguments[1]);
    CompareJpeg();
}
