/*
 * Converts font tables between big-endian bytes and structs. Tables with a fixed layout are
 * described once, as a list of member pointers, and the same list drives both reading and writing.
 * Metrics, names and glyph names vary in length and have code of their own, which limits counts
 * and offsets from the file to what the table holds. Writing builds a new table from the fields,
 * sharing equal texts and repeated advances, so the bytes may differ from those that were read.
 */
#include "fonts/formats/sfnttables.h"

#include "fonts/formats/bytereader.h"
#include "fonts/formats/glyphnames.h"
#include "platform/folder.h"

#include <algorithm>
#include <type_traits>
#include <unordered_map>

namespace TTF {
namespace {

// Reads an integer of the field's own width, highest byte first; arrays are read element by
// element through recursion. Signed fields get their sign from the cast to T.
template <typename T>
void Take(PS::CByteReader& in, T& field) {
    if constexpr (std::is_integral_v<T>) {
        T value{};
        for (std::size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value << 7 << 1 | in.ReadByte());
        field = value;
    } else {
        for (auto& element : field) Take(in, element);
    }
}

// The counterpart of Take. The table grows first, then the value is stored in its last sizeof(T)
// bytes; a negative number keeps its two's complement bits.
template <typename T>
void Append(TTable& to, const T& field) {
    if constexpr (std::is_integral_v<T>) {
        to.resize(to.size() + sizeof(T));
        common::StoreBigEndian(&to[to.size() - sizeof(T)], static_cast<std::make_unsigned_t<T>>(field));
    } else {
        for (const auto& element : field) Append(to, element);
    }
}

// The fields of a table in the order of the file.
template <typename T, auto... Fields>
struct CLayout {
    // The fold over the comma operator runs from left to right, so the order of the member list is
    // the order in the file, whatever the order or padding in the struct. Each listed field is
    // assigned, so a short table replaces the defaults of the struct by 0.
    static void Read(TBytes table, T& to) {
        PS::CByteReader in(table);
        (Take(in, to.*Fields), ...);
    }
    static TTable Write(const T& from) {
        TTable table;
        (Append(table, from.*Fields), ...);
        return table;
    }
};

using THead =
    CLayout<CHead, &CHead::version, &CHead::fontRevision, &CHead::checkSumAdjustment, &CHead::magicNumber,
            &CHead::flags, &CHead::unitsPerEm, &CHead::created, &CHead::modified, &CHead::xMin, &CHead::yMin,
            &CHead::xMax, &CHead::yMax, &CHead::macStyle, &CHead::lowestRecPPEM, &CHead::fontDirectionHint,
            &CHead::indexToLocFormat, &CHead::glyphDataFormat>;

using THhea = CLayout<CHhea, &CHhea::version, &CHhea::ascender, &CHhea::descender, &CHhea::lineGap,
                      &CHhea::advanceWidthMax, &CHhea::minLeftSideBearing, &CHhea::minRightSideBearing,
                      &CHhea::xMaxExtent, &CHhea::caretSlopeRise, &CHhea::caretSlopeRun, &CHhea::caretOffset,
                      &CHhea::reserved, &CHhea::metricDataFormat, &CHhea::numberOfHMetrics>;

using TMaxp = CLayout<CMaxp, &CMaxp::version, &CMaxp::numGlyphs, &CMaxp::maxPoints, &CMaxp::maxContours,
                      &CMaxp::maxCompositePoints, &CMaxp::maxCompositeContours, &CMaxp::maxZones,
                      &CMaxp::maxTwilightPoints, &CMaxp::maxStorage, &CMaxp::maxFunctionDefs,
                      &CMaxp::maxInstructionDefs, &CMaxp::maxStackElements, &CMaxp::maxSizeOfInstructions,
                      &CMaxp::maxComponentElements, &CMaxp::maxComponentDepth>;

using TOS2 = CLayout<COS2, &COS2::version, &COS2::xAvgCharWidth, &COS2::usWeightClass, &COS2::usWidthClass,
                     &COS2::fsType, &COS2::ySubscriptXSize, &COS2::ySubscriptYSize, &COS2::ySubscriptXOffset,
                     &COS2::ySubscriptYOffset, &COS2::ySuperscriptXSize, &COS2::ySuperscriptYSize,
                     &COS2::ySuperscriptXOffset, &COS2::ySuperscriptYOffset, &COS2::yStrikeoutSize,
                     &COS2::yStrikeoutPosition, &COS2::sFamilyClass, &COS2::panose, &COS2::ulUnicodeRange,
                     &COS2::achVendID, &COS2::fsSelection, &COS2::usFirstCharIndex, &COS2::usLastCharIndex,
                     &COS2::sTypoAscender, &COS2::sTypoDescender, &COS2::sTypoLineGap, &COS2::usWinAscent,
                     &COS2::usWinDescent, &COS2::ulCodePageRange, &COS2::sxHeight, &COS2::sCapHeight,
                     &COS2::usDefaultChar, &COS2::usBreakChar, &COS2::usMaxContext>;

using TPost = CLayout<CPost, &CPost::version, &CPost::italicAngle, &CPost::underlinePosition,
                      &CPost::underlineThickness, &CPost::isFixedPitch, &CPost::memory>;

// The size of what TPost covers: 4 + 4 + 2 + 2 + 4 + 4 * 4 bytes. Names start right behind it.
constexpr std::size_t kPostHeader = 32;
constexpr std::uint32_t kMacGlyphsOnly = 0x10000; // versions of "post"
constexpr std::uint32_t kOwnNames = 0x20000;
constexpr std::uint32_t kMacGlyphsMoved = 0x25000;
constexpr std::uint32_t kNoNames = 0x30000;

// An index beyond the list gives an empty name. That includes a negative sum that has wrapped
// around to a huge std::size_t.
std::string GetMacName(std::size_t index) {
    return std::string(index < PDF::kMacGlyphCount ? PDF::kMacGlyphs[index] : std::string_view());
}

// The names that follow the numbers of the glyphs, each behind its length.
std::vector<std::string> ReadPascalStrings(PS::CByteReader& in) {
    std::vector<std::string> names;
    while (in.GetRest() > 0) {
        // Each round takes at least the length byte, so the loop ends. A length of 0 adds an empty
        // name, which keeps the numbers of the names behind it right.
        const TBytes name = in.ReadBytes(in.ReadByte());
        names.emplace_back(name.begin(), name.end());
    }
    return names;
}

} // namespace

CHead CHead::Read(TBytes table) {
    CHead head;
    THead::Read(table, head);
    return head;
}

TTable CHead::Write() const {
    // The checksum adjustment goes out as the field holds it. It depends on the bytes of the whole
    // font, so it has to be set once these are known.
    return THead::Write(*this);
}

CHhea CHhea::Read(TBytes table) {
    CHhea hhea;
    THhea::Read(table, hhea);
    return hhea;
}

TTable CHhea::Write() const {
    return THhea::Write(*this);
}

CMaxp CMaxp::Read(TBytes table) {
    CMaxp maxp;
    TMaxp::Read(table, maxp);
    return maxp;
}

TTable CMaxp::Write() const {
    TTable table = TMaxp::Write(*this);
    // Keeps 4 bytes of version and 2 bytes of glyph count.
    if (version != kTrueType) table.resize(6);
    return table;
}

COS2 COS2::Read(TBytes table) {
    COS2 os2;
    TOS2::Read(table, os2);
    return os2;
}

TTable COS2::Write() const {
    TTable table = TOS2::Write(*this);
    // Version 0 ends behind usWinDescent, at 78 bytes. Version 1 adds the 8 bytes of
    // ulCodePageRange, and from version 2 on all 96 bytes are written.
    if (version < 2) table.resize(version == 0 ? 78 : 86);
    return table;
}

std::vector<CGlyphMetrics> ReadMetrics(TBytes table, std::size_t glyphs, std::size_t fullCount) {
    std::vector<CGlyphMetrics> metrics(glyphs);
    PS::CByteReader in(table);
    // Where the table ends early the metrics are 0: glyphs stand where readers that look them up in the table
    // put them.
    for (std::size_t i = 0; i < glyphs; ++i) {
        // Behind the full records each glyph copies the advance before it, which hands the last
        // one on to the end. With 4 glyphs and a `fullCount` of 2 the table takes 2 * 4 + 2 * 2 =
        // 12 bytes.
        metrics[i].advance = i < fullCount ? in.ReadUInt16()
                             : i > 0       ? metrics[i - 1].advance
                                           : std::uint16_t{0};
        metrics[i].bearing = static_cast<std::int16_t>(in.ReadUInt16());
        // A full record that is cut off counts as missing altogether, even if its advance was
        // still there. A glyph that lacks only its bare bearing keeps the shared advance.
        if (i < fullCount && !in.IsOk()) metrics[i] = {};
    }
    return metrics;
}

TTable WriteMetrics(std::span<const CGlyphMetrics> metrics, std::uint16_t& fullCount) {
    // Equal advances at the end are dropped down to the first of their run: 500, 600, 600, 600
    // gives a count of 2. One record stays unless there are no glyphs. The header table must get
    // this count as numberOfHMetrics, or readers split the table in the wrong place.
    std::size_t count = metrics.size();
    while (count > 1 && metrics[count - 1].advance == metrics[count - 2].advance) --count;
    fullCount = static_cast<std::uint16_t>(count);
    TTable table;
    table.reserve(2 * (metrics.size() + count));
    for (std::size_t i = 0; i < metrics.size(); ++i) {
        if (i < count) Append(table, metrics[i].advance);
        Append(table, metrics[i].bearing);
    }
    return table;
}

std::u16string CNameRecord::GetText() const {
    std::u16string text;
    if (platformID == kMacintosh) {
        for (const char byte : bytes) {
            const auto name = PDF::GetMacOsRomanName(static_cast<std::uint8_t>(byte));
            text += static_cast<char16_t>(PDF::GetGlyphCharacter(name));
        }
        return text;
    }
    // Other platforms are taken as big-endian UTF-16, and an odd byte at the end is ignored. The
    // casts to unsigned matter where char is signed: 0x20 0xAC must give 0x20AC, but a negative
    // second byte would overwrite the upper half.
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        text += static_cast<char16_t>(static_cast<std::uint8_t>(bytes[i]) << 8 |
                                      static_cast<std::uint8_t>(bytes[i + 1]));
    }
    return text;
}

CName CName::Read(TBytes table) {
    CName name;
    PS::CByteReader in(table);
    in.ReadUInt16(); // the format
    const unsigned count = in.ReadUInt16();
    const std::size_t texts = in.ReadUInt16();
    std::size_t size = 0;
    for (unsigned i = 0; i < count && in.IsOk(); ++i) {
        CNameRecord record;
        record.platformID = in.ReadUInt16();
        record.encodingID = in.ReadUInt16();
        record.languageID = in.ReadUInt16();
        record.nameID = in.ReadUInt16();
        const std::size_t length = in.ReadUInt16();
        const std::size_t offset = texts + in.ReadUInt16();
        // The offset is checked first so that the subtraction can't wrap around. A record whose
        // text lies outside the table is skipped, and reading goes on with the next.
        if (!in.IsOk() || offset > table.size() || length > table.size() - offset) continue;
        // Records may share their text; all that is kept can still be written with 16-bit offsets.
        size += 12 + length;
        // Shared text counts again for each record, as each gets its own copy. Ten records that
        // share 7000 bytes come to 70120, so the tenth and whatever follows it are dropped.
        if (size > 0xFFFF) break;
        const TBytes text = table.subspan(offset, length);
        record.bytes.assign(text.begin(), text.end());
        name.records.push_back(std::move(record));
    }
    return name;
}

TTable CName::Write() const {
    std::string texts;
    TTable table;
    Append(table, std::uint16_t{0});
    Append(table, static_cast<std::uint16_t>(records.size()));
    Append(table, static_cast<std::uint16_t>(6 + 12 * records.size()));
    for (const CNameRecord& record : records) {
        // A text is also found inside a longer one written earlier: with "Sans Bold" stored in
        // UTF-16, "Bold" gets offset 10 and adds nothing. Offsets count from the start of the
        // texts, not of the table.
        std::size_t offset = texts.find(record.bytes);
        if (offset == std::string::npos) {
            offset = texts.size();
            texts += record.bytes;
        }
        for (const std::size_t value :
             {std::size_t{record.platformID}, std::size_t{record.encodingID}, std::size_t{record.languageID},
              std::size_t{record.nameID}, record.bytes.size(), offset})
            Append(table, static_cast<std::uint16_t>(value));
    }
    table.insert(table.end(), texts.begin(), texts.end());
    return table;
}

CFontNames CName::GetFontNames() const {
    const auto find = [this](std::uint16_t nameID) {
        std::u16string text;
        // A Windows record in English wins wherever it stands, and the last of several counts. A
        // Macintosh record only fills in while there is no text yet.
        for (const CNameRecord& record : records) {
            if (record.nameID != nameID) continue;
            if (record.platformID == CNameRecord::kWindows &&
                record.languageID == CNameRecord::kWindowsEnglish)
                text = record.GetText();
            else if (record.platformID == CNameRecord::kMacintosh && record.languageID == 0 && text.empty())
                text = record.GetText();
        }
        return text;
    };
    CFontNames names{find(1), find(2), find(6), {}};
    names.fullName = names.family;
    // The full name is put together here, not read from a record: "Foo" with the style "Bold"
    // becomes "Foo,Bold", while "Foo" with "regular" stays "Foo".
    const bool isRegular = platform::EqualIgnoringCase(names.style, u"Regular") ||
                           platform::EqualIgnoringCase(names.style, u"Normal");
    if (!names.family.empty() && !names.style.empty() && !isRegular) names.fullName += u',' + names.style;
    return names;
}

// Platform and language come from the defaults of the record. Older records with the same ID
// remain, but GetFontNames takes the last one and so finds the new text.
void CName::AddWindowsName(std::uint16_t nameID, std::u16string_view text) {
    CNameRecord record;
    record.nameID = nameID;
    for (const char16_t character : text) {
        record.bytes += static_cast<char>(character >> 8);
        record.bytes += static_cast<char>(character);
    }
    records.push_back(std::move(record));
}

CPost CPost::Read(TBytes table) {
    CPost post;
    // Without a full header the defaults stand: version 3 and no names, which IsUnderstood
    // accepts.
    if (table.size() < kPostHeader) return post;
    TPost::Read(table, post);
    PS::CByteReader in(table, kPostHeader);
    if (post.version == kMacGlyphsOnly) {
        post.names.assign(PDF::kMacGlyphs.begin(), PDF::kMacGlyphs.end());
    } else if (post.version == kOwnNames) {
        // The count is limited by the bytes at hand, so a short table can't ask for a long list.
        std::vector<std::uint16_t> indices(std::min<std::size_t>(in.ReadUInt16(), in.GetRest() / 2));
        for (std::uint16_t& index : indices) index = in.ReadUInt16();
        const std::vector<std::string> ownNames = ReadPascalStrings(in);
        for (const std::size_t index : indices) {
            // Wraps around for the standard names, but is used only after the index has proved
            // large enough. Index kMacGlyphCount + 2 means the third own name; one that is missing
            // becomes empty, so that later names stay with their glyphs.
            const std::size_t own = index - PDF::kMacGlyphCount;
            post.names.push_back(index < PDF::kMacGlyphCount ? GetMacName(index)
                                 : own < ownNames.size()     ? ownNames[own]
                                                             : std::string());
        }
    } else if (post.version == kMacGlyphsMoved) {
        const std::size_t count = std::min<std::size_t>(in.ReadUInt16(), in.GetRest());
        // The signed byte is the distance from the glyph's number to its place in the standard
        // list: glyph 10 with 0xFE, which is -2, gets name 8.
        for (std::size_t glyph = 0; glyph < count; ++glyph)
            post.names.push_back(
                GetMacName(glyph + static_cast<std::size_t>(static_cast<std::int8_t>(in.ReadByte()))));
    }
    return post;
}

bool CPost::IsUnderstood() const {
    // For any other version Read leaves `names` empty whatever the table says, and Write would
    // then turn it into version 3. Version 3 itself has no names to lose.
    return version == kMacGlyphsOnly || version == kOwnNames || version == kMacGlyphsMoved ||
           version == kNoNames;
}

TTable CPost::Write() const {
    CPost header = *this;
    header.version = names.empty() ? kNoNames : kOwnNames;
    TTable table = TPost::Write(header);
    if (names.empty()) return table;
    Append(table, static_cast<std::uint16_t>(names.size()));
    TTable texts;
    std::unordered_map<std::string_view, std::uint16_t> ownNames;
    for (const std::string_view name : names) {
        // Index 0 is .notdef. It stands in for unknown names and for those whose length doesn't
        // fit into one byte, so an empty name reads back as .notdef.
        if (name.empty() || name.size() > 255) {
            Append(table, std::uint16_t{0});
        } else if (const auto macGlyph = PDF::FindMacGlyph(name)) {
            Append(table, *macGlyph);
        } else {
            // The number is computed before the name is inserted, so own names count up without
            // gaps from kMacGlyphCount. A repeated name gets its first number again and no second
            // text. The keys point into `names`, which must not change meanwhile.
            const auto [own, isNew] =
                ownNames.try_emplace(name, static_cast<std::uint16_t>(PDF::kMacGlyphCount + ownNames.size()));
            Append(table, own->second);
            if (!isNew) continue;
            texts.push_back(static_cast<std::uint8_t>(name.size()));
            texts.insert(texts.end(), name.begin(), name.end());
        }
    }
    // Texts are gathered apart because the indices of all glyphs have to come first.
    table.insert(table.end(), texts.begin(), texts.end());
    return table;
}

} // namespace TTF
