// Whatever a packet holds, what we write of it reads as the same again.
#include "base/streams/memory.h"
#include "metadata/xmp/packet.h"

#include <cstdlib>

namespace {

XMP::CReadResult Read(std::span<const unsigned char> bytes) {
    return XMP::ReadPacket(new BSE::CMemoryStream(bytes), nullptr);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    const auto first = Read({data, size});
    if (!first.meta) return 0;
    const std::string text = XMP::WritePacket(*first.meta);
    const auto second = Read({reinterpret_cast<const unsigned char*>(text.data()), text.size()});
    if (!second.meta || XMP::WritePacket(*second.meta) != text) std::abort();
    return 0;
}
