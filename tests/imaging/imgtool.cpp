// Shows and converts image files. The ending of OUT names its format.
//
//     imgtool info IN
//     imgtool convert IN OUT [COMPRESSION]     as TIFF calls it by number, such as 4 or 5
//     imgtool copy IN OUT.tif                  pages of a TIFF file, without decoding them
#include "base/streams/filestream.h"
#include "base/streams/outputfile.h"
#include "base/unicode.h"
#include "imaging/tiff/documentcopier.h"
#include "imaging/tiff/samplestreams.h"

#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

namespace {

using namespace TIFF;
using CDocumentPtr = BSE::CObjectPtr<CDocument>;

CDocumentPtr OpenTIFF(const std::string& path) {
    auto file = BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16(path), BSE::FileMode::Read, nullptr);
    return BSE::MakeObject<CDocument>(file, CDocument::Mode::Read, nullptr);
}

bool ShowInfo(CDocument& document) {
    bool isGood = document.IsValid();
    for (std::uint32_t i = 1; i <= document.GetPageCount(); ++i) {
        const auto page = document.GetPage(i);
        isGood = isGood && page.IsValid();
        if (!page) continue;
        const CImageFormat& format = page->format;
        std::printf(
            "page %u: %u x %u, %u samples of %u bits, photometric %d, compression %d, %g x %g dpi%s\n", i,
            format.width, format.height, format.samplesPerPixel, format.bitsPerSample,
            static_cast<int>(format.photometric), static_cast<int>(format.compression), format.resolutionX,
            format.resolutionY, page.IsValid() ? "" : ", not readable");
    }
    return isGood;
}

bool WriteTIFF(CDocument& input, BSE::CByteStreamPtr to, int compression) {
    CDocument output(std::move(to), CDocument::Mode::Write, nullptr);
    for (std::uint32_t i = 1; i <= input.GetPageCount(); ++i) {
        const auto from = input.GetPage(i);
        const auto page = output.CreatePage();
        if (!from || !page->CopyFrom(*from, CImage::Data::Samples)) return false;
        if (compression != 0) page->format.compression = static_cast<Compression>(compression);
        if (!page->Write()) return false;
    }
    return output.Finish();
}

// The first page: gray or RGB, with 8 bits, or 16 where it has more.
bool WritePNM(CDocument& input, const BSE::CByteStreamPtr& to) {
    const auto page = input.GetPage(1);
    if (!page.IsValid()) return false;
    const CImageFormat& format = page->format;
    BSE::CByteStreamPtr samples = page->GetSampleStream();
    if (!samples) return false;
    const bool isDeep = format.bitsPerSample > 8, isPalette = format.photometric == Photometric::Palette;
    samples =
        isDeep ? page->CreateIntegerSampleStream(samples) : BSE::MakeObject<CUnpackStream>(samples, format);
    const std::uint32_t size = isDeep ? 2 : 1, pixel = format.samplesPerPixel * size;
    const std::uint32_t colors =
        format.samplesPerPixel - static_cast<std::uint32_t>(format.extraSamples.size());
    if (colors != 1 && colors != 3) return false;
    const bool isColored = colors == 3 || isPalette;
    const std::string header = std::string(isColored ? "P6" : "P5") + "\n" + std::to_string(format.width) +
                               " " + std::to_string(format.height) + (isDeep ? "\n65535\n" : "\n255\n");
    if (!to->WriteAll(reinterpret_cast<const unsigned char*>(header.data()), header.size())) return false;
    std::vector<unsigned char> row(std::size_t{format.width} * pixel), out;
    for (std::uint32_t y = 0; y < format.height; ++y) {
        if (samples->ReadAll(row.data(), row.size()) != row.size()) return false;
        out.clear();
        for (std::size_t x = 0; x < row.size(); x += pixel) {
            if (isPalette) {
                const auto color = format.GetPaletteColor(row[x]);
                out.insert(out.end(), color.begin(), color.end());
                continue;
            }
            for (std::size_t i = 0; i < std::size_t{colors} * size; ++i)
                out.push_back(format.photometric == Photometric::WhiteIsZero
                                  ? static_cast<unsigned char>(~row[x + i])
                                  : row[x + i]);
        }
        if (!to->WriteAll(out.data(), out.size())) return false;
    }
    return true;
}

bool Copy(CDocument& input, BSE::CByteStreamPtr to) {
    const auto output = BSE::MakeObject<CDocument>(std::move(to), CDocument::Mode::Write, nullptr);
    return CDocumentCopier(output).Copy(input, 1, -1) && output->Finish();
}

bool Run(const std::string& command, int count, char** arguments) {
    const CDocumentPtr input = OpenTIFF(arguments[0]);
    if (command == "info") return ShowInfo(*input);
    if (count < 2 || !input->IsValid()) return false;
    const std::string target = arguments[1];
    BSE::COutputFile file(BSE::ToUtf16(target));
    const BSE::CByteStreamPtr stream = file.GetStream();
    if (!stream.IsValid()) return false;
    bool succeeded = false;
    if (command == "copy") succeeded = Copy(*input, stream);
    if (command == "convert")
        succeeded = target.ends_with(".tif") || target.ends_with(".tiff")
                        ? WriteTIFF(*input, stream, count > 2 ? std::atoi(arguments[2]) : 0)
                        : WritePNM(*input, stream);
    return succeeded && file.Commit();
}

} // namespace

int main(int count, char** arguments) {
    if (count < 3) {
        std::fputs("imgtool info IN | convert IN OUT [COMPRESSION] | copy IN OUT\n", stderr);
        return 2;
    }
    if (Run(arguments[1], count - 2, arguments + 2)) return 0;
    std::fprintf(stderr, "%s: not readable or not writable\n", arguments[2]);
    return 1;
}
