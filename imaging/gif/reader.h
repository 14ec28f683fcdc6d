#pragma once

#include "base/streams/buffered.h"

#include <cstdint>
#include <vector>

namespace GIF {

// Reads the images of a GIF file (GIF87a, GIF89a), each drawn over the ones before it; and of a variant,
// JIF99a, that has their pixels in zlib's coding.
class CReader {
public:
    // Finds the images. The file stands at its beginning and must outlive the reader.
    bool Open(BSE::CBufferedInputStream& input);
    [[nodiscard]] std::uint32_t GetImageCount() const { return m_imageCount; }
    // Images count from 1. False when the data of this one, or of one below it, are damaged.
    bool ReadImage(std::uint32_t number);

    // All images have this size.
    [[nodiscard]] std::uint32_t GetWidth() const { return m_width; }
    [[nodiscard]] std::uint32_t GetHeight() const { return m_height; }
    // The picture that the image makes of those before it: indexes, rows from the top.
    [[nodiscard]] const std::vector<std::uint8_t>& GetPixels() const { return m_canvas; }
    // Red, green and blue of each entry.
    [[nodiscard]] const std::vector<std::uint8_t>& GetPalette() const { return m_palette; }
    [[nodiscard]] std::int32_t GetTransparentIndex() const { return m_shown.transparentIndex; }

private:
    // What a graphic control extension says of the image behind it.
    struct CControl {
        std::int32_t transparentIndex = -1;
        bool isErased = false; // before the next image comes
    };
    struct CArea {
        std::uint32_t left = 0, top = 0, width = 0, height = 0;
        bool isInterlaced = false;
    };

    bool ReadHeader();
    bool CountImages();
    bool ReadNextImage();
    bool FindImage();
    bool ReadExtension();
    bool ReadDescriptor(CArea& area);
    bool ReadPalette(int flags, std::vector<std::uint8_t>& palette);
    bool ReadPixels(const CArea& area, std::vector<std::uint8_t>& pixels);
    bool Inflate(std::vector<std::uint8_t>& pixels);
    void Erase(const CArea& area, std::uint8_t nothing);
    void Draw(const CArea& area, const std::vector<std::uint8_t>& pixels);

    BSE::CBufferedInputStream* m_input = nullptr;
    bool m_isDeflated = false;
    std::int64_t m_start = 0; // of the first block
    std::uint32_t m_imageCount = 0, m_imagesRead = 0;
    std::uint32_t m_width = 0, m_height = 0;
    std::vector<std::uint8_t> m_canvas;
    std::vector<std::uint8_t> m_globalPalette, m_palette;
    CControl m_next, m_shown;
    CArea m_shownArea;
};

} // namespace GIF
