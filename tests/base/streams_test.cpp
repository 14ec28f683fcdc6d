#include "base/filters/ascii.h"
#include "base/filters/flate.h"
#include "base/filters/invert.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "base/streams/window.h"
#include "tests/errorrecorder.h"
#include "tests/platform/testfolder.h"

#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <numeric>
#include <random>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

static bool closingFails = false;

// In place of the system's own for the whole program.
extern "C" int close(int descriptor) {
    const int result = static_cast<int>(syscall(SYS_close, descriptor));
    if (!closingFails) return result;
    errno = ENOSPC;
    return -1;
}

namespace {

using namespace BSE;
using Bytes = std::vector<unsigned char>;

Bytes Counted(std::size_t count) {
    Bytes data(count);
    std::iota(data.begin(), data.end(), static_cast<unsigned char>(0));
    return data;
}

Bytes ReadRest(IByteStream& stream) {
    Bytes data;
    stream.ReadToEnd(data);
    return data;
}

CObjectPtr<CMemoryStream> Memory(std::size_t count = 100) {
    return MakeObject<CMemoryStream>(Counted(count));
}

// A source that can only be read forward, as a pipe or a network connection.
class CForwardSource final : public IByteStream {
public:
    explicit CForwardSource(std::size_t count) : m_data(Memory(count)) {}
    bool IsValid() const override { return true; }
    std::int64_t GetLength() override { return -1; }
    bool IsSeekable() const override { return false; }
    bool Rewind() override { return GetPos() == 0; }
    bool Skip(std::uint64_t count) override { return count == 0; }
    std::int64_t GetPos() override { return m_data->GetPos(); }
    bool SetPos(std::int64_t position) override { return position == GetPos(); }
    std::uint64_t GetBufferSize() const override { return kBufferSize; }
    std::uint64_t Read(unsigned char* to, std::uint64_t count) override { return m_data->Read(to, count); }
    std::uint64_t Write(const unsigned char*, std::uint64_t) override { return 0; }

private:
    CObjectPtr<CMemoryStream> m_data;
};

struct Move {
    bool result;
    std::int64_t position;
    bool operator==(const Move&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Move& move) {
    return out << move.result << " at " << move.position;
}

// All streams stand at position 5 of the bytes 0 to 99.
struct StreamCase {
    const char* name;
    std::function<CByteStreamPtr()> make;
    std::int64_t length;
    Move skipToEnd, setMinusOne, setBeyond; // Skip(kToEnd), SetPos(-1), SetPos(150)
};

TEST(Streams, EachClassKeepsItsRulesOfPosition) {
    const TestFolder folder;
    folder.Write("file", std::string_view(reinterpret_cast<const char*>(Counted(100).data()), 100));
    const StreamCase cases[] = {
        {"memory", [] { return Memory(); }, 100, {true, 100}, {true, 99}, {true, 150}},
        {"duplicate", [] { return Memory()->Duplicate(); }, 100, {true, 100}, {true, 99}, {true, 150}},
        {"buffer",
         [] {
             auto stream = MakeObject<CBufferStream>();
             stream->GetBuffer() = Counted(100);
             return stream;
         },
         100,
         {true, 100},
         {true, 99},
         {true, 150}},
        {"window",
         [] { return new CEmbeddedStream(Memory(), 0, 0); },
         100,
         {true, 100},
         {true, 99},
         {true, 100}},
        {"decoder",
         [] { return new CInvertDecodeFilter(new CInvertDecodeFilter(Memory())); },
         -1,
         {true, 100},
         {false, 5},
         {false, 100}},
        {"delegate", [] { return new CDelegateFilter(Memory()); }, 100, {true, 4}, {true, -1}, {true, 150}},
        {"temporary file",
         [] {
             auto stream = MakeObject<CTempFileStream>();
             stream->CopyFrom(Memory().Get(), 100);
             return stream;
         },
         100,
         {true, 4},
         {true, -1},
         {true, 150}},
        {"buffered input",
         [] { return new CBufferedInputStream(Memory()); },
         100,
         {true, 5},
         {true, 100},
         {true, 100}},
        {"buffered input, forward only",
         [] { return new CBufferedInputStream(new CForwardSource(100)); },
         -1,
         {true, 5},
         {true, 100},
         {true, 100}},
        {"memory input",
         [] { return new CMemoryInputStream(Memory()); },
         100,
         {true, 5},
         {true, 100},
         {true, 100}},
        {"buffered output",
         [] { return new CBufferedOutputStream(Memory()); },
         100,
         {true, 100},
         {false, 5},
         {true, 150}},
        {"cached",
         [] { return new CCachedInputStream(new CForwardSource(100)); },
         -1,
         {false, 5},
         {false, 5},
         {false, 100}},
        {"cached, known length",
         [] { return new CCachedInputStream(Memory()); },
         100,
         {true, 100},
         {true, 99},
         {false, 100}},
        {"compound",
         [] {
             auto stream = MakeObject<CCompoundStream>();
             stream->Add(new CEmbeddedStream(Memory(), 0, 30));
             stream->Add(new CEmbeddedStream(Memory(), 30, 0));
             return stream;
         },
         100,
         {true, 5},
         {false, 5},
         {false, 100}},
        {"file",
         [&] { return new CFileStream(folder.Path("file"), FileMode::Read, nullptr); },
         100,
         {true, 4},
         {true, 100},
         {true, 150}},
    };
    for (const StreamCase& test : cases) {
        SCOPED_TRACE(test.name);
        const auto after = [&](auto operation) {
            const CByteStreamPtr stream = test.make();
            EXPECT_TRUE(stream->SetPos(5));
            const bool result = operation(*stream);
            return Move{result, stream->GetPos()};
        };
        EXPECT_EQ(after([](IByteStream& s) { return s.Skip(kToEnd); }), test.skipToEnd);
        EXPECT_EQ(after([](IByteStream& s) { return s.SetPos(-1); }), test.setMinusOne);
        EXPECT_EQ(after([](IByteStream& s) { return s.SetPos(150); }), test.setBeyond);
        EXPECT_EQ(after([](IByteStream& s) { return s.Skip(20); }), (Move{true, 25}));
        EXPECT_EQ(after([](IByteStream& s) { return s.Rewind(); }), (Move{true, 0}));

        const CByteStreamPtr stream = test.make();
        EXPECT_TRUE(stream->IsValid());
        EXPECT_EQ(stream->GetLength(), test.length);
        if (dynamic_cast<CBufferedOutputStream*>(stream.Get())) continue;
        unsigned char bytes[10];
        EXPECT_TRUE(stream->SetPos(25));
        EXPECT_EQ(stream->ReadAll(bytes, 10), 10u);
        EXPECT_EQ(bytes[9], 34); // across the seam of the compound stream
        EXPECT_TRUE(stream->SetPos(3));
        EXPECT_EQ(stream->Read(bytes, 1), 1u);
        EXPECT_EQ(bytes[0], 3);
        EXPECT_TRUE(stream->Rewind());
        EXPECT_EQ(ReadRest(*stream), Counted(100));
        EXPECT_EQ(stream->Read(bytes, 1), 0u);
    }
}

TEST(Streams, CopyStopsOrPadsWhereTheSourceEnds) {
    const auto target = MakeObject<CMemoryStream>();
    EXPECT_TRUE(target->CopyFrom(Memory(3).Get(), 10));
    EXPECT_EQ(target->GetLength(), 3);
    EXPECT_TRUE(target->CopyFrom(Memory(3).Get(), 5, true));
    target->Rewind();
    EXPECT_EQ(ReadRest(*target), (Bytes{0, 1, 2, 0, 1, 2, 0, 0}));
    EXPECT_FALSE(target->CopyFrom(nullptr, 1));
}

TEST(Streams, CompareOrdersByTheFirstDifferenceThenByLength) {
    const auto compare = [](const Bytes& a, const Bytes& b) {
        const int order = MakeObject<CMemoryStream>(a)->Compare(MakeObject<CMemoryStream>(b).Get());
        return (order > 0) - (order < 0);
    };
    Bytes large(20000, 'x'), other = large;
    other[19999] = 'y';
    EXPECT_EQ(compare(large, large), 0);
    EXPECT_EQ(compare(large, other), -1);
    EXPECT_EQ(compare({1, 2}, {1, 2, 3}), -1);
    EXPECT_EQ(compare({2}, {1, 2, 3}), 1);
}

// Reads give back what writes at the same places left, whatever the order.
TEST(Streams, BufferedWritesAndReadsMatchAPlainArray) {
    std::mt19937 random(1);
    const auto memory = MakeObject<CMemoryStream>(0, 1000);
    Bytes expected;
    {
        const auto out = MakeObject<CBufferedOutputStream>(memory);
        for (int i = 0; i < 3000; ++i) {
            const auto at = static_cast<std::size_t>(out->GetPos());
            const Bytes piece(random() % (random() % 50 ? 300 : 200000),
                              static_cast<unsigned char>(random()));
            ASSERT_EQ(out->Write(piece.data(), piece.size()), piece.size());
            expected.resize(std::max(expected.size(), at + piece.size()));
            std::copy(piece.begin(), piece.end(), expected.begin() + static_cast<std::ptrdiff_t>(at));
            const auto next =
                random() % 3 ? out->GetPos() : static_cast<std::int64_t>(random() % expected.size());
            ASSERT_TRUE(out->SetPos(next));
            ASSERT_TRUE(random() % 9 || out->Flush());
            ASSERT_EQ(out->GetLength(), static_cast<std::int64_t>(expected.size()));
        }
    }
    memory->Rewind();
    ASSERT_TRUE(ReadRest(*memory) == expected);

    const CObjectPtr<CBufferedInputStream> readers[] = {new CBufferedInputStream(memory),
                                                        new CMemoryInputStream(memory)};
    for (const auto& in : readers) {
        for (int i = 0; i < 3000; ++i) {
            const std::size_t at = random() % (expected.size() + 1);
            ASSERT_TRUE(in->SetPos(static_cast<std::int64_t>(at)));
            Bytes piece(random() % (random() % 50 ? 300 : 200000));
            const std::uint64_t got = in->Read(piece.data(), piece.size());
            ASSERT_EQ(got, std::min(piece.size(), expected.size() - at));
            ASSERT_TRUE(std::equal(piece.begin(), piece.begin() + static_cast<std::ptrdiff_t>(got),
                                   expected.begin() + static_cast<std::ptrdiff_t>(at)));
            ASSERT_EQ(in->PeekByte(), at + got < expected.size() ? expected[at + got] : -1);
        }
    }
}

TEST(BufferedStreams, NumbersLinesAndFormats) {
    const auto memory = MakeObject<CMemoryStream>();
    {
        const auto out = MakeObject<CBufferedOutputStream>(memory, ByteOrder::Big);
        out->WriteUInt16(0x1234);
        out->WriteInt32(0x89ABCDEF);
        out->Printf("%05d|%x|%s|%u\\n", -42, 255, static_cast<const char*>(nullptr), 7);
        out->WriteString("A\r\nB\r\rtoo long\n\nend");
    }
    const auto in = MakeObject<CBufferedInputStream>(memory, ByteOrder::Big);
    EXPECT_EQ(in->ReadInt16(), 0x1234);
    EXPECT_EQ(static_cast<std::uint32_t>(in->ReadInt32()), 0x89ABCDEFu);
    std::string line;
    for (const char* expected : {"-0042|FF|(nu", "A", "B", "", "too long", "", "end"}) {
        EXPECT_TRUE(in->ReadLine(line, 12));
        EXPECT_EQ(line, expected);
    }
    EXPECT_FALSE(in->ReadLine(line));
    EXPECT_EQ(in->ReadInt16(), -1);
    const auto little = MakeObject<CBufferedInputStream>(memory);
    EXPECT_EQ(little->ReadInt16(), 0x3412);
}

// Readers of damaged data go back to what they had.
TEST(BufferedStreams, ADamagedSourceCanStillBeReread) {
    const auto memory = MakeObject<CMemoryStream>();
    MakeObject<CFlateEncodeFilter>(memory, nullptr)->WriteAll(Counted(200).data(), 200);
    memory->SetPos(-4);
    memory->Write(Counted(4).data(), 4); // a wrong checksum
    memory->Rewind();
    const auto in = MakeObject<CBufferedInputStream>(new CFlateDecodeFilter(memory, nullptr));
    for (int round = 0; round < 2; ++round, in->SetPos(0)) {
        EXPECT_EQ(ReadRest(*in), Counted(200));
        EXPECT_TRUE(in->SetPos(50));
        EXPECT_EQ(in->ReadByte(), 50);
    }
}

// The buffer is full and the target can't seek: the present position is still one that can be reached.
TEST(BufferedStreams, TheirOwnPositionCanAlwaysBeSet) {
    const auto encoder = MakeObject<CASCIIHexEncodeFilter>(MakeObject<CMemoryStream>());
    const auto out = MakeObject<CBufferedOutputStream>(encoder);
    for (int i = 0; i < 65536; ++i) out->WriteByte(0);
    EXPECT_TRUE(out->SetPos(out->GetPos()));
    EXPECT_FALSE(out->SetPos(out->GetPos() + 1));
    EXPECT_TRUE(out->WriteByte(1));
}

TEST(MemoryStreams, DuplicatesShareContentAndOutliveTheFirst) {
    CObjectPtr<CMemoryStream> first = Memory();
    const CByteStreamPtr second = first->Duplicate();
    first->SetPos(50);
    EXPECT_EQ(second->GetPos(), 0);
    second->SetPos(100);
    second->Write(Counted(1).data(), 1);
    EXPECT_EQ(first->GetLength(), 101);
    first.Reset();
    second->Rewind();
    EXPECT_EQ(ReadRest(*second).size(), 101u);
}

TEST(MemoryStreams, PositionsBehindTheEndReadAsZerosButHaveABound) {
    std::vector<std::unique_ptr<Bytes>> freed; // whose bytes the streams may find in their memory
    for (int i = 0; i < 9; ++i) freed.push_back(std::make_unique<Bytes>(8192, 0xFF));
    freed.clear();
    const CByteStreamPtr streams[] = {Memory(1), new CBufferStream};
    for (const CByteStreamPtr& stream : streams) {
        EXPECT_TRUE(stream->SetPos(20000));
        stream->Rewind();
        EXPECT_EQ(ReadRest(*stream), Bytes(20000));
        EXPECT_FALSE(stream->SetPos(INT64_MAX));
        EXPECT_FALSE(stream->Skip(kToEnd - 1));
        EXPECT_EQ(stream->GetLength(), 20000);
    }
}

TEST(Windows, AreClippedToTheirBase) {
    const struct {
        std::uint64_t offset, length;
        std::int64_t expected;
    } cases[] = {{60, 0, 40}, {60, 10, 10}, {60, 2000, 40}, {200, 5, 0}, {kToEnd, kToEnd, 0}};
    for (const auto& test : cases) {
        const auto window = MakeObject<CEmbeddedStream>(Memory(), test.offset, test.length);
        EXPECT_EQ(window->GetLength(), test.expected) << test.offset;
        EXPECT_EQ(ReadRest(*window).size(), static_cast<std::size_t>(test.expected)) << test.offset;
    }
    const auto open = MakeObject<CEmbeddedStream>(new CInvertDecodeFilter(Memory()), 90, 0);
    EXPECT_EQ(open->GetLength(), -1);
    EXPECT_EQ(open->GetBufferSize(), 1u);
    EXPECT_EQ(ReadRest(*open).size(), 10u);
}

// A claimed length is no reason to take memory for it.
TEST(Windows, AHostileLengthCostsNothing) {
    const auto window = MakeObject<CEmbeddedStream>(new CForwardSource(10), 0, std::uint64_t{1} << 60);
    Bytes data;
    EXPECT_FALSE(window->ReadToEnd(data));
    EXPECT_EQ(data, Counted(10));
}

TEST(Streams, GiveNoMoreThanTheLimit) {
    for (const CByteStreamPtr& stream :
         {CByteStreamPtr(Memory()), CByteStreamPtr(new CInvertDecodeFilter(Memory()))}) {
        Bytes data;
        EXPECT_TRUE(stream->ReadToEnd(data, 101));
        EXPECT_EQ(data.size(), 100u);
        stream->Rewind();
        EXPECT_FALSE(stream->ReadToEnd(data, 60));
        EXPECT_EQ(data.size(), 60u);
    }
}

TEST(Compound, PutsSeparatorsBetweenItsParts) {
    const auto text = [](std::string_view part) {
        return MakeObject<CMemoryStream>(Bytes(part.begin(), part.end()));
    };
    const auto stream = MakeObject<CCompoundStream>(" ");
    EXPECT_FALSE(stream->IsValid());
    EXPECT_FALSE(stream->Add(nullptr));
    EXPECT_TRUE(stream->Add(text("cd")));
    EXPECT_TRUE(stream->Add(text("ef")));
    EXPECT_TRUE(stream->Add(text("ab"), 0));
    EXPECT_FALSE(stream->Add(text("x"), 3));
    EXPECT_EQ(stream->GetLength(), 8);
    const std::string_view expected = "ab cd ef";
    for (const std::int64_t position : {0, 4, 2, 7, 5, 8}) {
        ASSERT_TRUE(stream->SetPos(position));
        const Bytes rest = ReadRest(*stream);
        EXPECT_EQ(std::string(rest.begin(), rest.end()), expected.substr(static_cast<std::size_t>(position)));
    }

    // Decoders don't know their length; positions behind them are reached all the same.
    EXPECT_TRUE(stream->Add(new CInvertDecodeFilter(new CInvertDecodeFilter(text("gh")))));
    EXPECT_TRUE(stream->Add(text("ij")));
    EXPECT_EQ(stream->GetLength(), -1);
    EXPECT_TRUE(stream->SetPos(13));
    EXPECT_EQ(ReadRest(*stream), Bytes{'j'});
}

TEST(Cached, ReadsItsSourceOnce) {
    const auto source = MakeObject<CForwardSource>(20000);
    const auto stream = MakeObject<CCachedInputStream>(source);
    EXPECT_TRUE(stream->SetPos(15000));
    EXPECT_EQ(source->GetPos(), 15001);
    unsigned char byte;
    EXPECT_TRUE(stream->SetPos(300));
    EXPECT_EQ(stream->Read(&byte, 1), 1u);
    EXPECT_EQ(byte, 300 % 256);
    EXPECT_EQ(source->GetPos(), 15001);
    EXPECT_EQ(ReadRest(*stream).size(), 20000u - 301);
    EXPECT_EQ(stream->GetLength(), 20000);
}

TEST(Delegates, ShareAStreamWithoutDisturbingEachOther) {
    const auto memory = Memory();
    const auto a = MakeObject<CDelegateFilter>(memory, u"a");
    const CByteStreamPtr b = a->Duplicate();
    b->SetPos(50);
    for (unsigned char i = 0; i < 10; ++i) {
        unsigned char bytes[2];
        a->Read(bytes, 1);
        b->Read(bytes + 1, 1);
        EXPECT_EQ(bytes[0] + 50, bytes[1]);
    }
    EXPECT_EQ(a->GetName(), u"a");
    EXPECT_EQ(b->GetName(), u"");
}

TEST(FileStreams, OpenFailuresNameTheFile) {
    const TestFolder folder;
    CErrorRecorder errors;
    const auto stream = MakeObject<CFileStream>(folder.Path("missing"), FileMode::Read, &errors);
    EXPECT_FALSE(stream->IsValid());
    EXPECT_EQ(stream->Read(nullptr, 1), 0u);
    ASSERT_FALSE(errors.errors.empty());
    EXPECT_EQ(errors.errors.back()->GetCode(), 2u);
    EXPECT_EQ(errors.errors.back()->GetProperties().Find("File")->GetText(), folder.Path("missing"));
}

TEST(FileStreams, TheOpenInputCannotBeSavedOver) {
    const TestFolder folder;
    folder.Write("in.pdf", "content");
    CErrorRecorder errors;
    {
        const auto input = MakeObject<CFileStream>(folder.Path("in.pdf"), FileMode::Read, nullptr);
        const CByteStreamPtr other = input->Duplicate();
        EXPECT_FALSE(
            MakeObject<CFileStream>(folder.Path("./in.pdf"), FileMode::CreateReadWrite, &errors)->IsValid());
        ASSERT_FALSE(errors.errors.empty());
        EXPECT_EQ(errors.errors.back()->GetCode(), 32u);
        EXPECT_EQ(ReadRest(*other).size(), 7u);
    }
    EXPECT_TRUE(
        MakeObject<CFileStream>(folder.Path("in.pdf"), FileMode::CreateReadWrite, &errors)->IsValid());
}

TEST(FileStreams, AppendStartsAtTheEnd) {
    const TestFolder folder;
    folder.Write("log", "one");
    {
        const auto out =
            MakeObject<CBufferedOutputStream>(new CFileStream(folder.Path("log"), FileMode::Append, nullptr));
        EXPECT_EQ(out->GetPos(), 3);
        out->WriteString(", two");
    }
    EXPECT_EQ(folder.Read("log"), "one, two");
}

class CFileSizeLimit {
public:
    explicit CFileSizeLimit(rlim_t bytes) {
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit limit{bytes, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~CFileSizeLimit() { setrlimit(RLIMIT_FSIZE, &m_before); }

private:
    rlimit m_before;
};

// The last bytes are written when the encoder and the buffer go: nobody sees a result there, so the loss has
// to show in the file stream.
TEST(Failures, AFullDiskIsToldWhoeverFlushesLast) {
    const TestFolder folder;
    Bytes noise(100000);
    std::mt19937 random(1);
    for (unsigned char& byte : noise) byte = static_cast<unsigned char>(random());
    const CFileSizeLimit limit(50000);
    const auto write = [&](std::size_t count, bool finishes) {
        const auto file = MakeObject<CFileStream>(folder.Path("out"), FileMode::CreateReadWrite, nullptr);
        {
            const auto buffer = MakeObject<CBufferedOutputStream>(file);
            const auto encoder = MakeObject<CFlateEncodeFilter>(buffer, nullptr);
            const auto top = MakeObject<CBufferedOutputStream>(encoder);
            top->Write(noise.data(), count);
            EXPECT_TRUE(!finishes || top->Finish() == (count < 50000));
        }
        return file->Finish();
    };
    for (const bool finishes : {false, true}) {
        EXPECT_TRUE(write(40000, finishes));
        EXPECT_FALSE(write(60000, finishes));
        EXPECT_FALSE(write(100000, finishes));
    }
}

// On disks that are full at different times.
TEST(TemporaryStreams, MoveToMemoryTogetherWithTheirDuplicates) {
    const Bytes data = Counted(200'000);
    for (const rlim_t room : {0, 1, 100'000, 150'000, 300'000}) {
        SCOPED_TRACE(room);
        const CFileSizeLimit limit(room);
        const auto stream = MakeObject<CTempFileStream>();
        const CByteStreamPtr duplicate = stream->Duplicate();
        EXPECT_TRUE(stream->WriteAll(data.data(), 100'000));
        EXPECT_TRUE(duplicate->SetPos(50'000));
        EXPECT_TRUE(stream->WriteAll(data.data() + 100'000, 100'000));
        EXPECT_EQ(ReadRest(*duplicate), Bytes(data.begin() + 50'000, data.end()));
        EXPECT_EQ(stream->GetPos(), 200'000);
        EXPECT_TRUE(duplicate->Rewind() && duplicate->WriteAll(data.data() + 1, 1));
        EXPECT_TRUE(stream->Finish() && stream->Rewind());
        EXPECT_EQ(ReadRest(*stream)[0], data[1]);
        EXPECT_EQ(stream->GetFile() == nullptr, room < 200'000);
    }
}

// As file servers do that find out late that there is no room.
TEST(Failures, WhatOnlyClosingTellsIsTold) {
    const TestFolder folder;
    const auto file = MakeObject<CFileStream>(folder.Path("out"), FileMode::CreateReadWrite, nullptr);
    EXPECT_EQ(file->Write(Bytes(10).data(), 10), 10u);
    EXPECT_TRUE(file->Finish());
    closingFails = true;
    EXPECT_FALSE(file->Finish());
    closingFails = false;
    EXPECT_EQ(file->GetErrorCode(), platform::DiskFull);
    EXPECT_TRUE(file->IsValid());
    EXPECT_FALSE(file->Close());
}

TEST(Failures, AClosedPipeIsTold) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const std::u16string name = platform::PathText("/dev/fd/" + std::to_string(ends[1]));
    const auto stream = MakeObject<CFileStream>(name, FileMode::CreateWrite, nullptr);
    ASSERT_TRUE(stream->IsValid());
    EXPECT_FALSE(stream->IsSeekable());
    const auto out = MakeObject<CBufferedOutputStream>(stream);
    EXPECT_TRUE(out->WriteString("read"));
    EXPECT_TRUE(out->Flush());
    close(ends[0]);
    close(ends[1]);
    EXPECT_TRUE(out->WriteString("lost"));
    EXPECT_FALSE(out->Finish());
    EXPECT_TRUE(stream->HasFailed());
}

} // namespace
