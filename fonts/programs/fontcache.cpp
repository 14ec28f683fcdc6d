/*
 * Lists the font files of a folder and keeps what is known of their fonts in a binary file in the
 * user's cache folder. The cache opens with a version, a record size and a digest of the font
 * files' paths, and the fonts follow until the end of the data. Reading and writing share the same
 * tables of fields, so both sides agree on the order. Anything that doesn't match when reading
 * gives nothing, and the caller has to examine the fonts anew. The list passed for writing has to
 * be in the same order as the one passed for reading, because the digest depends on it.
 */
#include "fonts/programs/fontcache.h"

#include "base/hash.h"
#include "base/streams/outputfile.h"
#include "base/trace.h"
#include "common/byteorder.h"
#include "common/hexdigit.h"
#include "platform/file.h"
#include "platform/folder.h"
#include "platform/path.h"

#include <algorithm>
#include <array>
#include <bit>

namespace PDF {
namespace {

// All numbers in the file are little-endian.
constexpr std::uint8_t kVersion = 6;
// The sum of the fixed fields in WriteFont: 2 * 4 bytes of code page ranges, 6 * 8 of metrics, 8
// for mayBeEmbedded and 8 flags of one byte make 72. The texts behind them aren't counted. It has
// to follow when a fixed field is added.
constexpr std::uint32_t kRecordSize = 72; // of the characteristics
// 256 MiB. ReadFile treats a larger file like a missing one.
constexpr std::int64_t kLargestFile = 256 << 20;

using TDigest = std::array<std::uint8_t, BSE::CHashSHA1::kLength>;

void Complain(std::string_view message) {
    BSE::Trace(BSE::TraceSeverity::Error, "Font Collection", message);
}

class CWriter {
public:
    template <std::unsigned_integral T>
    void Write(T value) {
        // Grows first and takes the address afterwards, because growing may move the buffer.
        m_bytes.resize(m_bytes.size() + sizeof(T));
        common::StoreLittleEndian(&m_bytes[m_bytes.size() - sizeof(T)], value);
    }
    // Stores the bit pattern, so that a number comes back exactly as it was.
    void Write(double value) { Write(std::bit_cast<std::uint64_t>(value)); }
    void WriteBytes(std::span<const std::uint8_t> bytes) {
        m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
    }
    void WriteUnits(std::u16string_view text) {
        for (const char16_t unit : text) Write(static_cast<std::uint16_t>(unit));
    }
    // Behind its length, and with a zero at its end unless it is empty.
    void WriteText(std::u16string_view text) {
        // The length counts units without the closing zero: "Ab" takes 4 + 4 + 2 = 10 bytes, an
        // empty text just 4.
        Write(static_cast<std::uint32_t>(text.size()));
        WriteUnits(text);
        if (!text.empty()) Write(std::uint16_t{0});
    }
    [[nodiscard]] const std::vector<std::uint8_t>& GetBytes() const { return m_bytes; }

private:
    std::vector<std::uint8_t> m_bytes;
};

class CReader {
public:
    explicit CReader(std::span<const std::uint8_t> bytes) : m_rest(bytes) {}

    [[nodiscard]] bool IsOk() const { return m_isOk; }
    [[nodiscard]] bool IsAtEnd() const { return m_rest.empty(); }

    template <std::unsigned_integral T>
    T Read() {
        const auto bytes = ReadBytes(sizeof(T));
        // As no number has a size of zero, an empty span here means that the data ended too early.
        // The zero returned then is no real value, which IsOk() tells.
        return bytes.empty() ? T{0} : common::LoadLittleEndian<T>(bytes.data());
    }
    double ReadDouble() { return std::bit_cast<double>(Read<std::uint64_t>()); }
    std::span<const std::uint8_t> ReadBytes(std::uint64_t count) {
        // A failure is final: once a read goes beyond the end, later ones return nothing too, even
        // if they would fit. Callers can therefore read a whole record and ask IsOk() afterwards.
        m_isOk = m_isOk && count <= m_rest.size();
        if (!m_isOk) return {};
        const auto bytes = m_rest.first(count);
        m_rest = m_rest.subspan(count);
        return bytes;
    }
    std::u16string ReadText() {
        const std::uint64_t length = Read<std::uint32_t>();
        // The length is widened to 64 bits before this, so that doubling a damaged one can't wrap
        // around to a small number.
        const auto bytes = ReadBytes(length == 0 ? 0 : 2 * length + 2);
        std::u16string text;
        // Stops before the closing zero. Three characters take 8 bytes, and i runs over 0, 2 and
        // 4. Without any bytes the loop doesn't start.
        for (std::size_t i = 0; i + 2 < bytes.size(); i += 2)
            text += static_cast<char16_t>(common::LoadLittleEndian<std::uint16_t>(&bytes[i]));
        return text;
    }

private:
    std::span<const std::uint8_t> m_rest;
    bool m_isOk = true;
};

// The order in these three tables is the order in the file. Changing it, or adding a member,
// changes the format and calls for another kVersion.
constexpr bool CFontCharacteristics::*kFlags[] = {
    &CFontCharacteristics::isBold,     &CFontCharacteristics::isItalic, &CFontCharacteristics::isFixedPitch,
    &CFontCharacteristics::isSerif,    &CFontCharacteristics::isScript, &CFontCharacteristics::isSymbolic,
    &CFontCharacteristics::isOldStyle, &CFontCharacteristics::isOther};
constexpr double CFontCharacteristics::*kMetrics[] = {
    &CFontCharacteristics::ascent,    &CFontCharacteristics::descent,      &CFontCharacteristics::xHeight,
    &CFontCharacteristics::capHeight, &CFontCharacteristics::averageWidth, &CFontCharacteristics::weight};
constexpr std::u16string CInstalledFont::*kTexts[] = {
    &CInstalledFont::path,           &CInstalledFont::family,      &CInstalledFont::style,
    &CInstalledFont::postScriptName, &CInstalledFont::displayName, &CInstalledFont::characters};

void WriteFont(const CInstalledFont& font, CWriter& to) {
    to.Write(font.codePageRange1);
    to.Write(font.codePageRange2);
    for (const auto metric : kMetrics) to.Write(font.*metric);
    to.Write(std::uint64_t{font.mayBeEmbedded});
    for (const auto flag : kFlags) to.Write(static_cast<std::uint8_t>(font.*flag));
    for (const auto text : kTexts) to.WriteText(font.*text);
}

// Has to mirror WriteFont step by step. It doesn't report damaged data itself; the fields are then
// zero, false or empty, and the caller asks the reader.
CInstalledFont ReadFont(CReader& from) {
    CInstalledFont font;
    font.codePageRange1 = from.Read<std::uint32_t>();
    font.codePageRange2 = from.Read<std::uint32_t>();
    for (const auto metric : kMetrics) font.*metric = from.ReadDouble();
    font.mayBeEmbedded = from.Read<std::uint64_t>() != 0;
    for (const auto flag : kFlags) font.*flag = from.Read<std::uint8_t>() != 0;
    for (const auto text : kTexts) font.*text = from.ReadText();
    return font;
}

TDigest GetDigest(std::span<const std::uint8_t> bytes) {
    TDigest digest{};
    BSE::CHashSHA1 hash;
    hash.Update(bytes.data(), bytes.size());
    hash.Final(digest.data());
    return digest;
}

// Paths alone count: the cache names them, but a font that replaces another in its place isn't noticed.
TDigest GetDigest(std::span<const std::u16string> files) {
    // The length in front of each path keeps the borders between paths in the digest: without it,
    // "ab" and "c" would give the same bytes as "a" and "bc".
    CWriter paths;
    for (const std::u16string_view file : files) {
        paths.Write(static_cast<std::uint32_t>(file.size()));
        paths.WriteUnits(file);
    }
    return GetDigest(paths.GetBytes());
}

// One file for each folder; empty when the user has no place for it.
std::u16string GetCachePath(std::u16string_view folder) {
    std::u16string path = platform::UserCacheFolder();
    if (path.empty()) return path;
    for (const std::u16string_view name : {u"Quandrel", u"Caches", u"Installed Fonts"}) {
        path += u'/';
        path += name;
        // Made level by level, as a folder needs its parent to exist first.
        platform::MakeFolder(path);
    }
    CWriter id;
    // With the format in the name, a program that uses another version keeps a file of its own
    // instead of overwriting this one.
    id.Write(std::uint32_t{kVersion});
    id.Write(std::uint64_t{kRecordSize});
    id.WriteUnits(folder);
    path += u'/';
    // The digest turns a folder path of any length into 40 hexadecimal digits, without separators
    // that a file name couldn't contain.
    for (const std::uint8_t byte : GetDigest(id.GetBytes())) {
        path += static_cast<char16_t>(common::kHexDigits[byte >> 4]);
        path += static_cast<char16_t>(common::kHexDigits[byte & 15]);
    }
    return path + u".dat";
}

bool IsFontFile(std::u16string_view name) {
    const std::size_t dot = name.rfind(u'.');
    // Without a dot there is no extension; npos + 1 would wrap to 0 and compare the whole name, so
    // that a file called "ttf" would count.
    if (dot == name.npos) return false;
    return std::ranges::any_of(std::array{u"ttf", u"ttc", u"otf", u"pfb", u"pfa"},
                               [&](std::u16string_view extension) {
                                   return platform::EqualIgnoringCase(name.substr(dot + 1), extension);
                               });
}

std::vector<std::uint8_t> ReadFile(std::u16string_view path) {
    platform::Code code{};
    platform::File file = platform::File::OpenPath(path, platform::Open::ReadRegular, code);
    // An empty result stands for all failures alike: a file that can't be opened, is empty or is
    // too large.
    if (!file.IsOpen() || file.Size() <= 0 || file.Size() > kLargestFile) return {};
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(file.Size()));
    bytes.resize(file.ReadAt(0, bytes.data(), bytes.size()));
    return bytes;
}

} // namespace

std::vector<std::u16string> ListFontFiles(std::u16string_view folder) {
    std::vector<platform::Entry> entries;
    platform::ThrowIfPassing(platform::ListFolder(folder, entries));
    // Sorted by name, because the digest of the cache depends on the order, and a folder may list
    // its entries in a different one next time.
    std::ranges::sort(entries, {}, &platform::Entry::name);
    std::vector<std::u16string> files;
    for (const platform::Entry& entry : entries) {
        const std::u16string path = std::u16string(folder) + u'/' + entry.name;
        if (!entry.isFolder) {
            if (IsFontFile(entry.name)) files.push_back(path);
        } else if (platform::FollowLinks(path) == path) {
            // Reached when resolving links leaves the path as it is. A link to a folder further up
            // would otherwise lead round in circles. The folder given by the caller must be free
            // of links itself, or its subfolders fail this comparison.
            const std::vector<std::u16string> inner = ListFontFiles(path);
            files.insert(files.end(), inner.begin(), inner.end());
        }
    }
    return files;
}

std::optional<std::vector<CInstalledFont>> ReadFontCache(std::u16string_view folder,
                                                         std::span<const std::u16string> files) {
    const std::vector<std::uint8_t> bytes = ReadFile(GetCachePath(folder));
    if (bytes.empty()) return std::nullopt;
    CReader in(bytes);
    // The reads happen from left to right, and each one moves the reader on, so the order of these
    // conditions is the layout of the header: 1 + 4 + 4 bytes.
    if (in.Read<std::uint8_t>() != kVersion || in.Read<std::uint32_t>() != kRecordSize ||
        in.Read<std::uint32_t>() != TDigest().size()) {
        Complain("Font cache has incompatible version.");
        return std::nullopt;
    }
    // Data that ends within the digest gives an empty span, which differs from the 20 bytes
    // expected and so counts as outdated.
    if (!std::ranges::equal(in.ReadBytes(TDigest().size()), GetDigest(files))) {
        Complain("Font cache is outdated (different digest).");
        return std::nullopt;
    }
    // Used for comparison alone. The fonts are read until the data ends, so a damaged count can't
    // make this reserve a huge amount of memory.
    const std::uint32_t count = in.Read<std::uint32_t>();
    std::vector<CInstalledFont> fonts;
    while (in.IsOk() && !in.IsAtEnd()) fonts.push_back(ReadFont(in));
    if (!in.IsOk() || fonts.size() != count) {
        Complain("Invalid number of fonts in cache.");
        return std::nullopt;
    }
    return fonts;
}

bool WriteFontCache(std::u16string_view folder, std::span<const std::u16string> files,
                    std::span<const CInstalledFont> fonts) {
    const std::u16string path = GetCachePath(folder);
    if (path.empty()) return false;
    CWriter out;
    // The types of the arguments choose the sizes in the file: one byte for the version, four for
    // the record size. ReadFontCache names the same types.
    out.Write(kVersion);
    out.Write(kRecordSize);
    const TDigest digest = GetDigest(files);
    out.Write(static_cast<std::uint32_t>(digest.size()));
    out.WriteBytes(digest);
    out.Write(static_cast<std::uint32_t>(fonts.size()));
    for (const CInstalledFont& font : fonts) WriteFont(font, out);
    BSE::COutputFile file(path);
    const std::vector<std::uint8_t>& bytes = out.GetBytes();
    // Each step needs the one before, so a file that wasn't written completely is never committed.
    if (file.IsValid() && file.GetStream()->WriteAll(bytes.data(), bytes.size()) && file.Commit())
        return true;
    Complain("Error writing to font cache.");
    return false;
}

} // namespace PDF
