// How the images of a page reach its file. This room says what to code, and how well; whoever writes the file
// does it.
#pragma once

#include "base/streams/stream.h"
#include "mrc/analysis/bitmap.h"
#include "mrc/analysis/result.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace TIFF {

// An image as it will stand in the file. Its coder knows more about it.
class CCodedLayer {
public:
    virtual ~CCodedLayer() = default;
    // Bytes that it takes there.
    [[nodiscard]] virtual std::uint64_t GetSize() const = 0;
    // What readers will see, from the first row on. Null when they can't.
    [[nodiscard]] virtual BSE::CByteStreamPtr GetSampleStream() = 0;
};
using CCodedLayerPtr = std::unique_ptr<CCodedLayer>;

class CLayerCoder {
public:
    // Page is all of it in one piece. That and both colours are coded alike, pictures as the user wants them.
    enum class Layer { Page, Foreground, Background, Mask, Picture };

    virtual ~CLayerCoder() = default;
    // Borrows the pixels, and gives them back as they were. Null where it fails, which it has told by then.
    [[nodiscard]] virtual CCodedLayerPtr Code(COCRImage& pixels, Layer layer, std::int32_t quality) = 0;
};

// What is drawn in place of a page: the background, then the foreground where the mask is 0, then the
// pictures.
struct CCodedPage {
    struct CPicture {
        CCodedLayerPtr layer;
        CRegion place; // on the page
    };

    CCodedLayerPtr foreground;       // without the next two, the whole page
    CCodedLayerPtr background, mask; // both or none
    std::vector<CPicture> pictures;

    [[nodiscard]] std::uint64_t GetPicturesSize() const {
        std::uint64_t size = 0;
        for (const CPicture& picture : pictures) size += picture.layer->GetSize();
        return size;
    }
    [[nodiscard]] std::uint64_t GetSize() const {
        std::uint64_t size = GetPicturesSize();
        for (const CCodedLayerPtr* layer : {&foreground, &background, &mask})
            if (*layer) size += (*layer)->GetSize();
        return size;
    }
};

} // namespace TIFF
