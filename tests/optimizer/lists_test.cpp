/*
 * Compares the lists of fonts and images with expected text, and looks at the image files that a
 * save leaves behind. The first test runs an analysis over a document spelled out by hand and
 * hands the result to the image list, while the font list needs just the document. The second goes
 * through COptimizer, with a folder of its own as the current one, and reads both the files and
 * the code that the error handler has recorded.
 */
#include "optimizer/lists.h"

#include "base/errorcodes.h"
#include "base/errorhandlers.h"
#include "optimizer/optimizer.h"
#include "tests/pdf/core/memoryfile.h"
#include "tests/platform/testfolder.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

const std::string kDocument = SpellFile({
    "<</Pages 2 0 R>>",
    "<</Kids[3 0 R]>>",
    "<</Type/Page/MediaBox[0 0 72 72]/Contents 4 0 R/Resources<</XObject<</I 5 0 R/M 6 0 R>>"
    "/Font<</A 7 0 R/B 8 0 R/C 10 0 R>>>>>>",
    "<</Length 92>>stream\nBT /A 1 Tf /B 1 Tf /C 1 Tf ET q 72 0 0 36 0 0 cm /I Do Q 72 0 0 72 0 0 cm /M Do   "
    "    "
    "         \nendstream",
    "<</Subtype/Image/Width 100000/Height 50000/BitsPerComponent 8/ColorSpace/DeviceRGB"
    "/Filter[/FlateDecode/DCTDecode]/Length 4>>stream\nabcd\nendstream",
    "<</Subtype/Image/Width 9/Height 2/ImageMask true/Filter/DCTDecode/Length 1>>stream\nx\nendstream",
    "<</Type/Font/Subtype/Type1/BaseFont/ABCDEF+My#22Font/FontDescriptor<</FontFile 9 0 R>>>>",
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>",
    "<</Length 4>>stream\n%!PS\nendstream",
    "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/CharProcs<<>>/Encoding<</Differences[]>>>>",
});

std::string WithoutHeader(const CMemory& list) {
    const std::string text = ReadText(list);
    return text.substr(text.find("\r\n") + 2);
}

} // namespace

TEST(Lists, DescribeFontsAndImages) {
    CDocument document;
    ASSERT_TRUE(document.Open(MakeMemory(kDocument)));
    const CAnalysisPurpose purpose{COptions()};
    CRedundantObjectOptimizer none;
    const CAnalysis analysis = CAnalysisPass(document, purpose, none, nullptr).Run();

    const auto fonts = BSE::MakeObject<BSE::CMemoryStream>();
    const auto images = BSE::MakeObject<BSE::CMemoryStream>();
    using Text = BSE::CTextOutputStream;
    const auto fontText = BSE::MakeObject<Text>(fonts, BSE::TextEncoding::Utf8, false, BSE::LineEnd::CrLf);
    const auto imageText = BSE::MakeObject<Text>(images, BSE::TextEncoding::Utf8, false, BSE::LineEnd::CrLf);
    ListFonts(document, *fontText);
    ListImages(document, analysis, *imageText);
    ASSERT_TRUE(fontText->Finish() && imageText->Finish());
    // The #22 in the first name stands for a quotation mark, which is doubled within quotes as in
    // CSV. The prefix ABCDEF+ is left out of the name and shows up as "Subsetted" instead.
    EXPECT_EQ(WithoutHeader(fonts),
              "\"My\"\"Font\", Type1, StandardEncoding, Non-CID, Embedded, Subsetted, fnt9.pfb\r\n"
              "\"Helvetica\", Type1, WinAnsiEncoding, Non-CID, Non-embedded, N/A, \r\n"
              "\"<unknown>\", Type3, DifferenceEncoding, Non-CID, N/A, N/A, \r\n");
    // Image 5 has 100000 pixels on 72 points, an inch, and 50000 on half an inch: 100000 per inch
    // both ways. Plain it takes 100000 * 50000 * 3 bytes, more than 32 bits can count. Image 6 has
    // 9 by 2 pixels on a square inch, and the smaller value is listed. Its rows of 9 bits take 2
    // bytes each, 4 together, of which 1 byte is 25%.
    EXPECT_EQ(WithoutHeader(images),
              "1, 5, 100000, 50000, 8, DeviceRGB, 100000, FlateDecode:DCTDecode, 15000000000, 4, 0.00%, "
              "img5.tif\r\n"
              "1, 6, 9, 2, 1, Image mask,   2, DCTDecode, 4, 1, 25.00%, img6.jpg\r\n");
}

TEST(ExtractedImages, StandInTheCurrentFolder) {
    const TestFolder folder;
    const auto home = std::filesystem::current_path();
    std::filesystem::current_path(folder.Bytes(""));
    const std::string gray = "<</Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
    BSE::CAPIErrorHandler errors;
    errors.SetReportLevel(BSE::ReportLevel::RecordOnly);
    COptimizer optimizer(&errors);
    optimizer.GetOptions().extractImages = true;
    ASSERT_TRUE(optimizer.Open(MakeMemory(SpellFile({
        "<</Pages 2 0 R>>",
        "<</Kids[3 0 R]>>",
        "<</Type/Page/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</XObject<</A 5 0 R/B 6 0 R/C 7 0 R>>>>>>",
        "<</Length 17>>stream\n/A Do /B Do /C Do\nendstream",
        gray + "/Length 2>>stream\nab\nendstream",
        gray + "/Filter/DCTDecode/Length 4>>stream\njpeg\nendstream",
        gray + "/Length 0>>stream\n\nendstream",
    }))));
    EXPECT_TRUE(optimizer.SaveAs(BSE::MakeObject<BSE::CMemoryStream>()));
    // Image 7 has no data. That is worth a warning and leaves no file, but the save still
    // succeeds.
    EXPECT_EQ(errors.GetLastCode(), PDF_I2P_W_IMAGE);
    EXPECT_EQ(folder.Read("img6.jpg"), "jpeg");
    EXPECT_NE(folder.Read("img5.tif").find("ab"), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(folder.Bytes("img7.tif")));

    // What couldn't be written counts for more than the warnings that come after it.
    std::filesystem::remove("img5.tif");
    // A folder of that name keeps the file from being created.
    std::filesystem::create_directory("img5.tif");
    EXPECT_TRUE(optimizer.SaveAs(BSE::MakeObject<BSE::CMemoryStream>()));
    EXPECT_EQ(errors.GetLastCode(), PDF_E_FILECREATE);
    optimizer.GetOptions().extractImages = false;
    // Otherwise the code left by the save would satisfy the check of the list below.
    errors.ClearRecord();
    EXPECT_FALSE(optimizer.ListImages(u"img5.tif"));
    EXPECT_EQ(errors.GetLastCode(), PDF_E_FILECREATE);
    std::filesystem::current_path(home);
}
