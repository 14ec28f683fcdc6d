#pragma once

#include "fonts/programs/cffprogram.h"
#include "fonts/programs/sfntprogram.h"

namespace PDF {

// Gives an OpenType font the tables that repeat what its outlines say, with 1000 units to the em.
void AddHeaders(const CFontProgram& program, TTF::CTTF& font);

// An OpenType font whose outlines are a whole font in the Compact Font Format. Both sides number the same
// glyphs, so they change together or not at all. PDF files may leave out all but the outlines and the table
// of characters (ISO 32000-1, table 126); such a program is written without the rest again.
class CFontProgramOpenType final : public CSfntProgram {
public:
    // Null when either side isn't understood.
    [[nodiscard]] static std::unique_ptr<CFontProgramOpenType>
    Read(std::span<const std::uint8_t> data, std::size_t offset, const PS::TSteps& steps);

    [[nodiscard]] OutlineFormat GetOutlineFormat() const override { return m_outlines->GetOutlineFormat(); }
    [[nodiscard]] bool IsCIDKeyed() const override { return m_outlines->IsCIDKeyed(); }
    [[nodiscard]] CFontMetrics GetMetrics() const override;
    [[nodiscard]] std::vector<std::string> GetGlyphNames() const override {
        return m_outlines->GetGlyphNames();
    }
    [[nodiscard]] std::vector<std::uint16_t> GetGlyphCodes() const override {
        return m_outlines->GetGlyphCodes();
    }
    [[nodiscard]] std::vector<std::string> GetEncoding() const override { return m_outlines->GetEncoding(); }
    [[nodiscard]] std::array<std::uint16_t, 256> GetEncodedGlyphs() const override {
        return m_outlines->GetEncodedGlyphs();
    }
    [[nodiscard]] std::size_t GetCodeCount(std::span<const std::string_view> names) const override {
        return m_outlines->GetCodeCount(names);
    }
    [[nodiscard]] std::vector<std::uint16_t>
    GetCodeGlyphMap(std::size_t codes, bool isSymbolic,
                    std::span<const std::string_view> names) const override {
        return m_outlines->GetCodeGlyphMap(codes, isSymbolic, names);
    }
    bool DrawGlyph(std::uint16_t glyph, PS::CGlyphSink& sink) const override {
        return m_outlines->DrawGlyph(glyph, sink);
    }
    [[nodiscard]] std::array<double, 6> GetFontMatrix() const override { return m_outlines->GetFontMatrix(); }
    [[nodiscard]] std::string GetGlyphId(std::uint16_t glyph) const override {
        return m_outlines->GetGlyphId(glyph);
    }

    [[nodiscard]] bool AddComponentGlyphs() override;
    [[nodiscard]] bool Subset(unsigned use) override;
    // Which tables of characters readers ask in a program without headers differs too much to drop any.
    void Optimize(unsigned use) override {
        if (m_hasHeaders) CSfntProgram::Optimize(use);
    }
    [[nodiscard]] bool MakeCIDKeyed() override { return m_outlines->MakeCIDKeyed(); }
    // The outlines alone.
    [[nodiscard]] std::unique_ptr<CFontProgram> ConvertToCFF() const override;
    void SetFontName(std::u16string_view name) override;
    void AddToDigest(BSE::CHashFunction& hash) const override;
    [[nodiscard]] MergeResult Merge(const CFontProgram& other, unsigned use) override;
    [[nodiscard]] std::optional<CEmbeddedProgram> Write() const override;

private:
    CFontProgramOpenType(TTF::CTTF font, std::unique_ptr<CFontProgramCFF> outlines, bool hasHeaders)
        : CSfntProgram(std::move(font)), m_outlines(std::move(outlines)), m_hasHeaders(hasHeaders) {}

    std::unique_ptr<CFontProgramCFF> m_outlines;
    bool m_hasHeaders;
};

} // namespace PDF
