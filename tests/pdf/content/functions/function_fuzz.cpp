// The first line is a function's dictionary, the rest its data.
#include "base/streams/memory.h"
#include "pdf/content/functions/function.h"
#include "pdf/core/indirect.h"
#include "pdf/core/parser.h"
#include "pdf/core/streamobject.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

using namespace PDF;

// Builds a function from arbitrary bytes and, if it is accepted, evaluates it for a few points.
// Input without a line end stays a plain object, which reaches the kinds of functions that need no
// data; otherwise what follows the first line becomes the stream's data.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::uint8_t* end = data + size;
    const std::uint8_t* line = std::find(data, end, '\n');
    CParser parser(nullptr, BSE::MakeObject<BSE::CBufferedInputStream>(
                                BSE::MakeObject<BSE::CMemoryStream>(std::span(data, line))));
    parser.GetScanner().GetToken();
    CObjectPtr object = parser.ParseObject();
    if (line != end && object) {
        const CObjectPtr stream = Make<CIndirectObject>(CObjectId(), nullptr, -1);
        stream->SetValueObject(object);
        stream->SetStreamObject(
            Make<CStreamObject>(BSE::MakeObject<BSE::CMemoryStream>(std::span(line + 1, end))));
        object = stream;
    }
    CSharedFunctions shared;
    const auto function = CFunction::Create(object, shared);
    if (!function) return 0;
    const std::size_t points = 3;
    // The buffers are sized by the function's own counts, exactly, so that an access beyond three
    // points can be noticed.
    std::vector<unsigned char> in(points * function->GetInputCount(), 99);
    std::vector<unsigned char> out(points * function->GetOutputCount());
    const std::array<CInterval, CFunction::kMostValues> unit{CInterval{0, 1}};
    // Makes the first point differ from the other two, which are equal.
    in.front() = 255;
    function->Evaluate8(in.data(), unit, out.data(), unit, points);
    return 0;
}
