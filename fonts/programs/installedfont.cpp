/*
 * Describes the fonts in a file without loading more of it than needed. The first four bytes
 * decide the path: a collection lists the offsets of its members, a single TrueType or OpenType
 * font starts at offset 0, and anything else is loaded whole as a Type 1 program. Each result goes
 * through Add, which drops failed and nameless fonts, so one bad member doesn't cost the others.
 * Characters are kept as a flat string of run ends, which ListCharacters builds in ascending order
 * and HasCharacters searches by halves; the two depend on the same layout.
 */
#include "fonts/programs/installedfont.h"

#include "base/trace.h"
#include "fonts/formats/bytereader.h"
#include "fonts/formats/ttf.h"
#include "fonts/programs/sfntprogram.h"
#include "platform/file.h"

#include <algorithm>

namespace PDF {
namespace {

constexpr std::string_view kComponent = "Font Collection";
constexpr std::uint32_t kCollection = 0x74746366; // "ttcf"
// A longer table is cut off here, not refused, so what parses it may see only its first part.
constexpr std::uint64_t kLargestTable = 1u << 20; // of those that are read here
constexpr std::uint64_t kLargestType1 = 16u << 20;
constexpr std::uint64_t kMostMembers = 1000; // of a collection

std::u16string RemoveBlanks(std::u16string text) {
    std::erase(text, u' ');
    return text;
}

// Even where only one of the glyphs is shown (OpenType, OS/2, fsType).
bool IsProtected(const TTF::COS2& os2) {
    constexpr std::uint16_t kNoSubsets = 0x100;
    constexpr std::uint16_t kBitmapsOnly = 0x200;
    constexpr std::uint16_t kUsages = 0xE; // of which the most generous one counts
    constexpr std::uint16_t kNoEmbedding = 2;
    // Usage bits are compared as a whole, so the prohibition counts only when it stands alone: 2
    // is protected, but 6 also has a more generous bit and isn't. 0 restricts nothing.
    return (os2.fsType & (kNoSubsets | kBitmapsOnly)) != 0 || (os2.fsType & kUsages) == kNoEmbedding;
}

// Without those that mean something else in each font, and halves of others.
std::u16string ListCharacters(const TTF::CCMap& cmap) {
    constexpr char16_t kFirstHalf = 0xD800;
    constexpr char16_t kLastPrivate = 0xF8FF;
    std::u16string runs;
    for (const CCharacterRange& range : ListCharacterRanges(cmap, kNoGlyph)) {
        if (range.first >= kFirstHalf && range.first <= kLastPrivate) continue;
        // Runs that touch or overlap are joined, which needs ranges in ascending order: after A to
        // Z, a range from [ to ` extends the run to A to `. The maximum keeps a range that lies
        // inside the last run from shortening it. The sum is an int and doesn't wrap at 0xFFFF.
        if (!runs.empty() && range.first <= runs.back() + 1)
            runs.back() = std::max(runs.back(), range.last);
        else
            runs += {range.first, range.last};
    }
    return runs;
}

// Classes of fonts (OpenType, OS/2, sFamilyClass).
void SetClass(std::int16_t familyClass, CFontCharacteristics& to) {
    const int major = familyClass >> 8;
    const int minor = familyClass & 7;
    // Subclass 0 counts as unclassified: 0x0800 sets isOther alone, while 0x0802, a plain sans
    // serif, leaves all of these flags off.
    to.isOther = minor == 0;
    switch (major) {
    case 1:
        to.isSerif = to.isOldStyle = true;
        break;
    case 3:
        to.isSerif = true;
        to.isScript = minor == 2;
        break;
    case 4:
    case 5:
        to.isSerif = true;
        break;
    case 7:
        to.isSerif = to.isOther = true;
        break;
    case 8:
        break;
    case 10:
        to.isScript = true;
        break;
    case 12:
        to.isSymbolic = true;
        break;
    default:
        to.isOther = true;
    }
}

class CFontFileReader {
public:
    explicit CFontFileReader(std::u16string_view path) : m_path(path) {
        platform::Code code{};
        m_file = platform::File::OpenPath(path, platform::Open::ReadRegular, code);
        platform::ThrowIfPassing(code);
    }

    std::vector<CInstalledFont> Read() {
        if (!m_file.IsOpen()) {
            BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Font file could not be opened: %S", m_path);
            return {};
        }
        const TTF::TTable start = ReadBytes(0, 12);
        PS::CByteReader in(start);
        const std::uint32_t version = in.ReadUInt32();
        std::vector<CInstalledFont> fonts;
        if (version == kCollection) {
            // Skips the version of the collection header; the number of members follows it, and
            // their offsets begin at byte 12.
            in.ReadUInt32();
            const std::uint64_t count = std::min<std::uint64_t>(in.ReadUInt32(), kMostMembers);
            // When the file ends before the last offset this is empty, and the collection gives no
            // fonts at all.
            const TTF::TTable offsets = ReadBytes(12, 4 * count);
            for (std::size_t i = 0; i + 4 <= offsets.size(); i += 4)
                Add(ReadSfnt(common::LoadBigEndian<std::uint32_t>(&offsets[i])), fonts);
        } else if (version == TTF::kTrueTypeVersion || version == TTF::kAppleVersion ||
                   version == TTF::kOpenTypeVersion) {
            Add(ReadSfnt(0), fonts);
        } else {
            Add(ReadType1(), fonts);
        }
        return fonts;
    }

private:
    void Add(std::optional<CInstalledFont> font, std::vector<CInstalledFont>& to) const {
        // One name is enough, since a font can be looked up by either.
        if (font && !(font->postScriptName.empty() && font->displayName.empty()))
            to.push_back(std::move(*font));
        else
            BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Error reading font file %S", m_path);
    }

    // Nothing when the file doesn't hold them all.
    TTF::TTable ReadBytes(std::uint64_t offset, std::uint64_t size) {
        const auto fileSize = static_cast<std::uint64_t>(std::max<std::int64_t>(m_file.Size(), 0));
        // Compares with what is left behind the offset, because the sum of both could wrap around.
        // In a file of 100 bytes, 20 bytes at offset 90 are refused as only 10 are left.
        if (offset > fileSize || size > fileSize - offset) return {};
        TTF::TTable bytes(size);
        if (m_file.ReadAt(static_cast<std::int64_t>(offset), bytes.data(), size) != size) return {};
        return bytes;
    }

    std::optional<CInstalledFont> ReadSfnt(std::uint64_t offset) {
        const TTF::TTable start = ReadBytes(offset, 12);
        if (start.empty()) return std::nullopt;
        // The number of tables stands at byte 4, and each has an entry of 16 bytes: tag, checksum,
        // offset and length. A directory that doesn't fit into the file comes back empty, so that
        // every table counts as missing.
        const TTF::TTable directory =
            ReadBytes(offset + 12, 16 * std::uint64_t{common::LoadBigEndian<std::uint16_t>(&start[4])});
        // Gives the position of the entry, or the size of the directory when there is none; the
        // size is a multiple of 16, so the steps end exactly on it.
        const auto find = [&](std::string_view tag) {
            std::size_t i = 0;
            while (i < directory.size() && !std::ranges::equal(std::span(directory).subspan(i, 4), tag))
                i += 16;
            return i;
        };
        const auto has = [&](std::string_view tag) { return find(tag) < directory.size(); };
        const auto read = [&](std::string_view tag) {
            const std::size_t i = find(tag);
            if (i >= directory.size()) return TTF::TTable();
            const std::uint64_t size = common::LoadBigEndian<std::uint32_t>(&directory[i + 12]);
            // Table offsets count from the start of the file even for a member of a collection, so
            // the offset of the member must not be added.
            return ReadBytes(common::LoadBigEndian<std::uint32_t>(&directory[i + 8]),
                             std::min(size, kLargestTable));
        };
        const TTF::TTable nameTable = read("name");
        const TTF::TTable os2Table = read("OS/2");
        const TTF::TTable headTable = read("head");
        const TTF::TTable postTable = read("post");
        // These four are needed to name and describe a font. A missing cmap is no reason to give
        // up: the font can still be found by name.
        if (nameTable.empty() || os2Table.empty() || headTable.empty() || postTable.empty()) {
            BSE::Trace(BSE::TraceSeverity::Error, kComponent, "Font %S is missing required tables.", m_path);
            return std::nullopt;
        }
        CInstalledFont font;
        font.path = m_path;
        const TTF::CFontNames names = TTF::CName::Read(nameTable).GetFontNames();
        font.family = names.family;
        font.style = names.style;
        font.postScriptName = RemoveBlanks(names.postScriptName);
        font.displayName = RemoveBlanks(names.fullName);
        const TTF::COS2 os2 = TTF::COS2::Read(os2Table);
        font.mayBeEmbedded = !IsProtected(os2);
        // Some fonts have nothing but bitmaps, or outlines in a format that PDF files don't know.
        if (has("glyf") || has("CFF ")) font.characters = ListCharacters(TTF::CCMap::Read(read("cmap")));
        // The fixed header of "post" takes 32 bytes; glyph names that may follow it aren't needed
        // for the pitch.
        SetCharacteristics(
            os2, TTF::CHead::Read(headTable),
            TTF::CPost::Read(std::span(postTable).first(std::min<std::size_t>(32, postTable.size()))), font);
        return font;
    }

    static void SetCharacteristics(const TTF::COS2& os2, const TTF::CHead& head, const TTF::CPost& post,
                                   CFontCharacteristics& to) {
        // Turns font units into thousandths of an em: 1024 of 2048 units become 500. A font that
        // claims 0 units per em gets 0 instead of a division by zero.
        const auto scale = [&head](int value) -> double {
            return head.unitsPerEm == 0 ? 0 : value * 1000 / head.unitsPerEm;
        };
        to.codePageRange1 = os2.ulCodePageRange[0];
        to.codePageRange2 = os2.ulCodePageRange[1];
        to.ascent = scale(os2.sTypoAscender);
        to.descent = scale(os2.sTypoDescender);
        to.xHeight = scale(os2.sxHeight);
        to.capHeight = scale(os2.sCapHeight);
        to.averageWidth = scale(os2.xAvgCharWidth);
        to.weight = os2.usWeightClass;
        // Semi-bold, which is 600, already counts as bold.
        to.isBold = os2.usWeightClass >= 600;
        // Either table may call the font italic, as fonts don't always set both.
        to.isItalic = (head.macStyle & TTF::CHead::kItalic) != 0 || (os2.fsSelection & 1) != 0;
        to.isFixedPitch = post.isFixedPitch != 0;
        SetClass(os2.sFamilyClass, to);
    }

    // Such a font says nothing about itself but its name.
    std::optional<CInstalledFont> ReadType1() {
        const auto size = static_cast<std::uint64_t>(std::max<std::int64_t>(m_file.Size(), 0));
        // The limit comes before reading, because this path takes the whole file into memory.
        if (size > kLargestType1) return std::nullopt;
        const auto program = CFontProgram::Create(ReadBytes(0, size));
        if (!program) return std::nullopt;
        CInstalledFont font;
        font.path = m_path;
        // Characters stay empty, so FindFont can find the font by this name, but it isn't offered
        // as a substitute for any text.
        font.postScriptName = program->GetFontName();
        return font;
    }

    std::u16string m_path;
    platform::File m_file;
};

} // namespace

bool CInstalledFont::HasCharacters(std::u16string_view wanted) const {
    return std::ranges::all_of(wanted, [this](char16_t character) {
        // Where it belongs in the list: inside a run, or on its first character.
        const auto place = std::ranges::lower_bound(characters, character);
        // Even places hold the first character of a run, odd ones the last. With the runs A to Z
        // and a to z, M leads to Z at place 1 and is inside; [ leads to a at place 2, which is
        // even and not equal, so it is missing. A is found at place 0 because it is equal.
        return place != characters.end() && ((place - characters.begin()) % 2 == 1 || *place == character);
    });
}

std::vector<CInstalledFont> ReadInstalledFonts(std::u16string_view path) {
    return CFontFileReader(path).Read();
}

} // namespace PDF
