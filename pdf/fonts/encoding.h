// What the codes of a font stand for (ISO 32000-1, 9.6.6, 9.7.5 and 9.10).
#pragma once

#include "fonts/formats/codemap.h"
#include "fonts/formats/glyphnames.h"
#include "pdf/core/object.h"

#include <array>
#include <bitset>
#include <cstdint>
#include <forward_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace PDF {

class CSharedParts;

// The text that codes show. Simple fonts ask with the code, composite ones with the CID.
class IToUnicode {
public:
    virtual ~IToUnicode() = default;

    // False when characters can only be guessed.
    [[nodiscard]] virtual bool HasUnicode() const = 0;
    // UTF-16, empty when unknown.
    [[nodiscard]] virtual std::u16string GetUnicode(std::uint16_t code) const = 0;
    // The single character of each code, 0 for none. False when nothing is known.
    virtual bool GetUnicodes(std::span<char16_t> unicodes) const = 0;
    // The blocks in which the characters lie, as AddUnicodeRangeBits counts them.
    [[nodiscard]] virtual std::bitset<128> GetUnicodeRanges() const = 0;
    [[nodiscard]] virtual std::optional<std::uint16_t> GetCode(char16_t character) const = 0;
};

// What an encoding must know of the font that it is for.
struct CEncodingFont {
    std::u16string name;
    bool isTrueType = false; // the kind of its font program, embedded or not
    bool isSymbolic = false;
    std::vector<std::string> programEncoding = {}; // CFontProgram::GetEncoding of the embedded program
};

// Complete when made, but for the character collection of composite fonts. Simple fonts share those that have
// a name.
class CEncoding : public IToUnicode {
public:
    // By the name of a simple font's encoding; StandardEncoding when the name is unknown.
    [[nodiscard]] static std::shared_ptr<const CEncoding> Create(std::string_view name);
    // By the Encoding entry of a simple font; null when that is neither a name nor a dictionary.
    [[nodiscard]] static std::shared_ptr<const CEncoding> CreateFromObject(const CObjectPtr& object,
                                                                           const CEncodingFont& font);
    // What a simple font has when its dictionary doesn't say.
    [[nodiscard]] static std::shared_ptr<const CEncoding> CreateBuiltIn(const CEncodingFont& font);
    // By the Encoding entry of a composite font: a predefined CMap or one in a stream. Null as above.
    [[nodiscard]] static std::unique_ptr<CEncoding> CreateCMap(const CObjectPtr& object,
                                                               CSharedParts& shared);

    [[nodiscard]] virtual std::string_view GetName() const = 0;
    // Codes are CIDs.
    [[nodiscard]] virtual bool IsIdentity() const { return true; }
    [[nodiscard]] virtual bool IsVertical() const { return false; }
    // The code that a non-empty text begins with; never longer than the text.
    [[nodiscard]] virtual CCharacterCode ReadCode(std::string_view text) const;
    // Nothing when the code isn't mapped. Then nobody can tell which glyph a reader shows, and all of the
    // font must be kept.
    [[nodiscard]] virtual std::optional<std::uint16_t> GetCID(CCharacterCode code) const;
    // False for codes that share their CID with all others that mean nothing.
    [[nodiscard]] virtual bool HasCharacter(CCharacterCode) const { return true; }
    // The bytes that select a CID, empty when none do.
    [[nodiscard]] virtual std::string GetBytes(std::uint16_t cid) const;
    // 1 or 2 when all codes are that long, else 0.
    [[nodiscard]] virtual int GetCodeLength() const { return 1; }
    // How many codes a simple font has, CIDs a composite one.
    [[nodiscard]] virtual std::uint32_t GetCodeCount() const { return 256; }

    // The character collection of a composite font's CIDs, such as Japan1, which knows their characters.
    virtual void SetOrdering(std::string_view /*name*/) {}
    [[nodiscard]] virtual std::string_view GetOrdering() const { return "Identity"; }

    // Glyph names, which only simple fonts have.
    [[nodiscard]] virtual std::optional<std::uint8_t> GetCodeOfGlyphName(std::string_view) const {
        return {};
    }
    [[nodiscard]] std::string_view GetGlyphName(std::uint8_t code) const;
    // 256 or none; valid as long as the encoding.
    [[nodiscard]] virtual std::span<const std::string_view> GetGlyphNames() const { return {}; }

    // The code that shows a character, or what looks like it.
    [[nodiscard]] std::optional<std::uint16_t> FindCode(char16_t character) const;
};

// The space and the hyphen in place of those that only line breaks tell from them; all others as they are.
[[nodiscard]] char16_t GetPlainCharacter(char16_t character);

// Differences arrays (ISO 32000-1, table 114) list glyph names, each run of them behind its first code. Calls
// `use` with each code below 256 and its name.
template <typename Use>
void ForEachDifference(const CObjectPtr& differences, Use use) {
    std::int64_t code = 0;
    for (const CObjectPtr& element : Elements(differences)) {
        if (element.IsInteger()) code = element.GetInteger();
        if (!element.IsName()) continue;
        if (code >= 0 && code < 256) use(static_cast<std::size_t>(code), element.GetName());
        ++code;
    }
}

// The array for codes whose names differ from those of the base. Codes without a name keep the base's, and so
// does code 0.
[[nodiscard]] CObjectPtr ListDifferences(std::span<const std::string_view> names, GlyphEncoding base);

// Encodings of simple fonts: a glyph name and a character for each of 256 codes.
class CSimpleEncoding final : public CEncoding {
public:
    explicit CSimpleEncoding(GlyphEncoding encoding);
    CSimpleEncoding(const CSimpleEncoding&) = delete;
    CSimpleEncoding& operator=(const CSimpleEncoding&) = delete;
    // Made once, for everybody.
    [[nodiscard]] static const CSimpleEncoding& GetShared(GlyphEncoding encoding);

    // An Encoding dictionary: changes to a base encoding.
    [[nodiscard]] static std::unique_ptr<CSimpleEncoding> CreateDifferences(const CObjectPtr& dictionary,
                                                                            const CEncodingFont& font);
    // The encoding inside a font program.
    [[nodiscard]] static std::unique_ptr<CSimpleEncoding> CreateIntrinsic(const CEncodingFont& font);

    [[nodiscard]] bool HasUnicode() const override { return m_hasUnicode; }
    [[nodiscard]] std::u16string GetUnicode(std::uint16_t code) const override;
    bool GetUnicodes(std::span<char16_t> unicodes) const override;
    [[nodiscard]] std::bitset<128> GetUnicodeRanges() const override;
    [[nodiscard]] std::optional<std::uint16_t> GetCode(char16_t character) const override;

    [[nodiscard]] std::string_view GetName() const override { return m_name; }
    [[nodiscard]] std::optional<std::uint8_t> GetCodeOfGlyphName(std::string_view name) const override;
    [[nodiscard]] std::span<const std::string_view> GetGlyphNames() const override { return m_names; }
    // 0 when there is none.
    [[nodiscard]] char16_t GetCharacter(std::uint8_t code) const { return m_characters[code]; }

private:
    friend class CDifferenceReader;

    explicit CSimpleEncoding(std::string_view name) : m_name(name) {}
    void SetName(int code, std::string_view name);
    void UseSymbolArea();
    void UseProgramNames(const std::vector<std::string>& names);
    void BuildIndex();
    // For encodings whose characters may be guesses.
    void Complete();

    std::string_view m_name;
    bool m_hasUnicode = true;
    std::array<std::string_view, 256> m_names{};
    std::array<char16_t, 256> m_characters{};
    std::forward_list<std::string> m_ownNames; // those that stand in no table
    // Codes in the order of their names and characters; of several that show the same the lowest alone.
    std::vector<std::uint8_t> m_codesByName; // without .notdef
    std::vector<std::uint8_t> m_codesByCharacter;
};

} // namespace PDF
