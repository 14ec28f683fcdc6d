// Copies a file through buffered streams beside cp, and runs Flate beside plain zlib:
//     bench_streams FOLDER
// writes 2 GiB there and takes them away again.
#include "base/filters/flate.h"
#include "base/streams/filestream.h"
#include "base/streams/memory.h"
#include "bench/compare.h"
#include "platform/path.h"

#include <algorithm>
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

// Finish belongs to the copy: it counts as done only when both calls succeed.
void Copy(const std::string& from, const std::string& to) {
    const auto source = MakeObject<CFileStream>(platform::PathText(from), FileMode::Read, nullptr);
    const auto target = MakeObject<CFileStream>(platform::PathText(to), FileMode::CreateReadWrite, nullptr);
    const auto in = MakeObject<CBufferedInputStream>(source);
    const auto out = MakeObject<CBufferedOutputStream>(target);
    Check(out->CopyFrom(in.Get(), kToEnd) && out->Finish());
}

void CompareCopies(const std::string& folder) {
    const std::string from = folder + "/bench.in", to = folder + "/bench.out";
    // Random bytes can't be compressed, so a file system that tries gains nothing for either side.
    Check(std::system(("head -c 1G /dev/urandom >" + from).c_str()) == 0);
    Compare(
        "copy of 1 GiB", "cp", 5,
        [&] {
            // Both sides start without a target, so each creates a new file and neither overwrites
            // an old one.
            std::filesystem::remove(to);
            Copy(from, to);
        },
        [&] {
            std::filesystem::remove(to);
            Check(std::system(("cp " + from + " " + to).c_str()) == 0);
        });
    std::filesystem::remove(to);
    std::filesystem::remove(from);
    rusage usage;
    // RUSAGE_SELF leaves out child processes, so head and cp don't count. Linux gives ru_maxrss in
    // KiB. It is read before the Flate part, whose large buffers would hide what copying needs.
    getrusage(RUSAGE_SELF, &usage);
    std::printf("largest memory %ld MiB\n", usage.ru_maxrss / 1024);
}

// Makes text like the path operators of a page: numbers below 600, four in five followed by a
// space, the others by "l" or "m" and a line end.
std::vector<unsigned char> TypicalContent(std::size_t size) {
    std::mt19937 random(1);
    std::string text;
    while (text.size() < size) {
        // to_string writes six decimals, of which the cut leaves six characters in all:
        // "123.450000" becomes "123.45" and "7.500000" becomes "7.5000".
        text += std::to_string(random() % 60000 / 100.0).substr(0, 6);
        text += random() % 5 ? " " : random() % 2 ? " l\n" : " m\n";
    }
    // The last piece may run past `size`, so the surplus is cut off.
    return {text.begin(), text.begin() + static_cast<std::ptrdiff_t>(size)};
}

void CompareFlate() {
    const std::vector<unsigned char> data = TypicalContent(32 << 20);
    // The decoders offer a full kBufferSize for every step, even when little is left, so `decoded`
    // needs that much room behind the data.
    std::vector<unsigned char> coded(compressBound(data.size())), decoded(data.size() + kBufferSize);
    uLongf codedSize = coded.size();
    const auto encodeDirectly = [&] {
        z_stream stream{};
        deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, MAX_WBITS, MAX_MEM_LEVEL,
                     Z_DEFAULT_STRATEGY);
        stream.next_in = const_cast<unsigned char*>(data.data());
        stream.avail_in = static_cast<uInt>(data.size());
        stream.next_out = coded.data();
        stream.avail_out = static_cast<uInt>(coded.size());
        // All input and output space is given at once. If the space ran out, deflate would return
        // Z_OK instead of Z_STREAM_END and the check would fail.
        Check(deflate(&stream, Z_FINISH) == Z_STREAM_END);
        codedSize = stream.total_out;
        deflateEnd(&stream);
    };
    const auto decodeDirectly = [&] {
        z_stream stream{};
        inflateInit(&stream);
        stream.next_in = coded.data();
        stream.avail_in = static_cast<uInt>(codedSize);
        stream.next_out = decoded.data();
        int result = Z_OK;
        while (result == Z_OK) {
            // Only the room is renewed. zlib moves next_out on itself, so the pieces end up one
            // behind the other.
            stream.avail_out = kBufferSize;
            result = inflate(&stream, Z_SYNC_FLUSH);
        }
        Check(result == Z_STREAM_END);
        inflateEnd(&stream);
    };
    const auto memory = MakeObject<CMemoryStream>();
    const auto encode = [&] {
        memory->Rewind();
        const auto filter = MakeObject<CFlateEncodeFilter>(memory, nullptr);
        Check(filter->WriteAll(data.data(), data.size()) && filter->Finish());
    };
    const auto decode = [&] {
        memory->Rewind();
        const auto filter = MakeObject<CFlateDecodeFilter>(memory, nullptr);
        std::uint64_t total = 0;
        while (const std::uint64_t got = filter->Read(decoded.data() + total, kBufferSize)) total += got;
        Check(total == data.size());
    };
    // Encoding has to come first: it leaves the data in `memory`, and in `coded` with codedSize,
    // that the decoders read.
    Compare("Flate encoding of 32 MiB", "zlib", 4, encode, encodeDirectly);
    Compare("Flate decoding of 32 MiB", "zlib", 20, decode, decodeDirectly);
    // zlib decodes last in each round, so this compares its output; our decoder is checked by
    // length in each round. The spare room at the end is left out.
    Check(std::equal(data.begin(), data.end(), decoded.begin()));
}

} // namespace

int main(int count, char** arguments) {
    if (count != 2) return 2;
    CompareCopies(arguments[1]);
    CompareFlate();
}
