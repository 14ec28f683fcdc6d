#include "pdf/color/littlecms.h"

#include "base/streams/filestream.h"
#include "base/trace.h"
#include "pdf/color/defaultcms.h"
#include "pdf/color/printerprofile.h"

#include <lcms2.h>

#include <optional>
#include <vector>

namespace PDF {
namespace {

using CData = std::vector<unsigned char>;

struct CCurveDeleter {
    void operator()(cmsToneCurve* curve) const { cmsFreeToneCurve(curve); }
};
using CCurvePtr = std::unique_ptr<cmsToneCurve, CCurveDeleter>;

class ClcmsProfile final : public CColorProfile {
public:
    // Takes the handle over.
    explicit ClcmsProfile(cmsHPROFILE handle) : m_handle(handle) {}
    ~ClcmsProfile() override { cmsCloseProfile(m_handle); }

    [[nodiscard]] int GetNChannels() const override {
        return static_cast<int>(cmsChannelsOf(cmsGetColorSpace(m_handle)));
    }
    [[nodiscard]] TPixelFormat GetPixelFormat() const override {
        switch (cmsGetColorSpace(m_handle)) {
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
    [[nodiscard]] cmsHPROFILE GetHandle() const { return m_handle; }

private:
    const cmsHPROFILE m_handle;
};

CColorProfilePtr MakeProfile(cmsHPROFILE handle) {
    return handle ? std::make_unique<ClcmsProfile>(handle) : nullptr;
}

class ClcmsTransform final : public CColorTransform {
public:
    ClcmsTransform(cmsHTRANSFORM handle, bool writesAlpha) : m_handle(handle), m_writesAlpha(writesAlpha) {}
    ~ClcmsTransform() override { cmsDeleteTransform(m_handle); }

    void Transform(const unsigned char* from, unsigned char* to, std::size_t count) const override {
        cmsDoTransform(m_handle, from, to, static_cast<cmsUInt32Number>(count));
        if (!m_writesAlpha) return;
        for (std::size_t i = 0; i < count; ++i) to[4 * i + 3] = 255; // which Little CMS leaves alone
    }

private:
    const cmsHTRANSFORM m_handle;
    const bool m_writesAlpha;
};

cmsUInt32Number GetFormat(TPixelFormat format) {
    constexpr cmsUInt32Number formats[] = {0, TYPE_GRAY_8, TYPE_RGB_8, TYPE_BGRA_8, TYPE_CMYK_8, TYPE_Lab_8};
    return formats[static_cast<int>(format)];
}

std::optional<cmsCIExyY> GetChromaticity(const CWhitePoint& white) {
    const double sum = white[0] + white[1] + white[2];
    if (!(sum > 0)) return std::nullopt;
    return cmsCIExyY{white[0] / sum, white[1] / sum, white[1]};
}

CColorProfilePtr MakeGrayProfile(const cmsCIExyY& white, const CCurvePtr& curve) {
    return MakeProfile(curve ? cmsCreateGrayProfile(&white, curve.get()) : nullptr);
}

CColorProfilePtr MakeDeviceGrayProfile() {
    const double parameters[] = {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045};
    cmsCIExyY white;
    cmsWhitePointFromTemp(&white, 6504);
    return MakeGrayProfile(white, CCurvePtr(cmsBuildParametricToneCurve(nullptr, 4, parameters)));
}

CColorProfilePtr ReadProfile(std::u16string_view path, const CData& standard) {
    CData file;
    if (!path.empty()) {
        const auto stream = BSE::MakeObject<BSE::CFileStream>(path, BSE::FileMode::Read, nullptr);
        if (stream->IsValid() && !stream->ReadToEnd(file)) return nullptr;
    }
    const CData& data = file.empty() ? standard : file;
    return MakeProfile(cmsOpenProfileFromMem(data.data(), static_cast<cmsUInt32Number>(data.size())));
}

// These are made once for all engines of the process.
const CData& GetStandardRGB() {
    static const CData data = SaveProfile(cmsCreate_sRGBProfile());
    return data;
}
const CData& GetStandardCMYK() {
    static const CData data = SaveProfile(CreatePrinterProfile(CDefaultCMS::kInks));
    return data;
}

} // namespace

std::shared_ptr<Clcms> Clcms::Create(std::u16string_view rgbProfile, std::u16string_view cmykProfile,
                                     bool compensatesBlackPoint) {
    const std::shared_ptr<Clcms> engine(new Clcms(compensatesBlackPoint));
    engine->m_gray = MakeDeviceGrayProfile();
    engine->m_rgb = ReadProfile(rgbProfile, GetStandardRGB());
    engine->m_cmyk = ReadProfile(cmykProfile, GetStandardCMYK());
    return engine->m_gray && engine->m_rgb && engine->m_cmyk ? engine : nullptr;
}

const CColorProfile& Clcms::GetDeviceProfile(TPixelFormat format) const {
    return format == TPixelFormat::Gray ? *m_gray : format == TPixelFormat::CMYK ? *m_cmyk : *m_rgb;
}

CColorProfilePtr Clcms::CreateCalGrayProfile(const CWhitePoint& whitePoint, double gamma) {
    const auto white = GetChromaticity(whitePoint);
    return white ? MakeGrayProfile(*white, CCurvePtr(cmsBuildGamma(nullptr, gamma))) : nullptr;
}

CColorProfilePtr Clcms::CreateCalRGBProfile(const CCalibratedRGB& parameters) {
    constexpr cmsTagSignature primaries[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag,
                                             cmsSigBlueColorantTag};
    constexpr cmsTagSignature curves[] = {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag};
    const CWhitePoint& white = parameters.whitePoint;
    if (!(white[0] > 0 && white[1] > 0 && white[2] > 0)) return nullptr;

    const cmsHPROFILE handle = cmsCreateProfilePlaceholder(nullptr);
    CColorProfilePtr profile = MakeProfile(handle);
    if (!profile) return nullptr;
    cmsSetProfileVersion(handle, 4.3);
    cmsSetDeviceClass(handle, cmsSigDisplayClass);
    cmsSetColorSpace(handle, cmsSigRgbData);
    cmsSetPCS(handle, cmsSigXYZData);
    const cmsCIEXYZ d50 = *cmsD50_XYZ();
    bool isWritten = cmsWriteTag(handle, cmsSigMediaWhitePointTag, &d50);
    for (std::size_t i = 0; i < 3; ++i) {
        const double* xyz = &parameters.matrix[3 * i];
        const cmsCIEXYZ primary{d50.X / white[0] * xyz[0], d50.Y / white[1] * xyz[1],
                                d50.Z / white[2] * xyz[2]};
        const CCurvePtr curve(cmsBuildGamma(nullptr, parameters.gamma[i]));
        isWritten = isWritten && curve && cmsWriteTag(handle, primaries[i], &primary) &&
                    cmsWriteTag(handle, curves[i], curve.get());
    }
    return isWritten ? std::move(profile) : nullptr;
}

CColorProfilePtr Clcms::CreateLabProfile(const CWhitePoint& whitePoint) {
    auto white = GetChromaticity(whitePoint);
    if (!white) return nullptr;
    white->Y = 1;
    return MakeProfile(cmsCreateLab2Profile(&*white));
}

CColorProfilePtr Clcms::CreateProfile(std::span<const unsigned char> icc) {
    return MakeProfile(cmsOpenProfileFromMem(icc.data(), static_cast<cmsUInt32Number>(icc.size())));
}

CColorTransformPtr Clcms::CreateTransform(const CColorProfile& from, TPixelFormat fromFormat,
                                          const CColorProfile& to, TPixelFormat toFormat,
                                          bool compensatesBlackPoint) {
    if (fromFormat == TPixelFormat::None || toFormat == TPixelFormat::None) return nullptr;
    const cmsHTRANSFORM handle = cmsCreateTransform(
        static_cast<const ClcmsProfile&>(from).GetHandle(), GetFormat(fromFormat),
        static_cast<const ClcmsProfile&>(to).GetHandle(), GetFormat(toFormat), INTENT_RELATIVE_COLORIMETRIC,
        compensatesBlackPoint ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0);
    if (!handle) return nullptr;
    return std::make_unique<ClcmsTransform>(handle, toFormat == TPixelFormat::BGRA);
}

} // namespace PDF
