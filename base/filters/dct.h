// JPEG images: the PDF filter DCTDecode (ISO 32000-1, 7.4.8), JPEG files and JPEG strips of TIFF files.
#pragma once

#include "base/error.h"
#include "base/filters/rows.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>

namespace BSE {

enum class DCTColorSpace { Other, Gray, RGB, YCbCr, CMYK, YCCK };

// Samples have 8 bits. Resolutions are in dots per inch, 0 when there is none.
struct CDCTParameters {
    double XResolution = 0;
    double YResolution = 0;
    std::uint32_t Width = 0;
    std::uint32_t Height = 0;
    std::uint32_t Components = 0;
    DCTColorSpace ColorSpace = DCTColorSpace::Other;
    // -1: as the data say, or as is usual; 0: none; 1: YCbCr for three components, YCCK for four; 2, encoder
    // only: YCCK
    std::int32_t ColorTransform = -1;
    // Encoder only, with no transform: the last two of three components are differences of colour by
    // themselves.
    bool IsLab = false;
    // Readers of files take CMYK samples behind the marker for complements.
    bool HasAdobeMarker = false;
    std::uint32_t Quality = 75; // 0 to 100
};

// What the JPEG library found wrong, with the values that its message names.
class CDCTError final : public CError {
public:
    CDCTError(std::uint32_t code, const std::array<int, 8>& numbers, std::string text);
    [[nodiscard]] std::u16string GetMessage() const override;
    [[nodiscard]] CErrorPtr Clone() const override { return std::make_unique<CDCTError>(*this); }

private:
    std::array<int, 8> m_numbers;
    std::string m_text;
};

// Reads the header at once. Data that merely end give the rows that they hold. After an error nothing more
// can be read, but the length stays what the header says.
class CDCTDecodeFilter final : public CRowDecodeFilter {
public:
    // `parameters` may be null. Width and Height count where the data give no usable ones, ColorTransform
    // where they have no Adobe marker; then the record receives what the header says. `tables`, or null,
    // holds tables that the data leave out, as in TIFF files.
    CDCTDecodeFilter(CByteStreamPtr source, CDCTParameters* parameters, IErrorContext* context,
                     CByteStreamPtr tables = nullptr);
    ~CDCTDecodeFilter() override;

    [[nodiscard]] bool IsValid() const override { return m_codec && CRowDecodeFilter::IsValid(); }
    [[nodiscard]] std::int64_t GetLength() override;
    bool Rewind() override;
    bool SkipToEnd() override;

protected:
    bool DecodeRow(unsigned char* to) override;

private:
    struct Codec;

    bool ReadTables(const CByteStreamPtr& tables);
    bool Start();
    void Describe(CDCTParameters& parameters) const;
    bool Check(bool succeeded);

    CDCTParameters m_wanted;
    std::unique_ptr<Codec> m_codec; // none after an error
};

// Writes baseline JPEG. Finish fails when rows are missing, though the data are completed.
class CDCTEncodeFilter final : public CRowEncodeFilter {
public:
    CDCTEncodeFilter(CByteStreamPtr target, const CDCTParameters& parameters, IErrorContext* context);
    ~CDCTEncodeFilter() override;

protected:
    bool EncodeRow(const unsigned char* row) override;
    bool EndImage() override;

private:
    struct Codec;

    bool Check(bool succeeded);

    std::unique_ptr<Codec> m_codec; // none after an error
};

} // namespace BSE
