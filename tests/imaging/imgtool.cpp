// Shows and converts image files. The ending of a name tells the format.
//
//     imgtool info IN
//     imgtool convert IN OUT [COMPRESSION]         one of kCompressions, for TIFF files
//     imgtool recode IN.tif OUT.tif COMPRESSION    as TIFF calls it by number, such as 4 or 5
//     imgtool copy IN.tif OUT.tif                  without decoding
#include "base/streams/filestream.h"
#include "base/streams/outputfile.h"
#include "base/unicode.h"
#include "imaging/codec.h"
#include "imaging/codecs/flattener.h"
#include "imaging/tiff/documentcopier.h"
#include "pdf/color/cms.h"
#include "pdf/core/library.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

namespace {

using namespace PDF;

constexpr std::string_view kCompressions[] = {"raw",       "jpeg",   "flate", "lzw",      "group3",
                                              "group3_2d", "group4", "jbig2", "jpeg2000", "tiffjpeg"};
constexpr const char* kModels[] = {
    "gray",           "gray and alpha", "RGB", "RGB and alpha", "CMYK", "YCbCr", "", "palette", "Lab", "",
    "CMYK and alpha", "unknown colours"};

BSE::CByteStreamPtr OpenFile(const std::string& path) {
    return BSE::MakeObject<BSE::CFileStream>(BSE::ToUtf16(path), BSE::FileMode::Read, nullptr);
}

bool ShowInfo(CCodec& input) {
    bool isGood = true;
    std::printf("%s, images: %u\n", std::string(input.GetName()).c_str(), input.GetImageCount());
    for (std::uint32_t i = 1; i <= input.GetImageCount(); ++i) {
        const bool isReadable = input.ReadImage(i);
        isGood = isGood && isReadable;
        const CCodecImage& image = input.image;
        std::printf(
            "%u: %u x %u, %s, %u x %u bits, %g x %g dpi, compression %s%s%s\n", i, image.width, image.height,
            kModels[image.colorModel], image.components, image.bitsPerComponent, image.resolutionX,
            image.resolutionY, std::string(kCompressions[image.compression]).c_str(),
            isReadable && input.IsXRayImage() ? ", a radiograph" : "", isReadable ? "" : ", not readable");
    }
    return isGood;
}

// Formats that can't hold an image get it without alpha and palette, with 8 bits, or as RGB.
bool ConvertImage(CCodec& input, CCodec& output, Compression compression) {
    CCodecImage image = input.image;
    image.compression = compression;
    CFlattener flattener(image);
    output.image = image;
    const bool isPlain = output.StartImage();
    bool isRGB = false;
    if (!isPlain) {
        image.colorModel = flattener.GetColorModel();
        image.components = flattener.GetComponents();
        image.bitsPerComponent = 8;
        output.image = image;
        if (!output.StartImage()) {
            isRGB = image.colorModel == eCodecCMYK;
            image.colorModel = eCodecRGB;
            image.components = 3;
            output.image = image;
            if (!isRGB || !output.StartImage()) return false;
        }
    }
    const auto cms = isRGB ? CLibrary::GetLibrary().GetCMS(nullptr, false) : nullptr;
    std::vector<unsigned char> row(input.GetRowSize()), pixels(std::size_t{image.width} * 4),
        rgb(std::size_t{image.width} * 3);
    for (std::uint32_t y = 0; y < image.height; ++y) {
        if (!input.ReadRow(row.data())) return false;
        const unsigned char* from = isPlain ? row.data() : flattener.Convert(row.data());
        if (isRGB) {
            cms->GetCMYKToRGBTransform()->Transform(from, pixels.data(), image.width);
            for (std::size_t x = 0; x < image.width; ++x)
                std::reverse_copy(&pixels[x * 4], &pixels[x * 4 + 3], &rgb[x * 3]);
            from = rgb.data();
        }
        if (!output.WriteRow(from)) return false;
    }
    return output.EndImage();
}

bool Convert(CCodec& input, const std::string& name, const BSE::CByteStreamPtr& to, std::string_view wanted) {
    const auto* const found = std::find(std::begin(kCompressions), std::end(kCompressions), wanted);
    const auto compression = static_cast<Compression>(found - kCompressions);
    const auto output = CCodec::Create(nullptr, BSE::ToUtf16(name));
    if (!output || !output->OpenWrite(to)) return false;
    const bool holdsMany = output->GetName() == "TIFF" || output->GetName() == "JBIG2";
    for (std::uint32_t i = 1; i <= (holdsMany ? input.GetImageCount() : 1); ++i)
        if (!input.ReadImage(i) ||
            !ConvertImage(input, *output, found == std::end(kCompressions) ? eComprDefault : compression))
            return false;
    return output->Close();
}

bool Recode(TIFF::CDocument& input, const BSE::CByteStreamPtr& to, int compression) {
    TIFF::CDocument output(to, TIFF::CDocument::Mode::Write, nullptr);
    for (std::uint32_t i = 1; i <= input.GetPageCount(); ++i) {
        const auto from = input.GetPage(i);
        const auto page = output.CreatePage();
        if (!from || !page->CopyFrom(*from, TIFF::CImage::Data::Samples)) return false;
        page->format.compression = static_cast<TIFF::Compression>(compression);
        if (!page->Write()) return false;
    }
    return output.Finish();
}

bool Copy(TIFF::CDocument& input, BSE::CByteStreamPtr to) {
    const auto output =
        BSE::MakeObject<TIFF::CDocument>(std::move(to), TIFF::CDocument::Mode::Write, nullptr);
    return TIFF::CDocumentCopier(output).Copy(input, 1, -1) && output->Finish();
}

bool Run(const std::string& command, const std::vector<std::string>& names) {
    if (command == "info" || command == "convert") {
        const auto input = CCodec::Create(nullptr, BSE::ToUtf16(names[0]));
        if (!input || !input->OpenRead(OpenFile(names[0]))) return false;
        if (command == "info") return ShowInfo(*input);
        if (names.size() < 2) return false;
        BSE::COutputFile file(BSE::ToUtf16(names[1]));
        return file.IsValid() &&
               Convert(*input, names[1], file.GetStream(), names.size() > 2 ? names[2] : "") && file.Commit();
    }
    const auto input =
        BSE::MakeObject<TIFF::CDocument>(OpenFile(names[0]), TIFF::CDocument::Mode::Read, nullptr);
    if (!input->IsValid() || names.size() < 2) return false;
    BSE::COutputFile file(BSE::ToUtf16(names[1]));
    if (!file.IsValid()) return false;
    const bool isWritten =
        command == "copy" ? Copy(*input, file.GetStream())
                          : names.size() > 2 && Recode(*input, file.GetStream(), std::atoi(names[2].c_str()));
    return isWritten && file.Commit();
}

} // namespace

int main(int count, char** arguments) {
    if (count < 3) {
        std::fputs(
            "imgtool info IN | convert IN OUT [COMPRESSION] | recode IN OUT COMPRESSION | copy IN OUT\n",
            stderr);
        return 2;
    }
    CLibrary::GetLibrary().SetServices({.createCMS = &CCMS::Create});
    if (Run(arguments[1], {arguments + 2, arguments + count})) return 0;
    std::fprintf(stderr, "%s: not readable or not writable\n", arguments[2]);
    return 1;
}
