// Tables of TrueType and OpenType fonts that are read field by field (OpenType specification, "Font Tables").
// What a short table lacks reads as 0. The names of the fields are those of the specification.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace TTF {

using TBytes = std::span<const std::uint8_t>;
using TTable = std::vector<std::uint8_t>;

struct CHead {
    static constexpr std::uint32_t kMagicNumber = 0x5F0F3CF5;
    static constexpr std::uint16_t kBold = 1; // of macStyle
    static constexpr std::uint16_t kItalic = 2;

    std::uint32_t version = 0x10000;
    std::uint32_t fontRevision = 0x10000;
    std::uint32_t checkSumAdjustment = 0;
    std::uint32_t magicNumber = kMagicNumber;
    std::uint16_t flags = 0;
    std::uint16_t unitsPerEm = 0;
    std::uint64_t created = 0;
    std::uint64_t modified = 0;
    std::int16_t xMin = 0;
    std::int16_t yMin = 0;
    std::int16_t xMax = 0;
    std::int16_t yMax = 0;
    std::uint16_t macStyle = 0;
    std::uint16_t lowestRecPPEM = 0;
    std::int16_t fontDirectionHint = 0;
    std::int16_t indexToLocFormat = 0;
    std::int16_t glyphDataFormat = 0;

    static CHead Read(TBytes table);
    [[nodiscard]] TTable Write() const;
};

// "hhea" and, turned by a quarter, "vhea".
struct CHhea {
    std::uint32_t version = 0x10000;
    std::int16_t ascender = 0;
    std::int16_t descender = 0;
    std::int16_t lineGap = 0;
    std::uint16_t advanceWidthMax = 0;
    std::int16_t minLeftSideBearing = 0;
    std::int16_t minRightSideBearing = 0;
    std::int16_t xMaxExtent = 0;
    std::int16_t caretSlopeRise = 0;
    std::int16_t caretSlopeRun = 0;
    std::int16_t caretOffset = 0;
    std::array<std::uint8_t, 8> reserved{};
    std::int16_t metricDataFormat = 0;
    std::uint16_t numberOfHMetrics = 0;

    static CHhea Read(TBytes table);
    [[nodiscard]] TTable Write() const;
};

struct CMaxp {
    static constexpr std::uint32_t kTrueType = 0x10000; // other versions end behind the number of glyphs

    std::uint32_t version = kTrueType;
    std::uint16_t numGlyphs = 0;
    std::uint16_t maxPoints = 0;
    std::uint16_t maxContours = 0;
    std::uint16_t maxCompositePoints = 0;
    std::uint16_t maxCompositeContours = 0;
    std::uint16_t maxZones = 0;
    std::uint16_t maxTwilightPoints = 0;
    std::uint16_t maxStorage = 0;
    std::uint16_t maxFunctionDefs = 0;
    std::uint16_t maxInstructionDefs = 0;
    std::uint16_t maxStackElements = 0;
    std::uint16_t maxSizeOfInstructions = 0;
    std::uint16_t maxComponentElements = 0;
    std::uint16_t maxComponentDepth = 0;

    static CMaxp Read(TBytes table);
    [[nodiscard]] TTable Write() const;
};

struct COS2 {
    std::uint16_t version = 3;
    std::int16_t xAvgCharWidth = 0;
    std::uint16_t usWeightClass = 400;
    std::uint16_t usWidthClass = 5;
    std::uint16_t fsType = 0;
    std::int16_t ySubscriptXSize = 0;
    std::int16_t ySubscriptYSize = 0;
    std::int16_t ySubscriptXOffset = 0;
    std::int16_t ySubscriptYOffset = 0;
    std::int16_t ySuperscriptXSize = 0;
    std::int16_t ySuperscriptYSize = 0;
    std::int16_t ySuperscriptXOffset = 0;
    std::int16_t ySuperscriptYOffset = 0;
    std::int16_t yStrikeoutSize = 0;
    std::int16_t yStrikeoutPosition = 0;
    std::int16_t sFamilyClass = 0;
    std::array<std::uint8_t, 10> panose{};
    std::array<std::uint32_t, 4> ulUnicodeRange{};
    std::array<std::uint8_t, 4> achVendID{};
    std::uint16_t fsSelection = 0;
    std::uint16_t usFirstCharIndex = 0;
    std::uint16_t usLastCharIndex = 0;
    std::int16_t sTypoAscender = 0;
    std::int16_t sTypoDescender = 0;
    std::int16_t sTypoLineGap = 0;
    std::uint16_t usWinAscent = 0;
    std::uint16_t usWinDescent = 0;
    std::array<std::uint32_t, 2> ulCodePageRange{};
    std::int16_t sxHeight = 0;
    std::int16_t sCapHeight = 0;
    std::uint16_t usDefaultChar = 0;
    std::uint16_t usBreakChar = 0;
    std::uint16_t usMaxContext = 0;

    static COS2 Read(TBytes table);
    // As long as the version wants it; optical sizes are left out.
    [[nodiscard]] TTable Write() const;
};

struct CGlyphMetrics {
    std::uint16_t advance = 0;
    std::int16_t bearing = 0;

    bool operator==(const CGlyphMetrics&) const = default;
};

// "hmtx" and "vmtx": the first `fullCount` glyphs have an advance of their own, the rest share the last one.
[[nodiscard]] std::vector<CGlyphMetrics> ReadMetrics(TBytes table, std::size_t glyphs, std::size_t fullCount);
// Sets the smallest `fullCount` that holds all advances.
[[nodiscard]] TTable WriteMetrics(std::span<const CGlyphMetrics> metrics, std::uint16_t& fullCount);

struct CNameRecord {
    static constexpr std::uint16_t kMacintosh = 1;
    static constexpr std::uint16_t kWindows = 3;
    static constexpr std::uint16_t kWindowsEnglish = 1033;

    std::uint16_t platformID = kWindows;
    std::uint16_t encodingID = 0;
    std::uint16_t languageID = kWindowsEnglish;
    std::uint16_t nameID = 0;
    std::string bytes; // in the encoding of the platform

    [[nodiscard]] std::u16string GetText() const;
};

struct CFontNames {
    std::u16string family;
    std::u16string style;
    std::u16string postScriptName;
    std::u16string fullName; // the family and, behind a comma, a style other than the regular one
};

class CName {
public:
    std::vector<CNameRecord> records;

    static CName Read(TBytes table);
    [[nodiscard]] TTable Write() const;

    // In English.
    [[nodiscard]] CFontNames GetFontNames() const;
    void AddWindowsName(std::uint16_t nameID, std::u16string_view text);
};

struct CPost {
    std::uint32_t version = 0x30000;
    std::int32_t italicAngle = 0; // in 1/65536 degrees
    std::int16_t underlinePosition = 0;
    std::int16_t underlineThickness = 0;
    std::uint32_t isFixedPitch = 0;
    std::array<std::uint32_t, 4> memory{};
    std::vector<std::string> names; // by glyph; empty when unknown, and there may be fewer than glyphs

    static CPost Read(TBytes table);
    // In version 2 when there are names, else in version 3.
    [[nodiscard]] TTable Write() const;
    // Whether `names` holds all that the table says about names.
    [[nodiscard]] bool IsUnderstood() const;
};

} // namespace TTF
