/*
 * Writes a PDF image to a file, either by copying its JPEG data or by passing decoded rows to a
 * codec. SaveImage makes that choice, opens the codec and closes it. WriteWithCodec offers the
 * codec one form of the image after another until StartImage accepts one, and CopyRows then pulls
 * the rows through the filters that CreateRows has stacked on the sample stream. The codec's
 * `image` carries the caller's settings in and the layout of the rows afterwards.
 */
#include "imaging/pdf/imageexport.h"

#include "pdf/core/filterfactory.h"
#include "pdf/core/indirect.h"
#include "pdf/images/samplefilters.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

namespace PDF {
namespace {

constexpr double kNoResolution = 72; // what nobody has set

// From what is stored to what nearly every format takes.
enum class Colors { Stored, Bytes, RGB };

// None for colours that only the document can tell.
std::optional<TCodecColorModel> FindModel(const CColorSpace& space) {
    using enum TColorSpaceFamily;
    switch (space.GetFamily()) {
    case DeviceGray:
    case DeviceRGB:
    case DeviceCMYK:
    case CalGray:
    case CalRGB:
    case ICCBased:
        // The number of components decides, not the family: an ICC based space with one component
        // is gray.
        return space.GetNComponents() == 1   ? eCodecGray
               : space.GetNComponents() == 3 ? eCodecRGB
                                             : eCodecCMYK;
    case Indexed:
        return eCodecPalette;
    default:
        // CreateRows then has no rows to give, except when it converts to RGB.
        return {};
    }
}

std::vector<unsigned char> MakePalette(const CColorSpace& space, int bits) {
    const std::size_t count = std::size_t{1} << bits;
    const auto highest = static_cast<std::size_t>(space.GetHival());
    std::vector<unsigned char> indexes(count), palette(count * 3);
    // With 4 bits and a highest index of 9 there are 16 entries, and 10 to 15 repeat the colour of
    // 9. So each value a sample can have finds an entry.
    for (std::size_t i = 0; i < count; ++i) indexes[i] = static_cast<unsigned char>(std::min(i, highest));
    if (!space.ConvertRow(indexes.data(), palette.data(), count, TPixelFormat::RGB)) palette.clear();
    return palette;
}

// Rows as a codec takes them.
struct CRows {
    CCodecImage image;
    BSE::CByteStreamPtr samples; // null when there are none of this kind
};

CRows CreateRows(CImage& source, Colors colors) {
    // A copy that describes what the last filter puts out. It has to be updated with each filter
    // added, since the next one reads its input by it.
    CImageFormat format = source.GetFormat();
    BSE::CByteStreamPtr samples = source.GetSampleStream();
    // The stream may have been read before, so each attempt starts from the first row.
    if (!samples || !samples->Rewind()) return {};
    if (source.HasDecode()) {
        samples = BSE::MakeObject<CDecodeArrayFilter>(samples, format, source.GetDecode());
        // The decode array filter yields bytes, so the conversion to 8 bits below isn't added a
        // second time.
        format.bitsPerComponent = 8;
    }
    if (colors != Colors::Stored && format.bitsPerComponent != 8) {
        samples = BSE::MakeObject<CConvertTo8BPCFilter>(samples, format);
        format.bitsPerComponent = 8;
    }
    std::optional<TCodecColorModel> model = FindModel(*format.colorSpace);
    if (colors == Colors::RGB && model != eCodecRGB) {
        samples = BSE::MakeObject<CConvertColorFilter>(samples, format, TPixelFormat::RGB);
        model = eCodecRGB;
    }
    // Spaces without a model fail here for Stored and Bytes, and the caller goes on to RGB.
    if (!model || !samples.IsValid()) return {};

    CRows rows{{}, std::move(samples)};
    rows.image.width = static_cast<std::uint32_t>(format.width);
    rows.image.height = static_cast<std::uint32_t>(format.height);
    rows.image.bitsPerComponent = static_cast<std::uint32_t>(format.bitsPerComponent);
    rows.image.components = GetComponentCount(*model);
    rows.image.colorModel = *model;
    // The depth is that after the filters: samples widened to 8 bits need 256 entries.
    if (model == eCodecPalette) rows.image.palette = MakePalette(*format.colorSpace, format.bitsPerComponent);
    return rows;
}

// Puts opacity behind the colours of each pixel; all samples are bytes.
class CAlphaRows final : public BSE::CSampleStream {
public:
    // The row grows by one component: 100 RGB pixels make 400 bytes, out of 300 of colour and 100
    // of opacity. `colors` must still have its count without alpha.
    CAlphaRows(const CRows& colors, BSE::CByteStreamPtr alpha)
        : CSampleStream(colors.samples,
                        BSE::ComputeRowSize(colors.image.width, colors.image.components + 1, 8),
                        colors.image.height),
          m_alpha(std::move(alpha)), m_components(colors.image.components),
          m_colors(std::size_t{colors.image.width} * m_components), m_opacity(colors.image.width) {}

private:
    bool ReadRow(unsigned char* to) override {
        // Both streams advance by one row together. If either ends early there is no row at all,
        // even if the other one had its part.
        if (m_input->ReadAll(m_colors.data(), m_colors.size()) != m_colors.size() ||
            m_alpha->ReadAll(m_opacity.data(), m_opacity.size()) != m_opacity.size())
            return false;
        const unsigned char* from = m_colors.data();
        for (const unsigned char opacity : m_opacity) {
            to = std::copy_n(from, m_components, to);
            from += m_components;
            *to++ = opacity;
        }
        return true;
    }

    BSE::CByteStreamPtr m_alpha;
    // Must stay before m_colors, whose size is computed from it: members are initialised in the
    // order of their declaration.
    std::size_t m_components;
    std::vector<unsigned char> m_colors, m_opacity;
};

// Gray or RGB with alpha.
CRows CreateAlphaRows(CImage& source, CImage& mask) {
    const CColorSpace* const space = source.GetColorSpace();
    const bool isGray = space && FindModel(*space) == eCodecGray;
    // Gray stays gray, everything else becomes RGB, CMYK and palettes included.
    CRows rows = CreateRows(source, isGray ? Colors::Bytes : Colors::RGB);
    const CRows opacity = CreateRows(mask, Colors::Bytes);
    if (!rows.samples || !opacity.samples || opacity.image.colorModel != eCodecGray) return {};
    // The constructor reads the layout from `rows`, so the model and the count change only after
    // it.
    rows.samples = BSE::MakeObject<CAlphaRows>(rows, opacity.samples);
    rows.image.colorModel = isGray ? eCodecGrayAlpha : eCodecRGBAlpha;
    ++rows.image.components;
    return rows;
}

bool Start(CCodec& codec, const CCodecImage& settings, const CRows& rows) {
    if (!rows.samples) return false;
    // This overwrites all of codec.image, so the caller's settings have to be put back before
    // StartImage sees them.
    codec.image = rows.image;
    codec.image.resolutionX = settings.resolutionX;
    codec.image.resolutionY = settings.resolutionY;
    codec.image.quality = settings.quality;
    codec.image.compression = settings.compression;
    return codec.StartImage();
}

// Viewers show what there is of an image, too. But a few bytes may claim any number of rows.
bool CopyRows(CCodec& codec, const BSE::CByteStreamPtr& samples, std::uint64_t storedSize) {
    std::vector<unsigned char> row(codec.GetRowSize());
    const std::uint32_t height = codec.image.height;
    const std::uint64_t limit = BSE::ComputeMemoryLimit(static_cast<std::int64_t>(storedSize));
    for (std::uint32_t y = 0; y < height; ++y) {
        const std::uint64_t count = samples->ReadAll(row.data(), row.size());
        // Without a complete first row there is no image. Later, the rows still to come must fit
        // the limit: if 10 rows of 300 bytes are missing, it must allow 3000. The remainder
        // shrinks with each row, so a check once passed stays passed.
        if (count < row.size() && (y == 0 || (height - y) * row.size() > limit)) return false;
        // The buffer still holds the row before. Without this, its end would be repeated in a row
        // that breaks off.
        std::fill(row.begin() + static_cast<std::ptrdiff_t>(count), row.end(), 0);
        if (!codec.WriteRow(row.data())) return false;
    }
    return codec.EndImage();
}

// Whether a JPEG decoder alone shows the picture that the document shows.
bool IsPlainJPEG(CImage& image) {
    const CObjectPtr& object = image.GetObject();
    const CObjectPtr filter = object["Filter"];
    // The last filter is the one that yields samples; those before it merely wrap the JPEG data.
    const CObjectPtr last = filter.IsArray() ? filter[filter.GetSize() - 1] : filter;
    const CColorSpace* space = image.GetColorSpace();
    // A profile is judged by its alternate space: one with DeviceRGB passes, one with DeviceCMYK
    // doesn't.
    if (space && space->GetFamily() == TColorSpaceFamily::ICCBased) space = space->GetAlternateColorSpace();
    // The data are copied unchanged, so whatever only the document knows rules a copy out: masks,
    // a decode array, a resolution.
    return last.IsName("DCTDecode") && space &&
           (space->GetFamily() == TColorSpaceFamily::DeviceRGB ||
            space->GetFamily() == TColorSpaceFamily::DeviceGray) &&
           !image.IsImageMask() && !object["Mask"] && !object["SMask"] && !image.GetDecode() &&
           image.GetResolutionX() == kNoResolution && image.GetResolutionY() == kNoResolution;
}

// Undoes all filters but the last one.
bool CopyJPEG(const CObjectPtr& object, const BSE::CByteStreamPtr& file) {
    BSE::CByteStreamPtr data = object.GetStream();
    if (!data.IsValid() || !data->Rewind()) return false;
    const CObjectPtr filters = object["Filter"];
    const CObjectPtr parameters = object["DecodeParms"];
    // For [FlateDecode DCTDecode] only FlateDecode is undone. A filter given as a plain name is
    // the last one already, and the loop doesn't run.
    for (int i = 0; filters.IsArray() && i < filters.GetSize() - 1; ++i)
        data = CreateDecodeFilter(data, filters[i].GetName(), object, parameters[i]);
    return data.IsValid() && file->CopyFrom(data.Get(), BSE::kToEnd) && file->Finish();
}

Compression FindCompression(std::u16string_view name) {
    // Without a dot, rfind gives npos, for which substr would throw; the minimum makes the ending
    // empty instead.
    const std::u16string_view ending = name.substr(std::min(name.rfind(u'.'), name.size()));
    if (ending == u".jpg" || ending == u".jpeg") return eComprJPEG;
    return ending == u".tif" || ending == u".tiff" ? eComprLZW : eComprDefault;
}

} // namespace

bool SaveImage(CImage image, const BSE::CByteStreamPtr& file, std::u16string_view name,
               Compression compression) {
    if (!image || !file.IsValid()) return false;
    // Must come before the JPEG test, so that a name in .jpg alone can lead to a plain copy.
    if (compression == eComprDefault) compression = FindCompression(name);
    if (compression == eComprJPEG && IsPlainJPEG(image)) return CopyJPEG(image.GetObject(), file);
    const auto codec = CCodec::Create(image.GetObject().GetErrorContext(), name);
    if (!codec || !codec->OpenWrite(file)) return false;
    codec->image.compression = compression;
    codec->image.resolutionX = image.GetResolutionX();
    codec->image.resolutionY = image.GetResolutionY();
    const bool isWritten = WriteWithCodec(image, *codec);
    // Close comes first in the condition, so the codec is closed even when writing has failed.
    return codec->Close() && isWritten;
}

bool WriteWithCodec(CImage& image, CCodec& codec) {
    // A copy, because Start replaces codec.image and may be called several times.
    const CCodecImage settings = codec.image;
    const BSE::CByteStreamPtr stored = image.GetObject().GetStream();
    // The size as stored, still encoded, is the measure for how many missing rows CopyRows fills
    // in.
    const std::uint64_t size =
        stored ? static_cast<std::uint64_t>(std::max<std::int64_t>(stored->GetLength(), 0)) : 0;
    CImage mask = image.GetSMask();
    // Opacity is interleaved pixel by pixel, which a mask of another size doesn't allow. Such a
    // mask is left out.
    if (mask && mask.GetWidth() == image.GetWidth() && mask.GetHeight() == image.GetHeight()) {
        const CRows rows = CreateAlphaRows(image, mask);
        if (Start(codec, settings, rows)) return CopyRows(codec, rows.samples, size);
    }
    for (const Colors colors : {Colors::Stored, Colors::Bytes, Colors::RGB}) {
        const CRows rows = CreateRows(image, colors);
        // Once the codec has accepted a layout, the result is final. Another attempt would begin a
        // second image.
        if (Start(codec, settings, rows)) return CopyRows(codec, rows.samples, size);
    }
    return false;
}

} // namespace PDF
