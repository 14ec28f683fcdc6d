// Any bytes may stand in an image file: reading must end well and soon, and reading again give the same.
#include "base/streams/memory.h"
#include "imaging/codec.h"

#include <algorithm>
#include <cstdlib>

using namespace PDF;

namespace {

constexpr std::uint64_t kMostBytes = 1 << 20; // more is slow, not wrong

std::vector<unsigned char> ReadRows(CCodec& codec) {
    const std::uint64_t rowSize = codec.GetRowSize();
    std::vector<unsigned char> rows;
    if (rowSize > kMostBytes) return rows;
    const std::uint64_t count = std::min<std::uint64_t>(codec.image.height, kMostBytes / rowSize);
    for (std::uint64_t y = 0; y < count; ++y) {
        rows.resize((y + 1) * rowSize);
        if (!codec.ReadRow(&rows[y * rowSize])) break;
    }
    return rows;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    for (const auto* name : {u".tif", u".gif", u".bmp", u".dib", u".pnm", u".png"}) {
        const auto codec = CCodec::Create(nullptr, name);
        if (!codec->OpenRead(BSE::MakeObject<BSE::CMemoryStream>(std::span(data, size)))) continue;
        for (std::uint32_t i = 1; i <= std::min(codec->GetImageCount(), 3u); ++i) {
            if (!codec->ReadImage(i)) continue;
            const auto rows = ReadRows(*codec);
            static_cast<void>(codec->GetEncodedData());
            if (codec->Rewind() && ReadRows(*codec) != rows) std::abort();
        }
    }
    return 0;
}
