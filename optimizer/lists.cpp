#include "optimizer/lists.h"

#include "base/errorcodes.h"
#include "base/streams/outputfile.h"
#include "imaging/pdf/imageexport.h"
#include "pdf/core/error.h"
#include "pdf/fonts/fontcache.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace PDF {
namespace {

std::string_view GetTypeName(FontType type) {
    switch (type) {
    case FontType::Type3:
        return "Type3";
    case FontType::Type1:
        return "Type1";
    case FontType::TrueType:
        return "TrueType";
    case FontType::CFF:
        return "Type1C";
    default:
        return "Type0";
    }
}

// Empty for a font without a program that could be written.
std::string GetFileName(const CFont& font) {
    const CFontFile* file = font.GetFontFile();
    if (!file) return {};
    const std::string name = "fnt" + std::to_string(file->GetObject().GetObjNumber());
    switch (font.GetType()) {
    case FontType::Type1:
        return name + ".pfb";
    case FontType::TrueType:
        return name + ".ttf";
    case FontType::CFF:
        return name + ".cff";
    default:
        return {};
    }
}

std::string GetFileName(const CObjectPtr& image) {
    const bool isJPEG = image["Filter"].IsName("DCTDecode");
    return "img" + std::to_string(image.GetObjNumber()) + (isJPEG ? ".jpg" : ".tif");
}

bool WriteImage(const CImage& image, const BSE::CByteStreamPtr& file, std::u16string_view name) {
    if (!image.GetObject()["Filter"].IsName("DCTDecode")) return SaveImage(image, file, name, eComprRaw);
    const BSE::CByteStreamPtr data = image.GetObject().GetStream();
    return data.IsValid() && data->Rewind() && file->CopyFrom(data.Get(), BSE::kToEnd);
}

// As the value of a column; quotes within it are doubled.
std::u16string Quote(std::u16string_view text) {
    std::u16string quoted = u"\"";
    for (const char16_t c : text) quoted.append(c == '"' ? 2 : 1, c);
    return quoted + u'"';
}

std::string GetFilterNames(const CObjectPtr& filter) {
    std::string names(filter.GetName());
    for (const CObjectPtr& one : Elements(filter)) {
        if (!names.empty()) names += ':';
        names += one.GetName();
    }
    return names;
}

// With `digits` after the point.
std::string Round(double value, int digits) {
    const double scale = std::pow(10, digits);
    if (!(value * scale < 1e15)) return "0";
    std::string text = std::to_string(std::llround(value * scale));
    if (digits == 0) return text;
    if (text.size() <= static_cast<std::size_t>(digits)) text.insert(0, digits + 1 - text.size(), '0');
    return text.insert(text.size() - digits, 1, '.');
}

// Three characters wide at least, so that the column lines up.
std::string WriteResolution(const CImageRecord& use) {
    const std::string text = Round(std::min(use.resolutionX, use.resolutionY), 0);
    return std::string(3 - std::min<std::size_t>(text.size(), 3), ' ') + text;
}

} // namespace

void ListFonts(CDocument& document, BSE::CTextOutputStream& list) {
    list.Printf("FontName, FontType, Encoding, IsCID, IsEmbedded, IsSubsetted, Filename\n");
    for (const auto& font : document.GetFonts().GetFonts()) {
        if (!font->GetEncoding()) continue; // the CID font below a composite one
        const bool isType3 = font->GetType() == FontType::Type3;
        const bool isEmbedded = font->IsEmbedded();
        const bool hasName = font->GetObject()["BaseFont"] || font->GetObject()["Name"];
        std::u16string name = hasName ? font->GetNameW() : u"<unknown>";
        if (font->IsSubset()) name.erase(0, 7);
        list.Printf("%S, %s, %s, %s, %s, %s, %s\n", Quote(name), GetTypeName(font->GetType()),
                    font->GetEncoding()->GetName(), font->IsComposite() ? "CID" : "Non-CID",
                    isType3      ? "N/A"
                    : isEmbedded ? "Embedded"
                                 : "Non-embedded",
                    !isEmbedded        ? "N/A"
                    : font->IsSubset() ? "Subsetted"
                                       : "Non-subsetted",
                    GetFileName(*font));
    }
}

void ListImages(CDocument& document, const CAnalysis& analysis, BSE::CTextOutputStream& list) {
    list.Printf("PageNumber, ObjectNumber, Width, Height, BitsPerComponent, ColorSpace, Resolution, Filter, "
                "ImageSize, CompressedSize, CompressionRatio, Filename\n");
    for (const auto& [number, record] : analysis.images) {
        const CObjectPtr object = document.GetFile().GetInputObject(number);
        CImage image(object, document.GetColorSpaces());
        const CColorSpace* space = image.IsImageMask() ? nullptr : image.GetColorSpace();
        const std::int64_t components = space ? space->GetNComponents() : 1;
        const std::int64_t bits = components * image.GetBitsPerComponent() * record.width;
        const std::int64_t size = (bits + 7) / 8 * record.height;
        const std::int64_t stored = object["Length"].GetInteger64();
        list.Printf("%d, %d, %d, %d, %d, %s, %s, %s, %d, %d, %s%%, %s\n", record.page, number, record.width,
                    record.height, image.GetBitsPerComponent(), space ? space->GetFamilyName() : "Image mask",
                    WriteResolution(record), GetFilterNames(object["Filter"]), size, stored,
                    Round(size > 0 ? 100.0 * static_cast<double>(stored) / static_cast<double>(size) : 0, 2),
                    GetFileName(object));
    }
}

std::uint32_t WriteFontFiles(CDocument& document) {
    std::uint32_t code = 0;
    for (const auto& font : document.GetFonts().GetFonts()) {
        const std::string name = font->GetEncoding() ? GetFileName(*font) : std::string();
        if (name.empty()) continue;
        const BSE::CByteStreamPtr program = font->GetFontFile()->GetObject().GetDecodedStream();
        BSE::COutputFile file(std::u16string(name.begin(), name.end()));
        const bool isWritten = program.IsValid() && program->Rewind() && file.IsValid() &&
                               file.GetStream()->CopyFrom(program.Get(), BSE::kToEnd) && file.Commit();
        if (!isWritten) code = PDF_E_FILECREATE;
    }
    return code;
}

std::uint32_t WriteImageFiles(CDocument& document, const CAnalysis& analysis) {
    std::uint32_t code = 0;
    for (const auto& [number, record] : analysis.images) {
        const CObjectPtr image = document.GetFile().GetInputObject(number);
        const std::string narrow = GetFileName(image);
        const std::u16string name(narrow.begin(), narrow.end());
        BSE::COutputFile file(name);
        const bool isWritten =
            file.IsValid() && WriteImage({image, document.GetColorSpaces()}, file.GetStream(), name);
        const bool isUnreadable = file.IsValid() && !isWritten && !file.GetStream()->HasFailed();
        if (isUnreadable)
            code = std::max<std::uint32_t>(code, PDF_I2P_W_IMAGE);
        else if (!isWritten || !file.Commit())
            code = PDF_E_FILECREATE;
    }
    return code;
}

} // namespace PDF
