/*
 * Finds the table row for a content stream operator from its spelling. The table at the top is the
 * single source; while compiling, the code packs each spelling into an integer and hashes it into
 * a slot array that refers back to the rows. A lookup packs and hashes the word in the same way,
 * then probes from that slot until it meets the key or a free slot. Nothing here changes at run
 * time, so lookups share no mutable state.
 */
#include "pdf/content/operand.h"

#include <array>

namespace PDF {
namespace {

using enum TOperator;
using C = TOperatorCategory;

// clang-format off
constexpr COperator kOperators[] = {
    {"w", Opw, C::GeneralState, "n"},      {"J", OpJ, C::GeneralState, "n"},
    {"j", Opj, C::GeneralState, "n"},      {"M", OpM, C::GeneralState, "n"},
    {"d", Opd, C::GeneralState, "An"},     {"ri", Opri, C::GeneralState, "N"},
    {"i", Opi, C::GeneralState, "n"},      {"gs", Opgs, C::GeneralState, "N"},
    {"q", Opq, C::SpecialState, ""},       {"Q", OpQ, C::SpecialState, ""},
    {"cm", Opcm, C::SpecialState, "nnnnnn"},

    {"m", Opm, C::PathConstruction, "nn"},     {"l", Opl, C::PathConstruction, "nn"},
    {"c", Opc, C::PathConstruction, "nnnnnn"}, {"v", Opv, C::PathConstruction, "nnnn"},
    {"y", Opy, C::PathConstruction, "nnnn"},   {"h", Oph, C::PathConstruction, ""},
    {"re", Opre, C::PathConstruction, "nnnn"},

    {"S", OpS, C::PathPainting, ""},   {"s", Ops, C::PathPainting, ""},
    {"f", Opf, C::PathPainting, ""},   {"F", OpF, C::PathPainting, ""},
    {"f*", OpfStar, C::PathPainting, ""},
    {"B", OpB, C::PathPainting, ""},   {"B*", OpBStar, C::PathPainting, ""},
    {"b", Opb, C::PathPainting, ""},   {"b*", OpbStar, C::PathPainting, ""},
    {"n", Opn, C::PathPainting, ""},
    {"W", OpW, C::Clipping, ""},       {"W*", OpWStar, C::Clipping, ""},

    {"BT", OpBT, C::TextObject, ""},   {"ET", OpET, C::TextObject, ""},
    {"Tc", OpTc, C::TextState, "n"},   {"Tw", OpTw, C::TextState, "n"},
    {"Tz", OpTz, C::TextState, "n"},   {"TL", OpTL, C::TextState, "n"},
    {"Tf", OpTf, C::TextState, "Nn"},  {"Tr", OpTr, C::TextState, "n"},
    {"Ts", OpTs, C::TextState, "n"},
    {"Td", OpTd, C::TextPositioning, "nn"},     {"TD", OpTD, C::TextPositioning, "nn"},
    {"Tm", OpTm, C::TextPositioning, "nnnnnn"}, {"T*", OpTStar, C::TextPositioning, ""},
    {"Tj", OpTj, C::TextShowing, "S"},      {"TJ", OpTJ, C::TextShowing, "A"},
    {"'", OpQuote, C::TextShowing, "S"},    {"\"", OpDoubleQuote, C::TextShowing, "nnS"},

    {"d0", Opd0, C::Type3, "nn"},      {"d1", Opd1, C::Type3, "nnnnnn"},

    {"CS", OpCS, C::Color, "N"},       {"cs", Opcs, C::Color, "N"},
    {"SC", OpSC, C::Color, ""},        {"sc", Opsc, C::Color, ""},   // as many as the space has components
    {"SCN", OpSCN, C::Color, ""},      {"scn", Opscn, C::Color, ""},
    {"G", OpG, C::Color, "n"},         {"g", Opg, C::Color, "n"},
    {"RG", OpRG, C::Color, "nnn"},     {"rg", Oprg, C::Color, "nnn"},
    {"K", OpK, C::Color, "nnnn"},      {"k", Opk, C::Color, "nnnn"},

    {"sh", Opsh, C::Shading, "N"},     {"Do", OpDo, C::XObject, "N"},
    {"BI", OpBI, C::InlineImage, ""},
    {"MP", OpMP, C::MarkedContent, "N"},    {"DP", OpDP, C::MarkedContent, "NP"},
    {"BMC", OpBMC, C::MarkedContent, "N"},  {"BDC", OpBDC, C::MarkedContent, "NP"},
    {"EMC", OpEMC, C::MarkedContent, ""},
    {"BX", OpBX, C::Compatibility, ""},     {"EX", OpEX, C::Compatibility, ""},
};
// clang-format on

constexpr std::size_t kLongest = 3;
// 2^9 = 512 slots; the hash keeps this many bits, so the array size and the shift in FirstSlot
// must both follow from it.
constexpr unsigned kSlotBits = 9;

// Puts the first character highest: "Tj" becomes 0x546A. Five characters would push the first out
// of the 32 bits, so callers keep to kLongest.
constexpr std::uint32_t Pack(std::string_view word) {
    std::uint32_t key = 0;
    for (const char character : word) key = key << 8 | static_cast<unsigned char>(character);
    return key;
}

// The product wraps at 32 bits and its top nine bits give a slot from 0 to 511. For "w", key 119,
// that is slot 279.
constexpr std::uint32_t FirstSlot(std::uint32_t key) {
    return key * 0x9E3779B1u >> (32 - kSlotBits);
}

// A key of 0 marks a free slot, whose index means nothing. No operator packs to 0.
struct Slot {
    std::uint32_t key = 0;
    std::uint8_t index = 0;
};

// Open addressing; three quarters of the slots stay free, which ends every search soon.
constexpr std::array<Slot, 1 << kSlotBits> kSlots = [] {
    std::array<Slot, 1 << kSlotBits> slots;
    for (std::size_t i = 0; i < std::size(kOperators); ++i) {
        // A taken slot sends the entry on to the next one, from the last round to the first.
        // FindOperator must probe in the same order, or it would miss displaced entries.
        std::uint32_t at = FirstSlot(Pack(kOperators[i].text));
        while (slots[at].key != 0) at = (at + 1) % slots.size();
        // The 8-bit index allows for at most 256 rows.
        slots[at] = {Pack(kOperators[i].text), static_cast<std::uint8_t>(i)};
    }
    return slots;
}();

} // namespace

// Case counts: "w" and "W" are different operators. The result points into the constant table, so
// it stays valid and nobody has to free it.
const COperator* FindOperator(std::string_view word) {
    if (word.empty() || word.size() > kLongest) return nullptr;
    const std::uint32_t key = Pack(word);
    // Entries are never removed, so a free slot proves that the word isn't in the table.
    for (std::uint32_t at = FirstSlot(key); kSlots[at].key != 0; at = (at + 1) % kSlots.size())
        if (kSlots[at].key == key) return &kOperators[kSlots[at].index];
    return nullptr;
}

} // namespace PDF
