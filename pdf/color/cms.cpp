/*
 * Picks the colour engine for a name and reads the tables of printed inks. An empty name, "lcms"
 * and "msicm" go straight to Little CMS; another one is first tried as the path of a table, then
 * as "neugebauer" or "none", and ends at Little CMS when nothing fits. The built-in engine with a
 * table of zeros stands in when Little CMS can't be made. The transform from CMYK to BGRA is made
 * on first use and then belongs to the engine.
 */
#include "pdf/color/cms.h"

#include "base/streams/filestream.h"
#include "pdf/color/defaultcms.h"
#include "pdf/color/littlecms.h"
#include "platform/path.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string>

namespace PDF {
namespace {

// A longer name is cut, and what is left is still too long to match a name that Create knows.
constexpr std::size_t kLongestName = 39;
constexpr std::uint64_t kLongestTable = 16 * 160;

std::string ToLowerCase(std::string_view name) {
    std::string lower(name.substr(0, kLongestName));
    for (char& character : lower)
        if (character >= 'A' && character <= 'Z') character = static_cast<char>(character - 'A' + 'a');
    return lower;
}

std::string_view SkipBlanks(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(" \t\r"), text.size()));
}

// "red, green, blue"; takes the line from the text.
std::optional<std::array<double, 3>> ReadColor(std::string_view& text) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    std::array<double, 3> color{};
    for (std::size_t i = 0; i < color.size(); ++i) {
        // The comma must follow the number at once: "1, 0, 0" is read, "1 , 0, 0" isn't.
        if (i > 0 && !line.starts_with(',')) return std::nullopt;
        line = SkipBlanks(line.substr(i > 0 ? 1 : 0));
        float value = 0;
        const auto [rest, error] = std::from_chars(line.data(), line.data() + line.size(), value);
        if (error != std::errc()) return std::nullopt;
        color[i] = value;
        line.remove_prefix(static_cast<std::size_t>(rest - line.data()));
    }
    return color;
}

// Colours that the file doesn't give are black. Nothing when there is no such file; a folder is none.
std::optional<SNeugebauerTable> ReadTable(std::string_view path) {
    const auto file =
        BSE::MakeObject<BSE::CFileStream>(platform::PathText(path), BSE::FileMode::ReadRegular, nullptr);
    if (!file->IsValid()) return std::nullopt;
    std::string text(kLongestTable, '\0');
    text.resize(file->ReadAll(reinterpret_cast<unsigned char*>(text.data()), text.size()));
    SNeugebauerTable table{};
    std::string_view rest = text;
    for (auto& entry : table) {
        const auto color = ReadColor(rest);
        // The first line that can't be read ends the table, but the colours before it are kept.
        if (!color) break;
        entry = *color;
    }
    return table;
}

} // namespace

std::shared_ptr<CCMS> CCMS::Create(std::string_view engine, std::u16string_view rgbProfile,
                                   std::u16string_view cmykProfile, bool compensatesBlackPoint) {
    const std::string name = ToLowerCase(engine);
    // The path is tried as it was given, since the lower-case copy may be cut or name another
    // file.
    if (!name.empty() && name != "lcms" && name != "msicm") {
        // A file of that name goes before the names.
        if (const auto table = ReadTable(engine))
            return std::make_shared<CDefaultCMS>(*table, compensatesBlackPoint);
        if (name == "neugebauer")
            return std::make_shared<CDefaultCMS>(CDefaultCMS::kInks, compensatesBlackPoint);
        if (name == "none") return std::make_shared<CDefaultCMS>(SNeugebauerTable{}, compensatesBlackPoint);
    }
    if (auto lcms = Clcms::Create(rgbProfile, cmykProfile, compensatesBlackPoint)) return lcms;
    return std::make_shared<CDefaultCMS>(SNeugebauerTable{}, compensatesBlackPoint);
}

const CColorTransform* CCMS::GetCMYKToRGBTransform() {
    // A null result isn't remembered, so each call tries again after a failure.
    if (!m_cmykToRGB)
        m_cmykToRGB =
            CreateTransform(GetDeviceProfile(TPixelFormat::CMYK), TPixelFormat::CMYK,
                            GetDeviceProfile(TPixelFormat::RGB), TPixelFormat::BGRA, m_compensatesBlackPoint);
    return m_cmykToRGB.get();
}

} // namespace PDF
