/*
 * Converts samples and colours of the device, calibrated, Lab and ICC based spaces of PDF to the
 * pixel formats of the output. Constructors read the parameters and get a profile from the engine
 * of the cache; GetTransform makes a transform when a target format is first used, and keeps it.
 * ConvertRow takes bytes, while ConvertColor brings numbers to bytes by Quantize and uses such a
 * transform too. Subclasses step in where no engine is needed or where it expects other bytes.
 * Without a transform, rows give false and colours an empty value, unless an ICC based space can
 * ask its alternate.
 */
#include "pdf/color/managedspaces.h"

#include "base/trace.h"
#include "common/byteorder.h"
#include "pdf/color/colorimetry.h"

#include <cstring>

namespace PDF {
namespace {

template <std::size_t N>
std::string GetAt(const std::string_view (&names)[N], int index) {
    return index >= 0 && index < static_cast<int>(N) ? std::string(names[index]) : std::string();
}

constexpr std::string_view kGray[] = {"Gray"};
constexpr std::string_view kRGB[] = {"Red", "Green", "Blue"};
constexpr std::string_view kCMYK[] = {"Cyan", "Magenta", "Yellow", "Black"};
constexpr std::string_view kLab[] = {"L*", "a*", "b*"};

// Numbers that a too short array doesn't have are 0; without an array everything stays.
template <std::size_t N>
void ReadNumbers(const CObjectPtr& array, std::array<double, N>& numbers) {
    if (!array.IsArray()) return;
    for (std::size_t i = 0; i < N; ++i) numbers[i] = array[static_cast<int>(i)].GetReal();
}

// A profile says how long it is. Nothing behind that is read, however far the stream would go on.
std::vector<unsigned char> ReadProfile(const CObjectPtr& stream) {
    constexpr std::size_t kHeaderSize = 128;
    constexpr std::size_t kLargest = 1 << 26;
    constexpr std::size_t kStep = 1 << 16;
    std::vector<unsigned char> data(kHeaderSize);
    const BSE::CByteStreamPtr decoded = stream.GetDecodedStream();
    if (!decoded.IsValid() || decoded->ReadAll(data.data(), kHeaderSize) < kHeaderSize) return {};
    const std::size_t size = common::LoadBigEndian<std::uint32_t>(data.data());
    if (size > kLargest) return {};
    // Grows by 64 KB at a time, so that a false length can't claim much more memory than the
    // stream has data for. A length of 150000 takes the size from 128 to 65664, 131200 and 150000.
    // If the stream ends early, what has come is returned, and the engine judges it. A length
    // below 128 leaves the header alone.
    while (data.size() < size) {
        const std::size_t start = data.size();
        data.resize(std::min(start + kStep, size));
        const std::size_t count = decoded->ReadAll(data.data() + start, data.size() - start);
        if (start + count == data.size()) continue;
        data.resize(start + count);
        break;
    }
    return data;
}

TPixelFormat GetPlainFormat(TPixelFormat format) {
    return format == TPixelFormat::BGRA ? TPixelFormat::RGB : format;
}

} // namespace

// The target is marked as known before the work is done, so a failure isn't tried again for the
// next row: null stays null. The cache is asked by TakeTransform after a profile has been found;
// if it declines, there is no transform either. RGB and BGRA have separate places.
const CColorTransform* CManagedColorSpace::GetTransform(TPixelFormat format) const {
    CTarget& target = m_targets[static_cast<std::size_t>(format)];
    if (!target.isKnown) {
        target.isKnown = true;
        CCMS& cms = m_cache.GetCMS();
        if (const CColorProfile* profile = GetProfile(); profile && m_cache.TakeTransform())
            target.transform = cms.CreateTransform(*profile, profile->GetPixelFormat(),
                                                   cms.GetDeviceProfile(format), format);
    }
    return target.transform.get();
}

TPixelFormat CManagedColorSpace::GetPixelFormat() const {
    return GetProfile() ? GetProfile()->GetPixelFormat() : TPixelFormat::None;
}

bool CManagedColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                    TPixelFormat format) const {
    const CColorTransform* transform = GetTransform(format);
    if (transform) transform->Transform(from, to, count);
    return transform != nullptr;
}

// Goes through one 8-bit pixel, so results come in steps of 1/255. For BGRA the RGB transform
// serves, because the value returned has its channels in the order red, green, blue and no alpha.
CColorValue CManagedColorSpace::ConvertColor(const CColorValue& color, TPixelFormat format) const {
    const CColorTransform* transform = GetTransform(GetPlainFormat(format));
    if (!transform) return {};
    std::array<unsigned char, CColorValue::kMost> pixel{};
    std::array<unsigned char, 4> converted;
    Quantize(color, pixel.data());
    transform->Transform(pixel.data(), converted.data(), 1);
    CColorValue result;
    for (std::size_t i = 0; i < GetPixelSize(GetPlainFormat(format)); ++i) result.Add(converted[i] / 255.0);
    return result;
}

// Clips each number to its decode interval and spreads that over 0 to 255. The fraction is cut
// off, not rounded: 0.5 of 0 to 1 gives 127.5 and becomes 127.
void CManagedColorSpace::Quantize(const CColorValue& color, unsigned char* pixel) const {
    const std::span<const CInterval> decode = GetDefaultDecode();
    for (int i = 0; i < GetNComponents(); ++i) {
        const CInterval& interval = decode[static_cast<std::size_t>(i)];
        const double part =
            (interval.Clip(color[i]) - interval.lowest) / (interval.highest - interval.lowest);
        pixel[i] = static_cast<unsigned char>(ClampToUnit(part) * 255);
    }
}

CDeviceColorSpace::CDeviceColorSpace(TColorSpaceFamily family, TPixelFormat format, CColorSpaceCache& cache)
    : CManagedColorSpace(family, static_cast<int>(GetPixelSize(format)), {}, cache), m_format(format) {}

const CColorProfile* CDeviceColorSpace::GetProfile() const {
    return &GetCache().GetCMS().GetDeviceProfile(m_format);
}

std::string CDeviceColorSpace::GetComponentName(int index) const {
    return m_format == TPixelFormat::Gray  ? GetAt(kGray, index)
           : m_format == TPixelFormat::RGB ? GetAt(kRGB, index)
                                           : GetAt(kCMYK, index);
}

// Samples already in the target format are copied without a profile. memmove allows the two rows
// to overlap.
bool CDeviceColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                   TPixelFormat format) const {
    if (format != m_format) return CManagedColorSpace::ConvertRow(from, to, count, format);
    std::memmove(to, from, count * GetPixelSize(format));
    return true;
}

CColorValue CDeviceColorSpace::ConvertColor(const CColorValue& color, TPixelFormat format) const {
    // In its own format a colour is clamped but not brought to bytes, so 0.3 stays 0.3.
    if (GetPlainFormat(format) != m_format) return CManagedColorSpace::ConvertColor(color, format);
    CColorValue clamped;
    for (int i = 0; i < GetNComponents(); ++i) clamped.Add(ClampToUnit(color[i]));
    return clamped;
}

// For CMYK, gray becomes black ink alone: 200 turns into (0, 0, 0, 55). Profiles could spread it
// over all four inks.
bool CDeviceGrayColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                       TPixelFormat format) const {
    if (format != TPixelFormat::CMYK) return CDeviceColorSpace::ConvertRow(from, to, count, format);
    for (; count > 0; --count, ++from, to += 4) {
        to[0] = to[1] = to[2] = 0;
        to[3] = 255 - *from;
    }
    return true;
}

// A gray text stays on the black plate and on equal parts of light.
CColorValue CDeviceGrayColorSpace::ConvertColor(const CColorValue& color, TPixelFormat format) const {
    const double gray = ClampToUnit(color[0]);
    if (format == TPixelFormat::Gray) return {gray};
    if (format == TPixelFormat::CMYK) return {0, 0, 0, 1 - gray};
    return {gray, gray, gray};
}

// The same colour in another order and opaque: (10, 20, 30) becomes 30, 20, 10, 255. The base
// class would take BGRA for a foreign format and send it through two profiles.
bool CDeviceRGBColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                      TPixelFormat format) const {
    if (format != TPixelFormat::BGRA) return CDeviceColorSpace::ConvertRow(from, to, count, format);
    for (; count > 0; --count, from += 3, to += 4) {
        to[0] = from[2];
        to[1] = from[1];
        to[2] = from[0];
        to[3] = 255;
    }
    return true;
}

CCalGrayColorSpace::CCalGrayColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CManagedColorSpace(TColorSpaceFamily::CalGray, 1, std::move(array), cache) {
    // Read through GetObject, because the parameter has been moved into the base class. The other
    // constructors here do the same for that reason.
    const CObjectPtr dictionary = GetObject()[1];
    CWhitePoint white{1, 1, 1};
    ReadNumbers(dictionary["WhitePoint"], white);
    SetProfile(cache.GetCMS().CreateCalGrayProfile(white, dictionary["Gamma"].GetReal(1)));
}

std::string CCalGrayColorSpace::GetComponentName(int index) const {
    return GetAt(kGray, index);
}

CCalRGBColorSpace::CCalRGBColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CManagedColorSpace(TColorSpaceFamily::CalRGB, 3, std::move(array), cache) {
    const CObjectPtr dictionary = GetObject()[1];
    // Missing entries keep what CCalibratedRGB starts with. A WhitePoint of just two numbers gets
    // 0 for Z, though, and Clcms makes no profile from that.
    CCalibratedRGB parameters;
    ReadNumbers(dictionary["WhitePoint"], parameters.whitePoint);
    ReadNumbers(dictionary["Matrix"], parameters.matrix);
    ReadNumbers(dictionary["Gamma"], parameters.gamma);
    SetProfile(cache.GetCMS().CreateCalRGBProfile(parameters));
}

std::string CCalRGBColorSpace::GetComponentName(int index) const {
    return GetAt(kRGB, index);
}

CLabColorSpace::CLabColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CManagedColorSpace(TColorSpaceFamily::Lab, 3, std::move(array), cache) {
    const CObjectPtr dictionary = GetObject()[1];
    CWhitePoint white{1, 1, 1};
    std::array<double, 4> range{-100, 100, -100, 100};
    ReadNumbers(dictionary["WhitePoint"], white);
    ReadNumbers(dictionary["Range"], range);
    // A sample spreads 0 to 255 over the range of the file, but the engine wants the value plus
    // 128 as its byte. These tables lead from one to the other. With a range of -100 to 100,
    // sample 0 becomes 28 and 255 becomes 228; 127 stands for -0.39 and becomes 128, the neutral
    // value. Values beyond -128 to 127 are clamped.
    for (std::size_t i = 0; i < 2; ++i) {
        CInterval& interval = m_range[i + 1];
        interval = {range[2 * i], range[2 * i + 1]};
        for (int sample = 0; sample < 256; ++sample) {
            const double value = interval.lowest + (interval.highest - interval.lowest) * sample / 255;
            m_engineBytes[i][static_cast<std::size_t>(sample)] =
                static_cast<unsigned char>(std::lround(ClampToUnit((value + 128) / 255) * 255));
        }
    }
    SetProfile(cache.GetCMS().CreateLabProfile(white));
}

std::string CLabColorSpace::GetComponentName(int index) const {
    return GetAt(kLab, index);
}

bool CLabColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                TPixelFormat format) const {
    // The source row is const, so the changed bytes go through a buffer of 256 pixels: a row of
    // 300 is done as 256 and 44. L* needs no table, as 0 to 100 fill its byte on both sides. A
    // missing transform shows at the first part, so false means that nothing was written.
    std::array<unsigned char, 3 * 256> pixels;
    while (count > 0) {
        const std::size_t part = std::min<std::size_t>(count, 256);
        for (std::size_t i = 0; i < 3 * part; i += 3) {
            pixels[i] = from[i];
            pixels[i + 1] = m_engineBytes[0][from[i + 1]];
            pixels[i + 2] = m_engineBytes[1][from[i + 2]];
        }
        if (!CManagedColorSpace::ConvertRow(pixels.data(), to, part, format)) return false;
        from += 3 * part;
        to += part * GetPixelSize(format);
        count -= part;
    }
    return true;
}

// First come the bytes that an image sample would have, then the tables of ConvertRow. Thus a
// neutral 0 in -100 to 100 becomes 127 and then 128.
void CLabColorSpace::Quantize(const CColorValue& color, unsigned char* pixel) const {
    CManagedColorSpace::Quantize(color, pixel);
    for (std::size_t i = 0; i < 2; ++i) pixel[i + 1] = m_engineBytes[i][pixel[i + 1]];
}

// The samples have N components. Some writers add a profile or an alternate space that has another number:
// gray scans with an RGB profile are common. These say nothing about the samples.
CICCBasedColorSpace::CICCBasedColorSpace(CObjectPtr array, CColorSpaceCache& cache)
    : CManagedColorSpace(TColorSpaceFamily::ICCBased, 0, std::move(array), cache) {
    const CObjectPtr stream = GetObject()[1];
    m_alternate = cache.Get(stream["Alternate"]);
    if (m_alternate && m_alternate->GetNComponents() == 0) m_alternate = nullptr; // a pattern
    CColorProfilePtr profile = cache.GetCMS().CreateProfile(ReadProfile(stream));

    // Without N, the alternate space decides, then the profile, then 1. A gray scan with N = 1 and
    // an RGB profile of 3 channels loses that profile below and ends with DeviceGray.
    const int components = stream["N"].GetInteger(m_alternate ? m_alternate->GetNComponents()
                                                  : profile   ? profile->GetNChannels()
                                                              : 1);
    if (m_alternate && m_alternate->GetNComponents() != components) m_alternate = nullptr;
    if (profile && profile->GetNChannels() != components)
        BSE::Trace(BSE::TraceSeverity::Detail, "CICCBasedColorSpace",
                   "N = %d is not equal to no. of color components %d in profile", components,
                   profile->GetNChannels());
    else if (profile)
        SetProfile(std::move(profile));
    // The base class was given 0, as the number wasn't known before the stream was read.
    SetNComponents(components);
    if (m_alternate) return;
    // Stands in when there is no transform. With other numbers of components the alternate stays
    // null, and without a profile nothing can be converted.
    if (components == 1) m_alternate = cache.GetDevice(TColorSpaceFamily::DeviceGray);
    if (components == 3) m_alternate = cache.GetDevice(TColorSpaceFamily::DeviceRGB);
    if (components == 4) m_alternate = cache.GetDevice(TColorSpaceFamily::DeviceCMYK);
}

std::string CICCBasedColorSpace::GetComponentName(int index) const {
    return m_alternate ? m_alternate->GetComponentName(index) : std::string();
}

TPixelFormat CICCBasedColorSpace::GetPixelFormat() const {
    if (GetProfile()) return CManagedColorSpace::GetPixelFormat();
    return m_alternate ? m_alternate->GetPixelFormat() : TPixelFormat::None;
}

// The numbers of a Lab profile are those of Lab. Where no alternate space is named, RGB stands there, whose
// numbers end at 1.
std::span<const CInterval> CICCBasedColorSpace::GetDefaultDecode() const {
    static constexpr CInterval lab[] = {{0, 100}, {-128, 127}, {-128, 127}};
    if (GetProfile() && GetPixelFormat() == TPixelFormat::Lab) return lab;
    return m_alternate ? m_alternate->GetDefaultDecode() : CColorSpace::GetDefaultDecode();
}

// Inks stay the inks that they are: on its way through two profiles, black would become a gray of all four.
const CColorSpace* CICCBasedColorSpace::GetSameInks(TPixelFormat format) const {
    // The format may come from the profile or from the alternate. DeviceCMYK then copies rows
    // unchanged and merely clamps colours.
    const bool isSame = format == TPixelFormat::CMYK && GetPixelFormat() == TPixelFormat::CMYK;
    return isSame ? GetCache().GetDevice(TColorSpaceFamily::DeviceCMYK) : nullptr;
}

bool CICCBasedColorSpace::ConvertRow(const unsigned char* from, unsigned char* to, std::size_t count,
                                     TPixelFormat format) const {
    // The order is fixed: the same inks, then the profile, then the alternate. GetTransform gives
    // null without a profile, when the cache declines, or when the engine can't use the profile,
    // so the alternate covers all three cases.
    if (const CColorSpace* inks = GetSameInks(format)) return inks->ConvertRow(from, to, count, format);
    if (GetTransform(format)) return CManagedColorSpace::ConvertRow(from, to, count, format);
    return m_alternate && m_alternate->ConvertRow(from, to, count, format);
}

CColorValue CICCBasedColorSpace::ConvertColor(const CColorValue& color, TPixelFormat format) const {
    if (const CColorSpace* inks = GetSameInks(format)) return inks->ConvertColor(color, format);
    // Asks for the plain format, which the base class will look up. Asking for BGRA would make a
    // second transform that colours don't use.
    if (GetTransform(GetPlainFormat(format))) return CManagedColorSpace::ConvertColor(color, format);
    return m_alternate ? m_alternate->ConvertColor(color, format) : CColorValue();
}

} // namespace PDF
