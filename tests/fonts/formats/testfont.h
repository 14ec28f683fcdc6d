// A small TrueType font, made glyph by glyph.
#pragma once

#include "fonts/formats/glyf.h"
#include "fonts/formats/ttf.h"

#include <initializer_list>
#include <utility>

// Collects glyphs, mappings and names through calls that can be chained, and builds the font from
// them in Make, which leaves the collection unchanged. Glyphs are numbered from 0 in the order
// they are added, and AddComposed and Map refer to these numbers.
class CTestFont {
public:
    // A square of that size; 0 gives a blank glyph.
    CTestFont& AddSquare(std::int16_t size) {
        TTF::TTable glyph;
        if (size != 0) {
            glyph = Pack({1, 0, 0, size, size, 3, 0}); // contours, box, last point, instructions
            glyph.insert(glyph.end(), 4, 0x01);        // points on the curve, their steps in words
            // Each step starts from the point before: a size of 10 gives 0 0, 10 0, 10 10 and 0
            // 10.
            Append(glyph, Pack({0, size, 0, static_cast<std::int16_t>(-size)})); // steps along x
            Append(glyph, Pack({0, 0, size, 0}));                                // steps along y
        }
        return Add(std::move(glyph));
    }
    // Both glyphs, the second moved to the right.
    CTestFont& AddComposed(std::int16_t first, std::int16_t second) {
        // The -1 in place of a contour count marks a composed glyph. The flags 0x23 say that
        // another component follows, and 0x03 ends the list.
        return Add(Pack({-1, 0, 0, 900, 900, 0x23, first, 0, 0, 0x03, second, 500, 0}));
    }
    CTestFont& Map(std::uint16_t platform, std::uint16_t encoding, std::vector<TTF::CMapping> mappings) {
        TTF::CCMapSubtable subtable;
        subtable.platformID = platform;
        subtable.encodingID = encoding;
        subtable.mappings = std::move(mappings);
        m_cmap.subtables.push_back(std::move(subtable));
        return *this;
    }
    CTestFont& Name(std::vector<std::string> names) {
        // Names belong to glyphs by position; nothing here compares their number with that of the
        // glyphs.
        m_post.names = std::move(names);
        return *this;
    }

    [[nodiscard]] TTF::CTTF Make() const {
        TTF::CTTF font;
        TTF::CHead head;
        head.unitsPerEm = 1000;
        head.xMax = head.yMax = 900;
        font.SetTable("head", head.Write());
        font.SetTable("hhea", TTF::CHhea().Write());
        TTF::CMaxp maxp;
        maxp.numGlyphs = static_cast<std::uint16_t>(m_glyphs.size());
        font.SetTable("maxp", maxp.Write());
        font.SetGlyphs(std::vector<TTF::TBytes>(m_glyphs.begin(), m_glyphs.end()));
        std::vector<TTF::CGlyphMetrics> metrics;
        // Each glyph gets a width of its own, 502 for glyph 2, so that mixed-up metrics show in a
        // comparison.
        for (std::size_t i = 0; i < m_glyphs.size(); ++i)
            metrics.push_back({static_cast<std::uint16_t>(500 + i), 0});
        font.SetHorizontalMetrics(metrics);
        font.SetTable("post", m_post.Write());
        // Without a call of Map the font has no cmap table set.
        if (!m_cmap.subtables.empty()) font.SetCMap(m_cmap);
        return font;
    }
    [[nodiscard]] std::vector<std::uint8_t> Write() const { return Make().Write(); }

private:
    CTestFont& Add(TTF::TTable glyph) {
        m_glyphs.push_back(std::move(glyph));
        return *this;
    }
    static TTF::TTable Pack(std::initializer_list<std::int16_t> values) {
        TTF::TTable bytes;
        // TrueType stores the high byte first: 500 becomes 01 F4, and -1 becomes FF FF.
        for (const std::int16_t value : values) {
            bytes.push_back(static_cast<std::uint8_t>(value >> 8));
            bytes.push_back(static_cast<std::uint8_t>(value));
        }
        return bytes;
    }
    static void Append(TTF::TTable& to, const TTF::TTable& bytes) {
        to.insert(to.end(), bytes.begin(), bytes.end());
    }

    std::vector<TTF::TTable> m_glyphs;
    TTF::CCMap m_cmap;
    TTF::CPost m_post;
};
