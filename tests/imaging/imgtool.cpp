// Shows and converts image files. The ending of a name tells the format.
//
//     imgtool info IN
//     imgtool convert IN OUT [COMPRESSION]         one of kCompressions, for TIFF files
//     imgtool recode IN.tif OUT.tif COMPRESSION    as TIFF calls it by number, such as 4 or 5
//     imgtool copy IN.tif OUT.tif                  without decoding
//     imgtool import IN.tif OUT.pdf                each page as an image on a page
#include "base/streams/outputfile.h"
#include "base/unicode.h"
#include "imaging/codec.h"
#include "imaging/codecs/flattener.h"
#include "imaging/pdf/tiffimporter.h"
#include "imaging/tiff/documentcopier.h"
#include "pdf/color/cms.h"
#include "pdf/core/library.h"
#include "pdf/core/values.h"
#include "tests/toolsupport.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

namespace {

using namespace PDF;

// The position in the list is the value of Compression: ShowInfo uses it as an index and Convert
// casts it back. The order must follow that enumeration.
constexpr std::string_view kCompressions[] = {"raw",       "jpeg",   "flate", "lzw",      "group3",
                                              "group3_2d", "group4", "jbig2", "jpeg2000", "tiffjpeg"};
// Indexed by the colour model, so the order here has to follow TCodecColorModel.
constexpr const char* kModels[] = {
    "gray",           "gray and alpha", "RGB", "RGB and alpha", "CMYK", "YCbCr", "", "palette", "Lab", "",
    "CMYK and alpha", "unknown colours"};

bool ShowInfo(CCodec& input) {
    bool isGood = true;
    std::printf("%s, images: %u\n", std::string(input.GetName()).c_str(), input.GetImageCount());
    for (std::uint32_t i = 1; i <= input.GetImageCount(); ++i) {
        // An unreadable image doesn't end the list; the others are still shown, and the result
        // turns false for good. Only a readable image is asked whether it is a radiograph.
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

// CMYK and Lab pixels of 8 bits as RGB.
class CRGBConverter {
public:
    // Only Lab needs a transform of its own, built for the D50 white point. For other models
    // m_fromLab stays empty, and Convert takes that as the sign for CMYK.
    explicit CRGBConverter(const CCodecImage& image)
        : m_width(image.width), m_cms(CLibrary::GetLibrary().GetCMS(nullptr, false)), m_bgra(m_width * 4),
          m_rgb(m_width * 3) {
        if (image.colorModel != eCodecLab) return;
        m_labProfile = m_cms->CreateLabProfile({0.9642, 1, 0.8249});
        m_fromLab = m_cms->CreateTransform(*m_labProfile, TPixelFormat::Lab,
                                           m_cms->GetDeviceProfile(TPixelFormat::RGB), TPixelFormat::BGRA);
    }

    // Converts one row. The result lies in a buffer of this object, so it holds only until the
    // next call.
    const unsigned char* Convert(const unsigned char* from) {
        if (m_fromLab) {
            // The codec's a and b are signed while the transform wants them shifted by 128: 0
            // becomes 0x80 and -1, stored as 0xFF, becomes 0x7F. L, the first of each three bytes,
            // stays. m_rgb serves as scratch space here and is overwritten with the result below.
            for (std::size_t i = 0; i < m_rgb.size(); ++i) m_rgb[i] = from[i] ^ (i % 3 == 0 ? 0 : 0x80);
            m_fromLab->Transform(m_rgb.data(), m_bgra.data(), m_width);
        } else {
            m_cms->GetCMYKToRGBTransform()->Transform(from, m_bgra.data(), m_width);
        }
        // Turns B, G, R into R, G, B and drops the fourth byte.
        for (std::size_t x = 0; x < m_width; ++x)
            std::reverse_copy(&m_bgra[x * 4], &m_bgra[x * 4 + 3], &m_rgb[x * 3]);
        return m_rgb.data();
    }

private:
    // Stays the first member, since the sizes of both buffers are computed from it during
    // construction.
    std::size_t m_width;
    std::shared_ptr<CCMS> m_cms;
    CColorProfilePtr m_labProfile;
    CColorTransformPtr m_fromLab;
    std::vector<unsigned char> m_bgra, m_rgb;
};

// Formats that can't hold an image get it without alpha and palette and with 8 bits, or else as RGB.
bool ConvertImage(CCodec& input, CCodec& output, Compression compression) {
    CCodecImage image = input.image;
    image.compression = compression;
    output.image = image;
    std::optional<CFlattener> flattener;
    std::optional<CRGBConverter> converter;
    // First attempt: the image just as it is. Each further attempt sets output.image anew before
    // StartImage.
    if (!output.StartImage()) {
        flattener.emplace(image);
        image.colorModel = flattener->GetColorModel();
        image.components = flattener->GetComponents();
        image.bitsPerComponent = 8;
        // The flattened rows have no alpha any more, so nothing may claim that colours are
        // multiplied by it.
        image.isAlphaAssociated = false;
        output.image = image;
        if (!output.StartImage()) {
            if (image.colorModel != eCodecCMYK && image.colorModel != eCodecLab) return false;
            // Made before the model is changed to RGB, because the constructor looks at the model
            // to tell Lab from CMYK.
            converter.emplace(image);
            image.colorModel = eCodecRGB;
            image.components = 3;
            output.image = image;
            if (!output.StartImage()) return false;
        }
    }
    // Sized for the input, whose rows may be longer than those written. A row goes through the
    // flattener first and then, if needed, to RGB: CMYK for a PNG file takes both steps.
    std::vector<unsigned char> row(input.GetRowSize());
    for (std::uint32_t y = 0; y < image.height; ++y) {
        if (!input.ReadRow(row.data())) return false;
        const unsigned char* from = flattener ? flattener->Convert(row.data()) : row.data();
        if (!output.WriteRow(converter ? converter->Convert(from) : from)) return false;
    }
    return output.EndImage();
}

bool Convert(CCodec& input, const std::string& name, const BSE::CByteStreamPtr& to, std::string_view wanted) {
    // A word that isn't in the list, the empty one included, leaves this at the end, and the
    // default compression is used below.
    const auto* const found = std::find(std::begin(kCompressions), std::end(kCompressions), wanted);
    const auto compression = static_cast<Compression>(found - kCompressions);
    const auto output = CCodec::Create(nullptr, BSE::ToUtf16(name));
    if (!output || !output->OpenWrite(to)) return false;
    // Other formats get the first image only, so a TIFF file of three pages makes a PNG file of
    // page 1.
    const bool holdsMany = output->GetName() == "TIFF" || output->GetName() == "JBIG2";
    for (std::uint32_t i = 1; i <= (holdsMany ? input.GetImageCount() : 1); ++i)
        if (!input.ReadImage(i) ||
            !ConvertImage(input, *output, found == std::end(kCompressions) ? eComprDefault : compression))
            return false;
    return output->Close();
}

// Decodes each page and writes it with another compression. The first page that can't be read,
// copied or written ends the work, and Run then doesn't commit the file.
bool Recode(TIFF::CDocument& input, const BSE::CByteStreamPtr& to, int compression) {
    TIFF::CDocument output(to, TIFF::CDocument::Mode::Write, nullptr);
    for (std::uint32_t i = 1; i <= input.GetPageCount(); ++i) {
        const auto from = input.GetPage(i);
        const auto page = output.CreatePage();
        if (!from || !page->CopyFrom(*from, TIFF::CImage::Data::Samples)) return false;
        // Set after CopyFrom, so that copying can't bring back the old value, and before Write,
        // which needs it.
        page->format.compression = static_cast<TIFF::Compression>(compression);
        if (!page->Write()) return false;
    }
    return output.Finish();
}

bool Copy(TIFF::CDocument& input, BSE::CByteStreamPtr to) {
    const auto output =
        BSE::MakeObject<TIFF::CDocument>(std::move(to), TIFF::CDocument::Mode::Write, nullptr);
    // Finish runs only when all was copied; otherwise the result is false and the file isn't
    // committed.
    return TIFF::CDocumentCopier(output).Copy(input, 1, -1) && output->Finish();
}

// A pixel is as large as a unit of the page.
bool Import(TIFF::CDocument& input, const BSE::CByteStreamPtr& to) {
    CDocument output;
    if (!output.Create(to)) return false;
    CTIFFImporter importer(output, {});
    for (std::uint32_t i = 1; i <= input.GetPageCount(); ++i) {
        const auto from = input.GetPage(i);
        const CObjectPtr image = from ? importer.ImportImage(*from) : CObjectPtr();
        if (!image) return false;
        const CIndirectPtr page = output.GetFile().NewObject();
        const double width = from->format.width, height = from->format.height;
        page.AddEntry("Type", Make<CNameObject>("Page"));
        // An image of 1700 x 2200 pixels gets a page of 1700 x 2200 units.
        page.AddEntry("MediaBox", CRect(0, 0, width, height).ToObject());
        const CObjectPtr images = Make<CDictionaryObject>(), resources = Make<CDictionaryObject>();
        images.AddEntry("I", image);
        resources.AddEntry("XObject", images);
        page.AddEntry("Resources", resources);
        const CIndirectPtr contents = output.GetFile().NewObject();
        // The contents are an object of their own, which the page refers to; the text goes into it
        // through a buffer.
        const auto content = BSE::MakeObject<BSE::CBufferedOutputStream>(contents.GetEncodeFilter("", {}));
        content->Printf("%d 0 0 %d 0 0 cm /I Do", from->format.width, from->format.height);
        page.AddEntry("Contents", contents);
        // Finish empties the buffer into the contents and has to come before the document is
        // closed.
        if (!content->Finish() || !output.GetPageTree()->AddPage(page)) return false;
    }
    return output.Close();
}

// info and convert work on any format through a codec; the other commands need the TIFF document
// itself. main makes sure that names has at least one entry, so names[0] needs no check, unlike
// the later ones.
bool Run(const std::string& command, const std::vector<std::string>& names) {
    if (command == "info" || command == "convert") {
        const auto input = CCodec::Create(nullptr, BSE::ToUtf16(names[0]));
        if (!input || !input->OpenRead(OpenFile(names[0], BSE::FileMode::Read))) return false;
        if (command == "info") return ShowInfo(*input);
        if (names.size() < 2) return false;
        // Opened only after the input has proved readable. Commit comes last in the chain, so it's
        // reached only when the conversion has succeeded.
        BSE::COutputFile file(BSE::ToUtf16(names[1]));
        return file.IsValid() &&
               Convert(*input, names[1], file.GetStream(), names.size() > 2 ? names[2] : "") && file.Commit();
    }
    // The TIFF commands also check the input and the number of names before they touch the output.
    const auto input = BSE::MakeObject<TIFF::CDocument>(OpenFile(names[0], BSE::FileMode::Read),
                                                        TIFF::CDocument::Mode::Read, nullptr);
    if (!input->IsValid() || names.size() < 2) return false;
    BSE::COutputFile file(BSE::ToUtf16(names[1]));
    if (!file.IsValid()) return false;
    const bool isWritten = command == "copy"     ? Copy(*input, file.GetStream())
                           : command == "import" ? Import(*input, file.GetStream())
                                                 : names.size() > 2 && Recode(*input, file.GetStream(),
                                                                              std::atoi(names[2].c_str()));
    return isWritten && file.Commit();
}

} // namespace

int main(int count, char** arguments) {
    if (count < 3) {
        std::fputs("imgtool info IN | convert IN OUT [COMPRESSION] | recode IN OUT COMPRESSION | copy IN OUT "
                   "| import IN OUT\n",
                   stderr);
        // 2 means wrong usage, 1 a failed command and 0 success.
        return 2;
    }
    // Has to come before Run: CRGBConverter asks the library for its colour management, which is
    // made by the function handed over here.
    CLibrary::GetLibrary().SetServices({.createCMS = &CCMS::Create});
    if (Run(arguments[1], {arguments + 2, arguments + count})) return 0;
    std::fprintf(stderr, "%s: not readable or not writable\n", arguments[2]);
    return 1;
}
