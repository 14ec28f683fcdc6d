/*
 * Builds images from short dictionary texts and raw bytes, then compares what they hand out with
 * tables of expected values. The sample stream is read to its end before its failure flag and size
 * are judged, since missing data show only there. JPEG and JPEG 2000 data come from the encoders,
 * so that dictionary and coded data can agree or contradict each other. Colours are judged by a
 * Python script that is given the sample tool.
 */
#include "pdf/images/image.h"

#include "base/filters/dct.h"
#include "base/filters/jpx.h"
#include "tests/pdf/color/spaces.h"

#include <cstdlib>
#include <gtest/gtest.h>

using namespace PDF;

namespace {

// Bytes run from 0 to 255, so this can't be a first sample. It marks the cases in which no stream
// at all may be handed out.
constexpr int kNoSamples = -1;

// A picture of one gray, coded.
template <typename Filter, typename Parameters>
CBytes MakeCoded(std::uint32_t width, std::uint32_t height) {
    Parameters parameters;
    parameters.Width = width;
    parameters.Height = height;
    parameters.Components = 1;
    // Only one of the two parameter types has a depth; the other is told its colour space instead.
    // The check at compile time lets one template fill both.
    if constexpr (requires { parameters.BitsPerComponent; })
        parameters.BitsPerComponent = 8;
    else
        parameters.ColorSpace = BSE::DCTColorSpace::Gray;
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    const auto filter = BSE::MakeObject<Filter>(memory, parameters, nullptr);
    const CBytes samples(width * height, 100);
    EXPECT_TRUE(filter->WriteAll(samples.data(), samples.size()) && filter->Finish());
    CBytes coded;
    // The filter wrote into this same stream, so reading has to start again from its beginning.
    memory->Rewind();
    memory->ReadToEnd(coded);
    return coded;
}

} // namespace

TEST(Images, HandOutWholeRowsAsTheDictionaryHasThem) {
    const CBytes jpeg = MakeCoded<BSE::CDCTEncodeFilter, BSE::CDCTParameters>(8, 8);
    const CBytes jpeg2000 = MakeCoded<BSE::CJPXEncodeFilter, BSE::CJPXParameters>(8, 8);
    struct Case {
        std::string_view dictionary;
        CBytes data;
        int firstSample; // as it is packed
        // A stream that isn't whole is still handed out but fails while it is read. hasDecode
        // tells whether a Decode array is left for the caller to apply.
        bool isWhole, hasDecode;
    };
    // A Decode that inverts every component is applied to the samples: 1 becomes 255 - 1 = 254 and
    // none is left. One that inverts only red leaves the 1 as it is and stays to be applied, as
    // does an inverted palette index.
    const Case cases[] = {
        {"/W 2/H 1/BPC 8/CS/G", {1, 2}, 1, true, false},
        {"/Width 2/W 9/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", {1, 2, 3}, 1, true, false},
        {"/W 2/H 2/BPC 8/CS/G", {1, 2, 3}, 1, false, false},
        {"/W 2/H 1/BPC 8/CS/Unknown", {1, 2}, kNoSamples, false, false},
        {"/W 1/H 1/BPC 8/CS/G/D[1 0]", {1}, 254, true, false},
        {"/W 1/H 1/BPC 8/CS/RGB/D[1 0 1 0 1 0]", {1, 2, 3}, 254, true, false},
        {"/W 1/H 1/BPC 8/CS/RGB/D[1 0 0 1 0 1]", {1, 2, 3}, 1, true, true},
        {"/W 1/H 1/BPC 4/CS[/I/RGB 1<000000111111>]/D[0 15]", {0x10}, 0x10, true, false},
        {"/W 8/H 1/BPC 1/CS[/I/RGB 1<000000111111>]/D[1 0]", {0xF0}, 0xF0, true, true},
        {"/W 8/H 1/IM true/CS/RGB/D[1 0]", {0xF0}, 0x0F, true, false},
        // What the data say counts where the dictionary is silent; nothing does where they contradict it.
        {"/W 8/H 8/F/DCT/CS/G", jpeg, 100, true, false},
        {"/W 9/H 8/F/DCT/CS/G", jpeg, kNoSamples, false, false},
        {"/W 8/H 7/F/DCT/CS/G", jpeg, kNoSamples, false, false},
        {"/W 8/H 8/F/DCT/CS/RGB", jpeg, kNoSamples, false, false},
        {"/W 8/H 8/Filter[/JPXDecode]/Decode[0 1]", jpeg2000, 100, true, false},
        {"/W 8/H 9/Filter/JPXDecode", jpeg2000, kNoSamples, false, false},
        // Readers see different images here.
        {"/W 8/H 8/Filter/JPXDecode/Decode[1 0]", jpeg2000, kNoSamples, false, false},
        {"/W 1/H 1/CS/G", {1}, kNoSamples, false, false},
        {"/W 1/H 1/BPC 8/CS/RGB/D[0 1 0 1]", {1, 2, 3}, 1, true, true},
    };
    for (const Case& item : cases) {
        SCOPED_TRACE(item.dictionary);
        CColorSpaceCache cache;
        CImage image(MakeStream("<<" + std::string(item.dictionary) + ">>", item.data), cache);
        EXPECT_EQ(image.HasDecode(), item.hasDecode);
        const BSE::CByteStreamPtr stream = image.GetSampleStream();
        ASSERT_EQ(stream.IsValid(), item.firstSample != kNoSamples);
        // The remaining checks need a stream, and its absence was what this case expected.
        if (!stream) continue;
        CBytes samples;
        stream->ReadToEnd(samples);
        EXPECT_EQ(samples.at(0), item.firstSample);
        EXPECT_EQ(stream->HasFailed(), !item.isWhole);
        if (!item.isWhole) continue;
        const CImageFormat format = image.GetFormat();
        // Surplus data must not come through: the second case has three bytes for one row of two,
        // and just two may be read.
        EXPECT_EQ(samples.size(), format.GetRowSize() * static_cast<unsigned>(format.height));
        // Asked before and after the stream was fetched, because fetching the samples must not
        // change the answer.
        EXPECT_EQ(image.HasDecode(), item.hasDecode);
    }
}

TEST(Images, HaveTheColorsThatOtherProgramsSee) {
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/judgesamples.py " KALVEX_BUILD_DIR "/samplestool"), 0);
}

TEST(Images, KnowTheirCompression) {
    // In a chain the last filter decides, so DCTDecode behind ASCII85Decode is JPEG. For
    // CCITTFaxDecode it is K that tells the kinds apart.
    constexpr std::pair<std::string_view, Compression> cases[] = {
        {"", eComprRaw},
        {"/Filter[/ASCII85Decode/DCTDecode]", eComprJPEG},
        {"/Filter[/FlateDecode/DCTDecode]", eComprJPEG},
        {"/Filter[/CCITTFaxDecode]/DecodeParms[<</K 0>>]", eComprGroup3},
        {"/F/CCF/DP<</K 2>>", eComprGroup3_2D},
        {"/Filter/CCITTFaxDecode/DecodeParms<</K 4>>", eComprGroup4},
        {"/Filter/CCITTFaxDecode", eComprGroup4},
        {"/Filter/RunLengthDecode", eComprUnknown},
    };
    CColorSpaceCache cache;
    for (const auto& [entries, compression] : cases) {
        const CImage image(Read("<<" + std::string(entries) + ">>"), cache);
        EXPECT_EQ(image.GetCompression(), compression) << entries;
    }
}
