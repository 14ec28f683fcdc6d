// The fonts of a document (ISO 32000-1, 9.5 to 9.10). CFontCache makes and keeps them.
#pragma once

#include "base/geometry.h"
#include "fonts/programs/documentfont.h"
#include "fonts/programs/standardfonts.h"
#include "pdf/fonts/encoding.h"
#include "pdf/fonts/fontdescriptor.h"
#include "pdf/fonts/tounicode.h"

#include <bitset>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

class CFontCache;

// The kind of program that draws the glyphs: what the embedded one is, whatever the dictionary says of it.
enum class FontType {
    Type3 = -1, // content streams instead of a program
    Unknown,    // a CIDFontType0 without a program in the Compact Font Format
    Type1,
    TrueType,
    CFF,
};

// What a font dictionary stands for: a simple font, whose codes are bytes, or a composite one, whose strings
// are turned into CIDs. A composite font has a CID font below it, which is one of the document's fonts too;
// it has the widths and the program, but no encoding, and nobody shows text with it.
//
// "Code" in this interface means the byte of a simple font, and the CID of a composite one. GetCode leads
// there from the codes in a string.
//
// All answers are found on first request and kept. Two pointers are equal when they mean the same font of one
// document. Questions about the parts that a font hasn't get none, 0 or an empty answer.
class CFont : public IDocumentFont {
public:
    // For the cache. Null when the dictionary is none of a font.
    [[nodiscard]] static std::unique_ptr<CFont> Create(CFontCache& fonts, const CObjectPtr& dictionary);
    ~CFont() override = default;
    CFont(const CFont&) = delete;
    CFont& operator=(const CFont&) = delete;

    [[nodiscard]] const CObjectPtr& GetObject() const { return m_objects.front(); }
    // Edits go through here, those of its CID font through GetDescendant: equal dictionaries in several
    // places share one font, and all of them must change. An empty value deletes the entry.
    void SetEntry(std::string_view key, const CObjectPtr& value);
    // A further dictionary, equal to the first.
    void AddObject(const CObjectPtr& dictionary) { m_objects.push_back(dictionary); }

    [[nodiscard]] virtual FontType GetType() const = 0;
    // Also true for the CID font below a composite one.
    [[nodiscard]] bool IsComposite() const override { return false; }
    [[nodiscard]] virtual bool IsCIDFont() const { return false; }
    // The CID font of a composite font, if it is sound.
    [[nodiscard]] virtual CFont* GetDescendant() const { return nullptr; }
    // Codes select glyphs directly, not through the names of a known character set.
    [[nodiscard]] bool IsSymbolic() const override;
    [[nodiscard]] bool IsEmbedded() const { return GetFontFile() != nullptr; }
    // By its name.
    [[nodiscard]] bool IsSubset() const;

    // As the dictionary has it; "Unknown" without one.
    [[nodiscard]] virtual std::string GetName() const;
    [[nodiscard]] virtual std::u16string GetNameW() const;
    // Without the tags of subsets.
    [[nodiscard]] std::u16string GetBaseFontName() const;
    // The standard font that looks most like this one.
    [[nodiscard]] const CStandardFont& GetStandardFontSubstitute() const;

    // Composite fonts answer with those of their CID font.
    [[nodiscard]] virtual CFontDescriptor* GetDescriptor() const { return m_descriptor; }
    [[nodiscard]] CFontFile* GetFontFile() const;
    [[nodiscard]] CFontProgram* GetProgram() const;

    // Only a CID font has none.
    [[nodiscard]] virtual const CEncoding* GetEncoding() const { return nullptr; }
    [[nodiscard]] bool IsVertical() const {
        return IsComposite() && GetEncoding() && GetEncoding()->IsVertical();
    }
    // The ToUnicode map, else the encoding.
    [[nodiscard]] const IToUnicode* GetToUnicode() const;
    // The character of a code; 0 when there is none or several.
    [[nodiscard]] char16_t GetUnicode(std::uint32_t code) const override;
    // The text that the file itself gives a code: by the ToUnicode map, in simple fonts without one by a
    // glyph name that everybody knows. Empty where it is left to readers, who guess in different ways.
    [[nodiscard]] std::u16string GetStatedText(std::uint16_t code) const;
    [[nodiscard]] std::span<const std::string_view> GetGlyphNames() const override;

    // The character code that a non-empty text begins with, never longer than the text.
    [[nodiscard]] CCharacterCode ReadCode(std::string_view text) const;
    // 0 when the encoding doesn't map it.
    [[nodiscard]] std::uint32_t GetCode(CCharacterCode code) const;

    // From glyph units to text space: 0.001, or what a Type 3 font says.
    [[nodiscard]] virtual double GetGlyphScale() const { return 0.001; }
    // In glyph units, as all widths.
    [[nodiscard]] virtual double GetWidth(std::uint32_t code) const = 0;
    // Negative: text runs down.
    [[nodiscard]] virtual double GetVerticalWidth(std::uint32_t /*code*/) const { return 0; }
    // The point of a glyph of that width that text running down is placed by.
    [[nodiscard]] virtual BSE::CPoint GetVerticalOrigin(std::uint32_t /*code*/, double /*width*/) const {
        return {};
    }
    // One for each code, to be changed when fonts are merged. Storing them is up to the caller.
    [[nodiscard]] virtual std::span<double> GetWidths() = 0;
    // Of the space between words, estimated if need be; never 0.
    [[nodiscard]] double GetSpaceWidth() const;

    // All codes are below it: 256 for simple fonts, else what the program or the encoding has.
    [[nodiscard]] virtual std::uint32_t GetCodeCount() const = 0;
    // For text beyond that. Only composite fonts can grow, and none shrinks.
    virtual void SetCodeCount(std::uint32_t /*count*/) {}
    // The glyph of each code, kNoGlyph when it has none. Empty without a program that can be read.
    [[nodiscard]] std::span<const std::uint16_t> GetGlyphMap() const override;
    // What it would be, for the first codes, if the font had that program.
    [[nodiscard]] virtual std::vector<std::uint16_t> MakeGlyphMap(const CFontProgram& program,
                                                                  std::uint32_t codes) const = 0;

    // A flag for each code; the document's text sets them.
    [[nodiscard]] std::vector<bool>& GetUsedCodes();
    // Marks the codes of a string that is shown.
    void MarkUsedText(std::string_view text);
    void MarkUsedCode(std::uint32_t code);
    // Nobody can tell which codes will be shown: some strings can't be told apart, some content can't be
    // read.
    void SetAllCodesUsed() { m_areAllCodesUsed = m_isUseUnknown = true; }
    // Form fields show what people type: any character, but no code that stands for none.
    void SetTypedIn() { m_areAllCodesUsed = true; }
    [[nodiscard]] bool AreAllCodesUsed() const { return m_areAllCodesUsed; }
    [[nodiscard]] bool IsUseUnknown() const { return m_isUseUnknown; }
    // How readers select glyphs in the program, as FontUse says it: in several ways when they disagree.
    [[nodiscard]] unsigned GetUse() const;
    // Marks the glyphs of used codes in the program. False when it must stay whole, because it isn't certain
    // which glyphs a reader will show.
    [[nodiscard]] bool MarkUsedGlyphs();

    // Takes over the glyphs of the other font's program, which then uses this one's font file. `use` is that
    // of both (FontUse). False, and nothing has changed, when the programs can't be merged. The dictionaries
    // and streams are up to the caller.
    bool MergeFontProgram(CFont& other, unsigned use);
    // After the glyphs that are left in the program.
    [[nodiscard]] std::u16string GetSubsetName() const;
    // In the dictionaries of the font, its CID font and descriptor. The program has a name of its own.
    void SetName(std::u16string name);

    // For whoever works on the fonts of a document in several steps; the font itself doesn't look at them.
    std::uint32_t marks = 0;

protected:
    CFont(CSharedParts& shared, const CObjectPtr& dictionary, CFontDescriptor* descriptor)
        : m_shared(shared), m_objects{dictionary}, m_descriptor(descriptor) {}

    [[nodiscard]] virtual double FindSpaceWidth() const = 0;
    [[nodiscard]] bool HasFlag(FontFlag flag) const { return (GetFlags() & flag) != 0; }
    [[nodiscard]] unsigned GetFlags() const { return GetDescriptor() ? GetDescriptor()->GetFlags() : 0; }
    [[nodiscard]] CSharedParts& GetSharedParts() const { return m_shared; }
    // By which readers look for the glyphs of codes in such a program.
    [[nodiscard]] std::vector<std::string_view> GetNamesIn(const CFontProgram& program) const;

private:
    [[nodiscard]] bool FindSymbolic() const;
    [[nodiscard]] bool IsEncodingDisputed() const;
    [[nodiscard]] bool MarkGlyphsOfCodes(CFontProgram& program);
    void MarkDisputedGlyphs(CFontProgram& program);
    [[nodiscard]] std::bitset<256> FindDisputedNames() const;
    [[nodiscard]] std::unique_ptr<const CToUnicode> ReadToUnicode(const CEncoding& encoding) const;

    CSharedParts& m_shared;
    std::vector<CObjectPtr> m_objects;
    CFontDescriptor* m_descriptor;
    std::vector<bool> m_usedCodes;
    bool m_areAllCodesUsed = false;
    bool m_isUseUnknown = false;

    mutable std::optional<bool> m_isSymbolic;
    mutable std::optional<double> m_spaceWidth;
    mutable std::unique_ptr<const CToUnicode> m_toUnicode;
    mutable bool m_isToUnicodeRead = false;
    mutable CFontFile::TGlyphMap m_glyphMap;
    // What the map was made from, see CFontFile::GetVersion.
    mutable const CFontFile* m_glyphMapFile = nullptr;
    mutable std::uint64_t m_glyphMapVersion = 0;
};

} // namespace PDF
