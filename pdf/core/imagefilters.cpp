#include "pdf/core/imagefilters.h"

#include "base/errorcodes.h"
#include "base/filters/dct.h"
#include "base/filters/fax.h"
#include "base/filters/filternames.h"
#include "base/filters/jbig2.h"
#include "base/filters/jpx.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "pdf/core/file.h"
#include "pdf/core/fileparts.h"
#include "pdf/core/imageinfo.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace PDF {
namespace {

BSE::IErrorContext* GetContext(const CObjectPtr& holder) {
    return holder.GetErrorContext();
}

// The numbers of a dictionary may be anything; what can't be a size counts as missing.
std::uint32_t ToSize(std::int32_t value) {
    return static_cast<std::uint32_t>(std::max(value, 0));
}

BSE::CCCITTFaxParameters ReadFaxParameters(const CObjectPtr& parameters) {
    BSE::CCCITTFaxParameters fax;
    fax.K = parameters["K"].GetInteger(fax.K);
    fax.Columns = parameters["Columns"].GetInteger(fax.Columns);
    fax.Rows = parameters["Rows"].GetInteger(fax.Rows);
    fax.DamagedRowsBeforeError = parameters["DamagedRowsBeforeError"].GetInteger();
    fax.BlackIs1 = parameters["BlackIs1"].GetBoolean(fax.BlackIs1);
    fax.EncodedByteAlign = parameters["EncodedByteAlign"].GetBoolean(fax.EncodedByteAlign);
    fax.EndOfLine = parameters["EndOfLine"].GetBoolean(fax.EndOfLine);
    fax.EndOfBlock = parameters["EndOfBlock"].GetBoolean(fax.EndOfBlock);
    return fax;
}

bool HasImageFilter(const CObjectPtr& stream) {
    const CObjectPtr filter = stream["Filter"];
    for (int i = 0; filter.IsArray() && i < filter.GetSize(); ++i)
        if (BSE::FindFilter(filter[i].GetName()).isForImages) return true;
    return BSE::FindFilter(filter.GetName()).isForImages;
}

// The image is decoded without such globals, and may well be complete: a host that only records the last code
// isn't told.
void ReportGlobals(BSE::IErrorContext* context) {
    if (!BSE::IsReportWanted(context, PDF_E_VALPROHIB)) return;
    auto error = std::make_unique<BSE::CError>(PDF_E_VALPROHIB);
    error->GetProperties().SetText("key", u"Filter");
    error->GetProperties().SetText("val", u"/JBIG2Decode, /JPXDecode, or /DCTDecode");
    BSE::ReportError(context, std::move(error));
}

// Symbols are packed as they are. What another filter made much smaller is no list of symbols, and each image
// that refers to it would have to go through it.
CFileParts::JBIG2Globals ReadGlobals(const CObjectPtr& globals) {
    constexpr std::uint64_t leastLimit = 4096;
    constexpr std::uint64_t mostGain = 2;
    CFileParts::JBIG2Globals result;
    const BSE::CByteStreamPtr source = globals.GetStream();
    std::vector<unsigned char> stored;
    if (!source.IsValid() || !source->Rewind() || !source->ReadToEnd(stored)) return result;
    const BSE::CByteStreamPtr data = globals.GetDecodedStream(); // from the start again
    if (!data.IsValid()) return result;
    result.number = globals.GetObjNumber(); // a failure isn't kept
    const std::uint64_t limit = leastLimit + mostGain * stored.size();
    const auto memory = BSE::MakeObject<BSE::CMemoryStream>();
    memory->CopyFrom(data.Get(), limit + 1);
    result.isTooLarge = static_cast<std::uint64_t>(memory->GetLength()) > limit;
    if (!result.isTooLarge) result.data = memory;
    return result;
}

CFileParts::JBIG2Globals GetGlobals(const CObjectPtr& globals) {
    CFile* file = globals.GetFile();
    if (!file) return ReadGlobals(globals);
    CFileParts::JBIG2Globals& last = file->GetParts().jbig2Globals;
    if (last.number != globals.GetObjNumber()) last = ReadGlobals(globals);
    return last;
}

// What PDF/A-2 and PDF/A-3 demand of JPEG 2000 data (ISO 19005-2, 6.2.8.3).
void CheckJPXConformance(const BSE::CJPXParameters& jpx, bool hasColorSpace, BSE::IErrorContext* context) {
    const std::uint32_t channels = jpx.PaletteEntries > 0 ? jpx.PaletteChannels : jpx.ColorChannels;
    if (channels != 1 && channels != 3 && channels != 4) {
        auto error = std::make_unique<BSE::CError>(PDF_W_JPXNUMCHAN);
        error->GetProperties().SetInt("n", static_cast<std::int32_t>(channels));
        BSE::ReportError(context, std::move(error));
    }
    const std::pair<BSE::JPXCheck, std::uint32_t> warnings[] = {
        {BSE::kJPXBestColorSpecification, PDF_W_JPXCOLRAPPROX},
        {BSE::kJPXColorMethod, PDF_W_JPXCOLRMETH},
        {BSE::kJPXEqualDepths, PDF_W_JPXCLRBD},
        {BSE::kJPXValidDepths, PDF_W_JPXBITDEPTH},
        {BSE::kJPXNoCIEJab, PDF_W_JPXCIEJAB},
    };
    for (const auto& [check, warning] : warnings) {
        const bool isOverruled = check == BSE::kJPXNoCIEJab && hasColorSpace;
        if (!(jpx.Checks & check) && !isOverruled) BSE::ReportError(context, warning);
    }
}

void CheckJPX(const BSE::CJPXParameters& jpx, const CObjectPtr& holder, bool hasColorSpace) {
    BSE::IErrorContext* context = GetContext(holder);
    CFile* file = holder.GetFile();
    const std::uint32_t part = file ? file->GetVersion().GetPart() : 0;
    const bool hasBadOpacity = !(jpx.Checks & BSE::kJPXOpacity) && holder["SMaskInData"].GetInteger() != 0;
    if (part == 2 || part == 3) {
        CheckJPXConformance(jpx, hasColorSpace, context);
        if (hasBadOpacity) BSE::ReportError(context, PDF_E_JPXOPACITY);
    } else if (hasBadOpacity || !(jpx.Checks & BSE::kJPXEqualDepths) ||
               !(jpx.Checks & BSE::kJPXValidDepths)) {
        BSE::ReportError(context, PDF_E_JPXINVALID);
    }
    if (jpx.Checks & BSE::kJPXDamaged) BSE::ReportError(context, PDF_E_JPXINVALID);
    if (jpx.Checks & BSE::kJPXUnspecifiedChannel) BSE::ReportError(context, PDF_W_JPXINVALID);
}

// Empty when the data have a colour space of their own kind, or not the channels for the one they name.
CObjectPtr MakeColorSpace(const BSE::CJPXParameters& jpx) {
    std::optional<TColorSpaceFamily> family;
    if (jpx.ColorSpace == BSE::JPXColorSpace::Gray) family = TColorSpaceFamily::DeviceGray;
    if (jpx.ColorSpace == BSE::JPXColorSpace::RGB) family = TColorSpaceFamily::DeviceRGB;
    if (jpx.ColorSpace == BSE::JPXColorSpace::CMYK) family = TColorSpaceFamily::DeviceCMYK;
    const std::uint32_t channels = jpx.PaletteEntries > 0 ? jpx.PaletteChannels : jpx.ColorChannels;
    if (!family || GetComponentCount(*family) != static_cast<int>(channels)) return {};
    const CObjectPtr base = Make<CNameObject>(GetName(*family));
    if (jpx.PaletteEntries == 0) return base;
    const CObjectPtr indexed = Make<CArrayObject>();
    indexed.Add(Make<CNameObject>("Indexed"));
    indexed.Add(base);
    indexed.Add(Make<CIntegerObject>(std::int64_t{jpx.PaletteEntries} - 1));
    indexed.Add(Make<CStringObject>(
        std::string_view(reinterpret_cast<const char*>(jpx.Palette.data()), jpx.Palette.size())));
    return indexed;
}

// Profiles may describe it as well, and name it in their header (ICC.1, 7.2.6).
bool IsLab(const CColorSpaceInfo& colorSpace) {
    if (colorSpace.family != TColorSpaceFamily::ICCBased) return colorSpace.family == TColorSpaceFamily::Lab;
    std::array<unsigned char, 20> header{};
    const BSE::CByteStreamPtr profile = colorSpace.parameters.GetDecodedStream();
    return profile.IsValid() && profile->ReadAll(header.data(), header.size()) == header.size() &&
           std::memcmp(&header[16], "Lab ", 4) == 0;
}

// Than cyan, magenta and yellow, which are to paper what red, green and blue are to a screen.
bool HasOtherInks(const CObjectPtr& colorSpace) {
    if (ReadColorSpace(colorSpace).family != TColorSpaceFamily::DeviceN) return false;
    const CObjectPtr inks = colorSpace[1];
    return !inks[0].IsName("Cyan") || !inks[1].IsName("Magenta") || !inks[2].IsName("Yellow");
}

BSE::JPXColorSpace GetJPXColorSpace(std::optional<TColorSpaceFamily> family, int components) {
    if (components == 3) return BSE::JPXColorSpace::RGB;
    if (components == 4) return BSE::JPXColorSpace::CMYK;
    if (components != 1)
        BSE::Trace(BSE::TraceSeverity::Error, "PDF Filter",
                   "Unsupported color space for JXP filter: Type=%s, nComponents=%d.",
                   family ? GetName(*family) : "", components);
    return BSE::JPXColorSpace::Gray;
}

void DescribeColors(const CColorSpaceInfo& colorSpace, BSE::CJPXParameters& jpx) {
    if (IsLab(colorSpace)) {
        jpx.ColorSpace = BSE::JPXColorSpace::Lab;
        const CObjectPtr range = colorSpace.parameters["Range"];
        const int first = range.GetSize() == 6 ? 2 : 0; // profiles tell that of L* as well
        for (int i = 0; i < 4; ++i)
            jpx.LabRange[i + 2] = range[first + i].GetInteger(i % 2 == 0 ? -100 : 100);
    } else if (colorSpace.family == TColorSpaceFamily::Indexed) {
        jpx.ColorSpace = GetJPXColorSpace(colorSpace.baseFamily, colorSpace.baseComponents);
        jpx.PaletteEntries = static_cast<std::uint32_t>(colorSpace.paletteSize);
        jpx.PaletteChannels = static_cast<std::uint32_t>(colorSpace.baseComponents);
        jpx.Palette.assign(colorSpace.palette.begin(), colorSpace.palette.end());
    } else {
        jpx.ColorSpace = GetJPXColorSpace(colorSpace.family, colorSpace.components);
    }
}

// The pixels that images may take which nobody sees: those beyond what their own sizes explain. A few bytes
// can ask for millions, and thousands of images for the same ones.
bool CanDoHiddenWork(const std::shared_ptr<CStreamSource>& source) {
    constexpr std::uint64_t least = 1 << 28;
    constexpr std::uint64_t perByte = 1 << 9;
    if (!source || source->hiddenWork <= least + perByte * source->GetLength()) return true;
    source->isTooCostly = true;
    return false;
}

// The file that the image's data are in, also for a copy that belongs to none: who changes images works on
// such copies.
std::shared_ptr<CStreamSource> GetSource(const CObjectPtr& holder) {
    const CIndirectPtr object = holder.GetIndirect();
    const CObjectPtr stream = object ? object->GetStreamObject() : CObjectPtr();
    return stream ? static_cast<const CStreamDataObject&>(*stream.Get()).GetSource() : nullptr;
}

std::uint64_t GetHiddenWork(const BSE::CJBIG2Parameters& jbig2) {
    constexpr std::uint64_t perPixel = 32;
    const std::uint64_t seen = perPixel * jbig2.Width * jbig2.Height;
    return jbig2.Work - std::min(jbig2.Work, seen);
}

} // namespace

BSE::CByteStreamPtr CreateFaxDecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder,
                                          const CObjectPtr& parameters) {
    BSE::CCCITTFaxParameters fax = ReadFaxParameters(parameters);
    if (fax.Rows == 0 && !fax.EndOfBlock) fax.Rows = CImageInfo(holder).GetHeight();
    return BSE::MakeObject<BSE::CCCITTFaxDecodeFilter>(std::move(source), &fax, GetContext(holder));
}

BSE::CByteStreamPtr CreateDCTDecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder,
                                          const CObjectPtr& parameters) {
    const std::shared_ptr<CStreamSource> file = GetSource(holder);
    if (!CanDoHiddenWork(file)) return {};
    const CImageInfo image(holder);
    BSE::CDCTParameters dct;
    // By default the data tell: those without markers may name their components R, G and B, and most readers
    // take their word for it.
    dct.ColorTransform = parameters["ColorTransform"].GetInteger(dct.ColorTransform);
    dct.Width = ToSize(image.GetWidth());
    dct.Height = ToSize(image.GetHeight());
    const std::uint64_t seen = std::uint64_t{dct.Width} * dct.Height;
    const auto filter = BSE::MakeObject<BSE::CDCTDecodeFilter>(std::move(source), &dct, GetContext(holder));
    // Data in several scans are decoded whole before their first row, whatever size the dictionary names.
    constexpr std::uint64_t mostComponents = 4;
    const auto size = static_cast<std::uint64_t>(filter->GetLength());
    if (file && size / mostComponents > seen) file->hiddenWork += size;
    return filter;
}

BSE::CByteStreamPtr CreateJBIG2DecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder,
                                            const CObjectPtr& parameters) {
    const CObjectPtr globals = parameters["JBIG2Globals"];
    const std::shared_ptr<CStreamSource> file = GetSource(holder);
    if (!CanDoHiddenWork(file)) return {};
    BSE::CJBIG2Parameters jbig2;
    if (globals.IsStream() && HasImageFilter(globals)) {
        ReportGlobals(GetContext(holder));
    } else if (globals.IsStream()) {
        const CFileParts::JBIG2Globals shared = GetGlobals(globals);
        if (shared.isTooLarge) return {};
        jbig2.Globals = shared.data;
        if (shared.data) jbig2.GlobalsLength = static_cast<std::uint64_t>(shared.data->GetLength());
    }
    const auto filter =
        BSE::MakeObject<BSE::CJBIG2DecodeFilter>(std::move(source), &jbig2, GetContext(holder));
    if (file) file->hiddenWork += GetHiddenWork(jbig2);
    return filter;
}

BSE::CByteStreamPtr CreateJPXDecodeFilter(BSE::CByteStreamPtr source, const CObjectPtr& holder) {
    BSE::CJPXParameters jpx;
    jpx.Checks = BSE::kJPXAllChecks;
    const auto filter = BSE::MakeObject<BSE::CJPXDecodeFilter>(std::move(source), &jpx, GetContext(holder));
    if (!filter->IsValid()) return {};

    const CImageInfo image(holder);
    const bool hasColorSpace = image.Get("ColorSpace", "CS") != nullptr;
    CheckJPX(jpx, holder, hasColorSpace);
    // The bare dictionary: an object that is only read must not count as changed.
    const CObjectPtr dictionary(holder.GetDirect().Get());
    if (!dictionary) return filter;
    // The samples are indexes: of the dictionary's palette, if it has one, and no colours of other spaces.
    if (hasColorSpace && jpx.PaletteEntries > 0 && image.GetColorSpace().family != TColorSpaceFamily::Indexed)
        return {};
    if (!hasColorSpace)
        if (const CObjectPtr colorSpace = MakeColorSpace(jpx)) dictionary.AddEntry("ColorSpace", colorSpace);
    if (!image.Get("BitsPerComponent", "BPC") && jpx.BitsPerComponent != 0)
        dictionary.AddEntry("BitsPerComponent", Make<CIntegerObject>(jpx.BitsPerComponent));
    // Whoever reads the rows knows them from the dictionary alone.
    const auto components = static_cast<std::uint32_t>(image.GetColorSpace().components);
    const bool isAsDescribed = image.Get("ColorSpace", "CS") && components == jpx.Components &&
                               ToSize(image.GetBitsPerComponent()) == jpx.BitsPerComponent;
    return isAsDescribed ? filter : nullptr;
}

BSE::CByteStreamPtr CreateFaxEncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder,
                                          const CObjectPtr& parameters) {
    BSE::CCCITTFaxParameters fax = ReadFaxParameters(parameters);
    if (fax.Rows == 0) fax.Rows = CImageInfo(holder).GetHeight();
    return BSE::MakeObject<BSE::CCCITTFaxEncodeFilter>(std::move(target), fax, GetContext(holder));
}

BSE::CByteStreamPtr CreateDCTEncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder,
                                          const CObjectPtr& parameters) {
    const CImageInfo image(holder);
    const CColorSpaceInfo colorSpace = image.GetColorSpace();
    const int components = colorSpace.components;
    if (image.GetBitsPerComponent() > 8 || components == 0) return {};
    BSE::CDCTParameters dct;
    dct.Width = ToSize(image.GetWidth());
    dct.Height = ToSize(image.GetHeight());
    dct.Components = static_cast<std::uint32_t>(components);
    dct.Quality = ToSize(parameters["Quality"].GetInteger(75));
    if (components == 1) dct.ColorSpace = BSE::DCTColorSpace::Gray;
    if (components == 4) {
        dct.ColorSpace = BSE::DCTColorSpace::CMYK;
        // Cyan, magenta and yellow become brightness and colour, as RGB does. Black keeps all of its detail.
        if (!HasOtherInks(image.Get("ColorSpace", "CS")))
            dct.ColorTransform = parameters["ColorTransform"].GetInteger(dct.ColorTransform);
    }
    if (components == 3) {
        dct.ColorSpace = BSE::DCTColorSpace::RGB;
        dct.IsLab = IsLab(colorSpace);
        // What sets brightness apart in RGB would mix Lab, or inks, and take away half of their detail.
        dct.ColorTransform = !dct.IsLab && !HasOtherInks(image.Get("ColorSpace", "CS")) ? 1 : 0;
    }
    return BSE::MakeObject<BSE::CDCTEncodeFilter>(std::move(target), dct, GetContext(holder));
}

BSE::CByteStreamPtr CreateJBIG2EncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder,
                                            const CObjectPtr& parameters) {
    const CImageInfo image(holder);
    BSE::CJBIG2Parameters jbig2;
    jbig2.Width = ToSize(image.GetWidth());
    jbig2.Height = ToSize(image.GetHeight());
    jbig2.XResolution = parameters["XResolution"].GetReal(72);
    jbig2.YResolution = parameters["YResolution"].GetReal(72);
    return BSE::MakeObject<BSE::CJBIG2EncodeFilter>(std::move(target), jbig2, GetContext(holder));
}

BSE::CByteStreamPtr CreateJPXEncodeFilter(BSE::CByteStreamPtr target, const CObjectPtr& holder,
                                          const CObjectPtr& parameters) {
    const CImageInfo image(holder);
    const CColorSpaceInfo colorSpace = image.GetColorSpace();
    BSE::CJPXParameters jpx;
    jpx.Width = ToSize(image.GetWidth());
    jpx.Height = ToSize(image.GetHeight());
    jpx.BitsPerComponent = ToSize(image.GetBitsPerComponent());
    jpx.Components = static_cast<std::uint32_t>(colorSpace.components);
    jpx.Quality = ToSize(parameters["Quality"].GetInteger(100));
    DescribeColors(colorSpace, jpx);
    return BSE::MakeObject<BSE::CJPXEncodeFilter>(std::move(target), std::move(jpx), GetContext(holder));
}

} // namespace PDF
