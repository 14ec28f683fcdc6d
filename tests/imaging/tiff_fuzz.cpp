// Any bytes may stand where a TIFF file should be: reading, copying and writing anew must end well and soon.
#include "base/streams/memory.h"
#include "imaging/tiff/documentcopier.h"

using namespace TIFF;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const auto file = BSE::MakeObject<BSE::CMemoryStream>(std::span(data, size));
    CDocument input(file, CDocument::Mode::Read, nullptr);
    for (std::uint32_t i = 1; i <= input.GetPageCount() && i <= 3; ++i) {
        const auto page = input.GetPage(i);
        if (!page) continue;
        static_cast<void>(page->GetXMP());
        static_cast<void>(page->GetNextImage());
        static_cast<void>(page->GetEncodedStream());
        const std::uint64_t rowSize = page->GetRowSize();
        if (rowSize > 1 << 16 || page->format.height > 1 << 12) continue; // slow, not wrong
        CDocument output(BSE::MakeObject<BSE::CMemoryStream>(), CDocument::Mode::Write, nullptr);
        const auto copy = output.CreatePage();
        if (copy->CopyFrom(*page, CImage::Data::Samples)) copy->Write();
    }
    const auto target = BSE::MakeObject<BSE::CMemoryStream>();
    CDocumentCopier(BSE::MakeObject<CDocument>(target, CDocument::Mode::Write, nullptr)).Copy(input, 1, 3);
    return 0;
}
