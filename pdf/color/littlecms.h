// The engine over Little CMS, for ICC profiles.
#pragma once

#include "pdf/color/cms.h"

namespace PDF {

class CKnownColors;

// Create sets the device profiles, and they stay for the life of the engine. Profiles handed to
// CreateTransform must come from an engine of this class: they are cast to its own profile type
// without a check.
class Clcms final : public CCMS {
public:
    // Null when one of the files is no profile.
    [[nodiscard]] static std::shared_ptr<Clcms>
    Create(std::u16string_view rgbProfile, std::u16string_view cmykProfile, bool compensatesBlackPoint);

    // Defined in the source file, where CKnownColors is complete; with the forward declaration
    // alone, unique_ptr couldn't delete it.
    ~Clcms() override;

    [[nodiscard]] const CColorProfile& GetDeviceProfile(TPixelFormat format) const override;
    [[nodiscard]] CColorProfilePtr CreateCalGrayProfile(const CWhitePoint& whitePoint, double gamma) override;
    [[nodiscard]] CColorProfilePtr CreateCalRGBProfile(const CCalibratedRGB& parameters) override;
    [[nodiscard]] CColorProfilePtr CreateLabProfile(const CWhitePoint& whitePoint) override;
    [[nodiscard]] CColorProfilePtr CreateProfile(std::span<const unsigned char> icc) override;
    [[nodiscard]] CColorTransformPtr CreateTransform(const CColorProfile& from, TPixelFormat fromFormat,
                                                     const CColorProfile& to, TPixelFormat toFormat,
                                                     bool compensatesBlackPoint) override;

private:
    explicit Clcms(bool compensatesBlackPoint);

    // Made in the constructor, before any transform, and handed by reference to those that
    // remember their results.
    std::unique_ptr<CKnownColors> m_known;
    CColorProfilePtr m_gray;
    CColorProfilePtr m_rgb;
    CColorProfilePtr m_cmyk;
};

} // namespace PDF
