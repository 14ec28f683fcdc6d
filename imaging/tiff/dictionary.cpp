/*
 * Reads the tags of one TIFF image from its directory, and builds and writes such directories.
 * When reading, each entry keeps only the position of its values; they are fetched and converted
 * from the file's byte order on request. When writing, the tags collect in a sorted map, and Write
 * puts long values out before the directory, since its entries hold their offsets. GetLinkPosition
 * then tells where the offset of a following directory can be filled in.
 */
#include "imaging/tiff/dictionary.h"

#include "base/errorcodes.h"
#include "common/byteorder.h"
#include "common/checked.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace TIFF {
namespace {

// Two bytes each for tag and type, four for the count and four for the field.
constexpr std::uint32_t kEntrySize = 12;
constexpr std::uint32_t kFieldSize = 4; // of the values, or of their offset
constexpr std::uint32_t kMostEntries = 500;

// Tells whether GetNumbers can give the values as 32-bit integers. Ascii and Undefined count as
// numbers too, byte by byte; type 0 and types beyond IFD don't.
bool IsNumber(Type type) {
    return type != Type::Rational && type != Type::SRational && type != Type::Float && type != Type::Double &&
           type >= Type::Byte && type <= Type::IFD;
}

// Numerator and denominator: a decimal fraction with seven digits at least, where 32 bits allow it.
std::pair<std::uint32_t, std::uint32_t> MakeRational(double value) {
    // Written this way round, the test catches NaN as well as zero and negative values.
    if (!(value > 0)) return {0, 1};
    std::uint32_t denominator = 1;
    // 72 becomes 7200000 / 100000, and 0.5 becomes 5000000 / 10000000. The denominator ends at
    // 1000000000, because another factor of ten wouldn't fit into 32 bits.
    while (value < 1'000'000 && denominator < 1'000'000'000) {
        value *= 10;
        denominator *= 10;
    }
    // Adding 0.5 rounds to the nearest integer. The limit keeps the cast defined for values that
    // 32 bits can't hold.
    return {static_cast<std::uint32_t>(std::min(value + 0.5, 4294967295.0)), denominator};
}

template <typename T>
void Append(std::vector<std::uint8_t>& to, T value) {
    to.resize(to.size() + sizeof(T));
    common::StoreLittleEndian(to.data() + to.size() - sizeof(T), value);
}

} // namespace

std::uint32_t GetTypeSize(Type type) {
    // Indexed by the number of the type, so the first place belongs to 0, which is no type.
    static constexpr std::array<std::uint8_t, 14> sizes = {1, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4};
    const auto index = static_cast<std::size_t>(type);
    return index < sizes.size() ? sizes[index] : 1;
}

std::uint64_t CDictionary::Entry::GetSize() const {
    // In 64 bits, since a large count times 8 can exceed 32.
    return std::uint64_t{count} * GetTypeSize(type);
}

bool CDictionary::Read(CFileReader& file, std::uint64_t offset, BSE::IErrorContext* context) {
    m_file = &file;
    m_context = context;
    m_entries.clear();
    std::array<std::uint8_t, 2> head;
    if (offset == 0 || !file.Read(offset, head)) return false;
    const std::uint32_t count = file.GetShort(head.data());
    if (count == 0 || count > kMostEntries) return false;
    // Starts as zeros, so a link that is missing reads as 0, which means that no directory
    // follows.
    std::vector<std::uint8_t> bytes(count * kEntrySize + kFieldSize);
    // The last field, which links to the next directory, is missing in some files.
    if (!file.Read(offset + 2, bytes) && !file.Read(offset + 2, std::span(bytes).first(count * kEntrySize)))
        return false;
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint8_t* from = bytes.data() + std::size_t{i} * kEntrySize;
        Entry entry{static_cast<Type>(file.GetShort(from + 2)), file.GetLong(from + 4), 0};
        const bool isInField = entry.GetSize() <= kFieldSize;
        // A single Float, for example, fits into the field but is no number. It is reported, yet
        // the entry is kept.
        if (isInField && entry.count <= 1 && !IsNumber(entry.type))
            BSE::ReportError(context, TIFF_E_ENTRYTYPE);
        // Values of up to four bytes stand in the entry itself, 8 bytes from its start. In a
        // directory at 8, those of the second entry are at 8 + 2 + 12 + 8 = 30.
        entry.position = isInField ? offset + 2 + i * kEntrySize + 8 : file.GetLong(from + 8);
        // Of entries with the same tag, emplace keeps the first.
        m_entries.emplace(file.GetShort(from), entry);
    }
    m_nextOffset = file.GetLong(bytes.data() + count * kEntrySize);
    if (m_nextOffset >= file.GetLength()) m_nextOffset = 0;
    return true;
}

const CDictionary::Entry* CDictionary::Find(std::uint16_t tag) const {
    const auto found = m_entries.find(tag);
    return found == m_entries.end() ? nullptr : &found->second;
}

std::vector<std::uint8_t> CDictionary::GetBytes(const Entry& entry, std::uint32_t most) const {
    const std::uint64_t size = std::uint64_t{std::min(entry.count, most)} * GetTypeSize(entry.type);
    // The whole entry must lie in the file, even when fewer values are asked for. This comes
    // before the allocation, so a wrong count can't demand more memory than the file has bytes.
    if (!m_file->Contains(entry.position, entry.GetSize())) return {};
    std::vector<std::uint8_t> bytes(size);
    if (!m_file->Read(entry.position, bytes)) return {};
    return bytes;
}

// The fallback also serves for a tag that is there but gives no number: one of another type, with
// count 0, or with values beyond the file.
std::uint32_t CDictionary::GetNumber(std::uint16_t tag, std::uint32_t otherwise) const {
    const std::vector<std::uint32_t> values = GetNumbers(tag, 1);
    return values.empty() ? otherwise : values[0];
}

std::vector<std::uint32_t> CDictionary::GetNumbers(std::uint16_t tag, std::uint32_t most) const {
    const Entry* entry = Find(tag);
    if (!entry) return {};
    if (!IsNumber(entry->type)) {
        BSE::ReportError(m_context, TIFF_E_ENTRYTYPE);
        return {};
    }
    const std::vector<std::uint8_t> bytes = GetBytes(*entry, most);
    const std::uint32_t size = GetTypeSize(entry->type);
    std::vector<std::uint32_t> values(bytes.size() / size);
    for (std::size_t i = 0; i < values.size(); ++i) {
        const std::uint8_t* from = bytes.data() + i * size;
        std::uint32_t& value = values[i];
        value = size == 1 ? *from : size == 2 ? m_file->GetShort(from) : m_file->GetLong(from);
        // Signed values are widened with their sign: an SByte of 0xFF becomes 0xFFFFFFFF, which
        // casts back to -1. SLong has all its 32 bits already.
        if (entry->type == Type::SByte) value = static_cast<std::uint32_t>(static_cast<std::int8_t>(value));
        if (entry->type == Type::SShort) value = static_cast<std::uint32_t>(static_cast<std::int16_t>(value));
    }
    return values;
}

// A result of 0 can be a true zero, or a tag that is missing or unusable.
double CDictionary::GetRational(std::uint16_t tag) const {
    const std::vector<double> values = GetRationals(tag, 1);
    return values.empty() ? 0 : values[0];
}

std::vector<double> CDictionary::GetRationals(std::uint16_t tag, std::uint32_t most) const {
    const Entry* entry = Find(tag);
    if (!entry) return {};
    if (entry->type != Type::Rational) {
        BSE::ReportError(m_context, TIFF_E_ENTRYTYPE);
        return {};
    }
    const std::vector<std::uint8_t> bytes = GetBytes(*entry, most);
    std::vector<double> values;
    for (std::size_t i = 0; i + 8 <= bytes.size(); i += 8) {
        const std::uint32_t denominator = m_file->GetLong(&bytes[i + 4]);
        // A zero denominator gives 0 and still takes its place, so the values behind it don't move
        // up.
        values.push_back(denominator ? static_cast<double>(m_file->GetLong(&bytes[i])) / denominator : 0);
    }
    return values;
}

// Values are cut to the width of the type: 300 as a Byte is stored as 44. Meant for types of up to
// four bytes, since no value takes more here.
void CDictionaryBuilder::AddNumbers(std::uint16_t tag, Type type, std::span<const std::uint32_t> values) {
    std::vector<std::uint8_t> bytes;
    for (const std::uint32_t value : values) {
        switch (GetTypeSize(type)) {
        case 1:
            bytes.push_back(static_cast<std::uint8_t>(value));
            break;
        case 2:
            Append(bytes, static_cast<std::uint16_t>(value));
            break;
        default:
            Append(bytes, value);
        }
    }
    AddBytes(tag, type, static_cast<std::uint32_t>(values.size()), std::move(bytes));
}

void CDictionaryBuilder::AddRationals(std::uint16_t tag, std::initializer_list<double> values) {
    std::vector<std::uint8_t> bytes;
    for (const double value : values) {
        const auto [numerator, denominator] = MakeRational(value);
        Append(bytes, numerator);
        Append(bytes, denominator);
    }
    AddBytes(tag, Type::Rational, static_cast<std::uint32_t>(values.size()), std::move(bytes));
}

// The caller answers for `bytes` holding `count` values of this type, low byte first.
void CDictionaryBuilder::AddBytes(std::uint16_t tag, Type type, std::uint32_t count,
                                  std::vector<std::uint8_t> bytes) {
    m_entries.insert_or_assign(tag, Entry{type, count, std::move(bytes)});
}

// The bytes stay empty, which makes Write store the position instead. This suits values of more
// than four bytes in total; for shorter ones a reader takes the field for the values themselves.
void CDictionaryBuilder::AddWritten(std::uint16_t tag, Type type, std::uint32_t count,
                                    std::uint32_t position) {
    m_entries.insert_or_assign(tag, Entry{type, count, {}, position});
}

std::optional<std::uint32_t> CDictionaryBuilder::Write(BSE::CBufferedOutputStream& output,
                                                       std::uint32_t nextOffset) const {
    std::vector<std::uint8_t> directory;
    Append(directory, static_cast<std::uint16_t>(m_entries.size()));
    // The map runs by ascending tag, the order that TIFF demands.
    for (const auto& [tag, entry] : m_entries) {
        Append(directory, tag);
        Append(directory, static_cast<std::uint16_t>(entry.type));
        Append(directory, entry.count);
        // Long values go out while the directory is still growing in memory, so their offset is
        // known when the entry needs it.
        if (entry.bytes.size() > kFieldSize) {
            const auto position = AlignOutput(output);
            if (!position || !output.WriteAll(entry.bytes.data(), entry.bytes.size())) return std::nullopt;
            Append(directory, *position);
        } else if (entry.bytes.empty()) {
            Append(directory, entry.position);
        } else {
            // Short values begin at the field's first byte and zeros fill the rest: the Short 1
            // gives 01 00 00 00.
            directory.insert(directory.end(), entry.bytes.begin(), entry.bytes.end());
            directory.resize(directory.size() + kFieldSize - entry.bytes.size());
        }
    }
    Append(directory, nextOffset);
    const auto offset = AlignOutput(output);
    if (!offset || !output.WriteAll(directory.data(), directory.size())) return std::nullopt;
    return offset;
}

// Holds only while the builder has as many tags as when Write ran. For 10 entries at offset 1000
// the link is at 1000 + 2 + 120 = 1122.
std::uint32_t CDictionaryBuilder::GetLinkPosition(std::uint32_t offset) const {
    return offset + 2 + static_cast<std::uint32_t>(m_entries.size()) * kEntrySize;
}

// At position 101 this writes a zero byte and returns 102.
std::optional<std::uint32_t> AlignOutput(BSE::CBufferedOutputStream& output) {
    if (output.GetPos() % 2 != 0 && !output.WriteByte(0)) return std::nullopt;
    return common::CheckedCast<std::uint32_t>(output.GetPos());
}

} // namespace TIFF
