// The filters that turn bytes into other bytes. What they write must come back whatever the length and
// however it is read, and programs that never saw our code must agree with them.
#include "base/errorcodes.h"
#include "base/filters/ascii.h"
#include "base/filters/flate.h"
#include "base/filters/invert.h"
#include "base/filters/lzw.h"
#include "base/filters/predictor.h"
#include "base/filters/runlength.h"
#include "base/filters/ycbcr.h"
#include "base/streams/memory.h"
#include "tests/base/filterdoubles.h"

#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>
#include <random>

namespace {

using namespace BSE;

Bytes FromText(std::string_view text) {
    return {text.begin(), text.end()};
}

using MakeDecoder = std::function<CByteStreamPtr(CByteStreamPtr, IErrorContext*)>;
using MakeEncoder = std::function<CByteStreamPtr(CByteStreamPtr)>;

// Wraps a filter's constructor in a function, so that filters of different types fit into one
// table and each test case gets a fresh one. Filters that need more than a source and a context
// have factories of their own below.
template <typename Filter>
MakeDecoder Decoder() {
    return [](CByteStreamPtr source, IErrorContext* context) {
        return CByteStreamPtr(new Filter(source, context));
    };
}

template <typename Filter>
MakeEncoder Encoder() {
    return [](CByteStreamPtr target) { return CByteStreamPtr(new Filter(target)); };
}

MakeDecoder FlateDecoder(FlateFormat format) {
    return [format](CByteStreamPtr source, IErrorContext* context) {
        return CByteStreamPtr(new CFlateDecodeFilter(source, context, format));
    };
}

MakeEncoder FlateEncoder(FlateFormat format) {
    return [format](CByteStreamPtr target) {
        return CByteStreamPtr(new CFlateEncodeFilter(target, nullptr, format));
    };
}

MakeDecoder LzwDecoder(int earlyChange) {
    return [earlyChange](CByteStreamPtr source, IErrorContext* context) {
        CLZWParameters parameters{earlyChange};
        return CByteStreamPtr(new CLZWDecodeFilter(source, &parameters, context));
    };
}

MakeEncoder LzwEncoder(int earlyChange) {
    return [earlyChange](CByteStreamPtr target) {
        return CByteStreamPtr(new CLZWEncodeFilter(target, {earlyChange}));
    };
}

// A coder and the decoder that must undo it, with the same format or the same early change on both
// sides.
struct Pair {
    const char* name;
    MakeEncoder encoder;
    MakeDecoder decoder;
};

const Pair kPairs[] = {
    {"Flate", FlateEncoder(FlateFormat::Zlib), FlateDecoder(FlateFormat::Zlib)},
    {"raw Flate", FlateEncoder(FlateFormat::Raw), FlateDecoder(FlateFormat::Raw)},
    {"ASCII85", Encoder<CASCII85EncodeFilter>(), Decoder<CASCII85DecodeFilter>()},
    {"ASCIIHex", Encoder<CASCIIHexEncodeFilter>(), Decoder<CASCIIHexDecodeFilter>()},
    {"run-length", Encoder<CRunLengthEncodeFilter>(), Decoder<CRunLengthDecodeFilter>()},
    {"LZW", LzwEncoder(1), LzwDecoder(1)},
    {"LZW, late change", LzwEncoder(0), LzwDecoder(0)},
};

// Writes everything in one call and returns what has arrived in the target. Finish has to come
// before the target is read, because the filters still owe their last group or end marker until
// then.
Bytes EncodeWith(const MakeEncoder& encoder, std::span<const unsigned char> data) {
    const auto target = MakeObject<CMemoryStream>();
    const CByteStreamPtr filter = encoder(target);
    EXPECT_EQ(filter->Write(data.data(), data.size()), data.size());
    EXPECT_TRUE(filter->Finish());
    // A finished filter takes nothing more. It must refuse before it looks at the byte, as there
    // is none when the data are empty.
    EXPECT_EQ(filter->Write(data.data(), 1), 0u);
    Bytes coded;
    target->Rewind();
    target->ReadToEnd(coded);
    return coded;
}

// The errors replace what the vector held, so tests can use one vector for several calls. Errors
// don't fail anything here; it is up to the caller to compare them.
Bytes DecodeWith(const MakeDecoder& decoder, std::span<const unsigned char> coded,
                 std::vector<std::uint32_t>* errors = nullptr) {
    CErrorRecorder recorder;
    Bytes data;
    decoder(MakeObject<CMemoryStream>(coded), &recorder)->ReadToEnd(data);
    if (errors) *errors = recorder.codes;
    return data;
}

// Noise, runs and repeated phrases, so that every branch of the coders and every LZW width comes up.
Bytes MixedData(std::size_t length, int share) {
    // Seeded with the length, so the same arguments give the same bytes in each run and a failure
    // can be repeated.
    std::mt19937 random(static_cast<unsigned>(length));
    Bytes data;
    while (data.size() < length) {
        const unsigned choice = random() % 100;
        // `share` is the percentage of rounds that add a byte of noise; 100 gives nothing else.
        // The other rounds add a run of up to 299 zeros or sevens, or up to 40 bytes from an
        // earlier place.
        if (choice < static_cast<unsigned>(share)) {
            data.push_back(static_cast<unsigned char>(random()));
        } else if (choice % 2) {
            data.insert(data.end(), random() % 300, static_cast<unsigned char>(random() % 2 * 7));
        } else if (!data.empty()) {
            const std::size_t from = random() % data.size();
            // A copy, since a vector can't insert a range of its own elements.
            const Bytes phrase(data.begin() + static_cast<std::ptrdiff_t>(from), data.end());
            data.insert(data.end(), phrase.begin(),
                        phrase.begin() + std::min<std::ptrdiff_t>(phrase.size(), 40));
        }
    }
    // The last run or phrase may have gone too far.
    data.resize(length);
    return data;
}

TEST(ByteFilters, WhatWasWrittenComesBackAtEveryLengthAndReadSize) {
    for (const Pair& pair : kPairs) {
        for (std::size_t length = 0; length <= 6000; ++length) {
            const Bytes data = MixedData(length, length % 3 ? 50 : 100);
            const Bytes coded = EncodeWith(pair.encoder, data);
            CErrorRecorder errors;
            const CByteStreamPtr decoder = pair.decoder(MakeObject<CMemoryStream>(coded), &errors);
            // The loop goes on while total is at most length and reads no more than 20 bytes at a
            // time, so 20 bytes of room behind the data are enough even for a decoder that returns
            // too much.
            Bytes decoded(length + 20);
            std::size_t total = 0;
            // Asks for 1 to 20 bytes in turn and begins at a different size for neighbouring
            // lengths. Since total may equal length, there is one more read behind the last byte.
            // It must return 0, or the comparison below finds surplus data.
            for (std::size_t size = length; total <= length; ++size) {
                const std::uint64_t got = decoder->Read(decoded.data() + total, size % 20 + 1);
                if (got == 0) break;
                total += got;
            }
            decoded.resize(total);
            ASSERT_TRUE(decoded == data) << pair.name << " at " << length;
            ASSERT_TRUE(errors.codes.empty()) << pair.name << " at " << length;
        }
    }
}

TEST(ByteFilters, OtherProgramsAgree) {
    EXPECT_EQ(std::system("python3 " KALVEX_TEST_DIR "/judgefilters.py " KALVEX_BUILD_DIR "/filtertool"), 0);
}

TEST(ByteFilters, SkipToEndStopsRightBehindTheData) {
    const Bytes data = MixedData(3000, 60); // literal runs with the byte 128 among them
    for (const Pair& pair : kPairs) {
        if (std::string_view(pair.name).starts_with("LZW")) continue; // looks at two bytes and goes back
        Bytes coded = EncodeWith(pair.encoder, data);
        const std::size_t length = coded.size();
        // What follows the image data in a content stream with an inline image. A filter that
        // reads too far would swallow the operator EI.
        coded.insert(coded.end(), {'\n', 'E', 'I', ' '});
        // Skips from the start, from the middle, and when all data have been read and at most the
        // end marker is left.
        for (const std::size_t readBefore : {std::size_t{0}, std::size_t{1000}, data.size()}) {
            const auto source = MakeObject<CStrictSource>(coded);
            const CByteStreamPtr decoder = pair.decoder(source, nullptr);
            Bytes some(readBefore);
            ASSERT_EQ(decoder->ReadAll(some.data(), readBefore), readBefore);
            EXPECT_TRUE(decoder->Skip(kToEnd)) << pair.name;
            EXPECT_EQ(source->GetPos(), static_cast<std::int64_t>(length)) << pair.name;
        }
    }
}

// Coded bytes, the data that must come out of them, and the errors that must be reported, in this
// order; none if the list is empty.
struct TextCase {
    const char* name;
    MakeDecoder decoder;
    Bytes coded;
    Bytes data;
    std::vector<std::uint32_t> errors;
};

TEST(ByteFilters, DecodeTheEdgesOfTheirFormats) {
    const auto ascii85 = Decoder<CASCII85DecodeFilter>();
    const auto hex = Decoder<CASCIIHexDecodeFilter>();
    const auto runs = Decoder<CRunLengthDecodeFilter>();
    // In ASCII85 `s8W-!` is 0xFFFFFFFF, so the next digit up overflows; such a group gives four
    // bytes 0xFF and an error. A `z` within a group is reported and dropped, and the digits around
    // it still make one group. For run-length, a length below 128 is followed by that many bytes
    // and one more, and one above 128 repeats the next byte 257 minus length times: 255, 128 gives
    // two bytes of 128. A cut run gives what is there, without an error.
    const TextCase cases[] = {
        {"zeros, short and long", ascii85, FromText("z!!!!!~>"), Bytes(8), {}},
        {"largest group", ascii85, FromText("s8W-!~>"), Bytes(4, 0xFF), {}},
        {"overflow", ascii85, FromText("s8W-\"uuuuu~>"), Bytes(8, 0xFF), {0x80300002, 0x80300002}},
        {"z within a group", ascii85, FromText("!z!!!!~>"), Bytes(4), {0x80300003}},
        {"single last digit", ascii85, FromText("z!~>"), Bytes(4), {0x80300004}},
        {"white space, other bytes", ascii85, FromText("87\n c\x7F\t~>"), FromText("He"), {0x80300005}},
        {"no end marker", ascii85, FromText("87c"), FromText("He"), {0x80300006}},
        {"odd digits", hex, FromText("41 4>00"), {0x41, 0x40}, {}},
        {"no end marker", hex, FromText("414"), {0x41}, {}},
        {"both cases", hex, FromText("aBAb>"), {0xAB, 0xAB}, {}},
        {"invalid character", hex, FromText("414G"), {0x41}, {0x80300007}},
        {"data behind the end", runs, {0, 'A', 128, 0, 'B'}, {'A'}, {}},
        {"the end marker as data", runs, {1, 128, 'A', 255, 128, 128}, {128, 'A', 128, 128}, {}},
        {"cut literal run", runs, {5, 'A', 'B'}, {'A', 'B'}, {}},
        {"cut repeat run", runs, {0, 'A', 200}, {'A'}, {}},
    };
    for (const TextCase& test : cases) {
        std::vector<std::uint32_t> errors;
        EXPECT_EQ(DecodeWith(test.decoder, test.coded, &errors), test.data) << test.name;
        EXPECT_EQ(errors, test.errors) << test.name;
    }
}

TEST(ByteFilters, EncodersWriteTheShortForms) {
    const auto ascii85 = Encoder<CASCII85EncodeFilter>();
    // Four zeros at the very end are written in full, whereas the five below become `z` for the
    // first four and two digits for the last one.
    EXPECT_EQ(EncodeWith(ascii85, Bytes(4)), FromText("!!!!!~>"));
    EXPECT_EQ(EncodeWith(ascii85, Bytes(5)), FromText("z!!~>"));
    EXPECT_EQ(EncodeWith(ascii85, {}), FromText("~>"));
    const std::string line(160, '0');
    const auto hex = Encoder<CASCIIHexEncodeFilter>();
    // A line holds 80 bytes, and its break is written even if only the end marker follows.
    EXPECT_EQ(EncodeWith(hex, Bytes(80)), FromText(line + "\n>"));
    EXPECT_EQ(EncodeWith(hex, Bytes(81)), FromText(line + "\n00>"));
    const auto runs = Encoder<CRunLengthEncodeFilter>();
    EXPECT_EQ(EncodeWith(runs, FromText("AAB")), (Bytes{255, 'A', 0, 'B', 128}));
    // 129 stands for 257 - 129 = 128 copies, the longest run, and 185 for the other 72.
    EXPECT_EQ(EncodeWith(runs, Bytes(200, 'x')), (Bytes{129, 'x', 185, 'x', 128}));
}

// `count` must not be larger than the data, or the new size wraps around.
Bytes WithoutEnd(Bytes data, std::size_t count) {
    data.resize(data.size() - count);
    return data;
}

TEST(Flate, GivesAllThatACutStreamHolds) {
    // One long match at the end stays inside zlib when the source ends, unless it is asked once more.
    Bytes data = MixedData(500, 100);
    // 258 bytes is the longest match that Deflate has.
    data.insert(data.end(), 258 * 3, 'x');
    const Bytes whole = EncodeWith(FlateEncoder(FlateFormat::Zlib), data);
    for (const std::uint64_t size : {1, 7, 100, 4096}) {
        // The last four bytes are the checksum of the zlib format. All data are still there, but
        // the end is not confirmed, and this must not count as an error.
        const auto source = MakeObject<CMemoryStream>(WithoutEnd(whole, 4));
        CErrorRecorder errors;
        CFlateDecodeFilter* filter = new CFlateDecodeFilter(source, &errors);
        const CByteStreamPtr decoder = filter;
        // Room for one whole piece more than expected, as the loop stops only after total has
        // passed the size of the data.
        Bytes decoded(data.size() + size), piece(size);
        std::size_t total = 0;
        for (std::uint64_t got; total <= data.size() && (got = decoder->Read(piece.data(), size)) > 0;) {
            std::copy_n(piece.begin(), got, decoded.begin() + static_cast<std::ptrdiff_t>(total));
            total += got;
        }
        decoded.resize(total);
        EXPECT_TRUE(decoded == data) << size;
        EXPECT_TRUE(errors.codes.empty());
    }
}

// The second half repeats the first, so a window that is too short shows.
TEST(Flate, CompressesNoWorseWhenItKnowsTheSize) {
    std::mt19937 random(1);
    // Sizes grow by about a fifth, from 2 to nearly 70000. The repeat is half the size away, so
    // the distances reach up to and beyond the 32768 bytes that a Deflate window can span.
    for (std::size_t size = 2; size < 70000; size += size / 5 + 2) {
        Bytes data(size);
        for (std::size_t i = 0; i < size; ++i)
            data[i] = i < size / 2 ? static_cast<unsigned char>(random()) : data[i - size / 2];
        const MakeEncoder withSize = [&](CByteStreamPtr target) {
            return CByteStreamPtr(new CFlateEncodeFilter(target, nullptr, FlateFormat::Zlib, size));
        };
        const Bytes coded = EncodeWith(withSize, data);
        EXPECT_LE(coded.size(), EncodeWith(FlateEncoder(FlateFormat::Zlib), data).size()) << size;
        EXPECT_EQ(DecodeWith(FlateDecoder(FlateFormat::Zlib), coded), data) << size;
    }
}

TEST(Flate, GoesOnBehindDamageOrReportsIt) {
    const Bytes data = MixedData(2000, 100);
    Bytes coded = EncodeWith(FlateEncoder(FlateFormat::Zlib), data);
    // Behind the two bytes of the zlib header. The bits of 7 mean the last block, of the reserved
    // type 3.
    coded[2] = 0x07; // a block of a type that doesn't exist
    std::vector<std::uint32_t> errors;
    EXPECT_TRUE(DecodeWith(FlateDecoder(FlateFormat::Zlib), coded, &errors).empty());
    EXPECT_EQ(errors, std::vector<std::uint32_t>{FLATE_ERROR_5});

    // An empty stored block, as a full flush leaves it, and then a stored block with two bytes.
    const Bytes flushed = {0x78, 0x9C, 0x07, 0, 0, 0, 0xFF, 0xFF, 1, 2, 0, 0xFD, 0xFF, 'o', 'k'};
    EXPECT_EQ(DecodeWith(FlateDecoder(FlateFormat::Zlib), flushed, &errors), FromText("ok"));
    EXPECT_TRUE(errors.empty());

    // Without a context the failure shows in IsValid alone. Rewind must clear it, so that the
    // stream can be tried again.
    const auto decoder = MakeObject<CFlateDecodeFilter>(MakeObject<CMemoryStream>(coded), nullptr);
    unsigned char byte;
    EXPECT_EQ(decoder->Read(&byte, 1), 0u);
    EXPECT_FALSE(decoder->IsValid());
    EXPECT_TRUE(decoder->Rewind());
    EXPECT_TRUE(decoder->IsValid());
}

TEST(Flate, HasAllDataWhereOnlyTheirChecksumIsWrong) {
    const Bytes data = MixedData(2000, 100);
    Bytes coded = EncodeWith(FlateEncoder(FlateFormat::Zlib), data);
    // Flips one bit of the checksum. The wrong sum is reported, but HasFailed stays false because
    // no data are missing.
    coded.back() ^= 1;
    CErrorRecorder errors;
    const auto decoder = MakeObject<CFlateDecodeFilter>(MakeObject<CMemoryStream>(coded), &errors);
    Bytes decoded;
    decoder->ReadToEnd(decoded);
    EXPECT_EQ(decoded, data);
    EXPECT_FALSE(decoder->HasFailed());
    EXPECT_EQ(errors.codes, std::vector<std::uint32_t>{FLATE_ERROR_5});
}

TEST(Flate, DecodesTheSameAfterRewindWithoutItsHeader) {
    // Two zeros are no zlib header, so the decoder has to look for the empty stored block here,
    // too. The second round shows that Rewind brings it back to the same search and the same
    // result.
    const Bytes coded = {0, 0, 0, 0, 0xFF, 0xFF, 1, 2, 0, 0xFD, 0xFF, 'o', 'k'};
    const auto decoder = MakeObject<CFlateDecodeFilter>(MakeObject<CMemoryStream>(coded), nullptr);
    for (int round = 0; round < 2; ++round) {
        Bytes data;
        decoder->ReadToEnd(data);
        EXPECT_EQ(data, FromText("ok"));
        EXPECT_TRUE(decoder->HasFailed()) << "what was in front is lost";
        decoder->Rewind();
    }
}

TEST(Lzw, ReportsMissingEndsAndWrongCodes) {
    const Bytes data = FromText("-----A---B");
    const Bytes coded = {0x80, 0x0B, 0x60, 0x50, 0x22, 0x0C, 0x0C, 0x85, 0x01}; // ISO 32000-1, 7.4.4.2
    std::vector<std::uint32_t> errors;
    EXPECT_EQ(DecodeWith(LzwDecoder(1), coded, &errors), data);
    EXPECT_TRUE(errors.empty());
    EXPECT_EQ(EncodeWith(LzwEncoder(1), data), coded);
    // Seven bytes hold six whole codes of nine bits. The code for `B` and the end code 257 are
    // gone, so the text stops before `B`, and the missing end is reported.
    EXPECT_EQ(DecodeWith(LzwDecoder(1), WithoutEnd(coded, 2), &errors), FromText("-----A---"));
    EXPECT_EQ(errors, std::vector<std::uint32_t>{BSE_ERROR_LZW_EOS});
    // The codes are 256, 45 and 511. 45 is the hyphen; 511 isn't in the table yet, so decoding
    // stops there.
    EXPECT_EQ(DecodeWith(LzwDecoder(1), Bytes{0x80, 0x0B, 0x7F, 0xFF}, &errors), FromText("-"));
    EXPECT_EQ(errors, std::vector<std::uint32_t>{BSE_ERROR_LZW_CODE});
}

// Encoders may go on with a full table; the last code is one like the others.
TEST(Lzw, UsesTheWholeTable) {
    std::vector<int> codes = {256, 'A'}; // each new string is the last one and another 'A'
    for (int code = 258; code < 4096; ++code) codes.push_back(code);
    codes.insert(codes.end(), {4095, 'B', 4095, 257});
    // Code c from 258 on stands for c - 256 letters, so 4095 stands for 3839. `A` and the codes
    // 258 to 4095 add up to 3839 * 3840 / 2, the two further 4095 give 2 * 3839, and `B` adds one.
    const std::size_t length = 3839 * 3840 / 2 + 2 * 3839 + 1;
    Bytes coded;
    unsigned bits = 0;
    int bitCount = 0, next = 256;
    for (const int code : codes) {
        // `next` runs along with the codes, and the width grows one code early: 510 is the last
        // code in nine bits, and 511 already has ten.
        const int width = next < 511 ? 9 : next < 1023 ? 10 : next < 2047 ? 11 : 12;
        // Old bits may fall out at the top: they have been written, and no more than 7 are pending
        // when a code is added.
        bits = bits << width | static_cast<unsigned>(code);
        for (bitCount += width; bitCount >= 8; bitCount -= 8)
            coded.push_back(static_cast<unsigned char>(bits >> (bitCount - 8)));
        ++next;
    }
    coded.push_back(static_cast<unsigned char>(bits << (8 - bitCount)));
    std::vector<std::uint32_t> errors;
    const Bytes data = DecodeWith(LzwDecoder(1), coded, &errors);
    EXPECT_TRUE(errors.empty());
    ASSERT_EQ(data.size(), length);
    // Behind `B` comes only the last 4095 with its 3839 letters. This shows that the entry was
    // neither replaced nor lost once the table was full.
    EXPECT_EQ(data[length - 3840], 'B');
}

TEST(Lzw, RecognisesCodesPackedLowBitFirst) {
    const struct {
        Bytes coded;
        bool isKnown; // to the caller
        Bytes data;
        bool isLowBitFirst;
    } cases[] = {
        {{0x00, 0x01, 0x08, 0x0C, 0x08}, false, {0, 0, 0}, true},      // 256, 0, 258, 257 in nine bits each
        {{0x00, 0x83, 0x08, 0x0C, 0x08}, true, FromText("AAA"), true}, // 256, 'A', 258, 257
        {{0x00, 0x03, 0x20, 0x20}, false, {0, 12}, false},             // 0, 12, 257, high bit first
    };
    for (const auto& [coded, isKnown, expected, isLowBitFirst] : cases) {
        CLZWParameters parameters;
        // The parameters work in both directions. In the first case the decoder finds the order
        // out by itself and writes it back, together with an EarlyChange of 0. The third case
        // would also begin with 256 if read low bit first, but must stay as it is.
        if (isKnown) parameters = {.EarlyChange = 0, .IsLowBitFirst = true};
        const auto decoder =
            MakeObject<CLZWDecodeFilter>(MakeObject<CMemoryStream>(coded), &parameters, nullptr);
        Bytes data;
        decoder->ReadToEnd(data);
        EXPECT_EQ(data, expected);
        EXPECT_EQ(parameters.IsLowBitFirst, isLowBitFirst);
        EXPECT_EQ(parameters.EarlyChange, isLowBitFirst ? 0 : 1);
    }
}

struct PredictorCase {
    const char* name;
    CPredictorParameters parameters; // predictor, colours, columns, bits
    Bytes coded;
    Bytes data;
};

TEST(Predictor, UndoesEveryKind) {
    // TIFF adds the sample of the same colour to the left and wraps at the sample's width: with 4
    // bits, 1 + 15 is 0. For PNG the byte in front of a row picks the kind, whichever predictor
    // from 10 to 15 is given. In the Average row, 1 + (0 + 10) / 2 is 6 and 1 + (6 + 255) / 2 is
    // 131. A cut row is filled up with zeros before it is undone, and parameters that make no
    // sensible row give no data.
    const PredictorCase cases[] = {
        {"none", {1, 1, 1, 8}, {1, 2, 3}, {1, 2, 3}},
        {"TIFF 8 bits", {2, 3, 3, 8}, {1, 2, 3, 1, 1, 255, 1, 1, 1}, {1, 2, 3, 2, 3, 2, 3, 4, 3}},
        {"TIFF 16 bits", {2, 1, 2, 16}, {0, 255, 0, 1}, {0, 255, 1, 0}},
        {"TIFF 4 bits", {2, 1, 3, 4}, {0x1F, 0x20}, {0x10, 0x20}},
        {"TIFF 2 bits", {2, 1, 4, 2}, {0b01110110}, {0b01000111}},
        {"TIFF 1 bit", {2, 1, 8, 1}, {0b10010001}, {0b11100001}},
        {"PNG None, Sub", {15, 1, 3, 8}, {0, 1, 2, 3, 1, 1, 1, 1}, {1, 2, 3, 1, 2, 3}},
        {"PNG Up from zeros", {10, 1, 2, 8}, {2, 5, 6, 2, 1, 255}, {5, 6, 6, 5}},
        {"PNG Average", {12, 1, 2, 8}, {0, 10, 255, 3, 1, 1}, {10, 255, 6, 131}},
        {"PNG Paeth", {12, 1, 3, 8}, {0, 10, 20, 30, 4, 1, 1, 1}, {10, 20, 30, 11, 21, 31}},
        {"PNG unknown type", {12, 1, 2, 8}, {9, 3, 4}, {3, 4}},
        {"PNG cut row", {12, 1, 3, 8}, {0, 1, 2, 3, 2, 1}, {1, 2, 3, 2, 2, 3}},
        {"unknown predictor", {7, 1, 2, 8}, {1, 2, 3, 4}, {}},
        {"no colours", {12, 0, 2, 8}, {1, 2, 3, 4}, {}},
        {"negative columns", {2, 1, -5, 8}, {1, 2, 3, 4}, {}},
        {"rows beyond reason", {12, 2147483647, 2147483647, 16}, {1, 2, 3, 4}, {}},
    };
    for (const PredictorCase& test : cases) {
        const auto filter =
            MakeObject<CPredictionDecodeFilter>(MakeObject<CMemoryStream>(test.coded), test.parameters);
        Bytes data;
        filter->ReadToEnd(data);
        EXPECT_EQ(data, test.data) << test.name;
        // Once more in pieces, which also shows that the first row finds zeros above it again.
        if (data.empty() || !filter->Rewind()) continue;
        data.clear();
        for (unsigned char byte; filter->Read(&byte, 1) == 1;) data.push_back(byte);
        EXPECT_EQ(data, test.data) << test.name;
    }
}

TEST(Predictor, MovesWholeRows) {
    // Rows are counted without their type byte: two of 3000 fit into the buffer, but of 10000 just
    // one.
    for (const auto& [columns, size] : {std::pair{3000, 6000}, {10000, 10000}})
        EXPECT_EQ(MakeObject<CPredictionDecodeFilter>(MakeObject<CMemoryStream>(),
                                                      CPredictorParameters{12, 1, columns, 8})
                      ->GetBufferSize(),
                  static_cast<std::uint64_t>(size));
}

TEST(Invert, ComplementsEveryBit) {
    Bytes data;
    MakeObject<CInvertDecodeFilter>(MakeObject<CMemoryStream>(Bytes{0x00, 0xFF, 0x5A}))->ReadToEnd(data);
    EXPECT_EQ(data, (Bytes{0xFF, 0x00, 0xA5}));
}

TEST(YCbCr, CutsInPlaceOfRounding) {
    const auto space = MakeObject<CColorSpaceYCC>();
    Bytes pixels = {128, 128, 128, 255, 0, 255};
    // Source and target are the same memory here, so a pixel must be read as a whole before it is
    // written.
    space->ToRGB(pixels.data(), pixels.data(), 2);
    EXPECT_EQ(pixels, (Bytes{128, 127, 128, 255, 207, 29}));
    pixels = {255, 255, 255, 255, 0, 0};
    space->FromRGB(pixels.data(), pixels.data(), 2);
    // For pure red, Cb comes to about 84.97 and is cut to 84, where rounding would give 85.
    EXPECT_EQ(pixels, (Bytes{254, 127, 127, 76, 84, 255}));
    EXPECT_EQ(space->GetComponentName(2), "Cr");
    // There are three components, 0 to 2; an index behind them gives an empty name.
    EXPECT_EQ(space->GetComponentName(3), "");
}

} // namespace
