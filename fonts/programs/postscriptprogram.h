#pragma once

#include "fonts/formats/postscriptfont.h"
#include "fonts/programs/fontprogram.h"

#include <functional>

namespace PDF {

// What Type 1 and Compact Font Format programs answer alike.
class CPostScriptProgram : public CFontProgram {
public:
    [[nodiscard]] CFontMetrics GetMetrics() const override;
    [[nodiscard]] std::array<double, 6> GetFontMatrix() const override { return GetFontValues().fontMatrix; }
    [[nodiscard]] std::vector<std::string> GetGlyphNames() const override;
    [[nodiscard]] std::vector<char16_t> GetUnicodes() const override;
    [[nodiscard]] std::vector<std::string> GetEncoding() const override;
    // Without names the built-in encoding decides.
    [[nodiscard]] std::vector<std::uint16_t>
    GetCodeGlyphMap(std::size_t codes, bool isSymbolic,
                    std::span<const std::string_view> names) const override;

    bool DrawGlyph(std::uint16_t glyph, PS::CGlyphSink& sink) const override;
    [[nodiscard]] bool AddComponentGlyphs() override;

protected:
    using TRunGlyph = std::function<bool(std::uint16_t glyph, PS::CGlyphSink& sink)>;
    // Interprets any number of glyphs within one limit of time; false for a damaged one.
    [[nodiscard]] virtual TRunGlyph MakeRunner() const = 0;
    [[nodiscard]] virtual const PS::FontValues& GetFontValues() const = 0;
    [[nodiscard]] virtual std::string_view GetGlyphName(std::uint16_t glyph) const = 0;
    [[nodiscard]] virtual std::span<const std::uint8_t> GetCharstring(std::uint16_t glyph) const = 0;
    [[nodiscard]] virtual std::uint8_t GetFontDict(std::uint16_t /*glyph*/) const { return 0; }
    // The glyph that StandardEncoding gives to a code; 0 without one.
    [[nodiscard]] virtual std::uint16_t FindStandardGlyph(std::uint8_t code) const = 0;

    [[nodiscard]] bool HasUnusedGlyphs() const;
    // Keeps the first glyph and those that are marked, without gaps. Gives the new place of each old one,
    // kNoGlyph for those that went.
    template <typename TGlyph>
    std::vector<std::uint16_t> PackGlyphs(std::vector<TGlyph>& glyphs) {
        std::vector<std::uint16_t> places(glyphs.size(), kNoGlyph);
        std::size_t kept = 0;
        for (std::size_t i = 0; i < glyphs.size(); ++i) {
            if (i != 0 && !m_usedGlyphs[i]) continue;
            if (i != kept) glyphs[kept] = std::move(glyphs[i]);
            places[i] = static_cast<std::uint16_t>(kept++);
        }
        glyphs.resize(kept);
        m_usedGlyphs.assign(kept, true);
        return places;
    }

    struct TMergePlan {
        MergeResult result = MergeResult::Refused;
        std::vector<CGlyphSource> sources;       // for each glyph of the merged program
        std::vector<std::uint16_t> otherNumbers; // where each glyph of the other program is found in it
    };
    // Compares glyphs and encodings. Whatever glyphs depend on must have been found equal before.
    [[nodiscard]] TMergePlan PlanMerge(const CPostScriptProgram& other, unsigned use) const;
    // What the other program's document shows, this one must show from now on.
    void MergeFlags(const CPostScriptProgram& other, const TMergePlan& plan);
    static void MergeBoxes(PS::FontValues& to, const PS::FontValues& from);
    // Whether equal charstrings look alike in both fonts, as far as these values decide it.
    [[nodiscard]] static bool HaveSameShapes(const PS::FontValues& a, const PS::FontValues& b);
    static void AddValuesToDigest(BSE::CHashFunction& hash, const PS::FontValues& values);
    static void AddBytesToDigest(BSE::CHashFunction& hash, std::span<const std::uint8_t> bytes);

    // Between the font's own bytes and the text of the host.
    [[nodiscard]] static std::u16string DecodeName(std::string_view name);
    [[nodiscard]] static std::string EncodeName(std::u16string_view name);

private:
    [[nodiscard]] bool HasContent(std::uint16_t glyph) const;
};

} // namespace PDF
