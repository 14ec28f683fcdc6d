// Images as the passes over a document see them: what their dictionary says, their samples, and what can be
// done to these.
#pragma once

#include "pdf/color/colorspace.h"
#include "pdf/core/compression.h"
#include "pdf/images/pixelfilters.h"

#include <cstdint>
#include <string_view>

namespace PDF {

enum class TDitheringMode : std::int32_t;
struct COpacity;

enum class TColorCount {
    One,
    Two,
    Grays, // more than two, all of them gray
    Many,
    Unknown, // the image can't be analysed
};

struct CDistinctColors {
    TColorCount count = TColorCount::Unknown;
    CColorValue first = {}; // that of the first pixel; known for One and Two
    CColorValue second = {};
};

// A view of an image XObject or of the dictionary of an inline image, whose short keys are understood as
// well. It owns nothing of the image: copies see the same object, and share the stream of samples until one
// of them gets a new one. Of an empty object it answers like an image without entries, and setting does
// nothing. The colour spaces are those of the document that the object belongs to, and outlive the image.
//
// Operations answer false when they left the image as it was. They don't read the samples at once: new data
// are a stream of converted rows over the old ones. Where these turn out to be damaged or cut short, that
// stream fails (HasFailed) and ends, which whoever reads it to its end must ask for.
//
// Operations refuse images whose samples something else refers to (IsTiedToSamples), whose colour space
// can't be understood or whose samples can't be had.
class CImage {
public:
    CImage() = default;
    CImage(const CObjectPtr& object, CColorSpaceCache& colorSpaces)
        : m_object(object), m_colorSpaces(&colorSpaces) {}

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_object; }
    explicit operator bool() const { return m_object != nullptr; }
    [[nodiscard]] bool IsImage() const { return m_object["Subtype"].IsName("Image"); }

    [[nodiscard]] std::int32_t GetWidth() const { return CImageInfo(m_object).GetWidth(); }
    [[nodiscard]] std::int32_t GetHeight() const { return CImageInfo(m_object).GetHeight(); }
    [[nodiscard]] std::int32_t GetBitsPerComponent();
    // DeviceGray for masks and where there is none; null when it can't be understood.
    [[nodiscard]] const CColorSpace* GetColorSpace();
    // How the samples of GetSampleStream are to be read.
    [[nodiscard]] CImageFormat GetFormat();
    [[nodiscard]] bool IsImageMask() const { return CImageInfo(m_object).IsMask(); }
    [[nodiscard]] CObjectPtr GetDecode() const { return CImageInfo(m_object).Get("Decode", "D"); }
    // A stream, or the array of a colour key.
    [[nodiscard]] CObjectPtr GetMask() const { return m_object["Mask"]; }
    [[nodiscard]] CImage GetSMask() const;
    // The soft mask, or else the stencil; empty without one, and where readers may take it the other way
    // round.
    [[nodiscard]] CImage GetMaskImage() const;
    // How the samples are coded: by the last filter, whatever the data went through afterwards.
    [[nodiscard]] Compression GetCompression() const;

    [[nodiscard]] bool IsBitonal(); // one bit a pixel, whatever its two colours are
    [[nodiscard]] bool IsGray();
    [[nodiscard]] bool HasColor();
    // Gray, or of the kind that a device has; a profile makes no difference. Of a palette its colours count,
    // unless they are to be printed.
    [[nodiscard]] bool HasColorsOf(TColorSpaceFamily device);
    // In CMYK, or a palette of such colours, but not in those of a device.
    [[nodiscard]] bool HasInkProfile();
    // The samples of GetSampleStream aren't the colours yet: a Decode array applies to them. Conversions to
    // another colour space apply it; everything that passes on the samples as they are keeps it.
    [[nodiscard]] bool HasDecode();
    // A colour key, the colour that a soft mask was matted with, or opacity within the data.
    [[nodiscard]] bool IsTiedToSamples() const;

    // Decoded rows, each beginning on a new byte: GetFormat().GetRowSize() bytes, GetHeight() times. Where
    // one is missing, the stream fails. Inverting Decode arrays have been applied, others not. Null when the
    // data aren't what the dictionary says. Whoever reads it rewinds it first.
    [[nodiscard]] BSE::CByteStreamPtr GetSampleStream();
    // Replaces the data by rows like those of GetSampleStream, which are encoded when the file is written. A
    // Decode array stays if it still applies. First set the new size, depth and colour space.
    void SetData(const BSE::CByteStreamPtr& samples, std::string_view filter = {},
                 const CObjectPtr& parameters = {});

    void SetWidth(std::int32_t width) { SetEntry("Width", "W", Make<CIntegerObject>(width)); }
    void SetHeight(std::int32_t height) { SetEntry("Height", "H", Make<CIntegerObject>(height)); }
    void SetBitsPerComponent(std::int32_t bits) {
        SetEntry("BitsPerComponent", "BPC", Make<CIntegerObject>(bits));
    }
    void SetColorSpace(const CObjectPtr& colorSpace);
    void SetColorSpace(TColorSpaceFamily device);
    void SetImageMask(bool isMask) { SetEntry("ImageMask", "IM", Make<CBooleanObject>(isMask)); }
    void SetMask(const CObjectPtr& mask) { SetEntry("Mask", {}, mask); }
    void SetSMask(const CObjectPtr& mask) { SetEntry("SMask", {}, mask); }
    void SetMatte(const CObjectPtr& color) { SetEntry("Matte", {}, color); }
    void SetImageSubtype();

    // In dots per inch, as somebody set it: 72 before. The file doesn't have it.
    [[nodiscard]] double GetResolutionX() const { return m_resolutionX; }
    [[nodiscard]] double GetResolutionY() const { return m_resolutionY; }
    void SetResolutionX(double resolution) { m_resolutionX = resolution; }
    void SetResolutionY(double resolution) { m_resolutionY = resolution; }

    // To 8 bits a component. True as well when there was nothing to do.
    bool ConvertTo(TColorSpaceFamily device);
    bool ConvertToGray() { return ConvertTo(TColorSpaceFamily::DeviceGray); }
    bool ConvertToRGB() { return ConvertTo(TColorSpaceFamily::DeviceRGB); }
    bool ConvertToCMYK() { return ConvertTo(TColorSpaceFamily::DeviceCMYK); }
    // The colours of an Indexed image alone: its data stay as they are. One bit a pixel gets a palette, too.
    // Grays become DeviceGray in place of DeviceCMYK.
    bool ConvertPalette(TColorSpaceFamily device);
    // Replaces the indexes of a palette by its colours: gray ones if they all are, and with one bit a pixel
    // if they are black and white.
    bool ConvertToBaseColorSpace();

    // To one bit a pixel. An Indexed image with two colours stays one, unless they are black and white in
    // this order.
    bool ConvertToBitonal(TDitheringMode mode);
    // Only down: factors above 1 count as 1. The mode is for bitonal images. True as well when the size stays
    // the same after rounding. Indexes and DeviceN inks can't be averaged. What `mask` hides doesn't count in
    // the means. A bitonal image is read at once, and refused if it would lose a stroke or the tone of an
    // area, for which its resolution has to be set.
    bool Resample(double horizontal, double vertical, TDitheringMode mode, CImage mask);

    // Reads no further than it takes to tell.
    [[nodiscard]] CDistinctColors GetDistinctColors();
    [[nodiscard]] bool HasTwoColors(); // in whatever colour space
    // Replaces the indexes of a palette that holds no more than black and white.
    bool ConvertBlackAndWhitePalette();
    // An image of two colours with 8 bits a component to indexes of one bit.
    bool ConvertToTwoColorPalette();
    // To one pixel, to one bit a pixel or to gray, whatever the colours allow; tells what they are.
    bool ReduceColors(TColorCount& found);
    // Keeps the columns from `left` up to `right`, and the rows from `bottom` up to `top`, which count from
    // the lowest one. Only for 8 bits a component and images without masks, which cover the whole image.
    bool Crop(std::int32_t left, std::int32_t top, std::int32_t bottom, std::int32_t right);

private:
    enum class DecodeEffect { None, Inverts, Other };

    void SetEntry(std::string_view key, std::string_view shortKey, const CObjectPtr& value);
    void DeleteEntry(std::string_view key, std::string_view shortKey);
    [[nodiscard]] std::string_view GetLastFilter() const;
    void CompleteFromData();
    [[nodiscard]] DecodeEffect GetDecodeEffect();
    [[nodiscard]] bool IsAmbiguous(bool isCoded);
    [[nodiscard]] BSE::CByteStreamPtr GetColorSamples(CImageFormat& format);
    [[nodiscard]] COpacity GetOpacity(const CImageFormat& image);
    void SetConverted(const BSE::CByteStreamPtr& samples, const CObjectPtr& colorSpace, std::int32_t bits);

    CObjectPtr m_object;
    CColorSpaceCache* m_colorSpaces = nullptr;
    const CColorSpace* m_colorSpace = nullptr; // once it was asked for
    BSE::CByteStreamPtr m_samples;             // the same
    bool m_isComplete = false;                 // what only the data say stands in the dictionary
    double m_resolutionX = 72;
    double m_resolutionY = 72;
};

} // namespace PDF
