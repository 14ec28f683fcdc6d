/*
 * Converts pixels between gray, RGB, CMYK and Lab by formulas alone, without reading ICC profiles.
 * CDefaultCMS makes profiles that hold a white point, gamma, matrix or ink table, and
 * CreateTransform joins two of them. Where neither is calibrated, a transform copies bytes or
 * calculates in integers; otherwise it goes through XYZ, except that printed inks go to RGB
 * directly. A transform refers to its profiles without owning them, so they must outlive it.
 */
#include "pdf/color/defaultcms.h"

#include "pdf/color/colorimetry.h"

#include <cstring>

namespace PDF {
namespace {

constexpr CWhitePoint kD65{0.9505, 1.0, 1.089};
// Each row adds up to the matching value of kD65, so RGB white lands exactly on the white point.
// kXYZToRGB is the inverse, rounded; change them together.
constexpr CMatrix kRGBToXYZ{{{0.4124, 0.3576, 0.1805}, {0.2126, 0.7152, 0.0722}, {0.0193, 0.1192, 0.9505}}};
constexpr CMatrix kXYZToRGB{{{3.241, -1.5374, -0.4986}, {-0.9692, 1.876, 0.0416}, {0.0556, -0.204, 1.057}}};

} // namespace

// A calibrated one says more than its kind.
struct CDefaultProfile final : CColorProfile {
    explicit CDefaultProfile(TPixelFormat format) : kind(format) {}

    [[nodiscard]] int GetNChannels() const override { return static_cast<int>(GetPixelSize(kind)); }
    [[nodiscard]] TPixelFormat GetPixelFormat() const override { return kind; }

    TPixelFormat kind;
    // Decides which fields count. Without it, conversions use the sRGB curve and matrix or the
    // plain ink formula, and gamma, toXYZ and inks are not read.
    bool isCalibrated = false;
    CTriple gamma{2.2, 2.2, 2.2};
    CWhitePoint whitePoint = kD65;
    CMatrix toXYZ = kRGBToXYZ;
    SNeugebauerTable inks{};
};

namespace {

// Bradford's: scales the responses of the eye's cones from one white to the other.
CMatrix GetAdaptation(const CWhitePoint& from, const CWhitePoint& to) {
    constexpr CMatrix toCones{
        {{0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}}};
    // Equal whites need no change, and the exact identity keeps rounding errors out of the common
    // case.
    if (from == to) return {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    const CTriple source = toCones * from;
    const CTriple target = toCones * to;

    // The inverse by cofactors, whose rows are cross products of columns.
    const auto cofactor = [&](std::size_t row, std::size_t column) {
        // Taking the indices in a circle gives each cofactor its sign: row 0, column 1 yields t12
        // * t20 - t10 * t22, already negated.
        const std::size_t r1 = (row + 1) % 3, r2 = (row + 2) % 3;
        const std::size_t c1 = (column + 1) % 3, c2 = (column + 2) % 3;
        return toCones[r1][c1] * toCones[r2][c2] - toCones[r1][c2] * toCones[r2][c1];
    };
    double determinant = 0;
    for (std::size_t i = 0; i < 3; ++i) determinant += toCones[0][i] * cofactor(0, i);

    // Multiplies three matrices in one go: into cone responses, scaled by target / source, and
    // back. The source white becomes exactly the target's responses and so the target white. No
    // response of the source may be 0, since it is a divisor.
    CMatrix adaptation{};
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 3; ++column)
            for (std::size_t i = 0; i < 3; ++i)
                adaptation[row][column] +=
                    cofactor(i, row) / determinant * target[i] / source[i] * toCones[i][column];
    return adaptation;
}

// Between device spaces, in integers.
struct CByteColor {
    int r, g, b;
};

unsigned char ToByte(double value) {
    // The fraction is cut off, not rounded: 0.5 gives 127. Clamping first keeps the cast within
    // the range of a byte, also for what isn't a number.
    return static_cast<unsigned char>(ClampToUnit(value) * 255);
}

template <typename Value>
void WriteRGB(unsigned char* to, TPixelFormat format, Value r, Value g, Value b) {
    // BGRA differs from RGB in the order of red and blue and in a fourth byte, which is set to
    // opaque here and skipped by ReadRGB.
    const bool isReversed = format == TPixelFormat::BGRA;
    to[isReversed ? 2 : 0] = static_cast<unsigned char>(r);
    to[1] = static_cast<unsigned char>(g);
    to[isReversed ? 0 : 2] = static_cast<unsigned char>(b);
    if (isReversed) to[3] = 255;
}

CByteColor ReadRGB(const unsigned char* from, TPixelFormat format) {
    const bool isReversed = format == TPixelFormat::BGRA;
    return {from[isReversed ? 2 : 0], from[1], from[isReversed ? 0 : 2]};
}

bool IsRGB(TPixelFormat format) {
    return format == TPixelFormat::RGB || format == TPixelFormat::BGRA;
}

class CDefaultTransform final : public CColorTransform {
public:
    CDefaultTransform(const CDefaultProfile& from, TPixelFormat fromFormat, const CDefaultProfile& to,
                      TPixelFormat toFormat)
        : m_from(from), m_to(to), m_fromFormat(fromFormat), m_toFormat(toFormat),
          m_adaptation(GetAdaptation(from.whitePoint, to.whitePoint)) {}

    void Transform(const unsigned char* from, unsigned char* to, std::size_t count) const override {
        // One calibrated side is enough to need the way through XYZ. Lab profiles are made
        // calibrated, so the integer code doesn't have to know that format.
        const bool isPlain = !m_from.isCalibrated && !m_to.isCalibrated;
        if (isPlain && m_fromFormat == m_toFormat) {
            // Converting in place leaves nothing to copy, and memcpy must not be given the same
            // buffer twice.
            if (from != to) std::memcpy(to, from, count * GetPixelSize(m_toFormat));
            return;
        }
        const std::size_t fromSize = GetPixelSize(m_fromFormat);
        const std::size_t toSize = GetPixelSize(m_toFormat);
        for (; count > 0; --count, from += fromSize, to += toSize)
            isPlain ? TransformBytes(from, to) : TransformColor(from, to);
    }

private:
    void TransformBytes(const unsigned char* from, unsigned char* to) const {
        // A shortcut: the general code below would also find three equal inks, turn them into
        // black and leave the others at 0.
        if (m_fromFormat == TPixelFormat::Gray && m_toFormat == TPixelFormat::CMYK) {
            const unsigned char black = 255 - *from;
            to[0] = to[1] = to[2] = 0;
            to[3] = black;
            return;
        }
        // The whole pixel is read before the first byte is written. That lets `to` be `from` where
        // pixels don't grow, as from BGRA to CMYK.
        const CByteColor rgb = ReadBytes(from);
        if (m_toFormat == TPixelFormat::Gray) {
            *to = static_cast<unsigned char>(ComputeGray(rgb.r, rgb.g, rgb.b));
        } else if (m_toFormat == TPixelFormat::CMYK) {
            const int inks[] = {255 - rgb.r, 255 - rgb.g, 255 - rgb.b};
            const int black = std::ranges::min(inks);
            // For RGB 10, 0, 0 black is 245 and the light left is 10, raised to 16. Magenta and
            // yellow become 10 * 255 / 16 = 159; divided by 10 they would be full. It also keeps
            // pure black from dividing by 0.
            const int light = std::max(255 - black, 16); // see SeparateInks
            for (std::size_t i = 0; i < 3; ++i)
                to[i] = static_cast<unsigned char>((inks[i] - black) * 255 / light);
            to[3] = static_cast<unsigned char>(black);
        } else {
            WriteRGB(to, m_toFormat, rgb.r, rgb.g, rgb.b);
        }
    }

    [[nodiscard]] CByteColor ReadBytes(const unsigned char* from) const {
        if (m_fromFormat == TPixelFormat::Gray) return {*from, *from, *from};
        if (IsRGB(m_fromFormat)) return ReadRGB(from, m_fromFormat);
        // Black dims what the other inks let through. With K at 51 the light is 204, so a pixel
        // without cyan has red 204, and one with full cyan has red 0.
        const int light = 255 - from[3];
        return {(255 - from[0]) * light / 255, (255 - from[1]) * light / 255, (255 - from[2]) * light / 255};
    }

    void TransformColor(const unsigned char* from, unsigned char* to) const {
        // The colours of printed inks are sRGB already.
        if (m_fromFormat == TPixelFormat::CMYK && m_from.isCalibrated && IsRGB(m_toFormat)) {
            // MixInks gives RGB as it is to be shown, so decoding it to XYZ and encoding it again
            // would only add rounding.
            const CTriple rgb = MixInks(m_from.inks, ReadInks(from));
            WriteRGB(to, m_toFormat, ToByte(rgb[0]), ToByte(rgb[1]), ToByte(rgb[2]));
            return;
        }
        // ReadXYZ measures against the white of the source. The matrix moves that to the white of
        // the target, so white paper stays white.
        const CTriple xyz = m_adaptation * ReadXYZ(from);
        if (m_toFormat == TPixelFormat::Gray) {
            *to = ToByte(EncodeSRGB(ClampToUnit(xyz[1])));
            return;
        }
        CTriple rgb = kXYZToRGB * xyz;
        // XYZ can hold colours that sRGB can't show, with channels below 0 or above 1. They are
        // cut off before the curve is applied.
        for (double& channel : rgb) channel = EncodeSRGB(ClampToUnit(channel));
        if (m_toFormat == TPixelFormat::CMYK)
            std::ranges::transform(SeparateInks(rgb), to, ToByte);
        else
            WriteRGB(to, m_toFormat, ToByte(rgb[0]), ToByte(rgb[1]), ToByte(rgb[2]));
    }

    static CInks ReadInks(const unsigned char* from) {
        return {from[0] / 255.0, from[1] / 255.0, from[2] / 255.0, from[3] / 255.0};
    }

    [[nodiscard]] CTriple ReadXYZ(const unsigned char* from) const {
        const CWhitePoint& white = m_from.whitePoint;
        if (m_fromFormat == TPixelFormat::Gray) {
            const double value = *from / 255.0;
            // A calibrated gray has its own gamma, a plain one the sRGB curve. Multiplying by the
            // white point keeps every gray free of hue under that white.
            const double y = m_from.isCalibrated ? std::pow(value, m_from.gamma[0]) : DecodeSRGB(value);
            return {y * white[0], y * white[1], y * white[2]};
        }
        if (m_fromFormat == TPixelFormat::Lab) {
            // Bytes 0 to 255 stand for L* from 0 to 100, and byte 128 is 0 for a* and b*. The
            // pixel 255, 128, 128 gives x = y = z = 1 and thus the white point itself.
            const double y = (from[0] * 100 / 255.0 + 16) / 116;
            const double x = y + (from[1] - 128) / 500.0;
            const double z = y - (from[2] - 128) / 200.0;
            return {DecodeLab(x) * white[0], DecodeLab(y) * white[1], DecodeLab(z) * white[2]};
        }
        CTriple rgb;
        if (m_fromFormat == TPixelFormat::CMYK) {
            const CInks inks = ReadInks(from);
            // The plain formula, replaced on the next line if there is an ink table. Both results
            // still carry the sRGB curve, which is undone at the end.
            for (std::size_t i = 0; i < 3; ++i) rgb[i] = (1 - inks[i]) * (1 - inks[3]);
            if (m_from.isCalibrated) rgb = MixInks(m_from.inks, inks);
        } else {
            const CByteColor bytes = ReadRGB(from, m_fromFormat);
            rgb = {bytes.r / 255.0, bytes.g / 255.0, bytes.b / 255.0};
            if (m_from.isCalibrated) {
                for (std::size_t i = 0; i < 3; ++i) rgb[i] = std::pow(rgb[i], m_from.gamma[i]);
                // Returns early because the gamma has already made the channels linear; the sRGB
                // curve below would bend them a second time.
                return m_from.toXYZ * rgb;
            }
        }
        std::ranges::transform(rgb, rgb.begin(), DecodeSRGB);
        return kRGBToXYZ * rgb;
    }

    // References, not copies: both profiles must live as long as the transform.
    const CDefaultProfile& m_from;
    const CDefaultProfile& m_to;
    const TPixelFormat m_fromFormat;
    const TPixelFormat m_toFormat;
    const CMatrix m_adaptation;
};

bool Suits(const CDefaultProfile& profile, TPixelFormat format) {
    // BGRA is only another layout of RGB, so an RGB profile serves both. Other formats must match
    // exactly.
    return profile.kind == (format == TPixelFormat::BGRA ? TPixelFormat::RGB : format);
}

} // namespace

// From measured prints in 8 bits, written with six digits.
const SNeugebauerTable CDefaultCMS::kInks{{{1.0F, 1.0F, 1.0F},
                                           {0.0F, 0.682353F, 0.937255F},
                                           {0.92549F, 0.0F, 0.54902F},
                                           {1.0F, 0.94902F, 0.0F},
                                           {0.137255F, 0.121569F, 0.12549F},
                                           {0.180392F, 0.188235F, 0.572549F},
                                           {0.0F, 0.65098F, 0.313725F},
                                           {0.0F, 0.054902F, 0.137255F},
                                           {0.929412F, 0.109804F, 0.141176F},
                                           {0.137255F, 0.0F, 0.0F},
                                           {0.105882F, 0.098039F, 0.0F},
                                           {0.211765F, 0.211765F, 0.223529F},
                                           {0.0F, 0.0F, 0.003922F},
                                           {0.0F, 0.070588F, 0.0F},
                                           {0.133333F, 0.0F, 0.0F},
                                           {0.0F, 0.0F, 0.0F}}};

CDefaultCMS::CDefaultCMS(const SNeugebauerTable& inks, bool compensatesBlackPoint)
    : CCMS(compensatesBlackPoint), m_gray(std::make_unique<CDefaultProfile>(TPixelFormat::Gray)),
      m_rgb(std::make_unique<CDefaultProfile>(TPixelFormat::RGB)),
      m_cmyk(std::make_unique<CDefaultProfile>(TPixelFormat::CMYK)) {
    // Entry 0 is the paper without ink. If its red is 0, the table is taken as not given, and CMYK
    // falls back to the plain formula.
    m_cmyk->isCalibrated = inks[0][0] != 0;
    m_cmyk->inks = inks;
}

CDefaultCMS::~CDefaultCMS() = default;

const CColorProfile& CDefaultCMS::GetDeviceProfile(TPixelFormat format) const {
    // Any format but Gray and CMYK gets the RGB profile, BGRA included.
    return format == TPixelFormat::Gray ? *m_gray : format == TPixelFormat::CMYK ? *m_cmyk : *m_rgb;
}

CColorProfilePtr CDefaultCMS::CreateCalGrayProfile(const CWhitePoint& whitePoint, double gamma) {
    auto profile = std::make_unique<CDefaultProfile>(TPixelFormat::Gray);
    profile->isCalibrated = true;
    profile->whitePoint = whitePoint;
    // Only the first value is read for gray.
    profile->gamma = {gamma, gamma, gamma};
    return profile;
}

CColorProfilePtr CDefaultCMS::CreateCalRGBProfile(const CCalibratedRGB& parameters) {
    auto profile = std::make_unique<CDefaultProfile>(TPixelFormat::RGB);
    profile->isCalibrated = true;
    profile->whitePoint = parameters.whitePoint;
    profile->gamma = parameters.gamma;
    // The parameters list X, Y and Z of red, then those of green and blue, while CMatrix is by
    // rows. Y of green, at row 1 and column 1, comes from index 3 * 1 + 1 = 4.
    for (std::size_t row = 0; row < 3; ++row)
        for (std::size_t column = 0; column < 3; ++column)
            profile->toXYZ[row][column] = parameters.matrix[3 * column + row];
    return profile;
}

CColorProfilePtr CDefaultCMS::CreateLabProfile(const CWhitePoint& whitePoint) {
    auto profile = std::make_unique<CDefaultProfile>(TPixelFormat::Lab);
    profile->isCalibrated = true;
    profile->whitePoint = whitePoint;
    return profile;
}

// Its output is always a device profile.
CColorTransformPtr CDefaultCMS::CreateTransform(const CColorProfile& from, TPixelFormat fromFormat,
                                                const CColorProfile& to, TPixelFormat toFormat,
                                                bool /*compensatesBlackPoint*/) {
    // The casts aren't checked, so both profiles must have been made by a CDefaultCMS.
    const auto& source = static_cast<const CDefaultProfile&>(from);
    const auto& target = static_cast<const CDefaultProfile&>(to);
    // A profile that doesn't fit the pixel format gives null, so callers have to test the result.
    if (!Suits(source, fromFormat) || !Suits(target, toFormat)) return nullptr;
    return std::make_unique<CDefaultTransform>(source, fromFormat, target, toFormat);
}

} // namespace PDF
