/*
 * Checks how images of a PDF document are saved as image files. Image spells a PDF image object as
 * text, CSource puts it into a small document in memory, and Save exports it and reads the result
 * back with the codec of the same name. The outcome is shortened to a string, so one comparison
 * covers refusal, colour model and depth.
 */
#include "imaging/pdf/imageexport.h"

#include "base/unicode.h"
#include "tests/pdf/core/memoryfile.h"
#include "tests/pdf/images/pictures.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

// Width and height of the test images. The text in Image spells the width out as 16, so both must
// change together.
constexpr int kSize = 16;

std::string Image(const std::string& entries, const std::string& data, int height = kSize) {
    return "<</Subtype/Image/Width 16/Height " + std::to_string(height) + "/Length " +
           std::to_string(data.size()) + entries + ">>\nstream\n" + data + "\nendstream";
}

std::string Noise(std::uint64_t size) {
    const std::vector<unsigned char> noise = MakeNoise(size);
    return {noise.begin(), noise.end()};
}

// Object 1 of a document is the image, object 2 its soft mask if it has one.
class CSource {
public:
    // The mask has 16 pixels of 4 bits a row, so 16 rows take 128 bytes. It's in each document but
    // used only when the image names it with /SMask 2 0 R.
    explicit CSource(const std::string& image)
        : m_text(SpellFile({image, Image("/BitsPerComponent 4/ColorSpace/DeviceGray", Noise(128))})) {
        EXPECT_TRUE(m_file.Open(MakeMemory(m_text)));
    }
    [[nodiscard]] CImage GetImage() { return {m_file.GetObject(1), m_colorSpaces}; }

private:
    std::string m_text;
    CFile m_file;
    CColorSpaceCache m_colorSpaces;
};

// "colour model, bits" of the file that comes of it; empty when it's no good.
std::string Save(const std::string& image, std::u16string_view name) {
    // Kept in a variable, so that the document and its colour spaces live on while SaveImage reads
    // from them.
    CSource source(image);
    const auto file = BSE::MakeObject<BSE::CMemoryStream>();
    if (!SaveImage(source.GetImage(), file, name, eComprDefault)) return {};
    const auto codec = CCodec::Create(nullptr, name);
    if (!codec->OpenRead(file) || !codec->ReadImage(1)) return "unreadable";
    return std::to_string(codec->image.colorModel) + " " + std::to_string(codec->image.bitsPerComponent);
}

} // namespace

TEST(ImageExport, FormatsGetTheNearestThatTheyHold) {
    const std::string indexed =
        "/BitsPerComponent 2/ColorSpace[/Indexed/DeviceRGB 3<000000FF000000FF000000FF>]";
    const std::string gray = "/BitsPerComponent 8/ColorSpace/DeviceGray";
    const std::string separation = "/BitsPerComponent 8/ColorSpace[/Separation/Spot/DeviceRGB"
                                   "<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>]";
    // The number is the bytes of a row for 16 pixels: 64 for four inks of 8 bits, 4 for indexes of
    // 2 bits. Times kSize it gives exactly the data the image needs. Colours, alpha or depth are
    // given up only where the target can't hold them, so CMYK stays in TIFF but becomes RGB in
    // PNG.
    const std::tuple<std::string, int, std::u16string_view, TCodecColorModel, int> cases[] = {
        {"/BitsPerComponent 8/ColorSpace/DeviceCMYK", 64, u"a.tif", eCodecCMYK, 8},
        {"/BitsPerComponent 8/ColorSpace/DeviceCMYK", 64, u"a.png", eCodecRGB, 8},
        {"/BitsPerComponent 8/ColorSpace[/Lab<</WhitePoint[1 1 1]>>]", 48, u"a.tif", eCodecRGB, 8},
        {separation, 16, u"a.tif", eCodecRGB, 8},
        {"/BitsPerComponent 16/ColorSpace/DeviceGray", 32, u"a.tif", eCodecGray, 16},
        {"/BitsPerComponent 16/ColorSpace/DeviceRGB", 96, u"a.ppm", eCodecRGB, 8},
        {indexed, 4, u"a.tif", eCodecPalette, 2},
        {indexed, 4, u"a.jpg", eCodecRGB, 8},
        {indexed + "/SMask 2 0 R", 4, u"a.png", eCodecRGBAlpha, 8},
        {gray + "/SMask 2 0 R", 16, u"a.tif", eCodecGrayAlpha, 8},
        {gray + "/SMask 2 0 R", 16, u"a.ppm", eCodecGray, 8},
    };
    for (const auto& [entries, rowSize, name, model, bits] : cases)
        EXPECT_EQ(Save(Image(entries, Noise(static_cast<std::uint64_t>(rowSize) * kSize)), name),
                  std::to_string(model) + " " + std::to_string(bits))
            << entries << " " << BSE::ToUtf8(name);
    EXPECT_EQ(Save(Image(gray, Noise(256)), u"a.webp"), "");
}

// 414243 is hex for ABC, which is no JPEG data at all. Getting ABC back shows that only the outer
// filter was undone. With the reversed Decode array a copy won't do, and decoding ABC has to fail.
TEST(ImageExport, PlainJPEGDataAreCopied) {
    const std::string entries = "/BitsPerComponent 8/ColorSpace/DeviceGray/Filter[/ASCIIHexDecode/DCTDecode]";
    const auto save = [](const std::string& image) {
        CSource source(image);
        const auto file = BSE::MakeObject<BSE::CMemoryStream>();
        return SaveImage(source.GetImage(), file, u"a.jpg", eComprDefault) ? ReadText(file) : "";
    };
    EXPECT_EQ(save(Image(entries, "414243>")), "ABC");
    EXPECT_EQ(save(Image(entries + "/Decode[1 0]", "414243>")), ""); // it would show the negative
}

// A complete image takes 256 bytes. 40 bytes are two and a half rows and still make a picture, 4
// bytes don't fill even one row, and a claimed height of 2000000000 is refused rather than filled
// up.
TEST(ImageExport, DataThatEndEarlyMakeAPictureOfReasonableSize) {
    const std::string gray = "/BitsPerComponent 8/ColorSpace/DeviceGray";
    EXPECT_EQ(Save(Image(gray, Noise(40)), u"a.tif"), "0 8");
    EXPECT_EQ(Save(Image(gray, Noise(40), 2000000000), u"a.tif"), "");
    EXPECT_EQ(Save(Image(gray, Noise(4)), u"a.tif"), "");
}
