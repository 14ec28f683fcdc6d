// Passes standard input through one filter to standard output, for judges that are programs of their own:
//     filtertool encode|decode FILTER [PREDICTOR COLORS COLUMNS BITS]
#include "base/filters/ascii.h"
#include "base/filters/flate.h"
#include "base/filters/lzw.h"
#include "base/filters/predictor.h"
#include "base/filters/runlength.h"
#include "base/streams/filestream.h"

#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace {

using namespace BSE;

// The encoder wraps the target: what is written to it arrives there coded. An unknown name gives
// null, which main turns into exit code 2.
CByteStreamPtr MakeEncoder(std::string_view name, CByteStreamPtr target) {
    if (name == "flate") return new CFlateEncodeFilter(target, nullptr);
    if (name == "ascii85") return new CASCII85EncodeFilter(target);
    if (name == "asciihex") return new CASCIIHexEncodeFilter(target);
    if (name == "runlength") return new CRunLengthEncodeFilter(target);
    if (name == "lzw") return new CLZWEncodeFilter(target);
    return nullptr;
}

// The decoder wraps the source, so reading from it pulls coded bytes and returns plain ones.
CByteStreamPtr MakeDecoder(std::string_view name, CByteStreamPtr source) {
    if (name == "flate") return new CFlateDecodeFilter(source, nullptr);
    if (name == "ascii85") return new CASCII85DecodeFilter(source, nullptr);
    if (name == "asciihex") return new CASCIIHexDecodeFilter(source, nullptr);
    if (name == "runlength") return new CRunLengthDecodeFilter(source, nullptr);
    if (name == "lzw") return new CLZWDecodeFilter(source, nullptr, nullptr);
    return nullptr;
}

} // namespace

int main(int count, char** arguments) {
    // The program name counts too: 3 without a predictor, 7 with its four numbers.
    if (count != 3 && count != 7) return 2;
    const bool encodes = std::string_view(arguments[1]) == "encode";
    // An empty path stands for standard input or output.
    CByteStreamPtr input = new CFileStream({}, FileMode::Read, nullptr);
    CByteStreamPtr output = new CFileStream({}, FileMode::CreateReadWrite, nullptr);
    // A reference, so that the filter replaces the one stream it wraps and the other stays plain.
    CByteStreamPtr& filtered = encodes ? output : input;
    filtered = encodes ? MakeEncoder(arguments[2], output) : MakeDecoder(arguments[2], input);
    if (!filtered) return 2;
    // Predictor rows are always undone on the input side: behind the decoder when decoding, before
    // the encoder when encoding.
    if (count == 7)
        input = new CPredictionDecodeFilter(input, {std::atoi(arguments[3]), std::atoi(arguments[4]),
                                                    std::atoi(arguments[5]), std::atoi(arguments[6])});
    // Finish must follow the copy, as an encoder may still hold data.
    return output->CopyFrom(input.Get(), kToEnd) && output->Finish() ? 0 : 1;
}
