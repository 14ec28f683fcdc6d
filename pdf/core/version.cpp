/*
 * Translates between version codes, names, numbers and PDF/A claims by searching one constant
 * table. The setters look for a row and pass its code to SetCode, which sets code, part and
 * conformance together so that they agree. GetVersion and GetName find the row again from the
 * code.
 */
#include "pdf/core/version.h"

#include <algorithm>
#include <charconv>

namespace PDF {
namespace {

// The defaults matter: a plain version has part 0, and that is how the searches tell it from a
// PDF/A level.
struct Row {
    std::string_view name;
    std::uint32_t code;
    CVersion::Number version;
    std::uint32_t part = 0;
    CVersion::Conformance conformance = CVersion::Conformance::None;
};

using enum CVersion::Conformance;
constexpr Row kVersions[] = {
    {"pdf1.0", 0x1000, {1, 0}},        {"pdf1.1", 0x1100, {1, 1}},        {"pdf1.2", 0x1200, {1, 2}},
    {"pdf1.3", 0x1300, {1, 3}},        {"pdf1.4", 0x1400, {1, 4}},        {"pdf1.5", 0x1500, {1, 5}},
    {"pdf1.6", 0x1600, {1, 6}},        {"pdf1.7", 0x1700, {1, 7}},        {"pdfa-1a", 0x1402, {1, 4}, 1, A},
    {"pdfa-1b", 0x1401, {1, 4}, 1, B}, {"pdfa-2a", 0x1703, {1, 7}, 2, A}, {"pdfa-2b", 0x1701, {1, 7}, 2, B},
    {"pdfa-2u", 0x1702, {1, 7}, 2, U}, {"pdfa-3a", 0x1713, {1, 7}, 3, A}, {"pdfa-3b", 0x1711, {1, 7}, 3, B},
    {"pdfa-3u", 0x1712, {1, 7}, 3, U}, {"pdf2.0", 0x2000, {2, 0}},
};

// Gives the first row that matches, or null, so callers must test before they use it.
template <typename Predicate>
const Row* FindRow(Predicate matches) {
    const Row* row = std::ranges::find_if(kVersions, matches);
    return row != std::end(kVersions) ? row : nullptr;
}

const Row* FindCode(std::uint32_t code) {
    return FindRow([=](const Row& row) { return row.code == code; });
}

} // namespace

void CVersion::SetCode(std::uint32_t code) {
    // A code without a row is kept as it is, but makes no claim and reads as version 0.0 with no
    // name.
    const Row* row = FindCode(code);
    m_code = code;
    m_part = row ? row->part : 0;
    m_conformance = row ? row->conformance : Conformance::None;
}

void CVersion::SetVersion(std::uint32_t major, std::uint32_t minor) {
    // The version alone is ambiguous: 1.7 also stands in the rows of parts 2 and 3. A version
    // without a plain row, such as 1.9, ends as code 0.
    const Row* row = FindRow([=](const Row& candidate) {
        return candidate.part == 0 && candidate.version == Number{major, minor};
    });
    SetCode(row ? row->code : 0);
}

CVersion CVersion::OfFile(Number version) {
    CVersion result;
    // A file of 2.3 counts as 2.0 and one of 1.9 as 1.7. Major 0 has no row and gives an empty
    // version.
    if (version.major >= 2)
        result.SetVersion(2, 0);
    else
        result.SetVersion(version.major, std::min(version.minor, 7u));
    return result;
}

void CVersion::SetPDFA(std::uint32_t part, Conformance conformance) {
    const Row* row = FindRow([=](const Row& candidate) {
        // Without the first test, part 0 with no conformance would match the row of PDF 1.0.
        return candidate.part != 0 && candidate.part == part && candidate.conformance == conformance;
    });
    SetCode(row ? row->code : 0);
}

void CVersion::SetMinVersion(std::uint32_t major, std::uint32_t minor) {
    CVersion least; // stays empty for versions that we don't write
    least.SetVersion(major, minor);
    // An empty least is 0.0 and lower than nothing, so a request for an unlisted version changes
    // nothing.
    if (GetVersion() < least.GetVersion()) *this = least;
}

void CVersion::Combine(const CVersion& other) {
    if (other.m_code == 0) return;
    if (m_code == 0) {
        *this = other;
        return;
    }
    const Number version = std::max(GetVersion(), other.GetVersion());
    // The minimum relies on the order B, U, A of the enumeration. pdfa-2a with pdfa-3b gives part
    // 3 and B, hence 0x1711. pdfa-1b with pdfa-2b differ in version, so the result is plain 1.7.
    if (GetVersion() == other.GetVersion() && IsPDFA() && other.IsPDFA())
        SetPDFA(std::max(m_part, other.m_part), std::min(m_conformance, other.m_conformance));
    else
        SetVersion(version.major, version.minor);
}

CVersion::Number CVersion::GetVersion() const {
    const Row* row = FindCode(m_code);
    return row ? row->version : Number{};
}

std::string_view CVersion::GetName() const {
    const Row* row = FindCode(m_code);
    return row ? row->name : std::string_view();
}

CVersion CVersion::FromName(std::string_view name) {
    const Row* row = FindRow([=](const Row& candidate) { return candidate.name == name; });
    return row ? CVersion(row->code) : CVersion();
}

std::optional<CVersion::Number> CVersion::ParseNumber(std::string_view text) {
    Number number;
    const char* const end = text.data() + text.size();
    const auto [point, majorError] = std::from_chars(text.data(), end, number.major);
    // The end is tested before the character is read. "17" fails here, and "1." fails below for
    // want of a digit.
    if (majorError != std::errc() || point == end || *point != '.') return std::nullopt;
    if (std::from_chars(point + 1, end, number.minor).ec != std::errc()) return std::nullopt;
    return number;
}

} // namespace PDF
