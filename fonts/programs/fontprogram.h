// Font programs behind one interface: what PDF files embed and what is installed on the machine, in whichever
// format. Lengths are in thousandths of an em.
#pragma once

#include "base/geometry.h"
#include "base/hash.h"
#include "fonts/formats/glyphpen.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

inline constexpr std::uint16_t kNoGlyph = 0xFFFF;

enum class OutlineFormat { Type1 = 1, TrueType = 2, CFF = 3 };

// How the fonts of a document use a program; what none of them needs may go. Values are added up.
enum FontUse : unsigned {
    kUsedByComposite = 1,
    kUsedBySimple = 2, // one that isn't symbolic
    kUsedBySymbolic = 4,
    kUsesBuiltInEncoding = 8,
    kUsedForText = 16, // only the program tells which characters the glyphs are
};

enum class MergeResult { Refused, Merged, NothingToAdd };

// Where a glyph of a merged program comes from.
struct CGlyphSource {
    bool isOther = false;    // from the program that was merged into this one
    std::uint16_t glyph = 0; // kNoGlyph for an empty place
};

// Flags of a font descriptor (ISO 32000-1, table 123).
enum FontFlag : unsigned {
    kFixedPitch = 0x1,
    kSerif = 0x2,
    kSymbolic = 0x4,
    kScript = 0x8,
    kNonsymbolic = 0x20,
    kItalic = 0x40,
    kForceBold = 0x40000,
};

// What a font descriptor says (ISO 32000-1, 9.8). A program that doesn't know a value leaves it 0.
struct CFontMetrics {
    int weight = 400;
    unsigned flags = 0;
    BSE::CRect box;
    double italicAngle = 0;
    double ascent = 0;
    double descent = 0;
    double leading = 0;
    double capHeight = 0;
    double xHeight = 0;
    double stemV = 0;
    double stemH = 0;
};

// A run of characters that continue through the same number of glyphs.
struct CCharacterRange {
    char16_t first;
    char16_t last;
    std::uint16_t glyph; // that of the first
};

// A program as PDF files embed it.
struct CEmbeddedProgram {
    std::vector<std::uint8_t> data;
    std::string_view subtype;           // what the stream's Subtype must say; empty when it has none
    std::vector<std::uint64_t> lengths; // Length1 and so on, as many as the format wants
};

// A program belongs to one document and one thread. The order of work on it is: mark used glyphs, close them
// over their components, subset, merge, rename, write. Each step either succeeds or leaves the program as it
// was; one that would lose something refuses and says so.
class CFontProgram {
public:
    // Null when the data isn't a font of a known format, or holds anything that couldn't be written again as
    // it was; such a program must stay in its file untouched. A collection of fonts is searched for the
    // PostScript or full name `member`, and gives its first font when that is empty or unknown. `steps` are
    // those that its glyph programs may take, now and later.
    [[nodiscard]] static std::unique_ptr<CFontProgram>
    Create(std::span<const std::uint8_t> data, std::u16string_view member = {}, const PS::TSteps& steps = {});
    // What the first four bytes say.
    [[nodiscard]] static std::optional<OutlineFormat> FindOutlineFormat(std::span<const std::uint8_t> start);
    virtual ~CFontProgram() = default;

    [[nodiscard]] virtual OutlineFormat GetOutlineFormat() const = 0;
    // Composite fonts select its glyphs by number instead of by name.
    [[nodiscard]] virtual bool IsCIDKeyed() const = 0;
    [[nodiscard]] virtual std::u16string GetFontName() const = 0;
    [[nodiscard]] virtual CFontMetrics GetMetrics() const = 0;

    [[nodiscard]] virtual std::uint16_t GetGlyphCount() const = 0;
    // These have an entry for each glyph, or none at all when the program can't tell.
    [[nodiscard]] virtual std::vector<double> GetWidths() const = 0;
    [[nodiscard]] virtual std::vector<std::string> GetGlyphNames() const = 0;
    [[nodiscard]] virtual std::vector<char16_t> GetUnicodes() const = 0;
    // The code or CID that selects each glyph, 0xFFFF when none does.
    [[nodiscard]] virtual std::vector<std::uint16_t> GetGlyphCodes() const { return {}; }
    [[nodiscard]] virtual std::vector<CCharacterRange> GetCharacterRanges() const { return {}; }

    // The glyph name of each of the 256 codes, or nothing when the program has no encoding of its own.
    [[nodiscard]] virtual std::vector<std::string> GetEncoding() const = 0;
    // The glyph that the program itself has for each code of a simple font, 0 for none. Readers take it where
    // the encoding of the document leads nowhere.
    [[nodiscard]] virtual std::array<std::uint16_t, 256> GetEncodedGlyphs() const = 0;
    // How many codes a font has that uses the program; `names` as below.
    [[nodiscard]] virtual std::size_t GetCodeCount(std::span<const std::string_view> names) const = 0;
    // The glyph of each code, kNoGlyph when it has none. Simple fonts give the names of their encoding.
    // Viewers look for the glyphs of TrueType programs in more places than one can foresee: a document that
    // shows a named code without a glyph must leave such a program whole.
    [[nodiscard]] virtual std::vector<std::uint16_t>
    GetCodeGlyphMap(std::size_t codes, bool isSymbolic, std::span<const std::string_view> names) const = 0;

    // Draws in units of the glyph, which the font matrix turns into ems; composed glyphs are drawn whole.
    // False when there is no such glyph or it is damaged.
    virtual bool DrawGlyph(std::uint16_t glyph, PS::CGlyphSink& sink) const = 0;
    [[nodiscard]] virtual std::array<double, 6> GetFontMatrix() const = 0;
    // What tells a glyph from all others of its font, in whichever subset it stands.
    [[nodiscard]] virtual std::string GetGlyphId(std::uint16_t glyph) const = 0;
    // Whether the glyph shows anything.
    [[nodiscard]] bool HasOutline(std::uint16_t glyph) const;

    // A flag for each glyph; the document sets those that it shows.
    [[nodiscard]] std::vector<bool>& GetUsedGlyphs();
    // Marks the glyphs that used ones are composed of. False when that can't be told for certain.
    [[nodiscard]] virtual bool AddComponentGlyphs() = 0;
    // Removes all glyphs that aren't marked. The rest may get other numbers, and the flags move with them.
    // False when there is nothing to gain.
    [[nodiscard]] virtual bool Subset(unsigned use) = 0;
    // Drops what PDF files have no use for.
    virtual void Optimize(unsigned /*use*/) {}
    // A copy in the Compact Font Format, which is smaller. Null when the font has it already, or can't be
    // expressed in it.
    [[nodiscard]] virtual std::unique_ptr<CFontProgram> ConvertToCFF() const { return nullptr; }
    // Selects the glyphs by number from now on, as suits composite fonts. False, and unchanged, when it
    // can't.
    [[nodiscard]] virtual bool MakeCIDKeyed() { return IsCIDKeyed(); }
    // Six capital letters that differ between subsets of a font.
    [[nodiscard]] std::u16string GetSubsetTag() const;
    virtual void SetFontName(std::u16string_view name) = 0;

    // Adds all that must be equal for two programs to be merged.
    virtual void AddToDigest(BSE::CHashFunction& hash) const = 0;
    // Takes over the glyphs of another program of the same kind that this one lacks; the other isn't changed.
    // Refused unless all glyphs that both have are equal.
    [[nodiscard]] virtual MergeResult Merge(const CFontProgram& other, unsigned use) = 0;

    // Nothing when the format can't express the font.
    [[nodiscard]] virtual std::optional<CEmbeddedProgram> Write() const = 0;

protected:
    // Empty until somebody asks for them; then as many as there are glyphs.
    std::vector<bool> m_usedGlyphs;
};

} // namespace PDF
