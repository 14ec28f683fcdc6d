// TrueType and OpenType font files, and collections of them (OpenType specification, "Font File").
#pragma once

#include "fonts/formats/cmap.h"
#include "fonts/formats/sfnttables.h"

#include <map>
#include <string>
#include <string_view>

namespace TTF {

inline constexpr std::uint32_t kTrueTypeVersion = 0x00010000;
inline constexpr std::uint32_t kAppleVersion = 0x74727565;    // "true"; read only
inline constexpr std::uint32_t kOpenTypeVersion = 0x4F54544F; // "OTTO": the outlines are in the table "CFF "

// One font of a collection.
struct CMember {
    std::size_t offset = 0; // of its table directory in the file
    std::size_t number = 0; // members without names are counted too
    CFontNames names;
};

// Members without names are left out. Empty when the file is no collection.
[[nodiscard]] std::vector<CMember> ReadCollection(TBytes file);
// The member of that full or PostScript name, blanks aside; null when there is none. An empty name gives the
// first member.
[[nodiscard]] const CMember* FindMember(std::span<const CMember> members, std::u16string_view name);

struct CTableRecord; // of the directory of a file

// A font as a set of tables. Their bytes are all there is: whoever changes a table reads it, and puts it back
// written anew. Tables that say the same in two ways are changed through one function here.
class CTTF {
public:
    std::uint32_t version = kTrueTypeVersion;

    // Replaces everything. False when the font lacks a table without which no reader shows it; one with
    // outlines in "CFF " may come without any other. Small damages that readers forgive are repaired; tables
    // that no reader of PDF files needs are left out. Of a collection the member at `offset` is read.
    bool Read(TBytes file, std::size_t offset = 0);
    [[nodiscard]] std::vector<std::uint8_t> Write() const;

    // Four characters name a table. Empty when the font hasn't got it.
    [[nodiscard]] TBytes GetTable(std::string_view tag) const;
    void SetTable(std::string_view tag, TTable table);
    void RemoveTable(std::string_view tag);
    [[nodiscard]] std::vector<std::string_view> GetTags() const;

    [[nodiscard]] std::uint16_t GetGlyphCount() const;
    void SetGlyphCount(std::uint16_t count);

    // Views of the table "glyf", valid until that changes.
    [[nodiscard]] std::vector<TBytes> GetGlyphs() const;
    // Also sets the offsets, but not the number of glyphs.
    void SetGlyphs(std::span<const TBytes> glyphs);

    [[nodiscard]] std::vector<CGlyphMetrics> GetHorizontalMetrics() const {
        return GetMetrics("hhea", "hmtx");
    }
    [[nodiscard]] std::vector<CGlyphMetrics> GetVerticalMetrics() const { return GetMetrics("vhea", "vmtx"); }
    void SetHorizontalMetrics(std::span<const CGlyphMetrics> metrics) { SetMetrics("hhea", "hmtx", metrics); }
    void SetVerticalMetrics(std::span<const CGlyphMetrics> metrics) { SetMetrics("vhea", "vmtx", metrics); }

    // Also tells OS/2 the first and the last character.
    void SetCMap(const CCMap& cmap);

private:
    bool ReadTables(TBytes file, std::size_t offset);
    void ExtendLocations(TBytes file, std::span<const CTableRecord> records);
    bool Repair();
    [[nodiscard]] std::size_t GetLocationSize() const; // of an entry of "loca"
    [[nodiscard]] std::vector<CGlyphMetrics> GetMetrics(std::string_view header,
                                                        std::string_view table) const;
    void SetMetrics(std::string_view header, std::string_view table, std::span<const CGlyphMetrics> metrics);

    std::map<std::string, TTable, std::less<>> m_tables;
};

} // namespace TTF
