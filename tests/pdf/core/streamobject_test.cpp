/*
 * Checks how the data of streams is decoded, limited and replaced. Most tests spell a small file
 * in memory, open it and read its streams through GetDecodedStream, where "(none)" from ReadText
 * stands for a stream that can't be decoded. Since the catalog is object 1, the first stream is
 * object 2. The tests for costly data rely on a record that the file keeps across reads, so the
 * order of their calls matters. The last test goes the other way: it encodes data into a new file
 * and reads that back.
 */
#include "pdf/core/streamobject.h"

#include "base/errorcodes.h"
#include "tests/errorrecorder.h"
#include "tests/pdf/core/memoryfile.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// Puts a space after each key, the last one included, so a single key gives "Filter " and an empty
// dictionary an empty string.
std::string ListKeys(const CObjectPtr& dictionary) {
    std::string keys;
    for (const auto& [key, value] : Entries(dictionary)) (keys += key) += ' ';
    return keys;
}

} // namespace

TEST(StreamObjects, DecodeThroughAllFilters) {
    struct Case {
        const char* entries;
        const char* data;
        const char* decoded;
    };
    // Hexadecimal 36313632 is the text 6162, which a second pass turns into ab. F is the short
    // form of Filter when it holds a name, but a string there names a file and leaves the data as
    // it is.
    const Case cases[] = {
        {"", "plain", "plain"},
        {"/Filter[]", "plain", "plain"},
        {"/Filter/ASCIIHexDecode", "6162>", "ab"},
        {"/F/AHx", "6162>", "ab"},
        {"/Filter[/ASCIIHexDecode/AHx]", "36313632>", "ab"},
        {"/F(file)", "plain", "plain"},
        {"/Filter[/AHx/Foo]", "6162>", "(none)"},
    };
    std::vector<std::string> objects = {"<</Type/Catalog>>"};
    for (const Case& c : cases) objects.push_back(SpellStream(c.entries, c.data));
    CErrorRecorder errors;
    CFile file(&errors);
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile(objects))));
    for (std::uint32_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(ReadText(file.GetObject(i + 2).GetDecodedStream()), cases[i].decoded) << cases[i].entries;
    // Exactly one code: only the unknown filter reports, and the other rows must stay silent.
    EXPECT_EQ(errors.codes, std::vector<std::uint32_t>{PDF_E_FILTER});
}

TEST(StreamObjects, EndWhereTheyNeedThemselvesOrFarTooMuch) {
    // A chain of 100,000 filters, which must be given up and not built one inside the other. The
    // other stream needs itself, as the colour table of its Indexed space is the very stream that
    // is being decoded.
    std::string filters = "/Filter[";
    for (int i = 0; i < 100'000; ++i) filters += "/AHx";
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile({
        "<</Type/Catalog>>",
        SpellStream("/Filter/DCTDecode/Width 1/Height 1/ColorSpace[/Indexed/DeviceRGB 1 2 0 R]", "none"),
        SpellStream(filters + "]", "61>"),
    }))));
    EXPECT_EQ(ReadText(file.GetInputObject(2).GetDecodedStream()), "(none)");
    EXPECT_EQ(ReadText(file.GetInputObject(3).GetDecodedStream()), "(none)");
}

// Each filter makes 64 bytes of one.
TEST(StreamObjects, DecodeOnlySoMuchThatWasCompressedTwice) {
    // In run-length data 0x81, or 129, stands for 257 - 129 = 128 copies of the next byte. Two
    // bytes thus become 128, and as these are 0x81 again, the next filter can do the same: 400
    // bytes grow to 25,600, then 1,638,400, then 104,857,600.
    const std::string data(400, '\x81');
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(SpellFile(
        {"<</Type/Catalog>>", SpellStream("/Filter[/RL/RL/RL]", data), SpellStream("/Filter/RL", data)}))));
    // Reads to the end in pieces and gives 0 if the stream reports a failure, even when some data
    // came out before.
    const auto count = [&](std::uint32_t number) {
        const BSE::CByteStreamPtr stream = file.GetInputObject(number).GetDecodedStream();
        std::vector<unsigned char> bytes(1 << 16);
        std::size_t total = 0;
        while (const std::uint64_t got = stream->Read(bytes.data(), bytes.size())) total += got;
        return stream->HasFailed() ? 0 : total;
    };
    EXPECT_EQ(count(2), 64 * 64 * 64 * data.size());
    EXPECT_FALSE(HasTooCostlyStreams(file));
    // The same stream decodes once but not twice, so the cost adds up over the file and isn't
    // judged for each read alone.
    EXPECT_EQ(count(2), 0);
    EXPECT_TRUE(HasTooCostlyStreams(file));
    // Data that was compressed once still decodes to its 25,600 bytes, although the file is
    // already marked.
    EXPECT_EQ(count(3), 64 * data.size());
}

// Each bit of fax codes can make a row.
TEST(StreamObjects, DecodeOnlySoMuchThatWasCompressedBeforeFaxCodes) {
    std::string data;
    // Each pair makes 128 bytes of ones, so 100 bytes become 6,400, or 51,200 bits. In Group 4 a
    // single one can repeat the row above. With 60,000 columns a row has 7,500 bytes, which could
    // add up to 384,000,000 bytes.
    for (int i = 0; i < 50; ++i) data += "\x81\xFF";
    CFile file;
    ASSERT_TRUE(file.Open(MakeMemory(
        SpellFile({"<</Type/Catalog>>",
                   SpellStream("/Filter[/RL/CCF]/DecodeParms[null<</K -1/Columns 60000>>]", data)}))));
    const BSE::CByteStreamPtr stream = file.GetInputObject(2).GetDecodedStream();
    std::vector<unsigned char> bytes(1 << 16);
    // Has no limit of its own: the stream must stop by itself.
    while (stream->Read(bytes.data(), bytes.size()) > 0) {
    }
    EXPECT_TRUE(HasTooCostlyStreams(file));
}

TEST(StreamObjects, ReportFiltersThatAClaimForbids) {
    CErrorRecorder errors;
    CFile file(&errors);
    // The claim is set by hand, as the spelled file has no metadata that would make it. PDF/A-1
    // forbids LZW.
    file.GetVersion().SetPDFA(1, CVersion::Conformance::B);
    const std::string empty = "\x80\x40\x40";
    ASSERT_TRUE(
        file.Open(MakeMemory(SpellFile({"<</Type/Catalog>>", SpellStream("/Filter/LZWDecode", empty)}))));
    // Only what decoding reports is to be counted, not what opening the file did.
    errors.codes.clear();
    // The report is a warning, so the stream must still be delivered.
    EXPECT_TRUE(file.GetObject(2).GetDecodedStream());
    EXPECT_EQ(errors.codes, std::vector<std::uint32_t>{PDF_W_KEYPROHIB});
}

TEST(StreamObjects, TakeNewData) {
    const std::string plain(10000, 'x');
    const CMemory memory = MakeFile([&](CFile& file) {
        const CIndirectPtr root = file.NewObject();
        const auto add = [&](const char* key) {
            CIndirectPtr stream = file.NewObject();
            // Old entries that no longer fit once new data comes. Encode has to remove or replace
            // them.
            stream.AddEntry("Filter", Make<CNameObject>("DCTDecode"));
            stream.AddEntry("Length", Make<CIntegerObject>(100));
            root.AddEntry(key, stream);
            return stream;
        };
        CObjectPtr object = add("Encoded");
        object.GetIndirect()->Encode(MakeMemory(plain), "FlateDecode", {});
        EXPECT_EQ(ListKeys(object), "Filter ");
        EXPECT_FALSE(object.GetDecodedStream()) << "encoded only when it is written";
        object = add("Short");
        // The short name of a filter goes with the short key, so the entry is F and not Filter.
        object.GetIndirect()->Encode(MakeMemory(plain), "AHx", {});
        EXPECT_EQ(ListKeys(object), "F ");
        // With an unknown filter the data is stored unencoded and without a Filter entry, so it
        // stays readable.
        add("Unknown")->Encode(MakeMemory(plain), "Foo", {});
        add("Plain")->Encode(MakeMemory(plain), {}, {});
        const BSE::CByteStreamPtr writer = add("Written").GetEncodeFilter("FlateDecode");
        writer->WriteAll(reinterpret_cast<const unsigned char*>(plain.data()), plain.size());
        // The filter learns only here that no more data follows and can write out what it still
        // holds.
        writer->Finish();
        return root;
    });
    CFile file;
    ASSERT_TRUE(file.Open(memory));
    const CObjectPtr root = file.GetRoot();
    for (const char* key : {"Encoded", "Short", "Unknown", "Plain", "Written"}) {
        const CObjectPtr stream = root[key];
        EXPECT_EQ(ReadText(stream.GetDecodedStream()), plain) << key;
        EXPECT_EQ(stream["Length"].GetInteger64(), stream.GetStream()->GetLength()) << key;
    }
    // 10,000 equal characters shrink to far less than 100 bytes, so this shows that the data was
    // really compressed.
    EXPECT_LT(root["Encoded"]["Length"].GetInteger(), 100);
    EXPECT_EQ(ListKeys(root["Unknown"]), "Length ");
    EXPECT_EQ(root["Short"]["F"].GetName(), "AHx");
}
