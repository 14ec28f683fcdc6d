// What FreeType makes of a font program, so that it can be compared before and after a change.
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_FONT_FORMATS_H

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

class CFontJudge {
public:
    // The bytes must live as long as the judge.
    explicit CFontJudge(std::span<const std::uint8_t> font) {
        FT_Init_FreeType(&m_library);
        if (FT_New_Memory_Face(m_library, font.data(), static_cast<FT_Long>(font.size()), 0, &m_face) != 0)
            m_face = nullptr;
    }
    ~CFontJudge() {
        if (m_face) FT_Done_Face(m_face);
        FT_Done_FreeType(m_library);
    }
    CFontJudge(const CFontJudge&) = delete;
    CFontJudge& operator=(const CFontJudge&) = delete;

    [[nodiscard]] bool IsOpen() const { return m_face != nullptr; }

    [[nodiscard]] const char* GetFormat() const { return m_face ? FT_Get_Font_Format(m_face) : "no font"; }

    // FreeType sorts the glyphs of Type 1 fonts in its own way, and calls those of CID-keyed ones by their
    // CIDs.
    [[nodiscard]] unsigned FindGlyph(const std::string& name, unsigned glyph) const {
        if (m_face != nullptr && FT_IS_CID_KEYED(m_face) && !FT_IS_SFNT(m_face))
            return static_cast<unsigned>(std::stoul(name));
        return GetFormat() == std::string("Type 1") ? FT_Get_Name_Index(m_face, name.c_str()) : glyph;
    }

    [[nodiscard]] unsigned FindCharacter(char32_t character) const {
        return FT_Get_Char_Index(m_face, character);
    }

    // The width and the points of a glyph: as designed, and as its instructions fit it to pixels. A glyph
    // that can't be drawn gives nothing.
    [[nodiscard]] std::vector<long> Draw(unsigned glyph) const {
        std::vector<long> result;
        Append(glyph, FT_LOAD_NO_SCALE, result);
        if (!result.empty() && FT_Set_Pixel_Sizes(m_face, 0, 19) == 0)
            Append(glyph, FT_LOAD_NO_BITMAP | FT_LOAD_NO_AUTOHINT, result);
        return result;
    }

private:
    void Append(unsigned glyph, FT_Int32 flags, std::vector<long>& to) const {
        if (FT_Load_Glyph(m_face, glyph, flags) != 0) return;
        const FT_GlyphSlot slot = m_face->glyph;
        to.push_back(slot->metrics.horiAdvance);
        for (int i = 0; i < slot->outline.n_points; ++i)
            to.insert(to.end(),
                      {slot->outline.points[i].x, slot->outline.points[i].y, slot->outline.tags[i] & 3});
    }

    FT_Library m_library = nullptr;
    FT_Face m_face = nullptr;
};
