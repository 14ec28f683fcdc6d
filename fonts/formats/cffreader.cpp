/*
 * Parses a Compact Font Format file in memory into a font object: charstrings, names or CIDs,
 * encoding, dictionaries and subroutines. CCFF::Read clears the font and runs a CFontReader, which
 * fills it in place. The reader takes the header and the four INDEXes behind it, then the Top
 * DICT, whose offsets in m_references lead to everything else. A CID-keyed font then takes Font
 * DICTs and FDSelect where another takes encoding and Private DICT. The first step that fails ends
 * the reading with false.
 */
#include "base/trace.h"
#include "fonts/formats/bytereader.h"
#include "fonts/formats/cff.h"
#include "fonts/formats/cffdict.h"
#include "fonts/formats/cfftables.h"

#include <algorithm>

namespace CFF {

namespace {

constexpr std::uint64_t kLongestItem = 65536;

bool Refuse(std::string_view reason) {
    BSE::Trace(BSE::TraceSeverity::Error, "CFF", "%s", reason);
    return false;
}

// One pass over the file; the steps stand in the order in which they need each other.
class CFontReader {
public:
    // The lambda captures this, so the object must stay where it was built. It looks into
    // m_strings only when called, so it can exist before the String INDEX is read.
    CFontReader(CData file, CCFF& font)
        : m_file(file), m_font(font),
          m_getString([this](std::uint16_t number) { return GetString(number); }) {}

    bool Read() {
        PS::CByteReader in(m_file);
        in.ReadUInt16();
        const int headerSize = in.ReadByte();
        const int offsetSize = in.ReadByte();
        if (!in.IsOk() || headerSize < 4 || headerSize > 8 || offsetSize < 1 || offsetSize > 4) return false;
        in.SetPosition(static_cast<std::uint64_t>(headerSize));

        // Nothing states where these four INDEXes lie: each begins where ReadIndex stopped in the
        // one before, so their order can't change.
        CIndex names;
        CIndex topDicts;
        if (!ReadIndex(in, names)) return Refuse("Invalid Names Index");
        if (!ReadIndex(in, topDicts)) return Refuse("Invalid TopDict Index");
        if (!ReadIndex(in, m_strings)) return Refuse("Invalid Strings Index");
        if (!ReadIndex(in, m_font.globalSubrs)) return Refuse("Invalid Global Subrs Index");
        if (topDicts.size() < names.size()) return Refuse("TopDict Count < NameIndex Count");
        if (names.empty()) return false;
        m_font.name.assign(names[0].begin(), names[0].end());
        BSE::Trace(BSE::TraceSeverity::Information, "CFF", "Reading CFF font \"%s\"...", m_font.name);

        // m_strings has to be filled by now, because ReadDict gets its texts through m_getString.
        if (!ReadDict(topDicts[0], m_getString, m_font.top, m_references)) return Refuse("Invalid Top DICT");
        if (!ReadCharStrings() || !ReadCharset()) return false;
        // ReadFDSelect checks against the number of Font DICTs, and ReadEncoding searches the
        // charset, so neither can come earlier.
        return m_references.isCIDKeyed ? ReadFontDicts() && ReadFDSelect()
                                       : ReadEncoding() && ReadPrivate(m_font.top, m_references);
    }

private:
    // Leaves one view into the file for each item, and the reader right behind the last of them.
    // An INDEX without items is just its count of 0, with no offset size and no offsets.
    static bool ReadIndex(PS::CByteReader& in, CIndex& index) {
        index.clear();
        const std::size_t count = in.ReadUInt16();
        if (count == 0) return in.IsOk();
        const std::size_t offsetSize = in.ReadByte();
        if (offsetSize < 1 || offsetSize > 4) return false;
        const CData offsets = in.ReadBytes((count + 1) * offsetSize);
        if (!in.IsOk()) return false;
        const auto getOffset = [&](std::size_t i) {
            std::uint64_t offset = 0;
            for (const std::uint8_t byte : offsets.subspan(i * offsetSize, offsetSize))
                offset = offset << 8 | byte;
            return offset;
        };
        const std::uint64_t base = in.GetPosition() - 1; // offsets count from the byte before the data
        index.reserve(count);
        for (std::size_t i = 0; i < count; ++i) {
            const std::uint64_t begin = getOffset(i);
            const std::uint64_t end = getOffset(i + 1);
            // Two equal offsets make an empty item, which is allowed. Comparing them first keeps
            // the unsigned difference from wrapping around.
            if (begin < 1 || end < begin || end - begin > kLongestItem) return false;
            in.SetPosition(base + begin);
            index.push_back(in.ReadBytes(end - begin));
        }
        return in.IsOk();
    }

    std::string GetString(std::uint16_t number) const {
        const auto standard = GetStandardStrings();
        if (number < standard.size()) return std::string(standard[number]);
        // Numbers run on from the standard strings into the font's own: with 391 standard ones,
        // 393 is m_strings[2]. An undefined number gives an empty text and doesn't stop the
        // reading.
        if (number - standard.size() >= m_strings.size()) {
            BSE::Trace(BSE::TraceSeverity::Error, "CFF", "String not defined: %d", int{number});
            return {};
        }
        const CData text = m_strings[number - standard.size()];
        return {text.begin(), text.end()};
    }

    PS::CByteReader At(std::int64_t position) const {
        return PS::CByteReader(m_file, static_cast<std::uint64_t>(position));
    }

    bool ReadCharStrings() {
        if (m_references.charStrings == 0) return Refuse("No charstrings.");
        CIndex charstrings;
        PS::CByteReader in = At(m_references.charStrings);
        if (!ReadIndex(in, charstrings)) return Refuse("Invalid CharStrings Index");
        m_font.glyphs.resize(charstrings.size());
        for (std::size_t i = 0; i < charstrings.size(); ++i) m_font.glyphs[i].charstring = charstrings[i];
        return true;
    }

    // What it gives are names or CIDs, as the font is keyed.
    bool ReadCharset() {
        // The zeros remain for glyph 0 of a custom charset, which doesn't state it, and for glyphs
        // beyond the end of a predefined one.
        m_charset.assign(m_font.glyphs.size(), 0);
        // 0, 1 and 2 name predefined charsets instead of positions. A negative offset becomes a
        // large number here and so names none.
        const auto predefined = GetPredefinedCharset(static_cast<std::uint32_t>(m_references.charset));
        if (m_references.isCIDKeyed && !predefined.empty()) {
            // Writers mean that every glyph has its own number as CID, and that is what the first 229 say.
            for (std::size_t i = 0; i < m_charset.size(); ++i) m_charset[i] = static_cast<std::uint16_t>(i);
        } else if (!predefined.empty()) {
            std::copy_n(predefined.begin(), std::min(predefined.size(), m_charset.size()), m_charset.begin());
        } else if (!ReadCustomCharset()) {
            return false;
        }
        for (std::size_t i = 0; i < m_charset.size(); ++i) {
            if (m_references.isCIDKeyed) {
                m_font.glyphs[i].cid = m_charset[i];
            } else {
                m_font.glyphs[i].name = GetString(m_charset[i]);
            }
        }
        return true;
    }

    bool ReadCustomCharset() {
        PS::CByteReader in = At(m_references.charset);
        const int format = in.ReadByte();
        if (format > 2) return Refuse("Charset format not supported");
        for (std::size_t glyph = 1; glyph < m_charset.size() && in.IsOk();) {
            std::uint16_t value = in.ReadUInt16();
            // The count leaves out the first glyph, hence the loop down to 0: value 34 with 2 left
            // gives 34, 35 and 36 to three glyphs. Format 0 is read as ranges of one glyph.
            int left = format == 0 ? 0 : format == 1 ? in.ReadByte() : in.ReadUInt16();
            for (; left >= 0 && glyph < m_charset.size(); --left) m_charset[glyph++] = value++;
        }
        return in.IsOk() || Refuse("Invalid charset");
    }

    // The result 0 means that no glyph has the string.
    [[nodiscard]] std::uint16_t FindInCharset(std::uint16_t string) const {
        const auto glyph = std::ranges::find(m_charset, string);
        return string == 0 || glyph == m_charset.end()
                   ? std::uint16_t{0}
                   : static_cast<std::uint16_t>(glyph - m_charset.begin());
    }

    bool ReadEncoding() {
        if (m_references.encoding == 0 || m_references.encoding == 1) {
            const auto strings = m_references.encoding == 0 ? GetStandardEncoding() : GetExpertEncoding();
            for (std::size_t code = 0; code < strings.size(); ++code)
                m_font.encoding[code] = FindInCharset(strings[code]);
            return true;
        }
        PS::CByteReader in = At(m_references.encoding);
        const int format = in.ReadByte();
        // The low seven bits are the format and the top bit announces supplements: 129 is format 1
        // with supplements.
        if ((format & 127) > 1) return Refuse("Encoding format not supported");
        std::size_t glyph = 1;
        for (int entries = in.ReadByte(); entries > 0; --entries) {
            std::size_t code = in.ReadByte();
            // Glyphs aren't stated but counted from 1 through all entries. In format 1 the entry
            // 65, 2 gives the codes 65, 66 and 67 to the next three glyphs. Codes past 255 are
            // dropped, though their glyphs still count.
            for (int left = (format & 127) == 0 ? 0 : in.ReadByte(); left >= 0; --left, ++code, ++glyph)
                if (code < 256 && glyph < m_charset.size())
                    m_font.encoding[code] = static_cast<std::uint16_t>(glyph);
        }
        if ((format & 128) != 0) {
            for (int entries = in.ReadByte(); entries > 0; --entries) {
                const std::size_t code = in.ReadByte();
                m_font.encoding[code] = FindInCharset(in.ReadUInt16());
            }
        }
        return in.IsOk() || Refuse("Invalid encoding");
    }

    bool ReadPrivate(CDictionary& dictionary, const TReferences& at) {
        if (at.privateSize == 0) return true;
        PS::CByteReader in = At(at.privateOffset);
        const CData bytes = in.ReadBytes(static_cast<std::uint32_t>(at.privateSize));
        TReferences inner;
        if (!in.IsOk() || !ReadDict(bytes, m_getString, dictionary, inner))
            return Refuse("Invalid Private DICT");
        if (inner.subrs == 0) return true;
        // Added in 64 bits, as two large 32-bit offsets would overflow. A Private DICT at 1000
        // with subrs 40 has its INDEX at 1040.
        PS::CByteReader subrs = At(std::int64_t{at.privateOffset} + inner.subrs);
        return ReadIndex(subrs, dictionary.subrs) || Refuse("Invalid Subrs Index");
    }

    bool ReadFontDicts() {
        CIndex dictionaries;
        PS::CByteReader in = At(m_references.fdArray);
        // FDSelect states a dictionary in one byte, so more than 256 couldn't be reached.
        if (!ReadIndex(in, dictionaries) || dictionaries.empty() || dictionaries.size() > 256)
            return Refuse("Invalid Font DICT INDEX.");
        m_font.fontDicts.resize(dictionaries.size());
        for (std::size_t i = 0; i < dictionaries.size(); ++i) {
            // Fresh for each dictionary, or one without a Private DICT would read that of the one
            // before.
            TReferences references;
            CDictionary& dictionary = m_font.fontDicts[i];
            if (!ReadDict(dictionaries[i], m_getString, dictionary, references) ||
                !ReadPrivate(dictionary, references))
                return false;
        }
        return true;
    }

    // What no range covers has the first dictionary. A glyph with one that doesn't exist is beyond repair: it
    // calls subroutines that nobody knows.
    bool ReadFDSelect() {
        PS::CByteReader in = At(m_references.fdSelect);
        auto& glyphs = m_font.glyphs;
        const int format = in.ReadByte();
        if (format == 0) {
            for (CGlyph& glyph : glyphs) glyph.fontDict = in.ReadByte();
        } else if (format == 3) {
            const int ranges = in.ReadUInt16();
            // Only the first range states where it begins; each end is the next beginning. Glyph
            // 0, dictionary 0, end 5, dictionary 1, end 9 gives glyphs 0 to 4 dictionary 0 and
            // glyphs 5 to 8 dictionary 1.
            std::size_t glyph = in.ReadUInt16();
            for (int i = 0; i < ranges; ++i) {
                const std::uint8_t dictionary = in.ReadByte();
                const std::size_t next = in.ReadUInt16();
                for (; glyph < next && glyph < glyphs.size(); ++glyph) glyphs[glyph].fontDict = dictionary;
            }
        } else {
            return Refuse("Unknown FDSelect format");
        }
        const bool isValid = std::ranges::all_of(
            glyphs, [this](const CGlyph& glyph) { return glyph.fontDict < m_font.fontDicts.size(); });
        return (in.IsOk() && isValid) || Refuse("Invalid FDSelect entry");
    }

    CData m_file;
    CCFF& m_font;
    TGetString m_getString;
    CIndex m_strings;
    TReferences m_references;
    std::vector<std::uint16_t> m_charset;
};

} // namespace

bool CCFF::Read(std::span<const std::uint8_t> bytes, const PS::TSteps& itsSteps) {
    *this = CCFF();
    // Set after the font is cleared, which would otherwise undo it.
    steps = itsSteps;
    // The reader works on what Keep returns for a copy of the bytes. After a failure the font
    // holds what was read until then.
    return CFontReader(Keep({bytes.begin(), bytes.end()}), *this).Read();
}

} // namespace CFF
