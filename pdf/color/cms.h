// Colour management: what stands between the colours of profiles. Two engines do it: one over Little CMS, and
// a built-in one with fixed formulas that needs nothing.
#pragma once

#include "base/streams/stream.h"

#include <array>
#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

namespace PDF {

// Pixels of 8-bit channels, one after the other.
enum class TPixelFormat {
    None,
    Gray, // 255 is white
    RGB,
    BGRA, // A is written as 255 and never read
    CMYK, // 255 is full ink
    Lab,  // L* times 255 / 100, a* + 128, b* + 128
};
[[nodiscard]] constexpr std::size_t GetPixelSize(TPixelFormat format) {
    constexpr std::size_t sizes[] = {0, 1, 3, 4, 4, 3};
    return sizes[static_cast<int>(format)];
}

// Belongs to the engine that made it and works with no other.
class CColorProfile {
public:
    virtual ~CColorProfile() = default;
    CColorProfile(const CColorProfile&) = delete;
    CColorProfile& operator=(const CColorProfile&) = delete;

    [[nodiscard]] virtual int GetNChannels() const = 0;
    // Gray, RGB, CMYK or Lab; None for profiles of other colours, which can't be transformed.
    [[nodiscard]] virtual TPixelFormat GetPixelFormat() const = 0;

protected:
    CColorProfile() = default;
};
using CColorProfilePtr = std::unique_ptr<CColorProfile>;

// Costly to make, cheap to run.
class CColorTransform {
public:
    virtual ~CColorTransform() = default;
    CColorTransform(const CColorTransform&) = delete;
    CColorTransform& operator=(const CColorTransform&) = delete;

    virtual void Transform(const unsigned char* from, unsigned char* to, std::size_t count) const = 0;

protected:
    CColorTransform() = default;
};
using CColorTransformPtr = std::unique_ptr<CColorTransform>;

// As calibrated colour spaces describe themselves.
using CWhitePoint = std::array<double, 3>;
struct CCalibratedRGB {
    CWhitePoint whitePoint{1, 1, 1};
    std::array<double, 9> matrix{1, 0, 0, 0, 1, 0, 0, 0, 1}; // X, Y, Z of A, then of B and of C
    std::array<double, 3> gamma{1, 1, 1};
};

// The colours, as sRGB from 0 to 1, that the 16 combinations of four inks print: paper, C, M, Y, K, CM, CY,
// CK, MY, MK, YK, CMY, CMK, CYK, MYK, CMYK.
using SNeugebauerTable = std::array<std::array<double, 3>, 16>;

// An engine, used by one thread at a time. It must outlive its profiles and transforms.
class CCMS {
public:
    // By name, whatever the case of its letters: "lcms" or "msicm", "neugebauer", "none"; or the path of a
    // file with the colours of printed inks, one "red, green, blue" a line. Little CMS for an empty or
    // unknown name. The profiles are those of the device spaces; where a path is empty or leads nowhere,
    // built-in ones serve.
    [[nodiscard]] static std::shared_ptr<CCMS> Create(std::string_view engine, std::u16string_view rgbProfile,
                                                      std::u16string_view cmykProfile,
                                                      bool compensatesBlackPoint);
    virtual ~CCMS() = default;
    CCMS(const CCMS&) = delete;
    CCMS& operator=(const CCMS&) = delete;

    // Of the device space with this pixel format: Gray, RGB (also for BGRA) or CMYK.
    [[nodiscard]] virtual const CColorProfile& GetDeviceProfile(TPixelFormat format) const = 0;

    // These give null for what the engine can't make.
    [[nodiscard]] virtual CColorProfilePtr CreateCalGrayProfile(const CWhitePoint& whitePoint,
                                                                double gamma) = 0;
    [[nodiscard]] virtual CColorProfilePtr CreateCalRGBProfile(const CCalibratedRGB& parameters) = 0;
    [[nodiscard]] virtual CColorProfilePtr CreateLabProfile(const CWhitePoint& whitePoint) = 0;
    // From the data of an ICC profile.
    [[nodiscard]] virtual CColorProfilePtr CreateProfile(std::span<const unsigned char> icc) = 0;
    // Relative colorimetric. Each format must suit its profile.
    [[nodiscard]] virtual CColorTransformPtr CreateTransform(const CColorProfile& from,
                                                             TPixelFormat fromFormat, const CColorProfile& to,
                                                             TPixelFormat toFormat,
                                                             bool compensatesBlackPoint = false) = 0;

    // From DeviceCMYK to BGRA, the one transform that heeds the choice of black point compensation. Null when
    // it can't be made.
    [[nodiscard]] const CColorTransform* GetCMYKToRGBTransform();

protected:
    explicit CCMS(bool compensatesBlackPoint) : m_compensatesBlackPoint(compensatesBlackPoint) {}

private:
    const bool m_compensatesBlackPoint;
    CColorTransformPtr m_cmykToRGB;
};

} // namespace PDF
