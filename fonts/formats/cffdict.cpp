/*
 * Turns the bytes of a CFF dictionary into a CDictionary and back. In the bytes, operands come
 * first and the operator that uses them follows, so the reader collects numbers until an operator
 * arrives and then stores them. Two tables tie operators to members and serve both directions; the
 * member's type decides how a value is converted. Offsets and sizes of other parts of the file go
 * through TReferences instead, and texts pass through the caller's functions, which translate
 * between strings and their numbers.
 */
#include "fonts/formats/cffdict.h"

#include "base/trace.h"
#include "common/checked.h"
#include "fonts/formats/bytereader.h"
#include "fonts/formats/charstring.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <variant>

namespace CFF {

namespace {

// One more operand than this before an operator makes the whole dictionary fail.
constexpr std::size_t kMostOperands = 48;

// Operators of two bytes begin with 12. Escape(7) is 12 * 256 + 7 = 3079, so these values can't
// collide with operators of one byte, which end at 21.
constexpr std::uint16_t Escape(int second) {
    return static_cast<std::uint16_t>(12 << 8 | second);
}

// Operators that the tables below don't cover, since they need more than one plain member, refer
// to other parts of the file, or are skipped.
enum : std::uint16_t {
    kFontBBox = 5,
    kXUID = 14,
    kCharset = 15,
    kEncoding = 16,
    kCharStrings = 17,
    kPrivate = 18,
    kSubrs = 19,
    kFontMatrix = Escape(7),
    kForceBoldThreshold = Escape(15),
    kLenIV = Escape(16),
    kBaseFontName = Escape(22),
    kBaseFontBlend = Escape(23),
    kROS = Escape(30),
    kFDArray = Escape(36),
    kFDSelect = Escape(37),
};

using TMember = std::variant<std::int32_t CDictionary::*, double CDictionary::*, bool CDictionary::*,
                             std::string CDictionary::*, std::vector<double> CDictionary::*>;

// Ties an operator to the member that holds its value. The alternative in the variant selects the
// overload of Assign when reading and of Put when writing, so a new member type needs both.
struct TKey {
    std::uint16_t op;
    TMember member;
};

// Texts are string numbers in the file, lists the differences of their values.
const TKey kTopKeys[] = {
    {0, &CDictionary::version},
    {1, &CDictionary::notice},
    {Escape(0), &CDictionary::copyright},
    {2, &CDictionary::fullName},
    {3, &CDictionary::familyName},
    {4, &CDictionary::weight},
    {Escape(1), &CDictionary::isFixedPitch},
    {Escape(2), &CDictionary::italicAngle},
    {Escape(3), &CDictionary::underlinePosition},
    {Escape(4), &CDictionary::underlineThickness},
    {Escape(5), &CDictionary::paintType},
    {Escape(6), &CDictionary::charstringType},
    {13, &CDictionary::uniqueId},
    {Escape(8), &CDictionary::strokeWidth},
    {Escape(21), &CDictionary::postScript},
    {Escape(31), &CDictionary::cidFontVersion},
    {Escape(32), &CDictionary::cidFontRevision},
    {Escape(33), &CDictionary::cidFontType},
    {Escape(34), &CDictionary::cidCount},
    {Escape(35), &CDictionary::uidBase},
    {Escape(38), &CDictionary::fontName},
};

// The order here is also the order in which the operators are written. An operator may stand in
// only one of the two tables, because FindKey takes the first match.
const TKey kPrivateKeys[] = {
    {6, &CDictionary::blueValues},
    {7, &CDictionary::otherBlues},
    {8, &CDictionary::familyBlues},
    {9, &CDictionary::familyOtherBlues},
    {Escape(9), &CDictionary::blueScale},
    {Escape(10), &CDictionary::blueShift},
    {Escape(11), &CDictionary::blueFuzz},
    {10, &CDictionary::stdHW},
    {11, &CDictionary::stdVW},
    {Escape(12), &CDictionary::stemSnapH},
    {Escape(13), &CDictionary::stemSnapV},
    {Escape(14), &CDictionary::forceBold},
    {Escape(17), &CDictionary::languageGroup},
    {Escape(18), &CDictionary::expansionFactor},
    {Escape(19), &CDictionary::initialRandomSeed},
    {20, &CDictionary::defaultWidthX},
    {21, &CDictionary::nominalWidthX},
};

// Searches both tables, so one reader serves Top, Font and Private DICTs alike. Null means that
// the operator needs a case of its own in Store.
const TKey* FindKey(std::uint16_t op) {
    for (const std::span<const TKey> keys :
         {std::span<const TKey>(kTopKeys), std::span<const TKey>(kPrivateKeys)}) {
        const auto key = std::ranges::find(keys, op, &TKey::op);
        if (key != keys.end()) return &*key;
    }
    return nullptr;
}

// Digits as text would have them, two to a byte. What isn't a number counts as 0, as with other readers.
double ReadReal(PS::CByteReader& in) {
    // The bytes E2 A2 5F give the text -2.25: nibble 14 is the minus, 10 the point and 15 the end.
    // Nibble 12 stands for an exponent sign and a minus together, so it adds two characters.
    std::string text;
    while (in.IsOk()) {
        const int byte = in.ReadByte();
        for (const int nibble : {byte >> 4, byte & 15}) {
            if (nibble == 15) {
                double value = 0;
                // The result of from_chars needs no check: value stays 0 when no number can be
                // read, and a bad character behind a number just ends it.
                std::from_chars(text.data(), text.data() + text.size(), value);
                return value;
            }
            text += "0123456789.ee?-"[nibble];
            if (nibble == 12) text += '-';
        }
    }
    // Reached only when the data ends before nibble 15. IsOk is false then, and Read rejects the
    // dictionary.
    return 0;
}

// Reads one dictionary. It holds references to its arguments, so they must outlive it.
class CDictReader {
public:
    CDictReader(const TGetString& getString, CDictionary& to, TReferences& references)
        : m_getString(getString), m_to(to), m_references(references) {}

    bool Read(CData bytes) {
        PS::CByteReader in(bytes);
        while (in.GetRest() > 0) {
            const int byte = in.ReadByte();
            if (byte <= 21) {
                const std::uint16_t op =
                    byte == 12 ? Escape(in.ReadByte()) : static_cast<std::uint16_t>(byte);
                // If 12 is the last byte, ReadByte gives 0 and op looks like Escape(0), a valid
                // operator. The check of IsOk must therefore come before Store.
                if (!in.IsOk() || !Store(op)) return false;
                // Operands belong to one operator only; left in place, they would be summed into
                // the next list or count towards its limit.
                m_operands.clear();
                continue;
            }
            const std::optional<double> operand = ReadOperand(byte, in);
            if (!operand || !in.IsOk() || m_operands.size() == kMostOperands) return false;
            m_operands.push_back(*operand);
        }
        return true;
    }

private:
    static std::optional<double> ReadOperand(int byte, PS::CByteReader& in) {
        // The cast makes the upper half of the range negative: FF FF FF FF is -1.
        if (byte == 29) return static_cast<std::int32_t>(in.ReadUInt32());
        if (byte == 30) return ReadReal(in);
        // What is left below 32 apart from 28 is reserved. Byte 28 and those from 32 on go to
        // ReadNumber.
        if (byte < 32 && byte != 28) return std::nullopt;
        return PS::ReadNumber(byte, in);
    }

    // The operand that has `above` others behind it.
    [[nodiscard]] double Get(std::size_t above = 0) const {
        // There must be more than `above` operands, or the index wraps around. Store checks the
        // number before anything gets here.
        return m_operands[m_operands.size() - 1 - above];
    }
    [[nodiscard]] std::int32_t GetInteger(std::size_t above = 0) const { return common::ToInt32(Get(above)); }
    [[nodiscard]] std::string GetText(std::size_t above = 0) const {
        return m_getString(static_cast<std::uint16_t>(GetInteger(above)));
    }

    // A single value is the last operand; others in front of it are ignored.
    void Assign(std::int32_t& value) { value = GetInteger(); }
    void Assign(double& value) { value = Get(); }
    void Assign(bool& value) { value = Get() != 0; }
    void Assign(std::string& value) { value = GetText(); }
    // Undoes the differences: operands 10 5 20 become the values 10 15 35. With no operands the
    // list becomes empty.
    void Assign(std::vector<double>& values) {
        values.clear();
        double sum = 0;
        for (const double difference : m_operands) values.push_back(sum += difference);
    }

    template <std::size_t N>
    bool AssignArray(std::array<double, N>& values) {
        if (m_operands.size() < N) return false;
        // Takes the last N operands, so surplus ones in front do no harm.
        std::copy(m_operands.end() - N, m_operands.end(), values.begin());
        return true;
    }

    bool Store(std::uint16_t op) {
        if (const TKey* key = FindKey(op)) {
            // Only a list may be empty. The other overloads of Assign read the last operand, which
            // has to exist.
            if (m_operands.empty() &&
                !std::holds_alternative<std::vector<double> CDictionary::*>(key->member))
                return false;
            std::visit([this](auto member) { Assign(m_to.*member); }, key->member);
            return true;
        }
        // ROS takes two texts and a number, Private a size and an offset, the other references one
        // offset each.
        const std::size_t needed = op == kROS ? 3 : op == kPrivate ? 2 : 1;
        switch (op) {
        case kFontBBox:
            return AssignArray(m_to.fontBBox);
        case kFontMatrix:
            // A flag of its own records that the matrix was given, so that WriteTopDict can write
            // it even if it equals the default.
            m_to.hasFontMatrix = true;
            return AssignArray(m_to.fontMatrix);
        case kCharset:
        case kEncoding:
        case kCharStrings:
        case kPrivate:
        case kSubrs:
        case kROS:
        case kFDArray:
        case kFDSelect:
            if (m_operands.size() < needed) return false;
            StoreReference(op);
            return true;
        // What Type 1 fonts once needed, and identifiers: no reader of embedded fonts asks for them.
        case kXUID:
        case kForceBoldThreshold:
        case kLenIV:
        case kBaseFontName:
        case kBaseFontBlend:
            return true;
        default:
            // Such as the values of multiple masters, or another font to be slanted: without it this font
            // would draw something else.
            BSE::Trace(BSE::TraceSeverity::Information, "CFF", "Dictionary operator not supported: %d",
                       int{op});
            return false;
        }
    }

    void StoreReference(std::uint16_t op) {
        switch (op) {
        case kCharset:
            m_references.charset = GetInteger();
            break;
        case kEncoding:
            m_references.encoding = GetInteger();
            break;
        case kCharStrings:
            m_references.charStrings = GetInteger();
            break;
        case kPrivate:
            // The size comes before the offset, so it is the operand with one other behind it.
            m_references.privateSize = GetInteger(1);
            m_references.privateOffset = GetInteger();
            break;
        case kSubrs:
            m_references.subrs = GetInteger();
            break;
        case kFDArray:
            m_references.fdArray = GetInteger();
            break;
        case kFDSelect:
            m_references.fdSelect = GetInteger();
            break;
        case kROS:
            // This operator alone marks the font as CID-keyed.
            m_references.isCIDKeyed = true;
            m_to.registry = GetText(2);
            m_to.ordering = GetText(1);
            m_to.supplement = GetInteger();
            break;
        }
    }

    const TGetString& m_getString;
    CDictionary& m_to;
    TReferences& m_references;
    std::vector<double> m_operands;
};

// Builds the bytes of one dictionary. As in the file, the caller puts the operands first and then
// their operator.
class CDictWriter {
public:
    void Put(std::int32_t value) {
        // Numbers that AppendShortNumber doesn't take get a prefix and their bytes, highest first:
        // 28 with two bytes, or 29 with four. So 100000 becomes 29 0 1 134 160.
        if (PS::AppendShortNumber(m_bytes, value)) return;
        const bool isShort = value >= -32768 && value <= 32767;
        m_bytes.push_back(isShort ? 28 : 29);
        for (int shift = isShort ? 8 : 24; shift >= 0; shift -= 8)
            m_bytes.push_back(static_cast<std::uint8_t>(value >> shift));
    }
    void Put(bool value) { Put(std::int32_t{value}); }
    void Put(double value) {
        // The format has no way to express infinity or NaN.
        if (!std::isfinite(value)) value = 0;
        const std::int32_t rounded = common::ToInt32(std::floor(value + 0.5));
        // Whole numbers take fewer bytes as integers, and tiny errors of calculation vanish:
        // 2.99999999 is written as 3, while 0.001 becomes a real. A value beyond 32 bits is never
        // this close to an integer of 32 bits, so it also becomes a real.
        if (std::fabs(value - rounded) < 1e-7) {
            Put(rounded);
        } else {
            PutReal(value);
        }
    }
    void Put(const std::vector<double>& values) {
        double last = 0;
        for (const double value : values) {
            // The reverse of Assign for lists: 10 15 35 is written as 10 5 20.
            Put(value - last);
            last = value;
        }
    }
    void PutOperator(std::uint16_t op) {
        // The high byte of an escaped operator is the 12 that has to precede it.
        if (op >= 1 << 8) m_bytes.push_back(static_cast<std::uint8_t>(op >> 8));
        m_bytes.push_back(static_cast<std::uint8_t>(op));
    }
    void PutReference(std::int32_t value, std::uint16_t op) {
        // Zero means that there is nothing to refer to. For charset and encoding it is also the
        // format's default, so leaving out the operator says the same.
        if (value == 0) return;
        Put(value);
        PutOperator(op);
    }

    void PutKeys(std::span<const TKey> keys, const CDictionary& from, const TPutString& putString) {
        static const CDictionary defaults;
        for (const TKey& key : keys) {
            std::visit(
                [&](auto member) {
                    // Values equal to those of a new CDictionary are left out, and a reader that
                    // starts with a new one gets them back. The defaults in the struct must
                    // therefore agree with those of the format.
                    if (from.*member == defaults.*member) return;
                    if constexpr (std::is_same_v<decltype(member), std::string CDictionary::*>) {
                        Put(std::int32_t{putString(from.*member)});
                    } else {
                        Put(from.*member);
                    }
                    PutOperator(key.op);
                },
                key.member);
        }
    }

    [[nodiscard]] std::vector<std::uint8_t> Take() { return std::move(m_bytes); }

private:
    // Twelve digits keep what any font means and drop what adding and subtracting left behind them.
    void PutReal(double value) {
        char text[32];
        const char* const end =
            std::to_chars(text, text + sizeof text, value, std::chars_format::general, 12).ptr;
        std::vector<std::uint8_t> nibbles;
        for (const char* c = text; c != end; ++c) {
            // Drops the zero before the point, so 0.001 is stored as .001 and -0.5 as -.5. The
            // zero in 10.5 stays, because a digit precedes it.
            const bool isLeadingZero =
                *c == '0' && c + 1 != end && c[1] == '.' && (c == text || c[-1] == '-');
            if (isLeadingZero || *c == '+') continue;
            if (*c != 'e') {
                nibbles.push_back(*c == '.' ? 10 : *c == '-' ? 14 : static_cast<std::uint8_t>(*c - '0'));
                continue;
            }
            // The sign is part of this nibble, so it is skipped together with a zero that pads the
            // exponent: 1e-05 becomes the nibbles 1 12 5 15, which are the bytes 1C 5F.
            nibbles.push_back(c[1] == '-' ? 12 : 11);
            c += c[2] == '0' ? 2 : 1; // exponents come with a sign and two digits
        }
        nibbles.push_back(15);
        // The end mark is doubled where needed to fill the last byte: .001 has five nibbles with
        // its mark and is written as A0 01 FF.
        if (nibbles.size() % 2 != 0) nibbles.push_back(15);
        m_bytes.push_back(30);
        for (std::size_t i = 0; i < nibbles.size(); i += 2)
            m_bytes.push_back(static_cast<std::uint8_t>(nibbles[i] << 4 | nibbles[i + 1]));
    }

    std::vector<std::uint8_t> m_bytes;
};

} // namespace

// Neither `to` nor `references` is reset, so what the bytes don't mention keeps its value, and
// several dictionaries can be read into one CDictionary. After a failure, what came before the bad
// operator is already stored.
bool ReadDict(CData bytes, const TGetString& getString, CDictionary& to, TReferences& references) {
    return CDictReader(getString, to, references).Read(bytes);
}

// The length of the result depends on the offsets in it, because small numbers take fewer bytes.
// Whoever places data behind this dictionary has to allow for that.
std::vector<std::uint8_t> WriteTopDict(const CDictionary& from, const TReferences& references,
                                       const TPutString& putString) {
    CDictWriter out;
    if (references.isCIDKeyed) {
        // The first operator tells a reader which kind of font it has.
        out.Put(std::int32_t{putString(from.registry)});
        out.Put(std::int32_t{putString(from.ordering)});
        out.Put(from.supplement);
        out.PutOperator(kROS);
    }
    out.PutKeys(kTopKeys, from, putString);
    if (from.hasFontMatrix) {
        for (const double value : from.fontMatrix) out.Put(value);
        out.PutOperator(kFontMatrix);
    }
    // Four zeros are the format's default for the box.
    if (from.fontBBox != std::array<double, 4>{}) {
        for (const double value : from.fontBBox) out.Put(value);
        out.PutOperator(kFontBBox);
    }
    out.PutReference(references.charset, kCharset);
    out.PutReference(references.encoding, kEncoding);
    out.PutReference(references.charStrings, kCharStrings);
    // Size and offset share one operator. Without this check, PutReference would skip an offset of
    // 0 and leave the size behind as a stray operand of the next operator.
    if (references.privateOffset != 0) {
        out.Put(references.privateSize);
        out.PutReference(references.privateOffset, kPrivate);
    }
    out.PutReference(references.fdArray, kFDArray);
    out.PutReference(references.fdSelect, kFDSelect);
    return out.Take();
}

std::vector<std::uint8_t> WritePrivateDict(const CDictionary& from, std::int32_t subrs) {
    CDictWriter out;
    // The empty function will do as long as no key in kPrivateKeys is a string, since PutKeys
    // calls it for strings alone.
    out.PutKeys(kPrivateKeys, from, {});
    // In the format this offset counts from the start of the Private DICT, not of the file; 0
    // means that the dictionary has no subroutines.
    out.PutReference(subrs, kSubrs);
    return out.Take();
}

} // namespace CFF
