/*
 * Tests how TIFF images become image objects of a PDF document. CTiffFile writes noise in a given
 * format to memory and opens it again, the importer turns that page into an object, and Describe
 * sums up its colour space, depth, filters and masks in a short text to compare. The fixture holds
 * the PDF document, and Create has to start it before an image is imported.
 */
#include "imaging/pdf/tiffimporter.h"

#include "base/filters/flate.h"
#include "imaging/tiff/document.h"
#include "pdf/color/defaultcms.h"
#include "pdf/color/printerprofile.h"
#include "pdf/images/image.h"
#include "tests/pdf/core/memoryfile.h"
#include "tests/pdf/images/pictures.h"

#include <gtest/gtest.h>

using namespace PDF;

namespace {

using TIFF::Photometric;
using Coding = TIFF::Compression;

// Whatever is written comes back as the page of a file.
class CTiffFile {
public:
    CTiffFile(Photometric photometric, std::uint32_t samples, std::uint32_t bits, Coding coding,
              std::vector<std::uint32_t> extraSamples = {}, const std::vector<unsigned char>& profile = {}) {
        const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
        TIFF::CDocument output(memory, TIFF::CDocument::Mode::Write, nullptr);
        const auto page = output.CreatePage();
        // 24 pixels fill whole bytes at every depth used here, such as 3 bytes at one bit and 36
        // at 12 bits. GetRowSize below is asked once the format is complete.
        page->format.width = page->format.height = 24;
        page->format.photometric = photometric;
        page->format.samplesPerPixel = samples;
        page->format.bitsPerSample = bits;
        page->format.compression = coding;
        page->format.extraSamples = std::move(extraSamples);
        // Red, green and blue for each of the 1 << bits entries make 48 numbers at 4 bits. From 16
        // * 4099 on, the products exceed 16 bits and wrap around in the cast.
        if (photometric == Photometric::Palette)
            for (std::uint32_t i = 0; i < 3u << bits; ++i)
                page->format.colorMap.push_back(static_cast<std::uint16_t>(i * 4099));
        page->SetSamples(MakeSource(MakeNoise(page->GetRowSize() * 24)));
        if (!profile.empty()) page->SetICCProfile(MakeSource(profile));
        EXPECT_TRUE(page->Write() && output.Finish());
        m_document = BSE::MakeObject<TIFF::CDocument>(memory, TIFF::CDocument::Mode::Read, nullptr);
        m_page = m_document->GetPage(1);
    }
    [[nodiscard]] TIFF::CImage& GetImage() { return *m_page; }

private:
    BSE::CObjectPtr<TIFF::CDocument> m_document;
    BSE::CObjectPtr<TIFF::CPage> m_page;
};

// A single filter gives its bare name, while names in an array have a blank behind each. So the
// expected texts tell "FlateDecode" from a list, and end after the depth where there is no filter.
std::string GetNames(const CObjectPtr& names) {
    std::string text(names.GetName());
    for (const CObjectPtr& name : Elements(names)) text += std::string(name.GetName()) + " ";
    return text;
}

std::string Describe(const CObjectPtr& image) {
    const CObjectPtr space = image["ColorSpace"];
    std::string text(space.IsArray() ? space[0].GetName() : space.GetName());
    text += " " + std::to_string(image["BitsPerComponent"].GetInteger()) + " " + GetNames(image["Filter"]);
    if (image["Decode"]) text += " inverted";
    if (image["SMask"]) text += " alpha";
    if (image["SMask"]["Matte"]) text += " on black";
    return text;
}

class TiffImporter : public testing::Test {
protected:
    void Create(const CVersion& version = {}) {
        m_output = BSE::MakeObject<BSE::CMemoryStream>();
        m_document.SetVersion(version);
        ASSERT_TRUE(m_document.Create(m_output));
    }
    static CVersion MakeArchive() {
        CVersion version;
        version.SetPDFA(2, CVersion::Conformance::B);
        return version;
    }

    CMemory m_output;
    CDocument m_document;
};

} // namespace

TEST_F(TiffImporter, ChoosesWhatPDFHasForEachKind) {
    struct CCase {
        CTiffFile file;
        std::string_view plain, archive;
    };
    // Archives are PDF/A, which forbids LZW, so that data is packed anew with Flate. Depths that
    // PDF lacks grow to the next one: 12 bits to 16. An extra sample of 1 is alpha already
    // multiplied into the colours, which PDF calls a matte, here black; 2 is plain alpha, and 0
    // says nothing about its meaning and is dropped. An empty text stands for an image that isn't
    // imported, such as inks in an archive without a profile.
    CCase cases[] = {
        {{Photometric::WhiteIsZero, 1, 1, Coding::Group4},
         "DeviceGray 1 CCITTFaxDecode inverted",
         "CalGray 1 CCITTFaxDecode inverted"},
        {{Photometric::BlackIsZero, 1, 12, Coding::Deflate},
         "DeviceGray 16 FlateDecode",
         "CalGray 16 FlateDecode"},
        {{Photometric::RGB, 3, 8, Coding::LZW}, "DeviceRGB 8 LZWDecode", "DeviceRGB 8 FlateDecode"},
        {{Photometric::Palette, 1, 4, Coding::None}, "Indexed 4 ", "Indexed 4 "},
        {{Photometric::Separated, 4, 8, Coding::PackBits}, "DeviceCMYK 8 FlateDecode", ""},
        {{Photometric::RGB, 4, 8, Coding::Deflate, {1}},
         "DeviceRGB 8 FlateDecode alpha on black",
         "DeviceRGB 8 FlateDecode alpha on black"},
        {{Photometric::BlackIsZero, 3, 4, Coding::Deflate, {2, 0}},
         "DeviceGray 8 FlateDecode alpha",
         "CalGray 8 FlateDecode alpha"},
        {{Photometric::RGB, 4, 8, Coding::Deflate, {0}},
         "DeviceRGB 8 FlateDecode",
         "DeviceRGB 8 FlateDecode"},
        {{Photometric::Lab, 3, 8, Coding::LZW}, "", ""},
    };
    for (const bool isArchive : {false, true}) {
        Create(isArchive ? MakeArchive() : CVersion());
        CTIFFImporter importer(m_document, TColorSpaceFamily::DeviceRGB);
        for (CCase& one : cases) {
            const CObjectPtr image = importer.ImportImage(one.file.GetImage());
            const std::string_view expected = isArchive ? one.archive : one.plain;
            EXPECT_EQ(image ? Describe(image) : "", expected);
            if (!image) continue;
            // Decoding all rows shows that the filters and their parameters fit the data, which
            // the description alone can't tell.
            const BSE::CByteStreamPtr samples = CImage(image, m_document.GetColorSpaces()).GetSampleStream();
            std::vector<unsigned char> rows;
            ASSERT_TRUE(samples.IsValid() && samples->Rewind()) << expected;
            samples->ReadToEnd(rows);
            EXPECT_FALSE(samples->HasFailed()) << expected;
        }
    }
}

TEST_F(TiffImporter, TakesCodedDataAsTheyAre) {
    Create();
    CTIFFImporter importer(m_document, {});
    const std::tuple<CTiffFile, std::string_view> cases[] = {
        {{Photometric::YCbCr, 3, 8, Coding::JPEG}, "DeviceRGB 8 FlateDecode DCTDecode "},
        {{Photometric::RGB, 3, 8, Coding::JPEG2000}, "DeviceRGB 8 JPXDecode"},
        {{Photometric::BlackIsZero, 1, 1, Coding::JBIG2}, "DeviceGray 1 JBIG2Decode"},
    };
    // The tuple is copied because GetImage isn't const. The copy shares document and page with the
    // original through their pointers.
    for (auto [file, expected] : cases) {
        const CObjectPtr image = importer.ImportImage(file.GetImage());
        ASSERT_EQ(Describe(image), expected);
        BSE::CByteStreamPtr data = image.GetStream();
        // JPEG data is wrapped in Flate once more. Without that outer layer, the bytes have to be
        // those of the TIFF file.
        if (image["Filter"].IsArray()) data = BSE::MakeObject<BSE::CFlateDecodeFilter>(data, nullptr);
        EXPECT_EQ(ReadText(data), ReadText(file.GetImage().GetEncodedStream())) << expected;
    }
}

// The importer and its caller may outlive the document that they wrote first.
TEST_F(TiffImporter, ImagesOfOneDocumentShareColorSpaces) {
    const auto profile = SaveProfile(CreatePrinterProfile(CDefaultCMS::kInks));
    CTiffFile first(Photometric::Separated, 4, 8, Coding::LZW, {}, profile);
    CTiffFile second(Photometric::Separated, 4, 8, Coding::None, {}, profile);
    CTiffFile gray(Photometric::BlackIsZero, 1, 8, Coding::LZW, {}, profile);
    CTIFFImporter importer(m_document, {});
    // The same importer serves a document that is created again. Colour spaces remembered from the
    // first round belong to a closed file, so the second round has to make its own and share them
    // again among its images.
    for (int save = 0; save < 2; ++save) {
        Create(MakeArchive());
        const CObjectPtr space = importer.ImportImage(first.GetImage())["ColorSpace"];
        ASSERT_EQ(space[0].GetName(), "ICCBased");
        EXPECT_EQ(space.GetFile(), &m_document.GetFile());
        EXPECT_EQ(importer.ImportImage(second.GetImage())["ColorSpace"], space);
        const CObjectPtr calibrated = importer.ImportImage(gray.GetImage())["ColorSpace"];
        EXPECT_EQ(calibrated[0].GetName(), "CalGray"); // the profile is for other colours
        EXPECT_EQ(importer.ImportImage(gray.GetImage())["ColorSpace"], calibrated);
        EXPECT_TRUE(m_document.Close());
    }
}

TEST_F(TiffImporter, MasksDecideWhatShows) {
    Create();
    CTIFFImporter importer(m_document, {});
    CTiffFile colors(Photometric::RGB, 3, 8, Coding::None),
        gray(Photometric::BlackIsZero, 1, 8, Coding::None);
    CTiffFile blackIsOne(Photometric::WhiteIsZero, 1, 1, Coding::Group4);
    CTiffFile shown(Photometric::Mask, 1, 1, Coding::Group4);
    const CObjectPtr image = importer.ImportImage(colors.GetImage(), &blackIsOne.GetImage());
    EXPECT_TRUE(image["Mask"]["ImageMask"].GetBoolean());
    EXPECT_FALSE(image["Mask"]["ColorSpace"]);
    EXPECT_EQ(image["Mask"]["Decode"][0].GetInteger(), 1);
    // With the same coding but another photometric value there is no Decode, so it is the kind of
    // mask that decides.
    EXPECT_FALSE(importer.ImportImage(colors.GetImage(), &shown.GetImage())["Mask"]["Decode"]);
    // All of the image would show.
    EXPECT_FALSE(importer.ImportImage(colors.GetImage(), &gray.GetImage()));
}
