/*
 * Turns a font object into the bytes of a Compact Font Format file. CFontWriter first builds the
 * blocks whose contents don't depend on their place: charset, encoding or FDSelect, and the
 * Private DICTs with their subroutines. PlaceAll then writes the Top and Font DICTs again and
 * again until the offsets in them hold, and WriteAll puts out all blocks in the order in which
 * they were placed. CStrings collects the texts that the steps before WriteAll need, and
 * CIndexWriter both measures and writes the INDEXes, so that sizes are known before any output.
 */
#include "common/byteorder.h"
#include "fonts/formats/cff.h"
#include "fonts/formats/cffdict.h"
#include "fonts/formats/cfftables.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <unordered_map>

namespace CFF {

namespace {

using TBytes = std::vector<std::uint8_t>;

constexpr std::size_t kMostStrings = 65000; // higher numbers are reserved

void Append(TBytes& to, CData bytes) {
    to.insert(to.end(), bytes.begin(), bytes.end());
}

// Big-endian, so 300 in two bytes is 1, 44. What doesn't fit the size is cut off.
void AppendNumber(TBytes& to, std::uint64_t value, std::size_t size) {
    while (size-- > 0) to.push_back(static_cast<std::uint8_t>(value >> 8 * size));
}

std::size_t GetOffsetSize(std::uint64_t offset) {
    return offset < 1 << 8 ? 1 : offset < 1 << 16 ? 2 : offset < 1 << 24 ? 3 : 4;
}

// Measures and writes one INDEX of whatever `getItem` gives for each number.
template <typename TGetItem>
class CIndexWriter {
public:
    // The sizes are summed up only here, so the items must not change before Write.
    CIndexWriter(std::size_t count, TGetItem getItem) : m_count(count), m_getItem(getItem) {
        for (std::size_t i = 0; i < count; ++i) m_total += m_getItem(i).size();
    }

    // PlaceAll computes offsets from this, so it must agree with Write to the byte. Items of 3 and
    // 4 bytes need offsets up to 8, one byte each: 3 + 3 * 1 + 7 = 13.
    [[nodiscard]] std::uint64_t GetSize() const {
        return m_count == 0 ? 2 : 3 + (m_count + 1) * GetOffsetSize(m_total + 1) + m_total;
    }

    void Write(TBytes& to) const {
        AppendNumber(to, m_count, 2);
        if (m_count == 0) return;
        const std::size_t offsetSize = GetOffsetSize(m_total + 1);
        AppendNumber(to, offsetSize, 1);
        // Offsets count from the byte before the data, so the first is 1; items of 3 and 4 bytes
        // give 1, 4 and 8.
        std::uint64_t offset = 1;
        AppendNumber(to, offset, offsetSize);
        for (std::size_t i = 0; i < m_count; ++i) AppendNumber(to, offset += m_getItem(i).size(), offsetSize);
        for (std::size_t i = 0; i < m_count; ++i) Append(to, m_getItem(i));
    }

private:
    std::size_t m_count;
    TGetItem m_getItem;
    std::uint64_t m_total = 0;
};

// The result refers to the index and must not outlive it.
auto MakeIndexWriter(const CIndex& index) {
    return CIndexWriter(index.size(), [&index](std::size_t i) { return index[i]; });
}

auto MakeIndexWriter(const std::vector<TBytes>& items) {
    return CIndexWriter(items.size(), [&items](std::size_t i) { return CData(items[i]); });
}

// Texts get their numbers as they are asked for.
class CStrings {
public:
    CStrings() {
        for (const std::string_view text : GetStandardStrings())
            m_numbers.emplace(text, static_cast<std::uint32_t>(m_numbers.size()));
    }

    // 0 stands for no text as well.
    std::uint16_t Put(std::string_view text) {
        if (text.empty()) return 0;
        // New texts follow the standard ones: with 391 of those, the first gets 391 and is item 0
        // of the String INDEX. A repeated text keeps its number and adds nothing, so PlaceAll can
        // write its dictionaries repeatedly. The map holds views, so a text must outlive this
        // object.
        const auto [entry, isNew] = m_numbers.emplace(text, static_cast<std::uint32_t>(m_numbers.size()));
        if (isNew) m_added.emplace_back(text.begin(), text.end());
        return static_cast<std::uint16_t>(entry->second);
    }
    // Counts the standard strings too. Put itself doesn't stop at the limit, so this must be asked
    // before its numbers are used in a file.
    [[nodiscard]] bool IsFull() const { return m_numbers.size() > kMostStrings; }
    [[nodiscard]] const std::vector<TBytes>& GetAdded() const { return m_added; }

private:
    std::unordered_map<std::string_view, std::uint32_t> m_numbers;
    std::vector<TBytes> m_added;
};

class CFontWriter {
public:
    explicit CFontWriter(const CCFF& font)
        : m_font(font), m_putString([this](std::string_view text) { return m_strings.Put(text); }),
          m_names{{font.name.begin(), font.name.end()}},
          m_charStrings(font.glyphs.size(), TGetCharString{font}) {}

    bool Write(TBytes& to) {
        if (m_font.glyphs.size() > 65535) return false;
        MakeCharset();
        m_references.isCIDKeyed = m_font.IsCIDKeyed();
        if (m_font.IsCIDKeyed()) {
            MakeFDSelect();
        } else if (!MakeEncoding()) {
            return false;
        }
        if (m_font.IsCIDKeyed()) {
            for (const CDictionary& dictionary : m_font.fontDicts) m_parts.emplace_back(dictionary);
        } else {
            m_parts.emplace_back(m_font.top);
        }
        // Writing the dictionaries can still add strings, so IsFull comes after PlaceAll. Until
        // here nothing has been appended, and a failure leaves the target as it was.
        if (!PlaceAll() || m_strings.IsFull()) return false;
        WriteAll(to);
        return true;
    }

private:
    struct TGetCharString {
        const CCFF& font;
        CData operator()(std::size_t glyph) const { return font.glyphs[glyph].charstring; }
    };

    // A dictionary's Private DICT and, right behind it, its subroutines, which are found by its size.
    struct TPart {
        explicit TPart(const CDictionary& from)
            : subrs(from.subrs), privateDict(WritePrivateDict(from, subrs.empty() ? 0 : 1)) {
            if (subrs.empty()) return;
            // The entry that states the size is part of it, and may be all there is.
            for (std::size_t size = 0; size != privateDict.size();) {
                size = privateDict.size();
                privateDict = WritePrivateDict(from, static_cast<std::int32_t>(size));
            }
        }
        [[nodiscard]] std::uint64_t GetSize() const {
            return privateDict.size() + (subrs.empty() ? 0 : MakeIndexWriter(subrs).GetSize());
        }

        // Must stand before privateDict, whose initializer already uses it. It refers to the
        // font's own dictionary.
        const CIndex& subrs;
        TBytes privateDict;
        TReferences references;
    };

    // Of the three forms the smallest: single numbers, or ranges that count what follows their first number
    // in one byte or in two.
    void MakeCharset() {
        TBytes single{0};
        TBytes shortRanges{1};
        TBytes longRanges{2};
        std::size_t shortLeft = 0;
        std::size_t longLeft = 0;
        int last = -1;
        for (std::size_t i = 1; i < m_font.glyphs.size(); ++i) {
            const CGlyph& glyph = m_font.glyphs[i];
            const int number = m_font.IsCIDKeyed() ? glyph.cid : m_strings.Put(glyph.name);
            // Without i > 1 a first glyph with number 0 would seem to follow the initial -1 and
            // continue a range that was never begun, overwriting the format byte.
            const bool goesOn = number == last + 1 && i > 1;
            last = number;
            AppendNumber(single, static_cast<std::uint64_t>(number), 2);
            // A short range holds at most 256 glyphs, the first and 255 more. After that a new one
            // begins, while the long range goes on.
            if (goesOn && shortLeft < 255) {
                shortRanges.back() = static_cast<std::uint8_t>(++shortLeft);
            } else {
                // The number and a count of 0 in one go: 34 becomes 0, 34, 0.
                AppendNumber(shortRanges, static_cast<std::uint64_t>(number) << 8, 3);
                shortLeft = 0;
            }
            if (goesOn) {
                ++longLeft;
                // Takes off the old count; the new one is appended below.
                longRanges.resize(longRanges.size() - 2);
            } else {
                AppendNumber(longRanges, static_cast<std::uint64_t>(number), 2);
                longLeft = 0;
            }
            AppendNumber(longRanges, longLeft, 2);
        }
        // The numbers 5, 6, 7 take 7 bytes singly, 4 as a short range and 5 as a long one, so the
        // short form wins.
        m_charset = TakeSmallest({&single, &shortRanges, &longRanges});
    }

    void MakeFDSelect() {
        TBytes single{0};
        TBytes ranges{3, 0, 0};
        int last = -1;
        std::uint16_t count = 0;
        for (std::size_t i = 0; i < m_font.glyphs.size(); ++i) {
            const std::uint8_t dictionary = m_font.glyphs[i].fontDict;
            single.push_back(dictionary);
            if (dictionary == last) continue;
            AppendNumber(ranges, i, 2);
            ranges.push_back(dictionary);
            last = dictionary;
            ++count;
        }
        common::StoreBigEndian(&ranges[1], count);
        // The number of glyphs closes the last range, as each range ends where the next begins.
        // For 100 glyphs with one dictionary that makes 3 + 3 + 2 = 8 bytes against 101 singly.
        AppendNumber(ranges, m_font.glyphs.size(), 2);
        m_fdSelect = TakeSmallest({&ranges, &single});
    }

    static TBytes TakeSmallest(std::initializer_list<TBytes*> forms) {
        // Of equally small forms the first in the list is taken. The list holds pointers because
        // its elements are const and couldn't be moved from.
        return std::move(
            **std::ranges::min_element(forms, {}, [](const TBytes* form) { return form->size(); }));
    }

    bool MakeEncoding() {
        std::unordered_map<std::string_view, std::uint16_t> byName; // readers take the first of equal names
        for (std::size_t i = 1; i < m_font.glyphs.size(); ++i)
            byName.emplace(m_font.glyphs[i].name, static_cast<std::uint16_t>(i));
        // Does what CFontReader::ReadEncoding does with a predefined encoding, and compares: a
        // code whose string no glyph has must lead to glyph 0.
        const auto isEncodedBy = [&](std::span<const std::uint16_t, 256> strings) {
            for (std::size_t code = 0; code < 256; ++code) {
                const auto glyph = byName.find(GetStandardStrings()[strings[code]]);
                const int expected = strings[code] == 0 || glyph == byName.end() ? 0 : glyph->second;
                if (m_font.encoding[code] != expected) return false;
            }
            return true;
        };
        if (isEncodedBy(GetStandardEncoding())) return true;
        if (isEncodedBy(GetExpertEncoding())) {
            // This is the number of a predefined encoding and not an offset. m_encoding stays
            // empty, so PlaceAll doesn't overwrite it.
            m_references.encoding = 1;
            return true;
        }

        // Each glyph states one code; what doesn't fit that follows as a supplement, which goes by name.
        std::array<int, 256> codes;
        codes.fill(-1);
        std::size_t last = 0;
        TBytes supplements;
        std::size_t supplementCount = 0;
        for (std::size_t code = 0; code < 256; ++code) {
            const std::uint16_t glyph = m_font.encoding[code];
            if (glyph == 0) continue;
            // Glyphs from 256 on, and second codes of a glyph, go to the supplements.
            if (glyph < 256 && codes[glyph] < 0) {
                codes[glyph] = static_cast<int>(code);
                last = std::max<std::size_t>(last, glyph);
                continue;
            }
            const std::string_view name = m_font.glyphs[glyph].name;
            const auto named = byName.find(name);
            // A supplement finds its glyph by name, so the glyph needs one, and no earlier glyph
            // may have the same.
            if (m_strings.Put(name) == 0 || named->second != glyph) return false;
            AppendNumber(supplements, code, 1);
            AppendNumber(supplements, m_strings.Put(name), 2);
            ++supplementCount;
        }
        if (supplementCount > 255) return false;
        m_encoding = {static_cast<std::uint8_t>(supplementCount > 0 ? 128 : 0),
                      static_cast<std::uint8_t>(last)};
        m_encoding.resize(2 + last);
        // A glyph without a code gets that of the next one, which then takes the code over.
        for (std::size_t glyph = last; glyph > 0; --glyph) {
            // Going down, the next glyph already has its code, and the last one had it from the
            // start. With code 65 for glyph 1, none for 2 and 67 for 3, the codes written are 65,
            // 67, 67, and a reader ends with 67 at glyph 3.
            if (codes[glyph] < 0) codes[glyph] = codes[glyph + 1];
            m_encoding[1 + glyph] = static_cast<std::uint8_t>(codes[glyph]);
        }
        if (supplementCount > 0) {
            AppendNumber(m_encoding, supplementCount, 1);
            Append(m_encoding, supplements);
        }
        return true;
    }

    // Offsets are written with as many bytes as they need, so what they point to moves when they change. From
    // the smallest on they only grow, until the end of the file stays where it is.
    bool PlaceAll() {
        std::uint64_t end = 0;
        std::uint64_t position = 0;
        const auto place = [&position](std::int32_t& offset, std::uint64_t size) {
            offset = static_cast<std::int32_t>(position);
            position += size;
        };
        // Each pass writes the dictionaries with the offsets of the pass before, zeros at first,
        // and then places everything anew. Only when the end no longer moves do both agree.
        do {
            end = position;
            m_topDicts = {WriteTopDict(m_font.top, m_references, m_putString)};
            m_fontDicts.clear();
            if (m_font.IsCIDKeyed())
                for (std::size_t i = 0; i < m_parts.size(); ++i)
                    m_fontDicts.push_back(
                        WriteTopDict(m_font.fontDicts[i], m_parts[i].references, m_putString));

            // Measured after the dictionaries are written, because they can add strings. The 4 is
            // the size of the header.
            position = 4 + MakeIndexWriter(m_names).GetSize() + MakeIndexWriter(m_topDicts).GetSize() +
                       MakeIndexWriter(m_strings.GetAdded()).GetSize() +
                       MakeIndexWriter(m_font.globalSubrs).GetSize();
            if (!m_encoding.empty()) place(m_references.encoding, m_encoding.size());
            place(m_references.charset, m_charset.size());
            if (m_font.IsCIDKeyed()) place(m_references.fdSelect, m_fdSelect.size());
            place(m_references.charStrings, m_charStrings.GetSize());
            if (m_font.IsCIDKeyed()) place(m_references.fdArray, MakeIndexWriter(m_fontDicts).GetSize());
            for (TPart& part : m_parts) {
                part.references.privateSize = static_cast<std::int32_t>(part.privateDict.size());
                place(part.references.privateOffset, part.GetSize());
            }
            // Here the Top DICT itself states the Private DICT; in a CID-keyed font each Font DICT
            // states its own.
            if (!m_font.IsCIDKeyed()) {
                m_references.privateSize = m_parts[0].references.privateSize;
                m_references.privateOffset = m_parts[0].references.privateOffset;
            }
            // The offsets are signed 32-bit numbers. Beyond their range place has cut them short,
            // so they must not get into a file.
            if (position > std::numeric_limits<std::int32_t>::max()) return false;
        } while (position != end);
        return true;
    }

    // The order must be that of PlaceAll, and a block that wasn't placed must add no byte. An
    // empty INDEX would still take two, hence the conditions below.
    void WriteAll(TBytes& to) const {
        Append(to,
               std::array<std::uint8_t, 4>{1, 0, 4, 4}); // the version, this header's size, that of offsets
        MakeIndexWriter(m_names).Write(to);
        MakeIndexWriter(m_topDicts).Write(to);
        MakeIndexWriter(m_strings.GetAdded()).Write(to);
        MakeIndexWriter(m_font.globalSubrs).Write(to);
        Append(to, m_encoding);
        Append(to, m_charset);
        Append(to, m_fdSelect);
        m_charStrings.Write(to);
        if (m_font.IsCIDKeyed()) MakeIndexWriter(m_fontDicts).Write(to);
        for (const TPart& part : m_parts) {
            Append(to, part.privateDict);
            if (!part.subrs.empty()) MakeIndexWriter(part.subrs).Write(to);
        }
    }

    // Views and references into the font are kept throughout, so it must outlive the writer and
    // stay unchanged.
    const CCFF& m_font;
    CStrings m_strings;
    TPutString m_putString;
    std::vector<TBytes> m_names;
    std::vector<TBytes> m_topDicts;
    std::vector<TBytes> m_fontDicts;
    TBytes m_encoding;
    TBytes m_charset;
    TBytes m_fdSelect;
    CIndexWriter<TGetCharString> m_charStrings;
    std::vector<TPart> m_parts;
    TReferences m_references;
};

} // namespace

// Appends to what the vector already holds; the offsets in the file count from the first byte
// appended.
bool CCFF::Write(std::vector<std::uint8_t>& to) const {
    return CFontWriter(*this).Write(to);
}

} // namespace CFF
