// JPEG 2000 images: the PDF filter JPXDecode (ISO 32000-1, 7.4.9).
#pragma once

#include "base/error.h"
#include "base/filters/rows.h"

#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <vector>

struct JP2_Decompress_Handle;

namespace BSE {

enum class JPXColorSpace { Gray, RGB, CMYK, YCC, Lab, ICC };

// Checks that the decoder makes on request. A bit that was asked for stays set when the data pass.
enum JPXCheck : std::uint32_t {
    kJPXBestColorSpecification = 1, // of several colour specifications exactly one is marked as the best
    kJPXColorMethod = 2,
    kJPXNoCIEJab = 4,
    kJPXEqualDepths = 8,  // all colour channels have the same depth
    kJPXValidDepths = 16, // 1 to 38 bits
    kJPXOpacity = 32,     // at most one opacity channel, for the whole image
    kJPXAllChecks = 63,
    // Findings, set by the decoder:
    kJPXDamaged = 64,
    kJPXUnspecifiedChannel = 128,
};

struct CJPXParameters {
    double XResolution = 0; // dots per inch; 0 for none
    double YResolution = 0;
    std::vector<unsigned char> Palette; // entry by entry, one byte for each channel
    std::uint32_t PaletteEntries = 0;   // 0 without a palette
    std::uint32_t PaletteChannels = 0;
    std::uint32_t Width = 0;
    std::uint32_t Height = 0;
    std::uint32_t BitsPerComponent = 0;
    std::uint32_t Components = 0;    // in the data, opacity included
    std::uint32_t ColorChannels = 0; // found by the decoder
    JPXColorSpace ColorSpace = JPXColorSpace::Gray;
    std::array<std::int32_t, 6> LabRange = {0, 100, -100, 100, -100, 100}; // L, a, b, each from and to
    std::uint32_t Quality = 100;                                           // below 100 lossy
    bool IsPlainJP2 = false; // for the encoder: JP2 in place of JPX, for more readers and fewer colour spaces
    bool HasOpacity = false; // found by the decoder
    bool IsOpacityPremultiplied = false;
    std::uint32_t Checks = 0; // of JPXCheck
};

// Built from a result of the codec.
class CJPXError final : public CError {
public:
    explicit CJPXError(std::int32_t result);
    [[nodiscard]] CErrorPtr Clone() const override { return std::make_unique<CJPXError>(*this); }
};

struct CFreeDeleter {
    void operator()(unsigned char* block) const { std::free(block); }
};

// Hands out rows of interleaved samples, packed when they don't have 8 bits: BitsPerComponent and Components
// of the parameters say how many there are, opacity included. Images with a palette come as indexes, YCC
// images as RGB.
class CJPXDecodeFilter final : public CRowDecodeFilter {
public:
    // `parameters` may be null; its Checks say what to check, and it receives what the data say.
    CJPXDecodeFilter(CByteStreamPtr source, CJPXParameters* parameters, IErrorContext* context);
    ~CJPXDecodeFilter() override;

    bool Rewind() override;

protected:
    bool DecodeRow(unsigned char* to) override;

private:
    struct Callbacks;
    // First a filter that is whole, so that it cleans up when opening throws.
    CJPXDecodeFilter(CByteStreamPtr source, IErrorContext* context);
    // Where the samples of a component lie along one side of the image. All positions are on the grid that
    // the components share; a smaller component has fewer samples there, and each is shown more than once.
    struct Axis {
        std::uint64_t step, imageStep;   // from one sample to the next, here and in the image
        std::uint64_t start, imageStart; // number of the first sample
        std::uint64_t count, size;       // of the samples, and of the image's

        // The first pixel that shows the sample.
        [[nodiscard]] std::uint64_t GetPixel(std::uint64_t sample) const;
    };
    struct Component {
        std::uint32_t depth;
        bool isSigned;
        Axis x;
        Axis y;
    };

    bool Open();
    bool FindComponents();
    [[nodiscard]] Axis FindAxis(std::size_t component, bool isVertical) const;
    void ConvertYCC(unsigned char* row) const;
    void Describe(CJPXParameters& parameters) const;
    void TakePalette(CJPXParameters& parameters) const;
    void CheckColors(CJPXParameters& parameters) const;
    void CheckChannels(CJPXParameters& parameters) const;
    bool DecodeBlock();
    void TakeSamples(const void* samples, std::uint32_t component, std::uint64_t row, std::uint64_t column,
                     std::uint64_t count);
    [[nodiscard]] std::uint32_t GetProperty(std::int32_t key, std::size_t component = 0) const;

    JP2_Decompress_Handle* m_codec = nullptr;
    std::uint32_t m_width = 0;
    std::uint32_t m_bits = 0;
    std::vector<Component> m_components;
    bool m_isYCC = false;
    std::int64_t m_blockHeight = 0;
    std::unique_ptr<unsigned char[], CFreeDeleter> m_block; // decoded rows, from m_blockStart on
    std::int64_t m_blockStart = 0;
    std::int64_t m_blockRows = 0;
    std::int64_t m_nextRow = 0;
};

// Codes the rows as they come, and keeps what it has coded: only Finish tells whether there is a result.
// Without one nothing is written.
class CJPXEncodeFilter final : public CRowEncodeFilter {
public:
    CJPXEncodeFilter(CByteStreamPtr target, CJPXParameters parameters, IErrorContext* context);
    ~CJPXEncodeFilter() override;

protected:
    bool EncodeRow(const unsigned char* row) override;
    bool EndImage() override;

private:
    class CCompression;

    CJPXParameters m_parameters;
    std::unique_ptr<CCompression> m_compression; // from the first row on
};

} // namespace BSE
