// Splits scanned pages, as TIFF files.
//
//     mrctool analyse IN.tif OUT.tif MASK.pbm [PARAMETERS]    prints the pictures that are found on page 1
#include "base/streams/outputfile.h"
#include "imaging/tiff/document.h"
#include "mrc/analysis/internalengine.h"
#include "mrc/analysis/processor.h"
#include "mrc/analysis/resultxml.h"
#include "tests/toolsupport.h"

#include <chrono>
#include <cstdio>
#include <string>
#include <string_view>

namespace {

using namespace TIFF;

BSE::CObjectPtr<CDocument> Open(const std::string& path) {
    return BSE::MakeObject<CDocument>(OpenFile(path, BSE::FileMode::Read), CDocument::Mode::Read, nullptr);
}

BSE::CByteStreamPtr Create(const std::string& path) {
    return OpenFile(path, BSE::FileMode::CreateWrite);
}

// Raw PBM packs eight pixels to a byte and pads each row to whole bytes, so the samples of a
// one-bit image can follow the header as they are. Fails when the samples are missing or can't be
// read, or when a write fails.
bool WriteMask(CImage& mask, const std::string& path) {
    const BSE::CByteStreamPtr file = Create(path), samples = mask.GetSampleStream();
    const std::string header =
        "P4\n" + std::to_string(mask.format.width) + ' ' + std::to_string(mask.format.height) + '\n';
    std::vector<unsigned char> bytes;
    if (!samples.IsValid() || !samples->ReadToEnd(bytes)) return false;
    // The bits that pad a row are turned over as well, which doesn't show, for readers of PBM skip
    // them.
    for (unsigned char& byte : bytes) byte = static_cast<unsigned char>(~byte); // 1 is black there
    return file->WriteAll(reinterpret_cast<const unsigned char*>(header.data()), header.size()) &&
           file->WriteAll(bytes.data(), bytes.size()) && file->Finish();
}

bool Analyse(const std::string& from, const std::string& to, const std::string& parameters) {
    const auto output = BSE::MakeObject<CDocument>(Create(to), CDocument::Mode::Write, nullptr);
    CInternalEngine engine;
    CDocumentOCRProcessor processor({.isPageMode = true, .isVerbose = true}, output, engine);
    // The order counts: the engine needs its parameters before pages are copied, and the output is
    // finished only after a copy that succeeded.
    return engine.SetParameters(parameters) && processor.Copy(*Open(from), 1, -1) && output->Finish();
}

// Reads the finished output back, so that what it prints is what the file holds. A page without
// the XML tag, or with one that can't be loaded, is a failure.
bool ShowResult(const std::string& from, const std::string& mask) {
    const auto result = Open(from);
    const auto page = result->GetPage(1);
    const BSE::CByteStreamPtr xml = page ? page->GetTag(kOCRXml) : nullptr;
    COCRPage description;
    if (!xml || !LoadXml(*xml, description)) return false;
    for (const CRegion& picture : description.result.pictures)
        std::printf("%d %d %d %d\n", picture.left, picture.top, picture.right, picture.bottom);
    const auto image = page->GetSubImage(0);
    // A page without a subimage counts as a success, and then no mask file is written.
    return !image || WriteMask(*image, mask);
}

} // namespace

int main(int count, char** arguments) {
    const std::vector<std::string> words(arguments + 1, arguments + count);
    // Words after the fifth are ignored. ShowResult runs only when Analyse has succeeded, for it
    // opens the file that Analyse writes.
    if (words.size() >= 4 && words[0] == "analyse")
        return Analyse(words[1], words[2], words.size() > 4 ? words[4] : "") && ShowResult(words[2], words[3])
                   ? 0
                   : 1;
    std::fprintf(stderr, "mrctool analyse IN.tif OUT.tif MASK.pbm [PARAMETERS]\n");
    return 2;
}
