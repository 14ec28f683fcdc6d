#pragma once

#include "fonts/programs/sfntprogram.h"

namespace PDF {

// A TrueType program. Its glyphs keep their numbers, since composite fonts select them by these; removed ones
// become empty.
class CFontProgramTrueType final : public CSfntProgram {
public:
    // Null when the data isn't a TrueType font, or a table is missing that every reader needs.
    [[nodiscard]] static std::unique_ptr<CFontProgramTrueType> Read(std::span<const std::uint8_t> data,
                                                                    std::size_t offset);

    [[nodiscard]] OutlineFormat GetOutlineFormat() const override { return OutlineFormat::TrueType; }
    [[nodiscard]] bool IsCIDKeyed() const override { return true; }
    [[nodiscard]] std::vector<std::string> GetGlyphNames() const override;
    [[nodiscard]] std::vector<std::uint16_t> GetGlyphCodes() const override;
    [[nodiscard]] std::vector<std::string> GetEncoding() const override;
    [[nodiscard]] std::array<std::uint16_t, 256> GetEncodedGlyphs() const override;
    [[nodiscard]] std::size_t GetCodeCount(std::span<const std::string_view> names) const override;
    [[nodiscard]] std::vector<std::uint16_t>
    GetCodeGlyphMap(std::size_t codes, bool isSymbolic,
                    std::span<const std::string_view> names) const override;
    bool DrawGlyph(std::uint16_t glyph, PS::CGlyphSink& sink) const override;
    [[nodiscard]] std::array<double, 6> GetFontMatrix() const override;
    [[nodiscard]] std::string GetGlyphId(std::uint16_t glyph) const override { return std::to_string(glyph); }

    [[nodiscard]] bool AddComponentGlyphs() override;
    [[nodiscard]] bool Subset(unsigned use) override;
    [[nodiscard]] MergeResult Merge(const CFontProgram& other, unsigned use) override;
    [[nodiscard]] std::optional<CEmbeddedProgram> Write() const override;

private:
    explicit CFontProgramTrueType(TTF::CTTF font);
    void SetGlyphs(std::span<const TTF::TBytes> glyphs);

    std::vector<TTF::TBytes> m_glyphs; // views of the font's outlines
};

} // namespace PDF
