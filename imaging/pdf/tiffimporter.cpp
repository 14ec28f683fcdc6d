/*
 * Makes PDF image objects out of TIFF images. ImportImage leads: it settles the colour space,
 * creates the object, has Store fill in the data, and then attaches alpha or a stencil, metadata
 * and a decode array. Store keeps the encoded data of the TIFF file where PDF can use them, and
 * otherwise sends the samples through CChosenSamples into an encoder. Colour spaces made from
 * profiles or calibrated values are kept among the document's shared objects, so that later images
 * use them again. An empty object means failure throughout, except for profiles and metadata,
 * which an image can do without.
 */
#include "imaging/pdf/tiffimporter.h"

#include "base/errorcodes.h"
#include "base/hash.h"
#include "base/streams/memory.h"
#include "base/trace.h"
#include "imaging/tiff/samplestreams.h"
#include "pdf/core/error.h"
#include "pdf/core/indirect.h"
#include "pdf/core/streamobject.h"
#include "pdf/images/image.h"

#include <algorithm>
#include <initializer_list>
#include <string>
#include <vector>

namespace PDF {
namespace {

using TIFF::Photometric;

template <typename... Arguments>
void TraceError(const char* text, Arguments... arguments) {
    BSE::Trace(BSE::TraceSeverity::Error, "tiff2pdf", text, arguments...);
}

std::uint32_t GetColorCount(const TIFF::CImageFormat& format) {
    // RGB with one extra sample has 4 samples per pixel and 3 colours.
    return format.samplesPerPixel - static_cast<std::uint32_t>(format.extraSamples.size());
}

// Samples without a meaning are left out. The first one behind the colours may be alpha.
bool HasAlpha(const TIFF::CImageFormat& format) {
    return !format.extraSamples.empty() && format.extraSamples[0] != 0;
}

// Depths that PDF doesn't have become the next larger one. So do those below 8 where samples are taken apart.
std::uint32_t GetBits(const TIFF::CImageFormat& format) {
    const std::uint32_t bits = format.bitsPerSample;
    // So 12 bits become 16, and 32 bits become 16 as well.
    if (bits > 8) return 16;
    // Gray of 4 bits stays as it is, but with an alpha sample it becomes 8, so that each sample
    // begins at a byte.
    const bool stays = format.extraSamples.empty() && (bits == 1 || bits == 2 || bits == 4);
    return stays ? bits : 8;
}

// Some samples of each pixel, in the depth of GetBits.
class CChosenSamples final : public BSE::CSampleStream {
public:
    // When all samples are wanted, rows go straight through and m_pixels stays empty. Otherwise it
    // holds one full row of the source, from which ReadRow picks.
    CChosenSamples(TIFF::CImage& source, std::uint32_t first, std::uint32_t count)
        : CSampleStream(Open(source), BSE::ComputeRowSize(source.format.width, count, GetBits(source.format)),
                        source.format.height),
          m_isWhole(count == source.format.samplesPerPixel), m_sampleSize(GetBits(source.format) / 8),
          m_first(first), m_count(count), m_step(source.format.samplesPerPixel),
          m_pixels(m_isWhole ? 0 : BSE::ComputeRowSize(source.format.width, m_step, GetBits(source.format))) {
    }

private:
    static BSE::CByteStreamPtr Open(TIFF::CImage& source) {
        BSE::CByteStreamPtr samples = source.GetSampleStream();
        // Only depths that GetBits changes need a converter: 12 bits take the integer stream, 4
        // bits with an extra sample are unpacked to bytes.
        if (!samples || source.format.bitsPerSample == GetBits(source.format)) return samples;
        if (source.format.bitsPerSample > 8) return source.CreateIntegerSampleStream(std::move(samples));
        return BSE::MakeObject<TIFF::CUnpackStream>(std::move(samples), source.format);
    }

    bool ReadRow(unsigned char* to) override {
        if (m_isWhole) return m_input->ReadAll(to, m_rowSize) == m_rowSize;
        if (m_input->ReadAll(m_pixels.data(), m_pixels.size()) != m_pixels.size()) return false;
        // Samples are whole bytes here, so the row is a multiple of the pixel size and `pixel`
        // meets `end` exactly.
        const unsigned char* const end = m_pixels.data() + m_pixels.size();
        // For the alpha of RGBA with 16 bits, the pixel is 8 bytes long and bytes 6 and 7 are
        // copied.
        for (const unsigned char* pixel = m_pixels.data(); pixel != end; pixel += m_step * m_sampleSize)
            to = std::copy_n(pixel + m_first * m_sampleSize, m_count * m_sampleSize, to);
        return true;
    }

    bool m_isWhole;
    // It is 0 for depths below 8. Those occur only without extra samples, where rows are whole and
    // nothing is multiplied by it.
    std::size_t m_sampleSize; // bytes, where samples are taken apart
    std::size_t m_first, m_count, m_step;
    std::vector<unsigned char> m_pixels;
};

CObjectPtr MakeReals(std::initializer_list<double> values) {
    CObjectPtr array = Make<CArrayObject>();
    for (const double value : values) array.Add(Make<CRealObject>(value));
    return array;
}

CObjectPtr MakeIntegers(std::initializer_list<int> values, std::uint32_t times) {
    // The whole list is repeated: {1, 0} three times gives [1 0 1 0 1 0], a decode array for three
    // components.
    CObjectPtr array = Make<CArrayObject>();
    for (std::uint32_t i = 0; i < times; ++i)
        for (const int value : values) array.Add(Make<CIntegerObject>(value));
    return array;
}

// What the decoder must know, and the encoder asks for.
CObjectPtr MakeParameters(std::string_view filter, const TIFF::CImageFormat& format, bool isYCbCr) {
    const CObjectPtr parameters = Make<CDictionaryObject>();
    if (filter == "CCITTFaxDecode") {
        // A negative K means Group 4. That suits TIFF data of the older fax codings too, since
        // StoreAsTheyAre turns fax data down and they are encoded anew.
        parameters.AddEntry("K", Make<CIntegerObject>(-1));
        // Readers would assume 1728 columns without this entry.
        parameters.AddEntry("Columns", Make<CIntegerObject>(format.width));
    } else if (filter == "DCTDecode") {
        // Has to agree with the data: a decoder told 1 converts from YCbCr to RGB, one told 0
        // leaves the components alone.
        parameters.AddEntry("ColorTransform", Make<CIntegerObject>(isYCbCr));
    } else {
        return {};
    }
    return parameters;
}

bool CopyAll(const BSE::CByteStreamPtr& from, const BSE::CByteStreamPtr& to) {
    // Finish is part of the success: an encoder may still hold back data until then.
    return from.IsValid() && from->Rewind() && to->CopyFrom(from.Get(), BSE::kToEnd) && to->Finish();
}

} // namespace

CObjectPtr CTIFFImporter::ImportImage(TIFF::CImage& source, TIFF::CImage* mask) {
    const TIFF::CImageFormat& format = source.format;
    if (format.photometric == Photometric::Palette && format.bitsPerSample > 8)
        TraceError("Unsupported bits per sample %d for photometric palette.\n", format.bitsPerSample);
    if (!source.IsValid()) return {};
    if (format.photometric == Photometric::Mask) return ImportStencil(source);
    // Done before NewImage, so that colours PDF can't express don't leave an unfinished image
    // object behind.
    const CObjectPtr colorSpace = MakeColorSpace(source);
    if (!colorSpace) return {};

    const CIndirectPtr object = NewImage(source);
    object.AddEntry("ColorSpace", colorSpace);
    const std::uint32_t colors = GetColorCount(format);
    // Only the colours go in here. An extra sample is stored by ImportAlpha, in an object of its
    // own.
    if (!Store(object, source, 0, colors)) return {};
    // PDF/A-1 forbids soft masks, so the image is kept without its alpha and a warning is
    // reported. A separate mask isn't used in this case either.
    if (HasAlpha(format) && m_document.GetVersion().GetPart() == 1) {
        BSE::ReportError(object.GetErrorContext(), PDF_I2P_W_SMASK);
    } else if (HasAlpha(format)) {
        const CObjectPtr alpha = ImportAlpha(source);
        if (!alpha) return {};
        object.AddEntry("SMask", alpha);
        // Soft masks came with PDF 1.4.
        m_document.SetMinVersion(1, 4);
    } else if (mask) {
        // Without its mask, an image would cover what it must not.
        const CObjectPtr stencil = ImportStencil(*mask);
        if (!stencil) return {};
        object.AddEntry("Mask", stencil);
    }
    // An image without metadata, or whose metadata can't be stored, is still complete.
    if (const CObjectPtr metadata = ImportMetadata(source)) object.AddEntry("Metadata", metadata);
    // Gray in PDF runs from black at 0 to white. The array turns the range round, so the samples
    // can stay as they are.
    if (format.photometric == Photometric::WhiteIsZero)
        object.AddEntry("Decode", MakeIntegers({1, 0}, colors));
    return object;
}

CObjectPtr CTIFFImporter::ImportStencil(TIFF::CImage& source) {
    // PDF allows image masks just one component of one bit. For ImportImage a refusal here means
    // that the whole image fails.
    if (!source.IsValid() || source.format.bitsPerSample != 1 || source.format.samplesPerPixel != 1)
        return {};
    const CIndirectPtr object = NewImage(source);
    object.AddEntry("ImageMask", Make<CBooleanObject>(true));
    if (!Store(object, source, 0, 1)) return {};
    if (source.format.photometric == Photometric::WhiteIsZero)
        object.AddEntry("Decode", MakeIntegers({1, 0}, 1));
    return object;
}

CObjectPtr CTIFFImporter::ImportAlpha(TIFF::CImage& source) {
    const std::uint32_t colors = GetColorCount(source.format);
    const CIndirectPtr object = NewImage(source);
    object.AddEntry("ColorSpace", Make<CNameObject>("DeviceGray"));
    // The index of the first sample behind the colours equals their number: 3 for RGBA. Callers
    // must have checked HasAlpha, since extraSamples[0] is read below.
    if (!Store(object, source, colors, 1)) return {};
    // Associated alpha means that colours are already multiplied by it. Matte, with one 0 for each
    // colour component, tells the viewer to undo that. It requires a soft mask of the image's own
    // size, which NewImage ensures by taking both from the same source.
    if (source.format.extraSamples[0] == TIFF::kAssociatedAlpha)
        object.AddEntry("Matte", MakeIntegers({0}, colors));
    return object;
}

CObjectPtr CTIFFImporter::ImportMetadata(TIFF::CImage& source) {
    const BSE::CByteStreamPtr xmp = source.GetXMP();
    // No object is created without XMP, so nothing unused gets into the file.
    const CIndirectPtr object = xmp ? m_document.GetFile().NewObject() : CIndirectPtr();
    if (!object || !CopyAll(xmp, object.GetEncodeFilter("FlateDecode", {}))) return {};
    object.AddEntry("Type", Make<CNameObject>("Metadata"));
    object.AddEntry("Subtype", Make<CNameObject>("XML"));
    return object;
}

CIndirectPtr CTIFFImporter::NewImage(TIFF::CImage& source) {
    const CIndirectPtr object = m_document.GetFile().NewObject();
    // The dictionary has to be there before CImage sets entries in it.
    object->SetValueObject(Make<CDictionaryObject>());
    CImage image(object, m_document.GetColorSpaces());
    image.SetImageSubtype();
    image.SetWidth(static_cast<std::int32_t>(source.format.width));
    image.SetHeight(static_cast<std::int32_t>(source.format.height));
    // The depth that CChosenSamples delivers, not that of the TIFF file: 16 for samples of 12
    // bits.
    image.SetBitsPerComponent(static_cast<std::int32_t>(GetBits(source.format)));
    return object;
}

CObjectPtr CTIFFImporter::MakeColorSpace(TIFF::CImage& source) {
    const TIFF::CImageFormat& format = source.format;
    // Also the base of a palette, whose entries are RGB, and the space for YCbCr.
    TColorSpaceFamily device = TColorSpaceFamily::DeviceRGB;
    switch (format.photometric) {
    case Photometric::WhiteIsZero:
    case Photometric::BlackIsZero:
        device = TColorSpaceFamily::DeviceGray;
        break;
    case Photometric::RGB:
    case Photometric::YCbCr:
    case Photometric::Palette:
        break;
    case Photometric::Separated:
        if (GetColorCount(format) != 4) return {}; // other inks
        device = TColorSpaceFamily::DeviceCMYK;
        break;
    default:
        return {};
    }
    // A profile in the TIFF file takes precedence; the default steps in when there is none or it
    // doesn't fit.
    CObjectPtr space = GetICCColorSpace(source, device);
    if (!space) space = GetDefaultColorSpace(device);
    if (format.photometric != Photometric::Palette) return space;

    // Counted by the depth in the TIFF file: 4 bits give 16 colours.
    const std::uint32_t count = 1u << format.bitsPerSample;
    std::vector<unsigned char> palette;
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto color = format.GetPaletteColor(i);
        palette.insert(palette.end(), color.begin(), color.end());
    }
    const CIndirectPtr lookup = m_document.GetFile().NewStream(palette);
    if (!lookup) return {};
    const CObjectPtr indexed = Make<CArrayObject>();
    indexed.Add(Make<CNameObject>("Indexed"));
    indexed.Add(space);
    // Indexed takes the highest index, not the count: 15 for 16 colours.
    indexed.Add(Make<CIntegerObject>(count - 1));
    indexed.Add(lookup);
    return indexed;
}

// Empty without a profile, and for one of other colours than the samples: the image then has those of the
// device.
CObjectPtr CTIFFImporter::GetICCColorSpace(TIFF::CImage& source, TColorSpaceFamily device) {
    const BSE::CByteStreamPtr stream = source.GetICCProfile();
    std::vector<unsigned char> profile;
    if (!stream || !stream->ReadToEnd(profile) || profile.empty()) return {};
    const CColorProfilePtr opened = m_document.GetColorSpaces().GetCMS().CreateProfile(profile);
    const int components = GetComponentCount(device);
    // An RGB image with a CMYK profile, for instance, ignores the profile.
    if (!opened || opened->GetNChannels() != components) return {};

    std::string digest(BSE::CHashSHA1::kLength, '\0');
    BSE::CHashSHA1().Digest(profile.data(), profile.size(), reinterpret_cast<unsigned char*>(digest.data()));
    // The key is made from the content, so equal profiles in many images lead to one object. This
    // is a reference to the shared entry: it is empty at first use, and the assignment at the end
    // fills it.
    CObjectPtr& space = m_document.GetSharedObjects()["ICC profile " + digest];
    if (space) return space;
    const CIndirectPtr data = m_document.GetFile().NewStream(profile);
    // The shared entry stays empty, so the next image with this profile tries again.
    if (!data) return {};
    data.AddEntry("N", Make<CIntegerObject>(components));
    // For readers that can't use the profile.
    data.AddEntry("Alternate", Make<CNameObject>(GetName(device)));
    const CIndirectPtr array = m_document.GetFile().NewObject();
    array->SetValueObject(Make<CArrayObject>());
    array.Add(Make<CNameObject>("ICCBased"));
    array.Add(data);
    return space = array;
}

// In PDF/A, device colours are those that the output intent describes (ISO 19005-1, 6.2.3).
CObjectPtr CTIFFImporter::GetDefaultColorSpace(TColorSpaceFamily device) {
    if (!m_document.GetVersion().IsPDFA() || m_outputIntent == device)
        return Make<CNameObject>(GetName(device));
    // PDF has calibrated spaces for gray and RGB, but none for CMYK.
    if (device == TColorSpaceFamily::DeviceCMYK) {
        TraceError("CMYK image has no suitable colorspace in order to satisfy PDF/A compliance. \n");
        return {};
    }
    // The device is part of the key because gray and RGB need different spaces.
    CObjectPtr& space = m_document.GetSharedObjects()["sRGB as " + std::string(GetName(device))];
    if (!space) space = CreateCalColorSpace(device);
    return space;
}

CObjectPtr CTIFFImporter::CreateCalColorSpace(TColorSpaceFamily device) {
    const bool isGray = device == TColorSpaceFamily::DeviceGray;
    const CObjectPtr parameters = Make<CDictionaryObject>();
    parameters.AddEntry("WhitePoint", MakeReals({0.95, 1, 1.089}));
    if (isGray) {
        // CalGray takes a single number, CalRGB one for each component. 2.2 comes close to the
        // curve of sRGB.
        parameters.AddEntry("Gamma", Make<CRealObject>(2.2));
    } else {
        // X, Y and Z of red, then of green, then of blue. Together they make the white point: for
        // Y, 0.2126 + 0.7152 + 0.0722 = 1. Whoever changes one has to keep the other in step.
        parameters.AddEntry(
            "Matrix", MakeReals({0.4124, 0.2126, 0.0193, 0.3576, 0.7152, 0.1192, 0.1805, 0.0722, 0.9505}));
        parameters.AddEntry("Gamma", MakeReals({2.2, 2.2, 2.2}));
    }
    const CIndirectPtr array = m_document.GetFile().NewObject();
    array->SetValueObject(Make<CArrayObject>());
    array.Add(Make<CNameObject>(isGray ? "CalGray" : "CalRGB"));
    array.Add(parameters);
    return array;
}

bool CTIFFImporter::Store(const CIndirectPtr& object, TIFF::CImage& source, std::uint32_t first,
                          std::uint32_t count) {
    const std::string_view filter = ChooseFilter(source.format);
    // The version must allow the filter: JBIG2 needs 1.4, JPEG 2000 needs 1.5.
    if (filter == "JBIG2Decode") m_document.SetMinVersion(1, 4);
    if (filter == "JPXDecode") m_document.SetMinVersion(1, 5);
    // Encoded data hold all samples of a pixel, so they can be copied only if all are wanted. If
    // copying fails, or the result can't be read back, the samples are encoded anew below.
    if (count == source.format.samplesPerPixel && StoreAsTheyAre(object, source, filter)) return true;
    const auto samples = BSE::MakeObject<CChosenSamples>(source, first, count);
    // The encoder makes YCbCr of three colours.
    const CObjectPtr parameters = MakeParameters(filter, source.format, count == 3);
    return CopyAll(samples, object.GetEncodeFilter(filter, parameters));
}

bool CTIFFImporter::StoreAsTheyAre(const CIndirectPtr& object, TIFF::CImage& source,
                                   std::string_view filter) {
    const bool isJPEG = filter == "DCTDecode";
    // Fax, LZW and Flate data are decoded and encoded again.
    if (!isJPEG && filter != "JPXDecode" && filter != "JBIG2Decode") return false;
    const BSE::CByteStreamPtr stored = source.GetEncodedStream();
    if (!stored) return false;
    // JPEG data repeat themselves where the image is plain, and in their tables.
    const BSE::CByteStreamPtr target = object.GetEncodeFilter(isJPEG ? "FlateDecode" : "", {});
    if (!CopyAll(stored, target)) return false;
    if (isJPEG) {
        const CObjectPtr filters = Make<CArrayObject>();
        // Filters stand in the order of decoding: Flate is undone first, then JPEG. The parameters
        // need an entry at each position, hence the empty one for Flate.
        filters.Add(Make<CNameObject>("FlateDecode"));
        filters.Add(Make<CNameObject>(filter));
        const CObjectPtr parameters = Make<CArrayObject>();
        parameters.Add({});
        // Copied data keep their own coding, so the TIFF file's photometric decides here and not
        // the number of colours as in Store.
        parameters.Add(
            MakeParameters(filter, source.format, source.format.photometric == Photometric::YCbCr));
        object.AddEntry("Filter", filters);
        object.AddEntry("DecodeParms", parameters);
    } else {
        object.AddEntry("Filter", Make<CNameObject>(filter));
    }
    // Tags and data don't always agree about the size.
    return CImage(object, m_document.GetColorSpaces()).GetSampleStream() != nullptr;
}

// That of the TIFF file, where it does for the samples in PDF.
std::string_view CTIFFImporter::ChooseFilter(const TIFF::CImageFormat& format) {
    // JPEG is lossy and takes shades of 8 bits. Palette indexes must not change at all: a
    // neighbouring index may be quite another colour.
    const bool hasShades = format.bitsPerSample == 8 && format.photometric != Photometric::Palette;
    using enum TIFF::Compression;
    switch (format.compression) {
    case None:
        // An empty name stores the samples without compression.
        return {};
    case Huffman:
    case Group3:
    case Group4:
        return "CCITTFaxDecode";
    case LZW:
        // PDF/A forbids LZW.
        return m_document.GetVersion().IsPDFA() ? "FlateDecode" : "LZWDecode";
    case JPEG2000: {
        // Decode arrays mean nothing to JPEG 2000 data, and neither does TIFF's YCbCr.
        const bool isPlain = format.photometric == Photometric::BlackIsZero ||
                             format.photometric == Photometric::RGB ||
                             format.photometric == Photometric::Separated;
        // PDF/A-1 rests on PDF 1.4, which has no JPEG 2000 yet.
        if (isPlain && m_document.GetVersion().GetPart() != 1) return "JPXDecode";
        // Other JPEG 2000 images are treated like JPEG ones: 8 bit shades get DCTDecode, the rest
        // FlateDecode.
        [[fallthrough]];
    }
    case OldJPEG:
    case JPEG:
        return hasShades ? "DCTDecode" : "FlateDecode";
    case JBIG2:
        return "JBIG2Decode";
    case Deflate:
    case OldDeflate:
    case PackBits:
        break;
    default:
        // Only a message: the image is still imported with Flate if its samples can be decoded.
        TraceError(" * Unsupported compression type %d\n", static_cast<int>(format.compression));
    }
    return "FlateDecode";
}

} // namespace PDF
