// The PDF filter JBIG2Decode (ISO 32000-1, 7.4.7). In decoded rows 0 is black.
#pragma once

#include "base/error.h"
#include "base/filters/rows.h"

#include <cstdint>
#include <string_view>
#include <vector>

struct JB2_Compress_Handle;
struct JB2_Document_Handle;

namespace BSE {

struct CJBIG2Parameters {
    CByteStreamPtr Globals; // segments that several images share; for the decoder
    std::uint64_t GlobalsLength = 0;
    std::uint32_t Width = 0;
    std::uint32_t Height = 0;
    double XResolution = 300; // dots per inch, 0 for none
    double YResolution = 300;
    std::uint32_t Page = 1;      // to decode, of a file with several
    std::uint32_t PageCount = 0; // found by the decoder
    std::uint64_t Work = 0;      // what it took, in pixels drawn, whether there is an image or not
};

// A warning or an error whose text comes from the codec.
class CJBIG2Error final : public CError {
public:
    CJBIG2Error(std::uint32_t code, std::string_view text);
    [[nodiscard]] CErrorPtr Clone() const override { return std::make_unique<CJBIG2Error>(*this); }
};

// Not valid for images that can't be decoded, or only in part.
class CJBIG2DecodeFilter final : public CRowDecodeFilter {
public:
    // `parameters` may be null, and receives what the page says.
    CJBIG2DecodeFilter(CByteStreamPtr source, CJBIG2Parameters* parameters, IErrorContext* context);
    ~CJBIG2DecodeFilter() override;

    bool Rewind() override;

protected:
    bool DecodeRow(unsigned char* to) override;

private:
    struct Callbacks;

    // First a filter that is whole, so that it cleans up when opening throws.
    CJBIG2DecodeFilter(CByteStreamPtr source, IErrorContext* context);
    bool Open();
    bool DecodeBlock();

    CJBIG2Parameters m_parameters;
    std::uint64_t m_freeMemory; // what the codec may still take
    JB2_Document_Handle* m_document = nullptr;
    std::vector<unsigned char> m_block; // decoded rows, from m_blockStart on
    std::int64_t m_blockStart = 0;
    std::int64_t m_nextRow = 0;
};

// Codes the image when all its rows are there: only Finish tells whether there is a result. Without one
// nothing is written.
class CJBIG2EncodeFilter final : public CRowEncodeFilter {
public:
    CJBIG2EncodeFilter(CByteStreamPtr target, const CJBIG2Parameters& parameters, IErrorContext* context);
    ~CJBIG2EncodeFilter() override;

protected:
    bool EncodeRow(const unsigned char* row) override;
    bool EndImage() override;

private:
    struct Callbacks;

    CJBIG2EncodeFilter(CByteStreamPtr target, IErrorContext* context); // as above
    bool Start(const CJBIG2Parameters& parameters);

    JB2_Compress_Handle* m_compression = nullptr;
    std::vector<unsigned char> m_line;
};

} // namespace BSE
