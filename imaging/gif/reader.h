#pragma once

#include "base/streams/buffered.h"

#include <cstdint>
#include <vector>

namespace GIF {

// Reads the images of a GIF file (GIF87a, GIF89a), each drawn over the ones before it; and of a variant,
// JIF99a, that has their pixels in zlib's coding.
class CReader {
public:
    // The source stands at the beginning of the file and must outlive the reader.
    explicit CReader(BSE::CBufferedInputStream& input) : m_input(input) {}

    bool ReadHeader();
    // Draws the next image. False when there is none, or its data are damaged.
    bool ReadImage();
    // The number of images from here on. The reader can't be used afterwards.
    std::uint32_t CountImages();

    // The picture so far: indexes, rows from the top. Later images may make it larger.
    [[nodiscard]] std::uint32_t GetWidth() const { return m_width; }
    [[nodiscard]] std::uint32_t GetHeight() const { return m_height; }
    [[nodiscard]] const std::vector<std::uint8_t>& GetPixels() const { return m_canvas; }
    // Of the last image: red, green and blue of each entry.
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

    bool FindImage();
    bool ReadExtension();
    bool ReadDescriptor(CArea& area);
    bool ReadPalette(int flags, std::vector<std::uint8_t>& palette);
    bool ReadPixels(const CArea& area, std::vector<std::uint8_t>& pixels);
    bool Inflate(std::vector<std::uint8_t>& pixels);
    bool Grow(const CArea& area);
    void Erase(const CArea& area);
    void Draw(const CArea& area, const std::vector<std::uint8_t>& pixels);

    BSE::CBufferedInputStream& m_input;
    bool m_isDeflated = false;
    std::uint32_t m_width = 0, m_height = 0;
    std::vector<std::uint8_t> m_canvas;
    std::vector<std::uint8_t> m_globalPalette, m_palette;
    CControl m_next, m_shown;
    CArea m_shownArea;
};

} // namespace GIF
