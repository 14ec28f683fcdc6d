/*
 * Turns the figures in PDHints into the bytes of a hint stream. MakeHintStream joins the tables
 * and notes where the later ones begin. The tables for pages and shared objects have a header of
 * fixed fields, then columns of numbers packed by PDBitStream. The headers carry the widths of
 * these columns, and their least values where those were subtracted, because a reader can't take
 * the bits apart without them.
 */
#include "linearizer/hints.h"

#include <algorithm>
#include <bit>

namespace PDL {
namespace {

constexpr std::uint16_t kNumeratorWidth = 4;
constexpr std::uint16_t kDenominator = 8;

// The highest byte goes first: 0x1234 as 16 bits gives 0x12, then 0x34.
template <typename T>
void Write(std::string& to, T value) {
    for (int shift = static_cast<int>(sizeof value) * 8 - 8; shift >= 0; shift -= 8)
        to += static_cast<char>(value >> shift);
}

// The table has one column after the other instead of one record for each page, so a figure is
// gathered from all pages at once.
template <typename Function>
std::vector<std::uint32_t> Collect(const PDHints& hints, Function get) {
    std::vector<std::uint32_t> values;
    values.reserve(hints.pages.size());
    for (const PDHints::Page& page : hints.pages) values.push_back(get(page));
    return values;
}

// F.3.1. A page's whole section counts as its content stream, which begins where the page does.
std::string MakePageOffsetTable(const PDHints& hints) {
    using Base = PDBitStream::Base;
    const PDBitStream objectCounts(Collect(hints, [](auto& page) { return page.objectCount; }), Base::Least);
    const PDBitStream lengths(Collect(hints, [](auto& page) { return page.length; }), Base::Least);
    // These count from zero, since the header has no field for their least value.
    const PDBitStream sharedCounts(
        Collect(hints, [](auto& page) { return static_cast<std::uint32_t>(page.sharedObjects.size()); }));
    // All pages' identifiers in one row. Only the counts above tell a reader where those of the
    // next page begin.
    std::vector<std::uint32_t> identifiers;
    for (const PDHints::Page& page : hints.pages)
        identifiers.insert(identifiers.end(), page.sharedObjects.begin(), page.sharedObjects.end());
    // Has to be taken before the list is moved away.
    const std::size_t identifierCount = identifiers.size();
    const PDBitStream shared(std::move(identifiers));

    std::string table;
    Write<std::uint32_t>(table, objectCounts.GetLeast());
    Write<std::uint32_t>(table, hints.firstPagePosition);
    Write<std::uint16_t>(table, objectCounts.GetWidth());
    Write<std::uint32_t>(table, lengths.GetLeast());
    Write<std::uint16_t>(table, lengths.GetWidth());
    Write<std::uint32_t>(table, 0); // where contents begin in a page, and the width of what is added to that
    Write<std::uint16_t>(table, 0);
    Write<std::uint32_t>(table, lengths.GetLeast()); // of the contents
    Write<std::uint16_t>(table, lengths.GetWidth());
    Write<std::uint16_t>(table, sharedCounts.GetWidth());
    Write<std::uint16_t>(table, shared.GetWidth());
    Write<std::uint16_t>(table, identifierCount == 0 ? 0 : kNumeratorWidth);
    Write<std::uint16_t>(table, kDenominator);
    table += objectCounts.Pack();
    table += lengths.Pack();
    table += sharedCounts.Pack();
    table += shared.Pack();
    // Each numerator is 0 and takes four bits: five identifiers need 20 bits, so 3 bytes.
    table.append((identifierCount * kNumeratorWidth + 7) / 8, '\0'); // all needed from the start of the page
    table += lengths.Pack();
    return table;
}

// F.3.2. Each object is a group of its own, without a signature.
std::string MakeSharedObjectTable(const PDHints& hints) {
    const PDBitStream lengths(hints.sharedLengths, PDBitStream::Base::Least);
    std::string table;
    Write<std::uint32_t>(table, hints.shared.firstNumber);
    Write<std::uint32_t>(table, hints.shared.position);
    Write<std::uint32_t>(table, hints.firstPageCount);
    Write<std::uint32_t>(table, static_cast<std::uint32_t>(hints.sharedLengths.size()));
    Write<std::uint16_t>(table, 0);
    Write<std::uint32_t>(table, lengths.GetLeast());
    Write<std::uint16_t>(table, lengths.GetWidth());
    table += lengths.Pack();
    // One bit for each entry, which says that no signature follows: nine entries take 2 bytes.
    table.append((hints.sharedLengths.size() + 7) / 8, '\0');
    return table;
}

// F.3.4.
std::string MakeOutlineTable(const PDHints& hints) {
    std::string table;
    Write<std::uint32_t>(table, hints.outlines.firstNumber);
    Write<std::uint32_t>(table, hints.outlines.position);
    Write<std::uint32_t>(table, hints.outlines.objectCount);
    Write<std::uint32_t>(table, hints.outlines.length);
    return table;
}

} // namespace

// 5, 7 and 12 need 4 bits from zero, but only 3 from the least, as 12 - 5 is 7. Equal values
// counted from the least have a width of 0 and take no bytes at all, as does an empty list.
PDBitStream::PDBitStream(std::vector<std::uint32_t> values, Base base) : m_values(std::move(values)) {
    if (m_values.empty()) return;
    const auto [least, greatest] = std::ranges::minmax(m_values);
    if (base == Base::Least) m_least = least;
    m_width = static_cast<std::uint16_t>(std::bit_width(greatest - m_least));
}

// Between values fewer than 8 bits wait in `bits`, so even 32 more fit; those written already stay
// above them and are cut off by the cast. 5, 7 and 12 from the least are 0, 2 and 7, in bits 000
// 010 111, which gives 0x0B and, filled up with zeros, 0x80.
std::string PDBitStream::Pack() const {
    std::string bytes;
    bytes.reserve((m_values.size() * m_width + 7) / 8);
    std::uint64_t bits = 0;
    int count = 0;
    for (const std::uint32_t value : m_values) {
        bits = bits << m_width | (value - m_least);
        for (count += m_width; count >= 8; count -= 8) bytes += static_cast<char>(bits >> (count - 8));
    }
    if (count > 0) bytes += static_cast<char>(bits << (8 - count));
    return bytes;
}

PDHintStream MakeHintStream(const PDHints& hints) {
    PDHintStream stream{.data = MakePageOffsetTable(hints)};
    // The size so far is where the next table begins. The page table is never empty, so 0 is free
    // to mean that there are no outlines.
    stream.sharedObjectTable = stream.data.size();
    stream.data += MakeSharedObjectTable(hints);
    if (hints.outlines.objectCount > 0) {
        stream.outlineTable = stream.data.size();
        stream.data += MakeOutlineTable(hints);
    }
    return stream;
}

} // namespace PDL
