// The built-in engine: fixed formulas around sRGB, and for CMYK, if wanted, the colours of printed inks.
#pragma once

#include "pdf/color/cms.h"

namespace PDF {

struct CDefaultProfile;

// Knows no ICC profiles. Never fails otherwise.
class CDefaultCMS final : public CCMS {
public:
    // Coated paper.
    static const SNeugebauerTable kInks;

    // A table without any red in its paper stands for none: CMYK is then the complement of RGB.
    CDefaultCMS(const SNeugebauerTable& inks, bool compensatesBlackPoint);
    ~CDefaultCMS() override;

    [[nodiscard]] const CColorProfile& GetDeviceProfile(TPixelFormat format) const override;
    [[nodiscard]] CColorProfilePtr CreateCalGrayProfile(const CWhitePoint& whitePoint, double gamma) override;
    [[nodiscard]] CColorProfilePtr CreateCalRGBProfile(const CCalibratedRGB& parameters) override;
    [[nodiscard]] CColorProfilePtr CreateLabProfile(const CWhitePoint& whitePoint) override;
    [[nodiscard]] CColorProfilePtr CreateProfile(std::span<const unsigned char>) override { return nullptr; }
    [[nodiscard]] CColorTransformPtr CreateTransform(const CColorProfile& from, TPixelFormat fromFormat,
                                                     const CColorProfile& to, TPixelFormat toFormat,
                                                     bool compensatesBlackPoint) override;

private:
    std::unique_ptr<CDefaultProfile> m_gray;
    std::unique_ptr<CDefaultProfile> m_rgb;
    std::unique_ptr<CDefaultProfile> m_cmyk;
};

} // namespace PDF
