#pragma once

#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <string>
#include <string_view>

namespace TIFF {

// Analyses one page after the other: SetPage or SetImage, then Recognize. Results, mask and processed image
// stay until the next page comes.
class COCREngine {
public:
    virtual ~COCREngine() = default;

    // Names and values: "Name=value;Name=value". False for a name that the engine doesn't know.
    virtual bool SetParameters(std::string_view) { return true; }
    // The page's samples as they are. The page must live until Recognize is done. An engine takes whole pages
    // or images; the other call answers false.
    virtual bool SetPage(const COCRImage&) { return false; }
    // The page turned upright, with 0 for black, maybe reduced to one bit.
    virtual bool SetImage(const COCRImage&) { return false; }
    virtual bool Recognize() = 0;

    [[nodiscard]] const COCRResult& GetResult() const { return m_result; }
    // The page as the engine has improved it, or null.
    [[nodiscard]] virtual const COCRImage* GetProcessedImage() const { return nullptr; }
    // One bit for each pixel, 0 for text and whatever else is dark; or null.
    [[nodiscard]] virtual const COCRImage* GetMask() const { return nullptr; }
    // Why the last page failed; for people.
    [[nodiscard]] virtual std::string GetErrorMessage() const { return {}; }

protected:
    COCRResult m_result;
};

} // namespace TIFF
