/*
 * Turns ICC profiles and the calibrated colours of PDF into profiles of Little CMS, and pairs of
 * profiles into transforms of 8-bit pixels. Create settles the three device profiles of an engine,
 * from files or from built-in data. Between two RGB profiles without tables, Little CMS converts a
 * whole row at once; otherwise colours are computed one by one, and the results stay in a table
 * that the engine owns and its transforms share. After objects are made, CheckLcmsMemory separates
 * lack of memory, which throws, from a bad profile, which gives null.
 */
#include "pdf/color/littlecms.h"

#include "base/streams/filestream.h"
#include "base/trace.h"
#include "common/byteorder.h"
#include "pdf/color/lcmsmemory.h"
#include "pdf/color/printerprofile.h"

#include <lcms2.h>

#include <cstdlib>
#include <new>
#include <optional>
#include <vector>

namespace PDF {

// Results of all transforms of an engine. A new one takes the place of an old one, so that a document with
// many profiles needs no more memory than one with a single profile.
class CKnownColors {
public:
    // One result, both pixels packed into 32 bits. The owner is the number of the transform that
    // computed it, and has to match along with the source pixel: gray 5 and RGB (5, 0, 0) both
    // pack to 5.
    struct CEntry {
        std::uint32_t owner; // 0: none yet
        std::uint32_t from;
        std::uint32_t to;
    };

    // The zeros from calloc mark all places as empty, because AddOwner hands out numbers from 1
    // on. The table spans 2^20 entries of 12 bytes, 12 MB.
    CKnownColors() : m_entries(static_cast<CEntry*>(std::calloc(kPlaces, sizeof(CEntry)))) {
        if (!m_entries) throw std::bad_alloc();
    }
    [[nodiscard]] std::uint32_t AddOwner() { return ++m_owners; }
    // The channels of most colours are not far from each other. By the second one and its distance to the
    // others, such colours never share a place, and those of neighbouring pixels lie close together.
    template <std::size_t Size>
    [[nodiscard]] CEntry& GetPlace(const unsigned char* pixel) {
        if constexpr (Size == 1) return m_entries[*pixel];
        // Distances wrap modulo 64. For the pixel (100, 110, 120) they are -10 & 63 = 54 and 10,
        // and the place is 110 << 12 | 54 << 6 | 10 = 454026. Colours that differ by 64 in the
        // first channel alone share a place. That costs a new computation but gives no wrong
        // colour, as the whole pixel is compared.
        const auto getDistance = [&](std::size_t channel) { return (pixel[channel] - pixel[1]) & 63U; };
        std::size_t place = std::size_t{pixel[1]} << 12 | getDistance(0) << 6 | getDistance(2);
        // Shifts all three parts, so that pixels that differ in the fourth channel alone get
        // different places. The sum may pass the end of the table; the remainder below brings it
        // back.
        if constexpr (Size == 4) place += pixel[3] * std::size_t{1 << 12 | 1 << 6 | 1};
        return m_entries[place % kPlaces];
    }

private:
    static constexpr std::size_t kPlaces = 1 << 20;
    struct CFree {
        void operator()(CEntry* entries) const { std::free(entries); }
    };
    std::unique_ptr<CEntry[], CFree> m_entries; // calloc: the system gives memory only where it is used
    std::uint32_t m_owners = 0;
};

namespace {

using CData = std::vector<unsigned char>;

struct CCurveDeleter {
    void operator()(cmsToneCurve* curve) const { cmsFreeToneCurve(curve); }
};
using CCurvePtr = std::unique_ptr<cmsToneCurve, CCurveDeleter>;

class ClcmsProfile final : public CColorProfile {
public:
    explicit ClcmsProfile(ClcmsProfilePtr profile) : m_profile(std::move(profile)) {}

    [[nodiscard]] int GetNChannels() const override {
        return static_cast<int>(cmsChannelsOf(cmsGetColorSpace(GetHandle())));
    }
    [[nodiscard]] TPixelFormat GetPixelFormat() const override {
        switch (cmsGetColorSpace(GetHandle())) {
        case cmsSigGrayData:
            return TPixelFormat::Gray;
        case cmsSigRgbData:
            return TPixelFormat::RGB;
        case cmsSigCmykData:
            return TPixelFormat::CMYK;
        case cmsSigLabData:
            return TPixelFormat::Lab;
        default:
            BSE::Trace(BSE::TraceSeverity::Error, "PDF CS", "Color format unknown.");
            return TPixelFormat::None;
        }
    }
    [[nodiscard]] cmsHPROFILE GetHandle() const { return m_profile.get(); }

private:
    const ClcmsProfilePtr m_profile;
};

// Takes the handle over.
CColorProfilePtr MakeProfile(cmsHPROFILE handle) {
    // The handle gets its owner before the check, so that it is closed if CheckLcmsMemory throws.
    // A null handle that passes the check means unusable data.
    ClcmsProfilePtr profile(handle);
    CheckLcmsMemory();
    return profile ? std::make_unique<ClcmsProfile>(std::move(profile)) : nullptr;
}

CColorProfilePtr OpenProfile(std::span<const unsigned char> icc) {
    return MakeProfile(
        cmsOpenProfileFromMemTHR(GetLcmsContext(), icc.data(), static_cast<cmsUInt32Number>(icc.size())));
}

struct CTransformDeleter {
    void operator()(void* transform) const { cmsDeleteTransform(transform); }
};
using CTransformPtr = std::unique_ptr<void, CTransformDeleter>;

// Little CMS can replace the steps between two profiles by one coarse table. That is fast, but off by up to
// 13 of 255 wherever profiles have tables themselves. So all steps are taken, and their results remembered:
// an image has far fewer colours than pixels.
class CExactTransform final : public CColorTransform {
public:
    CExactTransform(CTransformPtr transform, TPixelFormat from, TPixelFormat to, CKnownColors& known)
        : m_transform(std::move(transform)), m_fromSize(GetPixelSize(from)), m_toSize(GetPixelSize(to)),
          m_known(known), m_owner(known.AddOwner()) {}

    void Transform(const unsigned char* from, unsigned char* to, std::size_t count) const override {
        if (m_fromSize == 3) return TransformTo<3>(from, to, count);
        if (m_fromSize == 4) return TransformTo<4>(from, to, count);
        TransformTo<1>(from, to, count);
    }

private:
    template <std::size_t FromSize>
    void TransformTo(const unsigned char* from, unsigned char* to, std::size_t count) const {
        if (m_toSize == 3) return TransformPixels<FromSize, 3>(from, to, count);
        if (m_toSize == 4) return TransformPixels<FromSize, 4>(from, to, count);
        TransformPixels<FromSize, 1>(from, to, count);
    }

    template <std::size_t FromSize, std::size_t ToSize>
    void TransformPixels(const unsigned char* from, unsigned char* to, std::size_t count) const {
        for (; count > 0; --count, from += FromSize, to += ToSize) {
            // The first byte goes lowest, (1, 2, 3) to 0x030201, the order in which Compute
            // unpacks them. A hit needs no call of Little CMS; a miss replaces what stood in the
            // place, even a result of another transform.
            std::uint32_t pixel = 0;
            for (std::size_t i = 0; i < FromSize; ++i) pixel |= std::uint32_t{from[i]} << 8 * i;
            CKnownColors::CEntry& known = m_known.GetPlace<FromSize>(from);
            if (known.from != pixel || known.owner != m_owner) known = {m_owner, pixel, Compute(pixel)};
            for (std::size_t i = 0; i < ToSize; ++i) to[i] = static_cast<unsigned char>(known.to >> 8 * i);
        }
    }

    // Runs a single pixel through Little CMS. The preset 255 becomes the opaque alpha of BGRA; for
    // RGB and gray, TransformPixels drops the bytes left over.
    [[nodiscard]] std::uint32_t Compute(std::uint32_t pixel) const {
        std::array<unsigned char, 4> from;
        std::array<unsigned char, 4> to{255, 255, 255, 255}; // the last one stays, if it is no ink
        common::StoreLittleEndian(from.data(), pixel);
        cmsDoTransform(m_transform.get(), from.data(), to.data(), 1);
        return common::LoadLittleEndian<std::uint32_t>(to.data());
    }

    const CTransformPtr m_transform;
    const std::size_t m_fromSize;
    const std::size_t m_toSize;
    // Belongs to the engine, which has to outlive this transform.
    CKnownColors& m_known;
    const std::uint32_t m_owner;
};

// Between profiles without tables.
class CMatrixTransform final : public CColorTransform {
public:
    CMatrixTransform(CTransformPtr transform, bool writesAlpha)
        : m_transform(std::move(transform)), m_writesAlpha(writesAlpha) {}

    void Transform(const unsigned char* from, unsigned char* to, std::size_t count) const override {
        cmsDoTransform(m_transform.get(), from, to, static_cast<cmsUInt32Number>(count));
        if (!m_writesAlpha) return;
        for (std::size_t i = 0; i < count; ++i) to[4 * i + 3] = 255; // which Little CMS leaves alone
    }

private:
    const CTransformPtr m_transform;
    const bool m_writesAlpha;
};

// Tells whether Little CMS will work with curves and a matrix alone. Where a profile holds tables
// as well, it prefers them, so such a profile doesn't count. Gray ones fail at the first test,
// though cmsIsMatrixShaper can accept them, and so transforms from or to gray are exact ones.
bool IsMatrix(cmsHPROFILE profile) {
    return cmsGetColorSpace(profile) == cmsSigRgbData && cmsIsMatrixShaper(profile) &&
           !cmsIsTag(profile, cmsSigAToB0Tag) && !cmsIsTag(profile, cmsSigAToB1Tag) &&
           !cmsIsTag(profile, cmsSigBToA0Tag) && !cmsIsTag(profile, cmsSigBToA1Tag);
}

cmsUInt32Number GetFormat(TPixelFormat format) {
    // In the order of TPixelFormat, whose value is the index: a change there needs the same change
    // here.
    constexpr cmsUInt32Number formats[] = {0, TYPE_GRAY_8, TYPE_RGB_8, TYPE_BGRA_8, TYPE_CMYK_8, TYPE_Lab_8};
    return formats[static_cast<int>(format)];
}

std::optional<cmsCIExyY> GetChromaticity(const CWhitePoint& white) {
    const double sum = white[0] + white[1] + white[2];
    if (!(sum > 0)) return std::nullopt;
    return cmsCIExyY{white[0] / sum, white[1] / sum, white[1]};
}

CColorProfilePtr MakeGrayProfile(const cmsCIExyY& white, const CCurvePtr& curve) {
    return MakeProfile(curve ? cmsCreateGrayProfileTHR(GetLcmsContext(), &white, curve.get()) : nullptr);
}

CColorProfilePtr MakeDeviceGrayProfile() {
    // The curve of sRGB in the form of type 4 of Little CMS: ((x + 0.055) / 1.055) ^ 2.4 from
    // 0.04045 on, x / 12.92 below. So 0.5 becomes about 0.214.
    const double parameters[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
    cmsCIExyY white;
    cmsWhitePointFromTemp(&white, 6504);
    return MakeGrayProfile(white, CCurvePtr(cmsBuildParametricToneCurve(GetLcmsContext(), 4, parameters)));
}

// No path, a file that can't be opened and an empty file all lead to the standard profile. A file
// that opens but can't be read to its end gives null, as do contents that are no profile. The
// standard is passed as a function, so it isn't built unless needed.
CColorProfilePtr ReadProfile(std::u16string_view path, const CData& (*getStandard)()) {
    CData file;
    if (!path.empty()) {
        const auto stream = BSE::MakeObject<BSE::CFileStream>(path, BSE::FileMode::ReadRegular, nullptr);
        if (stream->IsValid() && !stream->ReadToEnd(file)) return nullptr;
    }
    const CData& data = file.empty() ? getStandard() : file;
    return OpenProfile(data);
}

// These are made once for all engines of the process. What is thrown meanwhile leaves them to be made anew.
const CData& GetStandardRGB() {
    static const CData data = SaveProfile(ClcmsProfilePtr(cmsCreate_sRGBProfileTHR(GetLcmsContext())));
    return data;
}
const CData& GetStandardCMYK() {
    static const CData data = SaveProfile(CreateOffsetProfile());
    return data;
}

} // namespace

// Gray has to exist before the trial at the end, which uses it as source to see whether the CMYK
// file can serve as a target. If it can't, the standard inks take its place. Contents that don't
// open as a profile at all give null instead.
std::shared_ptr<Clcms> Clcms::Create(std::u16string_view rgbProfile, std::u16string_view cmykProfile,
                                     bool compensatesBlackPoint) {
    const std::shared_ptr<Clcms> engine(new Clcms(compensatesBlackPoint));
    engine->m_gray = MakeDeviceGrayProfile();
    engine->m_rgb = ReadProfile(rgbProfile, GetStandardRGB);
    engine->m_cmyk = ReadProfile(cmykProfile, GetStandardCMYK);
    if (!engine->m_gray || !engine->m_rgb || !engine->m_cmyk) return nullptr;
    // One of other colours, or cut short, opens as well.
    if (!cmykProfile.empty() && !engine->CreateTransform(*engine->m_gray, TPixelFormat::Gray, *engine->m_cmyk,
                                                         TPixelFormat::CMYK, false))
        engine->m_cmyk = OpenProfile(GetStandardCMYK());
    return engine;
}

Clcms::Clcms(bool compensatesBlackPoint)
    : CCMS(compensatesBlackPoint), m_known(std::make_unique<CKnownColors>()) {}

Clcms::~Clcms() = default;

const CColorProfile& Clcms::GetDeviceProfile(TPixelFormat format) const {
    return format == TPixelFormat::Gray ? *m_gray : format == TPixelFormat::CMYK ? *m_cmyk : *m_rgb;
}

CColorProfilePtr Clcms::CreateCalGrayProfile(const CWhitePoint& whitePoint, double gamma) {
    const auto white = GetChromaticity(whitePoint);
    return white ? MakeGrayProfile(*white, CCurvePtr(cmsBuildGamma(GetLcmsContext(), gamma))) : nullptr;
}

CColorProfilePtr Clcms::CreateCalRGBProfile(const CCalibratedRGB& parameters) {
    constexpr cmsTagSignature primaries[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag,
                                             cmsSigBlueColorantTag};
    constexpr cmsTagSignature curves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
    const CWhitePoint& white = parameters.whitePoint;
    // Phrased so that NaN fails too. The adaptation below scales by the ratio of two whites and
    // needs a positive one.
    if (!(white[0] > 0 && white[1] > 0 && white[2] > 0)) return nullptr;

    const cmsHPROFILE handle = cmsCreateProfilePlaceholder(GetLcmsContext());
    CColorProfilePtr profile = MakeProfile(handle);
    if (!profile) return nullptr;
    cmsSetProfileVersion(handle, 4.3);
    cmsSetDeviceClass(handle, cmsSigDisplayClass);
    cmsSetColorSpace(handle, cmsSigRgbData);
    cmsSetPCS(handle, cmsSigXYZData);
    const cmsCIEXYZ source{white[0], white[1], white[2]};
    bool isWritten = cmsWriteTag(handle, cmsSigMediaWhitePointTag, cmsD50_XYZ());
    for (std::size_t i = 0; i < 3; ++i) {
        // To the white of all profiles, as eyes adapt. Scaling X, Y and Z alone would turn blues into violet.
        const double* xyz = &parameters.matrix[3 * i];
        const cmsCIEXYZ measured{xyz[0], xyz[1], xyz[2]};
        cmsCIEXYZ primary;
        isWritten = isWritten && cmsAdaptToIlluminant(&primary, &source, cmsD50_XYZ(), &measured);
        const CCurvePtr curve(cmsBuildGamma(GetLcmsContext(), parameters.gamma[i]));
        isWritten = isWritten && curve && cmsWriteTag(handle, primaries[i], &primary) &&
                    cmsWriteTag(handle, curves[i], curve.get());
    }
    // Comes before the result is used: a tag that failed for lack of memory has to throw, not pass
    // for bad parameters.
    CheckLcmsMemory();
    return isWritten ? std::move(profile) : nullptr;
}

CColorProfilePtr Clcms::CreateLabProfile(const CWhitePoint& whitePoint) {
    auto white = GetChromaticity(whitePoint);
    if (!white) return nullptr;
    // Only the tint of the white counts: (0.9, 0.9, 0.9) and (1, 1, 1) lead to the same profile.
    white->Y = 1;
    return MakeProfile(cmsCreateLab2ProfileTHR(GetLcmsContext(), &*white));
}

CColorProfilePtr Clcms::CreateProfile(std::span<const unsigned char> icc) {
    CColorProfilePtr profile = OpenProfile(icc);
    if (!profile) return nullptr;
    // Writing null removes a tag. DToB1 is what Little CMS would prefer for the relative
    // colorimetric intent, which CreateTransform asks for.
    const cmsHPROFILE handle = static_cast<const ClcmsProfile&>(*profile).GetHandle();
    // Thousands of steps for every colour may stand here, in a tag that came after the profiles of PDF (ISO
    // 32000-1, 8.6.5.5). The others say the same.
    if (cmsIsTag(handle, cmsSigDToB1Tag)) cmsWriteTag(handle, cmsSigDToB1Tag, nullptr);
    return profile;
}

CColorTransformPtr Clcms::CreateTransform(const CColorProfile& from, TPixelFormat fromFormat,
                                          const CColorProfile& to, TPixelFormat toFormat,
                                          bool compensatesBlackPoint) {
    if (fromFormat == TPixelFormat::None || toFormat == TPixelFormat::None) return nullptr;
    const cmsHPROFILE source = static_cast<const ClcmsProfile&>(from).GetHandle();
    const cmsHPROFILE target = static_cast<const ClcmsProfile&>(to).GetHandle();
    // Tables on one side are enough for the exact way. Little CMS then must not merge its steps,
    // and needn't remember its last pixel, since CKnownColors does that for many.
    const bool hasTables = !IsMatrix(source) || !IsMatrix(target);
    const cmsUInt32Number flags = (compensatesBlackPoint ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0) |
                                  (hasTables ? cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE : 0);
    CTransformPtr transform(cmsCreateTransform(source, GetFormat(fromFormat), target, GetFormat(toFormat),
                                               INTENT_RELATIVE_COLORIMETRIC, flags));
    CheckLcmsMemory();
    if (!transform) return nullptr;
    if (hasTables)
        return std::make_unique<CExactTransform>(std::move(transform), fromFormat, toFormat, *m_known);
    return std::make_unique<CMatrixTransform>(std::move(transform), toFormat == TPixelFormat::BGRA);
}

} // namespace PDF
