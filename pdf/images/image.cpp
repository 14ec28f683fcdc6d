/*
 * Answers questions about an image from its dictionary and replaces its samples by converted ones.
 * A conversion takes the format and the stream from GetFormat and GetSampleStream, applies a
 * Decode array where it has to, stacks a filter on top and passes the result to SetConverted,
 * which rewrites the entries before SetData replaces the data. The colour space and the opened
 * samples are kept between calls, so whatever changes the entries behind them has to drop them.
 */
#include "pdf/images/image.h"

#include "base/streams/memory.h"
#include "pdf/core/indirect.h"
#include "pdf/images/palette.h"
#include "pdf/images/samplefilters.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace PDF {
namespace {

// In bytes. Nobody has scanned more into one image, while a few bytes of fax data can claim terabytes.
constexpr std::uint64_t kMostSamples = std::uint64_t{1} << 31;

// The filter's name alone can't tell the fax codings apart, so K refines it: 0 gives eComprGroup3,
// 2 gives eComprGroup3_2D and -1 stays eComprGroup4.
Compression FindCompression(const CObjectPtr& filter, const CObjectPtr& parameters) {
    const Compression compression = BSE::FindFilter(filter.GetName()).compression;
    if (compression != eComprGroup4 || !parameters["K"].IsInteger()) return compression;
    // Of the numbers above 0, which all mean mixed rows, only 2 is what the optimizer writes for them.
    const std::int32_t k = parameters["K"].GetInteger();
    return k == 0 ? eComprGroup3 : k == 2 ? eComprGroup3_2D : eComprGroup4;
}

TPixelFormat GetPixelFormat(TColorSpaceFamily device) {
    return device == TColorSpaceFamily::DeviceGray  ? TPixelFormat::Gray
           : device == TColorSpaceFamily::DeviceRGB ? TPixelFormat::RGB
                                                    : TPixelFormat::CMYK;
}

// Calibrated RGB passes for DeviceRGB, and a profile counts by its number of components: one with
// 4 is like DeviceCMYK, one with 3 like DeviceRGB.
bool IsLikeDevice(const CColorSpace& space, TColorSpaceFamily device) {
    using enum TColorSpaceFamily;
    const TColorSpaceFamily family = space.GetFamily();
    const auto components = static_cast<int>(GetPixelSize(GetPixelFormat(device)));
    return family == device || (family == CalRGB && device == DeviceRGB) ||
           (family == ICCBased && space.GetNComponents() == components);
}

// Equal amounts of other inks or of other axes are no gray.
bool HasGrayPalette(const CColorSpace& indexed) {
    // Expects an Indexed space, since the base is used without asking whether there is one. The
    // highest index is included: a Hival of 1 means that entries 0 and 1 are compared.
    if (indexed.GetBaseColorSpace()->GetPixelFormat() != TPixelFormat::RGB) return false;
    for (int i = 0; i <= indexed.GetHival(); ++i) {
        const unsigned char* entry = GetPaletteEntry(indexed, i);
        if (entry[0] != entry[1] || entry[0] != entry[2]) return false;
    }
    return true;
}

} // namespace

std::int32_t CImage::GetBitsPerComponent() {
    if (IsImageMask()) return 1;
    // Has to come before the entry is read, because opening JPEG 2000 data may be what puts it
    // there.
    CompleteFromData();
    // JPEG data have one depth, and some writers don't state it.
    return CImageInfo(m_object)
        .Get("BitsPerComponent", "BPC")
        .GetInteger(BSE::FindFilter(GetLastFilter()).kind == BSE::FilterKind::Dct ? 8 : 1);
}

const CColorSpace* CImage::GetColorSpace() {
    if (m_colorSpace || !m_colorSpaces) return m_colorSpace;
    if (!IsImageMask()) {
        CompleteFromData();
        if (const CObjectPtr entry = CImageInfo(m_object).Get("ColorSpace", "CS"))
            return m_colorSpace = m_colorSpaces->Get(entry);
        // Without an entry even after the data were opened, the colours are unknown, and gray
        // would be a guess. Other images without one fall through to DeviceGray.
        if (GetLastFilter() == "JPXDecode") return nullptr;
    }
    return m_colorSpaces->GetDevice(TColorSpaceFamily::DeviceGray);
}

CImageFormat CImage::GetFormat() {
    return {GetColorSpace(), GetBitsPerComponent(), GetWidth(), GetHeight()};
}

CImage CImage::GetSMask() const {
    return m_colorSpaces ? CImage(m_object["SMask"], *m_colorSpaces) : CImage();
}

CImage CImage::GetMaskImage() const {
    // A soft mask that is itself a stencil yields no mask at all, even if there is a Mask entry to
    // fall back on.
    if (const CImage softMask = GetSMask()) return softMask.IsImageMask() ? CImage() : softMask;
    return m_colorSpaces && CImageInfo(GetMask()).IsMask() ? CImage(GetMask(), *m_colorSpaces) : CImage();
}

Compression CImage::GetCompression() const {
    const CImageInfo image(m_object);
    const CObjectPtr filter = image.Get("Filter", "F");
    const CObjectPtr parameters = image.Get("DecodeParms", "DP");
    if (!filter) return eComprRaw;
    if (!filter.IsArray()) return FindCompression(filter, parameters.IsArray() ? parameters[0] : parameters);
    const int last = filter.GetSize() - 1;
    if (last < 0) return eComprRaw;
    // Parameters belong to the filter at the same position. A single dictionary beside several
    // filters can't be assigned to the last one, so it is ignored; with an array of one filter it
    // fits.
    return FindCompression(filter[last], parameters.IsArray() ? parameters[last]
                                         : last == 0          ? parameters
                                                              : CObjectPtr());
}

std::string_view CImage::GetLastFilter() const {
    const CObjectPtr filter = CImageInfo(m_object).Get("Filter", "F");
    return (filter.IsArray() ? filter[filter.GetSize() - 1] : filter).GetName();
}

// JPEG 2000 images may leave their depth and colour space to the data, and opening these enters both.
void CImage::CompleteFromData() {
    const CImageInfo image(m_object);
    if (m_isComplete || GetLastFilter() != "JPXDecode") return;
    // Set before the data are opened, so that they are opened for this at most once, even if they
    // add nothing to the dictionary.
    m_isComplete = true;
    if (!image.Get("BitsPerComponent", "BPC") || !image.Get("ColorSpace", "CS"))
        static_cast<void>(m_object.GetDecodedStream());
}

bool CImage::IsBitonal() {
    const CColorSpace* space = GetColorSpace();
    return GetBitsPerComponent() == 1 && space && space->GetNComponents() == 1;
}

// One bit a pixel is left to IsBitonal: such an image is neither gray nor coloured here, even if
// its palette has red in it.
bool CImage::IsGray() {
    const CColorSpace* space = GetColorSpace();
    return GetBitsPerComponent() > 1 && space && space->IsGray();
}

bool CImage::HasColor() {
    const CColorSpace* space = GetColorSpace();
    return GetBitsPerComponent() > 1 && space && space->HasColor();
}

bool CImage::HasColorsOf(TColorSpaceFamily device) {
    const CColorSpace* space = GetColorSpace();
    // Without a space that can be understood there is nothing to object to, so callers that need
    // one must ask GetColorSpace themselves.
    if (!space) return true;
    const CColorSpace* base = space->GetBaseColorSpace();
    const CColorSpace& colors = base ? *base : *space;
    // Printers mix the grays of RGB of all inks.
    const bool areGrays = base && device != TColorSpaceFamily::DeviceCMYK && HasGrayPalette(*space);
    return !colors.HasColor() || IsLikeDevice(colors, device) || areGrays;
}

bool CImage::HasInkProfile() {
    const CColorSpace* space = GetColorSpace();
    const CColorSpace* base = space ? space->GetBaseColorSpace() : nullptr;
    const CColorSpace* colors = base ? base : space;
    return colors && colors->GetFamily() == TColorSpaceFamily::ICCBased &&
           colors->GetPixelFormat() == TPixelFormat::CMYK;
}

// Compares the array with the default one of the colour space. For DeviceGray, [0 1] is None, [1
// 0] is Inverts and [0 0.5] is Other. Inverts is the case that GetSampleStream settles by itself;
// Other is left to the conversions.
CImage::DecodeEffect CImage::GetDecodeEffect() {
    const CObjectPtr decode = GetDecode();
    const CColorSpace* space = GetColorSpace();
    if (!decode || !space) return DecodeEffect::None;
    // Each reader has its own way with those that are too short.
    if (decode.GetSize() < 2 * space->GetNComponents()) return DecodeEffect::Other;
    const bool isIndexed = space->GetFamily() == TColorSpaceFamily::Indexed;
    bool isDefault = true;
    bool isInverse = !isIndexed && !GetMask().IsArray(); // a colour key counts in the samples as they are
    for (int i = 0; i < space->GetNComponents(); ++i) {
        CInterval usual = space->GetDefaultDecode()[static_cast<std::size_t>(i)];
        // Indexes decode to themselves, so the usual end depends on the depth: 15 for 4 bits, 255
        // for 8.
        if (isIndexed) usual.highest = std::ldexp(1, GetBitsPerComponent()) - 1;
        const double first = decode[2 * i].GetReal(usual.lowest);
        const double last = decode[2 * i + 1].GetReal(usual.highest);
        isDefault = isDefault && first == usual.lowest && last == usual.highest;
        // All components have to be swapped. For RGB, [1 0 1 0 0 1] is neither the default nor an
        // inversion, and ends as Other.
        isInverse = isInverse && first == usual.highest && last == usual.lowest;
    }
    return isDefault ? DecodeEffect::None : isInverse ? DecodeEffect::Inverts : DecodeEffect::Other;
}

bool CImage::HasDecode() {
    return GetDecodeEffect() == DecodeEffect::Other;
}

bool CImage::IsTiedToSamples() const {
    return GetMask().IsArray() || m_object["SMask"]["Matte"] || m_object["Matte"] ||
           m_object["SMaskInData"].GetInteger() != 0;
}

// Readers disagree about some dictionaries, so that such images can only stay as they are: a missing depth is
// 1, 8 or an error, unless the data have one; Decode arrays of JPEG 2000 images should be ignored (ISO
// 32000-1, 7.4.9), but most apply them.
bool CImage::IsAmbiguous(bool isCoded) {
    if (IsImageMask()) return false;
    if (GetLastFilter() == "JPXDecode") return GetDecodeEffect() != DecodeEffect::None;
    return !isCoded && !CImageInfo(m_object).Get("BitsPerComponent", "BPC");
}

BSE::CByteStreamPtr CImage::GetSampleStream() {
    if (m_samples) return m_samples;
    const CImageFormat format = GetFormat();
    // Asked before the data are opened, from the dictionary alone, so that a huge claimed size
    // costs nothing.
    if (format.GetRowSize() * static_cast<std::uint64_t>(std::max(format.height, 0)) > kMostSamples)
        return {};
    const BSE::CByteStreamPtr data = m_object.GetDecodedStream();
    // Null for data whose decoder has no rows of its own; their size can't be compared here. Where
    // there are rows, a height of 0 isn't compared either.
    const auto* rows = dynamic_cast<const BSE::CRowDecodeFilter*>(data.Get());
    // Coded images have a size of their own.
    if (rows && (rows->GetRowSize() != format.GetRowSize() ||
                 (rows->GetHeight() > 0 && rows->GetHeight() != format.height)))
        return {};
    if (IsAmbiguous(rows != nullptr)) return {};
    const auto samples =
        BSE::MakeObject<CStoredRowsFilter>(data, format, GetDecodeEffect() == DecodeEffect::Inverts);
    // Only a valid stream is kept. After a failure the next call tries again, for instance once
    // the entries have changed.
    if (samples->IsValid()) m_samples = samples;
    return m_samples;
}

void CImage::SetData(const BSE::CByteStreamPtr& samples, std::string_view filter,
                     const CObjectPtr& parameters) {
    const CIndirectPtr object = m_object.GetIndirect();
    if (!object) return;
    // GetSampleStream has already applied an inverting array, so keeping it would invert the new
    // samples a second time. One of the kind Other hasn't been applied and stays. The answer
    // depends on the depth and colour space, which is why these are set first.
    if (!HasDecode()) DeleteEntry("Decode", "D");
    SetBitsPerComponent(GetBitsPerComponent()); // which only the old data may have told
    object->Encode(samples, filter, parameters);
    // The next GetSampleStream has to open the new data instead of handing out the old rows.
    m_samples.Reset();
}

void CImage::SetEntry(std::string_view key, std::string_view shortKey, const CObjectPtr& value) {
    if (!m_object) return;
    m_object.AddEntry(key, value);
    // Otherwise an inline image would hold two entries for the same thing, the old one under its
    // short key.
    if (!shortKey.empty()) m_object.DeleteEntry(shortKey);
}

void CImage::DeleteEntry(std::string_view key, std::string_view shortKey) {
    m_object.DeleteEntry(key);
    m_object.DeleteEntry(shortKey);
}

void CImage::SetColorSpace(const CObjectPtr& colorSpace) {
    SetEntry("ColorSpace", "CS", colorSpace);
    m_colorSpace = nullptr;
}

void CImage::SetColorSpace(TColorSpaceFamily device) {
    SetColorSpace(Make<CNameObject>(GetName(device)));
}

void CImage::SetImageSubtype() {
    SetEntry("Type", {}, Make<CNameObject>("XObject"));
    SetEntry("Subtype", {}, Make<CNameObject>("Image"));
}

// The samples with whatever a Decode array does to them.
BSE::CByteStreamPtr CImage::GetColorSamples(CImageFormat& format) {
    format = GetFormat();
    const BSE::CByteStreamPtr samples = GetSampleStream();
    if (!samples || !HasDecode()) return samples;
    const auto decoded = BSE::MakeObject<CDecodeArrayFilter>(samples, format, GetDecode());
    // The filter delivers bytes whatever depth it reads, so the format has to follow, or the next
    // filter would misread the rows.
    format.bitsPerComponent = 8;
    return decoded;
}

bool CImage::ConvertTo(TColorSpaceFamily device) {
    const CColorSpace* space = GetColorSpace();
    if (!m_object || !space) return false;
    const bool isSameSpace = space->GetFamily() == device;
    // Comes before the refusals: an image that already fits succeeds even when its samples are
    // tied to something.
    if (isSameSpace && GetBitsPerComponent() == 8 && !HasDecode()) return true;
    if (IsTiedToSamples()) return false;
    // Only gray images may lose what 16 bits say beyond 8.
    if (GetBitsPerComponent() > 8 && (!isSameSpace || device != TColorSpaceFamily::DeviceGray)) return false;

    CImageFormat format;
    const BSE::CByteStreamPtr samples = GetColorSamples(format);
    BSE::CByteStreamPtr converted;
    if (isSameSpace)
        converted = BSE::MakeObject<CConvertTo8BPCFilter>(samples, format);
    else
        converted = BSE::MakeObject<CConvertColorFilter>(samples, format, GetPixelFormat(device));
    // Up to here the image is untouched, so all refusals leave it as it was.
    if (!converted.IsValid()) return false;
    SetConverted(converted, Make<CNameObject>(GetName(device)), 8);
    return true;
}

bool CImage::ConvertPalette(TColorSpaceFamily device) {
    const CColorSpace* space = GetColorSpace();
    const bool isIndexed = space && space->GetBaseColorSpace();
    if ((!isIndexed && !IsBitonal()) || IsImageMask() || IsTiedToSamples() || HasDecode()) return false;
    // Without a palette, the two values of a bit are converted as 8-bit grays: 0 becomes the
    // colour of index 0, and 255 that of index 1.
    std::vector<unsigned char> samples{0, 255};
    if (isIndexed) {
        // One sample for each index, so that converting this row converts the palette: a Hival of
        // 3 gives 0, 1, 2, 3 and, for DeviceRGB, 12 bytes of colours.
        samples.resize(static_cast<std::size_t>(space->GetHival()) + 1);
        std::iota(samples.begin(), samples.end(), static_cast<unsigned char>(0));
        // Black ink alone prints them.
        if (device == TColorSpaceFamily::DeviceCMYK && HasGrayPalette(*space))
            device = TColorSpaceFamily::DeviceGray;
    }
    const TPixelFormat format = GetPixelFormat(device);
    std::vector<unsigned char> colors(samples.size() * GetPixelSize(format));
    if (!space->ConvertRow(samples.data(), colors.data(), samples.size(), format)) return false;
    SetColorSpace(MakePalette(Make<CNameObject>(GetName(device)), static_cast<int>(samples.size()) - 1,
                              std::string(colors.begin(), colors.end())));
    m_samples.Reset(); // an inverting Decode array is now left to whoever reads the indexes
    return true;
}

void CImage::SetConverted(const BSE::CByteStreamPtr& samples, const CObjectPtr& colorSpace,
                          std::int32_t bits) {
    // The samples handed in have any Decode array applied already, and SetData would keep one of
    // the kind Other. ImageMask has to go before SetData as well, since GetBitsPerComponent
    // answers 1 for a mask whatever the new depth is.
    DeleteEntry("Decode", "D");
    DeleteEntry("ImageMask", "IM");
    SetBitsPerComponent(bits);
    SetColorSpace(colorSpace);
    SetData(samples);
}

bool CImage::ConvertToBaseColorSpace() {
    const CColorSpace* space = GetColorSpace();
    if (!m_object || !space) return false;
    if (space->GetFamily() != TColorSpaceFamily::Indexed) return true;
    const CColorSpace* base = space->GetBaseColorSpace();
    if (!base || IsTiedToSamples()) return false;

    CImageFormat format;
    const BSE::CByteStreamPtr samples = GetColorSamples(format);
    if (!samples) return false;
    // With black at index 0 the indexes are already the gray values. With white there, each bit
    // has to be turned round: index 0 becomes 1, which is white in DeviceGray. After a Decode
    // array was applied the depth is 8, and the general way below is taken.
    if (format.bitsPerComponent == 1 && AreBlackAndWhite(*space)) {
        SetConverted(GetPaletteColor(*space, 0) == TPaletteColor::Black
                         ? samples
                         : BSE::CByteStreamPtr(BSE::MakeObject<CStoredRowsFilter>(samples, format, true)),
                     Make<CNameObject>("DeviceGray"), 1);
        return true;
    }

    const bool isGray = HasGrayPalette(*space);
    const int size = isGray ? 1 : base->GetNComponents();
    std::vector<unsigned char> colors;
    // The table has 256 entries whatever Hival is, so that each value of a byte finds a colour. Of
    // a gray entry the first byte is enough, as the other two equal it.
    for (int i = 0; i < 256; ++i) {
        const unsigned char* entry = GetPaletteEntry(*space, i);
        colors.insert(colors.end(), entry, entry + size);
    }
    const auto converted = BSE::MakeObject<CConvertToBaseCSFilter>(samples, format, std::move(colors));
    if (!converted->IsValid()) return false;
    // The base is element 1 of the Indexed array. It is fetched as an argument, before
    // SetConverted replaces the entry that holds it.
    SetConverted(converted,
                 isGray ? Make<CNameObject>("DeviceGray") : CImageInfo(m_object).Get("ColorSpace", "CS")[1],
                 8);
    return true;
}

} // namespace PDF
