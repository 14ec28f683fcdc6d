// JPEG data in TIFF files: both kinds, compression 7 and the old one, 6, which spreads a JPEG stream over
// tags (TIFF 6.0, section 22).
#pragma once

#include "base/streams/buffered.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace TIFF {

class CImage;

// Where the parts of a JPEG stream stand, and what its headers say. Positions are those of the copy.
struct CJPEGLayout {
    struct Component {
        std::uint32_t identifier, sampling, quantization;
        std::uint32_t dc = 0, ac = 0;
    };
    struct Segment {
        std::uint32_t position, length;
    };

    std::uint32_t width = 0, height = 0, precision = 0;
    std::vector<Component> components;
    std::array<std::uint32_t, 4> quantizationTables{}, dcTables{}, acTables{}; // by identifier
    std::uint32_t restartInterval = 0;
    std::uint32_t scans = 0;
    std::uint32_t position = 0, length = 0;
    std::vector<Segment> segments; // coded data between markers
    // Of an Adobe marker, or 1 with a JFIF one: 0 says that the colours are stored as they are.
    std::optional<std::uint32_t> colorTransform;
    bool hasAdobeMarker = false;
};

// Copies a JPEG stream without its application segments and comments. Nothing for data that are no JPEG
// stream, or can't be written.
std::optional<CJPEGLayout> CopyJPEG(const BSE::CByteStreamPtr& source, BSE::CBufferedOutputStream& output);

// Only reads the headers.
[[nodiscard]] std::optional<std::uint32_t> FindJPEGColorTransform(const BSE::CByteStreamPtr& source);

// Puts the JPEG stream of an image of compression 6 together.
class CJPEGExtractor {
public:
    explicit CJPEGExtractor(CImage& image) : m_image(image) {}

    // Null when parts are missing.
    [[nodiscard]] BSE::CByteStreamPtr Extract();

private:
    using Bytes = std::vector<std::uint8_t>;
    // What a part of the file holds of a JPEG stream, up to its coded data.
    struct Headers {
        Bytes segments; // all but the scan header
        Bytes scan;
        bool hasFrame = false, hasQuantization = false, hasHuffman = false, hasRestart = false;
        [[nodiscard]] bool IsComplete() const {
            return hasFrame && hasQuantization && hasHuffman && !scan.empty();
        }
    };

    [[nodiscard]] std::optional<Headers> ReadHeaders(std::uint64_t offset, std::uint64_t length) const;
    [[nodiscard]] BSE::CByteStreamPtr FindWholeStream() const;
    [[nodiscard]] std::array<std::uint32_t, 2> GetSampling() const;
    bool AddQuantization(Headers& headers);
    bool AddHuffman(Headers& headers);
    void AddFrame(Headers& headers) const;
    void AddRestart(Headers& headers) const;
    void AddScan(Headers& headers) const;
    [[nodiscard]] BSE::CByteStreamPtr Join(const Headers& headers) const;

    CImage& m_image;
    // Which table each component uses.
    std::vector<std::uint8_t> m_quantization, m_dc, m_ac;
};

} // namespace TIFF
