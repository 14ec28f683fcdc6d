// Copies a file through buffered streams beside cp, and runs Flate beside plain zlib:
//     bench_streams FOLDER
// writes 2 GiB there and takes them away again.
#include "base/filters/flate.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "platform/path.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <string>
#include <sys/resource.h>
#include <vector>
#include <zlib.h>

namespace {

using namespace BSE;

template <typename Work>
double BestSeconds(int rounds, Work work) {
    double best = 1e9;
    for (int i = 0; i < rounds; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
        best = std::min(best, elapsed.count());
    }
    return best;
}

void Check(bool succeeded) {
    if (succeeded) return;
    std::fputs("failed\n", stderr);
    std::exit(1);
}

void Copy(const std::string& from, const std::string& to) {
    const auto source = MakeObject<CFileStream>(platform::PathText(from), FileMode::Read, nullptr);
    const auto target = MakeObject<CFileStream>(platform::PathText(to), FileMode::CreateReadWrite, nullptr);
    const auto in = MakeObject<CBufferedInputStream>(source);
    const auto out = MakeObject<CBufferedOutputStream>(target);
    Check(out->CopyFrom(in.Get(), kToEnd) && out->Finish());
}

void CompareCopies(const std::string& folder) {
    const std::string from = folder + "/bench.in", to = folder + "/bench.out";
    const std::string remove = "rm -f " + to;
    Check(std::system(("head -c 1G /dev/urandom >" + from).c_str()) == 0);
    double ours = 1e9, cp = 1e9;
    for (int i = 0; i < 5; ++i) { // in turns: the disk has moods
        ours = std::min(ours, BestSeconds(1, [&] { Copy(from, to); }));
        Check(std::system(remove.c_str()) == 0);
        cp =
            std::min(cp, BestSeconds(1, [&] { Check(std::system(("cp " + from + " " + to).c_str()) == 0); }));
        Check(std::system(remove.c_str()) == 0);
    }
    std::filesystem::remove(from);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    std::printf("copy 1 GiB: ours %.2f s, cp %.2f s, largest memory %ld MiB\n", ours, cp,
                usage.ru_maxrss / 1024);
}

std::vector<unsigned char> TypicalContent(std::size_t size) {
    std::mt19937 random(1);
    std::string text;
    while (text.size() < size) {
        text += std::to_string(random() % 60000 / 100.0).substr(0, 6);
        text += random() % 5 ? " " : random() % 2 ? " l\n" : " m\n";
    }
    return {text.begin(), text.begin() + static_cast<std::ptrdiff_t>(size)};
}

void CompareFlate() {
    const std::vector<unsigned char> data = TypicalContent(32 << 20);
    std::vector<unsigned char> coded(compressBound(data.size())), decoded(data.size() + kBufferSize);
    uLongf codedSize = coded.size();
    const double zlibEncode = BestSeconds(3, [&] {
        z_stream stream{};
        deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, MAX_WBITS, MAX_MEM_LEVEL,
                     Z_DEFAULT_STRATEGY);
        stream.next_in = const_cast<unsigned char*>(data.data());
        stream.avail_in = static_cast<uInt>(data.size());
        stream.next_out = coded.data();
        stream.avail_out = static_cast<uInt>(coded.size());
        Check(deflate(&stream, Z_FINISH) == Z_STREAM_END);
        codedSize = stream.total_out;
        deflateEnd(&stream);
    });
    const double zlibDecode = BestSeconds(9, [&] {
        z_stream stream{};
        inflateInit(&stream);
        stream.next_in = coded.data();
        stream.avail_in = static_cast<uInt>(codedSize);
        stream.next_out = decoded.data();
        int result = Z_OK;
        while (result == Z_OK) {
            stream.avail_out = kBufferSize;
            result = inflate(&stream, Z_SYNC_FLUSH);
        }
        Check(result == Z_STREAM_END);
        inflateEnd(&stream);
    });
    const auto memory = MakeObject<CMemoryStream>();
    const double encode = BestSeconds(3, [&] {
        memory->Rewind();
        const auto filter = MakeObject<CFlateEncodeFilter>(memory, nullptr);
        Check(filter->WriteAll(data.data(), data.size()) && filter->Finish());
    });
    const double decode = BestSeconds(9, [&] {
        memory->Rewind();
        const auto filter = MakeObject<CFlateDecodeFilter>(memory, nullptr);
        std::uint64_t total = 0;
        while (const std::uint64_t got = filter->Read(decoded.data() + total, kBufferSize)) total += got;
        Check(total == data.size());
    });
    Check(std::equal(data.begin(), data.end(), decoded.begin()));
    std::printf("Flate of 32 MiB: encode ours %.3f s, zlib %.3f s; decode ours %.3f s, zlib %.3f s\n", encode,
                zlibEncode, decode, zlibDecode);
}

} // namespace

int main(int count, char** arguments) {
    if (count != 2) return 2;
    CompareCopies(arguments[1]);
    CompareFlate();
}
