// Opens any bytes as a PDF file, reads every object and every stream, and writes the file anew.
#include "base/streams/memory.h"
#include "pdf/core/file.h"
#include "pdf/core/traverser.h"

#include <algorithm>
#include <cstdint>

using namespace PDF;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    CFile file;
    if (!file.Open(BSE::MakeObject<BSE::CMemoryStream>(std::span(data, size))) ||
        !file.Authenticate(CTextString("")))
        return 0;
    unsigned char block[4096];
    for (std::uint32_t number = 1; number < file.GetObjectCount(); ++number) {
        const CObjectPtr object = file.GetInputObject(number);
        if (!object.IsStream()) continue;
        const BSE::CByteStreamPtr stream = object.GetDecodedStream();
        std::uint64_t left = 1 << 20; // what a few bytes can unpack to is not the matter here
        while (stream && left > 0) {
            const std::uint64_t got = stream->Read(block, sizeof block);
            if (got == 0) break;
            left -= std::min(left, got);
        }
    }
    CFile copy;
    copy.Create(BSE::MakeObject<BSE::CMemoryStream>());
    CObjectCopier copier(file, copy);
    copy.SetRoot(copier.Copy(file.GetRoot()));
    copy.Close();
    return 0;
}
