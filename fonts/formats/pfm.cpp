#include "fonts/formats/pfm.h"

#include <string_view>

namespace PFM {

namespace {

constexpr std::string_view kDeviceName = "PostScript";
constexpr std::size_t kLongestName = 255;
constexpr std::int32_t kExtensionOffset = 147;
constexpr std::int32_t kDeviceNameOffset = 199;

class CWriter {
public:
    explicit CWriter(std::vector<std::uint8_t>& to) : m_to(to) {}

    void Byte(std::int32_t value) { Put(value, 1); }
    void Short(std::int32_t value) { Put(value, 2); }
    void Long(std::int32_t value) { Put(value, 4); }
    void Text(std::string_view text) {
        m_to.insert(m_to.end(), text.begin(), text.end());
        m_to.push_back(0);
    }

private:
    void Put(std::int32_t value, int size) {
        for (int i = 0; i < size; ++i) m_to.push_back(static_cast<std::uint8_t>(value >> 8 * i));
    }

    std::vector<std::uint8_t>& m_to;
};

} // namespace

void CPFM::Write(std::vector<std::uint8_t>& to) const {
    const auto cut = [](const std::string& name) { return std::string_view(name).substr(0, kLongestName); };
    const auto getSize = [](std::string_view text) { return static_cast<std::int32_t>(text.size()) + 1; };
    const std::int32_t faceOffset = kDeviceNameOffset + getSize(kDeviceName);
    const std::int32_t nameOffset = faceOffset + getSize(cut(faceName));
    const std::int32_t widthsOffset = nameOffset + getSize(cut(postScriptName));
    const std::int32_t characters = lastCharacter - firstCharacter + 1;

    CWriter out(to);
    out.Short(0x0100);
    out.Long(widthsOffset + 2 * characters);
    for (int i = 0; i < 60; ++i) out.Byte(0); // a notice
    out.Short(0x81);                          // a vector font that the device holds
    out.Short(10);                            // points
    out.Short(300);                           // resolution, both ways
    out.Short(300);
    out.Short(ascent);
    out.Short(internalLeading);
    out.Short(externalLeading);
    out.Byte(italic);
    out.Byte(0); // underlined
    out.Byte(0); // struck out
    out.Short(weight);
    out.Byte(1);     // character set
    out.Short(0);    // width in pixels: it varies
    out.Short(1000); // height in pixels
    out.Byte(pitchAndFamily);
    out.Short(averageWidth);
    out.Short(maximumWidth);
    out.Byte(firstCharacter);
    out.Byte(lastCharacter);
    out.Byte(0); // default character
    out.Byte(0); // word break
    out.Short(0);
    out.Long(kDeviceNameOffset);
    out.Long(faceOffset);
    out.Long(0); // no bitmaps
    out.Long(0);

    out.Short(30); // the size of what follows up to the metrics
    out.Long(kExtensionOffset);
    out.Long(widthsOffset);
    for (int i = 0; i < 3; ++i) out.Long(0); // no origins, no kerning of pairs or tracks
    out.Long(nameOffset);
    out.Long(0);

    // In units of the em: sizes and places for whoever imitates what the font doesn't have.
    for (const std::int32_t value :
         {52,  240, 0,   1000, 3,  1000, 1000, capHeight, xHeight, -1,  -1, 0, -500,
          250, 500, 500, 100,  50, 50,   100,  25,        25,      405, 50, 0, 0})
        out.Short(value);

    out.Text(kDeviceName);
    out.Text(cut(faceName));
    out.Text(cut(postScriptName));
    for (std::int32_t code = firstCharacter; code <= lastCharacter && code < 256; ++code)
        if (code >= 0) out.Short(widths[static_cast<std::size_t>(code)]);
}

} // namespace PFM
