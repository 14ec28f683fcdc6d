// Writes what the images of a PDF file are made of, so that other programs can judge it:
//
//     samplestool IN.pdf FOLDER [gray|cmyk]
//
// For each image object a line with its number, size, depth and colour space; then NUMBER.samples with the
// rows as the image object hands them out, and NUMBER.pnm with the same converted to RGB, or to what is
// asked for (four bytes a pixel after the same kind of header). "incomplete": some of it can't be had.
#include "pdf/color/cms.h"
#include "pdf/core/file.h"
#include "pdf/core/library.h"
#include "pdf/images/image.h"
#include "tests/toolsupport.h"

#include <cstdio>
#include <string>

namespace {

using namespace PDF;

bool WriteRows(const std::string& path, std::string_view header, CImage& image) {
    const BSE::CByteStreamPtr file = OpenFile(path, BSE::FileMode::CreateReadWrite);
    const BSE::CByteStreamPtr samples = image.GetSampleStream();
    return samples.IsValid() && samples->Rewind() &&
           file->WriteAll(reinterpret_cast<const unsigned char*>(header.data()), header.size()) &&
           file->CopyFrom(samples.Get(), BSE::kToEnd) && file->Finish();
}

bool Convert(CImage& image, std::string_view target) {
    return target == "gray"   ? image.ConvertToGray()
           : target == "cmyk" ? image.ConvertToCMYK()
                              : image.ConvertToRGB();
}

void Show(CImage image, std::uint32_t number, const std::string& folder, std::string_view target) {
    const CImageFormat format = image.GetFormat();
    const std::string name = folder + "/" + std::to_string(number);
    const bool hasSamples = WriteRows(name + ".samples", "", image);
    std::string header = target == "gray" ? "P5 " : "P6 ";
    header += std::to_string(format.width) + " " + std::to_string(format.height) + " 255\n";
    const bool isConverted = Convert(image, target) && WriteRows(name + ".pnm", header, image);
    std::printf("%u %d %d %d %s %s %s\n", number, format.width, format.height, format.bitsPerComponent,
                format.colorSpace ? std::string(format.colorSpace->GetFamilyName()).c_str() : "-",
                hasSamples ? "complete" : "incomplete", isConverted ? "converted" : "not-converted");
}

} // namespace

int main(int count, char** arguments) {
    if (count < 3) return 2;
    CLibrary::GetLibrary().SetServices({.createCMS = &CCMS::Create});
    CFile file;
    if (!file.Open(OpenFile(arguments[1], BSE::FileMode::Read)) || !file.Authenticate({})) return 1;
    CColorSpaceCache colorSpaces;
    for (std::uint32_t number = 1; number < file.GetObjectCount(); ++number) {
        const CImage image(file.GetInputObject(number), colorSpaces);
        if (image.IsImage()) Show(image, number, arguments[2], count > 3 ? arguments[3] : "rgb");
    }
    colorSpaces.Clear();
    return 0;
}
